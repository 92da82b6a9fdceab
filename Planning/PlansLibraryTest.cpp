/*
 * Exercises the plans library on a folder of its own and judges it by what its public calls answer
 * and by what lies in the folder afterwards. A test saves plans, then plays another device by
 * altering a loaded plan and handing it to applyRemoteChanges, or takes the sending side with
 * pendingChanges and didPush. Other tests write files behind the library's back or let file
 * operations fail through FailingFiles, which acts for as long as the object lives. The fixture's
 * pool, folder and library are shared by the helpers, and the order in which they are declared
 * matters.
 */
#include "Planning/PlansLibrary.h"

#include "Core/IO/BaseFile.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Model/ComputationParameters.h"
#include "Model/DiveParameters.h"
#include "Platform/FailingFiles.h"
#include "Platform/UniqueIdentifier.h"

#include <gmock/gmock.h>

#include <ranges>

using testing::EndsWith;

namespace {
PN<BaseString> string(const char* text) {
    // Null stays null, since the library tells an absent name, folder or identifier from an empty
    // one.
    return text ? PN<BaseString>(BaseString::stringWithBytes(text)) : nullptr;
}

class PlansLibraryTest : public testing::Test {
protected:
    // The body runs before the members are destroyed, so the folder's path and the pool can still
    // be used here.
    ~PlansLibraryTest() override { BaseFile::deleteFile(folder, BaseFile::DeleteContents); }

    // Only the low gradient factor varies, so two calls with the same number describe the same
    // dive.
    PlansLibrary::Parameters parameters(double gradientFactorLow = 0.3) const {
        const auto computation = makeObject<ComputationParameters>();
        computation->setGradientFactors(gradientFactorLow, 0.85);
        return {computation->encodeToDictionary(), makeObject<DiveParameters>()->encodeToDictionary()};
    }
    // A null identifier asks for a new plan; the one answered is the library's choice. nonNull
    // makes a save that failed end the test here instead of later.
    NN<BaseString> save(const char* name, const char* folderName = nullptr) {
        return library.savePlan(nullptr, string(name), string(folderName), parameters()).nonNull();
    }
    static double modified(const PN<BaseDictionary>& plan) {
        return BaseDictionary::doubleForKey(plan, "modified");
    }
    // Compares only the plans that wait to be sent, in any order. Deletions are in another list of
    // the same answer, "deleted", which the tests look at themselves.
    void expectPending(const std::vector<std::string>& identifiers) const {
        std::vector<std::string> pending;
        const PN<BaseArray> plans = BaseDictionary::arrayForKey(library.pendingChanges(100), "plans");
        for (const auto& plan : BaseArray::items(plans))
            pending.emplace_back(BaseDictionary::stringForKey(asBaseDictionary(plan), "id")->text());
        EXPECT_THAT(pending, testing::UnorderedElementsAreArray(identifiers));
    }

    // Comes first so that it is destroyed last, after the strings and the library that may use it.
    BaseAutoreleasePool pool;
    const NN<BaseString> folder =
        BaseFile::temporaryDirectory()->stringByAppendingPathComponent(Platform::uniqueIdentifier());
    // Must follow the folder, since members are initialised in the order of their declaration.
    PlansLibrary library{folder};
};
} // namespace

