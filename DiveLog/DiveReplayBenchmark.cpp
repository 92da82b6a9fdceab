#include "DiveLog/RecordedDiveTest.h"

#include <benchmark/benchmark.h>

#include <chrono>

// Fitting gradient factors to a dive of 3 h with a sample a second takes 35 replays: on 8 cores at most 3
// times as long as a full one is the aim. The counter "replays" tells it.

static void fitGradientFactorsToADive(benchmark::State& state) {
    BaseAutoreleasePool outer;
    const NN<BaseDictionary> entry = recordedDive(0.35, 0.75, 1, 180);
    const auto start = std::chrono::steady_clock::now();
    benchmark::DoNotOptimize(replayComputerDiveFull(entry, 0.35, 0.75));
    const std::chrono::duration<double> replay = std::chrono::steady_clock::now() - start;
    for (auto _ : state) {
        BaseAutoreleasePool pool;
        benchmark::DoNotOptimize(fitGradientFactors(entry));
    }
    state.counters["replays"] = benchmark::Counter(replay.count() * static_cast<double>(state.iterations()),
                                                   benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
BENCHMARK(fitGradientFactorsToADive)->UseRealTime()->Unit(benchmark::kMillisecond);
