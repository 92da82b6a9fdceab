/*
 * Turns a value of the content into the parts of a cell, then measures and draws them in the mode
 * that the cell's style gives. setContent has to come first for each row, as mode, heightForWidth
 * and draw work on the content and style it left. heightForWidth and draw use the same fonts and
 * margin, so a change to one has to be matched in the other, or texts no longer fit the height
 * measured for them.
 */
#include "Documents/BaseDocumentTableCell.h"

#include "Documents/BaseDocumentRenderer.h"

#include <algorithm>

// An array gives the value first and the title second, so ["12 m", "Depth"] shows "Depth" as the
// title. An image is kept only if setFromContent accepts the dictionary, so a null image means
// that there is none.
TableCellContent TableCellContent::from(const PN<BaseObject>& value) {
    TableCellContent content;
    if (const PN<BaseArray> parts = asBaseArray(value)) {
        content.value = BaseArray::stringAtIndex(parts, 0);
        content.title = BaseArray::stringAtIndex(parts, 1);
    } else if (const PN<BaseDictionary> values = asBaseDictionary(value)) {
        content.value = BaseDictionary::stringForKey(values, "value");
        content.title = BaseDictionary::stringForKey(values, "title");
        content.styleName = BaseDictionary::stringForKey(values, "style");
        content.mixedContent = BaseDictionary::dictionaryForKey(values, "mixed-content");
        const auto image = makeObject<BaseDocumentImage>();
        if (image->setFromContent(values))
            content.image = image;
    } else {
        content.value = asBaseString(value);
    }
    return content;
}

void BaseDocumentTableCell::setContent(const TableCellContent& content, const PN<BaseString>& styleName) {
    // Tests the old content, so it has to come before the assignment; otherwise the image of the
    // row before would stay a child when the new row has none.
    if (content_.image)
        removeChild("image"_S);
    content_ = content;
    if (content_.image)
        setChild(content_.image, "image"_S);
    setStyleName(content_.styleName);
    // The parameter hides the method of the same name, hence this->.
    if (!this->styleName())
        setStyleName(styleName);
}

// How the parts stand in a cell

namespace {
constexpr double margin = 2;            // pt, around texts
constexpr double roundingError = 0.001; // pt

TableCellMode modeOf(const BaseDocumentStyle& style) {
    const uint8_t mode = style.cellMode();
    // The modes run from 0 to 5, so a style that says 6 or more is taken as Image rather than cast
    // to a value the enum doesn't have.
    return mode <= static_cast<uint8_t>(TableCellMode::PageBreak) ? static_cast<TableCellMode>(mode)
                                                                  : TableCellMode::Image;
}

NN<BaseDocumentFont> titleFontOf(const BaseDocumentStyle& style) {
    const PN<BaseDocumentFont> font = style.titleFont();
    return font ? font.nonNull() : NN<BaseDocumentFont>(makeObject<BaseDocumentFont>("Helvetica"_S, 9.0F));
}

NN<BaseDocumentFont> valueFontOf(const BaseDocumentStyle& style) {
    const PN<BaseDocumentFont> font = style.valueFont();
    // A style without a value font uses its title font, and one with neither gets Helvetica 9 for
    // both.
    return font ? font.nonNull() : titleFontOf(style);
}

// Whether a text that is too long for one line has room for several.
bool hasRoomToWrap(BaseDocumentPage& page, const PN<BaseString>& text, const NN<BaseDocumentFont>& font,
                   const DocumentRect& room) {
    if (!text)
        return false;
    // The height of "x" stands for one line. With lines of 11 and a text of 33, a room of 40 lets
    // it wrap, but a room of 30 doesn't, nor does a text that needs just one line.
    const double height = page.textHeight(text.nonNull(), font, room.width);
    return height > page.textHeight("x"_S, font, room.width) && height <= room.height + roundingError;
}

// A line of text in the middle of a room's height.
DocumentRect middleLine(const DocumentRect& room, double height) {
    // In a room at y 10 with a height of 30, a line of 10 is placed at y 20.
    return {room.x, room.y + (room.height - height) / 2, room.width, height};
}
} // namespace

