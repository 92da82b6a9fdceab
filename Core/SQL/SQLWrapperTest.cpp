/*
 * Runs queries through SQLWrapper and checks the conversion between C++ values and SQLite columns
 * in both directions, together with the answers given when something fails. The arguments after a
 * query first fill its placeholders; the rest receive the result, as pointers, containers or a
 * function that takes the rows. Failures come back as false with a logged reason, or as an
 * SQLException when the database was opened with SQLModeThrowExceptions. The last test uses one
 * connection from several threads.
 */
#include "Core/IO/StoragePaths.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/SQL/SQLException.h"
#include "Core/SQL/SQLTest.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDate.h"

using SQLWrapperTest = SQLTest;

// What SQLite has received of a value: its storage class and its text.
template <class T>
static std::string received(const T& value) {
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, 0);
    PN<BaseString> text;
    // ?1 appears twice but is bound once, so typeof and quote see the same value. The text l'eau
    // comes back as its class, text, followed by the literal 'l''eau' with its quote doubled.
    SQLWrapper::executeQuery(database, "SELECT typeof(?1) || ' ' || coalesce(quote(?1), '')"_S, value, &text);
    return text ? std::string(text->text()) : "(failed)";
}

TEST_F(SQLWrapperTest, valuesReachSQLiteWhole) {
    EXPECT_EQ(received(true), "integer 1");
    EXPECT_EQ(received(-1), "integer -1");
    EXPECT_EQ(received(4294967295u), "integer 4294967295");
    EXPECT_EQ(received(int64_t(1) << 40), "integer 1099511627776");
    EXPECT_EQ(received(-1L), "integer -1");
    EXPECT_EQ(received(-1LL << 40), "integer -1099511627776");
    EXPECT_EQ(received(1.5f), "real 1.5");
    EXPECT_EQ(received(UnitValue<Dimension::distance>{18.5}), "real 18.5");
    // SQLite has no NaN and stores NULL for it; on the way back a NULL column becomes NaN again.
    EXPECT_EQ(received(double(NAN)), "null NULL");
    EXPECT_EQ(received("l'eau"), "text 'l''eau'");
    EXPECT_EQ(received(""), "text ''");
    // An empty string stays a text, and only a null pointer becomes NULL. Likewise the empty
    // buffer below stays a blob, though it is made from a null address.
    EXPECT_EQ(received(BaseString::emptyString()), "text ''");
    EXPECT_EQ(received(PN<BaseString>()), "null NULL");
    EXPECT_EQ(received(nullptr), "null NULL");
    EXPECT_EQ(received(BaseBuffer::bufferWithBytes("\1\2", 2)), "blob X'0102'");
    EXPECT_EQ(received(BaseBuffer::bufferWithBytes(nullptr, 0)), "blob X''");
    EXPECT_EQ(received(makeObject<BaseDate>(86400.5)), "real 86400.5");
    EXPECT_EQ(received(BaseNumber::numberWithValue(BaseNumber::valueWithBool(true))), "integer 1");
    EXPECT_EQ(received(NN<BaseObject>(BaseNumber::numberWithValue(BaseNumber::valueWithDouble(0.1)))),
              "real 0.1");
    EXPECT_EQ(received(NN<BaseObject>(makeObject<BaseArray>())), "null NULL");
}

TEST_F(SQLWrapperTest, columnsComeBackAsTheirPlacesWant) {
    const PN<SQLWrapper> log = openLog();
    int64_t big = 0;
    uint8_t small = 0;
    bool isTrue = false;
    float missing = 0;
    int32_t none = 7;
    // 258 doesn't fit into 8 bits and keeps its lowest ones: 258 - 256 = 2. 4294967296 ends in 32
    // zero bits, so it is true only if all 64 bits are looked at. NULL becomes NaN for the float
    // and 0 for the integer, which replaces the 7.
    ASSERT_TRUE(SQLWrapper::executeQuery(log, "SELECT 1099511627776, 258, 4294967296, NULL, NULL"_S, &big,
                                         &small, &isTrue, &missing, &none));
    EXPECT_EQ(big, int64_t(1) << 40);
    EXPECT_EQ(small, 2);
    EXPECT_TRUE(isTrue);
    EXPECT_TRUE(std::isnan(missing));
    EXPECT_EQ(none, 0);

    PN<BaseString> text, absent = "old"_S;
    PN<BaseNumber> number;
    PN<BaseBuffer> bytes;
    PN<BaseDate> date;
    PN<BaseObject> object;
    // The type of the place decides, not that of the column: the integer 12 becomes a text and the
    // text 2.5 a number. NULL clears what the pointer held, while an empty blob gives an empty
    // buffer rather than null.
    ASSERT_TRUE(SQLWrapper::executeQuery(log, "SELECT 12, NULL, '2.5', x'', 60, x'00'"_S, &text, &absent,
                                         &number, &bytes, &date, &object));
    EXPECT_EQ(text->text(), "12");
    EXPECT_FALSE(absent);
    EXPECT_EQ(number->doubleValue(), 2.5);
    EXPECT_EQ(bytes->length(), 0);
    EXPECT_EQ(date->timestamp(), 60);
    EXPECT_TRUE(isBuffer(object));
}

