#include "Core/Notifications/NotificationCenter.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseTimer.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/LockedPointer.h"
#include "Core/Utility/TextFormat.h"
#include "Platform/Environment.h"

#include <semaphore>

namespace {
constinit LazyStaticPointer<NotificationCenter> sharedCenter([] {
    FoundationHooks::unsubscribe = [](const NN<WeakRefObject>& subscriber, const BaseString& notification) {
        NotificationCenter::sharedInstance()->unsubscribe(*subscriber, notification);
    };
    return makeObject<NotificationCenter>();
});
} // namespace

NN<NotificationCenter> NotificationCenter::sharedInstance() { return sharedCenter.get(); }

NotificationCenter::NotificationCenter() : BaseThread(static_cast<BaseObject&>(*this)) {
    if (const auto path = Platform::environmentVariable("QOR_NOTIFICATION_LOG"))
        if (!openNotificationLogFile(BaseString::stringWithText(*path)))
            DebugManager::log(LogLevel::Error, "Cannot open notification logging file %s", path->c_str());
}

NotificationCenter::~NotificationCenter() { stop(); }

LiteralString NotificationCenter::getClass() const { return "NotificationCenter"; }

// The center's own thread only serves deliveries that are posted to it.
void NotificationCenter::run() {
    while (runLoopStep())
        waitUntil([] { return false; });
}

void NotificationCenter::startOwnThread() {
    static std::once_flag started;
    std::call_once(started, [&] { start(); });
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
        mode == NotificationThread::Default
            ? static_cast<NotificationThread>(subscriber->getDefaultThreadValue(0)->intValue())
            : mode;
    const NN<NotificationSubscription> subscription =
        makeObject<NotificationSubscriptionCPP>(chosen, subscriber->getWeakReference(), std::move(function));
    if (chosen == NotificationThread::Center)
        startOwnThread();
    if (initialData) {
        const PN<BaseObject> sender = BaseDictionary::objectForKey(initialData, "_sender");
        dispatchMessage(mode, makeObject<NotificationMessage>(name, initialData, sender ? sender : subscriber,
                                                              subscription));
    }
    addSubscription(name, subscription);
    subscriber->getSubscriptions()->addObject(name);
}

void NotificationCenter::addSubscription(const NN<BaseString>& name,
                                         const NN<NotificationSubscription>& subscription) {
    const PN<BaseObject> list =
        subscriptions_->objectForKeyOrInsert(name, [] { return PN<BaseObject>(makeObject<BaseArray>()); });
    static_cast<BaseArray&>(*list).addObject(subscription);
}

uint32_t NotificationCenter::removeSubscriptions(const NN<BaseString>& name,
                                                 FunctionRef<bool(const NN<NotificationSubscription>&)> isRemoved) {
    const PN<BaseArray> list = subscriptionsFor(name);
    return list ? list->removeObjectsPassingTest([&](const NN<BaseObject>& subscription) {
        return isRemoved(borrowNonNull(static_cast<const NotificationSubscription*>(subscription.get())));
    })
                : 0;
}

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
// Calls the completion when the last of several deliveries is done.
class Counter final : public BaseObject {
public:
    Counter(uint32_t total, Owned<BaseFunction<void(unsigned)>> completion)
        : total_(total), remaining_(total), completion_(std::move(completion)) {}

    void countOne() {
        if (--remaining_ == 0)
            (*completion_)(total_);
    }

private:
    const uint32_t total_;
    std::atomic<uint32_t> remaining_;
    const Owned<BaseFunction<void(unsigned)>> completion_;
};
} // namespace

