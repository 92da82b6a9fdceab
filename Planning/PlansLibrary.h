#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

#include <optional>

// The saved dive plans: a JSON file each in one folder, and the record of what a remote store knows of them.
// Nothing is kept in memory, and files are replaced whole, so that a crash loses no plan. Safe from any
// thread; several libraries may use one folder.
//
// A plan is {"format": "diveplan", "id", "name", "folder", "version", "created", "modified",
// "computation_parameters", "dive_parameters"}.
class PlansLibrary {
public:
    static NN<BaseString> plansDirectory(); // where the user's plans are
    explicit PlansLibrary(const NN<BaseString>& directory) : directory_(directory) {}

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

    // Synchronising: the host sends what is pending, reports it as pushed, and hands in what others changed.
    // {"plans": whole plans up to the limit, "deleted": all deletions}
    NN<BaseDictionary> pendingChanges(int32_t limit) const;
    void didPush(const NN<BaseDictionary>& changes);
    // The newer version of a plan wins, and a deletion over older versions. Answers {"changed", "deleted",
    // "push_again"} with identifiers; null when nothing can be merged at the moment, so that the host comes
    // back with the same changes.
    PN<BaseDictionary> applyRemoteChanges(const NN<BaseDictionary>& changes);
    void resetSync();
    PN<BaseString> syncValue(const NN<BaseString>& key) const;
    void setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value);

private:
    class RemoteChanges;

    static bool isPlan(const PN<BaseDictionary>& plan);
    static bool isValidPlanRecord(const NN<BaseDictionary>& plan);      // also with readable parameters
    static PN<BaseDictionary> readPlanFile(const NN<BaseString>& path); // null when it is no plan
    NN<BaseString> pathForPlan(const NN<BaseString>& identifier) const;
    PN<BaseString> saveNewPlan(const PN<BaseString>& name, const PN<BaseString>& folder,
                               const Parameters& parameters);
    bool writePlanFile(const NN<BaseDictionary>& plan) const;

    const Owned<BaseString> directory_;
};
