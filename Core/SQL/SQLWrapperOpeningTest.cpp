/*
 * Checks what SQLWrapper::open does with files that are new, refused by the check, damaged, locked
 * or enciphered: whether it returns a database, and what is left in the folder. The fixture starts
 * every test with log.sqlite holding one dive, Reef. OtherProgram acts as a second connection to
 * the same file, while storedSites, tree and read show the outcome on disk. Refused databases are
 * replaced beside a copy, damaged caches without one.
 */
#include "Core/Configuration/ConfigurationManager.h"
#include "Core/SQL/SQLRegisterReadEncrypedVFS.h"
#include "Core/SQL/SQLTest.h"
#include "Platform/FailingFiles.h"

#include <fcntl.h>

class SQLWrapperOpeningTest : public SQLTest {
protected:
    SQLWrapperOpeningTest() { addDive(openLog(), "Reef"); }

    static bool refuse(const NN<SQLWrapper>&) { return false; }
    static bool accept(const NN<SQLWrapper>&) { return true; }
};

TEST_F(SQLWrapperOpeningTest, createsWhatIsNewAndChecksWhatIsThere) {
    std::string steps;
    const auto create = [&](const NN<SQLWrapper>& database) {
        steps += "create ";
        return createSchema(database);
    };
    const auto check = [&](const NN<SQLWrapper>& database) {
        steps += "check ";
        return BaseArray::count(database->tableNames()) == 1;
    };
    // A new file has schema version 0, which leads to create and then to a second examination with
    // check. The next opening finds a schema and only checks it. In memory the two steps simply
    // follow each other.
    EXPECT_TRUE(SQLWrapper::open(path("new.sqlite"), 0, create, check));
    EXPECT_EQ(std::exchange(steps, ""), "create check ");
    EXPECT_TRUE(SQLWrapper::open(path("new.sqlite"), SQLModeWAL, create, check));
    EXPECT_EQ(std::exchange(steps, ""), "check ");
    EXPECT_TRUE(SQLWrapper::open(":memory:"_S, 0, create, check));
    EXPECT_EQ(std::exchange(steps, ""), "create check ");
    EXPECT_EQ(tree(), "log.sqlite new.sqlite ");
    // The other program adds its table after the file was found empty. Whether or not createSchema
    // then succeeds, open examines the file again because a check is given, and one table
    // satisfies it.
    const auto createTooLate = [&](const NN<SQLWrapper>& database) {
        OtherProgram(path("shared.sqlite")).run("CREATE TABLE dives(site)");
        return createSchema(database);
    };
    EXPECT_TRUE(SQLWrapper::open(path("shared.sqlite"), 0, createTooLate, check));

    EXPECT_FALSE(SQLWrapper::open(nullptr, 0, create));
    EXPECT_FALSE(SQLWrapper::open(path("empty.sqlite"), 0)); // nobody gives it a table
    EXPECT_FALSE(SQLWrapper::open(path("new.sqlite"), 0, &accept, &refuse));
    EXPECT_FALSE(SQLWrapper::open(path("absent.sqlite"), SQLModeReadOnly, create));
    EXPECT_FALSE(SQLWrapper::open(path("no folder/a.sqlite"), 0, create));
}

// A name that some systems forbid, and one that SQLite could take for a URI.
TEST_F(SQLWrapperOpeningTest, opensTheFileThatTheOthersSee) {
    for (const char* name : {"a:b?mode=memory.sqlite", "file:c.sqlite"}) {
        const NN<BaseString> file = path(name);
        EXPECT_TRUE(SQLWrapper::open(file, 0, &createSchema)) << name;
        EXPECT_TRUE(BaseFile::existsAtPath(file)) << name;
    }
}

TEST_F(SQLWrapperOpeningTest, aRefusedDatabaseIsCreatedAnewBesideItsCopy) {
    const auto isEmpty = [](const NN<SQLWrapper>& database) { return database->getMaxRowId("dives"_S) == 0; };
    EXPECT_FALSE(SQLWrapper::open(path("log.sqlite"), 0, {}, isEmpty));
    EXPECT_EQ(storedSites(), "Reef ");
    EXPECT_TRUE(SQLWrapper::open(path("log.sqlite"), 0, &createSchema, isEmpty));
    EXPECT_EQ(storedSites(), "");
    EXPECT_EQ(tree(), "log damaged.sqlite log.sqlite ");
    EXPECT_EQ(OtherProgram(path("log damaged.sqlite")).run("SELECT site FROM dives"), "Reef ");
}

// What the write-ahead log still holds belongs to the copy.
TEST_F(SQLWrapperOpeningTest, aRefusedDatabaseStaysWhileItsLogIsInUse) {
    const PN<SQLWrapper> log = openLog(SQLModeWAL);
    const OtherProgram reader(path("log.sqlite"));
    EXPECT_EQ(reader.run("BEGIN; SELECT site FROM dives"), "Reef ");
    addDive(log, "Wall");
    // The open read transaction keeps the checkpoint from emptying the log, so there is no whole
    // copy and the database is left alone. After the COMMIT below the copy succeeds, yet refuse
    // also rejects the new database.
    EXPECT_FALSE(SQLWrapper::open(path("log.sqlite"), SQLModeWAL, &createSchema, &refuse));
    EXPECT_EQ(storedSites(), "Reef Wall ");
    reader.run("COMMIT");
    EXPECT_FALSE(SQLWrapper::open(path("log.sqlite"), SQLModeWAL, &createSchema, &refuse));
    EXPECT_EQ(OtherProgram(path("log damaged.sqlite")).run("SELECT site FROM dives"), "Reef Wall ");
}

