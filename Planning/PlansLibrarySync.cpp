#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Planning/PlansLibrary.h"
#include "Planning/PlansSyncState.h"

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

NN<BaseDictionary> PlansLibrary::pendingChanges(int32_t limit) const {
    const Lock lock(PlansSyncState::mutex);
    auto plans = makeObject<BaseArray>();
    auto deletions = makeObject<BaseArray>();
    if (const std::optional<PlansSyncState> state = PlansSyncState::read(directory_)) {
        const NN<BaseStringArray> paths =
            BaseFile::listFilesWithExtension(directory_, "diveplan"_S, BaseFile::ListFullPaths);
        for (const auto& path : BaseStringArray::items(paths)) {
            if (BaseArray::count(plans) >= static_cast<uint32_t>(std::max(0, limit)))
                break;
            const PN<BaseDictionary> plan = readPlanFile(path);
            if (plan &&
                timeFor(state->pushed(), BaseDictionary::stringForKey(plan, "id")) != modifiedOf(plan))
                plans->addObject(plan);
        }
        for (const auto& [identifier, time] : BaseDictionary::entries(state->deleted()))
            deletions->addObject(
                BaseDictionary::dictionaryWithKeysAndValues({{"id", identifier}, {"deleted", time}}));
    }
    return BaseDictionary::dictionaryWithKeysAndValues({{"plans", plans}, {"deleted", deletions}});
}

void PlansLibrary::didPush(const NN<BaseDictionary>& changes) {
    const Lock lock(PlansSyncState::mutex);
    const std::optional<PlansSyncState> state = PlansSyncState::read(directory_);
    if (!state)
        return;
    for (const auto& plan : BaseArray::dictionaries(BaseDictionary::arrayForKey(changes, "plans")))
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
    state->write();
}

// Receiving

// Merges what other devices did, one plan after the other.
class PlansLibrary::RemoteChanges {
public:
    RemoteChanges(const PlansLibrary& library, const PlansSyncState& state)
        : library_(library), state_(state) {}

    void mergePlan(const NN<BaseDictionary>& remotePlan);
    void mergeDeletion(const NN<BaseString>& identifier, double deletionTime);
    NN<BaseDictionary> answer() const {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"changed", changed_}, {"deleted", deleted_}, {"push_again", pushAgain_}});
    }

private:
    bool isPushed(const NN<BaseString>& identifier, double modified) const {
        return timeFor(state_.pushed(), identifier) == modified;
    }
    void take(const NN<BaseDictionary>& remotePlan, const NN<BaseString>& identifier);

    const PlansLibrary& library_;
    const PlansSyncState& state_;
    const Owned<BaseArray> changed_ = makeObject<BaseArray>();
    const Owned<BaseArray> deleted_ = makeObject<BaseArray>();
    const Owned<BaseArray> pushAgain_ = makeObject<BaseArray>();
};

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
            return;
        }
        deleted_->addObject(identifier);
    }
    state_.pushed()->removeObjectForKey(identifier);
    state_.deleted()->removeObjectForKey(identifier);
    state_.deletedPushed()->setObjectForKey(
        std::max(deletionTime, BaseDictionary::doubleForKey(state_.deletedPushed(), identifier, 0)),
        identifier);
}

PN<BaseDictionary> PlansLibrary::applyRemoteChanges(const NN<BaseDictionary>& changes) {
    const Lock lock(PlansSyncState::mutex);
    const std::optional<PlansSyncState> state = PlansSyncState::read(directory_);
    if (!state)
        return nullptr;
    RemoteChanges merge(*this, *state);
    for (const auto& plan : BaseArray::dictionaries(BaseDictionary::arrayForKey(changes, "plans"))) {
        BaseAutoreleasePool pool;
        merge.mergePlan(plan);
    }
    for (const auto& deletion : BaseArray::dictionaries(BaseDictionary::arrayForKey(changes, "deleted"))) {
        BaseAutoreleasePool pool;
        if (const PN<BaseString> identifier = BaseDictionary::stringForKey(deletion, "id"))
            merge.mergeDeletion(identifier.nonNull(), BaseDictionary::doubleForKey(deletion, "deleted", 0));
    }
    state->write();
    return merge.answer();
}

// The host's values

void PlansLibrary::resetSync() {
    const Lock lock(PlansSyncState::mutex);
    PlansSyncState::empty(directory_).write();
}

PN<BaseString> PlansLibrary::syncValue(const NN<BaseString>& key) const {
    const Lock lock(PlansSyncState::mutex);
    const std::optional<PlansSyncState> state = PlansSyncState::read(directory_);
    return state ? BaseDictionary::stringForKey(state->values(), key) : nullptr;
}

void PlansLibrary::setSyncValue(const NN<BaseString>& key, const PN<BaseString>& value) {
    const Lock lock(PlansSyncState::mutex);
    const std::optional<PlansSyncState> state = PlansSyncState::read(directory_);
    if (!state)
        return;
    state->values()->setObjectForKey(value, key);
    state->write();
}
