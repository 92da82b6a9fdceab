/*
 * Keeps the data of one dive segment, derives gas figures from it, checks it against limits and
 * stores it. The segment, the setpoint and the water type are shared by nearly all calculations:
 * setGasBlend computes its figures from them once, whereas the checks read them anew on each call.
 * getWarnings runs the checks that need only the phase itself, and checkIsobaricCounterDiffusion
 * adds those that need the previous gas. The latter may also simulate the compartments, so tissues
 * and gradient factors have to be set before it. Findings are reported through addIssue.
 */
#include "Model/Phase.h"

#include <algorithm>

namespace {
constexpr double minutesPerSecond = 1 / 60.0;
}

Phase::Phase(const Segment& segment) : segment_(segment) {}

NN<GasBlend> Phase::getConsumedGas() const {
    // Bailout counts as open circuit here and uses the blend itself.
    if (segment_.mode == BreathingMode::ClosedCircuit)
        return makeObject<GasBlend>(1.0, 0.0);
    return getGasBlend();
}

// The higher of the two on closed circuit: a setpoint of 1.3 wins over a diluent that reaches 0.9,
// but not over one that reaches 1.5. In other modes the setpoint is ignored.
double Phase::getMaxPPO2() const {
    return segment_.mode == BreathingMode::ClosedCircuit && setPoint_ > segment_.maximumPPO2
               ? setPoint_
               : segment_.maximumPPO2;
}

// Taken at the shallower end, where the ambient pressure and with it the ppO2 is lowest.
double Phase::getMinPPO2() const {
    return getGasBlend()->getPPO2AtPressure(
        absolutePressureAtDepth(std::min(segment_.startDepth, segment_.endDepth), water()));
}

double Phase::getMaxDepth() const {
    return std::max(segment_.startDepth, segment_.endDepth);
}

double Phase::getStopDurationIncludingAscent() const {
    if (segment_.type != PhaseType::DecoStop)
        return 0;
    // A last stop time of 0 means none was set. A stop that starts at 1200 s and lasts 60 s gives
    // 60, but with a last stop time of 1140 s it gives 1260 - 1140 = 120.
    return lastStopTime_ > 0 ? getEndTime() - lastStopTime_ : segment_.duration;
}

double Phase::getGasVolumeAtRate(double rate, WaterType water) const {
    // Pressure grows evenly with depth, so at a steady speed the mean depth stands for the whole
    // way. At a mean of 3 atm, 60 s at 0.3 l/s use 54 l.
    const double meanDepth = (segment_.startDepth + segment_.endDepth) * 0.5;
    return segment_.duration * absolutePressureAtmAtDepth(meanDepth, {water, segment_.surfacePressure}) *
           rate;
}

void Phase::setGasBlend(const NN<GasBlend>& gas, WaterType waterType) {
    // Stored first, because water() reads it in the calculations below. Their results are kept and
    // do not follow later changes of setpoint or water type; the gas has to be set again for that.
    waterType_ = waterType;
    gasAndVolume_->setGasBlend(gas);
    const double depth = getMaxDepth();
    segment_.maximumPPO2 = gas->getPPO2AtPressure(absolutePressureAtDepth(depth, water()));
    equivalentAirDepth_ = gas->getEquivalentAirDepth(depth, water(), setPoint_);
    equivalentNarcoticDepth_ = gas->getEquivalentNarcoticDepth(depth, water(), setPoint_);
}

void Phase::setGradientFactors(double atStart, double atEnd) {
    gradientFactorAtStart_ = atStart;
    gradientFactorAtEnd_ = atEnd;
}

void Phase::setOxygenExposure(double cns, double otu) {
    cns_ = cns;
    otu_ = otu;
}

void Phase::setTissues(const NN<Tissues>& tissues) {
    // Only the array is the phase's own, so code that loads compartments must work on a copy, as
    // checkTissuesOverLimit does.
    tissues_->setArray(tissues);
}

// Warnings

