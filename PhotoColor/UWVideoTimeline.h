#pragma once

#include "PhotoColor/UWAnalysis.h"

#include <optional>
#include <vector>

// How often each of 16 levels of red, green and blue occurs, as fractions of the pixels.
using UWHistogram = std::array<std::array<float, 16>, 3>;

// Looks at every fourth pixel of every fourth row. All zeros unless the view has bytes as samples.
UWHistogram frameHistogram(const UWImageView& view);

// 0 for equal histograms, 1 when no colour is common to both.
float histogramDistance(const UWHistogram& a, const UWHistogram& b);

// One frame of a film, which stands for its neighbours.
struct UWVideoSample {
    double time; // s from the film's start
    UWAnalysis raw;
    UWAnalysis smoothed; // what the correction uses
    UWHistogram histogram;
    uint32_t scene = 0; // counts from 0; a cut begins the next one
};

// How the light changes in the course of a film. Corrections that follow it neither flicker nor mix the
// colours of two scenes.
class UWVideoTimeline {
public:
    // Samples come in the order of their times.
    void addSample(double time, const UWAnalysis& analysis, const UWHistogram& histogram);

    // Once all samples are there: finds the scenes, and evens out the analyses within each of them over some
    // `tau` seconds. A distance of histograms above `cutThreshold` is always a cut.
    void smoothTimeline(double tau, double cutThreshold);

    // For any time; between two samples of a scene the analyses blend.
    UWAnalysis analysisAtTime(double time) const;
    uint32_t sceneAtTime(double time) const;

    // Between two samples of different scenes, where only the frame itself tells on which side of the cut it
    // is: their analyses blend by how much its colours are like theirs. Elsewhere nothing.
    std::optional<UWAnalysis> analysisAtCut(double time, const UWImageView& frame) const;

    const std::vector<UWVideoSample>& samples() const { return samples_; }
    uint32_t sceneCount() const { return sceneCount_; }

private:
    void findScenes(double cutThreshold);
    size_t firstNotBefore(double time) const;

    std::vector<UWVideoSample> samples_;
    uint32_t sceneCount_ = 0;
};
