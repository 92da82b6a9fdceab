/*
 * Holds the outcome of one computed dive as a row of phases and answers questions about it. The
 * computation first sets the starting tissues and oxygen exposure, then adds phases in dive order,
 * and finishComputation turns them into gas switch marks, gas volumes and safety stop advice.
 * Totals for oxygen, time and partial pressure are not cached but gathered from the phases at each
 * question, so they follow what the phases currently hold. getWarnings turns those totals into
 * issues, and the dictionary methods store the dive, which is also how it is copied.
 */
#include "Model/ComputedDive.h"

#include "Model/OxygenExposureComputer.h"
#include "Model/RequiredGasComputer.h"
#include "Model/ThalmannTissue.h"

#include <algorithm>

// Building

void ComputedDive::setTissuesStartOfDive(const NN<Tissues>& tissues) {
    // The end state begins as a copy of the start state, so both agree until the computation works
    // on the end tissues.
    tissuesAtStart_ = tissues;
    tissuesAtEnd_ = copyOf(*tissues);
}

// What earlier dives left behind, kept apart from the sums over this dive's phases. CNS is a
// fraction, 1 being 100 %, while OTU is a plain count.
void ComputedDive::setOxygenExposureAtStart(double cns, double otu) {
    cnsAtStart_ = cns;
    otuAtStart_ = otu;
}

void ComputedDive::addPhase(const PN<Phase>& phase) {
    // The phase gets the mode the dive has at this moment, so set the dive's mode before adding
    // phases.
    if (phase)
        phase->setUnitsMode(getUnitsMode()); // for the texts of its issues
    phases_->addObject(phase);
}

// Call it once the phases are complete and the end tissues hold their final loading, since the
// advice at the end reads both.
void ComputedDive::finishComputation(const OxygenExposureComputer& exposure,
                                     const RequiredGasComputer& requiredGas) {
    double maximumDepth = 0;
    PN<Phase> previous;
    for (const auto& phase : Phases::items(phases_)) {
        // A descent bears no mark unless it goes on from another one.
        if (previous && !isEqualObjects(previous->getGasBlend(), phase->getGasBlend()) &&
            (previous->getType() == PhaseType::Descent || phase->getType() != PhaseType::Descent))
            phase->setHasGasSwitch(true);
        maximumDepth = std::max(maximumDepth, phase->getMaxDepth());
        exposure.applyToPhase(*phase);
        previous = phase;
    }
    // Runs after the loop, when each phase has its switch mark and has been through the exposure
    // computer.
    gasRequired_ = requiredGas.computeRequiredGas(phases_, waterType_);

    // A dive with decompression stops gets no advice from here; the flag keeps the value it had.
    if (BaseArray::count(getPhasesOfType(PhaseType::DecoStop)))
        return;
    constexpr double deepDive = 30;       // m
    constexpr double nearlyAtLimit = 0.8; // of the way to the M-value
    // A dive to exactly 30 m already counts as deep. On a shallower one a single tissue at 0.8 or
    // more of the way to its limit, taken at surface pressure, is enough.
    bool isAdvised = maximumDepth >= deepDive;
    for (const auto& tissue : Tissues::items(tissuesAtEnd_))
        isAdvised = isAdvised || tissue->getGradientFraction(exposure.getSurfacePressure()) >= nearlyAtLimit;
    // Or-ing keeps advice that was given before this call, even if neither test here asks for it.
    isSafetyStopRecommended_ |= isAdvised;
}

// Questions

NN<Phases> ComputedDive::getPhasesOfType(PhaseType type) const {
    const NN<Phases> result = makeObject<Phases>();
    for (const auto& phase : Phases::items(phases_))
        if (phase->getType() == type)
            result->addObject(phase);
    return result;
}

double ComputedDive::getCNSThisDive() const {
    double cns = 0;
    for (const auto& phase : Phases::items(phases_))
        cns += phase->getCNS();
    return cns;
}

