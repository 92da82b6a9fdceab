#pragma once

#include <cstdint>

// The physical dimension of a quantity. Its code tags numbers, typed arguments and database columns, whose
// values are then in the dimension's SI unit; angles are in degrees. PhysicalUnits.h has the units.
namespace Dimension {
enum Code : uint8_t {
    scalar, // no dimension
    mass,
    distance,
    perDistance,
    area,
    density,
    speed,
    time,
    acceleration,
    frequency,
    temperature,
    pressure,
    angle,
    angleRate,
    perAngle,
    massFlowRate,
    moment,
    other,
};
} // namespace Dimension

// A quantity in SI units as an argument that knows its dimension: `UnitValue<Dimension::distance>{depth}`. A
// format writes it with its unit, a dictionary stores it with its dimension.
template <uint8_t dimension>
struct UnitValue {
    static constexpr uint8_t dimensionCode = dimension;
    double value;
};
