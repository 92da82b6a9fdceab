#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <mutex>

// What the plans library remembers for synchronising, the file "sync_state.json" beside the plans. Whoever
// changes plans or this file holds the mutex from the reading on.
class PlansSyncState {
public:
    static std::recursive_mutex mutex;

    // Nothing when there is a file that can't be read at the moment: writing would lose what it holds. A
    // missing or a damaged file counts as empty.
    static std::optional<PlansSyncState> read(const NN<BaseString>& directory);
    static PlansSyncState empty(const NN<BaseString>& directory) {
        return {directory, makeObject<BaseDictionary>()};
    }
    bool write() const; // a failure is logged

    // By the identifier of the plan: the "modified" time of the version that the remote store has, the time
    // of a deletion that it does not know yet, and of one that it knows.
    NN<BaseDictionary> pushed() const { return part("pushed"); }
    NN<BaseDictionary> deleted() const { return part("deleted"); }
    NN<BaseDictionary> deletedPushed() const { return part("deleted_pushed"); }
    NN<BaseDictionary> values() const { return part("values"); } // the host's own, by key

private:
    PlansSyncState(const NN<BaseString>& directory, const NN<BaseDictionary>& contents)
        : directory_(directory), contents_(contents) {}
    NN<BaseDictionary> part(KeyRef key) const;

    Owned<BaseString> directory_;
    Owned<BaseDictionary> contents_;
};

// Identifiers come from hosts and other devices, and become file names.
bool isUsablePlanIdentifier(const PN<BaseString>& identifier);
NN<BaseString> safePlanFileName(const NN<BaseString>& name);
