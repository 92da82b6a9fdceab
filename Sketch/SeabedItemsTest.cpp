/*
 * Checks what sketches do to a grid: a new relief made from the frame, areas and walls, items
 * drawn over an existing one, the surface through contour lines and soundings, and the natures
 * that are filled in. Sketches are written as short texts and parsed, so a case shows exactly the
 * keys that matter. The expected depths belong to cell centres: with cells of 1 m, the cell at
 * (50, 50) is shaped as the place (50.5, 50.5), which explains many of the uneven numbers.
 */
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/JSONParser.h"
#include "Sketch/SeabedGrid.h"

#include <gmock/gmock.h>

using testing::Each;

namespace {
// With single quotes and bare keys.
PN<BaseDictionary> sketch(const std::string& text) {
    return asBaseDictionary(JSONParser::parseString(BaseString::stringWithText(text), JSONParser::lenient));
}

// Items over a bottom of 10 m, in cells of 1 m on a frame of 100 × 100 m.
SeabedGrid gridWithItems(const std::string& items, bool isStored = false) {
    SeabedGrid grid;
    grid.isStored = isStored;
    grid.columns = grid.rows = 100;
    grid.depths.assign(grid.cellCount(), 10);
    grid.applySketchItems(sketch("{items: [" + items + "]}"));
    return grid;
}

float depthOfCell(const SeabedGrid& grid, double x, double y) {
    // The stored depth, where depthAt would round it to a terrace. The place must lie in the grid,
    // as the result of cellAt is used unchecked.
    return grid.depths[*grid.cellAt(x, y)];
}

struct Depth {
    double x;
    double y;
    float depth;
};
} // namespace

TEST(SeabedFromSketch, fitsTheCellsToTheFrame) {
    BaseAutoreleasePool pool;
    struct Case {
        const char* frame;
        double requestedCell;
        double cell;
        uint32_t columns;
        uint32_t rows;
    };
    // Without a frame a site is 100 m wide and high. 151 m need more than 300 cells of 0.5 m, so
    // the cell becomes 1 m. A requested cell is brought into 0.5 to 100 m and then enlarged if 300
    // of them don't reach; NaN counts as no request.
    const Case cases[] = {
        {"{}", 0, 0.5, 200, 200},
        {"{frame: {width: 150, height: 150}}", NAN, 0.5, 300, 300},
        {"{frame: {width: 151, height: '100'}}", 0, 1, 151, 100},
        {"{frame: {width: 1e9, height: 50}}", 0, 100, 200, 1},
        {"{frame: {width: 0.2, height: 0.2}}", 0, 0.5, 2, 2},
        {"{}", 0.2, 0.5, 200, 200},
        {"{frame: {width: 600, height: 600}}", 1, 2, 300, 300},
        {"{}", 500, 100, 1, 1},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.frame);
        const SeabedGrid grid = SeabedGrid::makeFromSketch(sketch(row.frame), row.requestedCell);
        EXPECT_EQ(grid.cell, row.cell);
        EXPECT_EQ(grid.columns, row.columns);
        EXPECT_EQ(grid.rows, row.rows);
        EXPECT_THAT(grid.depths, testing::AllOf(testing::SizeIs(grid.cellCount()), Each(10)));
        EXPECT_TRUE(grid.hasNatures());
    }
}

TEST(SeabedFromSketch, bottomIsTheDeepestNumberUnlessTheSketchHasOne) {
    BaseAutoreleasePool pool;
    // The stated bottom wins and is limited to the range. Otherwise the items decide: a wall
    // counts with its foot, an area above the water gives 0, and a number may be a text. A route
    // of 17 m is deeper than an area of 9 m and counts, but not when a relief item may be the hole
    // that it leads into.
    const std::pair<const char*, float> cases[] = {
        {"{bottom: 450}", 400},
        {"{bottom: 12.34}", 12.34F},
        {"{bottom: 'nan', items: [{type: 'depth', depth: 7}]}", 7}, // once filled the relief with NaN
        {"{items: [{type: 'area', depth: -5}]}", 0},
        {"{items: [{type: 'symbol', depth: 11}, {type: 'contour', depth: '12'}]}", 12},
        // Nobody dives under the ground. In a hole one is below the ground around it.
        {"{items: [{type: 'route', points: [[1, 1, 0], [2, 1, 17]]}, {type: 'area', depth: 9}]}", 17},
        {"{items: [{type: 'route', points: [[1, 1, 0], [2, 1, 6]]}]}", 10},
        {"{items: [{type: 'object', depth: 15}, {type: 'depth', depth: 9}]}", 15},
        {"{items: [{type: 'route', points: [[1, 1, 17]]}, {type: 'depth', depth: 9},"
         " {type: 'relief', depth: 18}]}",
         9},
        {"{items: [{type: 'wall', depth: 5, bottom: 21}]}", 21},
        {"{items: [{type: 'wall', points: [[1, 1, 90, 33]]}]}", 33},
    };
    // None of these items has enough points to shape a cell, so each cell shows the bottom alone.
    for (const auto& [text, bottom] : cases)
        EXPECT_THAT(SeabedGrid::makeFromSketch(sketch(text), 50).depths, Each(bottom)) << text;
}