TEST_F(PlansLibraryTest, keepsPlansByNameAndFolder) {
    const NN<BaseString> wreck = save("Wreck: 40/20", "Lake");
    const NN<BaseString> reef = save("Reef");
    const double created = BaseDictionary::doubleForKey(library.loadPlan(wreck), "created");
    // A null name leaves the name as it is: the copy made further down is still called "Reef".
    EXPECT_TRUE(library.renamePlan(reef, nullptr, "Sea"_S));
    // An empty name, unlike a null one, is refused.
    EXPECT_FALSE(library.renamePlan(reef, ""_S, nullptr));
    // Saving under a known identifier replaces the plan but keeps the time of its creation. It is
    // also the latest change, which puts this plan first in the scan.
    EXPECT_TRUE(library.savePlan(wreck, "Wreck: 40/20"_S, nullptr, parameters()));
    EXPECT_EQ(BaseDictionary::doubleForKey(library.loadPlan(wreck), "created"), created);
    const NN<BaseArray> plans = library.scanPlanFiles();
    EXPECT_EQ(json(PlansLibrary::folderCounts(plans)),
              R"({"Sea":1})"); // saving without a folder takes it out
    EXPECT_EQ(
        BaseDictionary::stringForKey(asBaseDictionary(BaseArray::objectAtIndex(plans, 0)), "id")->text(),
        wreck->text()); // the last one changed

    // Without a new name the copy takes that of its original. Its deletion succeeds once; the
    // second time there is no plan to delete.
    const PN<BaseString> copy = library.duplicatePlan(reef, nullptr);
    EXPECT_EQ(BaseDictionary::stringForKey(library.loadPlan(copy), "name")->text(), "Reef");
    EXPECT_TRUE(library.deletePlan(copy));
    EXPECT_FALSE(library.deletePlan(copy));

    // The first five can't be file names: empty, a leading dot, a separator or a control
    // character. "unknown" could be one, but an identifier that is given must belong to a saved
    // plan.
    for (const char* identifier : {"", ".hidden", "../plan", "a\\b", "a\nb", "unknown"})
        EXPECT_FALSE(library.savePlan(string(identifier), "Reef"_S, nullptr, parameters())) << identifier;
    // A null identifier would make a new plan, but not without parameters.
    EXPECT_FALSE(library.savePlan(nullptr, "Reef"_S, nullptr, {nullptr, nullptr}));
}

// The host's text of a plan differs from the file's, by the order of keys, defaults and digits.
TEST_F(PlansLibraryTest, tellsWhetherAPlanWasChanged) {
    // A third has no finite decimal form, so the file may hold fewer digits than the host's value.
    // The comparison must overlook that, yet notice 0.34, which is less than 0.01 away.
    const NN<BaseString> plan = library.savePlan(nullptr, "Reef"_S, nullptr, parameters(1 / 3.0)).nonNull();
    EXPECT_EQ(library.isModified(plan, parameters(1 / 3.0)), false);
    EXPECT_EQ(library.isModified(plan, parameters(0.34)), true);
    // No plan is a third answer, distinct from "unchanged".
    EXPECT_EQ(library.isModified("unknown"_S, parameters()), std::nullopt);
}

TEST_F(PlansLibraryTest, exportedPlansCanBeImported) {
    const NN<BaseString> plan = save("Wreck: 40/20", "Lake");
    const PN<BaseString> path = library.exportPlan(plan);
    // The colon and the slash each become a hyphen, so "Wreck: 40/20" gives "Wreck- 40-20".
    EXPECT_THAT(std::string(path->text()), EndsWith("/Wreck- 40-20.diveplan"));
    const PN<BaseString> imported = library.importPlan(path.nonNull());
    // An import gets an identifier of its own, so it doesn't replace the plan it was exported
    // from. The folder travels in the file.
    EXPECT_NE(imported->text(), plan->text());
    EXPECT_EQ(BaseDictionary::stringForKey(library.loadPlan(imported), "folder")->text(), "Lake");
    std::string longName;
    for (int i = 0; i < 100; ++i)
        longName += "潜";
    // The character takes three bytes in UTF-8, so the name has 300, more than the 255 that file
    // systems take. The export must shorten it instead of failing.
    EXPECT_TRUE(PlansLibrary::exportCurrentPlan(BaseString::stringWithText(longName), parameters()));
}

