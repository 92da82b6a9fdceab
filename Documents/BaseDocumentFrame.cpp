/*
 * Places a frame within its parents and paints it on a page. A frame's rectangle is relative to
 * its parent, and absoluteRect() adds up the origins whenever it is needed, so that moving a
 * parent moves what is inside. draw() works from back to front: background colour, image,
 * contents, borders. Colours, borders and the placing of images come from styles, and the layout's
 * text for the rectangle is read and written here too.
 */
#include "Documents/BaseDocumentFrame.h"

#include "Documents/BaseDocumentImage.h"
#include "Documents/BaseDocumentPage.h"
#include "Documents/BaseDocumentStyle.h"

#include <charconv>

// Geometry

void BaseDocumentFrame::setParent(const PN<BaseDocumentFrame>& parent) {
    // The reference is weak, so a frame doesn't keep its parent alive.
    parent_ = parent ? PN<WeakRefObject>(parent->getWeakReference()) : nullptr;
}

DocumentRect BaseDocumentFrame::absoluteRect() const {
    const PN<BaseDocumentFrame> around = parent();
    // A frame at 15, 70 in a parent at 50, 100 begins at 65, 170 on the page. The recursion ends
    // at the frame without a parent.
    return around ? rect_.movedBy(around->absoluteRect().origin()) : rect_;
}

PN<BaseString> BaseDocumentFrame::qualifiedName() const {
    const PN<BaseDocumentFrame> around = parent();
    const PN<BaseString> prefix = around ? around->qualifiedName() : nullptr;
    // Names run from the outermost frame inwards, joined by dots. If the parent yields no name,
    // the frame's own stands without a leading dot.
    return prefix ? PN<BaseString>(BaseString::stringWithFormat("%S.%S", prefix, name())) : name();
}

namespace {
// "15 70 x 275 650". What a text doesn't reach stays as it is.
void readRect(std::string_view text, DocumentRect& rect) {
    const auto skipSpaces = [&] {
        // At the end of the text the search finds nothing and returns npos; the minimum then
        // removes just what is left.
        text.remove_prefix(std::min(text.find_first_not_of(" \t\n"), text.size()));
    };
    for (double* const value : {&rect.x, &rect.y, &rect.width, &rect.height}) {
        skipSpaces();
        // The "x" stands between the second and the third number. "15 70" therefore sets the
        // position and leaves the size alone.
        if (value == &rect.width) {
            if (!text.starts_with('x'))
                return;
            text.remove_prefix(1);
            skipSpaces();
        }
        double number = 0;
        // Reads the same in every locale, but doesn't skip leading spaces itself.
        const auto [behind, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        // The parser also accepts "inf" and "nan", which are no use as coordinates. A number is
        // stored after this check, so a bad one leaves its field and the following ones unchanged.
        if (error != std::errc() || !std::isfinite(number))
            return;
        *value = number;
        text.remove_prefix(static_cast<size_t>(behind - text.data()));
    }
}
} // namespace

bool BaseDocumentFrame::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    if (const PN<BaseString> rect = BaseDictionary::stringForKey(dictionary, "rect"))
        readRect(rect->text(), rect_);
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentFrame::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    // The sum is NaN if either coordinate is, and a width or height of NaN already fails the
    // comparisons. A rectangle that isn't saved leaves the frame's own in place on loading.
    if (rect_.width > 0 && rect_.height > 0 && !std::isnan(rect_.x + rect_.y))
        dictionary->setObjectForKey(BaseString::stringWithFormat("%.15g %.15g x %.15g %.15g", rect_.x,
                                                                 rect_.y, rect_.width, rect_.height),
                                    "rect");
    return dictionary;
}

// Drawing

void BaseDocumentFrame::draw(BaseDocumentPage& page) {
    const NN<BaseDocumentStyle> style = resolvedStyle(page);
    if (const PN<BaseColor> color = style->backgroundColor()) {
        page.setFillColor(color);
        page.fillRect(absoluteRect());
    }
    // The frame's own image replaces that of the style, and is placed by a style of its own.
    if (const PN<BaseDocumentImage> ownImage = backgroundImage(page))
        drawBackgroundImage(page, *ownImage, *backgroundImageStyle(page));
    else if (const PN<BaseDocumentImage> styleImage = style->backgroundImage())
        drawBackgroundImage(page, *styleImage, *style);

    // The widget encloses just the contents; background and borders are drawn outside it. Both
    // calls depend on the same flag, so that each beginning has its end.
    if (isWidget_)
        page.beginWidget(absoluteRect());
    drawContents(page);
    if (isWidget_)
        page.endWidget();

    drawBorders(page, *style);
    if (page.showsFrames())
        drawBorders(page, *BaseDocumentStyle::debugFramesStyle());
}

