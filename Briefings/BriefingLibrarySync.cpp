#include "Briefings/BriefingLibrary.h"
#include "Briefings/IncomingPictures.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"

#include <map>

namespace {
double timeFor(const NN<BaseDictionary>& times, const NN<BaseString>& key) {
    return BaseDictionary::numberForKey(times, key);
}
} // namespace

// Sending

PN<BaseDictionary> BriefingLibrary::pendingChanges(int32_t limit) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return nullptr;
    const auto records = makeObject<BaseArray>(), deletions = makeObject<BaseArray>();
    const auto addIfPending = [&](const RecordKey& key, double modified) {
        if (BaseArray::count(records) >= static_cast<uint32_t>(std::max(limit, 0)) ||
            timeFor(state->pushed(), key.syncKey()) == modified)
            return;
        const PN<BaseDictionary> record = readRecord(key);
        if (!record)
            return;
        const auto images = makeObject<BaseArray>();
        for (const auto& name : BaseStringArray::items(imageNamesOf(key.kind, record)))
            if (const NN<BaseString> path = imagesPathOf(key)->stringByAppendingPathComponent(name);
                BaseFile::isFileAtPath(path))
                images->addObject(BaseFile::osPath(path));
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
        const double time = key ? timeFor(state->deleted(), key->syncKey()) : NAN;
        if (std::isnan(time))
            continue;
        state->deletedPushed()->setObjectForKey(time, key->syncKey());
        state->deleted()->removeObjectForKey(key->syncKey());
    }
    return state->write();
}

// Receiving

// Merges what other devices did, one record after the other. Each is compared, stored and noted in one step,
// with a state that is read for it; pictures are decoded before.
class BriefingLibrary::RemoteChanges {
public:
    explicit RemoteChanges(BriefingLibrary& library) : library_(library) {}

    void mergeRecord(const NN<BaseDictionary>& change);
    void mergeDeletion(const NN<BaseDictionary>& change);
    Merge result() const {
        const bool hasChanged = BaseArray::count(changed_) || BaseArray::count(deleted_);
        Merge merge{nullptr, hasChanged};
        if (!hasFailed_)
            merge.answer = BaseDictionary::dictionaryWithKeysAndValues(
                {{"changed", changed_}, {"deleted", deleted_}, {"push_again", pushAgain_}});
        return merge;
    }

private:
    enum class Outcome : uint8_t { Take, SameVersion, LocalIsNewer, DeletionIsNewer, Unreadable };
    Outcome compare(const SyncState& state, const RecordKey& key, double modified) const;
    void keepLocal(const SyncState& state, const RecordKey& key);
    void note(const SyncState& state) { hasFailed_ |= !state.write(); }
    void addPictures(const RecordKey& key, const NN<BaseDictionary>& change,
                     IncomingPictures& pictures) const;

    BriefingLibrary& library_;
    std::map<std::string, double, std::less<>> received_; // "modified" by sync key
    const Owned<BaseArray> changed_ = makeObject<BaseArray>();
    const Owned<BaseArray> deleted_ = makeObject<BaseArray>();
    const Owned<BaseArray> pushAgain_ = makeObject<BaseArray>();
    bool hasFailed_ = false; // something that the host must hand in again
};

BriefingLibrary::RemoteChanges::Outcome
BriefingLibrary::RemoteChanges::compare(const SyncState& state, const RecordKey& key, double modified) const {
    if (const PN<BaseDictionary> stored = library_.readRecord(key)) {
        const double local = modifiedOf(stored);
        return local == modified  ? Outcome::SameVersion
               : local > modified ? Outcome::LocalIsNewer
                                  : Outcome::Take;
    }
    if (library_.failsToRead(key))
        return Outcome::Unreadable;
    return deletionTimeOf(state, key) >= modified ? Outcome::DeletionIsNewer : Outcome::Take;
}

void BriefingLibrary::RemoteChanges::addPictures(const RecordKey& key, const NN<BaseDictionary>& change,
                                                 IncomingPictures& pictures) const {
    const NN<BaseStringArray> wanted =
        imageNamesOf(key.kind, BaseDictionary::dictionaryForKey(change, "record"));
    for (const auto& image : BaseDictionary::dictionariesForKey(change, "images")) {
        const PN<BaseString> name = BaseDictionary::stringForKey(image, "name");
        const PN<BaseString> path = BaseDictionary::stringForKey(image, "path");
        if (!name || !path || !isSafeFileName(name->text()) || !BaseArray::containsObject(wanted, name))
            continue;
        if (!pictures.add(name.nonNull(), path.nonNull(), library_.imagesPathOf(key)))
            DebugManager::log(LogLevel::Warning, "An image received by the sync is not taken: %S", name);
    }
}

