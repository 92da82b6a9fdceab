/*
 * Reads a document's styles, layout and data from JSON and renders it in two passes over the same
 * sections. The first pass counts pages and gathers messages; the second draws and saves, and runs
 * only if the first left no error and found pages. The layout structure keeps sections, page
 * templates and the order in which sections render, and passes its messages on to the renderer.
 * Pages from instantiatePage() are numbered by a counter that each pass starts anew.
 */
#include "Documents/BaseDocumentRenderer.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"

// BaseDocumentLayoutStructure

bool BaseDocumentLayoutStructure::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // Sorted by key, so that loading and its log messages follow the same order each time.
    const auto entriesOf = [&](KeyRef key) {
        return BaseDictionary::entries(BaseDictionary::dictionaryForKey(dictionary, key), KeyOrder::Sorted);
    };
    for (const auto& [key, value] : entriesOf("doc-sections")) {
        const NN<BaseString> name = asBaseString(key).nonNull();
        const auto section = makeObject<BaseDocumentRendererSection>();
        // A section that can't be read is logged and left out, and loading goes on. If the
        // document's order names it, renderSections() reports it as missing.
        if (section->decodeFromDictionary(asBaseDictionary(value)))
            sections_[std::string(name->text())] = section;
        else
            DebugManager::log(LogLevel::Error, "Ignoring document section %S as it is not a valid dictionary",
                              name);
    }
    for (const auto& [key, value] : entriesOf("page-templates")) {
        const NN<BaseString> name = asBaseString(key).nonNull();
        // A template gets no canvas here, so its size can still be read from the dictionary.
        const auto page = makeObject<BaseDocumentPage>(renderer_);
        if (page->decodeFromDictionary(asBaseDictionary(value))) {
            page->setName(name);
            pageTemplates_[std::string(name->text())] = page;
        } else {
            DebugManager::log(LogLevel::Error, "Ignoring page template %S as it is not a valid dictionary",
                              name);
        }
    }
    // This array alone decides what is rendered and when. A name may stand in it twice, which
    // renders its section twice; whether the section exists is only tested in renderSections().
    for (const auto& element : BaseArray::items(BaseDictionary::arrayForKey(dictionary, "document"))) {
        if (const PN<BaseString> name = asBaseString(element))
            order_.emplace_back(name->text());
        else
            DebugManager::log(LogLevel::Error, "Ignoring an entry of %s as it is not a section name: %S",
                              "document", element);
    }
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentLayoutStructure::saveToDictionary() const {
    const auto saved = [](const auto& items) {
        auto dictionary = makeObject<BaseDictionary>();
        for (const auto& [name, item] : items)
            dictionary->setObjectForKey(item->encodeToDictionary(), BaseString::stringWithText(name));
        return dictionary;
    };
    // Saved as an array of its own, because a dictionary of sections can't tell in which order, or
    // how often, they render.
    const auto order = makeObject<BaseStringArray>();
    for (const std::string& name : order_)
        order->addObject(BaseString::stringWithText(name));

    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    dictionary->setObjectsForKeys(
        {{"doc-sections", saved(sections_)}, {"page-templates", saved(pageTemplates_)}, {"document", order}});
    return dictionary;
}

void BaseDocumentLayoutStructure::renderSections() {
    for (const std::string& name : order_) {
        // A missing section doesn't stop the others, so one run reports all that are missing. The
        // message is an error, which makes the counting pass fail and keeps the document from
        // being drawn.
        const auto section = sections_.find(name);
        if (section != sections_.end()) {
            section->second->render(renderer_);
            continue;
        }
        DebugManager::log(LogLevel::Error, "Attempt to render section %S but it doesn't exist", name);
        addValidationMessage(
            BaseString::stringWithFormat("Section %S of the document layout does not exist", name),
            ValidationSeverity::Error);
    }
}

void BaseDocumentLayoutStructure::removeSection(const NN<BaseString>& name) {
    sections_.erase(std::string(name->text()));
    // Takes out each occurrence of the name. One that stayed would be reported as a missing
    // section at the next rendering.
    std::erase(order_, name->text());
}

PN<BaseDocumentPage> BaseDocumentLayoutStructure::pageTemplateNamed(const PN<BaseString>& name) const {
    // Null and an unknown name both end up at end(), and so give null.
    const auto page = name ? pageTemplates_.find(name->text()) : pageTemplates_.end();
    return page == pageTemplates_.end() ? nullptr : PN<BaseDocumentPage>(page->second);
}

// Items refer to a style by its name, so sections, templates and shared items must all follow a
// renaming.
void BaseDocumentLayoutStructure::renameStyle(const NN<BaseString>& oldName, const NN<BaseString>& newName) {
    for (const auto& [name, section] : sections_)
        section->renameStyle(oldName, newName);
    for (const auto& [name, page] : pageTemplates_)
        page->renameStyle(oldName, newName);
    BaseDocumentItem::renameStyle(oldName, newName);
}

void BaseDocumentLayoutStructure::addValidationMessage(TextView text, ValidationSeverity severity) {
    renderer_.addValidationMessage(text, severity);
}

// BaseDocumentRenderer

BaseDocumentRenderer::BaseDocumentRenderer() : layout_(makeObject<BaseDocumentLayoutStructure>(*this)) {}

