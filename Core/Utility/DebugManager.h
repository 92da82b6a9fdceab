#pragma once

#include "Core/Utility/BaseString.h"
#include "Core/Utility/SmartEnumBase.h"

#include <atomic>

enum class LogLevel : uint8_t { Error, Warning, Info, Debug, Verbose };
constexpr SmartEnumBase namesOf(LogLevel) {
    return "error, warning, info, debug, verbose,U8";
}

// Where a message comes from. The engine's own calls leave it empty.
struct LogSourceLocation {
    int line = 0;
    const char* file = "";
    const char* function = "";
};

// The last folder and the name of a source file's path, with '/' between them.
std::string shortSourcePath(std::string_view path);

// What a filter of an output decides on.
struct DebugsFilterArg {
    const LogSourceLocation& location;
    LogLevel level;
    LiteralString format;
    const NN<BaseString>& message;
};

// One output of the log, and the log itself: `DebugManager::log(LogLevel::Warning, "Unknown unit '%S'",
// name)`. A message is formatted once, and only when an output takes its level. Safe from any thread.
//
// An output is made, then set up, then started. It receives messages from then on until it is destroyed, from
// several threads at once.
class DebugManager : public BaseObject {
public:
    // Answers the number of started outputs.
    template <class... T>
    static uint32_t log(LogLevel level, LiteralString format, const T&... arguments) {
        return log(level, format, LogSourceLocation(), arguments...);
    }
    template <class... T>
    static uint32_t log(LogLevel level, LiteralString format, const LogSourceLocation& location,
                        const T&... arguments) {
        if (!takes(level))
            return 0;
        return withFormatArguments(
            [&](const FormatArguments& packed) { return logV(level, format, location, packed); },
            arguments...);
    }

    // The highest level that any output takes, -1 without outputs.
    static int globalLogLevel() { return globalLogLevel_.load(std::memory_order_relaxed); }
    static bool takes(LogLevel level) { return static_cast<int>(level) <= globalLogLevel(); }

    // The started output that the environment asks for: QOR_DEBUGS='stdout|debug', or the path of a file in
    // place of stdout, with the line format of QOR_DEBUGS_FORMAT. Null when it asks for none, or the file
    // cannot be opened.
    static PN<DebugManager> createFromEnvironment();

    // Setting up; not once the output has been started.
    void setLevel(LogLevel level) { level_ = level; }
    // DebugManager.cpp lists the codes of the format; without one a line is "Warning: message".
    void setLineFormat(const NN<BaseString>& format) { lineFormat_ = format; }
    // Lines for which the filter answers false are left out. It runs on every thread that logs.
    using Filter = bool (*)(const DebugsFilterArg& argument);
    void setFilter(Filter filter) { filter_ = filter; }

    void start();

protected:
    DebugManager() = default;
    ~DebugManager() override;

    virtual void write(LogLevel level, const NN<BaseString>& line) = 0;
    // Such a line may be the last one of a process that crashes: an output doesn't hold it back.
    static bool isUrgent(LogLevel level) { return level <= LogLevel::Warning; }

private:
    static uint32_t logV(LogLevel level, LiteralString format, const LogSourceLocation& location,
                         const FormatArguments& arguments);
    void writeMessage(const LogSourceLocation& location, LogLevel level, const NN<BaseString>& message);

    static std::atomic<int> globalLogLevel_;

    LogLevel level_ = LogLevel::Info;
    Filter filter_ = nullptr;
    Owned<BaseString> lineFormat_ = "%S: %m\n"_S;
};
