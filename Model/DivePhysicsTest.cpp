/*
 * Checks the conversions against values worked out by hand, against rows of the table and by going
 * there and back. The exact comparisons are for results that are clamped or rounded; the others
 * allow for floating-point error.
 */
#include "Model/DivePhysics.h"

#include <gtest/gtest.h>

TEST(DivePhysicsTest, turnsDepthsIntoPressuresAndBack) {
    EXPECT_NEAR(absolutePressureAtDepth(10, {WaterType::Salt, standardAtmosphere}), 201387, 1e-6);
    EXPECT_NEAR(absolutePressureAtDepth(10, {WaterType::Fresh, standardAtmosphere}), 199422.057, 1e-6);
    EXPECT_EQ(depthFromAbsolutePressure(90000, {WaterType::Salt, standardAtmosphere}), 0);
    // The low surface pressure shows that both directions take it from the WaterColumn.
    for (const WaterType water : {WaterType::Salt1030, WaterType::Salt, WaterType::Fresh})
        EXPECT_NEAR(
            depthFromAbsolutePressureAtm(absolutePressureAtmAtDepth(42, {water, 80000}), {water, 80000}), 42,
            1e-9);
}

TEST(DivePhysicsTest, putsStopsOnSteps) {
    // 8.9 is within the slack of 0.15 m around 9, but 8.8 is not. The minimum of -10 lies out of
    // the way, so that 0 can give -3.
    const struct {
        double depth, above, atOrAbove, atOrBelow; // m, in steps of 3 m
    } cases[] = {{9, 6, 9, 9}, {8.9, 6, 9, 9}, {9.1, 6, 9, 9}, {7, 6, 6, 9}, {8.8, 6, 6, 9}, {0, -3, 0, 0}};
    for (const auto& [depth, above, atOrAbove, atOrBelow] : cases) {
        EXPECT_EQ(roundStopDepth(depth, StopRounding::StepAbove, 3, -10), above) << depth;
        EXPECT_EQ(roundStopDepth(depth, StopRounding::StepAtOrAbove, 3, -10), atOrAbove) << depth;
        EXPECT_EQ(roundStopDepth(depth, StopRounding::StepAtOrBelow, 3, -10), atOrBelow) << depth;
    }
    // 2 is cut to 0 and then raised to the minimum.
    EXPECT_EQ(roundStopDepth(2, StopRounding::StepAtOrAbove, 3, 3), 3);
    // Each multiple of 10 ft must stay on its own stop and not slip to the next when the division
    // is inexact.
    for (int feet = 10; feet <= 300; feet += 10)
        EXPECT_EQ(roundStopDepth(feet * foot, StopRounding::StepAtOrBelow, 10 * foot, 0),
                  inWholeNanometres(feet * foot))
            << feet << " ft";
}

TEST(DivePhysicsTest, knowsTheAirAtAnAltitude) {
    EXPECT_NEAR(isaPressureAtAltitude(0), standardAtmosphere, 1e-6);
    EXPECT_NEAR(isaPressureAtAltitude(1949), 80000, 1e-6);
    EXPECT_GT(isaPressureAtAltitude(-400), 105000); // beyond the table
    EXPECT_EQ(pressureAltitude(0, standardAtmosphere), 0);
    EXPECT_NEAR(pressureAltitude(0, 100000), 111, 1); // bad weather is like altitude
}
