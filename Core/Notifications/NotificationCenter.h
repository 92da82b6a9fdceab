#pragma once

#include "Core/Notifications/NotificationSubscription.h"
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseThread.h"

class BaseFile;

// The engine's one hub of events. Any code posts a notification, a name with optional data and sender; every
// subscription of that name receives it, each on the thread that it has chosen. Safe from any thread.
class NotificationCenter final : public BaseObject, public BaseThread {
public:
    using Function = void(const NN<NotificationMessage>&);

    static NN<NotificationCenter> sharedInstance();
    NotificationCenter();
    ~NotificationCenter() override;

    // Without a function the subscriber's receiveNotification is called. Initial data is delivered at once,
    // before anything else, with the sender under "_sender" in it or the subscriber. The subscription ends
    // with the subscriber.
    void subscribe(const NN<BaseObject>& subscriber, const NN<BaseString>& name,
                   FunctionArgument<Function> function, NotificationThread mode = NotificationThread::Default,
                   const PN<BaseDictionary>& initialData = nullptr);
    void unsubscribe(const WeakRefObject& subscriber, const BaseString& name);

    // The completion is called once with the number of subscriptions, after every delivery has run, failed or
    // been dropped; at once when there is none.
    void notify(const NN<BaseString>& name, const PN<BaseDictionary>& data = nullptr,
                const PN<BaseObject>& sender = nullptr,
                FunctionArgument<void(unsigned)> completion = nullptr);
    // Answers the number of the delayed notification; throws when 256 are waiting already.
    NN<BaseNumber> notifyAfterDelay(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                    const PN<BaseObject>& sender, double delaySeconds);
    bool hasSubscriber(const NN<BaseString>& name) const;

    // Runs the function on the thread that the mode names. The subscriber matters only to the mode that asks
    // for its thread; without one nothing runs there.
    void perform(NotificationThread mode, const PN<BaseObject>& subscriber,
                 FunctionArgument<void()> function);

    // For subscriptions of other kinds, such as the host's.
    void addSubscription(const NN<BaseString>& name, const NN<NotificationSubscription>& subscription);
    uint32_t removeSubscriptions(const NN<BaseString>& name,
                                 FunctionRef<bool(const NN<NotificationSubscription>&)> isRemoved);

    // The log of notifications: a line of JSON for each, and one for each delivery with its duration. Closes
    // the open log; opens a new one unless the name is null. Answers whether a log is open.
    bool openNotificationLogFile(const PN<BaseString>& fileName);
    // What the setting "debug.logNotifications" asks for: a log in the documents folder. Off closes only that
    // one, so that a log which was asked for otherwise survives a setting that was never made.
    void applyLogSetting(bool isOn);
    void writeToLog(const NN<BaseDictionary>& line);
    static NN<BaseString> currentThreadLabel();
    // Class and address; null for null.
    static PN<BaseString> descriptionOf(const PN<BaseObject>& object);

    // BaseObject
    LiteralString getClass() const override;

protected:
    // BaseThread
    void run() override;

private:
    void dispatchMessage(NotificationThread mode, const NN<NotificationMessage>& message);
    PN<BaseArray> subscriptionsFor(const NN<BaseString>& name) const;
    bool replaceLog(const PN<BaseString>& fileName); // under the log's mutex

    const Owned<BaseDictionary> subscriptions_ = makeObject<BaseDictionary>(); // arrays by notification name
    std::once_flag threadStart_; // by the first delivery that needs the center's own thread

    std::atomic<bool> isLogOpen_{false};
    std::atomic<uint32_t> logCounter_{0};
    std::mutex logMutex_; // guards everything below: whole lines, and none into a closed log
    Owned<BaseFile> log_;
    bool isLogOfSetting_ = false;
};
