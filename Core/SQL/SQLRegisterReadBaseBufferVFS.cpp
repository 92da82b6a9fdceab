/*
 * Lets SQLite open a buffer in memory as if it were a database file. An OfferedBuffer enters its
 * buffer in a shared dictionary under a name; SQLite hands that name to openFile, which looks the
 * buffer up and stores a reference in the file. From then on readFile copies out of that buffer,
 * and the dictionary is no longer needed for it. Whatever would change a file answers
 * SQLITE_READONLY.
 */
#include "Core/SQL/SQLRegisterReadBaseBufferVFS.h"

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/LockedPointer.h"

#include <sqlite3.h>

#include <cstring>

namespace {
constinit LazyStaticPointer<BaseDictionary> offeredBuffers([] {
    return makeObject<BaseDictionary>();
}); // by name

// SQLite passes a null name for temporary files, which therefore find no buffer. The result holds
// its own reference, so it outlasts the removal of the offer.
Owned<BaseBuffer> offeredBuffer(const char* name) {
    if (!name)
        return nullptr;
    return uncheckedCast<BaseBuffer>(
        BaseDictionary::objectForKey(offeredBuffers.get(), BaseString::stringWithBytes(name)));
}

// SQLite allocates szOsFile raw bytes for each file, so openFile constructs this object in place
// and closeFile destroys it without freeing the memory.
struct BufferFile : sqlite3_file {
    Owned<BaseBuffer> buffer;
};
const BaseBuffer& bufferOf(sqlite3_file* file) {
    return *static_cast<BufferFile*>(file)->buffer;
}

int closeFile(sqlite3_file* file) {
    std::destroy_at(static_cast<BufferFile*>(file));
    return SQLITE_OK;
}

int readFile(sqlite3_file* file, void* destination, int amount, sqlite3_int64 offset) {
    const std::string_view bytes = bufferOf(file).text();
    const auto wanted = static_cast<size_t>(amount);
    // string_view::copy throws for a start beyond the end, hence the limit. With 1000 bytes, a
    // read of 100 at 950 copies 50, fills the other 50 with zeros, as SQLite demands of a short
    // read, and reports it.
    const auto start = std::min(static_cast<size_t>(offset), bytes.size());
    const size_t count = bytes.copy(static_cast<char*>(destination), wanted, start);
    std::memset(static_cast<char*>(destination) + count, 0, wanted - count);
    return count == wanted ? SQLITE_OK
                           : SQLITE_IOERR_SHORT_READ; // which SQLite takes for the end of the file
}

// Version 1 tells SQLite not to look at the shared memory and mapping entries, which are null.
// Locks succeed at once because no connection can write to a buffer.
constexpr sqlite3_io_methods fileMethods = {
    .iVersion = 1,
    .xClose = closeFile,
    .xRead = readFile,
    .xWrite = [](sqlite3_file*, const void*, int, sqlite3_int64) { return SQLITE_READONLY; },
    .xTruncate = [](sqlite3_file*, sqlite3_int64) { return SQLITE_READONLY; },
    .xSync = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xFileSize =
        [](sqlite3_file* file, sqlite3_int64* size) {
            *size = bufferOf(file).length();
            return SQLITE_OK;
        },
    .xLock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xUnlock = [](sqlite3_file*, int) { return SQLITE_OK; },
    .xCheckReservedLock =
        [](sqlite3_file*, int* isReserved) {
            *isReserved = 0;
            return SQLITE_OK;
        },
    .xFileControl = [](sqlite3_file*, int, void*) { return SQLITE_NOTFOUND; },
    .xSectorSize = [](sqlite3_file*) { return 0; },
    .xDeviceCharacteristics = [](sqlite3_file*) { return 0; },
    .xShmMap = nullptr,
    .xShmLock = nullptr,
    .xShmBarrier = nullptr,
    .xShmUnmap = nullptr,
    .xFetch = nullptr,
    .xUnfetch = nullptr,
};

// Journals and temporary files have no buffer, so that nothing is ever written.
int openFile(sqlite3_vfs*, const char* name, sqlite3_file* file, int, int*) {
    // SQLite calls xClose even after a failed open unless pMethods is null, and closeFile would
    // then destroy a BufferFile that was never constructed.
    file->pMethods = nullptr;
    Owned<BaseBuffer> buffer = offeredBuffer(name);
    if (!buffer)
        return SQLITE_READONLY;
    std::construct_at(static_cast<BufferFile*>(file), BufferFile{{&fileMethods}, std::move(buffer)});
    return SQLITE_OK;
}

// SQLite falls back to xCurrentTime because xCurrentTimeInt64 is null. A 64-bit address such as
// 0x7ffd12345678 takes at most 18 characters with its prefix, within mxPathname.
sqlite3_vfs fileSystem = {
    .iVersion = 3,
    .szOsFile = sizeof(BufferFile),
    .mxPathname = 24, // an address
    .pNext = nullptr,
    .zName = "read-base-buffer",
    .pAppData = nullptr,
    .xOpen = openFile,
    .xDelete = [](sqlite3_vfs*, const char*, int) { return SQLITE_READONLY; },
    .xAccess =
        [](sqlite3_vfs*, const char* name, int use, int* answer) {
            *answer = use != SQLITE_ACCESS_READWRITE && offeredBuffer(name);
            // A journal's name, the offered one with "-journal" behind it, isn't in the
            // dictionary, so SQLite is told that there is none to roll back.
            return SQLITE_OK;
        },
    .xFullPathname =
        [](sqlite3_vfs*, const char* name, int size, char* fullName) {
            // The name has to stay as it is: SQLite opens the file by this result, and openFile
            // uses it as the key.
            sqlite3_snprintf(size, fullName, "%s", name);
            return SQLITE_OK;
        },
    .xDlOpen = [](sqlite3_vfs*, const char*) -> void* { return nullptr; },
    .xDlError = [](sqlite3_vfs*, int, char*) {},
    .xDlSym = [](sqlite3_vfs*, void*, const char*) -> void (*)() { return nullptr; },
    .xDlClose = [](sqlite3_vfs*, void*) {},
    .xRandomness = [](sqlite3_vfs*, int, char*) { return 0; },
    .xSleep = [](sqlite3_vfs*, int) { return 0; },
    .xCurrentTime =
        [](sqlite3_vfs*, double* julianDay) {
            // SQLite wants Julian days, which begin at noon: 43200 seconds after the start of 1970
            // are 0.5 + 2440587.5 = 2440588.
            constexpr double startOf1970 = 2440587.5;
            *julianDay = BaseDate::getSystemTimestamp() / 86400 + startOf1970;
            return SQLITE_OK;
        },
    .xGetLastError = [](sqlite3_vfs*, int, char*) { return 0; },
    .xCurrentTimeInt64 = nullptr,
    .xSetSystemCall = nullptr,
    .xGetSystemCall = nullptr,
    .xNextSystemCall = nullptr,
};
} // namespace

const char* SQLRegisterReadBaseBufferVFS::name() {
    // The static makes the registration happen once, even with several threads; false keeps the
    // default file system in place.
    [[maybe_unused]] static const int result = sqlite3_vfs_register(&fileSystem, false);
    return fileSystem.zName;
}

// The name is the address of the offer, not of the buffer, which several threads may open at once.
SQLRegisterReadBaseBufferVFS::OfferedBuffer::OfferedBuffer(const NN<BaseBuffer>& buffer)
    : name_(BaseString::stringWithFormat("%p", static_cast<const void*>(this))) {
    offeredBuffers.get()->setObjectForKey(buffer, name_);
}

// Ends only the name. Files that are already open keep reading from their own reference.
SQLRegisterReadBaseBufferVFS::OfferedBuffer::~OfferedBuffer() {
    offeredBuffers.get()->removeObjectForKey(name_);
}
