/*
 * Checks the profile view, a vertical cut through a sketch, by rendering small JSON sketches and
 * reading the shapes back. Profile wraps a shared site: its constructor splices in a case's items
 * and view settings, renders, and notes where the water's top left corner lies on the canvas. From
 * that, item() converts canvas points back to whole metres, so that cases compare as short
 * strings. Tests that need another site or section build a SketchScene themselves and call
 * render() before they look at primitives().
 */
#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchScene.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
// A site of 100 × 80 m, 20 m deep, with a plateau from 40 to 60 m and what the case adds, cut from west to
// east.
class Profile {
public:
    // Both strings are pasted into JSON after existing entries, so a non-empty one has to begin
    // with a comma. The route "around" is closed and 4 × 20 = 80 m long.
    Profile(const std::string& items, const std::string& view)
        : scene_(parsed(R"({"frame": {"width": 100, "height": 80}, "bottom": 20, "theme": "slate", "items": [
                            {"type": "area", "depth": 8, "points": [[40, 0], [60, 0], [60, 80], [40, 80]]},
                            {"type": "route", "id": "around", "depth": 9, "points": [[20, 40], [0, 40], [0, 60], [20, 60], [20, 40]]})" +
                        items + "]}"),
                 parsed(R"({"kind": "profile")" + view + "}"), 1000, 600, nullptr) {
        scene_.render();
        // Relies on the order in which the profile adds its shapes: the paper first, then the
        // water, whose first point becomes distance 0 and depth 0 in item().
        const SketchPrimitive &paper = scene_.primitives()[0], &water = scene_.primitives()[1];
        EXPECT_EQ(paper.paths[0], (CanvasPath{0, 0, 1000, 0, 1000, 600, 0, 600}));
        left_ = water.paths[0][0];
        surface_ = water.paths[0][1];
    }

    // What an item looks like in metres along the section and down from the surface: "10 0, 20 5".
    std::string item(const char* id) const {
        std::string text;
        // An arrowhead carries the id of its line, so the route cases turn arrows off to keep its
        // corners out of the text. An id without shapes gives an empty string.
        for (const SketchPrimitive& shape : scene_.primitives())
            if (shape.item == id && !shape.paths.empty() && !shape.hasArrowAtEnd)
                for (size_t i = 0; i + 1 < shape.paths[0].size(); i += 2) {
                    // Heights are stretched by the exaggeration on top of the scale: at scale 10
                    // and exaggeration 2, 100 units below the surface are 5 m.
                    const double x = (shape.paths[0][i] - left_) / scene_.camera().scale;
                    const double y = (shape.paths[0][i + 1] - surface_) / scene_.camera().scale /
                                     scene_.camera().exaggeration;
                    text += (text.empty() ? "" : ", ") + std::to_string(std::lround(x)) + " " +
                            std::to_string(std::lround(y));
                }
        return text;
    }
    std::string texts() const {
        std::string texts;
        for (const SketchPrimitive& shape : scene_.primitives())
            if (shape.shape == SketchShape::Text)
                texts += shape.text + "|";
        return texts;
    }
    const SketchCamera& camera() const { return scene_.camera(); }
    double surface() const { return surface_; } // on the canvas

private:
    SketchScene scene_;
    double left_ = 0;
    double surface_ = 0;
};
} // namespace

