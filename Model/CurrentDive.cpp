/*
 * Follows a dive while it is under way. An accepted reading loads the tissues from the previous
 * state to the new one, renews the stops if asked and the ceiling, and is kept as a sample. Where
 * readings are far apart or the depth jumps, bridgeGap() has to run before addSample() for the
 * same reading: it fills in a likely course up to an earlier moment, and addSample() loads the
 * rest. refresh() renews the results without time passing. An ambient pressure of zero marks a
 * dive that has no reading yet.
 */
#include "Model/CurrentDive.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/Dimension.h"
#include "Model/OxygenExposureComputer.h"

#include <algorithm>

namespace {
constexpr double deepest = 300;   // m; a broken sensor or an imported dive may claim any depth
constexpr double longestGap = 60; // s; when readings are further apart, some are missing
// Too short to load the tissues noticeably, but not zero, because loadTissues() divides by the
// duration.
constexpr double instant = 0.001; // s
} // namespace

CurrentDive::CurrentDive(double start, const PN<LoggedDive>& previousDive,
                         const NN<ComputationParameters>& computationParameters,
                         const NN<DiveParameters>& diveParameters, KeptSamples keptSamples)
    : computationParameters_(computationParameters), diveParameters_(diveParameters),
      saturation_(makeObject<SaturationComputer>(computationParameters)), keptSamples_(keptSamples),
      lastSampleTime_(start) {
    start_ = start;
    gradientFactors_ = computationParameters->getGradientFactors();
    water_ = diveParameters->getWater();
    mode_ = diveParameters->getDiveMode();
    if (previousDive) {
        // A start before the end of the previous dive counts as an interval of zero. The tissues
        // are copied because resting and loading change them, and the previous dive has to keep
        // its own.
        const double interval = std::max(0.0, start - previousDive->getEnd());
        cnsStart_ = OxygenExposureComputer::cnsAfterSurfaceInterval(previousDive->getCNSEnd(), interval);
        tissues_ = copyOf(*previousDive->getTissues());
        SaturationComputer::restTissues(tissues_, interval, previousDive->getSurfacePressure(),
                                        water_.surfacePressure);
    } else {
        DecompressionModel model = computationParameters->getDecompressionModel();
        if (!isZH16(model)) {
            DebugManager::log(LogLevel::Warning, "Dive computer: %S is not supported, ZH-L16C is used",
                              computationParameters->getDecompressionModelName());
            model = DecompressionModel::ZH16C;
        }
        PN<BaseString> name;
        tissues_ = ZH16::getTissuesForModel(model, name, computationParameters->getWaterVaporPressure());
        // The diver comes from the sea: at altitude the tissues hold more than the place would give them.
        SaturationComputer::resetTissuesAtSurface(tissues_, diveParameters->getPressureAtSeaLevel());
    }
    cnsEnd_ = cnsStart_;
}

void CurrentDive::setSetpoint(double setPoint) {
    // The same value goes to the dive and to the descent, bottom and decompression of the plan, so
    // that present breathing and the computed ascent agree. Results follow with the next reading
    // or refresh().
    diveParameters_->setSetPoint(setPoint);
    computationParameters_->setSetPointFirstDescent(setPoint);
    computationParameters_->setSetPointBottom(setPoint);
    computationParameters_->setSetPointDeco(setPoint);
}

void CurrentDive::setGradientFactors(double low, double high, bool isHeliumPenaltyDisabled) {
    computationParameters_->setGradientFactors(low, high);
    computationParameters_->setHeliumPenaltyDisabled(isHeliumPenaltyDisabled);
}

double CurrentDive::getNoDecoTime() const {
    // 99 min in s, so 6000 s are given as 5940 s.
    constexpr double longest = 5940;
    return noDecoTime_ < longest ? noDecoTime_ : longest; // also for NaN
}

// Readings

