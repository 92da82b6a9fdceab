/*
 * Checks how a gas is named, read back, limited and ranked, through its public methods alone.
 * Gases are built from fractions or parsed from names and then compared with fixed expectations.
 * The first tests go from fractions to names and back, the middle ones from stored values and
 * depths to errors and limits, and the last compares gases in pairs and threes.
 */
#include "Model/GasBlend.h"

#include <gmock/gmock.h>

namespace {
constexpr WaterColumn water{WaterType::Salt, standardAtmosphere};

PN<GasBlend> named(const char* name) {
    return GasBlend::fromName(BaseString::stringWithBytes(name));
}
} // namespace

// Names round to whole per cent: 0.321 of oxygen reads as 32, and since equality goes by name, the
// gas parsed back from "Nitrox 32" equals the original although it holds 0.32. The stored name can
// say less than the shown one: 0.18 without helium is shown as hypoxic but stored as "Air".
TEST(GasBlendTest, hasANameForEachReader) {
    BaseAutoreleasePool pool;
    const struct {
        double oxygen, helium;
        const char *name, *shortName, *storedName, *icon;
    } cases[] = {
        {0.21, 0, "AIR", "Air", "Air", "air"},
        {0.18, 0, "Hypoxic blend 18%", "Air", "Air", "air"},
        {0.22, 0, "Nitrox 22", "22%", "EAN 22", "nitrox"},
        {0.321, 0, "Nitrox 32", "32%", "EAN 32", "nitrox"},
        {1, 0, "OXYGEN", "O2", "O2", "oxygen"},
        {0.21, 0.35, "Trimix 21/35", "21/35", "21/35", "trimix"},
        {0.24, 0.35, "Triox 24/35", "24/35", "24/35", "trimix"},
        {0.21, 0.79, "Heliox 21/79", "21/79", "21/79", "trimix"},
    };
    for (const auto& [oxygen, helium, name, shortName, storedName, icon] : cases) {
        const auto gas = makeObject<GasBlend>(oxygen, helium);
        EXPECT_EQ(gas->getName()->text(), name);
        EXPECT_EQ(gas->getShortName()->text(), shortName);
        EXPECT_EQ(BaseDictionary::stringForKey(gas->encodeToDictionary(), "name")->text(), storedName);
        EXPECT_EQ(gas->getIconName()->text(), icon);
        // Instructions are stored with the name alone.
        const PN<GasBlend> again = named(name);
        EXPECT_EQ(again && again->isEqual(*gas), oxygen != 0.18) << name;
    }
    // A diluent that nobody uses is not checked.
    EXPECT_EQ(makeObject<GasBlend>(1e8, 0.0)->getName()->text(), "OXYGEN");
}

TEST(GasBlendTest, readsOnlyNamesOfGasesThatExist) {
    BaseAutoreleasePool pool;
    for (const char* name : {"ean32", "Nitrox 32", "EAN 32", "NITROX32"})
        EXPECT_EQ(named(name)->getOxygenFraction(), 0.32) << name;
    // A Heliox name may give oxygen alone; helium fills the rest, 1 - 0.21 = 0.79.
    EXPECT_EQ(named("Heliox 21")->getHeliumFraction(), 0.79);
    EXPECT_TRUE(named("Trimix 10/70"));
    EXPECT_TRUE(named("Triox 18/30"));
    // Among those turned down are a mix that adds up to more than 1 (50/60), and Trimix 21/79,
    // which leaves no nitrogen.
    for (const char* name :
         {"", " AIR", "EAN", "EAN 5", "EAN 20", "EAN 101", "EAN x", "EAN nan", "Trimix 18", "Trimix 21/79",
          "Trimix 2/50", "Trimix 18/45/3", "Heliox 50/60", "Heliox 120", "Argon"})
        EXPECT_FALSE(named(name)) << name;
}

TEST(GasBlendTest, storedFractionsAreCheckedAsTheyAre) {
    BaseAutoreleasePool pool;
    const struct {
        const char* key;
        double value;
        const char* error; // its key
    } cases[] = {
        {"O2_PP", 0.03, "O2"}, {"N2_PP", 0.9, "N2"}, {"He_PP", 0.97, "He"}, {"O2_PP", 0.32, "O2+N2+He"}};
    // One stored value of air is replaced at a time. Oxygen of 0.32 is fine by itself, so the sum
    // gets the error; a share outside its own range is reported under its own key, and the sum not
    // as well.
    for (const auto& [key, value, error] : cases) {
        const auto gas = GasBlend::air();
        gas->loadFromDictionary(
            BaseDictionary::dictionaryWithKeysAndValues({{BaseString::stringWithBytes(key), value}}));
        const auto errors = makeObject<BaseDictionary>();
        EXPECT_FALSE(gas->validate(errors));
        EXPECT_EQ(BaseDictionary::count(errors), 1u);
        EXPECT_TRUE(BaseDictionary::stringForKey(errors, BaseString::stringWithBytes(error))) << error;
    }
}

