/*
 * Keeps an array of subscriptions for each notification name. A notification copies that array and
 * gives each subscription in it a message of its own. dispatchMessage wraps the message in a
 * function that owns it, and perform runs, posts or drops that function according to the thread
 * mode. A completion travels as an object shared by the messages, so dropping a message counts as
 * finishing it. The log file is separate state under its own mutex, with an atomic flag that
 * spares notify the work of building a line while no log is open.
 */
#include "Core/Notifications/NotificationCenter.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseTimer.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/LockedPointer.h"
#include "Core/Utility/TextFormat.h"
#include "Platform/Environment.h"

namespace {
// The hook is set just before the shared center is made. No subscription can be in that center
// earlier, so none can miss the hook.
constinit LazyStaticPointer<NotificationCenter> sharedCenter([] {
    FoundationHooks::unsubscribe = [](const NN<WeakRefObject>& subscriber, const BaseString& notification) {
        NotificationCenter::sharedInstance()->unsubscribe(*subscriber, notification);
    };
    return makeObject<NotificationCenter>();
});
} // namespace

NN<NotificationCenter> NotificationCenter::sharedInstance() {
    return sharedCenter.get();
}

// A log opened here does not count as one of the setting, so applyLogSetting(false) leaves it
// open. If the file cannot be opened, the center still works, without a log.
NotificationCenter::NotificationCenter() : BaseThread(static_cast<BaseObject&>(*this)) {
    if (const auto path = Platform::environmentVariable("QOR_NOTIFICATION_LOG"))
        if (!openNotificationLogFile(BaseString::stringWithText(*path)))
            DebugManager::log(LogLevel::Error, "Cannot open notification logging file %s", path->c_str());
}

NotificationCenter::~NotificationCenter() {
    // Called here and not left to the base class, because run() belongs to this class and its
    // members are destroyed right afterwards.
    stop();
}

LiteralString NotificationCenter::getClass() const {
    return "NotificationCenter";
}

// The center's own thread only serves deliveries that are posted to it.
void NotificationCenter::run() {
    // The predicate is never true, so the wait is not for any state of the center. The loop ends
    // when runLoopStep answers false.
    while (runLoopStep())
        waitUntil([] { return false; });
}

// Subscriptions

PN<BaseArray> NotificationCenter::subscriptionsFor(const NN<BaseString>& name) const {
    return BaseDictionary::arrayForKey(subscriptions_, name);
}

void NotificationCenter::subscribe(const NN<BaseObject>& subscriber, const NN<BaseString>& name,
                                   FunctionArgument<Function> function, NotificationThread mode,
                                   const PN<BaseDictionary>& initialData) {
    BaseAutoreleasePool pool;
    const NotificationThread chosen =
        mode == NotificationThread::Default ? subscriber->getNotificationThread() : mode;
    // Holds the subscriber weakly, so a subscription does not keep its subscriber alive.
    const NN<NotificationSubscription> subscription =
        makeObject<NotificationSubscriptionCPP>(chosen, subscriber->getWeakReference(), std::move(function));
    if (initialData) {
        // Dispatched before addSubscription makes the subscription visible to notify, so no
        // notification can be dispatched to it ahead of the initial data.
        const PN<BaseObject> sender = BaseDictionary::objectForKey(initialData, "_sender");
        dispatchMessage(mode, makeObject<NotificationMessage>(name, initialData, sender ? sender : subscriber,
                                                              subscription));
    }
    addSubscription(name, subscription);
    // unsubscribe does not take the name off this list, so a later removal for the same name may
    // find nothing, which removeSubscriptions allows.
    subscriber->getSubscriptions()->addObject(name);
}

void NotificationCenter::addSubscription(const NN<BaseString>& name,
                                         const NN<NotificationSubscription>& subscription) {
    // Lookup and insertion are one call; with a separate test, two threads could each insert an
    // array for a new name and one subscription would be lost.
    const PN<BaseObject> list =
        subscriptions_->objectForKeyOrInsert(name, [] { return PN<BaseObject>(makeObject<BaseArray>()); });
    // Duplicates are not looked for: an object that subscribes twice to a name is called twice,
    // and one unsubscribe removes both entries.
    static_cast<BaseArray&>(*list).addObject(subscription);
}

