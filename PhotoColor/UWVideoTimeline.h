#pragma once

#include "PhotoColor/UWAnalysis.h"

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
};

// How the light changes in the course of a film. Corrections that follow it neither flicker nor mix the
// colours of two scenes.
class UWVideoTimeline {
public:
    // Samples come in the order of their times.
    void addSample(double time, const UWAnalysis& analysis, const UWHistogram& histogram,
                   const UWLevels& levels, bool beginsShot = false);

    // Once all samples are there: leaves out black and white ones and those amid a fade, which tell nothing
    // about the water, finds the scenes, and evens out the analyses within each of them over some `tau`
    // seconds. A distance of histograms above `cutThreshold` is always a cut.
    void smoothTimeline(double tau, double cutThreshold);

    // For any time; between two samples of a scene the analyses blend.
    UWAnalysis analysisAtTime(double time) const;
    uint32_t sceneAtTime(double time) const;

    // What only the frame itself tells: on which side of a cut it is, how far it has faded, and whether it
    // belongs to a shot that no sample shows.
    struct Fit {
        UWAnalysis analysis;    // of samples around the frame
        bool isSteady = true;   // the analysis holds for the next frames, too
        double light = 1;       // of the frame, as a part of what it has without a fade
        double white = 0;       // the bytes that a fade to white adds to that
        double strangeness = 0; // 0 when the analysis fits, 1 when the frame needs one of its own
    };
    Fit fitAtTime(double time, const UWLevels& levels) const;

    const std::vector<UWVideoSample>& samples() const { return samples_; }
    uint32_t sceneCount() const { return sceneCount_; }

private:
    void leaveOutFades();
    void findScenes(double cutThreshold);
    size_t firstNotBefore(double time) const;

    std::vector<UWVideoSample> samples_;
    uint32_t sceneCount_ = 0;
};