TEST_F(PlansLibraryTest, mergesWhatOtherDevicesChanged) {
    enum Local { absent, pushed, unpushed, deleted };
    // The order counts, as the values are compared below: up to "newer" a plan is sent, from
    // "deletion" on a mark of deletion, and with "restored" both.
    enum Remote {
        older,
        equal, // as a store gives it back that adds a key
        newer,
        deletion,
        earlierDeletion,
        deletionInMilliseconds,
        restored,
    };
    // Each row is one meeting of a local and a remote state. An empty answer means that the plan
    // is in none of the three lists.
    const struct {
        Local local;
        Remote remote;
        const char* answer; // the lists that hold the plan
        bool isPending;     // afterwards
        bool exists;
    } cases[] = {
        {absent, newer, "changed", false, true},
        {absent, deletion, "", false, false},
        {pushed, older, "changed", false, true},
        {pushed, equal, "", false, true},
        {pushed, newer, "changed", false, true},
        {pushed, deletion, "deleted", false, false},
        {unpushed, older, "push_again", true, true},
        {unpushed, equal, "", false, true},
        {unpushed, newer, "changed", false, true},
        {unpushed, deletion, "deleted", false, false},
        {deleted, older, "", false, false},
        {deleted, newer, "changed", false, true},
        {deleted, deletion, "", false, false},
        // Stores keep their marks of deletion when a plan comes back.
        {absent, restored, "changed", false, true},
        {pushed, earlierDeletion, "push_again", true, true},
        {unpushed, earlierDeletion, "push_again", true, true},
        {pushed, deletionInMilliseconds, "deleted", false, false},
        {unpushed, deletionInMilliseconds, "push_again", true, true},
    };
    for (const auto& [local, remote, answer, isPending, exists] : cases) {
        SCOPED_TRACE(testing::Message() << "local " << local << ", remote " << remote);
        // The deletion that ended the former case must not count in this one.
        library.resetSync();
        const NN<BaseString> identifier = save("Reef");
        const PN<BaseDictionary> plan = library.loadPlan(identifier);
        const double time = modified(plan);
        // A plan just saved is already "unpushed" and needs no branch. "absent" removes the file
        // directly, because deletePlan would leave a mark of deletion and make it the case
        // "deleted".
        if (local == pushed)
            library.didPush(BaseDictionary::dictionaryWithKeysAndValues(
                {{"plans", BaseArray::arrayWithObjects({plan})}}));
        else if (local == deleted)
            library.deletePlan(identifier);
        else if (local == absent)
            BaseFile::deleteFile(folder->stringByAppendingPathComponent(
                BaseString::stringWithFormat("%S.diveplan", identifier)));

        const double remoteTime = remote == older ? time - 100 : remote == equal ? time : time + 100;
        // Only now may the plan be altered: didPush above had to see the time of the local
        // version.
        plan->setObjectForKey(remoteTime, "modified");
        plan->setObjectForKey("7"_S, "revision");
        // A mark one second later than the plan beats it, one a second earlier doesn't. In
        // milliseconds the mark equals the plan's time; taken for seconds it would be far later,
        // and would delete even the change that wasn't sent yet.
        const double deletionTime = remote == deletion                 ? time + 1
                                    : remote == deletionInMilliseconds ? 1000 * time
                                                                       : time - 1;
        const auto changes = makeObject<BaseDictionary>();
        if (remote <= newer || remote == restored)
            changes->setObjectForKey(BaseArray::arrayWithObjects({plan}), "plans");
        if (remote >= deletion)
            changes->setObjectForKey(BaseArray::arrayWithObjects({BaseDictionary::dictionaryWithKeysAndValues(
                                         {{"id", identifier}, {"deleted", deletionTime}})}),
                                     "deleted");
        const PN<BaseDictionary> merged = library.applyRemoteChanges(changes).answer;
        // The comparison yields 0 or 1, so a list must hold the plan once if the row names it and
        // otherwise be empty.
        for (const char* list : {"changed", "deleted", "push_again"})
            EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(merged, string(list))),
                      std::string(answer) == list)
                << list;
        EXPECT_EQ(library.loadPlan(identifier).get() != nullptr, exists);
        expectPending(isPending ? std::vector{std::string(identifier->text())} : std::vector<std::string>());
        // Otherwise the plan would still be pending in the next case, where expectPending allows
        // for that case's plan alone.
        library.deletePlan(identifier);
    }
    // Deleted here and sent, then sent again by a device that didn't know: else it would keep the plan for
    // good.
    const NN<BaseString> deletedPlan = save("Reef");
    // Loaded before the deletion, as the version that the other device still has.
    const PN<BaseDictionary> formerVersion = library.loadPlan(deletedPlan);
    library.deletePlan(deletedPlan);
    // Reports everything pending as sent, so the deletion is no longer waiting. When the old
    // version arrives it must wait again, for the other device to learn of it.
    library.didPush(library.pendingChanges(100).nonNull());
    EXPECT_TRUE(library
                    .applyRemoteChanges(BaseDictionary::dictionaryWithKeysAndValues(
                        {{"plans", BaseArray::arrayWithObjects({formerVersion})}}))
                    .answer);
    EXPECT_FALSE(library.loadPlan(deletedPlan));
    EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(library.pendingChanges(100), "deleted")), 1u);
    // A mark of deletion that no plan can have must not keep the others from being merged.
    for (const std::string& identifier : {std::string(250, 'a'), std::string("a*"), std::string("../a")})
        EXPECT_TRUE(
            library
                .applyRemoteChanges(parsed(R"({"deleted": [{"id": ")" + identifier + R"(", "deleted": 5}]})"))
                .answer);
    // Identifiers become file names.
    const PN<BaseDictionary> plan = library.loadPlan(save("Reef"));
    // The plan is left out, but the merge as a whole succeeds: an answer with three empty lists,
    // not null.
    plan->setObjectForKey("../outside"_S, "id");
    EXPECT_EQ(json(library
                       .applyRemoteChanges(BaseDictionary::dictionaryWithKeysAndValues(
                           {{"plans", BaseArray::arrayWithObjects({plan})}}))
                       .answer),
              R"({"changed":[],"deleted":[],"push_again":[]})");
}

