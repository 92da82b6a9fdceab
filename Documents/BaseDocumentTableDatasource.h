#pragma once

#include "Documents/BaseDocumentTableSection.h"

// The structure of a table, which is its sections and their order, and its content. The content comes in
// blocks: each goes through all sections once more, so that a document can show several dives in the same
// way.
class BaseDocumentTableDatasource final : public BaseDocumentItem {
public:
    // A section as it stands in the table, with the rows of one block.
    struct Entry {
        const BaseDocumentTableSection* section;
        size_t block;

        const TableRows& rows() const { return section->rowsInBlock(block); }
        NN<BaseString> name() const; // "values", then "values__(1)", "values__(2)" in the blocks that follow
    };

    void loadContent(const PN<BaseDictionary>& content); // takes the place of all rows
    bool hasRows() const { return hasRows_; }
    size_t sectionCount() const { return order_.size() * blockCount_; }
    Entry sectionAtIndex(size_t index) const {
        return {order_[index % order_.size()].get(), index / order_.size()};
    }
    // Whether the section's block has rows above it.
    bool hasRowsAbove(size_t index) const;
    // The sections to repeat above one that stands in the block. One that has no rows there shows those of
    // the first block.
    std::vector<Entry> sectionsNamed(const std::vector<std::string>& names, size_t block) const;

    // BaseDocumentItem
    NN<BaseString> childrenKey() const override { return "sections"_S; }
    Owned<BaseDocumentItem> newDefaultChild() const override {
        return makeObject<BaseDocumentTableSection>();
    }

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    PN<BaseDocumentTableSection> sectionNamed(const NN<BaseString>& name) const;

    std::vector<Owned<BaseDocumentTableSection>> order_;
    Owned<BaseString> repeatSection_; // kept for those who wrote it
    size_t blockCount_ = 1;
    bool hasRows_ = false;
};
