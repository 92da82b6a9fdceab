/*
 * Keeps one SQLite statement from its preparation to its end, so that it can run again with new
 * parameters. The constructor leaves either a statement or a failure text, never both. Once a run
 * has reached a row, columns() describes the result and the row methods read it; reset() then
 * readies the statement for the next run.
 */
#include "Core/SQL/SQLCacheItem.h"

#include "Core/Utility/PhysicalUnits.h"

#include <sqlite3.h>

#include <cstring>

SQLWrapper::CacheItem::CacheItem(sqlite3* connection, const NN<BaseString>& query)
    : changesSchema_(changesSchema(query->bytes())) {
    const char* rest = nullptr;
    if (sqlite3_prepare_v2(connection, query->bytes(), -1, &statement_, &rest) != SQLITE_OK) {
        failure_ = BaseString::stringWithFormat("SQLite error: %s (%d)", sqlite3_errmsg(connection),
                                                sqlite3_extended_errcode(connection));
        return;
    }
    // What follows may fail to prepare only because this statement hasn't run yet.
    sqlite3_stmt* next = nullptr;
    // A remainder of spaces or comments prepares to null and is accepted. In "CREATE TABLE a(x);
    // INSERT INTO a VALUES(1)" the second part fails, as there is no table a yet, and that counts
    // as a second statement too.
    if (sqlite3_prepare_v2(connection, rest, -1, &next, nullptr) != SQLITE_OK || next) {
        sqlite3_finalize(next);
        // The exchange leaves null behind, which leads to the failure below and keeps the
        // destructor from finalizing the statement twice.
        sqlite3_finalize(std::exchange(statement_, nullptr));
    }
    if (!statement_)
        failure_ = "Multiple SQL instructions only supported without input or output"_S;
}

SQLWrapper::CacheItem::~CacheItem() {
    sqlite3_finalize(statement_);
}

bool SQLWrapper::CacheItem::changesSchema(const char* query) {
    // Upper and lower case are alike here: "\n create table" matches CREATE.
    query += std::strspn(query, "\t\n\r ");
    for (const std::string_view keyword : {"CREATE", "ALTER", "DROP"})
        if (sqlite3_strnicmp(query, keyword.data(), static_cast<int>(keyword.size())) == 0)
            return true;
    return false;
}

void SQLWrapper::CacheItem::reset() {
    // sqlite3_reset keeps the bindings, so they are cleared separately; otherwise the statement
    // would go on holding the caller's pointers.
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
}

const std::vector<SQLWrapper::CacheItem::Column>& SQLWrapper::CacheItem::columns() {
    // SQLite prepares a statement anew when somebody else has changed the schema.
    const bool isPreparedAnew = sqlite3_stmt_status(statement_, SQLITE_STMTSTATUS_REPREPARE, true) > 0;
    if (!columns_.empty() && !isPreparedAnew)
        return columns_;
    columns_.clear();
    for (int i = 0; i < sqlite3_column_count(statement_); ++i) {
        const char* database = sqlite3_column_database_name(statement_, i);
        const char* declaredType = sqlite3_column_decltype(statement_, i);
        // "REAL_m" hands "m" to unitForName. An expression such as depth * 2 has neither a
        // database nor a declared type, so its dimension stays 0.
        constexpr std::string_view unitPrefix = "REAL_";
        uint8_t dimension = 0;
        const PhysicalUnit* unit = nullptr;
        if (database && declaredType && std::strcmp(database, "main") == 0 &&
            std::string_view(declaredType).starts_with(unitPrefix))
            dimension = unitForName(declaredType + unitPrefix.size(), unit);
        columns_.push_back({BaseString::stringWithBytes(sqlite3_column_name(statement_, i)), dimension});
    }
    return columns_;
}

size_t SQLWrapper::CacheItem::columnCount() {
    return columns().size();
}

// Uses columns_ as it stands, so columnCount() must have run for this row; row() and addRowTo()
// call it in their loop conditions.
SQLColumn SQLWrapper::CacheItem::column(size_t index) {
    return {statement_, static_cast<int>(index), columns_[index].dimension};
}

Owned<BaseDictionary> SQLWrapper::CacheItem::row() {
    BaseDictionary::Builder row;
    for (size_t i = 0; i < columnCount(); ++i)
        if (Owned<BaseObject> value = column(i).object<BaseObject>())
            row.setObjectForKey(std::move(value), columns_[i].name);
    return makeObject<BaseDictionary>(row);
}

// Unlike row(), this passes a NULL column on as a null object instead of skipping it.
void SQLWrapper::CacheItem::addRowTo(BaseDictionary& dictionary) {
    for (size_t i = 0; i < columnCount(); ++i)
        dictionary.setObjectForKey(Owned<BaseObject>(column(i).object<BaseObject>()), columns_[i].name);
}
