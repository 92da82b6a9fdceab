/*
 * Writes zip archives with minizip, whose changes to the file pass through Platform::files(). Each
 * way of adding ends in storeEntry, which opens an entry, lets a function hand over the contents
 * in pieces, and closes the entry. A failed write sets hasFailed_, which is never reset: from then
 * on, adding and closing answer false. The archive is complete only after close has answered true,
 * since minizip writes the directory of entries there.
 */
#include "Core/IO/BaseZip.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/DebugManager.h"

#include <algorithm>
#include <utility>

#include <minizip/zip.h>

using Platform::files;

namespace {
// minizip's streams of the C library, but for what changes a file: that goes through the engine's door, and
// closing succeeds only once everything outlives a power cut. minizip loses memory when a write fails, so it
// hears of none: `hasFailed` remembers.
zlib_filefunc64_def archiveFiles(bool& hasFailed) {
    zlib_filefunc64_def functions;
    // Fills in the C library's functions for all tasks; reading and seeking keep them.
    fill_fopen64_filefunc(&functions);
    // minizip hands this pointer to each function, which can't capture anything. It points to the
    // flag itself, so the flag has to outlive the archive.
    functions.opaque = &hasFailed;
    functions.zopen64_file = [](void*, const void* path, int mode) -> void* {
        // "wb" empties the file for a new archive; "rb+" keeps it, as appending has to read the
        // entries that are there.
        return files().open(static_cast<const char*>(path), mode & ZLIB_FILEFUNC_MODE_CREATE ? "wb" : "rb+");
    };
    functions.zwrite_file = [](void* opaque, void* stream, const void* bytes, uLong count) {
        auto& failed = *static_cast<bool*>(opaque);
        // After the first failure nothing more is written, though the full count is still
        // reported.
        failed = failed || !files().write(static_cast<std::FILE*>(stream), bytes, count);
        return count;
    };
    functions.zclose_file = [](void*, void* opened) {
        auto* const stream = static_cast<std::FILE*>(opened);
        const bool isSafe = files().flush(stream) && files().sync(stream);
        // Closing comes first in the condition, so the stream is released even when flushing or
        // syncing has failed.
        return files().close(stream) && isSafe ? 0 : EOF;
    };
    return functions;
}

// Ten years with two leap days: 3652 days of 86400 seconds.
constexpr double firstDate = 315532800;          // 1980-01-01: archives can't tell earlier dates
// The largest value of a 32-bit field marks a wider record, so this length itself already needs
// one.
constexpr int64_t firstLargeLength = 0xFFFFFFFF; // bytes that need a wider record
} // namespace

BaseZip::BaseZip(const NN<BaseString>& path, unsigned level, Existing existing) : level_(level) {
    zlib_filefunc64_def functions = archiveFiles(hasFailed_);
    // Appending to a path without a file makes a new archive.
    const int mode = existing == Existing::Append && BaseFile::existsAtPath(path) ? APPEND_STATUS_ADDINZIP
                                                                                  : APPEND_STATUS_CREATE;
    // minizip copies the table of functions, so the local one may go. When opening fails, archive_
    // is null and each attempt to add something answers false.
    archive_ = zipOpen2_64(BaseFile::osPathToWrite(path)->bytes(), mode, nullptr, &functions);
}

bool BaseZip::addFileAtPath(const NN<BaseString>& path, const PN<BaseString>& folder) {
    BaseAutoreleasePool pool;
    const PN<BaseFile> file = BaseFile::openAtPath(path, BaseFile::OpenRead);
    if (!file)
        return false;
    // A file stored in the earlier form of names goes into the archive with its real name.
    const NN<BaseString> name = BaseFile::osFileNameToGeneric(file->path())->lastPathComponent();
    return storeEntry(folder ? folder->stringByAppendingPathComponent(name) : name, *file->modificationDate(),
                      file->length(), [&](Write write) {
                          return file->forEachChunk([&](std::span<const uint8_t> chunk) {
                              return write({reinterpret_cast<const char*>(chunk.data()), chunk.size()});
                          });
                      });
}

bool BaseZip::addEntry(const NN<BaseString>& name, TextView contents) {
    return addEntry(name, [&](Write write) { return write(contents); });
}

bool BaseZip::addEntry(const NN<BaseString>& name, FunctionRef<bool(Write write)> writeContents) {
    // The length isn't known before the function has run; with 0, no wider record is asked for.
    return storeEntry(name, *makeObject<BaseDate>(), 0, writeContents);
}

bool BaseZip::storeEntry(const NN<BaseString>& name, const BaseDate& date, int64_t length,
                         FunctionRef<bool(Write write)> writeContents) {
    if (!archive_ || hasFailed_)
        return false;
    // An earlier date is raised to the first one possible: timestamp 0 becomes 1980-01-01.
    const DateComponents time = makeObject<BaseDate>(std::max(date.timestamp(), firstDate))->components();
    zip_fileinfo entry{};
    entry.tmz_date = {time.second, time.minute,     time.hour,
                      time.day,    time.month - 1u, static_cast<uInt>(time.year)};
    // Level 0 stores the contents without compression.
    if (zipOpenNewFileInZip64(archive_, name->bytes(), &entry, nullptr, 0, nullptr, 0, nullptr,
                              level_ ? Z_DEFLATED : 0, static_cast<int>(level_),
                              length >= firstLargeLength) != ZIP_OK) {
        DebugManager::log(LogLevel::Error, "Error in opening %S into the zip file\n",
                          name->lastPathComponent());
        return false;
    }
    const bool isWritten = writeContents([&](std::string_view piece) {
        constexpr size_t largestWrite = 1 << 30; // minizip counts in unsigned
        // A piece of 2.5 GiB goes out as 1, 1 and 0.5 GiB. hasFailed_ is asked after each write,
        // because minizip takes a failed one for a success.
        for (; !piece.empty(); piece.remove_prefix(std::min(piece.size(), largestWrite)))
            if (zipWriteInFileInZip(archive_, piece.data(),
                                    static_cast<unsigned>(std::min(piece.size(), largestWrite))) != ZIP_OK ||
                hasFailed_)
                return false;
        return true;
    });
    if (!isWritten)
        DebugManager::log(LogLevel::Error, "Error writing %S into the zip file\n", name->lastPathComponent());
    // The entry is closed even when its contents failed. hasFailed_ comes last, as closing can
    // still write.
    return zipCloseFileInZip(archive_) == ZIP_OK && isWritten && !hasFailed_;
}

bool BaseZip::close() {
    // archive_ is emptied before the call, so a second close answers false and doesn't release the
    // handle twice. hasFailed_ is asked after zipClose, whose own writes can fail unnoticed by
    // minizip.
    return archive_ && zipClose(std::exchange(archive_, nullptr), nullptr) == ZIP_OK && !hasFailed_;
}
