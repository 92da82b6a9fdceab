/*
 * Checks how indices are split among workers and what a pool with real threads owes its callers:
 * each index run once, stealing, failures, progress, nested loops, several callers and stopping.
 * Most tests build a pool of their own with a fixed number of workers, since the outcome depends
 * on that number. The functions write to variables in the test's frame, guarded by atomics, a
 * mutex or an element for each index, so the loop must have ended before that frame goes.
 */
#include "Core/Utility/ParallelFor.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <numeric>
#include <stdexcept>
#include <tuple>

using Block = ParallelFor::Block;
using Partition = ParallelFor::Partition;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

// The expected bounds are the multiples of count / workers, rounded: 10 / 4 gives 2.5, 5 and 7.5,
// hence 3, 5 and 8, and blocks of 3, 2, 3 and 2 indices.
TEST(ParallelFor, givesEachWorkerABlock) {
    EXPECT_THAT(ParallelFor::blocksFor(10, 4),
                ElementsAre(Block{0, 3}, Block{3, 5}, Block{5, 8}, Block{8, 10}));
    // With fewer indices than workers some blocks are empty, but each worker still gets one.
    EXPECT_THAT(ParallelFor::blocksFor(1, 2), ElementsAre(Block{0, 1}, Block{1, 1}));
    // The largest count there is: multiplied by a worker's number it no longer fits in 32 bits,
    // yet the last block must end exactly at it.
    EXPECT_EQ(ParallelFor::blocksFor(0xFFFFFFFF, 3).back().end, 0xFFFFFFFF);
}

// A pool without workers has to finish its loops too, and the counts include an empty loop and
// some with fewer indices than workers.
TEST(ParallelForThreads, runsEachIndexOnce) {
    for (const uint32_t workers : {0u, 1u, 4u}) {
        const auto pool = makeObject<ParallelFor>(workers);
        for (const Partition partition : {Partition::No, Partition::Yes})
            for (const uint32_t count : {0u, 1u, 2u, 5u, 3000u}) {
                // Plain ints will do, as each index has an element of its own. One left out shows
                // as 0, one run twice as 2.
                std::vector<int> runs(count);
                const auto result = pool->runRequest(
                    count, [&](unsigned i) { ++runs[i]; }, nullptr, partition);
                EXPECT_EQ(result.failures, 0u);
                EXPECT_THAT(runs, Each(1)) << workers << " workers, " << count << " indices";
            }
    }
}

// One block holds all the work: the others take their share of it.
TEST(ParallelForThreads, idleWorkersSteal) {
    // 256 indices make four blocks of 64, so the first block holds exactly the slow indices 0 to
    // 63.
    constexpr unsigned workers = 4, slowIndices = 64;
    const auto pool = makeObject<ParallelFor>(workers);
    std::mutex mutex;
    std::map<BaseThread*, int> slowRuns;
    std::ignore = pool->runRequest(
        workers * slowIndices,
        [&](unsigned i) {
            if (i >= slowIndices)
                return;
            std::this_thread::sleep_for(std::chrono::microseconds(500));
            // Locked only after the sleep; otherwise the slow indices would run one after another.
            const std::lock_guard lock(mutex);
            ++slowRuns[&BaseThread::getCurrentThread()];
        },
        nullptr, Partition::Yes);
    // Without stealing, the thread that owns the first block would be the only entry.
    EXPECT_EQ(slowRuns.size(), workers);
}

TEST(ParallelForThreads, runsBesideItsCaller) {
    // The two sides wait for each other: the caller's part for a first index, each index for the
    // end of the caller's part. Run one after the other, one side would wait in vain.
    std::atomic<bool> isBeside = false, isEnded = false;
    std::atomic<int> runs = 0;
    const auto result = ParallelFor::runBeside(
        [&] {
            isBeside = comesTrue([&] { return runs > 0; });
            isEnded = true;
        },
        3,
        [&](unsigned) {
            ++runs;
            EXPECT_TRUE(comesTrue([&] { return isEnded.load(); }));
        });
    EXPECT_TRUE(isBeside);
    EXPECT_EQ(result.failures, 0u);
    EXPECT_EQ(runs, 3);

    constexpr uint32_t many = 1'000'000'000; // nobody waits for that
    EXPECT_THROW(std::ignore = ParallelFor::runBeside([] { throw std::runtime_error("enough"); }, many,
                                                      [&](unsigned) { ++runs; }),
                 std::runtime_error);
}

