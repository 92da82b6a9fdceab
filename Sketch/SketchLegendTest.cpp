/*
 * Draws small sketches from JSON and checks the legend through the shapes that come out. Its
 * wording is compared as one string of texts in drawing order, after only the camera, the depth
 * bands and the decorations have run. Its place is checked through its box, which is told from the
 * other shapes by being slightly translucent: against symbols and routes in a fully rendered
 * scene, and against the edges of the map in the dictionary that a rendering for paper returns.
 */
#include "Sketch/SceneTest.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {
// The texts of the decorations, in the order in which they are drawn.
std::string legend(const std::string& items, const std::string& view, const std::string& options,
                   double width, double height) {
    SketchScene scene(
        parsed(R"({"frame": {"width": 100, "height": 100, "bearing": 30}, "bottom": 10, "items": [)" + items +
               "]}"),
        parsed(view), width, height, parsed(options));
    scene.setupCamera();
    scene.buildDepthBands();
    scene.renderDecorations();
    std::string texts;
    // Shapes come in drawing order, so a changed order fails the comparisons as much as a changed
    // text. Each text ends with a bar, the last one too.
    for (const SketchPrimitive& shape : scene.primitives())
        if (shape.shape == SketchShape::Text)
            texts += shape.text + "|";
    return texts;
}

// Area i is a triangle of depth i m that starts at x = 10 i and is 9 wide, so neighbours never
// overlap: areas 1 and 2 span 10 to 19 and 20 to 29.
std::string depthAreas(int count) {
    std::string items;
    for (int i = 1; i <= count; ++i)
        items += R"({"type": "area", "depth": )" + std::to_string(i) + R"(, "points": [[)" +
                 std::to_string(i * 10) + ", 0], [" + std::to_string(i * 10 + 9) + ", 0], [" +
                 std::to_string(i * 10) + ", 50]]},";
    // Each area ends with a comma, so an empty item has to close the list. It adds no entry to the
    // legend, and with it a count of 0 still gives valid JSON.
    return items + "{}";
}
} // namespace

