/*
 * Writes dive sites with their pictures into one archive and takes such archives into the library.
 * An export reads all its sites first, then adds each entry only after a size check that the
 * import applies too. An import unpacks into a temporary folder, checks the manifest and passes
 * each site's folder to SitesImport, which compares it with the stored site, decodes pictures
 * without the lock and stores the result under it. The sites of one import share the names in use,
 * a pixel budget and the report; noteTime reads that report, so it has to follow the last take.
 */
#include "Briefings/BriefingLibrary.h"
#include "Briefings/IncomingPictures.h"
#include "Core/IO/BaseFile.h"
#include "Core/IO/BaseUnzip.h"
#include "Core/IO/BaseZip.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "Sketch/RecordChecks.h"

#include <set>

// A dive-sites file is a zip archive with "manifest.json", and for each site "sites/ID/site.json" and its
// pictures in "sites/ID/images".

namespace {
constexpr uint64_t mebibyte = 1 << 20;
constexpr uint64_t maximumTotal = 512 * mebibyte;
constexpr unsigned maximumEntries = 20'000;
constexpr double oneDay = 86400;

// 0 for an entry that no such file has.
uint64_t maximumSizeOf(const NN<BaseString>& entryName) {
    // With an acceptable identifier and file name, "sites/a1/images/reef.jpg" has four parts and
    // may take 15 MiB, "sites/a1/site.json" 8 MiB. A folder's own entry such as "sites/a1/" ends
    // in an empty part and gets 0.
    const auto parts = BaseArray::strings(entryName->componentsSeparatedByString("/"));
    if (parts.size() == 1)
        return parts[0]->text() == "manifest.json" ? mebibyte : 0;
    if (parts[0]->text() != "sites" || !isSafeRecordId(parts[1]))
        return 0;
    if (parts.size() == 3 && parts[2]->text() == "site.json")
        return 8 * mebibyte;
    return parts.size() == 4 && parts[2]->text() == "images" && isSafeFileName(parts[3]->text())
               ? 15 * mebibyte
               : 0;
}

// The same limits for writing and reading, so that nobody gets a file that can't be imported.
class SizeCheck {
public:
    // A refused size stays in the total, so callers have to stop at the first refusal, as both do.
    // An unknown name has the limit 0, which an empty entry still meets; the import therefore
    // sorts out unknown names beforehand.
    bool accept(const NN<BaseString>& entryName, uint64_t size) {
        total_ += size;
        return size <= maximumSizeOf(entryName) && total_ <= maximumTotal && ++count_ <= maximumEntries;
    }

private:
    uint64_t total_ = 0;
    unsigned count_ = 0;
};

// A given name comes first, then the name of a single site; two sites without a given name become
// "Dive sites". The cleaned name is tested again in case nothing is left of it, or a leading dot
// would hide the file on Unix-like systems.
NN<BaseString> fileNameFor(const PN<BaseString>& name, const std::vector<Owned<SiteBriefing>>& sites) {
    NN<BaseString> chosen = "Dive sites"_S;
    if (name && !name->text().empty())
        chosen = name.nonNull();
    else if (sites.size() == 1)
        chosen = sites[0]->name();
    chosen = safeFileName(chosen);
    return chosen->text().empty() || chosen->text().starts_with('.') ? "Dive sites"_S : chosen;
}

bool extractDiveSitesFile(const NN<BaseString>& path, const NN<BaseString>& folder) {
    const NN<BaseUnzip> archive = makeObject<BaseUnzip>(path);
    if (!archive->isOpen()) {
        DebugManager::log(LogLevel::Warning, "%S is not a zip archive", path);
        return false;
    }
    SizeCheck sizes;
    unsigned count = 0;
    for (const NN<BaseUnzip::File>& entry : archive->entries()) {
        const BaseAutoreleasePool pool;
        // This count includes the entries that are ignored below and never reach SizeCheck, so an
        // archive full of foreign names stops at entry 20,001 too.
        if (++count > maximumEntries) {
            DebugManager::log(LogLevel::Warning, "The dive sites file %S has too many entries", path);
            return false;
        }
        if (maximumSizeOf(entry->name()) == 0) {
            DebugManager::log(LogLevel::Warning, "Ignoring the entry %S of the dive sites file %S",
                              entry->name(), path);
            continue;
        }
        if (!sizes.accept(entry->name(), entry->uncompressedSize())) {
            DebugManager::log(LogLevel::Warning, "The entry %S of the dive sites file %S is too large",
                              entry->name(), path);
            return false;
        }
        const NN<BaseString> target = folder->stringByAppendingPathComponent(entry->name());
        // Entries for folders are skipped above, so the parent folders have to be made here.
        if (!BaseFile::createDirectoryAtPath(target->stringByDeletingLastPathComponent(), true) ||
            !entry->extractToPath(target)) {
            DebugManager::log(LogLevel::Warning, "The entry %S of the dive sites file %S cannot be read",
                              entry->name(), path);
            return false;
        }
    }
    // Running out of entries isn't enough: the archive has to confirm that its end was reached, or
    // the whole import is refused.
    return archive->hasReachedEnd();
}

PN<BaseDictionary> readDictionary(const NN<BaseString>& folder, LiteralString name) {
    constexpr uint64_t refillSize = 1 << 16;
    return asBaseDictionary(JSONParser::parseFile(
        folder->stringByAppendingPathComponent(BaseString::stringWithLiteral(name)), refillSize));
}
} // namespace

