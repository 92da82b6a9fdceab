#pragma once

#include "Core/IO/HeadlessInterface/SyncLibrary.h"
#include "Core/Utility/BaseFunction.h"
#include "DiveLog/DiveLogDatabase.h"

// Keeps the dive log the same on all devices of a diver: what the host takes to its remote store, and what
// becomes of the changes that it brings from there. docs/Synchronising.md tells a host's developer how.
//
// A dive that was changed on two devices becomes one by LogEntry::merge. Safe from any thread.
//
// Without an open log, and when something can't be read or stored, the operations throw, so that the host is
// told of a failure and not of wrong parameters.
class DiveLogSync final : public SyncLibrary {
public:
    // The first function answers the log, null while it can't be opened. The second hears of the dives that
    // other devices have changed or deleted.
    DiveLogSync(FunctionArgument<PN<DiveLogDatabase>()> openLog,
                FunctionArgument<void(const NN<BaseArray>& uuids)> notifyDidChange)
        : openLog_(std::move(openLog)), notifyDidChange_(std::move(notifyDidChange)) {}

    // SyncLibrary
    //
    // {"dives": whole dives up to the limit, oldest first, "deleted": [{"uuid", "deleted"}], "photos":
    // [{"file", "entry", "path"}] up to the limit, "deleted_photos": file names}.
    PN<BaseDictionary> pendingChanges(int32_t limit) const override;
    // The same. "deleted" and "photos" may also be mere texts.
    bool didPush(const NN<BaseDictionary>& changes) override;
    // From {"dives", "deleted": [{"uuid", "deleted"}], "photos": [{"file", "path"}]} to the identifiers of
    // what was "changed", "deleted" and is to be "push_again", the "photos" that are stored now and the
    // "missing_photos", which the host is to fetch.
    Merge applyRemoteChanges(const NN<BaseDictionary>& changes) override;
    bool resetSync() override;
    std::optional<PN<BaseString>> syncValue(const NN<BaseString>& key) const override;
    bool setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) override;

private:
    class RemoteChanges;

    NN<DiveLogDatabase> log() const;

    const Owned<BaseFunction<PN<DiveLogDatabase>()>> openLog_;
    const Owned<BaseFunction<void(const NN<BaseArray>& uuids)>> notifyDidChange_;
};
