/*
 * Plays the host of a live dive computer: it sends dated depths, controls, setups and restarts,
 * and checks the screen, the alarms and the finished record. Simulated dives go through Host,
 * which keeps the true time and depth, so that a dive reads as a row of goTo calls. Many tests run
 * the same dive twice, once undisturbed and once with readings lost, late, repeated or false, and
 * demand that the disturbed diver reads about the same time to the surface, or at least no shorter
 * one. The bounds leave room for what the computer has to assume.
 */
#include "DiveComputers/DiveComputerCore.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"

#include <gtest/gtest.h>

namespace {
// The computer marks unset times with 0, so the dives are dated far from it.
constexpr double start = 1e9, minute = 60;

double numberOf(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return BaseDictionary::numberForKey(dictionary, key);
}

// A host that feeds a computer, with times from the first reading.
class Host {
public:
    // Air, and a sensor that ends at the default of 40 m; deeper dives need a setup with
    // sensor_max_depth.
    explicit Host(const char* setup = R"({"gases": [{"oxygen": 0.21}]})") { core_->setup(parsed(setup)); }

    void sample(double time, double depth, double celsius = NAN) {
        // clockChange moves only the date that the computer sees; time_ goes on as the true time.
        // An omitted temperature stays NaN through the addition and so counts as unknown.
        core_->registerSample(start + clockChange + time, depth, celsius + 273.15);
        time_ = time;
        depth_ = depth;
        readings_.emplace_back(time, depth);
    }
    // Readings of before.
    void sampleAgain(double from, double until) {
        // Leaves time_ and depth_ alone, so the next sample goes on where the diver is. With until
        // before from nothing is sent, which some tests use for their undisturbed run.
        for (const auto& [time, depth] : readings_)
            if (time >= from && time <= until)
                core_->registerSample(start + clockChange + time, depth, NAN);
    }
    void goTo(double depth, double seconds, double step = 10) {
        const double from = depth_, begin = time_;
        // Moves in a straight line and sends a reading at the end of each step: from 0 m, goTo(38,
        // 120) sends 12, the last at 38 m. The same depth again makes a stay. With 0 seconds
        // nothing is sent, and a duration that is no multiple of the step ends short of the depth.
        for (double elapsed = step; elapsed <= seconds; elapsed += step)
            sample(begin + elapsed, from + (depth - from) * elapsed / seconds);
    }
    // Ends the process, and goes on in another.
    void restart() {
        // The state passes through JSON text, as with a host that writes it to a file, so a value
        // that text can't carry would show.
        const std::string state = json(core_->saveState());
        core_ = makeObject<DiveComputerCore>();
        EXPECT_TRUE(core_->restoreState(parsed(state)));
    }
    NN<BaseDictionary> screen() const { return core_->screenState(); }
    double read(KeyRef key) const { return numberOf(screen(), key); }
    std::string
    alarms() const { // "cns ceiling! (ppo2_low)": acknowledged ones have no mark, past ones brackets
        // The level follows the name: a past alarm that nobody has acknowledged reads
        // (sensor_limit:danger!).
        std::string text;
        for (const auto& alarm : BaseDictionary::dictionariesForKey(screen(), "alarms")) {
            const bool isActive = BaseDictionary::boolForKey(alarm, "active");
            const bool isAcknowledged = BaseDictionary::boolForKey(alarm, "acknowledged");
            text += (text.empty() ? "" : " ") + std::string(isActive ? "" : "(") +
                    std::string(BaseDictionary::stringForKey(alarm, "id")->text()) + ":" +
                    std::string(BaseDictionary::stringForKey(alarm, "level")->text()) +
                    (isAcknowledged ? "" : "!") + (isActive ? "" : ")");
        }
        return text;
    }
    double time() const { return time_; }
    double depth() const { return depth_; }
    double clockChange = 0; // of the clock that dates the readings
    DiveComputerCore* operator->() const { return core_.get(); }
    DiveComputerCore& operator*() const { return *core_; }

private:
    Owned<DiveComputerCore> core_ = makeObject<DiveComputerCore>();
    double time_ = 0, depth_ = 0;
    std::vector<std::pair<double, double>> readings_; // each a time and a depth
};

// Dives with it go to 55 m, hence a sensor range above the default of 40 m. Gas 0 is the same mix
// as the diluent.
const char* const rebreather = R"({"mode": "ccr", "diluent": {"oxygen": 0.18, "helium": 0.45},
    "gases": [{"oxygen": 0.18, "helium": 0.45}, {"oxygen": 0.5}], "setpoint": 1.2, "sensor_max_depth": 100,
    "gf_low": 0.3, "gf_high": 0.8, "water": "FRESH"})";
} // namespace

TEST(DiveComputerCore, readsOnlyNumbersThatCanBe) {
    BaseAutoreleasePool pool;
    const auto setup = [](const char* json) { return LiveSetup(parsed(json)); };
    const LiveSetup defaults = setup("{}");
    EXPECT_FALSE(defaults.isClosedCircuit);
    EXPECT_EQ(GasBlends::objectAtIndex(defaults.gases, 0)->getOxygenFraction(), 0.21);
    EXPECT_EQ(defaults.water.type, WaterType::Salt);

    // Each value may come in several units: 30 is read as 0.3, and 0.9, 900, 70 and 70000 as bar,
    // mbar, kPa and Pa. What fits none of them, such as a gf_low of 1.5 or a pressure of 5, gives
    // the default: 0.4, 101325 Pa and 40 m. A sensor range that is too large is cut to 300 m
    // instead, while one that is too small or a string gives the default.
    const struct {
        const char* given;
        double low, pressure, sensor;
    } rows[] = {
        {R"({"gf_low": 0.3, "surface_pressure": 0.9, "sensor_max_depth": 60})", 0.3, 90000, 60},
        {R"({"gf_low": 30, "surface_pressure": 900, "sensor_max_depth": 0})", 0.3, 90000, 40},
        {R"({"gf_low": 1.5, "surface_pressure": 0, "sensor_max_depth": -1})", 0.4, 101325, 40},
        {R"({"gf_low": 0, "surface_pressure": 5, "sensor_max_depth": "60"})", 0.4, 101325, 40},
        {R"({"gf_low": 1000, "surface_pressure": 101325, "sensor_max_depth": 1})", 0.4, 101325, 40},
        {R"({"gf_low": 100, "surface_pressure": 1.1, "sensor_max_depth": 9999})", 1, 110000, 300},
        {R"({"surface_pressure": 70})", 0.4, 70000, 40}, // kPa
        {R"({"surface_pressure": 70000})", 0.4, 70000, 40},
    };
    for (const auto& row : rows) {
        const LiveSetup read = setup(row.given);
        EXPECT_DOUBLE_EQ(read.gradientFactors.low, row.low) << row.given;
        EXPECT_DOUBLE_EQ(read.water.surfacePressure, row.pressure) << row.given;
        EXPECT_EQ(read.sensorMaxDepth, row.sensor) << row.given;
    }
    // Each fraction is read by itself, so 0.1 beside 50 still means 10 % of oxygen and 50 % of
    // helium.
    for (const char* gas : {R"({"oxygen": 10, "helium": 50})", R"({"oxygen": 0.1, "helium": 50})"}) {
        const PN<GasBlend> read = LiveSetup::gasFromDictionary(parsed(gas));
        ASSERT_TRUE(read) << gas;
        EXPECT_DOUBLE_EQ(read->getOxygenFraction(), 0.1) << gas;
        EXPECT_DOUBLE_EQ(read->getHeliumFraction(), 0.5) << gas;
    }
    // Partial pressures are not read as percentages: 140 and 0.1 are both out of range, and the
    // defaults of 1.4 and 1.6 bar stand.
    const auto limits = setup(R"({"max_ppo2": 140, "max_ppo2_deco": 0.1})").maxPPO2;
    EXPECT_EQ(limits.work, 1.4);
    EXPECT_EQ(limits.deco, 1.6);
    // Neither a gas that nobody can breathe nor a setpoint that leaves no inert gas.
    const LiveSetup loop = setup(R"({"mode": "ccr", "setpoint": 130, "setpoints": {"low": 0.8, "high": 13},
        "gases": [{"oxygen": 0}, {"helium": 0.3}, {"oxygen": 0.21, "helium": 0.8}, 5]})");
    // No entry remains: two have no oxygen, one adds up to 1.01, and one is no dictionary. A
    // diluent is there nevertheless, as the loop needs one.
    EXPECT_EQ(BaseArray::count(loop.gases), 0u);
    EXPECT_TRUE(loop.diluent);
    // The setpoint of 130 can't be used, so the dive starts on the low one, 0.8; the high one of
    // 13 gives way to 1.3.
    EXPECT_EQ(loop.startSetPoint, 0.8);
    EXPECT_EQ(loop.setPointHigh, 1.3);
    // The start gas has to be active. An inactive choice falls back to gas 0, and without a choice
    // the first active gas is taken.
    EXPECT_EQ(setup(R"({"gases": [{"oxygen": 0.3}, {"oxygen": 0.5}], "start_gas": 1})").startGas, 1u);
    EXPECT_EQ(
        setup(R"({"gases": [{"oxygen": 0.3}, {"oxygen": 0.5, "active": false}], "start_gas": 1})").startGas,
        0u);
    EXPECT_EQ(setup(R"({"gases": [{"oxygen": 0.3, "active": false}, {"oxygen": 0.5}]})").startGas, 1u);
}

