/*
 * Lays out a table over successive pages, and loads and saves its settings. renderOnPage takes up
 * where the TableProgress passed to it stands and leaves in it the row to go on with. For each
 * page a new PageLayout moves a cursor down from the top of the destination frame, towards smaller
 * y, and measures ahead before it draws. Measuring and drawing both fill the one cell that a
 * column owns, so what is in a cell holds only until the next cellFor for that column.
 */
#include "Documents/BaseDocumentTable.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentRenderer.h"

#include <algorithm>

// Loading and saving

bool BaseDocumentTable::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // A missing structure leaves this new, empty datasource, but one that can't be decoded leaves
    // null, so the other methods have to test datasource_ before they use it.
    datasource_ = makeObject<BaseDocumentTableDatasource>();
    const PN<BaseDictionary> structure = BaseDictionary::dictionaryForKey(dictionary, "structure");
    if (structure && !datasource_->decodeFromDictionary(structure))
        datasource_ = nullptr;
    alignment_ = valueNamed(BaseDictionary::stringForKey(dictionary, "alignment"), TableAlignment::left);
    destination_ = BaseDictionary::stringForKey(dictionary, "destination");
    alternateRowColor_ =
        BaseColor::colorWithHexString(BaseDictionary::stringForKey(dictionary, "alternate-row-color"));
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentTable::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentItem::saveToDictionary();
    dictionary->setObjectsForKeys({{"alignment", nameOf(alignment_)}, {"destination", destination_}});
    if (alternateRowColor_)
        dictionary->setObjectForKey(alternateRowColor_->hexString(), "alternate-row-color");
    if (datasource_)
        dictionary->setObjectForKey(datasource_->encodeToDictionary(), "structure");
    return dictionary;
}

void BaseDocumentTable::renameStyle(const NN<BaseString>& oldName, const NN<BaseString>& newName) {
    BaseDocumentItem::renameStyle(oldName, newName);
    if (datasource_)
        datasource_->renameStyle(oldName, newName);
}

void BaseDocumentTable::bindContent(BaseDocumentRenderer& renderer) {
    if (datasource_ && name())
        datasource_->loadContent(asBaseDictionary(renderer.contentForKey(name().nonNull())));
}

// Layout

namespace {
constexpr double roundingError = 0.001; // pt; rows that fill a frame exactly must fit

// Gives any rectangle a picture as frames have one.
class PictureFrame final : public BaseDocumentFrame {
public:
    using BaseDocumentFrame::BaseDocumentFrame;
    using BaseDocumentFrame::drawBackgroundImage;
};
} // namespace

// Places rows on one page, from the top of the frame downwards.
class BaseDocumentTable::PageLayout {
public:
    PageLayout(const BaseDocumentTable& table, BaseDocumentPage& page, const DocumentRect& frame,
               bool isFirstPage)
        : table_(table), page_(page), frame_(frame), isFirstPage_(isFirstPage), cursor_(frame.top()) {}

    // False when the page is full; the progress then says where to go on. So do the others that place.
    bool placeSections(TableProgress& progress);

private:
    using Entry = BaseDocumentTableDatasource::Entry;
    struct RowHeight {
        double height;
        bool endsPage;
    };

    bool placeSection(const Entry& entry, size_t& row);
    bool placeHeaders(const Entry& entry, size_t row);
    bool placeRow(const Entry& entry, size_t row, double left, double height);
    // Where the cursor would be after the section from the row on; not measured far below the frame.
    double cursorAfter(const Entry& entry, size_t row, double cursor);
    double cursorAfterRow(const Entry& entry, size_t row, const std::vector<Entry>& headers, double cursor);
    // After a heading, the headings that follow it, and the first row below them.
    double cursorAfterHeading(size_t section);

    std::vector<Entry> headersOf(const Entry& entry, size_t row) const;
    BaseDocumentTableCell& cellFor(const Entry& entry, size_t row, size_t column) const;
    RowHeight measuredRow(const Entry& entry, size_t row);
    double leftOf(const BaseDocumentTableSection& section) const;
    // With frame_.y at 50, a bottom edge of 49.9995 still fits and one of 49.9 doesn't.
    bool fits(double bottom) const { return bottom >= frame_.y - roundingError; }
    // Whether the next page may have more room. The first page may have a template of its own.
    bool canMoveOn() const { return hasRows_ || isFirstPage_; }

