/*
 * Replays planned dives against independent models of the body and fails where a schedule breaks a
 * rule of decompression, gas or timing. Fixed and random plans go through faultsOf, which lets the
 * planner compute the whole series, then leads a single Body through its dives and the rests
 * between them. An Inspection walks the phases of one dive and gathers its findings as text, so an
 * empty text means a pass. The tissue state carries over from dive to dive, so dives must be
 * inspected in order. The last tests compare the planner's verdicts on gas and bottom time with
 * plain sums and with plans one minute apart.
 */
#include "Model/BuhlmannBodyTest.h"
#include "Model/DivePlanGenerator.h"
#include "Model/PlannedDiveTest.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <numbers>
#include <random>
#include <set>
#include <sstream>

// Checks schedules and not the code that makes them: walks the phases of many plans second by second with the
// equations of gas uptake alone, and holds what a diver's health rests on.

namespace {
// Added to the depth wherever a gradient is judged, so the ambient pressure counts as slightly
// higher and a stop rounded 0.1 m too shallow still passes.
constexpr double slack = 0.15; // m, that the rounding of stop depths may take

// Thalmann's compartments: half-time (min), factor of the elimination on the loop and on oxygen, limit at the
// surface (feet of sea water), and its growth with the ambient pressure.
struct ThalmannCompartment {
    double halfTime, eliminationFactor, limit, slope;
};
// Bodies keep a reference to these tables and not a copy, so a table has to outlive them, as these
// constants do.
const std::vector<ThalmannCompartment> vval79 = {
    {5, 0.7, 99.3, 1},   {10, 0.7, 87.7, 1},  {20, 0.7, 78, 1},  {40, 0.7, 56, 1},    {80, 0.7, 48.5, 1},
    {120, 0.7, 45.5, 1}, {160, 0.7, 44.5, 1}, {200, 0.7, 44, 1}, {240, 0.7, 43.5, 1},
};
const std::vector<ThalmannCompartment> xvalHe9 = {
    {10, 1, 85, 1}, {20, 2, 64, 1}, {20, 0.67, 83, 1}, {120, 1, 41.731, 2}, {200, 1, 38.274, 1.18821},
};

// Tensions and limits are in feet of sea water, while the callers speak in the unit of atmosphere;
// breathe and gradient convert on entry.
class ThalmannBody final : public Body {
public:
    // The tissues start in balance with air at sea level: 0.79 * 33 - 1.5 = 24.57 feet of sea
    // water in each compartment, even if the first dive is in a mountain lake.
    ThalmannBody(const std::vector<ThalmannCompartment>& rows, double crossoverOffset)
        : rows_(rows), crossoverOffset_(crossoverOffset), tensions_(rows.size(), 0.79 * 33 - metabolicGases) {
    }

    // Runs in whole seconds, so a fraction counts as a full second and a duration of zero changes
    // nothing.
    void breathe(const Breath& breath, double seconds) override {
        const double ambient = breath.ambient / feetOfSeaWater, inert = breath.nitrogen + breath.helium;
        const double inspired = std::max(0.0, ambient * inert - metabolicGases);
        // Above this tension a compartment gives off gas at a constant rate instead of an
        // exponential one. At the surface the offset of the model does not apply.
        const double crossover = ambient - 4.3 + (breath.isAtSurface ? 0 : crossoverOffset_);
        for (double time = 0; time < seconds; ++time)
            for (size_t i = 0; i < rows_.size(); ++i) {
                double& tension = tensions_[i];
                const bool isEliminated = tension > std::min(inspired, crossover);
                // Capping the tension makes the elimination linear. On air at the surface inspired
                // is 24.57 and crossover 28.7, so a tension of 60 falls as slowly as one of 30: by
                // 4.13 * ln 2 / 5, or 0.57 a minute, for a half-time of 5 minutes.
                const double difference = inspired - std::min(tension, crossover);
                // The factor changes elimination only, and only on the loop or with at least 80 %
                // oxygen; uptake keeps the plain half-time. The tiny margin lets a mix of exactly
                // 80 % pass despite rounding.
                const double factor =
                    isEliminated && (breath.isOnLoop || inert <= 0.2 + 1e-6) ? rows_[i].eliminationFactor : 1;
                tension += difference * factor * std::numbers::ln2 / rows_[i].halfTime / 60;
            }
    }

