/*
 * Loads styles, fonts, borders and whole documents from JSON and compares what they look like or
 * save with literal expectations. Inheritance is tested through lookOf(), which puts the values
 * that a style ends up with into one line. The saving tests rely on json() giving the same text
 * for the same content, so that strings can be compared. Log messages are checked as whole texts,
 * which also shows that nothing else was reported.
 */
#include "Documents/BaseDocumentStyle.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Documents/RecordingCanvas.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
template <class Item>
NN<Item> loaded(const std::string& json) {
    auto item = makeObject<Item>();
    item->loadFromDictionary(parsed(json));
    return item;
}
std::string saved(const BaseDocumentItem& item) {
    return json(item.saveToDictionary());
}

// The values that a style has, its own and inherited ones, such as "value 12 title 18 ".
std::string lookOf(const BaseDocumentStyle& style) {
    // Values that no style sets are left out, and so is an inset of 0. A style with nothing at all
    // gives an empty text, as "default" does once it is loaded from an empty dictionary.
    const auto look = makeObject<BaseMutableString>();
    if (const PN<BaseDocumentFont> font = style.valueFont())
        look->appendFormat("value %g ", font->size());
    if (const PN<BaseDocumentFont> font = style.titleFont())
        look->appendFormat("title %g ", font->size());
    if (const PN<BaseColor> color = style.backgroundColor())
        look->appendFormat("%S ", color->hexString());
    if (style.borderInset() != 0)
        look->appendFormat("inset %g ", style.borderInset());
    if (style.cellMode() != 255)
        look->appendFormat("mode %d ", style.cellMode());
    return std::string(look->text());
}

std::string font(int size) {
    return R"("value-font": {"fontname": "Helvetica", "size": )" + std::to_string(size) + "}";
}
} // namespace

TEST(BaseDocumentStyle, inheritsWhatItLeavesOpen) {
    BaseAutoreleasePool pool;
    const std::string colored = R"("background-color": "#ff0000")";
    // The styles are members for the pool's dictionary, without its braces; the name is the one
    // looked up, and the look is what lookOf() gives. Where "a" inherits from "b", its cell mode
    // of 2, given as a string, wins over the 1 of "b", the 3 pt borders of "b" give an inset of
    // 1.5, and the fonts come from the built-in "default".
    const struct {
        std::string styles;
        const char* name;
        const char* look;
    } rows[] = {
        {"", "default", "value 12 title 18 "},
        {"", "missing", "value 12 title 18 "},
        {R"("default": {})", "default", ""}, // it replaces the built-in one
        {R"("a": {)" + font(9) + "}", "a", "value 9 title 18 "},
        {R"("a": {"inherits": "missing"})", "a", "value 12 title 18 "},
        {R"("a": {"inherits": "b", "cell-mode": "2"}, "b": {"cell-mode": 1, "borders": {"thickness": 3}})",
         "a", "value 12 title 18 inset 1.5 mode 2 "},
        {R"("a": {"inherits": "b", "background-color": "#00ff0000"}, "b": {)" + colored + "}", "a",
         "value 12 title 18 #ff0000 "},
        // A cycle leaves each of its styles, and those that lead to it, with their own values.
        {R"("a": {"inherits": "b", "cell-mode": 1}, "b": {"inherits": "a", )" + colored + "}", "a",
         "mode 1 "},
        {R"("a": {"inherits": "b", "cell-mode": 1}, "b": {"inherits": "a", )" + colored + "}", "b",
         "#ff0000 "},
        {R"("a": {"inherits": "a"}, "b": {"inherits": "a", "cell-mode": 1})", "b", "mode 1 "},
        {R"("a": {"inherits": "a"}, "b": {})", "b", "value 12 title 18 "},
        // "default" may inherit as well; what it inherits from then ends the chain.
        {R"("default": {"inherits": "base"}, "base": {"cell-mode": 1}, "a": {)" + colored + "}", "a",
         "#ff0000 mode 1 "},
        {R"("default": {"inherits": "base", )" + colored + R"(}, "base": {"cell-mode": 1})", "base",
         "mode 1 "},
    };
    for (const auto& [styles, name, look] : rows)
        EXPECT_EQ(lookOf(*loaded<BaseDocumentStylesPool>("{" + styles + "}")
                              ->styleNamed(BaseString::stringWithBytes(name))),
                  look)
            << styles << ' ' << name;
}

