/*
 * Checks what a scene holds right after it has been loaded, mostly without rendering: points, kept
 * items, the range of depths, the ground under a point, the relief and its plants. Small sketches
 * are written as JSON members, and load() wraps them with a theme. The default theme is "chart",
 * for which the loader makes no relief, so depths come straight from areas and bottom; the tests
 * of the relief choose "illustrated" or store a grid in the sketch. Many expected values are exact
 * and follow from the loader's arithmetic.
 */
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchScene.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
// A theme without a relief of its own unless the test asks for one.
SketchScene load(std::string_view members, std::string_view theme = "chart") {
    // The members are placed after a comma, so at least one is needed for valid JSON.
    const std::string sketch =
        std::string(R"({"theme": ")") + std::string(theme) + R"(", )" + std::string(members) + "}";
    return SketchScene(parsed(sketch), nullptr, 400, 400, nullptr);
}
// Returns a copy, because the scene it comes from ends with the statement.
SketchContent contentOf(std::string_view members) {
    return load(members).content();
}
} // namespace

TEST(SketchLoader, readsPoints) {
    // Four of the ten entries survive. An unusable third or fourth value only loses itself, and a
    // fifth is ignored; x and y must both be numbers within range, so text, null, true, 1e7 and a
    // lone coordinate drop the point.
    const auto item = parsed(R"({"points": [[1, 2], [1, 2, 3], [1, 2, "3", 4], [1, 2, 3, 4, 5],
        ["1", 2, 9], [1], 7, [1e7, 2], [1, null], [true, 2]]})");
    const std::vector<SketchPoint> points = parseSketchPoints(item, "points");
    ASSERT_EQ(points.size(), 4U);
    // Compared as text, since a depth that isn't a number equals nothing, not even itself.
    std::string depths;
    for (const SketchPoint& point : points)
        depths += BaseString::stringWithFormat("%g %g, ", point.depth, point.bottom)->text();
    EXPECT_EQ(depths, "nan nan, 3 nan, nan 4, 3 4, ");
}

TEST(SketchLoader, findsTheDepthsOfTheDrawing) {
    struct Case {
        const char* members;
        double bottom, highest, lowest;
    };
    // The lowest elevation is the bottom less 8 % of the height, at least 1 m: 30 m give -30 - 2.4
    // = -32.4, while 10 m would give 0.8 and so use the 1 m. A "bottom" that is given wins over a
    // deeper item, here 15 over 30. Text or an infinite number counts as not given, and others are
    // limited to -200 to 400; at -200 the 8 % are negative, so the 1 m applies and gives 199.
    for (const auto& [members, bottom, highest, lowest] : {
             Case{R"("items": [{"type": "symbol", "point": [1, 1]}])", 10, 0, -11},
             Case{R"("items": [{"type": "symbol", "point": [1, 1, 30]}])", 30, 0, -32.4},
             Case{R"("items": [{"type": "depth", "point": [1, 1], "depth": 30}])", 30, 0, -32.4},
             Case{R"("items": [{"type": "area", "depth": -20}, {"type": "contour", "depth": 30}])", 30, 20,
                  -34},
             // A foot given for one point counts, the default one doesn't.
             Case{R"("items": [{"type": "wall", "points": [[0, 0, 5, 25], [10, 0]]}])", 25, 0, -27},
             Case{R"("items": [{"type": "wall", "depth": 5, "points": [[0, 0], [10, 0]]}])", 5, 0, -6},
             Case{R"("bottom": 15, "items": [{"type": "depth", "depth": 30}])", 15, 0, -16.2},
             Case{R"("bottom": 1e999)", 10, 0, -11},
             Case{R"("bottom": "15")", 10, 0, -11},
             Case{R"("bottom": 1e300)", 400, 0, -432},
             Case{R"("bottom": -1e300)", -200, 0, 199},
         }) {
        const SketchContent content = contentOf(members);
        EXPECT_DOUBLE_EQ(content.bottomDepth, bottom) << members;
        EXPECT_DOUBLE_EQ(content.highestElevation, highest) << members;
        EXPECT_DOUBLE_EQ(content.lowestElevation, lowest) << members;
    }
}

