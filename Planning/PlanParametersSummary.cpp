/*
 * Builds the texts from a plan's parameters, one helper for each entry of the answer. Each helper
 * reads the parameters without changing them, and names and labels pass through the localization
 * manager. Depths and the altitude are formatted by CompositeUnit while the units mode of the
 * computation parameters is in force, so the helpers are to be called from within that scope.
 */
#include "Planning/PlanParametersSummary.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Model/CompositeUnit.h"
#include "Model/GasManager.h"

namespace {
constexpr const char separator[] = " · ";

NN<BaseString> localized(const NN<BaseString>& key) {
    return BaseLocalizationManager::localize(key);
}

NN<BaseString> depthText(double metres) {
    return CompositeUnit::depth(0)->formatValue(metres);
}

// Null when the dive has no gas.
PN<BaseString> levelGas(const DiveInstruction& level, const DiveParameters& dive) {
    // Decided before any gas is looked up, so a rebreather level shows this label even if it has a
    // gas of its own.
    if (dive.getDiveMode() == DiveMode::ClosedCircuitRebreather)
        return localized("kCCR"_S);
    PN<GasBlend> gas = level.getGasBlend();
    // A level without its own gas gets the one that the dive's gases offer for its depth and
    // water.
    if (!gas)
        gas = GasManager::gasForLevel(dive.getGasBlendsAvailable(), level.getDepth(), dive.getWater());
    return gas ? PN<BaseString>(localized(gas->getName())) : nullptr;
}

NN<BaseString> levelsText(const DiveParameters& dive) {
    const auto levels = makeObject<BaseArray>();
    for (const auto& level : DiveParameters::Instructions::items(dive.getLevels())) {
        constexpr double longestTime = 1e6; // minutes; anything may come in
        // Durations are in seconds: 150 gives 2.5, which std::round turns into 3 minutes.
        const double minutes = std::round(level->getDuration() / 60);
        // The comparison is false for NaN too, so NaN, infinity and huge durations all show as
        // 1000000 min.
        const NN<BaseString> text =
            BaseString::stringWithFormat("%S%s%.0f min", depthText(level->getDepth()), separator,
                                         minutes < longestTime ? minutes : longestTime);
        const PN<BaseString> gas = levelGas(*level, dive);
        levels->addObject(gas ? BaseString::stringWithFormat("%S%s%S", text, separator, gas) : text);
    }
    return BaseString::stringByJoiningArray(levels, ", ");
}

NN<BaseString> gasesText(const DiveParameters& dive) {
    // Sorting works on this list, which shares the blends, and so leaves the order of the dive's
    // own gases alone.
    const auto gases = makeObject<GasBlends>(CopyMode::Shared, *dive.getGasBlendsAvailable());
    gases->sortUsingComparator(compareGasBlendsByOxygen);
    const auto texts = makeObject<BaseArray>();
    for (const auto& gas : GasBlends::items(gases)) {
        const NN<BaseString> name = localized(gas->getName());
        // NaN means that no switch depth is set; only the name is shown then.
        texts->addObject(
            std::isnan(gas->getSwitchDepth())
                ? name
                : BaseString::stringWithFormat("%S (%S)", name, depthText(gas->getSwitchDepth())));
    }
    const NN<BaseString> text = BaseString::stringByJoiningArray(texts, ", ");
    // On a rebreather the listed gases are the bailout, so they get a label and the diluent goes
    // in front.
    if (dive.getDiveMode() != DiveMode::ClosedCircuitRebreather)
        return text;
    const PN<GasBlend> diluent = dive.getDiluent();
    return BaseString::stringWithFormat("%S %S%s%S %S", localized("DILUENT_GAS"_S),
                                        diluent ? localized(diluent->getName()) : ""_S, separator,
                                        localized("BAILOUT_GAS"_S), text);
}

NN<BaseString> conservatismText(const ComputationParameters& parameters) {
    const NN<BaseString> text = parameters.getConservatismText();
    // Other models return here with their name in front; the note on helium is for ZH16 alone.
    if (!isZH16(parameters.getDecompressionModel()))
        return BaseString::stringWithFormat("%S%s%S", parameters.getDecompressionModelName(), separator,
                                            text);
    if (!parameters.isHeliumPenaltyDisabled())
        return text;
    return BaseString::stringWithFormat("%S%s%S", text, separator, localized("HELIUM_PENALITY_DISABLED"_S));
}
} // namespace

NN<BaseDictionary> summarizePlanParameters(const ComputationParameters& parameters,
                                           const DiveParameters& dive) {
    // Must be a named object: a temporary would end with this statement, before the texts are
    // formatted.
    const UnitsModeScope unitsMode(parameters.getUnitsMode());
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"levels", levelsText(dive)},
        {"gases", gasesText(dive)},
        {"conservatism", conservatismText(parameters)},
        {"conditions",
         BaseString::stringWithFormat("%S%s%S", localized(waterTypeKey(dive.getWaterType())), separator,
                                      CompositeUnit::altitude(0)->formatValue(dive.getSurfaceAltitude()))},
    });
}
