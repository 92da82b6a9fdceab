#include "Core/Utility/BaseThread.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <stdexcept>

using testing::HasSubstr;

namespace {
// A thread with any body.
class TestThread final : public BaseObject, public BaseThread {
public:
    explicit TestThread(FunctionArgument<void()> body, uint8_t flags = 0)
        : BaseThread(static_cast<BaseObject&>(*this), flags), body_(std::move(body)) {}
    ~TestThread() override { stop(); }

protected:
    void run() override { (*body_)(); }

private:
    const Owned<BaseFunction<void()>> body_;
};

void serveUntilStopped() {
    BaseThread& self = BaseThread::getCurrentThread();
    while (self.runLoopStep())
        self.waitUntil([] { return false; });
}
} // namespace

TEST(BaseThreadThreads, startsAndStopsAgainAndAgain) {
    BaseAutoreleasePool pool;
    const LogCapture log(LogLevel::Debug);
    const auto thread = makeObject<TestThread>(serveUntilStopped);
    EXPECT_FALSE(thread->stop());
    EXPECT_THAT(log.text(), HasSubstr("is not running"));
    for (int round = 0; round < 2; ++round) {
        EXPECT_TRUE(thread->start());
        EXPECT_EQ(thread->state(), ThreadState::Running);
        EXPECT_FALSE(thread->start());
        EXPECT_TRUE(thread->stop());
        EXPECT_EQ(thread->state(), ThreadState::Idle);
    }
    EXPECT_THAT(log.text(), HasSubstr("is already running"));
}

TEST(BaseThreadThreads, runsPostedFunctionsInOrder) {
    BaseAutoreleasePool pool;
    const LogCapture log(LogLevel::Error);
    const auto thread = makeObject<TestThread>(serveUntilStopped);
    thread->start();
    std::vector<int> calls;
    std::atomic<bool> isDone = false;
    BaseThread::performOnThread(nullptr, [&] { calls.push_back(0); });
    BaseThread::performOnThread(thread.get(), [&] { calls.push_back(1); });
    BaseThread::performOnThread(thread.get(), [] { throw std::runtime_error("a fault"); });
    BaseThread::performOnThread(thread.get(), [&] {
        EXPECT_EQ(&BaseThread::getCurrentThread(), thread.get());
        BaseThread::performOnThread(thread.get(), [&] { calls.push_back(2); }); // at once
        calls.push_back(3);
        isDone = true;
    });
    ASSERT_TRUE(comesTrue([&] { return isDone.load(); }));
    EXPECT_THAT(calls, testing::ElementsAre(1, 2, 3));
    EXPECT_THAT(log.text(), HasSubstr("a fault"));
    thread->stop();
}

TEST(BaseThreadThreads, aStopEndsEveryWait) {
    struct {
        const char* name;
        void (*wait)(BaseThread& self);
    } const cases[] = {
        {"wait", [](BaseThread& self) { self.waitUntil([] { return false; }); }},
        {"longest wait", [](BaseThread& self) { self.waitUntilWithTimeout([] { return false; }, NAN); }},
        {"sleep", [](BaseThread&) { BaseThread::sleep(1e300); }},
        {"work in steps",
         [](BaseThread&) {
             for (;;)
                 BaseThread::checkCancellation();
         }},
        {"stop on the thread itself, while another one waits for its end",
         [](BaseThread& self) {
             while (self.state() != ThreadState::Stopping)
                 std::this_thread::yield();
             EXPECT_FALSE(self.stop());
             BaseThread::sleep(100);
         }},
    };
    BaseAutoreleasePool pool;
    for (const auto& [name, wait] : cases) {
        const LogCapture log(LogLevel::Debug);
        const auto thread = makeObject<TestThread>([name = name, wait = wait] {
            wait(BaseThread::getCurrentThread());
            ADD_FAILURE() << name;
        });
        thread->start();
        EXPECT_TRUE(thread->stop()) << name;
        EXPECT_THAT(log.text(), HasSubstr("ended with a thread cancellation exception")) << name;
    }
}