// A change made on a device whose clock is behind must not lose to the version that it was made on.
TEST_F(PlansLibraryTest, changesAreLaterThanWhatTheyChange) {
    const NN<BaseString> identifier = save("Reef");
    const PN<BaseDictionary> plan = library.loadPlan(identifier);
    // A day of 86400 seconds ahead of the local clock, as from a device whose clock is fast. A
    // rename stamped with the local time alone would look older than this version and lose to it.
    const double tomorrow = modified(plan) + 86400;
    plan->setObjectForKey(tomorrow, "modified");
    library.applyRemoteChanges(
        BaseDictionary::dictionaryWithKeysAndValues({{"plans", BaseArray::arrayWithObjects({plan})}}));
    library.renamePlan(identifier, "Wall"_S, nullptr);
    EXPECT_GT(modified(library.loadPlan(identifier)), tomorrow);
    expectPending({std::string(identifier->text())});

    // Of milliseconds the file has no room for thousandths.
    plan->setObjectForKey(1893456000123.25, "modified");
    library.applyRemoteChanges(
        BaseDictionary::dictionaryWithKeysAndValues({{"plans", BaseArray::arrayWithObjects({plan})}}));
    // Read back from the file, because writing may have rounded the time. The rename must exceed
    // this value by a step that survives the writing; a thousandth would vanish and leave both
    // times equal.
    const double received = modified(library.loadPlan(identifier));
    library.renamePlan(identifier, "Cave"_S, nullptr);
    EXPECT_GT(modified(library.loadPlan(identifier)), received);
}

TEST_F(PlansLibraryTest, aDeletedPlanStaysDeletedAfterAPowerCut) {
    const NN<BaseString> plan = save("Reef");
    // The number is the step that fails. A thousand is more than a deletion takes, so nothing
    // fails and the object only records the steps.
    const FailingFiles files(1000);
    EXPECT_TRUE(library.deletePlan(plan));
    // The removal must be followed by syncing the folder's entry, or a power cut could bring the
    // file back.
    EXPECT_THAT(files.steps(), EndsWith("remove syncEntry "));
}

