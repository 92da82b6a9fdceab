/*
 * Samples a computed dive plan for drawing. planChartData walks the phases in order and hands each
 * to ChartSamples, which loads a copy of the phase's tissues step by step and records depth,
 * ceilings and tissue tension after each step. The depth of the first decompression stop has to be
 * known before sampling begins, because the planned ceiling uses it to choose between the low and
 * the high gradient factor. The sample arrays, the phases and a few summary values then go into
 * one dictionary.
 */
#include "Planning/DivePlanChart.h"

namespace {
constexpr double sampleInterval = 30; // s

const char* phaseTypeName(PhaseType type) {
    switch (type) {
    case PhaseType::Descent:
        return "Decent"; // as hosts know it
    case PhaseType::Ascent:
        return "Ascent";
    case PhaseType::DecoStop:
        return "DecoStop";
    case PhaseType::SafetyStop:
        return "SafetyStop";
    case PhaseType::Level:
        break;
    }
    // Level leaves the switch to end up here. With no default case, a compiler can warn when a new
    // phase type has no name yet.
    return "Level";
}

// The samples of one plan, taken while its tissues are loaded anew.
class ChartSamples {
public:
    ChartSamples(const ComputationParameters& parameters, WaterType water, double firstStopDepth)
        : parameters_(parameters), water_(water), firstStopDepth_(firstStopDepth) {}

    void addPhase(const Phase& phase);
    const Owned<BaseArray>& times() const { return times_; }
    const Owned<BaseArray>& depths() const { return depths_; }
    const Owned<BaseArray>& ceilingsAtFullGradient() const { return ceilingsAtFullGradient_; }
    const Owned<BaseArray>& ceilings() const { return ceilings_; }
    const Owned<BaseArray>& tissueDepths() const { return tissueDepths_; }

private:
    void addSample(double time, double depth, const NN<Tissues>& tissues, double surfacePressure);
    double ceilingDepth(const NN<Tissues>& tissues, double gradientFactor, double surfacePressure) const;
    double plannedCeiling(const NN<Tissues>& tissues, double surfacePressure) const;

