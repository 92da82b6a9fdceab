/*
 * Lets three threads subscribe, notify and unsubscribe at once, to bring out races and deadlocks
 * between the registry and the center.
 */
#include "Core/IO/HeadlessInterface/HostSubscriptions.h"

#include <gtest/gtest.h>

#include <thread>

TEST(HostSubscriptionsThreads, subscribersComeAndGoWhileTheEngineNotifies) {
    const auto name = [] { return "PlanChanged"_S; };
    std::vector<std::thread> threads;
    // Subscriber 5 appears twice so that two threads compete for one entry.
    for (const int64_t subscriber : {5, 5, 6})
        threads.emplace_back([=] {
            for (int round = 0; round < 1000; ++round) {
                BaseAutoreleasePool pool;
                HostSubscriptions::subscribe(subscriber, "a screen"_S, name());
                NotificationCenter::sharedInstance()->notify(name());
                if (round % 2)
                    HostSubscriptions::unsubscribe(subscriber, name());
                else
                    HostSubscriptions::unsubscribeAll(subscriber);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // Each round ends by unsubscribing, so nobody is left whatever the order of the threads.
    EXPECT_FALSE(NotificationCenter::sharedInstance()->hasSubscriber(name()));
}