TEST(SketchLoader, keepsItemsThatCanBeDrawn) {
    // Mixes items that can be drawn with near misses of the same type, so that each count below
    // also shows what was dropped.
    const SketchContent content = contentOf(R"("frame": {"width": 0.5}, "items": [
        {"type": "area", "points": [[0, 0], [9, 0]]}, {"type": "area", "points": [[0, 0], [9, 0], [9, 9]]},
        {"type": "area", "depth": "5", "points": [[0, 0], [9, 0], [9, 9]]},
        {"type": "area", "depth": 5, "points": [[0, 0], [9, 0], [9, 9]]},
        {"type": "shape", "shape": "circle", "point": [10, 20, 5], "radius": 3}, {"type": "shape", "point": [1, 2]},
        {"type": "route", "points": [[0, 0], [9, 0]]}, {"type": "contour", "points": [[0, 0], [9, 0]]},
        {"type": "label", "anchor": "w"}, {"type": "label"}, {"type": "symbol", "anchor": "w"},
        {"type": "symbol", "point": [1, 2, 7]}, {"type": "secret", "point": [1, 2]}, 7,
        {"type": "object", "length": 10, "height": 0, "point": [1, 2]}, {"type": "object"},
        {"type": "object", "points": [[0, 0], [9, 0], [9, 9]], "list": 5,
         "sections": [{"from": -1, "to": 2, "gap": -3}, 7, {"from": 0.5, "list": 6}]}])");
    // A width of 0.5 is raised to 1, and the missing height becomes 100.
    EXPECT_EQ(content.width, 1);
    EXPECT_EQ(content.height, 100);
    // The area with the depth "5" as text is kept, but as one without a depth; the one with two
    // points is in neither list.
    EXPECT_EQ(content.natureAreas.size(), 2U);
    EXPECT_EQ(content.depthAreas.size(), 1U);

    // Circle, route and contour. The shape with a single point is no circle and goes.
    ASSERT_EQ(content.lines.size(), 3U);
    EXPECT_EQ(content.lines[0].points.size(), 1U);
    // The third number of a circle's "point" is not taken as its depth.
    EXPECT_TRUE(std::isnan(content.lines[0].points[0].depth));
    EXPECT_TRUE(content.lines[1].hasArrows && !content.lines[1].isDashed);
    EXPECT_TRUE(!content.lines[2].hasArrows && content.lines[2].isDashed);

    // An anchor is enough for a label but not for a symbol, so the anchored label and the symbol
    // with a point remain.
    ASSERT_EQ(content.marks.size(), 2U);
    EXPECT_FALSE(content.marks[0].hasDepth());
    EXPECT_EQ(content.marks[1].depth, 7);

    ASSERT_EQ(content.objects.size(), 2U);
    // A missing width becomes a quarter of the length of 10, and a height of 0 is raised to 0.1 so
    // that the object keeps a body.
    EXPECT_EQ(content.objects[0].width, 2.5);
    EXPECT_EQ(content.objects[0].height, 0.1);
    // The mean of its corners: (0 + 9 + 9) / 3 = 6 and (0 + 0 + 9) / 3 = 3.
    EXPECT_EQ(content.objects[1].point, (PlanPoint{6, 3}));
    ASSERT_EQ(content.objects[1].sections.size(), 2U);
    // The section from -1 to 2 is cut to end at 1, its negative gap becomes 0, and the entry 7 is
    // skipped. A section without its own list takes the 5 of the object.
    EXPECT_EQ(content.objects[1].sections[0].to, 1);
    EXPECT_EQ(content.objects[1].sections[0].gap, 0);
    EXPECT_EQ(content.objects[1].sections[0].list, 5);
    EXPECT_EQ(content.objects[1].sections[1].list, 6);
}