TEST_F(SQLWrapperTest, realNumbersCarryTheUnitOfTheirColumn) {
    const PN<SQLWrapper> log = openLog();
    SQLWrapper::executeQuery(log,
                             "INSERT INTO dives VALUES('Reef', 18.5), ('Wall', 'deep'), ('Cave', NULL)"_S);
    PN<BaseNumber> depth;
    const NN<BaseString> query = "SELECT depth FROM dives WHERE site=?"_S;
    ASSERT_TRUE(SQLWrapper::executeQuery(log, query, "Reef", &depth));
    // The tag follows the unit in the declared type of the column, as REAL_s below gives a time.
    EXPECT_EQ(depth->tag(), Dimension::distance);

    // Somebody else changes the schema: names and units follow.
    EXPECT_EQ(OtherProgram(path("log.sqlite"))
                  .run("DROP TABLE dives; CREATE TABLE dives(site, depth REAL_s, gas);"
                       "INSERT INTO dives VALUES('Reef', 60.5, 'Air')"),
              "");
    // The query text is the same as before, so a statement kept from the first run mustn't bring
    // back the old unit.
    ASSERT_TRUE(SQLWrapper::executeQuery(log, query, "Reef", &depth));
    EXPECT_EQ(depth->tag(), Dimension::time);
}

TEST_F(SQLWrapperTest, rowsComeBackInContainers) {
    const PN<SQLWrapper> log = openLog();
    const NN<BaseString> all = "SELECT * FROM dives ORDER BY site"_S,
                         sites = "SELECT site FROM dives ORDER BY site"_S;
    PN<BaseArray> rows;
    PN<BaseDictionary> row = makeObject<BaseDictionary>();
    EXPECT_TRUE(SQLWrapper::executeQuery(log, all, &rows));
    EXPECT_EQ(json(rows), "[]");
    // No row is a success for an array, which is then empty, but not for a single dictionary,
    // which is set to null even if it held something.
    EXPECT_FALSE(SQLWrapper::executeQuery(log, all, &row));
    EXPECT_FALSE(row);

    SQLWrapper::executeQuery(log, "INSERT INTO dives VALUES('Reef', 18.5), ('Wall', NULL), (3, 4)"_S);
    EXPECT_TRUE(SQLWrapper::executeQuery(log, all, &rows));
    EXPECT_EQ(json(rows), R"([{"depth":4,"site":"3"},{"depth":18.5,"site":"Reef"},{"site":"Wall"}])");
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "SELECT * FROM dives WHERE depth=?"_S, 18.5, &row));
    EXPECT_EQ(json(row), R"({"depth":18.5,"site":"Reef"})");

    PN<BaseStringArray> names;
    EXPECT_TRUE(SQLWrapper::executeQuery(log, sites, &names));
    // Given by address, the null names received an array above; given as an object, the array is
    // appended to, so the three sites appear twice.
    EXPECT_TRUE(SQLWrapper::executeQuery(log, sites, names.nonNull()));
    EXPECT_EQ(json(names), R"(["3","Reef","Wall","3","Reef","Wall"])");
    PN<BaseTypedArray<BaseNumber>> depths;
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "SELECT depth FROM dives ORDER BY site"_S, &depths));
    EXPECT_EQ(json(depths), "[4,18.5]"); // without NULL

    // Into the caller's dictionary, where NULL removes what was there.
    const NN<BaseDictionary> own =
        BaseDictionary::dictionaryWithKeysAndValues({{"depth", 1}, {"buddy", "Ama"}});
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "SELECT * FROM dives WHERE site='Wall'"_S, own));
    EXPECT_EQ(json(own), R"({"buddy":"Ama","site":"Wall"})");
}

