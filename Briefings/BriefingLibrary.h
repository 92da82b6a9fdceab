#pragma once

#include "Briefings/DiveBriefing.h"
#include "Core/IO/HeadlessInterface/SyncMerge.h"
#include "Core/IO/HeadlessInterface/SyncedFolder.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Graphics/BaseImage.h"

class IncomingPictures;

// What the library keeps. There is one dive centre, whose identifier is "centre".
enum class BriefingRecordKind : uint8_t { Site, Briefing, Centre };
constexpr SmartEnumBase namesOf(BriefingRecordKind) {
    return "site, briefing, centre,U8";
}

// The user's dive sites, briefings and dive centre, as files: "sites/ID/site.json",
// "briefings/ID/briefing.json" and "centre.json", each with a folder of pictures. Nothing is kept in memory.
// Safe from any thread.
//
// "modified" tells devices which version is newer. A change made here gets a later one than the version that
// it was made from, also when another device's clock is ahead.
class BriefingLibrary final : public BaseObject, public SyncedFolder {
public:
    static NN<BaseString> defaultRootPath();
    explicit BriefingLibrary(const NN<BaseString>& directory)
        : SyncedFolder(directory, "dive sites", HostValues::Stay) {}

    // Reading. Null for what isn't there, is damaged or has another identifier than its folder.
    PN<SiteBriefing> readSite(const PN<BaseString>& id) const;
    PN<DiveBriefing> readBriefing(const PN<BaseString>& id) const;
    PN<BaseDictionary> readCentre() const; // empty when there is none
    // SiteBriefing::summary of each site, by name; then what is left of deleted sites goes, and pictures that
    // were added a day ago for a site that was never saved.
    NN<BaseArray> listSites() const;
    NN<BaseArray> listBriefings() const; // DiveBriefing::header of each, newest first
    // The users' own folders that the sites of such a list lie in, each once.
    static NN<BaseStringArray> listFolders(const NN<BaseArray>& sites);

    // Saving. Answers the identifier; null, with what is wrong in `errors`, when nothing was saved. Only a
    // site may be new here.
    PN<BaseString> saveSite(const NN<BaseDictionary>& record, const NN<BaseDictionary>& errors);
    PN<BaseString> saveBriefing(const NN<BaseDictionary>& record, const NN<BaseDictionary>& errors);
    bool saveCentre(const NN<BaseDictionary>& record, const NN<BaseDictionary>& errors);
    // Both come with copies of the site's pictures. The plan {"computation_parameters", "dive_parameters"}
    // may be null. Null when anything is missing or invalid.
    PN<DiveBriefing> newBriefing(const NN<BaseString>& siteId, double date, double utcOffset,
                                 const PN<BaseDictionary>& plan);
    PN<BaseString> duplicateSite(const NN<BaseString>& id, const PN<BaseString>& name);
    bool deleteSite(const NN<BaseString>& id) { return deleteRecord({BriefingRecordKind::Site, id}); }
    bool deleteBriefing(const NN<BaseString>& id) { return deleteRecord({BriefingRecordKind::Briefing, id}); }

    // Pictures (BriefingLibraryImages.cpp)
    //
    // Folders are created when they are missing; null when that fails or the identifier is unsafe. A site
    // needn't be saved yet.
    PN<BaseString> siteImagesDirectory(const PN<BaseString>& id) const;
    PN<BaseString> briefingImagesDirectory(const PN<BaseString>& id) const;
    PN<BaseString> centreImagesDirectory() const;
    // Takes a copy of a picture and answers its new name; null for what isn't a PNG or a JPEG of a usual
    // size.
    static PN<BaseString> addImage(const NN<BaseString>& folder, const NN<BaseString>& source);
    static BaseImage::Size imageSize(const NN<BaseString>& path); // empty for what is no picture

    // Dive-sites files: archives of sites with their pictures (BriefingLibraryFiles.cpp)
    //
    // The path for the host, in a new temporary folder. Null when a site is missing, or the file would be too
    // large to be imported again.
    PN<BaseString> exportSites(const NN<BaseStringArray>& ids, const PN<BaseString>& name) const;
    // {"added", "replaced", "copied", "skipped", "rejected"}: identifiers. Null when the file can't be taken
    // at all; the library is then as it was.
    PN<BaseDictionary> importSites(const NN<BaseString>& path);

    // SyncLibrary (BriefingLibrarySync.cpp)
    PN<BaseDictionary> pendingChanges(int32_t limit) const override;
    bool didPush(const NN<BaseDictionary>& changes) override;
    Merge applyRemoteChanges(const NN<BaseDictionary>& changes) override;

    // BaseObject
    LiteralString getClass() const override;

private:
    class SitesImport;

    // Names a record of any kind.
    struct RecordKey {
        NN<BaseString> syncKey() const; // "site:ID", "briefing:ID" or "centre"
        static std::optional<RecordKey> fromSyncKey(const NN<BaseString>& key);
        // None for another kind and for an identifier that is no folder's name.
        static std::optional<RecordKey> fromNames(const PN<BaseDictionary>& names);

        BriefingRecordKind kind;
        NN<BaseString> id;
    };

    NN<BaseString> directoryOf(const RecordKey& key) const;
    NN<BaseString> pathOf(const RecordKey& key) const;
    NN<BaseString> imagesPathOf(const RecordKey& key) const;
    PN<BaseString> imagesDirectoryOf(const RecordKey& key) const;

    PN<BaseDictionary> readRecord(const RecordKey& key) const;
    // Whether there is a record that can't be read at the moment: it must not count as missing.
    bool failsToRead(const RecordKey& key) const;
    static NN<BaseDictionary> errorsOf(BriefingRecordKind kind, const NN<BaseDictionary>& record);
    static NN<BaseStringArray> imageNamesOf(BriefingRecordKind kind, const PN<BaseDictionary>& record);
    // Other devices refuse a record with a time beyond these.
    static bool isStamp(double time) { return time >= 0 && time <= 1e11; }
    static double stampIn(const PN<BaseDictionary>& record, KeyRef key); // 0 for none
    static double modifiedOf(const PN<BaseDictionary>& record) { return stampIn(record, "modified"); }

    // All of these need the lock.
    bool writeRecord(const RecordKey& key, const NN<BaseDictionary>& record) const;
    // Stamps and stores a change made here. False, with the reason in `errors`, when nothing was stored.
    bool saveChange(const RecordKey& key, const NN<BaseDictionary>& record, const PN<BaseDictionary>& stored,
                    const NN<BaseDictionary>& errors);
    // Stores a valid record from elsewhere as it is, with its pictures.
    bool takeRecord(const RecordKey& key, const NN<BaseDictionary>& record, IncomingPictures& pictures);
    bool deleteRecord(const RecordKey& key);
    bool removeRecord(const RecordKey& key) const; // the files alone
    void removeStaleFolders() const;

    static double deletionTimeOf(const std::optional<SyncState>& state, const RecordKey& key) {
        return state ? state->deletionTime(key.syncKey()) : NAN;
    }
    // For a record that is back before any other device has heard of its deletion.
    static void withdrawDeletion(const std::optional<SyncState>& state, const RecordKey& key);

    // The lock is never held while a picture is decoded.
    SyncMerge::Stored storedVersion(const RecordKey& key) const;
    void mergeRecord(SyncMerge& merge, const NN<BaseDictionary>& change);
    void mergeDeletion(SyncMerge& merge, const NN<BaseDictionary>& change);
    void addPictures(const RecordKey& key, const NN<BaseDictionary>& change,
                     IncomingPictures& pictures) const;
};
