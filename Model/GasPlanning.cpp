/*
 * Compares the gas that a computed dive takes with what the cylinders hold. accumulateRockBottom
 * adds up an emergency ascent by gas and keeps the maximum in the caller's map, so it has to run
 * before computeGasPlanning reads that map. There a GasPlanner takes the required gases one by
 * one, sums the phases that breathe each, and has a GasSupply divide the sums among CylinderUse
 * records, which turn volumes into pressures for the result. Shortages become issues on the dive
 * along the way.
 */
#include "Model/GasPlanning.h"

#include "Model/CompositeUnit.h"

#include <algorithm>

namespace {
// What is less than this apart counts as equal.
constexpr double volumeTolerance = 1e-6;
// In Pa, while the tolerance above is in litres.
constexpr double pressureTolerance = 1;

std::string_view gasName(const GasBlend& gas) {
    return gas.getName()->text();
}

double volumeOf(const GasVolumes& volumes, const GasBlend& gas) {
    // The map compares with std::less<>, so a string_view is enough to search it. A gas without an
    // entry needs nothing.
    const auto found = volumes.find(gasName(gas));
    return found == volumes.end() ? 0 : found->second;
}

// The pointers don't own the phases: the dive has to keep them for as long as the list is in use.
std::vector<Phase*> phasesOf(const ComputedDive& dive) {
    std::vector<Phase*> phases;
    for (const auto& phase : Phases::items(dive.getPhases()))
        phases.push_back(phase.get());
    return phases;
}

using PhaseIterator = std::vector<Phase*>::const_iterator;

// Behind the last level, where the final ascent begins; the begin without a level.
PhaseIterator findAscent(const std::vector<Phase*>& phases) {
    // The base of a reverse iterator is the element behind the one found: for descent, level,
    // ascent, stop it is the ascent. Without a match, rend().base() is begin().
    return std::find_if(phases.rbegin(), phases.rend(),
                        [](const Phase* phase) { return phase->getType() == PhaseType::Level; })
        .base();
}

bool isShallowStop(const Phase& phase) {
    const bool isStop = phase.getType() == PhaseType::DecoStop || phase.getType() == PhaseType::SafetyStop;
    constexpr double deepest = 6; // m, or 20 ft
    // Without the slack a stop at 20 ft, which is 6.096 m, would not count.
    return isStop && phase.getEndDepth() < deepest + stopSlack;
}

bool isRequired(const ComputedDive& dive, const NN<GasBlend>& gas) {
    for (const auto& required : RequiredGasVolumes::items(dive.getGasRequired()))
        if (BaseObject::isEqualObjects(required->getGasBlend(), gas))
            return true;
    return false;
}

// A pressure to remember: the next 10 bar or 100 psi, at least 50 bar or 500 psi.
double roundUpForGauge(double pressure, UnitsMode mode) {
    const auto roundUp = [pressure](double unit, double step, double minimum) {
        // 63 bar are 6.3 steps of 10, rounded up to 7, so 70 bar. The 1e-9 keeps a pressure that
        // is a rounding error above 60 bar from becoming 70.
        return std::max(minimum, std::ceil(pressure / unit / step - 1e-9) * step) * unit;
    };
    constexpr double psi = 6894.757;
    constexpr double bar = 1e5;
    return mode == UnitsMode::Imperial ? roundUp(psi, 100, 500) : roundUp(bar, 10, 50);
}

// A cylinder's part in a dive.
struct CylinderUse {
    const Cylinder& cylinder;
    // The volumes are this cylinder's part of what GasSupply::share divides. They stay 0 for a
    // cylinder whose gas the dive doesn't require.
    double needed = 0;
    double usedBeforeAscent = 0;
    double rockBottom = 0;

