/*
 * Checks that a dive log and a remote store come to agree, first case by case and then by chance.
 * The tests of DiveLogSyncTest change one log on disk, play the host by handing JSON to didPush
 * and applyRemoteChanges, and compare the answer, the stored rows and the short text that
 * pending() makes of what is still to be sent. Those of DiveLogDevicesTest let several devices
 * edit and exchange dives through a store in memory, in an order that a seeded generator decides,
 * until their logs must be equal. The simulated time is shared by the whole process, so a device
 * sets its clock before it acts, and both fixtures reset it when they go.
 */
#include "DiveLog/DiveLogSync.h"

#include "Core/Utility/BaseDate.h"
#include "DiveLog/DiveLogDatabaseTest.h"
#include "Platform/FailingFiles.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <set>

namespace {
// Copies the texts into standard strings, so that they can be compared, put in sets and kept after
// the dictionary has gone.
std::vector<std::string> textsOf(const PN<BaseDictionary>& dictionary, KeyRef key) {
    std::vector<std::string> texts;
    for (const Owned<BaseString>& text : BaseDictionary::stringsForKey(dictionary, key))
        texts.emplace_back(text->text());
    return texts;
}
} // namespace

// A log and a sync on top of it, without a host: the test itself calls what a host would call. A
// dive saved here counts as a change of this device, unless a test passes Origin::Store, which
// makes it one that the store knows already.
class DiveLogSyncTest : public DiveLogTest {
protected:
    // A simulated time would otherwise stay in force for the tests that run after this one in the
    // same process.
    ~DiveLogSyncTest() override { BaseDate::resetSimulatedTime(); }

    // Gives the dive a start of 1000, whatever the keys say. Tests that send the same dive with
    // "start": 1 therefore also change its start.
    void save(const std::string& uuid, const std::string& keys,
              DiveLogDatabase::Origin origin = DiveLogDatabase::Origin::Here) const {
        EXPECT_TRUE(log_->saveEntry(diveAt(uuid, 1000, keys), origin)) << keys;
    }
    // Writes the pending changes as one line, in a fixed order: dives to push, "-" with a deleted
    // dive, "+" with a photo to upload, "-" with a photo to delete. "a b -c +q.jpg " means two
    // dives, one deletion and one upload. Asking marks nothing as pushed, so a test may ask as
    // often as it likes.
    std::string pending(int32_t limit = 100) const {
        const PN<BaseDictionary> changes = sync_.pendingChanges(limit);
        std::string text;
        for (const Owned<BaseDictionary>& dive : BaseDictionary::dictionariesForKey(changes, "dives"))
            text.append(BaseDictionary::stringForKey(dive, "uuid")->text()).append(" ");
        for (const Owned<BaseDictionary>& deletion : BaseDictionary::dictionariesForKey(changes, "deleted"))
            text.append("-").append(BaseDictionary::stringForKey(deletion, "uuid")->text()).append(" ");
        for (const Owned<BaseDictionary>& photo : BaseDictionary::dictionariesForKey(changes, "photos"))
            text.append("+").append(BaseDictionary::stringForKey(photo, "file")->text()).append(" ");
        // These have the same sign as deleted dives; the tests tell them apart by the ".jpg" and
        // by their place at the end.
        for (const std::string& file : textsOf(changes, "deleted_photos"))
            text.append("-").append(file).append(" ");
        return text;
    }
    // The expected answers list the keys in alphabetical order, with "missing_photos" before
    // "photos", which is not the order in which the sync puts them in. A failed merge throws out
    // of here and gives no answer.
    std::string apply(const std::string& changes) {
        return json(sync_.applyRemoteChanges(parsed(changes)).answer);
    }
    // Reads the dive back through the log and not from the raw row, so a representation that can't
    // be read would also show as "(none)".
    std::string storedDive(const NN<BaseString>& uuid) const {
        const PN<LogEntry> entry = log_->entryByUuid(uuid);
        return entry ? json(entry->dictionary()) : "(none)";
    }

    // Stands before sync_, which reaches it through its function: members are destroyed in reverse
    // order, so the sync goes first.
    const NN<DiveLogDatabase> log_ = openLog();
    // Grows with each notification, so that a second, unexpected one would show. Tests that look
    // at it more than once empty it with std::exchange.
    std::string announced_;
    DiveLogSync sync_{[this] { return PN<DiveLogDatabase>(log_); },
                      [this](const NN<BaseArray>& uuids) { announced_ += json(uuids); }};
};

// Follows dives, deletions and photos from being offered to being confirmed, and shows what brings
// them back.
TEST_F(DiveLogSyncTest, offersWhatTheStoreDoesNotHave) {
    write("photos/p.jpg", "x");
    write("photos/q.jpg", "x");
    write("photos/none.jpg", ""); // as a power cut leaves it
    save("a",
         R"("modified": 5, "photos": [{"uuid": "p", "file": "p.jpg"}, {"uuid": "n", "file": "none.jpg"}])");
    // The second photo names the database itself, a file that exists and isn't empty. It is
    // missing from the expected uploads, as a name that leads out of the photo folder must not be
    // offered.
    save(
        "b",
        R"("modified": 5, "photos": [{"uuid": "q", "file": "q.jpg"}, {"uuid": "x", "file": "../log.sqlite"}])");
    // Saved and deleted at once, so that nothing but the mark of the deletion is left to push.
    save("c", "");
    log_->deleteEntry("c"_S);
    EXPECT_EQ(pending(), "a b -c +q.jpg +p.jpg ");
    // A limit of 0 counts as 1, for dives and photos separately, while deletions have no limit.
    // That leaves "a -c +" and one photo name with its space, 6 and 6 characters. The order of the
    // photo files isn't laid down, so just the length is compared.
    EXPECT_EQ(pending(0).substr(0, 6), "a -c +");
    EXPECT_EQ(pending(0).size(), 12);

    // "a" is confirmed in the version that is stored, 5, and becomes clean. "b" is confirmed as 4
    // but stored as 5, so it stays dirty. Deletions and photos are given as mere texts here.
    sync_.didPush(parsed(R"({"dives": [{"uuid": "a", "modified": 5}, {"uuid": "b", "modified": 4}],
        "deleted": ["c"], "photos": ["p.jpg", "q.jpg"]})"));
    EXPECT_EQ(pending(), "b "); // it was changed meanwhile
    // The new version of "a" shows no photo. The store still has p.jpg, which no dive shows now,
    // so it is to be deleted there; q.jpg stays because "b" shows it.
    save("a", R"("modified": 6)");
    EXPECT_EQ(pending(), "a b -p.jpg ");
    stored("UPDATE dives SET representation='{' WHERE uuid='b'");
    EXPECT_EQ(pending(), "a "); // what that dive shows can't be told
    // Everything is to be pushed again, but "b" still can't be read and so isn't offered, and the
    // record of uploads is empty, so no photo is left to delete.
    sync_.resetSync();
    EXPECT_EQ(pending(), "a ");
}

