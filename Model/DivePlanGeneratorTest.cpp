/*
 * Tests the plans from end to end: short literals describe a dive, a generator computes it, and
 * the labels, the stops or parts of the JSON are compared. Many checks set two computations
 * against each other instead of using a stored figure, so they state a rule and not a number. The
 * gas planning tests hold the issues of the plans against the longest bottom time, and the table
 * tests hold a cell against the summary of the same dive. Each test opens a pool before it makes
 * its objects.
 */
#include "Model/DivePlanGenerator.h"

#include "Core/Utility/JSONTest.h"
#include "Model/DiveTableGenerator.h"
#include "Model/PlannedDiveTest.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {
// The stored form of a quantity. The tests give distances in metres and times in seconds.
NN<BaseDictionary> unitValue(double value, const char* type) {
    return BaseDictionary::dictionaryWithKeysAndValues({{"value", value}, {"type", type}});
}

// The dive with some of its stored values replaced.
NN<DiveParameters> with(const NN<DiveParameters>& dive, const NN<BaseDictionary>& values) {
    // Goes through the stored form, as a host does. The dive that was passed in is itself changed
    // and returned, so callers hand over one made for the purpose.
    const NN<BaseDictionary> dictionary = dive->encodeToDictionary().nonNull();
    for (const auto& [key, value] : BaseDictionary::entries(values))
        dictionary->setObjectForKey(value, key);
    dive->decodeFromDictionary(dictionary);
    return dive;
}

// Joins the labels in the order of the plans, so that one comparison checks which plans there are,
// how many and in what order.
std::string labelsOf(const DivePlanGenerator& generator) {
    std::string labels;
    for (const auto& plan : ComputedDives::items(generator.getPlans()))
        labels += (labels.empty() ? "" : "; ") + std::string(plan->getIdentifier()->text());
    return labels;
}
} // namespace

// Each row names a dive, what is added to its stored form, and the labels to expect. The dive is
// then planned twice with the same objects.
TEST(DivePlanGeneratorTest, plansTheVariantsOfADive) {
    BaseAutoreleasePool pool;
    // 180 s, which the label has to show as 3 min.
    const auto contingencies = BaseDictionary::dictionaryWithKeysAndValues(
        {{"Contingency_depth", unitValue(3, "distance")}, {"Contingency_time", unitValue(180, "time")}});
    const auto fullGradient = BaseDictionary::dictionaryWithKeysAndValues({{"Contingency_GF100", true}});
    const PlannedDive air{{{40, 25}}};
    // Two levels, so that there are two ways out to choose from, and still a single plan is
    // labelled "Bailout".
    const PlannedDive rebreather{
        {{45, 20}, {20, 10}}, {"Trimix 18/45", "EAN 50"}, DiveMode::ClosedCircuitRebreather};
    const struct {
        PlannedDive dive;
        PN<BaseDictionary> values;
        const char* labels;
        // Rows that name no model use ZH16C. The one with ThalmannVVal79 asks for GF100 all the
        // same and must not get it, as that model has no gradient factors.
        DecompressionModel model = DecompressionModel::ZH16C;
    } cases[] = {
        {air, nullptr, "NORMAL"},
        {air, contingencies, "NORMAL; + 3 m; + 3 min; + 3 m/+ 3 min"},
        {air, fullGradient, "NORMAL; GF100"},
        {air, fullGradient, "NORMAL", DecompressionModel::ThalmannVVal79},
        {{{{40, 25}}, {"Air", "EAN 50"}}, nullptr, "NORMAL; (-) Nitrox 50"},
        {{{{40, 25}}, {"Air", "EAN 50", "Oxygen"}},
         nullptr,
         "NORMAL; (-) OXYGEN; (-) Nitrox 50; ALL_DECO_GAS_LOST"},
        {rebreather, fullGradient, "CCR; CCR - GF100; Bailout; Bailout - GF100"},
    };
    for (const auto& [dive, values, labels, model] : cases) {
        // The low factor is above the high one, so all rows run with this unusual order.
        const NN<ComputationParameters> parameters =
            computationParameters(PlanSettings{.low = 0.9, .high = 0.85}); // a host can ask for that
        parameters->setDecompressionModel(model);
        // With an earlier dive in the series the plans depend on more than the dive itself, and a
        // change to the shared parameters would show.
        parameters->addDive(diveParameters({{{20, 20}}}));
        // The variants need other gradient factors or another model for a while. This text is the
        // proof that such changes were made on a copy.
        const std::string before = json(parameters->encodeToDictionary());
        const auto planned = values ? with(diveParameters(dive), values.nonNull()) : diveParameters(dive);
        const auto generator = makeObject<DivePlanGenerator>(parameters, planned);
        EXPECT_EQ(labelsOf(*generator), labels);
        // The same objects serve the next plan, which must come out the same.
        EXPECT_EQ(json(parameters->encodeToDictionary()), before);
        // Comparing the whole result also catches a dive that was made deeper, longer or poorer in
        // gases by its own variants.
        EXPECT_EQ(json(makeObject<DivePlanGenerator>(parameters, planned)->getResultDictionary()),
                  json(generator->getResultDictionary()));
    }
}