    // Answers the share of the allowed overpressure that the worst compartment uses: 0 when none
    // is above ambient, 1 at the limit. In the first row of vval79 at the surface, 99.3 - 33 =
    // 66.3 is allowed, so a tension of 66.15 gives 0.5.
    double gradient(double ambientPressure) const override {
        const double ambient = ambientPressure / feetOfSeaWater;
        double largest = 0;
        for (size_t i = 0; i < rows_.size(); ++i) {
            // With a slope of 1 the allowed excess is the same at all depths. With 2, as in the
            // fourth row of xvalHe9, it grows by a foot for each foot of ambient pressure.
            const double limit = rows_[i].limit + rows_[i].slope * (ambient - 33);
            largest = std::max(largest, (tensions_[i] - ambient) / (limit - ambient));
        }
        return largest;
    }

private:
    static constexpr double feetOfSeaWater = atmosphere / 33, metabolicGases = 1.5;

    const std::vector<ThalmannCompartment>& rows_;
    const double crossoverOffset_;
    std::vector<double> tensions_;
};

// A model without a case of its own falls to the same body as ZH16C, so a new model needs a case
// here or it is judged by foreign limits.
std::unique_ptr<Body> bodyFor(DecompressionModel model) {
    switch (model) {
    case DecompressionModel::ZH16A:
        return std::make_unique<BuhlmannBody>(0);
    case DecompressionModel::ZH16B:
        return std::make_unique<BuhlmannBody>(1);
    case DecompressionModel::ThalmannVVal79:
        return std::make_unique<ThalmannBody>(vval79, 10);
    case DecompressionModel::ThalmannXValHe9_040:
        return std::make_unique<ThalmannBody>(xvalHe9, 0);
    default:
        return std::make_unique<BuhlmannBody>(2);
    }
}

// Altitude 0 gives exactly one atmosphere; at 2000 m it is 0.9549 to the power of 5.25588, about
// 0.785 of that.
double pressureAtAltitude(double metres) {
    constexpr double perMetre = 2.25577e-5, exponent = 5.25588; // of the standard atmosphere
    return atmosphere * std::pow(1 - perMetre * metres, exponent);
}

// Between two dives he stays at the lake, if he was there already, and goes to the sea when there is time.
void rest(Body& body, double previousAltitude, double altitude, double seconds) {
    constexpr double sameLake = 300, shortestWay = 3 * 3600; // m and s
    // A previous altitude less than 300 m below the next one, or anywhere above it, counts as
    // being there already. Between two dives at 2000 m with five hours of rest he spends three
    // hours at 2000 m and two at sea level; after a dive at sea the whole rest is at sea level.
    const double timeThere = previousAltitude > altitude - sameLake ? std::min(seconds, shortestWay) : 0;
    const auto breatheAt = [&](double metres, double duration) {
        body.breathe(
            {.ambient = pressureAtAltitude(metres), .nitrogen = 0.79, .helium = 0, .isAtSurface = true},
            duration);
    };
    breatheAt(altitude, timeThere);
    breatheAt(0, seconds - timeThere);
}

// What is wrong with a schedule, as one text; empty when nothing is.
class Inspection {
public:
    // The body takes part in the dive.
    Inspection(Body& body, const PlannedDive& plan, const ComputedDive& dive, double limit,
               double limitOnTheWay)
        : body_(body), plan_(plan), limit_(limit), limitOnTheWay_(limitOnTheWay) {
        // Must come before the phases are walked, since pressureAt builds on it.
        surfacePressure_ = pressureAtAltitude(plan.altitude);
        // A refusal is noted but does not end the inspection, so the phases are still walked and
        // the body still takes up their gas.
        for (const DiveIssue& issue : dive.getIssues())
            if (issue.isRefusal())
                fault() << "refused: " << issue.reason->text();
        for (const auto& phase : Phases::items(dive.getPhases()))
            inspect(*phase);
        // Only now has the body breathed through all phases, so this is the state in which he
        // leaves the water.
        if (const double surfacing = body.gradient(pressureAt(slack)); surfacing > limit_)
            fault() << "surfaces with a gradient of " << surfacing;
        if (depth_ != 0)
            fault() << "ends at " << depth_ << " m";
    }
    std::string faults() const { return faults_.str(); }

private:
    std::ostream& fault() { return faults_ << "\n    "; }

