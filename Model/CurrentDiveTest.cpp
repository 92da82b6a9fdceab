/*
 * Runs invented dives through CurrentDive and checks the tissues, stops and times that come out,
 * also after a dive was stored and read back. A Diver builds the parameter objects, shares them
 * with the dive and turns depths into pressures. Its goTo and stay continue from the dive's latest
 * depth and time, so calls form one profile in the order they are written. Many expectations are
 * bounds or comparisons between two divers.
 */
#include "Model/CurrentDive.h"

#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

namespace {
constexpr double minute = 60, roomTemperature = 293.15;

struct Equipment {
    const char* gas = "Air"; // the diluent on the loop
    DiveMode mode = DiveMode::OpenCircuit;
    double setPoint = 1.3;
    double low = 0.4, high = 0.85;
};

// A diver in salt water at sea level.
class Diver {
public:
    // The gradient factors go in before the dive is made, since its ceiling keeps those it began
    // with. The gas is set before the first sample, as CurrentDive demands, and is the only one
    // available for the way up.
    explicit Diver(const Equipment& equipment = {}, double start = 1000,
                   const PN<LoggedDive>& previous = nullptr) {
        computation_->setGradientFactors(equipment.low, equipment.high);
        parameters_->setDiveMode(equipment.mode);
        dive_ = makeObject<CurrentDive>(start, previous, computation_, parameters_);
        dive_->setSetpoint(equipment.setPoint);
        const NN<GasBlend> gas = GasBlend::fromName(BaseString::stringWithBytes(equipment.gas)).nonNull();
        const auto gases = makeObject<GasBlends>();
        gases->addObject(gas);
        dive_->setAvailableGases(gases);
        dive_->setCurrentGas(gas);
    }
    // The pressure comes from the water in the dive's own parameters, so that depth and pressure
    // agree. Stops::Compute renews the stops and times with the reading, which the checks rely on.
    void sample(double depth, double time) {
        dive_->addSample(depth, pressureAt(depth), time, roomTemperature, CurrentDive::Stops::Compute);
    }
    // With a reading every `step` seconds.
    void goTo(double depth, double minutes, double step = 10) {
        // Both are taken before the loop because each sample moves them. With 1.5 min and 10 s
        // there are nine readings, the last at the target depth; a duration that is no multiple of
        // step ends at the last multiple before it.
        const double from = dive_->getDepth(), start = dive_->getLastSampleTime();
        for (double time = step; time <= minutes * minute; time += step)
            sample(from + (depth - from) * time / (minutes * minute), start + time);
    }
    void stay(double minutes) { goTo(dive_->getDepth(), minutes); }
    double pressureAt(double depth) const { return absolutePressureAtDepth(depth, parameters_->getWater()); }
    double now() const { return dive_->getLastSampleTime(); }
    // The dot moves the diver and the arrow asks the dive. Behind a Diver* the arrow is the
    // ordinary one and reaches sample and goTo.
    CurrentDive* operator->() const { return dive_.get(); }
    const CurrentDive& operator*() const { return *dive_; }

private:
    const Owned<ComputationParameters> computation_ = makeObject<ComputationParameters>();
    const Owned<DiveParameters> parameters_ = makeObject<DiveParameters>();
    Owned<CurrentDive> dive_;
};

double highestLoading(const LoggedDive& dive) {
    double highest = 0;
    for (const auto& tissue : Tissues::items(dive.getTissues()))
        highest = std::max(highest, tissue->getN2Loading() + tissue->getHeLoading());
    return highest;
}
} // namespace

TEST(CurrentDive, aRestedDiverHoldsTheGasOfTheDensestAirThatHeMayHaveBreathed) {
    BaseAutoreleasePool pool;
    constexpr double longAgo = 1e9, waterVapor = 4930;
    // A pressure below the standard one must give the same tissues as the standard one: 70000 Pa
    // counts as 101325, less 4930 for water vapour, which is 96395. At 105000 Pa the local
    // pressure counts, which leaves 100070.
    for (const double pressure : {70000.0, standardAtmosphere, 105000.0}) {
        const auto parameters = makeObject<DiveParameters>();
        parameters->setPressureAtSeaLevel(pressure);
        const auto dive = makeObject<CurrentDive>(longAgo, makeObject<LoggedDive>(),
                                                  makeObject<ComputationParameters>(), parameters);
        const double air = std::max(pressure, standardAtmosphere) - waterVapor;
        EXPECT_NEAR(highestLoading(*dive), air * airNitrogenFraction, 1) << pressure;
    }
}

