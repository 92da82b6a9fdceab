#include "Model/OxygenExposureComputer.h"

#include "Model/Phase.h"

#include <gtest/gtest.h>

using Computer = OxygenExposureComputer;

TEST(OxygenExposureComputer, countsTowardsThePublishedLimits) {
    // NOAA's limits for a single exposure: ppO2 (atm) and min.
    constexpr double limits[][2] = {{0.6, 720}, {0.7, 570}, {0.8, 450}, {0.9, 360}, {1.0, 300}, {1.1, 240},
                                    {1.2, 210}, {1.3, 180}, {1.4, 150}, {1.5, 120}, {1.6, 45}};
    for (const auto& [ppo2, minutes] : limits)
        EXPECT_NEAR(Computer::cnsForExposure(ppo2, minutes * 60), 1, 0.03) << ppo2;

    EXPECT_EQ(Computer::cnsForExposure(0.49, 1e6), 0);
    EXPECT_EQ(Computer::cnsForExposure(NAN, 60), 0);
    EXPECT_NEAR(Computer::cnsForExposure(0.55, 4857 * 60), 1, 1e-12); // between two rows
    EXPECT_NEAR(Computer::cnsForExposure(1.65, 60), 1 / 16.0, 1e-12);
    EXPECT_NEAR(Computer::cnsForExposure(1.66, 60), 0.15, 1e-12);

    EXPECT_EQ(Computer::otuForExposure(0.5, 600), 0);
    EXPECT_NEAR(Computer::otuForExposure(1, 600), 10, 1e-9); // a unit is a minute at 1 atm
    EXPECT_NEAR(Computer::cnsAfterSurfaceInterval(0.8, 3 * 3600), 0.2, 1e-12);
}

TEST(OxygenExposureComputer, followsThePhase) {
    BaseAutoreleasePool pool;
    const auto computer = makeObject<Computer>(WaterColumn{WaterType::Salt1030, standardAtmosphere});
    const auto exposure = [&](double start, double end, double setPoint) {
        const NN<Phase> phase = makeObject<Phase>(Phase::Segment{
            .startDepth = start, .endDepth = end, .duration = 600, .surfacePressure = standardAtmosphere});
        phase->setCCRSetPoint(setPoint);
        return computer->exposureForPhase(*phase).cns;
    };
    const auto cnsAt = [](double depth, double fraction) {
        return Computer::cnsForExposure(
            fraction * absolutePressureAtmAtDepth(depth, {WaterType::Salt1030, standardAtmosphere}), 600);
    };
    EXPECT_NEAR(exposure(40, 40, 0), cnsAt(40, 0.21), 1e-12); // on air
    EXPECT_NEAR(exposure(40, 40, 1.3), Computer::cnsForExposure(1.3, 600), 1e-12);
    EXPECT_NEAR(exposure(1, 1, 1.3), cnsAt(1, 1),
                1e-12); // the loop can't hold more than the ambient pressure
    // Both ends of a way count, each for the time that a metre takes.
    EXPECT_NEAR(exposure(40, 39, 0), cnsAt(40, 0.21) + cnsAt(39, 0.21), 1e-12);
    EXPECT_EQ(exposure(39, 40, 0), exposure(40, 39, 0));
}
