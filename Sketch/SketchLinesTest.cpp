/*
 * Checks how routes, shapes and contours become line primitives: their sort depths, colours,
 * widths, dashes, arrows, labels and drop lines. The tests build a scene from JSON items, call
 * renderLines() and read the primitives back, either the whole list or those of one item id. Where
 * areas and objects can hide a line, they are rendered first, because the result is compared with
 * them. Canvas numbers expected in plan rest on 4 px per metre and a margin of 12 px, with y
 * growing downwards.
 */
#include "Sketch/SceneTest.h"

#include <gmock/gmock.h>

using testing::DoubleNear;
using testing::ElementsAre;

// 10 m deep; without a depth a route runs 1 m above the ground.
TEST(SketchLines, drawSegmentsAtTheirDepths) {
    // The third coordinate of a point is its own depth and wins over that of the item: the shape
    // runs from 5 m to the 3 m of its "depth".
    SketchScene scene = sceneWithItems(R"(
        {"id": "r", "type": "route", "dashed": true, "style": {"width": 2}, "points": [[0, 0], [10, 0, 8], [20, 0]]},
        {"id": "s", "type": "shape", "depth": 3, "style": {"width": 0, "stroke": "#00FF00"}, "points": [[0, 0, 5], [10, 0]]},
        {"id": "g", "type": "shape", "style": {"width": 1e300}, "points": [[0, 0], [10, 0]]})");
    scene.renderLines();
    ASSERT_EQ(scene.linesAndMarks().size(), 4U);
    std::vector<double> depths;
    for (const SketchPrimitive& segment : scene.linesAndMarks()) {
        depths.push_back(segment.key.depth);
        EXPECT_EQ(segment.key.sublayer, scene.sublayerAboveBands()); // no area hides a line in the plan
    }
    // A segment sorts by the mean depth of its ends, less 0.001. The route's ends are at 9 and 8
    // m, which gives 8.5 - 0.001 = 8.499 for both halves; the shape has (5 + 3) / 2 = 4, and the
    // last one lies on the ground at 10.
    EXPECT_THAT(depths, ElementsAre(DoubleNear(8.499, 1e-9), DoubleNear(8.499, 1e-9), DoubleNear(3.999, 1e-9),
                                    DoubleNear(9.999, 1e-9)));

    const std::vector<SketchPrimitive> route = shapesOf(scene, "r"), shape = shapesOf(scene, "s");
    // Only the last segment carries the arrow, or each bend of the route would show one.
    EXPECT_FALSE(route[0].hasArrowAtEnd);
    EXPECT_TRUE(route[1].hasArrowAtEnd);
    EXPECT_EQ(route[0].stroke, SketchColors::route);
    EXPECT_EQ(route[0].dashOn, 6);
    EXPECT_EQ(route[0].dashOff, 4);
    // Widths of 0 and of 1e300 both end as 1.5, so neither an invisible line nor one that fills
    // the canvas comes out.
    EXPECT_EQ(shape[0].strokeWidth, 1.5);
    EXPECT_EQ(shapesOf(scene, "g")[0].strokeWidth, 1.5);
    EXPECT_EQ(shape[0].stroke, (SketchColor{0, 1, 0}));
    // The path is a flat list of x and y. The point (10, 0) lands at x = 12 + 10 * 4 = 52, and y =
    // 0 is the lower edge at 412.
    EXPECT_THAT(shape[0].paths[0], ElementsAre(DoubleNear(12, 1e-9), DoubleNear(412, 1e-9),
                                               DoubleNear(52, 1e-9), DoubleNear(412, 1e-9)));
}

