/*
 * Passes the setup and the diver's controls on to the model of the current dive and draws the log
 * and the times at the surface from it. Setup and controls first change the members and then reach
 * the model through applySetup, which does nothing without a dive; finishControl also refreshes
 * the stops at once. In a dive updateDive feeds the model, the notes, the alarms and the log, in
 * this order, from depth_ and lastTemperature_. At the surface updateSurface lets a copy of the
 * last dive's tissues rest until they allow a flight and are desaturated.
 */
#include "DiveComputers/DiveComputerCore.h"

#include "DiveComputers/LogSample.h"

#include <algorithm>

// Goes through the normal setup with air, so the computer works and has a setup to copy before its
// host gives one.
DiveComputerCore::DiveComputerCore() : setup_(makeObject<BaseDictionary>()) {
    const auto air =
        BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", airOxygenFraction}, {"helium", 0}});
    setup(BaseDictionary::dictionaryWithKeysAndValues(
        {{"mode", "oc"}, {"gases", BaseArray::arrayWithObjects({air})}}));
}

// Setup

void DiveComputerCore::setup(const NN<BaseDictionary>& dictionary) {
    if (!isEqualObjects(dictionary, setupDictionary_)) // hosts may send it often
        LiveSetup::logWhatDoesNotCount(dictionary);
    readSetup(dictionary);
    applySetup();
    // The stops were computed with the old setup, so their time no longer counts.
    notes_.lastStops = 0;
}

NN<BaseDictionary> DiveComputerCore::copyBackingDictionary() const {
    return copyOf(*setupDictionary_);
}

void DiveComputerCore::readSetup(const NN<BaseDictionary>& dictionary) {
    setupDictionary_ = copyOf(*dictionary);
    const WaterColumn water = setup_.water;
    setup_ = LiveSetup(setupDictionary_);
    // Only without a dive does a setup choose the gas, the setpoint and the loop; during one the
    // diver's own choices stay.
    if (!dive_) {
        gasIndex_ = setup_.startGas;
        setPoint_ = setup_.startSetPoint;
        isOnLoop_ = setup_.isClosedCircuit;
        return;
    }
    // Neither air nor water change above a diver, and with less of them he would take up less gas.
    setup_.water = water;
    // The new list may be shorter: index 2 means nothing in a list of two gases.
    if (gasIndex_ >= BaseArray::count(setup_.gases))
        gasIndex_ = 0;
    if (surfacedSince_ > 0) { // then it is for the next dive
        diveGasIndex_ = setup_.startGas;
        notes_.setPointFirst = setup_.startSetPoint;
    }
}

void DiveComputerCore::applySetup() {
    if (!dive_)
        return;
    if (isOnLoop()) {
        dive_->setDiveMode(DiveMode::ClosedCircuitRebreather);
        dive_->setSetpoint(setPoint_);
        dive_->setCurrentGas(setup_.diluent);
    } else {
        // A closed circuit may be set up without any gas for a bailout; then the diluent stands
        // in, and air if there is none.
        PN<GasBlend> gas = currentGas();
        if (!gas)
            gas = setup_.diluent ? PN<GasBlend>(setup_.diluent) : GasBlend::air();
        dive_->setDiveMode(setup_.isClosedCircuit ? DiveMode::Bailout : DiveMode::OpenCircuit);
        dive_->setCurrentGas(gas.nonNull());
    }
    dive_->setAvailableGases(diveGases());
}

NN<GasBlends> DiveComputerCore::diveGases() const {
    const NN<GasBlends> gases = makeObject<GasBlends>();
    for (const auto& gas : GasBlends::items(setup_.gases))
        if (gas->isActive())
            gases->addObject(gas);
    if (const PN<GasBlend> gas = currentGas()) // he breathes it, in use or not
        gases->addObjectIfAbsent(gas);
    // Keeps the list for the model from being empty when no gas is in use and none is current.
    if (!BaseArray::count(gases))
        gases->addObject(setup_.diluent ? PN<GasBlend>(setup_.diluent) : GasBlend::air());
    return gases;
}

// Controls

bool DiveComputerCore::isActiveGas(uint32_t index) const {
    const PN<GasBlend> gas = gasAt(index);
    return gas && gas->isActive();
}

