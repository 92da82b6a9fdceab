/*
 * Stores dive sites, briefings and the data of the dive centre as JSON files in folders, together
 * with their images. A RecordKey, made of kind and id, leads to all paths, and readRecord()
 * returns just what fits its key. Saving goes through saveChange(), which stamps, checks and
 * writes a record, then withdraws a noted deletion and removes images no longer named. Deleting
 * notes the deletion in the sync state before the files go. The methods that save or delete on
 * request hold mutex_, and duplicateSite() calls saveSite() while holding it, so one thread must
 * be able to lock it twice.
 */
#include "Briefings/BriefingLibrary.h"

#include "Briefings/DiveCentre.h"
#include "Briefings/IncomingPictures.h"
#include "Core/Cryptography/BaseUUID.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "Sketch/RecordChecks.h"

#include <algorithm>
#include <set>

namespace {
constexpr double oneDay = 86400;             // s
constexpr char deletedSuffix[] = ".deleted"; // of a hidden folder that is about to go
constexpr unsigned folderWithContents = BaseFile::DeleteContents | BaseFile::MissingIsDeleted;

// Deletes the files of a folder that the list doesn't name.
void removeUnreferencedImages(const NN<BaseString>& folder, const NN<BaseStringArray>& names) {
    // Hidden files aren't listed and therefore stay.
    for (const auto& name : BaseStringArray::items(
             BaseFile::listFilesWithExtensions(folder, nullptr, BaseFile::ListWithoutHidden)))
        if (!BaseArray::containsObject(names, name))
            BaseFile::deleteFile(folder->stringByAppendingPathComponent(name));
}

// When anything in a site's folder changed last; 0 for an empty one.
double latestChangeIn(const NN<BaseString>& folder) {
    // The entries directly in the folder are asked for their own dates as well. Adding or removing
    // a file changes the date of the directory it is in, which the dates of the remaining files
    // don't show.
    double latest = BaseFile::latestModificationDateInTree(folder);
    for (const auto& path : BaseStringArray::items(BaseFile::listDirectory(folder, BaseFile::ListFullPaths)))
        if (const PN<BaseFile> images = BaseFile::openAtPath(path, BaseFile::OpenExisting))
            latest = std::max(latest, images->modificationDate()->timestamp());
    return latest;
}

// The names of the folders in a folder, without hidden ones.
NN<BaseStringArray> foldersIn(const NN<BaseString>& folder) {
    // A folder that can't be listed, such as "sites" before the first one is saved, counts as
    // empty.
    const PN<BaseStringArray> names = BaseFile::listDirectory(folder, BaseFile::ListWithoutHidden);
    return names ? names.nonNull() : NN<BaseStringArray>(makeObject<BaseStringArray>());
}
} // namespace

NN<BaseString> BriefingLibrary::defaultRootPath() {
    return StoragePaths::privateDirectory()->stringByAppendingPathComponent("Dive sites");
}

// Records of any kind

NN<BaseString> BriefingLibrary::RecordKey::syncKey() const {
    // A site with the id abc gets "site:abc". There is one centre, so it needs no id.
    // fromSyncKey() is the way back, and both have to change together.
    return kind == BriefingRecordKind::Centre ? "centre"_S
                                              : BaseString::stringWithFormat("%S:%S", nameOf(kind), id);
}

// Returns nothing for an unknown kind and for a prefix without an id, such as "site:". Whatever
// follows the first colon is the id, including further colons.
std::optional<BriefingLibrary::RecordKey> BriefingLibrary::RecordKey::fromSyncKey(const NN<BaseString>& key) {
    for (const BriefingRecordKind kind : {BriefingRecordKind::Site, BriefingRecordKind::Briefing}) {
        const std::string prefix = std::string(nameOf(kind)->text()) + ":";
        if (key->text().size() > prefix.size() && key->text().starts_with(prefix))
            return RecordKey{kind, BaseString::stringWithText(key->text().substr(prefix.size()))};
    }
    return key->text() == "centre" ? std::optional(RecordKey{BriefingRecordKind::Centre, key}) : std::nullopt;
}