TEST(DiveComputerCore, theLogNamesOnceWhatASetupIgnores) {
    BaseAutoreleasePool pool;
    const auto core = makeObject<DiveComputerCore>();
    // Captures only from here on, after the computer has set itself up with its own default.
    const LogCapture log;
    for (int count = 0; count < 2; ++count)
        core->setup(parsed(R"({"gf_low": 0.3, "gf_hi": 0.7, "gases": [{"O2": 0.32}], "mode": "CCR",
            "water": "FRESH", "max_ppo2": 140, "utc_offset": 0})"));
    // Two setups, but one pair of lines, since the second equals the stored one. O2 stands inside
    // a gas, so nested keys are checked as well, and the gases can't be used because their only
    // entry has no oxygen under a known key.
    EXPECT_EQ(log.text(), "Warning: Dive computer: the setup doesn't know gf_hi O2\n"
                          "Warning: Dive computer: the setup can't use the value of mode gases max_ppo2\n");
}

TEST(DiveComputerCore, aDiveBeginsAndEndsByItself) {
    BaseAutoreleasePool pool;
    Host host;
    for (const double time : {0, 5, 9})
        host.sample(time, 1.5);
    // Less than the 1.2 m from which the diver counts as submerged, so the 9 s before it are lost
    // and the count starts anew at 10 s.
    host.sample(9.5, 1.1); // not yet
    for (double time = 10; time < 20; ++time)
        host.sample(time, 1.5);
    EXPECT_FALSE(host->isDiving());
    // Now 10 s have passed since the reading at 10 s without a break, and the dive is dated back
    // to that reading.
    host.sample(20, 1.5);
    ASSERT_TRUE(host->isDiving());
    EXPECT_EQ(host.read("dive_time"), 10); // from the first reading at depth

    host.goTo(20, 60);
    host.goTo(0.5, 120);
    // The last reading of goTo is the first at the surface, as the one before was at 2.1 m. So 55
    // s there are too short to end the dive, and 65 s are enough.
    host.sample(host.time() + 55, 0.5);
    EXPECT_TRUE(host->isDiving());
    host.sample(host.time() + 10, 0.5);
    EXPECT_FALSE(host->isDiving());

    // Readings without a depth say nothing about the next dive.
    for (int second = 1; second < 60; ++second)
        host.sample(host.time() + 1, NAN, 12);
    EXPECT_FALSE(host->isDiving());
    EXPECT_TRUE(BaseDictionary::boolForKey(host.screen(), "pending_dive"));
    // A reading without a depth still brings its temperature.
    EXPECT_EQ(host.read("temperature"), 12);
}

TEST(DiveComputerCore, anUnknownDepthCountsAsTheDeeperOne) {
    BaseAutoreleasePool pool;
    Host host;
    host.goTo(38, 120);
    const double before = host.read("max_depth");
    host.sample(host.time() + 10, 45); // beyond the sensor
    // The computer reckons with the sensor's limit of 40 m, while the screen goes on showing the
    // last depth that was really measured.
    EXPECT_EQ(host.read("max_depth"), 40);
    EXPECT_EQ(host.read("depth"), before);
    EXPECT_EQ(host.alarms(), "sensor_limit:danger!");
    host.sample(host.time() + 5, NAN);
    // Counted from the first reading without a usable depth, the one at 45 m, and not from the NaN
    // 5 s later.
    EXPECT_EQ(host.read("depth_unknown_since"), 5);
    // Sent past Host, so that its own time and depth stay as they are.
    host->registerSample(start + host.time() - 60, 10, NAN); // older ones change nothing
    EXPECT_EQ(host.read("depth"), before);
    host.sample(host.time() + 60, 36);
    // A measured depth ends the condition, but the alarm stays listed, in brackets, until it is
    // acknowledged.
    EXPECT_EQ(host.alarms(), "(sensor_limit:danger!)");
}

TEST(DiveComputerCore, alarmsStayUntilTheyAreOverAndAcknowledged) {
    BaseAutoreleasePool pool;
    Host host;
    host.goTo(38, 120);
    const auto riseAt = [&](double metresPerMinute) { // with readings as rare as some hosts send them
        // Ten seconds are a sixth of a minute, so 12 m/min is a step of 2 m up from the depth on
        // the screen.
        host.sample(host.time() + 10, host.read("depth") - metresPerMinute / 6);
        return host.alarms();
    };
    const auto acknowledge = [&](const char* identifier) {
        host->acknowledgeAlarm(BaseString::stringWithBytes(identifier));
        return host.alarms();
    };
    EXPECT_EQ(riseAt(8), "");
    EXPECT_EQ(riseAt(12), "ascent_rate:warning!");
    // Acknowledging another kind, which isn't even listed, changes nothing.
    EXPECT_EQ(acknowledge("ceiling"), "ascent_rate:warning!");
    EXPECT_EQ(acknowledge("ascent_rate"), "ascent_rate:warning");
    EXPECT_EQ(riseAt(24), "ascent_rate:danger!"); // another danger
    // The condition is over first and the acknowledgement follows, which then removes the alarm.
    EXPECT_EQ(riseAt(6), "(ascent_rate:danger!)");
    EXPECT_EQ(acknowledge(""), "");
    EXPECT_EQ(riseAt(12), "ascent_rate:warning!");
    EXPECT_EQ(acknowledge("ascent_rate"), "ascent_rate:warning");
    // The other order: already acknowledged, the alarm goes as soon as its condition ends.
    EXPECT_EQ(riseAt(0), "");
}

// When they come, at the limits of a setup that names none.
TEST(DiveComputerCore, alarmsComeAtTheirLimits) {
    BaseAutoreleasePool pool;
    constexpr char nitrox[] = R"({"gases": [{"oxygen": 0.32}], "sensor_max_depth": 60})";
    constexpr char lean[] = R"({"gases": [{"oxygen": 0.1, "helium": 0.5}]})";
    constexpr char loop[] = R"({"mode": "ccr", "setpoint": 1.3})"; // NOAA allows 180 min
    // Oxygen warns above 1.4 bar and is a danger above 1.6 bar. For the loop, 140 of the 180 min
    // are 78 %, 150 are 83 % and 190 are 106 %, so the CNS warning lies between the first two and
    // the danger near 100 %. The thin air of the fourth setup is not taken for a lack of oxygen.
    const struct {
        const char* setup;
        double depth, minutes;
        const char* alarms;
    } rows[] = {
        {nitrox, 33, 2, ""}, // 1.38 bar
        {nitrox, 35, 2, "ppo2_high:warning!"},
        {nitrox, 41, 2, "ppo2_high:danger!"}, // 1.63 bar
        {lean, 5, 2, "ppo2_low:danger!"},
        {R"({"surface_pressure": 0.7})", 1.2, 2, ""}, // 0.17 bar, as at the surface
        {loop, 10, 140, ""},
        {loop, 10, 150, "cns:warning!"},
        {loop, 10, 190, "cns:danger!"},
    };
    for (const auto& [setup, depth, minutes, alarms] : rows) {
        Host host(setup);
        host.goTo(depth, 2 * minute);
        // A row of 2 min gets nothing from this call, as it ends with the descent.
        host.goTo(depth, (minutes - 2) * minute, 60);
        EXPECT_EQ(host.alarms(), alarms) << depth << " m, " << minutes << " min";
    }
}

