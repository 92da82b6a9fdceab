/*
 * Keeps the settings of a computation and the dives it is for, and reads, writes, checks and
 * compares them. Settings that a diver picks as round numbers in their own units, such as rates,
 * consumptions and stop depths, exist twice, once for each units mode, though both sets are in SI.
 * The getters, validate and the comparison go through modeValues, which picks the set of the
 * current mode, so a change of the mode changes the results of them all. Loading and saving handle
 * both sets, so the one not in use isn't lost.
 */
#include "Model/ComputationParameters.h"

#include "Core/Utility/DebugManager.h"
#include "Model/DiveParameters.h"

#include <algorithm>

namespace {
// These four factors turn the customary units per minute into SI units per second, in which the
// sets are stored.
constexpr double litrePerMinute = 1 / 60.0; // l/s
constexpr double cubicFootPerMinute = 0.4719474;
constexpr double metrePerMinute = 1 / 60.0; // m/s
constexpr double footPerMinute = 0.00508;

// The modes also serve as indexes into modeValues_, so Metric has to be 0 and Imperial 1, as
// modeValues() assumes.
constexpr UnitsMode storedModes[] = {UnitsMode::Metric, UnitsMode::Imperial};
} // namespace

// The first set is metric and the second imperial. The second isn't a conversion of the first but
// has round numbers of its own: a descent at 60 ft/min is 18.3 m/min and not 20, and 0.7 cuft/min
// is 19.8 l/min. Ascent rates are negative in both, which validate relies on.
ComputationParameters::ComputationParameters()
    : dives_(makeObject<Dives>()), followingDives_(makeObject<Dives>()),
      modeValues_{ModeValues{.workConsumption = 20 * litrePerMinute,
                             .decoConsumption = 15 * litrePerMinute,
                             .bailoutConsumption = 45 * litrePerMinute,
                             .bailoutDecoConsumption = 30 * litrePerMinute,
                             .o2MetabolicRate = 0.9 * litrePerMinute,
                             .lastStopDepth = 3,
                             .stopDepthStep = 3,
                             .decoPPO2SwitchDepth = 21,
                             .rates = {20 * metrePerMinute, -10 * metrePerMinute, -3 * metrePerMinute,
                                       -1 * metrePerMinute}},
                  ModeValues{.workConsumption = 0.7 * cubicFootPerMinute,
                             .decoConsumption = 0.5 * cubicFootPerMinute,
                             .bailoutConsumption = 1.5 * cubicFootPerMinute,
                             .bailoutDecoConsumption = 1.0 * cubicFootPerMinute,
                             .o2MetabolicRate = 0.03 * cubicFootPerMinute,
                             .lastStopDepth = 10 * foot,
                             .stopDepthStep = 10 * foot,
                             .decoPPO2SwitchDepth = 70 * foot,
                             .rates = {60 * footPerMinute, -30 * footPerMinute, -10 * footPerMinute,
                                       -3.3 * footPerMinute}}} {}

const ComputationParameters::ModeValues& ComputationParameters::modeValues() const {
    // Read on each call and not remembered, so that a change of the units mode takes effect at
    // once.
    return modeValues_[getUnitsMode() == UnitsMode::Imperial ? 1 : 0];
}

// Settings

NN<BaseString> ComputationParameters::getDecompressionModelName() const {
    switch (decompressionModel_) {
    case DecompressionModel::ZH16C:
        return "Bühlmann ZH-L16C"_S;
    case DecompressionModel::ZH16B:
        return "Bühlmann ZH-L16B"_S;
    case DecompressionModel::ZH16A:
        return "Bühlmann ZH-L16A"_S;
    // The Thalmann models share this name. getConservatismText tells them apart by their parameter
    // sets.
    default:
        return "Thalmann decompression algorithm"_S;
    }
}

