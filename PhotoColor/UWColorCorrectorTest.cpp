/*
 * Compares what UWColorCorrector writes with the same steps computed pixel by pixel, and tries the
 * forms of views that apply takes or refuses. The comparisons allow small differences, since apply
 * goes through a table while correctedColor calls finishPixel and compensatePixel directly.
 * Several tests pass one image as source and destination, so they have to copy its bytes before
 * the call if they need them later. A strength of 0 serves to look at channel order and sample
 * size alone, as the colours then stay nearly as they were.
 */
#include "PhotoColor/UWColorCorrector.h"

#include "PhotoColor/UWPhotoTest.h"
#include "PhotoColor/UWPixelParams.h"

#include <gtest/gtest.h>

#include <random>

namespace {
// What the table stands for, computed for a single pixel.
UWColor correctedColor(const UWAnalysis& analysis, const UWColor& linear, float u, float v) {
    const UWPixelParams params = UWPixelParams::fromAnalysis(analysis);
    // The water's light is subtracted from linear values and before the compensation; a channel
    // darker than the estimate ends at 0 instead of going negative.
    const UWColor backscatter = analysis.sampleBackscatter(u, v);
    UWColor color;
    for (size_t i = 0; i < 3; ++i)
        color[i] = clamp01(linear[i] - backscatter[i]);
    return finishPixel(params, compensatePixel(params, color));
}
} // namespace

TEST(UWColorCorrector, givesWhatItsColourFunctionSays) {
    BaseAutoreleasePool pool;
    constexpr uint32_t width = 240, height = 161; // the last block of rows is a single one
    const NN<BaseImage> photo = pictureForTests(width, height), noise = BaseImage::createNN(width, height, 3);
    std::mt19937 random(1);
    // Random bytes reach colours that the photo lacks. The loop runs over the stride, so padding
    // at the end of a row would be filled too.
    for (uint32_t i = 0; i < noise->stride() * height; ++i)
        noise->getPixelBuffer()[i] = static_cast<uint8_t>(random());
    // The analysis comes from the photo alone, and the noise is corrected with it as well.
    const UWAnalysis analysis = UWAnalysis::analyseImage(viewOf(photo), {});
    const auto corrector = makeObject<UWColorCorrector>(analysis);
    for (const NN<BaseImage>& image : {photo, noise}) {
        const NN<BaseImage> result = BaseImage::createNN(width, height, 3);
        ASSERT_TRUE(corrector->apply(viewOf(image), viewOf(result)));
        uint32_t different = 0;
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x) {
                const uint8_t* pixel = image->row(y) + 3 * x;
                const std::array<float, 256>& linear = srgbToLinearTable8();
                // The backscatter depends on the place, so the pixel's centre has to be used: x =
                // 0 of 240 lies at 0.5 / 240.
                const UWColor expected =
                    correctedColor(analysis, {linear[pixel[0]], linear[pixel[1]], linear[pixel[2]]},
                                   (x + 0.5F) / width, (y + 0.5F) / height);
                for (size_t i = 0; i < 3; ++i)
                    different += std::abs(result->row(y)[3 * x + i] - std::lround(255 * expected[i])) > 1;
            }
        // The integer division allows 115 of the 115920 channel values to be off by more than one
        // step.
        EXPECT_LE(different, width * height * 3 / 1000);
    }
}

TEST(UWColorCorrector, changesNothingWithoutStrength) {
    BaseAutoreleasePool pool;
    UWAnalysis analysis;
    analysis.settings.strength = 0;
    const NN<BaseImage> image = pictureForTests();
    // The bytes have to be taken first, because apply overwrites the image.
    const std::string before = bytesOf(image);
    ASSERT_TRUE(makeObject<UWColorCorrector>(analysis)->apply(viewOf(image), viewOf(image)));
    const std::string after = bytesOf(image);
    for (size_t i = 0; i < before.size(); ++i)
        ASSERT_NEAR(static_cast<uint8_t>(before[i]), static_cast<uint8_t>(after[i]), 1) << i;
}

TEST(UWColorCorrector, keepsBlackAndRollsOffWhite) {
    BaseAutoreleasePool pool;
    // The explicit length matters: without it the string would end at its first zero byte.
    const NN<BaseImage> image = imageOf(2, 1, std::string("\0\0\0\xFF\xFF\xFF", 6));
    ASSERT_TRUE(makeObject<UWColorCorrector>(UWAnalysis())->apply(viewOf(image), viewOf(image)));
    const std::string result = bytesOf(image);
    EXPECT_EQ(result.substr(0, 3), std::string(3, '\0'));
    EXPECT_NEAR(static_cast<uint8_t>(result[3]), 250, 1); // 0.8 + 0.2 tanh(1), with a little contrast
    // White has no hue, so its three channels have to come out the same.
    EXPECT_EQ(result[3], result[4]);
    EXPECT_EQ(result[3], result[5]);
}

