#include "Core/Utility/BaseTimer.h"

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

namespace {
constexpr double delay = 0.001; // s
constexpr uint8_t number = 7;

struct Owner : BaseObject {};

uint32_t timerCount(const NN<BaseObject>& owner) {
    BaseAutoreleasePool pool;
    return BaseDictionary::count(owner->getTimers());
}

// As long as a timer needs to fire several times.
void waitForOtherTimers() {
    std::atomic<int> firings = 0;
    const auto owner = makeObject<Owner>();
    BaseTimer::schedule(
        delay, owner, [&] { ++firings; }, number);
    EXPECT_TRUE(comesTrue([&] { return firings > 3; }));
    BaseTimer::cancel(owner, number);
}

struct Scene {
    std::atomic<int> deaths = 0, calls = 0;
    std::atomic<bool> isScheduled = false;
    Owned<BaseObject> owner = makeObject<LifetimeProbe>(deaths);
};
} // namespace

TEST(BaseTimerThreads, endHoweverTheyAreDeleted) {
    struct {
        const char* name;
        void (*inFirstCall)(Scene&);
        void (*afterFirstCall)(Scene&);
    } const cases[] = {
        {"nothing", [](Scene&) {}, [](Scene&) {}},
        {"cancelled outside", [](Scene&) {}, [](Scene& scene) { BaseTimer::cancel(scene.owner, number); }},
        {"cancelled inside", [](Scene& scene) { BaseTimer::cancel(scene.owner, number); }, [](Scene&) {}},
        {"owner released outside", [](Scene&) {}, [](Scene& scene) { scene.owner = nullptr; }},
        {"owner released inside", [](Scene& scene) { scene.owner = nullptr; }, [](Scene&) {}},
    };
    for (const auto& [name, inFirstCall, afterFirstCall] : cases)
        for (const bool isOneShot : {false, true}) {
            SCOPED_TRACE(testing::Message() << name << (isOneShot ? ", one shot" : ", repeating"));
            BaseAutoreleasePool pool;
            Scene scene;
            std::atomic<bool> hasBeenCalled = false;
            BaseTimer::schedule(
                delay, scene.owner,
                [&, inFirstCall = inFirstCall] {
                    EXPECT_TRUE(comesTrue([&] { return scene.isScheduled.load(); }));
                    if (scene.calls++ == 0) {
                        inFirstCall(scene);
                        hasBeenCalled = true;
                    }
                },
                number, isOneShot ? TimerOptions::OneShot : 0);
            scene.isScheduled = true;
            ASSERT_TRUE(comesTrue([&] { return hasBeenCalled.load(); }));
            afterFirstCall(scene);
            waitForOtherTimers(); // calls that had begun may end

            const int calls = scene.calls;
            waitForOtherTimers();
            const bool firesOn = !isOneShot && std::string_view(name) == "nothing";
            EXPECT_EQ(scene.calls > calls, firesOn);
            EXPECT_EQ(scene.owner ? timerCount(scene.owner) : 0, firesOn);
            scene.owner = nullptr;
            EXPECT_TRUE(comesTrue([&] { return scene.deaths == 1; }));
        }
}

TEST(BaseTimerThreads, aFunctionMaySetItsTimerAgain) {
    BaseAutoreleasePool pool;
    const auto owner = makeObject<Owner>();
    std::atomic<int> calls = 0;
    std::function<void()> scheduleAgain = [&] {
        if (++calls < 5)
            BaseTimer::schedule(
                0, owner, [&] { scheduleAgain(); }, number, TimerOptions::OneShot);
    };
    scheduleAgain();
    EXPECT_TRUE(comesTrue([&] { return calls == 5 && timerCount(owner) == 0; }));
}

TEST(BaseTimerThreads, takesAnyDelay) {
    BaseAutoreleasePool pool;
    const std::pair<double, bool> cases[] = {
        {0, true}, {-1, true}, {NAN, true}, {0.0005, true}, {1e300, false}, {4e6, false},
    };
    for (const auto& [seconds, isAtOnce] : cases) {
        const auto owner = makeObject<Owner>();
        std::atomic<int> calls = 0;
        BaseTimer::schedule(
            seconds, owner, [&] { ++calls; }, number); // repeating, which needs a delay
        EXPECT_TRUE(comesTrue([&] { return calls == isAtOnce; })) << seconds;
        BaseTimer::cancel(owner, number);
        EXPECT_EQ(calls, isAtOnce) << seconds;
    }
}

TEST(BaseTimerThreads, theEventLoopRunsTheFunctionWhileTheOwnerLives) {
    BaseAutoreleasePool pool;
    BaseThread::recordMainThread();
    auto owner = makeObject<Owner>();
    std::thread::id caller;
    const auto fireOnce = [&] {
        BaseTimer::schedule(
            0, owner, [&] { caller = std::this_thread::get_id(); }, number,
            TimerOptions::EventLoop | TimerOptions::OneShot);
        EXPECT_TRUE(comesTrue([&] { return timerCount(owner) == 0; }));
    };
    fireOnce();
    EXPECT_EQ(caller, std::thread::id());
    BaseEventLoop::sharedInstance()->runOnce();
    EXPECT_EQ(caller, std::this_thread::get_id());

    caller = std::thread::id();
    fireOnce();
    waitForOtherTimers(); // the firing has let go of the owner
    owner = nullptr;
    BaseEventLoop::sharedInstance()->runOnce();
    EXPECT_EQ(caller, std::thread::id());
}

TEST(BaseTimerThreads, theOwnersThreadRunsTheFunction) {
    struct ThreadOwner final : BaseObject, BaseThread {
        ThreadOwner() : BaseThread(static_cast<BaseObject&>(*this)) {}
    };
    BaseAutoreleasePool pool;
    const auto owner = makeObject<ThreadOwner>();
    BaseThread* caller = nullptr;
    BaseTimer::schedule(
        1000, owner, [&] { caller = &BaseThread::getCurrentThread(); }, number,
        TimerOptions::OwnersThread | TimerOptions::CallAtOnce);
    BaseTimer::cancel(owner, number);
    EXPECT_EQ(caller, nullptr);
    owner->start(); // its body runs what was posted
    owner->stop();
    EXPECT_EQ(caller, owner.get());
}

TEST(BaseTimerThreads, doesNothingInTheBackground) {
    static std::atomic<int> questions;
    questions = 0;
    const auto original = std::exchange(FoundationHooks::isInBackground, [] { return ++questions < 3; });
    BaseAutoreleasePool pool;
    const auto owner = makeObject<Owner>();
    std::atomic<int> calls = 0;
    BaseTimer::schedule(
        delay, owner, [&] { ++calls; }, number, TimerOptions::NotInBackground);
    EXPECT_TRUE(comesTrue([&] { return calls != 0; }));
    BaseTimer::cancel(owner, number);
    EXPECT_EQ(calls, questions - 2);
    FoundationHooks::isInBackground = original;
}
