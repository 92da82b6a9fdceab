/*
 * Checks what computedValues() works out for a dive, with numbers that can be followed by hand.
 * The tests write the inside of a JSON object, without its braces, and dive() makes an entry of
 * it; two of them then put objects into its dictionary that are easier to calculate than to write.
 * The result is read either as single numbers through value(), where a missing key shows as NaN,
 * or as the whole JSON text, where one key too many fails as well. The last test also hands over
 * the dive before.
 */
#include "DiveLog/LogEntryTest.h"

#include <gmock/gmock.h>

namespace {
// NaN stands for a missing key, so a test can tell "not computed" from a computed 0.
double value(const PN<BaseDictionary>& values, KeyRef key) {
    return BaseDictionary::numberForKey(values, key);
}
} // namespace

TEST(LogEntryValuesTest, equalACalculationByHand) {
    BaseAutoreleasePool pool;
    // 20 minutes at 20 m and 10 at 10 m in water of 1.02 kg/l, on gases that give a ppO2 of 1.4 and 1.6 atm.
    // Of these 154 and 45 minutes are the limit for the brain; lungs take ((ppO2 - 0.5) / 0.5)^(5/6) a
    // minute.
    const double atmospheres20 = 1 + 20 * 1.02 * 9810 / 101325, atmospheres10 = 1 + 10 * 1.02 * 9810 / 101325;
    // Two samples share t = 1200, so depth and gas change in no time and no slope blurs the sums:
    // 1200 s at 20 m, then 600 s at 10 m. The stop begins with the second of them and lasts to
    // 1800, which makes deco_duration 600.
    const Owned<LogEntry> entry = dive(R"(
        "duration": 1800, "cns_start": 0.1,
        "samples": [{"t": 0, "depth": 20, "gas": 0, "ndl": 900}, {"t": 1200, "depth": 20, "gas": 0, "ndl": 60},
                    {"t": 1200, "depth": 10, "gas": 1, "deco_depth": 6}, {"t": 1800, "depth": 10}],
        "cylinders": [{"volume": 12, "begin_pressure": 200, "end_pressure": 100},
                      {"volume": 7, "begin_pressure": 180, "end_pressure": 130}])");
    // The fractions are set after parsing because they are quotients: 1.4 / 2.975 is about 0.47
    // for the first gas, 1.6 / 1.988 about 0.81 for the second. They change the entry's own
    // cylinders, so this has to come before computedValues().
    const auto cylinders = BaseDictionary::dictionariesForKey(entry->dictionary(), "cylinders");
    cylinders[0]->setObjectForKey(1.4 / atmospheres20, "oxygen");
    cylinders[1]->setObjectForKey(1.6 / atmospheres10, "oxygen");

    const NN<BaseDictionary> values = entry->computedValues();
    // The mean is weighted by time: (24000 + 6000) / 1800 = 16.67 m, or about 2.65 atm. The dive's
    // "sac" divides by this mean pressure: 1550 l in 30 minutes are 51.7 l/min, and 19.5 at the
    // surface.
    const double meanDepth = (20. * 1200 + 10 * 600) / 1800;
    const double meanAtmospheres = 1 + meanDepth * 1.02 * 9810 / 101325;
    const struct {
        KeyRef key;
        double expected;
    } cases[] = {
        {"average_depth", meanDepth},
        {"max_ppo2", 1.6},
        {"deco_duration", 600},
        {"deepest_stop", 6},
        {"min_ndl", NAN}, // the dive had stops
        {"sac", (12 * 100 + 7 * 50) / 30. / meanAtmospheres},
        {"cns_end", 0.1 + 20 / 154. + 10 / 45.},
        {"otu", 20 * std::pow(0.9 / 0.5, 5 / 6.) + 10 * std::pow(1.1 / 0.5, 5 / 6.)},
        {"cns_start", NAN}, // recorded, hence not computed
        {"surface_interval", NAN},
    };
    // An ordinary comparison fails for NaN even against NaN; this matcher accepts the pair, so the
    // same loop also covers the keys that have to be absent.
    for (const auto& [key, expected] : cases)
        EXPECT_THAT(value(values, key), testing::NanSensitiveDoubleNear(expected, 1e-6))
            << BaseString::stringWithFormat("%S", borrow(key.object()))->bytes();
    EXPECT_EQ(json(BaseDictionary::objectForKey(values, "gas_switches")),
              R"([{"depth":10,"gas":1,"t":1200}])");
    const auto uses = BaseDictionary::dictionariesForKey(values, "cylinders");
    // An assertion that ends the test, since the lines below index both elements.
    ASSERT_EQ(uses.size(), 2u);
    // A cylinder counts with the time and the pressure at which its own gas was breathed, not with
    // those of the whole dive: 1200 l in 20 minutes at 2.975 atm give about 20.2 l/min, 350 l in
    // 10 minutes at 1.988 atm about 17.6.
    EXPECT_DOUBLE_EQ(value(uses[0], "sac"), 1200 / 20. / atmospheres20);
    EXPECT_DOUBLE_EQ(value(uses[1], "used"), 350);
    EXPECT_DOUBLE_EQ(value(uses[1], "sac"), 350 / 10. / atmospheres10);
}

