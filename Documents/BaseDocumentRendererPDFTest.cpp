/*
 * Renders small documents of one page to a real PDF file and checks what other programs make of
 * it. A test gives render() a function that paints the page; the layout holds one item, whose
 * drawContents() calls that function. When the file has been saved, render() checks it with qpdf
 * and keeps a picture of it in image_, which color() reads. words() and text() run pdftotext on
 * the file again, and messages() asks the renderer, so all of these need a call of render() before
 * them.
 */
#include "Documents/BaseDocumentRendererPDF.h"

#include "Core/IO/FileTest.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TestSupport.h"
#include "Documents/BaseDocumentImage.h"
#include "Graphics/BaseImage.h"
#include "Platform/FailingFiles.h"

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <sstream>

using testing::HasSubstr;

namespace {
// A frame that fills the page and paints what a test wants.
class Drawing final : public BaseDocumentFrame {
public:
    using Paint = std::function<void(BaseDocumentPage& page)>;
    // Static, because the renderer makes the item itself from its type name in the layout, and a
    // test has no other way to hand it a function.
    static Paint paint;

    NN<BaseString> typeName() const override { return "test-drawing"_S; }

private:
    // An empty std::function would throw here, so render() stores the function before it loads the
    // layout.
    void drawContents(BaseDocumentPage& page) override { paint(page); }
};
Drawing::Paint Drawing::paint;

NN<BaseDocumentFont> font(const NN<BaseString>& name, float size) {
    return makeObject<BaseDocumentFont>(name, size);
}

// Renders a page of 612 by 792 pt, and looks at it as other programs do.
class BaseDocumentRendererPDFTest : public FileTest {
protected:
    // The resource directory is static. A test that has set it to its own folder mustn't leave
    // that to the next one.
    ~BaseDocumentRendererPDFTest() override {
        BaseDocumentItem::setResourceDirectory(BaseString::emptyString());
    }

    // The inside of a JSON object, without its braces: render() puts it between those of the page
    // template.
    static constexpr const char* letter = R"("page-size": "Letter", "page-orientation": "portrait")";

