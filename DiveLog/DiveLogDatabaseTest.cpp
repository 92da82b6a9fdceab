/*
 * Runs the dive log database against real SQLite files in a test folder and checks three things:
 * what its calls return, what the rows hold, and what it logs. A test typically opens the log,
 * saves dives built from JSON fragments, then reads the file past the database object with raw SQL
 * through stored(), whose text has a space after each row. Upgrade and damage tests first prepare
 * a file by script, or overwrite bytes in it, and then open it again. Scopes matter throughout: a
 * connection, lock or log capture lasts until its block ends, and the next step often depends on
 * that.
 */
#include "DiveLog/DiveLogDatabaseTest.h"

#include <gmock/gmock.h>

class DiveLogDatabaseTest : public DiveLogTest {
protected:
    // Makes one change of a database fail, counted from 0, in the connections that are opened meanwhile.
    class FailingStatement {
    public:
        // Register this before the database opens, because SQLite calls an auto extension only for
        // connections opened afterwards. SQLite declares the parameter as a function without
        // arguments, hence the cast, and passes the new connection when it calls it.
        explicit FailingStatement(int number) {
            failing_ = number;
            sqlite3_auto_extension(reinterpret_cast<void (*)()>(&watch));
        }
        // The reset drops every registered auto extension of the process, not just this one, so
        // two of these must not overlap.
        ~FailingStatement() { sqlite3_reset_auto_extension(); }
        // The counter is below zero only after the chosen change was refused. If the opening made
        // fewer changes than the number, it stays at zero or above, which tells the upgrade test
        // that it has tried them all.
        bool hasFailed() const { return failing_ < 0; }

    private:
        static int watch(sqlite3* connection) { return sqlite3_set_authorizer(connection, &permit, nullptr); }
        // SQLite asks the authorizer while it compiles a statement, so a denial makes the
        // preparation fail and nothing of that statement runs. Counted are the schema changes,
        // savepoints, inserts into metadata and updates of two columns. Reads and other writes
        // pass without being counted.
        static int permit(void*, int action, const char* table, const char* column, const char*,
                          const char*) {
            const bool isUpdate =
                action == SQLITE_UPDATE && column &&
                (column == std::string_view("version") || column == std::string_view("mode"));
            const bool isChange = isUpdate || action == SQLITE_CREATE_TABLE ||
                                  action == SQLITE_CREATE_INDEX || action == SQLITE_ALTER_TABLE ||
                                  action == SQLITE_SAVEPOINT ||
                                  (action == SQLITE_INSERT && table == std::string_view("metadata"));
            // Because of the short circuit, only changes lower the counter. With 2, the first two
            // changes find 2 and 1 and pass, the third finds 0 and is denied, and later ones find
            // negative values and pass, so exactly one fails.
            return isChange && failing_-- == 0 ? SQLITE_DENY : SQLITE_OK;
        }
        // Static because the callbacks are plain functions that get no pointer to the object. It
        // is shared by all connections.
        static inline int failing_ = -1;
    };

    // Replaces the log with one that the script builds in a single transaction. An empty script
    // leaves a log without tables. The assertion ends only this function, so a test goes on after
    // a broken script, with the failure recorded.
    void makeLog(const char* script) const {
        std::filesystem::remove(folder_ / "log.sqlite");
        ASSERT_EQ(stored((std::string("PRAGMA synchronous=OFF; BEGIN;") + script + ";COMMIT").c_str()), "");
    }
};

namespace {
// As the first version made it: with a wreck dive from a computer, and a row that nobody can read.
constexpr char version1[] = R"(
    CREATE TABLE metadata(creation_time REAL, version INTEGER);
    INSERT INTO metadata VALUES(1, 1);
    CREATE TABLE dives(id INTEGER PRIMARY KEY, uuid TEXT NOT NULL UNIQUE, number INTEGER, start REAL,
        utc_offset REAL, duration REAL, max_depth REAL, water_temperature REAL, site TEXT, place TEXT,
        latitude REAL, longitude REAL, search_text TEXT, summary TEXT, representation TEXT);
    CREATE INDEX dives_start_idx ON dives(start);
    INSERT INTO dives(uuid, number, start, max_depth, representation) VALUES
        ('old', 7, 5000, 20, '{"uuid":"old","start":5000,"number":7,"max_depth":20,"tags":["wreck",3,"deep"],'
            || '"photos":[{"uuid":"p","file":"p.jpg"}],"bottom_temperature":8,"computer":{"serial":"S"}}'),
        ('bad', 8, 6000, 20, '{"uuid":');)";

// The damage tests turn this into file offsets: page n, counted from 1, begins at (n - 1) * 4096.
constexpr size_t pageSize = 4096; // of SQLite

// Joining with || gives NULL as soon as one column is NULL, so a single comparison shows that the
// upgrade filled in all five. For the old dive the parts are OPEN_CIRCUIT, |wreck|deep|, 1, 1 and
// 8.0; the tag 3 is left out as it is no text.
constexpr char derivedColumns[] =
    "SELECT mode || tags || photo_count || has_computer || bottom_temperature FROM dives WHERE uuid='old'";
} // namespace