PN<BaseString> BriefingLibrary::exportSites(const NN<BaseStringArray>& ids,
                                            const PN<BaseString>& name) const {
    std::vector<Owned<SiteBriefing>> sites;
    // One site that can't be read ends the whole export, before a temporary folder exists that
    // would need deleting.
    for (const auto& id : BaseStringArray::items(ids))
        if (const PN<SiteBriefing> site = readSite(id))
            sites.push_back(site);
        else
            return nullptr;
    const PN<BaseString> folder = sites.empty() ? nullptr : BaseFile::createPrivateTemporaryFolder();
    if (!folder)
        return nullptr;
    const NN<BaseString> path = folder->stringByAppendingPathComponent(
        BaseString::stringWithFormat("%S.divesite", fileNameFor(name, sites)));

    SizeCheck sizes;
    const NN<BaseZip> archive = makeObject<BaseZip>(path);
    const auto addRecord = [&](const NN<BaseString>& entryName, const NN<BaseDictionary>& record) {
        const NN<BaseString> text = BaseObject::toStringWithFormat(record, TextFormat::JSON);
        // The check comes first, so a refused record isn't added. What counts is the length of the
        // uncompressed JSON text, as on import.
        return sizes.accept(entryName, text->text().size()) && archive->addEntry(entryName, text);
    };
    // importSites looks only at "format"; it finds the sites by their folders, not by this list.
    bool isWritten =
        addRecord("manifest.json"_S, BaseDictionary::dictionaryWithKeysAndValues(
                                         {{"format", "divesite"_S}, {"version", 1}, {"sites", ids}}));
    for (const auto& site : sites) {
        const BaseAutoreleasePool pool;
        const NN<BaseString> siteFolder = BaseString::stringWithFormat("sites/%S", site->id());
        isWritten =
            isWritten && addRecord(siteFolder->stringByAppendingPathComponent("site.json"), site->record());
        const NN<BaseString> images = imagesPathOf({BriefingRecordKind::Site, site->id()});
        for (const auto& image : BaseStringArray::items(site->imageNames())) {
            const NN<BaseString> file = images->stringByAppendingPathComponent(image);
            const NN<BaseString> imagesFolder = siteFolder->stringByAppendingPathComponent("images");
            // A picture that the record names but that has no file is left out without failing the
            // export.
            if (isWritten && BaseFile::isFileAtPath(file))
                isWritten = sizes.accept(imagesFolder->stringByAppendingPathComponent(image),
                                         static_cast<uint64_t>(BaseFile::fileSizeAtPath(file))) &&
                            archive->addFileAtPath(file, imagesFolder);
        }
    }
    // close comes first so that it runs even after a failed entry, before the folder is deleted.
    // On success the folder stays, as the host still needs the file in it.
    if (archive->close() && isWritten)
        return BaseFile::osPath(path);
    DebugManager::log(LogLevel::Error, "Unable to write the dive sites file %S", path);
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
    return nullptr;
}

