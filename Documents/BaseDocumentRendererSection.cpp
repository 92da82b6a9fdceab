/*
 * Lays out one section of a document on as many pages as its content needs. render() takes the
 * items in order: a table flows over the pages from the section's first one on, and anything else
 * is drawn on the current page, which after a table is the last page that the table asked for.
 * Pages lives as long as one call of render() and makes a page from its template when it is first
 * asked for. In the end, blank content or not, pages are added up to the minimum count.
 */
#include "Documents/BaseDocumentRendererSection.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentRenderer.h"
#include "Documents/BaseDocumentTable.h"

// Loading and saving

bool BaseDocumentRendererSection::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    anyPageTemplate_ = BaseDictionary::stringForKey(dictionary, "page-template-any");
    firstPageTemplate_ = BaseDictionary::stringForKey(dictionary, "page-template-first");
    pageSize_ = valueNamed(BaseDictionary::stringForKey(dictionary, "page-size"), PageSize::Undefined);
    pageOrientation_ =
        BaseDocumentPage::orientationNamed(BaseDictionary::stringForKey(dictionary, "page-orientation"));
    // Negative means that there is no minimum, and saveToDictionary() writes it as "auto".
    minimumPageCount_ = BaseDictionary::intForKey(dictionary, "page-count", -1);
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentRendererSection::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    dictionary->setObjectsForKeys({{"page-template-any", anyPageTemplate_},
                                   {"page-template-first", firstPageTemplate_},
                                   {"page-size", nameOf(pageSize_)},
                                   {"page-orientation", nameOf(pageOrientation_)}});
    if (minimumPageCount_ < 0)
        dictionary->setObjectForKey("auto", "page-count");
    else
        dictionary->setObjectForKey(minimumPageCount_, "page-count");
    return dictionary;
}

NN<BaseObject> BaseDocumentRendererSection::textForFormat(uint16_t) const {
    return BaseString::stringWithFormat("%S, %S", nameOf(pageSize_), nameOf(pageOrientation_));
}

// Pages

// The pages that a section has made so far. The current page is the one that was asked for last.
class BaseDocumentRendererSection::Pages {
public:
    Pages(const BaseDocumentRendererSection& section, BaseDocumentRenderer& renderer)
        : section_(section), renderer_(renderer) {}

    size_t count() const { return pages_.size(); }
    BaseDocumentPage& currentPage() { return current_ ? *current_ : pageAtIndex(0); }
    // Made from its template when there is none yet.
    BaseDocumentPage& pageAtIndex(size_t index) {
        // Leaves no gaps: with one page there, asking for index 3 makes three more. The pool frees
        // the temporary objects of each page before the next is made.
        while (pages_.size() <= index) {
            const BaseAutoreleasePool pool;
            addPage();
        }
        // Points to the page and not into the vector, so it stays valid when the vector grows.
        current_ = pages_[index].get();
        return *current_;
    }

private:
    void addPage();
    void drawTemplateItem(BaseDocumentItem& item, const NN<BaseDocumentPage>& page);

    const BaseDocumentRendererSection& section_;
    BaseDocumentRenderer& renderer_;
    std::vector<Owned<BaseDocumentPage>> pages_;
    BaseDocumentPage* current_ = nullptr;
    // By template, so that each one is saved once for a rendering and not again for each page.
    std::map<const BaseDocumentPage*, Owned<BaseDictionary>> savedTemplates_;
};

void BaseDocumentRendererSection::Pages::addPage() {
    // The template for the first page falls back to the general one. Without a name the page is a
    // plain portrait Letter; a name that doesn't exist gives the same page, but also an error.
    const PN<BaseString>& name = pages_.empty() && section_.firstPageTemplate_ ? section_.firstPageTemplate_
                                                                               : section_.anyPageTemplate_;
    const PN<BaseDocumentPage> source = renderer_.layout()->pageTemplateNamed(name);
    if (name && !source)
        renderer_.addValidationMessage(BaseString::stringWithFormat("Page template %S does not exist", name),
                                       ValidationSeverity::Error);

    // What the template leaves open is the section's.
    PageSize size = source ? source->pageSize() : PageSize::Letter;
    if (size == PageSize::Undefined)
        size = section_.pageSize_;
    PageOrientation orientation = source ? source->pageOrientation() : PageOrientation::portrait;
    if (orientation == PageOrientation::undefined)
        orientation = section_.pageOrientation_;

    const NN<BaseDocumentPage> page = renderer_.instantiatePage(size, orientation);
    // Has to come before the items are drawn, since drawTemplateItem() takes the index of the page
    // from the number of pages.
    pages_.emplace_back(page);
    if (!source)
        return;
    Owned<BaseDictionary>& saved = savedTemplates_[source.get()];
    if (!saved)
        saved = source->saveToDictionary();
    // Fills the new page from the saved form, which leaves the template itself as it was for the
    // pages to come.
    page->loadFromDictionary(saved);
    for (const auto& item :
         BaseTypedArray<BaseDocumentItem>::items(page->resolvedChildren(renderer_.layout().get())))
        drawTemplateItem(*item, page);
}