TEST(CurrentDive, theLoopIsDivedUpOnTheLoop) {
    BaseAutoreleasePool pool;
    // Only the mode differs between the two dives. Both set the setpoint, but it counts on the
    // loop alone, so in Bailout the 15 % oxygen of the trimix has to do for the whole way up.
    const auto minutesUp = [](DiveMode mode) {
        Diver diver({.gas = "Trimix 15/50", .mode = mode});
        diver.goTo(55, 2.75);
        diver.stay(17.25);
        return diver->getTimeToSurface() / minute;
    };
    EXPECT_NEAR(minutesUp(DiveMode::ClosedCircuitRebreather), 33, 4);
    EXPECT_GT(minutesUp(DiveMode::Bailout), 90); // on the diluent alone
}

TEST(CurrentDive, aWayOnTheLoopLoadsAsItsPiecesDo) {
    BaseAutoreleasePool pool;
    const Equipment loop = {.mode = DiveMode::ClosedCircuitRebreather, .setPoint = 1.2};
    Diver often(loop), rarely(loop); // the depth where the loop holds nothing but oxygen is 2 m
    // Above 2 m the loop cannot hold 1.2 atm, so the inert gas would not rise in one straight line
    // from the surface. From 2 m on it does, and a single reading can stand for the way.
    for (Diver* diver : {&often, &rarely})
        diver->sample(2, 1010);
    often.goTo(50, 15, 5);
    rarely.goTo(50, 15, 15 * minute);
    EXPECT_NEAR(highestLoading(*rarely), highestLoading(*often), 0.02 * highestLoading(*often));
    EXPECT_GT(rarely->getCurrentStop().depth, 0);
}

TEST(CurrentDive, theFirstStopEndsByTheLineThatIsAnchoredThere) {
    BaseAutoreleasePool pool;
    Diver diver;
    diver.goTo(20, 1);
    diver.stay(39);
    EXPECT_EQ(diver->getCurrentStop().depth, 6); // sought at the low factor
    diver.goTo(6, 1.5);
    // On the line from 0.4 at 6 m to 0.85 at the surface, 3 m gets 0.625. That allows more than
    // the low factor did, so the stop at 6 m is over on arrival.
    EXPECT_EQ(diver->getCurrentStop().depth, 3);
    EXPECT_NEAR(diver->getCurrentStop().time, 162, 10);
    // He waits there in the swell, which brings no stop back.
    const double end = diver.now() + 4 * minute;
    for (double swell = 0.5; diver.now() < end; swell = -swell) {
        diver.sample(6 + swell, diver.now() + 10);
        EXPECT_LE(diver->getCurrentStop().depth, 3);
    }
    EXPECT_EQ(diver->getCurrentStop().depth, 0);
    // Two minutes towards each depth load too little for a new stop, though he goes below the
    // first one again.
    for (const double depth : {9.0, 12.0, 8.0}) { // along the reef
        diver.goTo(depth, 2);
        EXPECT_EQ(diver->getCurrentStop().depth, 0) << depth;
    }
    diver.goTo(25, 2); // another dive
    diver.stay(15);
    EXPECT_GE(diver->getCurrentStop().depth, 6);
}

// Also where a ceiling a little below a stop counts as that stop.
TEST(CurrentDive, noDeeperStopComesOnTheWayUp) {
    BaseAutoreleasePool pool;
    // Forty bottom times, a quarter of a minute apart, put the ceiling at many places between two
    // stops.
    for (double minutes = 75; minutes < 85; minutes += 0.25) {
        Diver diver;
        diver.goTo(18, 1);
        diver.sample(18, diver.now() + minutes * minute);
        // stop holds the answer after the reading before and begins with the bottom depth. Eight
        // steps of 1.5 m lead from 18 to 6 m.
        for (double stop = 18; diver->getDepth() > 6; stop = diver->getCurrentStop().depth) {
            diver.sample(diver->getDepth() - 1.5, diver.now() + 10);
            EXPECT_LE(diver->getCurrentStop().depth, stop)
                << minutes << " min, " << diver->getDepth() << " m";
        }
    }
}

