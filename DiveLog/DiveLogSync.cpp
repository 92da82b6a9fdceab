#include "DiveLog/DiveLogSync.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/HeadlessInterface/ApiHandlerContext.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveNumbers.h"
#include "DiveLog/LogEntry.h"

#include <functional>
#include <map>
#include <set>
#include <string>

namespace {
using Answer = SQLWrapper::Answer;
using Origin = DiveLogDatabase::Origin;

void require(bool succeeds) {
    if (!succeeds)
        ApiHandlerContext::throwExceptionWithReason("The dive log cannot be read or written");
}

// A power cut can leave an empty file of a photo that the host has just written.
bool hasPhoto(const NN<BaseString>& path) {
    return BaseFile::isFileAtPath(path) && BaseFile::fileSizeAtPath(path) > 0;
}
} // namespace

NN<DiveLogDatabase> DiveLogSync::log() const {
    const PN<DiveLogDatabase> log = (*openLog_)();
    if (!log)
        ApiHandlerContext::throwExceptionWithReason("The dive log is not open");
    return log.nonNull();
}

// Sending

PN<BaseDictionary> DiveLogSync::pendingChanges(int32_t limit) const {
    const NN<DiveLogDatabase> log = this->log();
    const auto most = static_cast<uint32_t>(std::max(limit, 1));
    const auto dives = makeObject<BaseArray>();
    require(DiveLogDatabase::forEachRow(log->connection_,
                                        "SELECT id FROM dives WHERE dirty<>0 ORDER BY start"_S,
                                        [&](int64_t, const PN<BaseString>& text) {
                                            if (const PN<LogEntry> entry = DiveLogDatabase::readEntry(text))
                                                dives->addObject(entry->version());
                                            return BaseArray::count(dives) < most;
                                        }));
    PN<BaseArray> deletions;
    require(SQLWrapper::executeQuery(
        log->connection_, "SELECT uuid, deleted FROM tombstones WHERE pushed IS NULL ORDER BY deleted"_S,
        &deletions));

    std::map<std::string, bool, std::less<>> stored; // the photos that the store has; whether a dive shows it
    require(
        SQLWrapper::executeQuery(log->connection_, "SELECT file FROM photo_uploads"_S,
                                 [&](const NN<BaseString>& file) { stored.emplace(file->text(), false); }));
    std::set<std::string> offered;
    const auto photos = makeObject<BaseArray>();
    const NN<BaseString> directory = log->photosDirectory();
    const bool isComplete =
        log->forEachPhotoFile([&](const NN<BaseString>& file, const PN<BaseString>& uuid) {
            if (const auto found = stored.find(file->text()); found != stored.end()) {
                found->second = true;
                return;
            }
            const NN<BaseString> path = directory->stringByAppendingPathComponent(file);
            if (offered.size() < most && hasPhoto(path) && offered.emplace(file->text()).second)
                photos->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                    {{"file", file}, {"entry", uuid}, {"path", path}}));
        });
    // What a dive shows that can't be read must not be deleted for all devices.
    const auto deletedPhotos = makeObject<BaseArray>();
    for (const auto& [file, isShown] : stored)
        if (isComplete && !isShown)
            deletedPhotos->addObject(BaseString::stringWithText(file));
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"dives", dives},
        {"deleted", deletions},
        {"photos", photos},
        {"deleted_photos", deletedPhotos},
    });
}

