/*
 * Checks lookups against the real resource at known places, and against a small database in memory
 * whose cells and borders are laid out to reach the special cases. The tables there have the
 * columns that the class queries, and packed() writes borders in the form that
 * BasePolygonPacking::unpack reads. The rest gives the unpacker damaged bytes and lets several
 * threads ask for the same new borders.
 */
#include "Tides/TimeZonesDatabase.h"
#include "Core/Utility/BaseBuffer.h"

#include <gtest/gtest.h>

#include <thread>

namespace {
std::string zoneAt(const TimeZonesDatabase& zones, double longitude, double latitude) {
    return std::string(zones.timeZoneAt({longitude, latitude})->text());
}

// Writes each ring as its number of points, then every point as the difference from the one
// before, starting again from 0, 0. The square of 80 units becomes 4, then 0 0, 80 0, 0 80 and -80
// 0.
NN<BaseBuffer> packed(const std::vector<UnitRing>& rings) {
    const NN<BaseMutableBuffer> buffer = BaseMutableBuffer::buffer();
    for (const UnitRing& ring : rings) {
        buffer->writeVariableInteger(static_cast<int64_t>(ring.size()), IOAbstract::Sign::Unsigned);
        UnitPoint last{0, 0};
        for (const UnitPoint point : ring) {
            buffer->writeVariableInteger(point.x - last.x, IOAbstract::Sign::Signed);
            buffer->writeVariableInteger(point.y - last.y, IOAbstract::Sign::Signed);
            last = point;
        }
    }
    return buffer;
}

// A hundred units make a degree. Cell 0, 0 holds parts of three zones; cell 1, 0 lies inside "Land".
PN<SQLWrapper> smallDatabase(double unitsPerDegree = 100) {
    // Cell 32580 begins at 0, 0, and the next two lie east of it. The cells -5 and 99999999999 are
    // out of range and must be skipped. Cell 32582 is filled by zone 99, which doesn't exist, so
    // its partial entry for zone 2 must not count either.
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, 0);
    SQLWrapper::executeQuery(database, R"(
        CREATE TABLE bake (timestamp REAL, encfactor REAL);
        CREATE TABLE Boundaries (id INTEGER PRIMARY KEY, code TEXT, boundary BLOB);
        CREATE TABLE CompletelyIn (geoindex INTEGER PRIMARY KEY, boundary_idx INTEGER);
        CREATE TABLE PartiallyIn (geoindex INTEGER, boundary_idx INTEGER);
        INSERT INTO CompletelyIn VALUES (32581, 2), (32582, 99), (-5, 2), (99999999999, 2);
        INSERT INTO PartiallyIn VALUES (32580, 1), (32580, 2), (32580, 3), (32582, 2);)"_S);
    SQLWrapper::executeQuery(database, "INSERT INTO bake VALUES (0, ?)"_S, unitsPerDegree);
    const auto addBoundary = [&](int id, const char* code, const PN<BaseBuffer>& boundary) {
        SQLWrapper::executeQuery(database, "INSERT INTO Boundaries VALUES (?,?,?)"_S, id,
                                 BaseString::stringWithBytes(code), boundary);
    };
    // The first zone of cell 32580, so each lookup there has to get past an unusable border.
    addBoundary(1, "Damaged", BaseBuffer::bufferWithBytes("\x7f\x02\x02", 3));
    // A square with a hole, and an island in the hole
    addBoundary(2, "Land",
                packed({{{0, 0}, {80, 0}, {80, 80}, {0, 80}},
                        {{20, 20}, {60, 20}, {60, 60}, {20, 60}},
                        {{30, 30}, {50, 30}, {50, 50}, {30, 50}}}));
    // Covers the hole in "Land" with the island too, but "Land" comes first in the cell and so
    // keeps the island. The second ring has just two points and encloses nothing.
    addBoundary(3, "Lake", packed({{{20, 20}, {60, 20}, {60, 60}, {20, 60}}, {{0, 0}, {90, 90}}}));
    return database;
}
} // namespace

