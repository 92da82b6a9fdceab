#include "DiveLog/Exchange/DiveLogArchive.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/BaseUnzip.h"
#include "Core/IO/BaseZip.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/Exchange/ExportText.h"

#include <map>
#include <string>

namespace {
// The files of photos and thumbnails: their places in the log, by their names in the archive.
class PhotoFiles {
public:
    explicit PhotoFiles(const DiveLogDatabase& log)
        : photos_(log.photosDirectory()), thumbnails_(log.thumbnailsDirectory()) {}

    void addPhotosOf(const NN<BaseDictionary>& dive) {
        for (const Owned<BaseDictionary>& photo : dictionaryElementsForKey(dive, "photos")) {
            const PN<BaseString> file = BaseDictionary::stringForKey(photo, "file");
            if (!DiveLogDatabase::isValidPhotoFileName(file))
                continue;
            const NN<BaseString> thumbnail = BaseString::stringWithFormat("%S.jpg", file);
            places_["photos/" + std::string(file->text())] = photos_->stringByAppendingPathComponent(file);
            places_["thumbnails/" + std::string(thumbnail->text())] =
                thumbnails_->stringByAppendingPathComponent(thumbnail);
        }
    }
    const std::map<std::string, Owned<BaseString>, std::less<>>& places() const { return places_; }

private:
    const Owned<BaseString> photos_, thumbnails_;
    std::map<std::string, Owned<BaseString>, std::less<>> places_;
};

bool writeManifest(DiveSource dives, PhotoFiles& photos, WritePiece write) {
    bool isWritten = write("{\"dives\":[");
    const char* separator = "";
    dives([&](const NN<BaseDictionary>& dive) {
        const BaseAutoreleasePool pool;
        isWritten = isWritten && write(separator) &&
                    write(BaseObject::toStringWithFormat(dive, TextFormat::storedJSON));
        separator = ",";
        photos.addPhotosOf(dive);
    });
    return isWritten && write("],\"format\":\"divelog\",\"version\":1}");
}

// Straight to their places, and only what the log doesn't have.
void extractPhotos(const NN<BaseUnzip>& archive, const PhotoFiles& photos, ImportedDives& result) {
    for (const NN<BaseUnzip::File>& entry : archive->entries()) {
        const BaseAutoreleasePool pool;
        const auto place = photos.places().find(entry->name()->text());
        if (place != photos.places().end() && BaseFile::isMissingAtPath(place->second) &&
            entry->extractToPath(place->second) && entry->name()->hasPrefix("photos/"))
            result.photoFiles->addObject(place->second->lastPathComponent());
    }
}
} // namespace

bool exportDiveLogArchive(DiveSource dives, const NN<DiveLogDatabase>& log, const NN<BaseString>& path) {
    const auto archive = makeObject<BaseZip>(path);
    PhotoFiles photos(*log);
    bool isComplete = archive->addEntry(
        "log.json"_S, [&](BaseZip::Write write) { return writeManifest(dives, photos, write); });
    for (const auto& [name, place] : photos.places())
        if (BaseFile::isFileAtPath(place))
            isComplete &= archive->addFileAtPath(
                place, BaseString::stringWithText(name)->stringByDeletingLastPathComponent());
    // A full disk may show only now.
    if (archive->close() && isComplete)
        return true;
    DebugManager::log(LogLevel::Warning, "The dive log archive %S cannot be written", path);
    return false;
}

std::optional<ImportedDives> importDiveLogArchive(const NN<BaseString>& path,
                                                  const NN<DiveLogDatabase>& log) {
    const NN<BaseUnzip> archive = makeObject<BaseUnzip>(path);
    if (!archive->isOpen()) {
        DebugManager::log(LogLevel::Warning, "The dive log archive %S cannot be unzipped", path);
        return std::nullopt;
    }
    const PN<BaseDictionary> manifest =
        asBaseDictionary(JSONParser::parseBuffer(archive->bufferForEntry("log.json"_S)));
    if (TextView(BaseDictionary::stringForKey(manifest, "format")) != TextView("divelog")) {
        DebugManager::log(LogLevel::Warning, "The archive %S has no dive log", path);
        return std::nullopt;
    }
    const PN<BaseArray> dives = BaseDictionary::arrayForKey(manifest, "dives");
    ImportedDives result;
    result.dives = BaseArray::dictionaries(dives);
    result.unusableCount = BaseArray::count(dives) - static_cast<uint32_t>(result.dives.size());
    result.photoFiles = makeObject<BaseStringArray>();
    PhotoFiles photos(*log);
    for (const Owned<BaseDictionary>& dive : result.dives)
        photos.addPhotosOf(dive);
    extractPhotos(archive, photos, result);
    return result;
}