void Phase::getWarnings() {
    // Binds a depth and a place, and returns a function that runs whichever check it is given
    // there. This lets the loops below go through the checks as member pointers.
    const auto check = [&](double depth, IssuePlace place) {
        return [=, this](void (Phase::*test)(double, IssuePlace)) { (this->*test)(depth, place); };
    };
    const double start = segment_.startDepth, end = segment_.endDepth;
    if (end > start) {
        for (const auto test : {&Phase::checkPPO2, &Phase::checkEND}) {
            check(start, IssuePlace::StartOfDescent)(test);
            check(end, IssuePlace::EndOfDescent)(test);
        }
        // Density rises with pressure, so on a descent or an ascent only the deeper end needs this
        // check.
        checkGasDensity(end, IssuePlace::EndOfDescent);
    } else if (end < start) {
        for (const auto test : {&Phase::checkPPO2, &Phase::checkEND}) {
            check(start, IssuePlace::StartOfAscent)(test);
            check(end, IssuePlace::EndOfAscent)(test);
        }
        checkGasDensity(start, IssuePlace::StartOfAscent);
    } else {
        for (const auto test : {&Phase::checkPPO2, &Phase::checkEND, &Phase::checkGasDensity})
            check(start, IssuePlace::DuringLevel)(test);
    }
}

void Phase::checkPPO2(double depth, IssuePlace place) {
    // The first literal is the next double above 1.65, so a ppO2 of 1.65 that rounding pushed up
    // by one last digit still passes.
    constexpr double criticallyHigh = 1.6500000000000001, critical = 0.16, low = 0.18, high = 1.45;
    constexpr double slack = 0.01; // m, since hosts may round 70 ft to 21.34 m
    const double pressure = absolutePressureAtDepth(depth, water());
    const GasBlend& gas = *getGasBlend();
    const double ppo2 = gas.getPPO2AtPressure(pressure);
    const auto warn = [&](ValidationSeverity severity, IssueCode code, double value) {
        addIssue({.severity = severity,
                  .code = code,
                  .value = BaseString::stringWithFormat("(%.2f)", value),
                  .place = place});
    };
    // Applies in every mode and ends the check, so no milder finding is added for the same depth.
    // On closed circuit the value is that of the diluent.
    if (ppo2 > criticallyHigh)
        return warn(ValidationSeverity::Error, IssueCode::PPO2CriticallyHigh, ppo2);

    if (segment_.mode == BreathingMode::ClosedCircuit) {
        constexpr double shallow = 10 * foot;
        // Pure oxygen at this pressure gives the most that the loop can reach. A setpoint of 1.3
        // can't be held at an ambient pressure of 1.1 atm, for example.
        const double highestPPO2 = makeObject<GasBlend>(1.0, 0.0)->getPPO2AtPressure(pressure);
        if (setPoint_ < ppo2) {
            // A phase that begins at the surface gets no such warning.
            if (segment_.startDepth > 0)
                warn(ValidationSeverity::Warning, IssueCode::DiluentPPO2AboveSetPoint, ppo2);
        } else if (setPoint_ > highestPPO2 && getMaxDepth() > shallow + slack) {
            warn(ValidationSeverity::Info, IssueCode::PPO2BelowSetPoint, highestPPO2);
        }
        // The limits below are for breathing the gas directly, so closed circuit stops here, while
        // bailout goes on.
        return;
    }
    // More oxygen is accepted while decompressing, and on a rich gas at the depths where it is used for that.
    const double deepestRichStop = getUnitsMode() == UnitsMode::Imperial ? 70 * foot : 21;
    // With 50% oxygen at 21 m the ppO2 is about 1.55, above the usual 1.45, yet it is accepted.
    // The slack keeps 21.34 m within 70 ft, which is 21.336 m.
    const bool isRelaxed = segment_.isInDecompressionZone ||
                           (gas.getOxygenFraction() >= 0.5 && depth <= deepestRichStop + slack);
    // The order matters, as the first match wins. A lean gas at 0.17 is an error from 3 m down but
    // only a warning above that, and at 0.15 it is an error at any depth. At 0.178 and less than 3
    // m neither of the low limits applies.
    if (gas.isLean() && (ppo2 < critical || (ppo2 < low && !(depth < 3))))
        warn(ValidationSeverity::Error, IssueCode::PPO2CriticallyLow, ppo2);
    else if (gas.isLean() && ppo2 <= highestLowPPO2)
        warn(ValidationSeverity::Warning, IssueCode::PPO2TooLow, ppo2);
    else if (ppo2 > high && !isRelaxed)
        warn(ValidationSeverity::Warning, IssueCode::PPO2TooHigh, ppo2);
}