NN<BaseString> ComputationParameters::getConservatismText() const {
    switch (decompressionModel_) {
    case DecompressionModel::ThalmannVVal79:
        return "VVal-79"_S;
    case DecompressionModel::ThalmannXValHe9_023:
        return "XVal-He-9_023"_S;
    case DecompressionModel::ThalmannXValHe9_040:
        return "XVal-He-9_040"_S;
    case DecompressionModel::ThalmannXValHe9_050:
        return "XVal-He-9_050"_S;
    // The ZH-L16 models end up here; factors of 0.4 and 0.75 give "GF 40/75". Rounding keeps a
    // factor such as 0.29 from turning into 28.
    default:
        return BaseString::stringWithFormat("GF %d/%d",
                                            static_cast<int>(std::round(gradientFactors_.low * 100)),
                                            static_cast<int>(std::round(gradientFactors_.high * 100)));
    }
}

void ComputationParameters::setGradientFactors(double low, double high) {
    // A low factor above the high one is lowered to it: 0.9 and 0.7 become 0.7 and 0.7. The high
    // factor stays as given.
    gradientFactors_ = {std::min(low, high), high};
}

double ComputationParameters::getWaterVaporPressure() const {
    // The model is the index, so a new one needs its pressure at the same place in this list. The
    // first entry, 0, leaves the vapor out of account.
    constexpr double pressures[] = {0, 4930, 5670, 6270}; // Pa, in the order of WaterVaporModel
    return pressures[static_cast<size_t>(waterVaporModel_)];
}

ComputationParameters::Rates ComputationParameters::getRates() const {
    return modeValues().rates;
}

ComputationParameters::StopDepths ComputationParameters::getStopDepths() const {
    const double last = modeValues().lastStopDepth, step = modeValues().stopDepthStep;
    // A depth that went through a text or a conversion may miss its step by a hair. One that lies
    // less than stopSlack below the step becomes the step itself, so that the last stop falls in
    // line with the others; one further below it is kept as it was set.
    const double stop = roundStopDepth(last, StopRounding::StepAtOrAbove, step, 0); // 20 ft for 6.0959 m
    return {last - stop < stopSlack ? stop : last, step};
}

ComputationParameters::SurfaceAirConsumption ComputationParameters::getSurfaceAirConsumption() const {
    // The emergency factor is a plain multiplier without a unit, so it exists once and not for
    // each units mode.
    return {modeValues().workConsumption, modeValues().decoConsumption, emergencyFactor_};
}

ComputationParameters::BailoutSurfaceAirConsumption
ComputationParameters::getBailoutSurfaceAirConsumption() const {
    return {modeValues().bailoutConsumption, modeValues().bailoutDecoConsumption};
}

double ComputationParameters::getO2MetabolicRate() const {
    return modeValues().o2MetabolicRate;
}

// Dives

NN<ComputationParameters::Dives> ComputationParameters::getDives() const {
    return copyOf(*dives_, CopyMode::Shared);
}

NN<ComputationParameters::Dives> ComputationParameters::getFollowingDives() const {
    return copyOf(*followingDives_, CopyMode::Shared);
}

void ComputationParameters::addDive(const PN<DiveParameters>& dive) {
    dives_->addObject(dive);
}
void ComputationParameters::removeAllDives() {
    dives_->removeAllObjects();
}
void ComputationParameters::setFollowingDives(const PN<BaseArray>& dives) {
    // Changes what is in the list and keeps the list itself, as loading does.
    followingDives_->setArray(dives);
}

// Storing

