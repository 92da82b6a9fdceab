/*
 * Checks how frames are placed, read from a dictionary and painted. The rendering tests hand a
 * JSON layout to a RecordingRenderer and compare the text it records, or the messages it collects,
 * with what is expected. The rectangle test loads frames directly. Coordinates grow upwards, so a
 * frame at 10 20 x 100 60 has its bottom line at 20 and its top line at 80.
 */
#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

TEST(BaseDocumentFrame, standsInEveryParentThatSharesIt) {
    BaseAutoreleasePool pool;
    // Both sections of the content refer to the one "note" of the layout's items. Its offset of 5
    // 5 is added to the parent of the current visit: 100 + 5 and 0 + 5 in the first, 200 + 5 and
    // 10 + 5 in the second.
    const auto renderer = makeObject<RecordingRenderer>(R"({
        "layout": {"document": ["only"],
            "doc-sections": {"only": {"content": {
                "first": {"type": "frame", "rect": "100 0 x 50 50", "content": {"note": ""}},
                "second": {"type": "frame", "rect": "200 10 x 50 50", "content": {"note": ""}}}}},
            "items": {"note": {"type": "text-area", "rect": "5 5 x 40 10", "content": {"note": "", "lost": ""}}}},
        "data": {"first": {"note": "one"}, "second": {"note": "two"}}})");
    EXPECT_THAT(renderer->render("text"), ElementsAre("text 'one' left at 105 5 x 40 10\n"
                                                      "text 'two' left at 205 15 x 40 10\n"));
    // It can't stand in itself.
    EXPECT_THAT(renderer->messages(), HasSubstr("Layout item note is referred to, but it does not exist\n"));
    // This name is missing from the layout's items, whereas "note" is there but is refused while
    // it is being walked. Both get the same message.
    EXPECT_THAT(renderer->messages(), HasSubstr("Layout item lost is referred to, but it does not exist\n"));
}

TEST(BaseDocumentFrame, readsItsRectangleAsFarAsItGoes) {
    BaseAutoreleasePool pool;
    const struct {
        const char* text;
        DocumentRect rect;
    } rows[] = {
        {"15 70 x 275.5 650", {15, 70, 275.5, 650}},
        {" -1\t2x3  4 x 5", {-1, 2, 3, 4}},
        {"1 2 3 4", {1, 2, 9, 9}},
        {"1, 2 x 3 4", {1, 9, 9, 9}},
        {"nan 2 x 3 4", {9, 9, 9, 9}},
        {"", {9, 9, 9, 9}},
    };
    // Reading stops at the first part that doesn't fit, and the numbers not reached keep the 9
    // they were built with. "1 2 3 4" lacks the x, so only X and Y change.
    for (const auto& [text, rect] : rows) {
        const auto frame = makeObject<BaseDocumentFrame>(DocumentRect{9, 9, 9, 9});
        frame->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({{"rect", text}}));
        EXPECT_EQ(frame->rect(), rect) << text;
    }
}

namespace {
// What is painted for a frame at 10 20 x 100 60 whose style and items are given, without colours.
std::string framePainted(const std::string& style, const std::string& items = "") {
    // The style is spliced in as the members of "s", which serves both the frame and its
    // background image. The items become the frame's content, so an "image" with an empty string
    // there refers to the shared picture.
    return makeObject<RecordingRenderer>(
               R"({"styles": {"s": {)" + style +
               R"(}}, "layout": {"document": ["only"], "doc-sections": {"only": {"content": {
            "f": {"type": "frame", "style": "s", "background-image-style": "s", "rect": "10 20 x 100 60", "content": {)" +
               items + R"(}}}}},
            "items": {"image": {"type": "image", "url": "data://iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAAAAADRSSBWAAAAC0lEQVR42mNg+A8AAQIBANEay48AAAAASUVORK5CYII="}}}})")
        ->render()
        .at(0);
}
} // namespace

TEST(BaseDocumentFrame, drawsTheLinesThatHaveThicknessAndColor) {
    BaseAutoreleasePool pool;
    // A line needs both a thickness and a colour that is not fully transparent. In the third row
    // all sides have a thickness, but only left and top have a colour. The vertical centre line is
    // at 10 + 100 / 2 = 60.
    const std::pair<const char*, const char*> rows[] = {
        {R"({"thickness": {"bottom": 0.5}, "color": {"bottom": "#000000"}})",
         "stroke #000000 0.5\nline 110 20 10 20\n"},
        {R"({"thickness": {"bottom": 1, "top": 1}, "color": {"bottom": "#00000000"}})", ""},
        {R"({"thickness": 1, "color": {"left": "#0000ff", "top": "#ff0000"}, "diagonal-up": 1})",
         "stroke #ff0000 1\nline 10 80 110 80\nstroke #0000ff 1\nline 10 20 10 80\n"},
        {R"({"inner-color": "#000000", "center-vertical": 2, "diagonal-down": 1})",
         "stroke #000000 2\nline 60 20 60 80\nstroke #000000 1\nline 10 80 110 20\n"},
    };
    for (const auto& [borders, painted] : rows)
        EXPECT_EQ(framePainted(R"("borders": )" + std::string(borders)), painted) << borders;
}

TEST(BaseDocumentFrame, placesPicturesOfAnotherShape) {
    BaseAutoreleasePool pool;
    // The picture, a shared item, has 2 by 1 pixels; borders of 4 pt leave it 96 by 56 pt.
    const std::pair<const char*, const char*> rows[] = {
        {"", "image at 12 26 x 96 48\n"},
        {R"("background-image-mode": "fill")", "image at 12 22 x 96 56\n"},
        {R"("background-image-mode": "fit", "background-image-alignment": "bottom_right")",
         "image at 12 22 x 96 48\n"},
        {R"("background-image-mode": "center", "background-image-alignment": "top_right")",
         "image at 106 77 x 2 1\n"},
        {R"("background-image-mode": "center", "background-image-alignment": "center_left")",
         "image at 12 49.5 x 2 1\n"},
    };
    for (const auto& [style, painted] : rows)
        EXPECT_EQ(framePainted(std::string(style) + (*style ? ", " : "") +
                                   R"("borders": {"thickness": 4, "color": "#00000000"})",
                               R"("image": "")"),
                  painted)
            << style;
}

TEST(BaseDocumentFrame, endsLongChainsOfSharedItems) {
    BaseAutoreleasePool pool;
    std::string items = R"("item 0": {"type": "frame"})";
    for (int i = 1; i <= 300; ++i)
        items += BaseString::stringWithFormat(R"(, "item %d": {"type": "frame", "content": {"item %d": ""}})",
                                              i, i - 1)
                     ->text();
    // Items 300 down to 101 make 200 nested walks, which is the limit, so the reference to item
    // 100 is refused. The page must still be rendered.
    const auto renderer = makeObject<RecordingRenderer>(
        R"({"layout": {"document": ["only"], "doc-sections": {"only": {"content": {"item 300": ""}}}, "items": {)" +
        items + "}}}");
    EXPECT_EQ(renderer->render().size(), 1);
    EXPECT_THAT(renderer->messages(),
                HasSubstr("Layout item item 100 is referred to, but it does not exist\n"));
}