    // Compares a phase with what the phases before it left in depth_, time_ and the flags. These
    // start at zero, so the first phase has to begin at the surface at time 0.
    void inspect(const Phase& phase) {
        const double start = phase.getStartDepth(), end = phase.getEndDepth();
        // Depths may differ by a foot, which leaves room for rounding between units, but times
        // have to join exactly.
        if (std::abs(start - depth_) > foot || phase.getStartTime() != time_)
            fault() << "jumps from " << depth_ << " to " << start << " m";
        if (phase.getType() == PhaseType::Level) {
            // Each level opens a new way. Between two levels, before the first and after the last,
            // the diver may go either up or down but not both.
            hasAscended_ = hasDescended_ = false;
            levelEnd_ = phase.getEndTime();
        }
        // The stop and the ascent to it may not reach back into the level. If the level ends at
        // 1800 s and the stop at 2040 s, the stop may show 240 s at most. For a level itself this
        // demands a stop duration of zero.
        if (phase.getEndTime() - phase.getStopDurationIncludingAscent() < levelEnd_)
            fault() << "time at the last level counts as the stop at " << start << " m";
        hasAscended_ |= end < start;
        hasDescended_ |= end > start;
        if (hasAscended_ && hasDescended_)
            fault() << "goes up and down on the way to one level, here from " << start << " to " << end
                    << " m";
        // The running time has to be a whole minute, not the length of the stop: a stop from 1820
        // s to 1980 s lasts 160 s and passes, as it ends at minute 33.
        if (phase.getType() == PhaseType::DecoStop && std::fmod(phase.getEndTime(), 60) != 0)
            fault() << "the stop at " << start << " m ends after " << phase.getEndTime() << " s";
        checkGas(phase);
        // The walk is needed for descents too, as it fills the tissues; only the verdict below
        // leaves descents out.
        const double highest = walk(phase);
        if (highest > limitOnTheWay_ && end <= start) // he may come to a mountain lake with much gas
            fault() << "gradient " << highest << " between " << start << " and " << end << " m";
        depth_ = end;
        time_ = phase.getEndTime();
    }

    // Finds a gas that is too rich or too lean at either end of a phase, but calls it a fault only
    // if a carried gas would have done better there. Phases on the loop are left out.
    void checkGas(const Phase& phase) {
        if (phase.getMode() == BreathingMode::ClosedCircuit)
            return;
        const GasBlend& gas = *phase.getGasBlend();
        const auto ppo2 = [this](const GasBlend& g, double depth) {
            return g.getOxygenFraction() * pressureAt(depth) / atmosphere;
        };
        // Levels on less than half oxygen are held to 1.4 atm; stops, travel and levels on richer
        // gases to 1.6. So EAN 50 passes on a level at 20 m with about 1.5 atm.
        const bool isAtWork = phase.getType() == PhaseType::Level && gas.getOxygenFraction() < 0.5;
        const double richest = (isAtWork ? 1.4 : 1.6) + 0.02; // pressures count in steps of 0.01 atm
        constexpr double nearby = 6;                          // m: gases are switched at stops
        const double start = phase.getStartDepth(), end = phase.getEndDepth();
        // Both ends are tried in turn, each with the other end as the direction in which the phase
        // runs.
        for (const auto& [depth, other] : {std::pair(start, end), std::pair(end, start)}) {
            const bool isLean = gas.getOxygenFraction() < 0.21 && ppo2(gas, depth) < 0.16;
            if (!isLean && ppo2(gas, depth) <= richest)
                continue;
            // The better gas has to be fit at this end and up to 6 m into the phase, or he could
            // not stay on it to the next switch. For an ascent from 30 m to the surface the end at
            // 0 m is judged at 0 and 6 m: on Trimix 10/70 with 0.1 atm of oxygen, carried air with
            // 0.21 and about 0.34 atm makes it a fault.
            const double inside = depth + std::clamp(other - depth, -nearby, nearby);
            for (const char* name : plan_.gases) {
                const GasBlend& better = *gasNamed(name).nonNull();
                const auto [lowest, highest] = std::minmax({ppo2(better, depth), ppo2(better, inside)});
                if (lowest >= 0.18 && highest <= 1.4)
                    fault() << gas.getName()->text() << " at " << depth << " m in place of " << name;
            }
        }
    }

    // The highest gradient on the way.
    double walk(const Phase& phase) {
        const GasBlend& gas = *phase.getGasBlend();
        const double duration = phase.getDuration(), setPoint = phase.getCCRSetPoint();
        const double change = phase.getEndDepth() - phase.getStartDepth();
        // At constant depth only time matters, so long steps do; on the way the pressure changes
        // and needs short ones.
        const double longestStep = change == 0 ? 10 : 1; // s
        double highest = 0, step;
        for (double second = 0; second < duration; second += step) {
            // The last step is cut short so that the steps add up to the duration. A phase without
            // duration is not entered, which also keeps the division by it from happening.
            step = std::min(longestStep, duration - second);
            // The middle of the step stands for all of it: from 9 to 6 m in 20 s the first second
            // is breathed at 8.925 m.
            const double depth = phase.getStartDepth() + (second + step / 2) / duration * change;
            const double ambient = pressureAt(depth);
            // The loop holds the setpoint; the diluent's inert gases share what is left.
            const double inert = gas.getNitrogenFraction() + gas.getHeliumFraction();
            // At 4 atm a setpoint of 1.2 leaves 0.7 for inert gas; Trimix 10/50 has 0.9 of it, so
            // the share is 0.778 and he breathes 0.311 nitrogen and 0.389 helium. A setpoint above
            // the ambient pressure leaves no inert gas, and a diluent without any would divide by
            // zero. Off the loop the share is 1.
            const double share =
                setPoint > 0 && inert > 0 ? std::max(0.0, 1 - setPoint * atmosphere / ambient) / inert : 1;
            body_.breathe({.ambient = ambient,
                           .nitrogen = gas.getNitrogenFraction() * share,
                           .helium = gas.getHeliumFraction() * share,
                           .isOnLoop = setPoint > 0},
                          step);
            highest = std::max(highest, body_.gradient(pressureAt(depth + slack)));
        }
        return highest;
    }