TEST(BaseThreadThreads, logsWhatABodyThrows) {
    const std::pair<void (*)(), const char*> cases[] = {
        {[] { throw std::runtime_error("no disk"); }, "ended with a standard exception 'no disk'"},
        {[] { throw BaseException("no file"_S); }, "ended with a BaseException"},
        {[] { throw "no luck"; }, "ended with the exception string 'no luck'"},
        {[] { throw 7; }, "ended with an unknown exception"},
    };
    BaseAutoreleasePool pool;
    for (const auto& [body, text] : cases) {
        const LogCapture log(LogLevel::Error);
        BaseAsyncLambda::launch(body)->stop();
        EXPECT_THAT(log.text(), HasSubstr(text));
    }
}

TEST(BaseThreadThreads, aPostedFunctionStartsAnOnDemandThread) {
    constexpr int posters = 4, functions = 300;
    BaseAutoreleasePool pool;
    const auto thread = makeObject<TestThread>([] { BaseThread::getCurrentThread().runPendingFunctions(); },
                                               ThreadFlags::OnDemand);
    std::atomic<int> runs = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < posters; ++i)
        threads.emplace_back([&] {
            for (int j = 0; j < functions; ++j) {
                BaseAutoreleasePool innerPool;
                BaseThread::performOnThread(thread.get(), [&] { ++runs; });
            }
        });
    for (std::thread& poster : threads)
        poster.join();
    EXPECT_TRUE(comesTrue([&] { return runs == posters * functions; })) << runs;
    thread->stop();
}

TEST(BaseThreadThreads, pausesInTheBackground) {
    static Owned<BaseFunction<void(bool)>> setPaused;
    const auto usualHook = FoundationHooks::observeBackground;
    FoundationHooks::observeBackground = [](const NN<BaseObject>&, FunctionArgument<void(bool)> function) {
        setPaused = std::move(function);
    };
    {
        BaseAutoreleasePool pool;
        const auto thread = makeObject<TestThread>(serveUntilStopped, ThreadFlags::PausesInBackground);
        std::atomic<int> runs = 0;
        (*setPaused)(true);
        thread->start();
        BaseThread::performOnThread(thread.get(), [&] { ++runs; });
        EXPECT_FALSE(thread->waitUntilWithTimeout([&] { return runs != 0; }, 0.01));
        (*setPaused)(false);
        EXPECT_TRUE(comesTrue([&] { return runs == 1; }));
        (*setPaused)(true);
        EXPECT_TRUE(thread->stop());
    }
    (*setPaused)(false); // after the thread
    FoundationHooks::observeBackground = usualHook;
    setPaused = nullptr;
}

TEST(BaseThreadThreads, endsWhenNobodyElseHoldsIt) {
    std::atomic<int> deaths = 0;
    std::atomic<bool> isReleased = false;
    {
        BaseAutoreleasePool pool;
        const auto thread = makeObject<TestThread>([&, probe = makeObject<LifetimeProbe>(deaths)] {
            while (BaseThread::getCurrentThread().runLoopStep())
                std::this_thread::yield();
            EXPECT_TRUE(isReleased);
        });
        thread->start();
        isReleased = true;
    }
    EXPECT_TRUE(comesTrue([&] { return deaths == 1; }));
}

// Threads meet their end in every way and at every moment: stopped, asked to stop, dropped while they start,
// run a function or are at their last step.
TEST(BaseThreadThreads, endsHoweverItIsLeft) {
    constexpr int rounds = 1000;
    std::atomic<int> deaths = 0;
    for (int round = 0; round < rounds; ++round) {
        BaseAutoreleasePool pool;
        const auto thread = BaseAsyncLambda::launch([probe = makeObject<LifetimeProbe>(deaths)] {});
        BaseThread::performOnThread(thread.get(), [] {});
        if (round % 3 == 0)
            thread->stop();
        else if (round % 3 == 1)
            thread->requestStop();
    }
    EXPECT_TRUE(comesTrue([&] { return deaths == rounds; })) << deaths;
}
