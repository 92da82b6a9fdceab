/*
 * Computes the earlier dives once, on construction, and turns them and the settings into
 * dictionaries and texts for the host. getDiveSummary reads a computed dive: its stops, its bottom
 * part and its oxygen risk, from which both the warning text and the colour follow.
 * getParametersDescription joins the summaries made by the constructor with the rates, the
 * conservatism and the legends. The texts depend on the units mode, which partly comes as an
 * argument and partly from the scope that getParametersDescription opens.
 */
#include "Model/ComputableDiveObjectAbstract.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FormatBuffer.h"
#include "Model/CompositeUnit.h"
#include "Model/DiveVerdict.h"
#include "Model/LogNames.h"

namespace {
NN<BaseString> localized(const NN<BaseString>& key) {
    return BaseLocalizationManager::localize(key);
}

// "Conditions: Salt water", with the colon as the user's language sets it.
NN<BaseString> labelled(const NN<BaseString>& label, const NN<BaseString>& value) {
    return BaseString::stringWithFormat("%S%S%S", label, localized(": "_S), value);
}

// Rounds because a fraction may lie just below its percentage: 0.29 * 100 is 28.999999999999996,
// which a plain cast would turn into 28.
int wholePercent(double fraction) {
    return static_cast<int>(std::lround(fraction * 100));
}

NN<BaseString> gradientFactorsText(const ComputationParameters& parameters) {
    const auto [low, high] = parameters.getGradientFactors();
    return BaseString::stringWithFormat("%d/%d", wholePercent(low), wholePercent(high));
}
} // namespace

ComputableDiveObjectAbstract::ComputableDiveObjectAbstract(const NN<ComputationParameters>& parameters,
                                                           const NN<DiveParameters>& dive)
    : parameters_(parameters), dive_(dive), computer_(makeObject<SaturationComputer>(parameters)) {
    // This has to come first, since the loop below reads its results.
    computer_->computeDives();
    // The summaries are made once here, in the units mode that the parameters have at this moment.
    // A later change of the mode doesn't reach them.
    for (const auto& previous : ComputedDives::items(computer_->getComputedDives()))
        previousSummaries_->addObject(getDiveSummary(*previous, parameters->getUnitsMode()));
}

// The summary of a dive

namespace {
struct LengthUnit {
    // A factor to multiply metres by, the inverse of the factors in CompositeUnit: about 3.28 for
    // feet.
    double perMetre;
    const char* symbol;

    explicit LengthUnit(UnitsMode mode)
        : perMetre(mode == UnitsMode::Imperial ? 1 / foot : 1),
          symbol(mode == UnitsMode::Imperial ? "ft" : "m") {}
};

NN<BaseArray> describeStops(const ComputedDive& dive, const LengthUnit& unit) {
    auto stops = makeObject<BaseArray>();
    // The stops are listed in the reverse order of their phases. Depths are rounded to a tenth of
    // the unit, so 6 m is 19.7 ft, and durations are rounded up to whole minutes, so 61 s counts
    // as 2 min. The duration contains the ascent, which the entry says of itself.
    for (const auto& stop :
         BaseArray::items<Phase>(dive.getPhasesOfType(PhaseType::DecoStop), 0, BaseArray::Direction::Reverse))
        stops->addObject(BaseDictionary::dictionaryWithKeysAndValues({
            {"depth", std::round(unit.perMetre * stop->getMaxDepth() * 10) * 0.1},
            {"duration", static_cast<int>(std::ceil(stop->getStopDurationIncludingAscent() / 60))},
            {"gas", stop->getGasBlend()->getName()},
            {"includes_ascent", true},
        }));
    return stops;
}

struct BottomPart {
    double depth = 0; // m, the greatest
    double time = 0;  // s: the descent and the levels, without the ways between them

