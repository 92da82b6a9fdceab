/*
 * Checks computed dives and their parts against figures that can be worked out by hand: warnings,
 * gas switches, safety stop advice, stop times, gas volumes, gas planning and oxygen exposure.
 * Helpers build phases from a segment, a gas and a set point, and join them to a dive in the order
 * it needs: starting tissues, phases, then the finishing step. Issues become one string, so that a
 * test compares severity, text and order at once. The last test instead lets the saturation
 * computer build its dives.
 */
#include "Core/Utility/JSONTest.h"
#include "Model/GasPlanning.h"
#include "Model/OxygenExposureComputer.h"
#include "Model/PlannedDiveTest.h"

#include <gtest/gtest.h>

namespace {
NN<Phase> phase(const Phase::Segment& segment, const char* gas = "Air", double setPoint = 0) {
    // A row may leave out the surface pressure; its zero then becomes one standard atmosphere,
    // while a given one, such as 100000 Pa, is kept.
    Phase::Segment atSeaLevel = segment;
    if (atSeaLevel.surfacePressure == 0)
        atSeaLevel.surfacePressure = standardAtmosphere;
    const NN<Phase> result = makeObject<Phase>(atSeaLevel);
    result->setCCRSetPoint(setPoint);
    result->setGasBlend(gasNamed(gas).nonNull(), WaterType::Salt1030);
    return result;
}

// "2 PPO2_TOO_HIGH (1.50) DURING_LEVEL, …": severities and texts in their order.
std::string issuesOf(const DiveModelObjectAbstract& object) {
    std::string text;
    for (const DiveIssue& issue : object.getIssues())
        text +=
            (text.empty() ? "" : ", ") + std::to_string(static_cast<int>(issue.severity)) + " " +
            std::string(issue.toMessage(UnitsMode::Metric)->message()->stringByTrimmingWhitespace()->text());
    return text;
}

void finish(ComputedDive& dive) {
    dive.finishComputation(
        *makeObject<OxygenExposureComputer>(WaterColumn{WaterType::Salt1030, standardAtmosphere}),
        *makeObject<RequiredGasComputer>(computationParameters(0.3, 0.85)));
}
} // namespace

TEST(Phase, warnsOfWhatIsBreathed) {
    BaseAutoreleasePool pool;
    constexpr auto loop = BreathingMode::ClosedCircuit;
    // Severity does not follow from the printed figure alone: both lean mixes read 0.17, yet
    // Trimix 15/55 at 1 m has severity 2 and Trimix 12/60 at 4 m has 3.
    const struct {
        const char* gas;
        Phase::Segment segment;
        double setPoint;
        const char* issues;
    } rows[] = {
        {"Air", {.startDepth = 0, .endDepth = 30}, 0, ""},
        {"EAN 50", {.startDepth = 21.004, .endDepth = 21.004}, 0, ""}, // where it is meant to be used
        {"EAN 50", {.startDepth = 21.1, .endDepth = 21.1}, 0, "2 PPO2_TOO_HIGH (1.55) DURING_LEVEL"},
        {"EAN 50", {.startDepth = 21.1, .endDepth = 21.1, .isInDecompressionZone = true}, 0, ""},
        {"EAN 50", {.startDepth = 24, .endDepth = 24}, 0, "3 PPO2_CRITICALLY_HIGH (1.70) DURING_LEVEL"},
        {"Trimix 15/55", {.startDepth = 1, .endDepth = 1}, 0, "2 PPO2_TOO_LOW (0.17) DURING_LEVEL"},
        {"Trimix 18/45", {.surfacePressure = 100000}, 0, ""}, // 0.178 atm, which would read 0.18 < 0.18
        {"Trimix 12/60", {.startDepth = 4, .endDepth = 4}, 0, "3 PPO2_CRITICALLY_LOW (0.17) DURING_LEVEL"},
        // Rounding does not make it more than 40 m of narcosis.
        {"Air",
         {.startDepth = 40, .endDepth = 40, .surfacePressure = 101300},
         0,
         "2 GAS_DENSITY_TOO_HIGH (6.4 g/l) DURING_LEVEL"},
        {"Air",
         {.startDepth = 60, .endDepth = 50},
         0,
         "2 PPO2_TOO_HIGH (1.47) START_OF_ASCENT, "
         "2 END_OVER_THAN 60 m START_OF_ASCENT, "
         "1 END_OVER_THAN 50 m END_OF_ASCENT, "
         "2 GAS_DENSITY_TOO_HIGH (9.0 g/l) START_OF_ASCENT"},
        {"Air",
         {.startDepth = 60, .endDepth = 60, .mode = loop},
         1.3,
         "2 DILUENT_PPO2_GREATER_THAN_SETPOINT (1.47) DURING_LEVEL, "
         "2 END_OVER_THAN 60 m DURING_LEVEL, "
         "2 GAS_DENSITY_TOO_HIGH (9.0 g/l) DURING_LEVEL"},
        {"Air", {.startDepth = 0, .endDepth = 3.05, .mode = loop}, 1.4, ""}, // 10 ft, as a host rounds them
        {"Air",
         {.startDepth = 3.1, .endDepth = 3.1, .mode = loop},
         1.4,
         "1 PPO2_CANT_MATCH_SETPOINT (1.31) DURING_LEVEL"},
    };
    for (const auto& row : rows) {
        const NN<Phase> checked = phase(row.segment, row.gas, row.setPoint);
        checked->getWarnings();
        EXPECT_EQ(issuesOf(*checked), row.issues) << row.gas << " at " << row.segment.startDepth;
    }
}

