// Opening databases, and what becomes of those that can't be used.

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/SQL/SQLException.h"
#include "Core/SQL/SQLRegisterReadBaseBufferVFS.h"
#include "Core/SQL/SQLRegisterReadEncrypedVFS.h"
#include "Core/SQL/SQLWrapper.h"
#include "Core/Utility/BaseCache.h"
#include "Core/Utility/DebugManager.h"

#include <sqlite3.h>

#include <cstring>

namespace {
constexpr int busyTimeout = 1000; // ms that a query waits for other connections

// Replaying a cache's journal takes longer than filling the cache again, from about this size on.
constexpr int64_t largestHotJournal = 16 * 1024 * 1024; // bytes

// SQLite would read a relative path such as "file:x" as a URI.
NN<BaseString> fileName(const NN<BaseString>& path) {
    const NN<BaseString> name = BaseFile::osPath(path);
    return name->hasPrefix("file:") ? BaseString::stringWithFormat("./%S", name) : name;
}
} // namespace

PN<SQLWrapper> SQLWrapper::open(const PN<BaseString>& path, SQLMode mode, SchemaStep create,
                                SchemaStep check) {
    if (!path)
        return nullptr;
    BaseAutoreleasePool pool;
    const bool isInMemory = path->text().empty() || path->text() == ":memory:";
    const Owned<SQLWrapper> database =
        makeObject<SQLWrapper>(isInMemory ? path.nonNull() : fileName(path.nonNull()), mode);
    if (!database->connect())
        return nullptr;
    if (isInMemory)
        return (!create || database->passes(*create)) && (!check || database->passes(*check)) ? database
                                                                                              : nullptr;

    const bool isWritable = !(mode & SQLModeReadOnly);
    if (isWritable && mode & SQLModeCache && database->isCacheDamaged() && !database->recreateCache())
        return nullptr;
    Condition condition = database->examine(check);
    if (create && isWritable &&
        (condition == Condition::Empty || (condition == Condition::Unsuitable && database->makeEmpty()))) {
        // When it fails, another program may have been faster.
        const bool isCreated = database->passes(*create);
        if (isCreated || check)
            condition = database->examine(check);
    }
    return condition == Condition::Usable ? database : nullptr;
}

PN<SQLWrapper> SQLWrapper::openWithBuffer(const PN<BaseBuffer>& buffer, SQLMode mode) {
    if (!buffer)
        return nullptr;
    const SQLRegisterReadBaseBufferVFS::OfferedBuffer offered(buffer.nonNull());
    const Owned<SQLWrapper> database = makeObject<SQLWrapper>(offered.name(), mode | SQLModeReadOnly);
    if (!database->connect(SQLITE_OPEN_READONLY, SQLRegisterReadBaseBufferVFS::name()) ||
        database->readSchema() != SQLITE_OK) {
        DebugManager::log(LogLevel::Error, "Unable to open db at path %S", database->path_);
        return nullptr;
    }
    // That file system has no place for what a long sort writes.
    sqlite3_exec(database->connection_, "PRAGMA temp_store = MEMORY", nullptr, nullptr, nullptr);
    return database;
}

bool SQLWrapper::connect() {
    const bool isConnected = mode_ & SQLModeReadOnly
                                 ? connectReadOnly()
                                 : connect(SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr);
    if (!isConnected)
        DebugManager::log(LogLevel::Error, "Unable to open db at path %S", path_);
    return isConnected;
}

bool SQLWrapper::connect(int flags, const char* fileSystem) {
    disconnect();
    // SQLite's own lock lets another thread drop statements when memory runs short.
    if (sqlite3_open_v2(path_->bytes(), &connection_, flags | SQLITE_OPEN_FULLMUTEX, fileSystem) != SQLITE_OK)
        return false;
    sqlite3_busy_timeout(connection_, busyTimeout);
    return true;
}