TEST(DiveComputerCore, withoutAStopThereIsNoCeiling) {
    BaseAutoreleasePool pool;
    Host host(R"({"gases": [{"oxygen": 0.32}]})");
    host.goTo(28, 2 * minute);
    host.goTo(28, 18 * minute);
    host.goTo(16, 2 * minute);
    host.goTo(16, 13 * minute);
    // The tissues still hold gas from 28 m, but with over half an hour left before any stop, a
    // ceiling above 0 would contradict the time beside it.
    EXPECT_GT(host.read("ndl"), 30 * minute);
    EXPECT_EQ(host.read("ceiling"), 0);
}

TEST(DiveComputerCore, aDiverReadsWhatHisGasesAndFactorsMean) {
    BaseAutoreleasePool pool;
    Host host(R"({"gf_low": 0.3, "sensor_max_depth": 60,
        "gases": [{"oxygen": 0.18, "helium": 0.45}, {"oxygen": 0.5}, {"oxygen": 1}]})");
    Host onOneGas(R"({"gf_low": 0.3, "sensor_max_depth": 60, "gases": [{"oxygen": 0.18, "helium": 0.45},
        {"oxygen": 0.5, "active": false}, {"oxygen": 1, "active": false}]})");
    Host sameFactors(R"({"gf_low": 0.85, "sensor_max_depth": 60,
        "gases": [{"oxygen": 0.18, "helium": 0.45}, {"oxygen": 0.5}, {"oxygen": 1}]})");
    // All three make the same dive. They differ only in the gases that may be used for the ascent
    // and in gf_low, so each comparison below has a single cause.
    for (Host* each : {&host, &onOneGas, &sameFactors}) {
        each->goTo(54, 3 * minute);
        each->goTo(54, 22 * minute);
    }
    // At 54 m the gas has 1.14 atm of oxygen, of which NOAA allows 228 min; the way down adds a little.
    EXPECT_NEAR(host.read("cns"), 100 * 22 / 228.0, 1);
    // Inactive gases must not be planned with, so the whole ascent on the bottom gas takes much
    // longer.
    EXPECT_GT(onOneGas.read("tts"), host.read("tts") + 15 * minute);
    // A lower gf_low asks for a deeper first stop.
    EXPECT_GE(host.read("stop_depth"), sameFactors.read("stop_depth") + 6);
    // Nitrox 50 can be breathed up to 22 m, and oxygen up to 6 m.
    for (const auto& [depth, gas] : {std::pair(54, -1), {30, -1}, {21, 1}, {6, 2}}) {
        host.goTo(depth, 3 * minute);
        // The default of -1 stands for a screen that suggests no gas.
        EXPECT_EQ(BaseDictionary::numberForKey(host.screen(), "suggested_gas", -1), gas) << depth;
    }
    // With 1.04 bar at the surface, oxygen reaches about 1.64 bar at 6 m, slightly above the limit
    // of 1.6. It must be suggested all the same, or fine weather would take it from its usual
    // stop.
    Host fineDay(R"({"surface_pressure": 1.04, "gases": [{"oxygen": 0.21}, {"oxygen": 1}]})");
    fineDay.goTo(30, 2 * minute);
    fineDay.goTo(6, 3 * minute);
    EXPECT_EQ(fineDay.read("suggested_gas"), 1);
    Host loop(rebreather);
    loop.goTo(40, 2 * minute);
    // At 40 m the water's pressure is far above the setpoint, so the loop holds it exactly.
    EXPECT_EQ(loop.read("ppo2"), 1.2);
    loop.goTo(1.5, 4 * minute);
    EXPECT_NEAR(loop.read("ppo2"), 1.15, 0.011); // the loop can't hold more than the water's pressure
}

TEST(DiveComputerCore, aRicherGasOnTheWayUpHasTheSameLimit) {
    BaseAutoreleasePool pool;
    constexpr struct {
        double deepest, depth;
        int gas;
        const char* alarms;
    } rows[] = {
        {36, 32, 1, "ppo2_high:warning!"}, // 1.5 bar
        {36, 27, 1, ""},
        {20, 6.2, 2, "ppo2_high:danger!"}, // also where it was suggested
    };
    // The limit for the alarm stays that of the bottom, 1.4 bar, also on the way up: at 32 m
    // nitrox 36 has about 1.5 bar and warns, at 27 m about 1.34 and doesn't. Oxygen at 6.2 m has
    // about 1.64 bar, which is a danger.
    for (const auto& [deepest, depth, gas, alarms] : rows) {
        Host host(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 0.36}, {"oxygen": 1}]})");
        host.goTo(deepest, 2 * minute);
        host.goTo(depth, 2 * minute);
        ASSERT_TRUE(host->switchGas(gas));
        host.goTo(depth, minute);
        EXPECT_EQ(host.alarms(), alarms) << depth;
    }
}

TEST(DiveComputerCore, whoRestsAtAMountainLakeGivesOffGas) {
    BaseAutoreleasePool pool;
    constexpr char lake[] = R"({"surface_pressure": 0.7, "water": "FRESH"})";
    Host host(lake), traveller(R"({"water": "FRESH"})");
    const auto dive = [](Host& diver) {
        diver.goTo(25, 2 * minute);
        diver.goTo(25, 25 * minute);
        // Read at the end of the bottom time, so it shows how loaded the diver was when he went
        // in. The half hour at 6 m afterwards belongs to the ascent and doesn't enter into the
        // result.
        const double timeToSurface = diver.read("tts");
        diver.goTo(6, 2 * minute);
        diver.goTo(6, 30 * minute);
        diver.goTo(0, minute);
        return timeToSurface;
    };
    const double first = dive(host); // he came from the sea
    host.goTo(0, 3 * 3600, 60);
    // Three hours at 0.7 bar let him give off gas that he brought from the sea, which shortens the
    // second ascent in spite of the first dive.
    EXPECT_LT(dive(host), first);
    host.goTo(0, 16 * 3600, 600); // and may have been there again
    // After 16 h the computer can't know where he has been, so it has to assume the fuller tissues
    // of sea level again.
    EXPECT_NEAR(dive(host), first, minute);

    dive(traveller); // in the sea
    traveller.goTo(0, 3 * 3600, 60);
    // Between dives a new setup brings its water and pressure at once. The tissues stay those of
    // the sea dive, so he can't be better off than one who comes from the sea without a dive.
    traveller->setup(parsed(lake));
    EXPECT_GE(dive(traveller), first);
}

TEST(DiveComputerCore, theSecondDiveOfADayKnowsTheFirst) {
    BaseAutoreleasePool pool;
    Host host, rested;
    const auto dive = [](Host& diver) {
        diver.goTo(35, 2 * minute);
        diver.goTo(35, 25 * minute);
        return diver.read("tts");
    };
    const auto surface = [](Host& diver) {
        diver.goTo(9, 3 * minute);
        // The last 9 m take 40 min, a slow climb through the stops instead of single ones.
        diver.goTo(0, 40 * minute);
        return BaseDictionary::dictionaryForKey(diver->endDive(), "dive");
    };
    dive(host);
    const double cns = numberOf(surface(host), "cns_end");
    EXPECT_GT(cns, 5);
    // 18 h after a dive with stops, also the first one.
    EXPECT_NEAR(numberOf(BaseDictionary::dictionaryForKey(host.screen(), "surface"), "no_fly"), 18 * 3600,
                600);
    host.goTo(0, 90 * minute, 60);
    // The same profile, with and without a dive 90 min before: gas left from the first must
    // lengthen the second ascent.
    EXPECT_GT(dive(host), dive(rested) + 5 * minute);
    const PN<BaseDictionary> second = surface(host);
    ASSERT_TRUE(second);                                      // has a record too
    EXPECT_NEAR(numberOf(second, "cns_start"), cns / 2, 0.2); // it halves in 90 min
}

