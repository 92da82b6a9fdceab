#pragma once

#include "Core/SQL/SQLWrapper.h"
#include "Model/LoggedDive.h"

// The logbook of the older dive computer: every dive that it has finished, with its samples. The file opens
// at the first use. Used by one thread at a time.
class DivesDatabase final : public BaseObject {
public:
    explicit DivesDatabase(const NN<BaseString>& path) : path_(path) {}

    // Whether the dive and all its samples are kept; else nothing of it is.
    bool commitDive(const LoggedDive& dive);
    // The newest one; null when there is none, and when the logbook can't be used.
    PN<LoggedDive> lastDive();

private:
    PN<SQLWrapper> database();

    const Owned<BaseString> path_;
    Owned<SQLWrapper> database_; // null until then, and when the last attempt has failed
};