// One import. Each site succeeds or fails by itself.
class BriefingLibrary::SitesImport {
public:
    explicit SitesImport(BriefingLibrary& library) : library_(library) {
        for (const auto& site : BaseArray::dictionaries(library.listSites()))
            if (const PN<BaseString> name = BaseDictionary::stringForKey(site, "name"))
                names_.emplace(name->lowercaseString()->text());
    }

    void take(const NN<BaseString>& folder, const NN<BaseString>& folderName);
    void noteTime() const; // of the import, for all its sites at once
    NN<BaseDictionary> report() const { return report_; }

private:
    // Copied keeps both versions, the received one under a new identifier. Unreadable stands for a
    // stored site that can't be read at the moment and so must not be replaced.
    enum class Outcome : uint8_t { Added, Replaced, Copied, Skipped, Unreadable };
    Outcome compare(const NN<SiteBriefing>& site) const;
    // Stamps that nobody could have made would win over every later edit.
    static void dropImpossibleStamps(const NN<BaseDictionary>& record);
    void addPictures(const NN<SiteBriefing>& site, const NN<BaseString>& folder, IncomingPictures& pictures);
    bool store(const NN<SiteBriefing>& site, Outcome outcome, IncomingPictures& pictures);
    NN<BaseString> uniqueSiteName(const NN<BaseString>& name);
    void report(KeyRef list, const NN<BaseString>& id) {
        BaseDictionary::arrayForKey(report_, list)->addObject(id);
    }

    BriefingLibrary& library_;
    std::set<std::string, std::less<>> names_; // of all sites, in lower case
    uint64_t pixelsLeft_ = IncomingPictures::maximumPixels;
    // All five lists exist from the start, so report can add to them directly, and a list without
    // sites is empty rather than absent.
    const Owned<BaseDictionary> report_ = BaseDictionary::dictionaryWithKeysAndValues({
        {"added", makeObject<BaseArray>()},
        {"replaced", makeObject<BaseArray>()},
        {"copied", makeObject<BaseArray>()},
        {"skipped", makeObject<BaseArray>()},
        {"rejected", makeObject<BaseArray>()},
    });
};

// Only the time of the last change decides. With 100 stored, a received 200 replaces it, 100 is
// skipped even if the contents differ, and 50 becomes a copy, since the stored site is newer.
BriefingLibrary::SitesImport::Outcome
BriefingLibrary::SitesImport::compare(const NN<SiteBriefing>& site) const {
    const RecordKey key{BriefingRecordKind::Site, site->id()};
    if (const PN<BaseDictionary> stored = library_.readRecord(key)) {
        const double local = modifiedOf(stored), received = site->modified();
        return local == received ? Outcome::Skipped : local < received ? Outcome::Replaced : Outcome::Copied;
    }
    // A null record alone doesn't prove that the site is new; taking it as Added could overwrite a
    // site that is merely unreadable now.
    return library_.failsToRead(key) ? Outcome::Unreadable : Outcome::Added;
}