// Confirming a deletion stamps its mark with the time and clears marks that were confirmed longer
// ago than the lifetime of deletions. "a" is confirmed first; 91 days later the confirmation of
// "b" sweeps "a" away and leaves "b", which has just been stamped.
TEST_F(DiveLogSyncTest, deletionsAreRememberedForAQuarter) {
    for (const char* uuid : {"a", "b"}) {
        save(uuid, "");
        log_->deleteEntry(BaseString::stringWithBytes(uuid));
    }
    sync_.didPush(parsed(R"({"deleted": ["a"]})"));
    BaseDate::setSimulatedTime(BaseDate::getTimestamp() + 91 * 86400);
    sync_.didPush(parsed(R"({"deleted": ["b"]})"));
    EXPECT_EQ(stored("SELECT uuid FROM tombstones"), "b ");
}

// Hands in one version from the store for each case, against the one stored here, and checks the
// dive, the answer, the dirty flag and the notification together.
TEST_F(DiveLogSyncTest, mergesVersions) {
    // When the keys of a version changed, the others long ago.
    const auto times = [](int modified, const std::string& others) {
        // Starts with a comma, as it is appended to other keys. The times count just for a version
        // whose own "modified" is the same number: in "times of another version" they say 3 and
        // the dive says 5, so the dive is taken as one without times. A key that isn't listed has
        // the time 0.
        return R"(,"halcyra_times":{"most":0,"modified":)" + std::to_string(modified) + R"(,"others":{)" +
               others + "}}";
    };
    // A version that wins as a whole keeps its "modified". One that is put together from both gets
    // a later one than either, so that it wins everywhere: in "a key of each" 4 and 5 give 6, in
    // "pushed over an unseen version" 1 and 3 give 4. With equal times, as in "a tie", the version
    // here wins.
    const struct {
        const char* name;
        // One that begins with "modified":1 and a comma is saved as known to the store; the others
        // are changes waiting to be pushed.
        std::string local; // without it there is no such dive; the store knows one of "modified" 1
        // In "invalid together" the keys alone would give "max_depth" 5 from here, set at 4
        // against 0, and "average_depth" 8 from there, set at 5. An average above the maximum
        // isn't valid, so the version of the store is taken whole and nothing is pushed.
        std::string remote;
        // Holds no "halcyra_times", as the dictionary of a stored dive doesn't show them. In
        // "gases that the samples name" the sample refers to the cylinder at index 1, so the
        // merged list must keep that place: the diver's "Left" joins the oxygen 0.5 there.
        std::string result; // what the dive is then, besides its identifier and start
        // A dive counts as changed whenever the merge saves it, even in "later here", where it
        // keeps its content. It is pushed again when the result isn't the very version that came
        // from the store.
        bool isChanged, isPushedAgain;
    } cases[] = {
        {"new", "", R"("modified":3,"number":1)", R"("modified":3,"number":1)", true, false},
        {"equal", R"("modified":1,"number":1)", R"("modified":1.0,"number":1)", R"("modified":1,"number":1)",
         false, false},
        {"unchanged here", R"("modified":1,"number":1)", R"("modified":0,"number":2)",
         R"("modified":0,"number":2)", true, false},
        {"later there", R"("modified":2,"number":1)", R"("modified":3,"number":2)",
         R"("modified":3,"number":2)", true, false},
        {"later here", R"("modified":4,"number":1)", R"("modified":3,"number":2)",
         R"("modified":4,"number":1)", true, true},
        {"a tie", R"("modified":3,"number":1)", R"("modified":3,"number":2)", R"("modified":3,"number":1)",
         true, true},
        {"photos of both", R"("modified":2,"number":1,"photos":[{"file":"p.jpg","uuid":"p"}])",
         R"("modified":3,"number":2)", R"("modified":4,"number":2,"photos":[{"file":"p.jpg","uuid":"p"}])",
         true, true},
        {"a key of each", R"("modified":4,"number":1,"notes":"n")" + times(4, R"("notes":4)"),
         R"("modified":5,"number":1,"site":"s")" + times(5, R"("site":5)"),
         R"("modified":6,"number":1,"notes":"n","site":"s")", true, true},
        {"a key removed here", R"("modified":4,"number":1)" + times(4, R"("notes":4)"),
         R"("modified":5,"number":1,"notes":"n","site":"s")" + times(5, R"("site":5)"),
         R"("modified":6,"number":1,"site":"s")", true, true},
        {"a key removed there", R"("modified":5,"number":1,"notes":"n","site":"s")" + times(5, R"("site":5)"),
         R"("modified":4,"number":1)" + times(4, R"("notes":4)"), R"("modified":6,"number":1,"site":"s")",
         true, true},
        {"its own former version", R"("modified":4,"number":1)" + times(4, R"("notes":4)"),
         R"("modified":2,"number":1,"notes":"n")" + times(2, R"("notes":2)"), R"("modified":4,"number":1)",
         true, true},
        {"pushed over an unseen version", R"("modified":1,"number":1,"notes":"n")" + times(1, R"("notes":1)"),
         R"("modified":3,"number":1,"site":"s")" + times(3, R"("site":3)"),
         R"("modified":4,"number":1,"notes":"n","site":"s")", true, true},
        {"a key added by the store", R"("modified":1,"number":1,"notes":"n")" + times(1, R"("notes":1)"),
         R"("modified":1,"number":1,"notes":"n","revision":7)" + times(1, R"("notes":1)"),
         R"("modified":1,"number":1,"notes":"n","revision":7)", true, false},
        {"times of another version", R"("modified":4,"number":1,"notes":"n")" + times(4, R"("notes":4)"),
         R"("modified":5,"number":1,"site":"s")" + times(3, R"("site":3)"),
         R"("modified":5,"number":1,"site":"s")", true, false},
        {"invalid together", R"("modified":4,"number":1,"max_depth":5)" + times(4, R"("max_depth":4)"),
         R"("modified":5,"number":1,"max_depth":9,"average_depth":8)" + times(5, R"("average_depth":5)"),
         R"("modified":5,"number":1,"max_depth":9,"average_depth":8)", true, false},
        {"gases that the samples name",
         R"("modified":5,"number":1,"cylinders":[{"name":"Left"}])" + times(5, R"("cylinders":5)"),
         R"("modified":4,"number":1,"computer":{"fingerprint":"f"},"cylinders":[{"oxygen":0.32},)"
         R"({"oxygen":0.5},{"oxygen":1}],"samples":[{"t":0,"gas":1}])" +
             times(4, R"("computer":4,"samples":4,"cylinders":0.001)"),
         R"("modified":6,"number":1,"computer":{"fingerprint":"f"},)"
         R"("cylinders":[{"oxygen":0.32},{"name":"Left","oxygen":0.5}],"samples":[{"t":0,"gas":1}])",
         true, true},
        {"gases typed before the record came",
         R"("modified":5,"number":1,"cylinders":[{"helium":0.1,"oxygen":0.21},{"oxygen":0.4}])" +
             times(5, R"("cylinders":5)"),
         R"("modified":4,"number":1,"computer":{"fingerprint":"f"},"cylinders":[{"oxygen":0.32},)"
         R"({"oxygen":0.21}],"samples":[{"t":0,"gas":0}])" +
             times(4, R"("computer":4,"samples":4,"cylinders":0.001)"),
         R"("modified":6,"number":1,"computer":{"fingerprint":"f"},)"
         R"("cylinders":[{"oxygen":0.32},{"oxygen":0.4}],"samples":[{"t":0,"gas":0}])",
         true, true},
        {"a removed photo", R"("modified":2,"number":1,"removed_photos":["p"])",
         R"("modified":3,"number":2,"photos":[{"file":"p.jpg","uuid":"p"}])",
         R"("modified":4,"number":2,"photos":[],"removed_photos":["p"])", true, true},
        {"a photo put back",
         R"("modified":1,"number":1,"photos":[],"removed_photos":["p"])" +
             times(1, R"("photo p":1,"photos":1,"removed_photos":1)"),
         R"("modified":3,"number":1,"photos":[{"file":"p.jpg","uuid":"p"}])" +
             times(3, R"("photo p":3,"photos":3,"removed_photos":3)"),
         R"("modified":3,"number":1,"photos":[{"file":"p.jpg","uuid":"p"}])", true, false},
    };
    // The name of a case serves as the identifier, so that the cases can share one log. "new" has
    // to come first: a dive unknown here may replace a pending one with the same start and keys,
    // and at that point the log is empty.
    for (const auto& [name, local, remote, result, isChanged, isPushedAgain] : cases) {
        SCOPED_TRACE(name);
        const std::string uuid = name;
        // The comma in the searched text keeps a "modified" of 10 or more from passing for 1.
        if (!local.empty())
            save(uuid, local,
                 local.find(R"("modified":1,)") == 0 ? DiveLogDatabase::Origin::Store
                                                     : DiveLogDatabase::Origin::Here);
        // Closes the object that the callers open, after the keys of the case.
        const std::string dive = R"("start":1000,"uuid":")" + uuid + "\"}";
        const std::string answer = apply(R"({"dives": [{)" + remote + "," + dive + "]}");
        // The expected text goes through the same parser and writer as the stored dive, so the
        // order of keys in the table doesn't matter.
        EXPECT_EQ(storedDive(BaseString::stringWithText(uuid)), json(parsed("{" + result + "," + dive)));
        EXPECT_EQ(answer.find("\"changed\":[\"" + uuid) != std::string::npos, isChanged) << answer;
        EXPECT_EQ(answer.find("\"push_again\":[\"" + uuid) != std::string::npos, isPushedAgain) << answer;
        // The answer and the row must agree: a dive named in "push_again" but left clean would not
        // be offered by pendingChanges.
        EXPECT_EQ(stored(("SELECT dirty FROM dives WHERE uuid='" + uuid + "'").c_str()),
                  isPushedAgain ? "1 " : "0 ");
        EXPECT_EQ(std::exchange(announced_, ""), isChanged ? "[\"" + uuid + "\"]" : "");
    }
}

