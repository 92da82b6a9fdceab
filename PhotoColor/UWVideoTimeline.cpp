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

// The bytes that a film fades to.
constexpr double black = 0, white = 255;

// The factor on a sample's distance from black, or from white, that makes it most like a frame.
double lightOf(const UWLevels& frame, const UWLevels& sample, double ground = black) {
    double product = 0, square = 0;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 16; ++i) {
            product += (frame[channel][i] - ground) * (sample[channel][i] - ground);
            square += (sample[channel][i] - ground) * (sample[channel][i] - ground);
        }
    return square > 0 ? product / square : 1;
}

// 0 when the frame equals the sample in that light, 1 when nothing is common to both.
double levelDistance(const UWLevels& frame, const UWLevels& sample, double light, double ground = black) {
    constexpr double noise = 4; // so much more or less means nothing in the dark
    const double added = ground * (1 - light);
    double difference = 0, sum = 0;
    for (size_t channel = 0; channel < 3; ++channel)
        for (size_t i = 0; i < 16; ++i) {
            const double a = frame[channel][i] - added, b = light * sample[channel][i];
            difference += std::abs(a - b);
            sum += std::abs(a) + b + 2 * noise;
        }
    return difference / sum;
}

// The moment of a cross-fade from one sample to the other that is most like a frame.
struct CrossFade {
    CrossFade(const UWLevels& frame, const UWLevels& a, const UWLevels& b) {
        double product = 0, square = 0;
        for (size_t channel = 0; channel < 3; ++channel)
            for (size_t i = 0; i < 16; ++i) {
                const double step = double{b[channel][i]} - a[channel][i];
                product += (double{frame[channel][i]} - a[channel][i]) * step;
                square += step * step;
            }
        partOfB = square > 0 ? std::clamp(product / square, 0.0, 1.0) : 0;
        UWLevels mix;
        for (size_t channel = 0; channel < 3; ++channel)
            for (size_t i = 0; i < 16; ++i)
                mix[channel][i] = std::lerp(a[channel][i], b[channel][i], static_cast<float>(partOfB));
        distance = levelDistance(frame, mix, 1);
    }
    double partOfB;
    double distance;
};

constexpr double usualDistance = 0.08; // at most, from the nearest sample of the same scene

// Whether all is so black or so white that it tells no colours.
bool isPlain(const UWVideoSample& sample) {
    return std::ranges::all_of(sample.levels, [](const auto& levels) { return levels.back() < 8; }) ||
           std::ranges::all_of(sample.levels, [](const auto& levels) { return levels.front() > 240; });
}

} // namespace

void UWVideoTimeline::addSample(double time, const UWAnalysis& analysis, const UWHistogram& histogram,
                                const UWLevels& levels, bool beginsShot) {
    samples_.push_back({time, analysis, analysis, histogram, levels, beginsShot});
}

