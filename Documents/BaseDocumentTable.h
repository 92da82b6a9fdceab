#pragma once

#include "Core/Utility/BaseColor.h"
#include "Documents/BaseDocumentTableDatasource.h"

// How far a table has come: the next row to place.
struct TableProgress {
    size_t section = 0; // in the table's order, over all blocks of the content
    size_t row = 0;
    bool hasMore = true;

    bool operator==(const TableProgress&) const = default;
};

// Flows rows of cells into a frame that each page offers, page after page. The layout gives the structure,
// the content the rows.
class BaseDocumentTable final : public BaseDocumentItem {
public:
    bool hasRows() const { return datasource_ && datasource_->hasRows(); }
    // Places the rows that fit into the page's destination frame. Two pages in a row without any progress
    // mean that the next row fits nowhere.
    void renderOnPage(BaseDocumentPage& page, uint32_t pageIndex, TableProgress& progress) const;

    // BaseDocumentItem
    NN<BaseString> typeName() const override { return "table"_S; }
    void bindContent(BaseDocumentRenderer& renderer) override;
    void renameStyle(const NN<BaseString>& oldName, const NN<BaseString>& newName) override;

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    class PageLayout;

    Owned<BaseDocumentTableDatasource> datasource_ = makeObject<BaseDocumentTableDatasource>();
    Owned<BaseString> destination_;
    Owned<BaseColor> alternateRowColor_;
    TableAlignment alignment_ = TableAlignment::left;
};
