/*
 * Plans whole dives with the decompression engine and compares the outcome, as text or within a
 * tolerance, with expected schedules, published no-stop limits and error keys. Apart from the live
 * ascent, the tests go through planned(), which adds a dive to the parameters, runs a new computer
 * over them and hands back the last result. stopsOf() and gasesOf() turn its phases into short
 * strings. decoAt() drives a computer by hand instead, prepareDive before runInstruction, and
 * leaves the dive unfinished so that the ascent can be computed from its tissues. Parameters keep
 * the dives added to them, so independent dives need parameters of their own.
 */
#include "Model/PlannedDiveTest.h"

#include <gtest/gtest.h>

namespace {
// The dive stays in the parameters, and the new computer starts over with the first of them. A
// third call with the same parameters thus computes three dives and answers the third, which began
// with what the other two had left in the tissues.
NN<ComputedDive> planned(const NN<ComputationParameters>& parameters, const PlannedDive& dive) {
    parameters->addDive(diveParameters(dive));
    const auto computer = makeObject<SaturationComputer>(parameters);
    computer->computeDives();
    // There is a last result even for a dive that was refused, since computeDives keeps it with
    // its issues.
    return ComputedDives::lastObject(computer->getComputedDives()).nonNull();
}

// Where the diver changes gas, in m: "0 18/45, 21 50%, 6 O2".
std::string gasesOf(const ComputedDive& dive) {
    std::string text;
    PN<GasBlend> previous;
    for (const auto& phase : Phases::items(dive.getPhases())) {
        const NN<GasBlend>& gas = phase->getGasBlend();
        // Compares the gases by value. The null that `previous` begins with differs from the first
        // gas, so the text opens with the gas breathed at the start.
        if (!BaseObject::isEqualObjects(gas, previous))
            text += (text.empty() ? "" : ", ") +
                    std::string(
                        BaseString::stringWithFormat("%.4g %S", phase->getStartDepth(), gas->getShortName())
                            ->text());
        previous = gas;
    }
    return text;
}
} // namespace

