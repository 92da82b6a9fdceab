#pragma once

#include "Core/Utility/BaseColor.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Documents/BaseDocumentTableCell.h"

enum class TableAlignment : int8_t { undefined = -1, left, center, right };
constexpr SmartEnumBase namesOf(TableAlignment) {
    return "undefined = -1, left = 0, center, right,S8";
}

// A column, and the cell that shows its part of every row.
class BaseDocumentTableColumn final : public BaseDocumentItem {
public:
    double width() const { return width_; }
    const Owned<BaseDocumentTableCell>& cell() const { return cell_; }

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    const Owned<BaseDocumentTableCell> cell_ = makeObject<BaseDocumentTableCell>();
    double width_ = 40; // pt
};

using TableRow = std::vector<TableCellContent>; // in the order of the columns; the last ones may be missing

// What a block of the content gives a section.
struct TableRows {
    std::vector<TableRow> rows;
    Owned<BaseDocumentImage> image; // stretches over all of them; null for none
};

// A kind of rows: their columns, heights and look, and the sections to repeat above them.
class BaseDocumentTableSection final : public BaseDocumentItem {
public:
    const std::vector<Owned<BaseDocumentTableColumn>>& columns() const { return columns_; } // from the left
    double totalWidth() const;
    double minimumHeight() const { return minimumHeight_; }
    bool isBreakable() const { return isBreakable_; }
    // Whether it is a heading, which never stands alone at the foot of a page.
    bool keepsWithNext() const { return keepsWithNext_; }
    TableAlignment alignment() const { return alignment_; } // undefined for the table's
    const Owned<BaseColor>& alternateRowColor() const { return alternateRowColor_; }
    // The names of those above the section's first row, or above the first row on a further page.
    const std::vector<std::string>& headerSections(bool isBeginning) const {
        return isBeginning ? initialHeaderSections_ : headerSections_;
    }

    void removeAllRows() { rows_.clear(); }
    // Answers whether there are rows.
    bool setContent(const PN<BaseObject>& content, size_t block);
    const TableRows& rowsInBlock(size_t block) const; // none where the content gave none

    bool measuresRows() const { return rowHeight_ == 0; } // else they all have the same height
    double rowHeightFor(double contentHeight) const;

    // BaseDocumentItem
    NN<BaseString> childrenKey() const override { return "columns"_S; }
    Owned<BaseDocumentItem> newDefaultChild() const override { return makeObject<BaseDocumentTableColumn>(); }

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    TableRow rowFrom(const NN<BaseObject>& value) const;

    std::vector<Owned<BaseDocumentTableColumn>> columns_;
    std::vector<std::string> initialHeaderSections_;
    std::vector<std::string> headerSections_;
    Owned<BaseDictionary> prototypeCell_; // kept for those who wrote it
    Owned<BaseColor> alternateRowColor_;
    std::vector<TableRows> rows_; // by block
    // Heights in points
    double rowHeight_ = 20;
    double minimumRowHeight_ = 0;
    double maximumRowHeight_ = 0; // 0 for no limit
    double minimumHeight_ = 0;
    TableAlignment alignment_ = TableAlignment::undefined;
    bool isBreakable_ = true;
    bool keepsWithNext_ = false;
};
