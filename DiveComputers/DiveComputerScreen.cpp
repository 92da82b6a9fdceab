/*
 * Judges the running dive against warning limits and packs everything the diver sees into one
 * nested dictionary. updateAlarms writes its verdicts to the notes, and addDiveToScreen reads them
 * from there, so a screen shows the alarms as of the last update. screenState builds the common
 * part and the gases, then adds either the dive's figures or the surface's, depending on whether
 * dive_ is set. ceiling, updateAlarms and addDiveToScreen use dive_ without a test and need a dive
 * in progress.
 */
#include "Core/Utility/PhysicalUnits.h"
#include "DiveComputers/DiveComputerCore.h"
#include "DiveComputers/RecordValue.h"

#include <algorithm>

// What warns the diver, and what he reads.

namespace {
// Both limits are exclusive: exactly 10 m/min raises nothing, 10.1 warns and 18.1 is a danger.
// screenState uses the same two, so that the level it shows agrees with the alarm.
constexpr double fastAscent = 10, dangerousAscent = 18; // m/min
} // namespace

// Alarms

double DiveComputerCore::ceiling() const {
    // The deeper of the stop and the model's own ceiling: a stop at 6 m with a ceiling of 4.3 m
    // gives 6. Without stop time left it is 0, whatever the model's ceiling.
    const auto [depth, time] = dive_->getCurrentStop();
    return time > 0 ? std::max(depth, dive_->getCeiling()) : 0;
}

void DiveComputerCore::updateAlarms(double time) {
    // Tolerances against flickering at a limit: with a ceiling of 6 m the alarm needs a depth of
    // less than 5.7 m, and with a working limit of 1.4 bar a ppO2 above 1.405.
    constexpr double ceilingSlack = 0.3, ppO2Slack = 0.005;  // m, bar
    constexpr double leanestOnLoop = 0.4, leanestGas = 0.18; // bar
    constexpr double highCNS = 0.8, fullCNS = 1;
    const auto levelIf = [](bool isDangerous) {
        return isDangerous ? AlarmLevel::Danger : AlarmLevel::Warning;
    };
    const double rate = ascentRate(), highest = ceiling(), ppO2 = dive_->getPPO2(), cns = dive_->getCNSEnd();
    const double stopTime = dive_->getCurrentStop().time;
    // Alarm times count from the start of the dive, unlike the time passed in. Each condition is
    // handed on whether it holds or not, so that the alarms also learn when it has ended.
    const auto setAlarm = [this, since = time - dive_->getStart()](AlarmKind kind, AlarmLevel level,
                                                                   bool isActive) {
        notes_.alarms.set(kind, level, since, isActive);
    };

    setAlarm(AlarmKind::AscentRate, levelIf(rate > dangerousAscent), rate > fastAscent);
    setAlarm(AlarmKind::Ceiling, AlarmLevel::Danger, highest > 0 && highest - ceilingSlack > depth_);
    // With limits of 1.4 for work and 1.6 for deco, 1.5 bar is a warning and 1.6 a danger.
    setAlarm(AlarmKind::PPO2High, levelIf(ppO2 >= setup_.maxPPO2.deco),
             ppO2 > setup_.maxPPO2.work + ppO2Slack);
    // On the loop any ppO2 below 0.4 bar counts. On open circuit the limit is 0.18, and only a gas
    // that isLean can raise the alarm.
    setAlarm(AlarmKind::PPO2Low, AlarmLevel::Danger,
             isOnLoop() ? ppO2 < leanestOnLoop : dive_->getCurrentGas()->isLean() && ppO2 < leanestGas);
    setAlarm(AlarmKind::CNS, levelIf(cns >= fullCNS), cns >= highCNS);
    setAlarm(AlarmKind::SensorLimit, AlarmLevel::Danger, sensorLimitSince_ > 0);
    // hadStop stays true for the rest of the dive, so a second stop after a cleared one raises no
    // new alarm. While a stop lasts, neither branch runs.
    if (stopTime > 0 && !notes_.hadStop) { // once in a dive
        notes_.hadStop = true;
        setAlarm(AlarmKind::Deco, AlarmLevel::Info, true);
    } else if (stopTime == 0 && notes_.hadStop) {
        setAlarm(AlarmKind::Deco, AlarmLevel::Info, false);
    }
}