    bool render(Drawing::Paint paint, const char* pageTemplate = letter) {
        Drawing::paint = std::move(paint);
        // The type has to be known before the layout is decoded, since the layout names it as
        // "test-drawing".
        BaseDocumentItem::registerItemType("test-drawing"_S,
                                           []() -> Owned<BaseDocumentItem> { return makeObject<Drawing>(); });
        renderer_ = makeObject<BaseDocumentRendererPDF>();
        // One section makes one page. It names neither a size nor an orientation, so what the page
        // template leaves out stays undefined.
        renderer_->decodeFromDictionary(asBaseDictionary(JSONParser::parseString(BaseString::stringWithFormat(
            R"({"layout": {"document": ["only"],
                "doc-sections": {"only": {"page-template-any": "page",
                    "content": {"drawing": {"type": "test-drawing"}}}},
                "page-templates": {"page": {%s}}}})",
            pageTemplate))));
        const bool isSaved = renderer_->renderToFile(path("page.pdf"));
        if (isSaved) {
            EXPECT_THAT(output("qpdf --check page.pdf"), HasSubstr("No syntax or stream encoding errors"));
            // At 72 dpi a pixel is 1 pt, so a Letter page becomes 612 by 792 pixels and points can
            // be looked up without scaling. Without smoothing, edges keep their pure colours. With
            // -singlefile the name is page.ppm, with no page number in it.
            output("pdftoppm -r 72 -aa no -aaVector no -singlefile page.pdf page");
            image_ = read("page.ppm");
        }
        return isSaved;
    }
    std::string output(const std::string& command) const {
        // Runs in the folder of the test, where both streams go to files. The next command
        // overwrites them, so "errors" has to be read right after the command that it belongs to.
        // The exit status isn't looked at.
        std::system(("cd " + folder_.string() + " && " + command + " > output 2> errors").c_str());
        return read("output");
    }
    std::string text() const { return output("pdftotext -layout page.pdf -"); }
    // The colour of the pixel above and to the right of a point of the page.
    std::string color(int x, int y) const {
        constexpr int width = 612;
        // Counts from the end of the file, so the length of the PPM header doesn't matter. Rows
        // run from the top down with 3 bytes for a pixel, while y counts from the bottom: the
        // point 0, 0 is 3 * 612 bytes before the end, and 20, 50 is 3 * (612 * 51 - 20) = 93576
        // bytes before it. This holds for pages 612 pt wide.
        const size_t offset = image_.size() - 3 * static_cast<size_t>(width * (y + 1) - x);
        char hex[8];
        // The cast keeps a byte of 0x80 or more from being extended as a negative number, which
        // would print more than two digits. at() throws when the picture is too small.
        const auto byte = [&](size_t i) { return static_cast<unsigned char>(image_.at(offset + i)); };
        std::snprintf(hex, sizeof(hex), "#%02x%02x%02x", byte(0), byte(1), byte(2));
        return hex;
    }
    // Where the words stand, in pt from the page's left and top.
    struct Box {
        double left, top, right, bottom;
    };
    // pdftotext writes a line of its own for each word; lines that don't yield all five values are
    // skipped. Of a word that comes several times, the last box stays. The limit of 199 leaves
    // room for the terminating zero.
    std::map<std::string, Box> words() const {
        std::map<std::string, Box> boxes;
        std::istringstream lines(output("pdftotext -bbox page.pdf -"));
        for (std::string line; std::getline(lines, line);) {
            Box box{};
            char word[200];
            if (std::sscanf(line.c_str(), R"( <word xMin="%lf" yMin="%lf" xMax="%lf" yMax="%lf">%199[^<])",
                            &box.left, &box.top, &box.right, &box.bottom, word) == 5)
                boxes[word] = box;
        }
        return boxes;
    }
    // One message on each line, so that a test can compare the whole text and notice a message too
    // many.
    std::string messages() const {
        std::string all;
        for (const auto& message :
             BaseValidationResults::Messages::items(renderer_->validationResults()->messages()))
            all += std::string(message->message()->text()) + "\n";
        return all;
    }

    Owned<BaseDocumentRendererPDF> renderer_;
    std::string image_;
};
} // namespace

TEST_F(BaseDocumentRendererPDFTest, paintsShapes) {
    ASSERT_TRUE(render([](BaseDocumentPage& page) {
        page.setFillColor(BaseColor::redColor());
        page.fillRect({0, 0, 100, 100});
        page.setFillColor(BaseColor::colorWithRGBA(0, 0, 1, 0.5F));
        // Reaches from x = 60 to 140, half over the red square and half over white paper. So 80
        // shows blue mixed with red, and 120 blue mixed with white.
        page.drawCircle({100, 50}, 40);

        page.beginWidget({200, 0, 100, 100});
        page.setFillColor(BaseColor::greenColor());
        // In coordinates of the page this begins at x = 250 and y = 50, and the edge of the widget
        // cuts it off at 300 and 100. So 240 is still white, 260 green and 310 white again.
        page.fillRect({50, 50, 500, 500});
        page.endWidget();

        page.setFillColor(BaseColor::redColor());
        page.setStrokeColor(BaseColor::blackColor(), 10);
        // The inset shrinks a square of 100 pt on all sides: 10 gives x from 10 to 90, and 30
        // gives x from 30 to 70.
        const auto square = [](double inset) {
            return makeObject<DocumentPolygon>(
                std::initializer_list<DocumentPoint>{{inset, 200 + inset},
                                                     {100 - inset, 200 + inset},
                                                     {100 - inset, 300 - inset},
                                                     {inset, 300 - inset}});
        };
        // The inner square becomes a hole. The border of 10 pt lies half on each side of an edge,
        // so along y = 250 it covers x from 5 to 15 and from 25 to 35. That leaves 20 red, and 50
        // in the hole white.
        const auto rings = makeObject<DocumentPolygons>();
        rings->addObject(square(10));
        rings->addObject(square(30));
        page.drawMultiPolygon(rings);
        page.setFillColor(nullptr);
        // Takes its colour and width from the stroke alone. It covers y from 395 to 405, so 402 is
        // black and 407 is white.
        page.drawLine({100, 400}, {200, 400});
    }));
    const struct {
        int x, y;
        const char* color;
    } pixels[] = {
        // Half of the blue lets the red through.
        {20, 50, "#ff0000"},
        {80, 50, "#7f0080"},
        {120, 50, "#7f7fff"},
        // The widget has coordinates of its own, and an edge.
        {240, 60, "#ffffff"},
        {260, 60, "#00ff00"},
        {310, 60, "#ffffff"},
        // Border, ring and hole
        {10, 250, "#000000"},
        {20, 250, "#ff0000"},
        {50, 250, "#ffffff"},
        // A line 10 pt wide
        {150, 402, "#000000"},
        {150, 407, "#ffffff"},
    };
    for (const auto& [x, y, expected] : pixels)
        EXPECT_EQ(color(x, y), expected) << x << ", " << y;
    EXPECT_EQ(messages(), "");
}

