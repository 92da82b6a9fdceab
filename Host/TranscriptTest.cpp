/*
 * Runs a transcript against a real second thread, with a counter in place of an event loop. One
 * test checks the order of lines over many timings, the other that waiting ends at the limits.
 */
#include "Host/Transcript.h"

#include <gmock/gmock.h>

#include <atomic>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(TranscriptThreads, waitsForCompletionsAndKeepsTheOrder) {
    Transcript transcript;
    std::atomic<int> posted = 0; // notifications that wait for the event loop
    const auto runEventLoopOnce = [&] {
        for (int count = posted.exchange(0); count > 0; --count)
            transcript.add("! 7 progress {}");
    };
    for (int round = 0; round < 50; ++round) {
        transcript.expectCompletion();
        transcript.add("< started");
        std::thread job([&] {
            // From 0 to 1.9 ms, so that the job finishes at different points of the loop in take.
            std::this_thread::sleep_for(std::chrono::microseconds(100 * (round % 20)));
            transcript.add("< half");
            // Raised before the completion: the step that takes "< done" runs the event loop first
            // and so puts the notification ahead of it.
            ++posted;
            transcript.complete("done");
        });
        const std::vector<std::string> said = transcript.take({}, runEventLoopOnce);
        // A failed assertion leaves the function, and destroying a thread that isn't joined would
        // end the program.
        job.join();
        ASSERT_EQ(said.size(), 4u);
        EXPECT_EQ(said.front(), "< started");
        EXPECT_EQ(said.back(), "< done");
        EXPECT_THAT(said, testing::Contains("! 7 progress {}"));
    }
}

TEST(TranscriptThreads, whatNeverComesEndsTheWaiting) {
    Transcript transcript(
        {.notification = std::chrono::milliseconds(20), .completion = std::chrono::milliseconds(20)});
    int steps = 0;
    const auto runEventLoopOnce = [&] { ++steps; };
    EXPECT_THAT(transcript.take({"< a"}, runEventLoopOnce), IsEmpty());
    EXPECT_EQ(steps, 1); // answers come before the function returns
    EXPECT_THAT(transcript.take({"! 7 surfaced {}"}, runEventLoopOnce), IsEmpty());
    transcript.expectCompletion();
    EXPECT_THAT(transcript.take({"< done"}, runEventLoopOnce), IsEmpty());
    // Late, it counts as an answer to the next request, where nobody expects it.
    std::thread([&] { transcript.complete("late"); }).join();
    // The late call brought the count back to 0, so one step is enough.
    EXPECT_THAT(transcript.take({}, runEventLoopOnce), ElementsAre("< late"));
}
