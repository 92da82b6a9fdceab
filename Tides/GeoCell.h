#pragma once

#include "Tides/GeoPoint.h"

#include <cstdint>
#include <utility>

// A place on a cube around the earth: the cube's face and a point on it, from 0 to 1 in both directions.
struct CubeFacePoint {
    uint8_t face = 0;
    double s = NAN;
    double t = NAN;
};

// Not valid (NaN) for a face that a cube doesn't have.
CartesianGeoPointT<double> cubeFacePointToUnitVector(const CubeFacePoint& point);
// What the identifier of a cell stands for: 30 bits for each direction, woven into one number or numbered
// along a Hilbert curve (the top bit tells). Not valid (NaN) for other numbers.
CubeFacePoint cubeFacePointOfCell(uint64_t identifier);

// The two directions that a 64-bit number combines.
std::pair<uint32_t, uint32_t> hilbertIndexToXY(uint64_t index);
std::pair<uint32_t, uint32_t> mortonCodeToXY(uint64_t code); // first the odd bits, then the even ones