// The gas that a level names may be the one that is lost.
TEST(DivePlanGeneratorTest, aLostGasIsNotBreathed) {
    BaseAutoreleasePool pool;
    // The level at 6 m asks for oxygen by name, so removing oxygen from the available gases isn't
    // enough unless the level also chooses anew.
    const auto generator = makeObject<DivePlanGenerator>(
        computationParameters(0.3, 0.85),
        diveParameters({{{40, 25, "Air"}, {6, 10, "Oxygen"}}, {"Air", "Oxygen"}}));
    // Stops the test here if the labels differ, since the plan at index 1 is read next.
    ASSERT_EQ(labelsOf(*generator), "NORMAL; (-) OXYGEN");
    const PN<ComputedDive> plan = ComputedDives::objectAtIndex(generator->getPlans(), 1);
    // 0.21 in each phase means that air is breathed all the way, at 6 m as well.
    for (const auto& phase : Phases::items(plan->getPhases()))
        EXPECT_EQ(phase->getGasBlend()->getOxygenFraction(), 0.21);
}

TEST(DivePlanGeneratorTest, allOtherGasesAreLeftWhenOneIsLost) {
    BaseAutoreleasePool pool;
    // Only the gases differ between the calls. The depth of 100 m leaves room for a bottom gas, a
    // travel gas and two for decompression.
    const auto plans = [](std::vector<const char*> gases) {
        const auto dive = diveParameters({{{100, 15}}, std::move(gases)});
        return makeObject<DivePlanGenerator>(computationParameters(0.3, 0.85), dive)->getPlans();
    };
    // The first dive loses its oxygen, the second never had any. Both must come to the same stops,
    // which they would not if another gas went missing together with the oxygen.
    const auto withOxygen = plans({"Trimix 10/70", "Trimix 18/45", "EAN 50", "Oxygen"});
    const auto withoutOxygen = plans({"Trimix 10/70", "Trimix 18/45", "EAN 50"});
    const PN<ComputedDive> lost = ComputedDives::objectAtIndex(withOxygen, 1);
    ASSERT_EQ(lost->getIdentifier()->text(), "(-) OXYGEN");
    // Index 1 is the first variant of the one dive, index 0 the plan itself of the other.
    EXPECT_EQ(stopsOf(*lost), stopsOf(*ComputedDives::objectAtIndex(withoutOxygen, 0)));
}

TEST(DivePlanGeneratorTest, modelsOfTheLoopAloneBailOutByAnother) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    // A model that computes the closed circuit only, so the exit has to come from Bühlmann's.
    parameters->setDecompressionModel(DecompressionModel::ThalmannXValHe9_040);
    const auto generator =
        makeObject<DivePlanGenerator>(parameters, diveParameters({.levels = {{50, 20}},
                                                                  .gases = {"Trimix 18/45"},
                                                                  .mode = DiveMode::ClosedCircuitRebreather,
                                                                  .diluent = "Heliox 12/88"}));
    EXPECT_EQ(labelsOf(*generator), "CCR; Bailout");
    // The note shows the factors 0.3 and 0.85 as whole per cents, and tells the reader that
    // another model was used.
    EXPECT_THAT(json(generator->getResultDictionary()), HasSubstr("BAILOUT_BUHLMANN|(GF 30/85)"));
    // The switch to ZH16C for the exit must not reach the parameters of the caller.
    EXPECT_EQ(parameters->getDecompressionModel(), DecompressionModel::ThalmannXValHe9_040);
}

// Who leaves the loop at 60 m breathes more of the bottom gas, who does it at 45 m later has more stops.
TEST(DivePlanGeneratorTest, theGasToBailOutWithLastsFromEachLevel) {
    BaseAutoreleasePool pool;
    // Without GF100 the bailout is the last plan. It carries the most that any exit needs of each
    // gas, and the lambda reads one gas out of that.
    const auto litres = [](const std::vector<PlannedLevel>& levels, const char* gas) {
        const auto generator = makeObject<DivePlanGenerator>(
            computationParameters(0.3, 0.85),
            diveParameters({levels, {"Trimix 18/45", "EAN 50"}, DiveMode::ClosedCircuitRebreather}));
        const PN<ComputedDive> bailout = ComputedDives::lastObject(generator->getPlans());
        return bailout->getRequiredVolumeForGases(BaseArray::arrayWithObjects({gasNamed(gas)}));
    };
    // The exit from 60 m sets the need for the bottom gas with or without the second level. It is
    // the same figure from the same computation, so it can be compared exactly.
    EXPECT_EQ(litres({{60, 20}, {45, 15}}, "Trimix 18/45"), litres({{60, 20}}, "Trimix 18/45"));
    // The need for EAN 50 comes from the later exit. Together with the line above this shows that
    // the gases of one plan may come from different exits.
    EXPECT_GT(litres({{60, 20}, {45, 15}}, "EAN 50"), litres({{60, 20}}, "EAN 50"));
}

