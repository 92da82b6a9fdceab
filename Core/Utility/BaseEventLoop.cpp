#include "Core/Utility/BaseEventLoop.h"

#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/LockedPointer.h"

namespace {
constinit LazyStaticPointer<BaseEventLoop> sharedLoop([] { return makeObject<BaseEventLoop>(); });
constinit thread_local BaseAutoreleasePool* hostPool = nullptr; // set on the host's main thread alone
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
    // Recursive, since a block may call the host, which runs the loop while it shows a dialog.
    const std::unique_lock step(running_, std::try_to_lock);
    if (!step)
        return;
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
