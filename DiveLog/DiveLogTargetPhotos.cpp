/*
 * Handles the requests about the photos of a dive: adding, changing and removing them, telling
 * where their files lie, and suggesting where to look for more. The three that change something
 * pass a callback to modifyEntry, which loads the dive, lets the callback edit it and its list of
 * photos, and stores both in one transaction. A callback that returns false leaves the log as it
 * was. Files are handled outside that transaction: a new one is synced before the dive names it,
 * and a removed one is deleted after the commit.
 */
#include "Core/Cryptography/BaseUUID.h"
#include "Core/IO/BaseFile.h"
#include "DiveLog/DiveLogTarget.h"
#include "DiveLog/LogEntry.h"

namespace {
using Log = NN<DiveLogDatabase>;

PN<BaseString> text(const PN<BaseDictionary>& parameters, KeyRef key) {
    return BaseDictionary::stringForKey(parameters, key);
}

// Whether the change can be made. It gets the dive and its list of photos, which is a new one.
using Change = bool(const NN<BaseDictionary>& dive, const NN<BaseArray>& photos);

// Answers the changed dive; null when there is no such dive, or the change can't be made or stored.
// `parameter` is the one that the change may have to refuse.
PN<LogEntry> modifyEntry(const Log& log, ApiHandlerContext& context, KeyRef parameter,
                         FunctionRef<Change> change) {
    // Begun before the dive is read, so that two changes of the same dive at once can't overwrite
    // each other.
    SQLTransaction transaction = log->transaction("ChangePhotos");
    const PN<LogEntry> entry = log->entryByUuid(text(context.parameters, "uuid"));
    // Taken before the change runs, since that edits the entry's dictionary in place and
    // markChanged needs the state before it.
    const PN<LogEntry> stored = entry ? LogEntry::entryWithDictionary(entry->version()) : nullptr;
    const auto photos = makeObject<BaseArray>();
    if (entry)
        photos->addObjectsFromArray(entry->photos());
    if (!entry) {
        context.rejectParameters({"uuid"});
    } else if (!change(entry->dictionary(), photos)) {
        // Returning without saving is enough to drop the edits, as they were made only in the
        // loaded entry.
        context.rejectParameters({parameter});
    } else {
        entry->dictionary()->setObjectForKey(photos, "photos");
        entry->markChanged(stored);
        // Listeners are told only after the commit, so that they find the new list when they read
        // the dive.
        if (log->saveEntry(entry.nonNull()) && transaction.commit()) {
            DiveLogTarget::notifyDidChange(BaseArray::arrayWithObjects({entry->uuid()}));
            context.answer->setObjectForKey(entry->dictionary(), "dive");
            return entry;
        }
        // No parameter is named here, because the request was valid and only storing it failed.
        context.rejectParameters();
    }
    return nullptr;
}

// Returns the first match, or notFound, also when the identifier is null.
uint32_t photoIndex(const NN<BaseArray>& photos, const PN<BaseString>& uuid) {
    for (uint32_t i = 0; uuid && i < BaseArray::count(photos); ++i)
        if (BaseObject::isEqualObjects(text(asBaseDictionary(BaseArray::objectAtIndex(photos, i)), "uuid"),
                                       uuid))
            return i;
    return BaseArray::notFound;
}

void getPhotosDirectory(const Log& log, ApiHandlerContext& context) {
    context.answer->setObjectsForKeys(
        {{"path", log->photosDirectory()}, {"thumbnails_path", log->thumbnailsDirectory()}});
}

void addPhoto(const Log& log, ApiHandlerContext& context) {
    // The twentieth photo is still accepted and the twenty-first refused, since the count is
    // compared before adding.
    constexpr uint32_t mostPhotos = 20; // of a dive
    const PN<BaseDictionary> photo = BaseDictionary::dictionaryForKey(context.parameters, "photo");
    // Checked before anything else, because the name becomes part of a path below.
    if (!DiveLogDatabase::isValidPhotoFileName(text(photo, "file")))
        return context.rejectParameters({"photo"});
    if (const PN<BaseString> uuid = text(photo, "uuid"); !uuid || !uuid->length())
        photo->setObjectForKey(BaseUUID::create(), "uuid");
    // The host wrote the file, or will do so later.
    const NN<BaseString> path = log->photosDirectory()->stringByAppendingPathComponent(text(photo, "file"));
    // A file that exists has to be on the disk before the log refers to it; otherwise a power cut
    // could leave a dive with an empty photo. A file that is missing is no error.
    if (!BaseFile::isMissingAtPath(path) && !BaseFile::syncFileAtPath(path))
        return context.rejectParameters();
    modifyEntry(log, context, "photo", [&](const NN<BaseDictionary>& dive, const NN<BaseArray>& photos) {
        // Refusing a known identifier also keeps a repeated request from adding the photo twice.
        if (BaseArray::count(photos) >= mostPhotos ||
            photoIndex(photos, text(photo, "uuid")) != BaseArray::notFound)
            return false;
        // By its former identifier the next merge would remove it again.
        if (BaseArray::containsObject(BaseDictionary::arrayForKey(dive, "removed_photos"),
                                      text(photo, "uuid")))
            photo->setObjectForKey(BaseUUID::create(), "uuid");
        // The identifier may have been replaced just above, so the host should take it from the
        // answered dive and not from its own request.
        photos->addObject(photo);
        const double latitude = BaseDictionary::numberForKey(photo, "latitude");
        const double longitude = BaseDictionary::numberForKey(photo, "longitude");
        // The first photo that has both coordinates gives the dive its entry position. A position
        // that is already there is never replaced.
        if (!BaseDictionary::dictionaryForKey(dive, "entry") && !std::isnan(latitude) &&
            !std::isnan(longitude))
            dive->setObjectForKey(BaseDictionary::dictionaryWithKeysAndValues(
                                      {{"latitude", latitude}, {"longitude", longitude}}),
                                  "entry");
        return true;
    });
}

void updatePhoto(const Log& log, ApiHandlerContext& context) {
    const PN<BaseString> caption = text(context.parameters, "caption");
    // Null when the host didn't send the key, which leaves the cover alone; a false that was sent
    // takes the mark off this photo.
    const PN<BaseObject> cover = BaseDictionary::knownObjectForKey(context.parameters, "is_cover");
    const bool isCover = BaseObject::boolValue(cover);
    modifyEntry(log, context, "photo_uuid", [&](const NN<BaseDictionary>&, const NN<BaseArray>& photos) {
        const uint32_t index = photoIndex(photos, text(context.parameters, "photo_uuid"));
        if (index == BaseArray::notFound)
            return false;
        // Clears the mark on all photos first, so that at most one is the cover. This comes after
        // the search, so an unknown photo changes nothing.
        if (isCover)
            for (const Owned<BaseDictionary>& photo : BaseArray::dictionaries(photos))
                photo->removeObjectForKey("is_cover");
        const PN<BaseDictionary> photo = asBaseDictionary(BaseArray::objectAtIndex(photos, index));
        if (caption)
            photo->setObjectForKey(caption, "caption");
        if (cover)
            photo->setObjectForKey(isCover, "is_cover");
        return true;
    });
}

void removePhoto(const Log& log, ApiHandlerContext& context) {
    // Filled by the callback but used only after modifyEntry has succeeded, so the file outlives a
    // change that couldn't be stored.
    const auto removedFiles = makeObject<BaseStringArray>();
    const auto remove = [&](const NN<BaseDictionary>& dive, const NN<BaseArray>& photos) {
        const PN<BaseString> uuid = text(context.parameters, "photo_uuid");
        const uint32_t index = photoIndex(photos, uuid);
        if (index == BaseArray::notFound)
            return false;
        removedFiles->addObject(text(asBaseDictionary(photos->removeObjectAtIndex(index)), "file"));
        // A new list, so that the first removal from a dive, which has none yet, needs no case of
        // its own.
        const auto removed = makeObject<BaseArray>();
        removed->addObjectsFromArray(BaseDictionary::arrayForKey(dive, "removed_photos"));
        // Remembers the identifier, so that a merge with another device's version doesn't bring
        // the photo back.
        removed->addObject(uuid);
        dive->setObjectForKey(removed, "removed_photos");
        return true;
    };
    if (modifyEntry(log, context, "photo_uuid", remove))
        log->deletePhotoFiles(removedFiles);
}

// Where and when the photos of a dive were taken, for a host that looks through the diver's pictures.
void getSuggestionsWindow(const Log& log, ApiHandlerContext& context) {
    constexpr double before = 1800, after = 3600; // s
    constexpr double radius = 2000;               // m
    const PN<LogEntry> entry = log->entryByUuid(text(context.parameters, "uuid"));
    if (!entry)
        return context.rejectParameters({"uuid"});
    const PN<BaseDictionary> position = BaseDictionary::dictionaryForKey(entry->dictionary(), "entry");
    // A dive that starts at 10000 and lasts 2400 s gives the window from 8200 to 16000. Without an
    // entry position there is no latitude or longitude to give, and the host has only the times to
    // go by.
    context.answer->setObjectsForKeys({
        {"from", entry->start() - before},
        {"to", entry->start() + entry->duration() + after},
        {"radius", radius},
        {"latitude", BaseDictionary::objectForKey(position, "latitude")},
        {"longitude", BaseDictionary::objectForKey(position, "longitude")},
    });
}
} // namespace

// Called by registerAPIs. It is defined here because the functions it adds are visible in this
// file only.
void DiveLogTarget::addPhotoAPIs() {
    addLogAPI("photos_directory"_S, getPhotosDirectory);
    addLogAPI("add_photo"_S, addPhoto);
    addLogAPI("update_photo"_S, updatePhoto);
    addLogAPI("remove_photo"_S, removePhoto);
    addLogAPI("photo_suggestions_window"_S, getSuggestionsWindow);
}