// What the schedules rest on is checked by the sweep; here are the ones that once went wrong.
TEST(SaturationComputer, plansStopsAndGasSwitches) {
    BaseAutoreleasePool pool;
    const struct {
        const char* why;
        PlannedDive dive;
        // Depth in m and minutes of each stop. The first is often a fraction, as it only fills up
        // a minute of the dive: from 45 m to 24 m at 10 m/min takes 126 s, which leaves 54 s,
        // hence "24/0.9". From 60 m to 33 m it is 162 s and 18 s, hence "33/0.3".
        const char* stops;
        const char* gases;
        PlanSettings settings = {.low = 0.3, .high = 0.85};
    } rows[] = {
        {"one level", {{{45, 30}}}, "24/0.9 21/1 18/1 15/1 12/5 9/7 6/16 3/30", "0 Air"},
        {"a level at the last stop is part of it",
         {{{45, 30}, {3, 1}}},
         "24/0.9 21/1 18/1 15/1 12/5 9/7 6/16 3/29",
         "0 Air"},
        {"a level at another stop is part of it",
         {{{45, 30}, {6, 1}}},
         "24/0.9 21/1 18/1 15/1 12/5 9/7 6/15 3/30",
         "0 Air"},
        {"no way down for a stop",
         {{{45, 30}, {10, 5}}},
         "24/0.9 21/1 18/1 15/1 12/5 10/4.333 9/8.667 6/15 3/28",
         "0 Air"},
        {"a way of less than a second ends",
         {{{45, 30}, {0.16, 1}}},
         "24/0.9 21/1 18/1 15/1 12/5 9/7 6/16 3/30",
         "0 Air"},
        {"the gas of a level is breathed from where it can be",
         {{{45, 30, "Air"}, {6, 1, "Oxygen"}}, {"Air", "Oxygen"}},
         "24/0.9 21/1 18/1 15/1 12/5 9/7 6/5 3/10",
         "0 Air, 6 O2"},
        {"two gases to decompress with",
         {{{60, 25}}, {"Trimix 18/45", "EAN 50", "Oxygen"}},
         "33/0.3 30/1 27/1 24/1 21/1 18/1 15/2 12/3 9/6 6/8 3/14",
         "0 18/45, 21 50%, 6 O2"},
        {"a diver on the loop breathes the diluent, whatever the level names",
         {{{45, 30, "EAN 50"}}, {"Air", "EAN 50"}, DiveMode::Bailout},
         "21/0.6 18/1 15/1 12/1 9/3 6/6 3/14",
         "0 Air, 21 50%"},
        {"the first stop is the last one when that is deep enough",
         {{{18, 25}}},
         "5/1.7",
         "0 Air",
         {.low = 0.3, .high = 0.6, .lastStop = 5}},
        {"a gas that ends early is left on the way down, though the next one can't be breathed there yet",
         {{{100, 10}}, {"Trimix 10/60", "EAN 80"}},
         "54/0.4 51/1 48/1 45/1 42/1 39/1 36/1 33/1 30/1 27/1 24/2 21/4 18/7 15/13 12/21 9/10 6/17 3/34",
         "0 80%, 7 10/60, 9 80%"},
        {"on the way up from oxygen, no gas with too little of it",
         {{{70, 8}, {6, 60, "Oxygen"}, {5, 10}}, {"Trimix 10/70", "Oxygen"}},
         "36/0.6 33/1 30/1 27/1 24/1 21/1 18/1 15/1 12/6 9/11",
         "0 O2, 4 10/70, 6 O2"},
        {"no gas on the way up that is richer than the one of the level",
         {{{40, 15}, {14, 10, "EAN 32"}}, {"Air", "EAN 32", "EAN 50"}},
         "15/0.5 9/0.1667 6/1 3/1",
         "0 Air, 30 32%, 9 50%"},
        {"where no gas is good, a lean one comes before one that poisons",
         {{{60, 15}}, {"Trimix 8/70", "Oxygen"}},
         "36/0.6 30/2 24/5 18/15 12/123 6/58",
         "0 O2, 4 8/70, 6 O2",
         {.low = 0.3, .high = 0.85, .lastStop = 6, .stopStep = 6}},
        {"a level that names no gas has the one for its depth, not the one that is good at the surface",
         {{{18, 60}}, {"Trimix 15/55", "EAN 50"}},
         "9/2.1 6/3 3/9",
         "0 50%, 18 15/55, 9 50%"},
        {"a gas that is too lean at the next stop is left before it",
         {{{6, 20}}, {"Trimix 12/65", "EAN 50"}},
         "",
         "0 50%, 6 12/65, 6 50%"},
        {"at a lake air is breathed from the surface on",
         {{{18, 60}}, {"Air", "EAN 50"}, DiveMode::OpenCircuit, 3800},
         "9/0.1 6/7 3/25",
         "0 Air, 9 50%"},
        {"at a lake the gas of the level from the surface on, though it is a little lean there",
         {{{60, 25, "Trimix 18/45"}}, {"Trimix 18/45", "EAN 50"}, DiveMode::OpenCircuit, 372},
         "33/0.3 30/1 27/1 24/1 21/1 18/1 15/2 12/4 9/6 6/11 3/24",
         "0 18/45, 21 50%"},
        {"higher up it holds too little oxygen to begin with",
         {{{60, 25, "Trimix 18/45"}}, {"Trimix 18/45", "EAN 50"}, DiveMode::OpenCircuit, 1300},
         "33/0.3 30/1 27/1 24/1 21/1 18/2 15/2 12/4 9/7 6/14 3/34",
         "0 50%, 18 18/45, 21 50%"},
        {"down from a shallow level on its gas, as long as the one of the next level is lean",
         {{{60, 15, "Trimix 10/70"}, {7, 10, "EAN 50"}, {60, 10, "Trimix 10/70"}},
          {"Trimix 10/70", "EAN 50"}},
         "36/0.6 33/1 30/1 27/1 24/1 21/1 18/1 15/1 12/2 9/4 "
         "36/0.2833 33/1 30/1 27/1 24/1 21/1 18/1 15/3 12/6 9/9 6/18 3/37",
         "0 50%, 18 10/70, 21 50%, 18 10/70, 21 50%"},
        {"one stop at 20 ft, and one with the level at 30 ft, though a host sends a little less for both",
         {{{150 * foot, 25}, {9.1439, 2}}},
         "21.34/0.3333 18.29/1 15.24/1 12.19/3 9.144/3 6.096/52",
         "0 Air",
         {.low = 0.3, .high = 0.85, .units = UnitsMode::Imperial, .lastStop = 6.0959}},
    };
    // The parameters are built anew for each row; with shared ones the rows would become a series
    // of dives, each loaded by those before it.
    for (const auto& row : rows) {
        const NN<ComputedDive> dive = planned(computationParameters(row.settings), row.dive);
        EXPECT_EQ(stopsOf(*dive), row.stops) << row.why;
        EXPECT_EQ(gasesOf(*dive), row.gases) << row.why;
    }
}

