/*
 * Checks what a document draws and hands it to the page's canvas. An operation first tests that a
 * usable colour or font is set and reports where not, then asks paints(), then moves its
 * coordinates by the corner of the drawing area. Since the checks come before paints(), the
 * counting pass reports what the drawing pass would. The size has to be set before open(), and
 * beginWidget() and endWidget() switch the drawing area between the sheet and one rectangle.
 */
#include "Documents/BaseDocumentPage.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentRenderer.h"

BaseDocumentPage::BaseDocumentPage(BaseDocumentRenderer& renderer)
    : renderer_(renderer.getWeakReference()),
      showsFrames_(ConfigurationManager::sharedInstance()->getBool("document_display_debug_frames")) {}

// The page holds its renderer weakly and doesn't keep it alive, so callers must be ready for null.
PN<BaseDocumentRenderer> BaseDocumentPage::renderer() const {
    return WeakRefObject::getAs<BaseDocumentRenderer>(renderer_);
}

NN<BaseDocumentStyle> BaseDocumentPage::styleNamed(const PN<BaseString>& name) const {
    const PN<BaseDocumentRenderer> owner = renderer();
    return owner ? owner->styleNamed(name) : NN<BaseDocumentStyle>(makeObject<BaseDocumentStyle>());
}

// The sheet

DocumentRect BaseDocumentPage::sheetFor(PageSize size, PageOrientation orientation) {
    // Width and height in portrait, indexed by the value of PageSize: the rows must stay in the
    // order of that enumeration.
    constexpr struct {
        double width, height;
    } sheets[] = {{612, 792}, {612, 1008}, {842, 1190}, {595, 842}, {420, 595}, {709, 1001},
                  {499, 709}, {522, 756},  {289, 430},  {289, 575}, {360, 504}, {297, 684}};
    // Answered before the table is read; the orientation doesn't matter here.
    if (size == PageSize::Undefined)
        return {0, 0, 100, 100};
    const auto [width, height] = sheets[static_cast<size_t>(size)];
    // Only landscape swaps the sides, so A4 turns from 595 x 842 into 842 x 595. An undefined
    // orientation counts as portrait.
    return orientation == PageOrientation::landscape ? DocumentRect{0, 0, height, width}
                                                     : DocumentRect{0, 0, width, height};
}

void BaseDocumentPage::setSize(PageSize size, PageOrientation orientation) {
    // The canvas is made for a page that already has its size, so a later change is refused and
    // nothing is altered.
    if (canvas_) {
        DebugManager::log(LogLevel::Error,
                          "Can't update page size after the backend canvas has been created");
        return;
    }
    pageSize_ = size;
    pageOrientation_ = orientation;
    setRect(sheetFor(size, orientation));
    // Must equal rect() while no widget is open, because endWidget() tells by this that there is
    // nothing to close.
    drawingArea_ = rect();
}

void BaseDocumentPage::open(std::unique_ptr<DocumentCanvas> canvas, int32_t pageNumber, bool isDryRun) {
    // A counting pass gets a canvas too, as the measuring methods need one; isDryRun only keeps
    // paints() false.
    canvas_ = std::move(canvas);
    pageNumber_ = pageNumber;
    isDryRun_ = isDryRun;
}

PageOrientation BaseDocumentPage::orientationNamed(const PN<BaseString>& name) {
    return name ? static_cast<PageOrientation>(namesOf(PageOrientation()).convert(name))
                : PageOrientation::undefined;
}

bool BaseDocumentPage::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    if (!canvas_) {
        pageSize_ = valueNamed(BaseDictionary::stringForKey(dictionary, "page-size"), PageSize::Undefined);
        pageOrientation_ = orientationNamed(BaseDictionary::stringForKey(dictionary, "page-orientation"));
    }
    return BaseDocumentItem::loadFromDictionary(dictionary);
}

NN<BaseDictionary> BaseDocumentPage::saveToDictionary() const {
    const NN<BaseDictionary> dictionary = BaseDocumentFrame::saveToDictionary();
    dictionary->setObjectsForKeys(
        {{"page-size", nameOf(pageSize_)}, {"page-orientation", nameOf(pageOrientation_)}});
    return dictionary;
}

