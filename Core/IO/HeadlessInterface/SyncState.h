#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <optional>

// What a library remembers for synchronising, in the file "sync_state.json" beside its records. Whoever
// changes records or this file holds the library's lock from the reading on.
//
// `records` is what the library holds, such as "plans", for the log.
class SyncState {
public:
    // Nothing when there is a file that can't be read at the moment: writing would lose what it holds. A
    // missing or a damaged file counts as empty.
    static std::optional<SyncState> read(const NN<BaseString>& directory, LiteralString records);
    static SyncState empty(const NN<BaseString>& directory, LiteralString records) {
        return {directory, records, makeObject<BaseDictionary>()};
    }
    // A failure is logged. The record in memory is then ahead of the file: read it again.
    [[nodiscard]] bool write() const;

    // By the identifier of the record: the "modified" time of the version that the remote store has, the time
    // of a deletion that it does not know yet, and of one that it knows.
    NN<BaseDictionary> pushed() const { return part("pushed"); }
    NN<BaseDictionary> deleted() const { return part("deleted"); }
    NN<BaseDictionary> deletedPushed() const { return part("deleted_pushed"); }
    // When the diver last took a record from a file. Deletions from before may be heard of only later: they
    // don't count.
    NN<BaseDictionary> imported() const { return part("imported"); }
    NN<BaseDictionary> values() const { return part("values"); } // the host's own, by key

    // Whether the store has this version of a record.
    bool isPushed(const NN<BaseString>& key, double modified) const;
    double deletionTime(const NN<BaseString>& key) const; // that anybody knows of; NaN for none
    void forgetDeletion(const NN<BaseString>& key) const;
    // A later deletion that was made here is still to be sent.
    void notePushedDeletion(const NN<BaseString>& key, double time) const;

private:
    SyncState(const NN<BaseString>& directory, LiteralString records, const NN<BaseDictionary>& contents)
        : directory_(directory), records_(records), contents_(contents) {}
    NN<BaseDictionary> part(KeyRef key) const;

    Owned<BaseString> directory_;
    LiteralString records_;
    Owned<BaseDictionary> contents_;
};
