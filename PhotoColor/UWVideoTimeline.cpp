#include "PhotoColor/UWVideoTimeline.h"

#include <algorithm>
#include <cmath>
#include <span>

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

UWLevels frameLevels(const UWImageView& view) {
    UWLevels levels{};
    if (!view.isValidWithBytes())
        return levels;
    constexpr uint32_t enoughRows = 128; // for any frame
    const uint32_t step = std::max(std::min(view.width, view.height) / enoughRows, 1U);
    std::array<std::array<uint32_t, 256>, 3> counts{};
    for (uint32_t y = 0; y < view.height; y += step)
        for (uint32_t x = 0; x < view.width; x += step) {
            const uint8_t* const pixel = view.row(y) + uint64_t{x} * view.channels;
            ++counts[0][pixel[view.redIndex()]];
            ++counts[1][pixel[1]];
            ++counts[2][pixel[view.blueIndex()]];
        }
    // Each pixel counts as 16 parts, so that the levels get equally many.
    const uint64_t partsOfLevel = uint64_t{(view.width - 1) / step + 1} * ((view.height - 1) / step + 1);
    for (size_t channel = 0; channel < 3; ++channel) {
        size_t level = 0;
        uint64_t room = partsOfLevel;
        for (size_t value = 0; value < 256; ++value)
            for (uint64_t parts = uint64_t{16} * counts[channel][value]; parts > 0;) {
                const uint64_t taken = std::min(parts, room);
                levels[channel][level] +=
                    static_cast<float>(taken * value) / static_cast<float>(partsOfLevel);
                parts -= taken;
                room -= taken;
                if (room == 0) {
                    ++level;
                    room = partsOfLevel;
                }
            }
    }
    return levels;
}

namespace {

constexpr double black = 0, white = 255; // the bytes that films fade to

UWLevels plainLevels(double value) {
    UWLevels levels;
    for (auto& channel : levels)
        channel.fill(static_cast<float>(value));
    return levels;
}

// How far a picture has come from one to another: in a cross-fade, or in a fade that leads from black.
double partOfWay(const UWLevels& picture, const UWLevels& from, const UWLevels& to) {
    double product = 0, square = 0;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 16; ++i) {
            const double way = double{to[channel][i]} - from[channel][i];
            product += (double{picture[channel][i]} - from[channel][i]) * way;
            square += way * way;
        }
    return square > 0 ? std::clamp(product / square, 0.0, 1.0) : 1;
}

// Black or white when all is so dark or so bright that it tells no colours. The last frame of a short fade
// isn't quite white.
std::optional<double> plainValueOf(const UWVideoSample& sample) {
    if (std::ranges::all_of(sample.levels, [](const auto& levels) { return levels.back() < 8; }))
        return black;
    if (std::ranges::all_of(sample.levels, [](const auto& levels) { return levels.front() > 200; }))
        return white;
    return std::nullopt;
}

} // namespace

void UWVideoTimeline::addSample(double time, const UWAnalysis& analysis, const UWHistogram& histogram,
                                const UWLevels& levels, bool beginsShot) {
    samples_.push_back({time, analysis, analysis, histogram, levels, beginsShot});
}

// Where a film fades to or from black or white, samples tell nothing about the water: they get what the
// nearest one in full light tells. Amid a fade some are plain, that is all black or all white; only at the
// film's ends there may be none. A shadow has none, and so all its samples count.
void UWVideoTimeline::completeFades() {
    constexpr double steadyChange = 0.9; // a sample's light, at most, as a part of the next brighter one's
    constexpr double longestEnd = 3.5;   // s; a film that grows dark for longer ends in a cave, not in a fade
    const size_t count = samples_.size();
    for (size_t plain = 0, after; plain <= count; plain = after + 1) {
        for (after = plain; after < count && plainValueOf(samples_[after]);)
            ++after;
        const bool isPlain = after > plain, isAtEnd = plain == 0 || plain == count;
        if (!isPlain && !isAtEnd)
            continue;
        const double value = isPlain ? *plainValueOf(samples_[plain]) : black;
        const auto isFaded = [&](size_t i, size_t brighter) {
            const double light = partOfWay(samples_[i].levels, plainLevels(value), samples_[brighter].levels);
            return light < steadyChange;
        };
        // The fade spans the samples from `first` to the one before `after`. Where a cut comes before full
        // light, a shot is just dark.
        size_t first = plain;
        while (first > 1 && !samples_[first - 1].beginsShot && isFaded(first - 1, first - 2))
            --first;
        while (after + 1 < count && !samples_[after + 1].beginsShot && isFaded(after, after + 1))
            ++after;
        const bool hasLightBefore = first > 0, hasLightAfter = after < count;
        const double duration =
            samples_[hasLightAfter ? after : count - 1].time - samples_[hasLightBefore ? first - 1 : 0].time;
        if (!isPlain && duration > longestEnd)
            continue;
        const auto complete = [&](size_t begin, size_t end, const UWVideoSample& full) {
            for (UWVideoSample& sample : std::span(samples_).subspan(begin, end - begin)) {
                UWVideoSample completed = full;
                completed.time = sample.time;
                completed.beginsShot = sample.beginsShot;
                completed.fadesTo = value;
                sample = completed;
            }
        };
        if (hasLightBefore)
            complete(first, hasLightAfter ? plain : count, samples_[first - 1]);
        if (hasLightAfter)
            complete(plain, after, samples_[after]);
    }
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
    completeFades();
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

UWVideoTimeline::Place UWVideoTimeline::placeOf(double time) const {
    const auto next = std::ranges::lower_bound(samples_, time, {}, &UWVideoSample::time);
    if (next == samples_.begin())
        return {samples_.front(), samples_.front(), 0};
    if (next == samples_.end())
        return {samples_.back(), samples_.back(), 0};
    const UWVideoSample &a = *(next - 1), &b = *next;
    const double part = (time - a.time) / (b.time - a.time); // a.time < time <= b.time
    if (a.scene == b.scene)
        return {a, b, part};
    const double cut = b.beginsShot ? 1 : 0.5; // when it isn't known, it may be anywhere between the two
    return {a, b, part < cut ? 0.0 : 1.0};
}

UWAnalysis UWVideoTimeline::analysisAtTime(double time) const {
    if (samples_.empty())
        return UWAnalysis::makeDefault();
    const Place place = placeOf(time);
    return UWAnalysis::blend(place.a.smoothed, place.b.smoothed, place.partOfB);
}

uint32_t UWVideoTimeline::sceneAtTime(double time) const {
    if (samples_.empty())
        return 0;
    const Place place = placeOf(time);
    return (place.partOfB < 0.5 ? place.a : place.b).scene;
}

UWVideoTimeline::Fit UWVideoTimeline::fitAtTime(double time, const UWLevels& levels) const {
    if (samples_.empty())
        return {};
    const auto [a, b, partOfB] = placeOf(time);
    Fit fit;
    // Without a cut, one scene turns into the other: in a cross-fade, or where the light changes quickly.
    fit.isSteady = a.scene == b.scene || b.beginsShot;
    fit.analysis = fit.isSteady
                       ? analysisAtTime(time)
                       : UWAnalysis::blend(a.smoothed, b.smoothed, partOfWay(levels, a.levels, b.levels));
    if (const std::optional<double> value = a.fadesTo ? a.fadesTo : b.fadesTo) {
        fit.light = partOfWay(levels, plainLevels(*value), a.levels);
        fit.white = *value * (1 - fit.light);
    }
    return fit;
}
