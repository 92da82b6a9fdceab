/*
 * Tests the log from the environment variables to the written bytes: the choice of output, level,
 * filter and line format, the codes of a line, the saving of needless formatting, and files that
 * are deleted or shared by threads. The outputs are global to the process, so a test has to let go
 * of its own before the next one counts on a level of -1. Helpers at the top change the
 * environment, log one line per level and provide folders that are removed afterwards.
 */
#include "Core/Utility/DebugManager.h"

#include "Core/Utility/DebugManagerFile.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

namespace {
// Sets a variable of the environment for one test; null removes it.
class EnvironmentChange {
public:
    EnvironmentChange(const char* name, const char* value) : name_(name) {
        if (value)
            setenv(name, value, 1);
        else
            unsetenv(name);
    }
    // Removes the variable and doesn't bring back a value it had before the test.
    ~EnvironmentChange() { unsetenv(name_); }

private:
    // The pointer is kept, not the text, so the name must outlive this object; the tests pass
    // literals.
    const char* const name_;
};

// The message is the first letter of its level, so the captured text shows at once which levels
// came through.
void logALineAtEachLevel() {
    DebugManager::log(LogLevel::Error, "e");
    DebugManager::log(LogLevel::Warning, "%s", "w");
    DebugManager::log(LogLevel::Info, "i");
    DebugManager::log(LogLevel::Debug, "d");
    DebugManager::log(LogLevel::Verbose, "v");
}

std::string contentsOf(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

class TemporaryFolder {
public:
    TemporaryFolder() {
        // mkdtemp overwrites the six X in place, which is why it gets a writable string and not a
        // literal.
        std::string pattern = std::filesystem::temp_directory_path() / "logXXXXXX";
        path = mkdtemp(pattern.data());
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path); }
    std::filesystem::path path;
};
} // namespace

TEST(DebugManager, writesWhatTheEnvironmentAsksFor) {
    const struct {
        const char* debugs;
        const char* format;
        int level;
        const char* lines;
    } rows[] = {
        {nullptr, nullptr, -1, ""},
        {"none", nullptr, -1, ""},
        {"syslog|debug", nullptr, -1, ""},
        {"Cocoa", nullptr, -1, ""},
        {"/no/such/folder/log", nullptr, -1, ""},
        {"stdout", nullptr, 2, "Error: e\nWarning: w\nInfo: i\n"},
        {"stdout|", "", 2, "Error: e\nWarning: w\nInfo: i\n"},
        {"STDOUT|Debug", "%s%v ", 3, "E0 W1 I2 D3 "},
        {"stdout|bogus", "[%s] %m%012", 0, "[E] e\n"},
        {"stdout|verbose,ignoremissingresources", "%m%054", 4, "e,w,i,d,v,"},
        {"stdout|,lua", nullptr, 2, ""}, // nothing comes from a script
        {"stdout|error,bogus", "%q%m%%%", 0, "e%"},
    };
    // The last row covers the odd codes: in "%q%m%%%" the unknown %q is dropped, %m gives "e",
    // "%%" gives "%", and the single '%' at the end is dropped, so "e%" remains. Its unknown
    // filter lets the line through. In the row with ignoremissingresources all five lines pass,
    // because these calls leave the function empty.
    for (const auto& row : rows) {
        SCOPED_TRACE(row.debugs ? row.debugs : "not set");
        const EnvironmentChange debugs("QOR_DEBUGS", row.debugs), format("QOR_DEBUGS_FORMAT", row.format);
        testing::internal::CaptureStdout();
        {
            // The pool and the output end with this block, while stdout is still captured. The
            // level must then be back at -1, or the next row would start with an output left over.
            BaseAutoreleasePool pool;
            const PN<DebugManager> output = DebugManager::createFromEnvironment();
            EXPECT_EQ(DebugManager::globalLogLevel(), row.level);
            logALineAtEachLevel();
        }
        EXPECT_STREQ(testing::internal::GetCapturedStdout().c_str(), row.lines);
        EXPECT_EQ(DebugManager::globalLogLevel(), -1);
    }
}

TEST(DebugManager, expandsTheCodesOfALine) {
    BaseAutoreleasePool pool;
    // Backslashes test that %p turns them into '/' while %P leaves the path alone. The other
    // location has no folder, extension or parenthesis, so each code falls back to the whole text.
    const LogSourceLocation location{12, "a\\b\\c.src", "void BaseString::foo(int)"};
    const LogSourceLocation bare{0, "c", "foo"};
    const struct {
        const char* format;
        const char* pattern;
        LogSourceLocation source = {};
    } rows[] = {
        {"%S %s %v %m", "Info I 2 text"},
        {"%P|%p|%n|%e", "a\\\\b\\\\c.src\\|b/c.src\\|c\\|.src", location},
        {"%P|%p|%n|%e", "c\\|c\\|c\\|c", bare},
        {"%l %F", "12 void BaseString::foo\\(int\\)", location},
        {"%f", "foo", location},
        {"%f", "foo", bare},
        {"%M %t", "[0-9]+\\.[0-9][0-9][0-9] 0x[0-9a-f]+"},
        {"%[%Y%]/%[%Y", "20[0-9][0-9]/20[0-9][0-9]"},
    };
    // The pattern has to match the whole line, so text left over from a code would fail too. In
    // the last row the second "%[" is never closed, and its date format runs to the end.
    for (const auto& row : rows) {
        const LogCapture log(LogLevel::Info, BaseString::stringWithBytes(row.format));
        // The location in third place selects the overload that takes one, so "%s" is filled by
        // "text".
        DebugManager::log(LogLevel::Info, "%s", row.source, "text");
        EXPECT_THAT(log.text(), testing::MatchesRegex(row.pattern));
    }
}