TEST(SketchLegend, listsWhatTheMapShows) {
    // The poi comes first but is missing from the expected labels: it gets no entry and doesn't
    // use up one of the twelve places for symbols.
    std::string symbols =
        R"({"type": "route", "points": [[1, 1], [5, 5]]}, {"type": "symbol", "kind": "poi", "point": [1, 1]})";
    std::string labels;
    for (const char* kind : {"mooring", "shark", "ray", "manta", "turtle", "dolphin", "barracuda", "moray",
                             "octopus", "nudibranch", "seahorse", "jellyfish", "crab"}) {
        symbols += std::string(R"(,{"type": "symbol", "kind": ")") + kind + R"(", "point": [1, 1]})";
        // The string_view makes this compare characters; two plain char pointers would compare
        // addresses.
        if (std::string_view(kind) != "crab") // the thirteenth
            labels += symbolLabel(kind) + "|";
    }
    labels += localizedOrFallback("BRIEFING_ROUTE"_S, "Route");
    // At a width of 400, four depths are all listed, but five are thinned to every other one, with
    // the bottom kept: 1, 2, 3, 4, 10 becomes 1, 3, 10. Land takes no place among them. Feet are
    // rounded from metres, so 2 m, or 6.56 ft, reads 7 ft. The huge viewport must give the same
    // texts as none.
    const struct {
        std::string items;
        const char* options;
        double width, height;
        std::string expected;
    } cases[] = {
        // A slate has no relief, so the bands are those of the areas; the last one is the bottom.
        {depthAreas(4), "{}", 800, 800, "0|20 m|N|1 m|2 m|3 m|4 m|10 m|"},
        {depthAreas(4), "{}", 400, 800, "0|20 m|N|1 m|3 m|10 m|"},
        {depthAreas(5), "{}", 400, 800, "0|20 m|N|1 m|3 m|5 m|10 m|"},
        {R"({"type": "area", "kind": "land", "points": [[0, 0], [9, 0], [0, 50]]},)" + depthAreas(3), "{}",
         400, 800, "0|20 m|N|1 m|2 m|3 m|10 m|"},
        {depthAreas(4), R"({"full_legend": true})", 400, 800, "0|20 m|N|1 m|2 m|3 m|4 m|10 m|"},
        {depthAreas(4), R"({"units": "Imperial"})", 800, 800, "0|66 ft|N|3 ft|7 ft|10 ft|13 ft|33 ft|"},
        {"{}", "{}", 800, 800, "0|20 m|N|"}, // one entry explains nothing
        {symbols, "{}", 800, 800, "0|20 m|N|" + labels + "|"},
        {depthAreas(4), R"({"viewport": [0, 0, 800, 1e21]})", 800, 800, "0|20 m|N|1 m|2 m|3 m|4 m|10 m|"},
    };
    for (const auto& [items, options, width, height, expected] : cases)
        EXPECT_EQ(legend(items, R"({"theme": "slate"})", options, width, height), expected)
            << items << options;
    // Without any areas, the iso view still has depths to show: its ruler divides the 10 m down to
    // the bottom into steps of 2 m.
    EXPECT_EQ(legend("{}", R"({"kind": "iso", "theme": "slate"})", "{}", 800, 800),
              "0|20 m|N|0 m|2 m|4 m|6 m|8 m|10 m|");
    EXPECT_EQ(legend("{}", R"({"kind": "iso", "theme": "slate", "depth_ruler": false})", "{}", 800, 800),
              "0|20 m|N|");
    // However shallow the site is, the ruler has an end.
    EXPECT_TRUE(
        renderSketchScene(parsed(R"({"bottom": 1e-300})"), parsed(R"({"kind": "iso"})"), 400, 400, nullptr));
}

// On a screen it stands where it hides no symbol and no route, and is smaller where they are everywhere.
TEST(SketchLegend, hidesNothingThatDiversNeed) {
    // All obstacles share the id "x", by which their shapes are found again after rendering. The
    // trailing comma lets them be joined in front of depthAreas().
    const auto hazard = [](int x, int y) {
        return R"({"id": "x", "type": "symbol", "kind": "hazard", "point": [)" + std::to_string(x) + ", " +
               std::to_string(y) + "]},";
    };
    std::string everywhere;
    // Both loops take 6, 28, 50, 72 and 94, which makes 25 hazards spread over the whole frame.
    for (int x = 6; x < 100; x += 22)
        for (int y = 6; y < 100; y += 22)
            everywhere += hazard(x, y);
    // Runs up the left side and then along the top, since y grows upwards in a sketch.
    constexpr char route[] = R"({"id": "x", "type": "route", "points": [[5, 2], [5, 98], [60, 98]]},)";
    // The obstacles increase step by step: none, one in the upper left where the legend usually
    // stands, one more in the opposite corner, a route along two sides with a hazard on the right,
    // and finally hazards everywhere.
    for (const std::string& items :
         {std::string(), hazard(5, 95), hazard(5, 95) + hazard(95, 5), route + hazard(95, 50), everywhere})
        for (const char* kind : {"plan", "iso"}) {
            SketchScene scene =
                sceneOf(R"({"theme": "chart", "bottom": 10, "items": [)" + items + depthAreas(4) + "]}",
                        std::string(R"({"kind": ")") + kind + R"("})", "{}", 900, 900);
            scene.render();
            CanvasBox legend;
            for (const SketchPrimitive& shape : scene.primitives())
                if (shape.opacity == 0.9)
                    legend = canvasBox(shape);
            // Shrinking has a limit: even among the 25 hazards the box must stay higher than 20
            // pixels.
            EXPECT_GT(legend.height(), 20) << items << kind;
            // Only shapes with paths are compared; those without, such as plain texts, are passed
            // over.
            for (const SketchPrimitive& shape : shapesOf(scene, "x"))
                EXPECT_FALSE(!shape.paths.empty() && canvasBox(shape).overlaps(legend)) << items << kind;
            EXPECT_TRUE(!items.empty() || legend.left + legend.top == 6 + 7) << "the usual corner";
        }
}

TEST(SketchLegend, hasRoomForWideCharacters) {
    SketchScene scene(parsed(R"({"frame": {"width": 100, "height": 100}, "bottom": 10, "items": [
            {"type": "area", "kind": "クリーニングステーション", "depth": 5, "points": [[0, 0], [90, 0], [0, 50]]}]})"),
                      nullptr, 800, 800, parsed(R"({"theme": "slate"})"));
    scene.setupCamera();
    scene.buildDepthBands();
    scene.renderDecorations();
    // Holds the right edge of the box until the word is found, then NaN as the sign that it was.
    // This needs the box to be drawn before its texts, and nothing translucent after the word,
    // which would overwrite the sign.
    double right = 0;
    for (const SketchPrimitive& shape : scene.primitives()) {
        if (shape.opacity < 1) // the legend's box
            right = shape.paths[0][2];
        if (shape.text == "クリーニングステーション") {
            // The word has twelve characters, each about as wide as the font size, so at size 10
            // the box must reach more than 120 pixels beyond the start of the text.
            EXPECT_GT(right, shape.x + 12 * shape.size);
            right = NAN;
        }
    }
    EXPECT_TRUE(std::isnan(right)) << "the legend has the word";
}

