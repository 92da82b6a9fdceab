// The files that belong to the dives: photos, and what dive computers delivered.

#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveLogDatabase.h"
#include "DiveLog/LogEntry.h"

#include <set>
#include <string>

namespace {
// The path comes back even when the folder can't be created. The failure then shows only where a
// file is read or written in it.
NN<BaseString> existingFolder(const NN<BaseString>& path) {
    BaseFile::createDirectoryAtPath(path, true);
    return path;
}

// Takes the whole record as it is kept, {"computer", "dive"}, so that a stored download and a new
// one can be compared in the same way.
PN<BaseString> serialOf(const PN<BaseDictionary>& download) {
    return BaseDictionary::stringForKey(BaseDictionary::dictionaryForKey(download, "computer"), "serial");
}
} // namespace

// Photos

NN<BaseString> DiveLogDatabase::photosDirectory() const {
    // The folder lies beside the database file: for a log at "a/log.db" it is "a/photos".
    return existingFolder(
        path_->stringByDeletingLastPathComponent()->stringByAppendingPathComponent("photos"));
}

// This folder lies among the photos themselves, which is why isValidPhotoFileName refuses its name
// for a photo.
NN<BaseString> DiveLogDatabase::thumbnailsDirectory() const {
    return existingFolder(photosDirectory()->stringByAppendingPathComponent("thumbnails"));
}

bool DiveLogDatabase::isValidPhotoFileName(const PN<BaseString>& name) {
    // The length is given because the last separator is a zero byte, at which a view made from the
    // literal alone would end.
    constexpr std::string_view separators("/\\\0", 3);
    // Without separators and a leading dot, a name can't lead out of the folder: "a.jpg" passes,
    // "../a.jpg" and ".." don't.
    return name && name->length() && name->text().front() != '.' && name->text() != "thumbnails" &&
           name->text().find_first_of(separators) == std::string_view::npos;
}

// Invalid names are left out without a message and repeated ones stay, so the list needn't be as
// long as that of the dive's photos.
NN<BaseStringArray> DiveLogDatabase::photoFiles(const NN<LogEntry>& entry) {
    auto files = makeObject<BaseStringArray>();
    for (const Owned<BaseDictionary>& photo : BaseArray::dictionaries(entry->photos()))
        if (const PN<BaseString> file = BaseDictionary::stringForKey(photo, "file");
            isValidPhotoFileName(file))
            files->addObject(file);
    return files;
}

bool DiveLogDatabase::forEachPhotoFile(
    FunctionRef<void(const NN<BaseString>& file, const PN<BaseString>& uuid)> use) const {
    bool isComplete = true;
    // A dive without photos answers '[]', but one whose JSON is invalid answers NULL, since the
    // CASE has no ELSE. This keeps "no photos" and "unknown" apart. Rows without a photo_count are
    // read too; only a stored 0 skips a dive.
    const bool isRead = SQLWrapper::executeQuery(
        connection_,
        "SELECT uuid, photo_count, CASE WHEN json_valid(representation) THEN "
        "coalesce(json_extract(representation, '$.photos'), '[]') END "
        "FROM dives WHERE coalesce(photo_count, 1)<>0 ORDER BY start DESC"_S,
        [&](const PN<BaseString>& uuid, int64_t count, const PN<BaseString>& text) {
            const PN<BaseArray> photos = asBaseArray(JSONParser::parseString(text));
            // Fewer photos than the column promises, such as two in the list for a photo_count of
            // 3, also make the result incomplete. Entries with an invalid file name still count
            // here.
            if (!photos || BaseArray::count(photos) < count) {
                DebugManager::log(LogLevel::Error, "The photos of the dive %S cannot be read", uuid);
                isComplete = false;
            }
            // What could be read is handed over even from an incomplete dive, so a caller that
            // deletes must look at the result first.
            for (const Owned<BaseDictionary>& photo : BaseArray::dictionaries(photos))
                if (const PN<BaseString> file = BaseDictionary::stringForKey(photo, "file");
                    isValidPhotoFileName(file))
                    use(file.nonNull(), uuid);
        });
    return isRead && isComplete;
}

void DiveLogDatabase::deletePhotoFiles(const NN<BaseStringArray>& files) const {
    std::set<std::string> unused;
    for (const auto& file : BaseStringArray::items(files))
        if (isValidPhotoFileName(file))
            unused.emplace(file->text());
    // Returns before the transaction begins, so that nobody has to wait for nothing.
    if (unused.empty())
        return;
    // Until the files are gone, no dive begins to show one.
    const SQLTransaction wait = transaction("DeletePhotos");
    // Starts from all the given names and strikes out those that a dive shows: of "a" and "b",
    // with "b" in some dive, only "a" goes. If a single dive can't be read, nothing is deleted,
    // because that dive might show one of them.
    if (!forEachPhotoFile([&](const NN<BaseString>& file, const PN<BaseString>&) {
            unused.erase(std::string(file->text()));
        }))
        return;
    // The thumbnail has the full name of the photo with ".jpg" added, so that "a.png" has
    // "a.png.jpg".
    for (const std::string& file : unused) {
        const NN<BaseString> name = BaseString::stringWithText(file);
        BaseFile::deleteFile(photosDirectory()->stringByAppendingPathComponent(name));
        BaseFile::deleteFile(thumbnailsDirectory()->stringByAppendingPathComponent(
            BaseString::stringWithFormat("%S.jpg", name)));
    }
}

