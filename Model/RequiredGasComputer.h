#pragma once

#include "Model/Phase.h"

// Turns the phases of a dive into volumes of gas, from the consumption that the computation parameters give.
class RequiredGasComputer final : public BaseObject {
public:
    explicit RequiredGasComputer(const NN<ComputationParameters>& parameters) : parameters_(parameters) {}

    // One entry for each gas, the leanest first; also sets the volume of every phase. On closed circuit the
    // diver uses oxygen alone.
    NN<RequiredGasVolumes> computeRequiredGas(const NN<Phases>& phases, WaterType water) const;

private:
    const Owned<ComputationParameters> parameters_;
};
