#pragma once

#include "Core/Notifications/NotificationCenter.h"

// The host's subscriptions to the engine's notifications: subscribers are numbers that the host chooses.
// Messages reach the host's one callback on the thread that runs the event loop. Safe from any thread.
class HostSubscriptions {
public:
    using Callback = void (*)(int64_t subscriber, const char* name, const char* json);

    // Null switches deliveries off.
    static void setCallback(Callback callback);

    // A second subscription of one subscriber to one name changes nothing. Subscriber 0 stands for "removed"
    // and never hears anything.
    static void subscribe(int64_t subscriber, const NN<BaseString>& label, const NN<BaseString>& name);
    // Messages that are still waiting for the event loop are dropped.
    static void unsubscribe(int64_t subscriber, const NN<BaseString>& name);
    static void unsubscribeAll(int64_t subscriber);
};
