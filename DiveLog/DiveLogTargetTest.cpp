/*
 * Tests the log's requests from the host's side: each goes in as JSON by its name, and the answer
 * is compared as text. The fixture opens a target on a log file of the test, while the tests also
 * work on that log directly, to prepare dives and to check what was stored. Locks and triggers set
 * through a second connection make reading or writing fail on purpose. Other tests compare the
 * tree of files, to see that photos and downloads go exactly when they should.
 */
#include "DiveLog/DiveLogTarget.h"

#include "DiveLog/DiveLogDatabaseTest.h"
#include "Platform/FailingFiles.h"

#include <gmock/gmock.h>

namespace {
using testing::HasSubstr;

class DiveLogTargetTest : public DiveLogTest {
protected:
    NN<DiveLogTarget> openTarget() const {
        // The constructor already tries to open the log, so whatever a test wants it to meet must
        // be in place before this call.
        auto target = makeObject<DiveLogTarget>(path("log.sqlite"));
        target->registerAPIs();
        return target;
    }
    // The answer, or the name of the status.
    static std::string call(const NN<DiveLogTarget>& target, const NN<BaseString>& api,
                            const std::string& parameters) {
        // The braces are added here, so tests pass just the members of the object. A failed
        // request gives the name of its status, which can't be mistaken for JSON.
        auto status = HeadlessInterfaceStatus::None;
        const PN<BaseObject> answer = target->callAPI(api, parsed("{" + parameters + "}"), status);
        return status == HeadlessInterfaceStatus::None ? json(answer) : std::string(nameOf(status)->text());
    }
    // The file name serves as the photo's identifier too, so tests can name a photo by its file.
    static std::string addPhoto(const NN<DiveLogTarget>& target, const std::string& dive,
                                const std::string& file) {
        return call(target, "add_photo"_S,
                    R"("uuid": ")" + dive + R"(", "photo": {"uuid": ")" + file + R"(", "file": ")" + file +
                        "\"}");
    }
};
using DiveLogTargetThreads = DiveLogTargetTest;
} // namespace

TEST_F(DiveLogTargetTest, aBusyLogIsOpenedOnceItIsFree) {
    const LogCapture log;
    // Creates the file before the other program locks it.
    openLog();
    const OtherProgram other(path("log.sqlite"));
    other.run("BEGIN EXCLUSIVE");
    // The constructor meets the lock here and gets no log, so the list after COMMIT works only
    // because the request opens it again.
    const NN<DiveLogTarget> target = openTarget();
    EXPECT_EQ(call(target, "list"_S, ""), "ExceptionWhenComputingValue");
    other.run("COMMIT");
    EXPECT_EQ(call(target, "list"_S, ""), R"({"count":0,"dives":[],"next_number":1})");
    other.run("BEGIN EXCLUSIVE");
    EXPECT_EQ(call(target, "list"_S, ""), "ExceptionWhenComputingValue"); // rather than an empty log
}

TEST_F(DiveLogTargetTest, filesGoWithTheLastDiveThatNeedsThem) {
    const NN<DiveLogTarget> target = openTarget();
    const NN<DiveLogDatabase> log = openLog();
    // Both dives share a photo and a fingerprint, and each has a photo of its own.
    for (const char* uuid : {"a", "b"}) {
        log->saveEntry(diveAt(uuid, 1000, R"("computer": {"fingerprint": "f"})"));
        addPhoto(target, uuid, "shared.jpg");
        addPhoto(target, uuid, std::string(uuid) + ".jpg");
    }
    // Written only now, which also shows that a photo can be added before its file exists.
    for (const char* file : {"photos/shared.jpg", "photos/a.jpg", "photos/b.jpg",
                             "photos/thumbnails/a.jpg.jpg", "computer_downloads/f.json"})
        write(file, "data");
    call(target, "remove_photo"_S, R"("uuid": "a", "photo_uuid": "shared.jpg")");
    call(target, "remove_photo"_S, R"("uuid": "a", "photo_uuid": "a.jpg")");
    // shared.jpg stays because dive b still shows it, while a.jpg goes together with its
    // thumbnail.
    EXPECT_EQ(tree(), "computer_downloads/ computer_downloads/f.json log.sqlite photos/ photos/b.jpg "
                      "photos/shared.jpg photos/thumbnails/ ");
    EXPECT_EQ(call(target, "delete"_S, R"("uuids": ["a"])"), R"({"deleted":1})");
    // Dive b has the same fingerprint, so the download is still needed.
    EXPECT_THAT(tree(), HasSubstr("f.json"));
    // Only b is left, hence a count of 1; now the shared files go as well.
    EXPECT_EQ(call(target, "delete"_S, R"("all": true)"), R"({"deleted":1})");
    EXPECT_EQ(tree(), "computer_downloads/ log.sqlite photos/ photos/thumbnails/ ");
    EXPECT_EQ(stored("SELECT uuid FROM tombstones ORDER BY uuid"), "a b ");

    // Another device may bring the dive back.
    call(target, "set_sync_state"_S, R"("key": "cursor", "value": "1")");
    log->saveEntry(diveAt("c", 1000));
    // Here the file has to exist before the photo is added, as a missing one isn't synced.
    write("photos/c.jpg", "data");
    {
        const FailingFiles files(1000);
        addPhoto(target, "c", "c.jpg");
        EXPECT_THAT(files.steps(), HasSubstr("sync syncEntry ")); // a power cut would leave an empty file
    }
    // With a sync state set, the file stays although no dive on this device shows it any more.
    call(target, "delete"_S, R"("uuids": ["c"])");
    EXPECT_THAT(tree(), HasSubstr("photos/c.jpg"));
}

