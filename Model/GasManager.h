#pragma once

#include "Model/ComputationParameters.h"
#include "Model/DiveParameters.h"

#include <optional>
#include <vector>

// Which gas a diver breathes where: the gas switches on the way to another depth, the order of gases at a
// depth, and the candidates for each part of a dive. Depths in m, pressures in Pa, partial pressures in atm.
class GasManager final : public BaseObject {
public:
    // What the choice of a gas depends on, apart from the gases.
    struct Conditions {
        WaterColumn water;
        double maximumPPO2;     // of a gas with less than 50 % oxygen
        double maximumRichPPO2; // of the others, and at a user's switch depth
        double stopStep;
    };
    // Up to the end depth on the gas.
    struct Leg {
        double endDepth;
        Owned<GasBlend> gas;
    };

    GasManager(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive)
        : parameters_(parameters), dive_(dive) {}

    // The way from one depth to another, up or down; the last leg's gas is the one breathed on arrival.
    // Without a current gas it starts on the best one. An imposed gas is the only one to switch to on the way
    // down; on the way up it is taken from where it can be breathed.
    static std::vector<Leg> travelLegs(double startDepth, double endDepth, const PN<GasBlend>& currentGas,
                                       const PN<GasBlend>& imposedGas, const NN<GasBlends>& gases,
                                       const Conditions& conditions);
    // The first switch on the way: its depth and the gas after it.
    struct Switch {
        double depth;
        Owned<GasBlend> gas;
    };
    static std::optional<Switch> nextGasSwitch(double startDepth, double endDepth,
                                               const NN<GasBlend>& currentGas, const PN<GasBlend>& imposedGas,
                                               const NN<GasBlends>& gases, const Conditions& conditions);
    // The gas to take next on the way up, or the current gas.
    static NN<GasBlend> bestGasForAscent(const NN<GasBlend>& currentGas, const PN<GasBlend>& imposedGas,
                                         const NN<GasBlends>& gases, double startDepth, double endDepth,
                                         const Conditions& conditions);

    // Sorted copies: for a switch the gas that is usable furthest down goes first, by usability the richest
    // usable one.
    static NN<GasBlends> sortedGasesForDepth(const NN<GasBlends>& gases, double depth, WaterColumn water);
    static NN<GasBlends> gasesByUsabilityAtDepth(const NN<GasBlends>& gases, double depth, WaterColumn water,
                                                 double maximumPPO2, double switchPPO2);
    // For a level that names none: the first one for a switch there. Null without gases.
    static PN<GasBlend> gasForLevel(const NN<GasBlends>& gases, double depth, WaterColumn water);

    // Candidates from the gases of the dive, the best first, as new lists.
    NN<GasBlends> bottomGases() const; // at least one
    NN<GasBlends> decoGases() const;
    NN<GasBlends> travelGases() const;

    // Repairs the dive's instructions, and adds the gases they name to those of the dive on open circuit.
    void checkInstructionGases() const;

private:
    const Owned<ComputationParameters> parameters_;
    const Owned<DiveParameters> dive_;
};
