/*
 * Renders small sketches completely and checks the list of primitives that results. Most tests use
 * Drawing, which builds and renders a scene in its constructor and then answers questions by
 * filtering the shapes. Passes leave no name on their shapes, so the tests tell these by item,
 * colour, opacity or key, and a change of such a value in a pass must be repeated here. Tests that
 * need a stored relief or a selection build their scene themselves.
 */
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchScene.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <regex>

namespace {
// A list without its brackets, so that tests can append items after a comma. The reef lies within
// the floor. The meadow has no depth, measures 35 × 35 m and overlaps the reef between (60, 40)
// and (70, 60).
constexpr char areas[] = R"(
    {"id": "floor", "type": "area", "kind": "sand", "depth": 24, "points": [[0, 0], [100, 0], [100, 80], [0, 80]]},
    {"id": "reef", "type": "area", "kind": "coral", "depth": 8, "points": [[20, 20], [70, 20], [70, 60], [20, 60]]},
    {"id": "meadow", "type": "area", "kind": "seagrass", "points": [[60, 40], [95, 40], [95, 75], [60, 75]]})";

// A sketch of 100 × 80 m with some items, drawn with the passes so far.
class Drawing {
public:
    // The frame text is pasted right behind the height, so it must be empty or begin with a comma.
    // Decorations are off, which keeps their shapes and texts out of the counts.
    Drawing(const std::string& items, const char* view, const std::string& frame = "")
        : scene_(parsed(R"({"id": "a", "frame": {"width": 100, "height": 80)" + frame + R"(}, "items": [)" +
                        items + "]}"),
                 parsed(view), 800, 640, parsed(R"({"decorations": false})")) {
        // Done once here, so that the const questions below see the finished list.
        scene_.render();
    }

    using Test = std::function<bool(const SketchPrimitive&)>;
    std::vector<SketchPrimitive> shapes(const Test& isWanted) const {
        std::vector<SketchPrimitive> found;
        std::copy_if(scene_.primitives().begin(), scene_.primitives().end(), std::back_inserter(found),
                     isWanted);
        return found;
    }
    std::vector<SketchPrimitive> shapesOf(const char* item) const {
        return shapes([&](const SketchPrimitive& shape) { return shape.item == item; });
    }
    // Known by their opacity alone, so no other shape of these sketches may use one of the two
    // values.
    std::vector<SketchPrimitive> textures() const {
        return shapes(
            [](const SketchPrimitive& shape) { return shape.opacity == 0.85 || shape.opacity == 0.75; });
    }
    // The texts in the order of the primitives, each closed by a semicolon, so that "5 m;20 m;"
    // also proves their order and that there is no third.
    std::string labels() const {
        std::string texts;
        for (const SketchPrimitive& shape :
             shapes([](const auto& one) { return one.shape == SketchShape::Text; }))
            texts += shape.text + ";";
        return texts;
    }

private:
    SketchScene scene_;
};
} // namespace

TEST(SketchPlanLayers, drawsPaperBandsAndBorder) {
    // The plan has a border in both themes but no shadow on a slate, and from the side there is
    // neither.
    const struct {
        const char* view;
        const char* frame;
        size_t shadows, pictures, borders;
    } cases[] = {
        {R"({"theme": "chart"})", "", 3, 0, 1},
        {R"({"theme": "slate"})", "", 0, 0, 1},
        {R"({"kind": "iso"})", "", 0, 0, 0},
    };
    for (const auto& row : cases) {
        const Drawing drawing("", row.view, row.frame);
        // The opacity of 0.05 marks the shadow's rectangles, of which renderPaper adds one for
        // each of its three offsets.
        EXPECT_EQ(drawing.shapes([](const auto& shape) { return shape.opacity == 0.05; }).size(),
                  row.shadows);
        EXPECT_EQ(drawing.shapes([](const auto& shape) { return shape.shape == SketchShape::Image; }).size(),
                  row.pictures);
        // Only the border has no fill together with this opacity, so the fill must be cleared for
        // it to count.
        EXPECT_EQ(
            drawing.shapes([](const auto& shape) { return !shape.fill && shape.opacity == 0.6; }).size(),
            row.borders)
            << row.view;
    }
}

TEST(SketchPlanLayers, paintsAreasWithoutADepthWhereTheyCanBeSeen) {
    for (const char* view : {"{}", R"({"theme": "slate"})", R"({"kind": "iso", "theme": "slate"})"}) {
        const Drawing drawing(areas, view);
        const auto meadow = drawing.shapesOf("meadow");
        ASSERT_EQ(meadow.size(), 1u);
        // The views are told apart by their text; one that doesn't name a kind is a plan.
        const bool isPlan = std::string_view(view).find("iso") == std::string_view::npos;
        EXPECT_EQ(meadow[0].key.order, isPlan ? 1 : 0) << "what stands in it comes later";
        // The meadow's corner at (60, 40) stands on the reef, which lifts the whole area to the
        // reef's sublayer. With the floor's level the reef would cover a part of it.
        EXPECT_FALSE(isDrawnBefore(meadow[0], drawing.shapesOf("reef")[0]));
        EXPECT_EQ(drawing.textures().empty(), !isPlan);
        for (const SketchPrimitive& marks : drawing.textures())
            if (marks.key.order == 1) {
                // The meadow has the smallest possible depth key. Marks of order 1 in its sublayer
                // therefore pass only with the same key and a later place in the sequence.
                EXPECT_TRUE(isDrawnBefore(meadow[0], marks)) << "the area would hide its marks";
            }
    }
}

