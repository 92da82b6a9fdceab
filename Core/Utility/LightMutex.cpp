#include "Core/Utility/LightMutex.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"

#include <chrono>
#include <cstdlib>
#include <thread>

namespace {
constexpr int attemptsPerRound = 100;
constexpr double secondsWithoutSleep = 0.001; // a short critical section never puts a thread to sleep

void logWait(const void* lock, bool forWriting, double threshold, uint32_t word) {
    if (forWriting)
        DebugManager::log(LogLevel::Error,
                          "Could not acquire WRITE lock on LightMutex %p during > %.0f s (cnt=%d)", lock,
                          threshold, word);
    else
        DebugManager::log(LogLevel::Error, "Could not acquire READ lock on LightMutex %p during > %.0f s",
                          lock, threshold);
}
} // namespace

constinit LightMutex::Hooks LightMutex::hooks = {
    .reportWait = logWait,
    .mayWaitForEver = [] { return BaseDate::isSimulatedTime() || FoundationHooks::isInBackground(); },
};

bool LightMutex::tryReadLock() {
    uint32_t word = word_.load(std::memory_order_relaxed);
    return !(word & writerBit) &&
           word_.compare_exchange_weak(word, word + 1, std::memory_order_acquire, std::memory_order_relaxed);
}

void LightMutex::waitForReadLock() {
    wait(false, [this] { return tryReadLock(); });
}

void LightMutex::waitForWriteLock() {
    wait(true, [this] { return tryWriteLock(); });
}

template <class Attempt>
void LightMutex::wait(bool forWriting, Attempt attempt) {
    // The monotonic clock: a wall clock that is set forward would end the process for a wait that never was.
    const auto start = std::chrono::steady_clock::now();
    double warningAfter = hooks.firstWarningAfter;
    for (;;) {
        for (int i = 0; i < attemptsPerRound; ++i)
            if (attempt())
                return;
        std::this_thread::yield();
        const double elapsed =
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        if (elapsed <= secondsWithoutSleep)
            continue;
        if (elapsed > warningAfter) {
            hooks.reportWait(this, forWriting, warningAfter, word_.load(std::memory_order_relaxed));
            warningAfter *= 2;
        }
        if (forWriting && elapsed > hooks.writerLimit && !hooks.mayWaitForEver())
            std::abort();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}