TEST(Phase, warnsOfInertGasThatComesInFast) {
    BaseAutoreleasePool pool;
    // The check is given the gas from before the switch, while the phase already holds the new
    // one. From Trimix 10/70 to EAN 50 nitrogen rises from 20 to 50 %, which is reported in the
    // decompression zone and not outside it. From air to Trimix 21/35 it is helium that comes in.
    const auto issuesAfterSwitch = [](const char* previous, const char* gas, bool isInDecompressionZone) {
        const NN<Phase> checked = phase({.startDepth = 21,
                                         .endDepth = 21,
                                         .duration = 600,
                                         .isInDecompressionZone = isInDecompressionZone},
                                        gas);
        PN<BaseString> name;
        const NN<Tissues> tissues = ZH16::getTissuesForModel(DecompressionModel::ZH16C, name, 0);
        for (const auto& tissue : Tissues::items(tissues))
            tissue->setN2Loading(350000); // a little more than the ambient pressure
        checked->setTissues(tissues);
        checked->setGradientFactors(0.3, 0.4);
        checked->checkIsobaricCounterDiffusion(gasNamed(previous));
        return issuesOf(*checked);
    };
    EXPECT_EQ(issuesAfterSwitch("Trimix 10/70", "EAN 50", true), "2 ICD_INNER_EAR_DCS");
    EXPECT_EQ(issuesAfterSwitch("Trimix 10/70", "EAN 50", false), "");
    EXPECT_EQ(issuesAfterSwitch("Air", "Trimix 21/35", true),
              "3 ICD_INNER_EAR_DCS, 3 OVER_M_VALUE_DUE_TO_ICD");
}

TEST(RequiredGasVolume, weighsItsGas) {
    BaseAutoreleasePool pool;
    // An entry that is made without a gas holds air, and 0.1288 kg for 100 l mean 1.288 g/l. Air
    // sorts before oxygen although oxygen has been given no volume here, in keeping with the order
    // from lean to rich in a dive.
    const NN<RequiredGasVolume> air = makeObject<RequiredGasVolume>();
    air->setVolume(100);
    EXPECT_NEAR(air->getMassRequired(), 0.1288, 1e-4);
    EXPECT_TRUE(air->isEqual(*air->copy()));
    const NN<RequiredGasVolume> oxygen = makeObject<RequiredGasVolume>(gasNamed("Oxygen").nonNull());
    EXPECT_LT(air->compare(*oxygen), 0); // whatever the volumes
}

namespace {
// The starting tissues go in first, since those at the end begin as a copy of them. finish() comes
// last because it works on the phases gathered by then.
NN<ComputedDive> finished(std::initializer_list<NN<Phase>> phases) {
    const NN<ComputedDive> dive = makeObject<ComputedDive>();
    PN<BaseString> name;
    const NN<Tissues> tissues = ZH16::getTissuesForModel(DecompressionModel::ZH16C, name, 0);
    SaturationComputer::resetTissuesAtSurface(tissues, standardAtmosphere);
    dive->setTissuesStartOfDive(tissues);
    for (const NN<Phase>& added : phases)
        dive->addPhase(added);
    finish(*dive);
    return dive;
}
} // namespace

