/*
 * Compares the series with the functions for single times over 1000 samples, and the rate with the
 * slope of the height.
 */
#include "Tides/HarmonicSet.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(HarmonicSetTest, seriesGivesTheSameAsSingleTimes) {
    HarmonicSet set;
    set.mean = 0.3;
    for (size_t i = 0; i < tideConstituentCount; ++i) {
        // Each fifth constituent is left out, so that the branch for absent ones is taken too.
        set.amplitudes[i] = i % 5 ? 0.1 * static_cast<double>(i) : 0;
        set.phases[i] = 37 * static_cast<double>(i);
    }
    constexpr double newYear = 1798761600; // in the middle, where the curve jumps
    for (const double step : {60.0, 360.0, 3599.5, 86400.0}) {
        // New Year is sample 500. With the three shorter steps it cuts the fourth block after 116
        // samples.
        HarmonicSeries heights(set, newYear - 500 * step, step);
        HarmonicSeries rates(set, newYear - 500 * step, step, HarmonicSeries::Quantity::Rate);
        TideYearCache year;
        for (int i = 0; i < 1000; ++i) {
            // Has to be read before next(), which moves on to the following sample.
            const double time = heights.time();
            ASSERT_EQ(time, newYear + (i - 500) * step);
            const TideYearArguments& arguments = year.argumentsAt(time);
            ASSERT_NEAR(heights.next(), harmonicHeightAt(set, time, arguments), 1e-9) << step << ' ' << i;
            const double rate = harmonicRateAt(set, time, arguments);
            ASSERT_NEAR(rates.next(), rate, 1e-9) << step << ' ' << i;
            // The 36 s between the two heights are a hundredth of an hour, hence the factor 100.
            // Both use the same arguments, so the jump at New Year stays out of the slope.
            const double change =
                harmonicHeightAt(set, time + 18, arguments) - harmonicHeightAt(set, time - 18, arguments);
            ASSERT_NEAR(rate, change * 100, 1e-3 * 40);
        }
    }
}
