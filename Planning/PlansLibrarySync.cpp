#include "Core/IO/BaseFile.h"
#include "Core/IO/FileNames.h"
#include "Core/IO/HeadlessInterface/SyncState.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Planning/PlansLibrary.h"

namespace {
using Lock = std::scoped_lock<std::recursive_mutex>;

// NaN when there is none.
double timeFor(const NN<BaseDictionary>& times, const PN<BaseString>& identifier) {
    return BaseDictionary::doubleForKey(times, identifier);
}

double modifiedOf(const PN<BaseDictionary>& plan) {
    return BaseDictionary::doubleForKey(plan, "modified", 0);
}
} // namespace

// Sending

PN<BaseDictionary> PlansLibrary::pendingChanges(int32_t limit) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = SyncState::read(directory_, "plans");
    if (!state)
        return nullptr;
    const auto plans = makeObject<BaseArray>();
    const auto deletions = makeObject<BaseArray>();
    const NN<BaseStringArray> paths =
        BaseFile::listFilesWithExtension(directory_, "diveplan"_S, BaseFile::ListFullPaths);
    for (const auto& path : BaseStringArray::items(paths)) {
        if (BaseArray::count(plans) >= static_cast<uint32_t>(std::max(0, limit)))
            break;
        const PN<BaseDictionary> plan = readPlanFile(path);
        if (plan && timeFor(state->pushed(), BaseDictionary::stringForKey(plan, "id")) != modifiedOf(plan))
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
    const std::optional<SyncState> state = SyncState::read(directory_, "plans");
    if (!state)
        return false;
    for (const auto& plan : BaseDictionary::dictionariesForKey(changes, "plans"))
        if (const PN<BaseString> identifier = BaseDictionary::stringForKey(plan, "id"))
            state->pushed()->setObjectForKey(modifiedOf(plan), identifier);
    for (const auto& item : BaseArray::items(BaseDictionary::arrayForKey(changes, "deleted"))) {
        const PN<BaseString> identifier = asBaseString(item);
        const double time = timeFor(state->deleted(), identifier);
        if (std::isnan(time))
            continue;
        state->deletedPushed()->setObjectForKey(time, identifier);
        state->deleted()->removeObjectForKey(identifier);
    }
    return state->write();
}

// Receiving

// Merges what other devices did, one plan after the other.
class PlansLibrary::RemoteChanges {
public:
    RemoteChanges(PlansLibrary& library, const SyncState& state) : library_(library), state_(state) {}

    void mergePlan(const NN<BaseDictionary>& remotePlan);
    void mergeDeletion(const NN<BaseString>& identifier, double deletionTime);
    bool hasFailed() const { return hasFailed_; }
    bool hasChanged() const { return BaseArray::count(changed_) || BaseArray::count(deleted_); }
    NN<BaseDictionary> answer() const {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"changed", changed_}, {"deleted", deleted_}, {"push_again", pushAgain_}});
    }

private:
    bool isPushed(const NN<BaseString>& identifier, double modified) const {
        return timeFor(state_.pushed(), identifier) == modified;
    }
    void take(const NN<BaseDictionary>& remotePlan, const NN<BaseString>& identifier);
    // Whether there is a plan that can't be read at the moment. It must not count as absent: the host hands
    // in the same change again.
    bool failsToRead(const NN<BaseString>& identifier);

    PlansLibrary& library_;
    const SyncState& state_;
    const Owned<BaseArray> changed_ = makeObject<BaseArray>();
    const Owned<BaseArray> deleted_ = makeObject<BaseArray>();
    const Owned<BaseArray> pushAgain_ = makeObject<BaseArray>();
    bool hasFailed_ = false; // something that the host must hand in again
};

bool PlansLibrary::RemoteChanges::failsToRead(const NN<BaseString>& identifier) {
    const NN<BaseString> path = library_.pathForPlan(identifier);
    if (BaseFile::isMissingAtPath(path) || BaseFile::readContentsAtPath(path))
        return false;
    DebugManager::log(LogLevel::Error, "The dive plan %S can't be read", identifier);
    return hasFailed_ = true;
}

