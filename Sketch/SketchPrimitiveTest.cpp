/*
 * Checks the colours, names and hit tests of drawings with small JSON or dictionary inputs.
 * Colours are compared as the text that hexColorText makes of them, so a failure shows a readable
 * value. The tests for painting and naming build a SketchScene and question it without rendering;
 * the hit test needs no scene and works on a handwritten drawing.
 */
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchScene.h"

#include <gtest/gtest.h>

TEST(SketchPrimitive, readsColors) {
    constexpr SketchColor fallback = colorFromRGB24(0x010203);
    // The texts are JSON, hence the inner quotes, and 7 stands for a value that is no text. Digits
    // count up to the first that isn't hexadecimal: "#12zzzz" gives 0x12, which lands in blue as
    // #000012. A missing #, a wrong length, a sign or no digit at all gives the fallback.
    for (const auto& [text, expected] : std::vector<std::pair<const char*, const char*>>{
             {R"("#1a2B3c")", "#1A2B3C"},
             {R"("#12zzzz")", "#000012"},
             {R"("1a2b3c4")", "#010203"},
             {R"("#1a2b3")", "#010203"},
             {R"("#zzzzzz")", "#010203"},
             {R"("#-12345")", "#010203"},
             {"7", "#010203"},
         })
        EXPECT_EQ(hexColorText(parseHexColor(parsedValue(text), fallback))->text(), expected) << text;
    EXPECT_EQ(hexColorText(colorOption(nullptr, "fill", fallback))->text(), "#010203");
}

// The bottom is 20 m deep unless a case says otherwise.
TEST(SketchPrimitive, paintsDepthsAndKinds) {
    struct Case {
        const char* theme;
        const char* kind;
        double depth;
        const char* color;
        double bottom = 20;
    };
    for (const auto& [theme, kind, depth, color, bottom] : {
             // A depth below the bottom, as 99 m over 20 m, keeps the deepest colour. A negative
             // depth lies above the water and has a colour of its own, and the unknown kind "gold"
             // gets the colour of its depth.
             Case{"illustrated", "", 0, "#CDF3F1"},
             Case{"illustrated", "", 2.4, "#8EDBE0"},
             Case{"illustrated", "", 99, "#0C3A68"},
             Case{"illustrated", "", 5, "#0C3A68", 2}, // no bottom counts as less than 5 m
             Case{"illustrated", "", -1, "#D8C08F"},
             Case{"illustrated", "sand", 0, "#EBE6C4"},
             Case{"illustrated", "sand", -1, "#E9D8A6"},
             Case{"illustrated", "gold", 0, "#CDF3F1"},
             Case{"chart", "", 0, "#D3EEF7"},
             Case{"chart", "", 20, "#0B3A63"},
             Case{"chart", "sand", 7, "#E9D8A6"},
             Case{"slate", "", 20, "#A6A6A6"},
             Case{"slate", "", -1, "#E6E6E6"},
             Case{"slate", "sand", 7, "#F2F2F2"},
         }) {
        const auto sketch =
            BaseDictionary::dictionaryWithKeysAndValues({{"theme", theme}, {"bottom", bottom}});
        const SketchScene scene(sketch, nullptr, 400, 400, nullptr);
        EXPECT_EQ(hexColorText(scene.fillStyleColor(kind, depth))->text(), color)
            << theme << " " << kind << " " << depth;
        // A fill in the style wins over theme, kind and depth.
        EXPECT_EQ(hexColorText(scene.fillStyleColor(kind, depth, parsed(R"({"fill": "#ff0000"})")))->text(),
                  "#FF0000");
    }
}

TEST(SketchPrimitive, namesKindsForTheLegend) {
    // A kind is translated under its plain name or under BRIEFING_KIND_ with the kind in capitals.
    // Without an entry the name itself is used, with a capital first and spaces for underscores.
    const auto options =
        parsed(R"({"units": "imperial", "strings": {"sand": "Sable", "BRIEFING_KIND_MUD": "Vase"}})");
    const SketchScene scene(parsed("{}"), nullptr, 400, 400, options);
    EXPECT_EQ(scene.itemKindLabel("sand"), "Sable");
    EXPECT_EQ(scene.itemKindLabel("mud"), "Vase");
    EXPECT_EQ(scene.itemKindLabel("rock"), "Rock");
    EXPECT_EQ(scene.itemKindLabel("sea_fan"), "Sea fan");
    EXPECT_EQ(symbolLabel("whale_shark"), "Whale shark");
    EXPECT_EQ(scene.depthLabelText(10), "33 ft");
}

TEST(SketchPrimitive, findsWhatLiesUnderAPoint) {
    // Later entries lie on top. The polygon without an item and the image cover earlier shapes but
    // don't keep them from being found, and the 7 is passed over.
    const auto drawing = parsed(R"({"primitives": [
        {"op": "polygon", "item": "ring", "rings": [[0, 0, 90, 0, 90, 90, 0, 90], [30, 30, 60, 30, 60, 60, 30, 60]]},
        {"op": "polyline", "item": "line", "points": [200, 0, 200, 100], "stroke_width": 4},
        {"op": "circle", "item": "disc", "x": 300, "y": 50, "r": 10},
        {"op": "text", "item": "text", "x": 400, "y": 50, "size": 10, "text": "abcd"},
        {"op": "text", "item": "ru", "x": 400, "y": 150, "size": 10, "text": "Риф!"},
        {"op": "text", "item": "ja", "x": 400, "y": 250, "size": 10, "text": "サンゴ礁"},
        {"op": "polygon", "rings": [[0, 0, 500, 0, 500, 100, 0, 100]]},
        {"op": "image", "item": "image", "x": 0, "y": 0, "w": 500, "h": 500}, 7,
        {"op": "polygon", "item": "top", "rings": [[0, 0, 10, 0, 10, 10, 0, 10]]}]})");
    // With the tolerance of 8 the line, 4 wide, is hit up to 2 + 8 = 10 px from its axis, also
    // past its end, and the disc up to 10 + 8 = 18 px from its centre. The ring gets no tolerance:
    // x = 95 is 5 px outside and finds nothing. Four Latin or Cyrillic characters reach 16 px
    // sideways and four Japanese ones 28, so bytes of UTF-8 must not be counted as characters.
    for (const auto& [x, y, item] : std::vector<std::tuple<double, double, const char*>>{{20, 20, "ring"},
                                                                                         {45, 45, ""},
                                                                                         {5, 5, "top"},
                                                                                         {95, 20, ""},
                                                                                         {209.9, 50, "line"},
                                                                                         {210.1, 50, ""},
                                                                                         {200, 109, "line"},
                                                                                         {317, 50, "disc"},
                                                                                         {319, 50, ""},
                                                                                         {415.9, 50, "text"},
                                                                                         {416.1, 50, ""},
                                                                                         {415.9, 150, "ru"},
                                                                                         {416.1, 150, ""},
                                                                                         {427.9, 250, "ja"},
                                                                                         {428.1, 250, ""},
                                                                                         {400, 59.9, "text"},
                                                                                         {400, 60.1, ""}}) {
        const PN<BaseString> found = hitTestScenePrimitives(drawing, x, y, 8);
        EXPECT_EQ(found ? found->text() : "", item) << x << ", " << y;
    }
    EXPECT_FALSE(hitTestScenePrimitives(parsed("{}"), 1, 1, 8));
}