    explicit BottomPart(const ComputedDive& dive) {
        const NN<Phases> levels = dive.getPhasesOfType(PhaseType::Level);
        // A dive without a level is logged and keeps a depth and a time of 0; its summary is still
        // made.
        if (!BaseArray::count(levels))
            DebugManager::log(LogLevel::Error, "No level phase, is decent too slow for dive duration ?");
        bool isFirst = true;
        for (const auto& level : Phases::items(levels)) {
            // The end time of the first level also covers the descent to it, while later levels
            // add just their own duration. With a first level that ends after 20 min and a second
            // that lasts 10 min, the bottom time is 30 min, however long the way between them
            // took.
            time += std::exchange(isFirst, false) ? level->getEndTime() : level->getDuration();
            depth = std::max(depth, level->getMaxDepth());
        }
    }
};

// The highest partial pressure of oxygen at the levels, and also elsewhere where it is critical: a diver who
// leaves the loop may have nothing but gases for the way up. Rich gases at the stops are as they should be.
double highestRiskyPPO2(const ComputedDive& dive) {
    constexpr double critical = 1.65; // atm, as for the warnings of the phases
    double highest = dive.getMaxPPO2(ComputedDive::CountedPhases::Levels);
    // Phases on the loop are passed over here, since the levels are counted already. An
    // open-circuit stop at 1.6 changes nothing, while one at 1.7 raises the result to 1.7 if the
    // levels stayed below that.
    for (const auto& phase : Phases::items(dive.getPhases()))
        if (phase->getMode() != BreathingMode::ClosedCircuit && phase->getMaxPPO2() > critical)
            highest = std::max(highest, phase->getMaxPPO2());
    return highest;
}

// The oxygen that a dive exposes the diver to, as far as it asks for a warning.
struct OxygenRisk {
    double ppo2;       // atm, the highest
    double lowestPPO2; // atm, of the gases that hold less oxygen than air
    double setPoint;   // 0 on open circuit
    double cns;        // also of the dives before, since the body adds them up

    // The differences, not the sums, so that values on the bound fall on the same side as ever.
    bool isPPO2Dangerous() const { return ppo2 - 1.4 > 0.204; }
    // The caution starts above 1.44 and not at 1.4, so a plan at 1.42 passes without one on open
    // circuit. It also holds for dangerous values, so the dangerous case has to be tested before
    // it.
    bool isPPO2High() const { return ppo2 - 1.4 > 0.04; }
    // A set point of 0 means open circuit and switches the test off. With a set point of 1.3 the
    // caution starts above 1.34.
    bool isAboveSetPoint() const { return setPoint > 0 && ppo2 > setPoint + 0.04; }
    // Exactly 0.16 isn't too low to live, but still falls under the caution for low values.
    bool isPPO2TooLowToLive() const { return lowestPPO2 < 0.16; }
    bool isPPO2Low() const { return lowestPPO2 <= highestLowPPO2; }

    // Pressure too high, pressure too low and CNS are three separate topics, and each adds at most
    // one line. Within a topic the gravest case is tested first, because the milder tests hold for
    // it as well: 1.7 gives the warning against 1.6 and not also the caution against 1.4. Without
    // a risk the text is empty.
    NN<BaseString> text() const {
        const NN<BaseString> warning = localized("WARNING"_S);
        const NN<BaseString> caution = localized("CAUTION"_S);
        FormatBuffer text;
        if (isPPO2Dangerous())
            text.appendFormat("%S PPO2 %.2f > 1.6\n", warning, ppo2);
        else if (isPPO2High())
            text.appendFormat("%S PPO2 %.2f > 1.4\n", caution, ppo2);
        else if (isAboveSetPoint())
            text.appendFormat("%S PPO2 %.2f > Setpoint %.2f\n", caution, ppo2, setPoint);
        if (isPPO2TooLowToLive())
            text.appendFormat("%S PPO2 %.2f < 0.16\n", warning, lowestPPO2);
        else if (isPPO2Low())
            text.appendFormat("%S PPO2 %.2f < 0.18\n", caution, lowestPPO2);
        // CNS is a fraction here and a percentage in the text: 0.85 is written as 85.00 % and gets
        // the caution.
        if (cns > 1)
            text.appendFormat("%S CNS %.2f %% > 100 %%", warning, cns * 100);
        else if (cns > 0.8)
            text.appendFormat("%S CNS %.2f %% > 80 %%", caution, cns * 100);
        return text.makeString();
    }
};

// Uses the same tests as OxygenRisk::text, so that the colour and the words agree: a Warning goes
// with a line that says WARNING, a Caution with lines that say no more than CAUTION. A bound that
// changes in one of them has to change in the other.
DiveVerdict verdictOn(const OxygenRisk& risk, bool hasStops) {
    if (risk.isPPO2Dangerous() || risk.isPPO2TooLowToLive() || risk.cns > 1)
        return DiveVerdict::Warning;
    if (risk.isPPO2High() || risk.isPPO2Low() || risk.cns > 0.8 || risk.isAboveSetPoint())
        return DiveVerdict::Caution;
    // Whether there are stops matters just for a dive without any oxygen risk.
    return hasStops ? DiveVerdict::Stops : DiveVerdict::NoStops;
}
} // namespace