TEST(SeabedFromSketch, topmostAreaDecides) {
    BaseAutoreleasePool pool;
    using enum SeabedNature;
    const SeabedGrid grid =
        SeabedGrid::makeFromSketch(sketch(R"({bottom: 30, frame: {width: 8, height: 1}, items: [
        {type: 'area', depth: 5, kind: 'rock', points: [[0, 0], [6, 0], [6, 1], [0, 1]]},
        {type: 'area', depth: 12.34, points: [[0, 0], [2, 0], [2, 1], [0, 1]]},
        {type: 'area', kind: 'sand', points: [[1, 0], [4, 0], [4, 1], [1, 1]]},
        {type: 'area', kind: 'lava', points: [[0, 0], [8, 0], [8, 1], [0, 1]]},
        {type: 'area', depth: 1, points: [[0, 0], [8, 0]]}]})"),
                                   1);
    // The area at 12.34 m lies above the rock at 5 m and decides the first two cells. The last
    // area has two points and thus no surface, so the bottom of 30 m remains at the right.
    EXPECT_THAT(grid.depths, testing::ElementsAre(12.3F, 12.3F, 5, 5, 5, 5, 30, 30));
    // Cell 0 has no nature because the area that gives its depth has no kind and hides the rock.
    // Sand has no depth but lies above both, and the unknown "lava" hides nothing.
    EXPECT_THAT(grid.nature, testing::ElementsAre(None, Sand, Sand, Sand, Rock, Rock, None, None));
}

// A reef up to the border of the map once ended with a drop to the bottom there.
TEST(SeabedFromSketch, drawingsUpToTheFrameShapeTheCellsThatItCuts) {
    BaseAutoreleasePool pool;
    const std::string reef = "{type: 'area', depth: 5, points: [[0, 0], [11, 0], [11, 12], [0, 12]]}";
    const auto site = [](const std::string& items) {
        return sketch("{frame: {width: 11, height: 12}, bottom: 25, items: [" + items + "]}");
    };
    // 11 by 12 m in cells of 5 m give three columns and rows. The last centres, at 12.5 m, lie
    // outside the reef and the frame, and yet their cells must get its depth.
    EXPECT_THAT(SeabedGrid::makeFromSketch(site(reef), 5).depths, Each(5));
    const PN<BaseDictionary> stored = site("");
    stored->setObjectForKey(SeabedGrid::makeFromSketch(stored, 5).encode(), "seabed");
    const auto depthsWith = [&](const std::string& item) {
        // Decoded anew for each item, so that none shapes what another has left.
        std::optional<SeabedGrid> grid = SeabedGrid::decode(stored);
        grid->applySketchItems(site(item));
        return grid->depths;
    };
    EXPECT_THAT(depthsWith(reef), Each(5));
    // The slope ends at 11 m, before the last centres. applySlope skips places beyond its end, so
    // these cells must be judged by a place within the frame. The width of 99 m puts all rows into
    // the middle half, which has the full depth.
    EXPECT_THAT(depthsWith("{type: 'relief', kind: 'slope', depth: 5, points: [[0, 6], [11, 6]], width: 99}"),
                Each(5));
}