TEST_F(DiveLogTargetTest, photosOfDeletedDivesGoEvenAfterACrash) {
    const NN<DiveLogDatabase> log = openLog();
    log->saveEntry(diveAt("a", 1000, R"("photos": [{"uuid": "p", "file": "a.jpg"}])"));
    write("photos/a.jpg", "data");
    write("photos/new.jpg", "data"); // whose dive is still to be saved
    // Retiring the files and deleting the dive without removing the files is the state that a
    // crash right after the commit leaves.
    EXPECT_TRUE(log->retirePhotoFiles(DiveLogDatabase::photoFiles(log->lastEntry().nonNull())));
    EXPECT_TRUE(log->deleteEntry("a"_S));
    openTarget();
    // new.jpg belongs to no dive either, but was never retired. Clearing every file without a dive
    // would lose it.
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/new.jpg photos/thumbnails/ ");
}

TEST_F(DiveLogTargetTest, aDiveThatIsNotDeletedIsNoSuccess) {
    const LogCapture messages;
    const NN<DiveLogTarget> target = openTarget();
    for (const char* uuid : {"a", "b"})
        openLog()->saveEntry(diveAt(uuid, 1000));
    // FAIL stops the statement but keeps the transaction and its earlier changes, so dive b comes
    // back only if the target rolls back itself.
    OtherProgram(path("log.sqlite"))
        .run("CREATE TRIGGER full BEFORE DELETE ON dives WHEN old.uuid='a' BEGIN SELECT raise(FAIL, 'full'); "
             "END");
    // The unknown "none" would only be passed over; it is dive a, which is still there, that makes
    // this fail.
    EXPECT_EQ(call(target, "delete"_S, R"("uuids": ["a", "none"])"), "ExceptionWhenComputingValue");
    EXPECT_EQ(call(target, "delete"_S, R"("all": true)"), "ExceptionWhenComputingValue");
    EXPECT_EQ(stored("SELECT uuid FROM dives ORDER BY uuid"), "a b "); // all or nothing
}

TEST_F(DiveLogTargetTest, aNewDiveDoesNotPassForTheLastOneOfItsComputer) {
    openLog()->saveEntry(diveAt("a", 1000, R"("computer": {"fingerprint": "f", "serial": "7"})"));
    // The serial has to survive, since the computer is the same; only the fingerprint belongs to
    // the one dive.
    EXPECT_THAT(call(openTarget(), "new"_S, R"("from": "last")"), HasSubstr(R"("computer":{"serial":"7"})"));
}

// It halves in 90 minutes.
TEST_F(DiveLogTargetTest, theThirdDiveOfADayKnowsTheCNSOfTheFirst) {
    const NN<DiveLogDatabase> log = openLog();
    // Each dive starts 5400 s, one half-time, after the end of the one before: a ends at 100600
    // and b starts at 106000, b ends at 106600 and c starts at 112000. So 0.8 becomes 0.4, 0.2 and
    // 0.1. The samples of b, at a depth of 1, add nothing.
    log->saveEntry(diveAt("a", 100000, R"("duration": 600, "cns_end": 0.8)"));
    log->saveEntry(
        diveAt("b", 106000, R"("duration": 600, "samples": [{"t": 0, "depth": 1}, {"t": 600, "depth": 1}])"));
    log->saveEntry(diveAt("c", 112000));
    log->saveEntry(diveAt("d", 117400)); // the one before has no profile, and hands on what it began with
    const NN<DiveLogTarget> target = openTarget();
    EXPECT_THAT(call(target, "get"_S, R"("uuid": "b")"), HasSubstr(R"("cns_end":0.4,"cns_start":0.4)"));
    EXPECT_THAT(call(target, "get"_S, R"("uuid": "c")"), HasSubstr(R"("cns_start":0.2)"));
    EXPECT_THAT(call(target, "get"_S, R"("uuid": "d")"), HasSubstr(R"("cns_start":0.1)"));
}

