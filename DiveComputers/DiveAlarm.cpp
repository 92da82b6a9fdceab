#include "DiveComputers/DiveAlarm.h"

NN<BaseDictionary> DiveAlarm::toDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"level", nameOf(level)}, {"since", since}, {"active", isActive}, {"acknowledged", isAcknowledged}});
}

DiveAlarm DiveAlarm::fromDictionary(const NN<BaseDictionary>& dictionary) {
    return {.level = valueNamed(BaseDictionary::stringForKey(dictionary, "level"), AlarmLevel::Danger),
            .since = BaseDictionary::numberForKey(dictionary, "since", 0),
            .isActive = BaseDictionary::boolForKey(dictionary, "active"),
            .isAcknowledged = BaseDictionary::boolForKey(dictionary, "acknowledged")};
}