// As an earlier version took them from a file.
TEST_F(PlansLibraryTest, aPlanWhoseIdentifierIsNoUTF8CanBeDeleted) {
    save("Reef");
    // The byte 0xFC can't stand alone in UTF-8. It is both in the file's name and in the
    // identifier within.
    BaseFile::writeStringAtomically(
        folder->stringByAppendingPathComponent("M\xFCller.diveplan"),
        "{\"format\": \"diveplan\", \"id\": \"M\xFCller\", \"name\": \"M\xFCller\"}");
    EXPECT_EQ(BaseArray::count(library.scanPlanFiles()), 2u);
    // U+FFFD stands in place of that byte, so the identifier differs from the bytes of the file's
    // name and must still lead to the file.
    EXPECT_TRUE(library.deletePlan("M\uFFFDller"_S));
    EXPECT_EQ(BaseArray::count(library.scanPlanFiles()), 1u);
}

TEST_F(PlansLibraryTest, aStateThatCannotBeReadIsNotReplaced) {
    library.setSyncValue("cursor"_S, "17"_S);
    // The outer optional is empty when the state can't be read; the inner string is null when
    // there is no such value.
    EXPECT_EQ(library.syncValue("cursor"_S).value()->text(), "17");
    const NN<BaseString> path = folder->stringByAppendingPathComponent("sync_state.json");
    BaseFile::writeStringAtomically(path, "{damaged");
    // A damaged file counts as an empty state, so there is an answer, and it holds null.
    EXPECT_FALSE(library.syncValue("cursor"_S).value());
    BaseFile::deleteFile(path);
    BaseFile::createDirectoryAtPath(path); // no file, but something that is there
    EXPECT_FALSE(library.setSyncValue("cursor"_S, "18"_S));
    EXPECT_FALSE(library.syncValue("cursor"_S));
    EXPECT_FALSE(library.pendingChanges(100));
    // Saving works without the state, but the deletion is refused, as it couldn't be recorded for
    // the other devices.
    EXPECT_FALSE(library.deletePlan(save("Reef")));
    EXPECT_FALSE(library.applyRemoteChanges(makeObject<BaseDictionary>()).answer); // not "nothing changed"

    // The system can't tell whether there is a file.
    BaseFile::deleteFile(path);
    EXPECT_TRUE(library.setSyncValue("cursor"_S, "19"_S));
    {
        FailingFiles files(1000);
        files.makeUnreadable("sync_state.json");
        // Taking the unreadable file for a missing one would write a new state with "20" alone.
        // The old value must still be there once the file can be read again.
        EXPECT_FALSE(library.setSyncValue("cursor"_S, "20"_S));
    }
    EXPECT_EQ(library.syncValue("cursor"_S).value()->text(), "19");
}

TEST_F(PlansLibraryTest, aPlanThatCannotBeReadIsNotAbsent) {
    const NN<BaseString> identifier = save("Mine");
    const PN<BaseDictionary> old = library.loadPlan(identifier);
    library.renamePlan(identifier, "Mine, newer"_S, nullptr);
    // The incoming version is older than the local one and would lose a fair comparison. If the
    // unreadable plan were taken for absent, it would be stored over "Mine, newer".
    old->setObjectForKey(modified(old) - 100, "modified");
    old->setObjectForKey("Old"_S, "name");
    const auto changes =
        BaseDictionary::dictionaryWithKeysAndValues({{"plans", BaseArray::arrayWithObjects({old})}});
    {
        FailingFiles files(1000);
        files.makeUnreadable(".diveplan");
        EXPECT_FALSE(library.applyRemoteChanges(changes).answer);
    }
    EXPECT_EQ(BaseDictionary::stringForKey(library.loadPlan(identifier), "name")->text(), "Mine, newer");
    // In seconds 4e9 lies in the year 2096, well after the plan's time. Still, the merge must
    // report failure while it can't read the plan.
    const auto gone = BaseDictionary::dictionaryWithKeysAndValues(
        {{"deleted", BaseArray::arrayWithObjects({BaseDictionary::dictionaryWithKeysAndValues(
                         {{"id", identifier}, {"deleted", 4e9}})})}});
    {
        FailingFiles files(1000);
        files.makeUnreadable(".diveplan");
        EXPECT_FALSE(library.applyRemoteChanges(gone).answer);
    }
}