    double pressureAt(double depth) const { return surfacePressure_ + depth * 1030 * 9.81; } // in salt water

    Body& body_;
    const PlannedDive& plan_;
    const double limit_;
    const double limitOnTheWay_;
    double surfacePressure_;
    std::ostringstream faults_;
    double depth_ = 0;
    double time_ = 0;
    double levelEnd_ = 0;
    bool hasAscended_ = false; // since the last level
    bool hasDescended_ = false;
};

// Only labels a failure, so that the plan can be read from the message.
std::ostream& operator<<(std::ostream& out, const PlannedDive& dive) {
    for (const auto& [depth, minutes, gas] : dive.levels)
        out << depth << " m " << minutes << " min, ";
    for (const char* gas : dive.gases)
        out << gas << ", ";
    return out << nameOf(dive.mode)->text() << " at " << dive.altitude << " m";
}

// Plans the dives as a series and answers what is wrong with them.
enum class MayRefuse { No, Yes }; // then the dives before that one count
// The planner computes the whole series first, as each dive depends on the gas left from earlier
// ones. The answer is empty only if no inspected dive has a fault.
std::string faultsOf(const std::vector<PlannedDive>& dives, const PlanSettings& settings,
                     MayRefuse mayRefuse = MayRefuse::No) {
    BaseAutoreleasePool pool;
    const auto parameters = computationParameters(settings);
    for (const PlannedDive& dive : dives)
        parameters->addDive(diveParameters(dive));
    const auto computer = makeObject<SaturationComputer>(parameters);
    computer->computeDives();
    const std::unique_ptr<Body> body = bodyFor(settings.model);
    std::ostringstream faults;
    for (uint32_t i = 0; i < dives.size(); ++i) {
        const auto computed = ComputedDives::objectAtIndex(computer->getComputedDives(), i);
        // The interval belongs to the dive that follows it, so that of the first dive is not used.
        if (i > 0)
            rest(*body, dives[i - 1].altitude, dives[i].altitude, dives[i].surfaceIntervalMinutes * 60);
        // The series ends here because a dive without a schedule leaves the body in no known state
        // for the next. Without MayRefuse::Yes the dive is inspected and its refusal becomes a
        // fault.
        if (!computed->isComputed() && mayRefuse == MayRefuse::Yes)
            break;
        // The upper gradient factor is a limit of the ZH16 models alone; the Thalmann tables are
        // held to their own limits, which is 1.
        const double limit = isZH16(settings.model) ? settings.high : 1;
        // A switch of gases may let the tissues take up more on the way. The plan warns of that.
        const Inspection inspection(*body, dives[i], *computed, limit,
                                    mayRefuse == MayRefuse::Yes ? 1 : limit);
        if (!inspection.faults().empty())
            faults << "\n"
                   << nameOf(settings.model)->text() << ": " << dives[i] << ", GF " << settings.low << "/"
                   << settings.high << ", stops from " << settings.lastStop << " m every "
                   << settings.stopStep << " m" << (settings.isHurried ? " in a hurry: " : ": ")
                   << stopsOf(*computed) << inspection.faults();
    }
    return faults.str();
}

// Gases and the greatest depth for the first of them.
struct Equipment {
    std::vector<const char*> gases;
    double deepest;
    DiveMode mode = DiveMode::OpenCircuit;
    DecompressionModel model = DecompressionModel::ZH16C;
};
// diveWithCylinders draws from the first eleven rows by index, so a row added or moved among them
// changes the dives behind its seeds.
const Equipment equipments[] = {
    {{"Air"}, 54},
    {{"EAN 32"}, 33},
    {{"Air", "EAN 50"}, 54},
    {{"Trimix 21/35", "EAN 50", "Oxygen"}, 54},
    {{"Trimix 18/45", "EAN 50", "Oxygen"}, 66},
    {{"Air", "EAN 40"}, 54},
    {{"Trimix 18/45", "EAN 36", "EAN 80"}, 66},
    {{"Trimix 15/55", "EAN 32", "EAN 60"}, 75},
    {{"Trimix 10/70", "Trimix 21/35", "EAN 50", "Oxygen"}, 100},
    {{"Air", "EAN 65"}, 54}, // just too rich for the stop at 15 m
    {{"Trimix 18/45", "EAN 58", "EAN 85"}, 66, DiveMode::OpenCircuit, DecompressionModel::ZH16B},
    {{"Air", "Oxygen"}, 54, DiveMode::OpenCircuit, DecompressionModel::ZH16A},
    {{"Air", "EAN 50"}, 54, DiveMode::OpenCircuit, DecompressionModel::ThalmannVVal79},
    {{"Heliox 12/88"}, 90, DiveMode::ClosedCircuitRebreather, DecompressionModel::ThalmannXValHe9_040},
    {{"Air"}, 45, DiveMode::ClosedCircuitRebreather},
    {{"Trimix 10/50"}, 90, DiveMode::ClosedCircuitRebreather},
    {{"Trimix 10/50", "Trimix 18/45", "EAN 50", "Oxygen"}, 66, DiveMode::Bailout},
};

// Plans dives, each with other settings than the one before, and fails for every schedule that is at fault.
class Sweep {
public:
    void inspect(const std::vector<PlannedDive>& dives,
                 DecompressionModel model = DecompressionModel::ZH16C) {
        // The low factor shapes the stops, but the inspection holds the schedule to the high one
        // only.
        constexpr std::pair<double, double> gradientFactors[] = {
            {0.3, 0.85}, {0.5, 0.75}, {0.8, 0.8}, {1, 1}};
        // Gradient factors turn with a period of 4, units with 7, the last stop and haste with 3,
        // so a combination returns after 84 plans. A plan inserted into a test shifts the settings
        // of all that follow it.
        const auto [low, high] = gradientFactors[count_ % std::size(gradientFactors)];
        const std::string faults =
            faultsOf(dives, {.low = low,
                             .high = high,
                             .model = model,
                             .units = count_ % 7 == 6 ? UnitsMode::Imperial : UnitsMode::Metric,
                             .lastStop = count_ % 3 == 2 ? 6.0 : 3.0,
                             .isHurried = count_ % 3 == 2});
        ++count_;
        EXPECT_EQ(faults, "");
    }

private:
    uint32_t count_ = 0;
};
} // namespace