bool DiveLogSync::didPush(const NN<BaseDictionary>& changes) {
    const NN<DiveLogDatabase> log = this->log();
    const PN<SQLWrapper> database = log->connection_;
    SQLTransaction change = log->transaction("DidPush");
    bool succeeds = true;
    // A dive that was changed since the host took it stays to be pushed. One from elsewhere may have no
    // "modified", or a text.
    for (const Owned<BaseDictionary>& dive : BaseDictionary::dictionariesForKey(changes, "dives")) {
        const NN<BaseDictionary> version = BaseDictionary::dictionaryWithKeysAndValues(
            {{"modified", BaseDictionary::objectForKey(dive, "modified")}});
        succeeds &= SQLWrapper::executeQuery(
            database,
            "UPDATE dives SET dirty=0 WHERE uuid=? AND CASE WHEN json_valid(representation) THEN "
            "json_extract(representation, '$.modified') IS json_extract(?, '$.modified') END"_S,
            BaseDictionary::stringForKey(dive, "uuid"),
            BaseObject::toStringWithFormat(version, TextFormat::storedJSON));
    }
    const double now = LogEntry::currentTime();
    for (const Owned<BaseString>& uuid : namesIn(changes, "deleted", "uuid"))
        succeeds &=
            SQLWrapper::executeQuery(database, "UPDATE tombstones SET pushed=? WHERE uuid=?"_S, now, uuid) &&
            SQLWrapper::executeQuery(database, "DELETE FROM tombstones WHERE pushed<?"_S,
                                     now - DiveLogDatabase::deletionLifetime);
    for (const Owned<BaseString>& file : namesIn(changes, "photos", "file"))
        succeeds &= SQLWrapper::executeQuery(database,
                                             "INSERT OR IGNORE INTO photo_uploads (file) VALUES(?)"_S, file);
    const auto deletedPhotos = makeObject<BaseStringArray>();
    for (const Owned<BaseString>& file : BaseDictionary::stringsForKey(changes, "deleted_photos")) {
        succeeds &= SQLWrapper::executeQuery(database, "DELETE FROM photo_uploads WHERE file=?"_S, file);
        deletedPhotos->addObject(file);
    }
    require(succeeds && log->retirePhotoFiles(deletedPhotos) && change.commit());
    log->removeRetiredPhotoFiles();
    return true;
}

// Receiving

// Merges what other devices did, one dive after the other. Each has a transaction of its own, from the
// reading of the stored version on, within that of its group; files follow when all is stored.
class DiveLogSync::RemoteChanges {
public:
    explicit RemoteChanges(const NN<DiveLogDatabase>& log)
        : log_(log), photosDirectory_(log->photosDirectory()) {}

    void receivePhoto(const NN<BaseDictionary>& photo);
    void mergeDive(const NN<BaseDictionary>& received);
    void mergeDeletion(const NN<BaseDictionary>& deletion);
    // Merges each change with one of these functions.
    void mergeInGroups(const std::vector<Owned<BaseDictionary>>& changes,
                       void (RemoteChanges::*mergeChange)(const NN<BaseDictionary>& change));
    void finishPhotos();

    bool hasFailed() const { return hasFailed_; }
    NN<BaseArray> changedDives() const;
    NN<BaseDictionary> answer() const;

private:
    struct Version {
        bool exists = false;
        bool isPending = false; // the store doesn't have it
        PN<LogEntry> entry;     // null when it can't be read
    };
    // Nothing when the log can't be read at the moment.
    std::optional<Version> storedVersion(const NN<BaseString>& uuid) const;
    bool replaceDownloads(const NN<LogEntry>& remote, const NN<BaseStringArray>& replaced) const;
    bool offerPhotosAgain(const PN<LogEntry>& entry, const PN<LogEntry>& remote) const;
    void needPhotos(const NN<LogEntry>& entry);
    void dropPhotos(const PN<LogEntry>& formerVersion, const NN<BaseStringArray>& files);
    void fail(LiteralString message, const NN<BaseString>& uuid);

    const Owned<DiveLogDatabase> log_;
    const Owned<BaseString> photosDirectory_;
    const Owned<BaseArray> changed_ = makeObject<BaseArray>();
    const Owned<BaseArray> deleted_ = makeObject<BaseArray>();
    const Owned<BaseArray> pushAgain_ = makeObject<BaseArray>();
    const Owned<BaseArray> photos_ = makeObject<BaseArray>();                  // received
    const Owned<BaseStringArray> formerFiles_ = makeObject<BaseStringArray>(); // that dives no longer show
    const Owned<BaseStringArray> deletedDivesFiles_ = makeObject<BaseStringArray>();
    std::set<std::string> neededFiles_;
    std::map<std::string, double, std::less<>> receivedVersions_; // "modified" by the identifier
    bool hasFailed_ = false;                      // something that the host must hand in again
    std::vector<std::function<void()>> onCommit_; // what the group's changes add to all the above
};