void BaseDocumentFrame::drawBorders(BaseDocumentPage& page, const BaseDocumentStyle& style) const {
    const PN<BaseDocumentBorderStyle> borders = style.borders();
    if (!borders)
        return;
    const DocumentRect rect = absoluteRect();
    const DocumentPoint bottomLeft{rect.x, rect.y}, bottomRight{rect.right(), rect.y};
    const DocumentPoint topLeft{rect.x, rect.top()}, topRight{rect.right(), rect.top()};
    // The sides run clockwise, each starting where the one before ended.
    const struct {
        BorderSide side;
        DocumentPoint from, to;
    } sides[] = {
        {BorderSide::top, topLeft, topRight},
        {BorderSide::right, topRight, bottomRight},
        {BorderSide::bottom, bottomRight, bottomLeft},
        {BorderSide::left, bottomLeft, topLeft},
    };
    // The stroke has to be set right before its line, as each side may have another colour and
    // thickness.
    for (const auto& [side, from, to] : sides)
        if (borders->applySide(page, side))
            page.drawLine(from, to);

    const double middleX = rect.x + rect.width / 2;
    const double middleY = rect.y + rect.height / 2;
    const struct {
        BorderLine line;
        DocumentPoint from, to;
    } lines[] = {
        {BorderLine::center_horizontal, {rect.x, middleY}, {rect.right(), middleY}},
        {BorderLine::center_vertical, {middleX, rect.y}, {middleX, rect.top()}},
        {BorderLine::diagonal_up, bottomLeft, topRight},
        {BorderLine::diagonal_down, topLeft, bottomRight},
    };
    for (const auto& [line, from, to] : lines)
        if (borders->applyLine(page, line))
            page.drawLine(from, to);
}

namespace {
// Where something of a length begins within a room of another.
enum class Place { Begin, Middle, End };

double begin(Place place, double room, double length) {
    // A length of 50 in a room of 200 begins at 0, 75 or 150. One that is longer than the room
    // gets a negative start, so in the middle it sticks out equally at both ends.
    return place == Place::Begin ? 0 : place == Place::Middle ? (room - length) / 2 : room - length;
}

// Horizontally from the left, vertically from the bottom.
std::pair<Place, Place> placesOf(BackgroundImageAlignment alignment) {
    using enum Place;
    // Indexed by the value of the alignment, so the rows have to follow the order of its
    // enumerators. The first of a pair is horizontal, the second vertical, where End means the
    // top.
    constexpr std::pair<Place, Place> places[] = {
        {Middle, Middle}, {Begin, End},    {Middle, End},  {End, End},      {End, Middle},
        {End, Begin},     {Middle, Begin}, {Begin, Begin}, {Begin, Middle},
    };
    return places[static_cast<size_t>(alignment)];
}
} // namespace

void BaseDocumentFrame::drawBackgroundImage(BaseDocumentPage& page, BaseDocumentImage& image,
                                            const BaseDocumentStyle& style) const {
    const BaseImage::Size pixels = image.pixelSize();
    // This also keeps a height of 0 out of the division below.
    if (pixels.isEmpty())
        return;
    const DocumentRect room = absoluteRect().insetBy(style.borderInset());
    // Unless one of the two modes below applies, the image is stretched to the whole room.
    double width = room.width;
    double height = room.height;
    if (style.backgroundImageMode() == BackgroundImageMode::center) {
        // One pixel takes one unit of the page, even if the image then exceeds the room.
        width = pixels.width;
        height = pixels.height;
    } else if (style.backgroundImageMode() == BackgroundImageMode::fit) {
        // An image of 400 by 200 has the ratio 2. In a room of 300 by 100, which is wider, the
        // height stays and the width becomes 200; in one of 100 by 100 the width stays and the
        // height becomes 50.
        const double ratio = static_cast<double>(pixels.width) / pixels.height;
        if (room.width / room.height > ratio)
            width = height * ratio;
        else
            height = width / ratio;
    }
    const auto [horizontal, vertical] = placesOf(style.backgroundImageAlignment());
    page.drawImage(image, {room.x + begin(horizontal, room.width, width),
                           room.y + begin(vertical, room.height, height), width, height});
}