// Both names have to be there, even for the centre, whose id is then replaced by the fixed one.
std::optional<BriefingLibrary::RecordKey>
BriefingLibrary::RecordKey::fromNames(const PN<BaseDictionary>& names) {
    const PN<BaseString> kind = BaseDictionary::stringForKey(names, "kind");
    const PN<BaseString> id = BaseDictionary::stringForKey(names, "id");
    if (!kind || !id)
        return std::nullopt;
    if (kind->text() == "centre")
        return RecordKey{BriefingRecordKind::Centre, "centre"_S};
    // The id becomes the name of a folder, so it is checked before a key is made from it. An
    // unknown kind gives a text that fromSyncKey() turns down.
    return isSafeRecordId(id) ? fromSyncKey(BaseString::stringWithFormat("%S:%S", kind, id)) : std::nullopt;
}

// The centre lies directly in the root, beside the folders "sites" and "briefings"; the other
// records have a folder each, named by the id.
NN<BaseString> BriefingLibrary::directoryOf(const RecordKey& key) const {
    if (key.kind == BriefingRecordKind::Centre)
        return directory_;
    return directory_
        ->stringByAppendingPathComponent(key.kind == BriefingRecordKind::Site ? "sites" : "briefings")
        ->stringByAppendingPathComponent(key.id);
}

// A site with the id abc is in sites/abc/site.json. removeStaleFolders() has that file name
// written out, so a change here is needed there too.
NN<BaseString> BriefingLibrary::pathOf(const RecordKey& key) const {
    return directoryOf(key)->stringByAppendingPathComponent(
        BaseString::stringWithFormat("%S.json", nameOf(key.kind)));
}

NN<BaseString> BriefingLibrary::imagesPathOf(const RecordKey& key) const {
    return directoryOf(key)->stringByAppendingPathComponent(
        key.kind == BriefingRecordKind::Centre ? "centre_images" : "images");
}

// Gives null for a file that is missing, can't be parsed or holds something else than the key
// says. failsToRead() and isMissingAtPath() tell some of these cases apart.
PN<BaseDictionary> BriefingLibrary::readRecord(const RecordKey& key) const {
    if (!isSafeRecordId(key.id))
        return nullptr;
    constexpr uint64_t refillSize = 1 << 16;
    const PN<BaseDictionary> record = asBaseDictionary(JSONParser::parseFile(pathOf(key), refillSize));
    // The id in the record must be that of its folder. A folder that was copied or renamed by hand
    // is thus not taken for a second record with the same id.
    const auto hasIdentifier = [&](const auto& wrapped) {
        return wrapped && wrapped->id()->isEqual(*key.id);
    };
    switch (key.kind) {
    case BriefingRecordKind::Site:
        return hasIdentifier(SiteBriefing::withRecord(record)) ? record : nullptr;
    case BriefingRecordKind::Briefing:
        return hasIdentifier(DiveBriefing::withRecord(record)) ? record : nullptr;
    // The centre has no id to compare. Instead it must have some content and pass the whole
    // validation, which sites and briefings don't go through when they are read.
    case BriefingRecordKind::Centre:
        return record && BaseDictionary::count(record) > 0 &&
                       BaseDictionary::count(validateCentre(record)) == 0
                   ? record
                   : nullptr;
    }
    return nullptr;
}

// True for a file that exists but whose contents can't be loaded, when nobody knows what would be
// lost by overwriting it. A file that loads but isn't a valid record doesn't count, so saving may
// replace it.
bool BriefingLibrary::failsToRead(const RecordKey& key) const {
    const NN<BaseString> path = pathOf(key);
    return !BaseFile::isMissingAtPath(path) && !BaseFile::readContentsAtPath(path);
}

