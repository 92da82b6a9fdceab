#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "PhotoColor/UWImageView.h"

#include <array>
#include <span>

// Red, green and blue as linear light from 0 to 1, unless it is said otherwise.
using UWColor = std::array<float, 3>;

// How strongly each step of the correction acts. Any number may stand here, also NaN: it is limited where it
// is used.
struct UWCorrectionSettings {
    double strength = 1;             // 0 to 1, scales every effect
    double backscatterRemoval = 0.7; // 0 to 1: the haze that particles scatter
    double localBackscatter = 0.5;   // 0 to 1: by region rather than the same everywhere
    double channelCompensation = 1;  // 0 to 2: red and blue pulled towards green
    double whiteBalance = 0.9;       // 0 to 1
    double maxChannelGain = 6;       // 1 or more
    double autoExposure = 0.5;       // 0 to 1
    double contrast = 0.15;          // 0 to 1
    double saturation = 1.2;         // 0 or more; 1 changes nothing
    double cameraDepth = NAN;        // m below the surface; NaN when it isn't known

    // From a host's request, with its short keys such as "haze"; what is missing keeps its default.
    static UWCorrectionSettings readHostSettings(const PN<BaseObject>& settings);
    // From the JSON text that comes with a film. Only numbers count, and the depth is never known. Text that
    // is no dictionary gives the defaults.
    static UWCorrectionSettings readCorrectionParameters(const PN<BaseString>& json);

    // With the long keys, as a stored analysis has them.
    static void readFromDictionary(const PN<BaseDictionary>& dictionary, UWCorrectionSettings& settings);
    NN<BaseDictionary> toDictionary() const;
};

// What an image's pixels tell about the water between the camera and the reef. A host may keep it and send it
// back to have a photo corrected in the same way again. The default one changes no colours but for what its
// settings ask for.
struct UWAnalysis {
    static constexpr uint32_t maxGridSize = 16;

    UWCorrectionSettings settings; // those that it was made with
    uint32_t gridWidth = 1;        // cells of the backscatter, 1 to 16
    uint32_t gridHeight = 1;
    std::array<std::array<UWColor, maxGridSize>, maxGridSize> backscatter{}; // to subtract, by row and column
    UWColor meanPerceptual = {0.5F, 0.5F, 0.5F}; // without the backscatter, with an exponent of 1/2.2
    float redCompensation = 0;                   // how far red is pulled towards green
    float blueCompensation = 0;
    UWColor gains = {1, 1, 1};                // the white balance
    float waterRedGain = 0;                   // for pixels of the water's colour; 0 for none
    std::array<float, 2> waterChromaticity{}; // the water's colour, r/(r+g+b) and b/(r+g+b)
    float exposure = 1;
    float black = 0; // level that becomes nearly black
    float gamma = 1; // exponent of the encoded value

    static UWAnalysis makeDefault() { return {}; }

    // Measures an image with bytes as samples; any other gives the default analysis with the settings.
    static UWAnalysis analyseImage(const UWImageView& image, const UWCorrectionSettings& settings);
    static double
    redGainLimit(const UWCorrectionSettings& settings); // red is weaker the deeper the camera is

    // False when the dictionary is null or its grid is none; the analysis is then not to be used.
    static bool readFromDictionary(const PN<BaseDictionary>& dictionary, UWAnalysis& analysis);
    NN<BaseDictionary> toDictionary() const;

    // The backscatter between the cells' centres, at a place given as fractions of the width and the height.
    UWColor sampleBackscatter(float u, float v) const;

    // For films, whose analyses change from frame to frame. The heaviest one gives settings and grid.
    struct Weighted {
        const UWAnalysis* analysis;
        double weight;
    };
    static UWAnalysis weightedAverage(std::span<const Weighted> analyses);
    static UWAnalysis blend(const UWAnalysis& a, const UWAnalysis& b, double f); // f 0 gives a, 1 gives b
};
