/*
 * Simulates dives as a chain of phases and loads the tissues along each of them. computeDive
 * prepares the state, checks that the decompression model suits the dive and runs the
 * instructions; each one travels to its depth, stays there and hands its phases to computedDive_.
 * Depth, gas, runtime, breathing mode and the phase of the set point are members that each step
 * reads and leaves behind for the next, so prepareDive or computeCurrentDiveDeco has to set them
 * before anything moves. Exceptions thrown on the way end up as issues of the computed dive. A
 * dive in progress uses the same ascent, started from given tissues.
 */
#include "Model/SaturationComputer.h"

#include "Model/HalcyraException.h"
#include "Model/OxygenExposureComputer.h"

#include <algorithm>

SaturationComputer::SaturationComputer(const NN<ComputationParameters>& parameters)
    : parameters_(parameters), requiredGasComputer_(makeObject<RequiredGasComputer>(parameters)) {}

// Dives

void SaturationComputer::reset() {
    computedDives_->removeAllObjects();
    computedDive_ = nullptr;
}

void SaturationComputer::computeDives() {
    // Without this the first dive would count as a repetitive one after the last result of an
    // earlier run.
    reset();
    // The order matters: each dive starts from the tissues that the result before it left in the
    // list.
    for (const auto& dive : ComputationParameters::Dives::items(parameters_->getDives()))
        computedDives_->addObject(computeDive(dive));
}

NN<ComputedDive> SaturationComputer::computeDive(const NN<DiveParameters>& dive) {
    BaseAutoreleasePool pool;
    prepareDive(dive, Start::AfterLastResult);
    gasManager_->checkInstructionGases();
    try {
        checkPreparedDive();
        runInstructions();
    } catch (const HalcyraException& exception) {
        // The dive is returned in spite of the failure, with the reason among its issues, so
        // computeDives still gets an entry for it.
        computedDive_->addIssue(exception.toIssue());
    }
    computedDive_->getWarnings();
    return computedDive_;
}

void SaturationComputer::checkPreparedDive() const {
    PN<BaseString> reason = checkModel(*parameters_, *dive_);
    // The dive at hand is not in the list yet, so the last entry is the one before it. If that was
    // not computed, its tissues are no basis to start from.
    const PN<ComputedDive> previous = ComputedDives::lastObject(computedDives_);
    if (!reason && previous && !previous->isComputed())
        reason = "PREVIOUS_DIVE_NOT_COMPUTED"_S;
    if (reason)
        throw HalcyraException(IssueCode::Model, reason.nonNull(), parameters_->getDecompressionModelName());
}

// Returns null when the model can handle the dive, otherwise the key of the reason. The ZH16
// models pass without further conditions.
PN<BaseString> SaturationComputer::checkModel(const ComputationParameters& parameters,
                                              const DiveParameters& dive) {
    constexpr double trace = 1e-6; // a fraction of a gas
    const DecompressionModel model = parameters.getDecompressionModel();
    const PN<GasBlend> diluent = dive.getDiluent();
    if (isZH16(model))
        return nullptr;
    if (model == DecompressionModel::ThalmannVVal79) {
        // One gas with helium is enough to refuse the dive, whether or not a level uses it.
        bool hasHelium = diluent && diluent->getHeliumFraction() > trace;
        for (const auto& gas : GasBlends::items(dive.getGasBlendsAvailable()))
            hasHelium |= gas->getHeliumFraction() > trace;
        return hasHelium ? PN<BaseString>("MODEL_NO_HELIUM"_S) : nullptr;
    }
    // The mode has to be exactly this one, so a bailout dive is refused too. A diluent of 10 %
    // oxygen and 90 % helium passes; with 10 % oxygen, 70 % helium and 20 % nitrogen it does not.
    if (dive.getDiveMode() != DiveMode::ClosedCircuitRebreather || !diluent ||
        diluent->getNitrogenFraction() > trace || !(diluent->getHeliumFraction() > trace))
        return "MODEL_HELIOX_CCR_ONLY"_S;
    // The limits lie 0.005 outside 0.7 and 1.3, so that rounding does not refuse a set point of
    // exactly 0.7. All three are checked, since each phase of the dive has its own.
    constexpr double lowestSetPoint = 0.695, highestSetPoint = 1.305;
    for (const double setPoint :
         {parameters.getSetPointFirstDescent(), parameters.getSetPointBottom(), parameters.getSetPointDeco()})
        if (rangeStatus(setPoint, lowestSetPoint, highestSetPoint))
            return "MODEL_HELIOX_SET_POINT"_S;
    // The extra centimetre lets a depth of 300 ft through after its conversion to metres.
    constexpr double deepest = 91.44 + 0.01; // m: 300 ft
    for (const auto& instruction : DiveParameters::Instructions::items(dive.getInstructions()))
        if (instruction->getDepth() > deepest)
            return "MODEL_HELIOX_MAX_DEPTH"_S;
    return nullptr;
}