// The default section runs along y = 40. It crosses the first wall halfway, so the top is (4 + 8)
// / 2 = 6 m and the foot (12 + 16) / 2 = 14 m deep. Objects stand on the ground: 5 m high on a
// bottom of 20 m gives 15 to 20.
TEST(SketchProfile, showsWhatTheSectionCuts) {
    // A route point without a depth takes the item's, or else lies 1 m above the ground: 7 over
    // the plateau, 19 over the bottom. Where the section starts at x = 20, the point at x = 15 is
    // held at distance 0 and keeps its depth.
    const struct {
        const char* item;
        const char* view;
        // The hull on "around" spans x 16 to 24 and y 30 to 50, so the route leaves it after 4 m
        // and is inside again from 70 to 80. With heading 90 it spans x 10 to 30, and the gap of 6
        // m moves its second half to 26 to 36.
        const char* expected;
    } cases[] = {
        {R"("type": "wall", "points": [[30, 0, 4, 12], [30, 80, 8, 16]])", "", "29 6, 32 6, 32 14, 29 14"},
        {R"("type": "wall", "points": [[10, 40], [90, 40]])", "", ""}, // runs along the section
        {R"("type": "route", "arrows": false, "points": [[10, 40, 3], [50, 45], [90, 40]])", "",
         "10 3, 50 7, 90 19"},
        {R"("type": "route", "arrows": false, "points": [[10, 40, 3], [50, 79, 5], [90, 40, 7]])", "",
         "10 3, 50 5, 90 7"}, // also where it leads far aside
        {R"("type": "route", "arrows": false, "points": [[30, 0, 3], [32, 80, 27]])", "",
         "30 3, 32 27"},                                                                       // across
        {R"("type": "route", "arrows": false, "points": [[10, 70, 3], [90, 79, 7]])", "", ""}, // stays away
        {R"("type": "route", "arrows": false, "depth": 12, "points": [[10, 40], [90, 40, 7]])", "",
         "10 12, 90 7"},
        {R"("type": "route", "arrows": false, "points": [[10, 0, 3], [10, 50, 9]])", R"(, "route": "x")",
         "0 3, 50 9"},
        {R"("type": "route", "arrows": false, "points": [[15, 40, 3], [30, 40, 9]])",
         R"(, "route": "none", "section": [[20, 40], [60, 40]])", "0 3, 10 9"},
        {R"("type": "object", "kind": "box", "point": [80, 40], "length": 10, "width": 4, "height": 5)", "",
         "78 15, 82 15, 82 20, 78 20"},
        {R"("type": "object", "kind": "box", "point": [80, 70], "length": 10, "width": 4)", "", ""},
        {R"("type": "object", "kind": "box", "point": [80, 50], "length": 10, "width": 4, "height": 5)", "",
         ""}, // beside the section
        // Along a route that leaves the wreck and comes back, and through a wreck in two pieces.
        {R"("type": "object", "kind": "hull", "point": [20, 40], "length": 20, "width": 8, "height": 5)",
         R"(, "route": "around")", "0 15, 4 15, 4 20, 0 20, 70 15, 80 15, 80 20, 70 20"},
        {R"("type": "object", "kind": "hull", "point": [20, 40], "length": 20, "width": 8, "height": 5,
            "heading": 90, "sections": [{"to": 0.5}, {"from": 0.5, "gap": 6}])",
         "", "10 15, 20 15, 20 20, 10 20, 26 15, 36 15, 36 20, 26 20"},
    };
    for (const auto& [item, view, expected] : cases)
        EXPECT_EQ(Profile(std::string(R"(, {"id": "x", )") + item + "}", view).item("x"), expected)
            << item << view;
}

// The third point lies 40 m aside of the others, so both legs that touch it are dashed. The joints
// at x = 30 and 70 belong to two lines each, hence 2 + 3 + 2 for five points.
TEST(SketchProfile, dashesRoutesWhereOtherGroundLiesUnderThem) {
    SketchScene scene(parsed(R"({"items": [{"type": "route", "style": {"stroke": "#112233"},
                          "points": [[10, 50, 5], [30, 50, 8], [50, 90, 18], [70, 50, 8], [90, 50, 5]]}]})"),
                      parsed(R"({"kind": "profile"})"), 1000, 600, nullptr);
    scene.render();
    std::string lines;
    // The stroke identifies the route only off the slate, where drawing() does not replace colours
    // by greys.
    for (const SketchPrimitive& shape : scene.primitives())
        if (shape.shape == SketchShape::Polyline && shape.stroke == colorFromRGB24(0x112233))
            lines +=
                (shape.dashOn > 0 ? "dashed " : "solid ") + std::to_string(shape.paths[0].size() / 2) + " ";
    EXPECT_EQ(lines, "solid 2 dashed 3 solid 2 ");
}

