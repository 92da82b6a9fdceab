/*
 * Checks the geometry with small shapes worked out by hand and with random ones, where a slower or
 * simpler rule tells what is right. The random generators keep their default seed, so each run
 * sees the same points.
 */
#include "Sketch/SketchGeometry.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>

using testing::ElementsAre;

namespace {
// Positive for a counter-clockwise ring, negative for a clockwise one, 0 for points in a row.
double signedArea(const PlanPoints& ring) {
    double sum = 0;
    for (size_t i = 0; i < ring.size(); ++i) {
        const PlanPoint &a = ring[i], &b = ring[(i + 1) % ring.size()];
        sum += a.x * b.y - b.x * a.y;
    }
    return sum / 2;
}
} // namespace

TEST(SketchGeometry, hullHoldsEveryPointAndTurnsLeft) {
    const PlanPoints square{{0, 0}, {4, 0}, {4, 4}, {0, 4}};
    EXPECT_EQ(convexHull({{4, 4}, {2, 0}, {0, 4}, {2, 2}, {4, 0}, {0, 0}, {4, 4}}), square);
    // Points in a row leave just the two ends.
    EXPECT_THAT(convexHull({{1, 1}, {3, 3}, {2, 2}}), ElementsAre(PlanPoint{1, 1}, PlanPoint{3, 3}));
    EXPECT_THAT(convexHull({{1, 1}, {1, 1}}), ElementsAre(PlanPoint{1, 1}));

    std::minstd_rand random;
    PlanPoints points(200);
    for (PlanPoint& point : points)
        point = {static_cast<double>(random() % 1000), static_cast<double>(random() % 1000)};
    const PlanPoints hull = convexHull(points);
    // Every point must lie on or to the left of each edge of the hull, so no triangle of an edge
    // and a point may turn clockwise.
    for (size_t i = 0; i < hull.size(); ++i)
        for (const PlanPoint& point : points)
            EXPECT_GE(signedArea({hull[i], hull[(i + 1) % hull.size()], point}), 0);
}

// Also on the edges and at the corners.
TEST(SketchGeometry, knowsWhatLiesInAFineOutline) {
    std::minstd_rand random;
    // Whole numbers on so small a grid often fall right on corners and edges.
    const auto randomPoint = [&random] {
        return PlanPoint{static_cast<double>(random() % 30), static_cast<double>(random() % 30)};
    };
    // Enough corners for 8 runs.
    PlanPoints scribble(500);
    std::ranges::generate(scribble, randomPoint);
    PlanPoints zigzag = scribble;
    // Sorted by x, each run is narrow and lies beside many points, which tests the shortcut for
    // whole runs; the runs of the scribble spread widely.
    std::ranges::sort(zigzag, {}, &PlanPoint::x);
    for (const PlanPoints& ring : {scribble, zigzag}) {
        const BoundedPolygon polygon(ring);
        for (int i = 0; i < 1000; ++i) {
            const PlanPoint point = randomPoint();
            EXPECT_EQ(pointInBoundedPolygon(polygon, point), pointInPlanPolygon(ring, point));
        }
    }
}

TEST(SketchGeometry, clipsARingAtALevel) {
    const PlanPoints square{{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    EXPECT_THAT(clipRingToLevel(square, 0.5, KeepSide::Above),
                ElementsAre(PlanPoint{1, 0.5}, PlanPoint{1, 1}, PlanPoint{0, 1}, PlanPoint{0, 0.5}));
    EXPECT_DOUBLE_EQ(signedArea(clipRingToLevel(square, 0.25, KeepSide::Below)), 0.25);
    EXPECT_TRUE(clipRingToLevel(square, 2, KeepSide::Above).empty());
}

TEST(SketchGeometry, findsPlacesAlongALine) {
    // The repeated point makes an edge without length.
    const MeasuredPolyline line({{0, 0}, {10, 0}, {10, 0}, {10, 10}});
    for (const auto& [distance, expected] : std::vector<std::pair<double, PlanPoint>>{
             {-5, {0, 0}}, {4, {4, 0}}, {10, {10, 0}}, {13, {10, 3}}, {99, {10, 10}}})
        EXPECT_EQ(interpolateAlongPolyline(line, distance), expected) << distance;
    // Nearest is the last edge, which begins at 10: 6 m up gives 16, and the point is 3 m beside
    // it.
    const PolylinePosition nearest = nearestOnPolyline(line, {13, 6});
    EXPECT_DOUBLE_EQ(nearest.along, 16);
    EXPECT_DOUBLE_EQ(nearest.distance, 3);
    EXPECT_EQ(interpolateAlongPolyline(MeasuredPolyline({{3, 4}}), 1), (PlanPoint{3, 4}));
    EXPECT_EQ(nearestOnPolyline(MeasuredPolyline({{3, 4}}), {3, 4}).distance, INFINITY);
}

TEST(SketchGeometry, smoothsCornersThatAreNotOnTheFrame) {
    // Edges of 10 m are cut by 1 m. The points at x = 0 are on the frame and stay; (0, 10) begins
    // the first edge and ends the last, hence its second place at the end.
    const PlanPoints smoothed = smoothRing({{0, 10}, {10, 10}, {10, 20}, {0, 20}}, 1, 100, 100, 1);
    EXPECT_THAT(smoothed,
                ElementsAre(PlanPoint{0, 10}, PlanPoint{9, 10}, PlanPoint{10, 11}, PlanPoint{10, 19},
                            PlanPoint{9, 20}, PlanPoint{0, 20}, PlanPoint{0, 10}));
    EXPECT_THAT(smoothRing({{5, 5}, {6, 6}}, 3, 100, 100, 1), ElementsAre(PlanPoint{5, 5}, PlanPoint{6, 6}));
}

TEST(SketchGeometry, choosesStepsThatReadWell) {
    for (const auto& [x, step] : std::vector<std::pair<double, double>>{
             {0.07, 0.05}, {3, 2}, {19.9, 10}, {1000, 1000}, {0, 1}, {-4, 1}, {NAN, 1}})
        EXPECT_DOUBLE_EQ(niceStep(x), step) << x;
}

// The places of textures stay where they were for every sketch that a diver knows.
TEST(SketchGeometry, hashesPlacesTheSameEverywhere) {
    EXPECT_EQ(latticeHash(0, 0, 0, 0), 0);
    double sum = 0;
    // The subtraction wraps around, so half the columns and rows stand for negative places.
    for (uint32_t i = 0; i < 10000; ++i)
        sum += latticeHash(i % 100 - 50, i / 100 - 50, 0x811C9DC5, 1);
    // The mean of so many even numbers strays by about 0.003, well within the tolerance.
    EXPECT_NEAR(sum / 10000, 0.5, 0.01);
}
