/*
 * Steps the shared event loop by hand with runOnce() and checks what one step runs, in which
 * order, and what it survives. Blocks go in through the static post() and report into locals that
 * they capture by reference, so a test must step the loop until its blocks have run, before those
 * locals go out of scope.
 */
#include "Core/Utility/BaseEventLoop.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <numeric>
#include <stdexcept>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {
void runOnce() {
    BaseEventLoop::sharedInstance()->runOnce();
}
} // namespace

TEST(BaseEventLoop, runsWhatWasPostedBeforeTheStep) {
    std::vector<int> calls;
    BaseEventLoop::post([&] {
        calls.push_back(1);
        BaseEventLoop::post([&] { calls.push_back(3); });
    });
    // A null block is accepted and leaves no trace in the results below.
    BaseEventLoop::post(nullptr);
    BaseEventLoop::post([&] { calls.push_back(2); });
    EXPECT_TRUE(calls.empty());
    // The block that the first one posts has to wait for the next step, so 3 is still missing
    // here.
    runOnce();
    EXPECT_THAT(calls, ElementsAre(1, 2));
    runOnce();
    EXPECT_THAT(calls, ElementsAre(1, 2, 3));
    runOnce();
    EXPECT_EQ(calls.size(), 3u);
}

// A host runs the loop while it shows a dialog, and a careless one in every callback.
TEST(BaseEventLoop, aDialogHoldsNothingUp) {
    std::vector<int> calls;
    const auto call = [&](int number) { return [&, number] { calls.push_back(number); }; };
    // By the time this block runs, 1, 2 and 3 are queued. It adds 4 behind them, and its nested
    // step runs all four before 5 is recorded.
    BaseEventLoop::post([&] {
        BaseEventLoop::post(call(4));
        runOnce();
        calls.push_back(5);
    });
    for (const int number : {1, 2, 3})
        BaseEventLoop::post(call(number));
    runOnce();
    EXPECT_THAT(calls, ElementsAre(1, 2, 3, 4, 5));

    constexpr int many = 20000; // more than the stack would hold
    std::vector<int> started, all(many);
    std::iota(all.begin(), all.end(), 0);
    for (const int number : all)
        BaseEventLoop::post([&, number] {
            // Recorded before the nested step, so the vector shows the order in which blocks
            // start, not the one in which they finish.
            started.push_back(number);
            runOnce();
        });
    runOnce();
    EXPECT_EQ(started, all);
}

TEST(BaseEventLoop, aFaultyBlockStopsNoOther) {
    const LogCapture log(LogLevel::Error);
    int runs = 0;
    BaseEventLoop::post([] { throw BaseException("no setting"_S); });
    BaseEventLoop::post([] { throw std::runtime_error("no memory"); });
    BaseEventLoop::post([] { throw ThreadCancelException(); }); // of a thread that somebody else has stopped
    // An int is no std::exception, so a handler for that type alone would let it through and the
    // last block would not run.
    BaseEventLoop::post([] { throw 7; });
    BaseEventLoop::post([&] { ++runs; });
    runOnce();
    EXPECT_EQ(runs, 1);
    EXPECT_THAT(log.text(), HasSubstr("no setting"));
    EXPECT_THAT(log.text(), HasSubstr("no memory"));
}

TEST(BaseEventLoop, drainsPools) {
    std::atomic<int> deaths = 0;
    BaseAutoreleasePool hostPool;
    BaseEventLoop::setHostAutoreleasePool(&hostPool);
    BaseEventLoop::post([&] { const NN<BaseObject> dropped = makeObject<LifetimeProbe>(deaths); });
    // The probe of the previous block is dead already: pools are drained between two blocks of one
    // step, not just at its end.
    BaseEventLoop::post([&] { EXPECT_EQ(deaths, 1); });
    { const NN<BaseObject> droppedByTheHost = makeObject<LifetimeProbe>(deaths); }
    runOnce();
    EXPECT_EQ(deaths, 2);
    // The pool is a local of this test, so the loop must let go of its address before the test
    // returns.
    BaseEventLoop::setHostAutoreleasePool(nullptr);
}

TEST(BaseEventLoopThreads, runsTheBlocksOfAllThreads) {
    constexpr int posters = 4, blocks = 2000;
    std::vector<int> next(posters); // touched by this thread alone
    std::vector<std::thread> threads;
    for (int poster = 0; poster < posters; ++poster)
        threads.emplace_back([&, poster] {
            // Every block compares its own i with the counter of its poster. Blocks of one thread
            // must therefore run in the order posted, while those of different threads may
            // interleave.
            for (int i = 0; i < blocks; ++i)
                BaseEventLoop::post([&, poster, i] { EXPECT_EQ(next[poster]++, i); });
        });
    // Steps repeat until all four counters stand at 2000, since blocks may still be arriving
    // during the first ones.
    EXPECT_TRUE(comesTrue([&] {
        runOnce();
        return next == std::vector<int>(posters, blocks);
    }));
    for (std::thread& thread : threads)
        thread.join();
}
