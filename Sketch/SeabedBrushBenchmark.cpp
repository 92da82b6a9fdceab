#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/BaseDictionary.h"
#include "Sketch/SeabedBrush.h"

#include <benchmark/benchmark.h>

#include <zlib.h>

// A stroke over the largest relief, beside what zlib needs to unpack and pack its depths. The user is drawing
// meanwhile: with a brush of 5 m it is to take at most 1.5 times as long, with one of 50 m at most 5 times.

namespace {
SeabedGrid hillyRelief() {
    SeabedGrid grid;
    grid.columns = grid.rows = SeabedGrid::maximumCellsPerSide;
    grid.depths.resize(grid.cellCount());
    for (uint32_t row = 0; row < grid.rows; ++row)
        for (uint32_t column = 0; column < grid.columns; ++column)
            grid.setDepth(grid.indexOf(column, row),
                          20 + column / 20.0 + 6 * std::sin(column / 17.0) * std::cos(row / 23.0));
    return grid;
}
} // namespace

static void unpackAndPackWithZlib(benchmark::State& state) {
    std::vector<int16_t> depths;
    for (const float depth : hillyRelief().depths)
        depths.push_back(static_cast<int16_t>(std::lround(depth * 10)));
    const uLong size = depths.size() * sizeof(int16_t);
    std::vector<Bytef> packed(compressBound(size));
    uLongf packedSize = packed.size();
    compress2(packed.data(), &packedSize, reinterpret_cast<Bytef*>(depths.data()), size, 6);
    for (auto _ : state) {
        uLongf unpackedSize = size;
        uncompress(reinterpret_cast<Bytef*>(depths.data()), &unpackedSize, packed.data(), packedSize);
        packedSize = packed.size();
        compress2(packed.data(), &packedSize, reinterpret_cast<Bytef*>(depths.data()), size, 6);
    }
}
BENCHMARK(unpackAndPackWithZlib)->Unit(benchmark::kMillisecond);

// The argument is the radius in metres.
static void editWithStroke(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const auto sketch = BaseDictionary::dictionaryWithKeysAndValues({{"seabed", hillyRelief().encode()}});
    SeabedStroke stroke = {.op = SeabedBrush::Raise, .radius = static_cast<double>(state.range(0))};
    for (int metre = 0; metre <= 180; ++metre)
        stroke.points.push_back({60.0 + metre, 150 + 9 * std::sin(metre / 20.0)});
    for (auto _ : state) {
        const BaseAutoreleasePool requestPool;
        std::optional<SeabedGrid> grid = SeabedGrid::decode(sketch);
        benchmark::DoNotOptimize(grid->applyBrush(stroke));
        benchmark::DoNotOptimize(grid->encode());
    }
}
BENCHMARK(editWithStroke)->Arg(5)->Arg(50)->Unit(benchmark::kMillisecond);

// A scribble with as many points as a request may hold, each of them reaching every cell.
static void editWithLongestStroke(benchmark::State& state) {
    SeabedGrid grid = hillyRelief();
    SeabedStroke stroke = {.op = SeabedBrush::Raise, .radius = 20000};
    for (int at = 0; at < 10000; ++at)
        stroke.points.push_back(
            {150 + at / 70.0 * std::cos(at / 99.0), 150 + at / 70.0 * std::sin(at / 99.0)});
    for (auto _ : state)
        benchmark::DoNotOptimize(grid.applyBrush(stroke));
}
BENCHMARK(editWithLongestStroke)->Unit(benchmark::kMillisecond);
