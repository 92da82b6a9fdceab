#include "Core/Utility/BaseThreadManager.h"

#include "Core/Utility/BaseThread.h"
#include "Core/Utility/LockedPointer.h"
#include "Core/Utility/WeakRefObject.h"

namespace {
constinit LazyStaticPointer<BaseThreadManager> sharedManager([] { return makeObject<BaseThreadManager>(); });

NN<BaseImmutableObject> keyFor(const BaseThread& thread) {
    return makeObject<ImmutableObjectWrapper>(&thread);
}
} // namespace

NN<BaseThreadManager> BaseThreadManager::sharedInstance() {
    return sharedManager.get();
}

void BaseThreadManager::registerThread(const BaseThread& thread) {
    threads_->setObjectForKey(thread.owner().getWeakReference(), keyFor(thread));
}

void BaseThreadManager::unregisterThread(const BaseThread& thread) {
    threads_->removeObjectForKey(keyFor(thread));
}

void BaseThreadManager::registerWorkList(const NN<BaseArray>& list) {
    workLists_->removeObjectsPassingTest([](const NN<BaseObject>& reference) {
        return !WeakRefObject::get(borrow(static_cast<WeakRefObject*>(reference.get())));
    });
    workLists_->addObject(list->getWeakReference());
}