// A fade leads within a few samples from full light to black or white, to another scene or to the film's end.
// Where the scene goes on in the dark instead, as in a cave, its samples count.
void UWVideoTimeline::leaveOutFades() {
    constexpr double longestFade = 3.5; // s
    constexpr double leastChange = 0.9; // from one sample to the next
    const size_t count = samples_.size();
    std::vector<bool> isLeftOut(count);
    for (size_t i = 0; i < count; ++i)
        isLeftOut[i] = isPlain(samples_[i]);
    const auto findFades = [&](double ground, auto indexOf) {
        const auto levelsAt = [&](size_t i) -> const UWLevels& { return samples_[indexOf(i)].levels; };
        for (size_t start = 0, end; start < count; start = end) {
            double light = 1;
            for (end = start + 1; end < count && !isPlain(samples_[indexOf(end)]); ++end) {
                const double nextLight = lightOf(levelsAt(end), levelsAt(start), ground);
                const double unlike = levelDistance(levelsAt(end), levelsAt(start), nextLight, ground);
                if (nextLight > leastChange * light || unlike > usualDistance ||
                    unlike > levelDistance(levelsAt(end), levelsAt(start), 1) / 2) // no fade explains it
                    break;
                light = nextLight;
            }
            const bool goesOn = end < count && !isPlain(samples_[indexOf(end)]) &&
                                levelDistance(levelsAt(end), levelsAt(end - 1), 1) < usualDistance;
            const double duration = std::abs(samples_[indexOf(end - 1)].time - samples_[indexOf(start)].time);
            for (size_t i = start + 1; i < end && !goesOn && duration <= longestFade; ++i)
                isLeftOut[indexOf(i)] = true;
        }
    };
    for (const double ground : {black, white}) {
        findFades(ground, [](size_t i) { return i; });
        findFades(ground, [&](size_t i) { return count - 1 - i; }); // towards the light
    }
    // A cross-fade to a darker scene looks alike, but its samples tell how to get there.
    std::vector<bool> isCrossFade(count);
    for (size_t i = 1; i + 1 < count; ++i) {
        size_t before = i, after = i;
        while (before > 0 && isLeftOut[before] && !isPlain(samples_[before]))
            --before;
        while (after + 1 < count && isLeftOut[after] && !isPlain(samples_[after]))
            ++after;
        isCrossFade[i] =
            isLeftOut[i] && !isLeftOut[before] && !isLeftOut[after] &&
            CrossFade(samples_[i].levels, samples_[before].levels, samples_[after].levels).distance <
                usualDistance / 2;
    }
    for (size_t i = 0; i < count; ++i)
        isLeftOut[i] = isLeftOut[i] && !isCrossFade[i] && (!samples_[i].beginsShot || isPlain(samples_[i]));
    if (std::ranges::find(isLeftOut, false) == isLeftOut.end())
        return; // a film of the night
    size_t index = 0;
    std::erase_if(samples_, [&](const UWVideoSample&) { return isLeftOut[index++]; });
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
        if (distances[i] > (samples_[i].beginsShot ? quietDistance : cutThreshold)) {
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
    leaveOutFades();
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

UWVideoTimeline::Fit UWVideoTimeline::fitAtTime(double time, const UWLevels& levels) const {
    Fit fit{.analysis = analysisAtTime(time)};
    if (samples_.empty())
        return fit;
    const size_t next = firstNotBefore(time);
    const UWVideoSample& a = samples_[next > 0 ? next - 1 : 0];
    const UWVideoSample& b = samples_[std::min(next, samples_.size() - 1)];

    // A frame may be a sample in another light: a darker one in a fade, or one between two samples of a scene
    // that grows dark. In a fade to white it is a paler one.
    struct Match {
        double light;
        double white;       // as in Fit
        double distance;    // what needs no other light comes first
        double strangeness; // a brighter frame needs another exposure
    };
    const auto match = [&](const UWVideoSample& sample) {
        const auto matchTo = [&](double ground) {
            const double light = lightOf(levels, sample.levels, ground);
            const double distance = levelDistance(levels, sample.levels, light, ground);
            const double unlike = light > 1 ? levelDistance(levels, sample.levels, 1) : distance;
            return Match{light, ground * (1 - light), distance + 0.05 * std::abs(1 - light),
                         unlike / usualDistance - 1};
        };
        const Match darker = matchTo(black), paler = matchTo(white);
        return paler.light < 1 && paler.distance < darker.distance / 2 ? paler : darker;
    };
    Match toA = match(a), toB = match(b);
    // A frame amid a fade to white may look like a brighter one of the other scene, too.
    if (toA.white > 0)
        toB.distance += 0.25 * std::max(toB.light - 1, 0.0);
    if (toB.white > 0)
        toA.distance += 0.25 * std::max(toA.light - 1, 0.0);

    // Frames of one scene differ a little, too, and are to get nothing of the other one. Where both samples
    // together are far more like the frame than either in another light, it belongs to a cross-fade.
    const auto shareOf = [](double distance, double other) {
        const double sum = distance + other;
        return sum > 0 ? std::clamp((distance / sum - 0.15) / 0.7, 0.0, 1.0) : 0.5;
    };
    const CrossFade crossFade(levels, a.levels, b.levels);
    const double inCrossFade =
        std::max(2 * shareOf(std::min(toA.distance, toB.distance), crossFade.distance) - 1, 0.0);
    const double partOfB = std::lerp(shareOf(toA.distance, toB.distance), crossFade.partOfB, inCrossFade);
    if (a.scene != b.scene)
        fit.analysis = UWAnalysis::blend(a.smoothed, b.smoothed, partOfB);
    fit.strangeness = std::clamp(
        std::min({toA.strangeness, toB.strangeness, crossFade.distance / usualDistance - 1}), 0.0, 1.0);
    constexpr double usualChange = 1.04; // of the light within a scene, which is no fade
    const double light = std::min(usualChange * std::lerp(toA.light, toB.light, partOfB), 1.0);
    const double noFade = std::max(fit.strangeness, inCrossFade);
    fit.light = std::lerp(light, 1, noFade);
    fit.white = std::lerp(std::min(std::lerp(toA.white, toB.white, partOfB), white * (1 - light)), 0, noFade);
    fit.isSteady = a.scene == b.scene && fit.strangeness == 0;
    return fit;
}
