#pragma once

// Private to the PDF output, as PDFDocument.h is.

#include "Documents/PDFDocument.h"

// A page of a PDF file, whose own coordinates are those of the canvas.
class PDFCanvas final : public DocumentCanvas {
public:
    PDFCanvas(PDFDocument& document, HPDF_Page page) : document_(document), page_(page) {}

    // DocumentCanvas
    void pushClip(const DocumentRect& rect) override;
    void popClip() override;
    void setStroke(const NN<BaseColor>& color, double width) override;
    void setFill(const NN<BaseColor>& color) override;
    void setFont(const NN<BaseDocumentFont>& font) override;
    void fillRect(const DocumentRect& rect) override;
    void circle(DocumentPoint center, double radius, Painting painting) override;
    void polyline(const DocumentPolygon& polyline) override;
    void evenOddRings(const NN<DocumentPolygons>& rings, Painting painting) override;
    void image(BaseDocumentImage& image, const DocumentRect& rect, double opacity) override;
    void textInRect(const NN<BaseString>& text, TextAlignment alignment, const DocumentRect& rect) override;
    void richText(const NN<RichTexts>& runs, TextAlignment alignment, const DocumentRect& rect) override;
    void spacedText(const NN<BaseString>& text, const DocumentRect& rect, double spacing) override;
    void rotatedText(const NN<BaseString>& text, TextAlignment alignment, DocumentPoint point,
                     double angle) override;
    uint32_t charsFitting(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                          double width) override;
    double wrappedHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) override;
    double textHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) override;

private:
    // What the page's graphics state holds, as far as it matters here.
    struct State {
        const PDFFont* font = nullptr;
        double fontSize = 0;
        float fillAlpha = 1;
        float strokeAlpha = 1;
        HPDF_ExtGState opacity = nullptr;
    };
    // Text is drawn while one exists.
    class TextObject;
    struct Line {
        std::u16string_view text; // without the blanks at its end
        size_t next;              // where the next line begins
        bool endsParagraph;
    };

    void applyFillColor(const BaseColor& color);
    void applyOpacity(float fillAlpha);
    void applyFont(const BaseDocumentFont& font);
    void showText(std::u16string_view text);
    Line lineAt(std::u16string_view text, size_t begin, const PDFFont& font, double size, double width);

    PDFDocument& document_;
    const HPDF_Page page_;
    State state_;
    std::vector<State> outerStates_; // of the open clips
};

// A number as libharu can take it: a NaN would spoil the rest of the page.
HPDF_REAL pdfNumber(double value);
