/*
 * Runs queries on one SQLite connection, under a recursive lock that lets a callback or an open
 * transaction query again on the same thread. A query goes from execute through run to a cached
 * prepared statement, whose leading arguments are bound as values and whose remaining ones receive
 * the rows. Text that gives no single statement is run as a script instead. Failures are thrown as
 * SQLException from wherever they occur, and execute logs them and answers Failed unless the mode
 * asks for exceptions. On the way the gravest kind of failure is kept in trouble_.
 */
#include "Core/SQL/SQLWrapper.h"

#include "Core/SQL/SQLCacheItem.h"
#include "Core/SQL/SQLException.h"
#include "Core/Utility/BaseCache.h"
#include "Core/Utility/BaseThread.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/TextFormat.h"

#include <sqlite3.h>

namespace {
// Bits 8 and 9 hold the choice: 0x0100 gives 4 << 1 = 8 and 0x0300 gives 4 << 3 = 32, while 0
// stands for the default of 16.
uint32_t statementCount(SQLMode mode) {
    const int choice = mode >> 8 & 3;
    return choice ? 4u << choice : 16;
}

// A quote inside an SQL identifier is written twice: a"b becomes "a""b", so the name can't end
// early.
NN<BaseString> quotedName(const NN<BaseString>& name) {
    return BaseString::stringWithFormat("\"%S\"", name->stringByReplacingOccurrencesOfString("\"", "\"\""));
}
} // namespace

SQLWrapper::SQLWrapper(const NN<BaseString>& path, SQLMode mode)
    : path_(path), mode_(mode), statements_(makeObject<BaseCache<CacheItem, BaseString>>(
                                    statementCount(mode), [this](const NN<BaseString>& query) {
                                        // Runs when the cache lacks the text, and reads
                                        // connection_ only then, so the cache can be built before
                                        // the connection is open.
                                        return PN<CacheItem>(prepare(query));
                                    })) {}

SQLWrapper::~SQLWrapper() {
    disconnect();
}

LiteralString SQLWrapper::getClass() const {
    return "SQLWrapper";
}

PN<BaseStringArray> SQLWrapper::tableNames(InternalTables internal) {
    PN<BaseStringArray> names;
    if (!executeQuery(borrow(this), "SELECT name FROM main.sqlite_master WHERE type='table' ORDER BY name"_S,
                      &names))
        return nullptr;
    if (internal == InternalTables::Skip)
        names->removeObjectsPassingTest([](const NN<BaseObject>& object) {
            // Goes by the name alone: the statistics of ANALYZE, and the endings of the tables in
            // which SQLite keeps an R-tree.
            const std::string_view name = static_cast<const BaseString&>(*object).text();
            return name == "sqlite_stat1" || name.ends_with("_rowid") || name.ends_with("_node") ||
                   name.ends_with("_parent");
        });
    return names;
}

int64_t SQLWrapper::getMaxRowId(const NN<BaseString>& table) {
    // Stays -1 when the query fails, as a place is written only from a row.
    int64_t id = -1;
    executeQuery(borrow(this), BaseString::stringWithFormat("SELECT MAX(rowid) from %S;", quotedName(table)),
                 &id);
    return id;
}

void SQLWrapper::error(const NN<BaseString>& message, const std::source_location& location) const {
    // Callers within a query hold the lock already, which the recursive mutex permits; others need
    // it to read currentQuery_.
    const std::lock_guard guard(lock_);
    throw SQLException(BaseDictionary::dictionaryWithKeysAndValues({
                           {"query", currentQuery_},
                           {"error", message},
                           {"file", path_->lastPathComponent()},
                       }),
                       location);
}

SQLWrapper::Answer SQLWrapper::execute(const PN<BaseString>& query, std::span<const SQLArgument> arguments) {
    // In this mode the exception reaches the caller without being logged here.
    if (mode_ & SQLModeThrowExceptions)
        return run(query, arguments);
    // Only an SQLException becomes an answer. A ThreadCancelException passes through in either
    // mode, so that a stopped thread really ends.
    try {
        return run(query, arguments);
    } catch (const SQLException& exception) {
        exception.log();
        return Answer::Failed;
    }
}

