/*
 * Chooses which gas is breathed where. For a change of depth, travelLegs asks nextGasSwitch again
 * and again, each time from the last switch, and joins the results into legs; descents and ascents
 * follow different rules there. Both rank the gases through sorted copies, using the comparisons
 * of GasBlend. Apart from that, lists of candidates for the bottom, decompression and travel are
 * filtered from the dive's gases, and the gases of its instructions are checked against them.
 */
#include "Model/GasManager.h"

#include "Core/Utility/DebugManager.h"

#include <algorithm>
#include <tuple>

namespace {
constexpr double richOxygenFraction = 0.5; // from here on a gas counts as one for decompression
constexpr double narcoticLimit = 30;       // m, the greatest equivalent narcotic depth on the way

using Conditions = GasManager::Conditions;

// In whole metres; NaN for a gas that cannot be breathed at any depth.
double maximumDepth(const GasBlend& gas, double maximumPPO2, const Conditions& conditions) {
    return gas.getDepthLimits(maximumPPO2, narcoticLimit, conditions.water).maximumDepth;
}

double stopAtOrAbove(double depth, const Conditions& conditions) {
    return roundStopDepth(depth, StopRounding::StepAtOrAbove, conditions.stopStep, 0);
}

// 10% oxygen reaches 0.16 atm at 1.6 atm, about 6 m, so it is hypoxic at 3 m but not at 9 m. A gas
// without a breathable range has NaN here, for which the comparison is false.
bool isHypoxic(const GasBlend& gas, double depth, const Conditions& conditions) {
    return gas.getDepthLimits(conditions.maximumPPO2, narcoticLimit, conditions.water).minimumDepthAt016 >
           depth;
}

// NaN when there is none on the way to the end depth.
double ascentSwitchDepth(const GasBlend& gas, double endDepth, const Conditions& conditions) {
    // The user's depth goes first and isn't compared with the end depth here; nextGasSwitch drops
    // it when it isn't on the way.
    if (!std::isnan(gas.getSwitchDepth()))
        return gas.getEffectiveSwitchDepth(conditions.maximumRichPPO2, conditions.water, conditions.stopStep);
    const bool isRich = gas.getOxygenFraction() >= richOxygenFraction;
    const double deepest =
        maximumDepth(gas, isRich ? conditions.maximumRichPPO2 : conditions.maximumPPO2, conditions);
    // EAN 50 with 1.6 atm allowed: 1.6 / 0.5 = 3.2 atm, about 22 m, so the stop at 21 m with steps
    // of 3 m. A limit of NaN fails the comparison and gives NaN.
    return deepest > endDepth ? stopAtOrAbove(deepest, conditions) : NAN;
}

// The deepest stop where one of the gases may be breathed up to the limit for rich gases.
double deepestRichGasDepth(const NN<GasBlends>& gases, const Conditions& conditions) {
    // 21 m holds even without a rich gas. The running value must stay the first argument of
    // std::max, which returns that one when the other is NaN.
    double deepest = 21;
    for (const auto& gas : GasBlends::items(gases))
        if (gas->getOxygenFraction() >= richOxygenFraction)
            deepest =
                std::max(deepest, stopAtOrAbove(maximumDepth(*gas, conditions.maximumRichPPO2, conditions),
                                                conditions));
    return deepest;
}

template <class Comparator>
NN<GasBlends> sorted(const NN<GasBlends>& gases, Comparator comparator) {
    // Sorting a copy leaves the order of the caller's array alone, which may be the dive's own.
    const NN<GasBlends> result = copyOf(*gases, CopyMode::Shared);
    result->sortUsingComparator([&](const NN<BaseObject>& a, const NN<BaseObject>& b) {
        return comparator(static_cast<const GasBlend&>(*a), static_cast<const GasBlend&>(*b));
    });
    return result;
}
} // namespace

// Sorted copies

