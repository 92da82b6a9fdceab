/*
 * Times the way of one large photo from file to file in three parts: decoding and encoding alone,
 * the same with analysis and correction through UWPhoto, and the correction of pixels already in
 * memory. The first two rewrite the file they read, so each round starts from the output of the
 * round before. Making the photo comes before the timed loops and doesn't count.
 */
#include "Core/IO/BaseFile.h"
#include "PhotoColor/UWColorCorrector.h"
#include "PhotoColor/UWPhoto.h"

#include <benchmark/benchmark.h>

// A photo of 20 megapixels is to be read, corrected and written in at most 1.4 times what reading and
// writing alone take.

namespace {
constexpr int quality = 92;

// Soft colours with some noise, as under water.
// Deleted with the object.
NN<BaseFile> photoFile() {
    const NN<BaseImage> image = BaseImage::createNN(5472, 3648, 4);
    uint32_t noise = 1;
    for (uint32_t y = 0; y < image->height(); ++y)
        for (uint32_t x = 0; x < image->width(); ++x) {
            // Starts from 1 and wraps at 32 bits, so each run gets the same picture. Its top three
            // bits add 0 to 7 to the light.
            noise = noise * 1664525 + 1013904223;
            // At most 149, so that the brightest sample, 149 + 50 = 199, still fits a byte; red
            // gets no more than 37.
            const uint32_t light = (x / 32 + y / 16 + (noise >> 29)) % 150;
            const uint8_t pixel[] = {static_cast<uint8_t>(light / 4), static_cast<uint8_t>(light + 20),
                                     static_cast<uint8_t>(light + 50), 255};
            std::copy_n(pixel, 4, image->row(y) + 4 * x);
        }
    const NN<BaseFile> file = BaseFile::createTemporaryFile("jpg"_S).nonNull();
    BaseFile::writeBufferAtomically(file->path(), BaseImage::encodeJPEG(image, quality));
    return file;
}
} // namespace

static void readAndWritePhoto(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseFile> file = photoFile();
    const NN<BaseString> path = file->path();
    for (auto _ : state) {
        // Frees what a round autoreleases; in the outer pool it would pile up until the benchmark
        // ends.
        const BaseAutoreleasePool inner;
        const PN<BaseImage> image = BaseImage::decodeFromFile(path);
        benchmark::DoNotOptimize(
            BaseFile::writeBufferAtomically(path, BaseImage::encodeJPEG(image, quality)));
    }
}
// CPU time is that of all threads of the process, while the wall clock decides how many rounds are
// run.
BENCHMARK(readAndWritePhoto)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

static void readCorrectAndWritePhoto(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseFile> file = photoFile();
    const NN<BaseString> path = file->path();
    for (auto _ : state) {
        const BaseAutoreleasePool inner;
        // Read anew in each round, because saving with a corrector changes the photo's pixels.
        const PN<UWPhoto> photo = UWPhoto::photoWithContentsOfFile(path, 0);
        const UWImageView view = photo->imageView();
        const auto corrector = makeObject<UWColorCorrector>(UWAnalysis::analyseImage(view, {}));
        benchmark::DoNotOptimize(photo->save(path, quality, corrector));
    }
}
BENCHMARK(readCorrectAndWritePhoto)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

static void correctPixels(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    // The temporary file lives until this statement ends, which is enough: the photo keeps its
    // pixels in memory.
    const PN<UWPhoto> photo = UWPhoto::photoWithContentsOfFile(photoFile()->path(), 0);
    const UWImageView view = photo->imageView();
    const auto corrector = makeObject<UWColorCorrector>(UWAnalysis::analyseImage(view, {}));
    // Source and target are the same pixels, so later rounds correct a picture that is corrected
    // already, still with the analysis of the first.
    for (auto _ : state)
        benchmark::DoNotOptimize(corrector->apply(view, view));
}
BENCHMARK(correctPixels)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