    const BaseDocumentTable& table_;
    BaseDocumentPage& page_;
    const DocumentRect frame_;
    const bool isFirstPage_;
    double cursor_;                                          // the lower edge of what is placed
    bool hasRows_ = false;                                   // headers don't count
    const BaseDocumentTableSection* continuation_ = nullptr; // starts the page in the middle of its block
    std::vector<const BaseDocumentTableSection*> headed_;    // the sections whose headers are being placed
};

void BaseDocumentTable::renderOnPage(BaseDocumentPage& page, uint32_t pageIndex,
                                     TableProgress& progress) const {
    // Set before the early returns, so that a table without sections or without its destination
    // frame ends here instead of asking for more pages.
    progress.hasMore = false;
    const PN<BaseDocumentRenderer> renderer = page.renderer();
    if (!renderer || !datasource_ || datasource_->sectionCount() == 0)
        return;
    const PN<BaseDocumentItem> destination =
        destination_ ? page.childNamed(destination_, renderer->layout().get()) : nullptr;
    if (const auto* const frame = dynamic_cast<BaseDocumentFrame*>(destination.get()))
        progress.hasMore = !PageLayout(*this, page, frame->rect(), pageIndex == 0).placeSections(progress);
    else
        renderer->addValidationMessage(
            BaseString::stringWithFormat(
                "Table %S: its destination frame %S is not on page %d. The rest of the table is not rendered",
                name(), destination_, pageIndex + 1),
            ValidationSeverity::Warning);
}

// Moves progress on in place. On false it names the first row still to be placed, such as section
// 2, row 5, and the row goes back to 0 only when a section is done.
bool BaseDocumentTable::PageLayout::placeSections(TableProgress& progress) {
    const BaseDocumentTableDatasource& datasource = *table_.datasource_;
    for (; progress.section < datasource.sectionCount(); ++progress.section, progress.row = 0) {
        const Entry entry = datasource.sectionAtIndex(progress.section);
        // The cursor is at the top only while nothing has taken up height, so a section without
        // any height before this one doesn't end the continuation. headersOf reads continuation_
        // to choose the headers.
        const bool continuesBlock = cursor_ == frame_.top() && datasource.hasRowsAbove(progress.section);
        continuation_ = continuesBlock ? entry.section : nullptr;
        // What is left of the section is measured as a whole, with its headers. If it doesn't fit
        // it waits for the next page, but on a later page without rows waiting again would gain
        // nothing, so it is reported and then placed row by row.
        if (!entry.section->isBreakable() && !fits(cursorAfter(entry, progress.row, cursor_))) {
            if (canMoveOn())
                return false;
            page_.reportIssue(
                BaseString::stringWithFormat("Table %S: non-breakable section %S is taller than its frame. "
                                             "It is split across pages",
                                             table_.name(), entry.name()),
                ValidationSeverity::Warning);
        }
        // Tested only before a heading's first row: if the heading doesn't fit together with what
        // cursorAfterHeading adds to it, it goes to the next page. Without canMoveOn a group
        // taller than the frame would be put off on every page.
        if (entry.section->keepsWithNext() && progress.row == 0 && !entry.rows().rows.empty() &&
            canMoveOn() && !fits(cursorAfterHeading(progress.section)))
            return false;
        if (!placeSection(entry, progress.row))
            return false;
    }
    return true;
}

bool BaseDocumentTable::PageLayout::placeSection(const Entry& entry, size_t& row) {
    const BaseDocumentTableSection& section = *entry.section;
    const TableRows& content = entry.rows();
    if (row > 0 && row == content.rows.size()) // its last row ended the page before
        return true;
    const double start = cursor_;
    if (!placeHeaders(entry, row))
        return false;
    const double left = leftOf(section);
    const double top = cursor_;
    for (; row < content.rows.size(); ++row) {
        const BaseAutoreleasePool pool;
        const auto [height, endsPage] = measuredRow(entry, row);
        // A page-break row without height isn't drawn. It has to be counted before leaving, or the
        // next page would meet the same row and end at once.
        if (endsPage && height == 0) {
            ++row;
            return false;
        }
        // A page-break row with a height is stretched to the bottom of the frame: with the cursor
        // at 300 and frame_.y at 50 it becomes 250 high.
        if (!placeRow(entry, row, left, endsPage ? cursor_ - frame_.y : height))
            return false;
    }
    // The minimum height counts from above the headers: with a start of 700 and a minimum of 100,
    // rows that end at 650 still move the cursor down to 600.
    cursor_ = std::min(cursor_, start - section.minimumHeight());
    // Reached only after the last row, so a section that breaks gets its picture on the page where
    // it ends, from below the headers down to the final cursor.
    if (content.image)
        makeObject<PictureFrame>(DocumentRect{left, cursor_, frame_.width, top - cursor_})
            ->drawBackgroundImage(page_, *content.image, *section.backgroundImageStyle(page_));
    return true;
}