uint32_t
NotificationCenter::removeSubscriptions(const NN<BaseString>& name,
                                        FunctionRef<bool(const NN<NotificationSubscription>&)> isRemoved) {
    // An emptied array stays under its name, which is why hasSubscriber counts entries and does
    // not just look for an array.
    const PN<BaseArray> list = subscriptionsFor(name);
    return list ? list->removeObjectsPassingTest([&](const NN<BaseObject>& subscription) {
        return isRemoved(borrowNonNull(static_cast<const NotificationSubscription*>(subscription.get())));
    })
                : 0;
}

// Deliveries already in a snapshot of notify still go out after this returns.
void NotificationCenter::unsubscribe(const WeakRefObject& subscriber, const BaseString& name) {
    removeSubscriptions(NN<BaseString>(name), [&](const NN<NotificationSubscription>& subscription) {
        return subscription->isOf(subscriber);
    });
}

bool NotificationCenter::hasSubscriber(const NN<BaseString>& name) const {
    return BaseArray::count(subscriptionsFor(name)) != 0;
}

// Notifying

namespace {
// Every delivery of a notification holds it; the last one to let go calls the completion.
class Completion final : public BaseObject {
public:
    Completion(Owned<BaseFunction<void(unsigned)>> function, uint32_t count)
        : function_(std::move(function)), count_(count) {}
    // Runs on whichever thread lets go last, so the function must be fit for any of them. The
    // count is that of the snapshot: with three subscriptions of which one throws, it is still 3.
    ~Completion() override {
        runDeferredBlock(BaseFunction<void()>::make([&] { (*function_)(count_); }));
    }

private:
    const Owned<BaseFunction<void(unsigned)>> function_;
    const uint32_t count_;
};
} // namespace

void NotificationCenter::notify(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                const PN<BaseObject>& sender, FunctionArgument<void(unsigned)> completion) {
    BaseAutoreleasePool pool;
    // Deliveries go to a snapshot: who comes or goes meanwhile does not change them.
    const Owned<BaseArray> receivers = makeObject<BaseArray>();
    receivers->addObjectsFromArray(subscriptionsFor(name));
    const uint32_t count = BaseArray::count(receivers);

    uint32_t id = 0;
    if (isLogOpen_) {
        // Incremented before use, so the first number is 1 and 0 can mean "not logged" in the
        // message. The line is written before any delivery is dispatched.
        id = ++logCounter_;
        writeToLog(BaseDictionary::dictionaryWithKeysAndValues({
            {"msg", name},
            {"data", data},
            {"ts", BaseDate::getTimestamp()},
            {"id", id},
            {"cnt", count},
            {"thread", currentThreadLabel()},
            {"sender", descriptionOf(sender)},
        }));
    }
    DebugManager::log(LogLevel::Verbose, "Notified %q to %d subscribers", name, count);

    // This reference keeps the completion from running while the loop still dispatches, even if
    // the first deliveries have finished. With no subscriptions it is the only one, so the
    // completion gets 0 as notify returns.
    const Owned<Completion> held =
        completion ? makeObject<Completion>(std::move(completion), count) : nullptr;
    for (const auto& subscription : BaseArray::items<NotificationSubscription>(receivers)) {
        BaseAutoreleasePool deliveryPool;
        dispatchMessage(subscription->mode(),
                        makeObject<NotificationMessage>(name, data, sender, subscription, held, id));
    }
    // Only names with "::" are reported: "Tides::update" without subscribers gives a log entry,
    // "TidesUpdated" does not.
    if (!count && name->text().find("::") != std::string_view::npos)
        DebugManager::log(LogLevel::Info, "No object responded to method '%s'", name);
}

NN<BaseNumber> NotificationCenter::notifyAfterDelay(const NN<BaseString>& name,
                                                    const PN<BaseDictionary>& data,
                                                    const PN<BaseObject>& sender, double delaySeconds) {
    // The timer's function owns name, data and sender, so the sender lives at least until the
    // timer fires, although a message refers to it only weakly.
    const auto number = BaseTimer::scheduleWithFreeNumber(
        delaySeconds, NN<BaseObject>(*this),
        [this, name = Owned<BaseString>(name), data = Owned<BaseDictionary>(data),
         sender = Owned<BaseObject>(sender)] { notify(name, data, sender); },
        TimerOptions::OneShot);
    // An empty result means that no number was free; 0 is a valid number.
    if (!number)
        throw BaseException("Timers count exceed 255"_S);
    return BaseNumber::numberWithValue(BaseNumber::valueWithInteger(*number));
}

