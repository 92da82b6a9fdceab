#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

// What the engine says to a request, in lines as a request file writes them.
//
// It belongs to the thread that makes it, which sends the requests and runs the event loop. What the engine
// says on other threads waits for the event loop's next step: so a notification that it sent before comes
// first, however fast either thread is.
class Transcript {
public:
    struct Limits {
        std::chrono::milliseconds notification = std::chrono::seconds(30);
        std::chrono::milliseconds completion = std::chrono::minutes(10);
    };

    Transcript() = default;
    explicit Transcript(const Limits& limits) : limits_(limits) {}

    // Adds a line. From any thread.
    void add(std::string line);

    // For exported functions that return at once and answer when their work is done: call the first before
    // such a function, and let its callback call the second, from any thread.
    void expectCompletion();
    void complete(const std::string& text);

    // Runs the event loop until every expected completion has come, and as many lines as `expected` has when
    // the last of them is a notification, or until the limits. Returns what was said since the last call.
    std::vector<std::string> take(const std::vector<std::string>& expected,
                                  const std::function<void()>& runEventLoopOnce);

private:
    bool isCompletionMissing() const;
    void step(const std::function<void()>& runEventLoopOnce);

    const std::thread::id ownThread_ = std::this_thread::get_id();
    const Limits limits_;
    std::vector<std::string> said_; // used by the own thread only

    mutable std::mutex lock_; // guards everything below
    std::vector<std::string> saidElsewhere_;
    int missingCompletions_ = 0;
};
