#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

TEST(BaseDocumentFrame, standsInEveryParentThatSharesIt) {
    BaseAutoreleasePool pool;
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
    EXPECT_THAT(renderer->messages(), HasSubstr("Layout item lost is referred to, but it does not exist\n"));
}