bool BaseDocumentRenderer::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // Each of the three parts may be missing, and then what the renderer holds stays. The result
    // is that of loading the renderer's own items.
    if (const PN<BaseDictionary> styles = BaseDictionary::dictionaryForKey(dictionary, "styles"))
        styles_->loadFromDictionary(styles.nonNull());
    if (const PN<BaseDictionary> layout = BaseDictionary::dictionaryForKey(dictionary, "layout"))
        layout_->loadFromDictionary(layout.nonNull());
    if (const PN<BaseDictionary> content = BaseDictionary::dictionaryForKey(dictionary, "data"))
        content_->addEntriesFromDictionary(content);
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentRenderer::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    dictionary->setObjectsForKeys({{"styles", styles_->saveToDictionary()},
                                   {"layout", layout_->saveToDictionary()},
                                   {"data", content_}});
    return dictionary;
}

void BaseDocumentRenderer::setContent(const PN<BaseDictionary>& content) {
    // Emptied first, since entries under keys that the new content lacks would otherwise remain.
    // Null just leaves the content empty.
    content_->removeAllObjects();
    if (content)
        content_->addEntriesFromDictionary(content);
}

bool BaseDocumentRenderer::renameStyleEverywhere(const NN<BaseString>& oldName,
                                                 const NN<BaseString>& newName) {
    // The style list goes first: if it refuses the new name, no item has been touched and the
    // references still fit.
    if (!styles_->rename(oldName, newName))
        return false;
    layout_->renameStyle(oldName, newName);
    renameStyle(oldName, newName);
    return true;
}

void BaseDocumentRenderer::addValidationMessage(TextView text, ValidationSeverity severity) {
    results_->addMessage(makeObject<BaseValidationMessage>(severity, BaseString::emptyString(),
                                                           BaseString::stringWithText(text)));
}

// Rendering

bool BaseDocumentRenderer::renderToFile(const NN<BaseString>& path) {
    // Messages of an earlier run would count in runPass(), where an old error would keep this run
    // from drawing.
    results_->removeAllMessages();
    // If beginDocument() fails, the counting pass never sets the total, and that of an earlier run
    // would pass for this one's.
    pageTotal_ = 0;
    // A document without pages is not written.
    const bool isDone = runPass(Pass::Count, path) && (pageTotal_ == 0 || runPass(Pass::Draw, path));
    // With three pages and a missing section only this message is added. A document without pages
    // or errors gets only the next one, and if the counting pass can't begin, both are added.
    if (!isDone)
        addValidationMessage("Rendering failed. Document could not be saved", ValidationSeverity::Error);
    if (pageTotal_ == 0)
        addValidationMessage("Rendering failed. Document is empty", ValidationSeverity::Error);

    const auto countOf = [this](ValidationSeverity severity) {
        return BaseArray::count(results_->messagesWithSeverity(severity));
    };
    // Messages below a warning count as no issue here, yet they are listed in the log with the
    // others.
    DebugManager::log(LogLevel::Info, "Rendering completed with %s. Path %s",
                      results_->maxSeverity() >= ValidationSeverity::Warning
                          ? BaseString::stringWithFormat("%d error(s) and %d warning(s)",
                                                         countOf(ValidationSeverity::Error),
                                                         countOf(ValidationSeverity::Warning))
                          : "no issue"_S,
                      path);
    for (const auto& message : BaseValidationResults::Messages::items(results_->messages()))
        DebugManager::log(LogLevel::Info, "%s", message->message());
    return isDone && pageTotal_ > 0;
}

// Answers whether the next step may follow.
bool BaseDocumentRenderer::runPass(Pass pass, const NN<BaseString>& path) {
    if (!beginDocument())
        return false;
    // Made only after beginDocument() has succeeded, so endDocument() runs just for a document
    // that was begun, on every way out, an exception included.
    struct End {
        BaseDocumentRenderer& renderer;
        ~End() { renderer.endDocument(); }
    } const end{*this};
    // Declared after the guard and so destroyed before it: what the pass left to the pool is
    // released before endDocument() runs.
    const BaseAutoreleasePool pool;

    pass_ = pass;
    // Both passes number their pages from 1; without this the drawing pass would go on from the
    // last counted page.
    pageCount_ = 0;
    layout_->renderSections();
    if (pass == Pass::Draw)
        return saveDocument(path);
    // Set by the counting pass alone, so the total is known while the pages are drawn.
    pageTotal_ = pageCount_;
    // Warnings let the drawing pass follow; an error stops it.
    return results_->maxSeverity() < ValidationSeverity::Error;
}

NN<BaseDocumentPage> BaseDocumentRenderer::instantiatePage(PageSize size, PageOrientation orientation) {
    auto page = makeObject<BaseDocumentPage>(*this);
    // Has to come before newCanvas(), which is given the page, and before open(), after which
    // setSize() refuses.
    page->setSize(size, orientation);
    // The counter moves only when there is a canvas, so a failed page uses up no number. Such a
    // page is still returned: it can be drawn on and checks its styles, but paints nothing and
    // measures 0.
    if (std::unique_ptr<DocumentCanvas> canvas = newCanvas(*page))
        page->open(std::move(canvas), static_cast<int32_t>(++pageCount_), pass_ == Pass::Count);
    else
        DebugManager::log(LogLevel::Error, "An error occured while trying to instanciate a page");
    return page;
}