void BriefingLibrary::RemoteChanges::mergeRecord(const NN<BaseDictionary>& change) {
    const std::optional<RecordKey> key = RecordKey::fromNames(change);
    const PN<BaseDictionary> record = BaseDictionary::dictionaryForKey(change, "record");
    const auto hasOwnId = [&] {
        const PN<BaseString> id = asBaseString(BaseDictionary::objectForKey(record, "id"));
        return key->kind == BriefingRecordKind::Centre || (id && id->isEqual(*key->id));
    };
    if (!key || !record || !hasOwnId()) {
        DebugManager::log(LogLevel::Warning, "A dive site's record received by the sync is not valid");
        return;
    }
    const double modified = BaseDictionary::numberForKey(record, "modified");
    if (!isStamp(modified) || BaseDictionary::count(errorsOf(key->kind, record.nonNull())) > 0) {
        DebugManager::log(LogLevel::Warning,
                          "The record %S received by the sync is not valid or cannot be saved",
                          key->syncKey());
        return;
    }
    received_[std::string(key->syncKey()->text())] = modified;

    std::optional<SyncState> state = library_.readState();
    IncomingPictures pictures;
    if (state && compare(*state, *key, modified) == Outcome::Take)
        addPictures(*key, change, pictures);

    const Lock lock(library_.mutex_);
    state = library_.readState();
    if (!state) {
        hasFailed_ = true;
        return;
    }
    const NN<BaseString> syncKey = key->syncKey();
    switch (compare(*state, *key, modified)) {
    case Outcome::Unreadable:
        hasFailed_ = true;
        return;
    case Outcome::SameVersion:
        state->pushed()->setObjectForKey(modified, syncKey);
        break;
    case Outcome::LocalIsNewer:
        keepLocal(*state, *key);
        break;
    case Outcome::DeletionIsNewer: // the store has the record again, so it has to hear of the deletion again
        state->deleted()->setObjectForKey(deletionTimeOf(state, *key), syncKey);
        state->deletedPushed()->removeObjectForKey(syncKey);
        break;
    case Outcome::Take:
        if (!library_.takeRecord(*key, record.nonNull(), pictures)) {
            DebugManager::log(LogLevel::Warning,
                              "The record %S received by the sync is not valid or cannot be saved", syncKey);
            hasFailed_ = true;
            return;
        }
        // The store may have got the deletion after this record, which then has to go there once more.
        if (std::isnan(deletionTimeOf(state, *key)))
            state->pushed()->setObjectForKey(modified, syncKey);
        else
            state->pushed()->removeObjectForKey(syncKey);
        state->deleted()->removeObjectForKey(syncKey);
        state->deletedPushed()->removeObjectForKey(syncKey);
        changed_->addObject(syncKey);
    }
    note(*state);
}

// The store has an older version or a deletion, whatever was pushed before: the local record is pending
// again.
void BriefingLibrary::RemoteChanges::keepLocal(const SyncState& state, const RecordKey& key) {
    const NN<BaseString> syncKey = key.syncKey();
    if (timeFor(state.pushed(), syncKey) != modifiedOf(library_.readRecord(key)))
        pushAgain_->addObject(syncKey);
    state.pushed()->removeObjectForKey(syncKey);
}

void BriefingLibrary::RemoteChanges::mergeDeletion(const NN<BaseDictionary>& change) {
    const std::optional<RecordKey> key = RecordKey::fromNames(change);
    if (!key)
        return;
    const NN<BaseString> syncKey = key->syncKey();
    const double time = stampIn(change, "deleted");
    // A store that keeps its deletions sends them also for records that came back since.
    const auto received = received_.find(syncKey->text());
    if (received != received_.end() && received->second > time)
        return;

    const Lock lock(library_.mutex_);
    const std::optional<SyncState> state = library_.readState();
    if (!state || (!library_.readRecord(*key) && library_.failsToRead(*key))) {
        hasFailed_ = true;
        return;
    }
    if (const PN<BaseDictionary> stored = library_.readRecord(*key)) {
        const double local = modifiedOf(stored);
        if (local > time && timeFor(state->pushed(), syncKey) != local) {
            keepLocal(*state, *key);
            return note(*state);
        }
        if (!library_.removeRecord(*key)) {
            DebugManager::log(LogLevel::Error, "The record %S deleted by the sync cannot be removed",
                              syncKey);
            hasFailed_ = true;
            return;
        }
        deleted_->addObject(syncKey);
    }
    state->pushed()->removeObjectForKey(syncKey);
    state->deleted()->removeObjectForKey(syncKey);
    state->deletedPushed()->setObjectForKey(
        std::max(time, BaseDictionary::numberForKey(state->deletedPushed(), syncKey, 0)), syncKey);
    note(*state);
}

BriefingLibrary::Merge BriefingLibrary::applyRemoteChanges(const NN<BaseDictionary>& changes) {
    RemoteChanges merge(*this);
    for (const auto& change : BaseDictionary::dictionariesForKey(changes, "records")) {
        const BaseAutoreleasePool pool;
        merge.mergeRecord(change);
    }
    for (const auto& change : BaseDictionary::dictionariesForKey(changes, "deleted")) {
        const BaseAutoreleasePool pool;
        merge.mergeDeletion(change);
    }
    return merge.result();
}

// The host's values

bool BriefingLibrary::resetSync() {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return false;
    for (const NN<BaseDictionary>& part : {state->pushed(), state->deleted(), state->deletedPushed()})
        part->setDictionary(makeObject<BaseDictionary>());
    return state->write();
}

std::optional<PN<BaseString>> BriefingLibrary::syncValue(const NN<BaseString>& key) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    return state ? std::optional(BaseDictionary::stringForKey(state->values(), key)) : std::nullopt;
}

bool BriefingLibrary::setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return false;
    state->values()->setObjectForKey(value, key);
    return state->write();
}