bool ComputationParameters::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // Both lists below are read with this one empty dive as their pattern.
    const Owned<DiveParameters> prototype = makeObject<DiveParameters>();
    // The two lists are read in the same way but for null items, which are skipped among the
    // following dives and count as unreadable among the dives proper.
    for (const auto& [key, dives, nullItems] :
         {std::tuple{"Following_dives"_S, followingDives_, NullItems::Skipped},
          std::tuple{"Dives"_S, dives_, NullItems::Unreadable}}) {
        // Replaces the earlier contents, so loading twice doesn't double the dives.
        dives->setArray(objectsFromDictionary(dictionary, key, *prototype, nullItems));
        // A dive that was left out would load no tissue, and the next one would get too little decompression.
        const uint32_t removed = dives->removeObjectsPassingTest([](const NN<BaseObject>& dive) {
            // This test also changes the dive: it repairs the instructions in place, and a dive
            // goes out when that fails. It therefore has to run even if nobody cares for the
            // number removed.
            return !static_cast<DiveParameters&>(*dive).repairInstructions();
        });
        if (removed > 0)
            DebugManager::log(LogLevel::Warning, "Ignoring %d of \"%S\", which don't lead to a depth",
                              removed, key);
    }
    // If a whole section is missing, its settings stay as they are. If the section is there but
    // lacks a key, that setting goes back to the default given at its reading. Loading into a used
    // object can therefore leave a mixture of old and new values.
    if (const PN<BaseDictionary> diver = dictionaryFromDictionary(dictionary, "Diver_parameters"))
        loadDiverParameters(diver.nonNull());
    if (const PN<BaseDictionary> advanced = dictionaryFromDictionary(dictionary, "Advanced_parameters"))
        loadAdvancedParameters(advanced.nonNull());
    // Odd values don't make loading fail; ranges are the business of validate.
    return true;
}

void ComputationParameters::loadDiverParameters(const NN<BaseDictionary>& diver) {
    setUnitsMode(
        unitsModeNamed(nameFromDictionary(diver, "Units_mode", static_cast<double>(UnitsMode::Metric))));
    gasSwitchMode_ = readEnumValue(diver, "Gas_switch_mode", GasSwitchMode::FirstDecoStop);
    // The defaults are the common pair 40/75.
    gradientFactors_ = {numberFromDictionary(diver, "GF_low", 0.4),
                        numberFromDictionary(diver, "GF_hi", 0.75)};
    isHeliumPenaltyDisabled_ = BaseDictionary::boolForKey(diver, "Disable_Helium_Penalty");
    // Both sets are read, whichever mode is current, so that a later switch of the mode needs no
    // second loading.
    for (const UnitsMode mode : storedModes) {
        const PN<BaseDictionary> stored = dictionaryFromDictionary(diver, unitsModeKey("Parameters", mode));
        // A set that wasn't stored keeps what it had, which for a new object are the values of the
        // constructor.
        if (!stored)
            continue;
        ModeValues& values = modeValues_[static_cast<size_t>(mode)];
        // The defaults of the flows are in l/s and the same for both modes: 0.3333333 is 20 l/min,
        // 0.25 is 15, 0.75 is 45 and 0.5 is 30.
        const auto flow = [&](KeyRef key, double defaultValue) {
            return unitValueFromDictionary(stored.nonNull(), key, "volume_flow", defaultValue);
        };
        values.workConsumption = flow("Surface_air_consumption_work_phase", 0.3333333);
        values.decoConsumption = flow("Surface_air_consumption_deco_phase", 0.25);
        values.bailoutConsumption = flow("Surface_air_consumption_bailout_phase", 0.75);
        values.bailoutDecoConsumption = flow("Surface_air_consumption_bailout_deco_phase", 0.5);
        // The default of 0.015 l/s is 0.9 l/min.
        values.o2MetabolicRate =
            unitValueFromDictionary(stored.nonNull(), "O2_metabolic_rate", "metabolic_rate", 0.015);
        // Unlike the flows, the depth has a default for each mode, so that it is a round number in
        // the unit that the diver reads.
        values.lastStopDepth = distanceFromDictionary(stored.nonNull(), "Decompression_last_stop_depth",
                                                      mode == UnitsMode::Imperial ? 10 * foot : 3);
    }
}