// Sets all the state that runInstructions starts from. With Start::Afresh the earlier results are
// dropped first, so the lookup below finds no previous dive; otherwise the last result is carried
// on.
void SaturationComputer::prepareDive(const NN<DiveParameters>& dive, Start start) {
    if (start == Start::Afresh)
        reset();
    const PN<ComputedDive> previous = ComputedDives::lastObject(computedDives_);
    dive_ = dive;
    water_ = dive->getWater();
    gasManager_ = makeObject<GasManager>(parameters_, dive);
    computedDive_ = makeObject<ComputedDive>();
    computedDive_->setUnitsMode(parameters_->getUnitsMode());
    computedDive_->setWaterType(dive->getWaterType());

    PN<Tissues> tissues;
    if (previous) {
        const double interval = dive->getSurfaceIntervalDuration();
        // Resting changes tissues in place, so it works on a copy and the results of the previous
        // dive stay as they were.
        tissues = copyOf(*previous->getTissuesEndOfDive());
        const PN<Phase> wayUp = Phases::lastObject(previous->getPhases()); // null when nothing was computed
        restTissues(tissues.nonNull(), interval, wayUp ? wayUp->getSurfacePressure() : water_.surfacePressure,
                    water_.surfacePressure);
        // The CNS load is reduced by the surface interval, while the OTU are carried over in full.
        computedDive_->setOxygenExposureAtStart(
            OxygenExposureComputer::cnsAfterSurfaceInterval(previous->getCNSEndOfDive(), interval),
            previous->getOTUEndOfDive());
    } else {
        PN<BaseString> name;
        tissues = ZH16::getTissuesForModel(parameters_->getDecompressionModel(), name,
                                           parameters_->getWaterVaporPressure());
        // The diver comes from the sea: at altitude the tissues hold more than the place would give them.
        resetTissuesAtSurface(tissues.nonNull(), dive->getPressureAtSeaLevel());
    }
    computedDive_->setTissuesStartOfDive(tissues.nonNull());
    // The tissues at the end of the dive are the working set: each phase loads them further in
    // place, so they need the water type before the first one.
    for (const auto& tissue : Tissues::items(computedDive_->getTissuesEndOfDive()))
        tissue->setWaterType(dive->getWaterType());

    startAt(0, nullptr, 0);
    isLive_ = false;
    setPointPhase_ = SetPointPhase::FirstDescent;
    const bool isClosedCircuit = dive->getDiveMode() != DiveMode::OpenCircuit; // also until a bailout
    breathingMode_ = isClosedCircuit ? BreathingMode::ClosedCircuit : BreathingMode::OpenCircuit;
    if (isClosedCircuit)
        computedDive_->setCCRSetPoint(parameters_->getSetPointBottom());
}

void SaturationComputer::resetTissuesAtSurface(const NN<Tissues>& tissues, double surfacePressure) {
    for (const auto& tissue : Tissues::items(tissues))
        tissue->saturateAtSurface(airNitrogenFraction, 0, surfacePressure);
}

