/*
 * Times reading, releasing and writing JSON, with RapidJSON doing the same reading and writing on
 * the same generated text. Each benchmark builds its log before the loop, so only the loop's work
 * counts, less what stands between PauseTiming and ResumeTiming. The parsing benchmarks pause
 * while a result is released, and releaseParsedObjects turns that around and pauses while it
 * parses. After their loops, the parsing benchmarks read the log once more to count the heap that
 * one result takes.
 */
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"

#include <benchmark/benchmark.h>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <malloc.h>

#include <cmath>

// Reading and writing a dive log beside RapidJSON: at least as fast is the aim. Releasing what was read is
// measured by itself, since RapidJSON's tree lives in one pool, and objects that outlive the call that read
// them can't.

namespace {
// About 3 MB: dives of an hour with a sample every ten seconds.
NN<BaseString> diveLog() {
    // Nothing here is random, so all benchmarks and all runs get the same bytes and their figures
    // can be compared. 75 dives with 360 samples each make 27000 sample objects.
    FormatBuffer json;
    json.appendString("[");
    for (int dive = 0; dive < 75; ++dive) {
        json.appendFormat(
            "%s{\"uuid\":\"6F9619FF-8B86-D011-B42D-%012d\",\"number\":%d,\"start\":%d,"
            "\"site\":\"Playa del Café\",\"notes\":\"Calm sea, good visibility.\\nTwo turtles.\","
            "\"people\":[\"Ana\",\"Björn\"],\"samples\":[",
            dive ? "," : "", dive, dive + 1, 1700000000 + 86400 * dive);
        for (int i = 0; i < 360; ++i) {
            // One arch of a sine for the whole dive, 20 to 39 deep by its number, with a ripple of
            // up to 1 on top. The ripple can push the sum below zero near both ends, hence the
            // fabs wherever depth is used.
            const double depth = (20 + dive % 20) * std::sin((i + 1) * M_PI / 361) + std::sin(i * 0.7);
            // The other fields follow from this, so that the digits vary as in a real log. A depth
            // of 20 gives 3, and with it temperature 21, ppo2 0.96 and ndl 60 * 33 = 1980.
            const double ambient = 1 + std::fabs(depth) / 10;
            json.appendFormat("%s{\"t\":%d,\"depth\":%.1f,\"temperature\":%d,\"ppo2\":%.2f,\"cns\":%.15g,"
                              "\"gas\":%d,\"ndl\":%d,\"open_circuit\":true}",
                              i ? "," : "", 10 * i, std::fabs(depth), 24 - static_cast<int>(ambient),
                              0.32 * ambient, i * ambient / 36000, i < 300 ? 0 : 1,
                              60 * static_cast<int>(99 / ambient));
        }
        json.appendString("]}");
    }
    json.appendString("]");
    return json.makeString();
}

// Counts the heap memory that the log takes which `read` answers, beside the times.
template <class Read>
void countHeapBytes(benchmark::State& state, Read read) {
    const auto heapBytes = [] {
        // Blocks that malloc maps on their own, as it does with large ones, are missing from
        // uordblks and are counted in hblkhd; the sum covers both.
        const struct mallinfo2 heap = mallinfo2();
        return static_cast<double>(heap.uordblks + heap.hblkhd);
    };
    const double before = heapBytes();
    // Must stay alive until the heap is measured again below, or the difference would leave out
    // the very objects it is meant to count.
    const auto log = read();
    state.counters["heap"] = benchmark::Counter(heapBytes() - before, {}, benchmark::Counter::kIs1024);
}
} // namespace

static void parseWithRapidJSON(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> text = diveLog();
    for (auto _ : state) {
        auto document = std::make_unique<rapidjson::Document>();
        document->Parse(text->bytes());
        benchmark::DoNotOptimize(document->IsArray());
        // Destroying the document frees its pool, which is no part of parsing, so it happens off
        // the clock.
        state.PauseTiming();
        document.reset();
        state.ResumeTiming();
    }
    countHeapBytes(state, [&] {
        auto document = std::make_unique<rapidjson::Document>();
        document->Parse(text->bytes());
        return document;
    });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * text->length());
}
BENCHMARK(parseWithRapidJSON)->Unit(benchmark::kMillisecond);

static void parseWithJSONParser(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> text = diveLog();
    for (auto _ : state) {
        Owned<BaseObject> log = JSONParser::parseString(text);
        benchmark::DoNotOptimize(log.get());
        state.PauseTiming();
        // Drops the result off the clock, as above; releaseParsedObjects times this step.
        log = nullptr;
        state.ResumeTiming();
    }
    countHeapBytes(state, [&] { return Owned<BaseObject>(JSONParser::parseString(text)); });
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * text->length());
}
BENCHMARK(parseWithJSONParser)->Unit(benchmark::kMillisecond);

static void releaseParsedObjects(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> text = diveLog();
    for (auto _ : state) {
        state.PauseTiming();
        Owned<BaseObject> log = JSONParser::parseString(text);
        state.ResumeTiming();
        log = nullptr;
    }
}
BENCHMARK(releaseParsedObjects)->Unit(benchmark::kMillisecond);

static void writeWithRapidJSON(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> text = diveLog();
    rapidjson::Document document;
    document.Parse(text->bytes());
    for (auto _ : state) {
        // A new buffer in each turn, so that its growth is timed too, as it is for a string made
        // from scratch.
        rapidjson::StringBuffer json;
        rapidjson::Writer writer(json);
        document.Accept(writer);
        benchmark::DoNotOptimize(json.GetString());
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * text->length());
}
BENCHMARK(writeWithRapidJSON)->Unit(benchmark::kMillisecond);

static void writeWithTextFormat(benchmark::State& state, uint16_t formatCode) {
    const BaseAutoreleasePool pool;
    const NN<BaseString> text = diveLog();
    const PN<BaseObject> log = JSONParser::parseString(text);
    for (auto _ : state) {
        // Takes what a turn autoreleases. With the outer pool alone, such objects would pile up
        // over all iterations, at megabytes of text each.
        const BaseAutoreleasePool turn;
        benchmark::DoNotOptimize(BaseObject::toStringWithFormat(log, formatCode)->bytes());
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations()) * text->length());
}
BENCHMARK_CAPTURE(writeWithTextFormat, hostJSON, TextFormat::hostJSON)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(writeWithTextFormat, storedJSON, TextFormat::storedJSON)->Unit(benchmark::kMillisecond);
