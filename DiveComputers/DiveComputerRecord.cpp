/*
 * Closes a dive and turns it into what the log takes over: a record, and the log entry made from
 * it. Both ways to the end meet in finishDive, which completes the model, has the record written
 * from dive_, notes_ and setup_, and then sets the shared state back for the surface. The order
 * matters, as all that reads dive_ must run before it is cleared. The result waits in pendingDive_
 * until endDive hands it out.
 */
#include "Core/Utility/PhysicalUnits.h"
#include "DiveComputers/DiveComputerCore.h"
#include "DiveComputers/RecordValue.h"
#include "DiveLog/LogEntry.h"

#include <algorithm>

// What becomes of a dive that has ended. Its record begins with the first reading at depth and ends with the
// first one at the surface, while the tissues go on to the last reading.

PN<BaseDictionary> DiveComputerCore::endDive() {
    if (dive_)
        finishDive(std::max(clock_.latest(), dive_->getLastSampleTime()));
    // A finished dive is given out once. A second call returns null until finishDive has stored
    // another and cleared the flag.
    if (isPendingGiven_)
        return nullptr;
    isPendingGiven_ = static_cast<bool>(pendingDive_);
    return pendingDive_;
}

void DiveComputerCore::finishDive(double end) {
    // After a normal ascent the model is already past `end`, the first reading at the surface.
    // After a rise in doubt it has waited, and must catch up here before the record reads its
    // values.
    if (end > dive_->getLastSampleTime())
        updateDive(end, CurrentDive::Stops::Compute);
    if (end > notes_.lastLog)
        logSample(end);

    const NN<BaseDictionary> record = writeComputerDive(end);
    PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(setupDictionary_, "computer");
    if (!computer)
        computer = BaseDictionary::dictionaryWithKeysAndValues({{"model", "Apple Watch"}});
    pendingDive_ = BaseDictionary::dictionaryWithKeysAndValues(
        {{"dive", record}, {"entry", LogEntry::fromComputerDive(record, computer, setup_.utcOffset)}});
    isPendingGiven_ = false;
    // Needs the dive before this one in previousDive_, so it must run before that is replaced
    // below.
    noFlyUntil_ = noFlyUntil(end);

    // The finished dive is kept without its samples, for the intervals and tissues of the next
    // one. If it cannot be decoded, there is no previous dive.
    const NN<BaseDictionary> stored = dive_->encodeToDictionary().nonNull();
    stored->removeObjectForKey("samples");
    auto finished = makeObject<LoggedDive>();
    previousDive_ = finished->decodeFromDictionary(stored) ? std::move(finished) : nullptr;

    dive_ = nullptr;
    diveSetup_ = nullptr;
    setup_.water = LiveSetup(setupDictionary_).water; // one given in the dive
    notes_.alarms = {};
    notes_.samples = makeObject<BaseArray>();
    isOnLoop_ = setup_.isClosedCircuit;
    // Who ended on a rich gas begins the next dive on another, which loads him with more nitrogen.
    gasIndex_ = isActiveGas(diveGasIndex_) ? diveGasIndex_ : setup_.startGas;
    setPoint_ = std::min(setPoint_, notes_.setPointFirst); // likewise
    surfacedSince_ = lastSurfaceUpdate_ = 0;
    updateSurface(std::max(end, clock_.latest()));
}

// A dive that starts 20 h after the last one ended gives 18 h even without a stop; one that starts
// 24 h after it, or later, gives 12 h.
double DiveComputerCore::noFlyUntil(double end) const {
    constexpr double hour = 3600, day = 24 * hour;
    const bool isRepetitive = previousDive_ && dive_->getStart() - previousDive_->getEnd() < day;
    return end + (isRepetitive || notes_.hadStop ? 18 : 12) * hour;
}

NN<BaseDictionary> DiveComputerCore::writeComputerDive(double end) const {
    constexpr double slack = 0.5; // s: the times of log samples are rounded
    const double duration = std::max(0.0, end - dive_->getStart());

    const auto gases = makeObject<BaseArray>();
    const auto addGas = [&](const GasBlend& gas, bool isDiluent) {
        const auto entry = BaseDictionary::dictionaryWithKeysAndValues(
            {{"oxygen", gas.getOxygenFraction()}, {"helium", gas.getHeliumFraction()}});
        if (setup_.isClosedCircuit)
            entry->setObjectForKey(isDiluent, "diluent");
        gases->addObject(entry);
    };
    if (setup_.isClosedCircuit)
        addGas(*setup_.diluent, true);
    for (const auto& gas : GasBlends::items(setup_.gases))
        addGas(*gas, false);

    const auto samples = makeObject<BaseArray>();
    // If he surfaces 1800 s into the dive, it is finished at 1860 s, but samples later than 1800.5
    // s stay out of the record.
    for (const auto& sample : BaseArray::items<BaseDictionary>(notes_.samples))
        if (BaseDictionary::numberForKey(sample, "t", 0) <= duration + slack)
            samples->addObject(sample);

    // Indexed by the water type, so the order must match that of its enum, and a new type needs a
    // density here.
    const double densities[] = {1030, 1020, 1000}; // kg/m³
    // The pressure is rounded to whole hPa and written in bar: 101325 Pa becomes 1.013. CNS is a
    // fraction in the model and a percentage here.
    const NN<BaseDictionary> record = BaseDictionary::dictionaryWithKeysAndValues(
        {{"start", dive_->getStart() + setup_.utcOffset}, // on the diver's clock
         {"utc_offset", setup_.utcOffset},
         {"duration", inWhole(duration)},
         {"max_depth", inHundredths(dive_->getMaxDepth())},
         {"mode", setup_.isClosedCircuit ? "Rebreather" : "Open circuit"},
         {"gas_mixes", gases},
         {"samples", samples},
         {"water_density", densities[static_cast<size_t>(setup_.water.type)]},
         {"atmospheric", std::round(setup_.water.surfacePressure / 100) / 1000},
         {"cns_start", inTenths(dive_->getCNSStart() * 100)},
         {"cns_end", inTenths(dive_->getCNSEnd() * 100)},
         {"deco_model", "Bühlmann ZH-L16C"},
         {"gf_low", setup_.gradientFactors.low},
         {"gf_high", setup_.gradientFactors.high},
         {"computer", BaseDictionary::dictionaryForKey(setupDictionary_, "computer")}});
    // A dive without length has no average, and dividing would give no number.
    if (duration > 0)
        record->setObjectForKey(inHundredths(notes_.depthTimeSum / duration), "average_depth");
    // NaN stands for a temperature that was never measured, and its key is left out.
    const auto addTemperature = [&](double kelvin, KeyRef key) {
        if (!std::isnan(kelvin))
            record->setObjectForKey(inTenths(temperatureFromKelvin(kelvin, TemperatureUnit::Celsius)), key);
    };
    addTemperature(notes_.lowestTemperature, "water_temperature");
    addTemperature(notes_.bottomTemperature, "bottom_temperature");
    if (setup_.isClosedCircuit)
        record->setObjectsForKeys({{"setpoint_low", notes_.setPointMin},
                                   {"setpoint_high", notes_.setPointMax},
                                   {"bailout", notes_.isBailoutUsed}});
    return record;
}