void PlansLibrary::RemoteChanges::mergePlan(const NN<BaseDictionary>& remotePlan) {
    const PN<BaseString> receivedIdentifier = BaseDictionary::stringForKey(remotePlan, "id");
    if (!isValidPlanRecord(remotePlan)) {
        DebugManager::log(LogLevel::Warning, "A dive plan received by the sync is not valid: %S",
                          receivedIdentifier);
        return;
    }
    const NN<BaseString> identifier = receivedIdentifier.nonNull();
    const double remoteTime = modifiedOf(remotePlan);
    if (const PN<BaseDictionary> localPlan = library_.loadPlan(identifier)) {
        const double localTime = modifiedOf(localPlan);
        if (localTime == remoteTime)
            state_.pushed()->setObjectForKey(remoteTime, identifier);
        else if (localTime > remoteTime && !isPushed(identifier, localTime))
            pushAgain_->addObject(identifier);
        else
            take(remotePlan, identifier);
        return;
    }
    if (failsToRead(identifier))
        return;
    double deletionTime = timeFor(state_.deleted(), identifier);
    if (std::isnan(deletionTime))
        deletionTime = timeFor(state_.deletedPushed(), identifier);
    if (deletionTime >= remoteTime)
        return;
    state_.deleted()->removeObjectForKey(identifier);
    state_.deletedPushed()->removeObjectForKey(identifier);
    take(remotePlan, identifier);
}

void PlansLibrary::RemoteChanges::take(const NN<BaseDictionary>& remotePlan,
                                       const NN<BaseString>& identifier) {
    if (!library_.writePlanFile(remotePlan)) {
        DebugManager::log(LogLevel::Error, "The dive plan %S received by the sync cannot be saved",
                          identifier);
        hasFailed_ = true;
        return;
    }
    state_.pushed()->setObjectForKey(modifiedOf(remotePlan), identifier);
    changed_->addObject(identifier);
}

void PlansLibrary::RemoteChanges::mergeDeletion(const NN<BaseString>& identifier, double deletionTime) {
    if (const PN<BaseDictionary> localPlan = library_.loadPlan(identifier)) {
        const double localTime = modifiedOf(localPlan);
        if (localTime > deletionTime && !isPushed(identifier, localTime)) { // changed here since
            pushAgain_->addObject(identifier);
            return;
        }
        if (!BaseFile::deleteFile(library_.pathForPlan(identifier))) {
            DebugManager::log(LogLevel::Error, "The dive plan %S deleted by the sync cannot be removed",
                              identifier);
            hasFailed_ = true;
            return;
        }
        deleted_->addObject(identifier);
    } else if (isSafeFileName(identifier->text()) && failsToRead(identifier)) {
        return;
    }
    state_.pushed()->removeObjectForKey(identifier);
    state_.deleted()->removeObjectForKey(identifier);
    state_.deletedPushed()->setObjectForKey(
        std::max(deletionTime, BaseDictionary::doubleForKey(state_.deletedPushed(), identifier, 0)),
        identifier);
}

PlansLibrary::Merge PlansLibrary::applyRemoteChanges(const NN<BaseDictionary>& changes) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = SyncState::read(directory_, "plans");
    if (!state)
        return {};
    RemoteChanges merge(*this, *state);
    for (const auto& plan : BaseDictionary::dictionariesForKey(changes, "plans")) {
        BaseAutoreleasePool pool;
        merge.mergePlan(plan);
    }
    for (const auto& deletion : BaseDictionary::dictionariesForKey(changes, "deleted")) {
        BaseAutoreleasePool pool;
        if (const PN<BaseString> identifier = BaseDictionary::stringForKey(deletion, "id"))
            merge.mergeDeletion(identifier.nonNull(), BaseDictionary::doubleForKey(deletion, "deleted", 0));
    }
    const bool isStored = state->write() && !merge.hasFailed();
    return {isStored ? PN<BaseDictionary>(merge.answer()) : nullptr, merge.hasChanged()};
}

// The host's values

bool PlansLibrary::resetSync() {
    const Lock lock(mutex_);
    return SyncState::empty(directory_, "plans").write();
}

std::optional<PN<BaseString>> PlansLibrary::syncValue(const NN<BaseString>& key) const {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = SyncState::read(directory_, "plans");
    return state ? std::optional(BaseDictionary::stringForKey(state->values(), key)) : std::nullopt;
}

bool PlansLibrary::setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) {
    const Lock lock(mutex_);
    const std::optional<SyncState> state = SyncState::read(directory_, "plans");
    if (!state)
        return false;
    state->values()->setObjectForKey(value, key);
    return state->write();
}
