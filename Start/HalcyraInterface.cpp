/*
 * Builds the one object that registers the program's targets with the manager of the headless
 * interface. The constructor does the whole work, so the first call of sharedInstance makes the
 * targets known.
 */
#include "Start/HalcyraInterface.h"

#include "Briefings/DiveBriefingsTarget.h"
#include "Core/IO/HeadlessInterface/HeadlessInterfaceAPIManager.h"
#include "Core/Utility/LockedPointer.h"
#include "DiveComputers/DiveComputerTarget.h"
#include "DiveComputers/Download/DiveComputersTarget.h"
#include "DiveLog/Exchange/DiveLogExchange.h"
#include "Model/GasBlenderTarget.h"
#include "PhotoColor/PhotoColorTarget.h"
#include "Planning/DiveDayTarget.h"
#include "Planning/PlansLibraryTarget.h"
#include "Tides/TidesTarget.h"

namespace {
// The object is made at the first get. constinit keeps the pointer itself from depending on the
// order in which static objects are initialised.
constinit LazyStaticPointer<HalcyraInterface> sharedInterface([] { return makeObject<HalcyraInterface>(); });
} // namespace

NN<HalcyraInterface> HalcyraInterface::sharedInstance() {
    return sharedInterface.get();
}

HalcyraInterface::HalcyraInterface() {
    const NN<HeadlessInterfaceAPIManager> manager = HeadlessInterfaceAPIManager::getAPIManager();
    // The target gets its collection before it is registered, so that a request cannot meet it
    // without one.
    settingsTarget_->setRootCollection(settings_);
    manager->registerTarget(settingsTarget_);
    manager->registerTarget(makeObject<DiveComputerTarget>());
    manager->registerTarget(makeObject<PlansLibraryTarget>());
    manager->registerTarget(makeObject<GasBlenderTarget>());
    manager->registerTarget(makeObject<DiveDayTarget>());
    const auto diveLog = makeObject<DiveLogTarget>();
    // The exchange operations are added to the log's target before the manager gets to know it.
    addExchangeAPIs(*diveLog);
    manager->registerTarget(diveLog);
    manager->registerTarget(makeObject<TidesTarget>());
    manager->registerTarget(makeObject<PhotoColorTarget>());
    manager->registerTarget(makeObject<DiveBriefingsTarget>());
    manager->registerTarget(makeObject<DiveComputersTarget>());
}