namespace {
// What happens before the reading of a time (s); the diver's depth at that time.
void act(DiveComputerCore& core, double time) {
    // Stays true where the act has no answer, as with a setup or an acknowledgement.
    bool isDone = true;
    // Equality is exact here, since the times are whole multiples of 10 s.
    if (time == 10 * minute)
        isDone = core.setSetpoint(1.3);
    else if (time == 15 * minute) // what the model began with stays
        core.setup(parsed(R"({"mode": "ccr", "diluent": {"oxygen": 0.18, "helium": 0.45},
            "gases": [{"oxygen": 0.18, "helium": 0.45}, {"oxygen": 0.5}, {"oxygen": 1}], "gf_low": 0.9,
            "sensor_max_depth": 100, "max_ppo2_deco": 1.4, "gf_high": 0.95, "water": "SALTED_1030"})"));
    else if (time == 20 * minute)
        isDone = core.setMode(false);
    else if (time == 30 * minute)
        isDone = core.switchGas(1);
    else if (time == 40 * minute)
        core.acknowledgeAlarm(nullptr);
    EXPECT_TRUE(isDone) << time;
}
double depthAt(double time) {
    constexpr std::pair<double, double> profile[] = {{0, 0},   {3, 55},  {22, 55}, {27, 21},
                                                     {32, 21}, {34, 12}, {50, 12}, {51, 6},
                                                     {90, 6},  {91, 0},  {200, 0}};
    const double minutes = time / minute;
    // Starts at the second point, so that next[-1] exists. The search has no end of its own: the
    // time must not go beyond the last point, 200 min, and the test stops at 110.
    const auto* next = profile + 1;
    while (next->first < minutes)
        ++next;
    const auto [from, shallow] = next[-1];
    // Linear between two points: 24.5 min lie halfway from 55 m at 22 min to 21 m at 27 min, which
    // gives 38 m.
    return shallow + (minutes - from) / (next->first - from) * (next->second - shallow);
}
} // namespace

TEST(DiveComputerCore, nobodyNoticesARestart) {
    BaseAutoreleasePool outer;
    Host steady(rebreather), restarted(rebreather);
    // On the way down, at the bottom, with a new setup, after the bailout, at stops, while the dive may be
    // over, and at the surface.
    const std::vector<double> restarts = {1, 12, 16, 21, 33, 45, 70, 91.5, 100};
    for (double time = 0; time < 110 * minute; time += 10) {
        // A pool for each turn lets go of its screens and texts, instead of keeping those of 660
        // turns to the end.
        BaseAutoreleasePool pool;
        // The restarts are given in minutes and must fall on a reading to take place: 91.5 min are
        // 5490 s, a multiple of 10.
        const bool isRestart = std::ranges::count(restarts, time / minute) > 0;
        if (isRestart)
            restarted.restart();
        // Both get the same act and the same reading, the restarted one right after its restart,
        // so a control may be the first thing a restored computer has to handle.
        for (Host* host : {&steady, &restarted}) {
            act(**host, time);
            host->sample(time, depthAt(time), 8);
        }
        const NN<BaseDictionary> expected = steady.screen(), actual = restarted.screen();
        if (isRestart) // it takes two readings to tell how fast he goes
            for (const NN<BaseDictionary>& screen : {expected, actual})
                for (const char* key : {"ascent_rate", "ascent_level", "state"})
                    screen->removeObjectForKey(BaseString::stringWithBytes(key));
        // Compares the whole screen at each reading, so a value that the state forgets is found at
        // once and not only in the record.
        ASSERT_EQ(json(actual), json(expected)) << time / minute;
    }
    EXPECT_FALSE(steady->isDiving());
    EXPECT_EQ(json(restarted->endDive()), json(steady->endDive()));
}

TEST(DiveComputerCore, aRestoredDiverReadsHisStopsAtOnce) {
    BaseAutoreleasePool pool;
    Host host;
    host.goTo(40, 120);
    host.goTo(40, 25 * minute);
    // Reads only the screen, without a new reading, so the restored computer has to have its stops
    // ready from the state alone.
    const auto stopsOf = [&] {
        std::string text;
        for (const char* key : {"stop_depth", "stop_time", "tts", "ceiling", "ppo2", "gf_surface"})
            text += std::to_string(host.read(BaseString::stringWithBytes(key))) + " ";
        return text;
    };
    const std::string before = stopsOf();
    // Makes sure that there are stops to compare; without them equal texts would prove little.
    EXPECT_GT(host.read("tts"), 20 * minute);
    host.restart();
    EXPECT_EQ(stopsOf(), before);
}

TEST(DiveComputerCore, whoLeavesTheLoopReadsHisStopsAtOnce) {
    BaseAutoreleasePool pool;
    Host host(rebreather);
    host.goTo(55, 180);
    host.goTo(55, 20 * minute);
    const double onLoop = host.read("tts");
    ASSERT_TRUE(host->setMode(false));
    // No reading comes between the control and this line, so the longer way up can only come from
    // the refresh in finishControl.
    const double atOnce = host.read("tts");
    EXPECT_GT(atOnce, onLoop + minute);
    host.sample(host.time() + 1, 55);
    // The next reading must confirm that value rather than correct it.
    EXPECT_NEAR(host.read("tts"), atOnce, minute);
}

TEST(DiveComputerCore, restoresNothingThatIsNoState) {
    BaseAutoreleasePool pool;
    Host host;
    host.goTo(30, 60);
    const std::string before = json(host.screen());
    // What makes a state is a setup that is a dictionary and a version that is a number above 0.
    // Each row misses one of these, and the screen must stay as it was.
    for (const char* state : {"{}", R"({"setup": {}})", R"({"setup": {}, "version": 0})",
                              R"({"setup": {}, "version": "1"})", R"({"setup": 1, "version": 1})"}) {
        EXPECT_FALSE(host->restoreState(parsed(state))) << state;
        EXPECT_EQ(json(host.screen()), before);
    }
    // A damaged dive is dropped; what else is damaged has its default, and the computer works.
    const NN<BaseDictionary> state = host->saveState();
    // Each value has a wrong type or an impossible size, but the tissues are whole, so the dive
    // itself can go on.
    state->setObjectsForKeys({{"log_samples", BaseArray::arrayWithObjects({1, "text", parsed("{}")})},
                              {"alarms", parsed(R"({"ceiling": 5, "unknown": {}, "cns": {}})")},
                              {"gas_index", -3},
                              {"setpoint", "much"},
                              {"last_sample", 1e300},
                              {"last_model", 1e300},
                              {"last_log", BaseArray::arrayWithObjects({})}});
    BaseDictionary::dictionaryForKey(state, "dive")
        ->setObjectsForKeys({{"ambient_pressure", 1e300}, {"pressure", 0}});
    ASSERT_TRUE(host->restoreState(state));
    EXPECT_TRUE(host->isDiving());
    host.goTo(20, 60);
    EXPECT_EQ(host.read("depth"), 20);
    // At 10 m/min, 20 m take 2 min, so the damaged pressures and times have left no stops behind.
    EXPECT_NEAR(host.read("tts"), 2 * minute, 10);
    EXPECT_TRUE(host->endDive());
    // Without readable tissues a dive can't go on. The state as a whole is still accepted, and
    // only the dive is dropped.
    BaseDictionary::dictionaryForKey(state, "dive")->setObjectForKey("1|2", "tissues_at_end");
    ASSERT_TRUE(host->restoreState(state));
    EXPECT_FALSE(host->isDiving());
}

TEST(DiveComputerCore, restoresWhatHostsMakeOfAState) {
    BaseAutoreleasePool pool;
    Host host;
    // A dive, half an hour at the surface and a second dive in progress, so the state holds a
    // previous dive as well as a running one.
    host.goTo(25, 2 * minute);
    host.goTo(25, 15 * minute);
    host.goTo(0, 3 * minute);
    host.goTo(0, 30 * minute);
    host.goTo(30, 2 * minute);
    host.goTo(30, 20 * minute);
    const std::string before = json(host.screen());
    // With a key of its own, and from a version to come.
    const NN<BaseDictionary> state = parsed(json(host->saveState()));
    state->setObjectsForKeys({{"saved_by", "a host"}, {"version", 2}});
    ASSERT_TRUE(host->restoreState(state));
    EXPECT_EQ(json(host.screen()), before);
}

TEST(DiveComputerCore, lostReadingsHideNoStops) {
    BaseAutoreleasePool pool;
    for (const double first : {35.0, 45.0}) { // the second one is beyond the sensor
        Host host("{}");
        host.sample(0, first);
        // One reading, then silence for 25 min. The diver must be taken to have spent it deep, not
        // to have come up to 6 m at once.
        host.sample(25 * minute, 6);
        EXPECT_GE(host.read("tts"), 15 * minute) << first;
        host.restart();
        EXPECT_GE(host.read("tts"), 15 * minute) << first;
    }
}

