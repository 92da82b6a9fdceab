#include "Sketch/SceneTest.h"

#include <gtest/gtest.h>

namespace {
constexpr char items[] = R"(
    {"type": "area", "depth": 10, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]},
    {"id": "near", "type": "object", "kind": "box", "point": [50, 20], "length": 8, "width": 4, "height": 3},
    {"id": "far", "type": "object", "kind": "box", "point": [50, 70], "length": 8, "width": 4, "height": 3})";

size_t shadowCount(const SketchScene& scene) {
    return shapesOf(scene, "").size();
}
} // namespace

TEST(SketchObjects, showTheirTopInThePlan) {
    SketchScene scene = sceneWithItems(items, "{}", "{}", "illustrated");
    scene.renderObjects();
    ASSERT_EQ(scene.primitives().size(), 2U);
    const SketchPrimitive& top = scene.primitives()[0];
    EXPECT_EQ(top.key.sublayer, scene.sublayerAboveBands());
    EXPECT_EQ(top.key.depth, 7);
    EXPECT_NEAR(top.fill->red, 134 / 255.0 * (0.5 * 0.7276068751089989 + 0.55), 1e-9);
    EXPECT_EQ(top.stroke, scaleColor(*top.fill, 0.7));
}

// Also when the first corners of its outline lie in a line, as those of a bow cut off at three quarters do.
TEST(SketchObjects, haveATopWithAnyOutline) {
    const struct {
        const char* object;
        PlanPoint onTop;
    } cases[] = {
        {R"("kind": "boulder", "points": [[40, 40], [50, 40], [60, 40], [60, 60]])", {58, 50}},
        {R"("kind": "boulder", "points": [[40, 40], [60, 60], [60, 40], [40, 60]])", {58, 50}}, // a bow tie
        {R"("kind": "hull", "point": [50, 50], "length": 20, "width": 8, "sections": [{"from": 0.75}])",
         {50, 57}},
    };
    for (const auto& [object, onTop] : cases) {
        SketchScene scene =
            sceneWithItems(std::string(R"({"type": "object", "id": "x", "height": 2, )") + object + "}");
        scene.renderObjects();
        EXPECT_EQ(shapesOf(scene, "x").size(), 1U) << object;
        EXPECT_EQ(scene.surfaceElevation(onTop), -8) << object;
    }
}

// Looking north, each box shows its top and its southern side over its shadow, the farther box first.
TEST(SketchObjects, standInSpace) {
    for (const char* theme : {"chart", "slate", "illustrated"}) {
        SketchScene scene = sceneWithItems(items, R"({"kind": "iso", "azimuth": 0})", "{}", theme);
        scene.renderObjects();
        const std::vector<SketchPrimitive> near = shapesOf(scene, "near"), far = shapesOf(scene, "far");
        ASSERT_EQ(near.size(), 2U) << theme;
        EXPECT_TRUE(isDrawnBefore(far[1], near[0])) << theme;
        ASSERT_EQ(shadowCount(scene), scene.options().theme == SketchTheme::Illustrated ? 2U : 0U);
        for (const SketchPrimitive& shadow : shapesOf(scene, ""))
            EXPECT_TRUE(isDrawnBefore(shadow, near[0]));
    }
}

// Seen along a wreck, its near end lies before everything beside it.
TEST(SketchObjects, areHiddenByWhatStandsBeforeThem) {
    constexpr char site[] = R"(
        {"id": "boulder", "type": "object", "kind": "boulder", "point": [43.5, 62], "height": 4},
        {"id": "route", "type": "route", "depth": 18, "arrows": false, "points": [[45, 74], [45, 50]]},
        {"id": "wreck", "type": "object", "kind": "hull", "point": [50, 50], "length": 60, "width": 8, "height": 7},
        {"id": "crate", "type": "object", "kind": "box", "depth": 13, "point": [50, 70], "length": 2},
        {"type": "area", "depth": 20, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]})";
    const struct {
        const char* azimuth;
        std::vector<const char*> order;
    } cases[] = {
        {"20", {"wreck", "route", "boulder"}},
        {"200", {"boulder", "route", "wreck"}},
        {"20", {"wreck", "crate"}},
        {"200", {"wreck", "crate"}},
    };
    for (const char* theme : {"chart", "illustrated"})
        for (const auto& [azimuth, order] : cases) {
            SketchScene scene = sceneWithItems(
                site, std::string(R"({"kind": "iso", "azimuth": )") + azimuth + "}", "{}", theme);
            scene.renderObjects();
            scene.renderLines();
            for (size_t i = 1; i < order.size(); ++i)
                for (const SketchPrimitive& behind : shapesOf(scene, order[i - 1]))
                    for (const SketchPrimitive& front : shapesOf(scene, order[i]))
                        EXPECT_TRUE(isDrawnBefore(behind, front))
                            << order[i - 1] << ", " << order[i] << ", " << azimuth << ", " << theme;
        }
}