TEST_F(SQLWrapperTest, handsRowsToAFunction) {
    const PN<SQLWrapper> log = openLog();
    const NN<BaseString> all = "SELECT site, depth FROM dives WHERE site > ? ORDER BY site"_S;
    std::string found;
    const auto add = [&](const PN<BaseString>& site, double depth) {
        found += (site ? std::string(site->text()) : "-") + (std::isnan(depth) ? "?" : "") + " ";
    };
    EXPECT_TRUE(SQLWrapper::executeQuery(log, all, "", add));
    EXPECT_EQ(found, "");
    for (const char* site : {"Reef", "Wall", "Cave"})
        addDive(log, site);
    SQLWrapper::executeQuery(log, "UPDATE dives SET depth=NULL WHERE site='Reef'"_S);
    EXPECT_TRUE(SQLWrapper::executeQuery(log, all, "Cave", add));
    EXPECT_EQ(std::exchange(found, ""), "Reef? Wall ");

    // The function may run the same query and write to the same table, and it may have enough.
    EXPECT_TRUE(
        SQLWrapper::executeQuery(log, all, "", [&](const NN<BaseString>& site, const PN<BaseNumber>&) {
            found += "(";
            // The same query text runs here while the outer one is between two rows, so the two
            // must not share a running statement.
            EXPECT_TRUE(SQLWrapper::executeQuery(log, all, site, add));
            EXPECT_TRUE(SQLWrapper::executeQuery(log, "UPDATE dives SET depth=1 WHERE site=?"_S, site));
            found += ") ";
            // Cave finds Reef and Wall. Reef finds Wall, then false ends the outer query, so Wall
            // has no turn of its own. Ending early still returns true.
            return site->text() != "Reef";
        }));
    EXPECT_EQ(std::exchange(found, ""), "(Reef? Wall ) (Wall ) ");

    // What fails is told, also in the middle, and about the right query.
    const LogCapture capture;
    // The first row succeeds and the function inserts a dive; the second fails, since the smallest
    // 64-bit integer has no positive counterpart. The logged query has to be the one that failed
    // and not the insert that ran in between.
    EXPECT_FALSE(SQLWrapper::executeQuery(log, "SELECT 1 UNION ALL SELECT abs(-9223372036854775808)"_S,
                                          [&](int64_t) { addDive(log, "Lake"); }));
    EXPECT_NE(capture.text().find("UNION ALL"), std::string::npos) << capture.text();
    EXPECT_FALSE(SQLWrapper::executeQuery(log, "SELECT 1"_S, [](int64_t, int64_t) {}));
    EXPECT_FALSE(SQLWrapper::executeQuery(log, "SELECT NULL"_S, [](const NN<BaseString>&) {}));
    // An exception of the function passes through to the caller, and the same query must run from
    // its start afterwards.
    EXPECT_THROW(SQLWrapper::executeQuery(
                     log, all, "", [](const PN<BaseString>&, double) { throw std::runtime_error(""); }),
                 std::runtime_error);
    EXPECT_TRUE(SQLWrapper::executeQuery(log, all, "Reef", add));
    EXPECT_EQ(found, "Wall ");
}

TEST_F(SQLWrapperTest, tellsAMissingRowFromAFailure) {
    using enum SQLWrapper::Answer;
    const PN<SQLWrapper> log = openLog();
    const NN<BaseString> query = "SELECT depth FROM dives WHERE site='Reef'"_S;
    double depth = 0;
    PN<BaseDictionary> row;
    // executeQuery answers false in both cases; lookUp keeps them apart. A null database and a
    // missing table count as failures.
    EXPECT_EQ(SQLWrapper::lookUp(log, query, &depth), NoRow);
    EXPECT_EQ(SQLWrapper::lookUp(log, query, &row), NoRow);
    addDive(log, "Reef");
    EXPECT_EQ(SQLWrapper::lookUp(log, query, &depth), Found);
    EXPECT_EQ(SQLWrapper::lookUp(nullptr, query, &depth), Failed);
    SQLWrapper::executeQuery(log, "DROP TABLE dives"_S);
    EXPECT_EQ(SQLWrapper::lookUp(log, query, &depth), Failed);
}

