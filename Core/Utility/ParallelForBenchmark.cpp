#include "Core/Utility/ParallelFor.h"

#include <benchmark/benchmark.h>

// A loop over work of some 10 µs an index, on one core and on eight: at least 6 times as fast is the aim.

namespace {
constexpr uint32_t count = 4000;

const auto work = [](unsigned index) {
    constexpr int steps = 7500; // each waits some 4 cycles for the one before
    double value = index;
    for (int i = 0; i < steps; ++i)
        value = value * 0.999 + 1;
    benchmark::DoNotOptimize(value);
};
} // namespace

static void loopOnOneCore(benchmark::State& state) {
    for (auto _ : state)
        for (uint32_t i = 0; i < count; ++i)
            work(i);
    state.SetItemsProcessed(count * static_cast<int64_t>(state.iterations()));
}
BENCHMARK(loopOnOneCore)->UseRealTime();

static void loopOnEightCores(benchmark::State& state) {
    const auto pool = makeObject<ParallelFor>(8);
    const auto partition = static_cast<ParallelFor::Partition>(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(pool->runRequest(count, work, nullptr, partition));
    state.SetItemsProcessed(count * static_cast<int64_t>(state.iterations()));
}
BENCHMARK(loopOnEightCores)->UseRealTime()->ArgName("partitioned")->Arg(0)->Arg(1);
