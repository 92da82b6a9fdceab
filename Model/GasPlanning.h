#pragma once

#include "Model/ComputationParameters.h"
#include "Model/ComputedDive.h"
#include "Model/DiveParameters.h"

#include <map>

// Whether the cylinders of a plan hold enough gas, and how to manage it. Volumes in l at the surface,
// pressures in Pa.

struct GasPlanningSettings {
    GasPlanningSettings(const ComputationParameters& parameters, const DiveParameters& dive);

    double consumptionRate;    // l/s
    double emergencyFactor;    // how much faster a diver in trouble breathes
    double problemSolvingTime; // s
    Cylinder::GasLaw gasLaw;
    bool returnsSameWay;
    UnitsMode unitsMode;
    WaterType waterType;
};

// Volumes by the name of the gas.
using GasVolumes = std::map<std::string, double, std::less<>>;

// The rock bottom is what two divers need of each gas, breathing fast, to solve a problem at the end of the
// last level and to ascend with all stops, at least three minutes near the surface. This raises it to the
// needs of one dive.
void accumulateRockBottom(const ComputedDive& dive, const GasPlanningSettings& settings,
                          GasVolumes& rockBottom);

// {"cylinders": [...], "rock_bottom": [...]}: the pressures of each cylinder in the course of the dive. Warns
// on the dive of gas that is missing or that the diver can't share.
NN<BaseDictionary> computeGasPlanning(ComputedDive& dive, const NN<Cylinders>& cylinders,
                                      const GasVolumes& rockBottom, const GasPlanningSettings& settings);