    double ascentStartPressure(const GasPlanningSettings& settings) const {
        return cylinder.getPressureAfterConsuming(usedBeforeAscent, settings.gasLaw);
    }
    double rockBottomPressure(const GasPlanningSettings& settings) const {
        // Without this, the minimum for gauges would demand 50 bar of a cylinder that has no rock
        // bottom.
        if (rockBottom <= 0)
            return 0;
        // The cylinder gives the pressure after a consumption, so the volume to keep is turned
        // into one to take. If 2000 l fill it to 200 bar and pressure follows volume, a rock
        // bottom of 630 l means taking 1370 l, which leaves 63 bar, shown as 70.
        const double full = cylinder.getFullGasVolume(settings.gasLaw);
        return roundUpForGauge(cylinder.getPressureAfterConsuming(full - rockBottom, settings.gasLaw),
                               settings.unitsMode);
    }
    // A real gas shows no more than the fill pressure for a rock bottom that the cylinder can't hold, so the
    // volumes count too.
    bool isBelowRockBottom(const GasPlanningSettings& settings) const {
        // The rounded pressure decides: a need of 63 bar counts as 70, so an ascent that starts
        // with 65 bar is below it.
        return rockBottom > 0 &&
               (rockBottom > cylinder.getFullGasVolume(settings.gasLaw) ||
                rockBottomPressure(settings) > ascentStartPressure(settings) + pressureTolerance);
    }
    double turnPressure(const GasPlanningSettings& settings) const;
    NN<BaseDictionary> describe(const GasPlanningSettings& settings) const;
};

// The pressure at which to turn back. With thirds it is two thirds of the fill pressure, whatever
// the reserve pressure and the way back; otherwise it follows from the gas to keep, the larger of
// rock bottom and reserve. The rock bottom is a lower limit in both modes.
double CylinderUse::turnPressure(const GasPlanningSettings& settings) const {
    const double rockBottomPressure = this->rockBottomPressure(settings);
    if (cylinder.getReserveMode() == ReserveMode::Thirds)
        return std::max(cylinder.getFillPressure() * 2 / 3, rockBottomPressure);
    const double kept = std::max(rockBottomPressure, cylinder.getReservePressure());
    if (!settings.returnsSameWay)
        return kept;
    // The way back takes as much as the way there.
    const double disposable =
        cylinder.getFullGasVolume(settings.gasLaw) - cylinder.getGasVolume(kept, settings.gasLaw);
    // With 2000 l at 200 bar and 50 bar to keep, 1500 l are disposable under the ideal law.
    // Turning after 750 l, at 125 bar, leaves 750 l for the way back.
    return cylinder.getPressureAfterConsuming(disposable / 2, settings.gasLaw);
}

NN<BaseDictionary> CylinderUse::describe(const GasPlanningSettings& settings) const {
    const double usable = cylinder.getUsableGasVolume(settings.gasLaw);
    // A shortage goes before a missed rock bottom, the same precedence as for the issues in
    // GasPlanner::plan.
    const char* status = needed > usable + volumeTolerance ? "INSUFFICIENT"
                         : isBelowRockBottom(settings)     ? "BELOW_ROCK_BOTTOM"
                                                           : "OK";
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"name", cylinder.getName()},
        {"gas", cylinder.getGasBlend()->getName()},
        {"role", nameOf(cylinder.getRole())},
        {"needed", needed},
        {"usable", usable},
        {"end_pressure", cylinder.getPressureAfterConsuming(needed, settings.gasLaw)},
        {"ascent_start_pressure", ascentStartPressure(settings)},
        {"turn_pressure", turnPressure(settings)},
        {"rock_bottom_pressure", rockBottomPressure(settings)},
        {"reserve_pressure", cylinder.getReservePressure()},
        {"status", status},
    });
}

// Who takes gas from a cylinder. On a dive with a loop, what feeds that is no gas to leave it with.
enum class Consumer : uint8_t { Anybody, Loop, Diver };

bool feeds(const Cylinder& cylinder, Consumer consumer) {
    // An oxygen cylinder feeds the loop only if it holds pure oxygen; with another blend it counts
    // for the diver.
    const bool isForLoop = cylinder.getRole() == CylinderRole::Diluent ||
                           (cylinder.getRole() == CylinderRole::Oxygen &&
                            cylinder.getGasBlend()->isEqual(*makeObject<GasBlend>(1.0, 0.0)));
    // Loop and Diver are complements: a cylinder feeds exactly one of them, so planning both
    // neither misses nor repeats one.
    return consumer == Consumer::Anybody || isForLoop == (consumer == Consumer::Loop);
}

bool isOf(const Phase& phase, Consumer consumer) {
    // Bailout is not on the loop, so its gas counts for the diver.
    const bool isOnLoop = phase.getMode() == BreathingMode::ClosedCircuit;
    return consumer == Consumer::Anybody || isOnLoop == (consumer == Consumer::Loop);
}

// The cylinders of one gas, which share all that is taken of it by what they hold.
class GasSupply {
public:
    GasSupply(const NN<Cylinders>& cylinders, const NN<GasBlend>& gas, Consumer consumer,
              const GasPlanningSettings& settings)
        : settings_(settings) {
        for (const auto& cylinder : Cylinders::items(cylinders)) {
            if (!BaseObject::isEqualObjects(cylinder->getGasBlend(), gas) || !feeds(*cylinder, consumer))
                continue;
            // The record refers to the cylinder, so the list of cylinders has to outlive the
            // supply.
            uses_.push_back({*cylinder});
            held_ += cylinder->getFullGasVolume(settings.gasLaw);
            usable_ += cylinder->getUsableGasVolume(settings.gasLaw);
        }
    }
    void share(double needed, double usedBeforeAscent, double rockBottom) {
        for (CylinderUse& use : uses_) {
            // Of 1500 l needed, cylinders that hold 2000 l and 1000 l give 1000 l and 500 l.
            // Without cylinders the loop doesn't run, and nothing is divided by held_.
            const double share = use.cylinder.getFullGasVolume(settings_.gasLaw) / held_;
            use.needed = share * needed;
            use.usedBeforeAscent = share * usedBeforeAscent;
            use.rockBottom = share * rockBottom;
        }
    }
    bool isEmpty() const { return held_ <= 0; }
    double usable() const { return usable_; }
    const std::vector<CylinderUse>& uses() const { return uses_; }

private:
    const GasPlanningSettings& settings_;
    std::vector<CylinderUse> uses_;
    double held_ = 0;
    double usable_ = 0;
};

