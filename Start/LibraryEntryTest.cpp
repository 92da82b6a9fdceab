/*
 * Tests the exported functions under load from several threads, at the end of the process and
 * while a thread is being stopped. Cases that need a started engine run in a child process through
 * EXPECT_EXIT, which checks the exit code and what was written to stderr. In each child, limitTime
 * comes first, then any environment variables, then startEngine, since hcStart reads the
 * environment. callEverything is the load of one thread, and countRightAnswers runs it on several
 * while its own thread keeps the event loop going.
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
    // inherits neither threads nor a started engine.
    LibraryEntryDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    // A process that hangs ends with an error.
    static void limitTime() {
        // The thread is detached, since nobody waits for it. _Exit leaves without running
        // destructors, which could hang as well, and its code of 1 fails the expected 0.
        std::thread([] {
            std::this_thread::sleep_for(std::chrono::seconds(20));
            std::_Exit(1);
        }).detach();
    }
    static void startEngine() {
        hcStart((std::string(BaseFile::temporaryDirectory()->text()) + "/halcyra-test").c_str());
    }
};
using LibraryEntryThreads = LibraryEntryDeathTest;

// Calls what any thread may call, and counts the answers that are as they should be.
void callEverything(int64_t subscriber, int rounds, std::atomic<int>& rightAnswers) {
    // receive is passed as a plain function pointer and so cannot capture anything. A static
    // variable needs no capture, and thread_local keeps the answers of the callers apart.
    static thread_local std::string answer;
    const auto receive = [](const char* text) { answer = text; };
    // Each entry is the part of a request after "target", with the exact answer expected. Every
    // thread writes the same 3, so the reading is right in whatever order the threads come.
    constexpr std::pair<const char*, const char*> requests[] = {
        {R"("Utility", "api": "intToConfiguration", "parameters": {"key": "dives.count", "value": 3})", "{}"},
        {R"("Utility", "api": "intFromConfiguration", "parameters": {"key": "dives.count"})",
         R"({"result":3})"},
        {R"("Utility", "api": "enableConfigurationNotification", "parameters": {"key": "dives.count"})",
         "{}"},
        {R"("Utility", "api": "formatCurrentTime", "parameters": {"format": "%Z"})", R"({"result":"UTC"})"},
        {R"("Settings", "api": "collection_will_display", "parameters": {"collection_identifier": "halcyra"})",
         "{}"},
        {R"("Settings", "api": "set", "parameters": {"collection_identifier": "halcyra",
            "collection_values": {"id": "halcyra", "collection_search_string": "gas"}})",
         "{}"},
        {R"("Settings", "api": "collection_did_dismiss", "parameters": {"collection_identifier": "halcyra"})",
         "{}"},
        {R"("Settings", "api": "root_collection_will_display", "parameters": {"collection_identifier": "a"})",
         "{}"},
        {R"("Nobody")", "Error 1 (TargetInvalid)"},
    };
    for (int round = 0; round < rounds; ++round) {
        const char* const languages[] = {"en", "de", "fr"};
        hcLoadLanguage(languages[round % 3]);
        // The text is expected back unchanged in all three languages, while other threads switch
        // between them.
        rightAnswers += std::string_view(hcLocalize("Nitrox 32")) == "Nitrox 32";
        subscribeToSharedNotificationCenter(subscriber, "screen", "DiveChanged");
        notifySharedSide("DiveChanged", R"({"depth": 18})");
        for (const auto& [request, expected] : requests) {
            vtCallInterface((std::string(R"({"target": )") + request + "}").c_str(), receive);
            rightAnswers += answer == expected;
        }
        hcCallLibrary(
            R"({"api": "dive_plan", "parameters": {"user_language": "nl", "Computation_parameters": {},
            "Diveplan_parameters": {"Instructions": [{"Instruction_type": "Level",
                "Depth": {"type": "distance", "value": 18}, "Duration": {"type": "time", "value": 1500}}]}}})",
            receive);
        // The content of the plan is not checked, only that the answer begins like a JSON object
        // and not like an error text.
        rightAnswers += answer.starts_with("{");
        // After an even round the subscription stays, so the next round subscribes while one still
        // exists.
        if (round % 2)
            unsubscribeAllFromSharedNotificationCenter(subscriber);
        hcRunEventLoopOnce(); // which the main thread alone should do
    }
}

// From several threads, while this one runs the event loop.
int countRightAnswers(int callers, int rounds) {
    setNativeSideMessageCallback([](int64_t, const char*, const char*) {});
    std::atomic<int> rightAnswers = 0, callersLeft = callers;
    std::vector<std::thread> threads;
    for (int caller = 0; caller < callers; ++caller)
        threads.emplace_back([&, caller] {
            // With six callers the numbers are 1, 2, 3, 4, 1, 2, so some threads share a
            // subscriber.
            callEverything(caller % 4 + 1, rounds, rightAnswers);
            --callersLeft;
        });
    // The loop runs until the last caller has finished, because a caller may wait for work on this
    // thread. Joining first would stop the loop too early.
    while (callersLeft)
        hcRunEventLoopOnce();
    for (std::thread& thread : threads)
        thread.join();
    return rightAnswers;
}
} // namespace

// The log asks for the time while the objects that tell it are being made.
TEST_F(LibraryEntryDeathTest, aLogThatTellsTheTimeStopsNothing) {
    // The variables are set before startEngine, which reads them. The folder /nowhere is expected
    // not to exist, so the notification centre logs a failure while it is being made. The pattern
    // wants that message with a time in front of it, and after it the line with the local time.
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
    // Deliveries in three modes, three timers, a queue and an endless parallel loop are still at
    // work when std::exit destroys the static objects. A crash changes the exit code, and any
    // complaint on stderr breaks the match with the empty text.
    EXPECT_EXIT(
        {
            limitTime();
            setenv("QOR_DEBUGS", "/dev/null|verbose", 1);
            startEngine();
            BaseAutoreleasePool pool;
            const NN<NotificationCenter> center = NotificationCenter::sharedInstance();
            std::atomic<int> events = 0;
            const auto notify = [&] {
                ++events;
                center->notify("Busy"_S);
            };
            for (const auto mode :
                 {NotificationThread::Caller, NotificationThread::Center, NotificationThread::EventLoop})
                center->subscribe(
                    center, "Busy"_S,
                    [](const NN<NotificationMessage>&) {
                        // Each delivery formats a local time, so the objects behind that are in
                        // use at the exit too.
                        BaseDate().format("%c", BaseDate::getLocalTimeAdapter());
                    },
                    mode);
            for (uint8_t number = 0; number < 3; ++number)
                BaseTimer::schedule(0.001, center, notify, number);
            const auto queue =
                makeObject<BaseOperationQueue>("Busy"_S, nullptr, BaseOperationQueue::Start::AtOnce);
            const auto loop = BaseAsyncLambda::launch([&] {
                // Never ends by itself; the process has to end around it.
                for (;;)
                    std::ignore = ParallelFor::run(100, [&](unsigned) { notify(); });
            });
            while (events < 1000) {
                // Every pass adds work and runs the loop once, until at least 1000 notifications
                // have been counted.
                queue->addLambda(notify);
                hcRunEventLoopOnce();
            }
            std::exit(0);
        },
        ExitedWithCode(0), Eq(""));
}

// The thread asks itself to stop and then posts a notification. checkCancellation must leave the
// listener by an exception, or ADD_FAILURE is reached, and the exception must end inside
// notifySharedSide, or hasReturned stays false.
TEST(HostBridgeThreads, nothingLeavesAnExportWhenItsThreadIsBeingStopped) {
    BaseAutoreleasePool pool;
    const auto listener = makeObject<BaseDictionary>();
    int deliveries = 0;
    NotificationCenter::sharedInstance()->subscribe(
        listener, "Surfaced"_S,
        [&](const NN<NotificationMessage>&) {
            // Counted before the check, so that the test can tell an interrupted delivery from a
            // missing one.
            ++deliveries;
            BaseThread::checkCancellation();
            ADD_FAILURE();
        },
        NotificationThread::Caller);
    bool hasReturned = false;
    const auto thread = BaseAsyncLambda::launch([&] {
        BaseThread::getCurrentThread().requestStop();
        notifySharedSide("Surfaced", nullptr);
        hasReturned = true;
    });
    thread->stop();
    EXPECT_EQ(deliveries, 1);
    EXPECT_TRUE(hasReturned);
}

// 11 answers a round.
TEST_F(LibraryEntryThreads, answerEveryThreadOfTheHost) {
    // Nine requests, one translation and one dive plan make 11 answers; 6 threads with 30 rounds
    // each give 6 * 30 * 11 = 1980. The number goes to stderr, where it must stand alone, so other
    // output fails the test too.
    EXPECT_EXIT(
        {
            limitTime();
            startEngine();
            std::cerr << countRightAnswers(6, 30);
            std::exit(0);
        },
        ExitedWithCode(0), Eq("1980"));
}
