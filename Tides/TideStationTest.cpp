/*
 * Checks stations against published predictions, the computed datums, the way through a dictionary
 * and back, and the search for extrema beneath them. The real stations come from the loaded data;
 * the others are written as JSON with one or a few constituents, so that the expected numbers can
 * be worked out by hand. The extrema tests call the functions of TideExtrema.h directly.
 */
#include "Tides/TideStation.h"

#include "Core/Utility/JSONTest.h"
#include "Tides/TideExtrema.h"
#include "Tides/TidesData.h"

#include <gmock/gmock.h>

namespace {
// Null when the station is refused, which the test of refusals relies on.
PN<TideStation> station(std::string_view text) {
    return TideStation::stationWithDictionary(asBaseDictionary(parsedValue(text)));
}

// The identifier has to exist in the station file.
NN<TideStation> stationWithId(const NN<BaseString>& identifier) {
    return TidesData::loadedInstance()->stations()->stationWithId(identifier).nonNull();
}

// Hour and minute count from the midnight given to expectEvents(); the value is above the chart
// datum, or in knots.
struct PublishedEvent {
    TideEventKind kind;
    int hour, minute;
    double value;
};

// Compares from the first event of the day on, in order, so the published list may stop early but
// not leave one out. The offset is the level of the published zero: with a datum at -0.832, a
// height of 0.812 m above mean sea level is compared as 1.644.
void expectEvents(const NN<TideStation>& station, double midnight,
                  const std::vector<PublishedEvent>& published, double offset, double tolerance) {
    const std::vector<TideEvent> events = station->eventsBetween(midnight, midnight + 86400);
    // An assertion that fails returns from here, before the loop could read past the end.
    ASSERT_GE(events.size(), published.size());
    for (size_t i = 0; i < published.size(); ++i) {
        EXPECT_EQ(events[i].kind, published[i].kind);
        // Published times are in whole minutes, hence the tolerance of 60 s.
        EXPECT_NEAR(events[i].time, midnight + published[i].hour * 3600 + published[i].minute * 60, 60);
        EXPECT_NEAR(events[i].value - offset, published[i].value, tolerance);
    }
}
} // namespace

// NOAA's own predictions for La Jolla and Turn Point.
TEST(TideStationTest, predictsThePublishedWaters) {
    BaseAutoreleasePool pool;
    const NN<TideStation> laJolla = stationWithId("9410230"_S);
    const double chartDatum = laJolla->datumOffset("MLLW"_S);
    constexpr double day = 1790380800; // 26 September 2026
    expectEvents(laJolla, day,
                 {{TideEventKind::HighWater, 4, 3, 1.644}, {TideEventKind::LowWater, 10, 15, 0.130}},
                 chartDatum, 0.005);
    EXPECT_NEAR(laJolla->heightAt(day + 5 * 3600) - chartDatum, 1.561, 0.005);
    // Six minutes later the water is 0.019 m lower, nearly four times the tolerance, so a height
    // kept for the whole hour would fail.
    EXPECT_NEAR(laJolla->heightAt(day + 5.1 * 3600) - chartDatum, 1.542, 0.005);
    EXPECT_TRUE(std::isnan(laJolla->currentAt(day)));

    const NN<TideStation> turnPoint = stationWithId("PUG1717"_S);
    // Currents count from 0, so there is no offset. Floods are positive and ebbs negative.
    expectEvents(turnPoint, 1784419200, // 19 July 2026
                 {{TideEventKind::MaxFlood, 1, 44, 2.85},
                  {TideEventKind::Slack, 5, 37, 0},
                  {TideEventKind::MaxEbb, 7, 31, -1.26},
                  {TideEventKind::Slack, 9, 58, 0},
                  {TideEventKind::MaxFlood, 13, 2, 1.88},
                  {TideEventKind::Slack, 16, 36, 0},
                  {TideEventKind::MaxEbb, 19, 41, -2.39},
                  {TideEventKind::Slack, 22, 51, 0}},
                 0, 0.02);
    EXPECT_TRUE(std::isnan(turnPoint->heightAt(day)));
    // A current has no heights to compute a datum from.
    EXPECT_TRUE(std::isnan(turnPoint->datumLevel("LAT"_S)));
}

TEST(TideStationTest, computesDatumsThatAGaugeLacks) {
    BaseAutoreleasePool pool;
    const NN<TideStation> laJolla = stationWithId("9410230"_S);
    // The compute methods are called directly, because datumLevel() would answer with the
    // station's own value and the comparison would prove nothing.
    EXPECT_NEAR(laJolla->computeLowestAstronomicalTide(), laJolla->datumOffset("LAT"_S), 0.01); // NOAA's own
    EXPECT_NEAR(laJolla->computeMeanLowerLowWater(), laJolla->datumOffset("MLLW"_S), 0.03);

    // In 18.6 years the moon's tide grows and shrinks by 3.7 %. The lowest one counts for LAT, the mean for
    // MLLW.
    const NN<TideStation> moon = station(R"({"id": "m", "name": "M", "kind": "height", "lat": 0, "lon": 0,
                    "constituents": {"M2": [2, 0]}})")
                                     .nonNull();
    // 2 m and 3.7 % make 2.074 m.
    EXPECT_NEAR(moon->datumLevel("LAT"_S), -2.074, 0.004);
    // Over the 19 years the larger and smaller tides nearly cancel out. Readings every quarter of
    // an hour miss a low water by 7.5 minutes at most, or 4 mm here, which the tolerance allows.
    EXPECT_NEAR(moon->datumLevel("MLLW"_S), -2, 0.01);

    // The sun's tide alone is the same every day.
    const NN<TideStation> sun = station(R"({"id": "s", "name": "S", "kind": "height", "lat": 0, "lon": 0,
                    "constituents": {"S2": [1.5, 0]}, "datums": {"NAVD88": 0.25, "HAT": "?"}})")
                                    .nonNull();
    // datumOffset() computes nothing, so it has to be asked before datumLevel() adds the level.
    EXPECT_TRUE(std::isnan(sun->datumOffset("LAT"_S)));
    // With phase 0 the low waters fall on 6 and 18 o'clock. Both the hourly and the quarter-hourly
    // readings hit them, hence the narrow tolerance.
    EXPECT_NEAR(sun->datumLevel("LAT"_S), -1.5, 1e-9);
    EXPECT_NEAR(sun->datumLevel("MLLW"_S), -1.5, 1e-9);
    EXPECT_TRUE(std::isnan(sun->datumLevel("MHHW"_S)));
    EXPECT_EQ(sun->datumLevel("MSL"_S), 0);
    // NAVD88, LAT and MLLW. HAT was no number, MHHW isn't computed and MSL isn't stored.
    EXPECT_EQ(BaseDictionary::count(sun->datums()), 3u); // those computed are kept
}