// Opens no transaction itself. After the first failure the other files are skipped while earlier
// marks remain, so the caller has to roll back on false. A file that is retired again gets a new
// time, and its wait starts over.
bool DiveLogDatabase::retirePhotoFiles(const NN<BaseStringArray>& files) const {
    bool succeeds = true;
    for (const auto& file : BaseStringArray::items(files))
        succeeds = succeeds && SQLWrapper::executeQuery(connection_,
                                                        "INSERT OR REPLACE INTO retired_photos VALUES(?,?)"_S,
                                                        file, LogEntry::currentTime());
    return succeeds;
}

void DiveLogDatabase::removeRetiredPhotoFiles() const {
    SQLTransaction change(connection_, "RemovePhotos"); // keeps others from writing only if there are some
    PN<BaseStringArray> files;
    // A mark is due after 90 days (7,776,000 s), or at once when nothing points to
    // synchronisation: sync_meta and photo_uploads are empty and no tombstone has been pushed.
    bool succeeds = SQLWrapper::executeQuery(
        connection_,
        "SELECT file FROM retired_photos WHERE retired<? OR NOT EXISTS (SELECT 1 FROM sync_meta UNION ALL "
        "SELECT 1 FROM photo_uploads UNION ALL SELECT 1 FROM tombstones WHERE pushed IS NOT NULL)"_S,
        LogEntry::currentTime() - deletionLifetime, &files);
    // The marks go first. If one can't be deleted, the rollback restores the others and no file
    // has been touched.
    for (const auto& file : BaseStringArray::items(files))
        succeeds = succeeds &&
                   SQLWrapper::executeQuery(connection_, "DELETE FROM retired_photos WHERE file=?"_S, file);
    if (!succeeds)
        return change.rollback();
    // Runs before the commit: if the process ends in between, SQLite restores the marks and a
    // later removal tries again. A file that some dive shows again is kept, though its mark goes.
    deletePhotoFiles(files.nonNull());
    change.commit();
}

// Downloads of dive computers

// Fingerprints are Base64 texts.
PN<BaseString> DiveLogDatabase::computerDownloadPath(const PN<BaseString>& fingerprint) const {
    if (!fingerprint || !fingerprint->length())
        return nullptr;
    // "/" would separate folders, and the padding "=" carries nothing: "ab+/cQ==" becomes
    // "ab-_cQ.json". Changing this mapping would make the downloads already kept impossible to
    // find.
    const NN<BaseString> name =
        BaseString::stringWithFormat("%S.json", fingerprint->stringByReplacingOccurrencesOfString("/", "_")
                                                    ->stringByReplacingOccurrencesOfString("+", "-")
                                                    ->stringByReplacingOccurrencesOfString("=", ""));
    // A fingerprint that isn't Base64 can still give an unfit name. Without a path, nothing is
    // kept or deleted for it.
    if (!isSafeFileName(name->text()))
        return nullptr;
    return path_->stringByDeletingLastPathComponent()
        ->stringByAppendingPathComponent("computer_downloads")
        ->stringByAppendingPathComponent(name);
}

bool DiveLogDatabase::keepComputerDownload(const NN<BaseDictionary>& record,
                                           const NN<BaseDictionary>& computer) const {
    const PN<BaseString> fingerprint = BaseDictionary::stringForKey(record, "fingerprint");
    const PN<BaseString> path = computerDownloadPath(fingerprint);
    if (!path)
        return false;
    const NN<BaseDictionary> download =
        BaseDictionary::dictionaryWithKeysAndValues({{"computer", computer}, {"dive", record}});
    // A fingerprint is the second in which the dive began, so that of a diver's two computers may be the
    // same.
    const PN<BaseDictionary> kept = keptComputerDownload(fingerprint);
    // Only a download with the same serial may be replaced. With another one the first stays, and
    // the caller learns by false that the new one wasn't kept.
    if (kept && !BaseObject::isEqualObjects(serialOf(kept), serialOf(download)))
        return false;
    // computerDownloadPath only composes the path, unlike photosDirectory, so the folder has to be
    // made before writing.
    existingFolder(path->stringByDeletingLastPathComponent());
    if (BaseFile::writeStringAtomically(path,
                                        BaseObject::toStringWithFormat(download, TextFormat::storedJSON)))
        return true;
    DebugManager::log(LogLevel::Error, "The downloaded dive %S cannot be kept", path);
    return false;
}

// A file that doesn't parse to a dictionary counts as none, so that keepComputerDownload can write
// over it.
PN<BaseDictionary> DiveLogDatabase::keptComputerDownload(const PN<BaseString>& fingerprint) const {
    constexpr uint64_t refillSize = 65536;
    return asBaseDictionary(JSONParser::parseFile(computerDownloadPath(fingerprint), refillSize));
}

void DiveLogDatabase::removeComputerDownload(const PN<BaseString>& fingerprint) const {
    const PN<BaseString> path = computerDownloadPath(fingerprint);
    int64_t id = 0;
    // Only NoRow proves that no dive has the fingerprint. A failed query is another answer and
    // must leave the file alone.
    if (path && SQLWrapper::lookUp(connection_, "SELECT id FROM dives WHERE fingerprint=? LIMIT 1"_S,
                                   fingerprint, &id) == SQLWrapper::Answer::NoRow)
        BaseFile::deleteFile(path);
}