TEST(DivePlanGeneratorTest, aRefusedDiveIsNoGoodDive) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    parameters->setDecompressionModel(DecompressionModel::ThalmannVVal79); // knows no helium
    const NN<DiveParameters> dive = diveParameters({{{50, 20}}, {"Trimix 18/45"}});
    const auto result = makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary();
    // One summary and no more: a single gas, no contingencies and open circuit leave no variant to
    // add.
    EXPECT_EQ(json(BaseDictionary::objectForKey(result, "dive_plan_summaries")),
              R"([{"color":"#ff8000","deco_value":"-","warning":"DIVE_NOT_COMPUTED"}])");
    // The shortest time is refused already, so the search ends with 0 and gives no longer time a
    // try.
    EXPECT_EQ(json(DivePlanGenerator::computeMaxBottomTime(parameters, dive, 50)),
              R"({"bottom_time":0,"depth":50,"limited_by":{"kind":"NONE"}})");
}

// Nobody knows what a dive that was refused leaves in the tissues.
TEST(DivePlanGeneratorTest, aDiveAfterARefusedOneIsRefused) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    parameters->setDecompressionModel(DecompressionModel::ThalmannVVal79);
    // It is this earlier dive that has helium. The one planned after it is on plain air, which the
    // model would accept by itself.
    parameters->addDive(diveParameters({{{40, 30}}, {"Trimix 21/35"}}));
    const NN<DiveParameters> dive = diveParameters({{{30, 30}}, {"Air"}});
    dive->setSurfaceIntervalDuration(1800);
    // Used for the plan and for the table, which have to refuse the dive in the same words.
    constexpr char notComputed[] = R"({"color":"#ff8000","deco_value":"-","warning":"DIVE_NOT_COMPUTED"})";
    const auto plan = makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary();
    EXPECT_EQ(json(BaseDictionary::objectForKey(plan, "dive_plan_summaries")),
              "[" + std::string(notComputed) + "]");
    EXPECT_THAT(json(plan), HasSubstr("PREVIOUS_DIVE_NOT_COMPUTED"));
    // From 5 to 60 min in steps of 5, and not one cell may show a figure.
    const auto table = makeObject<DiveTableGenerator>(parameters, dive, 300, 3600)->getResultDictionary();
    for (const auto& cell : BaseArray::items(BaseDictionary::arrayForKey(table, "dives")))
        ASSERT_EQ(json(cell), notComputed);
    // A shorter bottom time doesn't help when the trouble lies in the dive before.
    EXPECT_EQ(json(DivePlanGenerator::computeMaxBottomTime(parameters, dive, 30)),
              R"({"bottom_time":0,"depth":30,"limited_by":{"kind":"NONE"}})");
}

TEST(DivePlanGeneratorTest, theSummaryWarnsOfALeanGas) {
    BaseAutoreleasePool pool;
    // The oxygen pressure at the surface decides, not that at depth: 0.10 is less than 0.16 and
    // gives the warning, 0.17 is between 0.16 and 0.18 and gives the caution. Altitude by itself
    // is no reason for either, nor is a lean mix on the loop.
    const struct {
        PlannedDive dive;
        const char* warning;
        const char* color;
    } cases[] = {
        {{{{10, 5}}, {"Trimix 10/70"}}, "WARNING PPO2 0.10 < 0.16\n", "#ff8000"},
        {{{{20, 10}}, {"Trimix 17/30"}}, "CAUTION PPO2 0.17 < 0.18\n", "#ffff00"},
        {{{{20, 10}}, {"Trimix 18/45"}}, "", "#b0e46e"},
        {{{{20, 10}}, {"Trimix 18/45"}, DiveMode::OpenCircuit, 100}, "", "#b0e46e"}, // 0.178
        {{{{20, 10}}, {"Air"}, DiveMode::OpenCircuit, 3000}, "", "#b0e46e"},         // the air of that place
        {{{{50, 10}}, {"Trimix 10/70"}, DiveMode::ClosedCircuitRebreather}, "", "#5cc7f7"},
    };
    for (const auto& [planned, warning, color] : cases) {
        const auto generator =
            makeObject<DivePlanGenerator>(computationParameters(0.5, 0.85), diveParameters(planned));
        // The first summary is that of the plan itself.
        const PN<BaseDictionary> summary = asBaseDictionary(BaseArray::objectAtIndex(
            BaseDictionary::arrayForKey(generator->getResultDictionary(), "dive_plan_summaries"), 0));
        EXPECT_EQ(BaseDictionary::stringForKey(summary, "warning")->text(), warning) << planned.gases[0];
        EXPECT_EQ(BaseDictionary::stringForKey(summary, "color")->text(), color) << planned.gases[0];
    }
}