void ComputationParameters::loadAdvancedParameters(const NN<BaseDictionary>& advanced) {
    emergencyFactor_ = numberFromDictionary(advanced, "Surface_air_consumption_factor_emergency", 2);
    // The time for solving a problem is in seconds, so a minute by default.
    gasPlanning_ = {timeFromDictionary(advanced, "Gas_planning_problem_solving_time", 60),
                    BaseDictionary::boolForKey(advanced, "Gas_planning_real_gas", true),
                    BaseDictionary::boolForKey(advanced, "Gas_planning_return_same_way")};
    decompressionModel_ = readEnumValue(advanced, "Decompression_model", DecompressionModel::ZH16C);
    waterVaporModel_ = readEnumValue(advanced, "WaterVapor_model", WaterVaporModel::Schneider);
    maxPPO2_ = {numberFromDictionary(advanced, "PPO2Max_work_phase", 1.4),
                numberFromDictionary(advanced, "PPO2Max_deco_phase", 1.6)};
    setPointFirstDescent_ = numberFromDictionary(advanced, "SetPointCCRFirstDescent", 0.7);
    setPointBottom_ = numberFromDictionary(advanced, "SetPointCCRBottom", 1.3);
    setPointDeco_ = numberFromDictionary(advanced, "SetPointCCRDeco", 1.3);
    // The same set of values is filled from two sections: consumptions and the last stop come from
    // the diver's, rates, steps and the switch depth from this one. Either may be missing without
    // touching what the other brought.
    for (const UnitsMode mode : storedModes) {
        const PN<BaseDictionary> stored =
            dictionaryFromDictionary(advanced, unitsModeKey("Parameters", mode));
        if (!stored)
            continue;
        const bool isImperial = mode == UnitsMode::Imperial;
        // Takes both defaults in their customary units and turns the fitting one into m/s: 20
        // m/min is 0.333 and 60 ft/min is 0.3048.
        const auto speed = [&](KeyRef key, double metresPerMinute, double feetPerMinute) {
            return speedFromDictionary(stored.nonNull(), key,
                                       isImperial ? feetPerMinute * footPerMinute
                                                  : metresPerMinute * metrePerMinute);
        };
        ModeValues& values = modeValues_[static_cast<size_t>(mode)];
        // The order is that of the fields of Rates. As the three ascent rates have the same type
        // and sign, swapped ones wouldn't be noticed.
        values.rates = {speed("Descent_rate", 20, 60), speed("Ascent_rate", -10, -30),
                        speed("Ascent_rate_between_deco_stops", -3, -10),
                        speed("Ascent_rate_last_stop_to_surface", -1, -3)};
        values.stopDepthStep = distanceFromDictionary(stored.nonNull(), "Decompression_stop_depth_steps",
                                                      isImperial ? 10 * foot : 3);
        values.decoPPO2SwitchDepth =
            distanceFromDictionary(stored.nonNull(), "DecoPPO2MaxDepthSwitch", isImperial ? 70 * foot : 21);
    }
}