// The watch fell silent at the last stop, on oxygen, and woke in the next dive.
TEST(DiveComputerCore, anHourOnTheBoatHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto timeToSurface = [](bool hasEnded) {
        Host host(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 1}]})");
        host.goTo(39, 3 * minute);
        host.goTo(39, 25 * minute);
        host.goTo(3, 4 * minute);
        host->switchGas(1);
        host.goTo(3, 20 * minute);
        // The run that ends the dive is the measure: its hour is one at the surface. If the other
        // counted the hour as breathing oxygen at 3 m, the next dive would begin with emptier
        // tissues and read too short a way up.
        if (hasEnded)
            host->endDive();
        host.sample(host.time() + 60 * minute, 3);
        host->switchGas(0);
        host.goTo(39, 3 * minute);
        host.goTo(39, 20 * minute);
        return host.read("tts");
    };
    EXPECT_GE(timeToSurface(false), timeToSurface(true));
}

TEST(DiveComputerCore, aComputerThatWakesUnderWaterHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto timeToSurface = [](double rest, double lostDepth, bool restarts) {
        Host host;
        host.sample(0, 0);
        host.sample(rest, 0);
        if (restarts)
            host.restart();
        // With a lostDepth the first reading after the rest comes 4 min later and already at that
        // depth; otherwise the descent is seen in full. Both runs have the same length from here
        // on.
        if (lostDepth > 0)
            host.sample(rest + 4 * minute, lostDepth);
        else
            host.goTo(38, 4 * minute);
        host.goTo(38, 10);
        host.goTo(38, 15 * minute);
        return host.read("tts");
    };
    // Whoever is found at 38 m may have been there for the whole gap, so he must not read less
    // than one whose descent was seen.
    for (const bool restarts : {false, true})
        EXPECT_GE(timeToSurface(minute, 38, restarts), timeToSurface(minute, 0, restarts)) << restarts;
    // One that slept on land and wakes in the descent has missed nothing.
    EXPECT_LE(timeToSurface(minute, 5, false), timeToSurface(minute, 0, false));

    // Nor has one whose first reading is 0 m, long after an earlier dive.
    Host host;
    host.goTo(25, 2 * minute);
    host.goTo(0, 3 * minute);
    host.goTo(0, 2 * minute);
    host.sample(host.time() + 20 * 3600, 0);
    host.sample(host.time() + 1, 25);
    host.goTo(25, 3 * minute);
    // The 20 h of silence ended at 0 m, so they are rest. Taken for time under water, they would
    // leave no time without stops.
    EXPECT_GT(host.read("ndl"), 10 * minute);
}

TEST(DiveComputerCore, aControlAfterLostReadingsHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto timeToSurface = [](const char* setup, auto control, bool comesFirst, bool restarts) {
        Host host(setup);
        host.goTo(40, 2 * minute);
        host.goTo(40, 18 * minute);
        // The control comes either before the 10 min of silence or after them. Everything else is
        // equal, so the two runs differ only in what the gap is reckoned with.
        if (comesFirst) {
            EXPECT_TRUE(control(*host));
        }
        if (restarts)
            host.restart();
        host.sample(host.time() + 10 * minute, 21);
        if (!comesFirst) {
            EXPECT_TRUE(control(*host));
        }
        host.sample(host.time() + 1, 21);
        return host.read("tts");
    };
    const auto expectSame = [&](const char* setup, auto control) {
        // The run with the control after the gap is the measure. A richer gas or a higher setpoint
        // given just before the silence must not be credited with the minutes that nobody saw.
        const double expected = timeToSurface(setup, control, false, false);
        for (const bool restarts : {false, true})
            EXPECT_NEAR(timeToSurface(setup, control, true, restarts), expected, minute) << setup;
    };
    expectSame(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 0.5}], "sensor_max_depth": 60})",
               [](DiveComputerCore& core) { return core.switchGas(1); });
    expectSame(R"({"mode": "ccr", "sensor_max_depth": 60})",
               [](DiveComputerCore& core) { return core.setSetpoint(1.4); });
}

TEST(DiveComputerCore, aControlInTheFirstSecondsUnderWaterLasts) {
    BaseAutoreleasePool pool;
    Host open(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 0.5}]})");
    open.sample(0, 38);
    ASSERT_TRUE(open->switchGas(1)); // when he wakes his watch, after 25 min
    open.sample(25 * minute, 12);
    // The 25 min before the second reading count on the gas of the first, air; nitrox 50 for all
    // of them would shorten the way up.
    EXPECT_GE(open.read("tts"), 15 * minute);
    open->endDive();
    // The switch came when the dive had already begun on air, so it doesn't become the gas for the
    // next one.
    EXPECT_EQ(numberOf(BaseDictionary::dictionaryForKey(open.screen(), "gas"), "index"), 0);

    Host loop(rebreather);
    loop.goTo(3, 5, 1);
    // After 5 s under water no dive has begun yet. The bailout has to survive the start that
    // follows, which sets up the dive anew.
    ASSERT_TRUE(loop->setMode(false));
    loop.goTo(5, 20, 1);
    EXPECT_EQ(BaseDictionary::stringForKey(loop.screen(), "mode")->text(), "bailout");

    // It begins no dive, which would cost the record of the last one.
    Host waiting(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 0.5}]})");
    waiting.goTo(20, 5 * minute);
    waiting.goTo(0, 5 * minute);
    waiting.goTo(0, 2 * minute);
    // At 1.3 m he is submerged, but for too short a time to be in a dive, and the finished dive is
    // still waiting for its host.
    waiting.sample(waiting.time() + 10, 1.3);
    ASSERT_TRUE(waiting->switchGas(1));
    EXPECT_FALSE(waiting->isDiving());
    EXPECT_TRUE(waiting->endDive());
}

TEST(DiveComputerCore, aClockThatIsSetBackBetweenDivesHidesNoStops) {
    BaseAutoreleasePool pool;
    constexpr double hour = 3600;
    const auto timeToSurface = [](double rest, double change, double secondsBefore, bool restarts) {
        Host host;
        host.goTo(25, 2 * minute); // an earlier dive
        host.goTo(25, 20 * minute);
        host.goTo(0, 5 * minute);
        host.goTo(0, rest);
        // From here on the readings carry the changed date, while the diver's own time goes on
        // evenly.
        host.clockChange = change;
        if (restarts)
            host.restart();
        host.goTo(0, secondsBefore);
        host.goTo(35, 2 * minute);
        host.goTo(35, 20 * minute);
        // Dates before those already seen must not make the computer ignore the new dive as old
        // readings.
        EXPECT_TRUE(host->isDiving());
        EXPECT_EQ(host.read("depth"), 35);
        return host.read("tts");
    };
    // The two bounds: the real rest of 2 h, and hardly any rest at all.
    const double rested = timeToSurface(2 * hour, 0, 0, false), atOnce = timeToSurface(minute, 0, 0, false);
    for (const double change : {-10 * minute, -hour, -24 * hour})
        for (const double secondsBefore : {0, 30, 600})
            for (const bool restarts : {false, true}) {
                // A clock that jumps back hides how long the rest was. The computer may assume too
                // little of it, which lengthens the way up, but never more than there was.
                const double actual = timeToSurface(2 * hour, change, secondsBefore, restarts);
                EXPECT_GE(actual, rested - minute) << change << " " << secondsBefore << restarts;
                EXPECT_LE(actual, atOnce + 2 * minute) << change << " " << secondsBefore << restarts;
            }
    // Back into the midst of the earlier dive.
    EXPECT_GE(timeToSurface(20 * minute, -35 * minute, 30, false), timeToSurface(20 * minute, 0, 30, false));

    // While a sensor fails, which seems to be between dives.
    Host failing;
    failing.goTo(35, 2 * minute);
    failing.goTo(35, 20 * minute);
    // To the computer this looks like surfacing: two minutes at 0 m end the dive. The clock is
    // then set back, and only the jump to 35 m shows that he never left; the first 22 min have to
    // count.
    failing.sample(failing.time() + 1, 0);
    failing.goTo(0, 2 * minute);
    failing.clockChange = -hour;
    failing.goTo(0, 2 * minute);
    failing.sample(failing.time() + 1, 35);
    failing.goTo(35, 5 * minute);
    EXPECT_GT(failing.read("tts"), 20 * minute);
}

