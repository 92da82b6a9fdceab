/*
 * Tests the shared center with real threads, timers and files. The tests share that center and
 * mostly one notification name, so each relies on the subscriptions of the others having ended,
 * which happens when their subscribers die. Work for other threads is awaited with comesTrue,
 * while the event loop, the rendering queue and a subscriber's own thread run only when a test
 * serves them. Tests that replace a hook or the simulated time put it back before they end.
 */
#include "Core/Notifications/NotificationCenter.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseTimer.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <set>
#include <stdexcept>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;
using Message = NN<NotificationMessage>;
using Mode = NotificationThread;

namespace {
struct Subscriber : BaseObject {};

// A subscriber that is a thread. Its body runs what was posted to it.
struct ThreadSubscriber final : BaseObject, BaseThread {
    // Defines no getClass, and the table below expects its thread's name to begin with
    // "BaseObject".
    ThreadSubscriber() : BaseThread(static_cast<BaseObject&>(*this)) {}
};

const auto surfaced = [] { return "DiverSurfaced"_S; };

NotificationCenter& center() {
    return *NotificationCenter::sharedInstance();
}

void runEventLoop() {
    BaseEventLoop::sharedInstance()->runOnce();
}
} // namespace

// Each case subscribes with one mode, notifies, and compares the name of the thread that ran the
// function. Cases with a serve function need the test to run the queue that the delivery was
// posted to.
TEST(NotificationCenterThreads, deliversOnTheChosenThread) {
    struct {
        Mode mode;
        const char* thread; // how its name begins
        void (*serve)(BaseThread& subscriber) = nullptr;
    } const cases[] = {
        {Mode::Default, "DummyThread"},
        {Mode::Caller, "DummyThread"},
        {Mode::Center, "NotificationCenter"},
        {Mode::Subscriber, "BaseObject",
         [](BaseThread& subscriber) {
             // The delivery was posted before the thread starts, and it must still run although
             // stop follows at once.
             subscriber.start();
             subscriber.stop();
         }},
        {Mode::EventLoop, "DummyThread", [](BaseThread&) { runEventLoop(); }},
        {Mode::NewThread, "BaseAsyncLambda"},
        {Mode::Rendering, "DummyThread",
         [](BaseThread&) { BaseThread::getRenderingThread().runPendingFunctions(); }},
        {Mode::EventLoopUnlessBackground, "DummyThread", [](BaseThread&) { runEventLoop(); }},
    };
    for (const auto& [mode, thread, serve] : cases) {
        SCOPED_TRACE(static_cast<int>(mode));
        BaseAutoreleasePool pool;
        // The thread of the last delivery may still hold its subscriber.
        ASSERT_TRUE(comesTrue([] { return !center().hasSubscriber(surfaced()); }));
        const auto subscriber = makeObject<ThreadSubscriber>();
        std::string deliveringThread;
        center().subscribe(
            subscriber, surfaced(),
            [&](const Message&) { deliveringThread = BaseThread::getCurrentThread().threadName()->text(); },
            mode);
        std::atomic<unsigned> completed = 0;
        center().notify(surfaced(), nullptr, nullptr, [&](unsigned count) { completed = count; });
        if (serve) {
            // Nothing may have completed yet, which shows that notify has only queued the
            // delivery. Modes without serve are not checked here, as they may finish at any
            // moment.
            EXPECT_EQ(completed, 0u);
            serve(*subscriber);
        }
        // The string is not atomic, so it is read only after the completion, which comes when the
        // delivery has written it.
        EXPECT_TRUE(comesTrue([&] { return completed == 1; }));
        EXPECT_THAT(deliveringThread, StartsWith(thread));
    }
}

TEST(NotificationCenterThreads, completesWhateverBecomesOfTheDeliveries) {
    // Static, because the hook takes a lambda without captures.
    static std::atomic<bool> isInBackground;
    const auto original =
        std::exchange(FoundationHooks::isInBackground, [] { return isInBackground.load(); });
    isInBackground = true;
    const LogCapture log(LogLevel::Error);
    BaseAutoreleasePool pool;
    const auto subscriber = makeObject<Subscriber>();
    int deliveries = 0;
    const auto subscribe = [&](Mode mode, FunctionArgument<NotificationCenter::Function> function) {
        center().subscribe(subscriber, surfaced(), std::move(function), mode);
    };
    const auto count = [&](const Message&) { ++deliveries; };
    // Six subscriptions, of which two throw, three are dropped and the last one counts. As that
    // one comes after the throwing ones, it also shows that an exception does not stop the
    // remaining deliveries.
    subscribe(Mode::Caller, [](const Message&) { throw std::runtime_error("no memory"); });
    subscribe(Mode::NewThread, [](const Message&) { throw BaseException("no dive"_S); });
    subscribe(Mode::Subscriber, count);                // which is no thread
    subscribe(Mode::EventLoopUnlessBackground, count); // it is in the background
    subscribe(static_cast<Mode>(200), count);
    subscribe(Mode::Caller, count);
    std::atomic<unsigned> completed = 0;
    center().notify(surfaced(), nullptr, nullptr, [&](unsigned total) { completed = total; });
    // All six count towards the total, including the dropped ones. Waiting is needed for the
    // delivery on the new thread.
    EXPECT_TRUE(comesTrue([&] { return completed == 6; }));
    std::vector<unsigned> completions;
    center().notify("NobodyListens"_S, nullptr, nullptr,
                    [&](unsigned total) { completions.push_back(total); });
    // Without subscriptions the completion has run on this thread by the time notify returns, so a
    // plain vector and no waiting will do.
    EXPECT_THAT(completions, ElementsAre(0));
    EXPECT_EQ(deliveries, 1);
    // The guard logs an exception before the message lets go of its completion, so both texts are
    // there once the total has arrived.
    EXPECT_THAT(log.text(), HasSubstr("no memory"));
    EXPECT_THAT(log.text(), HasSubstr("no dive"));

    isInBackground = false;
    center().notify(surfaced());
    runEventLoop();
    // One from before, one from the Caller subscription again, and one from the event loop, which
    // is now no longer skipped: 1 + 1 + 1 = 3.
    EXPECT_EQ(deliveries, 3);
    FoundationHooks::isInBackground = original;
}