double ComputedDive::getOTUThisDive() const {
    double otu = 0;
    for (const auto& phase : Phases::items(phases_))
        otu += phase->getOTU();
    return otu;
}

// Gives 0 if no phase counts, for example when only levels are asked for and the dive has none.
double ComputedDive::getMaxPPO2(CountedPhases counted) const {
    double maximum = 0;
    for (const auto& phase : Phases::items(phases_))
        if (counted == CountedPhases::All || phase->getType() == PhaseType::Level)
            maximum = std::max(maximum, phase->getMaxPPO2());
    return maximum;
}

// Stays at infinity when no open phase breathes a lean gas, so a comparison with a lower limit
// then finds nothing too low. Closed circuit phases are left out.
double ComputedDive::getLowestLeanPPO2() const {
    double lowest = INFINITY;
    for (const auto& phase : Phases::items(phases_))
        if (phase->getMode() != BreathingMode::ClosedCircuit && phase->getGasBlend()->isLean())
            lowest = std::min(lowest, phase->getMinPPO2());
    return lowest;
}

namespace {
// Rounds up, so 61 s become 120 s while 60 s and 0 s stay as they are.
double inWholeMinutes(double seconds) {
    return std::ceil(seconds / 60) * 60;
}
} // namespace

// With ascents included, the phase between two stops is added to the later stop before rounding. A
// 20 s ascent and a 170 s stop make 190 s, which count as 240 s; without the ascent the stop
// counts as 180 s. The way to the first stop is not counted.
double ComputedDive::getDecompressionDuration(Ascents ascents, StopTimes times) const {
    double sum = 0;
    PN<Phase> last, beforeLast;
    for (const auto& phase : Phases::items(phases_)) {
        if (phase->getType() == PhaseType::DecoStop) {
            double duration = phase->getDuration();
            if (ascents == Ascents::Include && beforeLast && beforeLast->getType() == PhaseType::DecoStop)
                duration += last->getDuration();
            sum += times == StopTimes::WholeMinutes ? inWholeMinutes(duration) : duration;
        }
        // Shifts the window by one phase: beforeLast takes the old last, and last takes this
        // phase.
        beforeLast = std::exchange(last, phase);
    }
    return sum;
}

double ComputedDive::getTotalDuration(StopTimes times) const {
    double sum = 0;
    for (const auto& phase : Phases::items(phases_)) {
        // Only the stops are rounded, each by itself. The 170 s stop counts as 180 s here and the
        // 20 s ascent before it stays 20 s, so this total can differ from one built on the
        // decompression duration.
        const bool isRounded = times == StopTimes::WholeMinutes && phase->getType() == PhaseType::DecoStop;
        sum += isRounded ? inWholeMinutes(phase->getDuration()) : phase->getDuration();
    }
    return sum;
}

// Goes through the required volumes, not the given gases, so a gas listed twice in the argument is
// still counted once.
double ComputedDive::getRequiredVolumeForGases(const NN<BaseArray>& gases) const {
    double volume = 0;
    for (const auto& required : RequiredGasVolumes::items(gasRequired_))
        if (BaseArray::containsObject(gases, required->getGasBlend()))
            volume += required->getVolume();
    return volume;
}

// A dive without issues counts as computed; warnings and errors that are no refusal do not change
// that.
bool ComputedDive::isComputed() const {
    return std::ranges::none_of(getIssues(), &DiveIssue::isRefusal);
}

NN<BaseStringArray> ComputedDive::getInstructionErrors() const {
    const NN<BaseStringArray> reasons = makeObject<BaseStringArray>();
    for (const DiveIssue& issue : getIssues())
        if (issue.code == IssueCode::Instruction)
            reasons->addObject(issue.reason);
    return reasons;
}

// Warnings

