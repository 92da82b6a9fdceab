#pragma once

#include "Documents/BaseDocumentPage.h"

class BaseDocumentTable;

// A part of a document: its items, and the templates that its pages are made from. Tables flow over as many
// pages as they need, each into its own frame; every table begins on the first page. Other items are drawn on
// the page where the last table ended.
class BaseDocumentRendererSection final : public BaseDocumentItem {
public:
    void render(BaseDocumentRenderer& renderer);

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    NN<BaseObject> textForFormat(uint16_t formatCode) const override; // "Letter, portrait"

private:
    class Pages;
    void flowTable(BaseDocumentRenderer& renderer, BaseDocumentTable& table, Pages& pages) const;

    Owned<BaseString> firstPageTemplate_; // null for the same as the others
    Owned<BaseString> anyPageTemplate_;   // null for blank pages
    PageSize pageSize_ = PageSize::Letter;
    PageOrientation pageOrientation_ = PageOrientation::portrait;
    int32_t minimumPageCount_ = -1; // negative for as many as the content needs
};