TEST(SeabedFromSketch, wallsStandAtTheirTopOnTheLeftAndAtTheirFootOnTheRight) {
    BaseAutoreleasePool pool;
    // The first point has no foot of its own and gets 3 + 10 = 13 m. The cell at x = 20 lies 0.5 m
    // along the 60 m, so its foot is 13 + 12 * 0.5 / 60 = 13.1 m.
    const char wall[] = "{type: 'wall', depth: 3, points: [[20, 50], [80, 50, 5, 25]]}";
    const SeabedGrid made =
        SeabedGrid::makeFromSketch(sketch("{bottom: 10, items: [" + std::string(wall) + "]}"), 1);
    // Both ways of drawing a wall, into a new relief and over an existing one, have to agree.
    for (const SeabedGrid& grid : {made, gridWithItems(wall)}) {
        EXPECT_EQ(depthOfCell(grid, 20, 51), 3);
        EXPECT_EQ(depthOfCell(grid, 20, 49), 13.1F);
        EXPECT_EQ(depthOfCell(grid, 79, 51), 5);
        EXPECT_EQ(depthOfCell(grid, 79, 49), 24.9F);
        EXPECT_EQ(depthOfCell(grid, 50, 52), 10);
        EXPECT_EQ(depthOfCell(grid, 19, 50), 10);
    }
    // Where two segments reach a cell, the first one shapes it.
    const SeabedGrid corner = gridWithItems("{type: 'wall', width: 5, points: [[20, 50, 2, 20], [50, 50, 2, "
                                            "20], [50, 20, 4, 40], [49, 20, 4, 40]]}");
    // This cell is 2.5 m to the right of both segments. The first gives a foot of 20 m; the
    // second, already sloping, would give 21.7 m. Farther up only the second one reaches.
    EXPECT_EQ(depthOfCell(corner, 47, 47), 20);
    EXPECT_GT(depthOfCell(corner, 47, 40), 20);
}

TEST(SeabedItems, shapeTheBottomAroundThem) {
    BaseAutoreleasePool pool;
    struct Case {
        const char* item;
        std::vector<Depth> depths;
    };
    // The cell at (41, 30) is 1.5 m outside the plateau, half of the usual edge of 3 m, so it lies
    // halfway between 5 and 10 m. Where 10 m is expected, the item is too far away, has too few
    // points, no depth or an unknown kind, or would change the bottom in a direction that its kind
    // doesn't allow.
    const Case cases[] = {
        {"{type: 'relief', kind: 'hump', depth: 4, radius: 4, point: [50.5, 50.5]}",
         {{50, 50, 4}, {51, 50, 4.9F}, {52, 50, 7}, {50, 54, 10}}},
        {"{type: 'relief', kind: 'hump', depth: 4, points: [[50, 50]]}", {{50, 50, 4.3F}}},
        {"{type: 'relief', kind: 'hump', depth: 14, point: [50.5, 50.5]}", {{50, 50, 10}}}, // never deepens
        {"{type: 'relief', kind: 'channel', depth: 15, points: [[0, 50.5], [100, 50.5]]}",
         {{50, 50, 15}, {50, 52, 11.3F}, {50, 53, 10}}},
        {"{type: 'relief', kind: 'ridge', depth: 15, points: [[0, 50], [100, 50]]}", {{50, 50, 10}}},
        {"{type: 'relief', kind: 'ridge', depth: 5, points: [[50, 50]]}", {{50, 50, 10}}},
        {"{type: 'relief', kind: 'ridge', points: [[0, 50], [100, 50]]}", {{50, 50, 10}}},
        {"{type: 'relief', kind: 'plateau', depth: 5, points: [[20, 20], [40, 20], [40, 40], [20, 40]]}",
         {{20, 20, 5}, {39, 39, 5}, {41, 30, 7.5F}, {43, 30, 10}}},
        {"{type: 'relief', kind: 'hole', depth: 20, edge: 0, points: [[20, 20], [40, 20], [40, 40], [20, "
         "40]]}",
         {{20, 20, 20}, {40, 30, 10}}},
        {"{type: 'relief', kind: 'hole', depth: 5, points: [[20, 20], [40, 20], [40, 40]]}", {{39, 21, 10}}},
        {"{type: 'relief', kind: 'plateau', depth: 5, points: [[20, 20], [40, 20]]}", {{30, 20, 10}}},
        {"{type: 'relief', kind: 'slope', depth: 5, to_depth: 25, points: [[0, 50], [100, 50]]}",
         {{0, 50, 5.1F}, {49, 38, 14.9F}, {49, 31, 12.6F}, {49, 24, 10}}},
        {"{type: 'relief', kind: 'crater', depth: 5, points: [[0, 0], [100, 0], [50, 100]]}", {{50, 50, 10}}},
        {"{type: 'area', depth: 5, points: [[0, 0], [100, 0], [100, 100]]}", {{50, 10, 5}, {10, 50, 10}}},
        {"{type: 'area', kind: 'sand', points: [[0, 0], [100, 0], [100, 100]]}", {{50, 10, 10}}},
        // Land lies above the water, and hills on it stay.
        {"{type: 'area', depth: -8, points: [[60, 0], [90, 0], [90, 20]]}, {type: 'area', kind: 'land', "
         "points: "
         "[[0, 0], [100, 0], [100, 100]]}",
         {{50, 10, -1}, {80, 5, -8}, {10, 50, 10}}},
        // Between the centres of the cells.
        {"{type: 'area', depth: 2, points: [[50.6, 50.6], [50.9, 50.6], [50.9, 50.9]]}",
         {{50, 50, 2}, {51, 50, 10}}},
        {"{type: 'wall', width: 1e300, points: [[-1e5, 50], [1e5, 50]]}", {{50, 99, 0}, {50, 0, 10}}},
    };
    for (const Case& row : cases) {
        // A fresh bottom of 10 m for each case, which isn't stored: land without a depth may
        // therefore cover all of it, except the hill at -8 m, which is higher than the land.
        const SeabedGrid grid = gridWithItems(row.item);
        for (const Depth& expected : row.depths)
            EXPECT_EQ(depthOfCell(grid, expected.x, expected.y), expected.depth)
                << row.item << " at " << expected.x << ", " << expected.y;
    }
}