// Between the dives he breathes the air of the place.
TEST(SaturationComputer, aDayAtAMountainLakeNeedsNoLongerStopsFromDiveToDive) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    const PlannedDive dive{{{18, 45}}, {"Air"}, DiveMode::OpenCircuit, 2700, 120};
    const NN<ComputedDive> first = planned(parameters, dive);
    // Only adds the second dive to the parameters; its result isn't needed, because the next call
    // computes all three again.
    planned(parameters, dive);
    const NN<ComputedDive> third = planned(parameters, dive);
    // The comparison is strict, so a third dive that takes just as long as the first fails too.
    EXPECT_LT(third->getTotalDuration(ComputedDive::StopTimes::Exact),
              first->getTotalDuration(ComputedDive::StopTimes::Exact));
}

namespace {
// What a diver is shown at a depth after the levels.
SaturationComputer::CurrentDeco decoAt(double depth, double firstStopDepth, const PlanSettings& settings,
                                       const std::vector<PlannedLevel>& levels) {
    const auto computer = makeObject<SaturationComputer>(computationParameters(settings));
    // Without levels of its own: the instructions come from the loop below, and the surface is
    // never run, so the dive is still in progress when its ascent is asked for.
    const NN<DiveParameters> dive = diveParameters({});
    computer->prepareDive(dive, SaturationComputer::Start::Afresh);
    for (const PlannedLevel& level : levels)
        computer->runInstruction(level.depth, level.minutes * 60, nullptr, 1);
    // These are the tissues at the end of the last level. When `depth` is shallower than that
    // level, the diver has come up without losing any gas on the way, which is how missed stops
    // are simulated.
    const NN<Tissues> tissues = computer->getComputedDive()->getTissuesEndOfDive();
    const Owned<BaseObject> before = tissues->copy();
    const auto deco =
        computer->computeCurrentDiveDeco(dive, tissues, GasBlend::air(), depth, false, firstStopDepth);
    // The computer has to work on a copy. These tissues belong to the dive in progress, and a
    // display that asks again and again would otherwise load them each time.
    EXPECT_TRUE(tissues->isEqual(*before));
    return deco;
}
} // namespace

TEST(SaturationComputer, showsADiverTheStopsThatAreLeft) {
    BaseAutoreleasePool pool;
    // After 25 min at 40 m some 35 min of stops are due, also for a diver who has missed them, and whatever
    // the anchor that an earlier ascent of the dive has left.
    for (const double depth : {20.0, 9.0, 6.0, 3.1, 1.0, 0.1, 0.0})
        for (const double firstStopDepth : {0.0, 9.0, 15.0}) {
            const auto deco = decoAt(depth, firstStopDepth, {0.3, 0.85}, {{40, 25}});
            // Holds even at 1 m or at the surface, since findNextStop limits a stop to the current
            // depth only for a plan, not for a live diver.
            EXPECT_GE(deco.firstStopDepth, 9) << depth;
            EXPECT_EQ(deco.noDecompressionTime, 0);
            EXPECT_GT(deco.timeToSurface, 30 * 60) << depth;
            EXPECT_LT(deco.timeToSurface, 48 * 60) << depth;
        }
    // A diver who sits at the last stop is not sent up.
    const auto lastStop = decoAt(3, 15, {0.3, 0.85}, {{40, 25}, {3, 1}});
    EXPECT_EQ(lastStop.firstStopDepth, 3);
    // The level has spent one minute at 3 m, which is only a small part of the last stop, so
    // several minutes must remain.
    EXPECT_GT(lastStop.firstStopTime, 5 * 60);
    // Nor is he left without an answer where a stop would never end.
    EXPECT_GE(decoAt(20, 0, {.low = 0.3, .high = 0.7, .lastStop = 9}, {{40, 25}}).timeToSurface, 30 * 3600);

    const auto early = decoAt(18, 0, {1, 1}, {{18, 10}});
    EXPECT_EQ(early.firstStopDepth, 0);
    EXPECT_NEAR(early.timeToSurface, 108, 1e-9); // at 10 m/min
    // At 18 m the limit is about 57 min in all, and 10 of them are spent: 47 min, or 2820 s, give
    // or take a minute.
    EXPECT_NEAR(early.noDecompressionTime, (57 - 10) * 60, 60);
}