// libharu draws nothing while an error is pending, and reports it again at every call.
TEST_F(BaseDocumentRendererPDFTest, anErrorSpoilsNothingElse) {
    ASSERT_TRUE(render([](BaseDocumentPage& page) {
        page.setFillColor(BaseColor::redColor());
        page.fillRect({0, 0, 100, 100});
        page.setFont(font("Helvetica"_S, 700));
        // libharu refuses the font size of 700 here. The square before it and the one after it
        // must still be on the page, and the file is saved all the same.
        page.drawTextInRect("Too large"_S, TextAlignment::left, {100, 0, 100, 100});
        page.setFillColor(BaseColor::greenColor());
        page.fillRect({200, 0, 100, 100});
    }));
    EXPECT_EQ(color(50, 50), "#ff0000");
    EXPECT_EQ(color(250, 50), "#00ff00");
    // Compared as a whole, so a second report of the same error would fail the test.
    EXPECT_EQ(messages(),
              "PDF error 0x1050 (HPDF_PAGE_INVALID_FONT_SIZE), detail 700. Some content may be missing\n");
}

TEST_F(BaseDocumentRendererPDFTest, reportsPagesOfUnknownSize) {
    const struct {
        const char* pageTemplate;
        const char* size;
        const char* error;
    } rows[] = {
        {R"("page-size": "Letter", "page-orientation": "landscape")", "792 x 612 pts", ""},
        {R"("page-size": "Letter")", "612 x 792 pts", "(HPDF_PAGE_INVALID_DIRECTION)"},
        {"", "595 x 841 pts (A4)", "(HPDF_PAGE_INVALID_SIZE)"},
    };
    // Each round has a renderer of its own, so the messages are those of this row. The error
    // doesn't keep the page from being made and saved: Letter without an orientation still comes
    // out as 612 by 792 pt.
    for (const auto& [pageTemplate, size, error] : rows) {
        ASSERT_TRUE(render([](BaseDocumentPage&) {}, pageTemplate));
        EXPECT_THAT(output("pdfinfo page.pdf"), HasSubstr(size));
        EXPECT_THAT(messages(), HasSubstr(error));
    }
}

