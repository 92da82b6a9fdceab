#include "Model/RecordedDiveTest.h"

#include <benchmark/benchmark.h>

// Fitting gradient factors to a dive of 3 h with a sample a second takes 35 replays: on 8 cores at most 3
// times as long as a full one is the aim.

static void replayADive(benchmark::State& state) {
    BaseAutoreleasePool outer;
    const NN<BaseDictionary> entry = recordedDive(0.35, 0.75, 1, 180);
    for (auto _ : state) {
        BaseAutoreleasePool pool;
        benchmark::DoNotOptimize(replayComputerDiveFull(entry, 0.35, 0.75));
    }
}
BENCHMARK(replayADive)->UseRealTime()->Unit(benchmark::kMillisecond);

static void fitGradientFactorsToADive(benchmark::State& state) {
    BaseAutoreleasePool outer;
    const NN<BaseDictionary> entry = recordedDive(0.35, 0.75, 1, 180);
    for (auto _ : state) {
        BaseAutoreleasePool pool;
        benchmark::DoNotOptimize(fitGradientFactors(entry));
    }
}
BENCHMARK(fitGradientFactorsToADive)->UseRealTime()->Unit(benchmark::kMillisecond);