TEST_F(SQLWrapperTest, changesAreCounted) {
    const PN<SQLWrapper> log = openLog();
    int64_t id = 0;
    int32_t count = -1;
    // 0 stands for a table without rows, as opposed to -1 for one that doesn't exist.
    EXPECT_EQ(log->getMaxRowId("dives"_S), 0);
    addDive(log, "Reef");
    EXPECT_TRUE(
        SQLWrapper::executeQuery(log, "INSERT INTO dives VALUES('Wall', 30)"_S, SQLLastInsertRowId{&id}));
    EXPECT_EQ(id, 2);
    EXPECT_EQ(log->getMaxRowId("dives"_S), 2);
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "UPDATE dives SET depth=1"_S, SQLCountChanges{&count}));
    EXPECT_EQ(count, 2);
    // A question mark within quotes is no placeholder, so no input is expected. No site has that
    // name, and the count must drop from 2 to 0.
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "DELETE FROM dives WHERE site='?'"_S, SQLCountChanges{&count}));
    EXPECT_EQ(count, 0);
}

TEST_F(SQLWrapperTest, namesOfTablesAreNoQueries) {
    const PN<SQLWrapper> log = openLog();
    const NN<BaseString> hostile = "x\"; DROP TABLE dives; --"_S;
    // The name has to be quoted with its inner quote doubled. Otherwise the text after it could
    // run as a statement of its own and drop dives, which the list of tables below still contains.
    EXPECT_EQ(log->getMaxRowId(hostile), -1);
    SQLWrapper::executeQuery(log, "CREATE TABLE \"x\"\"; DROP TABLE dives; --\"(a REAL_m)"_S);
    SQLWrapper::executeQuery(log, "INSERT INTO \"x\"\"; DROP TABLE dives; --\" VALUES(2.5)"_S);
    EXPECT_EQ(log->getMaxRowId(hostile), 1);
    PN<BaseArray> rows;
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "SELECT * FROM \"x\"\"; DROP TABLE dives; --\""_S, &rows));
    SQLWrapper::executeQuery(log, "CREATE TABLE places_node(a)"_S);
    EXPECT_EQ(json(log->tableNames()), R"(["dives","x\"; DROP TABLE dives; --"])");
    EXPECT_EQ(BaseArray::count(log->tableNames(SQLWrapper::InternalTables::Include)), 3u);
}

TEST_F(SQLWrapperTest, failuresSayWhatIsWrong) {
    const PN<SQLWrapper> log = openLog(SQLModeThrowExceptions);
    addDive(log, "Reef");
    addDive(log, "Reef");
    int32_t number = 0;
    NN<BaseString> text = "old"_S;
    PN<BaseStringArray> names;
    PN<BaseDictionary> row;
    // Turns the outcome into a string: true, false or the error in the exception's payload. On the
    // way it checks that the payload names the file without its folder and carries the query, even
    // a null one.
    const auto run = [&](const PN<BaseString>& query, const auto&... arguments) -> std::string {
        try {
            return SQLWrapper::executeQuery(log, query, arguments...) ? "true" : "false";
        } catch (const SQLException& exception) {
            const PN<BaseDictionary> payload = asBaseDictionary(exception.payload());
            EXPECT_EQ(BaseDictionary::stringForKey(payload, "file")->text(), "log.sqlite");
            EXPECT_TRUE(BaseObject::isEqualObjects(BaseDictionary::objectForKey(payload, "query"), query));
            return std::string(BaseDictionary::stringForKey(payload, "error")->text());
        }
    };
    EXPECT_EQ(run(nullptr), "Received NULL SQL request");
    EXPECT_EQ(run("SELEKT 1"_S, &number), "SQLite error: near \"SELEKT\": syntax error (1)");
    // Without arguments the text runs as a script, which may hold several statements; hence
    // another wording for the same mistake.
    EXPECT_EQ(run("SELEKT 1"_S), "parse error: near \"SELEKT\": syntax error (1)");
    // The refusal has to come before anything runs, as the queries below still need dives.
    EXPECT_EQ(run("DROP TABLE dives; SELECT 1"_S, &number),
              "Multiple SQL instructions only supported without input or output");
    EXPECT_EQ(run("DELETE FROM dives; SELECT 1;"_S), "execution error: another row available (100)");
    EXPECT_EQ(run("SELECT ?, ?"_S, 1), "Not enough input arguments");
    // The placeholders are served first: with two of them and one input, the second finds an
    // output. In the next case one placeholder is filled and a second input is left over.
    EXPECT_EQ(run("SELECT ?, ?"_S, 1, &number), "Output argument found while expecting input one");
    EXPECT_EQ(run("DELETE FROM dives WHERE site=?"_S, 1, 2),
              "Intput argument found while expecting output one");
    EXPECT_EQ(run("SELECT 1, 2"_S, &number), "Wrong number of output arguments: expected 2, given 1");
    EXPECT_EQ(run("SELECT 1, 2"_S, &number, &row), "Only one BaseArray or BaseDictionary allowed");
    EXPECT_EQ(run("SELECT 1"_S, SQLCountChanges{&number}),
              "SQLCountChanges cannot receive a result column: use it with statements that return no row");
    // The column is counted from 0, so 1 means the second. text can't hold null and must keep its
    // old value.
    EXPECT_EQ(run("SELECT 1, NULL"_S, &number, &text),
              "NULL value while expecting non-null field at column 1");
    EXPECT_EQ(run("SELECT 1 UNION SELECT 2"_S, &number), "Multiple row output require an output array");
    EXPECT_EQ(run("SELECT 'a', 'b'"_S, &names), "Only single column supported for output typed array");
    EXPECT_EQ(run("SELECT abs(-9223372036854775808)"_S, &number), "step error: integer overflow (1)");
    // A missing row is no failure: even in this mode it gives false without an exception and
    // leaves text as it was.
    EXPECT_EQ(run("SELECT site FROM dives WHERE depth > 100"_S, &text), "false");
    EXPECT_EQ(text->text(), "old");

    // Without exceptions the reason is logged, and the connection goes on.
    const PN<SQLWrapper> quiet = SQLWrapper::open(path("log.sqlite"), 0);
    const LogCapture capture;
    EXPECT_FALSE(SQLWrapper::executeQuery(quiet, "SELECT ?"_S));
    EXPECT_NE(capture.text().find("Not enough input arguments"), std::string::npos);
    EXPECT_TRUE(addDive(quiet, "Wall"));
    EXPECT_FALSE(addDive(nullptr, "Wall"));
}

