#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/SmartEnumBase.h"

#include <map>

enum class AlarmLevel : uint8_t { Info, Warning, Danger };
constexpr SmartEnumBase namesOf(AlarmLevel) {
    return "info, warning, danger,U8";
}

enum class AlarmKind : uint8_t { AscentRate, Ceiling, PPO2High, PPO2Low, CNS, SensorLimit, Deco };
constexpr SmartEnumBase namesOf(AlarmKind) {
    return "ascent_rate, ceiling, ppo2_high, ppo2_low, cns, sensor_limit, deco,U8";
}

// One alarm of the dive in progress. It is listed while its condition holds and until the diver has
// acknowledged it, whichever lasts longer.
struct DiveAlarm {
    AlarmLevel level = AlarmLevel::Info;
    double since = 0;     // s from the start of the dive to the moment when it was raised
    bool isActive = true; // its condition holds now
    bool isAcknowledged = false;

    NN<BaseDictionary> toDictionary() const;
    static DiveAlarm fromDictionary(const NN<BaseDictionary>& dictionary);
};
using DiveAlarms = std::map<AlarmKind, DiveAlarm>;
