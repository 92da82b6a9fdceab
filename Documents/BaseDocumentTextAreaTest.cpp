/*
 * Renders small JSON layouts through a RecordingRenderer, which gives each page back as text with
 * a line for each painting call, and compares these lines with expected ones. No PDF is written.
 * The markup tests call parseRichText directly, since it needs just a text and a font. The
 * simulated date and the user's time zone are shared by the process, so the test that sets them
 * also puts them back.
 */
#include "Documents/BaseDocumentTextArea.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {
// A page of text areas, given as JSON, in Helvetica 10.
std::string pageWith(const std::string& items, const std::string& data = "{}") {
    // The items are pasted between the braces of "content", so they are given as bare members,
    // while the data is a complete JSON object. The four braces after the items close "content",
    // "only", "doc-sections" and "layout".
    return R"({"styles": {"default": {"value-font": {"fontname": "Helvetica", "size": 10}},
                          "field": {"borders": {"thickness": 1, "color": "#000000"}}},
               "layout": {"document": ["only"], "doc-sections": {"only": {"content": {)" +
           items + R"(}}}}, "data": )" + data + "}";
}

// What is painted for one text area of 100 by 20 pt.
std::string painted(const std::string& keys) {
    // The keys follow a comma, so there has to be at least one. The item is named "area", which is
    // the name that messages about it carry.
    const auto pages = makeObject<RecordingRenderer>(
                           pageWith(R"("area": {"type": "text-area", "rect": "0 0 x 100 20", )" + keys + "}"))
                           ->render();
    return pages.at(0);
}
} // namespace

TEST(BaseDocumentTextArea, splitsMarkupIntoColouredRuns) {
    BaseAutoreleasePool pool;
    // A span needs six or eight hexadecimal digits: of "#1234567" the seventh is dropped, while
    // "#ff00" leaves the tag as text. Spans do not nest: the first closing tag ends the outer one,
    // and the inner opening tag stays in its text. A line end before the closing tag also leaves
    // the opening tag as text, but a later tag on the next line still counts.
    const struct {
        const char* text;
        const char* runs;
    } rows[] = {
        {"", ""},
        {"abc", "#000000 'abc' "},
        {"a<color=#ff0000>b</color>c", "#000000 'a' #ff0000 'b' #000000 'c' "},
        {"<COLOR=#FF000080>x</Color>", "#ff000080 'x' "},
        {"<color=#1234567>x</color>", "#123456 'x' "},
        {"<color=#ff0000></color>", "#ff0000 '' "},
        {"<color=#ff0000>a<color=#00ff00>b</color>c</color>",
         "#ff0000 'a<color=#00ff00>b' #000000 'c</color>' "},
        {"<color=#ff0000>a\nb</color>", "#000000 '<color=#ff0000>a\nb</color>' "},
        {"<color=#ff0000>a\n<color=#00ff00>b</color>", "#000000 '<color=#ff0000>a\n' #00ff00 'b' "},
        {"<color=#ff00>x</color>", "#000000 '<color=#ff00>x</color>' "},
        {"<color=#ff0000", "#000000 '<color=#ff0000' "},
        {"<color=#ff0000>never ends", "#000000 '<color=#ff0000>never ends' "},
    };
    for (const auto& [text, runs] : rows) {
        std::string found;
        // The expected #000000 is the fill colour of a font on which nothing was set.
        const NN<BaseDocumentFont> font = makeObject<BaseDocumentFont>();
        for (const auto& run :
             RichTexts::items(BaseDocumentTextArea::parseRichText(BaseString::stringWithBytes(text), font)))
            found +=
                BaseString::stringWithFormat("%S '%S' ", run->font()->fillColor()->hexString(), run->text())
                    ->text();
        EXPECT_EQ(found, runs) << text;
    }
}

TEST(BaseDocumentTextArea, readsHostileMarkupInLinearTime) {
    BaseAutoreleasePool pool;
    for (const char* const part : {"<color=#ff0000>", "<color=", "<"}) {
        std::string text;
        // With the 15 characters of the first part this makes 133,334 tags that are never closed.
        // A parser that looked for the end of the text anew from each of them would take about
        // 10^11 steps, so the test would seem to hang; no time is measured.
        while (text.size() < 2'000'000)
            text += part;
        const NN<RichTexts> runs = BaseDocumentTextArea::parseRichText(BaseString::stringWithText(text),
                                                                       makeObject<BaseDocumentFont>());
        // Nothing is closed, so the whole text stays a single run.
        EXPECT_EQ(BaseArray::count(runs), 1);
    }
}

TEST(BaseDocumentTextArea, fillsPlaceholdersForEachPage) {
    BaseAutoreleasePool pool;
    // Both pages come from one template, so "#page#" has to be filled in for each page and not
    // once for the layout. "#PAGE#" stays, as case matters. The value of "title" in the data
    // replaces "not this", and the placeholder inside that value is filled in too.
    const auto renderer = makeObject<RecordingRenderer>(R"({
        "layout": {"document": ["main"],
            "doc-sections": {"main": {"page-count": 2, "page-template-any": "page"}},
            "page-templates": {"page": {"content": {
                "number": {"type": "text-area", "string": "#page#/#page-total# #PAGE# #document-title#"},
                "title": {"type": "text-area", "string": "not this"}}}}},
        "data": {"document_title": "Wreck", "title": "<#document-title#>"}})");
    EXPECT_THAT(
        renderer->render("text"),
        ElementsAre("text '1/2 #PAGE# Wreck' left at 0 0 x 50 50\ntext '<Wreck>' left at 0 0 x 50 50\n",
                    "text '2/2 #PAGE# Wreck' left at 0 0 x 50 50\ntext '<Wreck>' left at 0 0 x 50 50\n"));
    // The same renderer is used again: page numbers restart at 1, and a title without data becomes
    // an empty text.
    renderer->setContent(nullptr);
    EXPECT_THAT(renderer->render("text").at(0), HasSubstr("text '1/2 #PAGE# ' left"));
}

