/*
 * Turns the painting of a document into text that tests can compare. RecordingRenderer decodes a
 * layout from JSON and runs the renderer it derives from, which asks newCanvas for a canvas per
 * page; each RecordingCanvas appends its lines to that page's string in pages_. Measuring uses a
 * simple fixed rule in place of real fonts, so results don't depend on font files. render() has to
 * run before pages(), sheets() or messages() have a pass to tell of.
 */
#pragma once

#include "Core/Utility/JSONParser.h"
#include "Documents/BaseDocumentRenderer.h"

#include <deque>
#include <sstream>

// For the tests of documents: writes down what is painted, a line for each call, such as
// "text 'Depth' at 15 70 x 275 20". Each character is half as wide as the font is high, and each line as high
// as the font.
class RecordingCanvas final : public DocumentCanvas {
public:
    // The string belongs to the renderer and has to outlive the canvas.
    explicit RecordingCanvas(std::string& calls) : calls_(calls) {}

    // DocumentCanvas
    void pushClip(const DocumentRect& rect) override { record("clip %S", textOf(rect)); }
    void popClip() override { record("unclip"); }
    void setStroke(const NN<BaseColor>& color, double width) override {
        record("stroke %S %.15g", color->hexString(), width);
    }
    void setFill(const NN<BaseColor>& color) override { record("fill %S", color->hexString()); }
    void setFont(const NN<BaseDocumentFont>& font) override {
        record("font %S %.15g %S", font->fontName(), font->size(), font->fillColor()->hexString());
    }
    void fillRect(const DocumentRect& rect) override { record("rect %S", textOf(rect)); }
    // The painting isn't written down, so a test can't tell a filled circle from a stroked one.
    // The same goes for rings, and for the opacity of an image.
    void circle(DocumentPoint center, double radius, Painting) override {
        record("circle %S %.15g", textOf(center), radius);
    }
    void polyline(const DocumentPolygon& polyline) override { record("line%S", textOf(polyline)); }
    void evenOddRings(const NN<DocumentPolygons>& rings, Painting) override {
        // A line for each ring, so a call with two rings gives two lines and one with none gives
        // nothing.
        for (const auto& ring : DocumentPolygons::items(rings))
            record("ring%S", textOf(*ring));
    }
    void image(BaseDocumentImage&, const DocumentRect& rect, double) override {
        record("image at %S", textOf(rect));
    }
    void textInRect(const NN<BaseString>& text, TextAlignment alignment, const DocumentRect& rect) override {
        record("text '%S' %S at %S", text, nameOf(alignment), textOf(rect));
    }
    void richText(const NN<RichTexts>& runs, TextAlignment alignment, const DocumentRect& rect) override {
        const auto text = makeObject<BaseMutableString>();
        for (const auto& run : RichTexts::items(runs))
            text->appendFormat("%S '%S' ", run->font()->fillColor()->hexString(), run->text());
        record("rich text %S%S at %S", text, nameOf(alignment), textOf(rect));
    }
    void spacedText(const NN<BaseString>& text, const DocumentRect& rect, double spacing) override {
        // Starts with another word than "text", as rich texts do, so renderTexts leaves both out.
        // Rotated texts start with "text" and are included.
        record("spaced text '%S' by %.15g at %S", text, spacing, textOf(rect));
    }
    void rotatedText(const NN<BaseString>& text, TextAlignment alignment, DocumentPoint point,
                     double angle) override {
        record("text '%S' %S at %S turned by %.15g", text, nameOf(alignment), textOf(point), angle);
    }
    uint32_t charsFitting(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                          double width) override {
        // Only the first line counts, as in the PDF canvas.
        const auto lineEnd = text->text().find('\n');
        const PN<BaseString> line = text->substring(
            0, lineEnd == std::string_view::npos ? text->length() : static_cast<int64_t>(lineEnd));
        // The cast rounds down: a width of 33 at 12 pt has room for 5.5 characters, thus for 5.
        return std::min(static_cast<uint32_t>(BaseString::characterCount(line)),
                        static_cast<uint32_t>(width / (font->size() / 2)));
    }
    double wrappedHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font,
                         double width) override {
        // Counts lines by length alone, without regard to words or line ends. A length of 30 at 10
        // pt takes 150, which in a width of 100 is 1.5 lines, rounded up to 2, so 20 high. An
        // empty text has no height.
        return font->size() * std::ceil(static_cast<double>(text->length()) * font->size() / 2 / width);
    }

    double textHeight(const NN<BaseString>& text, const NN<BaseDocumentFont>& font, double width) override {
        return wrappedHeight(text, font, width);
    }