// Two devices have read one dive computer before the first of them synchronised.
TEST_F(DiveLogSyncTest, aDownloadGivesWayToThatOfAnotherDevice) {
    // "created" is 5, so a "modified" of 5 tells that nothing was done to the dive after the
    // download. The serial and the fingerprint together tell which dive of which computer it is.
    const auto download = [](const std::string& uuid, const std::string& fingerprint, int modified) {
        return R"({"uuid":")" + uuid + R"(","start":1,"number":1,"created":5,"modified":)" +
               std::to_string(modified) + R"(,"computer":{"serial":"S","fingerprint":")" + fingerprint +
               R"("}})";
    };
    const auto read = [&](const std::string& uuid, const std::string& fingerprint, int modified = 5) {
        const PN<LogEntry> entry =
            LogEntry::entryWithDictionary(parsed(download(uuid, fingerprint, modified)));
        EXPECT_TRUE(log_->saveEntry(entry.nonNull()));
    };
    // Four dives of one computer: one as downloaded, one edited since (7 against 5), one that the
    // store has, and one that the other device doesn't send.
    read("only read", "1");
    read("edited", "2", 7);
    read("pushed", "3");
    sync_.didPush(parsed(R"({"dives": [{"uuid": "pushed", "modified": 5}]})"));
    read("another", "4");
    // The same three downloads under the identifiers of the other device. Just "only read" may
    // give way to its counterpart; the edited and the pushed dive stay beside theirs, as deleting
    // them could lose an edit or a dive that other devices have.
    const std::string theirs = R"({"dives": [)" + download("x", "1", 5) + "," + download("y", "2", 5) + "," +
                               download("z", "3", 5) + "]}";
    EXPECT_EQ(apply(theirs), R"({"changed":["x","y","z"],"deleted":["only read"],"missing_photos":[],)"
                             R"("photos":[],"push_again":[]})");
    EXPECT_EQ(pending(), "edited another ");
    EXPECT_EQ(stored("SELECT uuid FROM dives ORDER BY uuid"), "another edited pushed x y z ");

    // Not to one that has come without its profile.
    const auto withProfile = [&](const char* uuid) {
        // A single sample is enough to count as a profile.
        const NN<BaseDictionary> dive = parsed(download(uuid, "5", 5));
        dive->setObjectForKey(BaseArray::arrayWithObjects({parsed(R"({"t": 0})")}), "samples");
        return dive;
    };
    // The stored download has a profile. "v" comes without one and leaves it alone, as the profile
    // would be lost; "u" brings one and replaces it.
    EXPECT_TRUE(log_->saveEntry(LogEntry::entryWithDictionary(withProfile("profile")).nonNull()));
    apply(R"({"dives": [)" + download("v", "5", 5) + "]}");
    EXPECT_EQ(pending(), "edited another profile ");
    apply(R"({"dives": [)" + json(withProfile("u")) + "]}");
    EXPECT_EQ(pending(), "edited another ");

    // It was pushed after all: the engine was killed before it heard so.
    EXPECT_EQ(apply(R"({"dives": [)" + download("w", "4", 5) + "," + download("another", "4", 5) + "]}"),
              R"({"changed":["w","another"],"deleted":[],"missing_photos":[],"photos":[],"push_again":[]})");
    // "w" has the fingerprint of "another" and replaces it. Then "another" comes itself, as a dive
    // unknown by now, and is stored as the store has it, so it is neither pending nor named as
    // deleted.
    EXPECT_EQ(pending(), "edited ");
}