void CurrentDive::addSample(double depth, double ambientPressure, double time, double temperature,
                            Stops stops) {
    // Written so that a NaN time fails as well. Dropping repeated and older readings keeps the
    // duration in loadTissues() above zero.
    if (!(time > lastSampleTime_) || std::isnan(depth))
        return;
    // The load needs the breath and the gap mark from before this reading, so both are renewed
    // after it. computeStops() may move the first stop, on which the ceiling depends, and
    // therefore precedes updateCeiling().
    loadTissues(depth, ambientPressure, time);
    lastBreath_ = breath();
    isInGap_ = false;
    if (stops == Stops::Compute)
        computeStops();
    updateCeiling();
    if (keptSamples_ == KeptSamples::Latest)
        samples_->removeAllObjects();
    samples_->addObjectByMove(
        makeObject<DiveSample>(DiveSample::Reading{.gasName = currentGas_->getName(),
                                                   .time = time,
                                                   .ambientPressure = ambientPressure_,
                                                   .depth = depth_,
                                                   .temperature = temperature,
                                                   .mode = diveParameters_->getDiveMode(),
                                                   .setPoint = setPointOnLoop()}));
}

void CurrentDive::stayAt(double depth, double since) {
    // Whatever came before, the clock is set to the given time, and the change of depth is put
    // into the next millisecond.
    lastSampleTime_ = since;
    loadTissues(depth, absolutePressureAtDepth(depth, water_), since + instant);
    lastBreath_ = breath();
}

void CurrentDive::bridgeGap(double depth, double ambientPressure, double time) {
    constexpr double surface = 0.9;                                  // m
    constexpr double longest = 20 * 60;                              // s, for the stay and for the way up
    constexpr double fastestDescent = 20 / 60.0, ascent = 10 / 60.0; // m/s
    constexpr double slack = 1.1; // readings of who keeps to these speeds are never exact
    // A descent is placed at the start of the gap and an ascent at its end, which gives the longer
    // time at depth. 20 m deeper take 60 s, 20 m higher take 120 s. What remains up to the time of
    // the reading is left to addSample().
    const double gap = time - lastSampleTime_, change = std::min(depth, deepest) - depth_;
    if (!(ambientPressure_ > 0))
        return;
    isInGap_ = gap > longestGap;
    constexpr double longestSilence = 15 * 60, lastStops = 6.5; // s and m
    // After so long a silence that began near the surface, air may have been breathed.
    // loadTissues() uses it if it is leaner than the present gas, so a diver last seen on oxygen
    // at 6 m is not credited with oxygen throughout.
    if (gap > longestSilence && depth_ < lastStops)
        lastBreath_ = {GasBlend::air()};
    const bool isHigher = change < 0;
    // For how long he is on the way between the two depths; before it or after it he stays at the deeper one.
    double way = isHigher ? -change / ascent : change / fastestDescent;
    // 30 m up within 60 s would need 180 s, more than 1.1 * 60 = 66 s, so the change happens in
    // one moment. A plausible change between close readings needs no bridging, as addSample()
    // loads it as a straight line.
    if (way > slack * gap) // it may be the sensor that has jumped
        way = instant;
    else if (!isInGap_)
        return;
    const auto loadUntil = [&](double end, double toDepth, double toPressure) {
        if (end > lastSampleTime_ && end < time) // else the way is so short that it takes no time
            loadTissues(toDepth, toPressure, end);
    };
    if (!isHigher)
        return loadUntil(lastSampleTime_ + way, depth, ambientPressure);
    if (depth >= surface)
        return loadUntil(time - way, depth_, ambientPressure_);
    // Up to 20 min count at depth and up to 20 min for the ascent; the rest is time at the
    // surface. From 18 m with 3600 s missing, the way takes 108 s, but the stay ends after 1200 s
    // instead of 3492 s, and the ascent after 2400 s.
    const double stayEnd = std::min(time - way, lastSampleTime_ + longest);
    loadUntil(stayEnd, depth_, ambientPressure_);
    loadUntil(stayEnd + longest, depth, ambientPressure);
}