// Splits the interval into time at this place and time at sea level. With standard pressure as 1,
// a lake at 0.8 and a previous dive there, 5 h become 3 h at the lake and 2 h at the sea, while 2
// h are all spent at the lake. After a dive at the sea, 1 times 0.98 is not below 0.8, so the
// diver is taken to have been at sea level for the whole interval.
void SaturationComputer::restTissues(const NN<Tissues>& tissues, double interval,
                                     double previousSurfacePressure, double surfacePressure) {
    const auto rest = [&](double ambientPressure, double duration) {
        TissueGroup::loadAllTissues(tissues,
                                    {.ambientPressure = ambientPressure,
                                     .nitrogenFraction = airNitrogenFraction,
                                     .heliumFraction = 0,
                                     .duration = duration},
                                    false);
    };
    constexpr double shortestWay = 3 * 3600; // s, to the sea and back
    constexpr double weather = 0.98;         // changes the pressure of a place by less
    const bool isLake = surfacePressure < standardAtmosphere * weather;
    const bool wasHere = previousSurfacePressure * weather < surfacePressure;
    const double timeHere = isLake && wasHere ? std::min(interval, shortestWay) : 0;
    if (timeHere > 0)
        rest(surfacePressure, timeHere);
    // The air of a fine day at the sea holds more than the standard one.
    rest(std::max(standardAtmosphere, surfacePressure), interval - timeHere);
}

void SaturationComputer::startAt(double depth, const PN<GasBlend>& gas, double firstStopDepth) {
    currentGas_ = gas;
    currentDepth_ = depth;
    firstStopDepth_ = firstStopDepth;
    // A last stop depth of 0 stands for no stop yet, and travelTo then uses the ordinary ascent
    // rate.
    lastStopDepth_ = lastStopEndTime_ = runtime_ = 0;
}

// Instructions

void SaturationComputer::runInstructions() {
    const NN<DiveParameters::Instructions>& instructions = dive_->getInstructions();
    const uint32_t count = BaseArray::count(instructions);
    uint32_t index = 0;
    // A failure is noted at its instruction and at the dive, and the next instruction goes on from
    // the state that the failed one left.
    for (const auto& instruction : DiveParameters::Instructions::items(instructions)) {
        try {
            runPlannedInstruction(*instruction, index);
        } catch (const HalcyraException& exception) {
            instruction->addIssue(exception.toIssue());
            computedDive_->addIssue(exception.toIssue());
        }
        ++index;
        // The index has already moved on. With two levels and a surfacing the count is 3: after
        // the second level it is 2, and 2 + 1 = 3 starts the bailout just before the way up.
        if (dive_->getDiveMode() == DiveMode::Bailout && index + 1 == count) // the last level is behind
            bailOut();
    }
}

void SaturationComputer::runPlannedInstruction(const DiveInstruction& instruction, uint32_t index) {
    switch (instruction.getInstructionType()) {
    case InstructionType::Level:
        return runInstruction(instruction.getDepth(), instruction.getDuration(), instruction.getGasBlend(),
                              index);
    case InstructionType::Surface:
        // A diver already at the surface has no way to go, so the instruction merely hands over
        // its gas, if it names one.
        if (currentDepth_ > 0)
            return runInstruction(0, 0, nullptr, index);
        if (instruction.getGasBlend())
            currentGas_ = instruction.getGasBlend();
        return;
    case InstructionType::GasSwitch:
        return;
    }
}

// From here on setPoint returns 0 and legsTo chooses among the gases of the dive, because both
// look at the breathing mode. The gas is picked with the limit for decompression, as the ascent
// comes next.
void SaturationComputer::bailOut() {
    breathingMode_ = BreathingMode::Bailout;
    currentGas_ = bestGasAt(currentDepth_, parameters_->getMaxPPO2().deco);
}

namespace {
// Lets depths that differ by the rounding of units count as one: 3 m is 9.84 ft and 3.048 m is 10
// ft, and both give 10.
double inWholeFeet(double metres) {
    return std::round(metres / foot);
}
} // namespace