TEST_F(DiveLogDatabaseTest, aCurrentLogIsOpenedWithoutWriting) {
    { const NN<DiveLogDatabase> log = openLog(); }
    EXPECT_EQ(stored("SELECT version FROM metadata"), "5 ");
    // The lock taken here lets others read but not write, and lasts as long as this object. An
    // opening that tried to write would run into it, so success without a log message means that
    // it only read.
    const OtherProgram writer(path("log.sqlite"));
    EXPECT_EQ(writer.run("BEGIN IMMEDIATE"), "");
    const LogCapture capture;
    EXPECT_EQ(openLog()->count(), 0);
    EXPECT_EQ(capture.text(), "");
}

TEST_F(DiveLogDatabaseTest, aNewerLogIsUsedAsItIs) {
    { const NN<DiveLogDatabase> log = openLog(); }
    // The dropped table is a probe: if the opening applied its own schema to a newer log, the
    // table would be back at the end of the test.
    stored("UPDATE metadata SET version=7; DROP TABLE sync_meta");
    const LogCapture capture;
    EXPECT_TRUE(openLog()->saveEntry(diveAt("a", 1000)));
    EXPECT_EQ(capture.text(), "Warning: The dive log was written by a newer version (7), used as it is\n");
    EXPECT_EQ(stored("SELECT name FROM sqlite_master WHERE name='sync_meta'"), "");
}

// Whichever statement fails, the next opening goes on from there.
TEST_F(DiveLogDatabaseTest, aFailedUpgradeIsMadeUpFor) {
    // A complete version 4 log. The summary 'kept' is a marker that shows later whether the
    // upgrade wrote the row's summary anew, and the unreadable row is gone, so that only the old
    // dive is left.
    const std::string version4 = std::string(version1) + R"(
        ALTER TABLE dives ADD COLUMN fingerprint TEXT; ALTER TABLE dives ADD COLUMN computer_serial TEXT;
        CREATE INDEX dives_fingerprint_idx ON dives(fingerprint);
        ALTER TABLE dives ADD COLUMN dirty INTEGER NOT NULL DEFAULT 1;
        CREATE TABLE tombstones(uuid TEXT PRIMARY KEY, deleted REAL, pushed REAL);
        CREATE TABLE photo_uploads(file TEXT PRIMARY KEY);
        CREATE TABLE sync_meta(key TEXT PRIMARY KEY, value TEXT);
        ALTER TABLE dives ADD COLUMN bottom_temperature REAL; ALTER TABLE dives ADD COLUMN deco_duration REAL;
        UPDATE dives SET bottom_temperature=8, summary='kept' WHERE uuid='old';
        DELETE FROM dives WHERE uuid='bad'; UPDATE metadata SET version=4;)";
    // What earlier upgrades could leave behind: they raised the version after a failure.
    const std::string damaged = version4 + R"(
        ALTER TABLE dives ADD COLUMN mode TEXT; ALTER TABLE dives ADD COLUMN tags TEXT;
        ALTER TABLE dives ADD COLUMN photo_count INTEGER; ALTER TABLE dives ADD COLUMN has_computer INTEGER;
        UPDATE dives SET mode='OPEN_CIRCUIT', tags='|wreck|deep|', photo_count=1, has_computer=1;
        ALTER TABLE dives DROP COLUMN dirty; DROP TABLE tombstones; DROP INDEX dives_fingerprint_idx;
        ALTER TABLE dives DROP COLUMN computer_serial; UPDATE metadata SET version=5;)";
    const std::string empty;
    // The empty script stands for a new log, whose creation can be interrupted in the same way.
    for (const std::string& script : {std::string(version1), version4, damaged, empty}) {
        int number = 0;
        // Each round starts from a fresh file and refuses the next change in line, until a round
        // gets through without a refusal.
        for (bool hasFailed = true; hasFailed; ++number) {
            SCOPED_TRACE(number);
            makeLog(script.c_str());
            {
                // The inner block ends the watching before the log is opened again, so the second
                // opening meets no refusal. The result of the first is ignored, since it may or
                // may not succeed, and hasFailed() has to be read before the block ends.
                const FailingStatement statement(number);
                DiveLogDatabase::open(path("log.sqlite"));
                hasFailed = statement.hasFailed();
            }
            const LogCapture capture;
            const NN<DiveLogDatabase> log = openLog();
            EXPECT_EQ(capture.text().find("migrated"), std::string::npos);
            // Saving and deleting need the parts that the damaged script removed, such as the
            // dirty column and the tombstones table, so this proves that they are back even though
            // that log already claimed version 5.
            EXPECT_TRUE(log->saveEntry(diveAt("new", 9000)));
            EXPECT_TRUE(log->deleteEntry("new"_S));
            EXPECT_EQ(stored("SELECT version FROM metadata"), "5 ");
            EXPECT_EQ(stored(derivedColumns), script.empty() ? "" : "OPEN_CIRCUIT|wreck|deep|118.0 ");
            // Version 1 has no summary, and comparing NULL with 'kept' would give NULL, so 0 means
            // that the upgrade wrote one. From version 4 on the marker has to survive. A new log
            // has no such row.
            EXPECT_EQ(stored("SELECT summary='kept' FROM dives WHERE uuid='old'"), script.empty() ? ""
                                                                                   : script == version1
                                                                                       ? "0 "
                                                                                       : "1 ");
        }
        // After the last round number is one more than the count of refusals, so at least five
        // changes were refused for each script. Without this, the test would pass even if the
        // authorizer were never asked.
        EXPECT_GT(number, 5);
    }
    // No journal or other helper file may stay behind in the folder.
    EXPECT_EQ(tree(), "log.sqlite ");
}