TEST(TimeZonesDatabase, findsTheZonesOfDiveSites) {
    const NN<TimeZonesDatabase> zones = TimeZonesDatabase::sharedInstance();
    // Without the resource every place would get an offset by longitude, and the cases below would
    // say little.
    ASSERT_TRUE(zones->isAvailable());
    // 172.6 lies just past 172.5, where the offset changes from 11 to 12.
    const struct {
        double longitude, latitude;
        const char* zone;
    } cases[] = {
        {14.19, 36.05, "Europe/Malta"},
        {34.53, 28.57, "Africa/Cairo"}, // the Blue Hole
        {-86.95, 20.43, "America/Cancun"},
        {-112.5, 36.5, "America/Phoenix"},
        {179.9, 66, "Asia/Anadyr"},
        {-179.5, 66, "Asia/Anadyr"},
        {100, -89.9, "Antarctica/McMurdo"},
        {-7.4, 46, "UTC+0"}, // far from land, by the longitude
        {-30, 30, "UTC-2"},
        {172.6, 0, "UTC+12"},
        {180, 0, "UTC+12"},
        {0, 90, "UTC+0"},
    };
    for (const auto& [longitude, latitude, zone] : cases)
        EXPECT_EQ(zoneAt(*zones, longitude, latitude), zone) << longitude << " " << latitude;
    // The same meridian by two names
    EXPECT_EQ(zoneAt(*zones, 180, 66), zoneAt(*zones, -180, 66));
}

TEST(TimeZonesDatabase, looksInsideOfBorders) {
    const NN<TimeZonesDatabase> zones = makeObject<TimeZonesDatabase>(smallDatabase());
    // In units, 0.25, 0.4 is the point 25, 40: inside the hole from 20 to 60, but not on the
    // island from 30 to 50. At 1.95 the place is far outside the square of "Land", yet gets its
    // name because the cell is marked as filled.
    const struct {
        double longitude, latitude;
        const char* zone;
    } cases[] = {
        {0.1, 0.1, "Land"},  {0.3, 0.8, "Land"},                       // on its edge
        {0.25, 0.4, "Lake"}, {0.4, 0.4, "Land"},                       // the island
        {0.9, 0.4, "UTC+0"}, {1.95, 0.4, "Land"}, {2.5, 0.4, "UTC+0"}, // whose zone is missing
    };
    for (const auto& [longitude, latitude, zone] : cases)
        EXPECT_EQ(zoneAt(*zones, longitude, latitude), zone) << longitude << " " << latitude;
    // Scales outside 1 to 2^20 are refused, and so is a database without the tables.
    for (const double unitsPerDegree : {0.0, 1e9, -1.0})
        EXPECT_FALSE(makeObject<TimeZonesDatabase>(smallDatabase(unitsPerDegree))->isAvailable());
    EXPECT_FALSE(makeObject<TimeZonesDatabase>(SQLWrapper::open(":memory:"_S, 0))->isAvailable());
}

TEST(TimeZonesDatabase, refusesDamagedBorders) {
    const std::pair<const char*, std::string_view> cases[] = {
        {"too many points", {"\x05\x02\x02", 3}},
        {"cut off", {"\x02\x02\x02\x82", 4}},
        {"beyond the limit", {"\x01\x82\x0f\x02", 4}},
        {"a number that never ends", {"\x01\x80\x80\x80\x80\x80\x80\x80\x80\x80\x80\x80\x80", 13}},
    };
    // borderOf relies on this false to leave a zone without a border. The 900 is the limit for
    // coordinates.
    for (const auto& [name, bytes] : cases) {
        std::vector<UnitRing> rings;
        EXPECT_FALSE(
            BasePolygonPacking::unpack(*BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()), 900, rings))
            << name;
    }
}

TEST(TimeZonesDatabaseThreads, answersManyAtOnce) {
    // A new instance has read no border yet, so the threads meet at the first reading of all
    // three.
    const NN<TimeZonesDatabase> zones = makeObject<TimeZonesDatabase>(smallDatabase());
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            const BaseAutoreleasePool pool;
            EXPECT_EQ(zoneAt(*zones, 0.25, 0.4), "Lake");
        });
    // The threads use zones by reference, so they must end before it goes out of scope.
    for (std::thread& thread : threads)
        thread.join();
}
