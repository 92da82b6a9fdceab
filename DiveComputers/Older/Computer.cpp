/*
 * Runs a dive computer on pressure readings: it recognises dives, follows them, stores them and
 * describes the screen. registerPressure() turns a reading into a depth and gives it to
 * detectStart() or followDive(), depending on whether dive_ is set. A finished dive waits in
 * unstoredDives_ until storeDives() gets it into the database, and a copy in a file lets load()
 * take up a dive that was interrupted. thresholdSince_ serves both states: out of a dive it is
 * when he went below 1 m, in a dive when he came up. New settings and gases reach the running dive
 * through updateGases().
 */
#include "DiveComputers/Older/Computer.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "DiveComputers/LiveSetup.h"
#include "Model/CompositeUnit.h"

#include <algorithm>
#include <utility>

namespace {
constexpr double surfaced = 0.5; // m
}

Computer::Computer(const NN<BaseString>& folder)
    : BaseThread(*this, ThreadFlags::OnDemand | ThreadFlags::Unretained), folder_(folder),
      database_(makeObject<DivesDatabase>(folder->stringByAppendingPathComponent("logbook.sql"))),
      keptDivePath_(folder->stringByAppendingPathComponent("CurrentDive.json")) {
    technicalGases_->addObject(GasBlend::air());
    bailoutGases_->addObject(GasBlend::air());
    applyUnits();
    updateGases();
}

// What is still queued, such as the last copy of a dive, gets written here once the thread has
// stopped.
Computer::~Computer() {
    stop();
    runPendingFunctions();
}

// Settings

void Computer::load() {
    BaseFile::createDirectoryAtPath(folder_, true);
    // Asked before loading, so that defaults are saved only where there was no file; one that
    // can't be read stays as it is.
    const bool isNew = !BaseFile::existsAtPath(folder_->stringByAppendingPathComponent("Computer.json"));
    if (loadFromJSONFile(folder_))
        setProcessUnitsMode(getUnitsMode());
    else if (isNew)
        save();
    resumeDive();
}

NN<BaseDictionary> Computer::settings() const {
    const NN<BaseDictionary> result =
        BaseDictionary::dictionaryWithKeysAndValues({{"dive_mode", nameOf(mode_)},
                                                     {"rec_conservatism", nameOf(conservatism_)},
                                                     {"Water_type", nameOf(water_.type)},
                                                     {"Units_mode", nameOf(getUnitsMode())},
                                                     {"set_point", setPoint_},
                                                     {"GF_low", gradientFactors_.low},
                                                     {"GF_hi", gradientFactors_.high},
                                                     {"Disable_Helium_Penalty", isHeliumPenaltyDisabled_}});
    return result;
}

// The factors go to the dive before updateGases(), whose refresh() then reckons with them. A new
// water type leaves the running dive alone, as water() takes the dive's own.
void Computer::setSettings(const NN<BaseDictionary>& settings) {
    readSettings(settings);
    applyConservatism();
    updateGases();
    setProcessUnitsMode(getUnitsMode());
}

// Each setting falls back to its present value, so a dictionary may hold just the changes. Numbers
// may be texts, and factors may be per cent: "40" gives 0.4.
void Computer::readSettings(const NN<BaseDictionary>& settings) {
    const auto number = [&](KeyRef key) {
        return BaseDictionary::numberForKey(settings, key, NAN, NumberTexts::Accept);
    };
    mode_ = readEnumValue(settings, "dive_mode", mode_);
    conservatism_ = readEnumValue(settings, "rec_conservatism", conservatism_);
    water_.type = readEnumValue(settings, "Water_type", water_.type);
    setUnitsMode(unitsModeNamed(BaseDictionary::stringForKey(settings, "Units_mode"), getUnitsMode()));
    if (LiveSetup::isSetPoint(number("set_point")))
        setPoint_ = number("set_point");
    gradientFactors_ = {LiveSetup::gradientFactor(number("GF_low"), gradientFactors_.low),
                        LiveSetup::gradientFactor(number("GF_hi"), gradientFactors_.high)};
    isHeliumPenaltyDisabled_ =
        BaseDictionary::boolForKey(settings, "Disable_Helium_Penalty", isHeliumPenaltyDisabled_);
    applyUnits();
}

