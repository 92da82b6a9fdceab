/*
 * Draws small scenes given as JSON and checks the shapes that come out for walls: how many there
 * are, where their points lie and what place they take in the painting order. sceneWithItems
 * builds a scene from its items, plus a view, further settings and a theme where a test needs
 * them. Shapes come from the render calls, so a test renders before it reads primitives(), or
 * shapesOf for those with one id. Several tests turn the azimuth, because the same wall is cut,
 * hidden or covered differently from another side.
 */
#include "Sketch/SceneTest.h"

#include <gtest/gtest.h>

TEST(SketchWalls, areCliffsInThePlan) {
    SketchScene scene = sceneWithItems(R"({"id": "w", "type": "wall", "points": [[10, 50], [35, 50]]})", "{}",
                                       R"({"font_scale": 0.05})");
    scene.renderWalls();
    ASSERT_EQ(scene.primitives().size(), 21U); // the edge and a tick every 5 of 100 pixels
    const SketchPrimitive &edge = scene.primitives()[0], &tick = scene.primitives()[1];
    EXPECT_EQ(edge.strokeWidth, 2);
    EXPECT_EQ(edge.stroke, scaleColor(SketchColors::stone, 0.6));
    EXPECT_EQ(edge.key.sublayer, scene.sublayerAboveBands());
    // Paths are flat lists x0, y0, x1, y1, so this reads the x of the tick's first point, and the
    // next check how far the tick reaches in y.
    EXPECT_NEAR(tick.paths[0][0], 54.5, 1e-9);
    EXPECT_NEAR(tick.paths[0][3] - tick.paths[0][1], 4.5, 1e-9);
}

// A wall may run far beyond the frame. Only what can be seen gets ticks, at the places that they have anyway.
TEST(SketchWalls, haveTicksOnTheCanvasOnly) {
    for (const char* points : {"[[-100000, 50], [100000, 50]]", "[[100000, -99900], [-100000, 100100]]",
                               "[[50, 1000000], [50, -1000000]]"}) {
        SketchScene scene = sceneWithItems(R"({"type": "wall", "points": )" + std::string(points) + "}");
        scene.renderWalls();
        // Ticks along the whole of such a wall would be thousands, so the upper bound fails unless
        // they are limited to the canvas. The lower bound makes sure that the visible stretch
        // still has them.
        EXPECT_GT(scene.primitives().size(), 80U);
        EXPECT_LT(scene.primitives().size(), 130U);
        const CanvasPath &edge = scene.primitives()[0].paths[0], &tick = scene.primitives()[9].paths[0];
        // Ticks stand in the middle of steps of 5, at 2.5, 7.5, 12.5 and so on from the first
        // point of the edge. One at 12.5 gives 12.5 / 5 - 0.5 = 2, so the result must be close to
        // a whole number however far the tick is from the start. Distances this long carry
        // rounding errors, hence a wider tolerance than 1e-9.
        const double distance = std::hypot(tick[0] - edge[0], tick[1] - edge[1]) / 5 - 0.5;
        EXPECT_NEAR(distance, std::round(distance), 1e-4) << points;
    }
    SketchScene beside = sceneWithItems(R"({"type": "wall", "points": [[-9000, -9000], [9000, -9000]]})");
    beside.renderWalls();
    // A wall wholly beside the canvas keeps its edge as its one shape and gets no tick.
    EXPECT_EQ(beside.primitives().size(), 1U);
}

// Each slice lies in the band of its lower edge, and each part of it at its own distance from the viewer.
TEST(SketchWalls, areCutAtTheDepthBands) {
    // The areas put band limits at the depths 10 and 20. A wall point can carry its own top and
    // bottom as third and fourth number: "w" begins at 5 throughout, and its lower edge falls from
    // 15 to 25. The bottom of "flat" lies above its top, so it must give no shape.
    constexpr char terraces[] =
        R"({"type": "area", "depth": 20, "points": [[0, 0], [100, 0], [100, 100]]},
        {"type": "area", "depth": 10, "points": [[0, 0], [100, 0], [100, 50]]},
        {"id": "w", "type": "wall", "points": [[10, 50, 5, 15], [35, 50, 5, 25]]},
        {"id": "flat", "type": "wall", "depth": 8, "bottom": 4, "points": [[10, 50], [35, 50]]})";
    SketchScene front = sceneWithItems(terraces, R"({"kind": "iso", "azimuth": 0})");
    front.renderWalls();
    const std::vector<SketchPrimitive> slices = shapesOf(front, "w");
    ASSERT_EQ(slices.size(), 3U);
    for (int32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(slices[i].key.sublayer, front.levelIndex(-25) + i);
        // Two numbers for each corner. Below 20 only a triangle is left, since the lower edge
        // crosses that depth halfway. Between 10 and 20 the same crossing adds a corner, which
        // makes five. From 5 to 10 the wall is a plain quadrilateral.
        EXPECT_EQ(slices[i].paths[0].size(), i == 0 ? 6U : i == 1 ? 10U : 8U);
    }
    EXPECT_TRUE(shapesOf(front, "flat").empty());

    // From the front the whole wall is equally far away, and one part for each band is enough. At
    // 45 degrees its distance changes along its length, so a band holds several parts. The band
    // number of the first scene can be used here because both scenes have the same areas.
    SketchScene oblique = sceneWithItems(terraces, R"({"kind": "iso", "azimuth": 45})");
    oblique.renderWalls();
    std::vector<double> depths;
    for (const SketchPrimitive& part : shapesOf(oblique, "w"))
        if (part.key.sublayer == slices[2].key.sublayer)
            depths.push_back(part.key.depth);
    EXPECT_GT(depths.size(), 5U);
    EXPECT_TRUE(std::is_sorted(depths.begin(), depths.end()));
}