TEST(LogEntryValuesTest, comeFromWhatIsKnown) {
    BaseAutoreleasePool pool;
    // The typed cases use 10 l * 100 bar = 1000 l in 10 minutes, so 100 l/min at 1 atm. A cylinder
    // that ends fuller than it began yields an empty dictionary but keeps its place in the list. A
    // rebreather gets "used" without "sac". At 800 hPa the rate grows by 1013.25 / 800, to
    // 126.65625. In the last case "min_ndl" is there because its deco_depth of 0 is no stop.
    const struct {
        const char *keys, *values;
    } cases[] = {
        {"", R"({"cylinders":[]})"},
        // What the diver typed.
        {R"("duration": 600, "average_depth": 0, "cylinders": [{"volume": 10, "begin_pressure": 200,
            "end_pressure": 100}, {"volume": 10, "begin_pressure": 100, "end_pressure": 200}])",
         R"({"average_depth":0,"cylinders":[{"sac":100,"used":1000},{}],"sac":100})"},
        {R"("duration": 600, "average_depth": 10, "mode": "CLOSED_CIRCUIT_REBREATHER", "cylinders": [{"volume":
            10, "begin_pressure": 200, "end_pressure": 100}])",
         R"({"average_depth":10,"cylinders":[{"used":1000}]})"},
        // In a lake at 1949 m the air has 800 hPa.
        {R"("duration": 600, "average_depth": 0, "altitude": 1949, "cylinders": [{"volume": 10,
            "begin_pressure": 200, "end_pressure": 100}])",
         R"({"average_depth":0,"cylinders":[{"sac":126.65625,"used":1000}],"sac":126.65625})"},
        // The first gas is no switch, nor is one that stays. No number leads outside the cylinders.
        {R"("samples": [{"gas": 2}, {"gas": 2, "deco_depth": 0, "ndl": 60}, {"gas": 1e300}, {"gas": -1}])",
         R"({"cylinders":[],"deco_duration":0,"gas_switches":[{"depth":0,"gas":1e+300,"t":0},)"
         R"({"depth":0,"gas":-1,"t":0}],"min_ndl":60})"},
    };
    for (const auto& [keys, values] : cases)
        EXPECT_EQ(json(dive(keys)->computedValues()), values) << keys;
}

// Computers record some minutes more. Without a duration nobody knows where the dive ends.
TEST(LogEntryValuesTest, leaveOutTheSurfaceAfterTheDive) {
    BaseAutoreleasePool pool;
    // The given keys come before "samples" in the same object, so a text that isn't empty has to
    // end with a comma.
    const auto averageDepth = [](const std::string& keys) {
        return value(dive(keys + R"("samples": [{"t": 0, "depth": 20}, {"t": 100, "depth": 20},
            {"t": 110, "depth": 0.9}, {"t": 200, "depth": 0}, {"t": 300, "depth": 20}])")
                         ->computedValues(),
                     "average_depth");
    };
    // From 100 to 110 s the mean depth is 10.45 m, of which the duration lets 4 s count. The time
    // from there to 200 s is left out of the sum and of the divisor, while the last 100 s count
    // with a mean of 10 m: 3041.8 / 204, about 14.9 m.
    EXPECT_DOUBLE_EQ(averageDepth(R"("duration": 104, )"),
                     (100 * 20 + 4 * 10.45 + 100 * 10) / 204); // the diver went down again
    // Here the shallow 90 s lie within the duration and count with 0.45 m: 3145 / 300, about 10.5
    // m. Without a duration the result is the same, as nothing is left out.
    EXPECT_DOUBLE_EQ(averageDepth(R"("duration": 200, )"),
                     (100 * 20 + 10 * 10.45 + 90 * 0.45 + 100 * 10) / 300);
    EXPECT_DOUBLE_EQ(averageDepth(""), averageDepth(R"("duration": 200, )"));
}