TEST(SaturationComputer, eachPhaseKeepsTheTissuesItBeganWith) {
    BaseAutoreleasePool pool;
    const NN<ComputedDive> dive = planned(computationParameters(0.3, 0.85), {{{40, 25}}});
    constexpr double saturated = 76152.05; // Pa: air at sea level without its water vapour
    // The start of the dive must hold its own tissues. If it shared them with the phases, the
    // loading of the dive would show up here.
    for (const auto& tissue : Tissues::items(dive->getTissuesStartOfDive()))
        EXPECT_NEAR(tissue->getN2Loading(), saturated, 1e-6);
    std::vector<double> fastest;
    // Phases 0, 1 and 2 are the descent, the level and the first part of the ascent. Each holds
    // the tissues from before its own loading, so entry 1 shows the effect of the descent and
    // entry 2 that of the level.
    for (const auto& phase : Phases::items(dive->getPhases()))
        fastest.push_back(Tissues::objectAtIndex(phase->getTissues(), 0)->getN2Loading());
    EXPECT_NEAR(fastest[0], saturated, 1e-6);
    EXPECT_LT(fastest[0], fastest[1]);
    EXPECT_LT(fastest[1], fastest[2]);
    // The last phase begins after the stops, when this compartment has given off part of what it
    // held at the end of the level.
    EXPECT_GT(fastest[2], fastest.back()); // on the way up
}

TEST(SaturationComputer, theLoopHoldsTheSetPointOfEachPart) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    parameters->setSetPointFirstDescent(0.8);
    parameters->setSetPointBottom(1.2);
    parameters->setSetPointDeco(1.5);
    const NN<ComputedDive> dive =
        planned(parameters, {{{45, 40}}, {"Air"}, DiveMode::ClosedCircuitRebreather});
    for (const auto& [type, setPoint] :
         {std::pair(PhaseType::Descent, 0.8), {PhaseType::Level, 1.2}, {PhaseType::DecoStop, 1.5}}) {
        // ascendWithStops changes to the decompression setpoint only in the round after a stop, so
        // the first stop is still made on the earlier one. The last stop is therefore the one to
        // look at.
        const PN<Phase> last = Phases::lastObject(dive->getPhasesOfType(type)); // the first stop comes before
        // Null when the dive has no phase of the type; the assertion then ends the test before the
        // pointer is used.
        ASSERT_TRUE(last);
        EXPECT_EQ(last->getCCRSetPoint(), setPoint);
    }
}

TEST(SaturationComputer, aDilutedLoopIsMoreNarcoticThanItsDiluent) {
    BaseAutoreleasePool pool;
    const NN<ComputedDive> dive = planned(computationParameters(0.3, 0.85),
                                          {{{60, 20}}, {"Trimix 10/70"}, DiveMode::ClosedCircuitRebreather});
    // Phase 0 is the descent. At 60 m, about 7 atm, the diluent alone has 30 % of oxygen and
    // nitrogen, or 2.1 atm, as much as air at 11 m. The setpoint adds oxygen in place of part of
    // the helium, which makes the level count as deeper.
    const PN<Phase> level = Phases::objectAtIndex(dive->getPhases(), 1);
    const PN<BaseDictionary> depth = BaseDictionary::dictionaryForKey(level->saveToDictionary(), "END");
    // NAN stands in for a missing value, and as it is near no number, the check then fails.
    EXPECT_NEAR(BaseDictionary::doubleForKey(depth, "value", NAN), 15.7, 0.05); // 11 m without the setpoint
}

namespace {
// The longest whole minutes at a depth (m), the way down included, that need no stop.
double longestWithoutStop(double depth, DecompressionModel model, UnitsMode mode) {
    // Starts with enough minutes for the way down: at 190 ft, 57.9 m, that is 4 + 1 = 5. The
    // answer can't be lower than one minute less than this start. There is no upper end, so the
    // depth must be one that needs a stop sooner or later.
    for (double minutes = std::ceil(depth / 18) + 1;; ++minutes) {
        BaseAutoreleasePool pool;
        // New in each round, because planned() would otherwise append every longer dive to the
        // shorter ones. Gradient factors of 1 allow the full M-value, as the published limits do
        // not add a margin of this kind.
        const NN<ComputationParameters> parameters = computationParameters(1, 1);
        parameters->setDecompressionModel(model);
        parameters->setUnitsMode(mode);
        // The first duration with a stop is one minute too long: a stop at 64 min means a limit of
        // 63.
        if (!stopsOf(*planned(parameters, {{{depth, minutes}}})).empty())
            return minutes - 1;
    }
}
} // namespace

