#include "Core/Utility/BaseEventLoop.h"

#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/LockedPointer.h"

namespace {
constinit LazyStaticPointer<BaseEventLoop> sharedLoop([] { return makeObject<BaseEventLoop>(); });
constinit BaseAutoreleasePool* hostPool = nullptr; // only touched on the host's main thread
} // namespace

NN<BaseEventLoop> BaseEventLoop::sharedInstance() {
    return sharedLoop.get();
}

void BaseEventLoop::post(FunctionArgument<void()> block) {
    static const BaseEventLoop& loop = *sharedInstance(); // threads that post don't fight over its count
    loop.queue_->addObjectByMove(std::move(block));
}

void BaseEventLoop::runOnce() {
    queue_->removeAllObjectsCallingBlock([](const NN<BaseObject>& block) {
        runGuarded("Event loop block", [&] { static_cast<BaseFunction<void()>&> (*block)(); });
    });
    if (hostPool)
        hostPool->drain();
    flushObjectCounters();
}

void BaseEventLoop::setHostAutoreleasePool(BaseAutoreleasePool* pool) {
    hostPool = pool;
}
