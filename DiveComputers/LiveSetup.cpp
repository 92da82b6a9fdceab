/*
 * Checks the values of a setup and settles what a live dive starts with. The constructor reads
 * through small helpers that turn an unusable value into the default from the header and add its
 * key to unusableKeys. Gases and setpoints come before startGas and startSetPoint, which depend on
 * them. logWhatDoesNotCount() builds a LiveSetup of its own just for those keys, so that the log
 * and the setup judge values by the same code.
 */
#include "DiveComputers/LiveSetup.h"

#include "Core/Utility/DebugManager.h"
#include "Model/LogNames.h"

#include <algorithm>
#include <string>

namespace {
// Inactive gases count in the index too: without a wish, a list of an inactive and an active gas
// gives 1. Where no active gas fits, the answer is 0.
uint32_t startGasOf(const GasBlends& gases, double wanted) {
    uint32_t index = 0;
    for (const auto& gas : GasBlends::items(borrow(&gases))) {
        if (gas->isActive() && (wanted < 0 || wanted == index))
            return index;
        ++index;
    }
    return 0;
}

std::string unknownKeys(const PN<BaseDictionary>& dictionary, std::initializer_list<std::string_view> known) {
    std::string unknown;
    for (const auto& [key, value] : BaseDictionary::entries(dictionary, KeyOrder::Sorted))
        if (const PN<BaseString> name = asBaseString(key);
            name && std::ranges::count(known, name->text()) == 0)
            unknown += " " + std::string(name->text());
    return unknown;
}
} // namespace

LiveSetup::LiveSetup(const NN<BaseDictionary>& dictionary) {
    const auto number = [&](KeyRef key) { return BaseDictionary::numberForKey(dictionary, key); };
    // Only a key that holds something is noted, so that leaving a setting out raises no warning.
    // The key must be a string, because of the cast.
    const auto noteUnless = [&](bool isUsable, const PN<BaseDictionary>& values, KeyRef key) {
        if (!isUsable && BaseDictionary::knownObjectForKey(values, key))
            unusableKeys += " " + std::string(static_cast<const BaseString*>(key.object())->text());
    };
    const auto orDefault = [&](double value, KeyRef key, double defaultValue) {
        noteUnless(!std::isnan(value), dictionary, key);
        return std::isnan(value) ? defaultValue : value;
    };
    // A limit out of range becomes NaN, which is orDefault()'s sign for replacing it and noting
    // the key.
    const auto ppO2Limit = [&](KeyRef key, double defaultValue) {
        constexpr double lowest = 0.16, highest = 2;
        return orDefault(number(key) >= lowest && number(key) <= highest ? number(key) : NAN, key,
                         defaultValue);
    };
    const auto setPoint = [&](const PN<BaseDictionary>& values, KeyRef key, double defaultValue) {
        const double value = BaseDictionary::numberForKey(values, key);
        noteUnless(isSetPoint(value), values, key);
        return isSetPoint(value) ? value : defaultValue;
    };

    const PN<BaseString> mode = BaseDictionary::stringForKey(dictionary, "mode");
    isClosedCircuit = mode && mode->text() == "ccr";
    noteUnless(isClosedCircuit || (mode && mode->text() == "oc"), dictionary, "mode");
    for (const auto& gas : BaseDictionary::dictionariesForKey(dictionary, "gases")) {
        const PN<GasBlend> blend = gasFromDictionary(gas);
        noteUnless(blend.get(), dictionary, "gases");
        gases->addObject(blend); // unless it is null
    }
    if (isClosedCircuit) {
        diluent = gasFromDictionary(BaseDictionary::dictionaryForKey(dictionary, "diluent"));
        noteUnless(diluent.get(), dictionary, "diluent");
        if (!diluent)
            diluent = GasBlend::newActiveAir();
    } else if (!BaseArray::count(gases)) {
        // Open circuit needs something to breathe, and a startGas of 0 needs a gas to point to; a
        // rebreather may go without open-circuit gases.
        gases->addObject(GasBlend::newActiveAir());
    }

    const PN<BaseDictionary> setPoints = BaseDictionary::dictionaryForKey(dictionary, "setpoints");
    setPointLow = setPoint(setPoints, "low", setPointLow);
    setPointHigh = setPoint(setPoints, "high", setPointHigh);
    // NaN as the default, and not the factor in force, lets orDefault() see that the value was
    // refused.
    gradientFactors = {orDefault(gradientFactor(number("gf_low"), NAN), "gf_low", gradientFactors.low),
                       orDefault(gradientFactor(number("gf_high"), NAN), "gf_high", gradientFactors.high)};
    maxPPO2 = {ppO2Limit("max_ppo2", maxPPO2.work), ppO2Limit("max_ppo2_deco", maxPPO2.deco)};
    const PN<BaseString> waterName = BaseDictionary::stringForKey(dictionary, "water");
    noteUnless(waterName && logNamesOf(water.type).findValueForName(waterName), dictionary, "water");
    water.type = valueWithLogName(waterName, water.type);
    water.surfacePressure = orDefault(surfacePressureFromBar(number("surface_pressure"), NAN),
                                      "surface_pressure", water.surfacePressure);
    constexpr double deepest = 300; // m, for the model, too: a reading without a depth counts as the limit
    // 500 gives 300 without a note, while NaN or 1 keeps the default of 40.
    if (number("sensor_max_depth") > diveDepth) // else no dive would ever begin
        sensorMaxDepth = std::min(number("sensor_max_depth"), deepest);
    noteUnless(number("sensor_max_depth") > diveDepth, dictionary, "sensor_max_depth");
    constexpr double day = 24 * 3600;
    if (std::abs(number("utc_offset")) <= day) // else the log could not place the dive
        utcOffset = number("utc_offset");
    noteUnless(std::abs(number("utc_offset")) <= day, dictionary, "utc_offset");
    startGas = startGasOf(*gases, std::trunc(BaseDictionary::numberForKey(dictionary, "start_gas", -1)));
    startSetPoint = setPoint(dictionary, "setpoint", setPointLow);
}

