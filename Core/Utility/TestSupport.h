#pragma once

#include "Core/Utility/DebugManager.h"

#include <chrono>
#include <mutex>
#include <thread>

// What the tests of several classes need.

// An object that counts its destruction: `makeObject<LifetimeProbe>(deaths)`.
class LifetimeProbe : public BaseObject {
public:
    explicit LifetimeProbe(std::atomic<int>& deaths) : deaths_(deaths) {}
    ~LifetimeProbe() override { ++deaths_; }

private:
    std::atomic<int>& deaths_;
};

// Waits for what other threads bring about; false when it takes longer than any sound run.
template <class Condition>
bool comesTrue(Condition condition) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    return true;
}

// Collects what any thread logs while it lives, a line such as "Warning: text" for each message.
class LogCapture {
public:
    explicit LogCapture(LogLevel highestLevel = LogLevel::Warning,
                        const NN<BaseString>& lineFormat = "%S: %m\n"_S) {
        output_->setLevel(highestLevel);
        output_->setLineFormat(lineFormat);
        output_->start();
    }
    std::string text() const {
        const std::lock_guard guard(output_->mutex);
        return output_->text;
    }

private:
    struct Output final : DebugManager {
        void write(LogLevel, const NN<BaseString>& line) override {
            const std::lock_guard guard(mutex);
            text += line->text();
        }
        std::mutex mutex;
        std::string text;
    };

    const Owned<Output> output_ = makeObject<Output>();
};
