/*
 * Replays recorded dives through DiveComputerCore and judges them by the rows and the stop time
 * that come out. The dives differ in how often they were sampled, in a damaged time and in the
 * gases they name, and the last test runs several replays at once.
 */
#include "DiveComputers/DiveComputerCore.h"
#include "DiveLog/RecordedDiveTest.h"

#include <gtest/gtest.h>

#include <future>

namespace {
constexpr double low = 0.35, high = 0.75;

double computedStopTime(const NN<BaseDictionary>& entry) {
    const PN<BaseDictionary> replay = DiveComputerCore::replay(entry, low, high);
    return BaseDictionary::numberForKey(BaseDictionary::dictionaryForKey(replay, "agreement"),
                                        "computed_deco_duration");
}
// The entry's own array, so a sample changed through it changes what is replayed.
PN<BaseArray> samplesOf(const NN<BaseDictionary>& entry) {
    return BaseDictionary::arrayForKey(entry, "samples");
}
} // namespace

TEST(DiveComputerReplay, followsRecordsOfAnyRhythm) {
    BaseAutoreleasePool pool;
    const auto rowCount = [](const NN<BaseDictionary>& entry) {
        return BaseArray::count(
            BaseDictionary::arrayForKey(DiveComputerCore::replay(entry, low, high), "samples"));
    };
    EXPECT_GT(rowCount(recordedDive(low, high, 0.125, 1)), 300u); // more often than the computer is fed
    // A clock that loses its time for a moment must not be followed: the way back from there takes years.
    const NN<BaseDictionary> entry = recordedDive(low, high, 10, 60);
    // About 32 years back. The feeder ignores a sample older than the last, and goes on from the
    // one before it.
    asBaseDictionary(BaseArray::objectAtIndex(samplesOf(entry), 100)).nonNull()->setObjectForKey(-1e9, "t");
    EXPECT_GT(rowCount(entry), 300u);
}

TEST(DiveComputerReplay, breathesAGasThatIsNamedOnce) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> entry = recordedDive(low, high, 10, 60);
    const double onAir = computedStopTime(entry);
    entry->setObjectForKey(
        BaseArray::arrayWithObjects({BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", 0.21}}),
                                     BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", 0.32}})}),
        "cylinders");
    // In the second sample the diver is at 3 m, and the dive has not begun yet.
    asBaseDictionary(BaseArray::objectAtIndex(samplesOf(entry), 1)).nonNull()->setObjectForKey(1, "gas");
    // The replay must remember cylinder 1 until the dive begins. If it forgot it, he would stay on
    // air and the stops would not get shorter.
    EXPECT_LT(computedStopTime(entry), onAir - 300);
}

TEST(DiveComputerReplayThreads, replaysDoNotDisturbEachOther) {
    const auto stopTime = [] {
        BaseAutoreleasePool pool;
        return computedStopTime(recordedDive(low, high, 10, 60));
    };
    const double alone = stopTime();
    // Without stops the comparison below would prove little.
    EXPECT_GT(alone, 0);
    std::future<double> together[3];
    // All are started before the first result is awaited, so that they can overlap.
    for (auto& replay : together)
        replay = std::async(std::launch::async, stopTime);
    for (auto& replay : together)
        EXPECT_EQ(replay.get(), alone);
}