TEST(SaturationComputer, staysCloseToPublishedLimits) {
    // Bühlmann's table for air of 1986. It rounds to the safe side, most of all for long dives.
    constexpr double buhlmann[][2] = {{15, 75}, {18, 51}, {21, 35}, {24, 25}, {27, 20},
                                      {30, 17}, {33, 14}, {36, 12}, {39, 10}, {42, 9}};
    // The tolerance grows with the time: 2.26 min for the 9 min at 42 m, but 11.5 min for the 75
    // min at 15 m.
    for (const auto& [depth, minutes] : buhlmann)
        EXPECT_NEAR(longestWithoutStop(depth, DecompressionModel::ZH16C, UnitsMode::Metric), minutes,
                    1 + 0.14 * minutes)
            << depth << " m";

    // The no-decompression limits of the US Navy Diving Manual, revision 7, which come from VVal-79.
    constexpr double navy[][2] = {{40, 163}, {50, 92},  {60, 63},  {70, 48},  {80, 39}, {90, 33}, {100, 25},
                                  {110, 20}, {120, 15}, {130, 12}, {140, 10}, {150, 8}, {160, 7}, {190, 5}};
    for (const auto& [feet, minutes] : navy)
        EXPECT_NEAR(longestWithoutStop(feet * foot, DecompressionModel::ThalmannVVal79, UnitsMode::Imperial),
                    minutes, 1)
            << feet << " ft";
}

TEST(SaturationComputer, tellsWhatItCannotPlan) {
    BaseAutoreleasePool pool;
    using enum DecompressionModel;
    constexpr auto closedCircuit = DiveMode::ClosedCircuitRebreather;
    const struct {
        DecompressionModel model;
        // The two helium rows for VVal-79 differ in where the helium is: in a tank on open
        // circuit, and only in the diluent on the loop. Both places have to be checked.
        PlannedDive dive;
        // A message key, not a text for the diver. In the row for 60 m, Trimix 8/70 gives only
        // 0.15 atm of oxygen at 9 m, where pure oxygen gives 1.9 atm, so nothing is left to
        // breathe. The similar dive among the schedules succeeds because its stops lie at 12 m and
        // 6 m.
        const char* message;
        // In m. From a last stop at 9 m the way to the surface doesn't become free within 108000
        // s, the time at which ascendWithStops refuses a plan.
        double lastStop = 3;
    } rows[] = {
        {ZH16C, {{{40, 1}}}, "DURATION_TOO_SHORT"},
        {ZH16C, {{{40, 25}}}, "STOP_WITHOUT_END", 9},
        {ZH16C, {{{60, 30}}, {"Trimix 8/70", "Oxygen"}}, "NO_SUITABLE_GAS"}, // at 9 m
        {ThalmannVVal79,
         {.levels = {{40, 20}}, .gases = {"Trimix 21/35", "EAN 50"}, .diluent = "Air"},
         "MODEL_NO_HELIUM"},
        {ThalmannVVal79,
         {.levels = {{40, 20}}, .gases = {"EAN 32"}, .mode = closedCircuit, .diluent = "Trimix 18/45"},
         "MODEL_NO_HELIUM"},
        {ThalmannXValHe9_023, {{{40, 20}}, {"Heliox 20/80"}}, "MODEL_HELIOX_CCR_ONLY"},
        {ThalmannXValHe9_040, {{{40, 20}}, {"Trimix 18/45"}, closedCircuit}, "MODEL_HELIOX_CCR_ONLY"},
        {ThalmannXValHe9_050, {{{92, 20}}, {"Heliox 12/88"}, closedCircuit}, "MODEL_HELIOX_MAX_DEPTH"},
    };
    for (const auto& row : rows) {
        const PlanSettings settings{.low = 0.3, .high = 0.7, .model = row.model, .lastStop = row.lastStop};
        const NN<ComputedDive> dive = planned(computationParameters(settings), row.dive);
        EXPECT_FALSE(dive->isComputed());
        // Has to end the test, since the next lines read the first issue.
        ASSERT_FALSE(dive->getIssues().empty());
        EXPECT_EQ(dive->getIssues()[0].severity, ValidationSeverity::Error);
        EXPECT_EQ(dive->getIssues()[0].reason->text(), row.message);
    }
}
