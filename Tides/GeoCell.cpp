/*
 * Turns a 64-bit cell number into a point on a cube's face, and such a point into a unit vector.
 * cubeFacePointOfCell splits off the face and leaves the other 60 bits to mortonCodeToXY or
 * hilbertIndexToXY, which make two coordinates of 30 bits from them. A number without a face
 * becomes NaN, which cubeFacePointToUnitVector passes on.
 */
#include "Tides/GeoCell.h"

CartesianGeoPointT<double> cubeFacePointToUnitVector(const CubeFacePoint& point) {
    const double u = 2 * point.s - 1, v = 2 * point.t - 1;
    const double length = std::hypot(1, u, v);
    const CartesianGeoPointT<double> faces[] = {{1, u, v},  {-1, -u, v}, {-u, 1, v},
                                                {u, -1, v}, {-v, u, 1},  {v, u, -1}};
    if (point.face >= std::size(faces))
        return {};
    const auto& [x, y, z] = faces[point.face];
    return {x / length, y / length, z / length};
}

CubeFacePoint cubeFacePointOfCell(uint64_t identifier) {
    constexpr uint32_t mask = (1U << 30) - 1;
    constexpr double unit = 1.0 / (1U << 30);
    constexpr uint64_t curveBit = 1ULL << 63;
    // Bits 60 to 62 hold the face. 6 and 7 must end here, as the face is an index into turned
    // further down.
    if ((identifier & ~curveBit) >= 6ULL << 60)
        return {};
    const auto face = static_cast<uint8_t>((identifier & ~curveBit) >> 60);
    const uint64_t code = identifier & ((1ULL << 60) - 1);
    if (!(identifier & curveBit)) {
        const auto [i, j] = mortonCodeToXY(code);
        return {face, i * unit, j * unit};
    }
    // The curve runs over the faces one after another, turned so that it never leaps.
    const auto [x, y] = hilbertIndexToXY(code);
    // The index is the face's place along the curve, the first field its number on the cube. x ^
    // mask mirrors x, as mask - x would.
    const struct {
        uint8_t face;
        uint32_t i, j;
    } turned[] = {{0, y ^ mask, x ^ mask}, {2, y, x},        {4, y ^ mask, x},
                  {1, x, y ^ mask},        {3, y, x ^ mask}, {5, y, x}};
    return {turned[face].face, turned[face].i * unit, turned[face].j * unit};
}

std::pair<uint32_t, uint32_t> hilbertIndexToXY(uint64_t index) {
    uint32_t x = 0, y = 0;
    // From the finest pair of bits to the coarsest, until side overflows to 0 after 32 rounds.
    // Each pair puts the square made so far, turned if need be, into a quadrant of the next. Index
    // 1 gives (0, 1) at first and (1, 0) in the end, since the 31 zero pairs above it each swap
    // the axes.
    for (uint32_t side = 1; side != 0; side <<= 1, index >>= 2) {
        const auto right = static_cast<uint32_t>(index >> 1 & 1);
        const auto up = static_cast<uint32_t>(index & 1) ^ right;
        if (!up) {
            if (right) {
                x = side - 1 - x;
                y = side - 1 - y;
            }
            std::swap(x, y);
        }
        x += side * right;
        y += side * up;
    }
    return {x, y};
}

std::pair<uint32_t, uint32_t> mortonCodeToXY(uint64_t code) {
    uint32_t odd = 0, even = 0;
    // Code 6, binary 110, gives odd 1 and even 2.
    for (unsigned bit = 0; bit < 32; ++bit) {
        even |= static_cast<uint32_t>(code >> (2 * bit) & 1) << bit;
        odd |= static_cast<uint32_t>(code >> (2 * bit + 1) & 1) << bit;
    }
    return {odd, even};
}
