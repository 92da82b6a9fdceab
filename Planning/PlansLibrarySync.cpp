/*
 * Exchanges plans and deletions with a remote store. pendingChanges gathers what the store doesn't
 * know, didPush notes what has reached it, and applyRemoteChanges merges what comes from it. All
 * three hold mutex_ and start from the sync state read from disk, and they give up before touching
 * any plan if it can't be read. Changes to that state count only once it is written, which the
 * last two do at their end.
 */
#include "Core/IO/BaseFile.h"
#include "Core/Utility/DebugManager.h"
#include "Planning/PlansLibrary.h"

namespace {
double modifiedOf(const PN<BaseDictionary>& plan) {
    return BaseDictionary::doubleForKey(plan, "modified", 0);
}
} // namespace

// Sending

PN<BaseDictionary> PlansLibrary::pendingChanges(int32_t limit) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return nullptr;
    const auto plans = makeObject<BaseArray>();
    const auto deletions = makeObject<BaseArray>();
    const NN<BaseStringArray> paths =
        BaseFile::listFilesWithExtension(directory_, "diveplan"_S, BaseFile::ListFullPaths);
    for (const auto& path : BaseStringArray::items(paths)) {
        // A negative limit becomes 0 before the cast; -1 would otherwise turn into 4294967295 and
        // lift the limit. Plans left out remain pending for the next call, as didPush notes only
        // what it is given.
        if (BaseArray::count(plans) >= static_cast<uint32_t>(std::max(0, limit)))
            break;
        const PN<BaseDictionary> plan = readPlanFile(path);
        if (plan && !state->isPushed(BaseDictionary::stringForKey(plan, "id").nonNull(), modifiedOf(plan)))
            plans->addObject(plan);
    }
    for (const auto& [key, time] : BaseDictionary::entries(state->deleted())) {
        const NN<BaseString> identifier = checkedCast<BaseString>(key);
        // A crash may have come between the record of a deletion and the deletion itself.
        if (!BaseFile::isFileAtPath(pathForPlan(identifier)))
            deletions->addObject(
                BaseDictionary::dictionaryWithKeysAndValues({{"id", identifier}, {"deleted", time}}));
    }
    return BaseDictionary::dictionaryWithKeysAndValues({{"plans", plans}, {"deleted", deletions}});
}

bool PlansLibrary::didPush(const NN<BaseDictionary>& changes) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return false;
    // Notes the time of the version that was sent, not of the one now in the file. If a plan sent
    // with 1000 was changed at 1005 in the meantime, 1000 is noted and the newer version is still
    // to be sent.
    for (const auto& plan : BaseDictionary::dictionariesForKey(changes, "plans"))
        if (const PN<BaseString> identifier = BaseDictionary::stringForKey(plan, "id"))
            state->pushed()->setObjectForKey(modifiedOf(plan), identifier);
    // NaN means that there is no deletion on record for this identifier any more, so there is
    // nothing to note.
    for (const auto& identifier : namesIn(changes, "deleted", "id"))
        if (const double time = BaseDictionary::doubleForKey(state->deleted(), identifier); !std::isnan(time))
            state->notePushedDeletion(identifier, time);
    return state->write();
}

// Receiving

// A plan that can't be read at the moment must not count as absent.
SyncMerge::Stored PlansLibrary::storedVersion(const NN<BaseString>& identifier) const {
    if (const PN<BaseDictionary> plan = loadPlan(identifier))
        return SyncMerge::Version{plan, modifiedOf(plan)};
    const NN<BaseString> path = pathForPlan(identifier);
    // A file that is missing, or can be read but holds no plan, counts as no version, so a
    // received plan may take its place. Only a file that is there and can't be read gives nullopt.
    if (BaseFile::isMissingAtPath(path) || BaseFile::readContentsAtPath(path))
        return SyncMerge::Version();
    DebugManager::log(LogLevel::Error, "The dive plan %S can't be read", identifier);
    return std::nullopt;
}

PlansLibrary::Merge PlansLibrary::applyRemoteChanges(const NN<BaseDictionary>& changes) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = readState();
    if (!state)
        return {};
    SyncMerge merge(SyncRule::StoreCounts);
    // Hands the outcome on, so that the merge learns of a failure as well as the log.
    const auto logUnless = [](bool succeeds, LiteralString message, const NN<BaseString>& identifier) {
        if (!succeeds)
            DebugManager::log(LogLevel::Error, message, identifier);
        return succeeds;
    };
    for (const auto& plan : BaseDictionary::dictionariesForKey(changes, "plans")) {
        const BaseAutoreleasePool pool;
        const PN<BaseString> received = BaseDictionary::stringForKey(plan, "id");
        // Also checks the identifier, which is why it can be used for a path below. One bad plan
        // is skipped and the others are still merged.
        if (!isValidPlanRecord(plan)) {
            DebugManager::log(LogLevel::Warning, "A dive plan received by the sync is not valid: %S",
                              received);
            continue;
        }
        const NN<BaseString> identifier = received.nonNull();
        // Writing is handed over as a function, because the merge decides from both versions
        // whether the file is to be replaced.
        merge.mergeRecord(*state, identifier, modifiedOf(plan), storedVersion(identifier), [&] {
            return logUnless(writePlanFile(plan), "The dive plan %S received by the sync cannot be saved",
                             identifier);
        });
    }
    // Comes after the plans and reads the stored version afresh, so a deletion is weighed against
    // a plan that was written just above.
    for (const auto& deletion : BaseDictionary::dictionariesForKey(changes, "deleted")) {
        const BaseAutoreleasePool pool;
        const PN<BaseString> received = BaseDictionary::stringForKey(deletion, "id");
        if (!isUsableIdentifier(received))
            continue;
        const NN<BaseString> identifier = received.nonNull();
        merge.mergeDeletion(*state, identifier, BaseDictionary::doubleForKey(deletion, "deleted"),
                            storedVersion(identifier), [&] {
                                return logUnless(
                                    BaseFile::deleteFile(pathForPlan(identifier), BaseFile::DeleteForGood),
                                    "The dive plan %S deleted by the sync cannot be removed", identifier);
                            });
    }
    // Written once for all changes. If that fails the files may already have changed, so the
    // result has to report the failure.
    if (!state->write())
        merge.fail();
    return merge.result();
}
