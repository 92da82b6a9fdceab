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
    // Computes one more dive in the same way, after the last result. It doesn't join the results, so that
    // others can be tried in its place.
    NN<ComputedDive> computeDive(const NN<DiveParameters>& dive);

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

    // The ascent that a diver has ahead now.
    struct CurrentDeco {
        double timeToSurface = 0;
        double noDecompressionTime = 0; // 0 with stops; at most 100 min
        double firstStopDepth = 0;      // 0 without stops
        double firstStopTime = 0;
    };
    // For a dive in progress, from its tissues, which stay as they are. `firstStopDepth` anchors the gradient
    // factors: the deepest first stop seen in this dive, 0 before one. On closed circuit the gas is the
    // diluent, and the dive's own setpoint is held up to the surface.
    CurrentDeco computeCurrentDiveDeco(const NN<DiveParameters>& dive, const NN<Tissues>& tissues,
                                       const NN<GasBlend>& gas, double depth, bool isClosedCircuit,
                                       double firstStopDepth);
    // The stops of the latest such ascent, each {"depth", "time"}.
    const NN<BaseArray>& getDecoStops() const { return decoStops_; }
    // Every compartment in balance with air.
    static void resetTissuesAtSurface(const NN<Tissues>& tissues, double surfacePressure);
    // The interval between two dives, on air; the pressures are those at their surfaces. Between two dives in
    // a mountain lake the diver may have been at the sea, but not in the first hours.
    static void restTissues(const NN<Tissues>& tissues, double interval, double previousSurfacePressure,
                            double surfacePressure);

private:
    // Which setpoint a rebreather holds.
    enum class SetPointPhase : uint8_t { FirstDescent, Bottom, Decompression };
    struct Stop {
        double depth = 0; // 0 when none is needed
        double duration = 0;
    };

    // Instructions and phases: SaturationComputer.cpp
    void reset(); // drops the results and the dive in progress
    // Throws HalcyraException when the model doesn't allow the prepared dive, or when the dive before it was
    // not computed: nobody knows what that one has left in the tissues.
    void checkPreparedDive() const;
    void runInstructions();
    void runPlannedInstruction(const DiveInstruction& instruction, uint32_t index);
    void bailOut();
    // Answers the seconds spent. Above `maximumPPO2` no gas is taken that is not rich in oxygen.
    double travelTo(double depth, double maximumPPO2, uint32_t index);
    std::vector<GasManager::Leg> legsTo(double depth, double maximumPPO2) const;
    // Throws HalcyraException without a gas.
    void breathe(const PN<GasBlend>& gas, double endDepth, double duration, uint32_t index);
    [[noreturn]] void refuseWay(const NN<BaseString>& reason, double endDepth, double duration,
                                uint32_t index) const;
    void addPhase(PhaseType type, double endDepth, double duration); // on the current gas
    void loadTissuesOnTheWay(double endDepth, double duration, double rate);
    void loadTissues(const NN<Tissues>& tissues, const GasBlend& gas, double depth, double duration,
                     double rate) const;
    TissueLoad loadAt(double depth, const GasBlend& gas, double duration, double rate) const;
    double setPoint() const; // 0 on open circuit
    PN<GasBlend> diluent() const;
    double pressureAt(double depth) const;
    bool isUsable(const GasBlend& gas, double depth, double maximumPPO2) const;
    // Also on less oxygen than a gas needs to be chosen.
    bool keepsDiverAwake(const GasBlend& gas, double depth, double maximumPPO2) const;
    PN<GasBlend> bestGasAt(double depth, double maximumPPO2) const; // the richest usable one
    // What a first level that names no gas is planned with; null when it can't be breathed there.
    PN<GasBlend> gasForFirstLevel(double depth) const;
    PN<GasBlend> gasToWorkOn() const; // the current gas, unless another is within the limits in its place
    void startAt(double depth, const PN<GasBlend>& gas, double firstStopDepth);
    double noDecompressionTime(const NN<Tissues>& tissues, const GasBlend& gas, double depth,
                               double setPointOnLoop) const;

    // Stops: SaturationComputerStops.cpp
    void ascendWithStops(double targetDepth, uint32_t index);
    Stop findNextStop(const NN<Tissues>& tissues, double rate);
    double ceilingStopDepth(const NN<Tissues>& tissues, double rate) const;
    double searchStopDepth(const NN<Tissues>& tissues, double rate) const;
    double stopDuration(const NN<Tissues>& tissues, double stopDepth, double rate) const;
    double timeUpTo(double depth, double rate) const; // 0 when it is below
    // As the ascent to a depth leaves them, on the current gas.
    NN<Tissues> tissuesOnArrival(const NN<Tissues>& tissues, double depth, double rate) const;
    double timeToLeave(const NN<Tissues>& arrival, const GasBlend& gas, double stopDepth) const;
    double stopDepthAtOrBelow(double depth) const;
    double nextStopDepthAbove(double depth) const;
    ComputationParameters::GradientFactors gradientFactors() const;
    double gradientFactorAtDepth(double depth) const;
    double clampedGradientFactorAtDepth(double depth) const; // the low one below the first stop
    double deepestCeiling(const NN<Tissues>& tissues, double gradientFactor) const;
    PN<GasBlend> gasAtStop(double depth) const;  // to breathe; null when none can be
    PN<GasBlend> gasForStop(double depth) const; // to time the stop with

    const Owned<ComputationParameters> parameters_;
    const Owned<ComputedDives> computedDives_ = makeObject<ComputedDives>();
    const Owned<RequiredGasComputer> requiredGasComputer_;
    Owned<BaseArray> decoStops_ = makeObject<BaseArray>();

    // The dive in progress
    Owned<DiveParameters> dive_;
    Owned<GasManager> gasManager_;
    Owned<ComputedDive> computedDive_;
    WaterColumn water_{};
    BreathingMode breathingMode_ = BreathingMode::OpenCircuit;
    SetPointPhase setPointPhase_ = SetPointPhase::FirstDescent;
    Owned<GasBlend> currentGas_; // the diluent on closed circuit
    Owned<GasBlend> imposedGas_; // named by the instruction being carried out
    double currentDepth_ = 0;
    double runtime_ = 0;
    double lastStopDepth_ = 0;  // 0 when no stop was made since the last level
    double firstStopDepth_ = 0; // of the current ascent, 0 until it is found
    double lastStopEndTime_ = 0;
    bool isLive_ = false; // the diver may be above the ceiling, and is then shown a deeper stop
};