// Apart from the centre, the record itself decides what it is checked as, not the kind: first as a
// site, then as a briefing. If it is neither, the error is put under "id".
NN<BaseDictionary> BriefingLibrary::errorsOf(BriefingRecordKind kind, const NN<BaseDictionary>& record) {
    if (kind == BriefingRecordKind::Centre)
        return validateCentre(record);
    if (const PN<SiteBriefing> site = SiteBriefing::withRecord(record))
        return site->validate();
    if (const PN<DiveBriefing> briefing = DiveBriefing::withRecord(record))
        return briefing->validate();
    return BaseDictionary::dictionaryWithKeysAndValues({{"id", "missing"_S}});
}

NN<BaseStringArray> BriefingLibrary::imageNamesOf(BriefingRecordKind kind, const PN<BaseDictionary>& record) {
    if (kind == BriefingRecordKind::Centre)
        return centreImageNames(record);
    // A briefing carries its own copy of the site, and the images are named in there. A record
    // that holds no usable site, or null, has no images.
    const PN<BaseDictionary> site =
        kind == BriefingRecordKind::Site ? record : BaseDictionary::dictionaryForKey(record, "site");
    const PN<SiteBriefing> wrapped = SiteBriefing::withRecord(site);
    return wrapped ? wrapped->imageNames() : NN<BaseStringArray>(makeObject<BaseStringArray>());
}

// A missing time and one that isn't a valid stamp both give 0, so in a comparison they lose
// against a real stamp.
double BriefingLibrary::stampIn(const PN<BaseDictionary>& record, KeyRef key) {
    const double time = BaseDictionary::numberForKey(record, key, 0, BaseObject::NumberTexts::Accept);
    return isStamp(time) ? time : 0;
}

// Reading

PN<SiteBriefing> BriefingLibrary::readSite(const PN<BaseString>& id) const {
    return id ? SiteBriefing::withRecord(readRecord({BriefingRecordKind::Site, id.nonNull()})) : nullptr;
}

PN<DiveBriefing> BriefingLibrary::readBriefing(const PN<BaseString>& id) const {
    return id ? DiveBriefing::withRecord(readRecord({BriefingRecordKind::Briefing, id.nonNull()})) : nullptr;
}

// Tells apart two cases: no file yet gives an empty dictionary, while a file that can't be used
// gives null.
PN<BaseDictionary> BriefingLibrary::readCentre() const {
    const RecordKey key{BriefingRecordKind::Centre, "centre"_S};
    return BaseFile::isMissingAtPath(pathOf(key)) ? PN<BaseDictionary>(makeObject<BaseDictionary>())
                                                  : readRecord(key);
}

NN<BaseArray> BriefingLibrary::listSites() const {
    removeStaleFolders();
    std::vector<std::pair<std::string, Owned<BaseDictionary>>> sites; // by the name in lower case
    for (const auto& name :
         BaseStringArray::items(foldersIn(directory_->stringByAppendingPathComponent("sites")))) {
        // A pool for each site lets go of the objects of one record before the next is read, so
        // memory doesn't grow with whole records. The summaries are kept by the list.
        const BaseAutoreleasePool pool;
        const RecordKey key{BriefingRecordKind::Site, name};
        // A folder without its site.json isn't worth a warning: images may be there before the
        // site is saved for the first time. Just a file that exists and can't be used is reported.
        if (const PN<SiteBriefing> site = readSite(name))
            sites.emplace_back(site->name()->lowercaseString()->text(), site->summary());
        else if (!BaseFile::isMissingAtPath(pathOf(key)))
            DebugManager::log(LogLevel::Warning, "Ignoring the unreadable dive site %S", directoryOf(key));
    }
    // Sites of the same name keep the order in which they were listed.
    std::ranges::stable_sort(sites, {}, [](const auto& site) -> const std::string& { return site.first; });
    const auto list = makeObject<BaseArray>();
    for (const auto& [name, summary] : sites)
        list->addObject(summary);
    return list;
}

