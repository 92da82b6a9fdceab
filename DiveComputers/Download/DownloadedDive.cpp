/*
 * Converts a dive into nested dictionaries and lists, from the dive down to its gases, tanks,
 * profile points and positions. The dive's conversion calls that of each part, and each part
 * builds a record of its own. Tank, gas and surface pressures change from pascals to bar on the
 * way, the temperature from kelvin to Celsius. A value that isn't known is recognised by its
 * marker, which is NaN, null, zero, -1 or an Unknown enumerator depending on the field.
 */
#include "DiveComputers/Download/DownloadedDive.h"

#include "Core/Utility/PhysicalUnits.h"

namespace {
double inBar(double pascals) {
    // 20000000 Pa gives 200 bar. NaN stays NaN, so a pressure can be converted before it is tested
    // for being known.
    return pascals * 0.00001;
}

template <class Item>
Owned<BaseArray> dictionariesOf(const std::vector<Item>& items) {
    auto array = makeObject<BaseArray>(static_cast<uint32_t>(items.size()));
    for (const Item& item : items) {
        // One pool for each turn, so that the temporaries of a long profile don't pile up until
        // the whole list is done.
        const BaseAutoreleasePool pool;
        array->addObject(item.toDictionary());
    }
    return array;
}
} // namespace

NN<BaseDictionary> BreathingGas::toDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"oxygen", oxygen}, {"helium", helium}, {"diluent", isDiluent}});
}

NN<BaseDictionary> TransmitterTank::toDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"begin_pressure", inBar(beginPressure)}, {"end_pressure", inBar(endPressure)}, {"name", name}});
}

NN<BaseDictionary> ProfilePoint::toDictionary() const {
    auto record = BaseDictionary::dictionaryWithKeysAndValues({
        {"t", time},
        {"depth", depth},
        {"gas", gas},
        {"deco_type", nameOf(decoType)},
        {"deco_depth", decoDepth},
        {"deco_time", decoTime},
    });
    // These fields are NaN by default, so they are set apart from those above, whose defaults are
    // real numbers or names.
    const struct {
        KeyRef key;
        double value;
    } values[] = {
        {"temperature", temperatureFromKelvin(temperature, TemperatureUnit::Celsius)},
        {"setpoint", setPoint},
        {"ppo2_used", usedPPO2},
        {"cns", cns},
        {"tts", timeToSurface},
        {"diluent_pressure", inBar(diluentPressure)},
        {"oxygen_pressure", inBar(oxygenPressure)},
        {"gas_time", gasTime},
        {"bearing", bearing},
    };
    for (const auto& [key, value] : values)
        record->setDoubleForKey(value, key);
    // False means a closed circuit, a missing key an unknown one; readers must tell the two apart.
    if (circuit != BreathingCircuit::Unknown)
        record->setObjectForKey(circuit == BreathingCircuit::Open, "open_circuit");
    if (hasBookmark)
        record->setObjectForKey(true, "bookmark");

    const auto sensors = makeObject<BaseArray>(), transmitters = makeObject<BaseArray>();
    // Only the values are kept, not which sensor gave them: NaN, 1.2, 1.3 becomes a list of 1.2
    // and 1.3.
    for (const double ppO2 : sensorPPO2)
        if (!std::isnan(ppO2))
            sensors->addObject(ppO2);
    // Here the index goes along, since gaps would shift the tanks: NaN followed by 20000000 Pa
    // becomes one entry for tank 1 with 200 bar.
    for (size_t i = 0; i < tankPressures.size(); ++i)
        if (!std::isnan(tankPressures[i]))
            transmitters->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                {{"tank", i}, {"pressure", inBar(tankPressures[i])}}));
    if (BaseArray::count(sensors))
        record->setObjectForKey(sensors, "ppo2");
    if (BaseArray::count(transmitters))
        record->setObjectForKey(transmitters, "tanks");
    return record;
}

PN<BaseDictionary> DivePosition::toDictionary() const {
    // One coordinate alone is no position.
    if (std::isnan(latitude) || std::isnan(longitude))
        return nullptr;
    return BaseDictionary::dictionaryWithKeysAndValues({{"latitude", latitude}, {"longitude", longitude}});
}

NN<BaseDictionary> DownloadedDive::toDictionary() const {
    auto record = BaseDictionary::dictionaryWithKeysAndValues({
        {"start", start},
        {"duration", duration},
        {"max_depth", maxDepth},
        {"mode", nameOf(mode)},
        {"gas_mixes", dictionariesOf(gasMixes)},
        {"tanks", dictionariesOf(tanks)},
        {"samples", dictionariesOf(samples)},
        {"entry", entry.toDictionary()},
        {"exit", exit.toDictionary()},
    });
    // The offset is passed on, not applied: "start" stays in the computer's local time.
    record->setDoubleForKey(utcOffset, "utc_offset");
    record->setDoubleForKey(waterDensity, "water_density");
    record->setDoubleForKey(inBar(atmospheric), "atmospheric");
    if (decoModel != DecoModel::Unknown)
        record->setObjectForKey(nameOf(decoModel), "deco_model");
    // The two factors go out as a pair; with one of them unknown, neither is written.
    if (!std::isnan(gfLow) && !std::isnan(gfHigh))
        record->setObjectsForKeys({{"gf_low", gfLow}, {"gf_high", gfHigh}});
    if (conservatism != -1 && (decoModel == DecoModel::VPMB || decoModel == DecoModel::VPMBGFS))
        record->setObjectForKey(conservatism, "conservatism");
    if (serial)
        record->setObjectForKey(serial, "serial");
    if (firmware)
        record->setObjectForKey(firmware, "firmware");
    // The dictionary carries binary data as Base64 text.
    if (fingerprint)
        record->setObjectForKey(base64EncodeBuffer(fingerprint), "fingerprint");
    if (raw)
        record->setObjectForKey(base64EncodeBuffer(raw), "raw");
    return record;
}