// Its top reaches over the terrace behind it, and its foot is hidden by the one before it.
TEST(SketchObjects, standBetweenTerraces) {
    SketchScene scene = sceneWithItems(R"(
        {"id": "wreck", "type": "object", "kind": "box", "point": [50, 50], "length": 20, "height": 9},
        {"id": "behind", "type": "area", "depth": 15, "points": [[0, 60], [100, 60], [100, 100], [0, 100]]},
        {"id": "before", "type": "area", "depth": 15, "points": [[0, 0], [100, 0], [100, 40], [0, 40]]},
        {"type": "area", "depth": 20, "points": [[0, 40], [100, 40], [100, 60], [0, 60]]})",
                                       R"({"kind": "iso", "azimuth": 0})");
    scene.renderPlanLayers();
    scene.renderObjects();
    const std::vector<SketchPrimitive> wreck = shapesOf(scene, "wreck");
    const auto isBefore = [&](const SketchPrimitive& shape) {
        return std::ranges::all_of(scene.primitives(), [&](const SketchPrimitive& other) {
            return (other.item != "behind" && other.item != "before") || isDrawnBefore(other, shape);
        });
    };
    ASSERT_EQ(wreck.size(), 3U); // the lower and the upper part of its side, and its top
    EXPECT_FALSE(isBefore(wreck[0]));
    EXPECT_TRUE(isBefore(wreck[1]));
    EXPECT_TRUE(isBefore(wreck[2]));
}

// Seen from the south, the pole lies over the plank, which stands before the crate, which stands before the
// pole.
TEST(SketchObjects, areAllDrawnWhenTheyHideEachOtherInACircle) {
    SketchScene scene = sceneWithItems(R"(
        {"id": "pole", "type": "object", "point": [50, 50], "heading": 45, "length": 42, "width": 1, "depth": 19},
        {"id": "plank", "type": "object", "point": [50, 40], "heading": 90, "length": 24, "width": 1, "height": 1},
        {"id": "crate", "type": "object", "point": [58, 44], "length": 4, "width": 4},
        {"type": "area", "depth": 20, "points": [[0, 0], [100, 0], [100, 100], [0, 100]]})",
                                       R"({"kind": "iso", "azimuth": 0})");
    scene.renderObjects();
    for (const char* item : {"pole", "plank", "crate"})
        EXPECT_FALSE(shapesOf(scene, item).empty()) << item;
}

// A mark without a depth stands on the object under it.
TEST(SketchObjects, carryMarks) {
    const SketchScene scene = sceneWithItems(items);
    EXPECT_EQ(scene.surfaceElevation({50, 20}), -7);
    EXPECT_EQ(scene.surfaceElevation({55, 20}), -10);
}

// On a map, who leaves a wreck's deck is seen over the whole wreck, and who passes below its middle isn't.
TEST(SketchObjects, carryRoutesInThePlan) {
    SketchScene scene = sceneWithItems(R"(
        {"id": "wreck", "type": "object", "kind": "hull", "depth": 30, "point": [50, 50], "length": 40, "width": 10, "height": 10},
        {"id": "over", "type": "route", "arrows": false, "points": [[50, 50, 18], [70, 50, 30]]},
        {"id": "through", "type": "route", "arrows": false, "points": [[30, 50, 27], [70, 50, 28]]})");
    scene.renderObjects();
    scene.renderLines();
    for (const SketchPrimitive& face : shapesOf(scene, "wreck")) {
        EXPECT_TRUE(isDrawnBefore(face, shapesOf(scene, "over")[0]));
        EXPECT_FALSE(isDrawnBefore(face, shapesOf(scene, "through")[0]));
    }
}

// The side that the farther pillar of an arch, or piece of a wreck, turns to the nearer one.
TEST(SketchObjects, areSolidBlocks) {
    struct Case {
        const char* kind;
        double y; // of the side
        double top;
    };
    for (const auto& [kind, y, top] :
         {Case{R"("kind": "arch")", 57.6, -4.4},
          Case{R"("kind": "hull", "sections": [{"to": 0.5}, {"from": 0.5, "gap": 9}])", 59, -2}}) {
        SketchScene scene = sceneWithItems(
            R"({"type": "object", "id": "x", "point": [50, 50], "length": 20, "width": 5, "height": 8, )" +
                std::string(kind) + "}",
            R"({"kind": "iso", "azimuth": 20})");
        scene.renderObjects();
        const CanvasBox side = canvasBox(
            makePolygonPrimitive({scene.projectPoints(ScenePoints{
                                     {47.5, y, -10}, {52.5, y, -10}, {52.5, y, top}, {47.5, y, top}})},
                                 {}));
        EXPECT_TRUE(std::ranges::any_of(shapesOf(scene, "x"), [&](const SketchPrimitive& face) {
            const CanvasBox box = canvasBox(face);
            return std::abs(box.left - side.left) + std::abs(box.top - side.top) +
                       std::abs(box.right - side.right) + std::abs(box.bottom - side.bottom) <
                   1e-6;
        })) << kind;
    }
}
