/*
 * Serves the host's values and the reset from the state file, under the library's lock. Nothing of
 * the state is kept in memory between these calls: it is read anew, and a change writes it whole.
 */
#include "Core/IO/HeadlessInterface/SyncedFolder.h"

bool SyncedFolder::resetSync() {
    const Lock lock(mutex_);
    const SyncState reset = SyncState::empty(directory_, records_);
    // A full reset doesn't need the old state, so it can go on when the file can't be read. If the
    // host's values are to stay, that is a failure, because they and the import times would be
    // lost.
    if (hostValues_ == HostValues::Stay) {
        const std::optional<SyncState> state = readState();
        if (!state)
            return false;
        reset.values()->setDictionary(state->values());
        reset.imported()->setDictionary(state->imported());
    }
    return reset.write();
}

std::optional<PN<BaseString>> SyncedFolder::syncValue(const NN<BaseString>& key) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    return state ? std::optional(BaseDictionary::stringForKey(state->values(), key)) : std::nullopt;
}

bool SyncedFolder::setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return false;
    state->values()->setObjectForKey(value, key);
    return state->write();
}
