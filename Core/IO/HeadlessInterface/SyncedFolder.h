#pragma once

#include "Core/IO/HeadlessInterface/SyncLibrary.h"
#include "Core/IO/HeadlessInterface/SyncState.h"

#include <mutex>

// A library that keeps its records as files in a folder of its own, with its SyncState beside them.
class SyncedFolder : public SyncLibrary {
public:
    // SyncLibrary
    bool resetSync() override;
    std::optional<PN<BaseString>> syncValue(const NN<BaseString>& key) const override;
    bool setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) override;

protected:
    enum class HostValues : uint8_t { AreReset, Stay }; // by resetSync
    // `records` is what the library holds, such as "plans", for the log.
    SyncedFolder(const NN<BaseString>& directory, LiteralString records, HostValues hostValues)
        : directory_(directory), records_(records), hostValues_(hostValues) {}
    ~SyncedFolder() = default;

    std::optional<SyncState> readState() const { return SyncState::read(directory_, records_); }

    const Owned<BaseString> directory_;
    // Held from the reading of a record or of the state until it is written.
    using Lock = std::scoped_lock<std::recursive_mutex>;
    mutable std::recursive_mutex mutex_;

private:
    const LiteralString records_;
    const HostValues hostValues_;
};
