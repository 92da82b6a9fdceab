#pragma once

#include "Documents/BaseDocumentRendererSection.h"
#include "Documents/BaseDocumentStyle.h"

// The layout of a document: its sections in order, the page templates, and the items that they share.
class BaseDocumentLayoutStructure final : public BaseDocumentItem {
public:
    explicit BaseDocumentLayoutStructure(BaseDocumentRenderer& renderer) : renderer_(renderer) {}

    void renderSections();
    void removeSection(const NN<BaseString>& name);
    PN<BaseDocumentPage> pageTemplateNamed(const PN<BaseString>& name) const;
    void addValidationMessage(TextView text, ValidationSeverity severity);

    // BaseDocumentItem
    NN<BaseString> childrenKey() const override { return "items"_S; }
    void renameStyle(const NN<BaseString>& oldName, const NN<BaseString>& newName) override;

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    BaseDocumentRenderer& renderer_; // owns this object
    std::map<std::string, Owned<BaseDocumentRendererSection>, std::less<>> sections_;
    std::map<std::string, Owned<BaseDocumentPage>, std::less<>> pageTemplates_;
    std::vector<std::string> order_; // of the sections; one may come several times
};

// Makes a document from a layout and its content: load the layout, set the content, render. A subclass
// supplies the kind of file. The first pass only counts the pages, so that the second one can print their
// number; what it reports as an error keeps the document from being saved.
//
//     const auto renderer = makeObject<BaseDocumentRendererPDF>();
//     renderer->decodeFromFile(templatePath);
//     renderer->setContent(content);
//     if (renderer->renderToFile(path)) ...
class BaseDocumentRenderer : public BaseDocumentItem {
public:
    BaseDocumentRenderer();

    // Replaces the "data" of the layout.
    void setContent(const PN<BaseDictionary>& content);
    const NN<BaseDictionary>& content() const { return content_; }
    PN<BaseObject> contentForKey(KeyRef key) const { return BaseDictionary::objectForKey(content_, key); }

    // False when there are no pages, when counting them reported an error, and when the file can't be
    // written.
    bool renderToFile(const NN<BaseString>& path);
    const NN<BaseValidationResults>& validationResults() const { return results_; }
    void addValidationMessage(TextView text, ValidationSeverity severity);

    const NN<BaseDocumentLayoutStructure>& layout() const { return layout_; }
    NN<BaseDocumentStyle> styleNamed(const PN<BaseString>& name) const { return styles_->styleNamed(name); }
    bool renameStyleEverywhere(const NN<BaseString>& oldName, const NN<BaseString>& newName);

    // While it renders
    NN<BaseDocumentPage> instantiatePage(PageSize size, PageOrientation orientation);
    uint32_t pageTotal() const { return pageTotal_; } // 0 while the pages are counted

    // BaseSerializableModuleAbstract
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

protected:
    // The file to come, from its beginning to its end; a new one for each pass.
    virtual bool beginDocument() = 0;
    virtual std::unique_ptr<DocumentCanvas>
    newCanvas(BaseDocumentPage& page) = 0; // null when there can't be a page
    virtual bool saveDocument(const NN<BaseString>& path) = 0;
    virtual void endDocument() = 0;

private:
    enum class Pass { Count, Draw };
    bool runPass(Pass pass, const NN<BaseString>& path);

    const Owned<BaseValidationResults> results_ = makeObject<BaseValidationResults>();
    const Owned<BaseDocumentStylesPool> styles_ = makeObject<BaseDocumentStylesPool>();
    const Owned<BaseDocumentLayoutStructure> layout_;
    const Owned<BaseDictionary> content_ = makeObject<BaseDictionary>();
    uint32_t pageCount_ = 0; // in the current pass
    uint32_t pageTotal_ = 0;
    Pass pass_ = Pass::Draw;
};
