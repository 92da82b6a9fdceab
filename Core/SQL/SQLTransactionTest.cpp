#include "Core/SQL/SQLTransaction.h"

#include "Core/SQL/SQLTest.h"
#include "Core/Utility/BaseThread.h"

#include <unistd.h>

using SQLTransactionTest = SQLTest;

TEST_F(SQLTransactionTest, keepsAllOrNothing) {
    const PN<SQLWrapper> log = openLog();
    {
        SQLTransaction transaction(log, "SaveEntry");
        addDive(log, "Reef");
        {
            // The same name as the outer one is fine: SQLite takes the innermost savepoint of that
            // name, so only "Cave" is undone.
            SQLTransaction inner(log, "SaveEntry");
            addDive(log, "Cave");
            inner.rollback();
            // The rollback has given up the lock, and a commit without the lock answers false
            // before it runs a statement.
            EXPECT_FALSE(inner.commit());
        }
        addDive(log, "Wall");
    }
    EXPECT_EQ(storedSites(), "Reef Wall ");
    try {
        SQLTransaction transaction(log);
        addDive(log, "Lake");
        // The destructor runs while this exception is in flight and counts 1 against the 0 at the
        // start, so it rolls back instead of committing.
        throw std::runtime_error("");
    } catch (const std::runtime_error&) {
    }
    SQLTransaction transaction(log);
    addDive(log, "River");
    {
        // BEGIN fails inside a transaction, so this object releases its own hold on the recursive
        // lock, and the first one's commit is not affected.
        SQLTransaction second(log); // a plain transaction has no room for another
        EXPECT_FALSE(second.commit());
    }
    EXPECT_TRUE(transaction.commit());
    EXPECT_EQ(storedSites(), "Reef River Wall ");

    // Without a database no lock is taken, so commit and the destructor do nothing.
    SQLTransaction withoutDatabase(nullptr, "CommitDive");
    EXPECT_FALSE(withoutDatabase.commit());
}

// A reader holds the commit up.
TEST_F(SQLTransactionTest, aCommitThatFailsIsRolledBack) {
    const PN<SQLWrapper> log = openLog();
    addDive(log, "Reef");
    int32_t milliseconds = 0; // that a query waits for others
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "PRAGMA busy_timeout = 1"_S, &milliseconds));
    const OtherProgram reader(path("log.sqlite"));
    // The open read transaction keeps its shared lock until the COMMIT below, which is what makes
    // the commits in the loop fail.
    EXPECT_EQ(reader.run("BEGIN; SELECT site FROM dives"), "Reef ");
    // Both forms have to end in a plain ROLLBACK, as even the named one is outermost here.
    for (const LiteralString name : {LiteralString("SaveEntry"), LiteralString("")}) {
        SQLTransaction transaction(log, name);
        EXPECT_TRUE(addDive(log, "Wall"));
        EXPECT_FALSE(transaction.commit());
    }
    EXPECT_EQ(reader.run("COMMIT"), "");
    // This succeeds only if the failed commits have left neither an open transaction in SQLite nor
    // the wrapper's mark of one.
    EXPECT_TRUE(addDive(log, "Cave"));
    EXPECT_EQ(reader.run("INSERT INTO dives VALUES('Lake', 5); SELECT site FROM dives"), "Reef Cave Lake ");
}

// Otherwise of two programs that read and then write one would fail.
TEST_F(SQLTransactionTest, nobodyWritesBetweenReadingAndWriting) {
    using enum SQLTransaction::Lock;
    const PN<SQLWrapper> log = openLog();
    int32_t milliseconds = 0; // that a query waits for others
    EXPECT_TRUE(SQLWrapper::executeQuery(log, "PRAGMA busy_timeout = 1"_S, &milliseconds));
    const OtherProgram other(path("log.sqlite"));
    constexpr char addLake[] = "INSERT INTO dives VALUES('Lake', 5)";
    {
        SQLTransaction transaction(log, "SaveEntry", AtOnce);
        EXPECT_EQ(log->getMaxRowId("dives"_S), 0);
        EXPECT_EQ(other.run(addLake), "database is locked");
        // Inside another transaction AtOnce has no effect: this becomes an ordinary savepoint,
        // which has to be committed before the outer one.
        SQLTransaction inner(log, "SaveEntry", AtOnce);
        EXPECT_TRUE(addDive(log, "Wall") && inner.commit() && transaction.commit());
    }
    EXPECT_EQ(other.run("BEGIN IMMEDIATE"), "");
    {
        // BEGIN IMMEDIATE fails here after about 1 ms, but the wrapper is marked as having a
        // transaction all the same.
        SQLTransaction transaction(log, "SaveEntry", AtOnce);
        // The file is free from here on, so it is the mark and no longer the lock that makes the
        // next insert fail.
        EXPECT_EQ(other.run("COMMIT"), "");
        EXPECT_FALSE(addDive(log, "Reef")); // it would be kept alone
        EXPECT_FALSE(transaction.commit());
    }
    EXPECT_EQ(other.run(addLake), "");
    EXPECT_TRUE(addDive(log, "Cave"));
    EXPECT_EQ(storedSites(), "Cave Lake Wall ");
}

