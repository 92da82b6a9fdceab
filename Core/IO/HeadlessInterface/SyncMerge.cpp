/*
 * Decides, record by record, whether what the store sent or what is here counts, and brings the
 * SyncState in line. compare picks the outcome for a record without changing anything, and
 * mergeRecord carries it out; mergeDeletion has its own test. Where a record is stored or removed,
 * that comes first and the state follows if it worked. Records have to come before deletions,
 * because mergeDeletion looks up their times in received_.
 */
#include "Core/IO/HeadlessInterface/SyncMerge.h"

namespace {
constexpr double latestTime = 1e11; // s since 1970; some hosts count milliseconds
} // namespace

SyncMerge::Outcome SyncMerge::compare(const SyncState& state, const NN<BaseString>& key, double modified,
                                      const Version& stored) const {
    // A deletion at 100 beats a record modified at 100 and gives way to one of 101. With no
    // deletion the time is NaN, the comparison is false and the record is taken.
    if (!stored.record)
        return state.deletionTime(key) >= modified ? Outcome::DeletionStays : Outcome::Take;
    if (stored.modified == modified) // whatever keys the store has added or left out
        return Outcome::SameVersion;
    // Stored 200, received 150: the stored version stays, unless StoreCounts holds and 200 was
    // already pushed. A version not pushed yet stays under both rules.
    const bool givesWay = rule_ == SyncRule::StoreCounts && state.isPushed(key, stored.modified);
    return stored.modified > modified && !givesWay ? Outcome::StoredStays : Outcome::Take;
}

bool SyncMerge::isWanted(const SyncState& state, const NN<BaseString>& key, double modified,
                         const Stored& stored) const {
    return stored && compare(state, key, modified, *stored) == Outcome::Take;
}

void SyncMerge::mergeRecord(const SyncState& state, const NN<BaseString>& key, double modified,
                            const Stored& stored, FunctionRef<bool()> store) {
    received_[std::string(key->text())] = modified;
    if (!stored)
        return fail();
    // Read before forgetDeletion, after which it would be NaN and the test under LatestCounts
    // would miss the deletion.
    const double deletionTime = state.deletionTime(key);
    switch (compare(state, key, modified, *stored)) {
    case Outcome::SameVersion:
        state.pushed()->setObjectForKey(modified, key);
        return;
    case Outcome::StoredStays:
        if (!state.isPushed(key, stored->modified))
            pushAgain_->addObject(key);
        state.pushed()->removeObjectForKey(key);
        return;
    case Outcome::DeletionStays: // the store has the record again, and has to be told once more
        state.forgetDeletion(key);
        state.deleted()->setObjectForKey(deletionTime, key);
        return;
    case Outcome::Take:
        if (!store())
            return fail();
        state.forgetDeletion(key);
        // The store may have got the deletion after this record, which then has to go there once more.
        if (rule_ == SyncRule::LatestCounts && !std::isnan(deletionTime))
            state.pushed()->removeObjectForKey(key);
        else
            state.pushed()->setObjectForKey(modified, key);
        changed_->addObject(key);
    }
}

void SyncMerge::mergeDeletion(const SyncState& state, const NN<BaseString>& key, double deletionTime,
                              const Stored& stored, FunctionRef<bool()> remove) {
    // A time in milliseconds, such as 1.7e12, is above 1e11 and becomes 0, as do NaN and negative
    // ones.
    const bool hasTime = deletionTime > 0 && deletionTime <= latestTime;
    if (!hasTime)
        deletionTime = 0;
    // A store that keeps its deletions sends them also for records that came back since.
    const auto received = received_.find(key->text());
    if (received != received_.end() && received->second > deletionTime)
        return;
    if (!stored)
        return fail();
    if (stored->record) {
        // Stored 200, deletion 150: the record stays. Without a time the deletion counts as 0, so
        // the record looks later and the pushed mark decides: a pushed version is removed, one
        // changed since stays.
        if (stored->modified > deletionTime && (hasTime || !state.isPushed(key, stored->modified))) {
            pushAgain_->addObject(key);
            state.pushed()->removeObjectForKey(key);
            return;
        }
        if (!remove())
            return fail();
        deleted_->addObject(key);
    }
    // Reached also when there is no record here, so that an older version arriving later is held
    // off.
    state.notePushedDeletion(key, deletionTime);
}

SyncLibrary::Merge SyncMerge::result() const {
    SyncLibrary::Merge merge{nullptr, BaseArray::count(changed_) || BaseArray::count(deleted_)};
    if (!hasFailed_)
        merge.answer = BaseDictionary::dictionaryWithKeysAndValues(
            {{"changed", changed_}, {"deleted", deleted_}, {"push_again", pushAgain_}});
    return merge;
}
