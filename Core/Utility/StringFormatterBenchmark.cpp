#include "Core/Utility/BaseString.h"

#include <benchmark/benchmark.h>

// The same texts by C's snprintf and by the engine's formatter: no slower is the aim.

static void formatWithSnprintf(benchmark::State& state) {
    char text[100];
    for (auto _ : state) {
        std::snprintf(text, sizeof(text), "Segment %d: %s at %.15g m", 12, "descent", 31.4);
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(formatWithSnprintf);

static void formatWithFormatBuffer(benchmark::State& state) {
    for (auto _ : state) {
        FormatBuffer text;
        text.appendFormat("Segment %d: %s at %.15g m", 12, "descent", 31.4);
        benchmark::DoNotOptimize(text.bytes());
    }
}
BENCHMARK(formatWithFormatBuffer);

static void formatTextsWithSnprintf(benchmark::State& state) {
    char text[100];
    for (auto _ : state) {
        std::snprintf(text, sizeof(text), "%s%s%s", "\"depth\"", ":", "12");
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(formatTextsWithSnprintf);

static void formatTextsWithFormatBuffer(benchmark::State& state) {
    for (auto _ : state) {
        FormatBuffer text;
        text.appendFormat("%s%s%s", "\"depth\"", ":", "12");
        benchmark::DoNotOptimize(text.bytes());
    }
}
BENCHMARK(formatTextsWithFormatBuffer);