void LiveSetup::logWhatDoesNotCount(const NN<BaseDictionary>& dictionary) {
    // A key that the constructor learns to read has to be added here, too, or the log calls it
    // unknown.
    std::string unknown =
        unknownKeys(dictionary, {"mode", "gases", "diluent", "setpoints", "gf_low", "gf_high", "max_ppo2",
                                 "max_ppo2_deco", "water", "surface_pressure", "sensor_max_depth",
                                 "utc_offset", "start_gas", "setpoint", "computer"});
    const auto addGas = [&](const PN<BaseDictionary>& gas) {
        unknown += unknownKeys(gas, {"oxygen", "helium", "active"});
    };
    for (const auto& gas : BaseDictionary::dictionariesForKey(dictionary, "gases"))
        addGas(gas);
    addGas(BaseDictionary::dictionaryForKey(dictionary, "diluent"));
    if (!unknown.empty())
        DebugManager::log(LogLevel::Warning, "Dive computer: the setup doesn't know%s", unknown.c_str());
    if (const std::string unusable = LiveSetup(dictionary).unusableKeys; !unusable.empty())
        DebugManager::log(LogLevel::Warning, "Dive computer: the setup can't use the value of%s",
                          unusable.c_str());
}

// From 5 up the value counts as per cent: 40 gives 0.4, and 5 gives 0.05. What lies between 1 and
// 5, such as 3, is neither and gives the default, as does NaN, which fails each comparison.
double LiveSetup::gradientFactor(double value, double defaultValue) {
    constexpr double lowest = 0.05, highest = 1, percent = 100;
    if (value >= lowest * percent)
        value /= percent;
    return value >= lowest && value <= highest ? value : defaultValue;
}

PN<GasBlend> LiveSetup::gasFromDictionary(const PN<BaseDictionary>& dictionary) {
    constexpr double percent = 100;
    double oxygen = BaseDictionary::numberForKey(dictionary, "oxygen");
    double helium = BaseDictionary::numberForKey(dictionary, "helium", 0);
    // Helium comes first because its unit hangs on the oxygen as given. With 18 and 1 in per cent,
    // dividing the oxygen first would leave a helium of 1, which is all of the gas. Pure oxygen
    // given as 1 stays as it is.
    if (oxygen > 1 || helium > 1)
        helium /= percent;
    if (oxygen > 1)
        oxygen /= percent;
    const PN<GasBlend> gas = GasBlend::fromFractions(oxygen, helium);
    if (gas)
        gas->setActive(BaseDictionary::boolForKey(dictionary, "active", true));
    return gas;
}
