/*
 * Measures the finished faces by their number, the box around them, their gaps and their colours,
 * for one standard object that is changed as each test needs.
 */
#include "Sketch/ObjectFaces.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
struct Box {
    // Inside out, so that the first point sets both corners.
    ScenePoint lowest{INFINITY, INFINITY, INFINITY};
    ScenePoint highest{-INFINITY, -INFINITY, -INFINITY};

    void include(const ScenePoint& point) {
        lowest = {std::min(lowest.x, point.x), std::min(lowest.y, point.y), std::min(lowest.z, point.z)};
        highest = {std::max(highest.x, point.x), std::max(highest.y, point.y), std::max(highest.z, point.z)};
    }
};
Box boxAround(const std::vector<ObjectFace>& faces) {
    Box box;
    for (const ObjectFace& face : faces)
        for (const ScenePoint& point : face.points)
            box.include(point);
    return box;
}
void expectBox(const Box& box, const ScenePoint& lowest, const ScenePoint& highest, std::string_view name) {
    for (const auto& [found, expected] : {std::pair(box.lowest, lowest), std::pair(box.highest, highest)}) {
        EXPECT_NEAR(found.x, expected.x, 1e-9) << name;
        EXPECT_NEAR(found.y, expected.y, 1e-9) << name;
        EXPECT_NEAR(found.z, expected.z, 1e-9) << name;
    }
}

// At (10, 10) in 20 m, 4 m long to the east, 2 m wide and 3 m high.
SketchObject objectOfKind(const char* kind) {
    SketchObject object;
    object.kind = kind;
    object.point = {10, 10};
    object.depth = 20;
    object.length = 4;
    object.width = 2;
    object.height = 3;
    object.heading = 90;
    return object;
}
std::vector<ObjectFace> facesOf(const SketchObject& object) {
    return buildObjectFaces(object, SketchTheme::Illustrated);
}
} // namespace

TEST(ObjectFaces, haveTheSizeOfTheirObject) {
    struct Case {
        const char* kind;
        size_t faceCount;
        double halfLength;
    };
    // One face for each edge plus a top: 4 + 1 for the box, 9 + 1 for the hull, three boxes for
    // the arch, 16 + 1 for the cylinder, and no top for the cone. The last two are only as long as
    // they are wide.
    for (const auto& [kind, faceCount, halfLength] :
         {Case{"box", 5, 2}, Case{"hull", 10, 2}, Case{"arch", 15, 2}, Case{"cylinder", 17, 1},
          Case{"cone", 16, 1}}) {
        const std::vector<ObjectFace> faces = facesOf(objectOfKind(kind));
        EXPECT_EQ(faces.size(), faceCount) << kind;
        expectBox(boxAround(faces), {10 - halfLength, 9, -20}, {10 + halfLength, 11, -17}, kind);
    }
    // Nine edges and a top; its knobs change the outline, so the box around it is not compared.
    EXPECT_EQ(facesOf(objectOfKind("coral_head")).size(), 10U);

    SketchObject boulder = objectOfKind("boulder");
    boulder.outline = {{8, 8}, {13, 8}};
    EXPECT_EQ(facesOf(boulder).size(), 10U); // too few points: an ellipse
    boulder.outline.push_back({13, 12});
    expectBox(boxAround(facesOf(boulder)), {8, 8, -20}, {13, 12, -17}, "boulder");
}

TEST(ObjectFaces, lieAsTheObjectDoes) {
    SketchObject object = objectOfKind("box");
    object.heading = 0; // its right side is the east
    object.list = 90;
    // The width of 2 m now stands half above and half below the bottom, and the height of 3 m
    // reaches to the east.
    expectBox(boxAround(facesOf(object)), {10, 8, -21}, {13, 12, -19}, "on its right side");
    object.list = 0;
    object.pitch = 90;
    // The front is 2 m above the bottom and the rear 2 m below; the top has swung back, to the
    // south.
    expectBox(boxAround(facesOf(object)), {9, 7, -22}, {11, 10, -18}, "front up");
}

// Pieces move forward by all gaps before them, also by that of a piece without a length.
TEST(ObjectFaces, breakAHullIntoPieces) {
    SketchObject wreck = objectOfKind("hull");
    wreck.length = 20;
    // The first piece stays from 0 to 10. The gaps add up to 1 + 1 + 3 = 5, so the last one lies
    // from 15 to 25 instead of 10 to 20.
    wreck.sections = {
        {.to = 0.5}, {.from = 0.5, .to = 0.5, .gap = 1}, {.from = 1, .gap = 1}, {.from = 0.5, .gap = 3}};
    std::vector<double> along;
    for (const ObjectFace& face : facesOf(wreck))
        for (const ScenePoint& point : face.points)
            along.push_back(point.x);
    std::sort(along.begin(), along.end());
    EXPECT_NEAR(along.front(), 0, 1e-9);
    EXPECT_NEAR(along.back(), 25, 1e-9);
    // 12 lies between the pieces, so its neighbours on both sides are the ends of the gap.
    const auto behind = std::lower_bound(along.begin(), along.end(), 12);
    EXPECT_NEAR(behind[-1], 10, 1e-9);
    EXPECT_NEAR(*behind, 15, 1e-9);

    wreck.sections = {{.from = 1}};
    EXPECT_TRUE(facesOf(wreck).empty());
}

TEST(ObjectFaces, haveOneColor) {
    SketchObject coral = objectOfKind("coral_head");
    // Slate lightens the default colour, whose green is 0x83 / 255 = 0.51.
    EXPECT_NEAR(buildObjectFaces(coral, SketchTheme::Slate)[3].color.green, 0.7973, 1e-4);
    coral.style = parsed(R"({"fill": "#00ff00"})");
    EXPECT_EQ(facesOf(coral).back().color, (SketchColor{0, 1, 0}));
}
