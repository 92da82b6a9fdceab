#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseFunction.h"
#include "Core/Utility/NotificationThread.h"
#include "Core/Utility/WeakRefObject.h"

class NotificationMessage;

// One subscriber of one notification name, and the thread it wants to hear on.
class NotificationSubscription : public BaseObject {
public:
    NotificationThread mode() const { return mode_; }

    virtual void deliver(const NN<NotificationMessage>& message) = 0;
    // For the notification log; null when the subscriber is gone.
    virtual PN<BaseString> subscriberDescription() const = 0;
    // The subscribing object, when there is one and it lives.
    virtual PN<BaseObject> subscriber() const { return nullptr; }
    // Whether the subscription is that of this object. Compares addresses, since resolving the reference
    // could destroy the object, whose destructor then ends its subscriptions.
    virtual bool isOf(const WeakRefObject&) const { return false; }

protected:
    explicit NotificationSubscription(NotificationThread mode) : mode_(mode) {}

private:
    const NotificationThread mode_;
};

// An object of the engine that hears a notification, as long as it lives: through the function, or without
// one through its receiveNotification.
class NotificationSubscriptionCPP final : public NotificationSubscription {
public:
    using Function = BaseFunction<void(const NN<NotificationMessage>&)>;

    NotificationSubscriptionCPP(NotificationThread mode, const NN<WeakRefObject>& subscriber,
                                Owned<Function> function)
        : NotificationSubscription(mode), subscriber_(subscriber), function_(std::move(function)) {}

    // NotificationSubscription
    void deliver(const NN<NotificationMessage>& message) override;
    PN<BaseString> subscriberDescription() const override;
    PN<BaseObject> subscriber() const override { return WeakRefObject::get(subscriber_); }
    bool isOf(const WeakRefObject& object) const override { return subscriber_.get() == &object; }

private:
    const Owned<WeakRefObject> subscriber_;
    const Owned<Function> function_;
};

// A notification on its way to one subscription.
class NotificationMessage final : public BaseObject {
public:
    // `completion` is let go after the delivery, or with the message when that is dropped. `id` is the
    // notification's number in the notification log, 0 while none is open.
    NotificationMessage(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                        const PN<BaseObject>& sender, const NN<NotificationSubscription>& subscription,
                        const PN<BaseObject>& completion = nullptr, uint32_t id = 0);

    const PN<BaseString>& name() const { return name_; }
    const PN<BaseDictionary>& data() const { return data_; }
    PN<BaseObject> sender() const { return WeakRefObject::get(sender_); }
    const NN<NotificationSubscription>& subscription() const { return subscription_; }

    // Delivers on the calling thread; what the subscriber throws is logged.
    void executeNotification();

private:
    void writeToLog(double start) const;

    const Owned<BaseString> name_;
    const Owned<BaseDictionary> data_;
    const Owned<WeakRefObject> sender_;
    const Owned<NotificationSubscription> subscription_;
    Owned<BaseObject> completion_;
    const uint32_t id_;
};
