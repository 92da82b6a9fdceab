#pragma once

#include "Core/Utility/BaseDictionary.h"

class ComputationParameters;
class DiveParameters;

// A plan's settings in four lines for lists of plans: "levels", "gases", "conservatism" and "conditions". The
// parameters may come straight from the host, unchecked.
NN<BaseDictionary> summarizePlanParameters(const ComputationParameters& parameters,
                                           const DiveParameters& dive);