// Two devices have read one file. It tells no more of the first two dives than their numbers.
TEST_F(DiveLogSyncTest, aDiveFromAFileGivesWayToTheSameOfAnotherDevice) {
    // Without the identifier, the number and the times, "a" and "b" are the same text, while the
    // notes set "edited" apart.
    save("a", R"("number": 1, "created": 5, "modified": 6)");
    save("b", R"("number": 2, "created": 5, "modified": 6)");
    save("edited", R"("number": 3, "created": 5, "modified": 6, "notes": "n")");
    // Builds their dive with diveAt as well, since the stored text has to agree in all keys but
    // the identifier, the number and the times.
    const auto applyTheirs = [&](const char* uuid, const std::string& keys) {
        return apply("{\"dives\": [" + json(diveAt(uuid, 1000, keys)->dictionary()) + "]}");
    };
    // Both "a" and "b" match, and one of them gives way: the one with the same number, 2, comes
    // first.
    EXPECT_THAT(applyTheirs("y", R"("number": 2, "created": 7, "modified": 7)"),
                testing::HasSubstr(R"("deleted":["b"])"));
    EXPECT_EQ(pending(), "a edited ");
    // No number fits, so the remaining match, "a", gives way to it.
    applyTheirs("x", R"("number": 8, "created": 7, "modified": 7)"); // in a log with other dives
    // Has the start and the number of "edited" but not its notes, so both stay.
    applyTheirs("z", R"("number": 3, "created": 7, "modified": 7)");
    EXPECT_EQ(pending(), "edited ");
    EXPECT_EQ(stored("SELECT uuid FROM dives ORDER BY uuid"), "edited x y z ");
}

// The other device has removed the photo from the store, and the merged dive shows it.
TEST_F(DiveLogSyncTest, aPhotoThatOutlivesAMergeIsOfferedAgain) {
    write("photos/p.jpg", "x");
    save("a", R"("modified": 5, "photos": [{"uuid": "p", "file": "p.jpg"}])");
    // Confirms the photo alone: the dive stays pending, and the store is taken to have p.jpg.
    sync_.didPush(parsed(R"({"photos": ["p.jpg"]})"));
    EXPECT_EQ(pending(), "a ");
    // The version of the store is later, 6 against 5, but doesn't mention the photo as removed, so
    // the merged dive keeps it. The record of its upload has to go, or the photo would be missing
    // in the store for good.
    apply(R"({"dives": [{"uuid": "a", "start": 1, "modified": 6}]})");
    EXPECT_EQ(pending(), "a +p.jpg ");
}

// Here the version gets a photo, while the diver goes on writing on the device that it came from.
TEST_F(DiveLogSyncTest, anEditIsLaterThanAMergeOfTheVersionItWasMadeOn) {
    const Owned<LogEntry> version = diveAt("a", 1000, "");
    version->setModified(LogEntry::currentTime() + 10); // so that the clock decides nothing
    // Pending here with a photo that the other version lacks, so that the merge has to make a new
    // version instead of taking one of the two.
    save("a", R"("modified": 5, "photos": [{"uuid": "p", "file": "p.jpg"}])");
    apply("{\"dives\": [" + json(version->dictionary()) + "]}");
    const PN<LogEntry> merged = log_->entryByUuid("a"_S);
    // Without this the last comparison would prove nothing, so the test stops here if the merge is
    // not the later one.
    ASSERT_GT(merged->modified(), version->modified());
    // Plays the other device, which still has the version from before the merge and edits that.
    // Its clock is behind "modified", so the step forward has to come from markChanged, and it
    // must be larger than the step that a merge takes. Otherwise the edit would lose to the merge.
    version->markChanged(version);
    EXPECT_GT(version->modified(), merged->modified());
}

// Goes through the ways in which the time of a deletion and that of a version can meet, from both
// sides.
TEST_F(DiveLogSyncTest, deletionsMeetLaterVersions) {
    write("photos/p.jpg", "x");
    write("photos/q.jpg", "x");
    save("old", R"("modified": 5, "photos": [{"uuid": "q", "file": "q.jpg"}])");
    save("later", R"("modified": 7, "photos": [{"uuid": "p", "file": "p.jpg"}])");
    // Makes the store have the photo of "later", so that the merge has an upload to forget.
    sync_.didPush(parsed(R"({"photos": ["p.jpg"]})"));
    EXPECT_EQ(
        apply(R"({"dives": [{"uuid": "restored", "start": 1, "number": 1, "modified": 7}], "deleted": [
        {"uuid": "old", "deleted": 6}, {"uuid": "later", "deleted": 6}, {"uuid": "restored", "deleted": 6},
        {"uuid": "unknown", "deleted": 6}]})"),
        R"({"changed":["restored"],"deleted":["old"],"missing_photos":[],"photos":[],"push_again":["later"]})");
    // Changed dives come before deleted ones. "later" isn't among them, as nothing in it has
    // changed, and neither is "unknown", which wasn't here.
    EXPECT_EQ(announced_, R"(["restored","old"])");
    // q.jpg outlives its dive: photos of deleted dives are put aside for a while and not removed
    // with them.
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/p.jpg photos/q.jpg ");
    EXPECT_EQ(pending(), "later +p.jpg "); // the store no longer has the photo

    // A deletion here wins over what is older.
    log_->deleteEntry("later"_S);
    // The deletion has just been made, long after 7, so the version of the store is turned away.
    apply(R"({"dives": [{"uuid": "later", "start": 1, "modified": 7}]})");
    EXPECT_EQ(storedDive("later"_S), "(none)");
    // Marks the deletion as known to the store. When the old version comes once more, the mark has
    // to be taken back, or the dive would stay in the store though it is deleted here.
    sync_.didPush(parsed(R"({"deleted": ["later"]})"));
    // Another device has pushed over the deletion.
    apply(R"({"dives": [{"uuid": "later", "start": 1, "modified": 7}]})");
    EXPECT_THAT(pending(), testing::HasSubstr("-later "));
    // A version later than the deletion brings the dive back and removes the mark, so nothing is
    // left to push.
    apply(R"({"dives": [{"uuid": "later", "start": 1, "modified": 9e12}]})");
    EXPECT_EQ(pending(), "");
}

// A store may tell of a deletion again, long after another device has brought the dive back.
TEST_F(DiveLogSyncTest, anOldDeletionLeavesALaterVersionAlone) {
    // The store is taken to know this version, so nothing is pending until the old deletion comes.
    save("a", R"("number": 1, "modified": 7)", DiveLogDatabase::Origin::Store);
    EXPECT_EQ(apply(R"({"deleted": [{"uuid": "a", "deleted": 6}]})"),
              R"({"changed":[],"deleted":[],"missing_photos":[],"photos":[],"push_again":["a"]})");
    // The dive itself is untouched, but it has become dirty: the store believes it deleted, and
    // another push has to correct that.
    EXPECT_EQ(pending(), "a ");
}

// The devices that have deleted it go by the times.
TEST_F(DiveLogSyncTest, aDiveThatTheDiverBringsBackIsLaterThanAnyDeletion) {
    // The three dives meet the deletion in different states: "a" is stored, "b" is deleted here
    // with the deletion still to be pushed, and "c" is unknown.
    save("a", R"("modified": 5)", DiveLogDatabase::Origin::Store);
    save("b", R"("modified": 5)");
    log_->deleteEntry("b"_S);
    apply(
        R"({"deleted": [{"uuid": "a", "deleted": 4e9}, {"uuid": "b", "deleted": 4e9}, {"uuid": "c", "deleted":
        4e9}]})");
    EXPECT_EQ(pending(), ""); // the store knows of a later deletion
    // One distinct value means that the three marks carry the later time, including that of "b",
    // which had the time of its deletion here before.
    EXPECT_EQ(stored("SELECT DISTINCT CAST(deleted AS INTEGER) FROM tombstones"), "4000000000 ");
    for (const char* uuid : {"a", "b", "c"}) { // from an archive
        save(uuid, R"("modified": 5)");
        // The archived version says 5. Saved like that, it would be refused wherever the mark of
        // 4e9 is kept, since a deletion wins over a version that isn't later. So the log has to
        // lift it past the deletion.
        EXPECT_EQ(log_->entryByUuid(BaseString::stringWithBytes(uuid))->modified(), 4000000002);
    }
}

