/*
 * Keeps running sums and extremes of a dive, so no earlier reading is needed again.
 */
#include "DiveComputers/DiveNotes.h"

#include <algorithm>
#include <cmath>

DiveNotes::DiveNotes(double setPoint)
    : setPointFirst(setPoint), setPointMin(setPoint), setPointMax(setPoint) {}

void DiveNotes::addReading(double depth, double duration, double temperature) {
    depthTimeSum += std::max(0.0, duration) * depth;
    if (std::isnan(temperature))
        return;
    // fmin ignores NaN, so the first known temperature replaces the unknown one.
    lowestTemperature = std::fmin(lowestTemperature, temperature);
    // At equal depth the later reading wins.
    if (std::isnan(bottomTemperature) || depth >= bottomTemperatureDepth) {
        bottomTemperature = temperature;
        bottomTemperatureDepth = depth;
    }
}

void DiveNotes::addSetPoint(double bar) {
    setPointMin = std::min(setPointMin, bar);
    setPointMax = std::max(setPointMax, bar);
}
