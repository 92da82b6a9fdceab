#include "Model/SaturationComputer.h"

#include <algorithm>

// How an ascent is broken into decompression stops. Stops lie on multiples of the stop step, none shallower
// than the last stop depth of the parameters.

namespace {
constexpr double longestStop = 108000; // s; a stop that takes as long never ends

// The first compartment that may not go to the pressure.
PN<TissueGroup> firstTissueOverLimit(const NN<Tissues>& tissues, double ambientPressure,
                                     double gradientFactor) {
    for (const auto& tissue : Tissues::items(tissues))
        if (tissue->isOverLimit(ambientPressure, gradientFactor))
            return tissue;
    return nullptr;
}

// The compartments of both are those of one model.
void copyTissueLoadings(const NN<Tissues>& destination, const NN<Tissues>& source) {
    const auto copies = Tissues::items(destination);
    auto copy = copies.begin();
    for (const auto& tissue : Tissues::items(source)) {
        (*copy)->setN2Loading(tissue->getN2Loading());
        (*copy)->setHeLoading(tissue->getHeLoading());
        ++copy;
    }
}

// The seconds that are missing to a whole minute.
double toWholeMinute(double time) {
    const double seconds = std::round(std::fmod(time, 60));
    return seconds > 0 ? 60 - seconds : 0;
}
} // namespace

// Gradient factors

ComputationParameters::GradientFactors SaturationComputer::gradientFactors() const {
    const auto [low, high] = parameters_->getGradientFactors();
    return {std::min(low, high), high}; // stored parameters may hold them the wrong way round
}

double SaturationComputer::gradientFactorAtDepth(double depth) const {
    constexpr double shallowestAnchor = 3; // m
    const auto [low, high] = gradientFactors();
    return high - (high - low) * depth / std::max(shallowestAnchor, firstStopDepth_);
}

double SaturationComputer::clampedGradientFactorAtDepth(double depth) const {
    const double low = gradientFactors().low;
    return firstStopDepth_ > 0 ? std::max(low, gradientFactorAtDepth(depth)) : low;
}

double SaturationComputer::deepestCeiling(const NN<Tissues>& tissues, double gradientFactor) const {
    double pressure = water_.surfacePressure;
    for (const auto& tissue : Tissues::items(tissues))
        pressure = std::max(pressure, tissue->getCeiling(gradientFactor));
    return depthFromAbsolutePressure(pressure, water_);
}

// The way up

void SaturationComputer::ascendWithStops(double targetDepth, uint32_t index) {
    const ComputationParameters::Rates rates = parameters_->getRates();
    const ComputationParameters::PPO2Limits maximumPPO2 = parameters_->getMaxPPO2();
    for (;;) {
        const bool hasStopped = lastStopDepth_ > 0;
        double rate = rates.ascent;
        if (hasStopped) {
            setPointPhase_ = SetPointPhase::Decompression;
            rate = currentDepth_ > parameters_->getStopDepths().last ? rates.ascentBetweenStops
                                                                     : rates.ascentToSurface;
        }
        Stop stop = findNextStop(computedDive_->getTissuesEndOfDive(), rate);
        if (targetDepth > stop.depth - stopSlack) { // the stop lies on the level, or above it
            if (targetDepth > stop.depth + stopSlack)
                firstStopDepth_ = 0;
            stop.depth = targetDepth;
        }
        travelTo(stop.depth, hasStopped ? maximumPPO2.deco : maximumPPO2.work, index);
        if (!(stop.depth > targetDepth))
            return;
        if (stop.duration >= longestStop && !isLive_) // a diver in the water is shown it all the same
            refuseWay("STOP_WITHOUT_END"_S, stop.depth, stop.duration, index);
        breathe(gasAtStop(stop.depth), stop.depth, stop.duration, index);
        addPhase(PhaseType::DecoStop, stop.depth, stop.duration + toWholeMinute(stop.duration + runtime_));
        const PN<Phase> phase = Phases::lastObject(computedDive_->getPhases());
        phase->setLastStopTime(lastStopEndTime_);
        lastStopEndTime_ = phase->getEndTime();
    }
}

double SaturationComputer::stopDepthAtOrBelow(double depth) const {
    const auto [last, step] = parameters_->getStopDepths();
    return depth > last ? roundStopDepth(depth, StopRounding::StepAtOrBelow, step, last) : last;
}

double SaturationComputer::nextStopDepthAbove(double depth) const {
    const auto [last, step] = parameters_->getStopDepths();
    if (!(depth > last))
        return 0;
    const double next = roundStopDepth(depth, StopRounding::StepAbove, step, 0);
    return next > 0 ? std::max(next, last) : 0;
}

SaturationComputer::Stop SaturationComputer::findNextStop(const NN<Tissues>& tissues, double rate) {
    if (!(currentDepth_ > 0))
        return {};
    double depth;
    if (!isZH16(parameters_->getDecompressionModel()))
        depth = searchStopDepth(tissues, rate);
    else if (firstStopDepth_ == 0)
        depth = ceilingStopDepth(tissues, rate);
    else if (lastStopDepth_ > parameters_->getStopDepths().last)
        depth = nextStopDepthAbove(lastStopDepth_); // no step is left out after the first stop
    else
        depth = searchStopDepth(tissues, rate);
    if (!isLive_)
        depth = std::min(depth, currentDepth_); // a plan never sends the diver down for a stop
    if (firstStopDepth_ == 0)
        firstStopDepth_ = depth;
    if (depth == 0)
        return {};
    return {depth, stopDuration(tissues, depth, rate)};
}

