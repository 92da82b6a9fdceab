/*
 * Answers requests about gas fills, mixes and cylinders. Each handler that takes quantities reads
 * them with a default, checks them, and either rejects parameters by name or leaves the planner
 * and the gas model to work out the answer. Depths are for salt water under the standard
 * atmosphere. The handlers are registered through one wrapper, which afterwards rejects the
 * quantities that could not be read.
 */
#include "Model/GasBlenderTarget.h"

#include "Core/Utility/BaseArray.h"
#include "Model/BlendPlanner.h"
#include "Model/Cylinder.h"
#include "Model/GasBlend.h"
#include "Model/UnreadableValues.h"

namespace {
constexpr WaterColumn water{WaterType::Salt, standardAtmosphere};

// An absent parameter, or no parameters at all, gives the default. Where a value is needed,
// callers pass one that fails their own check: -1 for the oxygen of a target, 0 for its pressure,
// NaN for a depth.
double number(const ApiHandlerContext& context, KeyRef key, double defaultValue) {
    return context.parameters
               ? GasBlend::numberFromDictionary(context.parameters.nonNull(), key, defaultValue)
               : defaultValue;
}

// The prefix "target_" reads target_o2 and target_he. Helium that isn't given counts as none.
GasFractions readGasFractions(const ApiHandlerContext& context, const char* prefix, double defaultOxygen) {
    return {number(context, BaseString::stringWithFormat("%so2", prefix), defaultOxygen),
            number(context, BaseString::stringWithFormat("%she", prefix), 0)};
}

// Null for what can't be breathed at any depth.
PN<BaseDictionary> gasLimitsDictionary(const GasFractions& mix, double maximumPPO2,
                                       double decompressionPPO2) {
    // Written as a negation so that NaN fails as well. Oxygen must also be above 0, since the
    // density below is divided by it.
    if (!(mix.canBe() && mix.oxygen > 0 && maximumPPO2 > 0 && decompressionPPO2 > 0))
        return nullptr;
    const GasBlend gas(mix.oxygen, mix.helium);
    // Rounds to the shallow side. The added millimetre keeps a result such as 33.9995, which is 34
    // but for floating-point error, from becoming 33.
    const auto wholeDepth = [&](double ppo2) {
        return std::floor(gas.getMaximumOperatingDepth(ppo2, water) + 0.001);
    };
    constexpr double endDepth = 30;
    // Oxygen alone sets this depth; narcosis is reported beside it in end_at_max_depth. Trimix
    // 10/70 at 1.4 atm gets 1.4 / 0.10 = 14 atm, about 131 m, although its equivalent narcotic
    // depth passes 30 m at about 123 m.
    const double maximumDepth = wholeDepth(maximumPPO2);
    // The density is taken at the exact pressure, 1.4 / 0.32 = 4.375 atm for EAN 32, not at the
    // whole metre. The factor 1000 turns kg/l into g/l.
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"identifier", gas.getName()},
        {"max_depth", maximumDepth},
        {"max_depth_deco", wholeDepth(decompressionPPO2)},
        {"min_depth", gas.getDepthLimits(maximumPPO2, endDepth, water).minimumDepth},
        {"end_at_max_depth", gas.getEquivalentNarcoticDepth(maximumDepth, water, 0)},
        {"density_at_max_depth", gas.getSurfaceDensity() * 1000 * maximumPPO2 / mix.oxygen},
    });
}

// Why there is no plan: the parameter to look at first. A mix is named by its oxygen.
KeyRef unusableParameter(const BlendRequest& request) {
    if (!(request.targetPressure > 0))
        return "target_pressure";
    if (!(request.targetMix.canBe() && request.targetMix.oxygen > 0))
        return "target_o2";
    if (!(request.startPressure >= 0))
        return "start_pressure";
    if (!request.startMix.canBe())
        return "start_o2";
    if (!(request.waterVolume >= 0))
        return "water_volume";
    return "top_up_o2";
}

void blend(ApiHandlerContext& context) {
    context.logOthersThan({"start_pressure", "start_o2", "start_he", "target_pressure", "target_o2",
                           "target_he", "top_up_o2", "top_up_he", "water_volume", "real_gas", "oxygen_first"},
                          context.parameters);
    // Start and top-up gas default to air. The target has no usable default: -1 fails the oxygen
    // check, so a request without target_o2 is rejected.
    const BlendRequest request{
        .startPressure = number(context, "start_pressure", 0),
        .startMix = readGasFractions(context, "start_", 0.21),
        .targetPressure = number(context, "target_pressure", 0),
        .targetMix = readGasFractions(context, "target_", -1),
        .topUpMix = readGasFractions(context, "top_up_", 0.21),
        .waterVolume = number(context, "water_volume", 0),
        .isRealGas = BaseDictionary::boolForKey(context.parameters, "real_gas"),
        .isOxygenFirst = BaseDictionary::boolForKey(context.parameters, "oxygen_first"),
    };
    const BlendResult result = planBlend(request);
    const PN<BaseDictionary> limits = gasLimitsDictionary(request.targetMix, 1.4, 1.6);
    // Only an invalid plan or target is a rejection; any other status is answered by its name,
    // together with the plan's steps.
    if (result.status == BlendStatus::Invalid || !limits)
        return context.rejectParameters({unusableParameter(request)});

    const auto steps = makeObject<BaseArray>();
    for (const BlendStep& step : result.steps())
        steps->addObject(BaseDictionary::dictionaryWithKeysAndValues({{"gas", nameOf(step.kind)},
                                                                      {"pressure", step.pressureAfter},
                                                                      {"added", step.pressureChange},
                                                                      {"volume", step.volume}}));
    const auto warnings = makeObject<BaseArray>();
    if (result.needsOxygenService)
        warnings->addObject("OXYGEN_SERVICE"_S);
    if (result.isHypoxic)
        warnings->addObject("HYPOXIC"_S);
    context.answer->setObjectsForKeys(
        {{"status", nameOf(result.status)}, {"steps", steps}, {"warnings", warnings}, {"mix", limits}});
}

