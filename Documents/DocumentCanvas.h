#pragma once

#include "Core/Utility/BaseColor.h"
#include "Documents/BaseDocumentFont.h"
#include "Documents/DocumentGeometry.h"

// A stretch of text in one font.
class BaseRichText final : public BaseObject {
public:
    BaseRichText(const NN<BaseString>& text, const NN<BaseDocumentFont>& font) : text_(text), font_(font) {}

    const NN<BaseString>& text() const { return text_; }
    const NN<BaseDocumentFont>& font() const { return font_; }

private:
    const Owned<BaseString> text_;
    const Owned<BaseDocumentFont> font_;
};
using RichTexts = BaseTypedArray<BaseRichText>;

enum class PageSize : int8_t {
    Undefined = -1,
    Letter,
    Legal,
    A3,
    A4,
    A5,
    B4,
    B5,
    Executive,
    US4x6,
    US4x8,
    US5x7,
    Comm10,
};
constexpr SmartEnumBase namesOf(PageSize) {
    return "Undefined = -1, Letter = 0, Legal, A3, A4, A5, B4, B5, Executive, US4x6, US4x8, US5x7, Comm10,S8";
}

enum class PageOrientation : int8_t { undefined = -1, portrait, landscape };
constexpr SmartEnumBase namesOf(PageOrientation) {
    return "undefined = -1, portrait, landscape,S8";
}

// What a page is painted on; one implementation writes PDF. All geometry is in page coordinates. Paths and
// circles are filled, stroked or both, as the caller says: it has set the colours before.
class DocumentCanvas {
public:
    virtual ~DocumentCanvas() = default;

    struct Painting {
        bool isFilled;
        bool isStroked;
    };

    virtual void pushClip(const DocumentRect& rect) = 0;
    virtual void popClip() = 0;
    virtual void setStroke(const NN<BaseColor>& color, double width) = 0;
    virtual void setFill(const NN<BaseColor>& color) = 0;
    virtual void setFont(const NN<BaseDocumentFont>& font) = 0; // text has the font's colour

    virtual void fillRect(const DocumentRect& rect) = 0;
    virtual void circle(DocumentPoint center, double radius, Painting painting) = 0;
    virtual void polyline(const DocumentPolygon& polyline) = 0;
    // By the even-odd rule; rings of fewer than three points are left out.
    virtual void evenOddRings(const NN<DocumentPolygons>& rings, Painting painting) = 0;
    // Stretched to the rectangle. The opacity goes from 0 to 1.
    virtual void image(BaseDocumentImage& image, const DocumentRect& rect, double opacity) = 0;

    // Wrapped into the rectangle from its top.
    virtual void textInRect(const NN<BaseString>& text, TextAlignment alignment,
                            const DocumentRect& rect) = 0;
    virtual void richText(const NN<RichTexts>& runs, TextAlignment alignment, const DocumentRect& rect) = 0;
    // A character for each step from the rectangle's left.
    virtual void spacedText(const NN<BaseString>& text, const DocumentRect& rect, double spacing) = 0;
    // One line that starts at the point, ends there or has its middle there, turned about it by degrees.
    virtual void rotatedText(const NN<BaseString>& text, TextAlignment alignment, DocumentPoint point,
                             double angle) = 0;

    // Measuring, which paints nothing. The count of characters that fit in a line, up to a line end.
    virtual uint32_t charsFitting(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                                  double width) = 0;
    virtual double wrappedHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                                 double width) = 0;
    // What textInRect needs to show the whole text.
    virtual double textHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) = 0;
};