TEST(ComputedDive, marksWhereTheDiverChangesGas) {
    BaseAutoreleasePool pool;
    // The mark belongs to the phase that first breathes the new gas: the level on EAN 32 and the
    // stop on oxygen. The ascents go on with the same gas, and the first phase has none before it
    // to differ from.
    const NN<ComputedDive> dive = finished({
        phase({.type = PhaseType::Descent, .endDepth = 30}),
        phase({.type = PhaseType::Level, .startDepth = 30, .endDepth = 30}, "EAN 32"),
        phase({.type = PhaseType::Ascent, .startDepth = 30, .endDepth = 6}, "EAN 32"),
        phase({.type = PhaseType::DecoStop, .startDepth = 6, .endDepth = 6}, "Oxygen"),
        phase({.type = PhaseType::Ascent, .startDepth = 6}, "Oxygen"),
    });
    std::string marks;
    for (const auto& marked : Phases::items(dive->getPhases()))
        marks += marked->hasGasSwitch() ? 'x' : '-';
    EXPECT_EQ(marks, "-x-x-");
}

TEST(ComputedDive, advisesASafetyStopAfterDeepDivesWithoutStops) {
    BaseAutoreleasePool pool;
    // The limit of 30 m is included, so 29.9 m is the first case without advice. A decompression
    // stop gets none even at 30 m.
    const auto isAdvised = [](double depth, PhaseType type) {
        return finished({phase({.type = type, .startDepth = depth, .endDepth = depth, .duration = 60})})
            ->isSafetyStopRecommended();
    };
    EXPECT_TRUE(isAdvised(30, PhaseType::Level));
    EXPECT_FALSE(isAdvised(29.9, PhaseType::Level));
    EXPECT_FALSE(isAdvised(30, PhaseType::DecoStop));
}

TEST(ComputedDive, addsUpStopsAndGas) {
    BaseAutoreleasePool pool;
    const auto stop = [](double minutes) {
        return phase({.type = PhaseType::DecoStop, .startDepth = 6, .endDepth = 6, .duration = minutes * 60});
    };
    const auto ascent = [] {
        return phase({.type = PhaseType::Ascent, .startDepth = 6, .endDepth = 6, .duration = 20});
    };
    // Rounded up one by one, the stops take 2 + 1 + 3 = 6 min. The 20 s ascents raise this to 7
    // min, less than if each were rounded up to a minute of its own. The exact sum without them is
    // 1.5 + 1 + 2.2 = 4.7 min.
    const NN<ComputedDive> stops = finished({ascent(), stop(1.5), ascent(), stop(1), ascent(), stop(2.2)});
    EXPECT_EQ(stops->getDecompressionDuration(ComputedDive::Ascents::Include,
                                              ComputedDive::StopTimes::WholeMinutes),
              7 * 60);
    EXPECT_NEAR(stops->getDecompressionDuration(ComputedDive::Ascents::Leave, ComputedDive::StopTimes::Exact),
                4.7 * 60, 1e-9);

    // On the loop a diver uses oxygen alone, 0.9 l/min at any depth, and shares its entry with that for
    // stops.
    const NN<ComputedDive> onLoop = finished({
        phase({.startDepth = 50, .endDepth = 50, .duration = 3600, .mode = BreathingMode::ClosedCircuit},
              "Trimix 18/45", 1.3),
        phase({.duration = 60}, "Oxygen"),
    });
    // 3600 s on the loop at 0.9 l/min take 54 l of oxygen, and the minute at the surface takes 20
    // l. The diluent gets no entry.
    ASSERT_EQ(BaseArray::count(onLoop->getGasRequired()), 1u);
    EXPECT_NEAR(RequiredGasVolumes::objectAtIndex(onLoop->getGasRequired(), 0)->getVolume(), 54 + 20, 1e-9);
}

namespace {
// On air, 20 l/min at the surface: a level at 4 atm, and three minutes up from there, at 2.5 atm in the mean.
NN<ComputedDive> diveThatIsEasilyCounted(double minutes) {
    // The depth at which the water alone adds 3 atm, about 30.1 m. Ten minutes there take 10 * 4 *
    // 20 = 800 l and the ascent 3 * 2.5 * 20 = 150 l, which make the 950 l that the planning test
    // expects.
    constexpr double depth = 3 * standardAtmosphere / (1030 * gravity);
    return finished({
        phase({.type = PhaseType::Level, .startDepth = depth, .endDepth = depth, .duration = minutes * 60}),
        phase({.type = PhaseType::Ascent, .startDepth = depth, .duration = 180}),
    });
}
} // namespace