TEST(SketchLoader, knowsTheGroundUnderAPoint) {
    const SketchScene scene = load(R"("bottom": 30, "items": [
        {"type": "area", "id": "a", "depth": 5, "points": [[0, 0], [60, 0], [60, 60], [0, 60]]},
        {"type": "area", "id": "b", "depth": 12, "points": [[40, 0], [90, 0], [90, 60], [40, 60]]},
        {"type": "area", "depth": 9, "points": [[-50, -50], [-10, -50], [-10, -10], [-50, -10]]},
        {"type": "object", "id": "o", "point": [50, 10], "height": 3},
        {"type": "object", "id": "deep", "point": [99, 99], "depth": 7},
        {"type": "wall", "id": "w", "points": [[10, 10], [50, 30], [99, 99]]},
        {"type": "route", "id": "r", "points": [[10, 10, 2], [50, 30, 4], [99, 99]]},
        {"type": "label", "id": "l", "point": [1, 1]}, {"type": "symbol", "id": "s", "point": [20, 20]},
        {"type": "symbol", "id": "floating", "point": [20, 20], "depth": 2},
        {"type": "symbol", "id": "on top", "point": [50, 10]},
        {"type": "area", "depth": -3, "points": [[0, 70], [60, 70], [60, 99], [0, 99]]},
        {"type": "symbol", "id": "boat", "kind": "boat", "point": [20, 20]},
        {"type": "symbol", "id": "anchor", "kind": "anchor", "point": [20, 20]},
        {"type": "symbol", "id": "parking", "kind": "parking", "point": [20, 80]},
        {"type": "relief", "id": "hump", "kind": "hump", "depth": 3, "point": [50, 10]},
        {"type": "relief", "id": "hole", "kind": "hole", "depth": 20, "points": [[0, 0], [9, 0], [9, 9], [0, 9]]},
        {"type": "relief", "id": "ridge", "kind": "ridge", "depth": 4, "points": [[0, 9], [10, 10], [99, 99]]},
        {"type": "relief", "id": "slope", "kind": "slope", "depth": 4, "points": [[0, 10], [20, 10]]}])");
    EXPECT_EQ(scene.groundDepth({10, 10}), 5);
    EXPECT_EQ(scene.groundDepth({50, 10}), 12); // the later area lies on top
    // No area reaches this point, so the bottom of the sketch counts.
    EXPECT_EQ(scene.groundDepth({99, 99}), 30);
    EXPECT_EQ(scene.groundDepth({-20, -20}), 9); // also beside the frame
    EXPECT_EQ(scene.content().objects[0].depth, 12);
    EXPECT_EQ(scene.content().objects[1].depth, 7);

    // An item without an anchor gives an empty vector, so it can be compared like the others. The
    // third value is an elevation: a depth of 12 reads -12.
    const auto anchor = [&](std::string_view id) {
        const auto point = scene.itemAnchor(id);
        return point ? std::vector<double>{point->x, point->y, point->z} : std::vector<double>();
    };
    // The wall's middle point on the ground there, while the route below keeps the depth of 4
    // given with that point.
    EXPECT_THAT(anchor("w"), ElementsAre(50, 30, -12));
    EXPECT_THAT(anchor("r"), ElementsAre(50, 30, -4));
    // The object's upper side: the ground at 12 m less its height of 3.
    EXPECT_THAT(anchor("o"), ElementsAre(50, 10, -9));
    EXPECT_THAT(anchor("b"), ElementsAre(65, 30, -12));
    EXPECT_THAT(anchor("s"), ElementsAre(20, 20, -5));
    EXPECT_THAT(anchor("floating"), ElementsAre(20, 20, -2));
    // A symbol without a depth stands on the object below it, not on the ground at 12 m.
    EXPECT_THAT(anchor("on top"), ElementsAre(50, 10, -9));
    EXPECT_THAT(anchor("boat"), ElementsAre(20, 20, 0)); // afloat
    EXPECT_THAT(anchor("anchor"), ElementsAre(20, 20, -5));
    EXPECT_THAT(anchor("parking"), ElementsAre(20, 80, 3)); // on land
    EXPECT_THAT(anchor("hump"), ElementsAre(50, 10, -12));  // without a relief they don't shape the ground
    EXPECT_THAT(anchor("hole"), ElementsAre(4.5, 4.5, -5));
    EXPECT_THAT(anchor("ridge"), ElementsAre(10, 10, -5));
    // A line of two points has its name halfway, at ((0 + 20) / 2, 10).
    EXPECT_THAT(anchor("slope"), ElementsAre(10, 10, -5));
    // A label can't carry another item.
    EXPECT_THAT(anchor("l"), ElementsAre());

    // Takes x and y in pairs; the 4 left over at the end is ignored.
    EXPECT_EQ(json(SketchScene::depthsAt(scene.sketch(), {10, 10, 50, 10, 99, 99, 4})), "[5,12,30]");
}