bool SQLWrapper::connectReadOnly() {
    if (!connect(SQLITE_OPEN_READONLY, nullptr))
        return false;
    const int code = readSchema();
    return code == SQLITE_NOTADB ? connect(SQLITE_OPEN_READONLY, SQLRegisterReadEncrypedVFS::name())
                                 : code == SQLITE_OK;
}

// Opening reads nothing; the first statement does.
int SQLWrapper::readSchema() const {
    return sqlite3_exec(connection_, "SELECT * from sqlite_master LIMIT 0", nullptr, nullptr, nullptr);
}

void SQLWrapper::disconnect() {
    statements_->removeAllObjects();
    sqlite3_close_v2(std::exchange(connection_, nullptr));
}

SQLWrapper::Condition SQLWrapper::examine(const SchemaStep& check) {
    int32_t schemaVersion = 0; // counts the changes of the schema
    if (!passes([&](const NN<SQLWrapper>& self) {
            return executeQuery(self, "pragma schema_version"_S, &schemaVersion);
        }))
        return trouble_ == Trouble::Damage ? Condition::Unsuitable : Condition::Unreachable;
    if (schemaVersion == 0)
        return Condition::Empty;

    // Without knowing why the check says no, a query that failed for want of a lock or of space explains it.
    const auto hasTables = [](const NN<SQLWrapper>& self) {
        return BaseArray::count(self->tableNames()) > 0;
    };
    if (!passes(check ? *check : hasTables))
        return trouble_ == Trouble::Passing ? Condition::Unreachable : Condition::Unsuitable;

    const auto switchToWAL = [](const NN<SQLWrapper>& self) {
        PN<BaseString> journal;
        return executeQuery(self, "PRAGMA journal_mode = WAL;"_S, &journal) && journal->text() == "wal";
    };
    if (mode_ & SQLModeWAL && !passes(switchToWAL))
        return Condition::Unreachable;

    // SQLite ends a change by deleting its journal. Unless it then syncs the folder, a power cut can bring
    // the journal back, which undoes the change.
    const auto syncFolders = [](const NN<SQLWrapper>& self) {
        return executeQuery(self, "PRAGMA synchronous = EXTRA"_S);
    };
    const bool isWritable = !(mode_ & SQLModeReadOnly);
    return isWritable && !passes(syncFolders) ? Condition::Unreachable : Condition::Usable;
}

bool SQLWrapper::passes(FunctionRef<Step> step) {
    try {
        return step(borrowNonNull(this));
    } catch (const SQLException& exception) {
        exception.log();
        return false;
    }
}

bool SQLWrapper::makeEmpty() {
    if (mode_ & SQLModeCache)
        return recreateCache();
    if (!copyAside())
        return false;
    statements_->removeAllObjects();
    sqlite3_db_config(connection_, SQLITE_DBCONFIG_RESET_DATABASE, 1, nullptr);
    const bool isEmpty = sqlite3_exec(connection_, "VACUUM", nullptr, nullptr, nullptr) == SQLITE_OK;
    sqlite3_db_config(connection_, SQLITE_DBCONFIG_RESET_DATABASE, 0, nullptr);
    return isEmpty;
}

bool SQLWrapper::copyAside() const {
    // Others that read the database can keep SQLite from moving the write-ahead log into the file.
    const bool isWhole = sqlite3_wal_checkpoint_v2(connection_, "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr,
                                                   nullptr) == SQLITE_OK;
    const PN<BaseBuffer> contents = isWhole ? readFile(std::numeric_limits<int64_t>::max()) : nullptr;
    const PN<BaseString> extension = path_->pathExtension();
    const NN<BaseString> copy = BaseFile::uniqueFilePath(
        path_->stringByDeletingLastPathComponent(),
        path_->lastPathComponent(BaseString::Extension::Drop)->stringByAppendingString(" damaged"),
        extension->length() ? extension : nullptr, " ");
    if (!contents || !BaseFile::writeBufferAtomically(copy, contents)) {
        DebugManager::log(LogLevel::Error, "The unusable database %S is kept, since it can't be copied",
                          path_);
        return false;
    }
    DebugManager::log(LogLevel::Warning, "The unusable database %S is created anew; %S holds what it was",
                      path_, copy);
    return true;
}