// All figures are worked out by hand. Two divers breathe 80 l/min in an emergency: for a minute at 4 atm (320
// l), on the way up (600 l), and for three minutes at 5 m, where 1.4986 atm are (360 l).
TEST(GasPlanningTest, agreesWithACalculationByHand) {
    BaseAutoreleasePool pool;
    constexpr double psi = 0.06894757; // bar
    // The status depends on the needed gas and the reserve together. 12 l at 200 bar hold about
    // 2400 l: 950 + 1280 fit, 1350 + 1280 do not and cut into the reserve, and 2550 are too much
    // by themselves.
    const struct {
        double minutes, waterVolume;
        UnitsMode units;
        double needed, rockBottom, turn; // l, bar, bar
        const char *status, *issue;
    } rows[] = {
        // 1280 l are 107 bar of 12 l. Of the 90 bar above 110 bar, half may be used on the way out.
        {10, 12, UnitsMode::Metric, 950, 110, 155, "OK", ""},
        {15, 12, UnitsMode::Metric, 1350, 110, 155, "BELOW_ROCK_BOTTOM", "BELOW_ROCK_BOTTOM"},
        {30, 12, UnitsMode::Metric, 2550, 110, 155, "INSUFFICIENT", "GAS_INSUFFICIENT"},
        // They are 16 bar of 80 l, which no gauge shows well.
        {10, 80, UnitsMode::Metric, 950, 50, 125, "OK", ""},
        {10, 80, UnitsMode::Imperial, 950, 500 * psi, 100 + 250 * psi, "OK", ""},
    };
    // With 80 l a least reserve replaces the small computed one: 50 bar, or 500 psi in imperial
    // units. The turn pressure is the fill pressure less half of what lies above the reserve, here
    // 200 - (200 - 50) / 2 = 125 bar.
    for (const auto& row : rows) {
        GasPlanningSettings settings(*computationParameters(0.3, 0.85), *makeObject<DiveParameters>());
        // The hand calculation takes volume as proportional to pressure, which holds for the ideal
        // law.
        settings.gasLaw = Cylinder::GasLaw::Ideal;
        settings.returnsSameWay = true;
        settings.unitsMode = row.units;
        settings.waterType = WaterType::Salt1030;
        GasVolumes rockBottom;
        const NN<ComputedDive> dive = diveThatIsEasilyCounted(row.minutes);
        // Both calls write to the same map. The second, smaller need must leave the first in
        // place: a gas keeps its largest need, and a sum would show as a higher rock bottom
        // pressure.
        accumulateRockBottom(*dive, settings, rockBottom);
        accumulateRockBottom(*finished({phase({.startDepth = 5, .endDepth = 5, .duration = 60})}), settings,
                             rockBottom); // which takes less
        const auto cylinder = makeObject<Cylinder>();
        cylinder->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues(
            {{"water_volume", row.waterVolume}, {"fill_pressure", 2e7}, {"reserve_mode", "PRESSURE"}}));
        const auto cylinders = makeObject<Cylinders>();
        cylinders->addObject(cylinder);
        const NN<BaseDictionary> planning = computeGasPlanning(*dive, cylinders, rockBottom, settings);

        const PN<BaseDictionary> entry =
            asBaseDictionary(BaseArray::objectAtIndex(BaseDictionary::arrayForKey(planning, "cylinders"), 0));
        const auto value = [&](KeyRef key) { return BaseDictionary::doubleForKey(entry, key); };
        EXPECT_NEAR(value("needed"), row.needed, 1e-6);
        EXPECT_NEAR(value("rock_bottom_pressure"), row.rockBottom * 1e5, 1);
        EXPECT_NEAR(value("turn_pressure"), row.turn * 1e5, 1);
        EXPECT_EQ(BaseDictionary::stringForKey(entry, "status")->text(), row.status);
        std::string issues;
        // The planning reports a shortage twice, as the status of the cylinder and as an issue of
        // the dive itself.
        for (const DiveIssue& issue : dive->getIssues())
            issues += nameOf(issue.code)->text();
        EXPECT_EQ(issues, row.issue) << row.minutes;
    }
}