NN<BaseDictionary> ComputableDiveObjectAbstract::getDiveSummary(const ComputedDive& dive, UnitsMode mode) {
    // A dive that isn't computed has no results to read, so it gets an entry of three keys. A
    // reader of the summary can't count on the others, such as the depth or the title.
    if (!dive.isComputed())
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"deco_value", "-"},
             {"warning", localized("DIVE_NOT_COMPUTED"_S)},
             {"color", colorOf(DiveVerdict::Warning)->hexString()}});
    const LengthUnit unit(mode);
    // The four values are of the same type and go in by position, in the order of the fields.
    // Swapped ones would compile and warn of the wrong thing.
    const OxygenRisk risk{highestRiskyPPO2(dive), dive.getLowestLeanPPO2(), dive.getCCRSetPoint(),
                          dive.getCNSEndOfDive()};
    // Counts the ascents too, and the stops in whole minutes. More than zero makes it a
    // decompression dive, for the text as well as for the colour.
    const double decompressionTime =
        dive.getDecompressionDuration(ComputedDive::Ascents::Include, ComputedDive::StopTimes::WholeMinutes);
    const bool hasStops = decompressionTime > 0;
    const BottomPart bottom(dive);
    // The depth is rounded to a whole unit, so 18.288 m is 60 ft.
    const NN<BaseString> depth =
        BaseString::stringWithFormat("%d", std::lround(bottom.depth * unit.perMetre));
    // The bottom time is cut to whole minutes: 20 min 50 s is shown as 20.
    const NN<BaseString> minutes = BaseString::stringWithFormat("%d", static_cast<int>(bottom.time / 60));
    // PPO2_max covers the levels alone, so the warning may name a higher pressure, from a phase
    // off the loop. In the same way CNS is that of this dive, while the warning judges the value
    // at its end, with the earlier dives in it. The title reads like "20 min @ 30 m, CCR", where
    // the last part needs a set point above 0.
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"decompression_stops", describeStops(dive, unit)},
        {"depth", depth},
        {"duration", minutes},
        {"title", BaseString::stringWithFormat("%S min @ %S %s%s", minutes, depth, unit.symbol,
                                               risk.setPoint > 0 ? ", CCR" : "")},
        {"total_duration", dive.getTotalDuration(ComputedDive::StopTimes::WholeMinutes) / 60},
        {"decompression_duration", decompressionTime / 60},
        {"PPO2_max", dive.getMaxPPO2(ComputedDive::CountedPhases::Levels)},
        {"OTU", dive.getOTUThisDive()},
        {"CNS", dive.getCNSThisDive()},
        {"advise_safety_stop", dive.isSafetyStopRecommended()},
        {"deco_value", hasStops ? BaseString::stringWithFormat("%d", static_cast<int>(decompressionTime / 60))
                                : localized("NO_DECO"_S)},
        {"warning", risk.text()},
        {"color", colorOf(verdictOn(risk, hasStops))->hexString()},
    });
}

// The description of the computation

NN<BaseDictionary> ComputableDiveObjectAbstract::getParametersDescription() const {
    // The legend of the conditions formats the altitude in the current units mode of the thread,
    // so this scope has to live until getLegends has returned.
    const UnitsModeScope unitsMode(parameters_->getUnitsMode());
    auto description = makeObject<BaseDictionary>();
    // The earlier dives go in twice: in full under this key, and as short summaries under
    // "previous_dives".
    BaseSerializableModuleAbstract::encodeArray(computer_->getComputedDives(), description,
                                                "previous_dives_computed");
    // Gradient factors belong to the ZH-L16 models. For the others the conservatism is the name of
    // their parameter set.
    const bool hasGradientFactors = isZH16(parameters_->getDecompressionModel());
    description->setObjectsForKeys({
        {"previous_dives", previousSummaries_},
        {"decompression_model_name", parameters_->getDecompressionModelName()},
        {"conservatism_mode", hasGradientFactors ? "gradient_factors" : "parameter_set"},
        {"conservatism_value",
         hasGradientFactors ? gradientFactorsText(*parameters_) : parameters_->getConservatismText()},
        {"dive_mode", logNameOf(dive_->getDiveMode())},
        {"legends", getLegends()},
    });
    const ComputationParameters::Rates rates = parameters_->getRates();
    DiveModelObjectAbstract::writeSpeed(rates.descent, description, "descend_rate");
    DiveModelObjectAbstract::writeSpeed(rates.ascent, description, "ascend_rate");
    DiveModelObjectAbstract::writeSpeed(rates.ascentBetweenStops, description, "ascend_rate_deco");
    DiveModelObjectAbstract::writeSpeed(rates.ascentToSurface, description, "ascend_rate_surface");
    return description;
}

// The legends

