/*
 * Turns the live computer into a dictionary and back. saveState writes settings, times, notes and
 * the encoded dives; restoreState reads the same keys, with a default for those that are missing.
 * Its order matters: the setup supplies defaults, the clock limits the times that follow, and the
 * dive comes last because restoreDive corrects members that were read before. A new member that
 * has to survive a restart needs a line in both methods.
 */
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/PhysicalUnits.h"
#include "DiveComputers/DiveComputerCore.h"
#include "Model/LogNames.h"

// The state that the host keeps over a restart, also in the middle of a dive. Log samples never change once
// they are written, and so the state shares them.

namespace {
double celsius(double kelvin) {
    return temperatureFromKelvin(kelvin, TemperatureUnit::Celsius);
}
} // namespace

NN<BaseDictionary> DiveComputerCore::saveState() const {
    // "dive_event_since" serves two members: surfacedSince_ during a dive, submergedSince_
    // otherwise. restoreState tells them apart by whether there is a "dive". The setup is copied,
    // so that the state doesn't follow later changes.
    const NN<BaseDictionary> state = BaseDictionary::dictionaryWithKeysAndValues({
        {"version", 1},
        {"setup", copyOf(*setupDictionary_)},
        {"gas_index", gasIndex_},
        {"on_loop", isOnLoop_},
        {"setpoint", setPoint_},
        {"bailout_used", notes_.isBailoutUsed},
        {"setpoint_first", notes_.setPointFirst},
        {"setpoint_min", notes_.setPointMin},
        {"setpoint_max", notes_.setPointMax},
        {"dive_event_since", dive_ ? surfacedSince_ : submergedSince_},
        {"last_sample", clock_.latest()},
        {"last_model", notes_.lastModelUpdate},
        {"last_deco", notes_.lastStops},
        {"last_log", notes_.lastLog},
        {"sensor_limit_since", sensorLimitSince_},
        {"last_depth", depth_},
        {"last_known_depth", lastKnownDepth_},
        {"depth_time_sum", notes_.depthTimeSum},
        {"had_stop", notes_.hadStop},
        {"pending_given", isPendingGiven_},
        {"no_fly_until", noFlyUntil_},
        {"log_samples", notes_.samples->copy(CopyMode::Shared)},
        {"alarms", notes_.alarms.toDictionary()},
        {"bottom_temperature_depth", notes_.bottomTemperatureDepth},
        {"pending_dive", pendingDive_},
        {"next_gas_index", diveGasIndex_},
        {"older_since", clock_.olderSince()},
        {"down_since", diveStart_},
        {"sensor_failed_since", sensorFailedSince_},
    });
    state->setDoubleForKey(celsius(lastTemperature_), "last_temperature"); // unless it is unknown
    state->setDoubleForKey(celsius(notes_.lowestTemperature), "min_temperature");
    state->setDoubleForKey(celsius(notes_.bottomTemperature), "bottom_temperature");
    // The setup of the dive is stored beside the current one, as restoreDive rebuilds the model
    // from it.
    if (dive_)
        state->setObjectsForKeys(
            {{"dive", dive_->encodeToDictionary().nonNull()}, {"dive_setup", copyOf(*diveSetup_)}});
    if (previousDive_)
        state->setObjectForKey(previousDive_->encodeToDictionary().nonNull(), "previous_dive");
    return state;
}

