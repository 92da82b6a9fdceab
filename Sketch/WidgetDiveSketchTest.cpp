/*
 * Renders a page with one sketch to a PDF file and counts the drawing operators in it.
 * drawnOperators builds the layout around the given content, renders it into a temporary folder
 * and has the qpdf tool unpack it into readable text. If that text cannot be read, the result is
 * empty, and the tests that expect operators fail.
 */
#include "Sketch/WidgetDiveSketch.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/JSONTest.h"
#include "Documents/BaseDocumentRendererPDF.h"

#include <gtest/gtest.h>

namespace {
// The page's drawing operators, uncompressed, of a frame of 400 × 300 pt.
std::string drawnOperators(const std::string& content, const char* rect = "50 50 x 400 300") {
    // The layout names the type "dive.sketch", so it has to be registered before the decoding
    // below.
    WidgetDiveSketch::registerItemType();
    const auto renderer = makeObject<BaseDocumentRendererPDF>();
    renderer->decodeFromDictionary(
        parsed(std::string(R"({"layout": {"document": ["only"], "doc-sections": {"only": {
        "page-template-any": "page", "content": {"map": {"type": "dive.sketch", "rect": ")") +
               rect + R"("}}}},
        "page-templates": {"page": {"page-size": "Letter", "page-orientation": "portrait"}}}})"));
    renderer->setContent(parsed(R"({"map": )" + content + "}"));
    const NN<BaseString> folder = BaseFile::createPrivateTemporaryFolder().nonNull();
    const std::string path(folder->stringByAppendingPathComponent("page.pdf")->text());
    EXPECT_TRUE(renderer->renderToFile(BaseString::stringWithText(path)));
    std::system(("qpdf --qdf --object-streams=disable " + path + " " + path + ".qdf").c_str());
    const PN<BaseBuffer> text = BaseFile::readContentsAtPath(BaseString::stringWithText(path + ".qdf"));
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
    return text ? std::string(text->text()) : "";
}
size_t count(const std::string& text, std::string_view part) {
    size_t found = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++found;
    return found;
}
} // namespace

TEST(WidgetDiveSketch, paintsTheSketchOnThePage) {
    // The line runs to x = 90000 while the view is 100 wide, so nearly all of its dashes lie
    // outside.
    const std::string sketch = R"({"sketch": {"frame": {"width": 100, "height": 80}, "bottom": 20, "items": [
        {"type": "shape", "shape": "polyline", "dashed": true, "points": [[10, 40], [90000, 40]]},
        {"type": "label", "text": "Reef", "point": [50, 40]}]},)";
    const std::string page = drawnOperators(sketch + R"("options": {"decorations": false}})");
    EXPECT_GT(count(page, " re\n") + count(page, " l\n"), 20u);
    EXPECT_LT(count(page, " l\n"), 500u) << "dashes far outside of the frame";
    // Eight shifted copies for the halo and the text itself make 9.
    EXPECT_EQ(count(page, "Tj\n"), 9u) << "a text and its halo";

    const std::string empty = drawnOperators("{}");
    EXPECT_EQ(count(empty, "Tj\n"), 0u);
    // A width of 15 is just below the smallest frame of 16, so even the label is left out.
    EXPECT_EQ(count(drawnOperators(sketch + R"("view": {}})", "50 50 x 15 300"), "Tj\n"), 0u);
}
