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
    EXPECT_NEAR(tick.paths[0][0], 54.5, 1e-9);
    EXPECT_NEAR(tick.paths[0][3] - tick.paths[0][1], 4.5, 1e-9);
}

// A wall may run far beyond the frame. Only what can be seen gets ticks, at the places that they have anyway.
TEST(SketchWalls, haveTicksOnTheCanvasOnly) {
    for (const char* points : {"[[-100000, 50], [100000, 50]]", "[[100000, -99900], [-100000, 100100]]",
                               "[[50, 1000000], [50, -1000000]]"}) {
        SketchScene scene = sceneWithItems(R"({"type": "wall", "points": )" + std::string(points) + "}");
        scene.renderWalls();
        EXPECT_GT(scene.primitives().size(), 80U);
        EXPECT_LT(scene.primitives().size(), 130U);
        const CanvasPath &edge = scene.primitives()[0].paths[0], &tick = scene.primitives()[9].paths[0];
        const double distance = std::hypot(tick[0] - edge[0], tick[1] - edge[1]) / 5 - 0.5;
        EXPECT_NEAR(distance, std::round(distance), 1e-4) << points;
    }
    SketchScene beside = sceneWithItems(R"({"type": "wall", "points": [[-9000, -9000], [9000, -9000]]})");
    beside.renderWalls();
    EXPECT_EQ(beside.primitives().size(), 1U);
}

// Each slice lies in the band of its lower edge.
TEST(SketchWalls, areCutAtTheDepthBands) {
    constexpr char terraces[] = R"({"type": "area", "depth": 20, "points": [[0, 0], [100, 0], [100, 100]]},
        {"type": "area", "depth": 10, "points": [[0, 0], [100, 0], [100, 50]]},
        {"id": "w", "type": "wall", "points": [[10, 50, 5, 15], [35, 50, 5, 25]]},
        {"id": "flat", "type": "wall", "depth": 8, "bottom": 4, "points": [[10, 50], [35, 50]]})";
    SketchScene scene = sceneWithItems(terraces, R"({"kind": "iso"})");
    scene.renderWalls();
    const std::vector<SketchPrimitive> slices = shapesOf(scene, "w");
    ASSERT_EQ(slices.size(), 3U);
    for (int32_t i = 0; i < 3; ++i) {
        EXPECT_EQ(slices[i].key.sublayer, scene.levelIndex(-25) + i);
        EXPECT_EQ(slices[i].paths[0].size(), i == 0 ? 6U : i == 1 ? 10U : 8U);
    }
    EXPECT_TRUE(shapesOf(scene, "flat").empty());
}