namespace {
// Lets SQLite's writes fail while it lives, from the given one on.
class FailingWrites {
public:
    explicit FailingWrites(int successes) {
        remaining = successes;
        for (size_t i = 0; i < std::size(names); ++i) {
            originals[i] = system.xGetSystemCall(&system, names[i]);
            // The default file system is shared by the whole process, so writes of all connections
            // that use it are counted, not just those of one.
            system.xSetSystemCall(&system, names[i], reinterpret_cast<sqlite3_syscall_ptr>(&writeOrFail));
        }
    }
    ~FailingWrites() {
        for (size_t i = 0; i < std::size(names); ++i)
            system.xSetSystemCall(&system, names[i], originals[i]);
    }
    FailingWrites(const FailingWrites&) = delete;
    FailingWrites& operator=(const FailingWrites&) = delete;

    static bool hasFailed() { return remaining < 0; }

private:
    static ssize_t writeOrFail(int file, const void* bytes, size_t count, off_t offset) {
        // With 2 successes the counter goes to 1 and 0 for two real writes, then to -1 for the
        // first that fails. It stays below zero, which hasFailed relies on.
        if (--remaining >= 0)
            return ::pwrite(file, bytes, count, offset);
        // SQLite reads errno after the failed call and reports a full disk rather than a general
        // write error.
        errno = ENOSPC;
        return -1;
    }

    // Which of the two SQLite calls depends on how it was built, so both are replaced.
    static constexpr const char* names[] = {"pwrite", "pwrite64"};
    // Static because SQLite calls a plain function, which has no object to count in.
    static inline int remaining = 0;
    sqlite3_vfs& system = *sqlite3_vfs_find(nullptr);
    sqlite3_syscall_ptr originals[std::size(names)];
};
} // namespace

TEST_F(SQLTransactionTest, aFullDiskLeavesTheOldStateOrTheNewOne) {
    bool hasFailed = true;
    // Each round allows one write more than the last, so the failure moves through every write of
    // the transaction until a round gets by without one.
    for (int successes = 0; hasFailed; ++successes) {
        // Ends the test should the rounds never get through without a failure.
        ASSERT_LT(successes, 100);
        std::filesystem::remove(folder_ / "log.sqlite");
        const PN<SQLWrapper> log = openLog();
        // Stored before the writes are made to fail, so that there is an old state to return to.
        addDive(log, "Reef");
        bool isSaved = false;
        {
            const FailingWrites writes(successes);
            SQLTransaction transaction(log, "SaveEntry");
            isSaved = SQLWrapper::executeQuery(log, "UPDATE dives SET site='Cave'"_S) && addDive(log, "Wall");
            if (isSaved)
                isSaved = transaction.commit();
            else
                transaction.rollback();
            hasFailed = writes.hasFailed();
        }
        EXPECT_EQ(storedSites(), isSaved ? "Cave Wall " : "Reef ") << successes;
        // A failed write has to be reported, and a transaction without one has to be kept.
        EXPECT_EQ(isSaved, !hasFailed) << successes;
        EXPECT_TRUE(addDive(log, "Lake")) << successes;
    }
}

namespace {
// A power cut brings back the files that SQLite has deleted since it last synced their folder.
class PowerCut {
public:
    PowerCut() {
        deleteFile = system.xGetSystemCall(&system, "unlink");
        openFolder = system.xGetSystemCall(&system, "openDirectory");
        system.xSetSystemCall(&system, "unlink", reinterpret_cast<sqlite3_syscall_ptr>(&deleteUnsynced));
        system.xSetSystemCall(&system, "openDirectory", reinterpret_cast<sqlite3_syscall_ptr>(&syncFolder));
    }
    ~PowerCut() {
        system.xSetSystemCall(&system, "unlink", deleteFile);
        system.xSetSystemCall(&system, "openDirectory", openFolder);
        // What is still noted here was deleted without a later sync. When it is a rollback
        // journal, the next access to the database finds it and undoes the commit it belonged to.
        if (!deleted.empty())
            std::filesystem::rename(deleted + ".deleted", deleted);
        deleted.clear();
    }
    PowerCut(const PowerCut&) = delete;
    PowerCut& operator=(const PowerCut&) = delete;

private:
    static int deleteUnsynced(const char* path) {
        // Only the last deletion is remembered, which is enough for one commit with one journal.
        deleted = path;
        std::filesystem::rename(deleted, deleted + ".deleted");
        return 0;
    }
    static int syncFolder(const char* file, int* descriptor) {
        // SQLite opens the folder in order to sync it, so the call counts as the sync and makes
        // the deletion final.
        if (!deleted.empty())
            std::filesystem::remove(deleted + ".deleted");
        deleted.clear();
        return reinterpret_cast<int (*)(const char*, int*)>(openFolder)(file, descriptor);
    }

