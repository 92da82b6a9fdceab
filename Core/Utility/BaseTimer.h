#pragma once

#include "Core/Utility/BaseFunction.h"
#include "Platform/Timer.h"

#include <optional>

class WeakRefObject;

namespace TimerOptions {
constexpr uint8_t EventLoop = 1;    // the function runs on the host's main thread
constexpr uint8_t OwnersThread = 2; // the function runs on the owner, which is a BaseThread
constexpr uint8_t OneShot = 4;      // fires once; other timers fire again and again until they are cancelled
constexpr uint8_t CallAtOnce = 8;   // also calls the function while scheduling
constexpr uint8_t NotInBackground = 16; // a firing does nothing while the application is in the background
} // namespace TimerOptions

// Runs a function after a delay on behalf of an owner, which keeps its timers by number. A timer never keeps
// its owner alive, and none of them fires once the owner is gone. Without options the function runs on a
// thread of the timers: there are few of them for all timers, so it must be short.
class BaseTimer final : public BaseObject {
public:
    // Replaces the owner's timer of that number.
    static void schedule(double delaySeconds, const NN<BaseObject>& owner, FunctionArgument<void()> function,
                         uint8_t number, uint8_t options = 0);
    // Takes the lowest number that the owner has free; schedules nothing when all 256 are taken.
    static std::optional<uint8_t> scheduleWithFreeNumber(double delaySeconds, const NN<BaseObject>& owner,
                                                         FunctionArgument<void()> function, uint8_t options);
    // Waits for a running call, unless it is the function itself that cancels. No firing follows; only what
    // one has already sent to the event loop or the owner's thread still runs there.
    static void cancel(const NN<BaseObject>& owner, uint8_t number);

    BaseTimer(double delaySeconds, const NN<BaseObject>& owner, Owned<BaseFunction<void()>> function,
              uint8_t number, uint8_t options);

private:
    static Owned<BaseFunction<void()>> prepareFunction(const NN<BaseObject>& owner,
                                                       Owned<BaseFunction<void()>> function, uint8_t options);
    void fire();

    const Owned<WeakRefObject> owner_;
    const Owned<BaseFunction<void()>> function_;
    const uint8_t number_;
    const uint8_t options_;
    Platform::Timer timer_;
};
