#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

// How records and screens round what they hold; halves go away from zero.

inline double inTenths(double value) {
    return std::round(value / 0.1) * 0.1;
}
inline double inHundredths(double value) {
    return std::round(value / 0.01) * 0.01;
}
// Of seconds, as an integer. No time of a dive comes near the bounds.
inline int64_t inWhole(double value) {
    constexpr double largest = 1e15;
    return std::isnan(value) ? 0 : static_cast<int64_t>(std::round(std::clamp(value, -largest, largest)));
}
