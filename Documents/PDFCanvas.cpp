/*
 * Turns canvas calls into libharu operations on one page of a PDFDocument, whose newCanvas adds
 * the page and sets its size. Colours and opacity stay in force on the page, so the caller sets
 * them before the shapes that use them. The canvas keeps both alphas and the last opacity object
 * in state_, and stacks copies of it in step with the page's own saved graphics states.
 */
#include "Documents/PDFCanvas.h"

#include "Core/Utility/DebugManager.h"
#include "Documents/BaseDocumentImage.h"
#include "Documents/BaseDocumentPage.h"

#include <algorithm>
#include <cmath>

// NaN is dealt with first, because std::clamp would hand it through. Clamping before the cast
// matters too, as a double beyond the range of a float has no defined conversion.
HPDF_REAL pdfNumber(double value) {
    constexpr double limit = HPDF_LIMIT_MAX_REAL; // infinities would add up to a NaN
    return std::isnan(value) ? 0 : static_cast<HPDF_REAL>(std::clamp(value, -limit, limit));
}

// Clips

void PDFCanvas::pushClip(const DocumentRect& rect) {
    const PDFDocument::Operation operation(document_);
    // Saved together with the page's graphics state, so that popClip can take both back.
    outerStates_.push_back(state_);
    HPDF_Page_GSave(page_);
    HPDF_Page_Rectangle(page_, pdfNumber(rect.x), pdfNumber(rect.y), pdfNumber(rect.width),
                        pdfNumber(rect.height));
    // In PDF a clip takes effect with the operator that ends the path, so EndPath has to follow;
    // it paints nothing itself. The new clip is cut with the one already in force.
    HPDF_Page_Clip(page_);
    HPDF_Page_EndPath(page_);
}

// Needs an earlier pushClip that is still open, since back() has no meaning on an empty stack. If
// state_ were not restored here, applyOpacity could take an opacity for set that the page has just
// dropped, and skip it.
void PDFCanvas::popClip() {
    const PDFDocument::Operation operation(document_);
    HPDF_Page_GRestore(page_);
    state_ = outerStates_.back();
    outerStates_.pop_back();
}

// Colours

void PDFCanvas::setStroke(const NN<BaseColor>& color, double width) {
    const PDFDocument::Operation operation(document_);
    // A mitre is 1 / sin(angle / 2) times as long as the line is wide, which is above 1 at any
    // bend, so mitred corners are cut flat and sharp ones do not stick out.
    HPDF_Page_SetMiterLimit(page_, 1);
    HPDF_Page_SetRGBStroke(page_, color->red(), color->green(), color->blue());
    HPDF_Page_SetLineWidth(page_, pdfNumber(width));
    // Stored before the call, because applyOpacity reads the stroke's alpha from state_ and takes
    // just the fill's as an argument.
    state_.strokeAlpha = color->alpha();
    applyOpacity(state_.fillAlpha);
}

void PDFCanvas::setFill(const NN<BaseColor>& color) {
    const PDFDocument::Operation operation(document_);
    applyFillColor(*color);
    state_.fillAlpha = color->alpha();
    applyOpacity(state_.fillAlpha);
}

// Writes the colour only when it changes, which keeps the page's content short. The current one is
// asked of libharu, which restores it with the graphics state, so state_ needs no copy.
void PDFCanvas::applyFillColor(const BaseColor& color) {
    const HPDF_RGBColor current = HPDF_Page_GetRGBFill(page_);
    if (color.red() != current.r || color.green() != current.g || color.blue() != current.b)
        HPDF_Page_SetRGBFill(page_, color.red(), color.green(), color.blue());
}

// One PDF opacity object holds both alphas, so they are always set together. Values outside the
// open range from 0 to 1 count as opaque: 0.5 stays, 0 becomes 1. The object is remembered only if
// it was set, so a failed attempt is repeated next time.
void PDFCanvas::applyOpacity(float fillAlpha) {
    const auto visible = [](float alpha) { return alpha > 0 && alpha < 1 ? alpha : 1; };
    const HPDF_ExtGState opacity = document_.opacity(visible(fillAlpha), visible(state_.strokeAlpha));
    if (opacity != state_.opacity && HPDF_Page_SetExtGState(page_, opacity) == HPDF_OK)
        state_.opacity = opacity;
}

// Shapes

