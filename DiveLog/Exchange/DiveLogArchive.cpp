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
        for (const Owned<BaseDictionary>& photo : BaseDictionary::dictionariesForKey(dive, "photos")) {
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

// Reads "log.json" one dive at a time, since all of them as objects would take many times its room.
class ManifestReader {
public:
    ManifestReader(std::string_view json, PhotoFiles& photos) : json_(json), parser_(json), photos_(photos) {}

    // False when the text isn't a log to its end, or holds more dives than anybody makes.
    bool read(ImportedDives& result) {
        std::string format;
        const auto readNextDive = [&](const PN<BaseString>&) { return readDive(result); };
        const auto readEntry = [&](const PN<BaseString>& key) {
            if (key && key->text() == "dives")
                return parser_.parseMembers(readNextDive);
            Owned<BaseObject> value;
            const bool isRead = parser_.parseValue(value) != JSONValueKind::kNone;
            if (key && key->text() == "format")
                format = TextView(asBaseString(value));
            return isRead;
        };
        return parser_.parseMembers(readEntry) && format == "divelog" && parser_.isAtEnd();
    }

private:
    bool readDive(ImportedDives& result) {
        const uint64_t begin = parser_.offset();
        Owned<BaseObject> value;
        if (parser_.parseValue(value) == JSONValueKind::kNone)
            return false;
        const PN<BaseDictionary> dive = asBaseDictionary(value);
        if (!dive) {
            ++result.unusableCount;
            return true;
        }
        constexpr size_t mostDives = 250'000; // they are small, but each takes room in memory and in the log
        if (result.dives.size() == mostDives)
            return false;
        photos_.addPhotosOf(dive.nonNull());
        result.dives.push_back({BaseDictionary::numberForKey(dive, "start", 0),
                                BaseString::stringWithText(json_.substr(begin, parser_.offset() - begin))});
        return true;
    }

    const std::string_view json_;
    JSONParser::Parser parser_;
    PhotoFiles& photos_;
};

// Whether the log lacks it. A power cut can leave an empty file of a photo.
bool isMissing(const NN<BaseString>& photo) {
    return BaseFile::isMissingAtPath(photo) ||
           (BaseFile::isFileAtPath(photo) && BaseFile::fileSizeAtPath(photo) == 0);
}

// Straight to their places, and only what the log doesn't have.
void extractPhotos(const NN<BaseUnzip>& archive, const PhotoFiles& photos, ImportedDives& result) {
    for (const NN<BaseUnzip::File>& entry : archive->entries()) {
        const BaseAutoreleasePool pool;
        const auto place = photos.places().find(entry->name()->text());
        if (place == photos.places().end() || !isMissing(place->second))
            continue;
        if (!entry->extractToPath(place->second))
            result.lacksPhotos |= entry->isIntact();
        else if (entry->name()->hasPrefix("photos/"))
            result.photoFiles->addObject(place->second->lastPathComponent());
    }
}

// Whether it fills neither memory nor disk: a small archive may come from a stranger and claim to be a log.
bool hasSizeOfLog(const NN<BaseUnzip>& archive, const NN<BaseString>& path) {
    // Dives shrink to a fifteenth, those with the same plan to a sixtieth, and photos hardly, but for one of
    // a single colour.
    constexpr uint64_t greatestGrowth = 100, always = 64 << 20;
    uint64_t room = always + greatestGrowth * static_cast<uint64_t>(BaseFile::fileSizeAtPath(path));
    for (const NN<BaseUnzip::File>& entry : archive->entries()) {
        const BaseAutoreleasePool pool;
        if (entry->uncompressedSize() > room) // reading ends there
            return false;
        room -= entry->uncompressedSize();
    }
    return true;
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
    if (!archive->isOpen() || !hasSizeOfLog(archive, path)) {
        DebugManager::log(LogLevel::Warning, "The dive log archive %S cannot be unzipped", path);
        return std::nullopt;
    }
    ImportedDives result;
    PhotoFiles photos(*log);
    const PN<BaseBuffer> manifest = archive->bufferForEntry("log.json"_S);
    if (!manifest || !ManifestReader(manifest->text(), photos).read(result)) {
        DebugManager::log(LogLevel::Warning, "The archive %S has no dive log", path);
        return std::nullopt;
    }
    result.photoFiles = makeObject<BaseStringArray>();
    extractPhotos(archive, photos, result);
    return result;
}