NN<BaseDictionary> ComputationParameters::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    encodeArray(dives_, result, "Dives");
    // An empty list of following dives is left out, while the dives proper are written in any
    // case.
    if (BaseArray::count(followingDives_))
        encodeArray(followingDives_, result, "Following_dives");

    const NN<BaseDictionary> diver = makeObject<BaseDictionary>();
    diver->setObjectForKey(isHeliumPenaltyDisabled_, "Disable_Helium_Penalty");
    encodeDouble(gradientFactors_.low, diver, "GF_low");
    encodeDouble(gradientFactors_.high, diver, "GF_hi");
    writeEnumValue(getUnitsMode(), diver, "Units_mode");
    writeEnumValue(gasSwitchMode_, diver, "Gas_switch_mode");
    // The dictionary of the diver is already in the result here but gets its two sets further
    // down, as does the advanced one. This works as long as the result holds these very objects;
    // otherwise the sets have to be added first.
    result->setObjectForKey(diver, "Diver_parameters");

    const NN<BaseDictionary> advanced = makeObject<BaseDictionary>();
    encodeDouble(emergencyFactor_, advanced, "Surface_air_consumption_factor_emergency");
    writeTime(gasPlanning_.problemSolvingTime, advanced, "Gas_planning_problem_solving_time");
    advanced->setObjectForKey(gasPlanning_.usesRealGas, "Gas_planning_real_gas");
    advanced->setObjectForKey(gasPlanning_.returnsSameWay, "Gas_planning_return_same_way");
    writeEnumValue(decompressionModel_, advanced, "Decompression_model");
    writeEnumValue(waterVaporModel_, advanced, "WaterVapor_model");
    encodeDouble(maxPPO2_.work, advanced, "PPO2Max_work_phase");
    encodeDouble(maxPPO2_.deco, advanced, "PPO2Max_deco_phase");
    encodeDouble(setPointFirstDescent_, advanced, "SetPointCCRFirstDescent");
    encodeDouble(setPointBottom_, advanced, "SetPointCCRBottom");
    encodeDouble(setPointDeco_, advanced, "SetPointCCRDeco");
    result->setObjectForKey(advanced, "Advanced_parameters");

    // Writes both sets, also the one not in use, so that the diver finds it again after switching
    // the units mode.
    for (const UnitsMode mode : storedModes) {
        const ModeValues& values = modeValues_[static_cast<size_t>(mode)];
        // The keys here and in the advanced values below have to match those of the two loading
        // methods. A key spelled differently would come back as its default, without an error.
        const NN<BaseDictionary> diverValues = makeObject<BaseDictionary>();
        writeDistance(values.lastStopDepth, diverValues, "Decompression_last_stop_depth");
        writeVolumeFlow(values.workConsumption, diverValues, "Surface_air_consumption_work_phase");
        writeVolumeFlow(values.decoConsumption, diverValues, "Surface_air_consumption_deco_phase");
        writeVolumeFlow(values.bailoutConsumption, diverValues, "Surface_air_consumption_bailout_phase");
        writeVolumeFlow(values.bailoutDecoConsumption, diverValues,
                        "Surface_air_consumption_bailout_deco_phase");
        writeMetabolicRate(values.o2MetabolicRate, diverValues, "O2_metabolic_rate");
        diver->setObjectForKey(diverValues, unitsModeKey("Parameters", mode));

        const NN<BaseDictionary> advancedValues = makeObject<BaseDictionary>();
        writeSpeed(values.rates.descent, advancedValues, "Descent_rate");
        writeSpeed(values.rates.ascent, advancedValues, "Ascent_rate");
        writeSpeed(values.rates.ascentBetweenStops, advancedValues, "Ascent_rate_between_deco_stops");
        writeSpeed(values.rates.ascentToSurface, advancedValues, "Ascent_rate_last_stop_to_surface");
        writeDistance(values.stopDepthStep, advancedValues, "Decompression_stop_depth_steps");
        writeDistance(values.decoPPO2SwitchDepth, advancedValues, "DecoPPO2MaxDepthSwitch");
        advanced->setObjectForKey(advancedValues, unitsModeKey("Parameters", mode));
    }
    return result;
}

NN<BaseString> ComputationParameters::getSerializationName() const {
    return "Computation_parameters"_S;
}

