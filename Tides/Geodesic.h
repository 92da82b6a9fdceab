#pragma once

#include "Tides/GeoPoint.h"

#include <cstdint>

// The shortest way between two places. Azimuths are clockwise from north, in [0, 360).
struct GeodesicPath {
    double distance = NAN; // m
    double azimuth1 = NAN; // degrees, when leaving the first place
    double azimuth2 = NAN; // degrees, when arriving at the second
};

enum class GeodesicMethod : uint8_t {
    Haversine,       // on a sphere: within 0.6 %
    Ellipsoid,       // on WGS84: exact
    Equirectangular, // for places near each other, on a sphere
    Flat,            // for places near each other, on an ellipsoid
};
GeodesicPath geodesicInverse(GeoPoint from, GeoPoint to, GeodesicMethod method = GeodesicMethod::Haversine);

// The distance that GeodesicMethod::Haversine gives, without the azimuths.
double haversineDistance(GeoPoint from, GeoPoint to);
GeodesicPath vincentyInverse(GeoPoint from, GeoPoint to);
GeodesicPath equirectangularDistance(GeoPoint from, GeoPoint to);
GeodesicPath flatDistance(GeoPoint from, GeoPoint to);

constexpr double metresPerDegree = 111226.3; // of latitude, on the sphere

// How far the second place lies to the east, in [-180, 180), and to the north.
GeoPoint geoDelta(GeoPoint from, GeoPoint to);