TEST(ScheduleSweep, diversOfOneToThreeLevelsStayUnharmed) {
    Sweep sweep;
    for (const Equipment& equipment : equipments) {
        const auto dive = [&](std::vector<PlannedLevel> levels, double altitude = 0, double interval = 0) {
            return PlannedDive{std::move(levels), equipment.gases, equipment.mode, altitude, interval};
        };
        const auto inspect = [&](const std::vector<PlannedDive>& dives) {
            sweep.inspect(dives, equipment.model);
        };
        // Makes 66 series for each equipment: six first levels, each alone at 2000 m, repeated
        // after an hour, and followed by nine kinds of further levels. The second levels lie on,
        // between and just beside usual stop depths, such as 9.94 and 10 m, and the last kind
        // descends again from 5 m.
        for (const double depth : {equipment.deepest, equipment.deepest * 0.7})
            for (const double minutes : {12.0, 30.0, 55.0}) {
                inspect({dive({{depth, minutes}}, 2000)});
                inspect({dive({{depth, minutes}}), dive({{depth, minutes}}, 0, 60)});
                for (const double second : {2.0, 3.0, 4.5, 6.0, 9.94, 10.0, 13.0})
                    inspect({dive({{depth, minutes}, {second, 1}})});
                inspect({dive({{depth, minutes}, {15, 5}, {4, 5}})});
                inspect({dive({{depth, minutes}, {5, 5}, {depth / 2, 10}})});
            }
    }
}

TEST(ScheduleSweep, divesNearTheNoStopLimitsNeedNoMoreThanTheyGet) {
    Sweep sweep;
    for (const double depth : {12, 18, 24, 30, 36, 42})
        for (double minutes = 4; minutes <= 60; minutes += 3)
            sweep.inspect({{{{depth, minutes}}}});
    // So short that the tissues take up more gas on the way up.
    for (const double depth : {54, 60, 66})
        for (double minutes = 3.5; minutes <= 7; minutes += 0.25)
            sweep.inspect({{{{depth, minutes}}, {depth > 54 ? "Trimix 18/45" : "Air"}}});
}