void Computer::applyUnits() {
    temperatureFormatter_->setUnitTag(getUnitsMode() == UnitsMode::Imperial ? "dF"_S : "dC"_S);
}

void Computer::applyConservatism() {
    if (!dive_)
        return;
    const auto [low, high] = currentGradientFactors();
    dive_->setGradientFactors(low, high, mode_ != ComputerMode::Recreational && isHeliumPenaltyDisabled_);
}

// GF_low and GF_hi count outside of recreational mode only; there the conservatism has its fixed
// pairs. The last return is for a value that is none of the three and takes the most cautious
// pair.
ComputationParameters::GradientFactors Computer::currentGradientFactors() const {
    if (mode_ != ComputerMode::Recreational)
        return gradientFactors_;
    switch (conservatism_) {
    case Conservatism::Low:
        return {0.95, 0.95};
    case Conservatism::Medium:
        return {0.5, 0.85};
    case Conservatism::High:
        return {0.35, 0.75};
    }
    return {0.35, 0.75};
}

bool Computer::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    if (!DiveModelObjectAbstract::loadFromDictionary(dictionary))
        return false;
    constexpr double lowestPressure = 50000, highestPressure = 110000;
    // Decodes into a fresh gas, so that a half-read or invalid one doesn't touch the present gas,
    // which then stays.
    const auto readGas = [&](KeyRef key, Owned<GasBlend> standard) {
        auto gas = makeObject<GasBlend>(airOxygenFraction, 0.0);
        return gas->decodeFromDictionary(BaseDictionary::dictionaryForKey(dictionary, key)) &&
                       gas->validate(makeObject<BaseDictionary>())
                   ? gas
                   : std::move(standard);
    };
    recreationalGas_ = readGas("rec_gas", recreationalGas_);
    diluent_ = readGas("ccr_gas", diluent_);
    // A missing key keeps the present list, while an empty array empties it.
    for (const auto& [gases, key] :
         {std::pair(technicalGases_, KeyRef("tec_gas")), std::pair(bailoutGases_, KeyRef("bailout_gas"))})
        if (BaseDictionary::arrayForKey(dictionary, key))
            gases->setArray(gasesFromDictionary(dictionary, key));
    const double pressure = pressureFromDictionary(dictionary, "surface_pressure", water_.surfacePressure);
    // Pressures outside of 50000 to 110000 Pa are passed over, NaN too, since depths are reckoned
    // from this one.
    if (pressure >= lowestPressure && pressure <= highestPressure)
        water_.surfacePressure = pressure;
    readSettings(dictionary);
    updateGases();
    return true;
}

NN<BaseDictionary> Computer::saveToDictionary() const {
    const NN<BaseDictionary> result = DiveModelObjectAbstract::saveToDictionary();
    result->addEntriesFromDictionary(settings());
    result->setObjectsForKeys(
        {{"rec_gas", recreationalGas_->encodeToDictionary()}, {"ccr_gas", diluent_->encodeToDictionary()}});
    encodeArray(technicalGases_, result, "tec_gas");
    encodeArray(bailoutGases_, result, "bailout_gas");
    writePressure(water_.surfacePressure, result, "surface_pressure");
    return result;
}

// Gases

NN<GasBlends> Computer::gasesFromDictionary(const PN<BaseDictionary>& dictionary, KeyRef key) {
    const NN<GasBlends> gases = makeObject<GasBlends>();
    gases->setArray(decodeArray(dictionary, key, *GasBlend::air()));
    gases->removeObjectsPassingTest([](const NN<BaseObject>& gas) {
        return !static_cast<const GasBlend&>(*gas).validate(makeObject<BaseDictionary>());
    });
    return gases;
}

NN<GasBlends> Computer::editableGases() const {
    const NN<GasBlends> gases = makeObject<GasBlends>();
    switch (mode_) {
    case ComputerMode::Recreational:
        gases->addObject(recreationalGas_);
        break;
    case ComputerMode::Technical:
        gases->addObjectsFromArray(technicalGases_);
        break;
    case ComputerMode::Rebreather:
        gases->addObject(diluent_);
        break;
    case ComputerMode::Bailout:
        gases->addObjectsFromArray(bailoutGases_);
        break;
    }
    return gases;
}