    static inline std::string deleted; // "" for none
    static inline sqlite3_syscall_ptr deleteFile, openFolder;
    sqlite3_vfs& system = *sqlite3_vfs_find(nullptr);
};
} // namespace

TEST_F(SQLTransactionTest, whatIsSavedOutlivesAPowerCut) {
    const PN<SQLWrapper> log = openLog();
    {
        const PowerCut powerCut;
        // The insert commits by itself within the scope, so its journal is gone before the power
        // cut.
        EXPECT_TRUE(addDive(log, "Reef"));
    }
    EXPECT_EQ(storedSites(), "Reef ");
}

// SQLite rolls everything back when the disk is full. What a caller adds all the same is not kept alone.
TEST_F(SQLTransactionTest, takesNothingMoreOnceSQLiteHasRolledItBack) {
    const PN<SQLWrapper> log = openLog();
    {
        const SQLTransaction transaction(log, "CommitDive");
        {
            // With 0 successes the very first write of the insert fails.
            const FailingWrites diskIsFull(0);
            EXPECT_FALSE(addDive(log, "Reef"));
        }
        // The disk works again, but SQLite has left the transaction while the wrapper's mark
        // remains, and so the insert is refused.
        EXPECT_FALSE(addDive(log, "Wall"));
        // SQLite alone would take this for an outermost transaction. The mark prevents that, its
        // SAVEPOINT is refused, and the commit answers false.
        SQLTransaction inner(log, "SaveEntry");
        EXPECT_FALSE(addDive(log, "Cave") || inner.commit());
    }
    EXPECT_TRUE(addDive(log, "Lake"));
    EXPECT_EQ(storedSites(), "Lake ");
}

// Several threads save through one connection: what one of them rolls back never takes others' dives along.
TEST(SQLTransactionThreads, keepOutOfEachOthersWay) {
    BaseAutoreleasePool pool;
    const PN<SQLWrapper> log = SQLWrapper::open(":memory:"_S, 0);
    SQLWrapper::executeQuery(log, "CREATE TABLE dives(site TEXT)"_S);
    std::atomic<int> savedCount = 0;
    const auto save = [&] {
        for (int i = 0; i < 1000; ++i) {
            BaseAutoreleasePool inner;
            SQLTransaction transaction(log, "SaveEntry");
            SQLWrapper::executeQuery(log, "INSERT INTO dives VALUES(?)"_S, i);
            // Of 0 to 999, 334 numbers are divisible by 3. That leaves 666 commits for each thread
            // and 1332 for both.
            if (i % 3 == 0)
                transaction.rollback();
            else if (transaction.commit())
                ++savedCount;
        }
    };
    std::thread first(save), second(save);
    first.join();
    second.join();
    int32_t storedCount = 0;
    SQLWrapper::executeQuery(log, "SELECT count(*) FROM dives"_S, &storedCount);
    EXPECT_EQ(storedCount, savedCount);
    EXPECT_EQ(storedCount, 1332);
}

// The failing query of a thread that has been asked to stop ends it, through the transaction's destructor.
TEST(SQLTransactionThreads, aStoppedThreadRollsBack) {
    BaseAutoreleasePool pool;
    const PN<SQLWrapper> log = SQLWrapper::open(":memory:"_S, 0);
    // UNIQUE makes the second insert of the same site fail, and a failing step is where the
    // wrapper looks for a request to stop.
    SQLWrapper::executeQuery(log, "CREATE TABLE dives(site TEXT UNIQUE)"_S);
    std::atomic<bool> goesOn = false;
    const NN<BaseAsyncLambda> thread = BaseAsyncLambda::launch([&] {
        const SQLTransaction transaction(log, "SaveEntry");
        SQLWrapper::executeQuery(log, "INSERT INTO dives VALUES('Reef')"_S);
        BaseThread::getCurrentThread().requestStop();
        // Throws a ThreadCancelException, which the wrapper doesn't turn into an answer, so it
        // unwinds through the transaction.
        SQLWrapper::executeQuery(log, "INSERT INTO dives VALUES('Reef')"_S);
        goesOn = true;
    });
    EXPECT_TRUE(comesTrue([&] { return thread->state() == ThreadState::Finished; }));
    EXPECT_FALSE(goesOn);
    // 0 stands for an empty table; a query that fails would give -1.
    EXPECT_EQ(log->getMaxRowId("dives"_S), 0);
}
