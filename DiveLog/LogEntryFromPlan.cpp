/*
 * Turns a dive plan into the keys of a log entry. The computation and dive parameters are decoded
 * first, and if either fails the result is null. The dive's steps give the greatest depth and the
 * planned time, while the helpers put the gases in order of use and make them into cylinders,
 * whose roles follow from that order. A copy of the plan goes along under "plan", with its depth
 * and run time as plain numbers.
 */
#include "DiveLog/LogEntry.h"

#include "Model/ComputationParameters.h"
#include "Model/LogNames.h"

namespace {
// The plan's gases with the leanest first, but before all the one that is breathed at the deepest level.
NN<GasBlends> gasesInOrderOfUse(const DiveParameters& dive) {
    auto gases = makeObject<GasBlends>(CopyMode::Shared, *dive.getGasBlendsAvailable());
    gases->sortUsingComparator(compareGasBlendsByOxygen);
    const PN<DiveInstruction> deepest = dive.getDeepestInstruction();
    const uint32_t index = BaseArray::indexOfObject(gases, deepest ? deepest->getGasBlend() : nullptr);
    // The others keep their order: oxygen 0.18, 0.32 and 1.0 become 0.32, 0.18 and 1.0 if 0.32 is
    // breathed deepest.
    if (index != BaseArray::notFound)
        gases->insertObjectAtIndex(gases->removeObjectAtIndex(index), 0);
    return gases;
}

NN<BaseArray> cylindersFor(const DiveParameters& dive) {
    const auto cylinders = makeObject<BaseArray>();
    const auto addCylinder = [&](const GasBlend& gas, const char* role) {
        cylinders->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"role", role}, {"oxygen", gas.getOxygenFraction()}, {"helium", gas.getHeliumFraction()}}));
    };
    const bool isRebreather = dive.getDiveMode() == DiveMode::ClosedCircuitRebreather;
    const PN<GasBlend> diluent = isRebreather ? dive.getDiluent() : nullptr;
    if (diluent)
        addCylinder(*diluent, "diluent");
    // Off the rebreather, the first gas finds no cylinder in the list and becomes "bottom", the
    // later ones "deco". A diluent has been added above and is passed over here.
    for (const auto& gas : GasBlends::items(gasesInOrderOfUse(dive)))
        if (!BaseObject::isEqualObjects(gas, diluent))
            addCylinder(*gas, isRebreather ? "bailout" : BaseArray::count(cylinders) ? "deco" : "bottom");
    return cylinders;
}
} // namespace

PN<BaseDictionary> LogEntry::divePlan(const PN<BaseDictionary>& plan, double runTime) {
    const auto computation = makeObject<ComputationParameters>();
    const auto dive = makeObject<DiveParameters>();
    if (!computation->decodeFromDictionary(
            BaseDictionary::dictionaryForKey(plan, "computation_parameters")) ||
        !dive->decodeFromDictionary(BaseDictionary::dictionaryForKey(plan, "dive_parameters")))
        return nullptr;

    double maxDepth = 0, plannedTime = 0;
    for (const auto& step : DiveParameters::Instructions::items(dive->getInstructions())) {
        maxDepth = std::max(maxDepth, step->getDepth());
        plannedTime += step->getDuration();
    }
    // NaN stands for a run time that isn't known; the durations of the steps then add up to it.
    const double duration = std::isnan(runTime) ? plannedTime : runTime;
    // The numbers are set in a copy, so that the caller's plan stays as it was.
    const auto planCopy = copyOf(*plan);
    planCopy->setObjectsForKeys({{"max_depth", maxDepth}, {"run_time", duration}});
    const auto [gfLow, gfHigh] = computation->getGradientFactors();
    auto keys = BaseDictionary::dictionaryWithKeysAndValues({
        {"max_depth", maxDepth},
        {"duration", duration},
        {"mode", logNameOf(dive->getDiveMode())},
        {"water", logNameOf(dive->getWaterType())},
        {"altitude", dive->getSurfaceAltitude()},
        {"deco_model", computation->getDecompressionModelName()},
        {"gf_low", gfLow},
        {"gf_high", gfHigh},
        {"plan", planCopy},
        {"cylinders", cylindersFor(*dive)},
    });
    if (dive->getDiveMode() == DiveMode::ClosedCircuitRebreather)
        keys->setObjectsForKeys({{"setpoint_low", computation->getSetPointFirstDescent()},
                                 {"setpoint_high", computation->getSetPointBottom()}});
    return keys;
}