TEST(GasBlendTest, knowsWhereItCanBeBreathed) {
    BaseAutoreleasePool pool;
    // A gas without helium is as narcotic as its depth, so the default of 30 m would cap EAN 32
    // there. Its checks pass 60 m to let oxygen set the limit: 1.4 / 0.32 = 4.375 atm, about 34 m.
    const auto limits = [](double oxygen, double helium, double endDepth = 30) {
        return makeObject<GasBlend>(oxygen, helium)->getDepthLimits(1.4, endDepth, water);
    };
    EXPECT_EQ(limits(0.32, 0, 60).minimumDepth, 0);
    EXPECT_EQ(limits(0.32, 0, 60).maximumDepth, 34);
    EXPECT_EQ(limits(0.32, 0, 60).maximumDepthAt16, 40);
    EXPECT_EQ(limits(0.10, 0.70).minimumDepth, 9);
    EXPECT_EQ(limits(0.10, 0.70).maximumDepth, 123); // the narcosis, not the oxygen
    // Oxygen suffices only from 0.18 / 0.02 = 9 atm, about 80 m, but narcosis ends the range at 30
    // m, so nothing is left of it.
    EXPECT_TRUE(std::isnan(limits(0.02, 0).maximumDepth));

    const auto oxygen = makeObject<GasBlend>(1.0, 0.0), nitrox = makeObject<GasBlend>(0.32, 0.0);
    EXPECT_EQ(oxygen->getEquivalentAirDepth(6, water, 0), 0);
    // 1.6 atm are reached a little above 20 ft, also for a gas that is meant for that stop.
    for (const double switchDepth : {double{NAN}, 20 * foot, 30 * foot}) {
        oxygen->setSwitchDepth(switchDepth);
        const auto usabilityAt = [&](double depth) {
            return oxygen->usabilityAtDepth(depth, {WaterType::Salt1030, standardAtmosphere}, 1.6, 1.6);
        };
        EXPECT_EQ(usabilityAt(20 * foot), GasUsability::Usable) << switchDepth;
        EXPECT_EQ(usabilityAt(21 * foot), GasUsability::TooRich) << switchDepth;
    }
    // On a fine day gases are chosen as on any other, but not 430 m below the sea; nobody lacks air at a
    // lake.
    oxygen->setSwitchDepth(NAN);
    for (const auto& [surfacePressure, usability] :
         {std::pair(105000.0, GasUsability::Usable), {106600.0, GasUsability::TooRich}})
        EXPECT_EQ(oxygen->usabilityAtDepth(20 * foot, {WaterType::Salt1030, surfacePressure}, 1.6, 1.6),
                  usability)
            << surfacePressure;
    // Both gases give about 0.13 atm at 63000 Pa. Rounding separates them: 0.206 counts as 21%, no
    // leaner than air, and 0.204 as 20%.
    for (const auto& [fraction, usability] :
         {std::pair(0.206, GasUsability::Usable), {0.204, GasUsability::TooLean}})
        EXPECT_EQ(
            makeObject<GasBlend>(fraction, 0.0)->usabilityAtDepth(0, {WaterType::Fresh, 63000}, 1.4, 1.6),
            usability)
            << fraction;
    EXPECT_NEAR(nitrox->getPPO2AtPressure(141000), 1.39 * 0.32, 1e-12);
    // On a loop the diluent's inert gases share what the setpoint leaves.
    const auto trimix = makeObject<GasBlend>(0.2, 0.4);
    const double pressure = absolutePressureAtmAtDepth(50, water);
    // Nitrogen and helium have equal shares here, so half of what the setpoint leaves is helium,
    // which isn't narcotic.
    EXPECT_NEAR(trimix->getEquivalentNarcoticDepth(50, water, 1.3),
                depthFromAbsolutePressureAtm(pressure - (pressure - 1.3) / 2, water), 1e-9);
}

// What sorts gases must be an order, also for those that can't be breathed anywhere.
TEST(GasBlendTest, comparesConsistently) {
    BaseAutoreleasePool pool;
    std::vector<Owned<GasBlend>> gases;
    for (const double oxygen : {0.02, 0.1, 0.18, 0.21, 0.32, 0.5, 1.0})
        for (const double helium : {0.0, 0.3, 0.7})
            if (oxygen + helium <= 1)
                gases.push_back(makeObject<GasBlend>(oxygen, helium));
    for (const double depth : {0.0, 6.0, 21.0, 45.0, 100.0, 250.0}) {
        const auto forDepth = [&](const GasBlend& a, const GasBlend& b) {
            return a.compareForDepth(b, depth, water, 1.4, 1.6);
        };
        const auto forSwitch = [&](const GasBlend& a, const GasBlend& b) {
            return a.compareForGasSwitch(b, depth, water);
        };
        const auto expectOrder = [&](const auto& compare) {
            for (const auto& a : gases)
                for (const auto& b : gases) {
                    // Swapping the two must reverse the result, which also demands that a gas ties
                    // with itself.
                    ASSERT_EQ(compare(*a, *b), 0 <=> compare(*b, *a));
                    // Ties count too: if a is no worse than b and b no worse than c, a may not be
                    // worse than c, or the order after sorting would depend on the input.
                    for (const auto& c : gases)
                        ASSERT_FALSE(compare(*a, *b) <= 0 && compare(*b, *c) <= 0 && compare(*a, *c) > 0)
                            << depth << " m: " << a->getName()->text() << ", " << b->getName()->text() << ", "
                            << c->getName()->text();
                }
        };
        expectOrder(forDepth);
        expectOrder(forSwitch);
    }
}