// What a font can't show becomes a question mark, as the emoji does in Open Sans and the č and the
// € in Times-Roman, and a tab becomes a blank. In Symbol the codes of a, b and c stand for Greek
// letters. Arial, the name ending in .TTF and the damaged file can't be used; their texts are
// still readable in the file, and the log names the font.
TEST_F(BaseDocumentRendererPDFTest, writesTextInFontsThatThereAre) {
    const struct {
        NN<BaseString> font;
        NN<BaseString> text;
        const char* readText;
        const char* log;
    } rows[] = {
        {"OpenSans-Regular.ttf"_S, "Größe ≤ čaj, αβγ 😀"_S, "Größe ≤ čaj, αβγ ?", ""},
        {"Times_Roman"_S, "Plongée · 30 °C"_S, "Plongée · 30 °C", ""},
        {"Times-Roman"_S, "čaj\tfor 5 €"_S, "?aj for 5 ?", ""},
        {"Symbol"_S, "abc"_S, "αβχ", ""},
        {"Arial"_S, "où"_S, "où",
         "Attempt to load font Arial but it is not available in resources. Will default to Helvetica"},
        {"OpenSans-Regular.TTF"_S, "çà"_S, "çà", "OpenSans-Regular.TTF"},
        {"damaged.ttf"_S, "là"_S, "là", "damaged.ttf"},
    };
    write("damaged.ttf", "no font");
    std::filesystem::copy("/usr/share/fonts/truetype/open-sans/OpenSans-Regular.ttf", folder_);
    BaseDocumentItem::setResourceDirectory(path(""));
    const LogCapture log;
    ASSERT_TRUE(render([&](BaseDocumentPage& page) {
        double y = 700;
        for (const auto& row : rows) {
            page.setFont(font(row.font, 12));
            // Starts at y = 680 and goes down by 20 for each row. As y belongs to the function,
            // the page comes out the same however often it is painted.
            page.drawTextInRect(row.text, TextAlignment::left, {50, y -= 20, 500, 20});
        }
    }));
    for (const auto& row : rows) {
        EXPECT_THAT(text(), HasSubstr(row.readText));
        EXPECT_THAT(log.text(), HasSubstr(row.log));
    }
    // A subset that is embedded has a tag and a plus sign before its name. The blank marks the end
    // of the name.
    EXPECT_THAT(output("pdffonts page.pdf"), HasSubstr("+OpenSans "));
}

// People write in any language, whatever font the layout names. Other programs can read the texts, and find
// nothing to complain about.
TEST_F(BaseDocumentRendererPDFTest, takesCharactersThatAFontLacksFromAnother) {
    const std::filesystem::path fonts = "/usr/share/fonts/truetype";
    std::filesystem::copy(fonts / "nanum/NanumBarunGothic.ttf", folder_ / "HalcyraKO-Regular.ttf");
    // No row names this file or DejaVuSans.ttf, so they get into the PDF just as replacements for
    // characters that another font lacks.
    std::filesystem::copy(fonts / "lxgw-wenkai/LXGWWenKai-Bold.ttf", folder_ / "HalcyraCJK-Bold.ttf");
    std::filesystem::copy(fonts / "dejavu/DejaVuSans.ttf", folder_);
    std::filesystem::copy(fonts / "open-sans/OpenSans-Regular.ttf", folder_);
    BaseDocumentItem::setResourceDirectory(path(""));
    const std::pair<const char*, const char*> rows[] = {{"HalcyraKO-Regular.ttf", "Récif→Žut"},
                                                        {"OpenSans-Regular.ttf", "West→"},
                                                        {"OpenSans-Regular.ttf", "青の洞窟"},
                                                        {"OpenSans-Regular.ttf", "한국어"},
                                                        {"Helvetica", "Čáp→"}};
    ASSERT_TRUE(render([&](BaseDocumentPage& page) {
        double y = 700;
        for (const auto& [fontName, written] : rows) {
            page.setFont(font(BaseString::stringWithBytes(fontName), 12));
            // None of the texts contains a blank, so pdftotext should give each one as a single
            // word, even where the font changes inside it. Aligned to the right, it has to end at
            // 50 + 450 = 500. A width measured in a font other than the one drawn would miss that.
            page.drawTextInRect(BaseString::stringWithBytes(written), TextAlignment::right,
                                {50, y -= 20, 450, 20});
        }
    }));
    const std::map<std::string, Box> boxes = words();
    // Still the output of the pdftotext call in words(), which has to read the file without a
    // complaint.
    EXPECT_EQ(read("errors"), "");
    for (const auto& [fontName, written] : rows) {
        ASSERT_TRUE(boxes.contains(written)) << written << " in " << text();
        EXPECT_NEAR(boxes.at(written).right, 500, 0.5) << written; // measured as it was drawn
    }
    const std::string fontList = output("pdffonts page.pdf");
    // These are the names inside the font files, not those under which they were copied.
    for (const char* name : {"DejaVuSans", "LXGWWenKai", "NanumBarunGothic"})
        EXPECT_THAT(fontList, HasSubstr(name));
}

