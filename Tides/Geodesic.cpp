/*
 * Measures the way between two places by the method that geodesicInverse is given. The haversine
 * formulas take longitudes as they come, since sines and cosines repeat. The two methods for near
 * places start from geoDelta instead, which keeps a way across the date line short.
 */
#include "Tides/Geodesic.h"

#include <GeographicLib/Geodesic.hpp>

#include <numbers>

namespace {
// Times π / 180 this is metresPerDegree, 111226.3. The two must change together, or the spherical
// methods disagree.
constexpr double earthRadius = 6372797.560856; // m, of the sphere

double radians(double degrees) {
    return degrees * (std::numbers::pi / 180);
}

double azimuth(double east, double north) {
    // East goes first, so that angles run clockwise from north: (1, 0) gives 90 and (-1, 0) gives
    // 270.
    return reducedLongitude(std::atan2(east, north) * (180 / std::numbers::pi), 0);
}

GeodesicPath haversineInverse(GeoPoint from, GeoPoint to) {
    const double phi1 = radians(from.latitude), phi2 = radians(to.latitude);
    const double deltaLambda = radians(to.longitude - from.longitude);
    const double sin1 = std::sin(phi1), cos1 = std::cos(phi1), sin2 = std::sin(phi2), cos2 = std::cos(phi2);
    const double sinDelta = std::sin(deltaLambda), cosDelta = std::cos(deltaLambda);
    // The second azimuth is the heading on arrival, not the direction back: eastwards along the
    // equator both are 90.
    return {haversineDistance(from, to), azimuth(sinDelta * cos2, cos1 * sin2 - sin1 * cos2 * cosDelta),
            azimuth(sinDelta * cos1, cos1 * sin2 * cosDelta - sin1 * cos2)};
}
} // namespace

GeodesicPath geodesicInverse(GeoPoint from, GeoPoint to, GeodesicMethod method) {
    switch (method) {
    case GeodesicMethod::Haversine:
        return haversineInverse(from, to);
    case GeodesicMethod::Ellipsoid:
        return vincentyInverse(from, to);
    case GeodesicMethod::Equirectangular:
        return equirectangularDistance(from, to);
    case GeodesicMethod::Flat:
        return flatDistance(from, to);
    }
    // Reached only with a value outside the enumeration; the path is then NaN throughout.
    return {};
}

double haversineDistance(GeoPoint from, GeoPoint to) {
    const double phi1 = radians(from.latitude), phi2 = radians(to.latitude);
    const double sinPhi = std::sin((phi1 - phi2) / 2);
    const double sinLambda = std::sin(radians(to.longitude - from.longitude) / 2);
    // The squared sine of half the angle between the places. For opposite places it is 1, the
    // arcsine a right angle and the result half the circumference.
    const double square = sinPhi * sinPhi + std::cos(phi1) * std::cos(phi2) * sinLambda * sinLambda;
    // Rounding lifts places that lie opposite each other a hair above 1.
    return 2 * earthRadius * std::asin(square > 1 ? 1 : std::sqrt(square));
}

GeodesicPath vincentyInverse(GeoPoint from, GeoPoint to) {
    // A way without length has no direction, so its azimuths are set to 0. Longitudes 360 apart
    // count as the same.
    if (geoDelta(from, to) == GeoPoint{0, 0})
        return {0, 0, 0};
    GeodesicPath path;
    // The library wants the latitude first, while GeoPoint holds the longitude first. Its azimuths
    // lie between -180 and 180, hence the reductions.
    GeographicLib::Geodesic::WGS84().Inverse(from.latitude, from.longitude, to.latitude, to.longitude,
                                             path.distance, path.azimuth1, path.azimuth2);
    path.azimuth1 = reducedLongitude(path.azimuth1, 0);
    path.azimuth2 = reducedLongitude(path.azimuth2, 0);
    return path;
}

GeodesicPath equirectangularDistance(GeoPoint from, GeoPoint to) {
    const GeoPoint delta = geoDelta(from, to);
    // Meridians draw together towards the poles: at latitude 60 a degree of longitude counts half.
    const double east = delta.longitude * std::cos(radians((from.latitude + to.latitude) / 2));
    const double direction = azimuth(east, delta.latitude);
    return {std::hypot(delta.latitude, east) * metresPerDegree, direction, direction};
}

GeodesicPath flatDistance(GeoPoint from, GeoPoint to) {
    const GeoPoint delta = geoDelta(from, to);
    const double phi = radians((from.latitude + to.latitude) / 2);
    // The factor is the length of a degree of latitude, from 110567 m at the equator to 111699 m
    // at the poles.
    const double north = delta.latitude * (111132.09 - 566.05 * std::cos(2 * phi) + 1.2 * std::cos(4 * phi));
    const double east =
        delta.longitude * (111415.13 * std::cos(phi) - 94.55 * std::cos(3 * phi) + 0.12 * std::cos(5 * phi));
    const double direction = azimuth(east, north);
    return {std::hypot(north, east), direction, direction};
}

GeoPoint geoDelta(GeoPoint from, GeoPoint to) {
    // From 179 to -179 the plain difference of -358 becomes 2. Exactly half way round comes out as
    // -180, to the west.
    return {reducedLongitude(to.longitude - from.longitude), to.latitude - from.latitude};
}
