/*
 * Times two library operations against the bare work inside them, so that the library's own cost
 * shows as a ratio. listSites is set against parsing the same kind of site files one by one, and
 * importPhoto against decoding and encoding the same picture in memory. The first pair works on
 * folders of saved sites that live until the program ends, the second on a generated photo in a
 * folder made anew for each run.
 */
#include "Briefings/BriefingLibrary.h"
#include "Briefings/ExampleSites.h"
#include "Core/IO/BaseFile.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/JSONParser.h"

#include <benchmark/benchmark.h>

// At most
// - listSites takes 1.3 times as long as parseSites
// - importPhoto 1.1 times as long as codePhoto

namespace {
constexpr int siteCount = 1000;

// Held in a function's static, so the sites are saved once and outside the timed loop, although
// the framework may call the function several times. `folder` must stay declared before `library`,
// which is constructed from it.
struct Library {
    Library() {
        const BaseAutoreleasePool outer;
        for (int i = 0; i < siteCount; ++i) {
            const BaseAutoreleasePool pool;
            const NN<BaseDictionary> site = makeExampleSite("reef_wall"_S).nonNull();
            // parseSites finds the files by these identifiers: number 7 lies in
            // sites/site-7/site.json.
            site->setObjectForKey(BaseString::stringWithFormat("site-%d", i), "id");
            library->saveSite(site, makeObject<BaseDictionary>());
        }
    }
    ~Library() { BaseFile::deleteFile(folder, BaseFile::DeleteContents); }

    const Owned<BaseString> folder = BaseFile::createPrivateTemporaryFolder();
    const Owned<BriefingLibrary> library = makeObject<BriefingLibrary>(folder);
};
} // namespace

static void listSites(benchmark::State& state) {
    static const Library sites;
    for (auto _ : state) {
        const BaseAutoreleasePool pool;
        benchmark::DoNotOptimize(sites.library->listSites());
    }
}
BENCHMARK(listSites)->Unit(benchmark::kMillisecond);

static void parseSites(benchmark::State& state) {
    static const Library sites;
    // One iteration parses all 1000 files, so its time compares with one call of listSites.
    for (auto _ : state)
        for (int i = 0; i < siteCount; ++i) {
            const BaseAutoreleasePool pool;
            benchmark::DoNotOptimize(JSONParser::parseFile(
                BaseString::stringWithFormat("%S/sites/site-%d/site.json", sites.folder, i), 1 << 16));
        }
}
BENCHMARK(parseSites)->Unit(benchmark::kMillisecond);

namespace {
// Of 12 megapixels, with some texture.
Owned<BaseString> makePhoto(const NN<BaseString>& folder) {
    const NN<BaseImage> image = BaseImage::createNN(4000, 3000, 4);
    // The cast wraps at 256, which gives repeating ramps: row 0 first reaches 255 at byte 2332 and
    // is back at 0 at byte 2341.
    for (uint32_t y = 0; y < image->height(); ++y)
        for (uint32_t i = 0; i < 4 * image->width(); ++i)
            image->row(y)[i] = static_cast<uint8_t>((i * 7 + y * 13) / 64);
    const NN<BaseString> path = folder->stringByAppendingPathComponent("photo.jpg");
    BaseFile::writeBufferAtomically(path, BaseImage::encodeJPEG(BaseImage::withoutAlpha(image), 90));
    return path;
}
} // namespace

static void importPhoto(benchmark::State& state) {
    const BaseAutoreleasePool outer;
    const NN<BaseString> folder = BaseFile::createPrivateTemporaryFolder().nonNull();
    const NN<BaseString> photo = makePhoto(folder);
    for (auto _ : state) {
        const BaseAutoreleasePool pool;
        BriefingLibrary::addImage(folder, photo);
    }
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}
BENCHMARK(importPhoto)->Unit(benchmark::kMillisecond);

static void codePhoto(benchmark::State& state) {
    const BaseAutoreleasePool outer;
    const NN<BaseString> folder = BaseFile::createPrivateTemporaryFolder().nonNull();
    // Read before the loop, so that only decoding and encoding are timed.
    const PN<BaseBuffer> photo = BaseFile::readContentsAtPath(makePhoto(folder));
    for (auto _ : state) {
        const BaseAutoreleasePool pool;
        benchmark::DoNotOptimize(
            BaseImage::encodeJPEG(BaseImage::withoutAlpha(BaseImage::decodeFromBuffer(photo)), 90));
    }
    BaseFile::deleteFile(folder, BaseFile::DeleteContents);
}
BENCHMARK(codePhoto)->Unit(benchmark::kMillisecond);
