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
    static BaseEventLoop& loop = *sharedInstance(); // threads that post don't fight over its count
    if (!block)
        return;
    const std::lock_guard lock(loop.mutex_);
    loop.queue_.push_back(std::move(block));
}

void BaseEventLoop::runOnce() {
    Blocks blocks;
    {
        const std::lock_guard lock(mutex_);
        queue_.swap(blocks);
    }
    for (const auto& block : blocks) {
        BaseAutoreleasePool pool;
        runGuarded("Event loop block", [&] { (*block)(); });
    }
    blocks.clear();
    if (hostPool)
        hostPool->drain();
    flushObjectCounters();
}

void BaseEventLoop::setHostAutoreleasePool(BaseAutoreleasePool* pool) {
    hostPool = pool;
}
