#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace Platform {

// Calls a function after a delay, once or again and again, on one of a few threads that all timers share. One
// call ends before the next one begins.
class Timer {
public:
    enum class Repeat { No, Yes }; // a repeating timer needs a delay above 0, and calls once without one

    Timer(uint32_t delayMilliseconds, Repeat repeat, std::function<void()> callback);
    ~Timer() { stop(); }
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;

    void start(); // does nothing after stop
    // No call begins after this. Waits for the end of a running call, unless it is called from within that.
    void stop();

private:
    struct State;
    const std::shared_ptr<State> state_;
};

} // namespace Platform