void BriefingLibrary::SitesImport::dropImpossibleStamps(const NN<BaseDictionary>& record) {
    for (const KeyRef key : {KeyRef("created"), KeyRef("modified")}) {
        const double time = BaseDictionary::numberForKey(record, key);
        // Written as a negation so that NaN, for which both comparisons are false, is dropped too.
        // The extra day allows for clocks that run ahead: at a current time of 1,000,000, a stamp
        // of 1,086,400 is still kept. store fills the gap with the current time.
        if (!(time >= 0 && time <= SiteBriefing::currentTime() + oneDay))
            record->removeObjectForKey(PN<BaseImmutableObject>(key.object()));
    }
}

void BriefingLibrary::SitesImport::addPictures(const NN<SiteBriefing>& site, const NN<BaseString>& folder,
                                               IncomingPictures& pictures) {
    const NN<BaseString> images = folder->stringByAppendingPathComponent("images");
    for (const auto& name : BaseStringArray::items(site->imageNames())) {
        const BaseAutoreleasePool pool;
        const NN<BaseString> file = images->stringByAppendingPathComponent(name);
        // A missing or refused picture doesn't stop its site; only a refused one is logged.
        if (BaseFile::isFileAtPath(file) &&
            !pictures.add(name, file, library_.imagesPathOf({BriefingRecordKind::Site, site->id()}),
                          &pixelsLeft_))
            DebugManager::log(LogLevel::Warning, "The image %S of the dive site %S is not taken", name,
                              site->id());
    }
}

void BriefingLibrary::SitesImport::take(const NN<BaseString>& folder, const NN<BaseString>& folderName) {
    const PN<SiteBriefing> received = SiteBriefing::withRecord(readDictionary(folder, "site.json"));
    if (!received || !received->id()->isEqual(*folderName))
        return report("rejected", folderName);
    const NN<SiteBriefing> site = received.nonNull();
    const NN<BaseDictionary> errors = site->validate();
    if (BaseDictionary::count(errors) > 0) {
        DebugManager::log(LogLevel::Warning, "The dive site %S received is not valid: %S", folderName,
                          BaseObject::toStringWithFormat(errors, TextFormat::hostJSON));
        return report("rejected", folderName);
    }
    // Has to precede compare, which would take a stamp from the far future for the newer version.
    dropImpossibleStamps(site->record());

    // A first look without the lock, to learn whether the pictures need decoding and the site a
    // new identifier.
    const Outcome expected = compare(site);
    IncomingPictures pictures;
    // Has to precede addPictures, which derives the pictures' folder from the identifier.
    if (expected == Outcome::Copied)
        site->assignNewId();
    if (expected != Outcome::Skipped)
        addPictures(site, folder, pictures);

    // Held until the site is stored, so that the second compare still holds when the files are
    // written. A copy isn't compared again: under its new identifier it would count as Added.
    const Lock lock(library_.mutex_);
    // The user may have saved or deleted the site meanwhile: then the next import decides anew.
    const Outcome outcome = expected == Outcome::Copied ? expected : compare(site);
    if (outcome == Outcome::Skipped)
        return report("skipped", folderName);
    // Where Skipped was expected no pictures were decoded, so a site that would now have to be
    // stored is rejected instead.
    if (outcome != expected || !store(site, outcome, pictures))
        return report("rejected", folderName);
    report(outcome == Outcome::Added      ? KeyRef("added")
           : outcome == Outcome::Replaced ? KeyRef("replaced")
                                          : KeyRef("copied"),
           site->id());
}