SQLWrapper::Answer SQLWrapper::run(const PN<BaseString>& query, std::span<const SQLArgument> arguments) {
    const std::lock_guard guard(lock_);
    // Set before the first check, so that an error raised below names this query and not the one
    // before it.
    currentQuery_ = query;
    if (!query)
        error("Received NULL SQL request"_S);
    // SQLite does so by itself when the disk is full, for example. What follows would be kept without the
    // rest.
    if (hasTransaction_ && sqlite3_get_autocommit(connection_))
        error("The transaction has been rolled back"_S);
    // Held until the end: the cache may let it go at any time.
    Owned<CacheItem> item = statements_->objectForKey(query.nonNull());
    // The function that takes the rows of a query may run the same one.
    if (item->statement() && sqlite3_stmt_busy(item->statement()))
        item = prepare(query.nonNull());
    if (item->statement())
        return runStatement(*item, arguments);
    // An entry without a statement is of no use for the next call, which has to prepare the text
    // anew: a table it lacks may exist by then.
    statements_->removeObjectForKey(query.nonNull());
    // Values and places belong to a single statement, so text with arguments can't be tried as a
    // script. Without arguments, runScript finds a parse error again and reports it.
    if (!arguments.empty())
        error(item->failure().nonNull());
    runScript(query->bytes());
    return Answer::Found;
}

SQLWrapper::Answer SQLWrapper::runStatement(CacheItem& item, std::span<const SQLArgument> arguments) {
    // Its destructor also runs when a step or a place throws. Without the reset the statement
    // would stay busy and hold its locks. After a change of the schema the cached statements are
    // dropped, while run still owns this one.
    struct End {
        SQLWrapper& database;
        CacheItem& item;
        ~End() {
            item.reset();
            if (item.changesSchema())
                database.statements_->removeAllObjects();
        }
    } const end{*this, item};

    // With one parameter and the arguments (uuid, &id), bindValues answers 1 and places holds just
    // &id.
    const std::span<const SQLArgument> places = arguments.subspan(bindValues(item, arguments));
    const SQLArgument::Type type = places.empty() ? SQLArgument::Type::Value : places[0].type();
    // Relies on the order in SQLArgument::Type: Rows and what follows it accept any number of
    // rows.
    const bool takesAllRows = type >= SQLArgument::Type::Rows;
    bool hasRow = false;
    // hasRow is set after a row has been taken, so the check inside fires at the second one: two
    // rows for a single integer store the first and then fail. A function that wants no more ends
    // the loop without another step.
    for (bool wantsMore = true; wantsMore && step(item); hasRow = true) {
        if (hasRow && !takesAllRows)
            error("Multiple row output require an output array"_S);
        wantsMore = takeRow(item, places);
    }
    // Past this line there was no row, and the places expect a single one.
    if (hasRow || places.empty() || takesAllRows)
        return Answer::Found;
    // Read after the last step, when the change is done, and still under the lock, so another
    // thread's insert can't come between.
    if (type == SQLArgument::Type::LastInsertRowId)
        places[0].place<int64_t>() = sqlite3_last_insert_rowid(connection_);
    else if (type == SQLArgument::Type::CountChanges)
        places[0].place<int32_t>() = sqlite3_changes(connection_);
    else
        return Answer::NoRow;
    return Answer::Found;
}