TEST(SketchLoader, ordersDepthsByTheirBands) {
    SketchScene scene = load(R"("bottom": 30, "items": [
        {"type": "area", "depth": 10, "points": [[0, 0], [60, 0], [60, 60]]},
        {"type": "area", "depth": 10.0000001, "points": [[70, 0], [80, 0], [80, 60]]},
        {"type": "area", "depth": 20, "points": [[0, 70], [60, 70], [60, 90]]}])");
    scene.buildDepthBands();
    // The levels rise from the lowest elevation. The depths 10 and 10.0000001 share one level, or
    // a band without any height would lie between them.
    EXPECT_THAT(scene.content().depthLevels,
                ElementsAre(testing::DoubleNear(-32.4, 1e-9), -30, -20, testing::DoubleNear(-10, 1e-6)));
    EXPECT_EQ(scene.sublayerAboveBands(), 4);
    // The index is that of the highest level at or below the elevation. Anything under the lowest
    // level still gives 0, and -20.0000005 counts as -20, so a rounding error doesn't push an item
    // into the band below.
    for (const auto& [elevation, index] : std::vector<std::pair<double, int>>{
             {-99, 0}, {-31, 0}, {-25, 1}, {-20.0000005, 2}, {-15, 2}, {-5, 3}, {7, 3}})
        EXPECT_EQ(scene.levelIndex(elevation), index) << elevation;
}

