#pragma once

#include <cmath>
#include <numbers>

// Trigonometry in degrees, as tide tables and almanacs print it.
constexpr double radiansPerDegree = std::numbers::pi / 180;

inline double sine(double degrees) {
    return std::sin(degrees * radiansPerDegree);
}
inline double cosine(double degrees) {
    return std::cos(degrees * radiansPerDegree);
}
// The direction of (x, y), counted from x towards y, in [-180, 180].
inline double angleOf(double y, double x) {
    return std::atan2(y, x) / radiansPerDegree;
}