TEST(SeabedItems, landWithoutADepthOnlyCoversAreasOnAStoredRelief) {
    BaseAutoreleasePool pool;
    const auto strip = [](const char* members, int from, int to) {
        const std::string y = std::to_string(from), end = std::to_string(to);
        return std::string("{type: 'area', ") + members + ", points: [[0, " + y + "], [100, " + y +
               "], [100, " + end + "], [0, " + end + "]]}, ";
    };
    // From 20 to 40 m the land covers the coral of this sketch. From 40 to 80 m it lies over the
    // stored bottom, which stays at 10 m, and the strip of 3 m comes after the land and so isn't
    // covered.
    const SeabedGrid grid = gridWithItems(strip("kind: 'coral', depth: 5", 0, 40) +
                                              strip("kind: 'land'", 20, 80) + strip("depth: 3", 60, 70),
                                          true);
    for (const Depth& expected : {Depth{50, 10, 5}, {50, 30, -1}, {50, 50, 10}, {50, 65, 3}, {50, 75, 10}})
        EXPECT_EQ(depthOfCell(grid, expected.x, expected.y), expected.depth) << expected.y;
    EXPECT_EQ(grid.natureAt(50, 30), SeabedNature::Land);
}

TEST(SeabedSoundings, leadAnEvenSurfaceThroughTheKnownDepths) {
    BaseAutoreleasePool pool;
    SeabedGrid grid;
    grid.columns = 60;
    grid.rows = 40;
    grid.step = 2;
    grid.depths.assign(grid.cellCount(), 7);
    // All calls shape the same grid, so each one also shows that nothing is left of the surface
    // before it.
    const auto shape = [&](const char* items) { return grid.fromDepthItems(sketch(items)); };

    // None of these can be used: a sounding without a place, one beside the grid, a line of a
    // single point and a line without a depth.
    EXPECT_FALSE(shape(R"({items: [{type: 'depth', depth: 5}, {type: 'depth', depth: 5, point: [900, 5]},
                                   {type: 'contour', depth: 5, points: [[3, 3]]},
                                   {type: 'contour', points: [[3, 3], [9, 3]]}]})"));
    EXPECT_THAT(grid.depths, Each(7));
    EXPECT_TRUE(shape("{items: [{type: 'depth', depth: 12, point: [3, 9]}]}"));
    EXPECT_THAT(grid.depths, Each(12));
    EXPECT_TRUE(shape("{items: [{type: 'depth', point: [3, 9, 11]}]}"));
    EXPECT_THAT(grid.depths, Each(11));
    EXPECT_TRUE(shape("{items: [{type: 'contour', points: [[3, 9, 6], [9, 9, 6], [20, 9]]}]}"));
    EXPECT_THAT(grid.depths, Each(6));
    // Both ends lie far outside, but the line crosses the grid and counts. Its depth is limited to
    // 400 m.
    EXPECT_TRUE(shape("{items: [{type: 'contour', depth: 450, points: [[-1e5, -1e5], [1e5, 1e5]]}]}"));
    EXPECT_THAT(grid.depths, Each(400));

    // Between two lines an even slope, beyond them level ground.
    EXPECT_TRUE(shape(R"({items: [{type: 'contour', depth: 10, points: [[20.5, -50], [20.5, 90]]},
                                  {type: 'contour', depth: 20, points: [[40.5, -50], [40.5, 90]]}]})"));
    for (uint32_t row = 0; row < grid.rows; ++row)
        for (uint32_t column = 0; column < grid.columns; ++column)
            EXPECT_NEAR(grid.depths[grid.indexOf(column, row)], std::clamp(column / 2.0, 10.0, 20.0), 0.65)
                << column << ", " << row;
    EXPECT_EQ(grid.step, 2);
    EXPECT_TRUE(grid.nature.empty());

    // Land stays above the water, but where it was sounded.
    SeabedGrid shore = SeabedGrid::makeFromSketch(sketch(R"({frame: {width: 100, height: 80}, items: [
        {type: 'area', kind: 'land', points: [[0, 0], [100, 0], [100, 20], [0, 20]]}]})"));
    EXPECT_TRUE(shore.fromDepthItems(sketch(R"({items: [{type: 'depth', depth: 4, point: [50, 30]},
        {type: 'depth', depth: 12, point: [50, 60]}, {type: 'depth', depth: 2, point: [90, 15]},
        {type: 'depth', depth: -5, point: [10, 5]}]})")));
    // The soundings at (90, 15) and (10, 5) lie in the land and set their own cells. The one at 4
    // m lies outside, and the land above it keeps its -1 m.
    for (const Depth& expected : {Depth{50, 5, -1}, {50, 19, -1}, {50, 30, 4}, {90, 15, 2}, {10, 5, -5}})
        EXPECT_EQ(depthOfCell(shore, expected.x, expected.y), expected.depth)
            << expected.x << ", " << expected.y;
    EXPECT_LT(depthOfCell(shore, 12, 5), -1); // it rises towards the hill
}

