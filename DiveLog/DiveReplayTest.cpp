/*
 * Checks replays and fits against dives from recordedDive, whose gradient factors are known, and
 * against small entries and rows built by hand for the edge cases. Most tests read the resulting
 * dictionaries, as a caller would. The comparison of rows is also tested directly, with figures
 * that can be worked out on paper.
 */
#include "DiveLog/DiveReplay.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseNull.h"
#include "DiveLog/RecordedDiveTest.h"

#include <gtest/gtest.h>

namespace {
// A missing figure comes back as NaN, which equals nothing, so EXPECT_EQ on a number also proves
// that the figure is there.
double numberOf(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return BaseDictionary::numberForKey(dictionary, key);
}
PN<BaseDictionary> agreementOf(const PN<BaseDictionary>& replay) {
    return BaseDictionary::dictionaryForKey(replay, "agreement");
}
std::vector<Owned<BaseDictionary>> rowsOf(const PN<BaseDictionary>& replay) {
    return BaseDictionary::dictionariesForKey(replay, "samples");
}
} // namespace

TEST(DiveReplay, behavesLikeTheComputerThatItReplays) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> entry = recordedDive(0.35, 0.75, 30);
    // With the factors the dive was made with, the model must meet its own figures exactly, hence
    // equality without a tolerance.
    const PN<BaseDictionary> same = replayComputerDiveFull(entry, 0.35, 0.75);
    EXPECT_EQ(numberOf(agreementOf(same), "stop_agreement"), 1);
    EXPECT_EQ(numberOf(agreementOf(same), "stop_depth_error"), 0);
    EXPECT_EQ(numberOf(agreementOf(same), "stop_time_error"), 0);
    EXPECT_EQ(numberOf(agreementOf(same), "deco_duration"),
              numberOf(agreementOf(same), "computed_deco_duration"));
    // Without a long deco the perfect agreement above could come from a dive that never needed a
    // stop.
    EXPECT_GT(numberOf(agreementOf(same), "deco_duration"), 600);
    // Other factors have to show in the agreement, or it could not guide a fit.
    EXPECT_LT(numberOf(agreementOf(replayComputerDiveFull(entry, 0.9, 0.9)), "stop_agreement"), 0.95);
}

TEST(DiveReplayThreads, findTheFactorsThatTheComputerHad) {
    BaseAutoreleasePool pool;
    // The second one agrees with 0.4/0.7 in every sixth sample, the third lies far from the first guesses.
    for (const auto& [low, high] : {std::pair{0.35, 0.75}, {0.4, 0.65}, {0.7, 1.0}}) {
        // None of these pairs lies on the first grid, which goes in tens from 20/60 to 60/100, so
        // the climb in steps of 5 has to reach each of them.
        const PN<BaseDictionary> fitted = fitGradientFactors(recordedDive(low, high, 30));
        // Exact comparison works because 35 / 100.0 is the same double as the literal 0.35.
        EXPECT_EQ(numberOf(fitted, "gf_low"), low) << high;
        EXPECT_EQ(numberOf(fitted, "gf_high"), high) << low;
        EXPECT_EQ(rowsOf(fitted).size(), 150u); // of every sample but the first
    }
}

TEST(DiveReplay, hasARowForEveryNthSampleAndTheLast) {
    BaseAutoreleasePool pool;
    const auto samples = makeObject<BaseArray>();
    // The entry holds this very array, so samples added in the loop below show up in the next
    // replay.
    const auto entry = BaseDictionary::dictionaryWithKeysAndValues({{"samples", samples}});
    for (int i = 0; i < 14; ++i) {
        const PN<BaseDictionary> replay = replayComputerDive(entry, 0.3, 0.8, 6);
        // At the start of round i there are i real samples, and two are needed.
        ASSERT_EQ(static_cast<bool>(replay), i >= 2);
        // A text among the samples must be ignored. If it counted, the round with i = 1 would
        // already have two.
        samples->addObject("no sample");
        // A null "ndl" counts as not recorded, which is why the fit at the end finds nothing.
        samples->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"t", 100 + 10 * i}, {"depth", 20}, {"ndl", BaseNull::sharedInstance()}}));
    }
    std::string times;
    for (const auto& row : rowsOf(replayComputerDive(entry, 0.3, 0.8, 6)))
        times += std::to_string(static_cast<int>(numberOf(row, "t"))) + " ";
    // The samples run from 100 s to 230 s. Indices 6 and 12 are 160 s and 220 s, the last is 230
    // s, and index 0 has no elapsed time.
    EXPECT_EQ(times, "160 220 230 ");
    EXPECT_FALSE(fitGradientFactors(entry)); // nothing to compare with
}

