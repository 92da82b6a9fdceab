#include "Core/Utility/LightMutex.h"

#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <optional>
#include <thread>

namespace {
// Runs the rest of the test with other hooks.
class HookChange {
public:
    ~HookChange() { LightMutex::hooks = original_; }

private:
    const LightMutex::Hooks original_ = LightMutex::hooks;
};

using namespace std::chrono_literals;

struct Lock {
    LightMutex mutex;
    std::atomic<bool> isWritten = false;

    // Readers that meet often get seats, until somebody writes.
    void letReadersMeet() {
        for (int meetings = 0; meetings < 100; ++meetings)
            ReadGuard outer(mutex), inner(mutex);
    }
    std::thread startWriter() {
        return std::thread([this] {
            WriteGuard guard(mutex);
            isWritten = true;
        });
    }
};
} // namespace

TEST(LightMutexThreads, readersEnterWhileAWriterWaits) {
    for (const bool isCrowded : {false, true}) {
        Lock lock;
        if (isCrowded)
            lock.letReadersMeet();
        std::optional<ReadGuard> first(lock.mutex), second(lock.mutex);
        std::thread writer = lock.startWriter();
        std::this_thread::sleep_for(5ms); // the writer is asleep by then
        { ReadGuard third(lock.mutex); }
        second.reset();
        std::this_thread::sleep_for(5ms);
        EXPECT_FALSE(lock.isWritten);
        first.reset();
        writer.join();
        EXPECT_TRUE(lock.isWritten);
    }
}

TEST(LightMutexThreads, writersExcludeEverybody) {
    LightMutex mutex;
    int64_t value = 0, copy = 0; // equal whenever the lock is free or held for reading
    std::atomic<int> differences = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 20000; ++round) {
                WriteGuard guard(mutex);
                ++value;
                ++copy;
            }
        });
        threads.emplace_back([&] {
            for (int round = 0; round < 20000; ++round) {
                ReadGuard guard(mutex);
                differences += value != copy;
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(value, 60000);
    EXPECT_EQ(differences, 0);
}

TEST(LightMutexThreads, reportsEachThresholdOfAWaitOnce) {
    const HookChange restoresHooks;
    static std::atomic<int> reports;
    static std::vector<double> thresholds;
    reports = 0;
    thresholds.clear();
    LightMutex::hooks.firstWarningAfter = 0.01;
    LightMutex::hooks.reportWait = [](const void*, bool, double threshold, uint32_t) {
        thresholds.push_back(threshold);
        ++reports;
    };
    Lock lock;
    std::optional<WriteGuard> held(lock.mutex);
    std::thread reader([&] { ReadGuard guard(lock.mutex); });
    while (reports < 3)
        std::this_thread::yield();
    held.reset();
    reader.join();
    thresholds.resize(3); // the reader may have passed another one
    EXPECT_THAT(thresholds, testing::ElementsAre(0.01, 0.02, 0.04));
}

TEST(LightMutexThreads, longWaitsAreLogged) {
    const HookChange restoresHooks;
    LightMutex::hooks.firstWarningAfter = 0.01;
    for (const bool isCrowded : {false, true}) {
        const LogCapture log;
        Lock lock;
        if (isCrowded)
            lock.letReadersMeet();
        std::optional<ReadGuard> held(lock.mutex);
        std::thread writer = lock.startWriter();
        while (log.text().empty())
            std::this_thread::yield();
        held.reset();
        writer.join();
        EXPECT_THAT(log.text(),
                    testing::ContainsRegex("^Error: Could not acquire WRITE lock on LightMutex 0x[0-9a-f]+ "
                                           "during > 0 s \\(cnt=1\\)\n"));
    }
}

TEST(LightMutexDeathTest, aDeadlockedWriterEndsTheProcess) {
    const HookChange restoresHooks;
    LightMutex::hooks.writerLimit = 0.05;
    LightMutex mutex;
    ReadGuard held(mutex);
    EXPECT_EXIT(WriteGuard waitsForItself(mutex), testing::KilledBySignal(SIGABRT), "");
}

TEST(LightMutexThreads, aWriterWaitsOnInTheBackground) {
    const HookChange restoresHooks;
    static std::atomic<int> questions;
    questions = 0;
    LightMutex::hooks.writerLimit = 0.01;
    LightMutex::hooks.mayWaitForEver = [] { return ++questions > 0; };
    Lock lock;
    std::optional<ReadGuard> held(lock.mutex);
    std::thread writer = lock.startWriter();
    while (questions < 2)
        std::this_thread::yield();
    held.reset();
    writer.join();
    EXPECT_TRUE(lock.isWritten);
}