void Phase::checkEND(double depth, IssuePlace place) {
    constexpr double slack = 0.001; // m, so that rounding does not decide at a whole metre
    constexpr double tooDeep = 56 + slack, deep = 40 + slack;
    // The setpoint goes into this depth, so it has to be set before the check. An equivalent of
    // exactly 40 m gives nothing, 45 m an info and 57 m a warning.
    const double narcoticDepth = getGasBlend()->getEquivalentNarcoticDepth(depth, water(), setPoint_);
    if (narcoticDepth > deep)
        addIssue(
            {.severity = narcoticDepth > tooDeep ? ValidationSeverity::Warning : ValidationSeverity::Info,
             .code = IssueCode::NarcoticDepth,
             .value = BaseString::stringWithFormat("(%.1f m)", narcoticDepth),
             .place = place});
}

void Phase::checkGasDensity(double depth, IssuePlace place) {
    constexpr double tooDense = 6.2, dense = 5.2; // g/l
    const GasBlend& gas = *getGasBlend();
    const double ambient = absolutePressureAtmAtDepth(depth, water());
    double oxygen = gas.getOxygenFraction() * ambient;
    double nitrogen = gas.getNitrogenFraction() * ambient;
    double helium = gas.getHeliumFraction() * ambient;
    // On the loop the setpoint fixes the oxygen, and the inert gases fill the rest in the ratio of
    // the diluent. With air at 5 atm and a setpoint of 1.3, nitrogen goes from 3.95 to 3.7 atm, so
    // the parts again add up to 5.
    if (segment_.mode == BreathingMode::ClosedCircuit && setPoint_ > 0) {
        oxygen = std::min(setPoint_, ambient);
        const double inert = nitrogen + helium;
        // A diluent of pure oxygen has no inert gas to scale, and 0 avoids the division by zero.
        const double share = inert > 0 ? (ambient - oxygen) / inert : 0;
        nitrogen *= share;
        helium *= share;
    }
    const double density = gasDensity(oxygen, nitrogen, helium) * 1000;
    if (density > dense)
        addIssue({.severity = density > tooDense ? ValidationSeverity::Warning : ValidationSeverity::Info,
                  .code = density > tooDense ? IssueCode::GasDensityTooHigh : IssueCode::GasDensityHigh,
                  .value = BaseString::stringWithFormat("(%.1f g/l)", density),
                  .place = place});
}

void Phase::checkIsobaricCounterDiffusion(const PN<GasBlend>& previousGas) {
    // Without a previous gas there is no switch to judge.
    if (!previousGas)
        return;
    constexpr double criticalRise = 1.0; // atm
    const GasBlend& gas = *getGasBlend();
    double rise = 0;
    // The call reports the size of the rise through its last argument, which then decides between
    // error and warning.
    if (gas.isCounterDiffusionRisk(*previousGas, segment_.startDepth, water(), segment_.isInDecompressionZone,
                                   rise))
        addIssue({.severity = rise > criticalRise ? ValidationSeverity::Error : ValidationSeverity::Warning,
                  .code = IssueCode::InnerEarCounterDiffusion});
    // The simulation is run only when the new gas has the larger helium fraction, as it is made
    // for helium loading faster than nitrogen leaves.
    if (gas.getHeliumFraction() > previousGas->getHeliumFraction())
        checkTissuesOverLimit();
}

