#pragma once

#include "Core/Utility/BaseFunction.h"

#include <deque>
#include <mutex>
#include <vector>

// Work that has to run on the host's main thread. Any thread posts blocks; the host runs them by calling
// hcRunEventLoopOnce, one step at a time. docs/EventLoop.md tells who uses it.
class BaseEventLoop final : public BaseObject {
public:
    static NN<BaseEventLoop> sharedInstance();

    // Appends the block to the shared loop. It runs in the next step, after those posted before it.
    static void post(FunctionArgument<void()> block);

    // One step: runs the blocks posted so far, each in a pool of its own, then drains the host's pool. What a
    // block throws is logged; the next one runs. Meant for the host's main thread alone; does nothing while
    // another thread runs a step, so that no two blocks ever run at once.
    //
    // A block may call the host, which runs the loop while it shows a dialog. Such an inner step goes on
    // where the outer one is, so that nothing waits for the dialog's end or is overtaken. A hundred steps
    // deep it does nothing.
    void runOnce();

    // The pool that lives on the host's main thread from its start to the end of the process.
    static void setHostAutoreleasePool(BaseAutoreleasePool* pool);

private:
    using Block = Owned<BaseFunction<void()>>;

    std::recursive_mutex running_; // held by the thread that runs a step; guards the next three
    std::deque<Block> waiting_;    // of the steps that have begun
    uint64_t startedBlocks_ = 0;   // since the beginning
    unsigned openSteps_ = 0;       // one within the other

    std::mutex mutex_; // guards everything below
    std::vector<Block> queue_;
};
