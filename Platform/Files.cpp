/*
 * Carries out file operations for whoever asks `files()`, which returns the system's door or the
 * replacement set by `useFiles`. Failures come back as false, null or nothing with the reason in
 * errno, where `lastErrorText` finds it; clean-up after a failure therefore restores errno. To
 * make written data last, `flush` has to come before `sync`, and a new or changed name needs
 * `syncEntry` as well.
 */
#include "Platform/Files.h"

#include <cerrno>
#include <filesystem>
#include <system_error>

#include <dirent.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Platform {

bool FileStatus::isDirectory() const {
    return S_ISDIR(mode);
}
bool FileStatus::isRegularFile() const {
    return S_ISREG(mode);
}

// Streams

std::FILE* Files::open(const char* path, const char* mode) {
    // The added 'e' sets close-on-exec: "rb" becomes "rbe".
    return std::fopen(path, (std::string(mode) + 'e').c_str());
}

// O_EXCL makes this fail when anything is at the path already, even a dangling link. The process's
// mask reduces 0666, whereas `fchmod` sets the requested permissions exactly.
std::FILE* Files::create(const char* path, std::optional<uint32_t> permissions) {
    // Nobody else may open the file before it has the permissions that were asked for.
    const int file = ::open(path, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, permissions ? 0600 : 0666);
    if (file < 0)
        return nullptr;
    if (!permissions || fchmod(file, *permissions) == 0)
        if (std::FILE* stream = fdopen(file, "rb+"))
            return stream;
    // Reached when the permissions or the stream fail; the new empty file is removed again.
    const int error = errno;
    ::close(file);
    ::unlink(path);
    errno = error;
    return nullptr;
}

bool Files::write(std::FILE* stream, const void* bytes, size_t count) {
    // True means only that the stream took the bytes; a full disk may not show before `flush` or
    // `close`.
    return std::fwrite(bytes, 1, count, stream) == count;
}

bool Files::flush(std::FILE* stream) {
    return std::fflush(stream) == 0;
}
bool Files::sync(std::FILE* stream) {
    // Knows nothing of bytes still in the stream's own buffer.
    return fsync(fileno(stream)) == 0;
}
bool Files::close(std::FILE* stream) {
    return std::fclose(stream) == 0;
}

// Changes by path

bool Files::setTimes(const char* path, int64_t accessTime, int64_t modificationTime) {
    const timespec times[] = {{accessTime, 0}, {modificationTime, 0}};
    return utimensat(AT_FDCWD, path, times, 0) == 0;
}

bool Files::setLength(const char* path, int64_t length) {
    return truncate(path, length) == 0;
}
bool Files::rename(const char* source, const char* destination) {
    // Replaces an existing file at the destination in one step.
    return std::rename(source, destination) == 0;
}

bool Files::syncEntry(const char* path) {
    // A name is stored in its folder: for "a/b.txt" that is "a", for "b.txt" the current one.
    const std::filesystem::path parent = std::filesystem::path(path).parent_path();
    const int folder = ::open(parent.empty() ? "." : parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0)
        return false;
    // Some file systems keep folders safe by themselves and refuse the request as invalid.
    const bool succeeded = fsync(folder) == 0 || errno == EINVAL;
    const int error = errno;
    ::close(folder);
    errno = error;
    return succeeded;
}

bool Files::makeFolder(const char* path, uint32_t permissions) {
    return mkdir(path, permissions) == 0;
}
bool Files::remove(const char* path) {
    return std::remove(path) == 0;
}

// Questions

FileStatus Files::status(const char* path) {
    struct statx entry;
    FileStatus status;
    // Asked first about the entry itself, then, if that is a link, about its target.
    const auto ask = [&](int flags) {
        if (statx(AT_FDCWD, path, flags, STATX_BASIC_STATS | STATX_BTIME, &entry) == 0)
            return true;
        // ENOTDIR means that a part of the path is a file, so nothing can be there. After other
        // errors, such as a lack of permission, the entry doesn't count as missing.
        status.isMissing = errno == ENOENT || errno == ENOTDIR;
        return false;
    };
    if (!ask(AT_SYMLINK_NOFOLLOW))
        return status;
    status.isLink = S_ISLNK(entry.stx_mode);
    // A link to nothing ends here, with both `isLink` and `isMissing` set.
    if (status.isLink && !ask(0))
        return status;
    status.mode = entry.stx_mode;
    status.size = static_cast<int64_t>(entry.stx_size);
    status.accessTime = entry.stx_atime.tv_sec;
    status.modificationTime = entry.stx_mtime.tv_sec;
    // Not every file system records when a file was made.
    status.creationTime = entry.stx_mask & STATX_BTIME ? entry.stx_btime.tv_sec : entry.stx_ctime.tv_sec;
    status.owner = entry.stx_uid;
    return status;
}

std::optional<std::vector<std::string>> Files::namesInFolder(const char* path) {
    DIR* const folder = opendir(path);
    if (!folder)
        return std::nullopt;
    std::vector<std::string> names;
    // `readdir` returns null at the end and on an error alike; only errno tells them apart. After
    // an error the names read so far are dropped.
    errno = 0;
    while (const dirent* entry = readdir(folder))
        if (const std::string_view name = entry->d_name; name != "." && name != "..")
            names.emplace_back(name);
    const int error = errno;
    closedir(folder);
    errno = error;
    return error ? std::nullopt : std::optional(std::move(names));
}

// The door in use

namespace {
// Has no lock, so it may change only while no other thread calls `files`.
constinit Files* replacement = nullptr;
}

Files& files() {
    static auto& system = *new Files; // outlives every thread
    return replacement ? *replacement : system;
}

void useFiles(Files* door) {
    replacement = door;
}

std::string lastErrorText() {
    // Describes the latest errno, so ask before another call changes it.
    return std::generic_category().message(errno);
}

uint32_t currentUser() {
    return geteuid();
}

std::string temporaryFolder() {
    std::error_code error; // leaves the path empty
    const std::string folder = std::filesystem::temp_directory_path(error).string();
    // The result ends with one added slash if it had none: "/var/tmp" becomes "/var/tmp/".
    return folder.empty() ? "/tmp/" : folder.ends_with('/') ? folder : folder + '/';
}

bool matchesWildcards(const char* name, const std::string& pattern) {
    // "a[1]*" becomes "a[[]1]*", where the "]" left alone is an ordinary character. Backslashes
    // are ordinary as well, and case doesn't count.
    std::string escaped; // a bracket stands for itself
    for (const char character : pattern)
        escaped += character == '[' ? std::string("[[]") : std::string(1, character);
    return fnmatch(escaped.c_str(), name, FNM_NOESCAPE | FNM_CASEFOLD) == 0;
}
} // namespace Platform
