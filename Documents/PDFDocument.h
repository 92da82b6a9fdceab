#pragma once

// Private to the PDF output: nothing else sees the types of libharu.

#include "Documents/DocumentCanvas.h"
#include "Platform/LineBreaks.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

#include <hpdf.h>

class BaseDocumentPage;
class BaseDocumentRenderer;
class BaseImage;
class PDFDocument;

// A font of an open document. All lengths are those at a size of 1 pt. Characters that it lacks are measured
// and drawn in another font of the document that has them.
//
// Texts are measured and written as UTF-16 with one unit for each character, so that an index is a count of
// characters.
class PDFFont {
public:
    // In an encoding of single bytes, its characters are all that the font can show.
    PDFFont(PDFDocument& document, HPDF_Font font, HPDF_Encoder encoding);

    HPDF_Font handle() const { return font_; }
    double top() const { return top_; } // of the tallest character above the baseline
    double bottom() const { return bottom_; }
    double width(char16_t character) const;
    double width(std::u16string_view text) const;

    bool has(char16_t character) const;
    const PDFFont& fontFor(char16_t character) const; // itself for what no font has

    // What no font has a place for becomes '?', and control characters other than line ends become blanks.
    std::u16string charactersOf(const NN<BaseString>& text) const;
    // For libharu; of characters that the font shows itself.
    std::string encode(std::u16string_view text) const;

private:
    PDFDocument& document_;
    HPDF_Font font_;
    std::u16string upperHalf_; // the characters of the bytes from 0x80 on; empty for a Unicode font
    double top_, bottom_;
    mutable std::vector<int16_t> widths_; // in 1/1000, by character, as they are asked for
};

// A PDF file in the making, with the fonts, pictures and opacities that its pages share. What libharu reports
// goes to the log and to the renderer's messages.
class PDFDocument {
public:
    // Null when libharu can't start one.
    static std::unique_ptr<PDFDocument> open(BaseDocumentRenderer& renderer);
    explicit PDFDocument(BaseDocumentRenderer& renderer);
    ~PDFDocument();
    PDFDocument(const PDFDocument&) = delete;
    PDFDocument& operator=(const PDFDocument&) = delete;

    std::unique_ptr<DocumentCanvas>
    newCanvas(const BaseDocumentPage& page); // null when there can't be a page
    bool save(const NN<BaseString>& path);

    // Helvetica in place of a font that can't be had.
    const PDFFont& fontNamed(const NN<BaseString>& name);
    const PDFFont* fallbackFor(char16_t character);     // null for what no font has
    HPDF_Image imageOf(const BaseDocumentImage& image); // null when it can't be read
    HPDF_ExtGState opacity(float fillAlpha, float strokeAlpha);
    Platform::LineBreaks& lineBreaks() { return lineBreaks_; }

    // Around each operation. While an error is pending, libharu draws nothing and reports it again at every
    // call: an operation begins and ends without one, and reports equal errors once.
    class Operation {
    public:
        explicit Operation(PDFDocument& document) : document_(document) {
            document.reportedErrors_.clear();
            document.forgetError();
        }
        ~Operation() { document_.forgetError(); }
        Operation(const Operation&) = delete;
        Operation& operator=(const Operation&) = delete;

    private:
        PDFDocument& document_;
    };
    void forgetError() { HPDF_ResetError(document_); }
    void reportError(HPDF_STATUS error, HPDF_STATUS detail);

private:
    PDFFont loadFont(const NN<BaseString>& name);
    const char* loadTrueType(const NN<BaseString>& name); // answers libharu's name for it, null for none
    HPDF_Image loadImage(const NN<BaseString>& path);
    HPDF_Image embed(const PN<BaseImage>& pixels);

    BaseDocumentRenderer& renderer_;
    const HPDF_Doc document_;
    std::map<std::string, PDFFont, std::less<>> fonts_;
    std::map<std::string, HPDF_Image, std::less<>> images_; // by path; null for those that can't be read
    std::map<std::string, HPDF_Image> embeddedImages_;      // by a digest of their pixels
    std::map<std::pair<float, float>, HPDF_ExtGState> opacities_;
    std::vector<std::pair<HPDF_STATUS, HPDF_STATUS>> reportedErrors_; // in the current operation
    Platform::LineBreaks lineBreaks_;
};

// The name of an error in libharu's header; "unknown" for none of them.
NN<BaseString> pdfErrorName(HPDF_STATUS error);