// The file is read through SQLite: on POSIX, closing any other descriptor of it would drop the locks of all
// connections in this process.

sqlite3_file* SQLWrapper::mainFile() const {
    sqlite3_file* file = nullptr;
    sqlite3_file_control(connection_, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    return file && file->pMethods ? file : nullptr;
}

// Up to `count` bytes from the start; null when they can't be read.
PN<BaseBuffer> SQLWrapper::readFile(int64_t count) const {
    sqlite3_file* const file = mainFile();
    int64_t size = 0;
    if (!file || file->pMethods->xFileSize(file, reinterpret_cast<sqlite3_int64*>(&size)) != SQLITE_OK)
        return nullptr;
    count = std::min(count, size);
    return BaseBuffer::bufferWithLength(static_cast<uint64_t>(count), [&](uint8_t* bytes) {
        constexpr int64_t pieceSize = 1 << 30; // SQLite counts in int
        for (int64_t offset = 0; offset < count; offset += pieceSize)
            if (file->pMethods->xRead(file, bytes + offset,
                                      static_cast<int>(std::min(pieceSize, count - offset)),
                                      offset) != SQLITE_OK)
                return false;
        return true;
    });
}

bool SQLWrapper::isWrittenByOthers() const {
    sqlite3_file* const file = mainFile();
    int isReserved = 0;
    return !file || file->pMethods->xCheckReservedLock(file, &isReserved) != SQLITE_OK || isReserved;
}

bool SQLWrapper::isCacheDamaged() const {
    constexpr std::string_view header("SQLite format 3\0", 16);
    const PN<BaseBuffer> start = readFile(header.size());
    if (start && start->length() && start->text() != header) {
        DebugManager::log(LogLevel::Warning, "Cache %S is not a SQLite database: recreating it", path_);
        return true;
    }
    const char* const file = sqlite3_db_filename(connection_, "main");
    if (!file || !*file)
        return false;
    const NN<BaseString> journal = BaseString::stringWithBytes(sqlite3_filename_journal(file));
    const int64_t size = BaseFile::fileSizeAtPath(journal);
    if (size <= largestHotJournal || isWrittenByOthers())
        return false;
    const Owned<BaseFile> stream = BaseFile::openAtPath(journal, BaseFile::OpenRead);
    const std::span<const uint8_t> firstByte = stream ? stream->readChunk(1) : std::span<const uint8_t>();
    if (firstByte.empty() || firstByte[0] == 0)
        return false; // a transaction that has ended
    DebugManager::log(LogLevel::Warning,
                      "Cache %S has a hot journal of %.1f MB: recreating it instead of replaying it", path_,
                      static_cast<double>(size) / 1e6);
    return true;
}

bool SQLWrapper::recreateCache() {
    if (isWrittenByOthers()) {
        DebugManager::log(LogLevel::Error, "Cannot recreate %S: it is being written by another connection",
                          path_);
        return false;
    }
    disconnect();
    for (const char* suffix : {"", "-journal", "-wal", "-shm"}) {
        const NN<BaseString> file = path_->stringByAppendingString(suffix);
        if (!BaseFile::deleteFile(file, BaseFile::MissingIsDeleted)) {
            DebugManager::log(LogLevel::Error, "Cannot delete %S", file);
            return false;
        }
    }
    return connect();
}

PN<SQLWrapper> StoragePaths::databaseFromResource(const PN<BaseString>& name, uint16_t mode) {
    if (const PN<BaseBuffer> resource = resourceInMemory(name))
        return SQLWrapper::openWithBuffer(resource, mode);
    return SQLWrapper::open(filePathFromResource(name), mode | SQLModeReadOnly);
}
