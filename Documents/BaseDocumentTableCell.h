#pragma once

#include "Documents/BaseDocumentImage.h"
#include "Documents/BaseDocumentTextArea.h"

// What a row shows in one of its columns; each part may be missing.
struct TableCellContent {
    // A text, [value, title], or a dictionary with any of the parts; nothing from anything else.
    static TableCellContent from(const PN<BaseObject>& value);

    Owned<BaseString> value;
    Owned<BaseString> title;
    Owned<BaseString> styleName;
    Owned<BaseDocumentImage> image;
    Owned<BaseDictionary> mixedContent; // for the items in the cell, by their names
};

// How a cell shows its content; a style says it by number.
enum class TableCellMode : uint8_t { SingleLine, TitleAndValue, Image, MultiLine, MixedContent, PageBreak };

// The cell of a column, which serves one row after the other.
class BaseDocumentTableCell final : public BaseDocumentFrame {
public:
    BaseDocumentTableCell() : BaseDocumentFrame({0, 0, 100, 20}) {}

    // Nothing stays of the row before. The style is the content's, else the given one.
    void setContent(const TableCellContent& content, const PN<BaseString>& styleName);
    TableCellMode mode(const BaseDocumentPage& page) const;
    double heightForWidth(BaseDocumentPage& page, double width) const;

    // BaseDocumentItem
    void draw(BaseDocumentPage& page) override;

private:
    TableCellContent content_;
};
