#pragma once

#include "Core/SQL/SQLTest.h"
#include "Core/Utility/JSONTest.h"
#include "DiveLog/DiveLogDatabase.h"
#include "DiveLog/LogEntryTest.h"

// The base of tests with a dive log, in a folder of its own.
class DiveLogTest : public SQLTest {
protected:
    NN<DiveLogDatabase> openLog() const { return DiveLogDatabase::open(path("log.sqlite")).nonNull(); }
    // A value of the first row, or those of all rows with a space behind each.
    std::string stored(const char* query) const { return OtherProgram(path("log.sqlite")).run(query); }

    // A dive as dive() makes it, with an identifier and a start.
    static Owned<LogEntry> diveAt(const std::string& uuid, double start, const std::string& keys = "") {
        const Owned<LogEntry> entry = dive(keys);
        entry->dictionary()->setObjectForKey(BaseString::stringWithText(uuid), "uuid");
        entry->setStart(start);
        return entry;
    }
    static std::string uuidOf(const PN<LogEntry>& entry) {
        return entry ? std::string(entry->uuid()->text()) : "(none)";
    }
};