// Compares depths with each other, since the first point of a mark's outline need not lie at the
// mark's own depth. From the plateau at 8 m it is 12 m down to the bottom and 7 m down to the top
// of the box at 15 m.
TEST(SketchProfile, showsMarksAtTheirDepths) {
    const auto depthOf = [](const std::string& mark) {
        const std::string shape =
            Profile(
                R"(, {"type": "object", "kind": "box", "point": [20, 40], "length": 10, "width": 4, "height": 5},
                {"type": "symbol", "kind": "?", "id": "x", )" +
                    mark + "}",
                "")
                .item("x");
        // Reads the first point's depth; stoi stops at the comma. For a mark that is not drawn the
        // text is empty and stoi throws, which fails the test.
        return std::stoi(shape.substr(shape.find(' ') + 1));
    };
    const int onPlateau = depthOf(R"("point": [50, 40])"); // at 8 m
    EXPECT_EQ(depthOf(R"("point": [80, 40])"), onPlateau + 12);
    EXPECT_EQ(depthOf(R"("point": [20, 40])"), onPlateau + 7); // on the box
    EXPECT_EQ(depthOf(R"("point": [80, 40], "depth": 3)"), onPlateau - 5);
}

// Up would be the surface. What runs across the section is a disc with an arrow's feathers or its tip.
TEST(SketchProfile, showsWhereCurrentsGo) {
    // The section's start is on the left, so one that runs east is seen looking north, and
    // reversing it swaps left and right. At 240° the share along an eastward section is cos 150° =
    // -0.87, hence left; at -10° it is only -0.17, and the current counts as across.
    const struct {
        const char* section;
        int bearing;
        const char* expected;
    } cases[] = {
        {"[[0, 50], [100, 50]]", 90, "right"},  {"[[0, 50], [100, 50]]", 240, "left"},
        {"[[0, 50], [100, 50]]", -10, "away"},  {"[[0, 50], [100, 50]]", 180, "nearer"},
        {"[[100, 50], [0, 50]]", 90, "left"},   {"[[50, 0], [50, 100]]", 360, "right"},
        {"[[50, 0], [50, 100]]", 90, "nearer"}, {"[[50, 0], [50, 100]]", 270, "away"},
    };
    for (const auto& [section, bearing, expected] : cases) {
        SketchScene scene(parsed(R"({"items": [{"type": "symbol", "kind": "current", "id": "c", "strength": 1,
                                     "point": [50, 50], "rotation": )" +
                                 std::to_string(bearing) + "}]}"),
                          parsed(std::string(R"({"kind": "profile", "section": )") + section + "}"), 1000,
                          600, nullptr);
        scene.render();
        std::vector<SketchPrimitive> shapes;
        std::ranges::copy_if(scene.primitives(), std::back_inserter(shapes),
                             [](const SketchPrimitive& shape) { return shape.item == "c"; });
        ASSERT_FALSE(shapes.empty());
        // A current across the section begins with a shape without a path, and the number of
        // shapes then tells feathers from a tip. Otherwise index 8 is the x of the path's fifth
        // point.
        const CanvasPath arrow = shapes[0].paths.empty() ? CanvasPath() : shapes[0].paths[0];
        EXPECT_EQ(arrow.empty() ? (shapes.size() == 3 ? "away" : "nearer")
                                : (arrow[8] > arrow[0] ? "right" : "left"), // from the shaft's end to the tip
                  std::string(expected))
            << section << bearing;
    }
}

TEST(SketchProfile, namesWhatItShows) {
    // The hull reaches from y = 32 to 92 and so is cut at y = 40, though its point lies 22 m
    // aside. Labels go with their anchors, and an anchor may come later in the list than its
    // label, as the boat does.
    const Profile profile(R"(,
        {"type": "object", "kind": "hull", "id": "wreck", "point": [80, 62], "length": 60, "width": 8},
        {"type": "label", "anchor": "wreck", "text": "Wreck"}, {"type": "label", "anchor": "boat", "text": "Boat"},
        {"type": "symbol", "kind": "boat", "id": "boat", "point": [20, 40]},
        {"type": "symbol", "kind": "boat", "id": "far", "point": [20, 0]},
        {"type": "label", "anchor": "far", "text": "Another"},
        {"type": "object", "kind": "box", "id": "beside", "point": [30, 50]},
        {"type": "label", "anchor": "beside", "text": "Crate"})",
                          "");
    EXPECT_EQ(profile.texts().substr(0, 11), "Wreck|Boat|");
    for (const char* name : {"Another", "Crate"})
        EXPECT_EQ(profile.texts().find(name), std::string::npos);
}