TEST(BaseDocumentStyle, reportsACycleOnce) {
    BaseAutoreleasePool pool;
    const LogCapture log;
    const auto styles = loaded<BaseDocumentStylesPool>(R"({"a": {"inherits": "b"}, "b": {"inherits": "a"}})");
    const NN<BaseDocumentStyle> style = styles->styleNamed("a"_S);
    // All three getters run, as each gives null, yet the log holds one message. It is about "a"
    // alone, because "b" is never asked for a value itself. The fonts of "default" are out of
    // reach from within the cycle.
    EXPECT_FALSE(style->valueFont() || style->titleFont() || style->borders());
    EXPECT_EQ(log.text(),
              "Error: Style a inherits from b, which leads to an inheritance cycle. Inheritance ignored\n");
}

TEST(BaseDocumentStyle, endsLongChains) {
    BaseAutoreleasePool pool;
    std::string styles = R"("style 0": {"cell-mode": 1})";
    for (int i = 1; i <= 40; ++i)
        styles += BaseString::stringWithFormat(R"(, "style %d": {"inherits": "style %d"})", i, i - 1)->text();
    const auto all = loaded<BaseDocumentStylesPool>("{" + styles + "}");
    // Thirty steps lead to style 0, and one more to "default", which is within the limit of 32.
    // Style 40 is past it and is treated like a style in a cycle: it has only its own values, and
    // no cell mode among them.
    EXPECT_EQ(all->styleNamed("style 30"_S)->cellMode(), 1);
    EXPECT_EQ(all->styleNamed("style 40"_S)->cellMode(), 255);
}

TEST(BaseDocumentStyle, outlivesItsDocument) {
    BaseAutoreleasePool pool;
    Owned<BaseDocumentStyle> style;
    {
        BaseAutoreleasePool inner;
        // The styles pool goes with the inner autorelease pool, and only this style is held on to.
        // Afterwards its own cell mode is left, but the fonts are gone, since they were those of
        // "default".
        style = loaded<BaseDocumentStylesPool>(R"({"a": {"cell-mode": 1}})")->styleNamed("a"_S);
        EXPECT_EQ(lookOf(*style), "value 12 title 18 mode 1 ");
    }
    EXPECT_EQ(lookOf(*style), "mode 1 ");
}

TEST(BaseDocumentStyle, savesWhatItLoads) {
    BaseAutoreleasePool pool;
    // Loading drops the constructor's fonts and turns the picture mode from fill to fit, so this
    // is not what a style that was never loaded would save.
    EXPECT_EQ(
        saved(*loaded<BaseDocumentStyle>("{}")),
        R"({"background-image-alignment":"center_center","background-image-mode":"fit","cell-mode":-1,"type":""})");
    // Has a value for each key that a style saves, with sorted keys and the defaults of the parts
    // written out, so that it can be compared with itself.
    const char* const complete =
        R"({"background-color":"#0102037f","background-image":{"type":"image","url":"file://logo.png"},)"
        R"("background-image-alignment":"top_left","background-image-mode":"center",)"
        R"("borders":{"color":"#000000","thickness":1,"type":""},"cell-mode":3,"inherits":"b",)"
        R"("title-font":{"alignment":"right","fill-color":"#00ff00","fontname":"Times-Roman","size":9.5,"type":""},)"
        R"("type":"","value-font":{"alignment":"left","fill-color":"#000000","fontname":"Helvetica","size":12,"type":""}})";
    EXPECT_EQ(saved(*loaded<BaseDocumentStyle>(complete)), complete);
}

