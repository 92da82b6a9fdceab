/*
 * Checks isDaylight just before and after known changes, then through whole days that have none.
 */
#include "Tides/Daylight.h"

#include <gtest/gtest.h>

// Civil dawn and dusk of 2026, computed with PyEphem.
TEST(DaylightTest, lastsFromCivilDawnToCivilDusk) {
    const struct {
        const char* place;
        GeoPoint position;
        // Both fall in the same UTC day, so dusk comes first where that day begins in daylight: in
        // Suva at 6:39, with dawn at 17:48.
        double dawn, dusk;
    } cases[] = {
        {"Greenwich, 21 June", {0, 51.4779}, 1782010502, 1782076114},
        {"Sharm el Sheikh, 21 December", {34.3, 27.86}, 1797825823, 1797866273},
        {"Suva, 20 March", {178.44, -18.14}, 1774028905, 1773988750},
        {"Honolulu, 26 September", {-157.86, 21.3}, 1790438350, 1790398000},
        {"Bodø, 10 April", {14.4, 67.28}, 1775788492, 1775849745},
    };
    // Seconds on either side of a change; nothing is asked of the answers in between.
    constexpr double accuracy = 180;
    for (const auto& [place, position, dawn, dusk] : cases) {
        EXPECT_FALSE(isDaylight(position, dawn - accuracy)) << place;
        EXPECT_TRUE(isDaylight(position, dawn + accuracy)) << place;
        EXPECT_TRUE(isDaylight(position, dusk - accuracy)) << place;
        EXPECT_FALSE(isDaylight(position, dusk + accuracy)) << place;
    }
    // Each UTC hour must give the same answer. At the pole cosH is divided by almost 0, so its
    // sign alone decides.
    for (int hour = 0; hour < 24; ++hour) {
        EXPECT_TRUE(isDaylight({100, 80}, 1782000000 + hour * 3600)) << hour;  // in June
        EXPECT_FALSE(isDaylight({100, 80}, 1797811200 + hour * 3600)) << hour; // in December
        EXPECT_TRUE(isDaylight({100, -90}, 1797811200 + hour * 3600)) << hour;
    }
}
