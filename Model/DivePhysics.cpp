/*
 * Converts between depth and pressure, puts depths on decompression stops, and relates air
 * pressure to altitude. The pressure at a depth is the weight of the water, from its density, plus
 * the surface pressure of the WaterColumn; the variants in atm convert units around those in Pa.
 * Nothing is kept between calls but the table of the standard atmosphere, built on first use.
 */
#include "Model/DivePhysics.h"

#include "Core/Utility/InterpolatedMatrix.h"

#include <algorithm>
#include <cmath>

namespace {
// In kg/l.
double density(WaterType water) {
    switch (water) {
    case WaterType::Salt1030:
        return 1.03;
    case WaterType::Salt:
        return 1.02;
    case WaterType::Fresh:
        return 0.99997;
    }
    // Reached only by a value outside the enum, which counts as Salt.
    return 1.02;
}

// The standard atmosphere: pressure (hPa), altitude (m), temperature (°C).
constexpr double atmosphereRows[][3] = {
    {10, 31055, -45.4},  {20, 26481, -50.0},     {30, 23849, -52.7},  {40, 22000, -54.5},
    {50, 20576, -55.9},  {70, 18442, -56.5},     {100, 16180, -56.5}, {150, 13608, -56.5},
    {200, 11784, -56.5}, {226.32, 11000, -56.5}, {250, 10363, -52.3}, {300, 9164, -44.5},
    {400, 7185, -31.7},  {500, 5574, -21.2},     {600, 4206, -12.3},  {700, 3012, -4.6},
    {800, 1949, 2.3},    {850, 1457, 5.5},       {900, 988, 8.6},     {950, 540, 11.5},
    {1000, 111, 14.3},   {1013.25, 0, 15.0},     {1050, -302, 17.0},
};
} // namespace

WaterColumn onOrdinaryDay(WaterColumn water) {
    constexpr double finest = 105000; // Pa
    // 103000 Pa becomes 101325, while 98000 and 106000 stay as they are.
    if (water.surfacePressure > standardAtmosphere && water.surfacePressure <= finest)
        water.surfacePressure = standardAtmosphere;
    return water;
}

double hydrostaticPressureAtDepth(double depth, WaterType water) {
    // The 1000 turns kg/l into kg/m³: 10 m of Salt give 10 * 1.02 * 9.81 * 1000 = 100062 Pa.
    return depth * density(water) * gravity * 1000;
}

double absolutePressureAtDepth(double depth, WaterColumn water) {
    return hydrostaticPressureAtDepth(depth, water.type) + water.surfacePressure;
}

double absolutePressureAtmAtDepth(double depth, WaterColumn water) {
    return pascalToAtmosphere(absolutePressureAtDepth(depth, water));
}

double depthFromAbsolutePressure(double pressure, WaterColumn water) {
    const double depth = (pressure - water.surfacePressure) / density(water.type) / gravity / 1000;
    // The comparison is false for NaN, which is passed on.
    return depth < 0 ? 0 : depth;
}

double depthFromAbsolutePressureAtm(double atmospheres, WaterColumn water) {
    return depthFromAbsolutePressure(atmosphereToPascal(atmospheres), water);
}

int rangeStatus(double value, double low, double high) {
    // Both ends belong to the range. Each comparison counts as 1 or 0, so 5 in 1 ... 3 gives 1 -
    // 0.
    return (value > high) - (value < low);
}

double inWholeNanometres(double metres) {
    constexpr double nanometres = 1e9; // in a metre
    return std::round(metres * nanometres) / nanometres;
}

double roundStopDepth(double depth, StopRounding rounding, double step, double minimum) {
    // Cuts towards the surface: 8.9 m in steps of 3 m gives 6.
    double stop = std::trunc(depth / step) * step;
    bool isOnStep = std::abs(depth - stop) < stopSlack;
    // A depth just short of the next step lies on that one: 8.9 is 2.9 past 6, and 3 - 2.9 is less
    // than the slack, so the stop becomes 9. This also catches a quotient that falls a bit below a
    // whole number.
    if (!isOnStep && step - std::abs(depth - stop) < stopSlack) {
        stop += step;
        isOnStep = true;
    }
    if (rounding == StopRounding::StepAbove && isOnStep)
        stop -= step;
    else if (rounding == StopRounding::StepAtOrBelow && !isOnStep)
        stop += step;
    // The minimum is applied last and need not be a multiple of the step.
    return std::max(minimum, inWholeNanometres(stop));
}

double surfacePressureFromBar(double bar, double defaultPressure) {
    constexpr double lowest = 0.5, highest = 1.1, kilopascal = 100, millibar = 1000, pascal = 100000;
    // The four ranges do not overlap, so at most one unit fits: 1013 is too much for bar and kPa,
    // and as millibar gives 101300 Pa.
    for (const double unit : {1.0, kilopascal, millibar, pascal})
        if (bar / unit >= lowest && bar / unit <= highest)
            return bar / unit * pascal;
    return defaultPressure;
}

double pressureAltitude(double altitude, double pressureAtSeaLevel) {
    constexpr double exponent = 0.19029495718363465; // 1/5.255
    const double ratio = std::pow(standardAtmosphere / pressureAtSeaLevel, exponent);
    return (ratio * standardSeaLevelTemperature - standardSeaLevelTemperature) / standardLapseRate + altitude;
}

double isaPressureAtAltitude(double altitude) {
    // Detached from its owner, so the table lives until the program ends.
    static const InterpolatedMatrix& atmosphere = *[] {
        auto table = makeObject<InterpolatedMatrix>();
        table->setTable(&atmosphereRows[0][0], std::size(atmosphereRows), 3);
        return table.detach();
    }();
    // Looks up the pressure, the first column, for an altitude in the second, and turns hPa into
    // Pa.
    return 100 * atmosphere.inverseValueAt(altitude);
}
