/*
 * Checks the shapes that drawSketchSymbol returns: their count, reach, id and strokes, how
 * rotation turns them and how strength lengthens an arrow. The tests read the returned primitives
 * directly, so they need no scene. A path is a flat list in which x and y take turns, with y
 * growing downwards.
 */
#include "Sketch/SketchSymbols.h"

#include <gmock/gmock.h>

using testing::DoubleNear;
using testing::ElementsAre;

TEST(SketchSymbols, drawEveryKind) {
    struct Case {
        const char* kind;
        size_t shapeCount;
    };
    for (const auto& [kind, shapeCount] :
         {Case{"poi", 2}, Case{"mooring", 4}, Case{"pick_up", 2}, Case{"arch", 2}, Case{"ladder", 12},
          Case{"coral", 6}, Case{"fish", 3}, Case{"school", 9}, Case{"shark", 5}, Case{"whale_shark", 15},
          Case{"octopus", 8}, Case{"crab", 11}, Case{"no such kind", 1}, Case{"", 1}}) {
        const auto shapes =
            drawSketchSymbol({.kind = kind, .x = 100, .y = 200, .size = 4, .number = 12, .item = "i"});
        EXPECT_EQ(shapes.size(), shapeCount) << kind;
        for (const SketchPrimitive& shape : shapes) {
            EXPECT_EQ(shape.item, "i");
            EXPECT_TRUE(!shape.stroke || shape.strokeWidth >= 0.8) << kind; // still visible when small
            // Size 4 reaches 2 to each side of the centre, and 0.3 more is tolerated. Odd indexes
            // hold y, hence the 200.
            for (const CanvasPath& path : shape.paths)
                for (size_t i = 0; i < path.size(); ++i)
                    EXPECT_NEAR(path[i], i % 2 ? 200 : 100, 2.3) << kind;
        }
    }
    EXPECT_EQ(drawSketchSymbol({.kind = "poi", .x = 0, .y = 0, .size = 4, .number = 12})[1].text, "12");
    EXPECT_EQ(drawSketchSymbol({.kind = "poi", .x = 0, .y = 0, .size = 4, .number = -3}).size(), 1U);
}

TEST(SketchSymbols, areSeenOverDeepWater) {
    for (const char* kind : {"current", "anchor", "swim_through", "cave", "manta", "ladder"}) {
        const auto shapes = drawSketchSymbol({.kind = kind, .x = 0, .y = 0, .size = 20, .strength = 1});
        EXPECT_EQ(shapes[0].stroke, SketchColors::white) << kind;
        EXPECT_GE(shapes[0].strokeWidth, 1) << kind;
        EXPECT_TRUE(shapes[0].isPart) << kind; // else a selection would cover the symbol
    }
}

TEST(SketchSymbols, turnClockwise) {
    // Unturned, the upper corner would be at (100, 192), 0.4 of the size above the centre. A
    // quarter turn clockwise brings it to (108, 200), which is why the list starts there.
    const auto diamond = drawSketchSymbol({.kind = "?", .x = 100, .y = 200, .size = 20, .rotation = 90});
    const auto near = [](double value) { return DoubleNear(value, 1e-9); };
    EXPECT_THAT(
        diamond[0].paths[0], // from its upper corner
        ElementsAre(near(108), near(200), near(100), near(208), near(92), near(200), near(100), near(192)));
}

TEST(SketchSymbols, showHowStrongACurrentIs) {
    // Size 2 makes the half size 1, so the tip reads as a fraction of it: 0.45 without strength,
    // 0.95 at 1, and from 1.1 on it stays at 1.
    for (const auto& [strength, tip] :
         std::vector<std::pair<double, double>>{{0, 0.45}, {1, 0.95}, {1.1, 1}, {9, 1}}) {
        const auto arrow =
            drawSketchSymbol({.kind = "current", .x = 0, .y = 0, .size = 2, .strength = strength});
        EXPECT_DOUBLE_EQ(arrow[0].paths[0][1], tip);
        EXPECT_DOUBLE_EQ(arrow[0].paths[0][9], -tip);
    }
}