NN<BaseString> ComputableDiveObjectAbstract::getLegends() const {
    // The direction has to fit the sign of the rate, as it picks the bounds: -10 m/min lies within
    // those of an ascent, but would be shown as 1 m/min with those of a descent.
    const auto rate = [&](const NN<BaseString>& key, double metresPerSecond,
                          CompositeUnit::Direction direction) {
        return BaseString::stringWithFormat(
            "%S%S", localized(key),
            CompositeUnit::speed(metresPerSecond, direction)->formatWithUnit(parameters_->getUnitsMode()));
    };
    using enum CompositeUnit::Direction;
    const ComputationParameters::Rates rates = parameters_->getRates();
    // The three ascent rates share the last line, which keeps the list at six.
    const NN<BaseString> lines[] = {
        modelLegend(),
        conservatismLegend(),
        conditionsLegend(),
        gasesLegend(),
        rate("descend_rate"_S, rates.descent, Descending),
        BaseString::stringWithFormat("%S, %S, %S", rate("ascend_rate"_S, rates.ascent, Ascending),
                                     rate("ascend_rate_deco"_S, rates.ascentBetweenStops, Ascending),
                                     rate("ascend_rate_surface"_S, rates.ascentToSurface, Ascending)),
    };
    const auto list = makeObject<BaseArray>();
    for (const NN<BaseString>& line : lines)
        list->addObject(line);
    // The separator puts a bullet before each line but the first, which gets its own from the last
    // argument.
    return BaseString::stringByJoiningArray(list, "\n• ", "• ");
}

NN<BaseString> ComputableDiveObjectAbstract::modelLegend() const {
    // A language whose fonts have no umlauts writes the name without.
    const NN<BaseString> name =
        parameters_->getDecompressionModelName()->stringByReplacingOccurrencesOfString(
            "Bühlmann", localized("Bühlmann"_S));
    // The number of earlier dives is mentioned just when there are some.
    const uint32_t previousCount = BaseArray::count(previousSummaries_);
    return BaseString::stringWithFormat(
        "%S %S%S", localized("DECO_MODEL"_S), name,
        previousCount > 0 ? BaseString::stringWithFormat(", %S%S%d", localized("PREVIOUS_DIVES"_S),
                                                         localized(": "_S), previousCount)
                          : ""_S);
}

NN<BaseString> ComputableDiveObjectAbstract::conservatismLegend() const {
    // Reads like "gradient factors (40/75)" for a ZH-L16 model, and like "VVal-79" for a Thalmann
    // one.
    const NN<BaseString> line =
        labelled(localized("CONSERVATISM"_S),
                 isZH16(parameters_->getDecompressionModel())
                     ? BaseString::stringWithFormat("%S (%S)", localized("gradient_factors"_S),
                                                    gradientFactorsText(*parameters_))
                     : parameters_->getConservatismText());
    // The helium penalty is the normal case and goes unmentioned; the line speaks of it when it is
    // switched off.
    if (!parameters_->isHeliumPenaltyDisabled())
        return line;
    return BaseString::stringWithFormat("%S, %S", line, localized("HELIUM_PENALITY_DISABLED"_S));
}

NN<BaseString> ComputableDiveObjectAbstract::conditionsLegend() const {
    return labelled(localized("CONDITIONS"_S),
                    BaseString::stringWithFormat(
                        "%S, %S %S", localized(waterTypeKey(dive_->getWaterType())), localized("ALTITUDE"_S),
                        CompositeUnit::altitude(0)->formatValue(dive_->getSurfaceAltitude())));
}

NN<BaseString> ComputableDiveObjectAbstract::gasesLegend() const {
    const auto names = makeObject<BaseArray>();
    // The names are gathered before the mode is looked at, since open circuit shows them as the
    // available gases and a loop shows them as bailout gases.
    for (const auto& gas : GasBlends::items(dive_->getGasBlendsAvailable()))
        names->addObject(localized(gas->getName()));
    const NN<BaseString> gases = BaseString::stringByJoiningArray(names, ", ");
    // Without any gas the singular label is used, with nothing after it.
    if (dive_->getDiveMode() == DiveMode::OpenCircuit)
        return labelled(
            localized(BaseArray::count(names) < 2 ? "ONE_GAS_AVAILABLE"_S : "MANY_GAS_AVAILABLE"_S), gases);

    // A plan may have no diluent. Its label then stands alone, and the set points still follow.
    const PN<GasBlend> diluent = dive_->getDiluent();
    // The set points stand in the order of the dive: first descent, bottom, decompression, as in
    // 0.7/1.3/1.3.
    const NN<BaseString> loop = BaseString::stringWithFormat(
        "%S - Setpoint %.1f/%.1f/%.1f",
        labelled(localized("DILUENT_GAS"_S), diluent ? localized(diluent->getName()) : ""_S),
        parameters_->getSetPointFirstDescent(), parameters_->getSetPointBottom(),
        parameters_->getSetPointDeco());
    // The derived planner decides this. Without a bailout plan the gathered gases are left out of
    // the line.
    if (!hasBailoutPlan())
        return loop;
    return BaseString::stringWithFormat("%S - %S", loop, labelled(localized("BAILOUT_GAS"_S), gases));
}