// Travels from the current depth to the new one, then stays for the duration in seconds. A descent
// goes in one call of travelTo, an ascent step by step with its stops. Depth 0 also closes the
// computation of the dive.
void SaturationComputer::runInstruction(double depth, double duration, const PN<GasBlend>& gas,
                                        uint32_t index) {
    const bool isFirstDescent = depth > currentDepth_ && !BaseArray::count(computedDive_->getPhases());
    // A diver on the loop breathes the diluent, whatever the instruction names.
    imposedGas_ = breathingMode_ == BreathingMode::ClosedCircuit ? diluent() : gas;
    if (isFirstDescent && !imposedGas_ && !currentGas_)
        imposedGas_ = gasForFirstLevel(depth);
    if (depth > currentDepth_) {
        // Going down again makes the first stop of an earlier ascent void.
        firstStopDepth_ = 0;
        const double descent = travelTo(depth, parameters_->getMaxPPO2().work, index);
        if (isFirstDescent) {
            // The time of the first level includes the way down: 20 min with a descent of 90 s
            // leave 1200 - 90 = 1110 s at depth. Later levels get their full time after the
            // travel.
            duration -= descent;
            if (duration < 0)
                throw HalcyraException(
                    IssueCode::Instruction, "DURATION_TOO_SHORT"_S,
                    BaseString::stringWithFormat("%d|%.f @ %.f", index, duration / 60, depth));
            setPointPhase_ = SetPointPhase::Bottom;
        }
    } else {
        // Each call may cover just a part of the way. Comparing whole feet ends the loop when what
        // remains is a matter of rounding, and the assignment below then sets the exact depth.
        while (inWholeFeet(currentDepth_) > inWholeFeet(depth))
            ascendWithStops(depth, index);
    }
    currentDepth_ = depth;
    // At the surface the last gas stays. At depth an imposed gas wins, and without one the gas of
    // the way is kept or replaced by gasToWorkOn.
    if (depth > 0)
        currentGas_ = imposedGas_ ? PN<GasBlend>(imposedGas_) : gasToWorkOn();

    if (duration > 0 || isFirstDescent) { // the dive has been there, also when it goes up at once
        // Back at a level after stops, the diver works again: the set point returns to that of the
        // bottom, and the next ascent starts at the ordinary rate and not at the one between
        // stops.
        if (depth > 0 && setPointPhase_ == SetPointPhase::Decompression) {
            lastStopDepth_ = 0;
            setPointPhase_ = SetPointPhase::Bottom;
        }
        lastStopEndTime_ = 0; // the time at a level is no time of a stop
        addPhase(PhaseType::Level, depth, duration);
    }
    if (depth == 0)
        computedDive_->finishComputation(*makeObject<OxygenExposureComputer>(water_), *requiredGasComputer_);
}

// Phases

double SaturationComputer::travelTo(double depth, double maximumPPO2, uint32_t index) {
    // Covers the way in legs of one gas each and returns the seconds it took. The sign of the
    // rates does not matter here, since the duration is taken from absolute values.
    const bool isAscent = depth < currentDepth_;
    const ComputationParameters::Rates rates = parameters_->getRates();
    double rate = rates.descent;
    // Once a stop has been made, the way to the surface and the way to another stop have rates of
    // their own.
    if (isAscent && lastStopDepth_ > 0)
        rate = depth > 0 ? rates.ascentBetweenStops : rates.ascentToSurface;
    else if (isAscent)
        rate = rates.ascent;

    double sum = 0;
    for (const GasManager::Leg& leg : legsTo(depth, maximumPPO2)) {
        // Rounded to whole seconds: 10 m at 0.15 m/s take 66.7 s and count as 67.
        const double duration = std::floor(std::abs(leg.endDepth - currentDepth_) / std::abs(rate) + 0.5);
        // Has to come before addPhase, which records and loads the gas that this sets.
        breathe(leg.gas, leg.endDepth, duration, index);
        // A leg without time gets no phase; for an ascent addPhase would also divide by this
        // duration.
        if (duration > 0)
            addPhase(isAscent ? PhaseType::Ascent : PhaseType::Descent, leg.endDepth, duration);
        currentDepth_ = leg.endDepth; // also when the way is too short to take a second
        sum += duration;
    }
    return sum;
}