NN<GasBlends> GasManager::sortedGasesForDepth(const NN<GasBlends>& gases, double depth, WaterColumn water) {
    return sorted(
        gases, [=](const GasBlend& a, const GasBlend& b) { return a.compareForGasSwitch(b, depth, water); });
}

NN<GasBlends> GasManager::gasesByUsabilityAtDepth(const NN<GasBlends>& gases, double depth, WaterColumn water,
                                                  double maximumPPO2, double switchPPO2) {
    return sorted(gases, [=](const GasBlend& a, const GasBlend& b) {
        return a.compareForDepth(b, depth, water, maximumPPO2, switchPPO2);
    });
}

PN<GasBlend> GasManager::gasForLevel(const NN<GasBlends>& gases, double depth, WaterColumn water) {
    return GasBlends::objectAtIndex(sortedGasesForDepth(gases, depth, water), 0);
}

// On the way to another depth

namespace {
// A gas is left at its limits, and below them at once when it would poison the diver.
std::optional<GasManager::Switch> switchOnTheWayDown(double startDepth, double endDepth, const GasBlend& gas,
                                                     const PN<GasBlend>& imposedGas,
                                                     const NN<GasBlends>& gases,
                                                     const Conditions& conditions) {
    // This limit counts oxygen and narcosis, the next line oxygen alone. EAN 32 with 1.4 atm
    // allowed has a limit of 30 m but poisons only below about 34 m. On the way from the surface
    // to 40 m it is left at 30 m if another gas suits; from 31 m it is kept down to 33 m, but
    // changed at once for 40 m.
    const double limit = maximumDepth(gas, conditions.maximumPPO2, conditions);
    const bool poisons = endDepth > gas.getMaximumOperatingDepth(conditions.maximumPPO2, conditions.water);
    const bool reachesLimit = endDepth > limit && stopAtOrAbove(limit, conditions) > startDepth;
    const PN<GasBlend> last =
        imposedGas ? imposedGas : GasManager::gasForLevel(gases, endDepth, conditions.water);
    if (last->isEqual(gas) || !(reachesLimit || poisons))
        return std::nullopt;
    const double deepest = std::max(startDepth, limit);
    // At a stop depth, or as deep as the gas can be taken when the others hold too little oxygen before.
    for (const double depth : {reachesLimit ? stopAtOrAbove(limit, conditions) : startDepth, deepest}) {
        const PN<GasBlend> next = imposedGas && !isHypoxic(*imposedGas, depth, conditions)
                                      ? imposedGas
                                      : GasManager::gasForLevel(gases, depth, conditions.water);
        if (!next->isEqual(gas))
            return GasManager::Switch{depth, next};
    }
    // Neither depth offered another gas. Too much oxygen still forces the change to the gas for
    // the end depth; narcosis alone does not.
    return poisons ? std::optional(GasManager::Switch{deepest, last}) : std::nullopt;
}
} // namespace

std::vector<GasManager::Leg> GasManager::travelLegs(double startDepth, double endDepth,
                                                    const PN<GasBlend>& currentGas,
                                                    const PN<GasBlend>& imposedGas,
                                                    const NN<GasBlends>& gases,
                                                    const Conditions& conditions) {
    PN<GasBlend> gas = currentGas ? currentGas : gasForLevel(gases, startDepth, conditions.water);
    std::vector<Leg> legs;
    double depth = startDepth;
    // Each round goes on from the last switch with the new gas. Without a gas the loop is skipped,
    // and a single leg with a null gas remains.
    while (gas) {
        const auto next = nextGasSwitch(depth, endDepth, gas.nonNull(), imposedGas, gases, conditions);
        if (!next)
            break;
        // A switch at the current depth replaces the gas without adding a leg of zero length.
        if (next->depth != depth)
            legs.push_back({next->depth, gas});
        depth = next->depth;
        gas = next->gas;
    }
    // Added in every case, so the result is never empty, even when both depths are equal.
    legs.push_back({endDepth, gas});
    return legs;
}

