#pragma once

#include "Core/Utility/BaseString.h"
#include "Core/Utility/Dimension.h"

#include <span>

// One unit of a dimension.
struct PhysicalUnit {
    const char* symbol;
    const char* aliases; // further names, separated by commas
    double toSIFactor;
    double fromSIFactor; // the reciprocal, rounded by itself
    double offset = 0;   // of the zero point, in this unit

    double toSI(double value) const { return (value + offset) * toSIFactor; }
    double fromSI(double value) const { return value * fromSIFactor - offset; }
};

// The units of a dimension, the SI unit first. A code that stands for no dimension gives the scalar unit,
// which has no symbol.
std::span<const PhysicalUnit> unitsOfDimension(uint8_t dimension);

// The unit with that symbol or alias, and its dimension; the scalar unit and 0 when there is none.
uint8_t unitForName(TextView name, const PhysicalUnit*& unit);

// Reads a number and an optional unit behind it ("12.5 ft", "12.5_ft", "12.5ft") and converts it to SI.
// Without a unit the dimension is 0. False when there is no number or the unit is unknown.
bool parseValueWithUnit(const char* text, double& value, uint8_t& dimension);

// The symbol of the dimension's SI unit; null for 0.
PN<BaseString> siUnitSymbol(uint8_t dimension);

// Places in the units of Dimension::temperature.
enum class TemperatureUnit : uint8_t { Kelvin, Celsius, Fahrenheit };
double temperatureToKelvin(double value, TemperatureUnit unit);
double temperatureFromKelvin(double kelvin, TemperatureUnit unit);

// The text of an SI value in a unit. The format holds a number conversion of C and the unit's name in
// brackets: "%.1f [ft]" gives "10.0 ft", "%.1f[?ft]" leaves the symbol out. The text behind '|' stands for
// NaN. Names of one letter, unknown names and [] mean the SI unit of the value's dimension. No format, an
// identifier and 32 bytes or more mean "%.15g []|-".
NN<BaseString> formatUnitValue(TextView format, double value, uint8_t dimension);
