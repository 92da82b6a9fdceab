/*
 * Corrects one colour at a time, in linear light until the very end. The analysis and its settings
 * are first condensed into parameters; compensatePixel then applies the colour balance, and
 * finishPixel takes its result through tone and saturation to encoded sRGB. Saturation works in
 * OKLab and searches for the strongest colour that can still be shown. The only shared state is
 * two tables for decoding samples, each built when first asked for.
 */
#include "PhotoColor/UWPixelParams.h"

#include <algorithm>
#include <memory>

UWPixelParams UWPixelParams::fromAnalysis(const UWAnalysis& analysis) {
    const UWCorrectionSettings& settings = analysis.settings;
    const auto strength = static_cast<float>(clamp01(settings.strength));
    const auto contrast = static_cast<float>(clamp01(settings.contrast));
    constexpr double maxSaturation = 1000; // a larger one changes nothing, and infinity times 0 is no number
    // Scaled to 0 to 1 and back, so that clamp01 catches all odd input: negative values and NaN
    // become 0, infinity becomes 1000.
    const auto saturation = static_cast<float>(clamp01(settings.saturation / maxSaturation) * maxSaturation);
    // Strength 0 gives contrast 0, saturation 1 and a shoulder at 1, which turns these three steps
    // off. A saturation of 1.5 at half strength becomes 1.25. Compensation, gains, exposure and
    // gamma are taken over as they are.
    return {
        .redCompensation = analysis.redCompensation,
        .blueCompensation = analysis.blueCompensation,
        .gains = analysis.gains,
        .waterRedGain = analysis.waterRedGain,
        .waterChromaticity = analysis.waterChromaticity,
        .exposure = analysis.exposure,
        .black = std::min(analysis.black, 0.5F),
        .gamma = analysis.gamma,
        .contrast = strength * contrast,
        .saturation = (saturation - 1) * strength + 1,
        .shoulderStart = 1 - 0.2F * strength,
    };
}

namespace {
// Lifts a weak channel in proportion to the green level, both encoded.
float pulledTowardsGreen(float value, float green, float amount) {
    // The weaker the channel, the more it gets: with green at 0.5 and an amount of 1, an encoded
    // 0.2 rises to 0.8 * 0.5 + 0.2 = 0.6, while 1 stays 1. Anything above 1 is cut.
    const float encoded = std::pow(clamp01(value), perceptualExponent);
    return std::pow(clamp01((1 - encoded) * amount * green + encoded), 2.2F);
}

// The red gain of a colour: pixels of the water's own colour get that of the water, or it would turn red.
// Dark ones have no colour to tell by.
float redGain(const UWPixelParams& params, float red, float green, float blue) {
    const float gain = params.gains[0], waterGain = params.waterRedGain;
    const float sum = red + green + blue;
    // Written as a negation so that NaN ends here, too. Past it, the divisions by the sum and by
    // the gain are defined, and the water's gain can only lower the result.
    if (!(waterGain > 0 && gain > waterGain && sum > 0))
        return gain;
    const float redDistance = red / sum - params.waterChromaticity[0];
    const float blueDistance = blue / sum - params.waterChromaticity[1];
    const float distance2 = blueDistance * blueDistance + redDistance * redDistance;
    // Is 1 at the water's own colour, about 0.61 at a distance of 0.04 and 0.14 at 0.08. Below a
    // sum of 0.03 it fades out, so that dark pixels tend to the full gain.
    const float likeness = std::exp(-distance2 / 0.0032F) * clamp01(sum / 0.03F);
    // Blends the gains by ratio: between 4 and 1, a likeness of 0.5 gives 2.
    return gain * std::pow(waterGain / gain, likeness);
}
} // namespace

UWColor compensatePixel(const UWPixelParams& params, const UWColor& color) {
    float red = std::max(color[0], 0.0F), blue = std::max(color[2], 0.0F);
    const float green = std::max(color[1], 0.0F);
    if (params.redCompensation > 0 || params.blueCompensation > 0) {
        const float encodedGreen = std::pow(clamp01(green), perceptualExponent);
        if (params.redCompensation > 0)
            red = pulledTowardsGreen(red, encodedGreen, params.redCompensation);
        if (params.blueCompensation > 0)
            blue = pulledTowardsGreen(blue, encodedGreen, params.blueCompensation);
    }
    // The likeness to water is judged by the compensated colour before any gain, so
    // waterChromaticity has to describe the water at that stage.
    return {redGain(params, red, green, blue) * red, params.gains[1] * green, params.gains[2] * blue};
}