std::optional<GasManager::Switch> GasManager::nextGasSwitch(double startDepth, double endDepth,
                                                            const NN<GasBlend>& currentGas,
                                                            const PN<GasBlend>& imposedGas,
                                                            const NN<GasBlends>& gases,
                                                            const Conditions& conditions) {
    // Further on, the first of the sorted gases is used without a check for null, which needs at
    // least one gas in the list.
    if (isEqualObjects(currentGas, imposedGas) || !BaseArray::count(gases))
        return std::nullopt;
    if (endDepth > startDepth)
        return switchOnTheWayDown(startDepth, endDepth, *currentGas, imposedGas, gases, conditions);
    const double firstStep = roundStopDepth(startDepth, StopRounding::StepAbove, conditions.stopStep, 0);
    // 8% oxygen gives 0.16 atm at 2 atm, about 10 m. A diver leaving 12 m in steps of 3 m would
    // lack oxygen at 9 m, so the switch comes at 12 m already.
    if (isHypoxic(*currentGas, std::max(firstStep, endDepth), conditions)) {
        // The next stop would be too late for another gas.
        const double limit = conditions.maximumRichPPO2;
        const PN<GasBlend> best = GasBlends::objectAtIndex(
            gasesByUsabilityAtDepth(gases, startDepth, conditions.water, limit, limit), 0);
        if (!isHypoxic(*best, endDepth, conditions))
            return Switch{startDepth, best};
    }
    const NN<GasBlend> next =
        bestGasForAscent(currentGas, imposedGas, gases, startDepth, endDepth, conditions);
    if (isEqualObjects(next, currentGas))
        return std::nullopt;
    double depth = ascentSwitchDepth(*next, endDepth, conditions);
    // A diver who starts above the switch depth keeps the gas, unless there is too little oxygen in it.
    if (depth >= startDepth && isHypoxic(*currentGas, endDepth, conditions))
        depth = firstStep;
    // Both ends are excluded, and NaN fails both comparisons, so either case means no switch.
    return depth > endDepth && depth < startDepth ? std::optional(Switch{depth, next}) : std::nullopt;
}

// Walks up stop by stop and returns at the first that offers something new: the imposed gas once
// it is usable, else the best gas if it isn't the current one. From 45 m to the surface in steps
// of 3 m it looks at 42, 39 and so on to 3 m, never at the end depth. The switch depth is worked
// out by the caller.
NN<GasBlend> GasManager::bestGasForAscent(const NN<GasBlend>& currentGas, const PN<GasBlend>& imposedGas,
                                          const NN<GasBlends>& gases, double startDepth, double endDepth,
                                          const Conditions& conditions) {
    constexpr double decompressionDepth = 21, decompressionPPO2 = 1.6;
    const double richGasDepth = deepestRichGasDepth(gases, conditions);
    for (double depth = roundStopDepth(startDepth, StopRounding::StepAbove, conditions.stopStep, endDepth);
         depth > endDepth; depth -= conditions.stopStep) {
        // The general limit applies below 21 m and 1.6 atm from there up. Where a rich gas can be
        // breathed, the limit is then only ever raised, not lowered.
        double limit = depth <= decompressionDepth ? decompressionPPO2 : conditions.maximumPPO2;
        if (depth <= richGasDepth)
            limit = std::max(limit, conditions.maximumRichPPO2);
        if (imposedGas && imposedGas->usabilityAtDepth(depth, conditions.water, limit,
                                                       conditions.maximumRichPPO2) == GasUsability::Usable)
            return imposedGas.nonNull();
        const NN<GasBlend> best =
            GasBlends::objectAtIndex(
                gasesByUsabilityAtDepth(gases, depth, conditions.water, limit, conditions.maximumRichPPO2), 0)
                .nonNull();
        if (!isEqualObjects(best, currentGas))
            return best;
    }
    return currentGas;
}

// Candidates

namespace {
template <class Predicate>
NN<GasBlends> gasesThat(const NN<GasBlends>& gases, Predicate predicate) {
    const NN<GasBlends> result = makeObject<GasBlends>();
    for (const auto& gas : GasBlends::items(gases))
        if (predicate(*gas))
            result->addObject(gas);
    return result;
}
} // namespace