TEST(DivePlanGeneratorTest, theSummaryCountsTheOxygenOfTheWholeDay) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.5, 0.85);
    // The long dive before uses up most of the day's oxygen allowance, and the planned one takes
    // the total beyond it.
    parameters->addDive(diveParameters({{{30, 120}}, {"EAN 36"}}));
    const auto dive = diveParameters({{{30, 40}}, {"EAN 36"}, DiveMode::OpenCircuit, 0, 10});
    const std::string summaries = json(BaseDictionary::objectForKey(
        makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary(), "dive_plan_summaries"));
    // The expected texts stop in the middle of a number, so further digits may follow: about 0.2
    // for this dive alone, and 1 or more for the day in the warning below.
    EXPECT_THAT(summaries, HasSubstr(R"("CNS":0.2)")); // of this dive
    EXPECT_THAT(summaries, HasSubstr(R"("color":"#ff8000")"));
    EXPECT_THAT(summaries, HasSubstr("WARNING CNS 1"));
}

// On the loop all is well, but the way up begins on a gas that causes convulsions there.
TEST(DivePlanGeneratorTest, theSummaryWarnsOfABailoutGasThatIsTooRich) {
    BaseAutoreleasePool pool;
    const NN<DiveParameters> dive = diveParameters({{{43, 10}}, {"Air"}, DiveMode::Bailout});
    const auto gases = makeObject<BaseArray>();
    // EAN 80 is the only gas on offer, so the way up has to begin on it: 0.8 of about 5.3 bar at
    // 43 m gives the 4.23 of the warning.
    gases->addObject(gasNamed("EAN 80"));
    dive->setGasBlendsAvailable(gases);
    const std::string plan =
        json(makeObject<DivePlanGenerator>(computationParameters(0.5, 0.85), dive)->getResultDictionary());
    EXPECT_THAT(plan, HasSubstr("WARNING PPO2 4.23 > 1.6"));
}

TEST(DivePlanGeneratorTest, warnsInTheUnitsOfThePlan) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.5, 0.85);
    parameters->setUnitsMode(UnitsMode::Imperial);
    const std::string plan =
        json(makeObject<DivePlanGenerator>(parameters, diveParameters({{{50, 20}}}))->getResultDictionary());
    // 50 m are 164.04 ft. The title and the issue both have to convert the depth and round it
    // alike.
    EXPECT_THAT(plan, HasSubstr("20 min @ 164 ft"));
    EXPECT_THAT(plan, HasSubstr(R"("_message":"END_OVER_THAN 164 ft )"));
}

TEST(DivePlanGeneratorTest, nitrox50BelongsToItsStopInAnyUnits) {
    BaseAutoreleasePool pool;
    // 70 ft are 21.3 m, slightly deeper than 21 m. EAN 50 comes to about 1.57 bar there and 1.55
    // at 21 m, and neither may count as too high.
    for (const UnitsMode units : {UnitsMode::Metric, UnitsMode::Imperial}) { // 21 m or 70 ft
        const auto parameters = computationParameters(PlanSettings{.low = 0.3, .high = 0.85, .units = units});
        const auto dive = diveParameters({{{45, 25}}, {"Air", "EAN 50"}});
        EXPECT_THAT(json(makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary()),
                    Not(HasSubstr("PPO2_TOO_HIGH")));
    }
}

TEST(DivePlanGeneratorTest, aStoredPlanIsTheSameDive) {
    BaseAutoreleasePool pool;
    const auto parameters =
        computationParameters(PlanSettings{.low = 0.3, .high = 0.85, .units = UnitsMode::Imperial});
    // Compares the stops of the plan itself, which would shift if the depth or the time of a level
    // did.
    const auto stopsFor = [&](const NN<DiveParameters>& dive) {
        const auto plans = makeObject<DivePlanGenerator>(parameters, dive)->getPlans();
        return stopsOf(*ComputedDives::objectAtIndex(plans, 0));
    };
    // 130 ft are 39.624 m and 70 ft are 21.336 m. Depths like these would not survive a rounding
    // to whole metres.
    const auto dive = diveParameters({{{130 * foot, 30}, {70 * foot, 20}}});
    const auto stored = makeObject<DiveParameters>();
    // Goes through the JSON text and not just the dictionary, so the way numbers are written and
    // read is tested as well.
    stored->decodeFromDictionary(parsed(json(dive->encodeToDictionary())));
    EXPECT_EQ(stopsFor(dive), stopsFor(stored));
}

