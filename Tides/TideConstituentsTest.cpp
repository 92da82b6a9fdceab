/*
 * Checks the yearly arguments against published values for three years, then speeds, the bounds of
 * a year and names that must not be found. The cases cover each of the ten node formulas at least
 * once, besides constituents without any.
 */
#include "Tides/TideConstituents.h"

#include <gtest/gtest.h>

#include <cmath>

// V0 + u and f as the free harmonics of XTide (Debian's xtide-data) hold them, for all kinds of node terms.
TEST(TideConstituentsTest, argumentsOfAYearAreThePublishedOnes) {
    BaseAutoreleasePool pool;
    // SA, P1 and R2 have no node terms; 2MK3 and 2SM2 have a negative exponent and M3 a fractional
    // one. "Lambda2" and "2sm2" also test the alias and the folding of case. 1950 and 2006 lie
    // about three turns of the node apart, so most of their factors agree; M1 and L2 differ since
    // they also depend on the perigee.
    const struct {
        const char* name;
        struct {
            double equilibrium, nodeFactor;
        } in1950, in2006, in2026;
    } cases[] = {
        {"SA", {280.08, 1}, {280.51, 1}, {280.67, 1}},
        {"MM", {215.54, 0.8716}, {326.92, 0.8715}, {6.69, 0.8856}},
        {"MF", {127.94, 1.4515}, {229.04, 1.4519}, {145.06, 1.4069}},
        {"O1", {61.68, 1.1827}, {321.60, 1.1828}, {50.65, 1.1668}},
        {"M1", {154.50, 1.7229}, {70.22, 2.2503}, {25.28, 1.0994}},
        {"P1", {349.92, 1}, {349.49, 1}, {349.33, 1}},
        {"K1", {9.75, 1.1127}, {10.60, 1.1128}, {14.26, 1.1031}},
        {"J1", {225.17, 1.1650}, {337.55, 1.1651}, {22.40, 1.1522}},
        {"OO1", {137.57, 1.7796}, {239.68, 1.7803}, {160.77, 1.6946}},
        {"M2", {71.30, 0.9632}, {332.24, 0.9632}, {66.36, 0.9674}},
        {"Lambda2", {324.37, 0.9632}, {213.11, 0.9632}, {174.30, 0.9674}},
        {"L2", {86.66, 1.0786}, {133.04, 0.6393}, {250.96, 1.3288}},
        {"R2", {178.00, 1}, {177.47, 1}, {177.28, 1}},
        {"K2", {199.47, 1.3160}, {201.21, 1.3162}, {208.93, 1.2815}},
        {"2sm2", {288.70, 0.9632}, {27.76, 0.9632}, {293.64, 0.9674}},
        {"2MK3", {132.85, 1.0324}, {293.87, 1.0324}, {118.45, 1.0323}},
        {"M3", {106.95, 0.9454}, {138.36, 0.9454}, {99.53, 0.9515}},
        {"MK3", {81.06, 1.0718}, {342.84, 1.0719}, {80.62, 1.0671}},
    };
    // Before 1970, so days and parts of days are negative and must be rounded down, not towards 0.
    const TideYearArguments in1950 = equilibriumArgumentsForYear(-631152000); // at its first second
    const TideYearArguments in2006 = equilibriumArgumentsForYear(1152000000);
    const TideYearArguments in2026 = equilibriumArgumentsForYear(1798761599); // at its last one
    for (const auto& expected : cases) {
        const size_t index = tideConstituentIndex(BaseString::stringWithBytes(expected.name));
        // Has to end the test, since the index for none lies beyond the arrays read below.
        ASSERT_LT(index, tideConstituentCount) << expected.name;
        // The row number of M1 in tideConstituentTable, as 19 below is that of M2; both change if
        // rows are inserted before them.
        const bool isM1 = index == 9; // for which Schureman's formula and his tables differ
        for (const auto& [year, values] :
             {std::pair(&in1950, expected.in1950), std::pair(&in2006, expected.in2006),
              std::pair(&in2026, expected.in2026)}) {
            // The remainder measures the shorter way round, so 359.9 and 0.1 are 0.2 apart and not
            // 359.8.
            EXPECT_NEAR(std::remainder(year->equilibrium[index] - values.equilibrium, 360), 0,
                        isM1 ? 0.6 : 0.3)
                << expected.name;
            EXPECT_NEAR(year->nodeFactors[index], values.nodeFactor, isM1 ? 0.04 : 0.004) << expected.name;
        }
    }
    // M1 alone moves faster than its angle says.
    EXPECT_NEAR(in2026.speeds[9] * 3600, 14.4966939, 1e-6);
    EXPECT_NEAR(in2026.speeds[19] * 3600, 28.9841042, 1e-6);
    EXPECT_EQ(in2026.start, 1767225600);
    EXPECT_EQ(in2026.end, 1798761600);

    // "M" begins several names of the table but is none itself.
    for (const char* name : {"X9", "", "M"})
        EXPECT_EQ(tideConstituentIndex(BaseString::stringWithBytes(name)), tideConstituentCount) << name;
    EXPECT_EQ(tideConstituentIndex(nullptr), tideConstituentCount);
}
