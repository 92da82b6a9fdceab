/*
 * Times two ways to change the colours of a film: ffmpeg with a table that leaves them as they
 * are, and correctVideoFile. Each benchmark makes its own two seconds of a 4K test picture first,
 * outside the timed loop, and writes to the same output in each round.
 */
#include "Core/IO/BaseFile.h"
#include "PhotoColor/VideoCorrectionJob.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fstream>

// A film in 4K is to be corrected in at most 1.4 times what ffmpeg needs to pass it through a fixed table of
// colours of the same size, with the same encoder and bit rate.

namespace {
void runFFmpeg(const std::string& arguments) {
    // A run that failed would otherwise count as a very fast one.
    if (std::system(("ffmpeg -v error -y " + arguments).c_str()) != 0)
        std::abort();
}

// Files that are deleted with the object.
struct Films {
    const NN<BaseFile> source = BaseFile::createTemporaryFile("mp4"_S).nonNull();
    const NN<BaseFile> output = BaseFile::createTemporaryFile("mp4"_S).nonNull();

    Films() {
        // The members exist before this body runs, so the film can go to the path of source. It
        // has 60 frames.
        runFFmpeg("-f lavfi -i testsrc2=s=3840x2160:r=30:d=2 -c:v libx264 -preset ultrafast -crf 18 " +
                  std::string(source->path()->text()));
    }
};
} // namespace

static void passFilmThroughTable(benchmark::State& state) {
    // Declared first, the pool is destroyed last, after the files.
    const BaseAutoreleasePool pool;
    const Films films;
    const NN<BaseFile> table = BaseFile::createTemporaryFile("cube"_S).nonNull();
    {
        constexpr int nodes = 49;
        // The stream is closed at the end of this block, so the whole table is on disk before
        // ffmpeg reads it.
        std::ofstream text(table->path()->bytes());
        text << "LUT_3D_SIZE " << nodes << '\n';
        for (int i = 0; i < nodes * nodes * nodes; ++i)
            text << i % nodes / 48.0 << ' ' << i / nodes % nodes / 48.0 << ' ' << i / nodes / nodes / 48.0
                 << '\n';
    }
    // The bit rate is 3840 * 2160 * 30 * 0.1, which is what the correction wants at least for
    // H.264 of this size.
    for (auto _ : state)
        runFFmpeg("-i " + std::string(films.source->path()->text()) + " -vf lut3d=" + table->path()->bytes() +
                  ":interp=tetrahedral,format=nv12 -c:v libx264 -preset veryfast -b:v 24883200 " +
                  films.output->path()->bytes());
}
// The work happens in another process, whose processor time the benchmark wouldn't see.
BENCHMARK(passFilmThroughTable)->Unit(benchmark::kMillisecond)->UseRealTime();

static void correctFilm(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const Films films;
    for (auto _ : state) {
        const std::string error = correctVideoFile({.number = 1,
                                                    .inputPath = films.source->path(),
                                                    .outputPath = films.output->path(),
                                                    .overlayPath = nullptr,
                                                    .settings = {},
                                                    .cancellation = std::make_shared<FilmCancellation>(),
                                                    .progress = [](int32_t, double) {}});
        // A film that wasn't corrected must not pass for a measurement.
        if (!error.empty())
            state.SkipWithError(error.c_str());
    }
}
BENCHMARK(correctFilm)->Unit(benchmark::kMillisecond)->UseRealTime();
