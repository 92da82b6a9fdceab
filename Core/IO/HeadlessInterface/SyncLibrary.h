#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <optional>

// Records that a host keeps the same on all devices of a user. The host moves them to and from a store of its
// own: it fetches what is pending, reports it as pushed, and hands in what others have changed.
// HeadlessInterfaceTarget::addSyncAPIs makes this interface the target's six "sync" operations.
//
// Null and false say that something could not be read or stored. The host then gets an error and comes back
// with the same; what could be stored stays.
class SyncLibrary {
public:
    // Whole records up to the limit, and all deletions.
    virtual PN<BaseDictionary> pendingChanges(int32_t limit) const = 0;
    virtual bool didPush(const NN<BaseDictionary>& changes) = 0;

    struct Merge {
        PN<BaseDictionary> answer; // what was changed, what was deleted, and what is to be pushed again
        bool hasChanged = false;   // others are to be told, also when the answer is null
    };
    virtual Merge applyRemoteChanges(const NN<BaseDictionary>& changes) = 0;

    virtual bool resetSync() = 0; // forgets what the store knows
    // Values that the host keeps here, such as its place in the store's list of changes. A null value removes
    // it.
    virtual std::optional<PN<BaseString>> syncValue(const NN<BaseString>& key) const = 0;
    virtual bool setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) = 0;

protected:
    ~SyncLibrary() = default;

    // What a list of pushed changes names: texts, or the dictionaries that pendingChanges has answered, which
    // hold the name under `key`.
    static std::vector<Owned<BaseString>> namesIn(const NN<BaseDictionary>& changes, KeyRef list, KeyRef key);
};