// The planning of one dive, gas by gas.
class GasPlanner {
public:
    GasPlanner(ComputedDive& dive, const NN<Cylinders>& cylinders, const GasVolumes& rockBottom,
               const GasPlanningSettings& settings)
        : dive_(dive), cylinders_(cylinders), rockBottom_(rockBottom), settings_(settings),
          phases_(phasesOf(dive)), ascent_(findAscent(phases_)) {}

    void plan(const NN<GasBlend>& gas) {
        // The same gas can be in a diluent cylinder and in one for bailout. Then the phases on the
        // loop are set against the first and the others against the second, since neither can
        // stand in for the other. In other cases all cylinders of the gas form one supply.
        const bool hasLoop = hasPhaseIn(BreathingMode::ClosedCircuit);
        if (hasLoop && !GasSupply(cylinders_, gas, Consumer::Loop, settings_).isEmpty()) {
            plan(gas, Consumer::Loop);
            plan(gas, Consumer::Diver);
        } else {
            plan(gas, Consumer::Anybody);
        }
    }
    // The cylinders that the dive leaves untouched.
    void addOthers() {
        // Cylinders of required gases already got their entries in plan(); this check keeps them
        // from appearing twice.
        for (const auto& cylinder : Cylinders::items(cylinders_))
            if (!isRequired(dive_, cylinder->getGasBlend()))
                cylinderEntries_->addObject(CylinderUse{*cylinder}.describe(settings_));
    }
    NN<BaseDictionary> result() const {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"cylinders", cylinderEntries_}, {"rock_bottom", rockBottomEntries_}});
    }

private:
    void plan(const NN<GasBlend>& gas, Consumer consumer);
    bool hasPhaseIn(BreathingMode mode) const {
        return std::ranges::any_of(phases_, [=](const Phase* phase) { return phase->getMode() == mode; });
    }

    ComputedDive& dive_;
    const NN<Cylinders>& cylinders_;
    const GasVolumes& rockBottom_;
    const GasPlanningSettings& settings_;
    // Has to stay declared before ascent_, which is an iterator into it: members are initialized
    // in the order of their declaration.
    const std::vector<Phase*> phases_;
    const PhaseIterator ascent_;
    const Owned<BaseArray> cylinderEntries_ = makeObject<BaseArray>();
    const Owned<BaseArray> rockBottomEntries_ = makeObject<BaseArray>();
};

void GasPlanner::plan(const NN<GasBlend>& gas, Consumer consumer) {
    double needed = 0, usedBeforeAscent = 0;
    for (auto phase = phases_.begin(); phase != phases_.end(); ++phase) {
        if (!isOf(**phase, consumer) || !(*phase)->getConsumedGas()->isEqual(*gas))
            continue;
        needed += (*phase)->getGasVolume();
        // ascent_ is the first phase behind the last level, so this sum is what has been taken
        // when the final ascent begins.
        usedBeforeAscent += phase < ascent_ ? (*phase)->getGasVolume() : 0;
    }
    GasSupply supply(cylinders_, gas, consumer, settings_);
    // A gas in no cylinder gets a notice and no entries. For the diver on a dive with a loop the
    // planning goes on instead: with nothing usable, any need ends as an error below.
    if (supply.isEmpty() && consumer == Consumer::Anybody)
        return dive_.addIssue(
            {.severity = ValidationSeverity::Info, .code = IssueCode::GasNotCarried, .gas = gas->getName()});

    const bool isShared = needed > 0 && consumer != Consumer::Loop; // with a diver in trouble
    // The map may hold the needs of several dives, so a gas that this one doesn't breathe gets no
    // rock bottom here.
    const double rockBottom = isShared ? volumeOf(rockBottom_, *gas) : 0;
    supply.share(needed, usedBeforeAscent, rockBottom);
    // There is one warning for each gas; if several cylinders are below the rock bottom, it shows
    // the pressure of the last.
    double missedRockBottomPressure = 0;
    for (const CylinderUse& use : supply.uses()) {
        cylinderEntries_->addObject(use.describe(settings_));
        if (use.isBelowRockBottom(settings_))
            missedRockBottomPressure = use.rockBottomPressure(settings_);
    }
    if (rockBottom > 0)
        rockBottomEntries_->addObject(
            BaseDictionary::dictionaryWithKeysAndValues({{"gas", gas->getName()}, {"volume", rockBottom}}));

    const bool isBailout = consumer != Consumer::Loop && hasPhaseIn(BreathingMode::Bailout);
    // The error replaces the warning about the rock bottom. With 1200 l needed and 1000 l usable,
    // the text shows the missing 200 l in the diver's units.
    if (needed > supply.usable() + volumeTolerance)
        dive_.addIssue({.severity = ValidationSeverity::Error,
                        .code = isBailout ? IssueCode::BailoutInsufficient : IssueCode::GasInsufficient,
                        .gas = gas->getName(),
                        .value = BaseString::stringWithFormat(
                            "(-%S)", CompositeUnit::volume(0)->formatValue(needed - supply.usable()))});
    else if (missedRockBottomPressure > 0)
        dive_.addIssue(
            {.severity = ValidationSeverity::Warning,
             .code = IssueCode::BelowRockBottom,
             .gas = gas->getName(),
             .value = BaseString::stringWithFormat(
                 "(%S)", CompositeUnit::cylinderPressure(0)->formatValue(missedRockBottomPressure))});
}
} // namespace

