/*
 * Turns an image into the figures that a correction needs, working on a grid of cell means rather
 * than on single pixels. The haze is estimated first and subtracted from the cells; from what is
 * left come the compensation of red and blue, the white balance, the red limit for open water and,
 * last, exposure, black level and gamma. The steps share one analysis: an earlier one writes its
 * results there and later ones read them, so their order matters. An image that can't be used, or
 * is too bright throughout, keeps the defaults for what wasn't reached.
 */
#include "PhotoColor/UWImageStatistics.h"
#include "PhotoColor/UWPixelParams.h"

#include <algorithm>

// How the colours of an image tell about the water.

double UWAnalysis::redGainLimit(const UWCorrectionSettings& settings) {
    // The comparison is false for NaN, so that a maximum of NaN or below 1 counts as 1 and the
    // limit can't fall under 1. At 5 m it is 1.25 * e^0.6 = 2.28.
    const double maxGain = settings.maxChannelGain > 1 ? settings.maxChannelGain : 1;
    return std::isnan(settings.cameraDepth)
               ? maxGain
               : std::min(1.25 * std::exp(0.12 * std::max(settings.cameraDepth, 0.0)), maxGain);
}

namespace {
// A function of each colour, computed on all threads.
template <class Function>
auto valuesOf(const std::vector<UWColor>& colors, Function function) {
    std::vector<std::invoke_result_t<Function, const UWColor&>> values(colors.size());
    constexpr size_t blockSize = 1024;
    // Rounded up, so that a last, shorter block is counted: 2500 colours make 3 blocks, the last
    // from 2048 to 2499. The blocks write to separate elements and need no lock.
    const auto blockCount = static_cast<uint32_t>((colors.size() + blockSize - 1) / blockSize);
    measureOnAllThreads(blockCount, [&](unsigned block) {
        const size_t end = std::min((block + 1) * blockSize, colors.size());
        for (size_t i = block * blockSize; i < end; ++i)
            values[i] = function(colors[i]);
    });
    return values;
}

// Works with what the analysis holds at the time of the call; fields that later steps fill in
// still have their neutral defaults.
std::vector<UWColor> compensated(const std::vector<UWColor>& colors, const UWAnalysis& analysis) {
    const UWPixelParams params = UWPixelParams::fromAnalysis(analysis);
    return valuesOf(colors, [&](const UWColor& color) { return compensatePixel(params, color); });
}

// The image's cells on their way to the corrected colours.
class Cells {
public:
    // Needs the backscatter in the analysis already. The statistics are kept by reference and have
    // to outlive the cells. A region's haze can exceed what a dark cell shows, hence the limit at
    // 0.
    Cells(const UWGridStats& stats, const UWAnalysis& analysis) : stats_(stats), colors_(stats.means) {
        stats.forEachCell([&](size_t index, float u, float v) {
            const UWColor backscatter = analysis.sampleBackscatter(u, v);
            for (size_t i = 0; i < 3; ++i)
                colors_[index][i] = std::max(colors_[index][i] - backscatter[i], 0.0F);
        });
    }

    // The mean of a function of each value, over the cells that show their colour; NaN when none does.
    template <class Function>
    std::array<double, 3> meanOf(const std::vector<UWColor>& colors, Function function) const {
        // A clipped sample hides how bright its channel really was, so a cell with more than a
        // quarter of them would falsify the mean. The colours must be in the order of the cells,
        // since both use the same index.
        constexpr float maxClipped = 0.25F;
        std::array<double, 3> sums{};
        double count = 0;
        for (size_t index = 0; index < colors.size(); ++index) {
            if (stats_.clipped[index] > maxClipped)
                continue;
            for (size_t i = 0; i < 3; ++i)
                sums[i] += function(colors[index][i]);
            ++count;
        }
        // Without a cell that counts this is 0 / 0, the NaN that analyseImage looks for.
        for (double& sum : sums)
            sum /= count;
        return sums;
    }

