#pragma once

#include "Core/Utility/BaseString.h"

#include <atomic>

enum class LogLevel : uint8_t { Error, Warning, Info, Debug, Verbose };

// Where a message comes from. The engine's own calls leave it empty.
struct LogSourceLocation {
    int line = 0;
    const char* file = "";
    const char* function = "";
};

// One output of the log, and the log itself: `DebugManager::log(LogLevel::Warning, "Unknown unit '%S'", name)`. A
// message is formatted once, and only when an output takes its level. Safe from any thread.
class DebugManager : public BaseObject {
public:
    // Answers the number of registered outputs.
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
            [&](const FormatArguments& packed) { return logV(level, format, location, packed); }, arguments...);
    }

    // The highest level that any output takes, -1 without outputs.
    static int globalLogLevel() { return globalLogLevel_.load(std::memory_order_relaxed); }
    static bool takes(LogLevel level) { return static_cast<int>(level) <= globalLogLevel(); }

private:
    static uint32_t logV(LogLevel level, LiteralString format, const LogSourceLocation& location,
                         const FormatArguments& arguments);

    static std::atomic<int> globalLogLevel_;
};
