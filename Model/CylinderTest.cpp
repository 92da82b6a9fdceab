/*
 * Checks the gas arithmetic of Cylinder against figures worked out by hand and against measured
 * compressibilities, then its storing. The cylinders are made from dictionaries, so the tests of
 * volumes and pressures depend on loadFromDictionary as well.
 */
#include "Model/Cylinder.h"

#include <gtest/gtest.h>

namespace {
// Cylinder has no setters, so values come in by loading. Keys left out get the defaults: one
// cylinder of 12 l at 232 bar with air and a reserve by thirds.
NN<Cylinder> cylinderWith(const NN<BaseDictionary>& values) {
    const auto cylinder = makeObject<Cylinder>();
    cylinder->loadFromDictionary(values);
    return cylinder;
}
} // namespace

TEST(CylinderTest, keepsAReserve) {
    BaseAutoreleasePool pool;
    // The fill is 200 bar, so a fraction of 0.25 keeps 50 bar, and 10 would keep 2000 but is cut
    // to 200. "MAX" is no mode and falls back to thirds, which ignores the reserve of 5.
    const struct {
        const char* mode;
        double reserve, pressureBar;
    } cases[] = {{"PRESSURE", 4e6, 40},        {"PERCENT", 0.25, 50},
                 {"PRESSURE", -4e6, 0},        {"PRESSURE", 2e8, 200}, // no more than there is
                 {"PERCENT", 10, 200},                                 // a fraction was meant
                 {"THIRDS", 0, 200 * 2 / 3.0}, {"MAX", 5, 200 * 2 / 3.0}};
    for (const auto& [mode, reserve, pressureBar] : cases) {
        const NN<Cylinder> cylinder = cylinderWith(BaseDictionary::dictionaryWithKeysAndValues(
            {{"fill_pressure", 2e7}, {"reserve_mode", mode}, {"reserve", reserve}}));
        EXPECT_NEAR(cylinder->getReservePressure(), pressureBar * 1e5, 1) << mode;
        EXPECT_NEAR(cylinder->getUsableGasVolume(Cylinder::GasLaw::Ideal), 12 * (200 - pressureBar), 1e-3);
    }
}

TEST(CylinderTest, losesThePressureOfWhatIsTaken) {
    BaseAutoreleasePool pool;
    const NN<Cylinder> twin = cylinderWith(BaseDictionary::dictionaryWithKeysAndValues({{"count", 2}}));
    // Two cylinders of 12 l lose 1 bar for every 24 l. The 6000 l below are 432 more than the 5568
    // they hold, hence 18 bar below zero.
    EXPECT_NEAR(twin->getPressureAfterConsuming(1000, Cylinder::GasLaw::Ideal), (232 - 1000 / 24.0) * 1e5, 1);
    EXPECT_NEAR(twin->getPressureAfterConsuming(6000, Cylinder::GasLaw::Ideal), -18e5,
                1); // more than there is
    EXPECT_NEAR(twin->getPressureAfterConsuming(twin->getFullGasVolume(Cylinder::GasLaw::Real) + 24,
                                                Cylinder::GasLaw::Real),
                -1e5, 1); // though an ideal gas would still have pressure
    // The search for the pressure must invert getGasVolume, also at 0, where the answer is the
    // fill pressure itself.
    for (const double taken : {0.0, 100.0, 3000.0}) {
        const double left = twin->getPressureAfterConsuming(taken, Cylinder::GasLaw::Real);
        EXPECT_NEAR(twin->getGasVolume(left, Cylinder::GasLaw::Real),
                    twin->getFullGasVolume(Cylinder::GasLaw::Real) - taken, 1e-6);
    }
    // At 200 bar air takes 2.8 % more room than an ideal gas.
    EXPECT_NEAR(cylinderWaterVolumeFor(2400, 2e7, *GasBlend::air()), 12 * 1.028405, 1e-4);
    EXPECT_EQ(cylinderWaterVolumeFor(2400, 0, *GasBlend::air()), 0);
}

TEST(CylinderTest, holdsAsMuchRealGasAsMeasured) {
    BaseAutoreleasePool pool;
    // Compressibility at 20 °C by the GERG-2008 equation of state
    const struct {
        double oxygen, helium, bar, compressibility;
    } rows[] = {{0.21, 0, 100, 0.9891}, {0.21, 0, 200, 1.0279}, {0.21, 0, 300, 1.1062}, {1, 0, 100, 0.9469},
                {1, 0, 200, 0.9390},    {0, 1, 100, 1.0483},    {0, 1, 200, 1.0947},    {0, 1, 300, 1.1398}};
    for (const auto& [oxygen, helium, bar, compressibility] : rows) {
        const NN<Cylinder> twin = cylinderWith(BaseDictionary::dictionaryWithKeysAndValues(
            {{"count", 2},
             {"water_volume", 10},
             {"gas_blend", makeObject<GasBlend>(oxygen, helium)->encodeToDictionary()}}));
        // At 200 bar this is 4000 l; air with a factor of 1.0279 leaves about 3891, and the result
        // may be off by 8 l. A factor below 1, as for air at 100 bar, means more gas than the
        // ideal.
        const double ideal = 2 * 10 * bar;
        EXPECT_NEAR(twin->getGasVolume(bar * 1e5, Cylinder::GasLaw::Real), ideal / compressibility,
                    0.002 * ideal)
            << helium << " " << bar;
    }
}

TEST(CylinderTest, readsWhatItWrites) {
    BaseAutoreleasePool pool;
    // Each value differs from its default, so a field that is not written or not read shows up.
    const auto stored = BaseDictionary::dictionaryWithKeysAndValues(
        {{"name", "AL80"},
         {"count", 2},
         {"water_volume", 11.1},
         {"fill_pressure", 2.07e7},
         {"role", "STAGE"},
         {"reserve_mode", "PERCENT"},
         {"reserve", 0.3},
         {"gas_blend", makeObject<GasBlend>(0.5, 0.0)->encodeToDictionary()}});
    const NN<Cylinder> cylinder = cylinderWith(stored);
    EXPECT_TRUE(cylinder->encodeToDictionary()->isEqual(*stored));
    EXPECT_TRUE(cylinder->copy()->isEqual(*cylinder));
    // A count of -3 becomes 1 and an unknown role becomes Bottom, which is just what a new
    // cylinder has.
    const NN<Cylinder> careless =
        cylinderWith(BaseDictionary::dictionaryWithKeysAndValues({{"count", -3}, {"role", "PONY"}}));
    EXPECT_TRUE(careless->isEqual(*makeObject<Cylinder>()));
    const NN<Cylinder> capitalized = cylinderWith(
        BaseDictionary::dictionaryWithKeysAndValues({{"role", "Diluent"}, {"reserve_mode", "Pressure"}}));
    EXPECT_EQ(capitalized->getRole(), CylinderRole::Diluent);
    EXPECT_EQ(capitalized->getReserveMode(), ReserveMode::Pressure);
}
