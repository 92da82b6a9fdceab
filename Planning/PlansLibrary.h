#pragma once

#include "Core/IO/HeadlessInterface/SyncMerge.h"
#include "Core/IO/HeadlessInterface/SyncedFolder.h"

// The saved dive plans: a JSON file each in one folder, and the record of what a remote store knows of them.
// Nothing is kept in memory, and files are replaced whole, so that a crash loses no plan. Safe from any
// thread; each folder belongs to one library.
//
// A plan is {"format": "diveplan", "id", "name", "folder", "version", "created", "modified",
// "computation_parameters", "dive_parameters"}.
class PlansLibrary final : public SyncedFolder {
public:
    static NN<BaseString> plansDirectory(); // where the user's plans are
    explicit PlansLibrary(const NN<BaseString>& directory)
        : SyncedFolder(directory, "plans", HostValues::AreReset) {}

    // What lists of plans show, the newest first.
    NN<BaseArray> scanPlanFiles() const;
    static NN<BaseStringArray> folders(const NN<BaseArray>& summaries);
    static NN<BaseDictionary> folderCounts(const NN<BaseArray>& summaries);

    // A plan's two parameter objects, as the host holds them.
    struct Parameters {
        PN<BaseDictionary> computation;
        PN<BaseDictionary> dive;
    };
    // Null or false: there is no such plan, something is missing or can't be read, or the file can't be
    // written.
    PN<BaseDictionary> loadPlan(const PN<BaseString>& identifier) const;
    // Without an identifier a new plan; else the stored one is replaced. Answers its identifier.
    PN<BaseString> savePlan(const PN<BaseString>& identifier, const PN<BaseString>& name,
                            const PN<BaseString>& folder, const Parameters& parameters);
    // Null leaves the name or the folder as it is; an empty folder takes the plan out of its folder.
    bool renamePlan(const PN<BaseString>& identifier, const PN<BaseString>& name,
                    const PN<BaseString>& folder);
    PN<BaseString> duplicatePlan(const PN<BaseString>& identifier, const PN<BaseString>& name);
    bool deletePlan(const PN<BaseString>& identifier);
    // Whether the parameters differ from the stored ones; null when they can't be compared.
    std::optional<bool> isModified(const PN<BaseString>& identifier, const Parameters& parameters) const;

    // Files for others, in the temporary folder. Answer the path.
    PN<BaseString> exportPlan(const PN<BaseString>& identifier) const;
    static PN<BaseString> exportCurrentPlan(const PN<BaseString>& name, const Parameters& parameters);
    PN<BaseString> importPlan(const NN<BaseString>& path);

    // SyncLibrary: {"plans": whole plans up to the limit, "deleted": all deletions}. A change that the store
    // doesn't know yet wins over older versions; else what comes from the store counts, but for deletions
    // from before the plan's last change. The answer lists the identifiers of what was "changed", "deleted"
    // and is to be "push_again".
    PN<BaseDictionary> pendingChanges(int32_t limit) const override;
    bool didPush(const NN<BaseDictionary>& changes) override;
    Merge applyRemoteChanges(const NN<BaseDictionary>& changes) override;

private:
    static bool isUsableIdentifier(const PN<BaseString>& identifier);
    static bool isPlan(const PN<BaseDictionary>& plan);
    static bool isValidPlanRecord(const NN<BaseDictionary>& plan);      // also with readable parameters
    static PN<BaseDictionary> readPlanFile(const NN<BaseString>& path); // null when it is no plan
    NN<BaseString> pathForPlan(const NN<BaseString>& identifier) const;
    PN<BaseString> saveNewPlan(const PN<BaseString>& name, const PN<BaseString>& folder,
                               const Parameters& parameters);
    bool writePlanFile(const NN<BaseDictionary>& plan) const;
    SyncMerge::Stored storedVersion(const NN<BaseString>& identifier) const;
};