// Recreational and rebreather mode take just the first gas, so there the list mustn't be empty. In
// the other modes it may be: selectedGas() then answers air.
void Computer::setEditableGases(const NN<GasBlends>& gases) {
    switch (mode_) {
    case ComputerMode::Recreational:
        recreationalGas_ = GasBlends::objectAtIndex(gases, 0).nonNull();
        break;
    case ComputerMode::Technical:
        technicalGases_->setArray(gases);
        break;
    case ComputerMode::Rebreather:
        diluent_ = GasBlends::objectAtIndex(gases, 0).nonNull();
        break;
    case ComputerMode::Bailout:
        bailoutGases_->setArray(gases);
        break;
    }
    updateGases();
}

// Can change a gas of the list: when none is selected, the first one is made active and selected,
// so that the next call finds it at once.
NN<GasBlend> Computer::selectedGas(const NN<GasBlends>& gases) {
    for (const auto& gas : GasBlends::items(gases))
        if (gas->isSelected())
            return gas;
    const PN<GasBlend> first = GasBlends::objectAtIndex(gases, 0);
    if (!first)
        return GasBlend::air(); // there must be something to breathe; the list stays as the diver left it
    DebugManager::log(LogLevel::Error, "No active gas, activating first item");
    first->setActive(true);
    first->setSelected(true);
    return first.nonNull();
}

void Computer::updateGases() {
    const auto available = makeObject<GasBlends>();
    const auto addActive = [&](const GasBlends& gases) {
        for (const auto& gas : GasBlends::items(borrow(&gases)))
            if (gas->isActive())
                available->addObject(gas);
    };
    switch (mode_) {
    case ComputerMode::Recreational:
        activeGas_ = recreationalGas_;
        break;
    case ComputerMode::Technical:
        activeGas_ = selectedGas(technicalGases_);
        addActive(*technicalGases_);
        break;
    case ComputerMode::Rebreather:
        activeGas_ = diluent_;
        addActive(*bailoutGases_);
        break;
    case ComputerMode::Bailout:
        activeGas_ = selectedGas(bailoutGases_);
        addActive(*bailoutGases_);
        break;
    }
    if (!dive_)
        return;
    // The breathed gas may still be missing from the list: the diluent isn't added above, and a
    // selected gas needn't be active.
    available->addObjectIfAbsent(activeGas_);
    dive_->setDiveMode(diveMode());
    dive_->setSetpoint(setPoint_);
    dive_->setCurrentGas(activeGas_);
    dive_->setAvailableGases(available);
    dive_->refresh(); // a bailout may make the way up much longer
}

// Looked up by the value of mode_, so the order has to match ComputerMode, and a new mode needs an
// entry here, or the index runs past the end.
DiveMode Computer::diveMode() const {
    constexpr DiveMode modes[] = {DiveMode::OpenCircuit, DiveMode::OpenCircuit,
                                  DiveMode::ClosedCircuitRebreather, DiveMode::Bailout};
    return modes[static_cast<size_t>(mode_)];
}

// Dives

PN<LoggedDive> Computer::lastDive() {
    // The flag and not the pointer tells whether the database was asked, so an empty logbook isn't
    // asked again each time. finishDive() sets both, which makes a dive count before it is stored.
    if (!isLastDiveKnown_)
        lastDive_ = database_->lastDive();
    isLastDiveKnown_ = true;
    return lastDive_;
}

void Computer::startDive(double start, WaterType water) {
    DebugManager::log(LogLevel::Warning, "Dive did start !");
    const auto computation = makeObject<ComputationParameters>();
    computation->setUnitsMode(getUnitsMode()); // in feet the stops lie on other depths
    const auto [low, high] = currentGradientFactors();
    computation->setGradientFactors(low, high);
    const auto parameters = makeObject<DiveParameters>();
    parameters->setWaterType(water);
    parameters->setPressureAtSeaLevel(water_.surfacePressure);
    parameters->setDiveMode(diveMode());
    dive_ = makeObject<CurrentDive>(start, lastDive(), computation, parameters);
    // With 0 the first keepDive() writes at once, the times being far beyond 60 s.
    keptAt_ = 0;
    applyConservatism();
    updateGases();
}