// Whether helium that comes in faster than nitrogen leaves carries a compartment over its limit.
void Phase::checkTissuesOverLimit() {
    constexpr double longestStep = 15; // s
    const double duration = segment_.duration;
    const double ambient = absolutePressureAtDepth(segment_.startDepth, water());
    // Loading changes the compartments, and the phase shares its own with others, so the
    // simulation needs a copy.
    const NN<Tissues> tissues = copyOf(*tissues_);
    bool isOverGradientFactor = false;
    for (double time = longestStep; time < duration; time += longestStep) {
        const double limit =
            (1 - time / duration) * gradientFactorAtEnd_ + time / duration * gradientFactorAtStart_;
        TissueGroup::loadAllTissues(tissues,
                                    {.ambientPressure = ambient,
                                     .nitrogenFraction = getGasBlend()->getNitrogenFraction(),
                                     .heliumFraction = getGasBlend()->getHeliumFraction(),
                                     .duration = std::min(longestStep, duration - time),
                                     .setPoint = setPoint_},
                                    false);
        // The compartment closest to its limit decides for the whole body.
        double fraction = 0;
        for (const auto& tissue : Tissues::items(tissues))
            fraction = std::max(fraction, tissue->getGradientFraction(ambient));
        // Reaching the full limit ends the simulation with an error and drops the milder gradient
        // factor warning, even if earlier steps had earned it.
        if (fraction >= 1)
            return addIssue({.severity = ValidationSeverity::Error, .code = IssueCode::OverMValue});
        isOverGradientFactor |= fraction > limit;
    }
    // Collected over all steps, so a phase gets this warning once at most.
    if (isOverGradientFactor)
        addIssue({.severity = ValidationSeverity::Warning, .code = IssueCode::OverGradientFactor});
}

// Storing

bool Phase::validate(const NN<BaseDictionary>& errors) const {
    constexpr double longest = 172800; // two days
    // The first value out of range ends the chain, and those after it are not looked at.
    return validateDistance(segment_.startDepth, 0, 300, "Start_depth", errors) &&
           validateDistance(segment_.endDepth, 0, 300, "End_depth", errors) &&
           validateTime(segment_.startTime, 0, longest, "Start_time", errors) &&
           validateTime(segment_.duration, 0, longest, "Duration", errors) && gasAndVolume_->validate(errors);
}

bool Phase::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    gasAndVolume_->decodeFromDictionary(BaseDictionary::dictionaryForKey(dictionary, "Gas_blend_and_volume"));
    // The whole segment is replaced. isInDecompressionZone is not stored, so it falls back to
    // false. Surface pressure is stored in hPa and kept in Pa: 1013.25 becomes 101325, and
    // saveToDictionary divides by 100 again.
    segment_ = {.type = readEnumValue(dictionary, "Type", PhaseType::Level),
                .startDepth = distanceFromDictionary(dictionary, "Start_depth", 0),
                .startTime = timeFromDictionary(dictionary, "Start_time", 0),
                .endDepth = distanceFromDictionary(dictionary, "End_depth", 0),
                .duration = timeFromDictionary(dictionary, "Duration", 0),
                .maximumPPO2 = decodeDouble(dictionary, "PPO2_max", 0),
                .surfacePressure = decodeDouble(dictionary, "Surface_pressure", 1013.25) * 100,
                .mode = readEnumValue(dictionary, "Mode", BreathingMode::OpenCircuit)};
    lastStopTime_ = timeFromDictionary(dictionary, "Last_stop_time", 0);
    equivalentAirDepth_ = distanceFromDictionary(dictionary, "EAD", 0);
    equivalentNarcoticDepth_ = distanceFromDictionary(dictionary, "END", 0);
    setPoint_ = decodeDouble(dictionary, "CCR_set_point", 0);
    cns_ = decodeDouble(dictionary, "CNS", 0);
    otu_ = decodeDouble(dictionary, "OTU", 0);
    waterType_ = readEnumValue(dictionary, "Water_type", WaterType::Salt);
    hasGasSwitch_ = BaseDictionary::boolForKey(dictionary, "Has_gas_switch");
    return DiveModelObjectAbstract::loadFromDictionary(dictionary);
}