// The subscriber is resolved only for the mode that needs its thread. Since the function owns the
// message, dropping the function also releases the completion.
void NotificationCenter::dispatchMessage(NotificationThread mode, const NN<NotificationMessage>& message) {
    perform(mode,
            mode == NotificationThread::Subscriber ? message->subscription()->subscriber() : PN<BaseObject>(),
            [message = Owned<NotificationMessage>(message)] { message->executeNotification(); });
}

void NotificationCenter::perform(NotificationThread mode, const PN<BaseObject>& subscriber,
                                 FunctionArgument<void()> function) {
    // A value outside the enumeration matches no case, so nothing runs and the function is
    // dropped.
    switch (mode) {
    case NotificationThread::Default:
    case NotificationThread::Caller:
        return (*function)();
    case NotificationThread::Center:
        // The thread starts at the first use of this mode; call_once lets several threads arrive
        // here together without starting it twice.
        std::call_once(threadStart_, [&] { start(); });
        return performOnThread(this, function);
    case NotificationThread::Subscriber:
        return performOnThread(asThread(subscriber), function);
    // In the background the function is dropped, not kept for later; otherwise it goes to the
    // event loop.
    case NotificationThread::EventLoopUnlessBackground:
        if (FoundationHooks::isInBackground())
            return;
        [[fallthrough]];
    case NotificationThread::EventLoop:
        return BaseEventLoop::post(function);
    case NotificationThread::NewThread:
        BaseAsyncLambda::launch(function);
        return;
    case NotificationThread::Rendering:
        return performOnThread(&getRenderingThread(), function);
    }
}

// The notification log

bool NotificationCenter::openNotificationLogFile(const PN<BaseString>& fileName) {
    const std::lock_guard lock(logMutex_);
    // Takes the log away from the setting, so that switching the setting off later does not close
    // this file.
    isLogOfSetting_ = false;
    return replaceLog(fileName);
}

void NotificationCenter::applyLogSetting(bool isOn) {
    const std::lock_guard lock(logMutex_);
    // Switching on replaces whatever log is open. At time 12345 the file is called
    // notifications_12345.log.
    if (isOn)
        replaceLog(BaseString::stringWithFormat(
            "%s/notifications_%.0f.log", StoragePaths::documentsDirectory(), BaseDate::getTimestamp()));
    else if (isLogOfSetting_)
        replaceLog(nullptr);
    isLogOfSetting_ = isOn;
}

bool NotificationCenter::replaceLog(const PN<BaseString>& fileName) {
    log_ = nullptr; // first, in case it is the same file
    if (fileName)
        log_ = BaseFile::openAtPath(fileName, BaseFile::CreateReadWrite);
    // notify reads this flag without the mutex, so it is only a hint; writeToLog tests log_ again
    // under the lock.
    isLogOpen_ = static_cast<bool>(log_);
    return isLogOpen_;
}

void NotificationCenter::writeToLog(const NN<BaseDictionary>& line) {
    // Formatted before locking, so that other threads wait only for the write itself.
    const NN<BaseString> text =
        BaseString::stringWithFormat("%S\n", toStringWithFormat(line, TextFormat::digestJSON));
    const std::lock_guard lock(logMutex_);
    if (log_)
        log_->writeString(text);
}

NN<BaseString> NotificationCenter::currentThreadLabel() {
    const NN<BaseString> name = getCurrentThread().threadName();
    return name->hasPrefix("DummyThread") && isMainThread() ? "Event"_S : name;
}

PN<BaseString> NotificationCenter::descriptionOf(const PN<BaseObject>& object) {
    if (!object)
        return nullptr;
    return BaseString::stringWithFormat("%S (%p)", object->classDescription(),
                                        static_cast<const void*>(object.get()));
}

void FoundationHooks::notify(const NN<BaseString>& notification, const PN<BaseObject>& sender) {
    NotificationCenter::sharedInstance()->notify(notification, nullptr, sender);
}

void FoundationHooks::observeMemoryWarnings(const NN<BaseObject>& observer,
                                            FunctionArgument<void()> function) {
    // With the Caller mode the function has run before the notify that reports the warning
    // returns.
    NotificationCenter::sharedInstance()->subscribe(
        observer, "UIApplicationDidReceiveMemoryWarningNotification"_S,
        [function](const NN<NotificationMessage>&) { (*function)(); }, NotificationThread::Caller);
}