// Made, smoothed, shaped by the items and then coarsened: any other order gives other depths.
TEST(SketchLoader, shapesTheRelief) {
    // The hump's centre is also the centre of a cell of 400 / 160 = 2.5 m, so its depth can be
    // compared exactly.
    constexpr char items[] = R"("frame": {"width": 400, "height": 400}, "bottom": 20, "items": [
        {"type": "area", "depth": 10, "points": [[0, 0], [100, 0], [100, 400], [0, 400]]},
        {"type": "relief", "kind": "hump", "point": [301.25, 201.25], "radius": 20, "depth": 5}])";
    const SketchScene made = load(items, "illustrated");
    EXPECT_EQ(made.content().seabed.columns, 160U);
    EXPECT_EQ(made.content().seabed.look, SeabedLook::Smooth);
    // Two passes turn the step at x = 100 into 16.875 and 19.375 on the deep side. They alone
    // would make 13.125 of the cell at 98.75; it has exactly 10 because the area is applied again
    // afterwards. The top of the hump would be blurred too if it were smoothed.
    for (const auto& [x, depth] : std::vector<std::pair<double, double>>{
             {98.75, 10}, {101.25, 16.875}, {103.75, 19.375}, {106.25, 20}, {301.25, 5}})
        EXPECT_DOUBLE_EQ(made.groundDepth({x, 201.25}), depth) << x;

    SeabedGrid seabed;
    seabed.look = SeabedLook::Smooth;
    seabed.columns = seabed.rows = 300;
    seabed.depths.assign(seabed.cellCount(), 20);
    // The mud ends at 101, in the middle of a coarsened cell, and the second area lies wholly
    // outside the frame.
    const auto sketch = parsed(R"({"theme": "chart", "frame": {"width": 300, "height": 300}, "items": [
        {"type": "area", "kind": "mud", "depth": 10, "points": [[0, 0], [101, 0], [101, 300], [0, 300]]},
        {"type": "area", "depth": 44, "points": [[500, 0], [600, 0], [600, 300], [500, 300]]}]})");
    sketch->setObjectForKey(seabed.encode(), "seabed");
    const SketchScene stored(sketch, nullptr, 400, 400, nullptr);
    EXPECT_EQ(stored.content().seabed.columns, 150U);
    EXPECT_EQ(stored.groundDepth({99, 151}), 10);
    // Cells of 1 m with 10 and 20 are merged into one of 2 m, hence 15. Shaped after the
    // coarsening, the cell could only have one of the two depths.
    EXPECT_EQ(stored.groundDepth({101, 151}), 15);
    // The area of 44 m beside the frame doesn't lower the bottom, which comes from the relief.
    EXPECT_EQ(stored.content().bottomDepth, 20);
    EXPECT_EQ(stored.content().seabed.natureAt(50, 151), SeabedNature::Mud);
    // The chart theme fills in no natures, so only the mud that was drawn is there.
    EXPECT_EQ(stored.content().seabed.natureAt(200, 151), SeabedNature::None);

    // With all the cells that are stored it ends within a larger frame. In the drawing its border goes on,
    // and so do the shapes.
    sketch->setObjectForKey(parsed(R"({"width": 900, "height": 300})"), "frame");
    const SketchScene grown(sketch, nullptr, 400, 400, nullptr);
    // 150 columns of 6 m span the 900 m of the frame, though the stored grid has 300 cells of 1 m
    // across.
    EXPECT_EQ(grown.content().seabed.columns, 150U);
    EXPECT_EQ(grown.content().seabed.cell, 6);
    EXPECT_EQ(grown.groundDepth({93, 151}), 10);
    // The area that was outside the smaller frame now shapes the ground.
    EXPECT_EQ(grown.groundDepth({551, 151}), 44);
    EXPECT_EQ(grown.groundDepth({899, 151}), 20);
}

TEST(SketchLoader, choosesTheBottomForTheClimate) {
    // Names the plants found anywhere on the seabed, so one comparison also shows that the other
    // kind is missing.
    const auto plants = [](std::string_view members) {
        const SketchScene scene =
            load(std::string(R"("id": "a", "bottom": 30, "items": [{"type": "area", "depth": 8,
            "points": [[0, 0], [50, 0], [50, 100], [0, 100]]}], )") +
                     std::string(members),
                 "illustrated");
        const auto& nature = scene.content().seabed.nature;
        return std::string(std::count(nature.begin(), nature.end(), SeabedNature::Coral) ? "coral " : "") +
               (std::count(nature.begin(), nature.end(), SeabedNature::Kelp) ? "kelp" : "");
    };
    // Latitude -35 counts like 35. The next line has the other side of the limit: 30 itself is not
    // yet temperate, and a climate other than "temperate" is handled like a warm one.
    EXPECT_EQ(plants(R"("climate": "temperate")"), plants(R"("geo": {"anchor_latitude": -35})"));
    EXPECT_EQ(plants(R"("climate": "arctic")"), plants(R"("geo": {"anchor_latitude": 30})"));
    EXPECT_EQ(plants(R"("climate": "temperate")"), "kelp");
    EXPECT_EQ(plants(R"("climate": "tropical")"), "coral ");
    // Switched off, the loader leaves the seabed without plants whatever the climate.
    EXPECT_EQ(plants(R"("auto_bottom": false)"), "");
}
