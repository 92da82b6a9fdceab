/*
 * Holds the strokes for the four sides of a frame and for four lines across it, and converts them
 * from and to a layout dictionary. A drawing caller asks applySide() or applyLine() before each
 * line; they set the page's stroke and answer whether there is anything to draw. Sides have a
 * colour each, whereas the inner lines share one. Both arrays are indexed by the value of their
 * enum, so the order of the enumerators and the array sizes belong together. Loading accepts a
 * short form, one value for all sides, and saving prefers it where the sides agree.
 */
#include "Documents/BaseDocumentBorderStyle.h"

#include "Documents/BaseDocumentPage.h"

#include <algorithm>

namespace {
constexpr std::array sidesInOrder{BorderSide::top, BorderSide::right, BorderSide::bottom, BorderSide::left};
constexpr std::array linesInOrder{BorderLine::center_horizontal, BorderLine::center_vertical,
                                  BorderLine::diagonal_up, BorderLine::diagonal_down};

// "center-horizontal"
NN<BaseString> layoutKey(BorderLine line) {
    // Enumerators can't contain a hyphen, but the layout's keys do. Loading and saving both go
    // through here, so their keys agree.
    return BaseString::replacingCharacterOf(nameOf(line), '_', '-');
}

PN<BaseColor> colorForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return BaseColor::colorWithHexString(BaseDictionary::stringForKey(dictionary, key));
}

float thicknessForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    // A missing thickness is 0, hence no line, and not the 1 that a new Side starts with.
    return static_cast<float>(BaseDictionary::doubleForKey(dictionary, key, 0));
}

bool applyStroke(BaseDocumentPage& page, const PN<BaseColor>& color, float thickness) {
    // Written as a negation so that NaN is refused too. The page's stroke stays as it was when the
    // answer is false.
    if (!(thickness > 0) || !color || color->alpha() == 0)
        return false;
    page.setStrokeColor(color, thickness);
    return true;
}
} // namespace

bool BaseDocumentBorderStyle::applySide(BaseDocumentPage& page, BorderSide side) const {
    const Side& values = sides_[static_cast<size_t>(side)];
    return applyStroke(page, values.color, values.thickness);
}

bool BaseDocumentBorderStyle::applyLine(BaseDocumentPage& page, BorderLine line) const {
    // Without an inner colour no line across the frame is drawn, whatever its thickness.
    return applyStroke(page, innerColor_, lineThicknesses_[static_cast<size_t>(line)]);
}

float BaseDocumentBorderStyle::maxSideThickness() const {
    // Negative thicknesses count as 0. A side without a colour still counts with its thickness,
    // although it isn't drawn; the lines across the frame don't.
    return std::max(0.0F, std::ranges::max(sides_, {}, &Side::thickness).thickness);
}

// The lines across the frame keep their colour and thicknesses.
void BaseDocumentBorderStyle::setAllSides(float thickness, const NN<BaseColor>& color) {
    for (Side& side : sides_) {
        side.color = color;
        side.thickness = thickness;
    }
}

bool BaseDocumentBorderStyle::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    const PN<BaseDictionary> thicknesses = BaseDictionary::dictionaryForKey(dictionary, "thickness");
    const PN<BaseDictionary> colors = BaseDictionary::dictionaryForKey(dictionary, "color");
    // "color" may be a dictionary by side, a single text or missing. When it is missing, the sides
    // keep the colours they have; a dictionary sets the colour of each side, even of one that it
    // doesn't name.
    const bool hasOneColor = !colors && BaseDictionary::stringForKey(dictionary, "color");
    for (const BorderSide name : sidesInOrder) {
        Side& side = sides_[static_cast<size_t>(name)];
        side.thickness = thicknesses ? thicknessForKey(thicknesses, nameOf(name))
                                     : thicknessForKey(dictionary, "thickness");
        if (hasOneColor)
            side.color = colorForKey(dictionary, "color");
        else if (colors)
            side.color = colorForKey(colors, nameOf(name));
    }
    innerColor_ = colorForKey(dictionary, "inner-color");
    for (const BorderLine line : linesInOrder)
        lineThicknesses_[static_cast<size_t>(line)] = thicknessForKey(dictionary, layoutKey(line));
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentBorderStyle::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    const auto thicknesses = makeObject<BaseDictionary>();
    const auto colors = makeObject<BaseDictionary>();
    for (const BorderSide name : sidesInOrder) {
        const Side& side = sides_[static_cast<size_t>(name)];
        thicknesses->setObjectForKey(static_cast<double>(side.thickness), nameOf(name));
        if (side.color)
            colors->setObjectForKey(side.color->hexString(), nameOf(name));
    }
    const Side& first = sides_[0];
    // Equal sides are saved as one number: 1, 1, 1, 1 becomes 1, while 1, 0, 1, 0 becomes a
    // dictionary with four entries.
    if (std::ranges::all_of(sides_, [&](const Side& side) { return side.thickness == first.thickness; }))
        dictionary->setObjectForKey(static_cast<double>(first.thickness), "thickness");
    else
        dictionary->setObjectForKey(thicknesses, "thickness");
    // If no side has a colour, an empty dictionary is stored. Leaving out the key would let a
    // newly loaded style keep the black that its sides start with.
    if (first.color && std::ranges::all_of(sides_, [&](const Side& side) {
            return BaseObject::isEqualObjects(side.color, first.color);
        }))
        dictionary->setObjectForKey(first.color->hexString(), "color");
    else
        dictionary->setObjectForKey(colors, "color");
    if (innerColor_)
        dictionary->setObjectForKey(innerColor_->hexString(), "inner-color");
    // Lines that aren't drawn are left out, since a missing key loads as thickness 0.
    for (const BorderLine line : linesInOrder)
        if (const float thickness = lineThicknesses_[static_cast<size_t>(line)]; thickness > 0)
            dictionary->setObjectForKey(static_cast<double>(thickness), layoutKey(line));
    return dictionary;
}
