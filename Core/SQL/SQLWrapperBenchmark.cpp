/*
 * Times the insertion and the reading of ten thousand rows in an in-memory table, through bare
 * SQLite calls and through SQLWrapper. Both sides use the same table, SQL texts and values, so
 * their times can be set against each other. A benchmark opens its own connection and creates its
 * table before the timed loop, so neither counts. The insert loops roll back what they wrote, and
 * the read loops go over a table filled once.
 */
#include "Core/SQL/SQLTransaction.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

// The samples of a dive beside SQLite's own interface. Inserting is to be at least 0.7 times as fast; reading
// also makes a dictionary of each row, or a string for a function that takes the rows.

namespace {
constexpr int sampleCount = 10000;
constexpr char createTable[] = "CREATE TABLE samples(dive INTEGER, time REAL, depth REAL, gas TEXT)";
constexpr char insertSample[] = "INSERT INTO samples VALUES(?,?,?,?)";
// The limit repeats sampleCount as text and has to change with it, since the readers report
// sampleCount rows per pass without counting them. i runs from 1 to 10000, so the times go from
// 10.5 to 105000.
constexpr char fillTable[] = "WITH numbers(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM numbers LIMIT 10000) "
                             "INSERT INTO samples SELECT 1, 10.5 * i, 18.5, 'EAN 32' FROM numbers";
} // namespace

static void insertWithSQLite(benchmark::State& state) {
    sqlite3* connection = nullptr;
    sqlite3_open(":memory:", &connection);
    sqlite3_exec(connection, createTable, nullptr, nullptr, nullptr);
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(connection, insertSample, -1, &statement, nullptr);
    // The statement was compiled once above, so a pass measures binding and stepping without the
    // parsing.
    for (auto _ : state) {
        sqlite3_exec(connection, "BEGIN", nullptr, nullptr, nullptr);
        for (int i = 0; i < sampleCount; ++i) {
            sqlite3_bind_int64(statement, 1, 1);
            sqlite3_bind_double(statement, 2, 10.0 * i);
            sqlite3_bind_double(statement, 3, 18.5);
            // SQLITE_STATIC spares a copy of the text; it is allowed because a literal outlives
            // the statement.
            sqlite3_bind_text(statement, 4, "EAN 32", -1, SQLITE_STATIC);
            sqlite3_step(statement);
            // A statement that has been stepped takes new bindings only after a reset.
            sqlite3_reset(statement);
        }
        // Emptying the table again gives the next pass the same start; otherwise it would grow by
        // 10000 rows a time.
        sqlite3_exec(connection, "ROLLBACK", nullptr, nullptr, nullptr);
    }
    state.SetItemsProcessed(state.iterations() * sampleCount);
    // Finalizing comes first, as sqlite3_close refuses with SQLITE_BUSY while a statement of the
    // connection is left.
    sqlite3_finalize(statement);
    sqlite3_close(connection);
}
BENCHMARK(insertWithSQLite)->Unit(benchmark::kMillisecond);

static void insertWithSQLWrapper(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, 0);
    SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(createTable));
    const NN<BaseString> gas = "EAN 32"_S;
    for (auto _ : state) {
        SQLTransaction transaction(database, "CommitDive");
        for (int i = 0; i < sampleCount; ++i)
            SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(insertSample), 1, 10.0 * i, 18.5,
                                     gas);
        transaction.rollback();
    }
    state.SetItemsProcessed(state.iterations() * sampleCount);
}
BENCHMARK(insertWithSQLWrapper)->Unit(benchmark::kMillisecond);

static void readWithSQLite(benchmark::State& state) {
    sqlite3* connection = nullptr;
    sqlite3_open(":memory:", &connection);
    sqlite3_exec(connection, createTable, nullptr, nullptr, nullptr);
    sqlite3_exec(connection, fillTable, nullptr, nullptr, nullptr);
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(connection, "SELECT * FROM samples", -1, &statement, nullptr);
    for (auto _ : state) {
        while (sqlite3_step(statement) == SQLITE_ROW) {
            benchmark::DoNotOptimize(sqlite3_column_int64(statement, 0));
            benchmark::DoNotOptimize(sqlite3_column_double(statement, 1));
            benchmark::DoNotOptimize(sqlite3_column_double(statement, 2));
            benchmark::DoNotOptimize(sqlite3_column_text(statement, 3));
        }
        sqlite3_reset(statement);
    }
    state.SetItemsProcessed(state.iterations() * sampleCount);
    sqlite3_finalize(statement);
    sqlite3_close(connection);
}
BENCHMARK(readWithSQLite)->Unit(benchmark::kMillisecond);

static void readWithSQLWrapper(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, 0);
    SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(createTable));
    SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(fillTable));
    for (auto _ : state) {
        // Ends with every pass, so that what it collects is released within the measured time
        // instead of piling up until the outer pool ends.
        const BaseAutoreleasePool inner;
        PN<BaseArray> samples;
        SQLWrapper::executeQuery(database, "SELECT * FROM samples"_S, &samples);
    }
    state.SetItemsProcessed(state.iterations() * sampleCount);
}
BENCHMARK(readWithSQLWrapper)->Unit(benchmark::kMillisecond);

static void readRowByRowWithSQLWrapper(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, 0);
    SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(createTable));
    SQLWrapper::executeQuery(database, BaseString::stringWithLiteral(fillTable));
    // The function's parameters stand for the four columns in order; the unused dive needs its
    // place too, since their number must match.
    for (auto _ : state)
        SQLWrapper::executeQuery(database, "SELECT * FROM samples"_S,
                                 [](int64_t, double time, double depth, const PN<BaseString>& gas) {
                                     benchmark::DoNotOptimize(time + depth);
                                     benchmark::DoNotOptimize(gas.get());
                                 });
    state.SetItemsProcessed(state.iterations() * sampleCount);
}
BENCHMARK(readRowByRowWithSQLWrapper)->Unit(benchmark::kMillisecond);