TEST(DiveReplay, breathesWhatTheSamplesName) {
    BaseAutoreleasePool pool;
    const auto gas = [](double oxygen, double helium) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", oxygen}, {"helium", helium}});
    };
    // CNS tells which gas it was: after an hour at 20 m.
    const auto cnsWith = [&](const char* mode, std::initializer_list<BaseDictionary::Pair> keys) {
        const auto samples = makeObject<BaseArray>();
        // The first sample only starts the clock, so the last interval is the full hour at depth.
        for (const double time : {0, 10, 3610}) {
            const auto sample = BaseDictionary::dictionaryWithKeysAndValues(keys);
            sample->setObjectsForKeys({{"t", time}, {"depth", 20}});
            samples->addObject(sample);
        }
        const auto entry = BaseDictionary::dictionaryWithKeysAndValues(
            {{"mode", mode},
             {"samples", samples},
             {"cylinders", BaseArray::arrayWithObjects({gas(0, 0), gas(0.5, 0)})},
             {"cns_start", 0.25}});
        // Taking off the 0.25 leaves what the dive added, and would expose a starting value that
        // was not carried over.
        return numberOf(rowsOf(replayComputerDiveFull(entry, 0.3, 0.8)).back(), "computed_cns") - 0.25;
    };
    // 1.9 is cut to 1, the cylinder with 50 % oxygen.
    const double air = cnsWith("OPEN_CIRCUIT", {}), rich = cnsWith("OPEN_CIRCUIT", {{"gas", 1.9}});
    // At 20 m the pressure is about 3 bar, so air gives some 0.63 bar of oxygen and the other gas
    // 1.5 bar. The divisors are the minutes that use up the whole CNS allowance at such pressures.
    EXPECT_NEAR(air, 60 / 720.0, 0.01); // an unknown gas counts as air
    EXPECT_NEAR(rich, 60 / 120.0, 0.05);
    // Neither 2 nor -1 is the index of one of the two cylinders, so the dive stays on the first.
    EXPECT_EQ(cnsWith("OPEN_CIRCUIT", {{"gas", 2}}), air);
    EXPECT_EQ(cnsWith("OPEN_CIRCUIT", {{"gas", -1}}), air);
    const char* loop = "CLOSED_CIRCUIT_REBREATHER";
    EXPECT_NEAR(cnsWith(loop, {{"setpoint", 1.0}}), 60 / 300.0, 0.01);
    // What the computer reckoned with outranks the setpoint, but a 0 does not count as such a
    // value.
    EXPECT_EQ(cnsWith(loop, {{"setpoint", 1.3}, {"ppo2_used", 1.0}}), cnsWith(loop, {{"setpoint", 1.0}}));
    EXPECT_EQ(cnsWith(loop, {{"setpoint", 1.0}, {"ppo2_used", 0}}), cnsWith(loop, {{"setpoint", 1.0}}));
    // Off the loop the setpoint has no effect, and the diver breathes the first cylinder.
    EXPECT_EQ(cnsWith(loop, {{"setpoint", 1.0}, {"open_circuit", true}}), air);
    // The upper bound itself is excluded, so 2.0 acts like no setpoint.
    EXPECT_EQ(cnsWith(loop, {{"setpoint", 2.0}}), cnsWith(loop, {})); // none
    // An unknown mode falls back to open circuit.
    EXPECT_EQ(cnsWith("CCR_BAILOUT", {{"setpoint", 1.0}}), air);
}

