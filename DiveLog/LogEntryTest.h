#pragma once

#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/LogEntry.h"

// Dives for tests, from the texts of their keys.

inline Owned<BaseDictionary> dictionaryOf(const std::string& json) {
    return asBaseDictionary(JSONParser::parseString(BaseString::stringWithText(json))).nonNull();
}

// A dive with the identifier "a" that starts at 1000, unless the keys say otherwise: `dive(R"("number":
// 5)")`.
inline Owned<LogEntry> dive(const std::string& keys) {
    const Owned<BaseDictionary> dictionary = dictionaryOf(R"({"uuid": "a", "start": 1000})");
    dictionary->addEntriesFromDictionary(dictionaryOf("{" + keys + "}"));
    return LogEntry::entryWithDictionary(dictionary).nonNull();
}

inline std::string jsonOf(const PN<BaseObject>& object) {
    return std::string(BaseObject::toStringWithFormat(object, TextFormat::storedJSON)->text());
}