void CurrentDive::loadTissues(double depth, double ambientPressure, double time) {
    constexpr double highestPPO2 = 1.6;
    const double duration = time - lastSampleTime_;
    if (depth > deepest) {
        depth = deepest;
        ambientPressure = std::min(ambientPressure, absolutePressureAtDepth(deepest, water_));
    }
    const double highestPressure = std::max(ambientPressure, ambientPressure_);
    // In a gap it is unknown when the gas was changed, so the one with less oxygen counts for the
    // whole of it. Both are compared at the higher pressure of the two ends.
    const bool wasLeaner = isInGap_ && lastBreath_.gas &&
                           ppO2Of(lastBreath_, highestPressure) < ppO2Of(breath(), highestPressure);
    const Breath breathed = wasLeaner ? lastBreath_ : breath();
    // Before the first sample the diver counts as having been where it was taken.
    const bool isFirst = !(ambientPressure_ > 0);
    TissueGroup::loadAllTissuesOnTheWay(tissues_,
                                        {.ambientPressure = isFirst ? ambientPressure : ambientPressure_,
                                         .nitrogenFraction = breathed.gas->getNitrogenFraction(),
                                         .heliumFraction = breathed.gas->getHeliumFraction(),
                                         .duration = duration,
                                         .rate = isFirst ? 0 : (depth - depth_) / duration,
                                         .setPoint = breathed.setPoint},
                                        ambientPressure, depth - depth_,
                                        computationParameters_->isHeliumPenaltyDisabled());
    // The state moves on only after the load, which starts from the old depth and pressure. The
    // oxygen figures below need the new pressure.
    depth_ = depth;
    maxDepth_ = std::max(maxDepth_, depth);
    ambientPressure_ = ambientPressure;
    lastSampleTime_ = time;
    duration_ = time - start_;
    updateOxygenAndGradient();
    // In a gap the present gas counts for the oxygen, unless nobody could have breathed it there.
    cnsEnd_ += OxygenExposureComputer::cnsForExposure(
        ppO2_ > highestPPO2 ? ppO2Of(breathed, ambientPressure) : ppO2_, duration);
}

// Results

void CurrentDive::refresh() {
    if (!(ambientPressure_ > 0))
        return;
    updateOxygenAndGradient();
    // computeStops() may move the first stop. Putting it back before updateCeiling() keeps
    // repeated calls without a new reading from shifting the ceiling.
    const FirstStop firstStop = firstStop_;
    computeStops();
    firstStop_ = firstStop; // only readings change it
    updateCeiling();
}

void CurrentDive::updateOxygenAndGradient() {
    ppO2_ = ppO2Of(breath(), ambientPressure_);
    surfaceGF_ = 0;
    for (const auto& tissue : Tissues::items(tissues_))
        surfaceGF_ = std::max(surfaceGF_, tissue->getGradientFraction(water_.surfacePressure));
}

double CurrentDive::ppO2Of(const Breath& breath, double ambientPressure) {
    return OxygenExposureComputer::effectivePPO2(breath.gas->getPPO2AtPressure(ambientPressure),
                                                 breath.setPoint, pascalToAtmosphere(ambientPressure));
}

void CurrentDive::computeStops() {
    const bool isOnLoop = diveParameters_->getDiveMode() == DiveMode::ClosedCircuitRebreather;
    const auto computeFrom = [&](double anchor) {
        return saturation_->computeCurrentDiveDeco(diveParameters_, tissues_, currentGas_, depth_, isOnLoop,
                                                   anchor);
    };
    // The first stop is sought at the low gradient factor. From a little below it upwards the line counts
    // that is anchored there, and once the diver has come to it also deeper, or the ups and downs of a reef
    // would bring the stop back.
    constexpr double near = 1.5; // m
    if (firstStop_.depth > 0 && std::abs(depth_ - firstStop_.depth) <= near)
        firstStop_.isReached = true;
    // With a first stop at 21 m, its line counts from 22.5 m upwards. A diver at 25 m who has not
    // yet come near the stop gets a fresh search, which an anchor of 0 asks for.
    bool isOnLine = firstStop_.depth > 0 && (firstStop_.isReached || depth_ <= firstStop_.depth + near);
    SaturationComputer::CurrentDeco deco = computeFrom(isOnLine ? firstStop_.depth : 0);
    if (isOnLine && deco.firstStopDepth > firstStop_.depth) { // he needs a new first stop
        isOnLine = firstStop_.isReached = false;
        deco = computeFrom(0);
    }
    // The depth kept here does not shrink. If a fresh search finds 18 m after an earlier 21 m, the
    // plan is computed again with 21 m as its anchor. When no stop is left, the old depth stays
    // known.
    if (deco.firstStopDepth >= firstStop_.depth)
        firstStop_.depth = deco.firstStopDepth;
    else if (deco.firstStopDepth > 0 && !isOnLine)
        deco = computeFrom(firstStop_.depth);
    timeToSurface_ = deco.timeToSurface;
    noDecoTime_ = deco.noDecompressionTime;
    currentStop_ = {deco.firstStopDepth, deco.firstStopTime};
    stops_ = saturation_->getDecoStops();
}