// From the side a relief has the colour of such an area, and the area lies unseen under what stands in it.
TEST(SketchPlanLayers, veilsNothingWithAreasWithoutADepth) {
    const Drawing with(areas, R"({"kind": "iso"})");
    // Nothing but the kind differs, so both drawings have the same ground shapes in the same order
    // and can be compared one by one.
    const std::string otherKind = std::regex_replace(std::string(areas), std::regex("seagrass"), "mud");
    const Drawing other(otherKind, R"({"kind": "iso"})");
    ASSERT_EQ(with.shapesOf("meadow").size(), 1u);
    EXPECT_EQ(with.shapesOf("meadow")[0].opacity, 0);
    // The ground has a fill but no item, which leaves out the unseen areas.
    const auto isGround = [](const SketchPrimitive& shape) { return shape.item.empty() && shape.fill; };
    const auto ground = with.shapes(isGround), otherGround = other.shapes(isGround);
    ASSERT_EQ(ground.size(), otherGround.size());
    size_t changed = 0;
    for (size_t i = 0; i < ground.size(); ++i)
        changed += ground[i].fill != otherGround[i].fill;
    // The meadow covers 35 × 35 of 100 × 80 m, which is 1225 / 8000 or about 0.153 of the ground.
    // The tolerance is for shapes at its edge, which lie partly inside.
    EXPECT_NEAR(static_cast<double>(changed) / static_cast<double>(ground.size()), 35 * 35 / 8000.0, 0.02);
}

TEST(SketchPlanLayers, showsLandWithoutADepthAsLand) {
    const std::string island = std::string(areas) + R"(,
        {"id": "island", "type": "area", "kind": "land", "points": [[30, 30], [50, 30], [50, 50], [30, 50]]})";
    const auto sketch = parsed(R"({"frame": {"width": 100, "height": 80}, "items": [)" + island + "]}");
    // The -1 comes from the island, whose item names no depth: land counts as 1 m above the water.
    EXPECT_EQ(json(SketchScene::depthsAt(sketch, {40, 40, 10, 10})), "[-1,24]");
    for (const char* view : {"{}", R"({"theme": "chart"})", R"({"kind": "iso", "theme": "chart"})"})
        EXPECT_FALSE(Drawing(island, view)
                         .shapes([](const auto& shape) {
                             // Full opacity excludes a mere veil in the colour of land: the ground
                             // itself must have it.
                             return shape.fill == colorFromRGB24(0xD8C08F) && shape.opacity == 1;
                         })
                         .empty())
            << view;
    // From the side the ground carries no item, so exactly one shape has to stand for the island.
    EXPECT_EQ(Drawing(island, R"({"kind": "iso"})").shapesOf("island").size(), 1u) << "nobody can tap it";
}

// A quarry that was drawn on top of the land stays water where a stored relief took its place.
TEST(SketchPlanLayers, leavesAStoredReliefAsItIsUnderLand) {
    // The land covers the whole frame, and the quarry comes after it in the list, which is why its
    // 12 m win where both lie.
    const auto sketch = parsed(R"({"frame": {"width": 100, "height": 80}, "bottom": 20, "items": [
        {"id": "land", "type": "area", "kind": "land", "points": [[0, 0], [100, 0], [100, 80], [0, 80]]},
        {"type": "area", "kind": "mud", "depth": 12, "points": [[20, 20], [80, 20], [80, 60], [20, 60]]}]})");
    EXPECT_EQ(json(SketchScene::depthsAt(sketch, {50, 40, 5, 5})), "[12,-1]");
    const NN<BaseDictionary> withLand = SeabedGrid::makeFromSketch(sketch, 1).encode();
    const PN<BaseArray> items = BaseDictionary::arrayForKey(sketch, "items");
    // Without items the relief is flat at the bottom of 20 m. The old array stays alive in the
    // variable above, from which the land is taken again below.
    sketch->setObjectForKey(makeObject<BaseArray>(), "items");
    const NN<BaseDictionary> withoutLand = SeabedGrid::makeFromSketch(sketch, 1).encode();
    // Now the quarry is known to the stored relief alone, no longer to the items.
    sketch->setObjectForKey(BaseArray::arrayWithObjects({BaseArray::objectAtIndex(items, 0)}), "items");
    const struct {
        const NN<BaseDictionary>& seabed;
        const char* depths;
        // Where the relief already contains the land, its area is unseen and serves taps. Where it
        // doesn't, the area is painted over the water.
        double opacity; // of the land from above
    } cases[] = {{withLand, "[12,-1]", 0}, {withoutLand, "[20,20]", SketchScene::natureAreaOpacity}};
    for (const auto& [seabed, depths, opacity] : cases) {
        sketch->setObjectForKey(seabed, "seabed");
        EXPECT_EQ(json(SketchScene::depthsAt(sketch, {50, 40, 5, 5})), depths);
        for (const char* view : {"{}", R"({"kind": "iso"})"}) {
            SketchScene scene(sketch, parsed(view), 800, 640, nullptr);
            scene.render();
            const auto land = std::ranges::find(scene.primitives(), "land", &SketchPrimitive::item);
            ASSERT_NE(land, scene.primitives().end()) << "nobody can tap it";
            // From the side the area is unseen in both cases, since the relief has the colours
            // there.
            EXPECT_EQ(land->opacity, scene.options().isIso() ? 0 : opacity) << depths;
        }
    }
}

