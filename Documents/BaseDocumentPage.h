#pragma once

#include "Core/Utility/BaseValidationResults.h"
#include "Documents/BaseDocumentFrame.h"
#include "Documents/DocumentCanvas.h"

#include <memory>

// A sheet, and what everything in a document draws on. The drawing operations check that a usable colour or
// font is set, report to the renderer where not, and move what they draw into the open widget. The counting
// pass checks and measures but paints nothing. Colours, line width and font stay set from one item to the
// next.
class BaseDocumentPage final : public BaseDocumentFrame {
public:
    explicit BaseDocumentPage(BaseDocumentRenderer& renderer);

    PN<BaseDocumentRenderer> renderer() const;
    NN<BaseDocumentStyle> styleNamed(const PN<BaseString>& name) const;
    int32_t pageNumber() const { return pageNumber_; } // from 1; -1 for a template
    PageSize pageSize() const { return pageSize_; }
    PageOrientation pageOrientation() const { return pageOrientation_; }
    bool showsFrames() const { return showsFrames_; } // outlined, to see where they are
    // False while pages are only counted: what is costly to draw can then be left out.
    bool paints() const { return canvas_ && !isDryRun_; }

    // From now on the page has a canvas, and its size and orientation stay.
    void open(std::unique_ptr<DocumentCanvas> canvas, int32_t pageNumber, bool isDryRun);
    void setSize(PageSize size, PageOrientation orientation);
    static DocumentRect sheetFor(PageSize size, PageOrientation orientation);
    // Null is undefined; throws for a text that names none.
    static PageOrientation orientationNamed(const PN<BaseString>& name);
    // "On page 3: ..." among the renderer's messages.
    void reportIssue(TextView text, ValidationSeverity severity);

    void setFillColor(const PN<BaseColor>& color); // null or a transparent colour: no filling
    void setStrokeColor(const PN<BaseColor>& color, double width);
    void setFont(const PN<BaseDocumentFont>& font);

    void fillRect(const DocumentRect& rect);
    void drawCircle(DocumentPoint center, double radius);
    void drawLine(DocumentPoint from, DocumentPoint to);
    void drawPolyline(const DocumentPolygon& polyline);
    void drawMultiPolygon(const NN<DocumentPolygons>& rings);
    void drawImage(BaseDocumentImage& image, const DocumentRect& rect, double opacity = 1);
    void drawTextInRect(const PN<BaseString>& text, TextAlignment alignment, const DocumentRect& rect);
    void drawRichText(const NN<RichTexts>& runs, TextAlignment alignment, const DocumentRect& rect);
    void drawTextAtPoint(const PN<BaseString>& text, TextAlignment alignment, DocumentPoint point,
                         double angle);
    void drawSpacedText(const PN<BaseString>& text, const DocumentRect& rect, double spacing);
    uint32_t charsFittingWidth(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width);
    double wrappedTextHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width);
    // What drawTextInRect needs to show the whole text.
    double textHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width);

    // Between them the rectangle is all that can be drawn on, and its corner is the origin. Widgets don't
    // nest.
    void beginWidget(const DocumentRect& rect);
    void endWidget();

    // BaseSerializableModuleAbstract; an open page takes only the items of a template
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

private:
    // Answers the condition; reports the message where it does not hold.
    bool check(bool condition, TextView message, ValidationSeverity severity = ValidationSeverity::Warning);
    bool requireFont();
    DocumentPoint toPage(DocumentPoint point) const { return point + drawingArea_.origin(); }
    NN<DocumentPolygon> toPage(const DocumentPolygon& polygon) const;
    DocumentRect toPage(const DocumentRect& rect) const { return rect.movedBy(drawingArea_.origin()); }
    DocumentCanvas::Painting painting() const { return {isFilling_, isStroking_}; }

    const Owned<WeakRefObject> renderer_;
    const bool showsFrames_;
    std::unique_ptr<DocumentCanvas> canvas_;
    DocumentRect drawingArea_; // the sheet, or the open widget
    int32_t pageNumber_ = -1;
    PageSize pageSize_ = PageSize::Letter;
    PageOrientation pageOrientation_ = PageOrientation::portrait;
    bool isDryRun_ = false;
    bool isFilling_ = false;
    bool isStroking_ = false;
    bool hasFont_ = false;
};
