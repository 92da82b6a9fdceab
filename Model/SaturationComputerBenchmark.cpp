#include "Model/PlannedDiveTest.h"

#include <benchmark/benchmark.h>

#include <numbers>

// A 60 m trimix plan with two decompression gases, beside the bare arithmetic of 100 one-minute steps of 16
// compartments with two gases: at most 20 times as long is the aim.

static void planATrimixDive(benchmark::State& state) {
    BaseAutoreleasePool outer;
    const auto parameters = computationParameters(0.3, 0.85);
    parameters->addDive(diveParameters({{{60, 25}}, {"Trimix 18/45", "EAN 50", "Oxygen"}}));
    for (auto _ : state) {
        BaseAutoreleasePool pool;
        const auto computer = makeObject<SaturationComputer>(parameters);
        computer->computeDives();
        benchmark::DoNotOptimize(computer->getComputedDives());
    }
}
BENCHMARK(planATrimixDive);

static void loadTissuesOneHundredTimes(benchmark::State& state) {
    constexpr int compartments = 32, minutes = 100;
    double loadings[compartments], halfTimes[compartments];
    for (int i = 0; i < compartments; ++i) {
        loadings[i] = 0.79;
        halfTimes[i] = 1.88 + 20 * i; // min
    }
    for (auto _ : state) {
        for (int minute = 0; minute < minutes; ++minute)
            for (int i = 0; i < compartments; ++i) {
                double time = 1;
                benchmark::DoNotOptimize(time);
                loadings[i] += (3.2 - loadings[i]) * (1 - std::exp(-std::numbers::ln2 / halfTimes[i] * time));
            }
        benchmark::DoNotOptimize(loadings);
    }
}
BENCHMARK(loadTissuesOneHundredTimes);