void analyse(ApiHandlerContext& context) {
    context.logOthersThan({"o2", "he", "max_ppo2", "deco_ppo2"}, context.parameters);
    const PN<BaseDictionary> limits =
        gasLimitsDictionary(readGasFractions(context, "", -1), number(context, "max_ppo2", 1.4),
                            number(context, "deco_ppo2", 1.6));
    if (!limits)
        return context.rejectParameters({"o2"});
    context.result = limits;
}

void findBestMix(ApiHandlerContext& context) {
    context.logOthersThan({"depth", "max_ppo2", "max_end", "max_density"}, context.parameters);
    // NaN marks a missing depth, since 0 is a number that a caller can send.
    const double depth = number(context, "depth", NAN);
    if (std::isnan(depth))
        return context.rejectParameters({"depth"});
    GasFractions mix{};
    // Finding no mix within the limits is an answer, not a fault in the parameters: the status
    // says so and no mix is given.
    if (!bestMixForDepth(depth, number(context, "max_ppo2", 1.4), number(context, "max_end", 30),
                         number(context, "max_density", 5.2), mix)) {
        context.answer->setObjectForKey("UNREACHABLE"_S, "status");
        return;
    }
    const GasBlend gas(mix.oxygen, mix.helium);
    const double pressure = absolutePressureAtmAtDepth(depth, water);
    const auto warnings = makeObject<BaseArray>();
    if (isHypoxicAtSurface(mix))
        warnings->addObject("HYPOXIC"_S);
    context.answer->setObjectsForKeys({
        {"status", "OK"_S},
        {"mix", BaseDictionary::dictionaryWithKeysAndValues(
                    {{"identifier", gas.getName()}, {"o2", mix.oxygen}, {"he", mix.helium}})},
        {"at_depth", BaseDictionary::dictionaryWithKeysAndValues(
                         {{"ppo2", mix.oxygen * pressure},
                          {"end", gas.getEquivalentNarcoticDepth(depth, water, 0)},
                          {"density", gas.getSurfaceDensity() * 1000 * pressure}})},
        {"warnings", warnings},
    });
}

void getCylinderWaterVolume(ApiHandlerContext& context) {
    context.logOthersThan({"rated_volume", "rated_pressure", "o2", "he"}, context.parameters);
    const double ratedVolume = number(context, "rated_volume", 0);
    const double ratedPressure = number(context, "rated_pressure", 0);
    if (!(ratedVolume > 0 && ratedPressure > 0))
        return context.rejectParameters({"rated_volume", "rated_pressure"});
    const GasFractions mix = readGasFractions(context, "", 0.21);
    if (!mix.canBe())
        return context.rejectParameters({"o2"});
    context.answer->setObjectForKey(
        cylinderWaterVolumeFor(ratedVolume, ratedPressure, GasBlend(mix.oxygen, mix.helium)), "water_volume");
}

void listCylinders(ApiHandlerContext& context) {
    struct Size {
        const char* name;
        double waterVolume;
        double workingPressureBar;
    };
    // Pressures are in bar as in the names, and become Pa in the answer: 232 bar are 2.32e7 Pa.
    // The twin set counts as one cylinder of 24 l.
    constexpr Size standardCylinders[] = {
        {"3 l, 200 bar", 3, 200},
        {"7 l, 232 bar", 7, 232},
        {"7 l, 300 bar", 7, 300},
        {"10 l, 232 bar", 10, 232},
        {"12 l, 232 bar", 12, 232},
        {"15 l, 232 bar", 15, 232},
        {"2 × 12 l, 232 bar", 24, 232},
        {"AL40 (5.7 l, 207 bar)", 5.7, 207},
        {"AL80 (11.1 l, 207 bar)", 11.1, 207},
        {"HP100 (12.9 l, 237 bar)", 12.9, 237},
    };
    const auto cylinders = makeObject<BaseArray>();
    for (const Size& size : standardCylinders)
        cylinders->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"name", size.name},
             {"water_volume", size.waterVolume},
             {"working_pressure", size.workingPressureBar * 1e5}}));
    context.answer->setObjectForKey(cylinders, "cylinders");
}
} // namespace

void GasBlenderTarget::registerAPIs() {
    // A quantity that can't be read would count as its default, and a diver would breathe another mix.
    const auto add = [this](const NN<BaseString>& name, void (*answer)(ApiHandlerContext & context)) {
        addAPI(name, [answer](ApiHandlerContext& context) {
            // Has to exist before the handler runs, because its errors are those met while the
            // handler reads.
            const UnreadableValues unreadable;
            answer(context);
            // Done even when the handler has already answered: helium sent as unreadable text
            // would have counted as 0 in that answer.
            for (const auto& [key, error] : BaseDictionary::entries(unreadable.errors()))
                context.rejectParameters({key});
        });
    };
    add("blend"_S, blend);
    add("analyse"_S, analyse);
    add("best_mix"_S, findBestMix);
    add("cylinder_water_volume"_S, getCylinderWaterVolume);
    add("cylinders"_S, listCylinders);
}