TEST(DiveComputerCore, falseTimesOfSingleReadingsCountForNothing) {
    BaseAutoreleasePool pool;
    constexpr double hour = 3600;
    // Single readings dated too early or too late by the error, in s, at three stages: at the
    // surface while the dive may be over, long after it, and at the bottom.
    constexpr struct {
        double depth, minutes, error;
    } rows[] = {
        {0, 2, -24 * hour}, {0, 2, -10},       {0, 2, hour / 2},    {0, 0.5, hour / 2},
        {0, 2, 24 * hour},  {0, 15, hour / 2}, {35, 2, -24 * hour}, {35, 2, -10},
    };
    for (const auto& [depth, minutes, error] : rows) {
        Host host, disturbed;
        for (Host* each : {&host, &disturbed}) {
            each->goTo(35, 2 * minute);
            each->goTo(35, 15 * minute);
            each->goTo(depth, 4 * minute);
            each->goTo(depth, minutes * minute);
            // The disturbed run gets one extra reading with a false date, sent past Host, so that
            // both runs stay equal in time and depth.
            if (each == &disturbed)
                (*each)->registerSample(start + each->time() + error, depth, NAN);
            each->goTo(depth, 2 * minute);
            each->goTo(35, 2 * minute);
            each->goTo(35, 10 * minute);
        }
        EXPECT_NEAR(disturbed.read("tts"), host.read("tts"), minute)
            << depth << " " << minutes << " " << error;
    }

    // Nor does that of the first reading in a descent, which would have given him a day of rest.
    const auto nextDive = [&](double error) {
        Host host;
        // Two dives: the first is followed by 20 min at the surface and the false reading, and the
        // second stops at the bottom, where the time to the surface is read.
        for (const double surfaceMinutes : {20.0, 0.0}) {
            host.goTo(35, 2 * minute);
            host.goTo(35, 20 * minute);
            if (surfaceMinutes > 0) {
                host.goTo(0, 10 * minute);
                host.goTo(0, surfaceMinutes * minute);
                host->registerSample(start + host.time() + error, 2, NAN);
            }
        }
        return host.read("tts");
    };
    EXPECT_NEAR(nextDive(24 * hour), nextDive(0), 2 * minute);
}

TEST(DiveComputerCore, lateReadingsInARowHideNoStops) {
    BaseAutoreleasePool pool;
    const auto timeToSurface = [](double depth, double lateness, double span, bool restarts) {
        Host host;
        host.goTo(35, 2 * minute, 5);
        host.goTo(35, 25 * minute, 5);
        host.goTo(depth, 3 * minute, 5);
        // Ten times a minute of new readings is followed by a block of old ones. With 50 and 15,
        // these are the four from 50 to 35 s ago.
        for (int count = 0; count < 10; ++count) {
            host.goTo(depth, minute, 5);
            // A restart before and after the block: the computer has to recognise old readings
            // from its saved state, too.
            if (restarts)
                host.restart();
            host.sampleAgain(host.time() - lateness, host.time() - lateness + span);
            if (restarts)
                host.restart();
        }
        host.goTo(depth, 10, 1);
        return host.read("tts");
    };
    for (const double depth : {35.0, 9.0})
        for (const bool restarts : {false, true}) {
            // A span of -1 sends no old readings, which makes this the undisturbed run.
            const double expected = timeToSurface(depth, 0, -1, false);
            constexpr std::pair<double, double> rows[] = {
                {50, 15}, {minute, minute}, {3 * minute, 2 * minute}, {20 * minute, 50}};
            for (const auto& [lateness, span] : rows)
                EXPECT_NEAR(timeToSurface(depth, lateness, span, restarts), expected, minute)
                    << depth << " " << lateness << " " << span << " " << restarts;
        }
}

TEST(DiveComputerCore, readingsThatAreHandedInAgainChangeNothing) {
    BaseAutoreleasePool pool;
    for (const bool isOver : {false, true})
        for (const bool restarts : {false, true}) {
            Host host;
            host.goTo(0, 3 * minute, 1);
            host.goTo(35, 2 * minute, 1);
            host.goTo(35, 15 * minute, 1);
            host.goTo(12, 2 * minute, 1);
            // Two minutes at the surface end the dive, so the repeated readings meet a finished
            // one; without them they meet a dive at 12 m.
            if (isOver) {
                host.goTo(0, 2 * minute, 1);
                host.goTo(0, 2 * minute, 1);
            }
            EXPECT_NE(host->isDiving(), isOver);
            if (restarts)
                host.restart();
            // The whole state is compared, so even a counter or a time that moved unseen would
            // show.
            const std::string before = json(host->saveState());
            host.sampleAgain(0, host.time());
            EXPECT_EQ(json(host->saveState()), before) << isOver << restarts;
        }

    // Nor does a host that repeats the last readings in each of its messages.
    Host once, repeating;
    for (Host* each : {&once, &repeating})
        for (const auto& [depth, minutes] :
             {std::pair(0, 3), {30, 2}, {30, 20}, {6, 3}, {6, 9}, {0, 1}, {0, 3}})
            for (int count = 0; count < minutes * 3; ++count) {
                // Covers the remaining way divided by the remaining steps, which gives a straight
                // line: from 0 to 30 m in 2 min these are 6 steps of 5 m, each with a single
                // reading.
                each->goTo(each->depth() + (depth - each->depth()) / (minutes * 3 - count), 20, 20);
                // The last 100 s are sent again after each reading, six readings at 20 s apart,
                // the newest among them.
                if (each == &repeating)
                    each->sampleAgain(each->time() - 100, each->time());
            }
    EXPECT_EQ(json(repeating->endDive()), json(once->endDive()));
}

TEST(DiveComputerCore, aDepthThatHardlyChangesOverLostReadingsHidesNoStops) {
    BaseAutoreleasePool pool;
    Host host;
    host.goTo(35, 120);
    host.goTo(35, 25 * minute);
    for (const double creep : {1e-9, 0.0, -1e-9}) { // as a smoothed depth has it
        const double before = host.read("tts");
        host.sample(host.time() + 5 * minute, 35 + creep);
        // Five more minutes at 35 m must lengthen the way up, whether the depth after the gap is a
        // hair deeper, equal or shallower.
        EXPECT_GT(host.read("tts"), before) << creep;
    }
}

TEST(DiveComputerCore, aSensorThatJumpsToTheSurfaceHidesNoStops) {
    BaseAutoreleasePool pool;
    for (const double step : {1.0, 10.0, 60.0}) {
        const auto timeToSurface = [&](bool jumps) {
            Host host;
            host.goTo(35, 120);
            host.goTo(35, 20 * minute);
            for (int count = 0; count < 3; ++count) {
                if (jumps)
                    host.sample(host.time() + step, 0);
                // The run without jumps makes one step of double length, so both are equally long
                // at 35 m.
                host.sample(host.time() + (jumps ? 1 : 2) * step, 35);
            }
            host.sample(host.time() + 10, 35);
            return host.read("tts");
        };
        // The jumps may cost the diver something, but must not count as time at the surface.
        EXPECT_GE(timeToSurface(true), timeToSurface(false)) << step;
    }
}