TEST(CurrentDive, aDiverWithoutReadingsCountsAsHavingStayedDeep) {
    BaseAutoreleasePool pool;
    const auto timeUp = [](double first, double last, bool isBridged) {
        Diver diver;
        diver.goTo(first, 2);
        diver.stay(3);
        if (isBridged)
            diver->bridgeGap(last, diver.pressureAt(last), diver.now() + 25 * minute);
        // Both branches mean 2800 s: 1300 + 1500 while the latest reading is still the one after
        // five minutes, 1000 + 1800 if bridgeGap has moved it on. So the dives are compared at the
        // same time.
        diver.sample(last, diver.now() < 1000 + 6 * minute ? diver.now() + 25 * minute : 1000 + 30 * minute);
        return diver->getTimeToSurface() / minute;
    };
    EXPECT_LT(timeUp(35, 9, false), 10);
    EXPECT_GT(timeUp(35, 9, true), 25);
    EXPECT_GT(timeUp(9, 35, true), timeUp(9, 35, false) + 10);
}

TEST(CurrentDive, aGapThatEndsAtTheSurfaceCountsAsADive) {
    BaseAutoreleasePool pool;
    // After 15 min at 35 m without another reading until the diver was on land; then 25 min at 30 m.
    const auto nextTimeUp = [](double gapMinutes) {
        Diver first;
        first.goTo(35, 2);
        first.stay(13);
        const double end = first.now() + gapMinutes * minute;
        first->bridgeGap(0, first.pressureAt(0), end);
        first.sample(0, end);
        Diver next({}, end + 60 * minute, borrow(&*first));
        next.goTo(30, 2);
        next.stay(23);
        return next->getTimeToSurface() / minute;
    };
    // Up to 20 minutes of the gap count as more time at 35 m, and the next dive begins with that
    // gas. The same limit in a gap of 240 minutes leaves hours at the surface to lose it.
    EXPECT_GT(nextTimeUp(30), 32);
    EXPECT_LT(nextTimeUp(4 * 60), 20); // a computer that slept on land
}

TEST(CurrentDive, beginsWhereTheDiveBeforeEnded) {
    BaseAutoreleasePool pool;
    Diver first;
    first.goTo(40, 2);
    first.stay(20);
    first.goTo(0, 4);
    const double end = first->getEnd(), cns = first->getCNSEnd();
    ASSERT_GT(cns, 0.05);

    const Diver later({}, end + 90 * minute, borrow(&*first));
    EXPECT_NEAR(later->getCNSStart(), cns / 2, 1e-12); // it halves in 90 min
    EXPECT_LT(highestLoading(*later), highestLoading(*first));
    EXPECT_GT(highestLoading(*later), highestLoading(*Diver()));

    // A clock that was set back does not load the tissues.
    for (const double interval : {0.0, -minute, -86400.0}) {
        // With a start no later than the end there is no rest to compute, so the tissues must
        // match to the last digit.
        const Diver diver({}, end + interval, borrow(&*first));
        EXPECT_EQ(diver->tissuesText()->text(), first->tissuesText()->text()) << interval;
        EXPECT_EQ(diver->getCNSStart(), cns);
    }
}

TEST(CurrentDive, survivesReadingsThatCannotBe) {
    BaseAutoreleasePool pool;
    Diver diver;
    diver.goTo(20, 1);
    const double now = diver.now();
    const std::string tissues(diver->tissuesText()->text());
    // NaN compares false with everything, so it needs a check that refuses what is not later,
    // rather than one that looks for earlier times.
    for (const double time : {now, now - 100, double(NAN)})
        diver.sample(30, time);
    diver.sample(NAN, now + 10);
    EXPECT_EQ(diver->tissuesText()->text(), tissues);
    EXPECT_EQ(diver->getDepth(), 20);
    for (const double depth : {350.0, 1e5, 1e9, double(INFINITY)}) {
        diver->bridgeGap(depth, diver.pressureAt(depth), diver.now() + 3600);
        EXPECT_LE(diver->getMaxDepth(), 300);
        diver.sample(depth, diver.now() + 10);
        EXPECT_EQ(diver->getDepth(), 300);
    }
    EXPECT_GT(diver->getTimeToSurface(), 30 * minute);
    EXPECT_TRUE(std::isfinite(diver->getTimeToSurface()));
}

