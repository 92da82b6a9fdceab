/*
 * Checks compartments against values worked out separately from closed formulas, and the models'
 * tables for their size and order. tissue() supplies a compartment saturated with air at the
 * surface, and listOf() wraps it for the static loaders that take a whole list. The tests of
 * loading compare results after a half-time, in pieces or around the crossover, while the others
 * check that the ceiling and the gradient fraction agree and that a refused text changes nothing.
 */
#include "Core/Utility/BaseException.h"
#include "Model/ThalmannTissue.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {
constexpr double waterVapor = 4930; // Pa

// The nitrogen half-time is 480 s, so the loads of 480 s below close exactly half of the gap to
// the inspired pressure and the expected values are plain averages.
NN<TissueGroup> tissue(uint8_t identifier = 2) {
    const NN<TissueGroup> result =
        makeObject<TissueGroup>(identifier, TissueGroup::Coefficients{480, 1.0, 0.6514},
                                TissueGroup::Coefficients{181.2, 1.383, 0.5747}, waterVapor);
    result->saturateAtSurface(0.79, 0, standardAtmosphere);
    return result;
}
NN<Tissues> listOf(const NN<TissueGroup>& tissue) {
    const NN<Tissues> list = makeObject<Tissues>();
    list->addObject(tissue);
    return list;
}
} // namespace

TEST(TissueGroup, loadsAsItsHalfTimesSay) {
    BaseAutoreleasePool pool;
    const double surface = tissue()->getN2Loading();
    // (101325 - 4930) * 0.79.
    EXPECT_NEAR(surface, 76152.05, 1e-6);
    constexpr double ambient = 400000, trimixNitrogen = 0.37, trimixHelium = 0.45;
    const TissueLoad trimix{.ambientPressure = ambient,
                            .nitrogenFraction = trimixNitrogen,
                            .heliumFraction = trimixHelium,
                            .duration = 480};
    const double inspired = ambient - waterVapor;

    const NN<TissueGroup> plain = tissue();
    TissueGroup::loadAllTissues(listOf(plain), trimix, false);
    EXPECT_NEAR(plain->getN2Loading(), (surface + inspired * trimixNitrogen) / 2, 1e-6);
    // The helium starts from 0. 480 s are about 2.65 of its half-times, which brings it to some 84
    // % of the inspired pressure.
    EXPECT_NEAR(plain->getHeLoading(), inspired * trimixHelium * (1 - std::exp2(-480 / 181.2)), 1e-6);

    const NN<TissueGroup> withoutHelium = tissue(); // which counts as nitrogen
    TissueGroup::loadAllTissues(listOf(withoutHelium), trimix, true);
    // 0.82 is the sum of both fractions, taken up at nitrogen's half-time.
    EXPECT_NEAR(withoutHelium->getN2Loading(), (surface + inspired * 0.82) / 2, 1e-6);
    EXPECT_EQ(withoutHelium->getHeLoading(), 0);

    // The loop leaves no room for inert gas, and a diluent of oxygen brings none.
    for (const auto& [setPoint, nitrogen] : {std::pair{4.0, 0.79}, {1.3, 0.0}}) {
        // 400000 Pa are about 3.95 atm, so the setpoint of 4.0 is capped and leaves an inert share
        // of 0. The second case has no inert gas in its diluent, which would otherwise lead to 0 /
        // 0.
        const NN<TissueGroup> onLoop = tissue();
        TissueGroup::loadAllTissues(listOf(onLoop),
                                    {.ambientPressure = ambient,
                                     .nitrogenFraction = nitrogen,
                                     .heliumFraction = 0,
                                     .duration = 480,
                                     .setPoint = setPoint},
                                    false);
        // With nothing inspired, one half-time leaves half of the gas.
        EXPECT_NEAR(onLoop->getN2Loading(), surface / 2, 1e-6);
    }

    // An ascent in one piece is one in many.
    const NN<TissueGroup> once = tissue(), inPieces = tissue();
    // The rate is 10 m a minute, so 120 s lower the pressure by 2 bar, from 4 to 2.
    constexpr double rate = -1 / 6.0, pascalsPerSecond = rate * 10000; // 10 m of any water count as 1 bar
    once->loadTissue({.ambientPressure = ambient,
                      .nitrogenFraction = 0.79,
                      .heliumFraction = 0,
                      .duration = 120,
                      .rate = rate});
    // Each piece has to start at the pressure that the ones before it ended at, as loadTissue()
    // knows nothing of earlier calls but the loading.
    for (double time = 0; time < 120; time += 10)
        inPieces->loadTissue({.ambientPressure = ambient + time * pascalsPerSecond,
                              .nitrogenFraction = 0.79,
                              .heliumFraction = 0,
                              .duration = 10,
                              .rate = rate});
    // The equation is exact for a linear change, so the pieces add nothing but rounding. A
    // difference would point to a pressure change per minute that does not match the rate.
    EXPECT_NEAR(once->getN2Loading(), inPieces->getN2Loading(), 1e-6);
}