bool DiveComputerCore::switchGas(uint32_t index) {
    if (!isActiveGas(index))
        return false;
    gasIndex_ = index;
    // On a closed circuit choosing a gas means leaving the loop. Before a dive that isn't noted as
    // a bailout here; startDive looks at the mode itself.
    if (setup_.isClosedCircuit) {
        isOnLoop_ = false;
        notes_.isBailoutUsed = notes_.isBailoutUsed || dive_;
    }
    finishControl();
    return true;
}

bool DiveComputerCore::setMode(bool isOnLoop) {
    if (!setup_.isClosedCircuit)
        return false;
    if (!isOnLoop) {
        // Asked before any member changes, so that a refusal leaves the mode and the gas as they
        // were.
        const std::optional<uint32_t> gas = breathableGas();
        if (!gas)
            return false;
        gasIndex_ = *gas;
        notes_.isBailoutUsed = notes_.isBailoutUsed || dive_;
    }
    isOnLoop_ = isOnLoop;
    finishControl();
    return true;
}

// The gas that is set, if it can be breathed here; else the richest one that can.
std::optional<uint32_t> DiveComputerCore::breathableGas() const {
    // The depth counts as soon as the diver is submerged, even if the dive hasn't begun yet; at
    // the surface it is 0.
    const double depth = dive_ || submergedSince_ > 0 ? depth_ : 0, highest = setup_.maxPPO2.deco;
    std::optional<uint32_t> best;
    PN<GasBlend> bestGas;
    uint32_t index = 0;
    for (const auto& gas : GasBlends::items(setup_.gases)) {
        if (gas->isActive()) {
            if (index == gasIndex_ &&
                gas->usabilityAtDepth(depth, setup_.water, highest, highest) == GasUsability::Usable)
                return index;
            // A gas beyond the limit can win as well, if it compares best. So null means that no
            // gas is active, not that all are unsuitable.
            if (!bestGas || gas->compareForDepth(*bestGas, depth, setup_.water, highest, highest) < 0) {
                best = index;
                bestGas = gas;
            }
        }
        // Inactive gases are counted, too, since the result is an index into the whole list of the
        // setup.
        ++index;
    }
    return best;
}

bool DiveComputerCore::setSetpoint(double setPoint) {
    if (!setup_.isClosedCircuit || !LiveSetup::isSetPoint(setPoint))
        return false;
    // Accepted off the loop as well: applySetup hands it to the model once the diver is back on
    // the loop.
    setPoint_ = setPoint;
    if (dive_)
        notes_.addSetPoint(setPoint);
    finishControl();
    return true;
}

void DiveComputerCore::finishControl() {
    applySetup();
    notes_.lastStops = 0;
    // Before its first reading the model has nothing to refresh or to log.
    if (!dive_ || notes_.lastModelUpdate == 0)
        return;
    dive_->refresh(); // what he has just done may make his way up much longer
    logSample(clock_.latest());
}

// The dive in progress

Owned<CurrentDive> DiveComputerCore::makeDive(double start, const LiveSetup& setup) const {
    // Limits and water come from the setup passed in, mode and setpoint from the current state, so
    // a dive can be made with a setup older than setup_.
    const auto computation = makeObject<ComputationParameters>();
    computation->setGradientFactors(setup.gradientFactors.low, setup.gradientFactors.high);
    computation->setMaxPPO2(setup.maxPPO2.work, setup.maxPPO2.deco);
    const auto parameters = makeObject<DiveParameters>();
    parameters->setWaterType(setup.water.type);
    parameters->setPressureAtSeaLevel(setup.water.surfacePressure);
    parameters->setDiveMode(setup_.isClosedCircuit ? DiveMode::ClosedCircuitRebreather
                                                   : DiveMode::OpenCircuit);
    parameters->setSetPoint(setPoint_);
    // A diver without a dive before this one may have come from the sea to a mountain lake this morning, with
    // more gas than the place would give him.
    const Owned<LoggedDive> previous = previousDive_ ? previousDive_ : makeObject<LoggedDive>();
    return makeObject<CurrentDive>(start, previous, computation, parameters,
                                   CurrentDive::KeptSamples::Latest);
}

void DiveComputerCore::startDive(double start) {
    dive_ = makeDive(start, setup_);
    // A later setup replaces setupDictionary_, while this one goes on telling what the model began
    // with.
    diveSetup_ = setupDictionary_;
    notes_ = DiveNotes(setPoint_);
    notes_.isBailoutUsed = setup_.isClosedCircuit && !isOnLoop_;
    sensorLimitSince_ = submergedSince_ = sensorFailedSince_ = 0;
    // A finished dive that the host hasn't fetched by now is lost.
    pendingDive_ = nullptr;
    applySetup();
}