// Areas often end where the frame and the section do.
TEST(SketchProfile, hasNoStepAtItsEnds) {
    // The area covers the whole frame, so these sections begin and end exactly on its edge.
    // Counting the edge as outside would drop the ground from 8 to 20 m there.
    for (const char* section : {"[[0, 40], [100, 40]]", "[[100, 40], [0, 40]]", "[[50, 80], [50, 0]]"}) {
        SketchScene scene(parsed(R"({"theme": "chart", "frame": {"width": 100, "height": 80}, "bottom": 20,
                "items": [{"type": "area", "depth": 8, "points": [[0, 0], [100, 0], [100, 80], [0, 80]]}]})"),
                          parsed(std::string(R"({"kind": "profile", "section": )") + section + "}"), 1000,
                          600, nullptr);
        scene.render();
        const auto ground = std::ranges::find_if(scene.primitives(), [](const SketchPrimitive& shape) {
            return shape.shape == SketchShape::Polyline && shape.key.order == 1;
        });
        EXPECT_EQ(ground->paths[0].size(), 2 * 401U) << section;
    }
}

TEST(SketchProfile, drawsItemsOfItsOwn) {
    // Items of the view are given in metres along the section and down from the surface, so the
    // ledge comes back unchanged. A label without a text shows its depth, here 10 m.
    const Profile profile("", R"(, "length": 40, "exaggeration": 5, "items": [
        {"type": "area", "id": "ledge", "points": [[0, 12], [30, 12], [30, 18], [0, 18]]},
        {"type": "label", "text": "Ledge", "point": [10, 10]}, {"type": "label", "point": [10, 10]},
        {"type": "shape", "id": "nothing", "points": [[1e9, 5], "x"]}])");
    EXPECT_EQ(profile.item("ledge"), "0 12, 30 12, 30 18, 0 18");
    EXPECT_EQ(profile.item("nothing"), "");
    EXPECT_NEAR(profile.surface(), 12, 1e-9); // hosts that edit the items rely on it
    EXPECT_EQ(profile.texts(), "Ledge|0 m|2 m|4 m|6 m|8 m|10 m|12 m|14 m|16 m|18 m|10 m|");
}

TEST(SketchProfile, limitsTheExaggeration) {
    // Larger values are cut to 50. A negative one gives way to the default, which lets the depth
    // take 0.35 of the section's length, here 1.75.
    EXPECT_EQ(Profile("", R"(, "exaggeration": 80)").camera().exaggeration, 50);
    EXPECT_DOUBLE_EQ(Profile("", R"(, "exaggeration": -1)").camera().exaggeration, 0.35 * 100 / 20);
}

// Beside the section the ground may lie deeper: there a current would seem to flow through rock.
TEST(SketchProfile, showsCurrentsInTheWater) {
    // Rotation 90 runs along this section, so the current is an arrow with a path to read and not
    // a disc. Canvas heights grow downwards.
    const auto heightOf = [](const char* place) {
        SketchScene scene(parsed(std::string(R"({"bottom": 30, "items": [
            {"type": "area", "depth": 5, "points": [[0, 0], [100, 0], [100, 55], [0, 55]]},
            {"type": "symbol", "kind": "current", "id": "c", "rotation": 90, )") +
                                 place + "}]}"),
                          parsed(R"({"kind": "profile", "section": [[0, 50], [100, 50]]})"), 1000, 600,
                          nullptr);
        scene.render();
        const auto arrow = std::ranges::find(scene.primitives(), "c", &SketchPrimitive::item);
        return arrow->paths[0][1];
    };
    // At y = 60 the ground lies at 30 m, but on the section at 5 m. Without a depth of its own the
    // current keeps to the section's water.
    EXPECT_NEAR(heightOf(R"("point": [50, 60])"), heightOf(R"("point": [50, 50])"), 1e-9);
    EXPECT_GT(heightOf(R"("point": [50, 60], "depth": 20)"), heightOf(R"("point": [50, 50])") + 50);
}
