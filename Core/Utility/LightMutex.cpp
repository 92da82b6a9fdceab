#include "Core/Utility/LightMutex.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

namespace {
constexpr int attemptsPerRound = 100;
constexpr double secondsWithoutSleep = 0.001; // a short critical section never puts a thread to sleep

void logWait(const void* lock, bool forWriting, double threshold, uint32_t holders) {
    if (forWriting)
        DebugManager::log(LogLevel::Error,
                          "Could not acquire WRITE lock on LightMutex %p during > %.0f s (cnt=%d)", lock,
                          threshold, holders);
    else
        DebugManager::log(LogLevel::Error, "Could not acquire READ lock on LightMutex %p during > %.0f s",
                          lock, threshold);
}
} // namespace

constinit LightMutex::Hooks LightMutex::hooks = {
    .reportWait = logWait,
    .mayWaitForEver = [] { return BaseDate::isSimulatedTime() || FoundationHooks::isInBackground(); },
};

// A row of seats for each thread, which no other core touches as long as there are enough rows, and in it a
// column by the lock's address. A thread that reads a lock twice finds its seat taken the second time and is
// counted instead.
struct alignas(64) LightMutex::SeatRow {
    static constexpr size_t rowCount = 64, columnCount = 8;

    Seat seats[columnCount] = {};

    static SeatRow rows[rowCount];
    static size_t columnOf(const LightMutex* lock) {
        return reinterpret_cast<uintptr_t>(lock) * 0x9E3779B97F4A7C15 >> 61; // the top bits mix all others
    }
};
constinit LightMutex::SeatRow LightMutex::SeatRow::rows[rowCount];

LightMutex::Seat* LightMutex::takeSeat() {
    static std::atomic<size_t> threadCount{0};
    static thread_local const size_t row = threadCount++ % SeatRow::rowCount;
    Seat& seat = SeatRow::rows[row].seats[SeatRow::columnOf(this)];
    const LightMutex* none = nullptr;
    if (!seat.compare_exchange_strong(none, this))
        return nullptr;
    // Either this sees a writer that came meanwhile, or the writer sees the seat.
    if ((word_.load() & (crowdedBit | writerBit)) == crowdedBit)
        return &seat;
    seat.store(nullptr, std::memory_order_release);
    return nullptr;
}

void LightMutex::noteMeeting() {
    constexpr unsigned meetingsOfACrowd = 64; // worth it, though the next writer has to look at all seats
    static thread_local unsigned meetings = 0;
    if (++meetings % meetingsOfACrowd == 0)
        word_.fetch_or(crowdedBit);
}

// Ends the crowd, once everybody has left their seat. New readers are held back meanwhile, but only for some
// microseconds: one that has a seat may be about to read again, and would wait for itself.
bool LightMutex::tryCrowdedWriteLock() {
    uint32_t word = crowdedBit;
    if (!word_.compare_exchange_strong(word, crowdedBit | writerBit))
        return false;
    const size_t column = SeatRow::columnOf(this);
    int looksLeft = 2000;
    for (const SeatRow& row : SeatRow::rows) {
        while (row.seats[column].load() == this) {
            if (--looksLeft)
                continue;
            word_.fetch_sub(writerBit, std::memory_order_release);
            return false;
        }
    }
    word_.fetch_sub(crowdedBit, std::memory_order_relaxed);
    return true;
}

uint32_t LightMutex::holders() const {
    const uint32_t word = word_.load(std::memory_order_relaxed);
    if (word & writerBit)
        return heldByWriter;
    const size_t column = SeatRow::columnOf(this);
    const auto seated = std::ranges::count_if(
        SeatRow::rows, [&](const SeatRow& row) { return row.seats[column].load() == this; });
    return (word & ~crowdedBit) + static_cast<uint32_t>(seated);
}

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
            hooks.reportWait(this, forWriting, warningAfter, holders());
            warningAfter *= 2;
        }
        if (forWriting && elapsed > hooks.writerLimit && !hooks.mayWaitForEver())
            std::abort();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}