TEST(TideStationTest, readsWhatItWritesAndRefusesWhatNobodyCanPredict) {
    BaseAutoreleasePool pool;
    // The latitude is a text with a degree sign and "lambda2" another name of LAM2. K1 lacks its
    // phase and X1 is unknown; both are dropped without harm to the station.
    const NN<TideStation> meter =
        station(
            R"({"id": "c", "name": "C", "kind": "current", "lat": "54.175°", "lon": 8, "flood": 90, "ebb": 280,
                    "depth": 5, "source": "us",
                    "constituents": {"lambda2": [0.5, 20], "M2": [1, 10], "K1": [0.1], "X1": [1, 2]}})")
            .nonNull();
    const std::string written = json(meter->representation());
    EXPECT_THAT(written, testing::HasSubstr("\"LAM2\":[0.5,20]"));
    const PN<TideStation> again = station(written);
    ASSERT_TRUE(again) << written;
    // What was dropped or renamed in the first reading is settled by now, so writing again has to
    // give the same text.
    EXPECT_EQ(json(again->representation()), written);
    EXPECT_EQ(again->currentAt(1e9), meter->currentAt(1e9));

    // Each object has one flaw: an unknown kind, a latitude beyond 90°, no longitude, no known
    // constituent, an amplitude beyond the range of a double, a current without flood, no
    // identifier.
    for (
        const char* refused : {
            "null",
            R"({"id": "a", "name": "A", "kind": "wind", "lat": 0, "lon": 0, "constituents": {"M2": [1, 2]}})",
            R"({"id": "a", "name": "A", "kind": "height", "lat": 91, "lon": 0, "constituents": {"M2": [1, 2]}})",
            R"({"id": "a", "name": "A", "kind": "height", "lat": 0, "constituents": {"M2": [1, 2]}})",
            R"({"id": "a", "name": "A", "kind": "height", "lat": 0, "lon": 0, "constituents": {"X1": [1, 2]}})",
            R"({"id": "a", "name": "A", "kind": "height", "lat": 0, "lon": 0, "constituents": {"M2": [1e999, 2]}})",
            R"({"id": "a", "name": "A", "kind": "current", "lat": 0, "lon": 0, "ebb": 1, "constituents": {"M2": [1, 2]}})",
            R"({"name": "A", "kind": "height", "lat": 0, "lon": 0, "constituents": {"M2": [1, 2]}})",
        })
        EXPECT_FALSE(station(refused)) << refused;
}

TEST(TideExtremaTest, leavesOutWatersThatHardlyDiffer) {
    // The times and directions are all the same, as the cases differ in their values alone.
    const auto remaining = [](std::vector<double> values) {
        TideExtrema extrema;
        for (const double value : values)
            extrema.push_back({0, value, false});
        pruneSmallTideExtrema(extrema, 0.25);
        values.clear();
        for (const TideExtremum& extremum : extrema)
            values.push_back(extremum.value);
        return values;
    };
    using testing::ElementsAre;
    // 0 and 0.125 differ by less than 0.25 and go together. Dropping them as a pair keeps high and
    // low waters alternating.
    EXPECT_THAT(remaining({1, 0, 0.125, -1}), ElementsAre(1, -1));
    EXPECT_THAT(remaining({1, 0.75, 1}), ElementsAre(1, 0.75, 1)); // as much as the threshold
    EXPECT_THAT(remaining({1, 0.875, 1}), ElementsAre(1));         // the first pair of two alike
    EXPECT_THAT(remaining({1}), ElementsAre(1));
}

// The high waters are 0.3 s after 0 and 12 o'clock, which rounds to the hour.
TEST(TideExtremaTest, belongToTheRangeThatTheyBegin) {
    HarmonicSet sun;
    sun.amplitudes[23] = 1;
    // The tide turns through 360° in 12 hours, one degree in 120 s, so 0.3 s are 0.3 / 120
    // degrees.
    sun.phases[23] = 0.3 / 120;
    constexpr double noon = 1790424000;
    // The rounded time decides, and the end is exclusive: a range from noon has the high water and
    // one up to noon doesn't, but one second more lets it in. The last range holds the high waters
    // at noon and midnight and the low waters at 18 and 6 o'clock, but not the next noon.
    for (const auto& [start, end, count] :
         {std::tuple(noon, noon + 100, 1u), std::tuple(noon - 100, noon, 0u),
          std::tuple(noon - 100, noon + 1, 1u), std::tuple(noon - 3600, noon + 86400, 4u)})
        EXPECT_EQ(findTideExtrema(sun, start, end).size(), count) << start - noon;
}
