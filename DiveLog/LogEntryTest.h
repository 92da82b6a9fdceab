#pragma once

#include "Core/Utility/JSONTest.h"
#include "DiveLog/LogEntry.h"

// Dives for tests, from the texts of their keys.

// `dive(R"("number": 5)")` has the identifier "a" and starts at 1000, unless the keys say otherwise.
inline Owned<LogEntry> dive(const std::string& keys) {
    const NN<BaseDictionary> dictionary = parsed(R"({"uuid": "a", "start": 1000})");
    dictionary->addEntriesFromDictionary(parsed("{" + keys + "}"));
    return LogEntry::entryWithDictionary(dictionary).nonNull();
}