    // Held by reference, so the parameters must outlive the samples.
    const ComputationParameters& parameters_;
    const WaterType water_;
    const double firstStopDepth_;
    // The five arrays grow together in addSample; the same index means the same moment in each of
    // them.
    const Owned<BaseArray> times_ = makeObject<BaseArray>();
    const Owned<BaseArray> depths_ = makeObject<BaseArray>();
    const Owned<BaseArray> ceilingsAtFullGradient_ = makeObject<BaseArray>();
    const Owned<BaseArray> ceilings_ = makeObject<BaseArray>();
    const Owned<BaseArray> tissueDepths_ = makeObject<BaseArray>();
};

// Phases must be added in the order they are dived, since a phase's start is not sampled again
// after the first one. The pool releases the temporaries of each phase before the next.
void ChartSamples::addPhase(const Phase& phase) {
    BaseAutoreleasePool pool;
    const double duration = phase.getDuration();
    const double surfacePressure = phase.getSurfacePressure();
    // Loading changes the tissues in place, so a deep copy keeps those of the plan as they are.
    // Taking them afresh from each phase also keeps small differences in the sampling from adding
    // up over the dive.
    const auto tissues = makeObject<Tissues>(CopyMode::Deep, *phase.getTissues());
    // Only the first phase adds its starting point. Later ones begin where the previous one ended,
    // and that point is already there.
    if (!BaseArray::count(times_))
        addSample(phase.getStartTime(), phase.getStartDepth(), tissues, surfacePressure);
    // Zero, negative or NaN durations end here, before the divisions below. A first phase of no
    // length still leaves its starting sample.
    if (!(duration > 0))
        return;

    // Rounding up keeps each step at 30 s or less and puts the last sample exactly on the end of
    // the phase: 70 s gives 3 steps of about 23.3 s.
    const double steps = std::ceil(duration / sampleInterval);
    const double stepTime = duration / steps;
    const double depthChange = phase.getEndDepth() - phase.getStartDepth();
    // In m/s, positive on the way down and negative on the way up.
    const double rate = depthChange / duration;
    const double setPoint = phase.getCCRSetPoint();
    const GasBlend& gas = *phase.getGasBlend();
    for (double step = 0; step < steps; ++step) {
        // Both depths are worked out from the start of the phase rather than summed up, so no
        // rounding error builds up. From 0 to 30 m in 3 steps, the steps run 0 to 10, 10 to 20 and
        // 20 to 30 m.
        const double startDepth = phase.getStartDepth() + step / steps * depthChange;
        const double endDepth = phase.getStartDepth() + (step + 1) / steps * depthChange;
        // A constant setpoint has no constant rate of inert gas, so the middle stands for the step.
        const bool usesMiddle = setPoint > 0 && rate != 0;
        TissueGroup::loadAllTissues(
            tissues,
            {.ambientPressure = absolutePressureAtDepth(usesMiddle ? (startDepth + endDepth) / 2 : startDepth,
                                                        {water_, surfacePressure}),
             .nitrogenFraction = gas.getNitrogenFraction(),
             .heliumFraction = gas.getHeliumFraction(),
             .duration = stepTime,
             .rate = usesMiddle ? 0 : rate,
             .setPoint = setPoint},
            parameters_.isHeliumPenaltyDisabled());
        addSample(phase.getStartTime() + (step + 1) * stepTime, endDepth, tissues, surfacePressure);
    }
}

void ChartSamples::addSample(double time, double depth, const NN<Tissues>& tissues, double surfacePressure) {
    // The leading tissue is the one with the highest sum of nitrogen and helium. Its tension is
    // charted as the depth where the ambient pressure would equal it, so it can share an axis with
    // the dive's depth.
    double highestTension = 0;
    for (const auto& tissue : Tissues::items(tissues))
        highestTension = std::max(highestTension, tissue->getN2Loading() + tissue->getHeLoading());
    times_->addObject(time);
    depths_->addObject(depth);
    ceilingsAtFullGradient_->addObject(ceilingDepth(tissues, 1, surfacePressure));
    ceilings_->addObject(plannedCeiling(tissues, surfacePressure));
    tissueDepths_->addObject(depthFromAbsolutePressure(highestTension, {water_, surfacePressure}));
}

double ChartSamples::ceilingDepth(const NN<Tissues>& tissues, double gradientFactor,
                                  double surfacePressure) const {
    // Starting from the surface pressure keeps the ceiling from ever lying above the surface.
    // Among the tissues the deepest ceiling counts.
    double pressure = surfacePressure;
    for (const auto& tissue : Tissues::items(tissues))
        pressure = std::max(pressure, tissue->getCeiling(gradientFactor));
    return depthFromAbsolutePressure(pressure, {water_, surfacePressure});
}

// The gradient factor depends on the ceiling and the ceiling on the factor; a few rounds settle both.
double ChartSamples::plannedCeiling(const NN<Tissues>& tissues, double surfacePressure) const {
    const auto [low, high] = parameters_.getGradientFactors();
    // Without a decompression stop there is no depth to interpolate from, so the high factor
    // applies throughout.
    if (!(firstStopDepth_ > 0))
        return ceilingDepth(tissues, high, surfacePressure);
    double factor = low;
    double ceiling = 0;
    for (int round = 0; round < 6; ++round) {
        ceiling = ceilingDepth(tissues, factor, surfacePressure);
        // The low factor holds at the first stop and deeper, the high one at the surface, with a
        // straight line between. With factors of 0.3 and 0.8, a first stop at 12 m and a ceiling
        // of 6 m, the next round uses 0.8 - 0.5 * 6 / 12 = 0.55.
        factor = ceiling >= firstStopDepth_ ? low : high + (low - high) * ceiling / firstStopDepth_;
    }
    return ceiling;
}
} // namespace

NN<BaseDictionary> planChartData(const ComputedDive& plan, const ComputationParameters& parameters,
                                 WaterType water) {
    const PN<Phase> firstStop = Phases::objectAtIndex(plan.getPhasesOfType(PhaseType::DecoStop), 0);
    // 0 stands for a plan without decompression stops, both for plannedCeiling and in the answer.
    const double firstStopDepth = firstStop ? firstStop->getStartDepth() : 0;
    ChartSamples samples(parameters, water, firstStopDepth);
    const auto phases = makeObject<BaseArray>();
    double maximumDepth = 0;
    double duration = 0;
    for (const auto& phase : Phases::items(plan.getPhases())) {
        samples.addPhase(*phase);
        maximumDepth = std::max({maximumDepth, phase->getStartDepth(), phase->getEndDepth()});
        // The last phase to pass through sets the duration; a plan without phases keeps 0.
        duration = phase->getEndTime();
        phases->addObject(
            BaseDictionary::dictionaryWithKeysAndValues({{"type", phaseTypeName(phase->getType())},
                                                         {"start", phase->getStartTime()},
                                                         {"end", phase->getEndTime()},
                                                         {"start_depth", phase->getStartDepth()},
                                                         {"end_depth", phase->getEndDepth()},
                                                         {"gas", phase->getGasBlend()->getName()}}));
    }
    // Both factors are answered whatever the model; "gradient_factors" tells the host whether it
    // is a ZH16 one.
    const auto [low, high] = parameters.getGradientFactors();
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"t", samples.times()},
        {"depth", samples.depths()},
        {"ceiling_gf100", samples.ceilingsAtFullGradient()},
        {"ceiling_gf", samples.ceilings()},
        {"tissue", samples.tissueDepths()},
        {"phases", phases},
        {"gf_low", low},
        {"gf_high", high},
        {"first_stop_depth", firstStopDepth},
        {"max_depth", maximumDepth},
        {"duration", duration},
        {"gradient_factors", isZH16(parameters.getDecompressionModel())},
    });
}