namespace {
// Exposure, black level, highlights, gamma and contrast of one channel; linear light in and out.
float toneOf(const UWPixelParams& params, float value) {
    constexpr float farAboveWhite = 1e6F; // its square is still a number
    float x = params.exposure * value;
    x = x > 0 ? std::min(x, farAboveWhite) : 0; // also for NaN
    // Darkens the shadows but leaves 1 at 1: with a black of 0.1, a value of 0.1 falls to 0.01 *
    // 1.1 / 0.2 = 0.055.
    if (params.black > 0)
        x = x * x * (params.black + 1) / (x + params.black);
    const float start = params.shoulderStart;
    // The curve continues the straight line with the same slope and never passes 1: from a start
    // of 0.8, a value of 1 becomes 0.8 + 0.2 * tanh(1), about 0.95. A start of 1 would divide by
    // zero, so there it just clips.
    if (x > start)
        x = start < 1 ? start + (1 - start) * std::tanh((x - start) / (1 - start)) : 1;
    float y = std::pow(linearToSRGB(x), params.gamma);
    // An S-curve around the middle: at full contrast 0.25 falls to 0.156, 0.5 stays and 0.75 rises
    // to 0.844.
    y = std::max(y + params.contrast * ((3 - 2 * y) * y * y - y), 0.0F);
    return y >= 1 ? 1 : srgbToLinear(y);
}

// Björn Ottosson, "A perceptual color space for image processing".
UWColor linearRGBToOklab(const UWColor& color) {
    const auto [r, g, b] = color;
    const float l = std::cbrt(0.4122214708F * r + 0.5363325363F * g + 0.0514459929F * b);
    const float m = std::cbrt(0.2119034982F * r + 0.6806995451F * g + 0.1073969566F * b);
    const float s = std::cbrt(0.0883024619F * r + 0.2817188376F * g + 0.6299787005F * b);
    return {0.2104542553F * l + 0.7936177850F * m - 0.0040720468F * s,
            1.9779984951F * l - 2.4285922050F * m + 0.4505937099F * s,
            0.0259040371F * l + 0.7827717662F * m - 0.8086757660F * s};
}

// Weak colours gain the most, strong ones nothing, and none leaves the gamut.
UWColor saturated(const UWColor& color, float saturation) {
    const auto [L, a, b] = linearRGBToOklab(color);
    // The length of a and b tells how strong the colour is; from 0.25 on nothing changes. With a
    // saturation of 1.5, a strength of 0.1 gives 0.5 * 0.6 = 0.3. A saturation below 1 makes k
    // negative, which needs no search for room.
    float k = (saturation - 1) * (1 - clamp01(4 * std::hypot(a, b)));
    if (k > 0) {
        // Looking further than 4 * k would hardly pay: with that much room the soft minimum below
        // already gives 97 percent of k.
        float room = 4 * k;
        if (!oklabToLinearRGB(L, a, b, room).isInGamut) {
            float low = 0, high = room;
            // Each round halves the interval, to 1/16384 of its width in the end. The lower end is
            // the one to use, as it only moves to values found within the gamut.
            for (int i = 0; i < 14; ++i) {
                const float middle = (low + high) / 2;
                (oklabToLinearRGB(L, a, b, middle).isInGamut ? low : high) = middle;
            }
            room = low;
        }
        // The result is below both: with room equal to k it is 0.71 * k. The tiny summand keeps
        // the division defined when both nearly vanish.
        k = room * k / std::sqrt(room * room + k * k + 1e-12F); // a soft minimum of both
    }
    return oklabToLinearRGB(L, a, b, k).color;
}
} // namespace

// A k of 0 keeps the colour and -1 makes it grey. The colour is returned unclipped even when it
// lies outside the gamut, and NaN counts as outside.
LinearColor oklabToLinearRGB(float L, float a, float b, float k) {
    a *= 1 + k;
    b *= 1 + k;
    const auto cube = [](float value) { return value * value * value; };
    const float l = cube(L + 0.3963377774F * a + 0.2158037573F * b);
    const float m = cube(L - 0.1055613458F * a - 0.0638541728F * b);
    const float s = cube(L - 0.0894841775F * a - 1.2914855480F * b);
    const UWColor color = {4.0767416621F * l - 3.3077115913F * m + 0.2309699292F * s,
                           -1.2684380046F * l + 2.6097574011F * m - 0.3413193965F * s,
                           -0.0041960863F * l - 0.7034186147F * m + 1.7076147010F * s};
    return {color, std::ranges::all_of(color, [](float value) { return value >= 0 && value <= 1; })};
}

UWColor finishPixel(const UWPixelParams& params, const UWColor& color) {
    UWColor result;
    for (size_t i = 0; i < 3; ++i)
        result[i] = toneOf(params, color[i]);
    // Strength 0 gives exactly 1, so that the detour through OKLab is saved.
    if (params.saturation != 1)
        result = saturated(result, params.saturation);
    // Rounding in the conversion may leave a value just outside 0 to 1, so it is clamped before
    // encoding.
    for (float& value : result)
        value = linearToSRGB(clamp01(value));
    return result;
}

float linearToSRGB(float value) {
    return value <= 0.0031308F ? 12.92F * value : 1.055F * std::pow(value, 1 / 2.4F) - 0.055F;
}

float srgbToLinear(float value) {
    return value <= 0.04045F ? value / 12.92F : std::pow((value + 0.055F) / 1.055F, 2.4F);
}

namespace {
// The last index stands for 1, so samples of 8 and 16 bits get the same scale. The table is made
// on the heap because the larger one takes 256 KB.
template <size_t size>
std::unique_ptr<const std::array<float, size>> makeTable() {
    auto table = std::make_unique<std::array<float, size>>();
    for (size_t i = 0; i < size; ++i)
        (*table)[i] = srgbToLinear(static_cast<float>(i) / (size - 1));
    return table;
}
} // namespace

// Built once, by the first call, even if several threads ask at the same time; the reference stays
// valid while the program runs.
const std::array<float, 256>& srgbToLinearTable8() {
    static const auto table = makeTable<256>();
    return *table;
}

const std::array<float, 65536>& srgbToLinearTable16() {
    static const auto table = makeTable<65536>();
    return *table;
}
