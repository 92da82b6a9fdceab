/*
 * Exchanges records and deletions with a sync host. pendingChanges gathers what SyncState doesn't
 * count as pushed, and the host hands the same message to didPush once it is sent.
 * applyRemoteChanges merges what comes from other devices: SyncMerge compares the times, and the
 * callbacks given to it store or remove the record. Whoever changes the state reads it, changes it
 * and writes it back under one hold of mutex_, so that no change made in between is lost.
 */
#include "Briefings/BriefingLibrary.h"
#include "Briefings/IncomingPictures.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"

// Sending

PN<BaseDictionary> BriefingLibrary::pendingChanges(int32_t limit) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    // Null and not an empty answer: without the state nobody can tell what has been sent.
    if (!state)
        return nullptr;
    const auto records = makeObject<BaseArray>(), deletions = makeObject<BaseArray>();
    const auto addIfPending = [&](const RecordKey& key, double modified) {
        // The limit counts records, not deletions, and a negative one counts as 0. With a limit of
        // 100 and 130 pending records, 30 are left for the call after didPush.
        if (BaseArray::count(records) >= static_cast<uint32_t>(std::max(limit, 0)) ||
            state->isPushed(key.syncKey(), modified))
            return;
        const PN<BaseDictionary> record = readRecord(key);
        if (!record)
            return;
        const auto images = makeObject<BaseArray>();
        // A picture whose file is missing is left out, and the record is sent without it.
        for (const auto& name : BaseStringArray::items(imageNamesOf(key.kind, record)))
            if (const NN<BaseString> path = imagesPathOf(key)->stringByAppendingPathComponent(name);
                BaseFile::isFileAtPath(path))
                images->addObject(BaseFile::osPath(path));
        // The time is that of the record just read, not of the list entry. didPush notes it as
        // sent, so a save made in the meantime, which has a later time, stays pending.
        records->addObject(BaseDictionary::dictionaryWithKeysAndValues({{"kind", nameOf(key.kind)},
                                                                        {"id", key.id},
                                                                        {"modified", modifiedOf(record)},
                                                                        {"record", record},
                                                                        {"images", images}}));
    };
    const auto addAll = [&](BriefingRecordKind kind, const NN<BaseArray>& list) {
        for (const auto& entry : BaseArray::dictionaries(list))
            addIfPending({kind, BaseDictionary::stringForKey(entry, "id").nonNull()}, modifiedOf(entry));
    };
    addAll(BriefingRecordKind::Site, listSites());
    addAll(BriefingRecordKind::Briefing, listBriefings());
    addIfPending({BriefingRecordKind::Centre, "centre"_S}, modifiedOf(readCentre()));

    for (const auto& [syncKey, time] : BaseDictionary::entries(state->deleted())) {
        const std::optional<RecordKey> key = RecordKey::fromSyncKey(checkedCast<BaseString>(syncKey));
        // A record may have come back, or a crash may have kept it.
        if (key && BaseFile::isMissingAtPath(pathOf(*key)))
            deletions->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                {{"kind", nameOf(key->kind)}, {"id", key->id}, {"deleted", time}}));
    }
    return BaseDictionary::dictionaryWithKeysAndValues({{"records", records}, {"deleted", deletions}});
}

bool BriefingLibrary::didPush(const NN<BaseDictionary>& changes) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return false;
    for (const auto& record : BaseDictionary::dictionariesForKey(changes, "records"))
        if (const auto key = RecordKey::fromNames(record))
            state->pushed()->setObjectForKey(modifiedOf(record), key->syncKey());
    for (const auto& deletion : BaseDictionary::dictionariesForKey(changes, "deleted")) {
        const auto key = RecordKey::fromNames(deletion);
        // The message needs to name just the kind and the id, as the time comes from the state. A
        // key that isn't noted there as deleted gives NaN and is passed over.
        const double time = key ? BaseDictionary::doubleForKey(state->deleted(), key->syncKey()) : NAN;
        if (!std::isnan(time))
            state->notePushedDeletion(key->syncKey(), time);
    }
    return state->write();
}

// Receiving

SyncMerge::Stored BriefingLibrary::storedVersion(const RecordKey& key) const {
    if (const PN<BaseDictionary> record = readRecord(key))
        return SyncMerge::Version{record, modifiedOf(record)};
    return failsToRead(key) ? std::nullopt : std::optional(SyncMerge::Version());
}

void BriefingLibrary::addPictures(const RecordKey& key, const NN<BaseDictionary>& change,
                                  IncomingPictures& pictures) const {
    // Pictures that the record doesn't mention are passed over, as are names that could not be a
    // plain file name, since the name becomes part of a path.
    const NN<BaseStringArray> wanted =
        imageNamesOf(key.kind, BaseDictionary::dictionaryForKey(change, "record"));
    for (const auto& image : BaseDictionary::dictionariesForKey(change, "images")) {
        const PN<BaseString> name = BaseDictionary::stringForKey(image, "name");
        const PN<BaseString> path = BaseDictionary::stringForKey(image, "path");
        if (!name || !path || !isSafeFileName(name->text()) || !BaseArray::containsObject(wanted, name))
            continue;
        if (!pictures.add(name.nonNull(), path.nonNull(), imagesPathOf(key)))
            DebugManager::log(LogLevel::Warning, "An image received by the sync is not taken: %S", name);
    }
}

