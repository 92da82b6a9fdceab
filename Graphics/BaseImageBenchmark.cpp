/*
 * Times JPEG decoding and encoding of one synthetic picture, each once through plain libjpeg calls
 * and once through BaseImage. The input is made before the timed loop, so that only the codec's
 * work counts, including its setup and teardown in every iteration. The two sides differ in their
 * pixels: the libjpeg loops handle 3 bytes for each, BaseImage 4.
 */
#include "Graphics/BaseImage.h"

#include <benchmark/benchmark.h>

#include <cstdio>

#include <jpeglib.h>

// A photo of 20 megapixels beside libjpeg's own interface, which both are to keep up with.

namespace {
constexpr uint32_t width = 5472, height = 3648;
constexpr int quality = 90;

// Soft colours with some noise, as under water.
NN<BaseImage> photo() {
    const NN<BaseImage> image = BaseImage::createNN(width, height, 4);
    uint32_t noise = 1;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            noise = noise * 1664525 + 1013904223;
            // The top four bits of the noise add 0 to 15. The remainder keeps the sums below
            // within a byte: a light of 199 gives 49, 199 and 249.
            const uint32_t light = (x / 16 + y / 8 + (noise >> 28)) % 200;
            const uint8_t pixel[] = {static_cast<uint8_t>(light / 4), static_cast<uint8_t>(light),
                                     static_cast<uint8_t>(light + 50), 255};
            std::copy_n(pixel, 4, image->row(y) + 4 * x);
        }
    return image;
}
} // namespace

static void decodeWithLibjpeg(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<BaseBuffer> file = BaseImage::encodeJPEG(photo(), quality);
    for (auto _ : state) {
        jpeg_decompress_struct codec;
        jpeg_error_mgr errors;
        codec.err = jpeg_std_error(&errors);
        jpeg_create_decompress(&codec);
        jpeg_mem_src(&codec, file->bytes(), static_cast<unsigned long>(file->length()));
        jpeg_read_header(&codec, TRUE);
        jpeg_start_decompress(&codec);
        // Plain new leaves these 60 MB unset; make_unique would clear them, and that time would
        // count.
        const std::unique_ptr<uint8_t[]> pixels(new uint8_t[uint64_t{width} * height * 3]);
        while (codec.output_scanline < height) {
            uint8_t* row = &pixels[uint64_t{codec.output_scanline} * width * 3];
            jpeg_read_scanlines(&codec, &row, 1);
        }
        jpeg_finish_decompress(&codec);
        jpeg_destroy_decompress(&codec);
        benchmark::DoNotOptimize(pixels.get());
    }
}
BENCHMARK(decodeWithLibjpeg)->Unit(benchmark::kMillisecond);

static void decodeJPEG(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<BaseBuffer> file = BaseImage::encodeJPEG(photo(), quality);
    for (auto _ : state) {
        // What an iteration autoreleases goes at its end. In the outer pool it would pile up until
        // the benchmark is over, and one decoded picture takes 5472 * 3648 * 4 bytes, about 80 MB.
        const BaseAutoreleasePool inner;
        benchmark::DoNotOptimize(BaseImage::decodeFromBuffer(file));
    }
}
BENCHMARK(decodeJPEG)->Unit(benchmark::kMillisecond);

static void encodeWithLibjpeg(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const PN<BaseMutableBuffer> pixels = BaseImage::rgbData(photo());
    for (auto _ : state) {
        jpeg_compress_struct codec;
        jpeg_error_mgr errors;
        codec.err = jpeg_std_error(&errors);
        jpeg_create_compress(&codec);
        unsigned char* file = nullptr;
        unsigned long size = 0;
        // Given null and 0, libjpeg allocates the output itself and enlarges it as needed.
        // Destroying the codec doesn't free it, so each iteration has to.
        jpeg_mem_dest(&codec, &file, &size);
        codec.image_width = width;
        codec.image_height = height;
        codec.input_components = 3;
        codec.in_color_space = JCS_RGB;
        jpeg_set_defaults(&codec);
        // Has to follow jpeg_set_defaults, which sets a quality of its own.
        jpeg_set_quality(&codec, quality, TRUE);
        jpeg_start_compress(&codec, TRUE);
        while (codec.next_scanline < height) {
            uint8_t* row = pixels->mutableBytes() + uint64_t{codec.next_scanline} * width * 3;
            jpeg_write_scanlines(&codec, &row, 1);
        }
        jpeg_finish_compress(&codec);
        jpeg_destroy_compress(&codec);
        std::free(file);
    }
}
BENCHMARK(encodeWithLibjpeg)->Unit(benchmark::kMillisecond);

static void encodeJPEG(benchmark::State& state) {
    const BaseAutoreleasePool pool;
    const NN<BaseImage> image = photo();
    for (auto _ : state) {
        const BaseAutoreleasePool inner;
        benchmark::DoNotOptimize(BaseImage::encodeJPEG(image, quality));
    }
}
BENCHMARK(encodeJPEG)->Unit(benchmark::kMillisecond);
