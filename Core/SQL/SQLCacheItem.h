#pragma once

#include "Core/SQL/SQLWrapper.h"

#include <vector>

// A prepared statement. It belongs to whoever holds the lock of its connection.
class SQLWrapper::CacheItem final : public BaseObject {
public:
    CacheItem(sqlite3* connection, const NN<BaseString>& query);
    ~CacheItem() override;

    // Null for a text that can't be prepared, and for one without a statement.
    sqlite3_stmt* statement() const { return statement_; }
    const PN<BaseString>& failure() const { return failure_; }
    // Whether the statement may make others look different.
    bool changesSchema() const { return changesSchema_; }
    static bool changesSchema(const char* query);

    // Ends a run. The parameters point to memory of the caller.
    void reset();

    // The row that the statement has reached.
    size_t columnCount();
    SQLColumn column(size_t index);
    Owned<BaseDictionary> row(); // its columns by name, without those that are NULL
    void addRowTo(BaseDictionary& dictionary);

private:
    struct Column {
        Owned<BaseString> name;
        uint8_t dimension; // of its real numbers, from a declaration such as REAL_m
    };
    const std::vector<Column>& columns();

    sqlite3_stmt* statement_ = nullptr;
    Owned<BaseString> failure_;
    const bool changesSchema_;
    std::vector<Column> columns_; // described at the first row
};