TEST(DiveComputerCore, aSensorThatFailsForMinutesHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto screenAfter = [](double falseMinutes, int times, bool restarts) {
        Host host(rebreather);
        host.goTo(35, 2 * minute);
        host.goTo(35, 10 * minute);
        EXPECT_TRUE(host->setSetpoint(1));
        // Choosing a gas leaves the loop, so both this and the setpoint are choices that the
        // computer has to bring through the failure.
        EXPECT_TRUE(host->switchGas(0));
        host.goTo(35, 5 * minute);
        for (int i = 0; i < times; ++i) {
            host.sample(host.time() + 1, 0);
            // Half a minute at 0 m is shorter than what ends a dive; 5 and 25 min are longer, and
            // the dive has to be taken up again after its end.
            host.goTo(0, falseMinutes * minute);
            if (restarts)
                host.restart();
            host.sample(host.time() + 1, 35);
            host.goTo(35, minute / 2);
        }
        // Fills up to 30 min, so that all runs are equally long: 20 failures of 0.5 min, each with
        // 0.5 min at depth, leave 10 min, and one of 25 min leaves 4.5.
        host.goTo(35, (30 - times * (falseMinutes + 0.5)) * minute);
        return host.screen();
    };
    const NN<BaseDictionary> expected = screenAfter(0, 0, false);
    for (const auto& [minutes, times] : {std::pair(0.5, 20), {5.0, 1}, {25.0, 1}})
        for (const bool restarts : {false, true}) {
            const NN<BaseDictionary> screen = screenAfter(minutes, times, restarts);
            EXPECT_NEAR(numberOf(screen, "tts"), numberOf(expected, "tts"), minute) << minutes;
            // The next dive would begin with the first setpoint and on its first gas. The same
            // dive going on must keep what the diver chose in it.
            EXPECT_EQ(numberOf(screen, "setpoint"), 1);
            EXPECT_EQ(BaseDictionary::stringForKey(screen, "mode")->text(), "bailout");
        }
}

TEST(DiveComputerCore, aSensorThatFailsEarlyHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto timeToSurface = [](double firstMinutes, double step, double falseMinutes) {
        Host host(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 0.5}], "sensor_max_depth": 60})");
        host.goTo(30, 90, step);
        host.goTo(30, firstMinutes * minute, step);
        // Single samples instead of goTo, since the depth jumps to 0 at once and there is no
        // ascent to see.
        for (double elapsed = 0; elapsed < falseMinutes * minute; elapsed += step)
            host.sample(host.time() + step, 0);
        host.sample(host.time() + step, 30);
        // The time at 30 m and that of the failure add up to half an hour in each run.
        host.goTo(30, (30 - firstMinutes - falseMinutes) * minute, step);
        return host.read("tts");
    };
    for (const double step : {1, 10})
        for (const double firstMinutes : {1, 10})
            EXPECT_NEAR(timeToSurface(firstMinutes, step, 15), timeToSurface(firstMinutes, step, 0),
                        2 * minute)
                << step << " " << firstMinutes;
}

TEST(DiveComputerCore, aSensorThatStartsAnewAfterLostReadingsHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto timeToSurface = [](double falseSeconds) {
        Host host;
        host.goTo(35, 2 * minute);
        host.goTo(35, 10 * minute);
        // The first reading after 10 min of silence is false, so the gap seems to end at the
        // surface. It has to count as time at 35 m once the depth is back.
        host.sample(host.time() + 10 * minute, falseSeconds > 0 ? 0 : 35);
        host.goTo(0, falseSeconds);
        host.sample(host.time() + 10, 35);
        // Shortened by the false seconds, so that the runs compared are equally long.
        host.goTo(35, 3 * minute - falseSeconds);
        return host.read("tts");
    };
    for (const double seconds : {10, 50})
        EXPECT_NEAR(timeToSurface(seconds), timeToSurface(0), minute) << seconds;
}

TEST(DiveComputerCore, aFreediverHasNoStops) {
    BaseAutoreleasePool pool;
    for (const double step : {1, 10, 30}) {
        Host host;
        for (int count = 0; count < 20; ++count) {
            host.goTo(20, 30, step);
            host.goTo(20, minute, step);
            // The counterpart of the failing sensors: 20 m in 30 s is fast, but he really surfaces
            // and rests for 3 min. If these rests counted as time at depth, 20 dives would add up
            // to stops. A NaN passes here, too.
            EXPECT_FALSE(host.read("stop_time") > 0) << step << " " << count;
            host.goTo(0, 30, step);
            host.goTo(0, 3 * minute, step);
        }
    }
}

TEST(DiveComputerCore, whoReallyCameUpFastHasRested) {
    BaseAutoreleasePool pool;
    const auto screenAfter = [](double lastMetres) {
        Host host(R"({"gases": [{"oxygen": 0.21}, {"oxygen": 0.5}], "sensor_max_depth": 60})");
        host.goTo(40, 2 * minute);
        host.goTo(40, 20 * minute);
        host.goTo(21, 2 * minute);
        EXPECT_TRUE(host->switchGas(1));
        host.goTo(5.5, 10 * minute);
        // lastMetres is a time in s: the last 5.5 m take either 20 s, which is 16.5 m/min, or 60
        // s.
        host.goTo(0, lastMetres);
        host.goTo(0, 20 * minute);
        host.goTo(30, 1.5 * minute);
        host.goTo(30, 20 * minute);
        return host.screen();
    };
    const NN<BaseDictionary> fast = screenAfter(20), slow = screenAfter(60);
    // The fast ascent must not be taken for a sensor's jump, or the 20 min of rest would count as
    // time under water.
    EXPECT_NEAR(numberOf(fast, "tts"), numberOf(slow, "tts"), minute);
    EXPECT_GT(numberOf(fast, "tts"), 15 * minute);
    // A new dive begins on air. Index 1 would mean that the old one, with its switch to nitrox 50,
    // was going on.
    EXPECT_EQ(numberOf(BaseDictionary::dictionaryForKey(fast, "gas"), "index"), 0);
}

TEST(DiveComputerCore, aMountainLakeGivenInMidDiveHidesNoStops) {
    BaseAutoreleasePool pool;
    const auto tissuesAfter = [](const char* newSetup) {
        Host host("{}");
        host.goTo(40, 5 * minute);
        // The run to compare with gets a setup in mid-dive as well, one without changes, so the
        // two differ only in pressure and water.
        host->setup(parsed(newSetup));
        host.goTo(40, 10 * minute);
        // The restored dive has to be built with the pressure it began with, not with that of the
        // setup stored beside it.
        host.restart();
        host.goTo(40, 10 * minute);
        const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(host->saveState(), "dive");
        // Compares the tissues themselves as text, with no tolerance.
        return json(BaseDictionary::objectForKey(dive, "tissues_at_end"));
    };
    EXPECT_EQ(tissuesAfter(R"({"surface_pressure": 0.5, "water": "FRESH"})"), tissuesAfter("{}"));
}

TEST(DiveComputerCore, aDiveWithoutReadingsForHoursIsOver) {
    BaseAutoreleasePool pool;
    for (const double hours : {3.1, 12.0})
        for (const double nextDepth : {0.0, 1.5, 20.0}) {
            Host host;
            host.goTo(30, 60);
            host.goTo(30, 10 * minute);
            const double end = host.time();
            host.sample(end + hours * 3600, nextDepth);
            // Even a first reading at 20 m belongs to another dive after such a silence.
            EXPECT_FALSE(host->isDiving());
            const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(host->endDive(), "dive");
            // The dive ends with its last reading before the silence; the hours after it are no
            // part of it.
            EXPECT_NEAR(numberOf(dive, "duration"), end, 10);
        }

    // Sooner when he had surfaced, or was where some watches fall silent; at 3 m he may have a long stop.
    constexpr struct {
        double lastDepth, minutes;
        bool isOver;
    } rows[] = {{0, 30, true}, {2.4, 16, true}, {2.4, 14, false}, {3, 170, false}};
    // The rows enclose the limits: at 2.4 m the silence that ends a dive lies between 14 and 16
    // min, and at 3 m 170 min are still too short, while the 3.1 h above are enough.
    for (const auto& [lastDepth, minutes, isOver] : rows) {
        Host host;
        host.goTo(20, minute);
        host.goTo(lastDepth, 3 * minute);
        host.sample(host.time() + minutes * minute, 1.5);
        EXPECT_NE(host->isDiving(), isOver) << lastDepth << " " << minutes;
    }
}