void Computer::resumeDive() {
    constexpr double second = 1, day = 24 * 3600;
    const auto kept = makeObject<LoggedDive>();
    // A kept dive that starts within a second of the last one in the logbook has been stored
    // already, and only its file is left.
    if (!kept->decodeFromFile(keptDivePath_) ||
        (lastDive() && std::fabs(lastDive()->getStart() - kept->getStart()) < second)) // it has ended
        return;
    startDive(kept->getStart(), kept->getWaterType());
    // Needs the dive that startDive() has made with the present settings; the file then fills in
    // what had happened so far.
    dive_->decodeFromFile(keptDivePath_);
    clock_ = ReadingClock(dive_->getLastSampleTime(), 0);
    lastDepth_ = dive_->getDepth();
    // At the surface it is over. So it is when the clock was ahead, since no reading would count until then.
    if (lastDepth_ < surfaced || clock_.latest() > BaseDate::getTimestamp() + day)
        return finishDive();
    dive_->refresh();
}

void Computer::keepDive(double time) {
    constexpr double interval = 60, intervalAtSurface = 10; // s; there he may soon switch off
    if (time - keptAt_ < (thresholdSince_ > 0 ? intervalAtSurface : interval))
        return;
    keptAt_ = time;
    // Encoded here and written on the thread: the dive can go on changing meanwhile, and the
    // caller doesn't wait for the disk.
    performOnThread(this, [dive = Owned<BaseDictionary>(dive_->encodeToDictionary()), path = keptDivePath_] {
        dive->writeToFile(path);
    });
}

void Computer::finishDive() {
    DebugManager::log(LogLevel::Warning, "Dive did end !");
    // Readings in doubt were not added, so the dive may still end at depth. If he came up at 1000
    // and the last sample is of 990, a sample at the surface for 1000 closes it. This needs dive_,
    // also for water(), and so precedes the reset.
    if (thresholdSince_ > dive_->getLastSampleTime())
        addToDive({thresholdSince_, 0}, water().surfacePressure);
    lastDive_ = dive_;
    isLastDiveKnown_ = true;
    unstoredDives_->addObject(dive_);
    dive_ = nullptr;
    thresholdSince_ = 0;
    storeDives();
}

void Computer::storeDives() {
    while (const PN<LoggedDive> dive = BaseTypedArray<LoggedDive>::objectAtIndex(unstoredDives_, 0)) {
        // A failed commit keeps this dive and those behind it for the next call, which comes with
        // a reading at the surface or with the surface interval. The file is deleted only when
        // none is left, on the thread that also writes it.
        if (!database_->commitDive(*dive))
            return;
        unstoredDives_->removeObjectAtIndex(0);
        if (BaseArray::count(unstoredDives_) == 0)
            performOnThread(this, [path = keptDivePath_] { BaseFile::deleteFile(path); });
    }
}

WaterColumn Computer::water() const {
    return {dive_ ? dive_->getWaterType() : water_.type, water_.surfacePressure};
}

void Computer::registerPressure(double ambientPressure, double temperature, double time) {
    BaseAutoreleasePool pool;
    if (!(ambientPressure > 0) || !std::isfinite(ambientPressure) || !std::isfinite(time))
        return;
    const Reading reading = {time, depthFromAbsolutePressure(ambientPressure, water())};
    // Has to be taken before follow() gets the new reading and lastDepth_ is overwritten, since
    // the checks below compare the two.
    const Reading last = {clock_.latest(), lastDepth_};
    if (!clock_.follow(reading, static_cast<bool>(dive_), lastDive_))
        return;
    temperature_ = temperature;
    lastDepth_ = reading.depth;
    if (time < last.time) { // the clock was set back
        thresholdSince_ = 0;
    } else if (ReadingClock::isDiveOver(last, time, dive_ && thresholdSince_ > 0)) {
        if (dive_)
            finishDive();
        thresholdSince_ = 0;
    }
    // No else before this: a dive that just ended can give way to a new one, and the reading that
    // starts a dive is also followed in it.
    if (!dive_)
        detectStart(last, reading);
    if (dive_)
        followDive(reading, ambientPressure);
    else
        storeDives();
}

