#pragma once

#include "Model/ComputedDive.h"
#include "Model/GasManager.h"
#include "Model/RequiredGasComputer.h"

// The decompression engine: carries out the instructions of a dive, phase by phase, loads the tissues over
// each, and finds the stops on the way up. Depths in m, times in s, rates in m/s with ascents negative,
// pressures in Pa, partial pressures in atm. One thread uses a computer at a time.
//
// The allowed supersaturation is a fraction of the way to the M-value. It grows on a straight line from the
// low gradient factor at the first stop of an ascent to the high one at the surface.
class SaturationComputer final : public BaseObject {
public:
    explicit SaturationComputer(const NN<ComputationParameters>& parameters);

    // Computes every dive of the parameters, each from the tissues that the one before it left. What cannot
    // be carried out becomes an issue of the dive, which is among the results all the same.
    void computeDives();
    const NN<ComputedDives>& getComputedDives() const { return computedDives_; }

    // The message key of a restriction of the decompression model that the dive breaks; null when it breaks
    // none.
    static PN<BaseString> checkModel(const ComputationParameters& parameters, const DiveParameters& dive);

    // One dive by hand: prepare it, run its levels, then the surface (depth 0, duration 0, no gas), which
    // finishes it. An instruction that cannot be carried out throws HalcyraException.
    enum class Start { AfterLastResult, Afresh }; // Afresh also drops the results
    void prepareDive(const NN<DiveParameters>& dive, Start start);
    void runInstruction(double depth, double duration, const PN<GasBlend>& gas, uint32_t index);
    // The dive in progress, or finished last; null after reset.
    PN<ComputedDive> getComputedDive() const { return computedDive_; }
    NN<GasManager> getGasManager() const {
        return gasManager_;
    } // throws UnexpectedNullException before a dive
    void addComputedDive(const PN<ComputedDive>& dive) { computedDives_->addObject(dive); }
    void reset(); // drops the results and the dive in progress

    // The ascent that a diver has ahead now.
    struct CurrentDeco {
        double timeToSurface = 0;
        double noDecompressionTime = 0; // 0 with stops; at most 100 min
        double firstStopDepth = 0;      // 0 without stops
        double firstStopTime = 0;
    };
    // For a dive in progress, from its tissues, which stay as they are. `firstStopDepth` anchors the gradient
    // factors: the deepest first stop seen in this dive, 0 before one.
    CurrentDeco computeCurrentDiveDeco(const NN<DiveParameters>& dive, const NN<Tissues>& tissues,
                                       const PN<GasBlend>& gas, double depth, bool isClosedCircuit,
                                       double firstStopDepth);
    // The stops of the latest such ascent, each {"depth", "time"}.
    const NN<BaseArray>& getDecoStops() const { return decoStops_; }
    // Every compartment in balance with air.
    static void resetTissuesAtSurface(const NN<Tissues>& tissues, double surfacePressure);

private:
    const Owned<ComputationParameters> parameters_;
    const Owned<ComputedDives> computedDives_ = makeObject<ComputedDives>();
    const Owned<RequiredGasComputer> requiredGasComputer_;
    Owned<BaseArray> decoStops_ = makeObject<BaseArray>();

    Owned<DiveParameters> dive_;
    Owned<GasManager> gasManager_;
    Owned<ComputedDive> computedDive_;
};