// In Courier 10 every character is 6 pt wide.
TEST_F(BaseDocumentRendererPDFTest, placesLinesOfText) {
    // The expected edges follow from the width of the characters. "left" takes 4 * 6 = 24 pt from
    // 100 on. "centered" takes 48 of 100 pt, which leaves 26 on each side, so it stands from 126
    // to 174. "right" takes 30 pt and begins at 170.
    ASSERT_TRUE(render([](BaseDocumentPage& page) {
        const NN<BaseDocumentFont> courier = font("Courier"_S, 10);
        page.setFont(courier);
        page.drawTextInRect("left"_S, TextAlignment::left, {100, 700, 100, 20});
        page.drawTextInRect("centered"_S, TextAlignment::center, {100, 680, 100, 20});
        page.drawTextInRect("right"_S, TextAlignment::right, {100, 660, 100, 20});
        // Its 12 characters need 72 pt and the width is 60, so the text breaks at the blank. The
        // first line is stretched to the full width; the last line, "next", keeps its 24 pt.
        page.drawTextInRect("wide-er next"_S, TextAlignment::justified, {100, 620, 60, 40});

        const auto runs = makeObject<RichTexts>();
        runs->addObject(makeObject<BaseRichText>("run"_S, courier));
        runs->addObject(makeObject<BaseRichText>("ning on"_S, font("Courier"_S, 20)));
        // The runs take 3 * 6 = 18 and 7 * 12 = 84 pt, together exactly the 102 pt of the
        // rectangle, so they stay on one line. "ning" begins where "run" ends, at 118.
        page.drawRichText(runs, TextAlignment::right, {100, 500, 102, 100});

        page.setFont(courier);
        page.drawTextAtPoint("upwards"_S, TextAlignment::left, {300, 300}, 90);
        page.drawTextAtPoint("ended"_S, TextAlignment::right, {300, 200}, 0);
        // Cells of 12 pt, of which 60 / 12 = 5 fit. A character begins 2 pt into its cell: the
        // second one at 300 + 12 + 2 = 314, the fifth at 300 + 48 + 2 = 350.
        page.drawSpacedText("12345678"_S, {300, 100, 60, 20}, 12);
    }));
    const struct {
        const char* word;
        double left, right;
    } rows[] = {
        {"left", 100, 124}, {"centered", 126, 174}, {"right", 170, 200}, {"wide-er", 100, 160}, // stretched
        {"next", 100, 124}, {"run", 100, 118},      {"ning", 118, 166},  {"ended", 270, 300},
        {"2", 314, 320},    {"5", 350, 356}, // the last one that fits
    };
    std::map<std::string, Box> boxes = words();
    for (const auto& [word, left, right] : rows) {
        // A word that wasn't found gets a box of zeros from the map, and so fails here.
        EXPECT_NEAR(boxes[word].left, left, 0.01) << word;
        EXPECT_NEAR(boxes[word].right, right, 0.01) << word;
    }
    // Turned by 90 degrees, the 7 * 6 = 42 pt of the word go up from y = 300. pdftotext counts
    // from the top of the page, hence 792 - 300 for the lower end.
    EXPECT_NEAR(boxes["upwards"].bottom, 792 - 300, 0.01);
    EXPECT_NEAR(boxes["upwards"].top, 792 - 300 - 42, 0.01);
    EXPECT_FALSE(boxes.contains("6"));
}