TEST(DiveComputerCore, theRecordEndsWhereTheDiverSurfaced) {
    BaseAutoreleasePool pool;
    for (const bool endsByItself : {true, false}) {
        Host host(R"({"utc_offset": 3600, "gases": [{"oxygen": 0.32}, {"oxygen": 0.5, "active": false}]})");
        host.goTo(12, 60);
        host.goTo(12, 10 * minute);
        host.goTo(0, 120);
        // The last reading of the ascent, at 0 m, is where the record has to end, whichever way
        // the dive is ended.
        const double surfaced = host.time();
        if (endsByItself)
            host.goTo(0, 70);
        const NN<BaseDictionary> finished = host->endDive().nonNull();
        EXPECT_FALSE(host->endDive()); // once
        const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(finished, "dive");
        // The record's start is in local time, an hour ahead by utc_offset, while that of the
        // log's entry below is in UTC.
        const double begun = numberOf(dive, "start") - 3600;
        EXPECT_NEAR(begun, start + 10, 1e-3); // the first reading below 1.2 m
        // The 70 s at the surface that let the dive end by itself must not lengthen it.
        EXPECT_EQ(numberOf(dive, "duration"), start + surfaced - begun);
        EXPECT_EQ(numberOf(dive, "max_depth"), 12);
        // The inactive gas is listed as well, so that the indices in the samples still match.
        EXPECT_EQ(BaseArray::count(BaseDictionary::arrayForKey(dive, "gas_mixes")), 2u);
        const auto samples = BaseDictionary::dictionariesForKey(dive, "samples");
        EXPECT_EQ(numberOf(samples.back(), "t"), numberOf(dive, "duration"));
        EXPECT_EQ(numberOf(samples.back(), "depth"), 0);
        EXPECT_EQ(numberOf(BaseDictionary::dictionaryForKey(finished, "entry"), "start"), begun);

        // 12 h without a flight, and 18 h after the second dive of a day.
        const auto noFly = [&] {
            return numberOf(BaseDictionary::dictionaryForKey(host.screen(), "surface"), "no_fly");
        };
        EXPECT_NEAR(noFly(), 12 * 3600, 90);
        host.goTo(0, 3 * 3600, 600);
        host.goTo(10, 60);
        host.goTo(10, 5 * minute);
        // Ended at 10 m, without an ascent; the rule of hours counts from here.
        host->endDive();
        EXPECT_NEAR(noFly(), 18 * 3600, 90);
    }
}

TEST(DiveComputerCore, aLoadedDiverMayNotFlyAtOnce) {
    BaseAutoreleasePool pool;
    Host host(R"({"gf_low": 0.15})");
    host.goTo(35, 120);
    host.goTo(35, 90 * minute, 60);
    // Ends the dive at 35 m, so the tissues keep their full load from 90 min.
    host->endDive();
    host.sample(host.time() + 19 * 3600, 0); // past the rule of hours
    // The 18 h of the rule are over, but with so low a gf_low the tissues don't allow a flight
    // yet, and the longer of the two must show.
    EXPECT_GT(numberOf(BaseDictionary::dictionaryForKey(host.screen(), "surface"), "no_fly"), 3600);
}

TEST(DiveComputerCore, controlsThatCannotBeDoneChangeNothing) {
    BaseAutoreleasePool pool;
    Host open(R"({"gases": [{"oxygen": 0.3}, {"oxygen": 0.5, "active": false}]})");
    // One gas is inactive and the next index doesn't exist; a loop and a setpoint mean nothing on
    // open circuit.
    EXPECT_FALSE(open->switchGas(1));
    EXPECT_FALSE(open->switchGas(2));
    EXPECT_FALSE(open->setMode(true));
    EXPECT_FALSE(open->setSetpoint(1.2));
    Host loop(R"({"mode": "ccr"})");
    EXPECT_FALSE(loop->setMode(false)); // there is nothing to breathe
    EXPECT_FALSE(loop->setSetpoint(0.2));
    EXPECT_FALSE(loop->setSetpoint(2));
    // The upper limit itself, 2 bar, is refused, and 1.99 still passes.
    EXPECT_TRUE(loop->setSetpoint(1.99));
    EXPECT_EQ(BaseDictionary::stringForKey(loop.screen(), "mode")->text(), "ccr");
}

TEST(DiveComputerCore, aBailoutTakesAGasThatCanBeBreathed) {
    BaseAutoreleasePool pool;
    constexpr struct {
        double depth;
        int startGas, expected;
        const char* alarms;
    } rows[] = {
        {50, 0, 3, ""}, // the richest that can be breathed there
        {50, 2, 2, ""}, // the one that is set
        {20, 0, 1, "ppo2_high:warning!"},
        {5, 0, 0, "ppo2_high:warning!"},
        {100, 0, 2, "deco:info! ppo2_high:danger!"}, // the least harmful one
    };
    // At 50 m air has about 1.3 bar and nitrox 50 about 3, so air is the richest that can be
    // breathed. At 20 m nitrox 50 has 1.5 bar, below the limit of 1.6 but enough for a warning. At
    // 100 m even the trimix has 2 bar, and it is still the least.
    for (const auto& [depth, startGas, expected, alarms] : rows) {
        const NN<BaseString> setup = BaseString::stringWithFormat(
            R"({"mode": "ccr", "diluent": {"oxygen": 0.18, "helium": 0.45}, "sensor_max_depth": 150,
            "gases": [{"oxygen": 1}, {"oxygen": 0.5}, {"oxygen": 0.18, "helium": 0.45}, {"oxygen": 0.21}],
            "start_gas": %d})",
            startGas);
        Host host(setup->bytes());
        // For 5 m this takes 35 s, and the last reading comes after 30 s at 4.3 m. The sample
        // behind the control brings the exact depth.
        host.goTo(depth, 20 + depth * 3);
        ASSERT_TRUE(host->setMode(false));
        host.sample(host.time() + 1, depth);
        EXPECT_EQ(numberOf(BaseDictionary::dictionaryForKey(host.screen(), "gas"), "index"), expected)
            << depth;
        EXPECT_EQ(host.alarms(), alarms) << depth;
    }
}

TEST(DiveComputerCore, theNextDiveBeginsOnTheLowerSetpoint) {
    BaseAutoreleasePool pool;
    // first is set before the dive and last during it; chosen, if above 0, is set at the surface
    // after it. A new setup comes right after surfacing, before the dive has ended.
    const auto nextAfter = [](double first, double last, double chosen, const char* newSetup = nullptr) {
        Host host(R"({"mode": "ccr"})");
        EXPECT_TRUE(host->setSetpoint(first));
        host.goTo(20, minute);
        EXPECT_TRUE(host->setSetpoint(last));
        // The first setpoint has to survive in the saved state, since it is needed after the dive.
        host.restart();
        host.goTo(0, 2 * minute);
        if (newSetup)
            host->setup(parsed(newSetup));
        host.goTo(0, 2 * minute);
        EXPECT_FALSE(host->isDiving());
        if (chosen > 0) {
            EXPECT_TRUE(host->setSetpoint(chosen));
        }
        host.goTo(20, minute);
        EXPECT_TRUE(host->isDiving());
        return host.read("setpoint");
    };
    // The lower of the two wins in either order, unless the diver or a new setup chooses one for
    // the next dive.
    EXPECT_EQ(nextAfter(0.7, 1.3, 0), 0.7);
    EXPECT_EQ(nextAfter(1.3, 0.7, 0), 0.7);
    EXPECT_EQ(nextAfter(0.7, 1.3, 1.2), 1.2);
    EXPECT_EQ(nextAfter(1.3, 1.3, 0, R"({"mode": "ccr", "setpoint": 0.8})"), 0.8); // before this one was over
}

TEST(DiveComputerCore, theNextDiveBeginsOnTheGasThatThisOneBeganOn) {
    BaseAutoreleasePool pool;
    for (const bool hasNewSetup : {false, true}) {
        Host host(R"({"gases": [{"oxygen": 1}, {"oxygen": 0.21}, {"oxygen": 0.5}]})");
        const auto gas = [&] {
            return numberOf(BaseDictionary::dictionaryForKey(host.screen(), "gas"), "index");
        };
        ASSERT_TRUE(host->switchGas(1)); // chosen at the surface
        host.goTo(40, 120);
        host.goTo(40, 20 * minute);
        host.goTo(9, 3 * minute);
        ASSERT_TRUE(host->switchGas(2));
        host.restart();
        host.goTo(0, minute);
        // The dive isn't over yet, and he still breathes the gas of his last stop.
        EXPECT_EQ(gas(), 2);
        if (hasNewSetup) // for the next dive, although this one has to wait for its end
            host->setup(parsed(R"({"gases": [{"oxygen": 0.32}, {"oxygen": 0.8}]})"));
        host.goTo(0, 2 * minute);
        EXPECT_FALSE(host->isDiving());
        // After the end it is the gas chosen before the dive, 1, and not the setup's first. With
        // the new setup that choice is void, and its start gas counts.
        EXPECT_EQ(gas(), hasNewSetup ? 0 : 1);
    }
}
