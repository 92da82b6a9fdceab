#pragma once

#include "Model/ComputedDive.h"

// What a host draws a plan's profile from: the depth every 30 s, the ceilings and the leading tissue at each
// sample, and the phases. Times in s, depths in m.
NN<BaseDictionary> planChartData(const ComputedDive& plan, const ComputationParameters& parameters,
                                 WaterType water);