// Gases

std::optional<uint32_t> DiveComputerCore::suggestedGas(double depth) const {
    // Looks for the richest active gas that can be breathed at this depth and is richer than the
    // current one.
    constexpr double nearBottom = 3, slack = 0.1; // m
    if (!dive_ || isOnLoop())
        return std::nullopt;
    // Within 3 m of the greatest depth there is no advice unless a stop is due: after 30 m it
    // begins above 27 m.
    if (depth >= dive_->getMaxDepth() - nearBottom && !(dive_->getCurrentStop().depth > 0))
        return std::nullopt;
    const PN<GasBlend> current = currentGas();
    double richest = current ? current->getOxygenFraction() : 0;
    std::optional<uint32_t> best;
    uint32_t index = 0;
    for (const auto& gas : GasBlends::items(setup_.gases)) {
        // The tiny margin keeps rounding from making an equal mix look richer, so of equal gases
        // the first wins. The depth slack lets a gas with a limit of 20.95 m count at 21 m
        // already.
        if (gas->isActive() && index != gasIndex_ && gas->getOxygenFraction() > richest + 0.000001 &&
            gas->getMaximumOperatingDepth(setup_.maxPPO2.deco, onOrdinaryDay(setup_.water)) >=
                depth - slack) {
            best = index;
            richest = gas->getOxygenFraction();
        }
        // Counts skipped gases too, since the result is a position in the setup's list, like
        // gasIndex_.
        ++index;
    }
    return best;
}

// The limit shown is the one for work, while suggestedGas goes by the one for deco. A suggested
// gas can therefore have a "mod" that is shallower than the diver.
NN<BaseDictionary> DiveComputerCore::gasDictionary(const GasBlend& gas, double depth) const {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"name", gas.getShortName()},
         {"oxygen", gas.getOxygenFraction()},
         {"helium", gas.getHeliumFraction()},
         {"ppo2", inHundredths(gas.getPPO2AtPressure(absolutePressureAtDepth(depth, setup_.water)))},
         {"mod", inTenths(gas.getMaximumOperatingDepth(setup_.maxPPO2.work, setup_.water))}});
}

// The screen

NN<BaseDictionary> DiveComputerCore::screenState() {
    // Without a dive the gases are rated at the surface. The depth shown is lastKnownDepth_, not
    // this one.
    const double depth = dive_ ? depth_ : 0, rate = ascentRate();
    // 0.5 m/min or less, and so a negative rate too, is "none".
    const char* level = rate > dangerousAscent ? "danger"
                        : rate > fastAscent    ? "warning"
                        : rate > 3             ? "normal"
                        : rate > 0.5           ? "low"
                                               : "none";
    const NN<BaseDictionary> screen =
        BaseDictionary::dictionaryWithKeysAndValues({{"state", phase()},
                                                     {"in_dive", isDiving()},
                                                     {"depth", inTenths(lastKnownDepth_)},
                                                     {"ascent_rate", inTenths(rate)},
                                                     {"ascent_level", level},
                                                     {"mode", !setup_.isClosedCircuit ? "oc"
                                                              : isOnLoop_             ? "ccr"
                                                                                      : "bailout"},
                                                     {"sensor_limited", sensorLimitSince_ > 0},
                                                     {"pending_dive", pendingDive_ && !isPendingGiven_}});
    if (!std::isnan(lastTemperature_))
        screen->setObjectForKey(inTenths(temperatureFromKelvin(lastTemperature_, TemperatureUnit::Celsius)),
                                "temperature");
    // A duration in seconds up to the latest reading, not a point in time.
    if (sensorLimitSince_ > 0)
        screen->setObjectForKey(inWhole(clock_.latest() - sensorLimitSince_), "depth_unknown_since");

    const auto gases = makeObject<BaseArray>();
    uint32_t index = 0;
    for (const auto& gas : GasBlends::items(setup_.gases)) {
        const NN<BaseDictionary> entry = gasDictionary(*gas, depth);
        entry->setObjectsForKeys(
            {{"index", index}, {"active", gas->isActive()}, {"current", index == gasIndex_ && !isOnLoop()}});
        gases->addObject(entry);
        ++index;
    }
    screen->setObjectForKey(gases, "gases");
    if (const std::optional<uint32_t> suggested = suggestedGas(depth))
        screen->setObjectForKey(*suggested, "suggested_gas");
    if (setup_.isClosedCircuit)
        screen->setObjectsForKeys(
            {{"diluent", gasDictionary(*setup_.diluent, depth)},
             {"setpoint", setPoint_},
             {"setpoints", BaseDictionary::dictionaryWithKeysAndValues(
                               {{"low", setup_.setPointLow}, {"high", setup_.setPointHigh}})}});
    // On the loop there is no "gas", and no entry of "gases" is marked as current.
    if (const PN<GasBlend> gas = currentGas(); gas && !isOnLoop()) {
        const NN<BaseDictionary> entry = gasDictionary(*gas, depth);
        entry->setObjectForKey(gasIndex_, "index");
        screen->setObjectForKey(entry, "gas");
    }
    if (dive_)
        addDiveToScreen(screen);
    else
        screen->setObjectForKey(surfaceDictionary(), "surface");
    return screen;
}

