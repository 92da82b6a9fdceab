/*
 * Times 10000 zone lookups on land against 10000 queries by key in a one-row table in memory. Both
 * count single lookups as items, so their rates compare directly.
 */
#include "Tides/TimeZonesDatabase.h"

#include <benchmark/benchmark.h>

#include <random>

// A place on land takes less than one query by key.

static void timeZoneOnLand(benchmark::State& state) {
    const BaseAutoreleasePool outer;
    const NN<TimeZonesDatabase> zones = TimeZonesDatabase::sharedInstance();
    std::mt19937 random(1);
    std::vector<GeoPoint> places;
    // Places that get an offset by longitude are dropped, so the loop needs the real database to
    // fill up. Choosing them also reads the borders they need, which keeps unpacking out of the
    // timed part. The fixed seed gives the same places in each run.
    while (places.size() < 10000) {
        const GeoPoint place{std::uniform_real_distribution(-180.0, 180.0)(random),
                             std::uniform_real_distribution(-60.0, 75.0)(random)};
        if (!zones->timeZoneAt(place)->text().starts_with("UTC"))
            places.push_back(place);
    }
    for (auto _ : state) {
        // Frees the strings of each round, so that they don't pile up over the iterations.
        const BaseAutoreleasePool pool;
        for (const GeoPoint place : places)
            benchmark::DoNotOptimize(zones->timeZoneAt(place));
    }
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(places.size()));
}
BENCHMARK(timeZoneOnLand)->Unit(benchmark::kMillisecond);

static void queryByKey(benchmark::State& state) {
    const BaseAutoreleasePool outer;
    const PN<SQLWrapper> database = SQLWrapper::open(":memory:"_S, 0);
    SQLWrapper::executeQuery(database, "CREATE TABLE cells (id INTEGER PRIMARY KEY, zone INTEGER); "
                                       "INSERT INTO cells VALUES (1, 7)"_S);
    const NN<BaseString> query = "SELECT zone FROM cells WHERE id=?"_S;
    for (auto _ : state) {
        const BaseAutoreleasePool pool;
        int zone = 0;
        for (int i = 0; i < 10000; ++i)
            SQLWrapper::executeQuery(database, query, 1, &zone);
        benchmark::DoNotOptimize(zone);
    }
    state.SetItemsProcessed(state.iterations() * 10000);
}
BENCHMARK(queryByKey)->Unit(benchmark::kMillisecond);