void DiveLogSync::RemoteChanges::receivePhoto(const NN<BaseDictionary>& photo) {
    const PN<BaseString> file = BaseDictionary::stringForKey(photo, "file");
    const PN<BaseString> path = BaseDictionary::stringForKey(photo, "path");
    if (!DiveLogDatabase::isValidPhotoFileName(file) || !path || !hasPhoto(path.nonNull())) {
        DebugManager::log(LogLevel::Warning, "A photo received by the sync is not usable: %S",
                          BaseObject::toStringWithFormat(photo, TextFormat::hostJSON));
        return;
    }
    const NN<BaseString> destination = photosDirectory_->stringByAppendingPathComponent(file);
    if (!hasPhoto(destination)) {
        const PN<BaseFile> source = BaseFile::openAtPath(path, BaseFile::OpenRead);
        if (!source || !source->copyToPath(destination)) {
            DebugManager::log(LogLevel::Error, "The photo %S received by the sync cannot be copied", file);
            neededFiles_.emplace(file->text());
            return;
        }
    }
    photos_->addObject(file);
}

std::optional<DiveLogSync::RemoteChanges::Version>
DiveLogSync::RemoteChanges::storedVersion(const NN<BaseString>& uuid) const {
    PN<BaseString> text;
    int32_t isPending = 0;
    const Answer answer = SQLWrapper::lookUp(
        log_->connection_, "SELECT representation, dirty<>0 FROM dives WHERE uuid=? LIMIT 1"_S, uuid, &text,
        &isPending);
    if (answer == Answer::Failed)
        return std::nullopt;
    if (answer == Answer::NoRow)
        return Version();
    return Version{.exists = true, .isPending = isPending != 0, .entry = DiveLogDatabase::readEntry(text)};
}

void DiveLogSync::RemoteChanges::mergeDive(const NN<BaseDictionary>& received) {
    const PN<LogEntry> valid = LogEntry::entryWithDictionary(received);
    if (!valid || BaseDictionary::count(valid->validate())) {
        DebugManager::log(LogLevel::Warning, "A dive received by the sync is not valid: %S",
                          BaseDictionary::stringForKey(received, "uuid"));
        return;
    }
    const NN<LogEntry> remote = valid.nonNull();
    const NN<BaseString> uuid = remote->uuid();
    receivedVersions_[std::string(uuid->text())] = remote->modified();

    constexpr LiteralString failure = "The dive %S received by the sync cannot be saved";
    SQLTransaction change = log_->transaction("ApplyDive");
    const std::optional<Version> local = storedVersion(uuid);
    if (!local)
        return fail(failure, uuid);
    const auto replaced = makeObject<BaseStringArray>();
    NN<LogEntry> result = remote;
    Origin origin = Origin::Store;
    // Also a dive without changes of its own is merged: another device may have pushed over a version that it
    // hadn't seen. What a store has added to a version, and a clean dive that doesn't tell its times, come as
    // they are, or they would be pushed for ever.
    if (local->entry &&
        (remote->tellsTimes() ? !remote->hasTimesOf(local->entry.nonNull()) : local->isPending)) {
        result = local->isPending ? LogEntry::merge(local->entry.nonNull(), remote)
                                  : LogEntry::merge(remote, local->entry.nonNull());
        if (result.get() != remote.get()) {
            if (BaseDictionary::count(result->validate()))
                return; // an old dive that today's rules refuse stays as it is
            origin = Origin::Here;
        }
    } else if (local->entry) {
        if (!remote->number()) // as the log does when it stores the dive
            remote->setNumber(local->entry->number());
        if (!local->isPending && remote->dictionary()->isEqual(*local->entry->dictionary()))
            return needPhotos(remote);
    } else if (!local->exists) {
        double deletionTime = NAN;
        const Answer deletion = SQLWrapper::lookUp(
            log_->connection_, "SELECT deleted FROM tombstones WHERE uuid=? LIMIT 1"_S, uuid, &deletionTime);
        if (deletion == Answer::Found && deletionTime >= remote->modified()) {
            // The store may have lost the deletion to a device that hadn't heard of it.
            if (!SQLWrapper::executeQuery(log_->connection_,
                                          "UPDATE tombstones SET pushed=NULL WHERE uuid=?"_S, uuid))
                fail(failure, uuid);
            return;
        }
        if (deletion == Answer::Failed ||
            !SQLWrapper::executeQuery(log_->connection_, "DELETE FROM tombstones WHERE uuid=?"_S, uuid) ||
            !replaceDownloads(remote, replaced)) {
            change.rollback();
            return fail(failure, uuid);
        }
    }
    if (!log_->saveEntry(result, origin) || (origin == Origin::Here && !offerPhotosAgain(result, remote))) {
        change.rollback();
        return fail(failure, uuid);
    }
    if (!change.commit())
        return fail(failure, uuid);
    onCommit_.push_back([=, this] {
        if (origin == Origin::Here)
            pushAgain_->addObject(uuid);
        changed_->addObject(uuid);
        deleted_->removeObject(uuid); // it had been replaced by the dive before
        deleted_->addObjectsFromArray(replaced);
        needPhotos(result);
        dropPhotos(local->entry, formerFiles_);
    });
}

