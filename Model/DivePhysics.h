#pragma once

#include "Core/Utility/SmartEnumBase.h"
#include "Core/Utility/StandardAtmosphere.h"

// Depths and pressures under water, and the standard atmosphere. Depths and altitudes in m, pressures in Pa,
// partial pressures in atm, temperatures in K.

enum class WaterType : uint8_t { Salt1030, Salt, Fresh };
constexpr SmartEnumBase namesOf(WaterType) {
    return "Salt_1030, Salt, Fresh,U8";
}

// The key of its name in the user's language.
inline NN<BaseString> waterTypeKey(WaterType water) {
    constexpr SmartEnumBase keys = "SALT_WATER_1030, SALT_WATER, FRESH_WATER,U8";
    return keys.convertToName(static_cast<int64_t>(water));
}

constexpr double standardAtmosphere = 101325; // Pa
constexpr double atmospheresPerPascal = 1 / 101325.0;
constexpr double gravity = 9.81; // m/s²
constexpr double airOxygenFraction = 0.21;
constexpr double airNitrogenFraction = 0.79;
constexpr double foot = 0.3048; // m

// Of a mix, in kg/l, from the partial pressures of its gases; at 0 °C.
constexpr double gasDensity(double oxygen, double nitrogen, double helium) {
    return helium * 0.0001785 + oxygen * 0.001429 + nitrogen * 0.0012506;
}

constexpr double atmosphereToPascal(double atmospheres) {
    return atmospheres * standardAtmosphere;
}
constexpr double pascalToAtmosphere(double pascals) {
    return pascals * atmospheresPerPascal;
}

// What a diver has above him.
struct WaterColumn {
    WaterType type;
    double surfacePressure;
};
// Gases are chosen for this one: what can be breathed at a depth can be on a fine day, too, though the air
// presses more. Where it presses more than at the sea on any day, below the sea's level, it counts as it is.
WaterColumn onOrdinaryDay(WaterColumn water);
double absolutePressureAtDepth(double depth, WaterColumn water);
double absolutePressureAtmAtDepth(double depth, WaterColumn water);
double hydrostaticPressureAtDepth(double depth, WaterType water);
// 0 for a pressure below that of the surface.
double depthFromAbsolutePressure(double pressure, WaterColumn water);
double depthFromAbsolutePressureAtm(double atmospheres, WaterColumn water);

// 1 above the range, -1 below it, else 0, also for NaN.
int rangeStatus(double value, double low, double high);

// Levels and stops are kept so. 70 * 0.3048, 7 * 3.048 and a stored text differ in the last bit of 70 ft, and
// a level beside a stop makes another dive than one on it.
double inWholeNanometres(double metres);

constexpr double stopSlack = 0.15; // m; a depth that is nearer to a stop counts as lying on it
// A depth as a decompression stop, at least `minimum`.
enum class StopRounding { StepAbove, StepAtOrAbove, StepAtOrBelow };
double roundStopDepth(double depth, StopRounding rounding, double step, double minimum);

// A surface pressure as logs and hosts give it, in bar, kPa, millibar or Pa. What can't be the air of a place
// where people dive, such as the 0 of a computer that doesn't know it, counts as the default.
double surfacePressureFromBar(double bar, double defaultPressure = standardAtmosphere);
// The altitude in the standard atmosphere where the pressure is that of the given place and weather.
double pressureAltitude(double altitude, double pressureAtSeaLevel);
double isaPressureAtAltitude(double altitude);