// The descent to 40 m takes 2 min.
TEST(DivePlanGeneratorTest, aLevelThatIsOnlyTouchedCounts) {
    BaseAutoreleasePool pool;
    // Returns the first rock bottom volume of the plan itself, for a first level of the given
    // length and ten more minutes at 20 m.
    const auto rockBottomFor = [](double minutes) {
        const auto dive = diveParameters({.levels = {{40, minutes}, {20, 10}}, .cylinders = {{"Air", 12}}});
        const auto generator = makeObject<DivePlanGenerator>(computationParameters(0.3, 0.85), dive);
        EXPECT_THAT(json(generator->getResultDictionary()), HasSubstr(R"("title":"12 min @ 40 m")"));
        const PN<BaseDictionary> planning =
            ComputedDives::objectAtIndex(generator->getPlans(), 0)->getGasPlanning();
        const PN<BaseArray> volumes = BaseDictionary::arrayForKey(planning, "rock_bottom");
        return BaseDictionary::doubleForKey(asBaseDictionary(BaseArray::objectAtIndex(volumes, 0)), "volume",
                                            0);
    };
    // With 2 min the level ends at the moment the descent does. If it were dropped, the figure
    // would be that of 20 m and far from the one for 2.001 min, where the level surely exists.
    EXPECT_NEAR(rockBottomFor(2), rockBottomFor(2.001), 0.1);
}

TEST(DivePlanGeneratorTest, findsTheLongestBottomTime) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    // The depth in the call replaces the 35 m of the dive. At 10 m nothing speaks against the
    // longest time on offer, so the answer is 180 and no kind of limit.
    EXPECT_EQ(json(DivePlanGenerator::computeMaxBottomTime(parameters, diveParameters({{{35, 10}}}), 10)),
              R"({"bottom_time":180,"depth":10,"limited_by":{"kind":"NONE"}})");
    // The cylinder has to keep 5e6 Pa, or 50 bar, and that is what ends this dive.
    const NN<DiveParameters> dive =
        diveParameters({.levels = {{35, 10}}, .cylinders = {{"Air", 12, "BOTTOM", "PRESSURE", 5e6}}});
    const NN<BaseDictionary> limited = DivePlanGenerator::computeMaxBottomTime(parameters, dive, 35);
    EXPECT_THAT(json(limited), HasSubstr(R"("limited_by":{"gas":"AIR","kind":"ROCK_BOTTOM"})"));
    // One minute more is too long, and what it answers is not.
    const int32_t longest = BaseDictionary::intForKey(limited, "bottom_time");
    // The answer must be the exact border: a full plan of that time has no such issue, and a plan
    // one minute longer has it.
    for (const int32_t minutes : {longest, longest + 1}) {
        dive->getDeepestInstruction()->setDuration(minutes * 60);
        const std::string plan = json(makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary());
        EXPECT_EQ(plan.find("BELOW_ROCK_BOTTOM") != std::string::npos, minutes > longest) << minutes;
    }
}

namespace {
// The plans with what is wrong with their gas: "CCR; Bailout: BAILOUT_INSUFFICIENT AIR".
std::string gasIssuesOf(const DivePlanGenerator& generator) {
    using enum IssueCode;
    // Other issues are left out of the text, so the rows below need not change with warnings that
    // have nothing to do with gas. A refusal is always told, with its reason.
    constexpr IssueCode codes[] = {GasNotCarried, GasInsufficient, BailoutInsufficient, BelowRockBottom};
    std::string text;
    for (const auto& plan : ComputedDives::items(generator.getPlans())) {
        text += (text.empty() ? "" : "; ") + std::string(plan->getIdentifier()->text());
        for (const DiveIssue& issue : plan->getIssues())
            if (issue.isRefusal())
                text += ": " + std::string(issue.reason->text());
            else if (std::ranges::find(codes, issue.code) != std::end(codes))
                text += ": " + std::string(nameOf(issue.code)->text()) + " " + std::string(issue.gas->text());
    }
    return text;
}

} // namespace

