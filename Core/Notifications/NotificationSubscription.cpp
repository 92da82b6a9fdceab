/*
 * Carries a message through its delivery: executeNotification calls the subscription under an
 * exception guard, writes the log line if the notification has a number, and then releases the
 * completion. Subscriber and sender are held weakly, so either may be gone when a posted message
 * finally runs.
 */
#include "Core/Notifications/NotificationSubscription.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/ExceptionGuard.h"

// Subscriptions

void NotificationSubscriptionCPP::deliver(const NN<NotificationMessage>& message) {
    // Resolved once, so the test and the call concern the same object. A message for a dead
    // subscriber ends here quietly.
    const PN<BaseObject> living = subscriber();
    if (!living)
        return;
    if (function_)
        (*function_)(message);
    else
        living->receiveNotification(message->name().nonNull(), message->data(), message->sender());
}

PN<BaseString> NotificationSubscriptionCPP::subscriberDescription() const {
    return NotificationCenter::descriptionOf(subscriber());
}

// Messages

NotificationMessage::NotificationMessage(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                         const PN<BaseObject>& sender,
                                         const NN<NotificationSubscription>& subscription,
                                         const PN<BaseObject>& completion, uint32_t id)
    : name_(name), data_(data), sender_(sender ? sender->getWeakReference() : PN<WeakRefObject>()),
      subscription_(subscription), completion_(completion), id_(id) {}

void NotificationMessage::executeNotification() {
    BaseAutoreleasePool pool;
    // Number 0 means that the notification was not logged, so the clock is not read.
    const double start = id_ ? BaseDate::getTimestamp() : 0;
    runGuarded("NotificationMessage::executeNotification",
               [&] { subscription_->deliver(NN<NotificationMessage>(*this)); });
    if (id_)
        writeToLog(start);
    // Released here because the message itself may live longer, and last so that the log line
    // precedes the completion.
    completion_ = nullptr;
}

void NotificationMessage::writeToLog(double start) const {
    const UnitValue<Dimension::time> duration{BaseDate::getTimestamp() - start};
    NotificationCenter::sharedInstance()->writeToLog(BaseDictionary::dictionaryWithKeysAndValues({
        {"msg", name_},
        {"id", id_},
        {"ts", start},
        {"duration", BaseString::stringWithFormat("% 4k", duration)},
        {"thread", NotificationCenter::currentThreadLabel()},
        {"owner", subscription_->subscriberDescription()},
    }));
}
