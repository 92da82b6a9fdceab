/*
 * Times zlib's whole-buffer calls against IOGzipFilter on the same text of a million numbers,
 * compressing and decompressing. Both decompressing runs take their input from compressedDepths
 * before the timed loop, so they read the same bytes. The filter runs make a new stream and filter
 * in each pass.
 */
#include "Core/IO/IOGzipFilter.h"
#include "Core/Utility/BaseBuffer.h"

#include <benchmark/benchmark.h>

#include <string>

// Compressed streams beside zlib's own functions for whole buffers. The filter's work is zlib's, so the times
// are to be the same.

namespace {
// Built on the first call and kept. The numbers repeat after 4000 steps, from 0 to 39.99: i = 5234
// gives 1234 / 100.0, written as "12.340000".
const std::string& depths() {
    static const std::string text = [] {
        std::string depths;
        for (int i = 0; i < 1000000; ++i)
            depths += std::to_string(i % 4000 / 100.0) + ' ';
        return depths;
    }();
    return text;
}

std::vector<Bytef> compressedDepths() {
    std::vector<Bytef> bytes(compressBound(depths().size()));
    // Goes in as the room there is, compressBound's worst case, and comes out as the compressed
    // size that the vector is then cut to.
    uLongf length = bytes.size();
    compress2(bytes.data(), &length, reinterpret_cast<const Bytef*>(depths().data()), depths().size(), 6);
    bytes.resize(length);
    return bytes;
}
} // namespace

static void compressWithZlib(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(compressedDepths());
}
BENCHMARK(compressWithZlib)->Unit(benchmark::kMillisecond);

static void writeThroughFilter(benchmark::State& state) {
    BaseAutoreleasePool pool;
    for (auto _ : state) {
        const auto stream = makeObject<BaseMutableBuffer>();
        const auto filter = makeObject<IOGzipFilter>(*stream);
        filter->write(depths().data(), depths().size());
        // Part of the measured work: text that the filter still holds is compressed and written
        // only here.
        filter->close();
    }
}
BENCHMARK(writeThroughFilter)->Unit(benchmark::kMillisecond);

static void decompressWithZlib(benchmark::State& state) {
    const std::vector<Bytef> bytes = compressedDepths();
    std::string text(depths().size(), ' ');
    for (auto _ : state) {
        // Set again in each pass, since uncompress replaces the room with the size it has
        // produced.
        uLongf length = text.size();
        uncompress(reinterpret_cast<Bytef*>(text.data()), &length, bytes.data(), bytes.size());
    }
}
BENCHMARK(decompressWithZlib)->Unit(benchmark::kMillisecond);

static void readThroughFilter(benchmark::State& state) {
    BaseAutoreleasePool pool;
    const std::vector<Bytef> bytes = compressedDepths();
    std::string text(depths().size(), ' ');
    for (auto _ : state) {
        const auto stream = makeObject<BaseMutableBuffer>(bytes.data(), bytes.size());
        uint64_t count = text.size();
        makeObject<IOGzipFilter>(*stream)->read(text.data(), count);
    }
}
BENCHMARK(readThroughFilter)->Unit(benchmark::kMillisecond);