// There is one primitive per segment, so the counts show whether a ring is closed: the triangle
// gives 3, an open line through its corners would give 2.
TEST(SketchLines, closeRingsAndLabelContours) {
    SketchScene scene = sceneWithItems(R"(
        {"id": "c", "type": "shape", "shape": "circle", "point": [50, 50], "radius": 5},
        {"id": "p", "type": "shape", "shape": "polygon", "points": [[0, 0], [10, 0], [0, 10]]},
        {"id": "k", "type": "contour", "depth": 12.4, "points": [[0, 0], [50, 0], [90, 0]]},
        {"id": "n", "type": "contour", "points": [[0, 0], [50, 0]]})",
                                       "{}", R"({"units": "imperial"})");
    scene.renderLines();
    const std::vector<SketchPrimitive> circle = shapesOf(scene, "c"), contour = shapesOf(scene, "k");
    EXPECT_EQ(circle.size(), 48U);
    // The centre (50, 50) is at 12 + 200 = 212 across and 412 - 200 = 212 down; a radius of 5 m is
    // 20 px.
    for (const SketchPrimitive& segment : circle)
        EXPECT_NEAR(std::hypot(segment.paths[0][0] - 212, segment.paths[0][1] - 212), 20, 1e-9);
    EXPECT_EQ(shapesOf(scene, "p").size(), 3U);
    ASSERT_EQ(contour.size(), 3U);
    // 12.4 m are 40.68 ft, rounded to 41. The label follows the two segments.
    EXPECT_EQ(contour[2].text, "41 ft");
    // The label sits at the middle point of the list, x = 50, not halfway along the line, which
    // would be 45 m and so 192 px.
    EXPECT_NEAR(contour[2].x, 212, 1e-9);
    // Without a depth of its own a contour has nothing to write, so just its segment remains.
    EXPECT_EQ(shapesOf(scene, "n").size(), 1U);
}

TEST(SketchLines, areSeenOverDeepWater) {
    const auto sketch = parsed(R"({"theme": "chart", "items": [
        {"type": "area", "depth": 5, "points": [[0, 50], [99, 50], [99, 99], [0, 99]]},
        {"id": "deep", "type": "contour", "depth": 20, "points": [[0, 9], [50, 9]]},
        {"type": "area", "depth": 5, "points": [[60, 0], [70, 0], [70, 20], [60, 20]]},
        {"id": "across", "type": "contour", "points": [[55, 9], [62, 9], [68, 9], [90, 9]]},
        {"type": "area", "depth": 19, "points": [[0, 20], [50, 20], [50, 40], [0, 40]]},
        {"id": "covered", "type": "contour", "points": [[9, 30], [40, 30]]},
        {"id": "own", "type": "shape", "style": {"stroke": "#102030"}, "points": [[0, 9], [50, 9]]},
        {"id": "shallow", "type": "contour", "depth": 5, "points": [[0, 60], [50, 60]]}]})");
    // The order matters: the relief is stored in the same sketch object and stays there, so the
    // pass without one must come first.
    for (const bool hasRelief : {false, true}) {
        if (hasRelief)
            sketch->setObjectForKey(SeabedGrid::makeFromSketch(sketch, 1).encode(), "seabed");
        // A new scene for each pass, since a scene made earlier would not have read the stored
        // relief.
        SketchScene scene(sketch, nullptr, 424, 424, nullptr);
        scene.setupCamera();
        scene.renderLines();
        const auto brightness = [&](std::string_view id) {
            return luminance(*shapesOf(scene, id)[0].stroke);
        };
        EXPECT_GT(brightness("deep"), 0.7);
        EXPECT_GT(brightness("covered"), 0.7);
        EXPECT_LT(brightness("shallow"), 0.4);
        EXPECT_LT(brightness("own"), 0.2); // as the user wants it
        // The segments have their middles at x = 58.5, 65 and 79, and the shallow area spans 60 to
        // 70. The first one ends inside the area but lies mostly over deep water, so it is
        // expected to be pale.
        std::vector<bool> isPale;
        for (const SketchPrimitive& segment : shapesOf(scene, "across"))
            isPale.push_back(luminance(*segment.stroke) > 0.7);
        // Over the area between its ends it would vanish.
        EXPECT_THAT(isPale, ElementsAre(true, false, true));
    }
}