// Both dives are known to the store and show the same file, so at first nothing is pending.
TEST_F(DiveLogSyncTest, aPhotoOfTwoDivesOutlivesOneInTheStore) {
    write("photos/p.jpg", "x");
    for (const char* uuid : {"a", "b"})
        save(uuid, R"("modified": 5, "photos": [{"uuid": "p", "file": "p.jpg"}])",
             DiveLogDatabase::Origin::Store);
    sync_.didPush(parsed(R"({"photos": ["p.jpg"]})"));
    EXPECT_EQ(pending(), "");
    apply(R"({"deleted": [{"uuid": "a", "deleted": 6}]})"); // by a device that doesn't know the other dive
    // The photo is still shown by "b", but the device that deleted "a" may have removed it from
    // the store. So the record of its upload is dropped and it is offered again.
    EXPECT_EQ(pending(), "+p.jpg ");
}

// The store may have lost them when another device brings the dive back.
TEST_F(DiveLogSyncTest, photosOfADeletedDiveStayForAQuarter) {
    write("photos/p.jpg", "x");
    // The deletion below has the time 6: "5" is a version from before it and "7" one that was
    // brought back after it.
    const auto bringBack = [&](const std::string& modified) {
        return apply(R"({"dives": [{"uuid": "a", "start": 1, "number": 1, "modified": )" + modified +
                     R"(, "photos": [{"uuid": "p", "file": "p.jpg"}]}]})");
    };
    constexpr char deletion[] = R"({"deleted": [{"uuid": "a", "deleted": 6}]})";
    constexpr char files[] = "log.sqlite photos/ photos/p.jpg ";
    bringBack("5");
    sync_.didPush(parsed(R"({"photos": ["p.jpg"]})"));
    apply(deletion);
    EXPECT_EQ(pending(), "-p.jpg ");
    // The photo was put aside with the deletion and is still on the disk, so the host needn't
    // fetch it.
    EXPECT_THAT(bringBack("7"), testing::HasSubstr(R"("missing_photos":[])"));
    EXPECT_EQ(pending(), "+p.jpg "); // the host may have deleted it without coming to say so
    sync_.didPush(parsed(R"({"photos": ["p.jpg"]})"));

    log_->deleteEntry("a"_S);
    BaseDate::setSimulatedTime(BaseDate::getTimestamp() + 91 * 86400); // without a connection
    // The dive was deleted 91 days ago, but the store hears of it just now. The time for keeping
    // the photo starts again with this confirmation, so the file must still be there.
    sync_.didPush(parsed(R"({"deleted": ["a"], "deleted_photos": ["p.jpg"]})"));
    EXPECT_EQ(tree(), files);
    BaseDate::setSimulatedTime(BaseDate::getTimestamp() + 91 * 86400);
    // Even a confirmation without content clears out what has been put aside for too long. By now
    // 91 more days have passed.
    sync_.didPush(parsed("{}"));
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/thumbnails/ ");
}

// Whatever form pendingChanges gives its answer, didPush has to accept it as the confirmation, or
// a dive would be pushed again and again.
TEST_F(DiveLogSyncTest, whatIsOfferedCanBePushed) {
    // "a" has no "modified" and "b" has a text. The comparison in didPush must find both equal to
    // what is stored.
    apply(R"({"dives": [{"uuid": "a", "start": 1}, {"uuid": "b", "start": 1, "modified": "5"}]})");
    sync_.resetSync();
    write("photos/p.jpg", "x");
    save("c", R"("photos": [{"uuid": "p", "file": "p.jpg"}])");
    save("d", "");
    log_->deleteEntry("d"_S);
    EXPECT_EQ(pending(), "a b c -d +p.jpg ");
    // Hands the answer back as it is, with deletions and photos as dictionaries and not as mere
    // texts.
    sync_.didPush(sync_.pendingChanges(10).nonNull());
    EXPECT_EQ(pending(), "");
}

TEST_F(DiveLogSyncTest, photosMayComeBeforeTheirDive) {
    write("received", "x");
    // Of the three photos just the first is usable: the second has a name that leads out of the
    // photo folder, and the path of the third is a folder and not a file.
    const std::string photo = R"({"photos": [{"file": "p.jpg", "path": ")" + (folder_ / "received").string() +
                              R"("},
            {"file": "../p", "path": ")" +
                              (folder_ / "received").string() + R"("},
            {"file": "q.jpg", "path": ")" +
                              folder_.string() + R"("}]})";
    constexpr char dive[] = R"({"dives": [{"uuid": "a", "start": 1, "number": 1, "photos": [
        {"uuid": "p", "file": "p.jpg"}, {"uuid": "q", "file": "q.jpg"}]}]})";
    // The refused photos aren't named in the answer, and they are no failure: nothing would be
    // gained if the host handed them in again.
    constexpr char stored[] =
        R"({"changed":[],"deleted":[],"missing_photos":[],"photos":["p.jpg"],"push_again":[]})";
    // Moves the failure on by one step each time and ends with the first run that met none.
    for (int step = 0, hasFailed = true; hasFailed; ++step) {
        const LogCapture log;
        // Starts each run with the empty file of a power cut, which must count as no photo and be
        // replaced.
        write("photos/p.jpg", "");
        const FailingFiles files(step); // a full disk
        const std::string answer = apply(photo);
        hasFailed = files.hasFailed();
        // Either the copy is whole or the host is told to bring the photo again. A broken file
        // that is reported as stored would stay unnoticed.
        EXPECT_TRUE(read("photos/p.jpg") == "x" ||
                    answer.find(R"("missing_photos":["p.jpg"])") != std::string::npos)
            << step;
    }
    EXPECT_EQ(apply(photo), stored);
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/p.jpg received ");
    EXPECT_EQ(read("photos/p.jpg"), "x");
    EXPECT_EQ(pending(), ""); // it is not to be deleted for all
    // The photo that came before the dive is found on the disk, so just q.jpg is missing.
    EXPECT_EQ(apply(dive),
              R"({"changed":["a"],"deleted":[],"missing_photos":["q.jpg"],"photos":[],"push_again":[]})");
    // The same dive again changes nothing, but the missing photo is named once more, in case the
    // host didn't get it the first time.
    EXPECT_EQ(apply(dive),
              R"({"changed":[],"deleted":[],"missing_photos":["q.jpg"],"photos":[],"push_again":[]})");
    // The file that is offered now has another content, so that a replacement would show.
    write("received", "y");
    // The dive shows the photo by now, so this time it is also recorded as one that the store has.
    // The last lines of the test depend on that.
    EXPECT_EQ(apply(photo), stored);
    EXPECT_EQ(read("photos/p.jpg"), "x"); // a full disk could cost what is replaced
    EXPECT_EQ(pending(), "");
    // A clean dive without times is taken over as it comes, here without photos. Its file is
    // deleted at once, unlike those of a deleted dive, and the store is to delete its copy.
    apply(R"({"dives": [{"uuid": "a", "start": 1, "number": 1}]})");
    EXPECT_EQ(tree(), "log.sqlite photos/ photos/thumbnails/ received ");
    EXPECT_EQ(pending(), "-p.jpg ");
}