TEST_F(SQLWrapperTest, aScriptThatFailsLeavesNoTransactionOpen) {
    const PN<SQLWrapper> log = openLog();
    // The script has an empty statement, comments and a semicolon within a string, so cutting it
    // at each semicolon would break the insert.
    EXPECT_TRUE(SQLWrapper::executeQuery(
        log, "BEGIN; CREATE TABLE a(x); ; -- then\n INSERT INTO a VALUES('1;2'); COMMIT; -- end"_S));
    // The table a exists already, so the script stops before its COMMIT. Its transaction has to be
    // rolled back: b is missing from the list below, and the dive added next is committed by
    // itself, which storedSites shows.
    EXPECT_FALSE(SQLWrapper::executeQuery(log, "BEGIN; CREATE TABLE b(x); CREATE TABLE a(x); COMMIT;"_S));
    EXPECT_TRUE(addDive(log, "Reef"));
    EXPECT_EQ(storedSites(), "Reef ");
    EXPECT_EQ(json(log->tableNames()), R"(["a","dives"])");
}

TEST_F(SQLWrapperTest, readsDatabasesFromMemory) {
    addDive(openLog(), "Reef");
    PN<BaseBuffer> file = BaseFile::readContentsAtPath(path("log.sqlite"));
    PN<SQLWrapper> database;
    {
        // The pool and the temporary buffer end with this block, but the database needs the
        // contents later on, so it must keep them alive by itself.
        BaseAutoreleasePool pool;
        database =
            SQLWrapper::openWithBuffer(BaseBuffer::bufferWithBytes(file->bytes(), file->text().size()));
    }
    PN<BaseString> site;
    EXPECT_TRUE(SQLWrapper::executeQuery(database, "SELECT site FROM dives"_S, &site));
    EXPECT_EQ(site->text(), "Reef");
    EXPECT_FALSE(addDive(database, "Wall"));
    EXPECT_EQ(tree(), "log.sqlite ");

    // Without files for what doesn't fit into memory.
    PN<BaseArray> numbers;
    // 5000 rows with sort keys of 1000 bytes make about 5 MB, enough for SQLite to move part of
    // the sort out of its cache. That has to go to memory, not to a file. Skipping 4999 of the
    // rows leaves one.
    EXPECT_TRUE(SQLWrapper::executeQuery(
        database,
        "WITH numbers(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM numbers LIMIT 5000) "
        "SELECT i FROM numbers ORDER BY randomblob(1000) LIMIT 5000 OFFSET 4999"_S,
        &numbers));
    EXPECT_EQ(BaseArray::count(numbers), 1u);

    // An address that a query names is never taken for a buffer.
    const NN<BaseString> attach =
        BaseString::stringWithFormat("ATTACH '%p' AS other", static_cast<void*>(file.get()));
    EXPECT_FALSE(SQLWrapper::executeQuery(database, attach));
    EXPECT_FALSE(SQLWrapper::openWithBuffer(nullptr));
    EXPECT_FALSE(SQLWrapper::openWithBuffer(BaseBuffer::bufferWithBytes("no database", 11)));
}