TEST_F(DiveLogDatabaseTest, aBusyLogIsLeftAsItIs) {
    makeLog(version1);
    {
        const OtherProgram writer(path("log.sqlite"));
        // An exclusive lock keeps out readers too, so the opening can't even find out the version.
        // It has to give up with null, and once the lock is gone the same file upgrades normally.
        EXPECT_EQ(writer.run("BEGIN EXCLUSIVE"), "");
        EXPECT_FALSE(DiveLogDatabase::open(path("log.sqlite")));
    }
    EXPECT_EQ(uuidOf(openLog()->entryByUuid("old"_S)), "old");
    EXPECT_EQ(tree(), "log.sqlite ");
}

TEST_F(DiveLogDatabaseTest, divesAreNumberedOnce) {
    const NN<DiveLogDatabase> log = openLog();
    // Returns the number that the entry has after saving, since saveEntry() writes the one it
    // assigned back into the entry.
    const auto save = [&](const std::string& uuid, const std::string& keys) {
        const Owned<LogEntry> entry = diveAt(uuid, 1000, keys);
        EXPECT_TRUE(log->saveEntry(entry));
        return entry->number();
    };
    EXPECT_EQ(save("a", ""), 1);
    EXPECT_EQ(save("b", R"("number": 41)"), 41);
    // A negative number counts as none, so the dive gets the highest one plus one, 41 + 1.
    EXPECT_EQ(save("c", R"("number": -3)"), 42);
    EXPECT_EQ(save("a", ""), 1); // it keeps the one that it has
    EXPECT_EQ(save("d", R"("number": 1e300)"), 43);
    // This is 2 to the power of 53, beyond which a double no longer holds every whole number. It
    // is kept as given but doesn't count for the next number, so that f continues with 44 after
    // 43.
    EXPECT_EQ(save("e", R"("number": 9007199254740992)"), 9007199254740992);
    EXPECT_EQ(save("f", ""), 44);
    // Saving a twice left its id at 1, so a row is updated in place rather than replaced by a new
    // one.
    EXPECT_EQ(stored("SELECT id || uuid FROM dives ORDER BY id"), "1a 2b 3c 4d 5e 6f ");
}

