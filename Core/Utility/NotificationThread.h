#pragma once

#include <cstdint>

// The thread that delivers a notification, a change of a setting or the firing of a timer.
enum class NotificationThread : uint8_t {
    Default = 0,
    Caller = 1,
    Center = 2,
    Subscriber = 3, // the thread that the subscriber belongs to
    EventLoop = 4,
    NewThread = 5,
    Rendering = 6,
    EventLoopUnlessBackground = 7,
};
