/*
 * Links the NotificationCenter to the host's single callback. Each pair of subscriber and name has
 * one subscription object, held both in a registry and in the center; the registry's mutex stays
 * locked while both are changed, so they agree. Deliveries don't take that mutex: they read two
 * atomics, the callback and the subscriber's number, either of which can silence them.
 */
#include "Core/IO/HeadlessInterface/HostSubscriptions.h"

#include "Core/Utility/TextFormat.h"

#include <map>
#include <mutex>
#include <string>

namespace {
constinit std::atomic<HostSubscriptions::Callback> hostCallback{nullptr};

class NotificationSubscriptionHost final : public NotificationSubscription {
public:
    NotificationSubscriptionHost(int64_t subscriberId, const NN<BaseString>& label)
        : NotificationSubscription(NotificationThread::EventLoop), subscriberId_(subscriberId),
          label_(label) {}

    void remove() { subscriberId_ = 0; }

    // NotificationSubscription
    void deliver(const NN<NotificationMessage>& message) override {
        // Both atomics are read once into locals, so that the values tested are the values used,
        // even if another thread removes the subscription or the callback in between.
        const HostSubscriptions::Callback callback = hostCallback;
        const int64_t receiver = subscriberId_;
        if (!receiver || !callback)
            return;
        // A message without data still gives the host valid JSON, that of an empty dictionary.
        const Owned<BaseDictionary> data =
            message->data() ? Owned<BaseDictionary>(message->data()) : makeObject<BaseDictionary>();
        callback(receiver, message->name() ? message->name()->bytes() : nullptr,
                 toStringWithFormat(data, TextFormat::hostJSON)->bytes());
    }
    PN<BaseString> subscriberDescription() const override {
        return BaseString::stringWithFormat("C# %S (%p)", label_,
                                            reinterpret_cast<const void*>(subscriberId_.load()));
    }

private:
    std::atomic<int64_t> subscriberId_; // 0 once removed
    const Owned<BaseString> label_;
};

// Who is subscribed to what. Never destroyed, since the host's threads may call until the process ends.
struct Registry {
    std::mutex mutex; // guards the map; taken before any lock of the notification center
    std::map<std::pair<int64_t, std::string>, Owned<NotificationSubscriptionHost>> subscriptions;
};
Registry& registry() {
    // A local static is initialised once, even when several threads get here first.
    static auto& instance = *new Registry;
    return instance;
}

// The caller holds the registry's mutex. The subscription is silenced first, so that messages
// already on their way find subscriber 0 and are dropped; then the center forgets it. Comparing
// addresses leaves other subscribers to the same name alone.
void removeSubscription(const std::string& name, NotificationSubscriptionHost& subscription) {
    subscription.remove();
    NotificationCenter::sharedInstance()->removeSubscriptions(
        BaseString::stringWithText(name),
        [&](const NN<NotificationSubscription>& present) { return present.get() == &subscription; });
}
} // namespace

void HostSubscriptions::setCallback(Callback callback) {
    hostCallback = callback;
}

void HostSubscriptions::subscribe(int64_t subscriber, const NN<BaseString>& label,
                                  const NN<BaseString>& name) {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    // The index operator adds an empty entry for a new pair, so a null pointer means new. For a
    // pair that is already there the first subscription stays, with its first label.
    auto& subscription = all.subscriptions[{subscriber, std::string(name->text())}];
    if (subscription)
        return;
    subscription = makeObject<NotificationSubscriptionHost>(subscriber, label);
    NotificationCenter::sharedInstance()->addSubscription(name, subscription);
}

void HostSubscriptions::unsubscribe(int64_t subscriber, const NN<BaseString>& name) {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    const auto found = all.subscriptions.find({subscriber, std::string(name->text())});
    if (found == all.subscriptions.end())
        return;
    // The name and the subscription belong to the map entry, so the entry may go only after they
    // have been used.
    removeSubscription(found->first.second, *found->second);
    all.subscriptions.erase(found);
}

void HostSubscriptions::unsubscribeAll(int64_t subscriber) {
    Registry& all = registry();
    const std::lock_guard lock(all.mutex);
    // Pairs sort by subscriber, then by name, and an empty name sorts first, so the entries of one
    // subscriber form a single run. With (5, "A"), (5, "B") and (6, "A"), removing 5 starts at the
    // first, stops at the third and erases two.
    const auto first = all.subscriptions.lower_bound({subscriber, std::string()});
    auto last = first;
    for (; last != all.subscriptions.end() && last->first.first == subscriber; ++last)
        removeSubscription(last->first.second, *last->second);
    all.subscriptions.erase(first, last);
}