// Clears away what was left behind: folders whose deletion was interrupted, and folders with
// images for a site that was never saved. The lock keeps it from running in the middle of a save.
void BriefingLibrary::removeStaleFolders() const {
    const Lock lock(mutex_);
    const NN<BaseString> sites = directory_->stringByAppendingPathComponent("sites");
    // Lists hidden folders too, unlike foldersIn(), since the ones to be deleted are hidden.
    for (const auto& name : BaseStringArray::items(BaseFile::listDirectory(sites))) {
        const NN<BaseString> folder = sites->stringByAppendingPathComponent(name);
        const bool isHidden = name->text().starts_with('.');
        // ".abc.deleted" goes at once, and other hidden folders stay. "abc" without a site.json
        // goes when nothing in it has changed for more than 86400 s, so that an editor still open
        // on a new site has time to save it.
        const bool isStale =
            isHidden ? name->text().ends_with(deletedSuffix)
                     : BaseFile::isMissingAtPath(folder->stringByAppendingPathComponent("site.json")) &&
                           SiteBriefing::currentTime() - latestChangeIn(folder) > oneDay;
        if (isStale)
            BaseFile::deleteFile(folder, folderWithContents);
    }
}

NN<BaseArray> BriefingLibrary::listBriefings() const {
    std::vector<std::pair<double, Owned<BaseDictionary>>> briefings; // by date
    for (const auto& name :
         BaseStringArray::items(foldersIn(directory_->stringByAppendingPathComponent("briefings")))) {
        const BaseAutoreleasePool pool;
        if (const PN<DiveBriefing> briefing = readBriefing(name))
            briefings.emplace_back(BaseDictionary::numberForKey(briefing->record(), "date", 0),
                                   briefing->header());
        else
            DebugManager::log(LogLevel::Warning, "Ignoring the unreadable dive briefing %S", name);
    }
    // The latest date comes first. Briefings without a date count as 0 and so come after those
    // with one.
    std::ranges::stable_sort(briefings, std::greater(), [](const auto& briefing) { return briefing.first; });
    const auto list = makeObject<BaseArray>();
    for (const auto& [date, header] : briefings)
        list->addObject(header);
    return list;
}

// The set sorts the names and drops repeated ones. Sites with an empty name are in no folder,
// hence the erase.
NN<BaseStringArray> BriefingLibrary::listFolders(const NN<BaseArray>& sites) {
    std::set<std::string> folders;
    for (const auto& site : BaseArray::dictionaries(sites))
        if (const PN<BaseString> folder = asBaseString(BaseDictionary::objectForKey(site, "folder")))
            folders.emplace(folder->text());
    folders.erase("");
    const auto list = makeObject<BaseStringArray>();
    for (const std::string& folder : folders)
        list->addObject(BaseString::stringWithText(folder));
    return list;
}

// Saving

bool BriefingLibrary::writeRecord(const RecordKey& key, const NN<BaseDictionary>& record) const {
    // Writes without any check or stamp; the callers have done both, or take the record as it
    // came.
    const NN<BaseString> path = pathOf(key), folder = directoryOf(key);
    if (!BaseFile::createDirectoryAtPath(folder, true)) {
        DebugManager::log(LogLevel::Error, "Unable to create the directory %S", folder);
        return false;
    }
    // Writing atomically means that a reader, or the next start after a crash, finds either the
    // old file or the new one and no half of it.
    if (BaseFile::writeStringAtomically(path, BaseObject::toStringWithFormat(record, TextFormat::JSON)))
        return true;
    DebugManager::log(LogLevel::Error, "Unable to write %S", path);
    return false;
}

// A record that was saved again exists, so the note that it was deleted must go. The state is
// written just if there was such a note, and without a state there is nothing to do.
void BriefingLibrary::withdrawDeletion(const std::optional<SyncState>& state, const RecordKey& key) {
    if (state && BaseDictionary::objectForKey(state->deleted(), key.syncKey())) {
        state->deleted()->removeObjectForKey(key.syncKey());
        // Should this fail: a deletion whose record is there is never sent.
        static_cast<void>(state->write());
    }
}