private:
    template <class... Arguments>
    void record(LiteralString format, const Arguments&... arguments) {
        calls_.append(BaseString::stringWithFormat(format, arguments...)->text()).append("\n");
    }
    static NN<BaseString> textOf(const DocumentRect& rect) {
        // Fifteen digits hide the rounding of doubles: 0.1 + 0.2 is written as 0.3.
        return BaseString::stringWithFormat("%.15g %.15g x %.15g %.15g", rect.x, rect.y, rect.width,
                                            rect.height);
    }
    static NN<BaseString> textOf(DocumentPoint point) {
        return BaseString::stringWithFormat("%.15g %.15g", point.x, point.y);
    }
    static NN<BaseString> textOf(const DocumentPolygon& polygon) {
        auto text = makeObject<BaseMutableString>();
        for (const DocumentPoint& point : polygon.points())
            text->appendFormat(" %S", textOf(point));
        return text;
    }

    std::string& calls_;
};

// A document whose pages are the calls that painted them.
class RecordingRenderer final : public BaseDocumentRenderer {
public:
    // From a layout's JSON text
    explicit RecordingRenderer(TextView document) {
        decodeFromDictionary(asBaseDictionary(JSONParser::parseString(BaseString::stringWithText(document))));
    }

    std::vector<std::string> render(std::string_view word = {}) {
        // The name doesn't matter, since saveDocument writes no file.
        renderToFile("unused"_S);
        return pages(word);
    }
    // Of the last pass, with only the lines that begin with the word when there is one.
    std::vector<std::string> pages(std::string_view word = {}) const {
        std::vector<std::string> pages;
        for (const std::string& calls : pages_) {
            // A page without a matching line still gets its empty string, so that the index
            // remains that of the page.
            std::string& page = pages.emplace_back();
            std::istringstream lines(calls);
            // An empty word matches every line. getline takes the line end away, so it is put
            // back.
            for (std::string line; std::getline(lines, line);)
                if (line.starts_with(word))
                    page += line + '\n';
        }
        return pages;
    }
    // The texts on each page, such as "a b "
    std::vector<std::string> renderTexts() {
        std::vector<std::string> pages = render("text");
        for (std::string& page : pages) {
            // Moves the lines out and leaves the page empty, to be filled again with the texts
            // alone.
            std::istringstream lines(std::exchange(page, {}));
            for (std::string line; std::getline(lines, line);)
                page += line.substr(6, line.find('\'', 6) - 6) + ' ';
        }
        return pages;
    }
    // Of the last pass, such as "612 x 792 "
    const std::string& sheets() const { return sheets_; }
    // Of both passes, a line each
    std::string messages() const {
        std::string all;
        for (const auto& message : BaseValidationResults::Messages::items(validationResults()->messages()))
            all.append(message->message()->text()).append("\n");
        return all;
    }

private:
    // BaseDocumentRenderer
    bool beginDocument() override {
        // Each pass starts anew, which is why pages() and sheets() tell of the last one only.
        // Canvases of an earlier pass must not be used after this, as their strings are gone.
        pages_.clear();
        sheets_.clear();
        return true;
    }
    std::unique_ptr<DocumentCanvas> newCanvas(BaseDocumentPage& page) override {
        // Sheet and page are added together, so both have the same order and number.
        sheets_ += BaseString::stringWithFormat("%g x %g ", page.rect().width, page.rect().height)->text();
        return std::make_unique<RecordingCanvas>(pages_.emplace_back());
    }
    bool saveDocument(const NN<BaseString>&) override { return true; }
    void endDocument() override {}

    // A deque, because each canvas holds a reference to its string and adding a page must not move
    // the earlier ones, as a vector would.
    std::deque<std::string> pages_;
    std::string sheets_;
};
