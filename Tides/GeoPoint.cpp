/*
 * Reads places from dictionaries in several forms and brings them all to longitude and latitude.
 * geoPointFromDictionary tries one form after another and lets isValidLatitude decide whether to
 * go on, so a form that is absent or unusable has to show as NaN or as a latitude out of range.
 * placeOf takes vectors, and cells by way of vectors, back to degrees.
 */
#include "Tides/GeoPoint.h"

#include "Core/Utility/Dimension.h"
#include "Tides/GeoCell.h"

#include <numbers>

namespace {
constexpr double degreesPerRadian = 180 / std::numbers::pi;
// The lowest number with face 6, which a cube doesn't have, so cubeFacePointOfCell answers it with
// NaN.
constexpr uint64_t noCell = 0x6000000000000000;

GeoPoint placeOf(const CartesianGeoPointT<double>& vector) {
    // A zero vector makes the latitude 0 / 0, which is NaN, and so counts as no place.
    const double length = std::hypot(vector.x, vector.y, vector.z);
    return {std::atan2(vector.y, vector.x) * degreesPerRadian,
            std::asin(vector.z / length) * degreesPerRadian};
}
} // namespace

template <>
CartesianGeoPointT<double> CartesianGeoPointT<double>::fromDictionary(const PN<BaseDictionary>& dictionary) {
    const GeoPoint point = geoPointFromDictionary(dictionary);
    const double longitude = point.longitude / degreesPerRadian, latitude = point.latitude / degreesPerRadian;
    return {std::cos(latitude) * std::cos(longitude), std::cos(latitude) * std::sin(longitude),
            std::sin(latitude)};
}

bool isValidLatitude(GeoPoint point) {
    // A finite longitude times 0 adds nothing; an infinite or NaN one makes the sum NaN and the
    // comparison false.
    return std::abs(point.latitude + point.longitude * 0) <= 90;
}

double reducedLongitude(double longitude, double start) {
    // Takes off whole turns: 190 counted from -180 loses one and gives -170.
    const double reduced = longitude - 360 * std::floor((longitude - start) / 360);
    return reduced < start + 360 ? reduced : start; // a hair below the start is rounded up to its other end
}

NN<BaseString> formatGeoPoint(GeoPoint point) {
    return BaseString::stringWithFormat("%c %.5f° %c %.5f°", point.latitude >= 0 ? 'N' : 'S',
                                        std::abs(point.latitude), point.longitude >= 0 ? 'E' : 'W',
                                        std::abs(point.longitude));
}

bool geoRectContains(const GeoRect& rect, GeoPoint point) {
    // In a rectangle from 350 to 370, longitude 5 becomes 365 and is inside. One from 350 to 10
    // contains nothing, since no reduced longitude lies below 350.
    return point.latitude >= rect.south && point.latitude <= rect.north &&
           (rect.east - rect.west == 360 || reducedLongitude(point.longitude, rect.west) <= rect.east);
}

GeoPoint geoPointFromDictionary(const PN<BaseDictionary>& dictionary) {
    const auto number = [&](KeyRef key) {
        return BaseDictionary::doubleForKey(dictionary, key, NAN, Dimension::angle);
    };
    for (const GeoPoint point :
         {GeoPoint{number("longitude"), number("latitude")}, GeoPoint{number("lon"), number("lat")},
          GeoPoint{number("llo_wgs"), number("lla_wgs")}})
        if (isValidLatitude(point))
            return point;

    const double x = BaseDictionary::doubleForKey(dictionary, "x");
    const double y = BaseDictionary::doubleForKey(dictionary, "y");
    if (const GeoPoint point = placeOf({x, y, BaseDictionary::doubleForKey(dictionary, "z")});
        isValidLatitude(point))
        return point;

    const int32_t face = BaseDictionary::intForKey(dictionary, "face");
    // Tested before the cast, which would turn 256 into face 0.
    if (face >= 0 && face < 6)
        if (const GeoPoint point = placeOf(cubeFacePointToUnitVector({static_cast<uint8_t>(face), x, y}));
            isValidLatitude(point))
            return point;

    // Read as a signed number, a cell on the Hilbert curve is negative; the cast back keeps its
    // top bit. This is the last form, so its place is returned without a check.
    const int64_t cell = BaseDictionary::int64ForKey(dictionary, "mortonID", static_cast<int64_t>(noCell));
    return placeOf(cubeFacePointToUnitVector(cubeFacePointOfCell(static_cast<uint64_t>(cell))));
}
