#include "Core/IO/StoragePaths.h"
#include "Tides/TidesData.h"

#include <benchmark/benchmark.h>

// A year of heights every 6 minutes, beside as many bare cosines as single predictions would need: at most a
// fifth of their time is the aim. The lowest tide of 19 years takes twice as many heights, a datum of low
// waters seven times.

namespace {
constexpr double year = 1767225600; // 2026
constexpr int samples = 87600;
} // namespace

static void predictAYear(benchmark::State& state) {
    HarmonicSet set;
    set.amplitudes.fill(0.1);
    for (auto _ : state) {
        HarmonicSeries heights(set, year, 360);
        for (int i = 0; i < samples; ++i)
            benchmark::DoNotOptimize(heights.next());
    }
}
BENCHMARK(predictAYear)->Unit(benchmark::kMillisecond);

static void takeAsManyCosines(benchmark::State& state) {
    for (auto _ : state)
        for (int i = 0; i < samples * static_cast<int>(tideConstituentCount); ++i)
            benchmark::DoNotOptimize(std::cos(0.001 * i));
}
BENCHMARK(takeAsManyCosines)->Unit(benchmark::kMillisecond);

static void computeMeanLowerLowWater(benchmark::State& state) {
    BaseAutoreleasePool pool;
    const PN<TideStation> station = TidesData::loadedInstance()->stations()->stationWithId("9410230"_S);
    for (auto _ : state)
        benchmark::DoNotOptimize(station->computeMeanLowerLowWater());
}
BENCHMARK(computeMeanLowerLowWater)->Unit(benchmark::kMillisecond);

static void loadTheStations(benchmark::State& state) {
    BaseAutoreleasePool pool;
    const PN<BaseBuffer> file = StoragePaths::bufferFromResource("noaa_tide_stations.json"_S);
    for (auto _ : state)
        benchmark::DoNotOptimize(TideStationDatabase::load(file));
}
BENCHMARK(loadTheStations)->Unit(benchmark::kMillisecond);
