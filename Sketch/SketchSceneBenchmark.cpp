/*
 * Times the reading of sketches, the building of their depth bands and whole drawings, and sets
 * two of these beside a bare library that does a basic part of the job on the same data. The input
 * comes from a formula or from a random generator with its default seed, so that runs can be
 * compared. It is made before the timed loop. Where the loop runs sketch code, each pass has its
 * own autorelease pool, or the objects of all passes would pile up until the end.
 */
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "Sketch/SketchScene.h"

#include <benchmark/benchmark.h>
#include <polyclipping/clipper.hpp>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <random>

// A relief of 100 x 100 cells from the side, from the request's sketch to the text of the answer: at most 6
// times what RapidJSON needs to write the same text. The bands of 2,000 areas: at most 8 times one union of
// them all.

namespace {
// The depths go in row by row: a slope of 0.1 m per column from 20 m, with waves of at most 6 m on
// it. Column 0 is 20 m in each row, as its sine is 0, and all lie between 14 and 35.9 m.
NN<BaseDictionary> hillySketch() {
    SeabedGrid seabed;
    seabed.look = SeabedLook::Smooth;
    seabed.columns = seabed.rows = 100;
    for (uint32_t row = 0; row < seabed.rows; ++row)
        for (uint32_t column = 0; column < seabed.columns; ++column)
            seabed.depths.push_back(SeabedGrid::storableDepth(
                20 + column / 10.0 + 6 * std::sin(column / 7.0) * std::cos(row / 9.0)));
    return BaseDictionary::dictionaryWithKeysAndValues({{"seabed", seabed.encode()}});
}

// Both relief benchmarks take their text from here, so that RapidJSON writes the very drawing that
// the scene gave.
NN<BaseString> drawingFromTheSide(const NN<BaseDictionary>& sketch) {
    const auto view = BaseDictionary::dictionaryWithKeysAndValues({{"kind", "iso"}});
    return BaseObject::toStringWithFormat(renderSketchScene(sketch, view, 1600, 1200, nullptr),
                                          TextFormat::hostJSON);
}

std::vector<PlanPoints> scatteredAreas(int count) {
    std::minstd_rand random;
    std::vector<PlanPoints> areas;
    for (int i = 0; i < count; ++i) {
        PlanPoints& area = areas.emplace_back();
        // The corners go round the centre in steps of 30 degrees, at 0.7 to 0.97 of the radius, so
        // the outline is ragged but never crosses itself. An area near the border can reach past 0
        // or 1000.
        const double x = random() % 1000, y = random() % 1000, radius = 10 + random() % 30;
        for (int corner = 0; corner < 12; ++corner) {
            const double angle = corner * M_PI / 6, distance = radius * (0.7 + 0.03 * (random() % 10));
            area.push_back({x + distance * std::cos(angle), y + distance * std::sin(angle)});
        }
    }
    return areas;
}

// Each crosses itself, and all lie in one place.
std::vector<PlanPoints> scribbledAreas(int count) {
    std::minstd_rand random;
    std::vector<PlanPoints> areas(count, PlanPoints(20));
    for (PlanPoints& area : areas)
        for (PlanPoint& point : area)
            point = {200.0 + random() % 600, 200.0 + random() % 600};
    return areas;
}

// Long and thin, from border to border: each crosses nearly all others.
std::vector<PlanPoints> crossingAreas(int count) {
    std::minstd_rand random;
    const auto place = [&random] { return static_cast<double>(random() % 1000); };
    std::vector<PlanPoints> areas;
    for (int i = 0; i < count; ++i) {
        const double from = place(), to = place();
        // Strips run by turns from y = 0 to 1000 and from x = 0 to 1000. Each of one kind must
        // meet each of the other, so 500 of them have at least 250 x 250 = 62,500 crossing pairs.
        if (i % 2)
            areas.push_back({{from, 0}, {from + 1, 0}, {to + 1, 1000}, {to, 1000}});
        else
            areas.push_back({{0, from}, {1000, to}, {1000, to + 1}, {0, from + 1}});
    }
    return areas;
}
} // namespace

static void drawReliefFromTheSide(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseDictionary> sketch = hillySketch();
    for (auto _ : state) {
        // It ends within the pass, so the time for releasing the drawing counts too.
        const BaseAutoreleasePool requestPool;
        benchmark::DoNotOptimize(drawingFromTheSide(sketch));
    }
}
BENCHMARK(drawReliefFromTheSide)->Unit(benchmark::kMillisecond);

static void writeTheSameWithRapidJSON(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    rapidjson::Document document;
    // Parsed before the timing starts, so only the writing counts. Parse copies the strings, so
    // the text may be released right after.
    document.Parse(drawingFromTheSide(hillySketch())->bytes());
    for (auto _ : state) {
        rapidjson::StringBuffer json;
        rapidjson::Writer writer(json);
        document.Accept(writer);
        benchmark::DoNotOptimize(json.GetString());
    }
}
BENCHMARK(writeTheSameWithRapidJSON)->Unit(benchmark::kMillisecond);

