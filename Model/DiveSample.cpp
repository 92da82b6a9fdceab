/*
 * Converts one dive reading to a dictionary and back under the same six keys, leaving ambient
 * pressure out.
 */
#include "Model/DiveSample.h"

#include "Core/Utility/Dimension.h"
#include "Model/LogNames.h"

// The reading is overwritten before it is judged, so a false return leaves the new values in
// place, with ambient pressure at 0.
bool DiveSample::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // In K, which is 0 °C; stands in for a temperature that is not stored.
    constexpr double coldest = 273.15;
    // The right side is built first, so the mode's fallback is the one held before this load.
    reading_ = {.gasName = BaseDictionary::stringForKey(dictionary, "gas"),
                .time = BaseDictionary::doubleForKey(dictionary, "timestamp", 0, Dimension::time),
                .depth = BaseDictionary::doubleForKey(dictionary, "depth", 0, Dimension::distance),
                .temperature =
                    BaseDictionary::doubleForKey(dictionary, "temperature", coldest, Dimension::temperature),
                .mode = storedLogValue(BaseDictionary::objectForKey(dictionary, "mode"), reading_.mode),
                .setPoint = BaseDictionary::doubleForKey(dictionary, "setpoint", 0)};
    // A missing timestamp was read as 0 and so fails here.
    return reading_.gasName && reading_.time > 0;
}

NN<BaseDictionary> DiveSample::saveToDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues({{"timestamp", reading_.time},
                                                        {"depth", reading_.depth},
                                                        {"temperature", reading_.temperature},
                                                        {"gas", reading_.gasName},
                                                        {"mode", logNameOf(reading_.mode)},
                                                        {"setpoint", reading_.setPoint}});
}

NN<BaseStringArray> DiveSample::requiredKeys() const {
    const auto keys = makeObject<BaseStringArray>();
    keys->addObject("gas");
    return keys;
}