TEST(ScheduleSweep, gasesThatLevelsNameAreBreathedWhereTheyCanBe) {
    Sweep sweep;
    // The inspection does not ask whether a level got the gas it names, only whether the gas
    // breathed was fit for the depth. A level without a name leaves the choice to the planner.
    for (const double minutes : {10.0, 25.0, 45.0})
        for (const PlannedDive& dive : std::vector<PlannedDive>{
                 {{{45, minutes, "Air"}, {6, 5, "Oxygen"}}, {"Air", "Oxygen"}},
                 {{{60, minutes, "Trimix 18/45"}, {21, 5, "EAN 50"}, {6, 5, "Oxygen"}},
                  {"Trimix 18/45", "EAN 50", "Oxygen"}},
                 {{{80, minutes, "Trimix 10/70"}, {40, 5, "Trimix 21/35"}, {20, 5, "EAN 50"}},
                  {"Trimix 10/70", "Trimix 21/35", "EAN 50"}},
                 {{{20, minutes, "EAN 50"}, {50, 10, "Trimix 18/45"}}, {"EAN 50", "Trimix 18/45"}},
                 {{{6, minutes, "Oxygen"}, {45, 10, "Air"}, {6, 5, "Oxygen"}, {30, 10}}, {"Air", "Oxygen"}},
                 {{{80, minutes, "Trimix 10/70"}, {30, 5}, {50, 10}}, {"Trimix 10/70", "EAN 50", "Oxygen"}},
                 {{{16, minutes, "Trimix 10/70"}}, {"Trimix 10/70", "Trimix 21/35"}}, // deadly at the surface
                 {{{40, minutes}}, {"Trimix 10/70", "Air"}, DiveMode::OpenCircuit, 1500},
             })
            sweep.inspect({dive});
}

namespace {
// Dives as no diver would plan them, and settings as hardly anybody has them.
class RandomPlan {
public:
    // The order of the draws is part of what a seed means: one more or one fewer turns each later
    // value, and with it the plan, into another. The low factor may well come out above the high
    // one.
    explicit RandomPlan(uint32_t seed) : random_(seed) {
        settings.low = upTo(0.95) + 0.05;
        settings.high = upTo(0.95) + 0.05;
        settings.model = DecompressionModel(pick(3));
        settings.units = UnitsMode(pick(2));
        settings.lastStop = 3 + upTo(6);
        settings.stopStep = 3 + upTo(3);
        settings.isHurried = pick(4) == 0;
        for (uint32_t count = 1 + pick(3); count > 0; --count)
            dives.push_back(randomDive());
    }

    PlanSettings settings{};
    std::vector<PlannedDive> dives;

private:
    // A plain remainder, because the standard fixes the numbers of mt19937 but not those of its
    // distributions; a seed so gives the same plan on each platform.
    uint32_t pick(uint32_t count) { return random_() % count; }
    // Scales 32 random bits to the range from 0 to highest, both included, in steps of 0.01.
    double upTo(double highest) { return std::round(random_() * 0x1p-32 * highest * 100) / 100; }

    const char* randomGas() {
        // Plans keep bare pointers to the names. The set lives until the program ends and does not
        // move its elements when it grows, so the pointers stay valid.
        static std::set<std::string> names;
        const uint32_t oxygen = 8 + pick(93);
        // With 8 % oxygen helium is raised to at least 12 %. The inner minimum keeps the unsigned
        // difference from wrapping around above 20 % oxygen.
        const uint32_t helium = std::max(5 + pick(86), 20 - std::min(oxygen, 20u)); // at most 80 % nitrogen
        const std::string mix = std::to_string(oxygen) + "/" + std::to_string(helium);
        // When both add up to more than 100, helium is dropped: 40 and 70 become EAN 40, while 15
        // and 90 become Air.
        const std::string name = oxygen + helium < 100    ? "Trimix " + mix
                                 : oxygen + helium == 100 ? "Heliox " + mix
                                 : oxygen > 20            ? "EAN " + std::to_string(oxygen)
                                                          : "Air";
        return names.insert(name).first->c_str();
    }

    PlannedDive randomDive() {
        PlannedDive dive{.altitude = pick(2) ? upTo(3000) : 0, .surfaceIntervalMinutes = 1.0 + pick(300)};
        dive.mode = DiveMode(pick(3));
        dive.gases = {};
        for (uint32_t count = 1 + pick(4); count > 0; --count)
            dive.gases.push_back(randomGas());
        for (uint32_t count = 1 + pick(3); count > 0; --count) {
            const double depth = 2 + upTo(pick(2) ? 40 : 100);
            const char* gas = dive.gases[pick(static_cast<uint32_t>(dive.gases.size()))];
            // A rough pressure of 1 atm for each 10 m decides whether the level names its gas. Air
            // at 30 m has 0.84 and is named; at 2 m it has 0.25 and the planner has to choose.
            const double ppo2 = gasNamed(gas)->getOxygenFraction() * (1 + depth / 10);
            dive.levels.push_back({depth, 6.0 + pick(40), ppo2 > 0.3 && ppo2 < 1.3 ? gas : nullptr});
        }
        return dive;
    }