    const std::vector<UWColor>& colors() const { return colors_; }

private:
    const UWGridStats& stats_;
    std::vector<UWColor> colors_; // without the backscatter
};

// Bright things count most, since white ones are among them. Open water has no white to balance by.
void balanceWhite(UWAnalysis& analysis, const Cells& cells, const std::vector<UWColor>& colors,
                  double waterFraction) {
    // The sixth power lets bright cells decide: 0.1 and 0.8 give 0.71 after the root, where a
    // plain mean gives 0.45. Doubles keep the powers of dark values from vanishing.
    std::array<double, 3> means = cells.meanOf(colors, [](float value) {
        const double square = double{value} * value;
        return square * square * square;
    });
    for (double& mean : means)
        mean = std::pow(mean, 1.0 / 6);
    const UWCorrectionSettings& settings = analysis.settings;
    // A view of nothing but water still gets 0.6 of the balance. An amount of 0 makes the powers
    // below 1, thus no change.
    const double amount =
        (1 - 0.4 * waterFraction) * clamp01(settings.whiteBalance) * clamp01(settings.strength);
    const double maxGain = settings.maxChannelGain > 1 ? settings.maxChannelGain : 1;
    for (size_t i = 0; i < 3; ++i) {
        // Green is the measure: with means of 0.2 for red and 0.4 for green, an amount of 0.9
        // gives red 2^0.9 = 1.87. A channel that is almost black takes the maximum instead of a
        // division by nearly 0.
        double gain = std::pow(means[i] > 1e-6 ? means[1] / means[i] : maxGain, amount);
        if (i == 0)
            gain = std::min(gain, UWAnalysis::redGainLimit(settings));
        analysis.gains[i] = static_cast<float>(std::clamp(gain, 1 / maxGain, maxGain));
    }
}

// Holds the red gain of the open water to where it stays blue.
void keepWaterBlue(UWAnalysis& analysis, const UWColor& backscatter) {
    // Gains of 1 show the water's colour after the compensation alone; the red gain is then tried
    // on it. With red 0.2, green 0.5 and a gain of 2, red would be 0.4, above 0.3, so water gets
    // 0.3 / 0.2 = 1.5.
    UWAnalysis withoutGains = analysis;
    withoutGains.gains = {1, 1, 1};
    const auto [red, green, blue] = compensatePixel(UWPixelParams::fromAnalysis(withoutGains), backscatter);
    constexpr float maxRed = 0.6F; // of the green
    const float sum = red + green + blue;
    if (red * analysis.gains[0] > maxRed * green && red > 1e-6F && sum > 1e-6F) {
        analysis.waterRedGain = std::min(std::max(maxRed * green / red, 1.0F), analysis.gains[0]);
        analysis.waterChromaticity = {red / sum, blue / sum};
    }
}

// Exposure, black level and gamma, so that the tones reach from black to white around a middle one.
void spreadTones(UWAnalysis& analysis, const std::vector<UWColor>& colors) {
    const auto strength = static_cast<float>(clamp01(analysis.settings.strength));
    std::vector<float> values =
        valuesOf(colors, [](const UWColor& color) { return std::ranges::max(color); });
    // A quantile rather than the maximum, so that a few glints don't hold the exposure down. A
    // brightest value of 0.4 gives 2.45; the limits keep it from darkening an image or raising it
    // more than 8 times.
    const float brightest = quantileOf(values, 0.995);
    const float exposure = brightest > 0.0001F ? 0.98F / brightest : 8;
    analysis.exposure = std::pow(std::clamp(exposure, 1.0F, 8.0F), strength);

    values = valuesOf(colors, [](const UWColor& color) { return std::ranges::min(color); });
    // Measured after the exposure, as the tones below apply it in that order. Strength multiplies
    // here but is an exponent for exposure and gamma, because 0 is neutral here and 1 there.
    const float black = std::clamp(quantileOf(values, 0.001) * analysis.exposure, 0.0F, 0.1F) * strength;
    analysis.black = black;

    values = valuesOf(colors, [&](const UWColor& color) {
        // White stays white, as 1 * (1 + black) / (1 + black) is 1, while a value equal to the
        // black level falls to about half. Without a black level, x = 0 would be 0 / 0.
        const auto tone = [&](float value) {
            const float x = std::max(analysis.exposure * value, 0.0F);
            return clamp01(black > 0 ? x * x * (1 + black) / (x + black) : x);
        };
        return linearToSRGB(0.2126F * tone(color[0]) + 0.7152F * tone(color[1]) + 0.0722F * tone(color[2]));
    });
    const float median = quantileOf(values, 0.5);
    // Near 0 or 1 the logarithm gives no useful exponent, so gamma stays 1. Otherwise the exponent
    // moves the median towards 0.42: from 0.2 with an amount of 0.5 to 0.31, by a gamma of 0.73.
    if (median > 0.01F && median < 0.99F) {
        constexpr float wanted = 0.42F;
        const auto amount = static_cast<float>(clamp01(analysis.settings.autoExposure));
        const float gamma = std::log(median + (wanted - median) * amount) / std::log(median);
        analysis.gamma = std::pow(std::clamp(gamma, 0.6F, 1.6F), strength);
    }
}
} // namespace

UWAnalysis UWAnalysis::analyseImage(const UWImageView& image, const UWCorrectionSettings& settings) {
    UWAnalysis analysis;
    analysis.settings = settings;
    if (!image.isValidWithBytes())
        return analysis;

    const UWGridStats stats = UWGridStats::compute(image);
    const UWWater water = estimateBackscatter(stats, analysis);
    const Cells cells(stats, analysis);

    const std::vector<UWColor> encoded = valuesOf(cells.colors(), [](UWColor color) {
        for (float& value : color)
            value = std::pow(clamp01(value), perceptualExponent);
        return color;
    });
    const std::array<double, 3> means = cells.meanOf(encoded, [](float value) { return value; });
    // One channel is enough to look at, since the three share their count of cells.
    if (std::isnan(means[0]))
        return analysis; // all of it is too bright to tell more
    for (size_t i = 0; i < 3; ++i)
        analysis.meanPerceptual[i] = static_cast<float>(means[i]);

    const auto compensation = static_cast<float>(2 * clamp01(settings.channelCompensation / 2)) *
                              static_cast<float>(clamp01(settings.strength));
    const auto [red, green, blue] = analysis.meanPerceptual;
    // A channel stronger than green is left alone. Means of 0.192 for red and 0.424 for green give
    // 0.232 at full compensation.
    analysis.redCompensation = std::max(green - red, 0.0F) * compensation;
    analysis.blueCompensation = std::max(green - blue, 0.0F) * compensation;

    const std::vector<UWColor> colors = compensated(cells.colors(), analysis);
    balanceWhite(analysis, cells, colors, water.fraction);
    keepWaterBlue(analysis, water.meanBackscatter);
    // The colours handed on already contain the compensation; with it left in this copy, red and
    // blue would be raised twice.
    UWAnalysis gainsAlone = analysis; // the colours are compensated already
    gainsAlone.redCompensation = gainsAlone.blueCompensation = 0;
    spreadTones(analysis, compensated(colors, gainsAlone));
    return analysis;
}
