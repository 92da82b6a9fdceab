#pragma once

#include "Core/IO/HeadlessInterface/SyncLibrary.h"
#include "Core/IO/HeadlessInterface/SyncState.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/FunctionRef.h"

#include <cmath>
#include <map>
#include <string>

// What counts when a record that was changed here meets another version from the store. A change that the
// store doesn't know yet always wins over an older version.
enum class SyncRule : uint8_t {
    StoreCounts,  // what comes from the store replaces what was pushed, even if it is older
    LatestCounts, // the latest change or deletion counts, and the store is told of it again
};

// Merges what other devices did, for one call of SyncLibrary::applyRemoteChanges: first all records, then the
// deletions. It decides and notes; the library says what it has, stores and removes. The caller holds the
// library's lock from the reading of the state and of the stored version on, and writes the state afterwards.
class SyncMerge {
public:
    explicit SyncMerge(SyncRule rule) : rule_(rule) {}

    struct Version {
        Owned<BaseDictionary> record;
        double modified = NAN; // as the record says; NaN: there is no record
    };
    using Stored = std::optional<Version>; // nothing: it can't be read now, and the host has to come back

    // Whether mergeRecord would store the record that says `modified`.
    bool isWanted(const SyncState& state, const NN<BaseString>& key, double modified,
                  const Stored& stored) const;
    void mergeRecord(const SyncState& state, const NN<BaseString>& key, double modified, const Stored& stored,
                     FunctionRef<bool()> store);
    // A record that is later than its deletion stays. Without a usable time only what is unchanged since its
    // push goes.
    void mergeDeletion(const SyncState& state, const NN<BaseString>& key, double deletionTime,
                       const Stored& stored, FunctionRef<bool()> remove);
    void fail() { hasFailed_ = true; } // the host must hand in the same again

    SyncLibrary::Merge result() const;

private:
    enum class Outcome : uint8_t { Take, SameVersion, StoredStays, DeletionStays };
    Outcome compare(const SyncState& state, const NN<BaseString>& key, double modified,
                    const Version& stored) const;

    const SyncRule rule_;
    std::map<std::string, double, std::less<>> received_; // "modified" of each record
    const Owned<BaseArray> changed_ = makeObject<BaseArray>();
    const Owned<BaseArray> deleted_ = makeObject<BaseArray>();
    const Owned<BaseArray> pushAgain_ = makeObject<BaseArray>();
    bool hasFailed_ = false;
};
