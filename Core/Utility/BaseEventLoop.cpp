/*
 * Keeps posting and running apart: posters touch only queue_ under mutex_, while a step moves
 * those blocks to waiting_ and runs them without that mutex, so a block may itself post. The
 * recursive running_ lets a block start an inner step.
 */
#include "Core/Utility/BaseEventLoop.h"

#include "Core/Utility/ExceptionGuard.h"
#include "Core/Utility/LockedPointer.h"

#include <algorithm>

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
    constexpr unsigned mostSteps = 100; // a host may run the loop in every callback, and the stack ends
    const std::unique_lock step(running_, std::try_to_lock);
    if (!step || openSteps_ == mostSteps)
        return;
    std::vector<Block> posted;
    {
        const std::lock_guard lock(mutex_);
        queue_.swap(posted);
    }
    std::ranges::move(posted, std::back_inserter(waiting_));
    ++openSteps_;
    // Counts instead of testing for empty, because inner steps take from the same deque. With 5
    // blocks and the second running, an inner step that finds one more ends at 2 + 4 = 6; the
    // outer one, due to end at 5, then stops too.
    for (const uint64_t end = startedBlocks_ + waiting_.size(); startedBlocks_ < end;) {
        BaseAutoreleasePool pool;
        const Block block = std::move(waiting_.front());
        waiting_.pop_front();
        ++startedBlocks_;
        runGuardedForHost("Event loop block", [&] { (*block)(); });
    }
    --openSteps_;
    if (hostPool)
        hostPool->drain();
    flushObjectCounters();
}

void BaseEventLoop::setHostAutoreleasePool(BaseAutoreleasePool* pool) {
    hostPool = pool;
}