bool ComputationParameters::validate(const NN<BaseDictionary>& errors) const {
    // Just the set of the current units mode is checked. A value out of range in the other set
    // comes to light once the mode is switched.
    const ModeValues& values = modeValues();
    // The errors are gathered apart, so that the result speaks for these parameters alone even if
    // the caller's dictionary already holds errors of others.
    const NN<BaseDictionary> own = makeObject<BaseDictionary>();

    validateValue(maxPPO2_.work, 0.16, 2.0, "PPO2Max_work_phase", own);
    validateValue(maxPPO2_.deco, 0.16, 2.0, "PPO2Max_deco_phase", own);
    validateValue(gradientFactors_.low, 0.05, 1.0, "GF_low", own);
    validateValue(gradientFactors_.high, 0.05, 1.0, "GF_hi", own);
    // The bounds of the flows are in l/s: 0.08 is 4.8 l/min and 1.0 is 60 l/min.
    validateValue(values.workConsumption, 0.08, 1.0, "Surface_air_consumption_work_phase", own);
    validateValue(values.decoConsumption, 0.08, 1.0, "Surface_air_consumption_deco_phase", own);
    validateValue(values.bailoutConsumption, 0.08, 1.0, "Surface_air_consumption_bailout_phase", own);
    validateValue(values.bailoutDecoConsumption, 0.08, 1.0, "Surface_air_consumption_bailout_deco_phase",
                  own);
    validateValue(emergencyFactor_, 1.0, 3.0, "Surface_air_consumption_factor_emergency", own);
    // In l/s too: from 0.48 to 5.4 l/min.
    validateValue(values.o2MetabolicRate, 0.008, 0.09, "O2_metabolic_rate", own);
    validateValue(setPointFirstDescent_, 0.4, 1.9, "SetPointCCRFirstDescent", own);
    validateValue(setPointBottom_, 0.4, 1.9, "SetPointCCRBottom", own);
    validateValue(setPointDeco_, 0.4, 1.9, "SetPointCCRDeco", own);
    validateDistance(values.lastStopDepth, 3.0, 9.1, "Decompression_last_stop_depth", own);
    // In m/s: from 0.9 to 80 m/min.
    validateSpeed(values.rates.descent, 0.015, 4 / 3.0, "Descent_rate", own);
    // Ascents are negative, so the lower bound is the fastest one: -1/3 m/s is -20 m/min, and
    // -0.015 is -0.9 m/min. A positive rate is refused. The slow end leaves room for -1 m/min and
    // also for -3 ft/min, which is -0.01524 m/s.
    validateSpeed(values.rates.ascent, -1 / 3.0, -0.015, "Ascent_rate", own);
    validateSpeed(values.rates.ascentBetweenStops, -1 / 3.0, -0.015, "Ascent_rate_between_deco_stops", own);
    validateSpeed(values.rates.ascentToSurface, -1 / 3.0, -0.015, "Ascent_rate_last_stop_to_surface", own);
    // The bounds are a little wide for the sake of feet: steps of 10 ft (3.048 m) and 20 ft (6.096
    // m) both fit.
    validateDistance(values.stopDepthStep, 3.0, 6.1, "Decompression_stop_depth_steps", own);
    // Errors of the dives go under "Dives" and make the parameters as a whole invalid.
    validateObjects(dives_, "Dives", own);

    errors->addEntriesFromDictionary(own);
    return BaseDictionary::count(own) == 0;
}

// BaseObject

bool ComputationParameters::isEqualToSameClass(const BaseObject& other) const {
    if (!DiveModelObjectAbstract::isEqualToSameClass(other))
        return false;
    const auto& o = static_cast<const ComputationParameters&>(other);
    const auto compared = [](const ComputationParameters& p) {
        // Each side uses the set of its own units mode, so a difference in a set that isn't in use
        // doesn't count.
        const ModeValues& v = p.modeValues();
        // Compares the values exactly, without a tolerance. A new setting takes part in the
        // comparison just when it is added to this list.
        return std::tuple(p.decompressionModel_, p.waterVaporModel_, p.maxPPO2_.work, p.maxPPO2_.deco,
                          p.gradientFactors_.low, p.gradientFactors_.high, v.workConsumption,
                          v.decoConsumption, p.emergencyFactor_, v.lastStopDepth, v.stopDepthStep,
                          v.rates.descent, v.rates.ascent, v.rates.ascentBetweenStops,
                          v.rates.ascentToSurface, p.gasSwitchMode_);
    };
    // The settings come first, so the lists of dives are compared just when those agree.
    return compared(*this) == compared(o) && dives_->isEqual(*o.dives_);
}