// The record is compared twice, since others may change it here while its pictures are decoded.
void BriefingLibrary::mergeRecord(SyncMerge& merge, const NN<BaseDictionary>& change) {
    const std::optional<RecordKey> key = RecordKey::fromNames(change);
    const PN<BaseDictionary> record = BaseDictionary::dictionaryForKey(change, "record");
    // The key of the message decides where the record is stored, so a record "a" sent under the
    // key "b" would overwrite the wrong site. The centre has a fixed key and needs no id. This
    // reads key and may be called just after the test for null.
    const auto hasOwnId = [&] {
        const PN<BaseString> id = asBaseString(BaseDictionary::objectForKey(record, "id"));
        return key->kind == BriefingRecordKind::Centre || (id && id->isEqual(*key->id));
    };
    if (!key || !record || !hasOwnId()) {
        DebugManager::log(LogLevel::Warning, "A dive site's record received by the sync is not valid");
        return;
    }
    const NN<BaseString> syncKey = key->syncKey();
    const auto logFailure = [&] {
        DebugManager::log(LogLevel::Warning,
                          "The record %S received by the sync is not valid or cannot be saved", syncKey);
    };
    // A time such as 1e999 is read as infinity, and no later edit could win against it.
    const double modified = BaseDictionary::numberForKey(record, "modified");
    if (!isStamp(modified) || BaseDictionary::count(errorsOf(key->kind, record.nonNull())) > 0)
        return logFailure();

    // This first comparison runs without the lock, because decoding takes long. It merely decides
    // whether the pictures are worth the work; the one below, under the lock, settles what is
    // stored.
    std::optional<SyncState> state = readState();
    IncomingPictures pictures;
    if (state && merge.isWanted(*state, syncKey, modified, storedVersion(*key)))
        addPictures(*key, change, pictures);

    // Declared after pictures and so released before their temporary folder is deleted.
    const Lock lock(mutex_);
    state = readState();
    if (!state)
        return merge.fail();
    merge.mergeRecord(*state, syncKey, modified, storedVersion(*key), [&] {
        const bool isTaken = takeRecord(*key, record.nonNull(), pictures);
        if (!isTaken)
            logFailure();
        return isTaken;
    });
    // The record is stored by now, but unless the state is written too, the merge must not count
    // as done.
    if (!state->write())
        merge.fail();
}

void BriefingLibrary::mergeDeletion(SyncMerge& merge, const NN<BaseDictionary>& change) {
    const std::optional<RecordKey> key = RecordKey::fromNames(change);
    if (!key)
        return;
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return merge.fail();
    const NN<BaseString> syncKey = key->syncKey();
    const double deletionTime = stampIn(change, "deleted");
    SyncMerge::Stored stored = storedVersion(*key);
    // A site from a file is as old as it was there, though the diver has brought it back after the deletion.
    if (stored && stored->modified <= deletionTime &&
        BaseDictionary::doubleForKey(state->imported(), syncKey) > deletionTime) {
        // With a deletion at 1000.5, a site last changed at 900 and imported at 1200, the time
        // becomes 1001, just after the deletion. Had the import been at 950, the site would keep
        // its time and lose. The new time is saved before the merge, so that the file agrees with
        // what is compared.
        stored->modified = std::floor(deletionTime) + 1;
        stored->record->setObjectForKey(stored->modified, "modified");
        if (!writeRecord(*key, stored->record))
            return merge.fail();
    }
    merge.mergeDeletion(*state, syncKey, deletionTime, stored, [&] {
        const bool isRemoved = removeRecord(*key);
        if (!isRemoved)
            DebugManager::log(LogLevel::Error, "The record %S deleted by the sync cannot be removed",
                              syncKey);
        return isRemoved;
    });
    if (!state->write())
        merge.fail();
}

BriefingLibrary::Merge BriefingLibrary::applyRemoteChanges(const NN<BaseDictionary>& changes) {
    SyncMerge merge(SyncRule::LatestCounts);
    // Records come before deletions, so a deletion in the same message is compared with the
    // version that has just been stored. A failure doesn't end the loops; merge gathers the
    // outcome of them all.
    for (const auto& change : BaseDictionary::dictionariesForKey(changes, "records")) {
        // A pool for each change frees its temporary objects before the next one.
        const BaseAutoreleasePool pool;
        mergeRecord(merge, change);
    }
    for (const auto& change : BaseDictionary::dictionariesForKey(changes, "deleted")) {
        const BaseAutoreleasePool pool;
        mergeDeletion(merge, change);
    }
    return merge.result();
}
