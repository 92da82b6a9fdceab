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

// The mean bytes of the darkest sixteenth of red, green and blue, of the next one, and so on to the
// brightest. In a film that fades to black, all of them fall by the same factor.
using UWLevels = std::array<std::array<float, 16>, 3>;

// Looks at some 20,000 pixels or more, if there are so many. All zeros unless the view has bytes as samples.
UWLevels frameLevels(const UWImageView& view);

// One frame of a film, which stands for its neighbours.
struct UWVideoSample {
    double time; // s from the film's start
    UWAnalysis raw;
    UWAnalysis smoothed; // what the correction uses
    UWHistogram histogram;
    UWLevels levels;
    bool beginsShot = false; // as far as it is known
    uint32_t scene = 0;      // counts from 0; a cut begins the next one
    // Black or white, as a byte, for a sample amid a fade to it; all but the time is then as in full light.
    std::optional<double> fadesTo = std::nullopt;
};

// How the light changes in the course of a film. Corrections that follow it neither flicker nor mix the
// colours of two scenes.
class UWVideoTimeline {
public:
    // Samples come in the order of their times.
    void addSample(double time, const UWAnalysis& analysis, const UWHistogram& histogram,
                   const UWLevels& levels, bool beginsShot = false);

    // Once all samples are there: finds the fades and the scenes, and evens out the analyses within each
    // scene over some `tau` seconds. A distance of histograms above `cutThreshold` is always a cut.
    void smoothTimeline(double tau, double cutThreshold);

    // For any time; between two samples of a scene the analyses blend.
    UWAnalysis analysisAtTime(double time) const;
    uint32_t sceneAtTime(double time) const;

    // For the frame at a time, whose levels tell how far it is in a fade or a cross-fade.
    struct Fit {
        UWAnalysis analysis;
        bool isSteady = true; // the analysis holds for the next frames of the scene, too
        double light = 1;     // of the frame, as a part of what it has without a fade
        double white = 0;     // the bytes that a fade to white adds to that
    };
    Fit fitAtTime(double time, const UWLevels& levels) const;

    const std::vector<UWVideoSample>& samples() const { return samples_; }
    uint32_t sceneCount() const { return sceneCount_; }

private:
    // The samples around a time, and how much the later one counts.
    struct Place {
        const UWVideoSample& a;
        const UWVideoSample& b;
        double partOfB;
    };
    Place placeOf(double time) const; // only when there are samples
    void completeFades();
    void findScenes(double cutThreshold);

    std::vector<UWVideoSample> samples_;
    uint32_t sceneCount_ = 0;
};