void ComputedDive::getWarnings() {
    // Exactly 0.8 is still silent and exactly 1 is still a warning. 0.85 gives a warning with
    // "(85.0 %)", 1.2 an error with "(120.0 %)".
    const auto warnOfCNS = [&](double cns, IssueCode high, IssueCode critical) {
        if (cns > 0.8)
            addIssue({.severity = cns > 1 ? ValidationSeverity::Error : ValidationSeverity::Warning,
                      .code = cns > 1 ? critical : high,
                      .value = BaseString::stringWithFormat("(%.1f %%)", cns * 100)});
    };
    // 320 gives an info and 900 an error; exactly 300 gives nothing.
    const auto warnOfOTU = [&](double otu, IssueCode high, IssueCode critical) {
        if (otu > 300)
            addIssue({.severity = otu > 850 ? ValidationSeverity::Error : ValidationSeverity::Info,
                      .code = otu > 850 ? critical : high,
                      .value = BaseString::stringWithFormat("(%.0f)", otu)});
    };
    using enum IssueCode;
    warnOfCNS(getCNSThisDive(), CNSThisDiveHigh, CNSThisDiveCritical);
    warnOfCNS(getCNSEndOfDive(), CNSAllDivesHigh, CNSAllDivesCritical);
    warnOfOTU(getOTUThisDive(), OTUThisDiveHigh, OTUThisDiveCritical);
    // Without a dose from earlier dives this total would only repeat the one for this dive.
    if (otuAtStart_ > 0)
        warnOfOTU(getOTUEndOfDive(), OTUAllDivesHigh, OTUAllDivesCritical);

    // Null for the first phase, which has no gas before it to compare with.
    PN<GasBlend> previousGas;
    for (const auto& phase : Phases::items(phases_)) {
        // Frees the temporary objects of each phase at once, so they do not pile up over a dive
        // with many phases.
        BaseAutoreleasePool pool;
        phase->checkIsobaricCounterDiffusion(previousGas);
        phase->getWarnings();
        previousGas = phase->getGasBlend();
    }
}

// Storing

bool ComputedDive::validate(const NN<BaseDictionary>& errors) const {
    // The limits are 4 days for the no-fly time and 21 days for desaturation, in seconds. If the
    // first check fails, the second is not made.
    return validateTime(noFlyDuration_, 0, 345600, "nofly_duration", errors) &&
           validateTime(desaturationDuration_, 0, 1814400, "desaturation_duration", errors);
}

namespace {
// Compartments of the model that the first one belongs to.
NN<Tissues> decodeTissues(const NN<BaseDictionary>& dictionary, KeyRef key) {
    const PN<BaseArray> stored = BaseDictionary::arrayForKey(dictionary, key);
    // Its class decides how the whole list is decoded, so one list holds compartments of one
    // model. The explicit Owned<TissueGroup> gives both branches of the choice a common type.
    const Owned<TissueGroup> prototype =
        ThalmannTissue::isThalmannDictionary(asBaseDictionary(BaseArray::objectAtIndex(stored, 0)))
            ? Owned<TissueGroup>(makeObject<ThalmannTissue>(uint8_t{0}, ThalmannTissue::Parameters()))
            : makeObject<TissueGroup>(uint8_t{0}, TissueGroup::Coefficients(), TissueGroup::Coefficients(),
                                      0.0);
    const NN<Tissues> tissues = makeObject<Tissues>();
    BaseSerializableModuleAbstract::decodeArrayInto(tissues, dictionary, key, *prototype);
    return tissues;
}
} // namespace

