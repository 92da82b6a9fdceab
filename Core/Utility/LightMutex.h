#pragma once

#include <atomic>
#include <cstdint>

// The reader/writer lock inside every container: four bytes, and no system call while it is free or briefly
// held. Many readers or one writer hold it. A reader enters whenever no writer holds it, also while one
// waits, so a thread may take the read lock again that it already holds. It must not ask for the write lock
// then. Used only through ReadGuard and WriteGuard.
class LightMutex {
public:
    constexpr LightMutex() = default;
    LightMutex(const LightMutex&) = delete;
    LightMutex& operator=(const LightMutex&) = delete;

    // What the lock asks of services that stand above it, and its times. Tests shorten the times.
    struct Hooks {
        // Reports a wait that passed `threshold` seconds, in the log, with the number of readers that hold
        // the lock, or `heldByWriter`.
        void (*reportWait)(const void* lock, bool forWriting, double threshold, uint32_t holders) = nullptr;
        // Whether a writer may wait beyond its limit: in the background, or under simulated time.
        bool (*mayWaitForEver)() = nullptr;
        double firstWarningAfter = 1; // seconds; doubles after each warning
        double writerLimit = 900; // seconds; then a deadlock becomes a crash that leaves a trail in the log
    };
    static Hooks hooks;
    static constexpr uint32_t heldByWriter = 0xFFFF0000;

private:
    friend class ReadGuard;
    friend class WriteGuard;

    // The top bit is the writer, the lower ones count readers. Entering is one addition, which does not have
    // to be repeated when other readers come at the same time. A reader that met a writer takes its addition
    // back, so the writer leaves by subtracting its bit: storing 0 would lose readers that are just being
    // turned away.
    static constexpr uint32_t writerBit = 0x80000000;
    // Set while threads read the lock all the time. The word would then travel between their cores at every
    // change, so a reader takes a seat that belongs to its thread instead of being counted.
    static constexpr uint32_t crowdedBit = 0x40000000;
    using Seat = std::atomic<const LightMutex*>;

    // Answers the seat taken, or null when the reader was counted.
    Seat* readLock() {
        if (word_.load(std::memory_order_relaxed) & crowdedBit)
            if (Seat* seat = takeSeat())
                return seat;
        const uint32_t word = word_.fetch_add(1, std::memory_order_acquire);
        if (word & writerBit) {
            word_.fetch_sub(1, std::memory_order_relaxed);
            waitForReadLock();
        } else if (word) {
            noteMeeting();
        }
        return nullptr;
    }
    void readUnlock(Seat* seat) {
        if (seat)
            seat->store(nullptr, std::memory_order_release);
        else
            word_.fetch_sub(1, std::memory_order_release);
    }
    void writeLock() {
        if (!tryWriteLock())
            waitForWriteLock();
    }
    void writeUnlock() { word_.fetch_sub(writerBit, std::memory_order_release); }

    bool tryReadLock();
    bool tryWriteLock() {
        uint32_t word = 0;
        return word_.compare_exchange_strong(word, writerBit, std::memory_order_acquire,
                                             std::memory_order_relaxed) ||
               (word == crowdedBit && tryCrowdedWriteLock());
    }
    struct SeatRow;
    Seat* takeSeat();   // null when it is taken, or a writer came
    void noteMeeting(); // of two readers
    bool tryCrowdedWriteLock();
    uint32_t holders() const;
    void waitForReadLock();
    void waitForWriteLock();
    template <class Attempt>
    void wait(bool forWriting, Attempt attempt);

    std::atomic<uint32_t> word_{0};
};

// Holds the read lock while it lives.
class ReadGuard {
public:
    explicit ReadGuard(LightMutex& mutex) : mutex_(mutex), seat_(mutex.readLock()) {}
    ~ReadGuard() { mutex_.readUnlock(seat_); }
    ReadGuard(const ReadGuard&) = delete;
    ReadGuard& operator=(const ReadGuard&) = delete;

private:
    LightMutex& mutex_;
    LightMutex::Seat* const seat_;
};

// Holds the write lock while it lives. No object may be released and no callback run under it.
class WriteGuard {
public:
    explicit WriteGuard(LightMutex& mutex) : mutex_(mutex) { mutex_.writeLock(); }
    ~WriteGuard() { mutex_.writeUnlock(); }
    WriteGuard(const WriteGuard&) = delete;
    WriteGuard& operator=(const WriteGuard&) = delete;

private:
    LightMutex& mutex_;
};