TEST(SeabedNatures, suitDepthAndSlopeAndKeepWhatWasPainted) {
    using enum SeabedNature;
    SeabedGrid grid;
    grid.columns = grid.rows = 60;
    grid.depths.assign(grid.cellCount(), 20);
    // Above the water but without the nature Land: the depth alone has to keep this cell from
    // being filled.
    grid.depths[0] = -1;
    grid.nature.assign(grid.cellCount(), None);
    grid.nature[1] = Mud;
    SeabedGrid flat = grid;
    flat.fillNature(1, true);
    EXPECT_EQ(flat.nature[0], None); // land
    EXPECT_EQ(flat.nature[1], Mud);
    // Cell 60 is the first of the second row, just below the cell at -1 m, and so stands at a drop
    // of 21 m. Cell 600 is ten rows down on level ground.
    EXPECT_EQ(flat.nature[60], Rock); // beside the shore, which is steep
    EXPECT_EQ(flat.nature[600], Sand);

    // A shelf at 6 m, a slope of 0.5 and a deep plain at 20 m.
    for (uint32_t row = 0; row < 60; ++row)
        for (uint32_t column = 0; column < 60; ++column)
            grid.depths[grid.indexOf(column, row)] = std::clamp(column / 2.0F, 6.0F, 20.0F);
    const auto naturesOf = [&](bool isTemperate, uint32_t firstColumn, uint32_t lastColumn) {
        SeabedGrid filled = grid;
        // Works on a copy without natures, so that the two kinds of sea don't influence each
        // other.
        filled.nature.clear();
        filled.fillNature(7, isTemperate);
        std::set<SeabedNature> natures;
        for (uint32_t row = 0; row < 60; ++row)
            for (uint32_t column = firstColumn; column <= lastColumn; ++column)
                natures.insert(filled.nature[filled.indexOf(column, row)]);
        return natures;
    };
    // The ranges keep clear of columns 12 and 40, where the slope begins and ends. Columns 0 to 10
    // are the level shelf, 14 to 24 the slope from 7 to 12 m, 28 to 38 the slope from 14 to 19 m,
    // and 42 to 59 the plain.
    EXPECT_EQ(naturesOf(true, 0, 10), (std::set{Kelp, Rock, Sand}));
    EXPECT_EQ(naturesOf(false, 0, 10), (std::set{Coral, Sand}));
    EXPECT_EQ(naturesOf(true, 14, 24), (std::set{Kelp, Rock}));
    EXPECT_EQ(naturesOf(false, 14, 24), (std::set{Coral, Rubble}));
    EXPECT_EQ(naturesOf(false, 28, 38), (std::set{Rubble, Sand}));
    EXPECT_EQ(naturesOf(true, 42, 59), (std::set{Sand}));
}