void BaseDocumentRendererSection::Pages::drawTemplateItem(BaseDocumentItem& item,
                                                          const NN<BaseDocumentPage>& page) {
    const BaseAutoreleasePool pool;
    if (auto* const frame = dynamic_cast<BaseDocumentFrame*>(&item))
        frame->setParent(page);
    item.bindContentTree(renderer_);
    if (auto* const table = dynamic_cast<BaseDocumentTable*>(&item)) {
        // A table of a template begins anew on each page and doesn't flow on to the next.
        TableProgress fromStart;
        table->renderOnPage(*page, static_cast<uint32_t>(pages_.size() - 1), fromStart);
    } else {
        item.drawTree(*page);
    }
}

// Rendering

void BaseDocumentRendererSection::render(BaseDocumentRenderer& renderer) {
    Pages pages(*this, renderer);
    for (const auto& item :
         BaseTypedArray<BaseDocumentItem>::items(resolvedChildren(renderer.layout().get()))) {
        const BaseAutoreleasePool pool;
        auto* const table = dynamic_cast<BaseDocumentTable*>(item.get());
        // All but tables need a page. Making one draws its template, which may share the item and gives it
        // another parent: that has to be over before the item is prepared.
        BaseDocumentPage* const page = table ? nullptr : &pages.currentPage();
        // A template may have left its page as the parent of a shared item, and here the item
        // belongs to no page frame.
        if (auto* const frame = dynamic_cast<BaseDocumentFrame*>(item.get()))
            frame->setParent(nullptr);
        item->bindContentTree(renderer);
        DebugManager::log(LogLevel::Info, "Rendering %S (%S)", item->name(), item->typeName());
        if (table)
            flowTable(renderer, *table, pages);
        else
            item->drawTree(*page);
    }

    constexpr int32_t maxPageCount = 10000; // bounds what a layout can ask for
    if (minimumPageCount_ > maxPageCount) {
        renderer.addValidationMessage(
            BaseString::stringWithFormat("A page count of %d is above the limit of %d", minimumPageCount_,
                                         maxPageCount),
            ValidationSeverity::Error);
        return;
    }
    // The test for a positive count comes first, because -1 cast to size_t would be a huge number.
    // Asking for the index count() adds exactly one page.
    while (minimumPageCount_ > 0 && pages.count() < static_cast<size_t>(minimumPageCount_))
        pages.pageAtIndex(pages.count());
}

void BaseDocumentRendererSection::flowTable(BaseDocumentRenderer& renderer, BaseDocumentTable& table,
                                            Pages& pages) const {
    TableProgress progress;
    // A table without rows asks for no page and leaves the current one as it is.
    progress.hasMore = table.hasRows();
    int stalledPages = 0;
    for (uint32_t i = 0; progress.hasMore; ++i) {
        const TableProgress before = progress;
        table.renderOnPage(pages.pageAtIndex(i), i, progress);
        stalledPages = progress == before ? stalledPages + 1 : 0;
        // Two pages in a row without progress end the table; any progress sets the count back to
        // 0. If pages 3 and 4 both leave the position unchanged, the error comes after page 4.
        // Otherwise a row that never fits would make pages without end.
        if (stalledPages == 2) {
            renderer.addValidationMessage(
                BaseString::stringWithFormat("Table %S: section %d, row %d does not fit in its destination "
                                             "frame. The rest of the table is not rendered",
                                             table.name(), progress.section, progress.row),
                ValidationSeverity::Error);
            return;
        }
    }
}