// Lines break between words, where a script has none between characters, and inside of what is too long.
TEST_F(BaseDocumentRendererPDFTest, wrapsTextWithoutLosingAny) {
    const char* const texts[] = {
        "See https://www.example.org/sites/0123456789/0123456789/map for the way to the entry.\n\nThen turn "
        "left.",
        "潜水計画は必ず二人で確認し、ガスの残量と減圧停止の深度を記録してください。",
        "Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft",
    };
    std::filesystem::copy("/usr/share/fonts/truetype/open-sans/OpenSans-Regular.ttf", folder_);
    BaseDocumentItem::setResourceDirectory(path(""));
    ASSERT_TRUE(render([&](BaseDocumentPage& page) {
        const NN<BaseDocumentFont> openSans = font("OpenSans-Regular.ttf"_S, 10);
        page.setFont(openSans);
        double y = 800;
        for (const char* const bytes : texts) {
            const NN<BaseString> text = BaseString::stringWithBytes(bytes);
            page.drawTextInRect(text, TextAlignment::left,
                                {50, y -= 200, 90, page.textHeight(text, openSans, 90)});
        }
    }));
    const auto withoutBlanks = [](std::string text) {
        // Line breaks add white space, and pdftotext ends a page with a form feed. Without these,
        // the texts must agree byte for byte: a lost character shows, and so does an added hyphen.
        std::erase_if(text, [](char c) { return c == ' ' || c == '\n' || c == '\f'; });
        return text;
    };
    std::string allTexts;
    for (const char* const text : texts)
        allTexts += withoutBlanks(text);
    EXPECT_EQ(withoutBlanks(output("pdftotext page.pdf -")), allTexts);
    std::map<std::string, Box> boxes = words();
    for (const auto& [word, box] : boxes)
        EXPECT_LE(box.right, 140.01) << word;
    EXPECT_GT(boxes["turn"].top, boxes["entry."].bottom + 10); // an empty line between them
}

TEST_F(BaseDocumentRendererPDFTest, measuresText) {
    ASSERT_TRUE(render([](BaseDocumentPage& page) {
        const NN<BaseDocumentFont> courier = font("Courier"_S, 10); // 6 pt for each character
        // Stops at the line break, although all the characters would fit into 100 pt.
        EXPECT_EQ(page.charsFittingWidth("ab\ncd"_S, courier, 100), 2);
        // Counts characters and not bytes, of which each of these has two in UTF-8. Three of them
        // fill the 18 pt exactly, and that still fits.
        EXPECT_EQ(page.charsFittingWidth("äöüß"_S, courier, 18), 3);
        // wrappedTextHeight() adds a quarter of a line to the lines that it counts, so a single
        // line gives 1.25. Its lines are 1.1 times as high as those of textHeight().
        const double lineHeight = page.wrappedTextHeight("a"_S, courier, 100) / 1.25;
        EXPECT_NEAR(lineHeight, 1.1 * 10.55, 0.01);
        const struct {
            NN<BaseString> text;
            // A carriage return and a line feed count as two breaks. Of the long words, 16
            // characters take 96 pt and fit into 100, while 17 take 102 and need a second line.
            double lineCount;
        } rows[] = {{"a\nb"_S, 2.25},
                    {"a\r\nb"_S, 3.25},
                    {"abcdefghijklmnop"_S, 1.25},
                    {"abcdefghijklmnopq"_S, 2.25}};
        for (const auto& [text, lineCount] : rows)
            EXPECT_NEAR(page.wrappedTextHeight(text, courier, 100), lineCount * lineHeight, 1e-9)
                << text->text();
        // "lines" fills the 30 pt exactly, so the text takes two lines and not three.
        EXPECT_NEAR(page.textHeight("two lines"_S, courier, 30), 2 * 10.55, 0.01);
    }));
}

TEST_F(BaseDocumentRendererPDFTest, aFullDiskLeavesTheOldFile) {
    const auto paint = [](BaseDocumentPage& page) {
        page.setFillColor(BaseColor::redColor());
        page.fillRect({0, 0, 100, 100});
    };
    // Lets a later step fail in each round, until a round passes without a failure. That last one
    // has to save the file; the others must report that they didn't.
    for (int step = 0, failed = true; failed; ++step) {
        // Written before the failures begin, so that each round has an old file to lose.
        write("page.pdf", "old");
        const FailingFiles files(step);
        const bool isSaved = render(paint);
        failed = files.hasFailed();
        EXPECT_EQ(isSaved, !failed) << files.steps();
        // After a last step that failed, the new file may be there.
        EXPECT_TRUE(read("page.pdf") == "old" || read("page.pdf").ends_with("%%EOF\n")) << files.steps();
        EXPECT_EQ(tree().find(".tmp"), std::string::npos) << tree();
    }
}