// A plan that says "enough" means enough, also for the longest bottom time.
TEST(GasPlanningTest, missesEveryGasThatIsMissing) {
    BaseAutoreleasePool pool;
    constexpr auto loop = DiveMode::ClosedCircuitRebreather;
    // Each row gives the issues of the plans and the answer for the longest bottom time, which
    // have to agree. A missing exit limits the time only where cylinders are listed, which is why
    // one row has NO_SUITABLE_GAS and still 51 min. Oxygen that isn't carried is told for the loop
    // but blocks nothing there, so the row with 7 min is limited by the Trimix.
    const struct {
        const char* why;
        PlannedDive dive;
        const char* issues;
        const char* longest;
    } rows[] = {
        {"the cylinder holds another gas",
         {.levels = {{30, 20}}, .gases = {"EAN 32"}, .cylinders = {{"EAN 30", 12}}},
         "NORMAL: GAS_NOT_CARRIED Nitrox 32",
         R"({"bottom_time":0,"depth":30,"limited_by":{"gas":"Nitrox 32","kind":"GAS"}})"},
        {"nobody carries the gas to decompress with",
         {.levels = {{45, 20}}, .gases = {"Air", "EAN 50"}, .cylinders = {{"Air", 80}}},
         "NORMAL: GAS_NOT_CARRIED Nitrox 50; (-) Nitrox 50",
         R"({"bottom_time":0,"depth":45,"limited_by":{"gas":"Nitrox 50","kind":"GAS"}})"},
        {"a reserve of 10 per cent, typed as 10, leaves nothing",
         {.levels = {{30, 20}}, .cylinders = {{"Air", 11, "BOTTOM", "PERCENT", 10}}},
         "NORMAL: GAS_INSUFFICIENT AIR",
         R"({"bottom_time":0,"depth":30,"limited_by":{"gas":"AIR","kind":"GAS"}})"},
        {"a way out of the last level, and none of the first",
         {.levels = {{60, 20}, {6, 10}}, .gases = {"Oxygen"}, .mode = loop, .diluent = "Trimix 18/45"},
         "CCR; Bailout: NO_SUITABLE_GAS",
         R"({"bottom_time":51,"depth":60,"limited_by":{"kind":"CNS"}})"}, // nobody asked for the gas
        {"a gas that is deadly near the surface",
         {.levels = {{80, 10}}, .gases = {"Trimix 10/70"}, .mode = loop, .cylinders = {{"Trimix 10/70", 80}}},
         "CCR: GAS_NOT_CARRIED OXYGEN; Bailout: NO_SUITABLE_GAS",
         R"({"bottom_time":0,"depth":80,"limited_by":{"kind":"BAILOUT"}})"},
        {"the exit that takes less gas in all lacks one",
         {.levels = {{60, 10}, {30, 90}},
          .gases = {"Trimix 18/45", "EAN 50"},
          .mode = loop,
          .cylinders = {{"Trimix 18/45", 5, "BAILOUT"}, {"EAN 50", 40, "BAILOUT"}}},
         "CCR: GAS_NOT_CARRIED OXYGEN; "
         "Bailout: BAILOUT_INSUFFICIENT Trimix 18/45: GAS_NOT_CARRIED OXYGEN",
         R"({"bottom_time":7,"depth":60,"limited_by":{"gas":"Trimix 18/45","kind":"BAILOUT"}})"},
        {"what feeds the loop can't be breathed off it",
         {.levels = {{40, 20}},
          .gases = {"Air", "Oxygen"},
          .mode = loop,
          .cylinders = {{"Air", 80, "DILUENT"}, {"Oxygen", 80, "OXYGEN"}}},
         "CCR; Bailout: BAILOUT_INSUFFICIENT AIR: BAILOUT_INSUFFICIENT OXYGEN",
         R"({"bottom_time":0,"depth":40,"limited_by":{"gas":"AIR","kind":"BAILOUT"}})"},
        {"enough for the loop and off it",
         {.levels = {{40, 20}},
          .gases = {"Air", "Oxygen"},
          .mode = loop,
          .cylinders = {{"Air", 3, "DILUENT"},
                        {"Oxygen", 3, "OXYGEN"},
                        {"Air", 80, "BAILOUT"},
                        {"Oxygen", 80, "BAILOUT"}}},
         "CCR; Bailout",
         R"({"bottom_time":91,"depth":40,"limited_by":{"kind":"CNS"}})"},
    };
    // The reason in each row is printed when a check fails, since the JSON alone wouldn't tell
    // which case it was.
    for (const auto& [why, planned, issues, longest] : rows) {
        const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
        const NN<DiveParameters> dive = diveParameters(planned);
        EXPECT_EQ(gasIssuesOf(*makeObject<DivePlanGenerator>(parameters, dive)), issues) << why;
        // The first level is the deepest one in all rows. The search puts its depth and time into
        // the deepest level, so here it varies the time and keeps the depth.
        const double depth = planned.levels[0].depth;
        EXPECT_EQ(json(DivePlanGenerator::computeMaxBottomTime(parameters, dive, depth)), longest) << why;
    }
}