TableCellMode BaseDocumentTableCell::mode(const BaseDocumentPage& page) const {
    return modeOf(*resolvedStyle(page));
}

double BaseDocumentTableCell::heightForWidth(BaseDocumentPage& page, double width) const {
    const NN<BaseDocumentStyle> style = resolvedStyle(page);
    const TableCellMode mode = modeOf(*style);
    if (mode == TableCellMode::Image) {
        const BaseImage::Size pixels = content_.image ? content_.image->pixelSize() : BaseImage::Size();
        // Keeps the picture's proportions over the full width: 400 x 300 pixels in a column of 100
        // give 75. The test for an empty size also prevents a division by zero.
        return pixels.isEmpty() ? 0 : width * pixels.height / pixels.width;
    }
    if (!content_.value)
        return 0;
    const NN<BaseString> text = BaseDocumentTextArea::resolvedText(content_.value, page);
    const NN<BaseDocumentFont> font = valueFontOf(*style);
    const double height = page.wrappedTextHeight(text, font, width);
    if (mode != TableCellMode::MultiLine && mode != TableCellMode::TitleAndValue)
        return height;
    // Lines that end between words may need more.
    const double titleHeight = mode == TableCellMode::TitleAndValue ? titleFontOf(*style)->size() : 0;
    // Matches the room that draw leaves: the margin is taken off the width twice and added to the
    // height twice. A title of 9 and a text of 22 need 35; draw takes off 4 and then 9, and the
    // text has its 22 again.
    return std::max(height, titleHeight + page.textHeight(text, font, width - 2 * margin) + 2 * margin);
}

void BaseDocumentTableCell::draw(BaseDocumentPage& page) {
    BaseDocumentFrame::draw(page);
    const NN<BaseDocumentStyle> style = resolvedStyle(page);
    const DocumentRect room = rect().insetBy(margin);
    using Text = BaseDocumentTextArea;
    switch (modeOf(*style)) {
    case TableCellMode::SingleLine: {
        const NN<BaseDocumentFont> font = valueFontOf(*style);
        Text::drawText(page, content_.value, font, middleLine(room, font->size()), Text::Fit::Clip);
        break;
    }
    case TableCellMode::TitleAndValue: {
        const NN<BaseDocumentFont> titleFont = titleFontOf(*style);
        const double titleHeight = titleFont->size();
        // The title takes the upper part of the room, so the rest keeps its y and only loses
        // height.
        const DocumentRect below{room.x, room.y, room.width, room.height - titleHeight};
        Text::drawText(page, content_.title, titleFont, {room.x, below.top(), room.width, titleHeight},
                       Text::Fit::Clip);
        const NN<BaseDocumentFont> font = valueFontOf(*style);
        if (hasRoomToWrap(page, content_.value, font, below))
            Text::drawText(page, content_.value, font, below, Text::Fit::Wrap);
        else
            Text::drawText(page, content_.value, font, middleLine(below, font->size()), Text::Fit::Clip);
        break;
    }
    case TableCellMode::MultiLine:
        Text::drawText(page, content_.value, valueFontOf(*style), room, Text::Fit::Wrap);
        break;
    case TableCellMode::MixedContent: {
        const PN<BaseDocumentRenderer> renderer = page.renderer();
        for (const auto& item : BaseTypedArray<BaseDocumentItem>::items(
                 resolvedChildren(renderer ? renderer->layout().get() : nullptr)))
            if (auto* const frame = dynamic_cast<BaseDocumentFrame*>(item.get())) {
                // Applied at each drawing, since the same items serve the next row with other
                // content.
                if (auto* const textArea = dynamic_cast<BaseDocumentTextArea*>(frame))
                    textArea->applyContentValue(content_.mixedContent);
                frame->setParent(PN<BaseDocumentFrame>(this));
                frame->drawTree(page);
            }
        break;
    }
    // These modes add nothing to what the frame has drawn above.
    case TableCellMode::Image:
    case TableCellMode::PageBreak:
        break;
    }
}