namespace {
// A path that is neither filled nor stroked still has to be ended, or libharu would refuse the
// operations that may not stand within a path.
void paint(HPDF_Page page, DocumentCanvas::Painting painting) {
    if (painting.isFilled && painting.isStroked)
        HPDF_Page_FillStroke(page);
    else if (painting.isFilled)
        HPDF_Page_Fill(page);
    else if (painting.isStroked)
        HPDF_Page_Stroke(page);
    else
        HPDF_Page_EndPath(page);
}

// Needs at least one point, which both callers check. The path stays open, for the caller to close
// or paint.
void addPath(HPDF_Page page, const std::vector<DocumentPoint>& points) {
    HPDF_Page_MoveTo(page, pdfNumber(points.front().x), pdfNumber(points.front().y));
    for (size_t i = 1; i < points.size(); ++i)
        HPDF_Page_LineTo(page, pdfNumber(points[i].x), pdfNumber(points[i].y));
}
} // namespace

void PDFCanvas::fillRect(const DocumentRect& rect) {
    const PDFDocument::Operation operation(document_);
    HPDF_Page_Rectangle(page_, pdfNumber(rect.x), pdfNumber(rect.y), pdfNumber(rect.width),
                        pdfNumber(rect.height));
    HPDF_Page_Fill(page_);
}

void PDFCanvas::circle(DocumentPoint center, double radius, Painting painting) {
    const PDFDocument::Operation operation(document_);
    HPDF_Page_Circle(page_, pdfNumber(center.x), pdfNumber(center.y), pdfNumber(radius));
    paint(page_, painting);
}

void PDFCanvas::polyline(const DocumentPolygon& polyline) {
    if (polyline.points().empty())
        return;
    const PDFDocument::Operation operation(document_);
    addPath(page_, polyline.points());
    HPDF_Page_Stroke(page_);
}

void PDFCanvas::evenOddRings(const NN<DocumentPolygons>& rings, Painting painting) {
    const PDFDocument::Operation operation(document_);
    // The rings are gathered in one path and painted together, because only then does a ring
    // inside another cut a hole. With no usable ring there is no path to paint, hence the early
    // return.
    bool isEmpty = true;
    for (const auto& ring : DocumentPolygons::items(rings)) {
        if (ring->points().size() < 3)
            continue;
        addPath(page_, ring->points());
        HPDF_Page_ClosePath(page_);
        isEmpty = false;
    }
    if (isEmpty)
        return;
    if (painting.isFilled && painting.isStroked)
        HPDF_Page_EofillStroke(page_);
    else if (painting.isFilled)
        HPDF_Page_Eofill(page_);
    else
        HPDF_Page_Stroke(page_);
}

void PDFCanvas::image(BaseDocumentImage& image, const DocumentRect& rect, double opacity) {
    const PDFDocument::Operation operation(document_);
    if (const HPDF_Image picture = document_.imageOf(image)) {
        applyOpacity(static_cast<float>(opacity)); // a page paints pictures as it fills
        HPDF_Page_DrawImage(page_, picture, pdfNumber(rect.x), pdfNumber(rect.y), pdfNumber(rect.width),
                            pdfNumber(rect.height));
        // Puts the fill's own alpha back, so that the picture's opacity does not reach later
        // fills.
        applyOpacity(state_.fillAlpha);
        return;
    }
    const PN<BaseString> path = image.resolvedPath();
    DebugManager::log(LogLevel::Warning, "Unable to load image%s",
                      path ? BaseString::stringWithFormat(" at path %S", path) : " from image raw data"_S);
}

// Pages

std::unique_ptr<DocumentCanvas> PDFDocument::newCanvas(const BaseDocumentPage& page) {
    const Operation operation(*this);
    const HPDF_Page sheet = HPDF_AddPage(document_);
    if (!sheet)
        return nullptr;
    // A page of no known size is A4, one of no known orientation stands upright.
    const PageOrientation orientation = page.pageOrientation();
    // Undefined is -1 and must not reach the cast below, which relies on PageSize having the order
    // of HPDF_PageSizes; A4 is 3 in both. The error is reported, but the canvas is still returned.
    // The orientation is not looked at in this case, so such a page is upright even if landscape
    // was asked for.
    if (page.pageSize() == PageSize::Undefined) {
        reportError(HPDF_PAGE_INVALID_SIZE, 0);
    } else {
        HPDF_Page_SetSize(sheet, static_cast<HPDF_PageSizes>(page.pageSize()),
                          orientation == PageOrientation::landscape ? HPDF_PAGE_LANDSCAPE
                                                                    : HPDF_PAGE_PORTRAIT);
        if (orientation == PageOrientation::undefined)
            reportError(HPDF_PAGE_INVALID_DIRECTION, 0);
    }
    return std::make_unique<PDFCanvas>(*this, sheet);
}
