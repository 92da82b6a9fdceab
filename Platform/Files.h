#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

namespace Platform {

// What the file system tells about a path. Times are seconds since 1970-01-01 00:00 UTC.
struct FileStatus {
    uint32_t mode = 0;      // type and permissions; 0 when there is nothing, or when the system can't tell
    bool isMissing = false; // the system says that there is nothing
    int64_t size = 0;       // bytes
    int64_t accessTime = 0;
    int64_t modificationTime = 0;
    int64_t creationTime = 0;
    uint32_t owner = 0;  // a user, see currentUser
    bool isLink = false; // the path is a symbolic link; all else tells about what it leads to

    bool isDirectory() const;
    bool isRegularFile() const;
    uint32_t permissions() const { return mode & 0777; }
};

// The door to the file system. A call that fails answers false, null or nothing, and lastErrorText says why.
// Tests put a door in its place that fails on request (FailingFiles.h), to try out full disks and lost power.
class Files {
public:
    static constexpr uint32_t usualFolder = 0777; // less what the user's mask takes away
    static constexpr uint32_t privateFolder = 0700;

    virtual ~Files() = default;

    // A stream with a mode of fopen. Programs that this process starts don't inherit it.
    virtual std::FILE* open(const char* path, const char* mode);
    // A new file, open for reading and writing, with the usual permissions if none are given; null when the
    // path exists.
    virtual std::FILE* create(const char* path, std::optional<uint32_t> permissions);
    virtual bool write(std::FILE* stream, const void* bytes, size_t count);
    // Sends what waits in the stream to the system.
    virtual bool flush(std::FILE* stream);
    // What the system has received of the file outlives a power cut.
    virtual bool sync(std::FILE* stream);
    // The stream is gone afterwards, even when bytes that still waited in it could not be written.
    virtual bool close(std::FILE* stream);

    // Whole seconds since 1970-01-01 00:00 UTC.
    virtual bool setTimes(const char* path, int64_t accessTime, int64_t modificationTime);
    virtual bool setLength(const char* path, int64_t length);
    // Replaces a file at the destination in one step.
    virtual bool rename(const char* source, const char* destination);
    // What was created, renamed or removed at the path outlives a power cut.
    virtual bool syncEntry(const char* path);
    virtual bool makeFolder(const char* path, uint32_t permissions = usualFolder);
    virtual bool remove(const char* path); // a file, a link or an empty folder

    virtual FileStatus status(const char* path);
    // The names in a folder, without "." and "..", in the system's order.
    virtual std::optional<std::vector<std::string>> namesInFolder(const char* path);
};

// The door in use: the system's own, unless a test has put another one in its place.
Files& files();
void useFiles(Files* door); // null for the system's own; while no other thread uses files

std::string lastErrorText();
uint32_t currentUser(); // whose files this process makes
// The folder for temporary files, which other users may share; ends with '/'.
std::string temporaryFolder();
// In a pattern '*' stands for any text and '?' for any character; the case of letters doesn't matter.
bool matchesWildcards(const char* name, const std::string& pattern);
} // namespace Platform
