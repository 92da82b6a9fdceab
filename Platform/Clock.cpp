/*
 * Reads the system's two clocks as seconds and lets threads pause.
 */
#include "Platform/Clock.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace {
constexpr double longestSleep =
    1e9; // s, about 31 years; an infinite time would overflow the system's counter
} // namespace

double Platform::wallClockSeconds() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    // Rounds down, before 1970 too: 1.2349 s becomes 1234 ms and then 1.234.
    return static_cast<double>(std::chrono::floor<std::chrono::milliseconds>(now).count()) / 1000;
}

double Platform::monotonicSeconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void Platform::sleepSeconds(double seconds) {
    // NaN fails this comparison too, so it never reaches `sleep_for`.
    if (seconds > 0)
        std::this_thread::sleep_for(std::chrono::duration<double>(std::min(seconds, longestSleep)));
}

void Platform::yieldThread() {
    std::this_thread::yield();
}