// Answers the number of parameters; the places follow.
size_t SQLWrapper::bindValues(CacheItem& item, std::span<const SQLArgument> arguments) {
    // SQLite tells how many arguments are values. The loop fails when there are fewer, which keeps
    // the subspan below within range.
    const auto count = static_cast<size_t>(sqlite3_bind_parameter_count(item.statement()));
    for (size_t i = 0; i < count; ++i) {
        if (i == arguments.size())
            error("Not enough input arguments"_S);
        if (arguments[i].type() != SQLArgument::Type::Value)
            error("Output argument found while expecting input one"_S);
        // SQLite counts parameters from 1, the arguments count from 0.
        if (arguments[i].bindTo(item.statement(), static_cast<int>(i) + 1) != SQLITE_OK)
            fail("SQLite error: %s (%d)");
    }
    for (const SQLArgument& place : arguments.subspan(count)) {
        if (place.type() == SQLArgument::Type::Value)
            error("Intput argument found while expecting output one"_S);
        // A container takes whole rows, so no other place may stand beside it.
        if (place.isContainer() && arguments.size() > count + 1)
            error("Only one BaseArray or BaseDictionary allowed"_S);
    }
    return count;
}

// Whether the statement has reached another row.
bool SQLWrapper::step(CacheItem& item) {
    const int code = sqlite3_step(item.statement());
    if (code == SQLITE_ROW || code == SQLITE_DONE)
        return code == SQLITE_ROW;
    // Comes before the failure is noted: a stopped thread leaves with its own exception instead of
    // a query error.
    BaseThread::checkCancellation();
    fail("step error: %s (%d)");
}

// Whether more rows are wanted.
bool SQLWrapper::takeRow(CacheItem& item, std::span<const SQLArgument> places) {
    using enum SQLArgument::Type;
    // Without places a row is treated as columns for none of them, so a statement that returns a
    // row nobody asked for fails in takeColumns.
    const SQLArgument::Type type = places.empty() ? Column : places[0].type();
    if (type == Function) {
        // The function may run queries on this connection, and each of them replaces
        // currentQuery_. The copy lets later errors name the outer query again.
        const Owned<BaseString> query = currentQuery_;
        const bool wantsMore = places[0].callWithRow(
            [&](std::span<const SQLArgument> parameters) { takeColumns(item, parameters); });
        currentQuery_ = query; // after those of the function
        return wantsMore;
    }
    if (type == Row) {
        item.addRowTo(places[0].place<BaseDictionary>());
    } else if (type == NewRow) {
        places[0].place<PN<BaseDictionary>>() = item.row();
    } else if (type == Rows) {
        places[0].place<BaseArray>().addObjectByMove(item.row());
    } else if (type == Strings || type == Numbers) {
        if (item.columnCount() > 1)
            error("Only single column supported for output typed array"_S);
        Owned<BaseObject> value = item.column(0).object<BaseObject>();
        // A value of another class is left out, so the array can be shorter than the result.
        if (BaseObject::hasClass(value, type == Strings ? BaseString::className : BaseNumber::className))
            places[0].place<BaseArray>().addObjectByMove(std::move(value));
    } else {
        takeColumns(item, places);
    }
    // True for single rows too: only a further step shows whether there is a second row, which is
    // an error.
    return true;
}

void SQLWrapper::takeColumns(CacheItem& item, std::span<const SQLArgument> places) {
    const size_t columnCount = item.columnCount();
    // The count has to match exactly, so a column added to a SELECT needs a place as well.
    if (columnCount != places.size())
        error(BaseString::stringWithFormat("Wrong number of output arguments: expected %d, given %d",
                                           columnCount, places.size()));
    for (size_t i = 0; i < columnCount; ++i) {
        if (places[i].type() == SQLArgument::Type::CountChanges)
            error(
                "SQLCountChanges cannot receive a result column: use it with statements that return no row"_S);
        if (!places[i].store(item.column(i)))
            error(BaseString::stringWithFormat("NULL value while expecting non-null field at column %d", i));
    }
}