bool BaseDocumentTable::PageLayout::placeRow(const Entry& entry, size_t row, double left, double height) {
    // headed_ has entries only while placeHeaders is at work, and it is empty again when the
    // section's own rows follow.
    const bool isHeader = !headed_.empty();
    if (!fits(cursor_ - height)) {
        const double room = cursor_ - frame_.y;
        // Headers are not clipped, and other rows only when moving on can't help. A row of 800 in
        // frames of 600 that is first in the table leaves the first page empty and is drawn 600
        // high on the second, if no headers take up room there.
        if (isHeader || canMoveOn() || room <= roundingError)
            return false;
        page_.reportIssue(
            BaseString::stringWithFormat("Table %S: section %S, row %d is taller than its frame "
                                         "(%.0f pt). It is clipped",
                                         table_.name(), entry.name(), row, height),
            ValidationSeverity::Warning);
        height = room;
    }
    cursor_ -= height;
    if (!isHeader)
        hasRows_ = true;

    const BaseDocumentTableSection& section = *entry.section;
    const PN<BaseColor> color = section.alternateRowColor() ? section.alternateRowColor()
                                : isHeader                  ? nullptr
                                                            : table_.alternateRowColor_;
    // Goes by the row's index in its section, not by its place on the page, so the alternation
    // runs on after a page break.
    if (row % 2 == 1 && color && color->alpha() != 0) {
        page_.setFillColor(color);
        page_.fillRect({left, cursor_, section.totalWidth(), height});
    }
    double x = left;
    for (size_t i = 0; i < section.columns().size(); ++i) {
        const double width = section.columns()[i]->width();
        BaseDocumentTableCell& cell = cellFor(entry, row, i);
        cell.setRect({x, cursor_, width, height});
        cell.draw(page_);
        x += width;
    }
    return true;
}

double BaseDocumentTable::PageLayout::leftOf(const BaseDocumentTableSection& section) const {
    const TableAlignment alignment =
        section.alignment() == TableAlignment::undefined ? table_.alignment_ : section.alignment();
    // In a frame of 500, columns of 400 in total move by 100 for right and by 50 for center.
    // Columns wider than the frame make the room negative and start left of it.
    const double room = frame_.width - section.totalWidth();
    return frame_.x + (alignment == TableAlignment::right    ? room
                       : alignment == TableAlignment::center ? room / 2
                                                             : 0);
}

// Headers

std::vector<BaseDocumentTableDatasource::Entry> BaseDocumentTable::PageLayout::headersOf(const Entry& entry,
                                                                                         size_t row) const {
    // One that starts on a new page, below the rest of its block on the page before, is headed like one that
    // goes on there, unless it has a beginning of its own.
    const bool isBeginning =
        row == 0 && (entry.section != continuation_ || !entry.section->headerSections(true).empty());
    std::vector<Entry> headers =
        table_.datasource_->sectionsNamed(entry.section->headerSections(isBeginning), entry.block);
    // One that stands above itself would never end.
    std::erase_if(headers, [&](const Entry& header) {
        // headed_ already holds the entry's section and those it is to stand above. If A is headed
        // by B and B by A, the A above B is dropped here and the recursion ends.
        const bool isAboveItself = std::ranges::find(headed_, header.section) != headed_.end();
        if (isAboveItself)
            DebugManager::log(LogLevel::Error, "Table %S: section %S can't be a header of itself",
                              table_.name(), header.section->name());
        return isAboveItself;
    });
    return headers;
}