double SaturationComputer::ceilingStopDepth(const NN<Tissues>& tissues, double rate) const {
    constexpr double shallow = 3; // m; what ends above it is decided by the factor that counts at the surface
    const auto [low, high] = gradientFactors();
    const auto stopFor = [&](double ceiling) { return ceiling > 0 ? stopDepthAtOrBelow(ceiling) : 0; };
    double ceiling = deepestCeiling(tissues, low);
    if (ceiling <= shallow)
        ceiling = deepestCeiling(tissues, high);
    double depth = stopFor(ceiling);
    // After a few minutes at great depth the tissues go on loading on the way up, and may need a deeper stop.
    for (;;) {
        const double deeper = stopFor(deepestCeiling(tissuesOnArrival(tissues, depth, rate), high));
        if (!(deeper > depth))
            return depth;
        depth = deeper;
    }
}

// The deepest stop that the diver can't leave at once for the next one; 0 when there is none.
double SaturationComputer::searchStopDepth(const NN<Tissues>& tissues, double rate) const {
    double depth;
    if (lastStopDepth_ == currentDepth_) { // and that stop was long enough
        depth = nextStopDepthAbove(currentDepth_);
    } else {
        double deepest = currentDepth_;
        if (isLive_) // a diver who has missed stops is above the ceiling
            deepest = std::max(deepest, deepestCeiling(tissues, clampedGradientFactorAtDepth(currentDepth_)));
        depth = stopDepthAtOrBelow(deepest);
    }
    while (depth > 0) {
        const double next = nextStopDepthAbove(depth);
        if (firstTissueOverLimit(tissuesOnArrival(tissues, depth, rate), pressureAt(next),
                                 clampedGradientFactorAtDepth(next)))
            return depth;
        depth = next;
    }
    return 0;
}

double SaturationComputer::timeUpTo(double depth, double rate) const {
    return std::max(0.0, currentDepth_ - depth) / std::abs(rate);
}

NN<Tissues> SaturationComputer::tissuesOnArrival(const NN<Tissues>& tissues, double depth,
                                                 double rate) const {
    const NN<Tissues> arrival = copyOf(*tissues);
    loadTissues(arrival, *currentGas_, currentDepth_, timeUpTo(depth, rate), rate);
    return arrival;
}

// Durations

double SaturationComputer::stopDuration(const NN<Tissues>& tissues, double stopDepth, double rate) const {
    constexpr double shortest = 60;
    double duration =
        timeToLeave(tissuesOnArrival(tissues, stopDepth, rate), *gasForStop(stopDepth), stopDepth);
    if (stopDepth == firstStopDepth_) {
        // Ends on a whole minute of the dive, unless it is only a second past one.
        const double missing =
            toWholeMinute(timeUpTo(stopDepth, parameters_->getRates().ascent) + runtime_ + duration);
        duration += missing < 59 ? missing : 0;
    }
    return duration < 1 ? shortest : duration;
}

double SaturationComputer::timeToLeave(const NN<Tissues>& arrival, const GasBlend& gas,
                                       double stopDepth) const {
    constexpr double precision = 0.5, minute = 60;
    const double next = nextStopDepthAbove(stopDepth);
    const double nextPressure = pressureAt(next), gradientFactor = clampedGradientFactorAtDepth(next);
    const NN<Tissues> work = copyOf(*arrival);
    const auto isOverLimitAfter = [&](double time) {
        copyTissueLoadings(work, arrival);
        loadTissues(work, gas, stopDepth, time, 0);
        return static_cast<bool>(firstTissueOverLimit(work, nextPressure, gradientFactor));
    };
    double tooShort = 0, enough = longestStop;
    while (enough - tooShort > precision) {
        const double time = (tooShort + enough) / 2;
        (isOverLimitAfter(time) ? tooShort : enough) = time;
    }
    if (enough < longestStop)
        return enough < 1 ? 0 : std::ceil(tooShort);
    // A long stop may load the slow compartments over the limit again: the way is free only for some time.
    for (double time = minute; time < longestStop; time += minute)
        if (!isOverLimitAfter(time))
            return time;
    return longestStop;
}

// Gases. Both choices give the richest usable gas of an ordinary list. The one to time a stop with also
// rounds pressures to 0.1 atm, and so may take a leaner gas and a longer stop, never a richer gas than the
// diver gets.

PN<GasBlend> SaturationComputer::gasAtStop(double depth) const {
    if (breathingMode_ == BreathingMode::ClosedCircuit)
        return diluent();
    const double maximumPPO2 = parameters_->getMaxPPO2().deco;
    if (imposedGas_ && isUsable(*imposedGas_, depth, maximumPPO2))
        return imposedGas_;
    const PN<GasBlend> best = bestGasAt(depth, maximumPPO2);
    return isLive_ || (best && keepsDiverAwake(*best, depth, maximumPPO2)) ? best : nullptr;
}

PN<GasBlend> SaturationComputer::gasForStop(double depth) const {
    const double maximumPPO2 = parameters_->getMaxPPO2().deco;
    if (breathingMode_ == BreathingMode::ClosedCircuit)
        return diluent();
    if (imposedGas_ && isUsable(*imposedGas_, depth, maximumPPO2))
        return imposedGas_;
    const auto tenths = [](double pressure) { return std::round(pascalToAtmosphere(pressure) * 10); };
    for (const auto& gas : GasBlends::items(dive_->getGasBlendsAvailable()))
        if (isUsable(*gas, depth, maximumPPO2) &&
            tenths(gas->getPressureForPPO2(maximumPPO2)) >= tenths(pressureAt(depth)))
            return gas;
    return bestGasAt(depth, maximumPPO2);
}
