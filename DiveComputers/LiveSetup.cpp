#include "DiveComputers/LiveSetup.h"

#include "Model/LogNames.h"

#include <algorithm>

namespace {
uint32_t startGasOf(const GasBlends& gases, double wanted) {
    uint32_t index = 0;
    for (const auto& gas : GasBlends::items(borrow(&gases))) {
        if (gas->isActive() && (wanted < 0 || wanted == index))
            return index;
        ++index;
    }
    return 0;
}
} // namespace

LiveSetup::LiveSetup(const NN<BaseDictionary>& dictionary) {
    const auto number = [&](KeyRef key) { return BaseDictionary::numberForKey(dictionary, key); };
    const auto positive = [&](KeyRef key, double defaultValue) {
        return number(key) > 0 ? number(key) : defaultValue;
    };
    const auto setPoint = [](const PN<BaseDictionary>& values, KeyRef key, double defaultValue) {
        const double value = BaseDictionary::numberForKey(values, key);
        return isSetPoint(value) ? value : defaultValue;
    };

    const PN<BaseString> mode = BaseDictionary::stringForKey(dictionary, "mode");
    isClosedCircuit = mode && mode->text() == "ccr";
    for (const auto& gas : BaseDictionary::dictionariesForKey(dictionary, "gases"))
        gases->addObject(gasFromDictionary(gas)); // unless it is null
    if (isClosedCircuit) {
        diluent = gasFromDictionary(BaseDictionary::dictionaryForKey(dictionary, "diluent"));
        if (!diluent)
            diluent = GasBlend::newActiveAir();
    } else if (!BaseArray::count(gases)) {
        gases->addObject(GasBlend::newActiveAir());
    }

    const PN<BaseDictionary> setPoints = BaseDictionary::dictionaryForKey(dictionary, "setpoints");
    setPointLow = setPoint(setPoints, "low", setPointLow);
    setPointHigh = setPoint(setPoints, "high", setPointHigh);
    gradientFactors = {gradientFactor(number("gf_low"), gradientFactors.low),
                       gradientFactor(number("gf_high"), gradientFactors.high)};
    maxPPO2 = {positive("max_ppo2", maxPPO2.work), positive("max_ppo2_deco", maxPPO2.deco)};
    water.type = valueWithLogName(BaseDictionary::stringForKey(dictionary, "water"), water.type);

    water.surfacePressure = surfacePressureFromBar(number("surface_pressure"), water.surfacePressure);
    constexpr double deepest = 300; // m, for the model, too: a reading without a depth counts as the limit
    if (number("sensor_max_depth") > diveDepth) // else no dive would ever begin
        sensorMaxDepth = std::min(number("sensor_max_depth"), deepest);
    constexpr double day = 24 * 3600;
    if (std::abs(number("utc_offset")) <= day) // else the log could not place the dive
        utcOffset = number("utc_offset");
    startGas = startGasOf(*gases, std::trunc(BaseDictionary::numberForKey(dictionary, "start_gas", -1)));
    startSetPoint = setPoint(dictionary, "setpoint", setPointLow);
}

double LiveSetup::gradientFactor(double value, double defaultValue) {
    constexpr double lowest = 0.05, highest = 1, percent = 100;
    if (value >= lowest * percent)
        value /= percent;
    return value >= lowest && value <= highest ? value : defaultValue;
}

PN<GasBlend> LiveSetup::gasFromDictionary(const PN<BaseDictionary>& dictionary) {
    const PN<GasBlend> gas = GasBlend::fromFractions(BaseDictionary::numberForKey(dictionary, "oxygen"),
                                                     BaseDictionary::numberForKey(dictionary, "helium", 0));
    if (gas)
        gas->setActive(!BaseDictionary::objectForKey(dictionary, "active") ||
                       BaseDictionary::boolForKey(dictionary, "active"));
    return gas;
}