// The host hands in the same changes again, and gets what it has missed.
TEST_F(DiveLogSyncTest, aFailureIsToldAndMadeUpFor) {
    // "a" comes before the dive that will fail, so that it can be seen to survive. "invalid" is
    // refused with a warning and doesn't count as a failure, or the host would hand it in for
    // ever.
    constexpr char changes[] =
        R"({"dives": [{"uuid": "a", "start": 1, "number": 1, "photos": [{"uuid": "p", "file": "p.jpg"}]},
        {"uuid": "b", "start": 2, "number": 2}, {"uuid": "invalid", "start": 0}]})";
    // The second undoes all dives that are to be committed together, as a full disk does.
    for (const std::string failure : {"ABORT", "ROLLBACK"}) {
        // ABORT undoes the one statement, and the other dives of the group are committed. ROLLBACK
        // ends the whole transaction, so that the group can't be committed and its dives are
        // merged once more, each by itself. The outcome must be the same.
        stored(("CREATE TRIGGER full BEFORE INSERT ON dives WHEN new.uuid='b' BEGIN SELECT raise(" + failure +
                ", 'full'); END")
                   .c_str());
        EXPECT_THROW(apply(changes), BaseException);
        // The dive that was stored is announced before the exception is thrown; the app would
        // otherwise not hear of it, as the next attempt finds it unchanged.
        EXPECT_EQ(std::exchange(announced_, ""), R"(["a"])");
        stored("DROP TRIGGER full");
        // The first answer was lost with the exception, so the photo that "a" needs has to be
        // named again although "a" is no longer a change.
        EXPECT_EQ(apply(changes),
                  R"({"changed":["b"],"deleted":[],"missing_photos":["p.jpg"],"photos":[],"push_again":[]})");
        EXPECT_EQ(std::exchange(announced_, ""), R"(["b"])");
        // Empties the log for the other kind of failure, as "a" would count as unchanged there.
        stored("DELETE FROM dives");
    }
    // A log that can't be opened must not look like one without changes.
    DiveLogSync closed([] { return PN<DiveLogDatabase>(); }, [](const NN<BaseArray>&) {});
    EXPECT_THROW(closed.pendingChanges(1), BaseException);
}

// A dive that fails the rules is left as it is and counts as no failure, so the host isn't asked
// to repeat what can't succeed.
TEST_F(DiveLogSyncTest, anOldDiveThatIsNoLongerValidKeepsNoOtherAway) {
    save("old", R"("modified": 5)");
    // Goes past the log, straight into the row, since the rules are checked by the code and not by
    // the database.
    stored("UPDATE dives SET representation=json_set(representation, '$.max_depth', -5)");
    EXPECT_EQ(
        apply(R"({"dives": [{"uuid": "old", "start": 1000, "modified": 4}, {"uuid": "new", "start": 1}]})"),
        R"({"changed":["new"],"deleted":[],"missing_photos":[],"photos":[],"push_again":[]})");
    // The version here is the later one, 5 against 4, and would win, but it isn't valid and so
    // isn't saved. The received one doesn't replace it either.
    EXPECT_THAT(storedDive("old"_S), testing::HasSubstr("-5"));
}

TEST_F(DiveLogSyncTest, keepsValuesOfTheHost) {
    // The star opens the optional; what is inside is null while the host has stored nothing under
    // the key.
    EXPECT_FALSE(*sync_.syncValue("cursor"_S));
    sync_.setSyncValue("cursor"_S, "1"_S);
    sync_.setSyncValue("cursor"_S, "2"_S);
    EXPECT_TRUE(BaseObject::isEqualObjects(*sync_.syncValue("cursor"_S), "2"_S));
    // Null removes the row, after which the key reads as if it had not been set.
    sync_.setSyncValue("cursor"_S, nullptr);
    EXPECT_FALSE(*sync_.syncValue("cursor"_S));
}

// Two devices and a store

namespace {
// What a host keeps for all devices: the last version of each dive or the mark of its deletion, and photos.
struct Store {
    struct Record {
        std::string dive; // empty once deleted
        // The time of the deletion, passed on to the devices as they compare it with "modified"; 0
        // for a dive that exists.
        double deleted = 0;
        int change = 0; // its place in the order of all changes
    };
    std::map<std::string, Record> records;
    std::set<std::string> photos;
    // The number of the latest change. A device keeps it after a fetch and then asks for the
    // changes with higher numbers.
    int changeCount = 0;
    // When false, the last device to push wins in the store, and the devices have to bring the
    // lost edits together again by merging.
    bool refusesUnseen = true; // to replace a version that the device hasn't seen
};

// A device with its log, its clock and its host.
class Device {
public:
    Device(const std::filesystem::path& folder, double clockError)
        : folder_(folder), clockError_(clockError) {
        sync_.setSyncValue("cursor"_S, "0"_S); // it has begun to synchronise
    }

    // Sets the one clock of the process to what this device believes. It has to be called again
    // after another device has acted.
    void setClock(double time) const { BaseDate::setSimulatedTime(time + clockError_, 1e-9); }
    // A host that has met an error hands in the same changes again.
    enum class Cursor { Move, Keep };
    // Takes what the store has gained since the last fetch, and the photos that were missing then.
    // With Cursor::Keep the next fetch brings the same changes again, which must do no harm.
    void fetch(const Store& store, Cursor cursor = Cursor::Move);
    // The function is called between the steps; once it answers false, the host has died there.
    void push(Store& store, const std::function<bool()>& goesOn);
    // The dives, and whether their photos are there, but for some.
    std::string contents(const std::set<std::string>& photosToSkip) const;
    std::filesystem::path photo(const std::string& file) const { return folder_ / "photos" / file; }