// A dive begins after 29 s below 1 m. With readings at 100, 110, 120 and 130 s, the first sets
// thresholdSince_ and diveStart_, and the one at 130 starts the dive. thresholdSince_ is then
// still set, but followDive() clears it with the same reading, which lies deeper than 0.5 m.
void Computer::detectStart(const Reading& last, const Reading& reading) {
    constexpr double shallowest = 1, shortest = 29, longestStep = 60; // m, s
    const auto [time, depth] = reading;
    if (!(depth > shallowest)) {
        thresholdSince_ = 0;
    } else if (thresholdSince_ == 0) {
        thresholdSince_ = time;
        // finishDive() leaves sensorFailedSince_ as it is, so that after a jump back down
        // diveStart() still gets the time when the sensor fell into doubt.
        if (!ReadingClock::isJump(last, reading)) // he has really been up
            sensorFailedSince_ = 0;
        diveStart_ = clock_.diveStart(last, reading, sensorFailedSince_);
    } else if (time - thresholdSince_ >= shortest) {
        startDive(diveStart_, water_.type);
        if (time - diveStart_ > longestStep) // he may have been at the first depth all the time
            dive_->stayAt(last.depth, diveStart_);
    }
}

// At 0.7 m a dive goes on, though none would begin. Above 0.5 m he has 59 s to go back down: up at
// 1000, the first reading from 1059 on ends the dive. In these seconds readings are still added,
// unless the rise was in doubt; a reading from 0.5 m down clears the doubt.
void Computer::followDive(const Reading& reading, double ambientPressure) {
    constexpr double shortestEnd = 59; // s
    const auto [time, depth] = reading;
    if (depth >= surfaced) {
        thresholdSince_ = sensorFailedSince_ = 0;
    } else if (thresholdSince_ == 0) {
        thresholdSince_ = time;
        if (ReadingClock::isRiseInDoubt({dive_->getLastSampleTime(), dive_->getDepth()}, reading))
            sensorFailedSince_ = time;
    }
    if (sensorFailedSince_ == 0)
        addToDive(reading, ambientPressure);
    if (thresholdSince_ > 0 && time - thresholdSince_ >= shortestEnd)
        finishDive();
    else
        keepDive(time);
}

void Computer::addToDive(const Reading& reading, double ambientPressure) {
    constexpr double roomTemperature = 293.15; // K
    const auto [time, depth] = reading;
    // bridgeGap() has to see the dive before the new sample is in it. Without a measured
    // temperature the dive gets 20 °C, while the screen shows none.
    dive_->bridgeGap(depth, ambientPressure, time);
    dive_->addSample(depth, ambientPressure, time, std::isnan(temperature_) ? roomTemperature : temperature_,
                     CurrentDive::Stops::Compute);
}

// The screen

namespace {
// The numbers go to the screen as they are, so the order mustn't change.
enum class ColorMode : uint8_t { Normal, Bailout, Alarm };
enum class ValueFontStyle : uint8_t { Normal, Large };

NN<BaseDictionary> screenItem(const NN<BaseString>& label, const NN<BaseString>& value,
                              ColorMode color = ColorMode::Normal,
                              ValueFontStyle style = ValueFontStyle::Normal) {
    return BaseDictionary::dictionaryWithKeysAndValues({{"label", BaseLocalizationManager::localize(label)},
                                                        {"value", value},
                                                        {"color", static_cast<int>(color)},
                                                        {"style", static_cast<int>(style)}});
}

// Rounds up, 61 s to 2, so that a stop doesn't show 0 while it lasts.
NN<BaseString> inMinutes(double seconds) {
    return BaseString::stringWithFormat("%d", static_cast<int>(std::ceil(seconds / 60)));
}
} // namespace