TEST(GasPlanningTest, tellsThePressuresOfEachCylinder) {
    BaseAutoreleasePool pool;
    // Reads the cylinders of the plan itself, in the order in which the dive lists them; the
    // indices below rely on that.
    const auto pressuresFor = [](const PlannedDive& dive) {
        const auto generator =
            makeObject<DivePlanGenerator>(computationParameters(0.3, 0.85), diveParameters(dive));
        return BaseDictionary::arrayForKey(
            ComputedDives::objectAtIndex(generator->getPlans(), 0)->getGasPlanning(), "cylinders");
    };
    const auto value = [](const PN<BaseArray>& entries, uint32_t index, KeyRef key) {
        return BaseDictionary::doubleForKey(asBaseDictionary(BaseArray::objectAtIndex(entries, index)), key);
    };
    // Two cylinders of air, one twice the size of the other and with a different rule for its
    // reserve, and one of EAN 50.
    const PN<BaseArray> entries = pressuresFor({.levels = {{30, 20}},
                                                .cylinders = {{"Air", 12, "BOTTOM", "THIRDS"},
                                                              {"Air", 24, "BOTTOM", "PRESSURE", 5e6},
                                                              {"EAN 50", 7, "STAGE", "THIRDS"}}});
    ASSERT_EQ(BaseArray::count(entries), 3u);
    EXPECT_NEAR(value(entries, 1, "needed"), 2 * value(entries, 0, "needed"), 1e-6); // by what they hold
    // If 12 and 24 litres at the same pressure give in proportion to their contents, both end at
    // the same pressure.
    EXPECT_EQ(value(entries, 0, "end_pressure"), value(entries, 1, "end_pressure"));
    // The rule of thirds turns the dive with two thirds left: of 200 bar that is 133 bar, in
    // pascals here.
    EXPECT_NEAR(value(entries, 0, "turn_pressure"), 20000000 * 2 / 3.0, 1);
    const double rockBottom = value(entries, 0, "rock_bottom_pressure");
    // The pressure to keep is never below 50 bar in this plan, whatever the volume comes to.
    EXPECT_GE(rockBottom, 5000000);
    // The remainder is taken from the nearest multiple, so a value a hair below one also gives
    // almost 0 and not almost 1000000.
    EXPECT_NEAR(std::remainder(rockBottom, 1000000), 0, 1e-6); // whole tens of bar
    EXPECT_EQ(value(entries, 2, "needed"), 0);                 // the dive leaves it untouched
    EXPECT_EQ(value(entries, 2, "end_pressure"), 20000000);

    const PN<BaseArray> loop = pressuresFor({.levels = {{60, 20}},
                                             .gases = {"Trimix 18/45"},
                                             .mode = DiveMode::ClosedCircuitRebreather,
                                             .cylinders = {{"Oxygen", 3, "OXYGEN"}}});
    // The loop draws oxygen during the whole dive: at least 1 bar is gone when the ascent starts,
    // and still more at the end.
    EXPECT_LT(value(loop, 0, "ascent_start_pressure"), 19900000);
    EXPECT_LT(value(loop, 0, "end_pressure"), value(loop, 0, "ascent_start_pressure"));
}

// A stage cylinder can hold enough for one diver and too little for two.
TEST(GasPlanningTest, aCylinderIsFineWhenItHoldsTheRockBottom) {
    BaseAutoreleasePool pool;
    // Returns the full result as text for one stage cylinder and a time in seconds to solve a
    // problem, with the rest of the dive unchanged.
    const auto issuesWith = [](const PlannedCylinder& stage, double problemSolvingTime) {
        const NN<ComputationParameters> parameters = computationParameters(0.5, 0.75);
        const PN<BaseDictionary> stored = parameters->encodeToDictionary();
        // This setting is written into the nested dictionary of the stored parameters, which are
        // then read back into the same object.
        BaseDictionary::dictionaryForKey(stored, "Advanced_parameters")
            ->setObjectForKey(unitValue(problemSolvingTime, "time"), "Gas_planning_problem_solving_time");
        parameters->decodeFromDictionary(stored);
        const auto dive = diveParameters({.levels = {{45, 22}},
                                          .gases = {"Air", "EAN 50"},
                                          .cylinders = {{"Air", 80, "BOTTOM", "PRESSURE", 5e6}, stage}});
        return json(makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary());
    };
    // At 200 bar the pressure to keep, rounded to tens of bar, is no higher than that of the full cylinder.
    const std::string tooSmall = issuesWith({"EAN 50", 5.7, "STAGE"}, 60);
    EXPECT_THAT(tooSmall, HasSubstr(R"("status":"BELOW_ROCK_BOTTOM")"));
    EXPECT_THAT(tooSmall, HasSubstr("BELOW_ROCK_BOTTOM|Nitrox 50|(200 bar)"));
    // And here it is all that the full one has.
    const std::string justEnough = issuesWith({"EAN 50", 15.1, "STAGE", "PRESSURE", 0, 250}, 60);
    EXPECT_THAT(justEnough, Not(HasSubstr("BELOW_ROCK_BOTTOM")));
    // A negative time has to count as none, or it would lower the gas to keep.
    EXPECT_EQ(issuesWith({"EAN 50", 5.7, "STAGE"}, -9000), issuesWith({"EAN 50", 5.7, "STAGE"}, 0));
}