// The steps all sites, briefings and the centre share when they are saved. The caller holds the
// lock and passes the stored version, or null if none could be read. On failure the reasons are
// added to the errors and false is returned.
bool BriefingLibrary::saveChange(const RecordKey& key, const NN<BaseDictionary>& record,
                                 const PN<BaseDictionary>& stored, const NN<BaseDictionary>& errors) {
    const std::optional<SyncState> state = readState();
    // The new stamp has to be later than the stored version and than a noted deletion, even if a
    // clock is slow or another device's was fast. At 1000 by the clock, with a deletion noted at
    // 1010 and nothing stored, it is 1011. std::fmax() ignores a NaN on one side.
    const double modified = std::fmax(std::fmax(SiteBriefing::currentTime(), deletionTimeOf(state, key) + 1),
                                      stored ? BaseDate::laterInText(std::floor(modifiedOf(stored)), 1) : 0);
    record->setObjectForKey(modified, "modified");
    // Checked after the stamp is set, so the stamp is checked as well, and before anything on the
    // disk changes.
    const NN<BaseDictionary> found = errorsOf(key.kind, record);
    if (BaseDictionary::count(found) > 0) {
        errors->addEntriesFromDictionary(found);
        return false;
    }
    // Without a stored version there are two possibilities: the record is new, or its file can't
    // be loaded right now. In the second case it must not be overwritten.
    if ((!stored && failsToRead(key)) || !writeRecord(key, record)) {
        const bool isCentre = key.kind == BriefingRecordKind::Centre;
        errors->setObjectForKey(isCentre ? "not_written"_S : "not_saved"_S,
                                isCentre ? KeyRef("centre") : KeyRef("id"));
        return false;
    }
    // These come after the writing. If that fails, the old record is still in place, and it needs
    // its images and its deletion note as they were.
    withdrawDeletion(state, key);
    removeUnreferencedImages(imagesPathOf(key), imageNamesOf(key.kind, record));
    return true;
}

// Saves a new site or a new version of one and returns its id, or null with the reasons in the
// errors. It works on a copy, so the keys set here don't appear in the caller's dictionary.
PN<BaseString> BriefingLibrary::saveSite(const NN<BaseDictionary>& given, const NN<BaseDictionary>& errors) {
    const Lock lock(mutex_);
    const NN<BaseDictionary> record = makeObject<BaseDictionary>(CopyMode::Shared, *given);
    record->setObjectsForKeys({{"format", "divesite"_S}, {"version", 1}});
    // Without an id the site is new and gets one. The caller learns it from the result.
    PN<BaseString> id = asBaseString(BaseDictionary::objectForKey(record, "id"));
    if (!id) {
        id = BaseUUID::create();
        record->setObjectForKey(id, "id");
    }
    if (!isSafeRecordId(id)) {
        errors->setObjectForKey("missing"_S, "id");
        return nullptr;
    }
    const RecordKey key{BriefingRecordKind::Site, id.nonNull()};
    const PN<BaseDictionary> stored = readRecord(key);
    // The time of creation is taken from the stored version, whatever the caller passes, so
    // editing can't move it.
    if (stored)
        record->setObjectForKey(BaseDictionary::objectForKey(stored, "created"), "created");
    else
        record->setObjectForKey(SiteBriefing::currentTime(), "created");
    return saveChange(key, record, stored, errors) ? id : nullptr;
}