    std::mt19937 random_;
};
} // namespace

TEST(ScheduleSweep, plansThatAreAnsweredCanBeDivedWhateverTheSettings) {
    std::vector<uint32_t> seeds = {56459, 56647, 76499}; // once ended on a gas with too little oxygen
    for (uint32_t seed = 0; seed < 300; ++seed)
        seeds.push_back(seed);
    // The seed leads the message, and RandomPlan rebuilds the failing series from it alone.
    for (const uint32_t seed : seeds) {
        const RandomPlan plan(seed);
        const std::string faults = faultsOf(plan.dives, plan.settings, MayRefuse::Yes);
        EXPECT_TRUE(faults.empty()) << seed << faults;
    }
}

// Gas: what is called enough is enough.

namespace {
// One to three levels, on open circuit or on the loop, with cylinders that may be missing, too small, or of
// no use off the loop.
PlannedDive diveWithCylinders(uint32_t seed) {
    std::mt19937 random(seed);
    const auto pick = [&](uint32_t count) { return static_cast<uint32_t>(random() % count); };
    // Only gases and greatest depth are taken from the row; mode and model are not.
    const Equipment& equipment = equipments[pick(11)];
    PlannedDive dive{.gases = equipment.gases};
    dive.mode = pick(3) ? DiveMode::ClosedCircuitRebreather : DiveMode::OpenCircuit;
    double depth = equipment.deepest;
    for (uint32_t count = 1 + pick(3); count > 0; --count) {
        // Each level lies at 0.3 to 1.0 times the depth before, so the first is the deepest: 54 m
        // times 0.7 gives 38 m after rounding. The unrounded depth carries on.
        depth *= 0.3 + 0.1 * pick(8);
        dive.levels.push_back({std::max(6.0, std::round(depth)), 8.0 + pick(30)});
    }
    constexpr const char* roles[] = {"BAILOUT", "BAILOUT", "STAGE", "DILUENT"};
    for (const char* gas : dive.gases)
        if (pick(12))
            dive.cylinders.push_back({gas, 5.0 + pick(60), roles[pick(4)], pick(2) ? "PRESSURE" : "THIRDS"});
    if (dive.mode == DiveMode::ClosedCircuitRebreather)
        dive.cylinders.push_back({"Oxygen", 3, "OXYGEN"});
    return dive;
}

// Whether the diver gets to the surface on the gas that he has with him, by a plain sum over the phases.
bool hasEnoughGas(const ComputedDive& dive, const DiveParameters& planned,
                  const ComputationParameters& settings) {
    const auto normal = settings.getSurfaceAirConsumption();
    const auto bailout = settings.getBailoutSurfaceAirConsumption();
    // Cylinders of the same gas are pooled. A gas that is breathed but not carried starts at 0
    // here and goes below it, so it counts as missing. The keys are views and own no text.
    std::map<std::string_view, double> left;
    for (const auto& cylinder : Cylinders::items(planned.getCylinders())) {
        // Diluent and oxygen for the loop are out of reach in a bailout, so they count only on a
        // dive planned for open circuit.
        const bool isForLoop =
            cylinder->getRole() == CylinderRole::Diluent || cylinder->getRole() == CylinderRole::Oxygen;
        if (!isForLoop || planned.getDiveMode() == DiveMode::OpenCircuit)
            left[cylinder->getGasBlend()->getName()->text()] +=
                cylinder->getUsableGasVolume(Cylinder::GasLaw::Real);
    }
    for (const auto& phase : Phases::items(dive.getPhases())) {
        const bool isStop = phase->getType() == PhaseType::DecoStop;
        double rate = isStop ? normal.deco : normal.work;
        if (phase->getMode() == BreathingMode::Bailout)
            rate = isStop ? bailout.deco : bailout.work;
        else if (phase->getMode() == BreathingMode::ClosedCircuit)
            continue;
        // Pressure grows evenly with depth, so the mean depth gives the exact use of a steady
        // ascent. Ten minutes at 20 m cost as much as 30 at the surface.
        const double depth = (phase->getStartDepth() + phase->getEndDepth()) / 2;
        left[phase->getGasBlend()->getName()->text()] -=
            phase->getDuration() * rate * (1 + 1030 * 9.81 * depth / atmosphere);
    }
    // A dive without a schedule never has enough; the small margin takes up rounding in the sum.
    return dive.isComputed() &&
           std::ranges::none_of(left, [](const auto& gas) { return gas.second < -0.001; });
}

bool hasIssueOf(const ComputedDive& plan, const std::set<IssueCode>& codes) {
    return std::ranges::any_of(plan.getIssues(),
                               [&](const DiveIssue& issue) { return codes.contains(issue.code); });
}

// Whether a dive with that time at its greatest depth is stopped by what limits the bottom time.
bool isLimited(const NN<ComputationParameters>& settings, const NN<DiveParameters>& dive, int minutes,
               std::string_view kind) {
    using enum IssueCode;
    // A kind that is not listed makes at() throw, so a new limit of the planner fails the test
    // instead of passing unseen.
    const std::map<std::string_view, std::set<IssueCode>> codes = {
        {"NONE", {Instruction, Model}},
        {"GAS", {GasInsufficient}},
        {"ROCK_BOTTOM", {BelowRockBottom}},
        {"CNS", {CNSThisDiveCritical, CNSAllDivesCritical}},
        {"OTU", {OTUThisDiveCritical, OTUAllDivesCritical}},
        {"BAILOUT", {BailoutInsufficient, Instruction}},
    };
    // This changes the caller's dive for good, so each call has to set its own time before the
    // generator is built.
    dive->getDeepestInstruction()->setDuration(minutes * 60);
    const auto generator = makeObject<DivePlanGenerator>(settings, dive);
    // Bailout is judged on the last of the plans, all else on the first.
    const PN<ComputedDive> plan = kind == "BAILOUT" ? ComputedDives::lastObject(generator->getPlans())
                                                    : ComputedDives::objectAtIndex(generator->getPlans(), 0);
    return hasIssueOf(*plan, codes.at(kind));
}
} // namespace