    // Declared before log, whose initialiser needs the folder, as sync_ comes after log for the
    // same reason.
    const std::filesystem::path folder_;
    const double clockError_;
    const NN<DiveLogDatabase> log =
        DiveLogDatabase::open(BaseString::stringWithText((folder_ / "log.sqlite").string())).nonNull();

private:
    DiveLogSync sync_{[this] { return PN<DiveLogDatabase>(log); }, [](const NN<BaseArray>&) {}};
    // How far in the order of changes this device has read. A push doesn't move it, so the device
    // gets its own changes back with the next fetch.
    int seenChanges_ = 0;
    // What earlier answers have asked for. A name stays here while the store doesn't have the
    // photo yet, as the dive may be pushed before its photos.
    std::set<std::string> missingPhotos_;
};

// Puts the request together as text, with the dives as the store keeps them.
void Device::fetch(const Store& store, Cursor cursor) {
    std::string dives, deleted, photos;
    for (const auto& [uuid, record] : store.records)
        if (record.change > seenChanges_ && record.dive.empty())
            deleted += (deleted.empty() ? "" : ",") + ("{\"uuid\":\"" + uuid) +
                       "\",\"deleted\":" + std::to_string(record.deleted) + "}";
        else if (record.change > seenChanges_)
            dives += (dives.empty() ? "" : ",") + record.dive;
    // The exchange leaves the member empty and the loop runs over the former set, so names can be
    // put back meanwhile without disturbing it.
    for (const std::string& file : std::exchange(missingPhotos_, {}))
        if (store.photos.contains(file)) {
            // Photos all have the content "x" in this test, so one file can stand for several of
            // them.
            std::ofstream(folder_ / "received") << "x";
            photos += (photos.empty() ? "" : ",") + ("{\"file\":\"" + file) + "\",\"path\":\"" +
                      (folder_ / "received").string() + "\"}";
        } else {
            missingPhotos_.insert(file);
        }
    const auto answer = sync_
                            .applyRemoteChanges(parsed("{\"dives\":[" + dives + "],\"deleted\":[" + deleted +
                                                       "],\"photos\":[" + photos + "]}"))
                            .answer;
    for (const std::string& file : textsOf(answer, "missing_photos"))
        missingPhotos_.insert(file);
    if (cursor == Cursor::Move)
        seenChanges_ = store.changeCount;
}

// Sends in the order dives, deletions, photos, removal of photos, and reports to the sync at the
// end. When the host dies in between, the store has changed but the log hasn't heard of it, and
// the next push offers the same again.
void Device::push(Store& store, const std::function<bool()>& goesOn) {
    const NN<BaseDictionary> changes = sync_.pendingChanges(1000).nonNull();
    if (!goesOn())
        return;
    bool isRefused = false;
    const auto dives = makeObject<BaseArray>(), deleted = makeObject<BaseArray>(),
               photos = makeObject<BaseArray>();
    // Stores a version unless it would replace one that the device hasn't fetched. With
    // seenChanges_ at 3 a record of change 5 is refused. So is the device's own push of change 4
    // until it has been fetched. An unknown dive gets a new record with change 0, which isn't
    // refused.
    const auto replace = [&](const std::string& uuid, const std::string& dive, double time) {
        Store::Record& record = store.records[uuid];
        if (store.refusesUnseen && record.change > seenChanges_) {
            isRefused = true;
            return false;
        }
        record = {dive, time, ++store.changeCount};
        return true;
    };
    for (const Owned<BaseDictionary>& dive : BaseDictionary::dictionariesForKey(changes, "dives"))
        if (replace(std::string(BaseDictionary::stringForKey(dive, "uuid")->text()), json(dive), 0))
            dives->addObject(dive);
    for (const Owned<BaseDictionary>& item : BaseDictionary::dictionariesForKey(changes, "deleted")) {
        const PN<BaseString> uuid = BaseDictionary::stringForKey(item, "uuid");
        if (replace(std::string(uuid->text()), "", BaseDictionary::doubleForKey(item, "deleted")))
            deleted->addObject(uuid);
    }
    // Here another device can learn of a dive whose photos haven't arrived in the store.
    if (!goesOn())
        return;
    for (const Owned<BaseDictionary>& photo : BaseDictionary::dictionariesForKey(changes, "photos")) {
        photos->addObject(BaseDictionary::objectForKey(photo, "file"));
        store.photos.emplace(BaseDictionary::stringForKey(photo, "file")->text());
    }
    // Holds just what the store has accepted, so that refused versions stay pending until they are
    // merged with the unseen one.
    const auto answer = BaseDictionary::dictionaryWithKeysAndValues(
        {{"dives", dives}, {"deleted", deleted}, {"photos", photos}});
    if (!goesOn())
        return;
    // A version that the store has refused to replace may still show them.
    if (!isRefused) {
        for (const std::string& file : textsOf(changes, "deleted_photos"))
            store.photos.erase(file);
        answer->setObjectForKey(BaseDictionary::objectForKey(changes, "deleted_photos"), "deleted_photos");
    }
    // The dives may have been edited since they were taken. The sync compares "modified" and keeps
    // such a dive pending.
    if (goesOn())
        sync_.didPush(answer);
}

// One line for each dive, sorted by the identifier so that logs with another order compare equal.
// Photos to be skipped add nothing to the line, whether their file is there or not.
std::string Device::contents(const std::set<std::string>& photosToSkip) const {
    std::map<std::string, std::string> dives;
    log->allEntries([&](const NN<LogEntry>& entry) {
        std::string text = json(entry->dictionary());
        for (const auto& file : BaseStringArray::items(DiveLogDatabase::photoFiles(entry)))
            if (const std::string name(file->text()); !photosToSkip.contains(name))
                text += std::filesystem::exists(photo(name)) ? " photo" : " no photo";
        dives[std::string(entry->uuid()->text())] = text;
    });
    std::string text;
    for (const auto& [uuid, dive] : dives)
        text += dive + "\n";
    return text;
}
} // namespace

// Each edit adds its number to the dive's "edits", so that a version tells which ones it was made on.
class DiveLogDevicesTest : public DiveLogTest {
protected:
    // The devices leave the clock of the last one that acted.
    ~DiveLogDevicesTest() override { BaseDate::resetSimulatedTime(); }

