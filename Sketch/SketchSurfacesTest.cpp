#include "Sketch/SceneTest.h"

#include <gtest/gtest.h>

namespace {
// 4 × 4 cells of 10 m in 10 m of water.
SketchScene reliefScene(SeabedLook look, float middleDepth, double azimuth) {
    SeabedGrid seabed;
    seabed.look = look;
    seabed.cell = 10;
    seabed.columns = seabed.rows = 4;
    seabed.depths.assign(16, 10);
    seabed.depths[seabed.indexOf(1, 1)] = middleDepth;
    const auto sketch = parsed(R"({"theme": "chart", "frame": {"width": 40, "height": 35}})");
    sketch->setObjectForKey(seabed.encode(), "seabed");
    const auto view = BaseDictionary::dictionaryWithKeysAndValues({{"kind", "iso"}, {"azimuth", azimuth}});
    SketchScene scene(sketch, view, 400, 400, nullptr);
    scene.setupCamera();
    scene.buildDepthBands();
    return scene;
}
} // namespace

// The tops, the sides of the border that face the viewer, and one more side for a step that does.
TEST(SketchSurfaces, drawTerraces) {
    struct Case {
        float middleDepth;
        double azimuth;
        size_t faceCount;
    };
    for (const auto& [middleDepth, azimuth, faceCount] :
         {Case{10, 0, 20}, Case{10, 45, 24}, Case{5, 0, 21}, Case{5, 225, 26}, Case{20, 0, 21}}) {
        SketchScene scene = reliefScene(SeabedLook::Blocks, middleDepth, azimuth);
        scene.renderSeabedBlocks();
        EXPECT_EQ(scene.primitives().size(), faceCount) << middleDepth << ", " << azimuth;
    }
}

// The slope, and the cut through the ground on the sides that face the viewer.
TEST(SketchSurfaces, drawSlopes) {
    for (const auto& [azimuth, faceCount] :
         std::vector<std::pair<double, size_t>>{{0, 20}, {45, 24}, {225, 24}}) {
        SketchScene scene = reliefScene(SeabedLook::Smooth, 5, azimuth);
        scene.renderSeabedSurface();
        ASSERT_EQ(scene.primitives().size(), faceCount) << azimuth;
        // The frame cuts the last row.
        const CanvasPath corner = scene.projectPoints(PlanPoints{{40, 35}}, -10);
        EXPECT_NEAR(scene.primitives()[15].paths[0][4], corner[0], 1e-9);
        EXPECT_NEAR(scene.primitives()[15].paths[0][5], corner[1], 1e-9);
        EXPECT_EQ(*scene.primitives().back().fill != *scene.primitives()[0].fill, true);
    }
    SketchScene flat = reliefScene(SeabedLook::Smooth, 10, 0);
    flat.renderSeabedSurface();
    EXPECT_EQ(flat.primitives()[0].fill, scaleColor(flat.depthColor(10), 0.6 + 0.45 * 0.7276068751089989));
}

// Each face goes to the host once, after the paper.
TEST(SketchSurfaces, areDrawnOnce) {
    for (const SeabedLook look : {SeabedLook::Blocks, SeabedLook::Smooth}) {
        SketchScene surface = reliefScene(look, 5, 45), drawing = reliefScene(look, 5, 45);
        if (look == SeabedLook::Smooth)
            surface.renderSeabedSurface();
        else
            surface.renderSeabedBlocks();
        drawing.renderPlanLayers();
        EXPECT_EQ(drawing.primitives().size(), 1 + surface.primitives().size());
    }
}

// A plateau of 5 m on a ground of 15 m with a terrace of 10 m in front of it.
TEST(SketchSurfaces, drawTheSidesOfBands) {
    constexpr char items[] =
        R"({"type": "area", "depth": 15, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
        {"type": "area", "depth": 10, "points": [[20, 20], [80, 20], [80, 50], [20, 50]]},
        {"id": "p", "type": "area", "depth": 5, "points": [[20, 50], [80, 50], [80, 80], [20, 80]]})";
    for (const auto& [azimuth, sublayers] :
         std::vector<std::pair<double, std::vector<int>>>{{0, {2}}, {180, {1, 2}}, {90, {1, 2}}}) {
        const std::string view = R"({"kind": "iso", "azimuth": )" + std::to_string(azimuth) + "}";
        SketchScene scene = sceneWithItems(items, view);
        for (const DepthBand& band : scene.content().bands)
            scene.renderBandSides(band);
        std::vector<int> found;
        for (const SketchPrimitive& side : shapesOf(scene, "p"))
            found.push_back(side.key.sublayer);
        EXPECT_EQ(found, sublayers) << azimuth;
    }
}

// A plateau of 5 m whose one edge lies before a terrace of 10 m and, from x = 50 on, before the ground of 15
// m.
TEST(SketchSurfaces, leaveNoHolesBetweenTerraces) {
    SketchScene scene = sceneWithItems(
        R"({"type": "area", "depth": 15, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
        {"type": "area", "depth": 10, "points": [[20, 20], [50, 20], [50, 50], [20, 50]]},
        {"id": "p", "type": "area", "depth": 5, "points": [[20, 50], [80, 50], [80, 80], [20, 80]]})",
        R"({"kind": "iso", "azimuth": 0})");
    for (const DepthBand& band : scene.content().bands)
        scene.renderBandSides(band);
    const std::vector<SketchPrimitive> sides = shapesOf(scene, "p");
    for (const auto& [x, elevation, isThere] : std::vector<std::tuple<double, double, bool>>{
             {25, -9.5, true}, {48, -10.5, false}, {52, -14.5, true}, {75, -14.5, true}}) {
        const ScreenPoint point = scene.projectPoint({x, 50, elevation});
        EXPECT_EQ(std::ranges::any_of(sides,
                                      [&](const SketchPrimitive& side) {
                                          const CanvasBox box = canvasBox(side);
                                          return box.overlaps({point.x, point.y, point.x, point.y});
                                      }),
                  isThere)
            << x;
    }
}
