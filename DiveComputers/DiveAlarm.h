#pragma once

#include "Core/Utility/BaseArray.h"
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

// The alarms of one dive. Each is listed while its condition holds and until the diver has acknowledged it,
// whichever lasts longer.
class DiveAlarms {
public:
    // Whether the condition of an alarm holds, at a time in s since the start of the dive.
    void set(AlarmKind kind, AlarmLevel level, double time, bool isActive);
    void acknowledge(const PN<BaseString>& identifier); // null or empty: all of them

    // For the screen: {"id", "level", "since", "active", "acknowledged"}, the oldest first.
    NN<BaseArray> toArray() const;
    // For a saved state: the same without "id", which is the key. What can't be read is left out.
    NN<BaseDictionary> toDictionary() const;
    static DiveAlarms fromDictionary(const PN<BaseDictionary>& dictionary);

private:
    struct Alarm {
        AlarmLevel level = AlarmLevel::Info;
        double since = 0;
        bool isActive = true; // its condition holds now
        bool isAcknowledged = false;

        NN<BaseDictionary> toDictionary() const;
    };

    std::map<AlarmKind, Alarm> alarms_;
};