TEST_F(BaseDocumentRendererPDFTest, paintsPicturesByWhatTheyAre) {
    const auto picture = [](float red, float green, float blue) {
        const NN<BaseImage> image = BaseImage::createNN(20, 20, 4);
        image->fill(red, green, blue, 1);
        return image;
    };
    const auto bytes = [](const PN<BaseImage>& image, BaseImage::Format format) {
        return std::string(BaseImage::encode(image, format)->text());
    };
    const NN<BaseImage> halfImage = picture(1, 0, 0);
    for (uint32_t y = 0; y < 20; ++y)
        for (uint32_t x = 10; x < 20; ++x)
            halfImage->row(y)[4 * x + 3] = 0;
    const std::string half = bytes(halfImage, BaseImage::Format::PNG);
    write("half.png", half);
    // The content decides about the format, not the name: here a PNG is called .jpg, and below a
    // JPEG is called .png.
    write("png.jpg", half);
    write("jpeg.png", bytes(picture(1, 1, 1), BaseImage::Format::JPEG));
    write("cut.png", half.substr(0, half.size() / 2));
    // Just the marker that begins a JPEG file. Like the cut PNG and the missing file, it leaves
    // the background as it is.
    write("cut.jpg", "\xFF\xD8");
    const NN<BaseString> data =
        BaseString::stringWithFormat("data://%S", base64Encode(half.data(), half.size()));
    const struct {
        NN<BaseString> url;
        const char* left;
        const char* right;
    } rows[] = {
        {path("half.png"), "#ff0000", "#0000ff"},    {path("png.jpg"), "#ff0000", "#0000ff"},
        {path("jpeg.png"), "#ffffff", "#ffffff"},    {data, "#ff0000", "#0000ff"},
        {path("cut.png"), "#0000ff", "#0000ff"},     {path("cut.jpg"), "#0000ff", "#0000ff"},
        {path("missing.png"), "#0000ff", "#0000ff"},
    };
    const LogCapture log;
    ASSERT_TRUE(render([&](BaseDocumentPage& page) {
        page.setFillColor(BaseColor::colorWithRGBA(0, 0, 1, 1));
        page.fillRect({0, 0, 612, 792});
        page.setFillColor(BaseColor::colorWithRGBA(0, 1, 0, 0.25F)); // pictures have an opacity of their own
        double y = 0;
        for (const auto& row : rows) {
            const auto image = makeObject<BaseDocumentImage>();
            image->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({{"url", row.url}}));
            page.drawImage(*image, {0, y, 100, 100});
            y += 100;
        }
        const auto red = makeObject<BaseDocumentImage>();
        red->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({{"url", data}}));
        // At an opacity of 0.5, red over blue gives #80007f; at 0, in the next line, the blue
        // stays. The test looks at x = 225, in the half of the picture that isn't transparent.
        page.drawImage(*red, {200, 0, 100, 100}, 0.5);
        page.drawImage(*red, {200, 100, 100, 100}, 0);
        // The fill colour is still in force after the pictures: a quarter of green, 0x40, over
        // three quarters of blue, 0xbf.
        page.fillRect({300, 0, 100, 100});
    }));
    EXPECT_EQ(color(225, 50), "#80007f");
    EXPECT_EQ(color(225, 150), "#0000ff");
    EXPECT_EQ(color(350, 50), "#0040bf");
    int y = 50;
    for (const auto& [url, left, right] : rows) {
        EXPECT_EQ(color(25, y), left) << url->text();
        EXPECT_EQ(color(75, y), right) << url->text();
        y += 100;
    }
    for (const char* const name : {"cut.png", "cut.jpg", "missing.png"})
        EXPECT_THAT(log.text(), HasSubstr("Unable to load image at path " + std::string(path(name)->text())));
}