void DiveComputerCore::addDiveToScreen(const NN<BaseDictionary>& screen) const {
    const double time = clock_.latest() - dive_->getStart();
    // The average is the depth summed over time divided by the dive time: 12000 m·s in 600 s make
    // 20 m. At time 0 the division is avoided.
    screen->setObjectsForKeys({{"dive_time", inWhole(time)},
                               {"max_depth", inTenths(dive_->getMaxDepth())},
                               {"average_depth", time > 0 ? inTenths(notes_.depthTimeSum / time) : 0},
                               {"ceiling", inTenths(ceiling())},
                               {"tts", inWhole(dive_->getTimeToSurface())},
                               {"cns", inTenths(dive_->getCNSEnd() * 100)},
                               {"gf_surface", inHundredths(dive_->getSurfaceGF())},
                               {"ppo2", inHundredths(dive_->getPPO2())}});
    const auto [stopDepth, stopTime] = dive_->getCurrentStop();
    // A screen has either the stop keys or "ndl", never both, so their presence tells a host which
    // case it is.
    if (stopTime > 0)
        screen->setObjectsForKeys({{"stop_depth", inTenths(stopDepth)},
                                   {"stop_time", inWhole(stopTime)},
                                   {"stops", copyOf(*dive_->getStops())}});
    else
        screen->setObjectForKey(inWhole(dive_->getNoDecoTime()), "ndl");

    screen->setObjectForKey(notes_.alarms.toArray(), "alarms");
}

NN<BaseDictionary> DiveComputerCore::surfaceDictionary() {
    const double now = clock_.latest();
    // This update is the reason why the method, and with it screenState, can't be const.
    updateSurface(now);
    if (!previousDive_)
        return makeObject<BaseDictionary>();
    // The remaining times date from the last surface update, so what has passed since is taken
    // off: 3600 s left then and 600 s later make 3000.
    const double elapsed = now - lastSurfaceUpdate_;
    // Whole minutes, but still given in seconds.
    const auto inMinutes = [](double seconds) { return 60 * inWhole(seconds / 60); };
    const auto lastDive =
        BaseDictionary::dictionaryWithKeysAndValues({{"start", previousDive_->getStart()},
                                                     {"duration", inWhole(previousDive_->getDuration())},
                                                     {"max_depth", inTenths(previousDive_->getMaxDepth())},
                                                     {"cns", inTenths(previousDive_->getCNSEnd() * 100)}});
    // The longer of the two no-fly times counts, and the 0 keeps one that has run out from
    // becoming negative.
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"interval", inWhole(std::max(0.0, now - previousDive_->getEnd()))},
         {"no_fly", inMinutes(std::max({noFlyUntil_ - now, noFlyRemaining_ - elapsed, 0.0}))},
         {"desaturation", inMinutes(std::max(0.0, desaturationRemaining_ - elapsed))},
         {"last_dive", lastDive}});
}