// Two divers breathe 80 l/min for a minute at the level and for three minutes at the stop, and no others.
TEST(GasPlanningTest, countsTheStopsNearTheSurfaceInAnyUnits) {
    BaseAutoreleasePool pool;
    const GasPlanningSettings settings(*computationParameters(0.3, 0.85), *makeObject<DiveParameters>());
    // 20 ft are 6.096 m, a little deeper than 6 m, and a stop there has to count just the same. At
    // 6 m the pressure is about 1.6 atm, so 80 l/min for 1 + 3 minutes make some 511 l.
    for (const double depth : {6.0, 20 * foot}) {
        GasVolumes rockBottom;
        accumulateRockBottom(*finished({phase({.startDepth = depth, .endDepth = depth, .duration = 60}),
                                        phase({.type = PhaseType::DecoStop,
                                               .startDepth = depth,
                                               .endDepth = depth,
                                               .duration = 180})}),
                             settings, rockBottom);
        EXPECT_NEAR(rockBottom["AIR"],
                    80 * 4 * absolutePressureAtmAtDepth(depth, {settings.waterType, standardAtmosphere}),
                    1e-6)
            << depth;
    }
}

TEST(ComputedDive, warnsOfOxygenExposure) {
    BaseAutoreleasePool pool;
    // The limits themselves do not warn: 80 % and 300 OTU pass, 80.1 % and 300.5 OTU are reported.
    // The text rounds 300.5 to 300, so the figure shown may equal the limit. In the last row 10
    // OTU from before turn 851 into 861 for all dives.
    const struct {
        double cns, otu, otuAtStart;
        const char* issues;
    } rows[] = {
        {0.8, 300, 0, ""},
        {0.801, 300.5, 0,
         "2 THIS_DIVE_CNS_HIGH (80.1 %), "
         "2 ALL_DIVES_CNS_HIGH (80.1 %), "
         "1 THIS_DIVE_OTU_HIGH (300)"},
        {1.01, 851, 10,
         "3 THIS_DIVE_CNS_CRITICALLY_HIGH (101.0 %), "
         "3 ALL_DIVES_CNS_CRITICALLY_HIGH (101.0 %), "
         "3 THIS_DIVE_OTU_CRITICALLY_HIGH (851), "
         "3 ALL_DIVES_OTU_CRITICALLY_HIGH (861)"},
    };
    for (const auto& row : rows) {
        const NN<ComputedDive> dive = makeObject<ComputedDive>();
        const NN<Phase> level = phase({});
        // The exposure is put straight into the phase, and finishComputation() is left out because
        // it adds exposure of its own.
        level->setOxygenExposure(row.cns, row.otu);
        dive->addPhase(level);
        dive->setOxygenExposureAtStart(0, row.otuAtStart);
        dive->getWarnings();
        EXPECT_EQ(issuesOf(*dive), row.issues);
    }
}

TEST(ComputedDive, comesBackFromItsStoredForm) {
    BaseAutoreleasePool pool;
    for (const auto model : {DecompressionModel::ZH16C, DecompressionModel::ThalmannVVal79}) {
        // The last of three dives is used because its oxygen values at the start come from the two
        // before it, so the copy has to carry them as well. Comparing the stored forms too covers
        // values that isEqual() might not look at.
        const NN<ComputationParameters> parameters = computationParameters(0.3, 0.85);
        parameters->setDecompressionModel(model);
        for (const double interval : {0, 60, 60})
            parameters->addDive(
                diveParameters({{{40, 25}}, {"Air", "EAN 50"}, DiveMode::OpenCircuit, 0, interval}));
        const auto computer = makeObject<SaturationComputer>(parameters);
        computer->computeDives();
        const NN<ComputedDive> dive = ComputedDives::lastObject(computer->getComputedDives()).nonNull();
        const Owned<BaseObject> copy = dive->copy();
        EXPECT_TRUE(dive->isEqual(*copy));
        const auto& restored = static_cast<const ComputedDive&>(*copy);
        EXPECT_EQ(json(restored.saveToDictionary()), json(dive->saveToDictionary()));
        EXPECT_GT(restored.getCNSEndOfDive(), restored.getCNSThisDive()); // that of the first dives lasts
        double otu = 0;                                                   // which add up over the day
        for (const auto& each : ComputedDives::items(computer->getComputedDives()))
            otu += each->getOTUThisDive();
        EXPECT_NEAR(restored.getOTUEndOfDive(), otu, 1e-9);
    }
}