// Saves changes to a briefing that exists; new ones come from newBriefing(). That is why an
// unknown id is an error here, whereas saveSite() creates the site.
PN<BaseString> BriefingLibrary::saveBriefing(const NN<BaseDictionary>& given,
                                             const NN<BaseDictionary>& errors) {
    const Lock lock(mutex_);
    const PN<DiveBriefing> briefing =
        DiveBriefing::withRecord(makeObject<BaseDictionary>(CopyMode::Shared, *given));
    const PN<DiveBriefing> stored = briefing ? readBriefing(briefing->id()) : nullptr;
    if (!stored) {
        errors->setObjectForKey("missing"_S, "id");
        return nullptr;
    }
    briefing->record()->setObjectForKey(BaseDictionary::objectForKey(stored->record(), "created"), "created");
    const RecordKey key{BriefingRecordKind::Briefing, briefing->id()};
    return saveChange(key, briefing->record(), stored->record(), errors) ? PN<BaseString>(key.id) : nullptr;
}

bool BriefingLibrary::saveCentre(const NN<BaseDictionary>& given, const NN<BaseDictionary>& errors) {
    const Lock lock(mutex_);
    // Asks readRecord() and not readCentre(): a missing file has to count as nothing stored, not
    // as an empty stored version.
    const RecordKey key{BriefingRecordKind::Centre, "centre"_S};
    return saveChange(key, makeObject<BaseDictionary>(CopyMode::Shared, *given), readRecord(key), errors);
}

// Makes a briefing with its own copy of the site and of its images, so later changes to the site
// leave it as it was. Returns null if the site can't be read, the plan lacks one of its two parts,
// the result isn't valid or the files can't be written.
PN<DiveBriefing> BriefingLibrary::newBriefing(const NN<BaseString>& siteId, double date, double utcOffset,
                                              const PN<BaseDictionary>& plan) {
    const Lock lock(mutex_);
    const PN<SiteBriefing> site = readSite(siteId);
    if (!site)
        return nullptr;
    const NN<DiveBriefing> briefing = makeObject<DiveBriefing>(site.nonNull(), date, utcOffset);
    briefing->setBriefer(asBaseString(BaseDictionary::objectForKey(readCentre(), "briefer")));
    if (plan) {
        const PN<BaseDictionary> computation =
            BaseDictionary::dictionaryForKey(plan, "computation_parameters");
        const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(plan, "dive_parameters");
        if (!computation || !dive)
            return nullptr;
        briefing->setPlan(computation, dive);
    }
    // The last check before the disk is touched; up to here a failure leaves nothing to clean up.
    if (BaseDictionary::count(briefing->validate()) > 0)
        return nullptr;

    const RecordKey key{BriefingRecordKind::Briefing, briefing->id()};
    const NN<BaseString> images = imagesPathOf({BriefingRecordKind::Site, siteId});
    // A site without an images folder has nothing to copy, which counts as success. The images go
    // first and the record last, so a briefing that can be read has its images.
    const bool hasImages =
        !BaseFile::existsAtPath(images) || BaseFile::copyDirectoryContents(images, imagesPathOf(key));
    if (!hasImages)
        DebugManager::log(LogLevel::Error, "Unable to copy the images of the dive site %S into the briefing",
                          siteId);
    if (hasImages && writeRecord(key, briefing->record()))
        return briefing;
    // Removes images that were copied before the failure. The id is new, so the folder holds
    // nothing else.
    BaseFile::deleteFile(directoryOf(key), folderWithContents);
    return nullptr;
}

// Copies the images to the folder of the new id and then saves the record there like a new site.
// If either fails, the folder is removed again, and the caller gets null without the reasons.
PN<BaseString> BriefingLibrary::duplicateSite(const NN<BaseString>& id, const PN<BaseString>& name) {
    const Lock lock(mutex_);
    const PN<SiteBriefing> site = readSite(id);
    if (!site)
        return nullptr;
    // Changes the record in memory; the original file isn't written. From here on site->id() is
    // that of the copy, while the parameter still names the original.
    site->assignNewId();
    if (name && !name->text().empty())
        site->setName(name.nonNull());
    const RecordKey copy{BriefingRecordKind::Site, site->id()};
    const NN<BaseString> images = imagesPathOf({BriefingRecordKind::Site, id});
    const bool hasImages =
        !BaseFile::existsAtPath(images) || BaseFile::copyDirectoryContents(images, imagesPathOf(copy));
    if (!hasImages)
        DebugManager::log(LogLevel::Error, "Unable to copy the images of the dive site %S", id);
    // Nothing is stored under the new id, so saveSite() sets a new time of creation. It also drops
    // copied images that the record doesn't name, which is why they have to be in place before.
    const PN<BaseString> saved = hasImages ? saveSite(site->record(), makeObject<BaseDictionary>()) : nullptr;
    if (!saved)
        BaseFile::deleteFile(directoryOf(copy), folderWithContents);
    return saved;
}

