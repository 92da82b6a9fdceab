#pragma once

#include "Core/Utility/BaseDictionary.h"

// A place on the earth, in degrees: east and north are positive.
struct GeoPoint {
    double longitude = NAN;
    double latitude = NAN;
    bool operator==(const GeoPoint&) const = default;
};

struct GeoRect {
    double west = NAN;
    double south = NAN;
    double east = NAN; // from west to west + 360
    double north = NAN;
};

// A place as the point where its vertical meets the unit sphere: x towards 0° E, y towards 90° E, z north.
template <class Number>
struct CartesianGeoPointT {
    Number x = NAN;
    Number y = NAN;
    Number z = NAN;
    bool operator==(const CartesianGeoPointT&) const = default;

    // The place that geoPointFromDictionary finds.
    static CartesianGeoPointT fromDictionary(const PN<BaseDictionary>& dictionary);
};

// Whether both coordinates are finite and the latitude lies within ±90 degrees. Any longitude will do.
bool isValidLatitude(GeoPoint point);
// Into [start, start + 360); NaN for what is not finite.
double reducedLongitude(double longitude, double start = -180);
// Such as "N 47.37000° E 8.54000°".
NN<BaseString> formatGeoPoint(GeoPoint point);
// The longitude is reduced to what it is in the rectangle; its sides belong to it.
bool geoRectContains(const GeoRect& rect, GeoPoint point);

// A place as hosts and stored records write it: "longitude" and "latitude", "lon" and "lat", "llo_wgs" and
// "lla_wgs" (numbers or texts), a vector "x", "y", "z", or a cell (GeoCell.h) by "face", "x" and "y" or by
// "mortonID". The first that is valid counts; without any, the answer is not valid.
GeoPoint geoPointFromDictionary(const PN<BaseDictionary>& dictionary);