// Whatever write fails: what was answered as done is there, and a plan that was to go is either still there
// or its deletion is known.
TEST_F(PlansLibraryTest, answersNothingAsDoneThatIsNotStored) {
    const NN<BaseString> remote = save("Wall");
    const PN<BaseDictionary> plan = library.loadPlan(remote);
    plan->setObjectForKey(modified(plan) + 100, "modified");
    const auto changes =
        BaseDictionary::dictionaryWithKeysAndValues({{"plans", BaseArray::arrayWithObjects({plan})}});
    // Fails the first step, then the second and so on, until a round gets through without reaching
    // the failing step. The range is endless; the break below ends it.
    for (bool hasFailed = true; int step : std::views::iota(0)) {
        SCOPED_TRACE(step);
        library.resetSync();
        BaseFile::deleteFile(
            folder->stringByAppendingPathComponent(BaseString::stringWithFormat("%S.diveplan", remote)));
        // Saved before the failures begin, so that each round has a plan to delete.
        const NN<BaseString> doomed = save("Reef");
        bool isDeleted = false, isMerged = false, isSet = false;
        {
            FailingFiles files(step);
            isDeleted = library.deletePlan(doomed);
            isMerged = static_cast<bool>(library.applyRemoteChanges(changes).answer);
            isSet = library.setSyncValue("cursor"_S, "1"_S);
            // Must be asked before the block ends, while the object exists.
            hasFailed = files.hasFailed();
        }
        const PN<BaseArray> deletions = BaseDictionary::arrayForKey(library.pendingChanges(100), "deleted");
        // One pending deletion if the plan is gone, none if it is still there. A plan gone without
        // a mark would come back from another device.
        EXPECT_EQ(BaseArray::count(deletions), !library.loadPlan(doomed));
        // These read "if answered as done, then stored". An answer of failure promises nothing,
        // since the step that failed may have come after the writing.
        EXPECT_TRUE(!isDeleted || !library.loadPlan(doomed));
        EXPECT_TRUE(!isMerged || library.loadPlan(remote));
        EXPECT_TRUE(!isSet || library.syncValue("cursor"_S).value());
        if (!hasFailed)
            break;
        // The deletion may have failed above, and the next round saves a new plan.
        library.deletePlan(doomed);
    }
}

// Deletions while others synchronise: each must be known afterwards.
TEST_F(PlansLibraryTest, threadsLoseNoDeletion) {
    std::vector<Owned<BaseString>> plans;
    for (int i = 0; i < 20; ++i)
        plans.push_back(save("Reef"));
    // Both threads change the same state file. Each change reads the whole file and writes it
    // back, so without a common lock a new cursor could overwrite a deletion recorded in between.
    std::thread synchronizing([&] {
        BaseAutoreleasePool threadPool;
        for (int i = 0; i < 20; ++i)
            library.setSyncValue("cursor"_S, BaseString::stringWithFormat("%d", i));
    });
    for (const auto& plan : plans)
        library.deletePlan(plan);
    synchronizing.join();
    const PN<BaseDictionary> pending = library.pendingChanges(100);
    EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(pending, "deleted")), 20u);
    // Acknowledging exactly what was pending empties the list, while the cursor keeps 19, the last
    // number that the thread wrote.
    EXPECT_TRUE(library.didPush(pending.nonNull()));
    EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(library.pendingChanges(100), "deleted")), 0u);
    EXPECT_EQ(library.syncValue("cursor"_S).value()->text(), "19");
}
