/*
 * Takes a request as JSON, finds the target it names, lets that call one of its APIs, and answers
 * with JSON or an error text. Targets are kept under their names and have to be registered before
 * a request can reach them. The constructor registers the general ones; others join through
 * registerSharedTarget, which works on the one shared manager.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceAPIManager.h"

#include "Core/IO/HeadlessInterface/HeadlessInterfaceTargetDialog.h"
#include "Core/IO/HeadlessInterface/HeadlessInterfaceTargetUtility.h"
#include "Core/IO/HeadlessInterface/KeyboardTarget.h"
#include "Core/IO/HeadlessInterface/TokenFieldTarget.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/LockedPointer.h"
#include "Core/Utility/TextFormat.h"

namespace {
constinit LazyStaticPointer<HeadlessInterfaceAPIManager> sharedManager([] {
    return makeObject<HeadlessInterfaceAPIManager>();
});

NN<BaseString> errorText(HeadlessInterfaceStatus status) {
    return BaseString::stringWithFormat("Error %d (%s)", static_cast<int>(status), nameOf(status));
}
} // namespace

NN<HeadlessInterfaceAPIManager> HeadlessInterfaceAPIManager::getAPIManager() {
    return sharedManager.get();
}

// The targets that every host may use. Those of the dive planner join in Start/HalcyraInterface.cpp.
HeadlessInterfaceAPIManager::HeadlessInterfaceAPIManager() {
    registerTarget(makeObject<HeadlessInterfaceTargetUtility>());
    registerTarget(makeObject<KeyboardTarget>());
    registerTarget(HeadlessInterfaceTargetDialog::sharedInstance());
    registerTarget(TokenFieldTarget::sharedInstance());
}

// The first target of a name stays. A second one is logged and dropped before its APIs are
// registered.
void HeadlessInterfaceAPIManager::registerTarget(const NN<HeadlessInterfaceTarget>& target) {
    if (getTarget(target->name())) {
        DebugManager::log(LogLevel::Error, "Target %S already registered in interface", target->name());
        return;
    }
    // The APIs come first, so a target that can be found already has them.
    target->registerAPIs();
    targets_->setObjectForKey(target, target->name());
}

void HeadlessInterfaceAPIManager::registerSharedTarget(const NN<HeadlessInterfaceTarget>& target) {
    getAPIManager()->registerTarget(target);
}

PN<HeadlessInterfaceTarget> HeadlessInterfaceAPIManager::getTarget(const PN<BaseString>& name) const {
    return uncheckedCast<HeadlessInterfaceTarget>(BaseDictionary::objectForKey(targets_, name));
}

// The request is an object with "target", "api" and "parameters". One that names no registered
// target ends with TargetInvalid, before any API is looked up.
NN<BaseString> HeadlessInterfaceAPIManager::callInterface(const PN<BaseString>& request) const {
    BaseAutoreleasePool pool;
    const PN<BaseDictionary> call = asBaseDictionary(JSONParser::parseString(request, JSONParser::strict));
    const PN<HeadlessInterfaceTarget> target = getTarget(BaseDictionary::stringForKey(call, "target"));
    if (!target)
        return errorText(HeadlessInterfaceStatus::TargetInvalid);

    // The target reports failure through this variable. Any value but None turns the whole answer
    // into an error text, even if an object came back.
    auto status = HeadlessInterfaceStatus::None;
    const PN<BaseObject> answer =
        target->callAPI(BaseDictionary::stringForKey(call, "api"),
                        BaseDictionary::dictionaryForKey(call, "parameters"), status);
    if (status != HeadlessInterfaceStatus::None)
        return errorText(status);
    return toStringWithFormat(answer, TextFormat::hostJSON);
}