TEST(BaseDocumentFont, fallsBackToReadableValues) {
    BaseAutoreleasePool pool;
    const LogCapture log;
    // Each unreadable value falls back on its own: "middle" to left, "red" to black as it is not a
    // hex colour, "big" to 12. Only the missing font name is logged.
    EXPECT_EQ(
        saved(*loaded<BaseDocumentFont>(R"({"alignment": "middle", "fill-color": "red", "size": "big"})")),
        R"({"alignment":"left","fill-color":"#000000","fontname":"Helvetica","size":12,"type":""})");
    EXPECT_EQ(log.text(), "Warning: No font specified. Will default to Helvetica\n");
}

TEST(BaseDocumentBorderStyle, savesOneValueForEqualSides) {
    BaseAutoreleasePool pool;
    // Equal sides are saved as one value; with only the top set to 1, all four are written, the
    // rest as 0. Unreadable colours are dropped, so "?" for all sides leaves an empty dictionary,
    // which differs from the black that a missing key gives.
    const std::pair<const char*, const char*> rows[] = {
        {"{}", R"({"color":"#000000","thickness":0,"type":""})"},
        {R"({"thickness": 2, "color": "#ff0000", "inner-color": "#00ff00", "diagonal-up": 0.5})",
         R"({"color":"#ff0000","diagonal-up":0.5,"inner-color":"#00ff00","thickness":2,"type":""})"},
        {R"({"thickness": {"top": 1}, "color": {"top": "#ff0000", "left": "?"}})",
         R"({"color":{"top":"#ff0000"},"thickness":{"bottom":0,"left":0,"right":0,"top":1},"type":""})"},
        {R"({"thickness": 1, "color": "?"})", R"({"color":{},"thickness":1,"type":""})"},
    };
    for (const auto& [json, expected] : rows) {
        const std::string once = saved(*loaded<BaseDocumentBorderStyle>(json));
        EXPECT_EQ(once, expected) << json;
        // What was saved must load and save to the same text again, the empty colour dictionary
        // included.
        EXPECT_EQ(saved(*loaded<BaseDocumentBorderStyle>(once)), once);
    }
}

TEST(BaseDocumentStyle, isRenamedWhereverItIsNamed) {
    BaseAutoreleasePool pool;
    const std::string before =
        R"({"styles": {"x": {}, "taken": {}, "a": {"inherits": "x"}}, "layout": {
            "doc-sections": {"s": {"content": {"f": {"type": "frame", "style": "x",
                "content": {"g": {"type": "frame", "background-image-style": "x"}}}}}},
            "page-templates": {"p": {"style": "x"}}, "items": {"i": {"type": "text-area", "style": "x"}}}})";
    std::string after = before;
    // Searches from the start each time and still ends, because the replacement does not contain
    // the text searched for. The quotes keep it to whole names, as keys and as values.
    for (size_t i = after.find("\"x\""); i != std::string::npos; i = after.find("\"x\""))
        after.replace(i, 3, "\"y\"");
    const auto document = makeObject<RecordingRenderer>(before);
    // Made after the document, so that it holds only what renaming logs.
    const LogCapture log;
    EXPECT_FALSE(document->renameStyleEverywhere("default"_S, "y"_S));
    EXPECT_EQ(log.text(), "Warning: The default style cannot be renamed\n");
    EXPECT_FALSE(document->renameStyleEverywhere("x"_S, "taken"_S));
    EXPECT_FALSE(document->renameStyleEverywhere("missing"_S, "y"_S));
    // Three refused renames must leave no half-done change, so the document is compared with a
    // freshly loaded one.
    EXPECT_EQ(saved(*document), saved(*makeObject<RecordingRenderer>(before)));
    EXPECT_TRUE(document->renameStyleEverywhere("x"_S, "y"_S));
    // Covers the style's own key, an heir, and references in a section, a nested frame, a page
    // template and the shared items.
    EXPECT_EQ(saved(*document), saved(*makeObject<RecordingRenderer>(after)));
}
