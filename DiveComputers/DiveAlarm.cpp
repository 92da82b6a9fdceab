/*
 * Holds at most one alarm of each kind. The set method raises it, changes its level or marks its
 * condition as past, and acknowledge notes that the diver has seen it; whichever completes the
 * pair of past and acknowledged erases the entry. The dictionaries carry the alarms over a restart
 * by name, while the array is a sorted view for display.
 */
#include "DiveComputers/DiveAlarm.h"

#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

void DiveAlarms::set(AlarmKind kind, AlarmLevel level, double time, bool isActive) {
    const auto entry = alarms_.find(kind);
    if (entry == alarms_.end()) {
        // A condition that doesn't hold creates nothing, so a caller may report it on each
        // reading.
        if (isActive)
            alarms_.emplace(kind, Alarm{.level = level, .since = time});
        return;
    }
    Alarm& alarm = entry->second;
    if (!isActive && alarm.isAcknowledged) {
        alarms_.erase(entry);
        return;
    }
    // Only the level and the acknowledgement change here; since stays, and with it the alarm's
    // place in the list.
    if (isActive && alarm.level != level) {
        alarm.level = level;
        alarm.isAcknowledged = false; // what he has acknowledged was another danger
    }
    alarm.isActive = isActive;
}

void DiveAlarms::acknowledge(const PN<BaseString>& identifier) {
    const bool isForAll = !identifier || !identifier->length();
    for (auto entry = alarms_.begin(); entry != alarms_.end();) {
        auto& [kind, alarm] = *entry;
        const bool isMeant = isForAll || nameOf(kind)->isEqual(*identifier);
        alarm.isAcknowledged = alarm.isAcknowledged || isMeant;
        // erase answers the entry behind the removed one, so the loop itself must not advance.
        entry = isMeant && !alarm.isActive ? alarms_.erase(entry) : std::next(entry);
    }
}

NN<BaseArray> DiveAlarms::toArray() const {
    std::vector<std::pair<AlarmKind, Alarm>> sorted(alarms_.begin(), alarms_.end());
    // The map is ordered by kind, and a stable sort keeps that order among alarms that began at
    // the same time.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const auto& a, const auto& b) { return a.second.since < b.second.since; });
    const auto list = makeObject<BaseArray>();
    for (const auto& [kind, alarm] : sorted) {
        const NN<BaseDictionary> entry = alarm.toDictionary();
        entry->setObjectForKey(nameOf(kind), "id");
        list->addObject(entry);
    }
    return list;
}

NN<BaseDictionary> DiveAlarms::toDictionary() const {
    const auto dictionary = makeObject<BaseDictionary>();
    for (const auto& [kind, alarm] : alarms_)
        dictionary->setObjectForKey(alarm.toDictionary(), nameOf(kind));
    return dictionary;
}

DiveAlarms DiveAlarms::fromDictionary(const PN<BaseDictionary>& dictionary) {
    DiveAlarms result;
    for (const auto& [key, value] : BaseDictionary::entries(dictionary)) {
        const PN<BaseNumber> kind = namesOf(AlarmKind()).findValueForName(asBaseString(key));
        const PN<BaseDictionary> alarm = asBaseDictionary(value);
        // An unknown name or a value that is no dictionary is skipped; an unreadable level falls
        // back to the gravest.
        if (kind && alarm)
            result.alarms_.emplace(
                static_cast<AlarmKind>(kind->intValue()),
                Alarm{.level = valueNamed(BaseDictionary::stringForKey(alarm, "level"), AlarmLevel::Danger),
                      .since = BaseDictionary::numberForKey(alarm, "since", 0),
                      .isActive = BaseDictionary::boolForKey(alarm, "active"),
                      .isAcknowledged = BaseDictionary::boolForKey(alarm, "acknowledged")});
    }
    return result;
}

NN<BaseDictionary> DiveAlarms::Alarm::toDictionary() const {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"level", nameOf(level)}, {"since", since}, {"active", isActive}, {"acknowledged", isAcknowledged}});
}