TEST(TissueGroup, toleratesItsCeilingAndNoLess) {
    BaseAutoreleasePool pool;
    const NN<TissueGroup> group = tissue();
    // At rest the loading is below the ambient pressure, so there is no supersaturation.
    EXPECT_EQ(group->getGradientFraction(standardAtmosphere), 0);
    // 2.5 bar of nitrogen without helium, so the weighted coefficients are nitrogen's own.
    group->setN2Loading(250000);
    EXPECT_NEAR(group->getCeiling(1), (2.5 - 1.0) * 0.6514 * 1e5, 1e-6); // Bühlmann's own limit
    for (const double gradientFactor : {0.3, 0.85, 1.0}) {
        const double ceiling = group->getCeiling(gradientFactor);
        EXPECT_NEAR(group->getGradientFraction(ceiling), gradientFactor, 1e-9);
        // A step of 1 Pa to either side avoids the ceiling itself, where rounding alone would
        // decide whether the fraction reaches the factor.
        EXPECT_TRUE(group->isOverLimit(ceiling - 1, gradientFactor));
        EXPECT_FALSE(group->isOverLimit(ceiling + 1, gradientFactor));
    }
}

TEST(TissueGroup, readsOnlyItsOwnCompactText) {
    BaseAutoreleasePool pool;
    const NN<TissueGroup> group = tissue(2);
    EXPECT_EQ(group->toCompactString()->text(), "2|76152.050|0.000|4930.000");
    // Another identifier, a field too few, a field too many, and no field at all.
    for (const char* text : {"3|1|2|3", "2|1|2", "2|1|2|3|4", ""})
        EXPECT_FALSE(group->fromCompactString(BaseString::stringWithBytes(text))) << text;
    // Still the old contents, so the refused texts have not been taken over in part.
    EXPECT_EQ(group->toCompactString()->text(), "2|76152.050|0.000|4930.000");
    // Whole numbers and other counts of decimals are accepted, and the water vapour pressure is
    // replaced as well.
    EXPECT_TRUE(group->fromCompactString("2|80000.5|1000|6270"_S));
    EXPECT_EQ(group->toCompactString()->text(), "2|80000.500|1000.000|6270.000");
}

