#pragma once

#include "Core/Utility/DebugManager.h"

#include <cstdio>
#include <memory>
#include <mutex>

// The log in a file. Errors and warnings reach the disk at once, other lines when more than the flush
// interval has passed since the last ones did. A file that was deleted meanwhile, by a clean-up of old logs
// for example, is made again then.
class DebugManagerFile final : public DebugManager {
public:
    enum class Existing { Append, Replace };
    // Null when the file cannot be opened. The output still has to be started.
    static Owned<DebugManagerFile> open(const NN<BaseString>& path, Existing existing, double flushInterval);

protected:
    // DebugManager
    void write(LogLevel level, const NN<BaseString>& line) override;

private:
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);
    struct Closer {
        void operator()(std::FILE* stream) const { std::fclose(stream); }
    };
    using Stream = std::unique_ptr<std::FILE, Closer>;
    DebugManagerFile(const NN<BaseString>& path, Stream stream, double flushInterval);

    const Owned<BaseString> path_;
    const double flushInterval_; // seconds

    std::mutex mutex_; // guards everything below
    Stream stream_;
    double lastFlush_; // by the monotonic clock
};