NN<BaseDictionary> Phase::saveToDictionary() const {
    const NN<BaseDictionary> result = DiveModelObjectAbstract::saveToDictionary();
    result->setObjectForKey(gasAndVolume_->encodeToDictionary(), "Gas_blend_and_volume");
    writeTime(segment_.startTime, result, "Start_time");
    writeTime(segment_.duration, result, "Duration");
    writeTime(lastStopTime_, result, "Last_stop_time");
    writeDistance(segment_.startDepth, result, "Start_depth");
    writeDistance(segment_.endDepth, result, "End_depth");
    writeDistance(equivalentAirDepth_, result, "EAD");
    writeDistance(equivalentNarcoticDepth_, result, "END");
    encodeDouble(segment_.surfacePressure * 0.01, result, "Surface_pressure");
    // Left out at 0, which is what loading assumes when the key is missing.
    if (setPoint_ > 0)
        encodeDouble(setPoint_, result, "CCR_set_point");
    // Writes the higher of gas and setpoint, which loading puts into maximumPPO2. With a setpoint
    // of 1.3 over a diluent at 0.9 it stores 1.3, and getMaxPPO2 still returns 1.3 after loading.
    encodeDouble(getMaxPPO2(), result, "PPO2_max");
    encodeDouble(cns_, result, "CNS");
    encodeDouble(otu_, result, "OTU");
    writeEnumValue(segment_.type, result, "Type");
    writeEnumValue(segment_.mode, result, "Mode");
    writeEnumValue(waterType_, result, "Water_type");
    result->setObjectForKey(hasGasSwitch_, "Has_gas_switch");
    if (hasGasSwitch_)
        result->setObjectForKey(BaseString::stringWithFormat("%s.png", getGasBlend()->getIconName()),
                                "Gas_icon");
    return result;
}

// BaseObject

bool Phase::isEqualToSameClass(const BaseObject& other) const {
    if (!DiveModelObjectAbstract::isEqualToSameClass(other))
        return false;
    const auto& o = static_cast<const Phase&>(other);
    // Numbers are compared exactly, without tolerance. Tissues, gradient factors, gas volume,
    // water type, last stop time, equivalent depths and the gas switch do not count, so phases
    // that differ only in these are equal.
    const auto compared = [](const Phase& p) {
        return std::tuple(p.segment_.type, p.segment_.mode, p.cns_, p.otu_, p.getMaxPPO2(), p.setPoint_,
                          p.segment_.surfacePressure, p.segment_.startDepth, p.segment_.endDepth,
                          p.segment_.duration, p.segment_.startTime);
    };
    return compared(*this) == compared(o) && isEqualObjects(getGasBlend(), o.getGasBlend());
}

NN<BaseObject> Phase::textForFormat(uint16_t formatCode) const {
    const NN<BaseDictionary> text = makeObject<BaseDictionary>();
    text->setObjectForKey(nameOf(segment_.type), "Phase");
    // Times are given in minutes here and CNS in percent, so 90 s reads 1.5 and a fraction of 0.25
    // reads 25.
    text->setDoubleForKey(segment_.duration * minutesPerSecond, "Duration");
    text->setDoubleForKey(getEndTime() * minutesPerSecond, "Runtime");
    // A phase at constant depth has the single key Depth, any other the pair InitialDepth and
    // FinalDepth, so a format has to handle both.
    if (segment_.startDepth == segment_.endDepth) {
        text->setDoubleForKey(segment_.startDepth, "Depth");
    } else {
        text->setDoubleForKey(segment_.startDepth, "InitialDepth");
        text->setDoubleForKey(segment_.endDepth, "FinalDepth");
    }
    text->setDoubleForKey(cns_ * 100, "CNS");
    text->setDoubleForKey(otu_, "OTUs");
    if (setPoint_ > 0)
        text->setDoubleForKey(setPoint_, "CCR_set_point");
    text->setDoubleForKey(getMaxPPO2(), "Max PPO2");
    text->setObjectForKey(gasAndVolume_, "Gas blend and volume");
    if (segment_.mode == BreathingMode::ClosedCircuit && setPoint_ > segment_.maximumPPO2)
        text->setObjectForKey(BaseString::stringWithFormat("Exceeding safe PPO2 (%.1f) current PPO2 %.1f",
                                                           segment_.maximumPPO2, setPoint_),
                              "Warning");
    return toStringWithFormat(text, formatCode);
}

Owned<BaseObject> Phase::copy(CopyMode) const {
    // The copied segment brings along the maximumPPO2 of the original's gas, which holds until
    // setGasBlend computes it anew. Water type, last stop time, gradient factors and equivalent
    // depths start at their defaults, and the copy mode makes no difference.
    auto result = makeObject<Phase>(segment_);
    result->setPoint_ = setPoint_;
    result->hasGasSwitch_ = hasGasSwitch_;
    return result;
}