    // Remembers the name on its way into "removed_photos", for the comparison at the end.
    NN<BaseString> removedPhoto(const NN<BaseString>& name) {
        removedPhotos_.emplace(name->text());
        return name;
    }
    // Gives a number from 0 to count - 1. The generator's sequence is the same everywhere, so a
    // seed repeats its run exactly. One more call, or another order of calls, changes all that
    // follows.
    int random(int count) { return static_cast<int>(generator_() % static_cast<unsigned>(count)); }
    // Plays the diver who saves a dive in the app; "stored" is the version that the edit was made
    // on, null for a new dive or one that is brought back.
    void edit(const Device& device, const NN<LogEntry>& entry, const PN<LogEntry>& stored) {
        const NN<BaseDictionary>& dive = entry->dictionary();
        const PN<BaseString> edits = BaseDictionary::stringForKey(dive, "edits");
        // The texts tell the descent: "3 8 " was made on "3 ". The space at the end keeps "1 "
        // from passing for the beginning of "12 ".
        dive->setObjectForKey(BaseString::stringWithFormat("%S%d ", edits ? edits : ""_S, ++editCount_),
                              "edits");
        const auto photos = makeObject<BaseArray>();
        const auto removed = makeObject<BaseArray>();
        removed->addObjectsFromArray(BaseDictionary::arrayForKey(dive, "removed_photos"));
        // Removes about one photo in four, and notes it as removed, so that a merge with a version
        // that still shows it doesn't bring it back.
        for (const Owned<BaseDictionary>& photo : BaseArray::dictionaries(entry->photos()))
            if (random(4))
                photos->addObject(photo);
            else
                removed->addObject(removedPhoto(BaseDictionary::stringForKey(photo, "uuid").nonNull()));
        if (random(3) == 0) {
            // The edit's number makes the name unique on all devices. It serves as identifier and
            // file name alike, so removedPhotos_ can be compared with either.
            const std::string name = "p" + std::to_string(editCount_);
            photos->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                {{"uuid", name.c_str()}, {"file", name.c_str()}}));
            write(device.folder_.filename().string() + "/photos/" + name, "x");
        }
        dive->setObjectsForKeys({{"photos", photos}, {"removed_photos", removed}});
        const PN<BaseStringArray> files =
            stored ? PN<BaseStringArray>(DiveLogDatabase::photoFiles(stored.nonNull())) : nullptr;
        // Sets the time of the edit against the version that it was made on, before the log takes
        // the dive.
        entry->markChanged(stored);
        EXPECT_TRUE(device.log->saveEntry(entry));
        // The list includes files that the dive still shows, so this comes after the save, when
        // the log holds the version that tells which ones are needed.
        if (files)
            device.log->deletePhotoFiles(files.nonNull());
    }
    // Picks one of four dives, so few that the devices often meet in the same one.
    void change(const Device& device) {
        const std::string uuid(1, static_cast<char>('a' + random(4)));
        const NN<BaseString> key = BaseString::stringWithText(uuid);
        const PN<LogEntry> stored = device.log->entryByUuid(key);
        if (!stored) {
            // Undoing a deletion, or a new dive. One that another device has deleted doesn't come back.
            const auto before = deletedDives_.find(uuid);
            // Two devices may both make a dive with this identifier before they hear of each
            // other, which gives versions without a common origin.
            if (before == deletedDives_.end())
                edit(device, diveAt(uuid, 1000), nullptr);
        } else if (random(5) == 0) {
            // One change in five is a deletion. The names of the photos are read first, as the
            // dive can't be asked for them afterwards.
            const NN<BaseStringArray> files = DiveLogDatabase::photoFiles(stored.nonNull());
            EXPECT_TRUE(device.log->deleteEntry(key));
            device.log->retirePhotoFiles(files);
            // Half of the deletions are undone at once, which has to win over the deletion on
            // other devices. The rest are noted for all devices, so that the dive isn't made anew.
            if (random(2))
                edit(device, LogEntry::entryWithDictionary(stored->dictionary()).nonNull(),
                     nullptr); // undone
            else
                deletedDives_.insert(uuid);
        } else {
            edit(device, LogEntry::entryWithDictionary(stored->dictionary()).nonNull(), stored);
        }
    }

    // A snapshot to compare with the one after a fetch.
    static std::map<std::string, std::string> editsOf(const Device& device) {
        std::map<std::string, std::string> edits;
        device.log->allEntries([&](const NN<LogEntry>& entry) {
            edits.emplace(entry->uuid()->text(),
                          BaseDictionary::stringForKey(entry->dictionary(), "edits")->text());
        });
        return edits;
    }
    // No edit may lose to a version that it was made on.
    static void fetch(Device& device, const Store& store, Device::Cursor cursor = Device::Cursor::Move) {
        // With "3 8 " before, "3 " after the fetch means that edit 8 was lost to its own origin.
        // "3 9 " is another matter: there two devices edited the same version, and either may win.
        // A dive that the fetch has deleted isn't looked at.
        const std::map<std::string, std::string> before = editsOf(device);
        device.fetch(store, cursor);
        for (const auto& [uuid, edits] : editsOf(device)) {
            const auto former = before.find(uuid);
            EXPECT_FALSE(former != before.end() && former->second != edits &&
                         former->second.starts_with(edits))
                << former->second << "lost to " << edits;
        }
    }

    std::mt19937 generator_;
    int editCount_ = 0;
    // Shared by the devices, as a dive that is gone for good on one must not be invented again on
    // another.
    std::set<std::string> deletedDives_;
    std::set<std::string> removedPhotos_; // by the diver
};

// After edits, failures and overlapping exchanges, the three devices and one that joins late must
// show the same dives and photos.
TEST_F(DiveLogDevicesTest, endWithTheSameLog) {
    for (unsigned seed = 1; seed <= 7; ++seed) {
        const BaseAutoreleasePool pool;
        SCOPED_TRACE(seed);
        // Makes each run repeatable by its seed alone, which the trace names when a check fails.
        generator_.seed(seed);
        deletedDives_.clear();
        removedPhotos_.clear();
        Store store;
        // Odd seeds run with a store that refuses unseen versions, even ones with a store that
        // lets itself be overwritten.
        store.refusesUnseen = seed % 2;
        // The second clock is 50 seconds fast and the third 20 slow. In the random part the time
        // moves by 39 seconds at most in a step, so a later edit often has an earlier time.
        Device devices[] = {{folder_ / (std::to_string(seed) + "a"), 0},
                            {folder_ / (std::to_string(seed) + "b"), 50},
                            {folder_ / (std::to_string(seed) + "c"), -20}};
        double time = 1e9;
        // One exchange in four goes without a fetch and so pushes from old knowledge. Of the
        // fetches, one in four is repeated the next time.
        const auto sync = [&](Device& device, const std::function<bool()>& goesOn) {
            device.setClock(time);
            if (random(4))
                fetch(device, store, random(4) ? Device::Cursor::Move : Device::Cursor::Keep);
            device.push(store, goesOn);
        };
        for (int step = 0; step < 60; ++step) {
            Device& device = devices[random(3)];
            time += random(3) ? 0 : random(40);
            device.setClock(time);
            // About three edits come to one exchange, so versions drift apart before they meet.
            if (random(4))
                change(device);
            else
                sync(device, [&] {
                    // The diver edits while the host is busy: such a change must not be marked as
                    // pushed.
                    if (random(4) == 0)
                        change(device);
                    // Another device goes through a whole exchange in the middle of this one, so
                    // that the store changes between the steps of the push.
                    if (Device& other = devices[random(3)]; random(3) == 0 && &other != &device)
                        sync(other, [] { return true; });
                    // The other device has set the shared clock to its own time.
                    device.setClock(time);
                    // The host dies about once in twelve steps.
                    return random(12) > 0;
                });
        }
        // Now without edits or failures. One round isn't enough: a merge by the last device
        // reaches the first in the next round, and a photo that was missing comes a fetch later.
        for (int round = 0; round < 4; ++round)
            for (Device& device : devices) {
                // Each turn moves the time by more than the 70 seconds that lie between the
                // clocks.
                device.setClock(time += 100);
                fetch(device, store);
                device.push(store, [] { return true; });
            }
        // Knows nothing but the store, so the comparison also shows that the store itself has
        // ended up with the right versions and photos.
        Device newcomer(folder_ / (std::to_string(seed) + "d"), 0);
        for (int round = 0; round < 2; ++round) // the dives, then their photos
            newcomer.fetch(store);
        // A device that deletes a dive forgets which photos were removed from it before.
        const std::string contents = newcomer.contents(removedPhotos_);
        // A missing photo would otherwise go unnoticed if it were missing on all devices alike.
        EXPECT_EQ(contents.find("no photo"), std::string::npos) << contents;
        for (const Device& device : devices)
            EXPECT_EQ(device.contents(removedPhotos_), contents);
    }
}