TEST(NotificationCenter, handsOverNameDataAndSender) {
    struct Receiver final : BaseObject {
        void receiveNotification(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                 const PN<BaseObject>& sender) override {
            // Appends, so that two deliveries in a row or an unwanted extra one show up in the
            // text.
            received += toStringWithFormat(BaseArray::arrayWithObjects({name, data, sender}), 0x101)->text();
        }
        std::string received;
    };
    BaseAutoreleasePool pool;
    const auto receiver = makeObject<Receiver>();
    const auto data = [](const char* text) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"depth", text}});
    };
    const auto initial = BaseDictionary::dictionaryWithKeysAndValues({{"_sender", "boat"}});
    // The null function leads to receiveNotification, and the sender is taken from "_sender" in
    // the data.
    center().subscribe(receiver, surfaced(), nullptr, Mode::Default, initial);
    EXPECT_EQ(std::exchange(receiver->received, ""), R"(["DiverSurfaced",{"_sender":"boat"},"boat"])");
    center().notify(surfaced(), data("5 m"), "buoy"_S);
    center().notify(surfaced());
    // In the second delivery data and sender are null and leave no trace in the array, so only the
    // name remains.
    EXPECT_EQ(std::exchange(receiver->received, ""),
              R"(["DiverSurfaced",{"depth":"5 m"},"buoy"]["DiverSurfaced"])");
    center().unsubscribe(*receiver->getWeakReference(), *surfaced());
    center().notify(surfaced());
    EXPECT_EQ(receiver->received, "");
}

TEST(NotificationCenter, aSubscriptionEndsWithItsSubscriber) {
    BaseAutoreleasePool pool;
    const LogCapture log(LogLevel::Info);
    {
        // Declared before the subscriber, so it is drained after the subscriber's own reference is
        // gone. What the pool still holds is released with the block, and the subscriber dies
        // there.
        BaseAutoreleasePool innerPool;
        const auto subscriber = makeObject<Subscriber>();
        center().subscribe(subscriber, "Tides::update"_S, [](const Message&) {});
        EXPECT_TRUE(center().hasSubscriber("Tides::update"_S));
        center().notify("Tides::update"_S);
    }
    EXPECT_FALSE(center().hasSubscriber("Tides::update"_S));
    // The notification inside the block had a subscriber, so it must not have been reported.
    EXPECT_EQ(log.text(), "");
    center().notify("Tides::update"_S);
    center().notify("TidesUpdated"_S);
    EXPECT_EQ(log.text(), "Info: No object responded to method 'Tides::update'\n");
}

// Three threads subscribe and leave while a fourth keeps notifying, so arrays change while
// snapshots of them are taken and subscribers die while messages for them are under way.
TEST(NotificationCenterThreads, subscribersComeAndGoWhileOthersNotify) {
    std::atomic<int> deliveries = 0;
    std::atomic<bool> isDone = false;
    std::thread notifier([&] {
        while (!isDone)
            center().notify(surfaced());
    });
    std::vector<std::thread> subscribers;
    for (int i = 0; i < 3; ++i)
        subscribers.emplace_back([&, i] {
            // At least 300 rounds, and more until some delivery has happened; otherwise the test
            // could pass without the threads ever having met.
            for (int round = 0; round < 300 || deliveries == 0; ++round) {
                BaseAutoreleasePool pool;
                const auto subscriber = makeObject<Subscriber>();
                center().subscribe(subscriber, surfaced(), [&](const Message&) { ++deliveries; });
                // The first thread unsubscribes explicitly, while the other two leave it to the
                // end of the subscriber.
                if (i == 0)
                    center().unsubscribe(*subscriber->getWeakReference(), *surfaced());
            }
        });
    for (std::thread& thread : subscribers)
        thread.join();
    // Set only after the subscribers have finished, as their loops may still wait for a first
    // delivery that needs the notifier.
    isDone = true;
    notifier.join();
    EXPECT_FALSE(center().hasSubscriber(surfaced()));
}

// Delayed notifications