std::vector<GasManager::Leg> SaturationComputer::legsTo(double depth, double maximumPPO2) const {
    if (breathingMode_ == BreathingMode::ClosedCircuit)
        return {{depth, diluent()}};
    // The gas of a shallower level may be deadly where the ascent to it begins, and a bottom gas at the
    // surface. There it is breathed as long as it keeps the diver awake.
    const bool isAtSurface = !(currentDepth_ > 0);
    // The imposed gas serves for the whole way if the diver breathes it already or can start on it
    // where he is; otherwise travelLegs below looks for gases to bridge the way.
    if (imposedGas_ && (isEqualObjects(imposedGas_, currentGas_) ||
                        (isAtSurface ? keepsDiverAwake(*imposedGas_, currentDepth_, maximumPPO2)
                                     : isUsable(*imposedGas_, currentDepth_, maximumPPO2))))
        return {{depth, imposedGas_}};
    const ComputationParameters::StopDepths stops = parameters_->getStopDepths();
    const bool isAscent = depth < currentDepth_;
    // From the last stop upwards the gas is kept if it is usable at the end of the way, so no
    // switch is made on the last few metres.
    if (isAscent && currentDepth_ <= stops.last && isUsable(*currentGas_, depth, maximumPPO2))
        return {{depth, currentGas_}};
    return GasManager::travelLegs(currentDepth_, depth, currentGas_, imposedGas_,
                                  dive_->getGasBlendsAvailable(),
                                  {.water = onOrdinaryDay(water_),
                                   .maximumPPO2 = maximumPPO2,
                                   .maximumRichPPO2 = parameters_->getMaxPPO2().deco,
                                   .stopStep = stops.step});
}

void SaturationComputer::breathe(const PN<GasBlend>& gas, double endDepth, double duration, uint32_t index) {
    // A leg may come without a gas, for example on the loop when the dive has no diluent. Stopping
    // here keeps the gas from being read as null further on.
    if (!gas)
        refuseWay("NO_SUITABLE_GAS"_S, endDepth, duration, index);
    currentGas_ = gas;
}

void SaturationComputer::refuseWay(const NN<BaseString>& reason, double endDepth, double duration,
                                   uint32_t index) const {
    // The details read index|minutes @ from - to: instruction 1 with 120 s from 30 m to 21 m gives
    // "1|2 @ 30 - 21".
    throw HalcyraException(
        IssueCode::Instruction, reason,
        BaseString::stringWithFormat("%d|%.f @ %.f - %.f", index, duration / 60, currentDepth_, endDepth));
}

// Records a stretch from the current depth and time, loads the tissues over it and moves the state
// to its end. The order counts: the segment, the gradient factors and the load all read the
// current depth as the start, so it may change after them at the earliest.
void SaturationComputer::addPhase(PhaseType type, double endDepth, double duration) {
    const NN<Phase> phase =
        makeObject<Phase>(Phase::Segment{.type = type,
                                         .startDepth = currentDepth_,
                                         .startTime = runtime_,
                                         .endDepth = endDepth,
                                         .duration = duration,
                                         .surfacePressure = water_.surfacePressure,
                                         .mode = breathingMode_,
                                         .isInDecompressionZone = firstStopDepth_ > endDepth});
    if (type == PhaseType::DecoStop)
        lastStopDepth_ = endDepth;
    phase->setCCRSetPoint(setPoint()); // before the gas, whose narcosis depends on it
    phase->setGasBlend(currentGas_, dive_->getWaterType());
    // Copied before the load, so the phase keeps the tissues as they were at its start.
    phase->setTissues(copyOf(*computedDive_->getTissuesEndOfDive()));
    phase->setGradientFactors(clampedGradientFactorAtDepth(currentDepth_),
                              clampedGradientFactorAtDepth(endDepth));

    // The rate stays 0 for levels and stops. An ascent uses its real mean after the rounding to
    // seconds, so from 30 m to 21 m in 60 s it is -9 / 60 = -0.15 m/s.
    double rate = 0;
    if (type == PhaseType::Descent)
        rate = parameters_->getRates().descent;
    else if (type == PhaseType::Ascent)
        rate = (endDepth - currentDepth_) / duration;
    loadTissuesOnTheWay(endDepth, duration, rate);
    currentDepth_ = endDepth;
    runtime_ += duration;
    computedDive_->addPhase(phase);
}

// Takes the load at the start of the way with its rate, and in addition the pressure at the end
// and the signed change of depth, negative on the way up.
void SaturationComputer::loadTissuesOnTheWay(double endDepth, double duration, double rate) {
    TissueGroup::loadAllTissuesOnTheWay(
        computedDive_->getTissuesEndOfDive(), loadAt(currentDepth_, *currentGas_, duration, rate),
        pressureAt(endDepth), endDepth - currentDepth_, parameters_->isHeliumPenaltyDisabled());
}