// Reporting

void BaseDocumentPage::reportIssue(TextView text, ValidationSeverity severity) {
    if (const PN<BaseDocumentRenderer> owner = renderer())
        owner->addValidationMessage(BaseString::stringWithFormat("On page %d: %s", pageNumber_, text),
                                    severity);
    else
        DebugManager::log(LogLevel::Warning, "Page without document: %s", text);
}

// Hands the condition back so that it can stand in a chain before paints(). The other way round,
// the counting pass would miss the message.
bool BaseDocumentPage::check(bool condition, TextView message, ValidationSeverity severity) {
    if (!condition)
        reportIssue(message, severity);
    return condition;
}

bool BaseDocumentPage::requireFont() {
    return check(hasFont_, "Attempt to render text but no font was set", ValidationSeverity::Error);
}

// Colours and fonts

void BaseDocumentPage::setFillColor(const PN<BaseColor>& color) {
    // The flag is kept in a counting pass as well, since later checks rely on it. A clear colour
    // only lowers the flag; the canvas keeps its earlier colour, which painting() then tells it
    // not to use.
    isFilling_ = color && color->alpha() != 0;
    if (isFilling_ && paints())
        canvas_->setFill(color.nonNull());
}

void BaseDocumentPage::setStrokeColor(const PN<BaseColor>& color, double width) {
    // Visibility is tested before the width, so that switching strokes off with a null or clear
    // colour and width 0 isn't reported.
    const bool isVisible = color && color->alpha() != 0;
    isStroking_ =
        isVisible && check(width != 0, "Attempt to set a stroke color with a stroke thickness of 0.0");
    if (isStroking_ && paints())
        canvas_->setStroke(color.nonNull(), width);
}

void BaseDocumentPage::setFont(const PN<BaseDocumentFont>& font) {
    // Null is reported and also forgets the font set before, so text that follows is refused until
    // a new one is set.
    hasFont_ = check(font.get() != nullptr, "Attempt to set a NULL font");
    if (hasFont_ && paints())
        canvas_->setFont(font.nonNull());
}

// Shapes

void BaseDocumentPage::fillRect(const DocumentRect& rect) {
    if (check(isFilling_, "Attempt to fill a rectange with an invalid fill style") && paints())
        canvas_->fillRect(toPage(rect));
}

void BaseDocumentPage::drawCircle(DocumentPoint center, double radius) {
    // One of the two styles is enough; painting() tells the canvas which of them to use.
    if (check(isFilling_ || isStroking_, "Attempt to draw a circle with no valid style") && paints())
        canvas_->circle(toPage(center), radius, painting());
}

void BaseDocumentPage::drawLine(DocumentPoint from, DocumentPoint to) {
    if (check(isStroking_, "Attempt to draw a line with an invalid stroke style") && paints())
        canvas_->polyline(
            *makeObject<DocumentPolygon>(std::initializer_list<DocumentPoint>{toPage(from), toPage(to)}));
}

NN<DocumentPolygon> BaseDocumentPage::toPage(const DocumentPolygon& polygon) const {
    // A new polygon is filled, so the caller's points stay relative to the widget and can be drawn
    // again elsewhere.
    auto moved = makeObject<DocumentPolygon>();
    for (const DocumentPoint& point : polygon.points())
        moved->appendPoint(toPage(point));
    return moved;
}

void BaseDocumentPage::drawPolyline(const DocumentPolygon& polyline) {
    // Without points there is nothing to draw, so this is tested first and needs no stroke style.
    if (!polyline.points().empty() &&
        check(isStroking_, "Attempt to draw a polyline with an invalid stroke style") && paints())
        canvas_->polyline(*toPage(polyline));
}