TEST(NotificationCenterThreads, noDelayedNotificationIsLost) {
    // 8 * 30 = 240 notifications, fewer than the 256 timer numbers, so none can fail for want of a
    // number even if all wait together.
    constexpr int notifiers = 8, each = 30;
    BaseAutoreleasePool pool;
    const auto subscriber = makeObject<Subscriber>();
    std::atomic<int> deliveries = 0;
    center().subscribe(subscriber, surfaced(), [&](const Message&) { ++deliveries; });
    std::vector<std::thread> threads;
    for (int notifier = 0; notifier < notifiers; ++notifier)
        threads.emplace_back([&] {
            for (int i = 0; i < each; ++i) {
                BaseAutoreleasePool innerPool;
                // Delays of 0, 1 and 2 ms make timers fire and free their numbers while other
                // threads are still scheduling.
                center().notifyAfterDelay(surfaced(), nullptr, nullptr, i % 3 * 0.001);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_TRUE(comesTrue([&] { return deliveries == notifiers * each; })) << deliveries;
}

TEST(NotificationCenterThreads, upTo256NotificationsWait) {
    BaseAutoreleasePool pool;
    const auto notifyLater = [] {
        // The delay of 1000 seconds keeps every timer waiting for the whole test.
        return center().notifyAfterDelay(surfaced(), nullptr, nullptr, 1000)->intValue();
    };
    // Those of other tests have fired, but may still have their numbers.
    ASSERT_TRUE(comesTrue([] { return BaseDictionary::count(center().getTimers()) == 0; }));
    // With no timer waiting, numbers are handed out from 0 upwards, which takes all 256.
    for (int number = 0; number < 256; ++number)
        ASSERT_EQ(notifyLater(), number);
    EXPECT_THROW(notifyLater(), BaseException);
    // Frees a single number, so the next notification can only get 77.
    BaseTimer::cancel(NN<BaseObject>(center()), 77);
    EXPECT_EQ(notifyLater(), 77);
    // The center outlives this test; timers left behind would keep their numbers from later ones.
    for (int number = 0; number < 256; ++number)
        BaseTimer::cancel(NN<BaseObject>(center()), static_cast<uint8_t>(number));
}

// The log

TEST(NotificationCenter, logsNotificationsAndDeliveries) {
    BaseAutoreleasePool pool;
    // Makes this thread the main one, which the log then calls "Event" instead of by its
    // "DummyThread" name.
    BaseThread::recordMainThread();
    const auto subscriber = makeObject<Subscriber>();
    center().subscribe(subscriber, surfaced(), [](const Message&) {});
    const NN<BaseString> folder = BaseFile::temporaryDirectory();
    const NN<BaseString> path = BaseFile::uniqueFilePath(folder, "notifications"_S, "log"_S, "-");
    ASSERT_TRUE(center().openNotificationLogFile(path));
    center().applyLogSetting(false); // closes nothing, as it has opened nothing
    center().notify(surfaced(), BaseDictionary::dictionaryWithKeysAndValues({{"depth", 5}}), subscriber);
    // False is the expected answer, since afterwards no log is open. The notification that follows
    // must leave no line.
    EXPECT_FALSE(center().openNotificationLogFile(nullptr));
    center().notify(surfaced());

    const std::string object = R"-("[^"]*Subscriber \(0x[0-9a-f]+\)")-", time = R"-([0-9]+\.?[0-9]*)-";
    // The expression must match the whole file: one line for the notification, one for its
    // delivery, and nothing from after the closing.
    EXPECT_THAT(
        std::string(BaseFile::readStringAtPath(path).nonNull()->text()),
        MatchesRegex(R"-(\{"cnt":1,"data":\{"depth":5\},"id":[0-9]+,"msg":"DiverSurfaced","sender":)-" +
                     object + R"-(,"thread":"Event","ts":)-" + time + "\\}\n" +
                     R"-(\{"duration":"[^"]*s","id":[0-9]+,"msg":"DiverSurfaced","owner":)-" + object +
                     R"-(,"thread":"Event","ts":)-" + time + "\\}\n"));
    BaseFile::deleteFile(path);
}

TEST(NotificationCenter, aSettingOpensALogInTheDocumentsFolder) {
    BaseAutoreleasePool pool;
    const NN<BaseString> folder = BaseFile::temporaryDirectory();
    StoragePaths::setPathForKey(folder, "sp_path_key_documents"_S);
    // Fixes the time stamp in the file name, so the test can find the log as
    // notifications_12345.log.
    BaseDate::setSimulatedTime(12345, 0);
    center().applyLogSetting(true);
    center().notify(surfaced());
    center().applyLogSetting(false);
    center().notify(surfaced());
    BaseDate::resetSimulatedTime();
    const NN<BaseString> path = folder->stringByAppendingPathComponent("notifications_12345.log");
    const PN<BaseString> text = BaseFile::readStringAtPath(path);
    ASSERT_TRUE(text);
    // Nobody subscribes here, so the first notification gives one line and no delivery line; the
    // second comes after the log was closed.
    EXPECT_EQ(std::ranges::count(text->text(), '\n'), 1);
    BaseFile::deleteFile(path);
}