// From above a reef its edge hides the wall below it, with and without a relief. From the deep the wall is
// there, even when it was drawn a little behind the edge.
TEST(SketchWalls, areHiddenByTheGroundBeforeThem) {
    // The second wall stands 3 behind the edge of the reef, inside its area. At azimuth 0 the
    // viewer looks towards growing y, from the deep; at 180 from above the reef.
    for (const char* wall : {"[[0, 50], [100, 50]]", "[[0, 53], [100, 53]]"})
        for (const char* theme : {"chart", "illustrated"})
            for (const auto& [azimuth, isVisible] :
                 std::vector<std::pair<const char*, bool>>{{"0", true}, {"180", false}}) {
                SketchScene scene = sceneWithItems(
                    std::string(
                        R"({"type": "area", "depth": 5, "points": [[0, 50], [100, 50], [100, 100], [0, 100]]},
                        {"type": "wall", "depth": 5, "bottom": 20, "points": )") +
                        wall + "}",
                    std::string(R"({"kind": "iso", "azimuth": )") + azimuth + "}", "{}", theme);
                scene.renderWalls();
                // A hidden wall must leave no shape at all, not even its edge, rather than count
                // on the ground to cover it.
                EXPECT_EQ(!scene.primitives().empty(), isVisible) << theme << ", " << azimuth << wall;
            }
}

// A reef with its wall, seen from the deep, and from behind a wall that stands alone.
TEST(SketchWalls, areHiddenByWhatIsBeforeThem) {
    // Begins with a comma because it is appended to one of the grounds below. Route and wreck lie
    // at y 42 and around 35, on the deep side of the wall at y 50.
    constexpr char things[] = R"(,
        {"id": "route", "type": "route", "depth": 25, "points": [[10, 42], [50, 42], [90, 42]]},
        {"id": "wreck", "type": "object", "kind": "hull", "depth": 40, "point": [50, 35], "length": 30, "height": 8, "heading": 80})";
    constexpr char reef[] =
        R"({"type": "area", "depth": 40, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
        {"type": "area", "depth": 5, "points": [[0, 50], [100, 50], [100, 100], [0, 100]]},
        {"id": "wall", "type": "wall", "depth": 5, "bottom": 40, "points": [[0, 50], [100, 50]]})";
    constexpr char wallAlone[] =
        R"({"type": "area", "depth": 40, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
        {"id": "wall", "type": "wall", "depth": 5, "bottom": 40, "points": [[0, 50], [100, 50]]})";
    // isBefore says whether the wall is painted before the route and the wreck, thus lies behind
    // them. Only the wall without a reef is seen from behind, as the reef would hide its wall from
    // there and leave nothing to compare.
    const struct {
        const char* ground;
        const char* theme;
        int azimuth;
        bool isBefore;
    } cases[] = {
        {reef, "illustrated", 0, true},   {reef, "illustrated", 30, true}, {reef, "chart", 330, true},
        {reef, "chart", 30, true},        {wallAlone, "chart", 20, true},  {wallAlone, "chart", 180, false},
        {wallAlone, "chart", 200, false},
    };
    for (const auto& [ground, theme, azimuth, isBefore] : cases) {
        SketchScene scene =
            sceneWithItems(std::string(ground) + things,
                           R"({"kind": "iso", "azimuth": )" + std::to_string(azimuth) + "}", "{}", theme);
        scene.renderPlanLayers();
        scene.renderWalls();
        scene.renderObjects();
        scene.renderLines();
        const std::vector<SketchPrimitive> wall = shapesOf(scene, "wall");
        // Without any part of the wall the loops below would compare nothing and pass.
        ASSERT_FALSE(wall.empty());
        for (const char* thing : {"route", "wreck"})
            for (const SketchPrimitive& shape : shapesOf(scene, thing))
                for (const SketchPrimitive& part : wall)
                    if (canvasBox(part).overlaps(canvasBox(shape))) {
                        // The order matters only where two shapes overlap on the canvas, so other
                        // pairs are left out.
                        ASSERT_EQ(isDrawnBefore(part, shape), isBefore)
                            << thing << ", " << theme << ", " << azimuth;
                    }
    }
}

// Not its parts.
TEST(SketchWalls, areSelectedAsAWhole) {
    // A wall and an object share the id that is selected, and both must be outlined. The area at
    // depth 12 lies within the wall's range from 5 to 20, and the view is oblique, so the wall has
    // reasons to be cut into parts.
    SketchScene scene = sceneWithItems(R"(
        {"type": "area", "depth": 20, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
        {"type": "area", "depth": 12, "points": [[0, 60], [100, 60], [100, 100], [0, 100]]},
        {"id": "x", "type": "wall", "depth": 5, "bottom": 20, "points": [[0, 50], [50, 40], [100, 50]]},
        {"id": "x", "type": "object", "point": [50, 20], "height": 12})",
                                       R"({"kind": "iso", "azimuth": 20})", R"({"selection": "x"})");
    scene.renderWalls();
    scene.renderObjects();
    scene.addSelectionHighlights();
    std::vector<SketchPrimitive> outlines = shapesOf(scene, "x");
    // shapesOf also returns the wall and the box themselves; only their outlines count here.
    std::erase_if(outlines, [](const auto& shape) { return shape.key.layer != SketchLayer::highlight; });
    ASSERT_EQ(outlines.size(), 2 + 3U); // two segments, and three sides of the box
    // The first outline runs around the full first segment, from its top at -5 to its bottom at
    // -20, with no corner at -12. Elevations are negative depths.
    EXPECT_EQ(outlines[0].paths[0],
              scene.projectPoints(ScenePoints{{0, 50, -5}, {50, 40, -5}, {50, 40, -20}, {0, 50, -20}}));
}