TEST(ThalmannTissue, letsGasOutLinearlyDownToTheCrossover) {
    BaseAutoreleasePool pool;
    constexpr double fsw = standardAtmosphere / 33, halfTime = 40 * 60;
    // The same values as the row for 40 minutes in vval79Tissues(), where it also has the
    // identifier 3.
    const NN<ThalmannTissue> tissue = makeObject<ThalmannTissue>(
        uint8_t{3}, ThalmannTissue::Parameters{halfTime, 0.7, 56 * fsw, 1, 10 * fsw});
    tissue->saturateAtSurface(0.79, 0, standardAtmosphere);
    // 0.79 * 33 - 1.5 = 24.57 fsw.
    EXPECT_NEAR(tissue->getN2Loading(), 75441.06818181818, 1e-6);

    // On oxygen at 20 feet, in feet of sea water and minutes.
    constexpr double ambient = 53, crossover = ambient - 4.3 + 10, k = 0.7 * std::numbers::ln2 / 40;
    // Sets the tension back to 70 fsw at each call, so the calls do not build on each other. With
    // no nitrogen the inspired inert pressure is cut off at 0, which keeps the expected formulas
    // short. The ambient pressure is far enough above the surface for the offset of 10 to apply.
    const auto tensionAfter = [&](double minutes, double nitrogen = 0) {
        tissue->setN2Loading(70 * fsw);
        tissue->loadTissue({.ambientPressure = ambient * fsw,
                            .nitrogenFraction = nitrogen,
                            .heliumFraction = 0,
                            .duration = minutes * 60});
        return tissue->getN2Loading() / fsw;
    };
    // 11.3 / (58.7 * 0.01213), about 15.9 minutes, so the 5 minutes below stay within the linear
    // phase and lose about 3.56 fsw.
    const double untilCrossover = (70 - crossover) / (crossover * k);
    EXPECT_NEAR(tensionAfter(5), 70 - 5 * crossover * k, 1e-9);
    // Ends exactly where the two phases meet; the next line goes 10 minutes into the exponential
    // one, which starts from the crossover and not from 70.
    EXPECT_NEAR(tensionAfter(untilCrossover), crossover, 1e-9);
    EXPECT_NEAR(tensionAfter(untilCrossover + 10), crossover * std::exp(-10 * k), 1e-9);
    // A gas with 80 % oxygen counts as oxygen, however its 20 % came about.
    EXPECT_NEAR(tensionAfter(5, 0.2), tensionAfter(5, 1 - 0.8), 1e-9);
    // 0.2F is above 0.2 by about 3e-9, well within the margin of 1e-6, so the factor still
    // applies. The wider tolerance allows for the slightly different inspired pressure.
    EXPECT_NEAR(tensionAfter(5, 0.2F), tensionAfter(5, 0.2), 1e-5); // from a host with single precision
    // 0.2001 is beyond the margin, so gas leaves with the full rate constant instead of 0.7 of it
    // and the tension ends lower: about 65.7 against 67.0 fsw.
    EXPECT_GT(tensionAfter(5, 0.2), tensionAfter(5, 0.2001));
}

TEST(ZH16, hasACompartmentForEachRow) {
    BaseAutoreleasePool pool;
    // The position in this array is cast to DecompressionModel below, so the entries must stay in
    // the order of its values.
    const struct {
        const char* name;
        uint32_t count;
        double fastest; // min
    } models[] = {
        {"ZHL16-C", 16, 5},
        {"ZHL16-B", 16, 5},
        {"ZHL16-A", 17, 4},
        {"Thalmann VVal-79", 9, 5},
        {"Thalmann XVal-He-9_023", 5, 10},
        {"Thalmann XVal-He-9_040", 5, 10},
        {"Thalmann XVal-He-9_050", 5, 10},
    };
    PN<BaseString> name;
    for (uint8_t model = 0; model < std::size(models); ++model) {
        const NN<Tissues> tissues =
            ZH16::getTissuesForModel(static_cast<DecompressionModel>(model), name, waterVapor);
        EXPECT_EQ(name->text(), models[model].name);
        EXPECT_EQ(BaseArray::count(tissues), models[model].count);
        // Expects the fastest compartment first, with its half-time in seconds.
        EXPECT_EQ(Tissues::objectAtIndex(tissues, 0)->getN2HalfTime(), models[model].fastest * 60);
        uint8_t identifier = 0;
        const NN<BaseDictionary> errors = makeObject<BaseDictionary>();
        for (const auto& tissue : Tissues::items(tissues)) {
            // Identifiers must run from 0 in list order. The increment happens here, so the
            // message below names the number after the failing one.
            EXPECT_EQ(tissue->getID(), identifier++);
            // validate() is virtual, so the Thalmann rows are held to their own ranges and not to
            // those of the Bühlmann coefficients.
            EXPECT_TRUE(tissue->validate(errors)) << models[model].name << ' ' << int{identifier};
        }
    }
    // 7 is the first value after the models listed above.
    EXPECT_THROW(ZH16::getTissuesForModel(static_cast<DecompressionModel>(7), name, waterVapor),
                 BaseException);
}