void CurrentDive::updateCeiling() {
    const auto [low, high] = gradientFactors_;
    double gradientFactor = high;
    // The factor runs in a straight line from high at the surface to low at the first stop, and
    // stays at low below it. With 0.3 and 0.85, a first stop at 21 m and the diver at 10.5 m, it
    // is 0.85 - 0.55 / 2 = 0.575.
    if (firstStop_.depth > 0 && depth_ > 0)
        gradientFactor += std::min(depth_, firstStop_.depth) * (low - high) / firstStop_.depth;
    double pressure = 0;
    for (const auto& tissue : Tissues::items(tissues_))
        pressure = std::max(pressure, tissue->getCeiling(gradientFactor));
    ceiling_ = depthFromAbsolutePressure(pressure, water_);
}

// Storing

bool CurrentDive::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // The base class goes first, because the start, the end and the water are used below.
    if (!LoggedDive::loadFromDictionary(dictionary))
        return false;
    const auto number = [&](KeyRef key, double defaultValue, uint8_t dimension) {
        const double value = BaseDictionary::doubleForKey(dictionary, key, defaultValue, dimension);
        return std::isfinite(value) ? value : defaultValue;
    };
    firstStop_ = {std::clamp(number("gf_anchor", 0, Dimension::distance), 0.0, deepest),
                  BaseDictionary::boolForKey(dictionary, "is_anchor_reached")};
    depth_ = std::clamp(number("depth", 0, Dimension::distance), 0.0, deepest);
    lastSampleTime_ = number("last_sample", getEnd(), Dimension::time);
    // Zero makes the next reading count as the first. If there was one already, a stored pressure
    // that is missing or out of range is replaced by that of the depth.
    ambientPressure_ = 0;
    if (lastSampleTime_ > start_) {
        ambientPressure_ = number("ambient_pressure", 0, Dimension::pressure);
        if (!(ambientPressure_ > 0 && ambientPressure_ <= absolutePressureAtDepth(deepest, water_)))
            ambientPressure_ = absolutePressureAtDepth(depth_, water_);
    }
    const PN<BaseDictionary> breathed = BaseDictionary::dictionaryForKey(dictionary, "breathed");
    lastBreath_ = {GasBlend::fromFractions(BaseDictionary::numberForKey(breathed, "oxygen"),
                                           BaseDictionary::numberForKey(breathed, "helium")),
                   BaseDictionary::numberForKey(breathed, "setpoint", 0)};
    // The ceiling is derived again from the tissues, the depth and the first stop, so these have
    // to be restored before.
    updateCeiling();
    return true;
}

NN<BaseDictionary> CurrentDive::saveToDictionary() const {
    const NN<BaseDictionary> result = LoggedDive::saveToDictionary();
    result->setObjectsForKeys({{"gf_anchor", firstStop_.depth},
                               {"is_anchor_reached", firstStop_.isReached},
                               {"depth", depth_},
                               {"ambient_pressure", ambientPressure_},
                               {"last_sample", lastSampleTime_}});
    // Without a noted gas the entry is left out.
    if (lastBreath_.gas)
        result->setObjectForKey(
            BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", lastBreath_.gas->getOxygenFraction()},
                                                         {"helium", lastBreath_.gas->getHeliumFraction()},
                                                         {"setpoint", lastBreath_.setPoint}}),
            "breathed");
    return result;
}