TissueLoad SaturationComputer::loadAt(double depth, const GasBlend& gas, double duration, double rate) const {
    return {.ambientPressure = pressureAt(depth),
            .nitrogenFraction = gas.getNitrogenFraction(),
            .heliumFraction = gas.getHeliumFraction(),
            .duration = duration,
            .rate = rate,
            .setPoint = setPoint()};
}

// Works on the tissues handed in and leaves the state of the dive alone, so it can also serve for
// a trial on a copy.
void SaturationComputer::loadTissues(const NN<Tissues>& tissues, const GasBlend& gas, double depth,
                                     double duration, double rate) const {
    TissueGroup::loadAllTissues(tissues, loadAt(depth, gas, duration, rate),
                                parameters_->isHeliumPenaltyDisabled());
}

// During a live dive the gas handed in as the current one is the diluent; a planned dive names its
// own, which may be null.
PN<GasBlend> SaturationComputer::diluent() const {
    return isLive_ ? PN<GasBlend>(currentGas_) : dive_->getDiluent();
}

double SaturationComputer::setPoint() const {
    // Off the loop the set point is 0, and the oxygen in the tissue load follows from the gas
    // alone.
    if (breathingMode_ != BreathingMode::ClosedCircuit)
        return 0;
    if (isLive_)
        return dive_->getSetPoint();
    switch (setPointPhase_) {
    case SetPointPhase::FirstDescent:
        return parameters_->getSetPointFirstDescent();
    case SetPointPhase::Bottom:
        return parameters_->getSetPointBottom();
    case SetPointPhase::Decompression:
        return parameters_->getSetPointDeco();
    }
    return 0;
}

double SaturationComputer::pressureAt(double depth) const {
    return absolutePressureAtDepth(depth, water_);
}

bool SaturationComputer::isUsable(const GasBlend& gas, double depth, double maximumPPO2) const {
    return gas.usabilityAtDepth(depth, water_, maximumPPO2, parameters_->getMaxPPO2().deco) ==
           GasUsability::Usable;
}

// Milder than isUsable for lean gases, which are let through down to 0.16 atm of oxygen: at the
// surface at sea level 18 % passes with about 0.18 atm, while 10 % fails. Gases that are too rich
// are refused here as well.
bool SaturationComputer::keepsDiverAwake(const GasBlend& gas, double depth, double maximumPPO2) const {
    constexpr double leanest = 0.16; // atm
    return gas.usabilityAtDepth(depth, water_, maximumPPO2, parameters_->getMaxPPO2().deco) !=
               GasUsability::TooRich &&
           (!gas.isLean() || gas.getPPO2AtPressure(pressureAt(depth)) >= leanest);
}

// Null when no gas fits the level at the limit for work; nothing is imposed then, and the gases
// are chosen leg by leg.
PN<GasBlend> SaturationComputer::gasForFirstLevel(double depth) const {
    const PN<GasBlend> gas = GasManager::gasForLevel(dive_->getGasBlendsAvailable(), depth, water_);
    return gas && isUsable(*gas, depth, parameters_->getMaxPPO2().work) ? gas : nullptr;
}

// Keeps the gas of the way if it can be breathed at the level, so no needless switch occurs. A
// rich one is held to the limit for decompression: 50 % at 21 m has about 1.55 atm, which passes
// at 1.6 but not at 1.4. If no gas is usable, the current one stays.
PN<GasBlend> SaturationComputer::gasToWorkOn() const {
    constexpr double richOxygenFraction = 0.5; // which is meant for decompression
    const auto [work, deco] = parameters_->getMaxPPO2();
    const bool isRich = currentGas_->getOxygenFraction() >= richOxygenFraction;
    if (isUsable(*currentGas_, currentDepth_, isRich ? deco : work))
        return currentGas_;
    const PN<GasBlend> best = bestGasAt(currentDepth_, work);
    return best && isUsable(*best, currentDepth_, work) ? best : PN<GasBlend>(currentGas_);
}