bool DiveComputerCore::restoreState(const NN<BaseDictionary>& state) {
    const auto number = [&](KeyRef key, double defaultValue = 0) {
        return BaseDictionary::numberForKey(state, key, defaultValue);
    };
    const auto flag = [&](KeyRef key) { return BaseDictionary::boolForKey(state, key); };
    // A missing temperature becomes NaN, which means unknown; a default of 0 would pass for a real
    // 0 °C.
    const auto kelvin = [&](KeyRef key) {
        return temperatureToKelvin(number(key, NAN), TemperatureUnit::Celsius);
    };
    // Clamped before the cast, because converting a negative or too large double to uint32_t is
    // undefined: -1 becomes 0, and 1e12 becomes 1e9, which still fits.
    const auto index = [&](KeyRef key, double defaultValue) {
        return static_cast<uint32_t>(std::clamp(number(key, defaultValue), 0.0, 1e9));
    };
    // A stored value that isSetPoint turns down gives way to the default.
    const auto setPoint = [&](KeyRef key, double defaultValue) {
        return LiveSetup::isSetPoint(number(key)) ? number(key) : defaultValue;
    };
    const PN<BaseDictionary> setup = BaseDictionary::dictionaryForKey(state, "setup");
    // A missing version reads as 0 and is refused. Nothing has been changed up to here, so a
    // refused state leaves the computer as it was.
    if (!setup || !(number("version") >= 1))
        return false;

    dive_ = nullptr;
    auto previous = makeObject<LoggedDive>();
    // A previous dive that can't be decoded is dropped, and the restore goes on without it.
    const bool hasPrevious =
        previous->decodeFromDictionary(BaseDictionary::dictionaryForKey(state, "previous_dive"));
    previousDive_ = hasPrevious ? std::move(previous) : nullptr;

    // Has to come before the lines below, which take the start gas and the low setpoint from
    // setup_ as defaults.
    readSetup(setup.nonNull());
    gasIndex_ = index("gas_index", 0);
    // Earlier versions had another name for it, and only during a dive.
    diveGasIndex_ = index("next_gas_index", index("dive_gas_index", setup_.startGas));
    isOnLoop_ = flag("on_loop");
    setPoint_ = setPoint("setpoint", setup_.setPointLow);
    // Fresh notes also empty the samples and clear whatever isn't read back below.
    notes_ = DiveNotes(setPoint_);
    notes_.isBailoutUsed = flag("bailout_used");
    notes_.setPointMin = setPoint("setpoint_min", setPoint_);
    notes_.setPointMax = setPoint("setpoint_max", setPoint_);
    notes_.setPointFirst = setPoint("setpoint_first", notes_.setPointMin);

    const double latest = number("last_sample");
    clock_ = isTime(latest) ? ReadingClock(latest, number("older_since")) : ReadingClock();
    // No stored time may lie after the latest reading, or durations would become negative: with a
    // latest of 1000, a stored 1200 becomes 1000. The clock must be restored first.
    const auto time = [&](KeyRef key, double defaultValue = 0) {
        return std::clamp(number(key, defaultValue), 0.0, clock_.latest());
    };
    const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(state, "dive");
    // Only one of the two can be set, depending on whether a dive is in progress.
    submergedSince_ = dive ? 0 : time("dive_event_since");
    surfacedSince_ = dive ? time("dive_event_since") : 0;
    notes_.lastModelUpdate = time("last_model");
    notes_.lastLog = time("last_log");
    sensorLimitSince_ = time("sensor_limit_since");
    // Falls back on submergedSince_, which must have been read by now.
    diveStart_ = time("down_since", submergedSince_);
    sensorFailedSince_ = time("sensor_failed_since");
    depth_ = number("last_depth");
    lastKnownDepth_ = number("last_known_depth");
    notes_.depthTimeSum = number("depth_time_sum");
    notes_.hadStop = flag("had_stop");
    isPendingGiven_ = flag("pending_given");
    // Not limited by the clock, since this time normally lies in the future.
    noFlyUntil_ = number("no_fly_until");
    lastTemperature_ = kelvin("last_temperature");
    notes_.lowestTemperature = kelvin("min_temperature");
    notes_.bottomTemperature = kelvin("bottom_temperature");
    notes_.bottomTemperatureDepth = number("bottom_temperature_depth");
    // Neither is in the state, so both start over.
    recent_.clear();
    lastSurfaceUpdate_ = 0;

    for (const auto& sample : BaseDictionary::dictionariesForKey(state, "log_samples"))
        notes_.samples->addObject(sample);
    notes_.alarms = DiveAlarms::fromDictionary(BaseDictionary::dictionaryForKey(state, "alarms"));
    pendingDive_ = BaseDictionary::dictionaryForKey(state, "pending_dive");

    // Comes last, as a failure in there resets two of the times read above. The restore succeeds
    // even then, only without a dive.
    if (dive)
        restoreDive(dive.nonNull(), BaseDictionary::dictionaryForKey(state, "dive_setup"));
    return true;
}

void DiveComputerCore::restoreDive(const NN<BaseDictionary>& stored, const PN<BaseDictionary>& diveSetup) {
    diveSetup_ = diveSetup ? diveSetup : PN<BaseDictionary>(setupDictionary_);
    // The stops must not change: the model goes on with what the dive began with.
    LiveSetup setup(diveSetup_);
    // What the encoded dive says about gradient factors, and below about water, goes before its
    // setup, which only fills gaps.
    const auto gradientFactor = [&](KeyRef key, double defaultValue) {
        return LiveSetup::gradientFactor(BaseDictionary::numberForKey(stored, key), defaultValue);
    };
    setup.gradientFactors = {gradientFactor("gf_low", setup.gradientFactors.low),
                             gradientFactor("gf_hi", setup.gradientFactors.high)};
    setup.water.type = storedLogValue(BaseDictionary::objectForKey(stored, "water"), setup.water.type);
    // Stays local until it has been decoded, so that a failure leaves dive_ null and not half
    // filled.
    auto dive = makeDive(BaseDictionary::numberForKey(stored, "start", 0), setup);
    if (!dive->decodeFromDictionary(stored)) {
        DebugManager::log(LogLevel::Error, "Dive computer: the dive in progress could not be restored; the "
                                           "tissues of the last dive are kept");
        surfacedSince_ = sensorFailedSince_ = 0; // they told when that dive may have ended
        return;
    }
    dive_ = std::move(dive);
    // Only the water is taken over from the dive, because the screen's gas figures are computed
    // with setup_.water. The other current settings stay as they were read.
    setup_.water = setup.water;
    applySetup();
    dive_->refresh();
}