TEST(SketchLegend, coversNothingOnPaper) {
    const NN<BaseDictionary> sketch =
        parsed(R"({"frame": {"width": 100, "height": 75}, "bottom": 10, "items": [)" + depthAreas(9) + "]}");
    // A wide, a nearly square and a tall canvas, so that the room left beside or above the map
    // differs.
    for (const auto& [width, height] : {std::pair(520.0, 260.0), {380.0, 300.0}, {200.0, 600.0}}) {
        const PN<BaseDictionary> drawing =
            renderSketchScene(sketch, parsed(R"({"theme": "slate"})"), width, height,
                              parsed(R"({"full_legend": true, "on_paper": true})"));
        // The origin is the lower left corner of the map and canvas y grows downwards, so the top
        // lies 75 units, the height of the frame, above it.
        const double mapLeft = BaseDictionary::doubleForKey(drawing, "origin_x"),
                     scale = BaseDictionary::doubleForKey(drawing, "scale"),
                     mapTop = BaseDictionary::doubleForKey(drawing, "origin_y") - 75 * scale;
        // Making room for the legend must not cost the map too much: at a width of 200 it still
        // gets more than 160 pixels.
        EXPECT_GT(scale, 1.6) << width;
        EXPECT_LE(mapLeft + 100 * scale, width);
        for (const auto& shape : BaseDictionary::dictionariesForKey(drawing, "primitives"))
            if (BaseDictionary::doubleForKey(shape, "opacity", 1) == 0.9) { // the legend's box
                const PN<BaseArray> box =
                    asBaseArray(BaseArray::objectAtIndex(BaseDictionary::arrayForKey(shape, "rings"), 0));
                const std::vector<double> corners = BaseArray::numbers(box);
                // Corners are x, y pairs in a row: 2 is the x of the right edge and 5 the y of the
                // lower edge. The box must end left of the map or above it.
                EXPECT_TRUE(corners[2] <= mapLeft || corners[5] <= mapTop) << width;
            }
    }
    // A small frame is there for the map.
    const PN<BaseDictionary> small =
        renderSketchScene(sketch, nullptr, 120, 90, parsed(R"({"full_legend": true, "on_paper": true})"));
    // At 0.8 the map takes 80 of the 120 pixels across and 60 of the 90 down.
    EXPECT_GT(BaseDictionary::doubleForKey(small, "scale"), 0.8);
}