// Two devices that read the same dive computer, or the same file, before they hear of each other have each
// dive twice. The one here gives way when there is nothing to it but the download, or when the other one
// tells the same to the letter. The store doesn't know it.
bool DiveLogSync::RemoteChanges::replaceDownloads(const NN<LogEntry>& remote,
                                                  const NN<BaseStringArray>& replaced) const {
    const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(remote->dictionary(), "computer");
    const bool hasProfile =
        BaseArray::count(BaseDictionary::arrayForKey(remote->dictionary(), "samples")) > 0;
    // Only one: of old dives a file may know no more than the day and the number.
    return SQLWrapper::executeQuery(
               log_->connection_,
               "DELETE FROM dives WHERE uuid=(SELECT uuid FROM dives WHERE start=? AND dirty<>0 AND "
               "fingerprint IS NULL AND CASE WHEN json_valid(representation) THEN "
               "json_remove(representation, '$.uuid', '$.number', '$.created', '$.modified', "
               "'$.halcyra_times')="
               "json_remove(?, '$.uuid', '$.number', '$.created', '$.modified', '$.halcyra_times') END "
               "ORDER BY number<>? LIMIT 1) RETURNING uuid"_S,
               remote->start(), remote->storedText(), remote->number(), replaced) &&
           SQLWrapper::executeQuery(
               log_->connection_,
               "DELETE FROM dives WHERE fingerprint=? AND computer_serial=? AND dirty<>0 AND "
               "CASE WHEN json_valid(representation) THEN "
               "json_extract(representation, '$.modified')=json_extract(representation, '$.created') AND "
               "(? OR coalesce(json_array_length(representation, '$.samples'), 0)=0) END "
               "RETURNING uuid"_S,
               BaseDictionary::stringForKey(computer, "fingerprint"),
               BaseDictionary::stringForKey(computer, "serial"), hasProfile, replaced);
}

