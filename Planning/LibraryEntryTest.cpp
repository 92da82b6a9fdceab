/*
 * Checks that a process using the engine can start and end without hanging, crashing or printing
 * errors. Each test runs its body in a child process, sets the environment before starting the
 * engine, and ends with std::exit while the parent checks the exit code and what was written to
 * stderr.
 */
#include "Core/IO/BaseFile.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseOperationQueue.h"
#include "Core/Utility/BaseTimer.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/ParallelFor.h"
#include "Host/Halcyra.h"

#include <gmock/gmock.h>

#include <cstdlib>

using testing::Eq;
using testing::ExitedWithCode;

namespace {
// Processes of their own, since the engine starts once in each.
class LibraryEntryDeathTest : public testing::Test {
protected:
    // In this style the child runs the test program anew instead of going on from a fork, so it
    // takes over no threads or engine state from the parent.
    LibraryEntryDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    // A process that hangs ends with an error.
    static void limitTime() {
        // Ends the process with code 1 after 20 seconds, which fails the expected 0. std::_Exit
        // runs no destructors or exit handlers, so it works even when these are what hangs.
        std::thread([] {
            std::this_thread::sleep_for(std::chrono::seconds(20));
            std::_Exit(1);
        }).detach();
    }
    static void startEngine() {
        hcStart((std::string(BaseFile::temporaryDirectory()->text()) + "/halcyra-test").c_str());
    }
};
} // namespace

// The log asks for the time while the objects that tell it are being made.
TEST_F(LibraryEntryDeathTest, aLogThatTellsTheTimeStopsNothing) {
    EXPECT_EXIT(
        {
            limitTime();
            setenv("QOR_DEBUGS", "/dev/stderr|verbose", 1);
            setenv("QOR_DEBUGS_FORMAT", "%[%T%] %m%012", 1);
            setenv("QOR_NOTIFICATION_LOG", "/nowhere/notifications.log", 1);
            startEngine();
            BaseAutoreleasePool pool;
            NotificationCenter::sharedInstance();
            DebugManager::log(LogLevel::Verbose, "Local time %S",
                              BaseDate(0).format("%c", BaseDate::getLocalTimeAdapter()));
            std::exit(0);
        },
        ExitedWithCode(0),
        "[0-9][0-9]:[0-9][0-9]:[0-9][0-9] Cannot open notification logging file(.|\n)*Local time Thu Jan  1");
}

// The host may end at any moment. What the threads use must outlive them.
TEST_F(LibraryEntryDeathTest, aBusyProcessEndsQuietly) {
    // std::exit destroys static objects but not the locals of this block, so the counter, the
    // queue and the lambda stay valid for the threads that still use them.
    EXPECT_EXIT(
        {
            limitTime();
            setenv("QOR_DEBUGS", "/dev/null|verbose", 1);
            startEngine();
            BaseAutoreleasePool pool;
            const NN<NotificationCenter> center = NotificationCenter::sharedInstance();
            std::atomic<int> events = 0;
            const auto notify = [&] {
                // Counted first, so the loop below knows that work is really under way before it
                // ends the process.
                ++events;
                center->notify("Busy"_S);
            };
            for (const auto mode :
                 {NotificationThread::Caller, NotificationThread::Center, NotificationThread::EventLoop})
                center->subscribe(
                    center, "Busy"_S,
                    [](const NN<NotificationMessage>&) {
                        // Makes the subscribers use the shared time adapter on the different
                        // threads, also while the process is ending.
                        BaseDate().format("%c", BaseDate::getLocalTimeAdapter());
                    },
                    mode);
            for (uint8_t number = 0; number < 3; ++number)
                BaseTimer::schedule(0.001, center, notify, number);
            const auto queue =
                makeObject<BaseOperationQueue>("Busy"_S, nullptr, BaseOperationQueue::Start::AtOnce);
            const auto loop = BaseAsyncLambda::launch([&] {
                // Never returns, so there is work in progress whenever the exit comes.
                for (;;)
                    ParallelFor::run(100, [&](unsigned) { notify(); });
            });
            while (events < 1000) {
                // Feeds the queue and the event loop until 1000 notifications were sent.
                queue->addLambda(notify);
                hcRunEventLoopOnce();
            }
            std::exit(0);
        },
        ExitedWithCode(0), Eq(""));
}