// Stores dives too, in case no readings come. Without a last dive the time counts from 0 and so
// passes 999 h, which gives dashes. 5400 s give 1h30m and 40 h give 2 days; an end that lies ahead
// of the clock counts as 0 elapsed.
NN<BaseString> Computer::surfaceIntervalText() {
    constexpr double hour = 3600, longestInHours = 36 * hour, longest = 999 * hour;
    storeDives();
    const PN<LoggedDive> last = lastDive();
    const double now = BaseDate::getTimestamp();
    const double elapsed = std::max(0.0, now - (last ? last->getEnd() : 0));
    if (elapsed >= longest)
        return "--"_S;
    if (elapsed > longestInHours)
        return BaseString::stringWithFormat("%.0f %S", elapsed / (24 * hour),
                                            BaseLocalizationManager::localize("DAYS"_S));
    const int minutes = static_cast<int>(elapsed / 60);
    return BaseString::stringWithFormat("%dh%02dm", minutes / 60, minutes % 60);
}

NN<BaseDictionary> Computer::mainScreen() {
    constexpr double highestPPO2 = 1.65;
    const UnitsModeScope units(getUnitsMode());
    const NN<BaseString> unknown = "--"_S;
    const int seconds = dive_ ? static_cast<int>(dive_->getDuration()) : 0;
    const NN<CompositeUnit> fineDepth = CompositeUnit::fineDepth(0);
    const double depth = dive_ ? dive_->getDepth() : 0;
    // On the loop he breathes the setpoint, whatever the diluent would give.
    const double ppO2 = dive_ && mode_ == ComputerMode::Rebreather
                            ? dive_->getPPO2()
                            : activeGas_->getPPO2AtPressure(absolutePressureAtDepth(depth, water()));

    NN<BaseDictionary> deco = screenItem("kNDL"_S, unknown);
    NN<BaseString> temperature = unknown;
    if (dive_) {
        const auto [stopDepth, stopTime] = dive_->getCurrentStop();
        // Stop times round up and no-stop times down, each to the cautious side: 119 s of a stop
        // show 2 minutes, 119 s without one show 1.
        if (stopDepth > 0)
            deco = screenItem("kDeco"_S, BaseString::stringWithFormat(
                                             "%S\n%S", CompositeUnit::depth(0)->formatValue(stopDepth),
                                             inMinutes(stopTime)));
        else
            deco = screenItem(
                "kNDL"_S, BaseString::stringWithFormat("%d", static_cast<int>(dive_->getNoDecoTime() / 60)));
        if (!std::isnan(temperature_))
            temperature = temperatureFormatter_->stringForValue(
                temperatureFromKelvin(temperature_, TemperatureUnit::Celsius));
    }
    const NN<BaseDictionary> screen = BaseDictionary::dictionaryWithKeysAndValues(
        {{"gas_icon", BaseString::stringWithFormat("%S_small", activeGas_->getIconName())},
         {"dive_mode", BaseLocalizationManager::localize(nameOf(mode_))},
         {"0", dive_
                   ? screenItem("TIME"_S, BaseString::stringWithFormat("%d:%02d", seconds / 60, seconds % 60))
                   : screenItem("kSurface"_S, surfaceIntervalText())},
         {"1", screenItem("kTTS"_S, dive_ ? inMinutes(dive_->getTimeToSurface()) : unknown)},
         {"2",
          screenItem("DEPTH"_S, fineDepth->formatValue(depth), ColorMode::Normal, ValueFontStyle::Large)},
         {"3", deco},
         {"4", screenItem("kMax"_S, dive_ ? fineDepth->formatValue(dive_->getMaxDepth()) : unknown)},
         {"5", screenItem("kTemp"_S, temperature)},
         {"6", screenItem("GAS"_S, activeGas_->getShortName())},
         {"7", screenItem("kPPO2"_S, BaseString::stringWithFormat("%.2f", ppO2),
                          ppO2 > highestPPO2 ? ColorMode::Alarm : ColorMode::Normal)}});
    if (mode_ == ComputerMode::Bailout)
        screen->setObjectForKey(static_cast<int>(ColorMode::Bailout), "dive_mode_color");
    return screen;
}