TEST(LogEntryValuesTest, takeTheOxygenOfARebreatherFromItsSensorsOrSetpoint) {
    BaseAutoreleasePool pool;
    // The argument continues the first sample and so begins with a comma. The second sample has
    // none of these keys, and the expected 1 below shows that it doesn't bring back the 1.1 of
    // "setpoint_high".
    const auto highestPPO2 = [](const char* firstSample) {
        const std::string keys =
            R"("mode": "CLOSED_CIRCUIT_REBREATHER", "setpoint_high": 1.1, "samples": [{"depth":
            20)" +
            std::string(firstSample) + R"(}, {"t": 60, "depth": 20}])";
        return value(dive(keys)->computedValues(), "max_ppo2");
    };
    EXPECT_DOUBLE_EQ(highestPPO2(""), 1.1);
    EXPECT_DOUBLE_EQ(highestPPO2(R"(, "setpoint": 1.3)"), 1.3);
    // Sensors go before the setpoint, and what isn't a number is skipped: (0.9 + 1.1) / 2 = 1.
    EXPECT_DOUBLE_EQ(highestPPO2(R"(, "setpoint": 1.3, "ppo2": [0.9, "?", 1.1])"), 1);
    // "ppo2_used" goes before the mean of the cells, which would be 0.87 with the dead one. A 0 in
    // its place, as in the next case, counts as no value.
    EXPECT_DOUBLE_EQ(highestPPO2(R"(, "ppo2": [1.3, 1.3, 0], "ppo2_used": 1.3)"), 1.3); // a dead cell
    EXPECT_DOUBLE_EQ(highestPPO2(R"(, "ppo2": [1.3], "ppo2_used": 0)"), 1.3);
    // No cylinder is given, so the gas is air: 0.21 * 2.975, about 0.62 atm.
    const double air = 0.21 * (1 + 20 * 1.02 * 9810 / 101325);
    EXPECT_DOUBLE_EQ(highestPPO2(R"(, "setpoint": 0.2)"), air);
    EXPECT_DOUBLE_EQ(highestPPO2(R"(, "open_circuit": true)"), air); // a bailout
}

TEST(LogEntryValuesTest, findTheFastestAscentOfAMinute) {
    BaseAutoreleasePool pool;
    // 19 samples, one every 10 s, lie on a straight line between the two depths.
    const auto rate = [](double firstDepth, double lastDepth) {
        const auto samples = makeObject<BaseArray>();
        for (int t = 0; t <= 180; t += 10)
            samples->addObject(BaseDictionary::dictionaryWithKeysAndValues(
                {{"t", t}, {"depth", std::lerp(firstDepth, lastDepth, t / 180.)}}));
        const Owned<LogEntry> entry = dive("");
        entry->dictionary()->setObjectForKey(samples, "samples");
        return value(entry->computedValues(), "max_ascent_rate");
    };
    // 30 m in 180 s are 1/6 m/s, hence 10 m within any minute. The tolerance is for the rounding
    // of the interpolated depths. A dive that just descends has no rate, rather than 0 or a
    // negative one.
    EXPECT_NEAR(rate(30, 0), 1 / 6., 1e-12);
    EXPECT_TRUE(std::isnan(rate(0, 30)));
}

TEST(LogEntryValuesTest, goOnFromTheDiveBefore) {
    BaseAutoreleasePool pool;
    // An interval of 5400 s before a start at 7000 means that this dive ends at 1600. Those 90
    // minutes halve its 0.4 to 0.2; a start at 1599 is one second too early for either value.
    const Owned<LogEntry> previous = dive(R"("duration": 600, "cns_end": 0.4)");
    const auto valuesOf = [&](const char* keys) { return json(dive(keys)->computedValues(previous)); };
    // The load of the brain halves in 90 minutes.
    EXPECT_EQ(valuesOf(R"("start": 7000)"), R"({"cns_start":0.2,"cylinders":[],"surface_interval":5400})");
    EXPECT_EQ(valuesOf(R"("start": 7000, "cns_start": 0.3)"), R"({"cylinders":[],"surface_interval":5400})");
    EXPECT_EQ(valuesOf(R"("start": 1599)"), R"({"cylinders":[]})"); // the other one wasn't over
}
