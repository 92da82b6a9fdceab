/*
 * Turns a sample into a log entry, converting units on the way and leaving out the keys that don't
 * apply at that moment.
 */
#include "DiveComputers/LogSample.h"

#include "Core/Utility/PhysicalUnits.h"
#include "DiveComputers/RecordValue.h"

NN<BaseDictionary> LogSample::toDictionary() const {
    const NN<BaseDictionary> result =
        BaseDictionary::dictionaryWithKeysAndValues({{"t", inWhole(time)},
                                                     {"depth", inHundredths(depth)},
                                                     {"ppo2", inHundredths(ppO2)},
                                                     {"cns", inTenths(cns * 100)},
                                                     {"gas", gas},
                                                     {"tts", inWhole(timeToSurface)}});
    if (!std::isnan(temperature))
        result->setObjectForKey(inTenths(temperatureFromKelvin(temperature, TemperatureUnit::Celsius)),
                                "temperature");
    // The stop's time decides, not its depth: an entry has either a stop or an "ndl", never both.
    if (stopTime > 0)
        result->setObjectsForKeys({{"deco_depth", inTenths(stopDepth)}, {"deco_time", inWhole(stopTime)}});
    else
        result->setObjectForKey(inWhole(noStopTime), "ndl");
    // An empty optional leaves the key out, which differs from false, a rebreather diver on the
    // loop.
    if (isOpenCircuit)
        result->setObjectForKey(*isOpenCircuit, "open_circuit");
    result->setDoubleForKey(setPoint, "setpoint"); // unless it is NaN
    return result;
}
