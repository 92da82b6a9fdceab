/*
 * Puts lines from several threads into one order and waits for those still due. The own thread
 * writes to its list directly; lines from other threads wait under the lock until step has run the
 * event loop once. take repeats step until nothing is due or the limits have passed, then empties
 * the list.
 */
#include "Host/Transcript.h"

#include <algorithm>
#include <iterator>
#include <utility>

void Transcript::add(std::string line) {
    if (std::this_thread::get_id() == ownThread_) {
        said_.push_back(std::move(line));
        return;
    }
    const std::lock_guard guard(lock_);
    saidElsewhere_.push_back(std::move(line));
}

void Transcript::expectCompletion() {
    const std::lock_guard guard(lock_);
    ++missingCompletions_;
}

void Transcript::complete(const std::string& text) {
    add("< " + text);
    // The line is added before the count drops, so whoever sees no completion missing gets the
    // line with the next step.
    const std::lock_guard guard(lock_);
    --missingCompletions_;
}

bool Transcript::isCompletionMissing() const {
    const std::lock_guard guard(lock_);
    return missingCompletions_ > 0;
}

void Transcript::step(const std::function<void()>& runEventLoopOnce) {
    std::vector<std::string> earlier;
    {
        // Released before the event loop runs, since a handler that calls complete needs this lock
        // too.
        const std::lock_guard guard(lock_);
        earlier.swap(saidElsewhere_);
    }
    runEventLoopOnce();
    std::ranges::move(earlier, std::back_inserter(said_));
}

std::vector<std::string> Transcript::take(const std::vector<std::string>& expected,
                                          const std::function<void()>& runEventLoopOnce) {
    const auto start = std::chrono::steady_clock::now();
    const bool endsWithNotification = !expected.empty() && expected.back().starts_with('!');
    for (;;) {
        // Asked first: the step then takes what the last completion said.
        const bool isCompletionDue = isCompletionMissing();
        step(runEventLoopOnce);
        const auto passed = std::chrono::steady_clock::now() - start;
        // Lines are only counted here, not compared.
        const bool isNotificationDue = endsWithNotification && said_.size() < expected.size();
        if (!(isCompletionDue && passed < limits_.completion) &&
            !(isNotificationDue && passed < limits_.notification))
            return std::exchange(said_, {});
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}
