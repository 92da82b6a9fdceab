#include "Platform/Timer.h"

#include <asio/steady_timer.hpp>
#include <asio/thread_pool.hpp>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace Platform {

namespace {
// Never destroyed: a timer may still fire while the process exits.
asio::thread_pool& timerThreads() {
    constexpr size_t threadCount = 4;
    static auto& threads = *new asio::thread_pool(threadCount);
    return threads;
}
} // namespace

struct Timer::State : std::enable_shared_from_this<State> {
    State(uint32_t delayMilliseconds, Repeat repeat, std::function<void()> function)
        : delay(delayMilliseconds), repeats(repeat == Repeat::Yes && delayMilliseconds > 0),
          callback(std::move(function)) {}

    void waitUntil(std::chrono::steady_clock::time_point instant) { // under the mutex
        timer.expires_at(instant);
        timer.async_wait([self = shared_from_this()](const asio::error_code& error) {
            if (!error)
                self->fire();
        });
    }
    void fire();

    const std::chrono::milliseconds delay;
    const bool repeats;
    const std::function<void()> callback;

    std::mutex mutex; // guards everything below
    std::condition_variable callEnded;
    asio::steady_timer timer{timerThreads()};
    bool isCalling = false;
    bool isStopped = false;

    // The timer whose call runs on this thread.
    static constinit thread_local State* firing;
};

constinit thread_local Timer::State* Timer::State::firing = nullptr;

void Timer::State::fire() {
    {
        const std::lock_guard lock(mutex);
        if (isStopped)
            return;
        isCalling = true;
    }
    firing = this;
    callback();
    firing = nullptr;

    const std::lock_guard lock(mutex);
    isCalling = false;
    callEnded.notify_all();
    // A call that took longer than the delay puts the next one off, so a slow function can't occupy all
    // threads.
    if (repeats && !isStopped)
        waitUntil(std::max(timer.expiry() + delay, std::chrono::steady_clock::now()));
}

Timer::Timer(uint32_t delayMilliseconds, Repeat repeat, std::function<void()> callback)
    : state_(std::make_shared<State>(delayMilliseconds, repeat, std::move(callback))) {}

void Timer::start() {
    const std::lock_guard lock(state_->mutex);
    if (!state_->isStopped)
        state_->waitUntil(std::chrono::steady_clock::now() + state_->delay);
}

void Timer::stop() {
    std::unique_lock lock(state_->mutex);
    state_->isStopped = true;
    state_->timer.cancel();
    if (State::firing != state_.get())
        state_->callEnded.wait(lock, [&] { return !state_->isCalling; });
}

} // namespace Platform