NN<GasBlends> GasManager::bottomGases() const {
    constexpr double lowestPPO2 = 0.18, highestPPO2 = 1.4;
    const PN<DiveInstruction> deepest = dive_->getDeepestInstruction();
    const double depth = deepest ? deepest->getDepth() : 0;
    const WaterColumn water = onOrdinaryDay(dive_->getWater());
    const double pressure = absolutePressureAtDepth(depth, water);
    const NN<GasBlends> usable = gasesThat(dive_->getGasBlendsAvailable(), [=](const GasBlend& gas) {
        const double ppo2 = gas.getPPO2AtPressure(pressure);
        // Only a gas leaner than air must exceed 0.18 atm, so air stays in the list at a mountain
        // lake where it gives less.
        return (!gas.isLean() || ppo2 > lowestPPO2) && ppo2 <= highestPPO2;
    });
    // With nothing in range, the gas with the least oxygen stands in, so that there is still a
    // candidate.
    if (!BaseArray::count(usable)) {
        const NN<GasBlends> byOxygen =
            sorted(dive_->getGasBlendsAvailable(), [](const auto& a, const auto& b) {
                return a.getOxygenFraction() < b.getOxygenFraction();
            });
        usable->addObject(GasBlends::objectAtIndex(byOxygen, 0));
        return usable;
    }
    // Least narcotic first, then less oxygen. Without a setpoint, gases that hold no helium tie,
    // as their narcotic depth is the depth itself, so air comes before EAN 32.
    const auto rank = [=, setPoint = parameters_->getSetPointBottom()](const GasBlend& gas) {
        return std::pair(gas.getEquivalentNarcoticDepth(depth, water, setPoint), gas.getOxygenFraction());
    };
    return sorted(usable, [&](const GasBlend& a, const GasBlend& b) { return rank(a) < rank(b); });
}

NN<GasBlends> GasManager::decoGases() const {
    const auto gases = gasesThat(dive_->getGasBlendsAvailable(),
                                 [](const GasBlend& gas) { return gas.getOxygenFraction() > 0.21; });
    gases->sortUsingComparator(compareGasBlendsByOxygenDescending);
    return gases;
}

NN<GasBlends> GasManager::travelGases() const {
    // 0.18 itself is out and 0.5 is in, so EAN 50 appears here and among the decompression gases.
    // These go from lean to rich, those from rich to lean.
    const auto gases = gasesThat(dive_->getGasBlendsAvailable(), [](const GasBlend& gas) {
        return gas.getOxygenFraction() > 0.18 && gas.getOxygenFraction() <= 0.5;
    });
    gases->sortUsingComparator(compareGasBlendsByOxygen);
    return gases;
}

// The dive's instructions

void GasManager::checkInstructionGases() const {
    // Although the method is const, it can change the dive: here, and below by adding gases.
    // Nothing is checked when this returns false.
    if (!dive_->repairInstructions())
        return;
    const bool isClosedCircuit = dive_->getDiveMode() == DiveMode::ClosedCircuitRebreather;
    for (const auto& instruction : DiveParameters::Instructions::items(dive_->getInstructions())) {
        const PN<GasBlend>& gas = instruction->getGasBlend();
        if (!gas)
            continue;
        if (isClosedCircuit) {
            DebugManager::log(LogLevel::Warning,
                              "Instruction has a gas blend but we are computing a CCR dive (%s)",
                              gas->getName());
        } else if (!BaseArray::containsObject(dive_->getGasBlendsAvailable(), gas)) {
            DebugManager::log(
                LogLevel::Warning,
                "Instruction require a non available gas blend (%s). Adding it to available gas.",
                gas->getName());
            // The available gases are asked for anew at each instruction, so a gas that two
            // instructions share is added once.
            dive_->addGasBlend(gas.nonNull());
        }
    }
}