// A negative time for solving a problem counts as 0, so that it can't reduce the rock bottom.
GasPlanningSettings::GasPlanningSettings(const ComputationParameters& parameters, const DiveParameters& dive)
    : consumptionRate(parameters.getSurfaceAirConsumption().work),
      emergencyFactor(parameters.getSurfaceAirConsumption().emergencyFactor),
      problemSolvingTime(std::max(0.0, parameters.getGasPlanningOptions().problemSolvingTime)),
      gasLaw(parameters.getGasPlanningOptions().usesRealGas ? Cylinder::GasLaw::Real
                                                            : Cylinder::GasLaw::Ideal),
      returnsSameWay(parameters.getGasPlanningOptions().returnsSameWay), unitsMode(parameters.getUnitsMode()),
      waterType(dive.getWaterType()) {}

void accumulateRockBottom(const ComputedDive& dive, const GasPlanningSettings& settings,
                          GasVolumes& rockBottom) {
    const std::vector<Phase*> phases = phasesOf(dive);
    const PhaseIterator ascent = findAscent(phases);
    // Without a level there is no ascent to plan for, and ascent - 1 below would not exist.
    if (ascent == phases.begin())
        return;
    // Two divers at 20 l/min each, breathing twice as fast in an emergency, take 80 l/min at the
    // surface.
    const double stressedRate = 2 * settings.consumptionRate * settings.emergencyFactor;
    // Collected apart from the result: phases on the same gas add up within a dive, while between
    // dives only the larger need counts.
    GasVolumes needs;
    const auto add = [&needs](const Phase& phase, double litres) {
        needs[std::string(gasName(*phase.getGasBlend()))] += litres;
    };
    const Phase& level = **(ascent - 1);
    const auto gasAt = [&](const Phase& phase, double depth, double time) {
        // At 4 atm and 80 l/min, 120 s take 640 l.
        return time * stressedRate *
               absolutePressureAtmAtDepth(depth, {settings.waterType, phase.getSurfacePressure()});
    };
    add(level, gasAt(level, level.getEndDepth(), settings.problemSolvingTime));
    double shallowStopTime = 0;
    for (auto phase = ascent; phase != phases.end(); ++phase) {
        add(**phase, (*phase)->getGasVolumeAtRate(stressedRate, settings.waterType));
        if (isShallowStop(**phase))
            shallowStopTime += (*phase)->getDuration();
    }
    constexpr double minimumStopTime = 180;
    constexpr double minimumStopDepth = 5;
    // Shallow stops of 60 s leave 120 s to add, at 5 m and on the gas of the last phase.
    if (shallowStopTime < minimumStopTime)
        add(*phases.back(), gasAt(*phases.back(), minimumStopDepth, minimumStopTime - shallowStopTime));
    // A gas that is new to the map starts at 0, so its first need is taken as it is.
    for (const auto& [gas, litres] : needs)
        rockBottom[gas] = std::max(rockBottom[gas], litres);
}

NN<BaseDictionary> computeGasPlanning(ComputedDive& dive, const NN<Cylinders>& cylinders,
                                      const GasVolumes& rockBottom, const GasPlanningSettings& settings) {
    // Has to be alive while plan() formats the volumes and pressures of its issues.
    const UnitsModeScope unitsModeOfMessages(settings.unitsMode);
    GasPlanner planner(dive, cylinders, rockBottom, settings);
    for (const auto& required : RequiredGasVolumes::items(dive.getGasRequired()))
        planner.plan(required->getGasBlend());
    // Comes last, so the cylinders with required gases stand first in the result.
    planner.addOthers();
    return planner.result();
}