TEST(CurrentDive, goesOnAfterItWasStored) {
    BaseAutoreleasePool pool;
    const auto readings = [](const Diver& diver) {
        return std::vector{diver->getTimeToSurface(),    diver->getCurrentStop().depth,
                           diver->getCurrentStop().time, diver->getCeiling(),
                           diver->getSurfaceGF(),        diver->getPPO2()};
    };
    const struct {
        double bottom, minutes, first, then;
    } dives[] = {
        {45, 20, 23, 23}, // below the first stop
        {45, 20, 15, 15}, // above it
        {18, 35, 6, 10},  // below it again
    };
    for (const auto& [bottom, minutes, first, then] : dives) {
        Diver diver({.low = 0.3, .high = 0.8});
        diver.goTo(bottom, 2);
        diver.stay(minutes);
        diver.goTo(first, 3);
        diver.goTo(then, 1);
        Diver restored({.low = 0.3, .high = 0.8});
        ASSERT_TRUE(restored->decodeFromDictionary(parsed(json(diver->encodeToDictionary()))));
        restored->refresh();
        // The second pass compares after five more minutes, when a lost first stop would show in
        // the gradient factors and so in the times.
        for (int i = 0; i < 2; ++i) { // at once, and on the way up
            const auto expected = readings(diver), actual = readings(restored);
            for (size_t value = 0; value < expected.size(); ++value)
                EXPECT_NEAR(actual[value], expected[value], 1e-3) << then << " m, " << value;
            for (Diver* each : {&diver, &restored})
                each->goTo(9, 5);
        }
    }
}

TEST(LoggedDive, readsItselfAndNothingDamaged) {
    BaseAutoreleasePool pool;
    Diver diver({.mode = DiveMode::ClosedCircuitRebreather});
    diver.goTo(30, 10);
    const NN<BaseDictionary> dictionary = parsed(json(diver->encodeToDictionary()));
    EXPECT_EQ(BaseDictionary::stringForKey(dictionary, "mode")->text(), "CLOSED_CIRCUIT_REBREATHER");
    const auto loaded = makeObject<LoggedDive>();
    ASSERT_TRUE(loaded->decodeFromDictionary(dictionary));
    EXPECT_EQ(loaded->getDiveMode(), DiveMode::ClosedCircuitRebreather);
    EXPECT_EQ(loaded->getMaxDepth(), 30);
    EXPECT_EQ(loaded->getDuration(), 10 * minute);
    // The start itself is no sample: 600 s in steps of 10 give 60.
    EXPECT_EQ(BaseArray::count(loaded->getSamples()), 60u);
    EXPECT_EQ(loaded->tissuesText()->text(), diver->tissuesText()->text());

    // As a logbook gives it back, and with units.
    dictionary->setObjectsForKeys({{"mode", "2"}, {"water", 2}, {"max_depth", "100 ft"}});
    ASSERT_TRUE(makeObject<LoggedDive>()->decodeFromDictionary(dictionary));
    ASSERT_TRUE(loaded->decodeFromDictionary(dictionary));
    EXPECT_EQ(loaded->getDiveMode(), DiveMode::Bailout);
    EXPECT_EQ(loaded->getWaterType(), WaterType::Fresh);
    EXPECT_NEAR(loaded->getMaxDepth(), 30.48, 1e-9);

    std::string tissues(loaded->tissuesText()->text());
    // This has to be cut first, because the replace below changes tissues itself.
    const std::string fewer = tissues.substr(0, tissues.rfind(';'));
    const std::string overloaded = tissues.replace(tissues.find('|'), 1, "|1e9");
    // The values are JSON text, so the tissues bring their own quotes while null stands bare. Of
    // the samples, the first lies before the start at 1000 s, the second has no gas and the third
    // is no dictionary.
    const std::pair<const char*, std::string> damages[] = {
        {"start", "0"},
        {"tissues_at_end", "null"},
        {"tissues_at_end", '"' + fewer + '"'},
        {"tissues_at_end", '"' + overloaded + '"'},
        {"samples", R"([{"gas": "AIR", "timestamp": 0}])"},
        {"samples", R"([{"timestamp": 1000}])"},
        {"samples", R"(["text"])"},
    };
    for (const auto& [key, value] : damages) {
        // Each damage goes into its own copy of a dictionary that has just been decoded, so a
        // refusal comes from that one value.
        const Owned<BaseDictionary> damaged = copyOf(*dictionary);
        damaged->setObjectForKey(parsedValue(value), BaseString::stringWithBytes(key));
        EXPECT_FALSE(makeObject<LoggedDive>()->decodeFromDictionary(damaged)) << key << value;
    }
}

TEST(LoggedDive, aNewOneIsThatOfARestedDiver) {
    BaseAutoreleasePool pool;
    EXPECT_EQ(makeObject<LoggedDive>()->tissuesText()->text(), Diver()->tissuesText()->text());
}