bool BriefingLibrary::SitesImport::store(const NN<SiteBriefing>& site, Outcome outcome,
                                         IncomingPictures& pictures) {
    const NN<BaseDictionary>& record = site->record();
    if (outcome == Outcome::Unreadable)
        return false;
    if (outcome == Outcome::Copied) {
        // Both versions stay in the library, so a copy of "Reef" becomes "Reef (2)" when that name
        // is taken.
        site->setName(uniqueSiteName(site->name()));
        record->setObjectsForKeys(
            {{"created", SiteBriefing::currentTime()}, {"modified", SiteBriefing::currentTime()}});
    }
    for (const KeyRef key : {KeyRef("created"), KeyRef("modified")})
        if (!BaseDictionary::objectForKey(record, key))
            record->setObjectForKey(SiteBriefing::currentTime(), key);
    // Newer than its deletion, or the other devices would delete it again.
    const RecordKey key{BriefingRecordKind::Site, site->id()};
    const std::optional<SyncState> state = library_.readState();
    const double deletionTime = deletionTimeOf(state, key);
    // Without a state the deletion time is NaN, the comparison is false and the stamp stays. With
    // a deletion at 1000.4 and a change at 900, the site gets 1001.
    if (deletionTime >= site->modified())
        site->setModified(std::floor(deletionTime) + 1);
    if (!library_.takeRecord(key, record, pictures))
        return false;
    // Only after the record is stored: if that fails, the deletion still stands.
    withdrawDeletion(state, key);
    return true;
}

void BriefingLibrary::SitesImport::noteTime() const {
    // take releases the lock after each site, so it is taken once more here, and a single write
    // covers the whole import. Copies get no time.
    const Lock lock(library_.mutex_);
    const std::optional<SyncState> state = library_.readState();
    if (!state)
        return;
    for (const KeyRef list : {KeyRef("added"), KeyRef("replaced")})
        for (const auto& id : BaseDictionary::stringsForKey(report_, list))
            state->imported()->setObjectForKey(SiteBriefing::currentTime(),
                                               RecordKey{BriefingRecordKind::Site, id}.syncKey());
    static_cast<void>(state->write()); // should this fail, the sites are there all the same
}

NN<BaseString> BriefingLibrary::SitesImport::uniqueSiteName(const NN<BaseString>& name) {
    NN<BaseString> candidate = name;
    // emplace tests and reserves a name in one step. In lower case "REEF" clashes with "reef", so
    // it becomes "REEF (2)", then "REEF (3)". Each try starts from the original name, cut so that
    // the suffix fits within longestName.
    for (unsigned number = 2; !names_.emplace(candidate->lowercaseString()->text()).second; ++number) {
        const NN<BaseString> suffix = BaseString::stringWithFormat(" (%u)", number);
        candidate = shortenedText(name, SiteBriefing::longestName - suffix->text().size())
                        ->stringByAppendingString(suffix);
    }
    return candidate;
}

PN<BaseDictionary> BriefingLibrary::importSites(const NN<BaseString>& path) {
    const PN<BaseString> created = BaseFile::createPrivateTemporaryFolder();
    if (!created)
        return nullptr;
    const NN<BaseString> folder = created.nonNull();
    // Deletes the unpacked files on every way out, including a half-finished extraction. Declared
    // after `folder`, which it refers to, it is destroyed first.
    const struct Cleanup {
        ~Cleanup() { BaseFile::deleteFile(folder, BaseFile::DeleteContents); }
        const NN<BaseString>& folder;
    } cleanup{folder};

    if (!extractDiveSitesFile(path, folder))
        return nullptr;
    const PN<BaseString> format =
        asBaseString(BaseDictionary::objectForKey(readDictionary(folder, "manifest.json"), "format"));
    if (!format || format->text() != "divesite") {
        DebugManager::log(LogLevel::Warning, "%S is not a dive sites file", path);
        return nullptr;
    }
    // Up to here no site has been stored, so null could be answered; from here on, failures of
    // single sites go into the report.
    SitesImport import(*this);
    const NN<BaseString> sites = folder->stringByAppendingPathComponent("sites");
    // What counts is the folder, whether or not the manifest lists it; one without a site.json
    // ends up as rejected.
    for (const auto& name :
         BaseStringArray::items(BaseFile::listDirectory(sites, BaseFile::ListWithoutHidden))) {
        const BaseAutoreleasePool pool;
        import.take(sites->stringByAppendingPathComponent(name), name);
    }
    import.noteTime();
    return import.report();
}