// Only together with the row that follows them.
bool BaseDocumentTable::PageLayout::placeHeaders(const Entry& entry, size_t row) {
    // Pushed before headersOf, which searches headed_, and popped on failure too, so that the
    // section's own rows don't count as headers.
    headed_.push_back(entry.section);
    const std::vector<Entry> headers = headersOf(entry, row);
    // Tried together with the next row, so that no header is left alone at the bottom. When moving
    // on can't help, the headers are placed untested and placeRow decides.
    bool arePlaced = headers.empty() || !canMoveOn() || fits(cursorAfterRow(entry, row, headers, cursor_));
    for (size_t i = 0; arePlaced && i < headers.size(); ++i) {
        size_t headerRow = 0;
        arePlaced = placeSection(headers[i], headerRow);
    }
    headed_.pop_back();
    return arePlaced;
}

// Measuring

double BaseDocumentTable::PageLayout::cursorAfter(const Entry& entry, size_t row, double cursor) {
    const double start = cursor;
    headed_.push_back(entry.section);
    for (const Entry& header : headersOf(entry, row))
        cursor = cursorAfter(header, 0, cursor);
    headed_.pop_back();
    // Stops once a row runs out of the frame, so a result below it says that the section doesn't
    // fit, not how far it would reach.
    for (; row < entry.rows().rows.size() && fits(cursor); ++row) {
        const auto [height, endsPage] = measuredRow(entry, row);
        cursor = endsPage ? frame_.y : cursor - height;
    }
    return std::min(cursor, start - entry.section->minimumHeight());
}

double BaseDocumentTable::PageLayout::cursorAfterRow(const Entry& entry, size_t row,
                                                     const std::vector<Entry>& headers, double cursor) {
    for (const Entry& header : headers)
        cursor = cursorAfter(header, 0, cursor);
    return row < entry.rows().rows.size() ? cursor - measuredRow(entry, row).height : cursor;
}

// Adds up headings and sections without rows in full, then the headers and first row of the next
// other section, and stops there. With 60 left, headings of 20 and 15 and a row of 30 end 5 below
// the frame, so the heading can't stay.
double BaseDocumentTable::PageLayout::cursorAfterHeading(size_t section) {
    double cursor = cursor_;
    for (; section < table_.datasource_->sectionCount() && fits(cursor); ++section) {
        const Entry entry = table_.datasource_->sectionAtIndex(section);
        if (entry.section->keepsWithNext() || entry.rows().rows.empty()) {
            cursor = cursorAfter(entry, 0, cursor);
            continue;
        }
        headed_.push_back(entry.section);
        cursor = cursorAfterRow(entry, 0, headersOf(entry, 0), cursor);
        headed_.pop_back();
        break;
    }
    return cursor;
}

// One page-break cell is enough to end the page, and it adds no height of its own. rowHeightFor
// sets the final height even if no cell was measured and the content height is 0.
BaseDocumentTable::PageLayout::RowHeight BaseDocumentTable::PageLayout::measuredRow(const Entry& entry,
                                                                                    size_t row) {
    const BaseDocumentTableSection& section = *entry.section;
    double contentHeight = 0;
    bool endsPage = false;
    for (size_t i = 0; i < section.columns().size(); ++i) {
        const BaseDocumentTableCell& cell = cellFor(entry, row, i);
        if (cell.mode(page_) == TableCellMode::PageBreak)
            endsPage = true;
        else if (section.measuresRows())
            contentHeight =
                std::max(contentHeight, cell.heightForWidth(page_, section.columns()[i]->width()));
    }
    return {section.rowHeightFor(contentHeight), endsPage};
}

// The column's cell with the row's content and the style that is nearest to it.
BaseDocumentTableCell& BaseDocumentTable::PageLayout::cellFor(const Entry& entry, size_t row,
                                                              size_t column) const {
    // Fills in for the cells that a short row lacks: with 4 columns and 2 cells, columns 2 and 3
    // get it, which clears the row before.
    static const TableCellContent nothing;
    const BaseDocumentTableColumn& owner = *entry.section->columns()[column];
    const TableRow& cells = entry.rows().rows[row];
    const PN<BaseString>& sectionStyle =
        entry.section->styleName() ? entry.section->styleName() : table_.styleName();
    // setContent prefers the content's own style. The one given here is the column's, else the
    // section's, else the table's.
    owner.cell()->setContent(column < cells.size() ? cells[column] : nothing,
                             owner.styleName() ? owner.styleName() : sectionStyle);
    return *owner.cell();
}
