/*
 * Tests polygons of double points, alone and in a group: indexes from both ends and beyond them,
 * closing a ring, comparison, and what copies share with their original.
 */
#include "Graphics/BasePolygon.h"

#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

namespace {
using Point = BasePointT<double>;
using Polygon = BasePolygonT<Point>;
using Polygons = MultiPolygonsT<Point>;
} // namespace

TEST(BasePolygon, keepsPointsInOrder) {
    const BaseAutoreleasePool pool;
    const auto polygon = makeObject<Polygon>(std::initializer_list<Point>{{0, 0}, {10, 0}, {10, 5}});
    EXPECT_EQ(polygon->getPoint(-1), (Point{10, 5}));
    EXPECT_TRUE(std::isnan(polygon->getPoint(3).x));
    // -4 + 3 points is -1, which as an unsigned position lies far past the end.
    EXPECT_TRUE(std::isnan(polygon->getPoint(-4).y));
    polygon->setPoint(3, {1, 1});
    polygon->setPoint(-4, {1, 1});
    EXPECT_EQ(json(polygon), "[[0,0],[10,0],[10,5]]");
    polygon->closeRing();
    // The second call finds the last point equal to the first and adds nothing.
    polygon->closeRing();
    EXPECT_EQ(polygon->points().size(), 4U);
    EXPECT_EQ(polygon->getPoint(-1), (Point{0, 0}));

    const auto copy = copyOf(*polygon);
    EXPECT_TRUE(copy->isEqual(*polygon));
    copy->setPoint(0, {-0.0, 0}); // equal bytes count
    EXPECT_FALSE(copy->isEqual(*polygon));

    const auto point = makeObject<Polygon>(std::initializer_list<Point>{{1, 1}});
    point->closeRing();
    EXPECT_EQ(point->points().size(), 1U);
}

TEST(BasePolygon, isSharedOrCopiedWithItsGroup) {
    const BaseAutoreleasePool pool;
    const auto polygons = makeObject<Polygons>();
    polygons->addObject(makeObject<Polygon>());
    // Appends to the copy's polygon, then counts the points of the original's.
    const auto appendToCopy = [&](CopyMode mode) {
        Polygons::objectAtIndex(copyOf(*polygons, mode), 0)->appendPoint({1, 2});
        return Polygons::objectAtIndex(polygons, 0)->points().size();
    };
    // Has to run before the shared copy, which leaves its point in the original.
    EXPECT_EQ(appendToCopy(CopyMode::Deep), 0U);
    EXPECT_EQ(appendToCopy(CopyMode::Shared), 1U);
}