TEST(DiveTableGeneratorTest, everyCellIsThePlanOfThatDive) {
    BaseAutoreleasePool pool;
    const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
    // An earlier dive makes sure that the cells, too, start from what the series has left behind.
    parameters->addDive(diveParameters({{{30, 40}}, {"EAN 36"}}));
    for (const auto mode : {DiveMode::OpenCircuit, DiveMode::ClosedCircuitRebreather, DiveMode::Bailout}) {
        const NN<DiveParameters> dive = diveParameters({{{60, 30}}, {"Trimix 18/45", "EAN 50"}, mode, 0, 60});
        const auto plan = makeObject<DivePlanGenerator>(parameters, dive)->getResultDictionary();
        // Columns of 10, 20 and 30 min, so there are three cells to a row.
        const auto table = makeObject<DiveTableGenerator>(parameters, dive, 600, 1800)->getResultDictionary();
        // The rows are 3 m apart and begin at 3 m, so row 19 is 60 m, and column 2 is 30 min: cell
        // 19 * 3 + 2 = 59 is the planned dive. It must equal the first summary in each of the
        // three modes.
        EXPECT_EQ(
            json(BaseArray::objectAtIndex(BaseDictionary::arrayForKey(table, "dives"), 19 * 3 + 2)),
            json(BaseArray::objectAtIndex(BaseDictionary::arrayForKey(plan, "dive_plan_summaries"), 0)));
    }
}

TEST(DiveTableGeneratorTest, namesTheGasesToBailOutWith) {
    BaseAutoreleasePool pool;
    // One column of 10 min is enough, as only the legends are read.
    const auto legendsOf = [](DiveMode mode) {
        const NN<DiveParameters> dive = diveParameters({{{60, 30}}, {"Trimix 18/45", "EAN 50"}, mode});
        const auto table = makeObject<DiveTableGenerator>(computationParameters(0.3, 0.85), dive, 600, 600)
                               ->getResultDictionary();
        return std::string(BaseDictionary::stringForKey(table, "legends")->text());
    };
    // EAN 50 goes by the name "Nitrox 50". It is breathed on the way out only, so the table for
    // the loop must not mention it.
    EXPECT_THAT(legendsOf(DiveMode::Bailout), HasSubstr("Nitrox 50"));
    EXPECT_THAT(legendsOf(DiveMode::ClosedCircuitRebreather), Not(HasSubstr("Nitrox 50")));
}

TEST(DiveTableGeneratorTest, everyCellKeepsItsPlace) {
    BaseAutoreleasePool pool;
    for (const UnitsMode mode : {UnitsMode::Metric, UnitsMode::Imperial}) {
        const bool isImperial = mode == UnitsMode::Imperial;
        const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
        parameters->setUnitsMode(mode);
        // The dive has no levels of its own: the depths and times come from the table.
        const auto table =
            makeObject<DiveTableGenerator>(parameters, diveParameters({}), 300, 3600)->getResultDictionary();
        const PN<BaseArray> cells = BaseDictionary::arrayForKey(table, "dives");
        // Twelve columns of 5 min in both units, but one row fewer in feet.
        ASSERT_EQ(BaseArray::count(cells), isImperial ? 21u * 12 : 22u * 12);
        // Row 9 is the tenth, which is 30 m or 100 ft, and column 3 the fourth, which is 20 min.
        // The cell and the titles of its row and column are read separately below, so a shift in
        // one of them shows.
        const PN<BaseDictionary> cell = asBaseDictionary(BaseArray::objectAtIndex(cells, 9 * 12 + 3));
        EXPECT_EQ(BaseDictionary::stringForKey(cell, "title")->text(),
                  isImperial ? "20 min @ 100 ft" : "20 min @ 30 m");
        EXPECT_EQ(BaseArray::stringAtIndex(BaseDictionary::arrayForKey(table, "rows_titles"), 9)->text(),
                  isImperial ? "100 ft" : "30 m");
        EXPECT_EQ(BaseArray::stringAtIndex(BaseDictionary::arrayForKey(table, "columns_titles"), 3)->text(),
                  "20 min");
    }
}