TEST_F(SQLWrapperOpeningTest, aDamagedDatabaseIsCreatedAnewBesideItsCopy) {
    const std::string garbage(5000, 'x');
    write("log.sqlite", garbage);
    EXPECT_FALSE(openLog(SQLModeReadOnly));
    EXPECT_EQ(read("log.sqlite"), garbage);
    {
        // While files can't be written the copy fails, and makeEmpty gives up before it touches
        // the original.
        const FailingFiles diskIsFull(0);
        EXPECT_FALSE(openLog());
    }
    EXPECT_EQ(read("log.sqlite"), garbage);
    EXPECT_TRUE(openLog());
    EXPECT_EQ(storedSites(), "");
    EXPECT_EQ(read("log damaged.sqlite"), garbage);
}

// Each waits for the lock as long as every query does, a second.
TEST_F(SQLWrapperOpeningTest, aLockedDatabaseStaysAsItIs) {
    const OtherProgram other(path("log.sqlite"));
    other.run("BEGIN EXCLUSIVE");
    // The exclusive lock stops even the reading of the schema version. That counts as unreachable
    // and not as damage, so neither a copy nor a new cache is made.
    EXPECT_FALSE(openLog());
    EXPECT_FALSE(openLog(SQLModeCache));
    // An immediate transaction lets others read but not write, so opening gets as far as the
    // check, whose insert then fails for want of the lock. That must not pass for a refusal, with
    // exceptions or without.
    other.run("COMMIT; BEGIN IMMEDIATE");
    const auto upgrade = [](const NN<SQLWrapper>& database) { return addDive(database, "Wall"); };
    EXPECT_FALSE(SQLWrapper::open(path("log.sqlite"), 0, &createSchema, upgrade));
    EXPECT_FALSE(SQLWrapper::open(path("log.sqlite"), SQLModeThrowExceptions, &createSchema, upgrade));
    other.run("COMMIT");
    EXPECT_EQ(storedSites(), "Reef ");
    EXPECT_EQ(tree(), "log.sqlite ");
}

TEST_F(SQLWrapperOpeningTest, aDamagedCacheIsDeleted) {
    // Six bytes can't match the 16-byte header, and a file that isn't empty then counts as
    // damaged. The stale log has to go with it.
    write("log.sqlite", "SQLite");
    write("log.sqlite-wal", "old");
    LogCapture capture;
    EXPECT_TRUE(openLog(SQLModeCache));
    EXPECT_EQ(tree(), "log.sqlite ");
    EXPECT_EQ(capture.text(), "Warning: Cache " + std::string(path("log.sqlite")->text()) +
                                  " is not a SQLite database: recreating it\n");

    // A journal of this size is what a crash in a long transaction leaves.
    addDive(openLog(), "Reef");
    // With its 8 leading bytes the journal has 17000008 bytes, more than the limit of 16777216,
    // and its first byte isn't 0, so it counts as hot.
    write("log.sqlite-journal",
          std::string("\xd9\xd5\x05\xf9\x20\xa1\x63\xd7") + std::string(17'000'000, '\0'));
    EXPECT_TRUE(openLog(SQLModeCache));
    EXPECT_EQ(storedSites(), "");
    EXPECT_NE(capture.text().find("has a hot journal of 17.0 MB"), std::string::npos);
}

namespace {
// Ends the process with 0 when another process has locked the file.
[[noreturn]] void exitWithLockOf(const char* file) {
    // A zeroed start and length cover the whole file. F_GETLK sets l_type to F_UNLCK when no lock
    // is in the way; a process doesn't see its own locks this way, so the question has to come
    // from a child process.
    struct flock lock = {};
    lock.l_type = F_WRLCK;
    const int descriptor = ::open(file, O_RDWR);
    std::_Exit(descriptor >= 0 && fcntl(descriptor, F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK ? 0 : 1);
}
} // namespace

// The system drops a process's locks on a file as soon as it closes any descriptor of it.
TEST_F(SQLWrapperOpeningTest, openingACacheKeepsTheLocksOfOtherConnections) {
    const NN<BaseString> file = path("log.sqlite");
    const PN<SQLWrapper> log = openLog();
    SQLTransaction transaction(log, "SaveEntry");
    addDive(log, "Wall");
    EXPECT_TRUE(openLog(SQLModeCache));
    EXPECT_EXIT(exitWithLockOf(file->bytes()), testing::ExitedWithCode(0), "");
}

TEST_F(SQLWrapperOpeningTest, readsEncipheredDatabasesWithTheSecretsOfTheHost) {
    std::string file = read("log.sqlite");
    const SQLRegisterReadEncrypedVFS::Cipher::Salt salt = {1, 2, 3};
    const SQLRegisterReadEncrypedVFS::Cipher cipher("first"_S, "second"_S, salt);
    cipher.apply(reinterpret_cast<uint8_t*>(file.data()), file.size(), 0);
    // The salt goes in last and unenciphered, since the cipher can't be set up without it.
    std::ranges::copy(salt, file.begin() + cipher.saltOffset);
    write("log.sqlite", file);
    EXPECT_FALSE(openLog(SQLModeReadOnly));

    const NN<ConfigurationManager> settings = ConfigurationManager::getGlobals();
    settings->setValue("database.firstSecret", "first");
    settings->setValue("database.secondSecret", "second");
    PN<BaseString> site;
    EXPECT_TRUE(SQLWrapper::executeQuery(openLog(SQLModeReadOnly), "SELECT site FROM dives"_S, &site));
    EXPECT_EQ(BaseString::stringValue(site, ""_S)->text(), "Reef");
    settings->setValue("database.firstSecret", "wrong");
    EXPECT_FALSE(openLog(SQLModeReadOnly));
    settings->removeValue("database.firstSecret");
    settings->removeValue("database.secondSecret");
    EXPECT_EQ(read("log.sqlite"), file);
}