TEST(DebugManager, nothingIsFormattedForNobody) {
    // Counts how often "%@" asks it for its text, which shows whether a message was formatted at
    // all.
    struct Counting final : BaseObject {
        NN<BaseObject> textForFormat(uint16_t) const override {
            ++texts;
            return "text"_S;
        }
        // Mutable, because textForFormat is const.
        mutable int texts = 0;
    };
    BaseAutoreleasePool pool;
    const Owned<Counting> object = makeObject<Counting>();
    EXPECT_EQ(DebugManager::log(LogLevel::Error, "%@", object), 0u);
    // Two outputs make the global level Warning (1). Info (2) is above it and returns 0 before any
    // formatting. The Warning message is formatted once and answers 2, although the output at
    // Error leaves it out.
    const LogCapture warnings(LogLevel::Warning), errors(LogLevel::Error);
    EXPECT_EQ(DebugManager::log(LogLevel::Info, "%@", object), 0u);
    EXPECT_EQ(object->texts, 0);
    EXPECT_EQ(DebugManager::log(LogLevel::Warning, "%@", object), 2u);
    EXPECT_EQ(object->texts, 1);
    EXPECT_EQ(warnings.text(), "Warning: text\n");
    EXPECT_EQ(errors.text(), "");
}

// The path is relative and has capitals, so the test fails if the output opens a lower-case name
// or looks for its file in the folder that is current when it writes.
TEST(DebugManagerFile, appendsAndComesBackAfterADeletion) {
    const TemporaryFolder folder, elsewhere;
    const auto path = folder.path / "Engine.LOG";
    const EnvironmentChange debugs("QOR_DEBUGS", "Engine.LOG|warning");
    // The temporary stream is closed at the end of the statement, so the text is in the file
    // before the output appends to it.
    std::ofstream(path) << "before\n";
    {
        BaseAutoreleasePool pool;
        const auto currentFolder = std::filesystem::current_path();
        std::filesystem::current_path(folder.path);
        const PN<DebugManager> output = DebugManager::createFromEnvironment();
        std::filesystem::current_path(elsewhere.path); // as hosts do
        ASSERT_TRUE(output);
        logALineAtEachLevel();
        std::filesystem::current_path(currentFolder);
        // Read before the block ends, so the lines must have been flushed by write() and not by
        // closing the file.
        EXPECT_EQ(contentsOf(path), "before\nError: e\nWarning: w\n") << "at once, in the same file";
    }

    BaseAutoreleasePool pool;
    // The first output has to be gone by now, since it would also write "Error: found" to this
    // path. Replace empties the file on opening, before any line is logged.
    const Owned<DebugManagerFile> output =
        DebugManagerFile::open(BaseString::stringWithText(path.string()), DebugManagerFile::Existing::Replace,
                               0); // flushes every line
    output->start();
    EXPECT_EQ(contentsOf(path), "");
    std::filesystem::remove(path);
    // An error is due at once, so write() looks for the file, misses it and creates it again with
    // this line as its only content.
    DebugManager::log(LogLevel::Error, "found");
    EXPECT_EQ(contentsOf(path), "Error: found\n");
}

// Four threads log without pause while 400 outputs are started and destroyed one after another. It
// checks that no line is torn or mixed with another, and that no output remains registered.
TEST(DebugManagerThreads, outputsComeAndGoWhileThreadsLog) {
    const TemporaryFolder folder;
    const std::string message(3000, 'x'), line = "Error: " + message + "\n";
    std::atomic<bool> isDone = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            while (!isDone)
                DebugManager::log(LogLevel::Error, "%s", message.c_str());
        });
    for (int round = 0; round < 200; ++round)
        for (const char* name : {"kept", "deleted"}) {
            // Released at the end of each pass, possibly while a thread is still writing to it;
            // that thread then holds the last reference and destroys the output.
            const Owned<DebugManagerFile> output =
                DebugManagerFile::open(BaseString::stringWithText((folder.path / name).string()),
                                       DebugManagerFile::Existing::Append, 0);
            output->start();
            // The first pause lets lines arrive before the deletion, the second lets the output
            // meet the missing file.
            std::this_thread::sleep_for(std::chrono::microseconds(100));
            std::filesystem::remove(folder.path / "deleted");
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    isDone = true;
    // Joined before the level is checked, because a thread may still hold an output until its last
    // call returns.
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(DebugManager::globalLogLevel(), -1);

    const std::string text = contentsOf(folder.path / "kept");
    EXPECT_GT(text.size(), 0u);
    size_t wholeLines = 0;
    // A line has 7 + 3000 + 1 = 3008 bytes, and the comparison moves on by that much for each
    // whole one. It stops at the first difference or at the end of the text, so the count covers
    // the full size only if every line is intact.
    while (text.compare(wholeLines * line.size(), line.size(), line) == 0)
        ++wholeLines;
    EXPECT_EQ(wholeLines * line.size(), text.size());
}
