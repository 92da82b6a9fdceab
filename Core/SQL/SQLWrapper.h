#pragma once

#include "Core/SQL/SQLArgument.h"
#include "Core/Utility/FunctionRef.h"

#include <mutex>
#include <optional>
#include <source_location>
#include <span>

template <class V, class K>
class BaseCache;
struct sqlite3;
struct sqlite3_file;

// How a database is opened. 0 reads and writes, and creates a missing file.
using SQLMode = uint16_t;
constexpr SQLMode SQLModeReadOnly = 0x0001;
constexpr SQLMode SQLModeThrowExceptions = 0x0002; // failed queries throw instead of answering false
constexpr SQLMode SQLModeExplainQueries = 0x0004;  // logs how SQLite will look for the rows, for debugging
constexpr SQLMode SQLModeWAL = 0x0010;             // readers don't wait for writers
constexpr SQLMode SQLModeCache = 0x0020;           // a damaged file is deleted without a copy
// How many prepared statements are kept: 16 when nothing is said.
constexpr SQLMode SQLModeStatementCache8 = 0x0100;
constexpr SQLMode SQLModeStatementCache16 = 0x0200;
constexpr SQLMode SQLModeStatementCache32 = 0x0300;

// A connection to an SQLite database, the engine's only way to one:
//
//   int64_t id = 0;
//   if (!SQLWrapper::executeQuery(log, "SELECT id FROM dives WHERE uuid=?"_S, uuid, &id))
//       return nullptr;
//
// Safe from any thread: queries run one after another, and a transaction (SQLTransaction.h) keeps the others
// waiting until its end.
class SQLWrapper final : public BaseObject {
public:
    using Step = bool(const NN<SQLWrapper>& database);
    using SchemaStep = std::optional<FunctionRef<Step>>; // `{}` for none, `&function` or a lambda

    // Opens a file, ":memory:" or, for "", a temporary database. `create` builds the schema of a new
    // database; `check` accepts what is there, and may upgrade it. Without `check` there has to be a table.
    //
    // A damaged database, and one that `check` refuses, is emptied and created anew, once a copy lies beside
    // it. That needs `create`. Null when the database can't be used; unless `create` has failed, its file is
    // then as it was, which also holds for one that is locked, can't be read at the moment, or is read-only.
    static PN<SQLWrapper> open(const PN<BaseString>& path, SQLMode mode, SchemaStep create = {},
                               SchemaStep check = {});
    // The database whose file the buffer holds, read-only; null when it holds none. The connection keeps the
    // buffer.
    static PN<SQLWrapper> openWithBuffer(const PN<BaseBuffer>& buffer, SQLMode mode = 0);

    // Runs a statement with a value for each of its parameters and then the places for what it finds
    // (SQLArgument.h). Without arguments the text may hold several statements; when one of them fails, a
    // transaction that they have begun is rolled back.
    //
    // False when the query fails, which is logged, and when it finds no row for a place that takes only one;
    // the place is then as it was. A null database gives false. lookUp tells the two apart.
    template <class... T>
    static bool executeQuery(const PN<SQLWrapper>& database, const PN<BaseString>& query,
                             const T&... arguments) {
        return lookUp(database, query, arguments...) == Answer::Found;
    }
    // The same where a missing row must not be mistaken for a failure, as before something is deleted or
    // written anew. Found stands for everything that executeQuery answers with true.
    enum class Answer : uint8_t { Found, NoRow, Failed };
    template <class... T>
    static Answer lookUp(const PN<SQLWrapper>& database, const PN<BaseString>& query, const T&... arguments) {
        const SQLArgument packed[sizeof...(T) + 1] = {SQLArgument(arguments)...};
        return database ? database->execute(query, {packed, sizeof...(T)}) : Answer::Failed;
    }

    // Sorted; null when the query fails. Internal tables are those that SQLite keeps beside the others.
    enum class InternalTables : uint8_t { Skip, Include };
    PN<BaseStringArray> tableNames(InternalTables internal = InternalTables::Skip);
    int64_t getMaxRowId(const NN<BaseString>& table); // 0 for an empty table, -1 when the query fails

    // Throws an SQLException about the current query.
    [[noreturn]] void error(const NN<BaseString>& message,
                            const std::source_location& location = std::source_location::current()) const;

    // BaseObject
    LiteralString getClass() const override;

private:
    class CacheItem;
    friend class SQLTransaction;
    template <class T, class... Arguments>
    friend Owned<T> makeObject(Arguments&&...);

    SQLWrapper(const NN<BaseString>& path, SQLMode mode);
    ~SQLWrapper() override;

    // Opening (SQLWrapperOpening.cpp)
    enum class Condition : uint8_t {
        Usable,
        Empty,
        Unsuitable,  // damaged, or refused by the check
        Unreachable, // at the moment: what it holds is unknown
    };
    bool connect();
    bool connect(int flags, const char* fileSystem);
    bool connectReadOnly();
    int readSchema() const; // answers SQLite's result code
    void disconnect();
    Condition examine(const SchemaStep& check);
    bool passes(FunctionRef<Step> step);
    bool makeEmpty();
    bool copyAside() const;
    sqlite3_file* mainFile() const;
    PN<BaseBuffer> readFile(int64_t count) const;
    bool isWrittenByOthers() const;
    bool isCacheDamaged() const;
    bool recreateCache();

    // Queries
    Answer execute(const PN<BaseString>& query, std::span<const SQLArgument> arguments);
    Answer run(const PN<BaseString>& query, std::span<const SQLArgument> arguments);
    Answer runStatement(CacheItem& item, std::span<const SQLArgument> arguments);
    size_t bindValues(CacheItem& item, std::span<const SQLArgument> arguments);
    bool step(CacheItem& item);
    bool takeRow(CacheItem& item, std::span<const SQLArgument> places);
    void takeColumns(CacheItem& item, std::span<const SQLArgument> places);
    void runScript(const char* text);
    Owned<CacheItem> prepare(const NN<BaseString>& query);
    void explain(const NN<BaseString>& query) const;
    void noteFailure();
    [[noreturn]] void fail(LiteralString format);

    const Owned<BaseString> path_; // as SQLite gets it
    const SQLMode mode_;
    const Owned<BaseCache<CacheItem, BaseString>> statements_; // by their text

    mutable std::recursive_mutex lock_; // guards everything below
    sqlite3* connection_ = nullptr;
    Owned<BaseString> currentQuery_;
    bool hasTransaction_ = false; // an SQLTransaction is open, though SQLite may have rolled it back
    // The gravest failure of a query so far, in this order.
    enum class Trouble : uint8_t { None, Query, Damage, Passing };
    Trouble trouble_ = Trouble::None;
};