void SQLWrapper::runScript(const char* text) {
    struct End {
        SQLWrapper& database;
        // Noted before the first statement, so that a script run inside a transaction leaves the
        // rollback to whoever began it.
        const bool isOutsideTransaction = sqlite3_get_autocommit(database.connection_);
        bool succeeds = false;
        bool changesSchema = false;
        sqlite3_stmt* statement = nullptr;
        ~End() {
            // The failed statement is closed before the rollback; for null this does nothing.
            sqlite3_finalize(statement);
            // What follows would otherwise go into a transaction that nobody ends.
            if (!succeeds && isOutsideTransaction && !sqlite3_get_autocommit(database.connection_))
                sqlite3_exec(database.connection_, "ROLLBACK", nullptr, nullptr, nullptr);
            if (changesSchema)
                database.statements_->removeAllObjects();
        }
    } end{*this};

    while (*text) {
        const char* const begin = text;
        // Moves text behind the statement it has read, which is how the loop advances, also past a
        // comment.
        if (sqlite3_prepare_v2(connection_, begin, -1, &end.statement, &text) != SQLITE_OK)
            fail("parse error: %s (%d)");
        if (!end.statement)
            continue; // a comment, or nothing between two semicolons
        // Noted before the step, so the cache is emptied even when the statement fails.
        end.changesSchema |= CacheItem::changesSchema(begin);
        // A statement that returns a row fails as well, since a script has no place for it.
        if (sqlite3_step(end.statement) != SQLITE_DONE)
            fail("execution error: %s (%d)");
        // The pointer is cleared before the statement is closed, so the destructor can't close it
        // a second time.
        sqlite3_finalize(std::exchange(end.statement, nullptr));
    }
    // A script that succeeds may leave a transaction open on purpose: with BEGIN as its last
    // statement nothing is rolled back.
    end.succeeds = true;
}

Owned<SQLWrapper::CacheItem> SQLWrapper::prepare(const NN<BaseString>& query) {
    Owned<CacheItem> item = makeObject<CacheItem>(connection_, query);
    // Noted at once, before another call replaces the connection's error code, but not thrown: the
    // text may still be run as a script.
    if (!item->statement())
        noteFailure();
    else if (mode_ & SQLModeExplainQueries && DebugManager::takes(LogLevel::Debug))
        explain(query);
    return item;
}

void SQLWrapper::explain(const NN<BaseString>& query) const {
    const Owned<CacheItem> item =
        makeObject<CacheItem>(connection_, BaseString::stringWithFormat("EXPLAIN QUERY PLAN %S", query));
    const Owned<BaseArray> plan = makeObject<BaseArray>();
    // Steps directly and not through step, so a plan that can't be had is no failure of the query
    // and just gives no log entry.
    while (item->statement() && sqlite3_step(item->statement()) == SQLITE_ROW)
        plan->addObjectByMove(item->row());
    if (BaseArray::count(plan))
        DebugManager::log(LogLevel::Debug, "%S: %s", query,
                          BaseObject::toStringWithFormat(plan, TextFormat::digestJSON));
}

void SQLWrapper::noteFailure() {
    const auto trouble = [&] {
        // The low byte is the primary code: a violated UNIQUE constraint, 2067, gives 19, which is
        // SQLITE_CONSTRAINT.
        switch (sqlite3_errcode(connection_) & 0xFF) {
        case SQLITE_OK:
            return Trouble::None;
        case SQLITE_ERROR:
        case SQLITE_CONSTRAINT:
        case SQLITE_MISMATCH:
        case SQLITE_ROW: // in a script
            return Trouble::Query;
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB:
            return Trouble::Damage;
        default: // locked, out of memory or space, unreadable: all that says nothing about the contents
            return Trouble::Passing;
        }
    }();
    // Keeps the highest value: Damage followed by Query stays Damage, while a single Passing
    // outweighs both from then on.
    trouble_ = std::max(trouble_, trouble);
}

void SQLWrapper::fail(LiteralString format) {
    // Has to come first, as error throws. The format must take the message and then the extended
    // code, as "%s (%d)" does.
    noteFailure();
    error(BaseString::stringWithFormat(format, sqlite3_errmsg(connection_),
                                       sqlite3_extended_errcode(connection_)));
}