bool ComputedDive::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    identifier_ = BaseDictionary::stringForKeyWithDefault(dictionary, "identifier", "NORMAL"_S);
    decodeArrayInto(phases_, dictionary, "dive_phases", *makeObject<Phase>());
    for (const auto& phase : Phases::items(phases_))
        phase->setUnitsMode(getUnitsMode());
    decodeArrayInto(gasRequired_, dictionary, "gas_required", *makeObject<RequiredGasVolume>());
    tissuesAtStart_ = decodeTissues(dictionary, "tissue_compartments_start_of_dive");
    tissuesAtEnd_ = decodeTissues(dictionary, "tissue_compartments_end_of_dive");
    noFlyDuration_ = timeFromDictionary(dictionary, "nofly_duration", 0);
    desaturationDuration_ = timeFromDictionary(dictionary, "desaturation_duration", 0);
    // Only the end and the share of this dive are stored, so the start is their difference: an end
    // of 0.35 with 0.25 from this dive gives 0.10. Afterwards the share itself is summed from the
    // loaded phases again.
    cnsAtStart_ =
        decodeDouble(dictionary, "CNS_end_of_dive", 0) - decodeDouble(dictionary, "CNS_this_dive", 0);
    otuAtStart_ =
        decodeDouble(dictionary, "OTU_end_of_dive", 0) - decodeDouble(dictionary, "OTU_this_dive", 0);
    isSafetyStopRecommended_ = BaseDictionary::boolForKey(dictionary, "SafetyStopRecommended");
    setPoint_ = decodeDouble(dictionary, "CCR_set_point", 0);
    gasPlanning_ = BaseDictionary::dictionaryForKey(dictionary, "gas_planning");
    waterType_ = readEnumValue(dictionary, "Water_type", WaterType::Salt);
    return DiveModelObjectAbstract::loadFromDictionary(dictionary);
}

NN<BaseDictionary> ComputedDive::saveToDictionary() const {
    const NN<BaseDictionary> result = DiveModelObjectAbstract::saveToDictionary();
    result->setObjectForKey(identifier_, "identifier");
    encodeArray(phases_, result, "dive_phases");
    encodeArray(gasRequired_, result, "gas_required");
    result->setObjectForKey(gasPlanning_, "gas_planning");
    encodeArray(tissuesAtStart_, result, "tissue_compartments_start_of_dive");
    encodeArray(tissuesAtEnd_, result, "tissue_compartments_end_of_dive");
    writeTime(noFlyDuration_, result, "nofly_duration");
    writeTime(desaturationDuration_, result, "desaturation_duration");
    encodeDouble(getCNSThisDive(), result, "CNS_this_dive");
    encodeDouble(getCNSEndOfDive(), result, "CNS_end_of_dive");
    encodeDouble(getOTUThisDive(), result, "OTU_this_dive");
    encodeDouble(getOTUEndOfDive(), result, "OTU_end_of_dive");
    // Written for readers of the dictionary; loading ignores it, as the value follows from the
    // phases. It covers levels only, whereas the equality test takes the maximum over all phases.
    encodeDouble(getMaxPPO2(CountedPhases::Levels), result, "PPO2_max");
    writeEnumValue(waterType_, result, "Water_type");
    encodeDouble(setPoint_, result, "CCR_set_point");
    result->setObjectForKey(isSafetyStopRecommended_, "SafetyStopRecommended");
    return result;
}

// BaseObject

bool ComputedDive::isEqualToSameClass(const BaseObject& other) const {
    if (!DiveModelObjectAbstract::isEqualToSameClass(other))
        return false;
    const auto& o = static_cast<const ComputedDive&>(other);
    // Doubles are compared exactly, without tolerance. The starting tissues, the starting exposure
    // and the set point do not take part.
    return phases_->isEqual(*o.phases_) && gasRequired_->isEqual(*o.gasRequired_) &&
           tissuesAtEnd_->isEqual(*o.tissuesAtEnd_) && noFlyDuration_ == o.noFlyDuration_ &&
           desaturationDuration_ == o.desaturationDuration_ && getCNSThisDive() == o.getCNSThisDive() &&
           getOTUThisDive() == o.getOTUThisDive() &&
           getMaxPPO2(CountedPhases::All) == o.getMaxPPO2(CountedPhases::All) && waterType_ == o.waterType_;
}

// The copy goes through the dictionary, so it carries over just what is stored, whatever the copy
// mode. The units mode is set first because loading hands it on to the phases.
Owned<BaseObject> ComputedDive::copy(CopyMode) const {
    auto result = makeObject<ComputedDive>();
    result->setUnitsMode(getUnitsMode());
    result->loadFromDictionary(saveToDictionary());
    return result;
}