// Over a relief the nearer end decides, or the ground under it would cover the segment.
TEST(SketchLines, findTheirPlaceInSpace) {
    // The area puts the ground at 10 m, so the route, which has no depth, runs at 9 m.
    constexpr char items[] =
        R"({"type": "area", "depth": 10, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
        {"id": "r", "type": "route", "points": [[50, 20], [50, 80]]})";
    constexpr char view[] = R"({"kind": "iso", "azimuth": 0, "drop_lines": true})";
    // The chart theme makes no relief of its own, so the middle of the route at y = 50 counts. The
    // illustrated one makes a relief from the area, and then the end at y = 20, nearer to the
    // viewer at azimuth 0, decides.
    for (const auto& [theme, y] :
         std::vector<std::pair<const char*, double>>{{"chart", 50}, {"illustrated", 20}}) {
        SketchScene scene = sceneWithItems(items, view, "{}", theme);
        scene.renderLines();
        const std::span<const SketchPrimitive> lines = scene.linesAndMarks();
        // One segment and a drop line from each of its ends.
        ASSERT_EQ(lines.size(), 3U);
        EXPECT_NEAR(lines[0].key.depth, scene.viewDepth({50, y, -9}) - 0.001, 1e-9) << theme;
        const CanvasPath& drop = lines[1].paths[0];
        // The drop line spans the 1 m between route and ground, so its length on the canvas is the
        // scale for heights itself.
        EXPECT_NEAR(drop[3] - drop[1],
                    scene.camera().elevationCosine * scene.camera().exaggeration * scene.camera().scale,
                    1e-9);
    }
}

// Without its middle a route looks like two, from above where it leads through a wreck.
TEST(SketchLines, showHiddenRoutesDashed) {
    // An undashed route gets one hidden line through all its points; a dashed one gets a line for
    // each of its two segments.
    for (const char* view : {"{}", R"({"kind": "iso", "azimuth": 0})"})
        for (const auto& [dashed, count] : {std::pair("false", 1U), std::pair("true", 2U)}) {
            SketchScene scene = sceneWithItems(std::string(R"(
                {"type": "area", "depth": 2, "points": [[40, 0], [60, 0], [60, 50], [40, 50]]},
                {"type": "object", "kind": "hull", "point": [80, 60], "length": 20, "width": 5, "height": 5},
                {"id": "r", "type": "route", "points": [[0, 60, 9], [50, 60, 9], [100, 60, 9]], "dashed": )") +
                                                   dashed + "}",
                                               view);
            // Areas and objects go in before the lines, so that the first othersCount primitives
            // are exactly those the route is compared with.
            scene.renderPlanLayers();
            scene.renderObjects();
            const size_t othersCount = scene.primitives().size();
            scene.renderLines();
            const std::vector<SketchPrimitive> route = shapesOf(scene, "r");
            std::vector<SketchPrimitive> hidden(scene.primitives().begin() + othersCount,
                                                scene.primitives().end());
            // The dashed copies carry no item id, unlike the route's own segments, so erasing what
            // has an id leaves just them.
            std::erase_if(hidden, [](const SketchPrimitive& shape) { return !shape.item.empty(); });
            ASSERT_EQ(hidden.size(), count) << view << dashed;
            EXPECT_EQ(hidden.front().paths[0][0], route.front().paths[0][0]);
            EXPECT_EQ(hidden.back().paths[0].back(), route.back().paths[0].back());
            EXPECT_TRUE(hidden.back().hasArrowAtEnd);
            for (const SketchPrimitive& line : hidden) {
                EXPECT_GT(line.dashOn, 0);
                EXPECT_LT(line.opacity, 1);
                EXPECT_EQ(line.stroke, route[0].stroke); // and so unseen where the route itself is seen
                for (size_t i = 0; i < othersCount; ++i) {
                    const SketchPrimitive& other = scene.primitives()[i];
                    // A copy comes after everything up to the site layer, so that neither area nor
                    // wreck covers it, and before whatever is in a higher layer.
                    EXPECT_EQ(isDrawnBefore(other, line), other.key.layer <= SketchLayer::site) << view;
                }
            }
        }
}