TEST_F(DiveLogDatabaseTest, aRowSaysWhatListsNeed) {
    const NN<DiveLogDatabase> log = openLog();
    ASSERT_TRUE(log->saveEntry(dive(R"("tags": ["wreck", 3, "deep"], "photos": [{"uuid": "p", "file": "f"}],
        "computer": {"fingerprint": "F", "serial": 12}, "site": "Reef", "entry": {"latitude": 1.5})")));
    // The expected text in parts: the tags, 1 photo, 1 for the computer, the mode that a dive
    // without one gets, F, the serial 12 as text, Reef, 1.5, then 1 for dirty and 1 for the
    // missing longitude.
    EXPECT_EQ(
        stored("SELECT tags || photo_count || has_computer || mode || fingerprint || computer_serial || "
               "site || latitude || dirty || (longitude IS NULL) FROM dives"),
        "|wreck|deep|11OPEN_CIRCUITF12Reef1.511 ");
    // Saving the same dive with less has to clear the columns too. The tags become an empty text
    // and not NULL, which would swallow the whole result, and a dive that comes from the store
    // isn't marked dirty.
    ASSERT_TRUE(log->saveEntry(dive(""), DiveLogDatabase::Origin::Store));
    EXPECT_EQ(stored("SELECT tags || photo_count || has_computer || dirty FROM dives"), "000 ");
}

TEST_F(DiveLogDatabaseTest, aDiveThatIsNotSavedStaysAsItWas) {
    const NN<DiveLogDatabase> log = openLog();
    const LogCapture capture;
    const Owned<LogEntry> invalid = dive(R"("max_depth": 500)");
    EXPECT_FALSE(log->saveEntry(invalid));
    // Leaves a tombstone for b, which a successful save would remove. The failing one below must
    // leave it alone.
    ASSERT_TRUE(log->saveEntry(diveAt("b", 1000)) && log->deleteEntry("b"_S));
    // The trigger refuses the insert only when the statement runs, so the save fails midway, after
    // it has begun.
    stored("CREATE TRIGGER full BEFORE INSERT ON dives BEGIN SELECT raise(ABORT, 'full'); END");
    const Owned<LogEntry> entry = diveAt("b", 1000);
    EXPECT_FALSE(log->saveEntry(entry));
    // Neither a number nor a modification time may stay in the entry when the row wasn't written,
    // or the caller would hold values that the log doesn't know.
    EXPECT_EQ(json(entry->dictionary()), R"({"start":1000,"uuid":"b"})");
    EXPECT_EQ(stored("SELECT uuid FROM tombstones"), "b ");
    EXPECT_THAT(capture.text(), testing::AllOf(testing::StartsWith("Warning: Dive a not saved, invalid: "
                                                                   "{\"max_depth\":\"out_of_range\"}\n"),
                                               testing::EndsWith("Error: Dive b cannot be saved\n")));
}

// Deletions and changes meet at other devices, where their times decide.
TEST_F(DiveLogDatabaseTest, deletionsAndLaterVersionsAreInOrder) {
    const NN<DiveLogDatabase> log = openLog();
    // A time ahead of the clock is what a device with a fast clock would deliver. Using the
    // current time for the deletion would place it before the version that it deletes.
    const double future = LogEntry::currentTime() + 5000;
    const Owned<LogEntry> entry = dive("");
    entry->setModified(future);
    ASSERT_TRUE(log->saveEntry(entry));
    EXPECT_TRUE(log->deleteEntry("a"_S));
    // The dive is already gone, so there is nothing to delete and the tombstone keeps its time.
    EXPECT_FALSE(log->deleteEntry("a"_S));
    EXPECT_EQ(stored("SELECT CAST(deleted AS INTEGER) FROM tombstones"),
              std::to_string(static_cast<int64_t>(future)) + " ");
    ASSERT_TRUE(log->saveEntry(entry));
    // A dive saved again after its deletion has to be later than the tombstone, and the time is
    // written back into the entry. The tombstone goes with the same save.
    EXPECT_EQ(entry->modified(), future + 2);
    EXPECT_EQ(stored("SELECT uuid FROM tombstones"), "");
    // A deletion that comes from the store leaves no tombstone, unlike one made here.
    EXPECT_TRUE(log->deleteEntry("a"_S, DiveLogDatabase::Origin::Store));
    EXPECT_EQ(stored("SELECT uuid FROM tombstones"), "");
}

TEST_F(DiveLogDatabaseTest, aTransactionGroupsSaves) {
    const NN<DiveLogDatabase> log = openLog();
    {
        SQLTransaction change = log->transaction("Import");
        EXPECT_TRUE(log->saveEntry(diveAt("a", 1000)) && log->saveEntry(diveAt("b", 2000)));
        // Both saves have reported success by now, and the rollback still undoes them, so that
        // success inside an open transaction isn't final.
        change.rollback();
    }
    EXPECT_EQ(log->count(), 0);
}

TEST_F(DiveLogDatabaseTest, findsDives) {
    const NN<DiveLogDatabase> log = openLog();
    const std::string computer = R"("computer": {"serial": "S", "fingerprint": ")";
    // The dive lasts from 100000 to 105000 and encloses the next one, from 101000 to 102000. Times
    // in both, in one and in none of them are sought below.
    log->saveEntry(diveAt("long", 100000, R"("duration": 5000, )" + computer + R"(F1"})"));
    log->saveEntry(diveAt("inside", 101000, R"("duration": 1000, )" + computer + R"(F2"})"));
    log->saveEntry(diveAt("last", 200000, R"("duration": 60)"));
    const struct {
        PN<LogEntry> found;
        const char* uuid;
    } cases[] = {
        {log->entryByUuid("last"_S), "last"},
        {log->entryByUuid("x' OR '1'='1"_S), "(none)"},
        {log->entryByUuid(nullptr), "(none)"},
        {log->entryByFingerprint("F1"_S), "long"},
        {log->entryAtTime(101500), "inside"}, // the later of two
        {log->entryAtTime(102001), "long"},
        {log->entryAtTime(105001), "(none)"},
        {log->entryAtTime(NAN), "(none)"},
        {log->lastEntry(), "last"},
        {log->previousEntry(200000, "last"_S), "inside"},
        {log->previousEntry(100000, "long"_S), "(none)"},
    };
    for (const auto& [found, uuid] : cases)
        EXPECT_EQ(uuidOf(found), uuid);
    EXPECT_TRUE(log->hasFingerprint("F2"_S));
    EXPECT_FALSE(log->hasFingerprint(nullptr));
    // Fingerprints come with the newest dive first, whereas allUuids() below sorts by the text and
    // not by time.
    EXPECT_EQ(json(log->fingerprintsForComputer("S"_S)), R"(["F2","F1"])");
    EXPECT_TRUE(BaseObject::isEqualObjects(log->lastFingerprintForComputer("S"_S), "F2"_S));
    EXPECT_FALSE(log->lastFingerprintForComputer("T"_S));
    EXPECT_EQ(json(log->allUuids()), R"(["inside","last","long"])");
}

TEST_F(DiveLogDatabaseTest, recognisesADiveByItsTimeAndDepth) {
    const NN<DiveLogDatabase> log = openLog();
    constexpr char profile[] = R"("max_depth": 10, "duration": 120, "samples": [{"t": 0}])";
    // Has neither samples nor a fingerprint. The sought dives around it probe the limits: 299
    // seconds apart is still the same dive, 301 is not, and a length of 601 fits its 3000 while 90
    // does not.
    log->saveEntry(diveAt("typed", 10000, R"("max_depth": 20, "duration": 3000)"));
    log->saveEntry(diveAt("deep", 10100, R"("max_depth": 40)"));
    log->saveEntry(diveAt("computer", 20000, R"("max_depth": 20, "computer": {"fingerprint": "F"})"));
    // This one has samples but no fingerprint, so Skip doesn't pass over it. It ends at 30120: a
    // dive of known length that starts at 30110 is taken for the same, one at 30130 is another.
    // Without a length, 30130 still matches.
    log->saveEntry(diveAt("live", 30000, profile));
    // Without samples there is more room: both dives last 60, yet 119 seconds apart still match.
    // At 120 they no longer do, in either direction.
    log->saveEntry(diveAt("typed freedive", 40000, R"("max_depth": 10, "duration": 60)"));
    using enum DiveLogDatabase::Fingerprinted;
    const struct {
        const char* dive;
        DiveLogDatabase::Fingerprinted fingerprinted;
        const char* uuid;
    } cases[] = {
        {R"({"start": 10299, "max_depth": 18.2})", Skip, "typed"}, // the nearer one is too deep
        {R"({"start": 10300, "max_depth": 18.1})", Skip, "(none)"},
        {R"({"start": 10301, "max_depth": 20})", Skip, "(none)"},
        {R"({"start": 10010, "max_depth": 20, "duration": 601})", Skip, "typed"},
        {R"({"start": 10010, "max_depth": 20, "duration": 90})", Skip, "(none)"}, // one of a session
        {R"({"start": 20000, "max_depth": 20})", Skip, "(none)"},
        {R"({"start": 20000, "max_depth": 20})", Include, "computer"},
        {R"({"start": 30130, "max_depth": 10, "duration": 120})", Skip, "(none)"}, // the next short dive
        {R"({"start": 30110, "max_depth": 10, "duration": 120})", Skip, "live"},
        {R"({"start": 30130, "max_depth": 10})", Skip, "live"},
        {R"({"start": 40119, "max_depth": 10, "duration": 60})", Skip, "typed freedive"},
        {R"({"start": 40120, "max_depth": 10, "duration": 60})", Include, "(none)"}, // the next one
        {R"({"start": 39880, "max_depth": 10, "duration": 60})", Include, "(none)"},
        {R"({"max_depth": 10})", Include, "(none)"},
        // The typed one came from a file that gives its local clock out for UTC, and has another foot.
        {R"({"start": 38800, "utc_offset": -28800, "max_depth": 20.005, "duration": 3000})", Skip, "typed"},
        {R"({"start": 38800, "utc_offset": -28800, "max_depth": 20.005, "duration": 3001})", Skip, "(none)"},
    };
    for (const auto& [sought, fingerprinted, uuid] : cases)
        EXPECT_EQ(uuidOf(log->entryNearTime(parsed(sought), fingerprinted)), uuid) << sought;
}

TEST_F(DiveLogDatabaseTest, searches) {
    const NN<DiveLogDatabase> log = openLog();
    // More alternatives than the depth of 1000 that SQLite allows an expression by default, so a
    // chain of OR conditions, one for each tag, would fail.
    const std::string manyTags = [] {
        std::string tags = R"({"tags": ["night")";
        for (int i = 0; i < 2000; ++i)
            tags += ", \"" + std::to_string(i) + '"';
        return tags + "]}";
    }();
    log->saveEntry(diveAt("1", 1000, R"("notes": "PÉCS 50%", "tags": ["Wreck", "deep"], "max_depth": 30,
        "duration": 60, "photos": [{"uuid": "p", "file": "f"}])"));
    log->saveEntry(diveAt("2", 2000, R"("notes": "500", "tags": ["o'neil"], "max_depth": 10, "duration": 90,
        "water_temperature": 9, "mode": "CCR_BAILOUT", "computer": {}, "site": "a_b")"));
    log->saveEntry(diveAt("3", 3000, R"("tags": ["night"], "max_depth": 20, "bottom_temperature": 4,
        "site": "a\\b axb")"));
    // The uuids are single digits joined in the order found, so one text checks both the selection
    // and the sorting. Without a sort key the newest dive comes first. The dives differ in just
    // what a wildcard would blur: 50% and 500, a_b and axb.
    const struct {
        TextView text;
        std::string filters;
        std::string uuids;
    } cases[] = {
        {"", "{}", "321"},
        {"pecs", "{}", "1"},
        {"Pécs ", "{}", "1"},
        {"50%", "{}", "1"},
        {"a_b", "{}", "2"},
        {"a\\b", "{}", "3"},
        {{"5\0", 2}, "{}", ""},
        {"", R"({"from": 2000, "to": 2000})", "2"},
        {"", R"({"from": 9e9999, "min_depth": 15, "max_depth": 20})", "3"},
        {"", R"({"tags": ["wreck", "night", 5]})", "31"},
        {"", R"({"tags": ["o'neil"]})", "2"},
        {"", R"({"tags": ["wre"]})", ""},
        {"", R"({"tags": ["\u0000"]})", ""},
        {"", R"({"tags": []})", "321"},
        {"", manyTags, "3"},
        {"", R"({"modes": ["OPEN_CIRCUIT", "') OR 1 --"]})", "31"},
        {"", R"({"computer": true})", "2"},
        {"", R"({"computer": false, "photos": false})", "3"},
        {"", R"({"photos": true})", "1"},
        {"", R"({"sort": "depth"})", "132"},
        {"", R"({"sort": "duration"})", "213"},
        {"", R"({"sort": "coldest"})", "321"},
        {"", R"({"sort": "warmest"})", "231"},
    };
    for (const auto& [text, filters, uuids] : cases) {
        std::string found;
        const PN<BaseArray> summaries =
            log->search(BaseString::stringWithText(text), 0, 100, parsed(filters));
        for (const Owned<BaseDictionary>& summary : BaseArray::dictionaries(summaries))
            found += BaseDictionary::stringForKey(summary, "uuid")->text();
        EXPECT_EQ(found, uuids) << text << ' ' << filters.substr(0, 100);
    }
    EXPECT_EQ(BaseArray::count(log->search(nullptr, 1, 1)), 1);
    // SQLite takes a negative LIMIT for none at all, so a count of -1 has to be caught before it
    // reaches the query.
    EXPECT_EQ(BaseArray::count(log->search(nullptr, 0, -1)), 0);
}

TEST_F(DiveLogDatabaseTest, statistics) {
    const NN<DiveLogDatabase> log = openLog();
    // An empty log gives zeros and empty lists, and leaves out the records such as the deepest
    // dive instead of naming none.
    EXPECT_EQ(json(log->statistics()),
              R"({"average_max_depth":0,"dives":0,"sites":[],"total_time":0,"years":[]})");
    EXPECT_EQ(json(log->tags()), "[]");
    // 23:30 UTC on 31 December 2020, which is the next year in the diver's zone
    log->saveEntry(
        diveAt("a", 1609457400, R"("utc_offset": 3600, "duration": 60, "max_depth": 10, "site": "A",
        "tags": ["deep", "wreck", "deep"], "water_temperature": 20)"));
    log->saveEntry(diveAt("b", 1609457300, R"("duration": 120, "max_depth": 20, "site": "B", "tags": ["deep"],
        "water_temperature": 10)"));
    log->saveEntry(diveAt("c", 1609457200));
    // Dive c has no depth, length or site: it counts as a dive, but the average stays (10 + 20) /
    // 2 = 15 and the sites don't mention it. The hour of offset moves a into 2021, so 2020 is left
    // with b and c and their 120 seconds.
    EXPECT_EQ(
        json(log->statistics()),
        R"({"average_max_depth":15,"coldest":{"uuid":"b","water_temperature":10},)"
        R"("deepest":{"max_depth":20,"uuid":"b"},"dives":3,"longest":{"duration":120,"uuid":"b"},)"
        R"("sites":[{"dives":1,"site":"A"},{"dives":1,"site":"B"}],"total_time":180,)"
        R"("years":[{"dives":1,"total_time":60,"year":2021},{"dives":2,"total_time":120,"year":2020}]})");
    // The tag deep appears twice in a but counts once per dive, which makes 2 with b.
    EXPECT_EQ(json(log->tags()), R"([{"dives":2,"tag":"deep"},{"dives":1,"tag":"wreck"}])");
}

TEST_F(DiveLogDatabaseTest, oneUnreadableRowCostsThatDiveOnly) {
    const NN<DiveLogDatabase> log = openLog();
    for (const char* uuid : {"a", "b", "c"})
        log->saveEntry(diveAt(uuid, 1000 + *uuid, R"("computer": {})"));
    // Collects the dives in the order visited, and whether allEntries() said that it reached them
    // all. A row that can't be read is skipped and makes the result false, without ending the
    // walk.
    const auto walk = [&] {
        std::string uuids;
        const bool isComplete =
            log->allEntries([&](const NN<LogEntry>& entry) { uuids += entry->uuid()->text(); });
        return uuids + (isComplete ? " all" : " some");
    };
    EXPECT_EQ(walk(), "abc all");
    stored("UPDATE dives SET representation='{', summary='' WHERE uuid='b'");
    EXPECT_EQ(walk(), "ac some");
    int count = 0;
    EXPECT_FALSE(log->entriesWithComputerData([&](const NN<BaseDictionary>&) { ++count; }));
    EXPECT_EQ(count, 2);
    EXPECT_EQ(BaseArray::count(log->search(nullptr, 0, 100)), 2);
    EXPECT_FALSE(log->entryByUuid("b"_S));
}

// A worn-out memory card loses parts of a file.
TEST_F(DiveLogDatabaseTest, aDamagedPageCostsItsDivesOnly) {
    constexpr int diveCount = 30;
    {
        const NN<DiveLogDatabase> log = openLog();
        // With notes of 1000 letters only a few dives fit on a page, so losing one page can cost a
        // few neighbours of dive 15 but not many.
        for (int i = 0; i < diveCount; ++i)
            log->saveEntry(diveAt(std::to_string(i), 1000 + i,
                                  R"("notes": ")" + std::string(1000, 'x') + R"(", "photos": [])"));
    }
    // The one that holds the dive in the middle.
    const std::string file = read("log.sqlite");
    // Dividing and multiplying again rounds the place of the text down to the start of its page.
    // The page is then filled with zeros, and the file keeps its length so that the other pages
    // stay where they were.
    const size_t page = file.find(R"("uuid":"15")") / pageSize * pageSize;
    write("log.sqlite", file.substr(0, page) + std::string(pageSize, '\0') + file.substr(page + pageSize));
    const NN<DiveLogDatabase> log = openLog();
    const LogCapture capture;
    int count = 0;
    const auto readable = makeObject<BaseArray>();
    EXPECT_FALSE(log->allEntries([&](const NN<LogEntry>& entry) {
        readable->addObject(entry->uuid());
        ++count;
    }));
    // The list limits the walk to these dives. Each lowers the count again, so zero means that the
    // same ones were found, and the result is true because none of those asked for is lost. Asking
    // for 15 alone gives false.
    EXPECT_TRUE(log->allEntries([&](const NN<LogEntry>&) { --count; }, readable));
    EXPECT_EQ(count, 0);
    EXPECT_FALSE(log->allEntries([](const NN<LogEntry>&) {}, BaseArray::arrayWithObjects({"15"})));
    // The uuids are still complete, so a caller can tell which dives exist even where their
    // contents are lost.
    EXPECT_EQ(BaseArray::count(log->allUuids()), diveCount);
    count = static_cast<int>(BaseArray::count(readable));
    EXPECT_GE(count, diveCount - 4);
    EXPECT_LT(count, diveCount);
    EXPECT_EQ(BaseArray::count(log->search(nullptr, 0, 100)), count);
    const PN<BaseArray> second = log->search(nullptr, 1, 2);
    EXPECT_EQ(BaseArray::count(second), 2);
    // The newest dive starts at 1029, so the second one in the list is at 1028. Skipping and
    // counting work on a damaged log as on an intact one.
    EXPECT_EQ(BaseDictionary::doubleForKey(asBaseDictionary(BaseArray::objectAtIndex(second, 0)), "start"),
              1000 + diveCount - 2);
}

TEST_F(DiveLogDatabaseTest, aDamagedIndexIsMadeAnew) {
    for (const char* index :
         {"dives_start_idx", "dives_fingerprint_idx", "dives_number_idx", "dives_dirty_idx"}) {
        SCOPED_TRACE(index);
        std::filesystem::remove(folder_ / "log.sqlite");
        openLog()->saveEntry(diveAt("a", 1000));
        const std::string query =
            std::string("SELECT rootpage FROM sqlite_master WHERE name='") + index + "'";
        // SQLite counts pages from 1, hence the subtraction. With one or two dives the whole index
        // fits on its root page, so clearing that page destroys all of it.
        const size_t page = (std::stoul(stored(query.c_str())) - 1) * pageSize;
        const auto damage = [&] {
            write("log.sqlite", read("log.sqlite").replace(page, pageSize, pageSize, '\0'));
        };
        {
            // Damages the file under an open connection. Its cached pages would hide that, until a
            // write by another connection makes it drop them.
            const NN<DiveLogDatabase> log = openLog();
            damage();
            stored("UPDATE metadata SET creation_time=1"); // so that the connection reads the file again
            if (index == std::string_view("dives_start_idx")) {
                EXPECT_FALSE(log->search(nullptr, 0, 100)); // rather than an empty list
            }
        }
        const NN<DiveLogDatabase> log = openLog();
        // Opening the log again has rebuilt the index, so listing, saving and numbering work: a is
        // 1, b is 2 and the next is 3.
        EXPECT_EQ(BaseArray::count(log->search(nullptr, 0, 100)), 1);
        EXPECT_TRUE(log->saveEntry(diveAt("b", 2000)));
        EXPECT_EQ(log->nextNumber(), 3);
        const LogCapture capture;
        // A further opening has nothing to report, which shows that the rebuilt index was stored
        // in the file.
        openLog();
        EXPECT_EQ(capture.text(), "");
    }
}

TEST_F(DiveLogDatabaseTest, photoFilesGoOnceNoDiveShowsThem) {
    const NN<DiveLogDatabase> log = openLog();
    for (const char* name : {"shown.jpg", "old.jpg", "thumbnails/old.jpg.jpg", "b\\c"})
        write(std::string("photos/") + name, "x");
    log->saveEntry(dive(R"("photos": [{"uuid": "p", "file": "shown.jpg"}])"));
    const NN<BaseStringArray> files = makeObject<BaseStringArray>();
    // Besides a file in use and one no longer needed, the list has names that must not be
    // followed: a path out of the folder, a backslash, the thumbnail folder itself, an empty and a
    // hidden name.
    for (const char* name : {"shown.jpg", "old.jpg", "../log.sqlite", "b\\c", "thumbnails", "", ".hidden"})
        files->addObject(name);
    // With one unreadable dive, even old.jpg could be in use, so nothing at all is deleted until
    // the dive is saved anew.
    stored("UPDATE dives SET representation='{'");
    log->deletePhotoFiles(files); // what this dive shows can't be found out
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/b\\c photos/old.jpg photos/shown.jpg photos/thumbnails/ "
                      "photos/thumbnails/old.jpg.jpg ");
    log->saveEntry(dive(R"("photos": [{"uuid": "p", "file": "shown.jpg"}])"));
    log->deletePhotoFiles(files);
    // Only old.jpg and its thumbnail are gone. The file b\c stays although no dive shows it,
    // because its name is refused.
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/b\\c photos/shown.jpg photos/thumbnails/ ");
}

TEST_F(DiveLogDatabaseTest, keepsWhatComputersDelivered) {
    const NN<DiveLogDatabase> log = openLog();
    const auto keep = [&](const char* fingerprint, const char* serial, int depth) {
        return log->keepComputerDownload(
            BaseDictionary::dictionaryWithKeysAndValues({{"fingerprint", fingerprint}, {"depth", depth}}),
            BaseDictionary::dictionaryWithKeysAndValues({{"serial", serial}}));
    };
    EXPECT_FALSE(log->keptComputerDownload("ab+c/d=="_S));
    EXPECT_TRUE(keep("ab+c/d==", "S", 1));
    // The same computer may deliver a dive again, and the later download replaces the earlier one:
    // depth 2 is what the file holds. Another serial with the same fingerprint is refused and
    // leaves the file untouched.
    EXPECT_TRUE(keep("ab+c/d==", "S", 2));
    EXPECT_FALSE(keep("ab+c/d==", "T", 3)); // the diver's other computer
    EXPECT_FALSE(keep("", "S", 4));
    constexpr char kept[] = R"({"computer":{"serial":"S"},"dive":{"depth":2,"fingerprint":"ab+c/d=="}})";
    // Fingerprints can hold characters that don't suit a file name, so + becomes -, / becomes _
    // and the = at the end is dropped. The contents keep the original spelling.
    EXPECT_EQ(read("computer_downloads/ab-c_d.json"), kept);
    EXPECT_EQ(json(log->keptComputerDownload("ab+c/d=="_S)), kept);

    log->saveEntry(dive(R"("computer": {"fingerprint": "ab+c/d=="})"));
    log->removeComputerDownload("ab+c/d=="_S);
    // As long as a dive in the log has this fingerprint, its download stays. Once the dive is
    // deleted, the same call removes it.
    EXPECT_TRUE(log->keptComputerDownload("ab+c/d=="_S));
    log->deleteEntry("a"_S);
    log->removeComputerDownload("ab+c/d=="_S);
    EXPECT_FALSE(log->keptComputerDownload("ab+c/d=="_S));
}

// GoogleTest selects tests by the fixture's name, so the one with threads can be run, or left out,
// by itself.
class DiveLogDatabaseThreads : public DiveLogTest {};

TEST_F(DiveLogDatabaseThreads, noChangeIsLost) {
    const NN<DiveLogDatabase> log = openLog();
    log->saveEntry(dive(""));
    constexpr int threadCount = 4, changeCount = 10;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < threadCount; ++thread)
        threads.emplace_back([&] {
            const BaseAutoreleasePool pool;
            for (int i = 0; i < changeCount; ++i) {
                // The transaction has to begin before the dive is read. Otherwise two threads
                // could both read 7 and both save 8, and one change would be lost. They share a
                // single database object, so it has to keep their transactions apart.
                SQLTransaction change = log->transaction("Count");
                const NN<LogEntry> entry = log->entryByUuid("a"_S).nonNull();
                entry->dictionary()->setObjectForKey(
                    BaseDictionary::intForKey(entry->dictionary(), "changes") + 1, "changes");
                // The commit is reached only if the save succeeded. The expectation is checked in
                // each round, so a lost change shows up here or in the final count of 4 * 10 = 40.
                EXPECT_TRUE(log->saveEntry(entry) && change.commit());
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(BaseDictionary::intForKey(log->entryByUuid("a"_S)->dictionary(), "changes"),
              threadCount * changeCount);
}