void DiveComputerCore::updateDive(double time, CurrentDive::Stops stops) {
    constexpr double roomTemperature = 293.15, logInterval = 10;
    const double duration = time - (notes_.lastModelUpdate > 0 ? notes_.lastModelUpdate : dive_->getStart());
    const double ambientPressure = absolutePressureAtDepth(depth_, setup_.water);
    // Comes before addSample, while the model still stands at the reading before the gap.
    dive_->bridgeGap(depth_, ambientPressure, time);
    // The model needs a number and gets 20 °C for an unknown temperature; the notes below get the
    // NaN.
    dive_->addSample(depth_, ambientPressure, time,
                     std::isnan(lastTemperature_) ? roomTemperature : lastTemperature_, stops);
    notes_.addReading(depth_, duration, lastTemperature_);
    notes_.lastModelUpdate = time;
    if (stops == CurrentDive::Stops::Compute)
        notes_.lastStops = time;
    updateAlarms(time);
    if (notes_.lastLog == 0 || time - notes_.lastLog >= logInterval)
        logSample(time);
}

void DiveComputerCore::logSample(double time) {
    const uint32_t diluents = setup_.isClosedCircuit ? 1 : 0; // before the gases
    LogSample sample = {.time = time - dive_->getStart(),
                        .depth = depth_,
                        .ppO2 = dive_->getPPO2(),
                        .cns = dive_->getCNSEnd(),
                        .gas = isOnLoop() ? 0 : gasIndex_ + diluents,
                        .temperature = lastTemperature_,
                        .stopDepth = dive_->getCurrentStop().depth,
                        .stopTime = dive_->getCurrentStop().time,
                        .noStopTime = dive_->getNoDecoTime(),
                        .timeToSurface = dive_->getTimeToSurface()};
    if (setup_.isClosedCircuit)
        sample.isOpenCircuit = !isOnLoop_;
    if (isOnLoop())
        sample.setPoint = setPoint_;
    notes_.samples->addObject(sample.toDictionary());
    notes_.lastLog = time;
}

// At the surface

void DiveComputerCore::updateSurface(double time) {
    constexpr double interval = 60, step = 300, longest = 48 * 3600;
    constexpr double cabinPressure = 75300; // Pa
    if (!previousDive_ || (lastSurfaceUpdate_ > 0 && time - lastSurfaceUpdate_ < interval))
        return;
    // A copy, because the rest below runs up to 48 h ahead and must not touch the tissues that the
    // next dive starts from.
    const Owned<Tissues> tissues = copyOf(*previousDive_->getTissues());
    const auto rest = [&](double duration) {
        TissueGroup::loadAllTissues(tissues,
                                    {.ambientPressure = setup_.water.surfacePressure,
                                     .nitrogenFraction = airNitrogenFraction,
                                     .heliumFraction = 0,
                                     .duration = duration},
                                    false);
    };
    const auto holdsForAll = [&](auto condition) {
        for (const auto& tissue : Tissues::items(tissues))
            if (!condition(*tissue))
                return false;
        return true;
    };
    const auto mayFly = [&](const TissueGroup& tissue) {
        return tissue.getCeiling(setup_.gradientFactors.low) <= cabinPressure;
    };
    const auto isDesaturated = [&](const TissueGroup& tissue) {
        return tissue.isDesaturated(setup_.water.surfacePressure);
    };

    // A clock that was set back can put time before the end of the dive; that counts as no rest.
    rest(std::max(0.0, time - previousDive_->getEnd()));
    double noFly = NAN, elapsed = 0;
    // The tissues are checked before each rest of 300 s, so 0 is a possible answer, and 576 steps
    // are the most.
    for (;; elapsed += step) {
        if (std::isnan(noFly) && holdsForAll(mayFly))
            noFly = elapsed;
        if (elapsed >= longest || holdsForAll(isDesaturated))
            break;
        rest(step);
    }
    desaturationRemaining_ = elapsed;
    // Tissues that don't allow a flight after 48 h give 48 h, not 0.
    noFlyRemaining_ = std::isnan(noFly) ? elapsed : noFly; // a loaded diver must not read that he may fly
    lastSurfaceUpdate_ = time;
}
