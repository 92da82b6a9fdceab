/*
 * Checks the form of the values that a host sent, before a default can silently take their place.
 * Each check passes what is absent or null and fails what is there but can't be read. The checks
 * for lists build on each other: a list of dives passes if the levels of each dive do. The check
 * of the place also records an error for each key.
 */
#include "Planning/SentValues.h"

#include "Core/Utility/BaseNull.h"
#include "Model/DiveInstruction.h"

namespace {
bool isSent(const PN<BaseDictionary>& values, KeyRef key) {
    const PN<BaseObject> sent = BaseDictionary::objectForKey(values, key);
    // A null in JSON arrives as an object of its own, so a pointer that isn't null doesn't
    // suffice.
    return sent && !dynamic_cast<const BaseNull*>(sent.get());
}

bool isReadable(const NN<BaseDictionary>& values, KeyRef key, const char* type) {
    // NAN as the default shows that reading failed: a depth sent as plain 40 gives NAN, and so
    // does not pass.
    return !isSent(values, key) ||
           !std::isnan(DiveModelObjectAbstract::unitValueFromDictionary(values, key, type, NAN));
}

bool isLevelReadable(const NN<BaseDictionary>& instruction) {
    const InstructionType type =
        DiveModelObjectAbstract::readEnumValue(instruction, "Instruction_type", InstructionType::Level);
    return type != InstructionType::Level ||
           (isReadable(instruction, "Depth", "distance") && isReadable(instruction, "Duration", "time"));
}

// Whether the value is absent, or a list of dictionaries that all pass.
bool isListOf(const PN<BaseDictionary>& values, KeyRef key, bool (*passes)(const NN<BaseDictionary>& item)) {
    const PN<BaseArray> list = BaseDictionary::arrayForKey(values, key);
    // Something sent that is no list, such as a number, fails here instead of counting as an empty
    // list.
    if (!list)
        return !isSent(values, key);
    for (const auto& item : BaseArray::items(list)) {
        const PN<BaseDictionary> dictionary = asBaseDictionary(item);
        if (!dictionary || !passes(dictionary.nonNull()))
            return false;
    }
    return true;
}
} // namespace

bool validateSentPlace(const PN<BaseDictionary>& dive, const NN<BaseDictionary>& errors) {
    constexpr std::pair<const char*, const char*> values[] = {{"Surface_altitude", "distance"},
                                                              {"Pressure_at_sea_level", "pressure"},
                                                              {"Surface_interval_duration", "time"}};
    bool areReadable = true;
    // Goes on after a failure, so that the host learns of all unreadable values at once.
    for (const auto& [name, type] : values) {
        const NN<BaseString> key = BaseString::stringWithBytes(name);
        if (!dive || isReadable(dive.nonNull(), key, type))
            continue;
        DiveModelObjectAbstract::setValidationError(errors, "Invalid object"_S, key);
        areReadable = false;
    }
    return areReadable;
}

bool areSentLevelsReadable(const PN<BaseDictionary>& dive) {
    return isListOf(dive, "Instructions", isLevelReadable);
}

bool areSentDivesReadable(const PN<BaseDictionary>& computation, KeyRef key) {
    return isListOf(computation, key,
                    [](const NN<BaseDictionary>& dive) { return areSentLevelsReadable(dive); });
}
