/*
 * Tests the region functions mostly by area: signed areas of results are compared with sums that
 * must hold, for fixed shapes and for random ones. The random tests start from a fixed seed, so a
 * failure can be repeated. Simplified rings and small grids are compared point by point instead.
 */
#include "Sketch/PolygonClipping.h"

#include <gmock/gmock.h>

#include <random>

namespace {
// The shoelace formula: counterclockwise rings add their area and clockwise ones subtract it, so
// holes come off without special treatment.
double signedArea(const PlanRings& rings) {
    double area = 0;
    for (const PlanPoints& ring : rings)
        for (size_t at = 0; at < ring.size(); ++at) {
            const PlanPoint a = ring[at], b = ring[(at + 1) % ring.size()];
            area += (a.x * b.y - b.x * a.y) / 2;
        }
    return area;
}

const PlanPoints square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
const PlanPoints clockwiseSquare(square.rbegin(), square.rend());

// The union with nothing turns a drawn ring into a proper region, with its crossings resolved and
// its outlines counterclockwise.
PlanRings regionOfRing(const PlanPoints& ring) {
    return unionOfRegions({ring}, {});
}
} // namespace

TEST(PolygonClipping, drawnRingsEncloseTheSameWhicheverWayTheyRun) {
    EXPECT_NEAR(signedArea(regionOfRing(square)), 100, 1e-9);
    EXPECT_NEAR(signedArea(regionOfRing(clockwiseSquare)), 100, 1e-9);
    // The second ring runs clockwise and shares 50 with the square: 100 + 100 - 50.
    EXPECT_NEAR(signedArea(unionOfRegions({square}, {{{5, 10}, {15, 10}, {15, 0}, {5, 0}}})), 150, 1e-9);
    // Two triangles of 25 each that wind in opposite directions. The raw ring would have a signed
    // area of 0.
    EXPECT_NEAR(signedArea(regionOfRing({{0, 0}, {10, 10}, {10, 0}, {0, 10}})), 50, 1e-9); // crosses itself
    EXPECT_EQ(unionOfRegions({}, {}), PlanRings());
    EXPECT_EQ(regionOfRing({{1, 1}, {2, 2}}), PlanRings());
}

TEST(PolygonClipping, areasOfTwoRegionsAddUp) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> position(-20, 120);
    const auto drawnRegion = [&] {
        // From 3 to 22 points, so most rings cross themselves.
        PlanPoints ring(3 + random() % 20);
        for (PlanPoint& point : ring)
            point = {position(random), position(random)};
        return regionOfRing(ring);
    };
    for (int turn = 0; turn < 100; ++turn) {
        const PlanRings a = drawnRegion(), b = drawnRegion();
        const double common = signedArea(intersectionOfRegions(a, b));
        // The tolerance is for crossings, which are rounded to whole steps and shift the long
        // edges a little.
        EXPECT_NEAR(signedArea(unionOfRegions(a, b)), signedArea(a) + signedArea(b) - common, 1);
        EXPECT_NEAR(signedArea(differenceOfRegions(a, b)), signedArea(a) - common, 1);
    }
}

TEST(PolygonClipping, inflatingMovesOutlinesOutwardsAndHolesInwards) {
    const PlanRings frame = differenceOfRegions({square}, {{{2, 2}, {8, 2}, {8, 8}, {2, 8}}});
    // The outer side grows from 10 to 11 and the hole's shrinks from 6 to 5, half a metre at each
    // end.
    EXPECT_NEAR(signedArea(inflatedRegion(frame, 0.5)), 11 * 11 - 5 * 5, 0.01);
}

TEST(PolygonClipping, simplifyingRemovesTheNearestPointsFirst) {
    const auto simplified = [](const PlanPoints& ring) { return simplifiedRing(ring, 0.75); };
    EXPECT_EQ(simplified({{0, 0}, {5, 0}, {10, 0}, {10, 10}, {0, 10}}), square);
    // The corner at (0, 0) is within 0.75 m of its neighbours' line, but the point after it is nearer.
    EXPECT_EQ(simplified({{0, 0}, {0.5, 0}, {10, 0}, {10, 10}, {0, 10}}), square);
    // Every corner is within 0.75 m of its line, yet a triangle is never thinned out.
    const PlanPoints triangle = {{0, 0}, {0.1, 0}, {0, 0.1}};
    EXPECT_EQ(simplified(triangle), triangle);
    // Each corner is 0.71 m from the diagonal. Once one is gone, the opposite one still is, and
    // goes too.
    EXPECT_EQ(simplified({{0, 0}, {1, 0}, {1, 1}, {0, 1}}).size(), 2); // one cell of 1 m
}

TEST(PolygonClipping, outlinesOfCellsEncloseJustTheMarkedOnes) {
    constexpr uint32_t columns = 13, rows = 9;
    constexpr double cell = 2, frameWidth = 25, frameHeight = 16; // cut the last column and drop the last row
    std::mt19937 random(1);
    for (int turn = 0; turn < 100; ++turn) {
        std::vector<uint8_t> isMarked(columns * rows);
        for (uint8_t& mark : isMarked)
            mark = random() % 2;
        const PlanRings rings = outlinesOfCells(isMarked, columns, cell, frameWidth, frameHeight);

        double markedArea = 0;
        for (uint32_t row = 0; row < rows; ++row)
            for (uint32_t column = 0; column < columns; ++column) {
                // Half a metre into the cell, which is inside the frame even in the last column:
                // 24.5 of 25.
                const PlanPoint inside{column * cell + 0.5, row * cell + 0.5};
                const bool isVisible = isMarked[row * columns + column] && inside.y < frameHeight;
                if (isVisible)
                    markedArea += cell * std::min(cell, frameWidth - column * cell);
                const auto encloses = [&](const PlanPoints& ring) {
                    return pointInPlanPolygon(ring, inside);
                };
                // An odd number of rings around the point means marked: 1 in an outline, 2 in a
                // hole, 3 on an island in that hole.
                EXPECT_EQ(std::count_if(rings.begin(), rings.end(), encloses) % 2, isVisible);
            }
        // Exact but for the last digits, since all corners are whole numbers.
        EXPECT_DOUBLE_EQ(signedArea(rings), markedArea);
    }

    const PlanPoints lower = {{0, 0}, {2, 0}, {2, 2}, {0, 2}}, upper = {{2, 2}, {4, 2}, {4, 4}, {2, 4}};
    // The cells touch at (2, 2). The comparison also fixes the order of the scan and the first
    // corner of each ring.
    EXPECT_THAT(outlinesOfCells({1, 0, 0, 1}, 2, cell, 4, 4), testing::ElementsAre(lower, upper));
    EXPECT_EQ(outlinesOfCells({}, 0, cell, 4, 4), PlanRings());
}