// With one index only index 0 throws; with ten, 0 to 3 do and the rest return normally, hence
// min(count, 4). A ThreadCancelException from the function counts as a failure like the others as
// long as nobody stops the caller.
TEST(ParallelForThreads, countsFailures) {
    const LogCapture log(LogLevel::Error);
    const auto pool = makeObject<ParallelFor>(3);
    for (const uint32_t count : {1u, 10u}) {
        const auto result = pool->runRequest(count, [](unsigned i) {
            switch (i) {
            case 0:
                throw std::runtime_error("no memory");
            case 1:
                throw BaseException("no pixels"_S);
            case 2:
                throw 7;
            case 3:
                throw ThreadCancelException();
            }
        });
        EXPECT_EQ(result.failures, std::min(count, 4u));
    }
    EXPECT_THAT(log.text(), HasSubstr("Error: Standard exception no memory in ParallelFor at 0\n"));
    EXPECT_THAT(log.text(), HasSubstr("Error: Base exception in ParallelFor at 1\n"));
    EXPECT_THAT(log.text(), HasSubstr("Error: Exception caught from ParallelFor at 2\n"));
}

// An interval of 1000 s leaves the first report, 0, and the closing one; NaN leaves only the
// closing one. An empty loop reports once.
TEST(ParallelForThreads, reportsProgress) {
    const auto pool = makeObject<ParallelFor>(1); // of several any could be the first to report
    struct {
        uint32_t count;
        double interval;
        std::vector<unsigned> reports;
    } const cases[] = {
        {0, 0, {0}}, {1, 1000, {0, 1}}, {1, NAN, {1}}, {50, 1000, {0, 50}}, {50, NAN, {50}},
    };
    for (const auto& [count, interval, expected] : cases) {
        std::vector<unsigned> reports; // never two at once with these intervals
        const auto report = [&](unsigned done) {
            reports.push_back(done);
            // Reached only in the case {50, 1000}: a report that throws must neither count as a
            // failure nor keep the closing report from coming.
            if (done == 0 && count == 50)
                throw std::runtime_error("nobody looks");
        };
        const ParallelFor::Progress progress{report, interval};
        EXPECT_EQ(pool->runRequest(
                          count, [](unsigned) {}, &progress)
                      .failures,
                  0u);
        EXPECT_EQ(reports, expected) << count << " indices, every " << interval << " s";
    }
}

// On other threads it could wait for the very one that it runs on.
TEST(ParallelForThreads, aLoopInsideALoopRunsOnItsOwnThread) {
    // Odd indices start the inner loop on the pool that is running them, even ones on another;
    // both must stay on the current thread. 20 * 5 inner indices give 100 matches.
    const auto pool = makeObject<ParallelFor>(2), otherPool = makeObject<ParallelFor>(2);
    std::atomic<int> runs = 0;
    const auto result = pool->runRequest(20, [&](unsigned i) {
        const BaseThread* const thread = &BaseThread::getCurrentThread();
        const auto inner = (i % 2 ? pool : otherPool)->runRequest(5, [&](unsigned) {
            runs += &BaseThread::getCurrentThread() == thread;
        });
        EXPECT_EQ(inner.failures, 0u);
    });
    EXPECT_EQ(result.failures, 0u);
    EXPECT_EQ(runs, 100);
}

TEST(ParallelForThreads, servesSeveralCallers) {
    const auto pool = makeObject<ParallelFor>(3);
    std::vector<std::thread> callers;
    for (int caller = 0; caller < 4; ++caller)
        callers.emplace_back([&] {
            for (int round = 0; round < 100; ++round) {
                // Belongs to a single round, so an index that ran late or for another caller would
                // spoil the count of 20.
                std::atomic<int> runs = 0;
                std::ignore = pool->runRequest(
                    20, [&](unsigned) { ++runs; }, nullptr, round % 2 ? Partition::Yes : Partition::No);
                EXPECT_EQ(runs, 20);
            }
        });
    for (std::thread& caller : callers)
        caller.join();
}

// The function uses what lives in the caller's frame, so no index may run after the caller has left it.
TEST(ParallelForThreads, aStoppedCallerLeavesNothingBehind) {
    // A million sleeps of 1 ms take four workers over four minutes, so a normal return means that
    // the stop was missed.
    const auto pool = makeObject<ParallelFor>(4);
    for (const Partition partition : {Partition::No, Partition::Yes}) {
        std::atomic<int> running = 0, begun = 0;
        std::atomic<bool> hasLeft = false;
        BaseAutoreleasePool autoreleasePool;
        const auto caller = BaseAsyncLambda::launch([&] {
            try {
                std::ignore = pool->runRequest(
                    1000000,
                    [&](unsigned) {
                        ++running;
                        ++begun;
                        std::this_thread::sleep_for(std::chrono::milliseconds(1));
                        EXPECT_FALSE(hasLeft);
                        --running;
                    },
                    nullptr, partition);
                ADD_FAILURE();
            } catch (const ThreadCancelException&) {
                hasLeft = true;
                EXPECT_EQ(running, 0);
                throw;
            }
        });
        // Stops the caller only once the loop is well under way, with indices running.
        EXPECT_TRUE(comesTrue([&] { return begun > 10; }));
        caller->stop();
        EXPECT_TRUE(hasLeft);
        // The pool serves the next one.
        EXPECT_EQ(pool->runRequest(10, [](unsigned) {}).failures, 0u);
    }
}