// The whole scene, its reading included.
static void buildBandsOfAreas(benchmark::State& state, std::vector<PlanPoints> (*makeAreas)(int)) {
    const BaseAutoreleasePool pool;
    const auto items = makeObject<BaseArray>();
    for (const PlanPoints& area : makeAreas(static_cast<int>(state.range(0)))) {
        const auto points = makeObject<BaseArray>();
        for (const PlanPoint& point : area)
            points->addObject(BaseArray::arrayWithObjects({point.x, point.y}));
        // The count is taken before the area is added: depths run from 5 to 24 and begin again
        // with the 21st area. Neighbours in the list thus differ in depth, and 2,000 areas make
        // 100 of each.
        items->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"type", "area"}, {"depth", 5 + BaseArray::count(items) % 20}, {"points", points}}));
    }
    const auto frame = BaseDictionary::dictionaryWithKeysAndValues({{"width", 1000}, {"height", 1000}});
    const auto sketch =
        BaseDictionary::dictionaryWithKeysAndValues({{"theme", "chart"}, {"frame", frame}, {"items", items}});
    for (auto _ : state) {
        const BaseAutoreleasePool requestPool;
        SketchScene scene(sketch, nullptr, 800, 800, nullptr);
        scene.buildDepthBands();
        benchmark::DoNotOptimize(scene.content().bands.size());
    }
}
BENCHMARK_CAPTURE(buildBandsOfAreas, scattered, scatteredAreas)
    ->Arg(2000)
    ->Arg(5000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(buildBandsOfAreas, scribbled, scribbledAreas)->Arg(5000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(buildBandsOfAreas, crossing, crossingAreas)->Arg(500)->Unit(benchmark::kMillisecond);

static void uniteAreasWithBareLibrary(benchmark::State& state) {
    ClipperLib::Paths paths;
    for (const PlanPoints& area : scatteredAreas(2000)) {
        ClipperLib::Path& path = paths.emplace_back();
        // Clipper needs whole numbers. With 1024 units per metre, rounding moves a point by less
        // than half a millimetre along each axis.
        for (const PlanPoint& point : area)
            path.emplace_back(std::llround(point.x * 1024), std::llround(point.y * 1024));
    }
    for (auto _ : state) {
        // A Clipper keeps the paths that it is given, so each pass needs a new one, and adding
        // them is part of the time.
        ClipperLib::Clipper clipper;
        clipper.AddPaths(paths, ClipperLib::ptSubject, true);
        ClipperLib::Paths result;
        // All outlines turn the same way, so their windings add up and never cancel. The even-odd
        // rule would instead leave a hole wherever just two areas overlap.
        clipper.Execute(ClipperLib::ctUnion, result, ClipperLib::pftNonZero);
        benchmark::DoNotOptimize(result.size());
    }
}
BENCHMARK(uniteAreasWithBareLibrary)->Unit(benchmark::kMillisecond);

// Wrecks, each with a route of 20 points around it. Scattered over a kilometre, twice as many take about
// twice the time; within 20 m each has to be compared with all others.
static void drawWrecksFromTheSide(benchmark::State& state, unsigned extent) {
    const BaseAutoreleasePool pool;
    std::minstd_rand random;
    const auto items = makeObject<BaseArray>();
    for (int64_t i = 0; i < state.range(0); ++i) {
        const double x = random() % extent, y = random() % extent;
        const auto route = makeObject<BaseArray>();
        // The route's points lie up to 19 m from the wreck's on each axis. With an extent of 20
        // all routes therefore share the square from 0 to 38 m.
        for (int corner = 0; corner < 20; ++corner)
            route->addObject(BaseArray::arrayWithObjects({x + random() % 20, y + random() % 20}));
        items->addObject(
            BaseDictionary::dictionaryWithKeysAndValues({{"type", "object"},
                                                         {"kind", "hull"},
                                                         {"point", BaseArray::arrayWithObjects({x, y})},
                                                         {"heading", random() % 360},
                                                         {"length", 12},
                                                         {"width", 6}}));
        items->addObject(BaseDictionary::dictionaryWithKeysAndValues({{"type", "route"}, {"points", route}}));
    }
    const auto frame = BaseDictionary::dictionaryWithKeysAndValues({{"width", 1000}, {"height", 1000}});
    const auto sketch =
        BaseDictionary::dictionaryWithKeysAndValues({{"theme", "chart"}, {"frame", frame}, {"items", items}});
    const auto view = BaseDictionary::dictionaryWithKeysAndValues({{"kind", "iso"}});
    for (auto _ : state) {
        const BaseAutoreleasePool requestPool;
        benchmark::DoNotOptimize(renderSketchScene(sketch, view, 800, 800, nullptr));
    }
}
BENCHMARK_CAPTURE(drawWrecksFromTheSide, scattered, 1000)
    ->Arg(1000)
    ->Arg(2000)
    ->Arg(4000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(drawWrecksFromTheSide, heaped, 20)->Arg(1000)->Arg(2000)->Unit(benchmark::kMillisecond);