void DiveLogSync::RemoteChanges::mergeDeletion(const NN<BaseDictionary>& deletion) {
    const PN<BaseString> identifier = BaseDictionary::stringForKey(deletion, "uuid");
    if (!identifier)
        return;
    const NN<BaseString> uuid = identifier.nonNull();
    const double deletionTime = numberOrTextIn(deletion, "deleted", 0);
    // A store may still tell of a deletion after the dive was restored.
    const auto received = receivedVersions_.find(uuid->text());
    if (received != receivedVersions_.end() && received->second > deletionTime)
        return;
    constexpr LiteralString failure = "The dive %S deleted by the sync cannot be removed";
    SQLTransaction change = log_->transaction("ApplyDeletion");
    const std::optional<Version> local = storedVersion(uuid);
    if (!local)
        return fail(failure, uuid);
    // A dive that was changed since stays: here, or by another device when the store tells old news.
    if (local->entry ? local->entry->modified() > deletionTime : local->isPending) {
        if (!SQLWrapper::executeQuery(log_->connection_, "UPDATE dives SET dirty=1 WHERE uuid=?"_S, uuid) ||
            !offerPhotosAgain(local->entry, nullptr) || !change.commit()) {
            change.rollback();
            return fail(failure, uuid);
        }
        onCommit_.push_back([=, this] { pushAgain_->addObject(uuid); });
        return;
    }
    // When the diver brings the dive back, as from an archive, that has to be the later change everywhere.
    const bool isRemembered = SQLWrapper::executeQuery(
        log_->connection_,
        "INSERT INTO tombstones(uuid, deleted, pushed) VALUES(?,?,?) ON CONFLICT(uuid) DO UPDATE SET "
        "deleted=max(deleted, excluded.deleted), "
        "pushed=CASE WHEN excluded.deleted>=deleted THEN excluded.pushed ELSE pushed END"_S,
        uuid, deletionTime, LogEntry::currentTime());
    const bool isRetired =
        !local->entry || log_->retirePhotoFiles(DiveLogDatabase::photoFiles(local->entry.nonNull()));
    if (!isRemembered || !isRetired || (local->exists && !log_->deleteEntry(uuid, Origin::Store)) ||
        !change.commit()) {
        change.rollback();
        return fail(failure, uuid);
    }
    if (!local->exists)
        return;
    onCommit_.push_back([=, this] {
        deleted_->addObject(uuid);
        dropPhotos(local->entry, deletedDivesFiles_);
    });
}

// The disk takes longer for a commit than the log for a dive. Larger groups would keep other threads from the
// log for too long.
void DiveLogSync::RemoteChanges::mergeInGroups(
    const std::vector<Owned<BaseDictionary>>& changes,
    void (RemoteChanges::*mergeChange)(const NN<BaseDictionary>& change)) {
    constexpr size_t groupSize = 100;
    for (size_t begin = 0; begin < changes.size(); begin += groupSize) {
        const BaseAutoreleasePool pool;
        const auto mergeGroup = [&] {
            onCommit_.clear();
            for (size_t i = begin; i < std::min(begin + groupSize, changes.size()); ++i) {
                const BaseAutoreleasePool inner;
                (this->*mergeChange)(changes[i]);
            }
        };
        SQLTransaction group = log_->transaction("ApplyChanges");
        mergeGroup();
        if (!group.commit())
            mergeGroup(); // each by itself, so that one that can't be stored takes no other along
        for (const std::function<void()>& follow : onCommit_)
            follow();
        onCommit_.clear();
    }
}

// A device that no longer shows a photo has it removed from the store, where it is needed again when the dive
// here keeps it.
bool DiveLogSync::RemoteChanges::offerPhotosAgain(const PN<LogEntry>& entry,
                                                  const PN<LogEntry>& remote) const {
    const auto filesOf = [](const PN<LogEntry>& version) {
        return version ? DiveLogDatabase::photoFiles(version.nonNull())
                       : NN<BaseStringArray>(makeObject<BaseStringArray>());
    };
    const NN<BaseStringArray> remoteFiles = filesOf(remote);
    for (const auto& file : BaseStringArray::items(filesOf(entry)))
        if (!BaseArray::containsObject(remoteFiles, file) &&
            !SQLWrapper::executeQuery(log_->connection_, "DELETE FROM photo_uploads WHERE file=?"_S, file))
            return false;
    return true;
}

void DiveLogSync::RemoteChanges::needPhotos(const NN<LogEntry>& entry) {
    for (const auto& file : BaseStringArray::items(DiveLogDatabase::photoFiles(entry)))
        neededFiles_.emplace(file->text());
}

void DiveLogSync::RemoteChanges::dropPhotos(const PN<LogEntry>& formerVersion,
                                            const NN<BaseStringArray>& files) {
    if (!formerVersion)
        return;
    for (const auto& file : BaseStringArray::items(DiveLogDatabase::photoFiles(formerVersion.nonNull())))
        if (!neededFiles_.contains(std::string(file->text())))
            files->addObject(file);
}

void DiveLogSync::RemoteChanges::fail(LiteralString message, const NN<BaseString>& uuid) {
    DebugManager::log(LogLevel::Error, message, uuid);
    onCommit_.push_back([this] { hasFailed_ = true; });
}