TEST_F(SQLWrapperTest, readsDatabasesAmongTheResources) {
    const NN<BaseString> usual = StoragePaths::resourcesDirectory();
    StoragePaths::setPathForKey(path(""), "sp_path_key_resources"_S);
    addDive(openLog(), "Reef");
    const std::pair<const char*, const char*> cases[] = {
        {"Dive Sites.sqlite", "SELECT name FROM sites"}, // built into the tests
        {"log.sqlite", "SELECT site FROM dives"},
    };
    std::string names;
    for (const auto& [file, query] : cases) {
        // The first database lies in memory and is opened as a buffer, the second is a file; both
        // get SQLModeReadOnly and so refuse the CREATE TABLE.
        const PN<SQLWrapper> database = StoragePaths::databaseFromResource(BaseString::stringWithBytes(file));
        PN<BaseString> name;
        EXPECT_TRUE(SQLWrapper::executeQuery(database, BaseString::stringWithBytes(query), &name)) << file;
        EXPECT_FALSE(SQLWrapper::executeQuery(database, "CREATE TABLE more(a)"_S)) << file;
        names += BaseString::stringValue(name, ""_S)->text();
    }
    EXPECT_EQ(names, "Blue HoleReef");
    EXPECT_FALSE(StoragePaths::databaseFromResource("missing.sqlite"_S));
    EXPECT_FALSE(StoragePaths::databaseFromResource("dive_sites.txt"_S));
    StoragePaths::setPathForKey(usual, "sp_path_key_resources"_S);
}

TEST_F(SQLWrapperTest, explainsQueriesForDebugging) {
    const LogCapture capture(LogLevel::Debug);
    const PN<SQLWrapper> log = openLog(SQLModeExplainQueries);
    PN<BaseArray> rows;
    SQLWrapper::executeQuery(log, "SELECT site FROM dives WHERE depth>?"_S, 1, &rows);
    EXPECT_NE(capture.text().find(R"(SELECT site FROM dives WHERE depth>?: [{"detail":"SCAN dives")"),
              std::string::npos)
        << capture.text();
}

namespace {
void postMemoryWarning() {
    NotificationCenter::sharedInstance()->notify("UIApplicationDidReceiveMemoryWarningNotification"_S);
}
} // namespace

// More texts than the cache keeps, while the schema changes and the cache is emptied.
TEST(SQLWrapperThreads, statementsLiveAsLongAsTheyRun) {
    BaseAutoreleasePool pool;
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, SQLModeStatementCache8);
    SQLWrapper::executeQuery(database, "CREATE TABLE dives(site TEXT)"_S);
    std::atomic<bool> isOver = false;
    const auto query = [&] {
        for (int i = 0; i < 2000; ++i) {
            BaseAutoreleasePool inner;
            int64_t value = 0;
            PN<BaseString> text;
            // With i = 45 the query is SELECT 5+?, ? and gives 50 and 45. Twenty different texts
            // take turns in both threads, so a statement used by two at once would show in the
            // values.
            EXPECT_TRUE(SQLWrapper::executeQuery(database,
                                                 BaseString::stringWithFormat("SELECT %d+?, ?", i % 20), i,
                                                 BaseString::stringWithFormat("%d", i), &value, &text));
            EXPECT_EQ(value, i % 20 + i);
            EXPECT_EQ(BaseString::intValue(text), i);
            if (i % 50 == 0) {
                // The address of a local variable differs between the two threads while both run,
                // so their table names can't clash. Creating and dropping a table changes the
                // schema under the statements of the other thread.
                const NN<BaseString> table = BaseString::stringWithFormat("t%p", static_cast<void*>(&value));
                EXPECT_TRUE(SQLWrapper::executeQuery(
                    database, BaseString::stringWithFormat("CREATE TABLE %S(a)", table)));
                EXPECT_TRUE(
                    SQLWrapper::executeQuery(database, BaseString::stringWithFormat("DROP TABLE %S", table)));
            }
        }
    };
    std::thread first(query), second(query), warnings([&] {
        BaseAutoreleasePool inner;
        while (!isOver)
            postMemoryWarning();
    });
    first.join();
    second.join();
    // The warnings go on until both query threads are done. They must be told to stop before the
    // join, which would otherwise wait forever.
    isOver = true;
    warnings.join();
}