TEST(BaseDocumentTextArea, showsTheTimeInTheZoneOfTheUser) {
    BaseAutoreleasePool pool;
    const auto clock = UserSelectedTimeAdapter::sharedInstance();
    // The offset is in seconds, 19,800 for five and a half hours. It moves 20:00 UTC past
    // midnight, so the date has to change along with the time.
    clock->applyConfiguration({.debugTimeZoneMode = 4, .debugFixedOffsetTimeZone = 5.5 * 3600});
    BaseDate::setSimulatedTime(1750017600, 1e-9); // 2025-06-15 20:00 UTC
    EXPECT_THAT(painted(R"("string": "#date# #time#")"), HasSubstr("'2025-06-16 01:30 Z+0530'"));
    // EXPECT_THAT carries on after a mismatch, so the shared clock is put back even when the
    // comparison fails.
    BaseDate::resetSimulatedTime();
    clock->applyConfiguration({});
}

// A line of 100 pt holds 20 characters.
TEST(BaseDocumentTextArea, drawsTextInThreeWays) {
    BaseAutoreleasePool pool;
    // At 5 pt a character, 20 characters fit and stay whole; of 21, 19 are kept and the ellipsis
    // takes the last place. A line end cuts as well, so "AB\nCD" becomes "A…". Across runs the
    // count goes on: 10 characters, then 9 and the ellipsis, and the third run is dropped. Steps
    // of 40 pt give ticks at 0, 40 and 80, as 120 lies beyond the width.
    const struct {
        const char* keys;
        const char* call;
    } rows[] = {
        {R"("string": "wrapped by the canvas, wherever")",
         "text 'wrapped by the canvas, wherever' left at 0 0 x 100 20\n"},
        {R"("string": "a<color=#ff0000>b</color>")",
         "rich text #000000 'a' #ff0000 'b' left at 0 0 x 100 20\n"},
        {R"("clip": true, "string": "twenty characters ..")", "text 'twenty characters ..' left"},
        {R"("clip": true, "string": "twenty-one characters")", "text 'twenty-one characte\u2026' left"},
        {R"("clip": true, "string": "AB\nCD")", "text 'A\u2026' left"},
        {R"("clip": true, "string": "0123456789<color=#ff0000>0123456789</color>0123456789")",
         "rich text #000000 '0123456789' #ff0000 '012345678\u2026' left"},
        {R"("fixed-spacing": 40, "string": "AB", "style": "field")",
         "line 0 0 0 5\nline 40 0 40 5\nline 80 0 80 5\nfont Helvetica 10 #000000\n"
         "spaced text 'AB' by 40 at 0 0 x 100 20\n"},
    };
    for (const auto& [keys, call] : rows)
        EXPECT_THAT(painted(keys), HasSubstr(call));
}

TEST(BaseDocumentTextArea, reportsWhatItCannotDraw) {
    BaseAutoreleasePool pool;
    // The area is 4 pt wide, less than one character, so nothing is painted and the renderer's
    // messages name the page.
    const auto renderer = makeObject<RecordingRenderer>(
        pageWith(R"("area": {"type": "text-area", "rect": "0 0 x 4 20", "clip": true, "string": "x"})"));
    EXPECT_THAT(renderer->render("text"), ElementsAre(""));
    EXPECT_THAT(renderer->messages(), HasSubstr("On page 1: Text area too small to fit any text\n"));

    const LogCapture log;
    // The word "left" in the expected text tells usual setting from spaced text, which is recorded
    // with "by" and its step.
    EXPECT_THAT(painted(R"("fixed-spacing": 0.5, "string": "AB")"), HasSubstr("text 'AB' left"));
    EXPECT_THAT(log.text(), HasSubstr("Ignoring the fixed spacing 0.50 of text area area:"));
}

TEST(BaseDocumentTextArea, keepsItsLayout) {
    BaseAutoreleasePool pool;
    // The strings are compared as they are, so this one has its keys in alphabetical order and no
    // blanks, just as the encoded one is written.
    const char* const stored = R"({"clip":true,"fixed-spacing":12,"rect":"1 2 x 3 4","string":"x",)"
                               R"("style":"Title","type":"text-area"})";
    const auto area = makeObject<BaseDocumentTextArea>();
    EXPECT_TRUE(area->decodeFromDictionary(parsed(stored)));
    EXPECT_EQ(json(area->encodeToDictionary()), stored);
}
