#include "PhotoColor/UWVideoTimeline.h"

#include <algorithm>
#include <cmath>

UWHistogram frameHistogram(const UWImageView& view) {
    UWHistogram histogram{};
    if (!view.isValidWithBytes())
        return histogram;
    std::array<std::array<uint32_t, 16>, 3> counts{};
    for (uint32_t y = 0; y < view.height; y += 4)
        for (uint32_t x = 0; x < view.width; x += 4) {
            const uint8_t* const pixel = view.row(y) + uint64_t{x} * view.channels;
            ++counts[0][pixel[view.redIndex()] >> 4];
            ++counts[1][pixel[1] >> 4];
            ++counts[2][pixel[view.blueIndex()] >> 4];
        }
    const uint64_t pixels = uint64_t{(view.width + 3) / 4} * ((view.height + 3) / 4);
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t bin = 0; bin < 16; ++bin)
            histogram[channel][bin] = static_cast<float>(counts[channel][bin]) / static_cast<float>(pixels);
    return histogram;
}

float histogramDistance(const UWHistogram& a, const UWHistogram& b) {
    float sum = 0;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t bin = 0; bin < 16; ++bin)
            sum += std::abs(a[channel][bin] - b[channel][bin]);
    return sum * 0.5F / 3;
}

void UWVideoTimeline::addSample(double time, const UWAnalysis& analysis, const UWHistogram& histogram) {
    samples_.push_back({time, analysis, analysis, histogram});
}

void UWVideoTimeline::findScenes(double cutThreshold) {
    constexpr double quietDistance = 0.1; // never a cut
    constexpr float suddenness = 3;       // a cut stands out from what is usual around it
    constexpr size_t reach = 4;           // samples on either side

    std::vector<float> distances(samples_.size()); // from the sample before
    for (size_t i = 1; i < samples_.size(); ++i)
        distances[i] = histogramDistance(samples_[i].histogram, samples_[i - 1].histogram);

    uint32_t scene = 0;
    for (size_t i = 1; i < samples_.size(); ++i) {
        if (distances[i] > cutThreshold) {
            ++scene;
        } else if (distances[i] > quietDistance) {
            std::vector<float> around;
            for (size_t j = std::max(i, reach + 1) - reach; j <= std::min(i + reach, samples_.size() - 1);
                 ++j)
                if (j != i)
                    around.push_back(distances[j]);
            const auto median = around.begin() + static_cast<ptrdiff_t>(around.size() / 2);
            std::nth_element(around.begin(), median, around.end());
            if (!around.empty() && distances[i] > suddenness * *median)
                ++scene;
        }
        samples_[i].scene = scene;
    }
    sceneCount_ = scene + 1;
}

void UWVideoTimeline::smoothTimeline(double tau, double cutThreshold) {
    if (samples_.empty())
        return;
    findScenes(cutThreshold);
    if (!(tau > 0))
        return;
    std::vector<UWAnalysis::Weighted> neighbours;
    for (UWVideoSample& sample : samples_) {
        neighbours.clear();
        // Answers whether the next one further away may count, too.
        const auto add = [&](const UWVideoSample& other) {
            const double distance = other.time - sample.time;
            if (other.scene != sample.scene || std::abs(distance) > 3 * tau)
                return false;
            neighbours.push_back({&other.raw, std::exp(-0.5 * (distance / tau) * (distance / tau))});
            return true;
        };
        const UWVideoSample* const begin = samples_.data();
        for (const UWVideoSample* other = &sample; other != begin && add(*--other);) {
        }
        for (const UWVideoSample* other = &sample; other != begin + samples_.size() && add(*other); ++other) {
        }
        sample.smoothed = UWAnalysis::weightedAverage(neighbours);
        sample.smoothed.settings = sample.raw.settings;
    }
}

size_t UWVideoTimeline::firstNotBefore(double time) const {
    const auto found = std::ranges::lower_bound(samples_, time, {}, &UWVideoSample::time);
    return static_cast<size_t>(found - samples_.begin());
}

UWAnalysis UWVideoTimeline::analysisAtTime(double time) const {
    if (samples_.empty())
        return UWAnalysis::makeDefault();
    const size_t next = firstNotBefore(time);
    if (next == 0)
        return samples_.front().smoothed;
    if (next == samples_.size())
        return samples_.back().smoothed;
    const UWVideoSample& a = samples_[next - 1];
    const UWVideoSample& b = samples_[next];
    const double f = (time - a.time) / (b.time - a.time); // a.time < time <= b.time
    if (a.scene == b.scene)
        return UWAnalysis::blend(a.smoothed, b.smoothed, f);
    return f < 0.5 ? a.smoothed : b.smoothed;
}

uint32_t UWVideoTimeline::sceneAtTime(double time) const {
    if (samples_.empty())
        return 0;
    const size_t next = firstNotBefore(time);
    if (next == 0)
        return samples_.front().scene;
    if (next == samples_.size())
        return samples_.back().scene;
    const UWVideoSample& a = samples_[next - 1];
    const UWVideoSample& b = samples_[next];
    return b.time - time > time - a.time ? a.scene : b.scene;
}

std::optional<UWAnalysis> UWVideoTimeline::analysisAtCut(double time, const UWImageView& frame) const {
    const size_t next = firstNotBefore(time);
    if (next == 0 || next == samples_.size())
        return std::nullopt;
    const UWVideoSample& a = samples_[next - 1];
    const UWVideoSample& b = samples_[next];
    if (a.scene == b.scene)
        return std::nullopt;
    const UWHistogram histogram = frameHistogram(frame);
    // Squares, since frames of one scene differ a little, too.
    const double fromA = std::pow(histogramDistance(histogram, a.histogram), 2);
    const double fromB = std::pow(histogramDistance(histogram, b.histogram), 2);
    return UWAnalysis::blend(a.smoothed, b.smoothed, fromA + fromB > 0 ? fromA / (fromA + fromB) : 0.5);
}