void NotificationCenter::notify(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                const PN<BaseObject>& sender, FunctionArgument<void(unsigned)> completion) {
    BaseAutoreleasePool pool;
    // Deliveries go to a snapshot: who subscribes or unsubscribes meanwhile does not change this notification.
    const PN<BaseArray> list = subscriptionsFor(name);
    const Owned<BaseObject> snapshot = list ? list->copy(CopyMode::Shared) : makeObject<BaseArray>();
    const auto& receivers = static_cast<const BaseArray&>(*snapshot);
    const uint32_t count = BaseArray::count(borrow(&receivers));

    uint32_t id = 0;
    if (isLogOpen_) {
        id = ++logCounter_;
        writeToLog(BaseDictionary::dictionaryWithKeysAndValues({
            {"msg", name},
            {"data", data},
            {"ts", BaseDate::getTimestamp()},
            {"id", id},
            {"cnt", count},
            {"thread", currentThreadLabel()},
            {"sender", sender ? BaseString::stringWithFormat("%S (%p)", sender->classDescription(),
                                                             static_cast<const void*>(sender.get()))
                              : PN<BaseString>()},
        }));
    }
    Owned<BaseFunction<void()>> done;
    if (completion && count) {
        const Owned<Counter> counter = makeObject<Counter>(count, std::move(completion));
        done = BaseFunction<void()>::make([counter] { counter->countOne(); });
    } else if (completion) {
        (*completion)(0);
    }
    DebugManager::log(LogLevel::Verbose, "Notified %q to %d subscribers", name, count);

    for (const auto& subscription : BaseArray::items<NotificationSubscription>(borrow(&receivers))) {
        BaseAutoreleasePool deliveryPool;
        dispatchMessage(subscription->mode(),
                        makeObject<NotificationMessage>(name, data, sender, subscription, done, id));
    }
    if (!count && name->text().find("::") != std::string_view::npos)
        DebugManager::log(LogLevel::Info, "No object responded to method '%s'", name);
}

void NotificationCenter::notify(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                const PN<BaseObject>& sender, Wait wait) {
    if (wait == Wait::No)
        return notify(name, data, sender);
    std::binary_semaphore isDone(0);
    notify(name, data, sender, [&](unsigned) { isDone.release(); });
    isDone.acquire();
}

NN<BaseNumber> NotificationCenter::notifyAfterDelay(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                                    const PN<BaseObject>& sender, double delaySeconds) {
    const auto number = BaseTimer::scheduleWithFreeNumber(
        delaySeconds, NN<BaseObject>(*this),
        [this, name = Owned<BaseString>(name), data = Owned<BaseDictionary>(data), sender = Owned<BaseObject>(sender)] {
            notify(name, data, sender);
        },
        TimerOptions::OneShot);
    if (!number)
        throw BaseException("Timers count exceed 255"_S);
    return BaseNumber::numberWithValue(BaseNumber::valueWithInteger(*number));
}

void NotificationCenter::dispatchMessage(NotificationThread mode, const NN<NotificationMessage>& message) {
    const auto execute = [message = Owned<NotificationMessage>(message)] { message->executeNotification(); };
    switch (mode) {
    case NotificationThread::Default:
    case NotificationThread::Caller:
        return execute();
    case NotificationThread::Center:
        return performOnThread(this, execute);
    case NotificationThread::Subscriber:
        return performOnThread(asThread(message->subscription()->subscriber()), execute);
    case NotificationThread::EventLoopUnlessBackground:
        if (FoundationHooks::isInBackground())
            return;
        [[fallthrough]];
    case NotificationThread::EventLoop:
        return BaseEventLoop::post(execute);
    case NotificationThread::New:
        BaseAsyncLambda::launch(execute);
        return;
    case NotificationThread::Rendering:
        return performOnThread(&getRenderingThread(), execute);
    }
}

// The notification log

bool NotificationCenter::openNotificationLogFile(const PN<BaseString>& fileName) {
    const std::lock_guard lock(logMutex_);
    log_ = fileName ? BaseFile::openAtPath(fileName, BaseFile::CreateReadWrite) : nullptr;
    isLogOpen_ = static_cast<bool>(log_);
    return isLogOpen_;
}

void NotificationCenter::writeToLog(const NN<BaseDictionary>& line) {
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