// Otherwise each reading of the computer would replace what another device has written into the dives.
TEST_F(DiveLogTargetTest, aDownloadThatHasNothingNewIsNoChange) {
    const NN<DiveLogTarget> target = openTarget();
    // A typed dive without a fingerprint, at the start of the one read below, so that the first
    // reading is merged into it.
    openLog()->saveEntry(diveAt("a", 1000, R"("modified": 5, "cylinders": [{"begin_pressure": 200}])"));
    const auto read = [&](const char* sample) {
        // The sample's long fraction may lose digits when it is stored; that must not look like a
        // change at the next reading.
        EXPECT_THAT(
            call(target, "import_computer_dives"_S,
                 R"("update_existing": true, "computer": {"serial": "7"}, "dives": [{"fingerprint": "f",
                             "cns_start": 1, "start": 1000, "gas_mixes": [{"oxygen": 0.21}],
                             "tanks": [{"begin_pressure": 564}], "samples": [{"t": 0, "cns": 1.234567890123456}])" +
                     std::string(sample) + "}]"),
            HasSubstr(R"(["a"])"));
        return stored("SELECT json_extract(representation, '$.modified') FROM dives");
    };
    const std::string first = read("");
    // The first reading adds the computer's data, so the time of change has to move on from 5; the
    // same reading again must leave it alone.
    EXPECT_NE(first, "5 ");
    EXPECT_EQ(read(""), first);
    // The diver's own 200 wins over the 564 that the computer reports for the tank.
    EXPECT_EQ(stored("SELECT json_extract(representation, '$.cylinders[0].begin_pressure') FROM dives"),
              "200 ");
    EXPECT_NE(read(R"(, "max_depth": 3)"), first);
}

TEST_F(DiveLogTargetTest, aDiveThatIsNotStoredIsNotAnnounced) {
    const LogCapture log;
    const NN<DiveLogTarget> target = openTarget();
    // Every insert fails from here on, while the log can still be opened and read.
    OtherProgram(path("log.sqlite"))
        .run("CREATE TRIGGER full BEFORE INSERT ON dives BEGIN SELECT raise(FAIL, 'full'); END");
    EXPECT_EQ(call(target, "save"_S, R"("dive": {"uuid": "a", "start": 1})"),
              R"({"errors":{"uuid":"not_saved"}})");
    EXPECT_EQ(call(target, "import_computer_dives"_S, R"("computer": {}, "dives": [{"start": 1}])"),
              "ExceptionWhenComputingValue"); // "skipped" stands for known dives
}

TEST_F(DiveLogTargetThreads, changeOneDiveAtOnceAndLoseNothing) {
    // Both threads together add 12 photos, which has to stay within the 20 that a dive may have.
    constexpr int photosPerThread = 6;
    const NN<DiveLogTarget> target = openTarget();
    openLog()->saveEntry(diveAt("a", 1000, R"("notes": "mine", "computer": {"fingerprint": "f"})"));
    const auto addPhotos = [&](const std::string& name) {
        // Each thread needs a pool of its own for the objects it creates.
        const BaseAutoreleasePool pool;
        for (int i = 0; i < photosPerThread; ++i)
            EXPECT_THAT(addPhoto(target, "a", name + std::to_string(i)), HasSubstr(name));
    };
    std::thread first(addPhotos, "x"), second(addPhotos, "y"), third([&] {
        const BaseAutoreleasePool pool;
        // A different depth each time gives every import something to write, and the last one
        // leaves 6.
        for (int depth = 1; depth <= photosPerThread; ++depth)
            EXPECT_THAT(
                call(target, "import_computer_dives"_S,
                     R"("update_existing": true, "computer": {}, "dives": [{"fingerprint": "f", "start":
                             1000, "max_depth": )" +
                         std::to_string(depth) + "}]"),
                HasSubstr(R"("updated":["a"])"));
    });
    first.join();
    second.join();
    third.join();
    const PN<LogEntry> entry = openLog()->entryByUuid("a"_S);
    // Each request rewrites the whole dive, so one that worked on an old copy would lose photos,
    // the depth or the notes of the others.
    EXPECT_EQ(BaseArray::count(entry->photos()), 2u * photosPerThread);
    EXPECT_EQ(entry->maxDepth(), photosPerThread);
    EXPECT_EQ(BaseDictionary::stringForKey(entry->dictionary(), "notes")->text(), "mine");
}