TEST(DiveReplay, putsTheDiluentIntoTheLoop) {
    BaseAutoreleasePool pool;
    // A loop fed with nothing but oxygen would load no tissue, and hide all stops.
    const NN<BaseDictionary> entry = recordedDive(0.35, 0.75, 60);
    // The oxygen comes first and has no role, so simply taking cylinder 0 would pick it.
    entry->setObjectsForKeys(
        {{"mode", "CLOSED_CIRCUIT_REBREATHER"},
         {"cylinders",
          BaseArray::arrayWithObjects(
              {BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", 1}}),
               BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", 0.21}, {"role", "diluent"}})})}});
    EXPECT_GT(numberOf(agreementOf(replayComputerDiveFull(entry, 0.35, 0.75)), "computed_deepest_stop"), 0);
    // Computers list all diluents that were ever set, and name the one that feeds the loop.
    const auto cylinders = BaseDictionary::dictionariesForKey(entry, "cylinders");
    // Now both are diluents and no sample names the second, so the first one wins until a sample
    // says otherwise.
    cylinders[0]->setObjectForKey("diluent", "role");
    EXPECT_EQ(diluentCylinderIndex(entry, cylinders), 0u);
    BaseDictionary::dictionariesForKey(entry, "samples")[1]->setObjectForKey(1, "gas");
    EXPECT_EQ(diluentCylinderIndex(entry, cylinders), 1u);
}

TEST(DiveReplay, isNotMisledByAnImpossibleSurfacePressure) {
    BaseAutoreleasePool pool;
    const NN<BaseDictionary> entry = recordedDive(0.35, 0.75, 60);
    const double duration =
        numberOf(agreementOf(replayComputerDiveFull(entry, 0.35, 0.75)), "computed_deco_duration");
    // Zero, a negative value, an atmosphere given in millibars or pascals, and an absurdly large
    // number: each must leave the deco as it was.
    for (const double bar : {0.0, -1.0, 1013.25, 101325.0, 1e300}) {
        entry->setObjectForKey(bar, "atmospheric");
        EXPECT_EQ(numberOf(agreementOf(replayComputerDiveFull(entry, 0.35, 0.75)), "computed_deco_duration"),
                  duration)
            << bar;
    }
}

TEST(DiveReplay, comparesStopsAndTimes) {
    // Stops as depths; the records have a no-stop time where there is none.
    const auto row = [](double time, double recorded, double computed, double noStopTime = NAN) {
        // The computed stop time of 60 s against the recorded 100 s makes an error of 40 s
        // wherever the stops match.
        ReplayRow result = {.time = time, .computedStopDepth = computed, .computedStopTime = 60};
        if (computed == 0)
            result.computedNoStopTime = 300;
        if (recorded > 0)
            result.stopDepth = recorded, result.stopTime = 100;
        else
            result.noStopTime = noStopTime;
        return result;
    };
    const ReplayAgreement agreement = replayStatistics({
        row(0, 0, 0, 400),   // 100 s apart
        row(10, 0, 0, 3600), // too long to be compared
        row(20, 0, 3, 50),   // the computer saw no stop yet
        row(30, 6, 9),       // another stop
        row(40, 6, 6.4),     // the same stop, 40 s apart
        row(50, 3, 0),       // only the computer has a stop
        row(70, 0, 0),       // nothing recorded
    });
    // Of the seven rows only the last has nothing recorded.
    EXPECT_EQ(agreement.comparedRows, 6u);
    // The rows at 0, 10, 30 and 40 s agree on whether a stop is due; those at 20 and 50 s do not.
    EXPECT_NEAR(agreement.stopAgreement, 4 / 6.0, 1e-12);
    // Both sides stop at 30 s and 40 s, with errors of 3 m and 0.4 m. The model is deeper each
    // time, so the bias equals the error.
    EXPECT_NEAR(agreement.stopDepthError, 1.7, 1e-12);
    EXPECT_NEAR(agreement.stopDepthBias, 1.7, 1e-12);
    EXPECT_EQ(agreement.maxStopDepthError, 3);
    EXPECT_EQ(agreement.stopTimeError, 40);
    // Only the first row counts, as 3600 s is not below the limit.
    EXPECT_EQ(agreement.noStopTimeError, 100);
    // Recorded stops hold from 30 s to 70 s, computed ones from 20 s to 50 s.
    EXPECT_EQ(agreement.decoDuration, 40);
    EXPECT_EQ(agreement.computedDecoDuration, 30);
    EXPECT_EQ(agreement.firstStopTime, 30);
    EXPECT_EQ(agreement.computedFirstStopTime, 20);
    EXPECT_EQ(agreement.deepestStop, 6);
    EXPECT_EQ(agreement.computedDeepestStop, 9);
    // The two durations and two deepest stops start at 0 and are kept, as is the number of rows;
    // the rest is NaN and has no key.
    EXPECT_EQ(BaseDictionary::count(replayStatistics({}).toDictionary()), 5u); // without errors

    // From here each step changes a figure of higher rank than the last, so each result must
    // overrule the one before unless the change is within the slack.
    ReplayAgreement better = agreement;
    EXPECT_TRUE(isBetterReplayAgreement(agreement, nullptr));
    // An equal candidate is not better, which keeps the first of several.
    EXPECT_FALSE(isBetterReplayAgreement(better, &agreement));
    better.noStopTimeError = 99;
    EXPECT_TRUE(isBetterReplayAgreement(better, &agreement));
    better.stopDepthError += 0.1;
    EXPECT_FALSE(isBetterReplayAgreement(better, &agreement));
    better.stopAgreement += 1e-10; // the same
    EXPECT_FALSE(isBetterReplayAgreement(better, &agreement));
    better.stopAgreement += 0.01;
    EXPECT_TRUE(isBetterReplayAgreement(better, &agreement));
}
