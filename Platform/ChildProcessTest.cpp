/*
 * Runs real programs, mostly short shell scripts, and checks the bytes, messages and exit codes
 * that come back. A `wait` that returns nothing shows that a signal ended the program or that the
 * system had already collected it.
 */
#include "Platform/ChildProcess.h"

#include "Core/Utility/TestSupport.h"
#include "Platform/Files.h"

#include <gtest/gtest.h>

#include <csignal>

#include <unistd.h>

using Platform::ChildProcess;

namespace {

void ignoreMessage(const std::string&) {}

std::unique_ptr<ChildProcess> startShell(const std::string& script) {
    return ChildProcess::start("/bin/sh", {"-c", script}, ignoreMessage);
}

TEST(ChildProcessThreads, passesAllThatIsWrittenReadAndSaid) {
    std::vector<std::string> messages;
    // "sh" becomes $0 and "a  b" becomes $1; its two blanks show that arguments aren't split
    // again. The message without a line end has to arrive too.
    const auto process = ChildProcess::start(
        "/bin/sh", {"-c", "echo \"$1\" >&2; cat; printf 'no end' >&2; exit 3", "sh", "a  b"},
        [&](const std::string& line) { messages.push_back(line); });
    ASSERT_TRUE(process);
    const std::string sent(5'000'000, 'x'); // far more than any pipe holds
    // `cat` stops reading once its output is full, so writing everything before reading would
    // block both sides for good.
    std::thread writer([&] {
        EXPECT_TRUE(process->write(sent.data(), sent.size()));
        process->closeInput();
    });
    // With room for one byte more, `read` has to find the end of the output, and the last '-'
    // stays.
    std::string received(sent.size() + 1, '-');
    EXPECT_EQ(process->read(received.data(), received.size()), sent.size());
    writer.join();
    EXPECT_TRUE(received == sent + '-');
    EXPECT_EQ(process->wait(), 3);
    // Needs no lock, since `wait` has joined the thread that fills the list.
    EXPECT_EQ(messages, (std::vector<std::string>{"a  b", "no end"}));
}

TEST(ChildProcessThreads, aProgramThatEndsLeavesTheHostAlive) {
    const auto process = startShell("exit 0");
    ASSERT_TRUE(process);
    // A write can succeed while the shell still runs, so it is repeated until one fails. A SIGPIPE
    // would end the test program here.
    EXPECT_TRUE(comesTrue([&] { return !process->write("x", 1); }));
    EXPECT_EQ(process->wait(), 0);
}

TEST(ChildProcessThreads, endsAProgramWhileOthersWaitForIt) {
    const auto process = ChildProcess::start("/bin/sleep", {"1000"}, ignoreMessage);
    ASSERT_TRUE(process);
    std::thread canceller([&] { process->end(); });
    char byte = 0;
    // Returns 0 whether the kill comes before the read or during it.
    EXPECT_EQ(process->read(&byte, 1), 0u);
    canceller.join();
    EXPECT_EQ(process->wait(), std::nullopt);
    process->end(); // has no effect on anybody
}

TEST(ChildProcessThreads, inheritsNeitherFilesNorSignalsOfTheHost) {
    constexpr int hostFile = 57;
    // `dup2` makes a copy without close-on-exec, so only `spawn` itself can keep it from the
    // program.
    ASSERT_EQ(dup2(STDERR_FILENO, hostFile), hostFile); // stays open in programs that are started
    const auto before = std::signal(SIGTERM, SIG_IGN);
    // The shell exits with 1 if it finds the file or survives SIGTERM; only death by the signal
    // makes `wait` return nothing.
    const auto process = startShell("[ ! -e /proc/$$/fd/57 ] && kill -TERM $$; exit 1");
    std::signal(SIGTERM, before);
    close(hostFile);
    ASSERT_TRUE(process);
    EXPECT_EQ(process->wait(), std::nullopt);
}

TEST(ChildProcessThreads, worksInAHostThatIgnoresItsChildren) {
    // The system now collects children itself, so even a successful exit leaves no code to fetch.
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    const auto process = startShell("read line; echo \"$line\"");
    ASSERT_TRUE(process);
    EXPECT_TRUE(process->write("whole\n", 6));
    char text[8] = {};
    EXPECT_EQ(process->read(text, sizeof text), 6u);
    EXPECT_STREQ(text, "whole\n");
    EXPECT_EQ(process->wait(), std::nullopt);
    // A program that has gone before its pidfd is opened still counts as started, and its "x" and
    // line end, 2 bytes, can be read.
    for (int i = 0; i < 50; ++i) { // some are gone before `start` returns
        const auto shortLived = ChildProcess::start("/bin/echo", {"x"}, ignoreMessage);
        ASSERT_TRUE(shortLived) << Platform::lastErrorText();
        EXPECT_EQ(shortLived->read(text, sizeof text), 2u);
    }
    std::signal(SIGCHLD, before);
}

TEST(ChildProcessThreads, saysWhyAProgramDoesNotStart) {
    // The reason must outlast the closing of all channels in `start`.
    EXPECT_FALSE(ChildProcess::start("/no/such/program", {}, ignoreMessage));
    EXPECT_EQ(Platform::lastErrorText(), "No such file or directory");
}

} // namespace