void DiveLogSync::RemoteChanges::finishPhotos() {
    // The store has the photos that came from there. Those that no dive shows don't count: the next pending
    // changes would have them deleted, though their dive may be still to come.
    std::set<std::string> received, former, kept, missed;
    for (const Owned<BaseString>& file : BaseArray::strings(photos_))
        received.emplace(file->text());
    for (const Owned<BaseStringArray>& files : {formerFiles_, deletedDivesFiles_})
        for (const auto& file : BaseStringArray::items(files))
            former.emplace(file->text());
    if (!received.empty() || !former.empty())
        log_->forEachPhotoFile([&](const NN<BaseString>& file, const PN<BaseString>&) {
            const std::string name(file->text());
            if (former.contains(name))
                missed.insert(name); // by another dive, when its last one there has gone
            else if (received.contains(name))
                kept.insert(name);
        });
    for (const std::string& file : kept)
        SQLWrapper::executeQuery(log_->connection_, "INSERT OR IGNORE INTO photo_uploads (file) VALUES(?)"_S,
                                 file);
    for (const std::string& file : missed)
        SQLWrapper::executeQuery(log_->connection_, "DELETE FROM photo_uploads WHERE file=?"_S, file);
    log_->deletePhotoFiles(formerFiles_);
    log_->removeRetiredPhotoFiles();
}

NN<BaseArray> DiveLogSync::RemoteChanges::changedDives() const {
    const auto uuids = makeObject<BaseArray>();
    uuids->addObjectsFromArray(changed_);
    uuids->addObjectsFromArray(deleted_);
    return uuids;
}

NN<BaseDictionary> DiveLogSync::RemoteChanges::answer() const {
    const auto missingPhotos = makeObject<BaseArray>();
    for (const std::string& file : neededFiles_)
        if (!hasPhoto(photosDirectory_->stringByAppendingPathComponent(file)))
            missingPhotos->addObject(BaseString::stringWithText(file));
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"changed", changed_},
        {"deleted", deleted_},
        {"photos", photos_},
        {"missing_photos", missingPhotos},
        {"push_again", pushAgain_},
    });
}

SyncLibrary::Merge DiveLogSync::applyRemoteChanges(const NN<BaseDictionary>& changes) {
    RemoteChanges merge(log());
    for (const Owned<BaseDictionary>& photo : BaseDictionary::dictionariesForKey(changes, "photos"))
        merge.receivePhoto(photo);
    merge.mergeInGroups(BaseDictionary::dictionariesForKey(changes, "dives"), &RemoteChanges::mergeDive);
    merge.mergeInGroups(BaseDictionary::dictionariesForKey(changes, "deleted"),
                        &RemoteChanges::mergeDeletion);
    merge.finishPhotos();
    if (const NN<BaseArray> uuids = merge.changedDives(); BaseArray::count(uuids))
        (*notifyDidChange_)(uuids);
    require(!merge.hasFailed());
    return {.answer = merge.answer()};
}

// The host's values

bool DiveLogSync::resetSync() {
    const NN<DiveLogDatabase> log = this->log();
    SQLTransaction change = log->transaction("ResetSync");
    require(SQLWrapper::executeQuery(log->connection_,
                                     "UPDATE dives SET dirty=1 WHERE dirty=0; DELETE FROM tombstones; "
                                     "DELETE FROM photo_uploads; DELETE FROM sync_meta"_S) &&
            change.commit());
    return true;
}

std::optional<PN<BaseString>> DiveLogSync::syncValue(const NN<BaseString>& key) const {
    PN<BaseString> value;
    require(SQLWrapper::lookUp(log()->connection_, "SELECT value FROM sync_meta WHERE key=? LIMIT 1"_S, key,
                               &value) != Answer::Failed);
    return value;
}

bool DiveLogSync::setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) {
    const PN<SQLWrapper> database = log()->connection_;
    require(value ? SQLWrapper::executeQuery(
                        database, "INSERT OR REPLACE INTO sync_meta (key, value) VALUES(?,?)"_S, key, value)
                  : SQLWrapper::executeQuery(database, "DELETE FROM sync_meta WHERE key=?"_S, key));
    return true;
}
