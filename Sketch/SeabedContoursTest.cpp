/*
 * Checks which depths get a contour line and how the lines run through small grids whose crossings
 * can be worked out by hand. gridOf() builds a grid from depths given row by row, and the result
 * of contourLines() is then compared in number, order and points. The cases cover rings, lines
 * between borders, saddles and grids too narrow for a line.
 */
#include "Sketch/SeabedGrid.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
SeabedGrid gridOf(uint32_t columns, std::vector<float> depths) {
    SeabedGrid grid;
    grid.columns = columns;
    grid.rows = static_cast<uint32_t>(depths.size() / columns);
    grid.depths = std::move(depths);
    return grid;
}
} // namespace

TEST(SeabedContours, levelsSuitTheRange) {
    EXPECT_THAT(seabedContourLevels(0, 30), ElementsAre(5, 10, 15, 20, 25));
    EXPECT_THAT(seabedContourLevels(-3, 25), ElementsAre(0, 5, 10, 15, 20));
    EXPECT_THAT(seabedContourLevels(2, 9), ElementsAre(3, 4, 5, 6, 7, 8));
    EXPECT_THAT(seabedContourLevels(5, 100), ElementsAre(10, 20, 30, 40, 50, 60, 70, 80, 90));
    EXPECT_THAT(seabedContourLevels(10, 11.5), ElementsAre(11));
    // At 60 m the interval is still 5 m, with lines from 5 to 55; beyond that it is 10 m, here
    // with lines from 10 to 60.
    EXPECT_EQ(seabedContourLevels(0, 60).size(), 11);
    EXPECT_EQ(seabedContourLevels(0, 60.5).size(), 6);
    EXPECT_EQ(seabedContourLevels(0, 0).size(), 0);
    EXPECT_EQ(seabedContourLevels(-5, -1).size(), 0);
}

TEST(SeabedContours, runFromBorderToBorderOrInRings) {
    const SeabedGrid hole = gridOf(3, {10, 10, 10, 10, 20, 10, 10, 10, 10});
    std::vector<SeabedContour> contours = hole.contourLines({15});
    ASSERT_EQ(contours.size(), 1);
    EXPECT_TRUE(contours[0].isClosed);
    EXPECT_EQ(contours[0].level, 15);
    // A ring may start anywhere, so the order isn't checked. Four points show that the first isn't
    // repeated at the end.
    EXPECT_THAT(contours[0].points, testing::UnorderedElementsAre(PlanPoint{1.5, 1}, PlanPoint{1, 1.5},
                                                                  PlanPoint{1.5, 2}, PlanPoint{2, 1.5}));

    SeabedGrid slope = gridOf(3, {10, 20, 30, 10, 20, 30, 10, 20, 30});
    slope.cell = 2;
    contours = slope.contourLines({12.5, 20, 10, 30.1});
    ASSERT_EQ(contours.size(), 2); // nothing is shallower than 10 m or as deep as 30.1 m
    EXPECT_FALSE(contours[0].isClosed);
    // Level 12.5 lies a quarter of the way from 10 to 20, so x is (0.5 + 0.25) * 2 = 1.5; y runs
    // through the centres of the three rows.
    EXPECT_THAT(contours[0].points, ElementsAre(PlanPoint{1.5, 1}, PlanPoint{1.5, 3}, PlanPoint{1.5, 5}));
    // A depth equal to the level is deep, so the line passes right through the centres of the
    // middle column.
    EXPECT_EQ(contours[1].points[0], (PlanPoint{3, 1}));

    EXPECT_EQ(gridOf(4, {1, 2, 3, 4}).contourLines({2}).size(), 0);
    EXPECT_EQ(SeabedGrid().contourLines({2}).size(), 0);
}

TEST(SeabedContours, theMiddleDecidesWhereDeepCornersMeet) {
    std::vector<float> checkerboard;
    for (int at = 0; at < 16; ++at)
        checkerboard.push_back((at + at / 4) % 2 ? 20 : 10);
    const auto countLines = [&](double level) {
        const std::vector<SeabedContour> contours = gridOf(4, checkerboard).contourLines({level});
        const auto isOpen = [](const SeabedContour& contour) { return !contour.isClosed; };
        EXPECT_TRUE(std::is_partitioned(contours.begin(), contours.end(), isOpen));
        const auto open = std::count_if(contours.begin(), contours.end(), isOpen);
        return std::pair(open, static_cast<ptrdiff_t>(contours.size()) - open);
    };
    EXPECT_EQ(countLines(16),
              std::pair(6L, 2L)); // the four shallow middles lie above the level: deep cells are apart
    // Now the middles of 15 m are deep and the shallow cells are cut off: again six at the border
    // and two within.
    EXPECT_EQ(countLines(14), std::pair(6L, 2L));
}
