#pragma once

#include "Platform/Files.h"

#include <cerrno>
#include <cstring>
#include <map>
#include <set>

// A door to the file system for tests, in use while it lives. It lets one change fail, counted from 0, so
// that a loop over the numbers tries out every place where a disk can be full or the power be cut:
//
//   for (int step = 0, failed = true; failed; ++step) {
//       { FailingFiles files(step, FailingFiles::Fault::PowerCut); save(); failed = files.hasFailed(); }
//       EXPECT_TRUE(isOldOrNew());
//   }
class FailingFiles final : public Platform::Files {
public:
    enum class Fault {
        DiskFull, // only this change fails
        PowerCut, // nothing changes any more, and files lose what was not synced
    };

    explicit FailingFiles(int failingStep, Fault fault = Fault::DiskFull)
        : failingStep_(failingStep), fault_(fault) {
        Platform::useFiles(this);
    }
    ~FailingFiles() override {
        Platform::useFiles(nullptr);
        if (hasFailed() && fault_ == Fault::PowerCut)
            for (const std::string& path : unsynced_)
                Files::setLength(path.c_str(), 0);
    }

    bool hasFailed() const { return stepCount_ > failingStep_; }
    const std::string& steps() const { return steps_; } // such as "create write sync "

    // From now on nobody can tell what is at paths with this end, nor read it.
    void makeUnreadable(const std::string& endOfPath) { unreadable_ = endOfPath; }
    Platform::FileStatus status(const char* path) override {
        return isUnreadable(path) ? Platform::FileStatus() : Files::status(path);
    }

    std::FILE* open(const char* path, const char* mode) override {
        if (isUnreadable(path))
            return nullptr;
        if (std::strcmp(mode, "rb") == 0)
            return Files::open(path, mode);
        if (mode[0] == 'r')
            return remember(Files::open(path, mode), path);
        return proceeds("open") ? remember(Files::open(path, mode), path) : nullptr;
    }
    std::FILE* create(const char* path, std::optional<uint32_t> permissions) override {
        return proceeds("create") ? remember(Files::create(path, permissions), path) : nullptr;
    }
    bool write(std::FILE* stream, const void* bytes, size_t count) override {
        unsynced_.insert(writtenPaths_[stream]);
        return proceeds("write", stream) && Files::write(stream, bytes, count);
    }
    bool flush(std::FILE* stream) override { return proceeds("flush", stream) && Files::flush(stream); }
    bool sync(std::FILE* stream) override {
        if (!proceeds("sync", stream) || !Files::sync(stream))
            return false;
        unsynced_.erase(writtenPaths_[stream]);
        return true;
    }
    bool close(std::FILE* stream) override {
        const auto written = writtenPaths_.find(stream);
        if (written == writtenPaths_.end())
            return Files::close(stream);
        const std::string path = written->second;
        const bool succeeds = proceeds("close", stream);
        Files::close(stream);
        if (spoiled_.erase(path))
            Files::setLength(path.c_str(), 0);
        writtenPaths_.erase(written);
        return succeeds;
    }
    bool setTimes(const char* path, int64_t accessTime, int64_t modificationTime) override {
        return proceeds("setTimes") && Files::setTimes(path, accessTime, modificationTime);
    }
    bool rename(const char* source, const char* destination) override {
        if (!proceeds("rename") || !Files::rename(source, destination))
            return false;
        if (unsynced_.erase(source))
            unsynced_.insert(destination);
        return true;
    }
    bool syncEntry(const char* path) override { return proceeds("syncEntry") && Files::syncEntry(path); }
    bool makeFolder(const char* path, uint32_t permissions) override {
        return proceeds("makeFolder") && Files::makeFolder(path, permissions);
    }
    bool remove(const char* path) override { return proceeds("remove") && Files::remove(path); }

private:
    bool isUnreadable(const std::string& path) const {
        return !unreadable_.empty() && path.ends_with(unreadable_);
    }
    bool proceeds(const char* step) {
        steps_.append(step).append(" ");
        const int number = stepCount_++;
        errno = ENOSPC;
        return fault_ == Fault::DiskFull ? number != failingStep_ : number < failingStep_;
    }
    // The same for a stream. What a failed step should have brought to the disk is lost.
    bool proceeds(const char* step, std::FILE* stream) {
        if (proceeds(step))
            return true;
        if (unsynced_.contains(writtenPaths_[stream]))
            spoiled_.insert(writtenPaths_[stream]);
        return false;
    }
    std::FILE* remember(std::FILE* stream, const char* path) {
        if (stream)
            writtenPaths_[stream] = path;
        return stream;
    }

    const int failingStep_;
    const Fault fault_;
    int stepCount_ = 0;
    std::string steps_;
    std::map<std::FILE*, std::string> writtenPaths_; // of the streams that can write
    std::set<std::string> unsynced_, spoiled_;
    std::string unreadable_;
};