// Takes the first of the ranking without testing it; gasToWorkOn makes that test itself.
PN<GasBlend> SaturationComputer::bestGasAt(double depth, double maximumPPO2) const {
    return GasBlends::objectAtIndex(GasManager::gasesByUsabilityAtDepth(dive_->getGasBlendsAvailable(), depth,
                                                                        water_, maximumPPO2,
                                                                        parameters_->getMaxPPO2().deco),
                                    0);
}

// A dive in progress

SaturationComputer::CurrentDeco SaturationComputer::computeCurrentDiveDeco(const NN<DiveParameters>& dive,
                                                                           const NN<Tissues>& tissues,
                                                                           const NN<GasBlend>& gas,
                                                                           double depth, bool isClosedCircuit,
                                                                           double firstStopDepth) {
    // Also a diver who has reached the surface is shown the stops that he has missed.
    constexpr double shallowest = 0.3; // m
    // Replaces the state of a planned dive by the situation of the diver, then simulates the way
    // to the surface from there. The list of computed dives is left alone.
    dive_ = dive;
    water_ = dive->getWater();
    computedDive_ = makeObject<ComputedDive>();
    computedDive_->setWaterType(dive->getWaterType());
    computedDive_->setTissuesStartOfDive(tissues);
    startAt(std::max(depth, shallowest), gas, firstStopDepth);
    // Makes diluent and setPoint use the live gas and the set point of the dive in place of the
    // planned phases, so it has to be set before the ascent runs.
    isLive_ = true;
    breathingMode_ = isClosedCircuit ? BreathingMode::ClosedCircuit : BreathingMode::OpenCircuit;
    try {
        constexpr uint32_t surfaceInstruction = 2;
        runInstruction(0, 0, nullptr, surfaceInstruction);
    } catch (const HalcyraException& exception) {
        computedDive_->addIssue(exception.toIssue());
    }

    CurrentDeco result;
    decoStops_ = makeObject<BaseArray>();
    for (const auto& stop : Phases::items(computedDive_->getPhasesOfType(PhaseType::DecoStop))) {
        // The first stop met is also the one that the result shows; the full list goes to
        // decoStops_.
        if (!BaseArray::count(decoStops_)) {
            result.firstStopDepth = stop->getStartDepth();
            result.firstStopTime = stop->getDuration();
        }
        decoStops_->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"depth", stop->getStartDepth()}, {"time", stop->getDuration()}}));
    }
    // With stops the total time of the simulated ascent is the time to the surface, and no time
    // without decompression is worked out.
    if (result.firstStopDepth > 0) {
        result.timeToSurface = computedDive_->getTotalDuration(ComputedDive::StopTimes::Exact);
        return result;
    }
    // Without stops it is a straight ascent from the real depth, not from the raised one: 18 m at
    // 0.15 m/s take 120 s.
    result.timeToSurface = std::abs(depth / parameters_->getRates().ascent);
    result.noDecompressionTime =
        noDecompressionTime(tissues, *gas, depth, isClosedCircuit ? dive->getSetPoint() : 0);
    return result;
}

// Adds minutes at this depth until a ceiling appears with the high gradient factor, and returns
// the time before the minute that caused it. If the 13th minute brings the ceiling, the result is
// 720 s; if the first one does, it is 0. When none does, the loop runs 100 times and leaves 6000
// s, one step beyond the longest.
double SaturationComputer::noDecompressionTime(const NN<Tissues>& tissues, const GasBlend& gas, double depth,
                                               double setPointOnLoop) const {
    constexpr double step = 60, longest = 5940; // s
    // The trial minutes load a copy, so the diver's tissues stay as they are.
    const NN<Tissues> work = copyOf(*tissues);
    double time = 0;
    for (; time <= longest; time += step) {
        TissueGroup::loadAllTissues(work,
                                    {.ambientPressure = pressureAt(depth),
                                     .nitrogenFraction = gas.getNitrogenFraction(),
                                     .heliumFraction = gas.getHeliumFraction(),
                                     .duration = step,
                                     .setPoint = setPointOnLoop},
                                    parameters_->isHeliumPenaltyDisabled());
        if (deepestCeiling(work, gradientFactors().high) > 0)
            break;
    }
    return time;
}