// Puts a record and its pictures in place as they came. Unlike saveChange() it sets no stamp, so
// the record keeps the time of its last change.
bool BriefingLibrary::takeRecord(const RecordKey& key, const NN<BaseDictionary>& record,
                                 IncomingPictures& pictures) {
    // The old names have to be read now, since writing replaces the record they are in. With no
    // record stored the list is empty and nothing is deleted later.
    const NN<BaseStringArray> before = imageNamesOf(key.kind, readRecord(key)),
                              after = imageNamesOf(key.kind, record);
    const PN<BaseString> folder = imagesDirectoryOf(key);
    // Pictures first, then the record that names them; old pictures go once the new record is
    // written. When a step fails, the old record still has its own.
    if (!folder || !pictures.moveInto(folder.nonNull()) || !writeRecord(key, record))
        return false;
    // An editor that is open may have added pictures that neither version names.
    for (const auto& name : BaseStringArray::items(before))
        if (!BaseArray::containsObject(after, name))
            BaseFile::deleteFile(folder->stringByAppendingPathComponent(name));
    return true;
}

// Deleting

bool BriefingLibrary::deleteRecord(const RecordKey& key) {
    const Lock lock(mutex_);
    const PN<BaseDictionary> record = readRecord(key);
    const std::optional<SyncState> state = readState();
    if (!record || !state)
        return false;
    // First the note for the other devices: after a power cut in between the site is still there, and the
    // note is not sent. The other way round it would be gone here alone.
    state->pushed()->removeObjectForKey(key.syncKey());
    // The deletion must not be older than the record, whose stamp may be ahead of the clock: at
    // 1000, a record changed at 1010 is noted as deleted at 1010. Saving it again then gives at
    // least 1011.
    state->deleted()->setObjectForKey(std::max(SiteBriefing::currentTime(), modifiedOf(record)),
                                      key.syncKey());
    // The files are removed just if the note was written.
    return state->write() && removeRecord(key);
}

// Removes the files without noting anything; deleteRecord() does that first.
bool BriefingLibrary::removeRecord(const RecordKey& key) const {
    // The centre has no folder of its own: its directory is the root, with all sites and briefings
    // in it. So just the file goes.
    if (key.kind == BriefingRecordKind::Centre)
        return BaseFile::deleteFile(pathOf(key), BaseFile::MissingIsDeleted | BaseFile::DeleteForGood);
    const NN<BaseString> folder = directoryOf(key);
    // The hidden name, such as ".abc.deleted", is in the same parent folder, so moving there is a
    // mere renaming. It takes the record out of the lists in one step, however long deleting its
    // files takes.
    const NN<BaseString> hidden = folder->stringByDeletingLastPathComponent()->stringByAppendingPathComponent(
        BaseString::stringWithFormat(".%S%s", key.id, deletedSuffix));
    // An earlier deletion of the same id may have left this folder behind, and it would be in the
    // way of the renaming.
    BaseFile::deleteFile(hidden, folderWithContents);
    if (!BaseFile::movePath(folder, hidden))
        return false;
    BaseFile::deleteFile(hidden, folderWithContents); // else the next listing does it
    return true;
}

LiteralString BriefingLibrary::getClass() const {
    return "BriefingLibrary";
}
