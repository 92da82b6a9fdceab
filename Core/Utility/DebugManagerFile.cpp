/*
 * Writes log lines to a file through one stdio stream, shared by all logging threads under a
 * mutex. open() fixes the absolute path, and write() uses it to notice that the file is gone and
 * to make it anew. There is no timer: buffered lines wait for the next line that is due, or for
 * the stream to close.
 */
#include "Core/Utility/DebugManagerFile.h"

#include "Platform/Clock.h"
#include "Platform/Environment.h"
#include "Platform/Files.h"

Owned<DebugManagerFile> DebugManagerFile::open(const NN<BaseString>& path, Existing existing,
                                               double flushInterval) {
    // It may be opened again after the host has changed its current folder.
    const auto absolutePath = BaseString::stringWithText(Platform::absolutePath(path->bytes()));
    Stream stream(Platform::files().open(absolutePath->bytes(), existing == Existing::Append ? "a" : "w"));
    return stream ? makeObject<DebugManagerFile>(absolutePath, std::move(stream), flushInterval) : nullptr;
}

// Counting starts at the opening, so ordinary lines are buffered for the first interval too.
DebugManagerFile::DebugManagerFile(const NN<BaseString>& path, Stream stream, double flushInterval)
    : path_(path), flushInterval_(flushInterval), stream_(std::move(stream)),
      lastFlush_(Platform::monotonicSeconds()) {}

void DebugManagerFile::write(LogLevel level, const NN<BaseString>& line) {
    const std::lock_guard guard(mutex_);
    const double now = Platform::monotonicSeconds();
    const bool isDue = isUrgent(level) || now - lastFlush_ > flushInterval_;
    // Nothing here may log, since that would come back to this lock.
    if (isDue && !Platform::files().status(path_->bytes()).mode)
        if (Stream reopened{Platform::files().open(path_->bytes(), "a")})
            stream_ = std::move(reopened);
    std::fwrite(line->bytes(), 1, static_cast<size_t>(line->length()), stream_.get());
    if (!isDue)
        return;
    std::fflush(stream_.get());
    lastFlush_ = now;
}