TEST(SketchPlanLayers, keepsTexturesInTheirPlaces) {
    // Far from the reef, which begins at 20 m, so that its corals have no reason to change.
    const std::string moved = R"(, {"id": "stone", "type": "area", "kind": "rock", "depth": 20,
                                  "points": [[2, 2], [12, 2], [12, 12], [2, 12]]})";
    const Drawing before(areas, "{}"), after(areas + moved, "{}");
    // Gives no rings unless exactly one shape has the colour.
    const auto ringsOf = [](const Drawing& drawing, SketchColor color) {
        const auto shapes = drawing.shapes([&](const auto& shape) { return shape.fill == color; });
        return shapes.size() == 1 ? shapes[0].paths : std::vector<CanvasPath>();
    };
    const SketchColor highlight = colorFromRGB24(0xF6B8A4); // of corals
    // Also makes sure that the comparison below isn't one of two empty lists.
    EXPECT_GT(ringsOf(before, highlight).size(), 20u);
    EXPECT_EQ(ringsOf(before, highlight), ringsOf(after, highlight));
    EXPECT_TRUE(Drawing(areas, R"({"theme": "chart"})").textures().empty());
}

TEST(SketchPlanLayers, marksWhatShapedTheBottom) {
    // Lines keep the number of their points, while the hole's three corners give four and a hump
    // around a single point gives 37. A depth adds a label, and a slope with two depths has two. A
    // slope with one point leaves neither line nor label.
    const struct {
        const char* item;
        size_t points;
        const char* labels;
    } cases[] = {
        {R"("kind": "hump", "point": [50, 40], "radius": 0.1, "depth": 9)", 37, "9 m;"},
        {R"("kind": "hump", "points": [[10, 10], [30, 30]])", 2, ""},
        {R"("kind": "hole", "points": [[10, 10], [30, 10], [30, 30]], "depth": 12)", 4, "12 m;"},
        {R"("kind": "slope", "points": [[10, 10], [60, 60]], "depth": 5, "to_depth": 20)", 2, "5 m;20 m;"},
        {R"("kind": "slope", "points": [[10, 10]], "depth": 5)", 0, ""},
        {R"("points": [[10, 10], [30, 10], [30, 30]])", 3, ""},
    };
    for (const auto& [item, points, labels] : cases) {
        // On a slate a relief item alone makes no relief.
        const Drawing drawing(std::string(R"({"id": "r", "type": "relief", )") + item + "}",
                              R"({"theme": "slate"})");
        const auto lines = drawing.shapes(
            [](const auto& shape) { return shape.item == "r" && shape.shape == SketchShape::Polyline; });
        // Paths are flat lists of x and y, so 74 numbers are 37 points. A missing line counts as
        // 0.
        EXPECT_EQ(lines.empty() ? 0 : lines[0].paths[0].size() / 2, points) << item;
        EXPECT_EQ(drawing.labels(), labels) << item;
    }
}

TEST(SketchPlanLayers, outlinesTheSelection) {
    SketchScene scene(parsed(std::string(R"({"items": [)") + areas + "]}"), nullptr, 800, 640,
                      parsed(R"({"selection": "reef"})"));
    scene.render();
    const auto isHighlight = [](const SketchPrimitive& shape) {
        return shape.key.layer == SketchLayer::highlight;
    };
    // Must stop the test if it fails, as the iterator below is used without another check.
    ASSERT_EQ(std::count_if(scene.primitives().begin(), scene.primitives().end(), isHighlight), 1);
    const auto highlight = std::find_if(scene.primitives().begin(), scene.primitives().end(), isHighlight);
    EXPECT_FALSE(highlight->fill);
    EXPECT_EQ(highlight->stroke, colorFromRGB24(0xFF2D55));
    EXPECT_EQ(highlight->item, "reef");
}
