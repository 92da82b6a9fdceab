#include "Core/Utility/BaseObject.h"

#include <benchmark/benchmark.h>

// A small object made, shared once and destroyed, beside the allocation alone. The aim: at most 1.5 times.

namespace {
struct SmallObject final : BaseObject {
    double value = 1;
};
// As large, with nothing to count and nothing to look up.
struct PlainBytes {
    char bytes[sizeof(SmallObject)];
};
} // namespace

static void makeWithNewAndDelete(benchmark::State& state) {
    for (auto _ : state) {
        auto* object = new PlainBytes;
        benchmark::DoNotOptimize(object);
        delete object;
    }
}
BENCHMARK(makeWithNewAndDelete);

static void makeRetainAndRelease(benchmark::State& state) {
    for (auto _ : state) {
        Owned<SmallObject> object = makeObject<SmallObject>();
        benchmark::DoNotOptimize(object);
        const Owned<SmallObject> other = object;
        benchmark::DoNotOptimize(other);
    }
}
BENCHMARK(makeRetainAndRelease);

// The same as a result: the pool releases it at the end of every thousand.
static void makeAndReturnThroughAPool(benchmark::State& state) {
    for (auto _ : state) {
        BaseAutoreleasePool pool;
        for (int i = 0; i < 1000; ++i) {
            const NN<SmallObject> object = makeObject<SmallObject>();
            benchmark::DoNotOptimize(object);
        }
    }
    state.SetItemsProcessed(1000 * static_cast<int64_t>(state.iterations()));
}
BENCHMARK(makeAndReturnThroughAPool);
