/*
 * Holds distances, rectangles, dictionary forms and cell numbers against known values. The first
 * three tests run through tables of cases; the last goes from cells to their successors by way of
 * cubeFacePointOfCell and cubeFacePointToUnitVector. Places are written with the longitude first.
 */
#include "Core/Utility/JSONParser.h"
#include "Tides/GeoCell.h"
#include "Tides/Geodesic.h"

#include <gtest/gtest.h>

TEST(Geodesic, measuresWaysBetweenPlaces) {
    using enum GeodesicMethod;
    const struct {
        GeodesicMethod method;
        GeoPoint from, to;
        // Azimuths have a fixed tolerance of 0.1 degrees instead. For the long way on the sphere,
        // 0.6 % allows about 33 km. From 179 to -179 the way is 2 degrees across the date line, on
        // the sphere 2 · 111226.3 m, and not 358 degrees.
        double distance, azimuth1, azimuth2, tolerance; // the tolerance in m
    } cases[] = {
        {Haversine, {0, 0}, {1, 0}, 111226.3, 90, 90, 0.1},
        {Haversine, {0, 0}, {180, 0}, 20020735, 90, 90, 1},
        // New York to London, as GeographicLib's documentation has it
        {Ellipsoid, {-73.8, 40.6}, {-0.5, 51.6}, 5551759.400, 51.198883, 107.821777, 0.001},
        {Haversine, {-73.8, 40.6}, {-0.5, 51.6}, 5551759, 51.2, 107.8, 0.006 * 5551759},
        {Ellipsoid, {8.5, 47}, {8.5, 47}, 0, 0, 0, 0},
        {Equirectangular, {179, 0}, {-179, 0}, 222452.6, 90, 90, 0.1},
        {Flat, {179, 0}, {-179, 0}, 222639, 90, 90, 5},
        {Flat, {8.5, 48}, {8.5, 47}, 111182, 180, 180, 5},
    };
    for (const auto& row : cases) {
        const GeodesicPath path = geodesicInverse(row.from, row.to, row.method);
        // The row's index in the table. It needs row to be a reference, as a copy would not lie in
        // the array.
        const auto name = std::to_string(&row - cases);
        EXPECT_NEAR(path.distance, row.distance, row.tolerance) << name;
        EXPECT_NEAR(path.azimuth1, row.azimuth1, 0.1) << name;
        EXPECT_NEAR(path.azimuth2, row.azimuth2, 0.1) << name;
    }
    const GeodesicPath nearlyOpposite = geodesicInverse({0, 0}, {179.5, 0.5}, Ellipsoid);
    EXPECT_NEAR(nearlyOpposite.distance, 19936288.579, 0.001); // where Vincenty's iteration doesn't end
}

TEST(GeoPoint, knowsWhatARectangleContains) {
    // Sides stand in the order west, south, east, north. Each is asked at latitude 0, so the last
    // row fails by its latitude alone, although longitude 5 lies between its sides.
    const struct {
        GeoRect rect;
        double longitude;
        bool contains;
    } cases[] = {
        {{350, -10, 370, 10}, 5, true},   {{350, -10, 370, 10}, 355, true},  {{350, -10, 370, 10}, 20, false},
        {{350, -10, 10, 10}, 355, false}, {{-180, -10, 180, 10}, 180, true}, {{-10, 20, 10, 30}, 5, false},
    };
    for (const auto& [rect, longitude, contains] : cases)
        EXPECT_EQ(geoRectContains(rect, {longitude, 0}), contains) << rect.west << " " << longitude;
}

TEST(GeoPoint, readsPlacesInEveryForm) {
    // In the third row the latitude of 91 drops its pair and the next pair counts. Cell 0 is a
    // corner of face 0 in the direction (1, -1, -1), hence 35.26° south and 45° west.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"longitude": 8.54, "latitude": 47.37})", "N 47.37000° E 8.54000°"},
        {R"({"lat": 91, "lon": 0, "latitude": -33.25, "longitude": -70.5})", "S 33.25000° W 70.50000°"},
        {R"({"latitude": 91, "longitude": 0, "lat": "12.5°", "lon": 3})", "N 12.50000° E 3.00000°"},
        {R"({"x": 0, "y": 2, "z": 2})", "N 45.00000° E 90.00000°"},
        {R"({"face": 2, "x": 0.5, "y": 0.5})", "N 0.00000° E 90.00000°"},
        {R"({"mortonID": 0})", "S 35.26439° W 45.00000°"},
    };
    for (const auto& [json, text] : cases)
        EXPECT_EQ(formatGeoPoint(geoPointFromDictionary(asBaseDictionary(
                                     JSONParser::parseString(BaseString::stringWithBytes(json)))))
                      ->text(),
                  text)
            << json;
    // Without a dictionary each form has to fail in turn, down to noCell.
    EXPECT_FALSE(isValidLatitude(geoPointFromDictionary(nullptr)));
    // The latitude is in range here; infinity times 0 gives the NaN that fails it.
    EXPECT_FALSE(isValidLatitude({INFINITY, 0}));
}

// A curve that visits every cell of a face, and of all faces, without a leap.
TEST(GeoCell, followsTheCurveWithoutLeaps) {
    constexpr uint64_t faceLength = 1ULL << 60, curve = 1ULL << 63;
    // From a cell to the next one on the curve, straight through the unit sphere. A cell is 2 /
    // 2^30, about 1.9e-9, wide on the cube, so neighbours stay below 3e-9.
    const auto distance = [](uint64_t cell) {
        const auto from = cubeFacePointToUnitVector(cubeFacePointOfCell(cell | curve));
        const auto to = cubeFacePointToUnitVector(cubeFacePointOfCell((cell + 1) | curve));
        return std::hypot(from.x - to.x, from.y - to.y, from.z - to.z);
    };
    for (uint64_t face = 0; face < 6; ++face) {
        // The step from 0x3fff carries through 14 bits and the one from faceLength / 2 - 1 through
        // 59, so they cross between large quadrants, where a wrong turn would show as a leap.
        for (const uint64_t cell :
             std::initializer_list<uint64_t>{0, 0x3fff, 0x123456789abcdef, faceLength / 2 - 1})
            EXPECT_LT(distance(face * faceLength + cell), 3e-9) << face << " " << cell;
        // The curve ends with face 5: the number after it has no face and would make the distance
        // NaN.
        if (face < 5) {
            EXPECT_LT(distance((face + 1) * faceLength - 1), 3e-9) << "from face " << face;
        }
    }
    EXPECT_TRUE(std::isnan(cubeFacePointOfCell(6 * faceLength).s));
}
