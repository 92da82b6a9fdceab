/*
 * Checks how a day of dives behaves when it is edited and when it travels through its
 * dictionaries. The tests compare the list of surface intervals, which differ from dive to dive in
 * the fixture and so show which dives are left and in what order. Where the round trip matters, a
 * day is written with toDictionary and built again with fromPlan, as happens between two requests
 * of a host.
 */
#include "Planning/DiveDay.h"

#include "Core/Utility/BaseAutoreleasePool.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {
NN<DiveParameters> diveAfter(double surfaceInterval) {
    auto dive = makeObject<DiveParameters>();
    dive->setSurfaceIntervalDuration(surfaceInterval);
    return dive;
}

// Four dives with surface intervals of 0, 10, 20 and 30 minutes; the third is selected.
class DiveDayTest : public testing::Test {
protected:
    static DiveDay fourDives() {
        const auto parameters = makeObject<ComputationParameters>();
        parameters->addDive(diveAfter(0));
        parameters->addDive(diveAfter(600));
        const auto following = makeObject<BaseArray>();
        following->addObject(diveAfter(1800));
        parameters->setFollowingDives(following);
        // The dive passed on its own is the selected one. It goes after the two in the parameters
        // and before the following one, which gives 0, 600, 1200, 1800 and index 2.
        return *DiveDay::fromPlan(parameters->encodeToDictionary(), diveAfter(1200)->encodeToDictionary());
    }
    static DiveDay readAgain(const DiveDay& day) {
        const NN<BaseDictionary> answer = day.toDictionary();
        return *DiveDay::fromPlan(BaseDictionary::dictionaryForKey(answer, "computation_parameters"),
                                  BaseDictionary::dictionaryForKey(answer, "dive_parameters"));
    }
    static std::vector<double> intervals(const DiveDay& day) {
        std::vector<double> seconds;
        for (const auto& dive : BaseArray::items(BaseDictionary::arrayForKey(day.toDictionary(), "dives")))
            seconds.push_back(BaseDictionary::doubleForKey(asBaseDictionary(dive), "surface_interval"));
        return seconds;
    }

    // Declared before the day, so that the pool exists while the day is built and is destroyed
    // after it.
    BaseAutoreleasePool pool;
    DiveDay day = fourDives();
};
} // namespace

TEST_F(DiveDayTest, survivesItsPlan) {
    EXPECT_EQ(day.selectedIndex(), 2U);
    EXPECT_TRUE(day.select(1));
    const DiveDay again = readAgain(day);
    EXPECT_EQ(again.selectedIndex(), 1U);
    EXPECT_THAT(intervals(again), ElementsAre(0, 600, 1200, 1800));
    // Missing parameters give no day, whereas the empty dictionary used in the tests below is
    // accepted.
    EXPECT_FALSE(DiveDay::fromPlan(nullptr, diveAfter(0)->encodeToDictionary()));
}

// The dive after a removed one keeps its distance from the dive before.
TEST_F(DiveDayTest, removedDivesLeaveTheirSurfaceInterval) {
    EXPECT_TRUE(day.removeDive(1));
    // The selection stays on the same dive, whose index drops from 2 to 1. That dive takes over
    // the removed one's 600 s in place of its own 1200 s.
    EXPECT_EQ(day.selectedIndex(), 1U);
    EXPECT_THAT(intervals(day), ElementsAre(0, 600, 1800));
    EXPECT_TRUE(day.select(2));
    EXPECT_TRUE(day.removeDive(2));
    // With the last dive removed while selected, the selection falls back to the new last one.
    EXPECT_EQ(day.selectedIndex(), 1U);
    EXPECT_TRUE(day.keepOnly(0));
    // The only dive left can't be removed, and the refusal leaves the list as it was.
    EXPECT_FALSE(day.removeDive(0));
    EXPECT_THAT(intervals(day), ElementsAre(0));
}

// A diver may delete the levels of a dive before he selects another one.
TEST_F(DiveDayTest, keepsDivesWithoutLevels) {
    const auto emptied = diveAfter(0);
    emptied->setInstructions(makeObject<BaseArray>());
    auto emptyDay = *DiveDay::fromPlan(makeObject<BaseDictionary>(), emptied->encodeToDictionary());
    emptyDay.addDive();
    emptyDay.addDive();
    EXPECT_TRUE(emptyDay.select(1));
    // Each added dive comes 3600 s after the one before, even when it is modelled on a dive with
    // no levels.
    EXPECT_THAT(intervals(readAgain(emptyDay)), ElementsAre(0, 3600, 3600));
}

// A host may leave out that a dive begins and ends at the surface.
TEST_F(DiveDayTest, losesNoDiveOfFewWords) {
    const auto dive = makeObject<DiveParameters>();
    dive->setInstructions(BaseArray::arrayWithObjects({makeObject<DiveInstruction>(18.0, 1200.0, nullptr)}));
    auto shortDay = *DiveDay::fromPlan(makeObject<BaseDictionary>(), dive->encodeToDictionary());
    shortDay.addDive();
    EXPECT_THAT(intervals(readAgain(shortDay)), ElementsAre(0, 3600));
}

TEST_F(DiveDayTest, addedDivesFollowTheLast) {
    day.addDive();
    // An added dive is selected at once: five dives, so index 4.
    EXPECT_EQ(day.selectedIndex(), 4U);
    // Changes a dive that is not the selected one; the 1800 s of index 3 become 60.
    EXPECT_TRUE(day.setSurfaceInterval(3, 60));
    EXPECT_THAT(intervals(day), ElementsAre(0, 600, 1200, 60, 3600));
    // Index 5 is the first one past the end of the five dives.
    EXPECT_FALSE(day.select(5));
    EXPECT_FALSE(day.keepOnly(5));
    EXPECT_FALSE(day.setSurfaceInterval(5, 60));
}