TEST(UWColorCorrector, writesTheFormOfTheDestination) {
    BaseAutoreleasePool pool;
    UWAnalysis analysis;
    analysis.settings.strength = 0;
    const auto corrector = makeObject<UWColorCorrector>(analysis);
    const auto near = [](const std::string& bytes, const std::string& expected) {
        bool isNear = bytes.size() == expected.size();
        for (size_t i = 0; isNear && i < bytes.size(); ++i)
            isNear = std::abs(static_cast<uint8_t>(bytes[i]) - static_cast<uint8_t>(expected[i])) <= 1;
        return isNear;
    };

    const NN<BaseImage> source = imageOf(2, 1, "abcxyz"), four = BaseImage::createNN(2, 1, 4);
    // This view has the same pixels as viewOf(four) and differs only in the order of colours.
    UWImageView blueFirst = viewOf(four);
    blueFirst.blueFirst = true;
    ASSERT_TRUE(corrector->apply(viewOf(source), blueFirst));
    EXPECT_TRUE(near(bytesOf(four), "cba\xFFzyx\xFF")) << bytesOf(four);
    // The next call reads and writes the same bytes while it swaps red and blue. The 7 shows that
    // an existing fourth byte is carried over and not made opaque.
    four->row(0)[3] = 7;
    ASSERT_TRUE(corrector->apply(blueFirst, viewOf(four)));
    EXPECT_TRUE(near(bytesOf(four), "abc\7xyz\xFF")) << bytesOf(four);

    uint16_t deep[] = {0, 1000, 65535, 30000, 30001, 40000}, wide[8] = {};
    const auto viewOfSamples = [](uint16_t* samples, uint32_t channels) {
        return UWImageView{.pixels = reinterpret_cast<uint8_t*>(samples),
                           .width = 2,
                           .height = 1,
                           .stride = 4 * channels,
                           .channels = channels,
                           .bytesPerChannel = 2};
    };
    ASSERT_TRUE(corrector->apply(viewOfSamples(deep, 3), viewOfSamples(wide, 4)));
    // The source has no fourth channel, so both pixels get the largest sample, 65535, there.
    const int expected[] = {0, 1000, 65535, 65535, 30000, 30001, 40000, 65535};
    for (size_t i = 0; i < 8; ++i)
        EXPECT_NEAR(wide[i], expected[i], 150) << i; // the table's nodes lie 2 % apart

    // Views that don't fit.
    const NN<BaseImage> wider = BaseImage::createNN(3, 1, 3), higher = BaseImage::createNN(2, 2, 3);
    // These differ from the source in width, in height and in the size of samples; the last one
    // has no pixels at all.
    for (const UWImageView& other : {viewOf(wider), viewOf(higher), viewOfSamples(wide, 3), UWImageView()})
        EXPECT_FALSE(corrector->apply(viewOf(source), other));
    EXPECT_FALSE(corrector->apply(UWImageView(), viewOf(source)));
    EXPECT_EQ(bytesOf(wider), std::string(9, '\0'));
}

// An analysis from outside can hold any numbers, and none may lead behind the table.
TEST(UWColorCorrector, survivesAnyAnalysis) {
    BaseAutoreleasePool pool;
    // The result has to be as large as the picture, or apply would answer false for that reason
    // alone.
    const NN<BaseImage> image = pictureForTests(), result = BaseImage::createNN(64, 48, 3);
    for (const float value : {INFINITY, NAN})
        for (float UWAnalysis::*const field : {&UWAnalysis::exposure, &UWAnalysis::black, &UWAnalysis::gamma,
                                               &UWAnalysis::redCompensation, &UWAnalysis::waterRedGain}) {
            UWAnalysis analysis;
            analysis.gridWidth = 2;
            analysis.*field = value;
            analysis.gains[2] = value;
            // Two grid columns make the lookup go between two cells that both hold the value. What
            // is checked is that apply succeeds, not which colours come out.
            analysis.backscatter[0][0] = analysis.backscatter[0][1] = {value, value, 0};
            EXPECT_TRUE(makeObject<UWColorCorrector>(analysis)->apply(viewOf(image), viewOf(result)));
        }
}