// Demands both directions: a warning when an exit lacks gas, and none when all exits have enough.
TEST(ScheduleSweep, aPlanIsCalledShortOfGasWhenAnExitIs) {
    const NN<ComputationParameters> settings = computationParameters(0.3, 0.85);
    for (uint32_t seed = 0; seed < 150; ++seed) {
        BaseAutoreleasePool pool;
        const PlannedDive planned = diveWithCylinders(seed);
        const auto generator = makeObject<DivePlanGenerator>(settings, diveParameters(planned));
        const bool isOnLoop = planned.mode == DiveMode::ClosedCircuitRebreather;
        PlannedDive exit = planned;
        bool isEnough = true;
        // A dive with three levels on the loop gives three exits, after the third, second and
        // first level, and one without enough gas decides. On open circuit only the whole dive
        // counts.
        for (; !exit.levels.empty(); exit.levels.pop_back()) { // the loop may fail at the end of each level
            exit.mode = isOnLoop ? DiveMode::Bailout : DiveMode::OpenCircuit;
            const NN<DiveParameters> dive = diveParameters(exit);
            const auto computer = makeObject<SaturationComputer>(settings);
            isEnough &= hasEnoughGas(*computer->computeDive(dive), *dive, *settings);
            if (!isOnLoop)
                break;
        }
        const PN<ComputedDive> shown = isOnLoop ? ComputedDives::lastObject(generator->getPlans())
                                                : ComputedDives::objectAtIndex(generator->getPlans(), 0);
        using enum IssueCode;
        EXPECT_EQ(hasIssueOf(*shown, {GasNotCarried, GasInsufficient, BailoutInsufficient, Instruction}),
                  !isEnough)
            << seed;
    }
}

// The answer has to be exact to the minute: if 37 is the longest time, a plan with 37 minutes is
// free of the named limit and one with 38 is not. Answers of 0 and 180 are left out.
TEST(ScheduleSweep, theLongestBottomTimeIsFreeOfWhatLimitsIt) {
    const NN<ComputationParameters> settings = computationParameters(0.3, 0.85);
    for (uint32_t seed = 0; seed < 40; ++seed) {
        BaseAutoreleasePool pool;
        const PlannedDive planned = diveWithCylinders(seed);
        const NN<DiveParameters> dive = diveParameters(planned);
        const NN<BaseDictionary> longest = DivePlanGenerator::computeMaxBottomTime(
            settings, dive, dive->getDeepestInstruction()->getDepth());
        const int minutes = BaseDictionary::intForKey(longest, "bottom_time");
        const PN<BaseString> kind =
            BaseDictionary::stringForKey(BaseDictionary::dictionaryForKey(longest, "limited_by"), "kind");
        if (minutes == 0 || minutes == 180)
            continue;
        EXPECT_FALSE(isLimited(settings, dive, minutes, kind->text())) << seed;
        EXPECT_TRUE(isLimited(settings, dive, minutes + 1, kind->text())) << seed;
    }
}