void BaseDocumentPage::drawMultiPolygon(const NN<DocumentPolygons>& rings) {
    if (!check(isFilling_ || isStroking_,
               "Attempt to draw a polygon with an invalid stroke and fill style") ||
        !paints())
        return;
    // Made outside the loop's pools because it is used after them. A pool for each ring keeps the
    // temporary objects of many rings from piling up.
    const auto moved = makeObject<DocumentPolygons>();
    for (const auto& ring : DocumentPolygons::items(rings)) {
        const BaseAutoreleasePool pool;
        moved->addObject(toPage(*ring));
    }
    // The rings go to the canvas in one call: under the even-odd rule a ring inside another is a
    // hole, which would be lost if they were painted one by one.
    canvas_->evenOddRings(moved, painting());
}

void BaseDocumentPage::drawImage(BaseDocumentImage& image, const DocumentRect& rect, double opacity) {
    // An image needs neither colour nor font, so there is nothing to report; with an opacity of 0
    // it is left out.
    if (opacity > 0 && paints())
        canvas_->image(image, toPage(rect), opacity);
}

// Text

namespace {
bool isEmpty(const PN<BaseString>& text) {
    return !text || text->length() == 0;
}
} // namespace

void BaseDocumentPage::drawTextInRect(const PN<BaseString>& text, TextAlignment alignment,
                                      const DocumentRect& rect) {
    // Emptiness is tested before the font, so an empty text is no issue on a page without one.
    if (!isEmpty(text) && requireFont() && paints())
        canvas_->textInRect(text.nonNull(), alignment, toPage(rect));
}

void BaseDocumentPage::drawRichText(const NN<RichTexts>& runs, TextAlignment alignment,
                                    const DocumentRect& rect) {
    if (BaseArray::count(runs) > 0 && requireFont() && paints())
        canvas_->richText(runs, alignment, toPage(rect));
}

void BaseDocumentPage::drawTextAtPoint(const PN<BaseString>& text, TextAlignment alignment,
                                       DocumentPoint point, double angle) {
    if (!isEmpty(text) && requireFont() && paints())
        canvas_->rotatedText(text.nonNull(), alignment, toPage(point), angle);
}

void BaseDocumentPage::drawSpacedText(const PN<BaseString>& text, const DocumentRect& rect, double spacing) {
    if (!isEmpty(text) && requireFont() && paints())
        canvas_->spacedText(text.nonNull(), toPage(rect), spacing);
}

uint32_t BaseDocumentPage::charsFittingWidth(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                                             double width) {
    // Asks for the canvas and not for paints(), so that counting measures as drawing does and
    // breaks pages alike. A page without a canvas answers 0.
    return canvas_ ? canvas_->charsFitting(text, font, width) : 0;
}

double BaseDocumentPage::wrappedTextHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                                           double width) {
    return canvas_ ? canvas_->wrappedHeight(text, font, width) : 0;
}

double BaseDocumentPage::textHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                                    double width) {
    return canvas_ ? canvas_->textHeight(text, font, width) : 0;
}

// Widgets

void BaseDocumentPage::beginWidget(const DocumentRect& rect) {
    // The same rectangle again keeps the open clip. This also covers the whole sheet while no
    // widget is open.
    if (rect == drawingArea_)
        return;
    // Widgets don't nest, so the open one is closed first; its clip must be popped before another
    // is pushed.
    endWidget();
    if (rect == this->rect())
        return;
    // Lets a widget end slightly past the sheet, as sums of fractions do: on a width of 612, an
    // edge at 612.0005 passes.
    constexpr double roundingError = 0.001;
    if (!check(rect.isInside(this->rect(), roundingError), "Attempt to draw a widget outside of the page",
               ValidationSeverity::Error))
        return;
    // Reached only by a rectangle that passed. After a refused one the area is still the sheet,
    // and drawing goes on from the sheet's corner.
    drawingArea_ = rect;
    if (paints())
        canvas_->pushClip(rect);
}

void BaseDocumentPage::endWidget() {
    // No widget is open, so a call too many does nothing and each popClip() has its pushClip().
    if (drawingArea_ == rect())
        return;
    drawingArea_ = rect();
    if (paints())
        canvas_->popClip();
}
