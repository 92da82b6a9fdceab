#pragma once

#include "PhotoColor/UWAnalysis.h"

// What an analysis means for a single colour, and the steps from the camera's colour to the corrected one.
struct UWPixelParams {
    float redCompensation;
    float blueCompensation;
    UWColor gains;
    float waterRedGain;
    std::array<float, 2> waterChromaticity;
    float exposure;
    float black;
    float gamma;
    float contrast;
    float saturation;
    float shoulderStart; // from there on highlights roll off

    static UWPixelParams fromAnalysis(const UWAnalysis& analysis);
};

// Weak red and blue are pulled towards green, then the gains follow. The result may exceed 1.
UWColor compensatePixel(const UWPixelParams& params, const UWColor& color);

// Exposure, contrast and saturation, for a compensated colour. The result is encoded as sRGB.
UWColor finishPixel(const UWPixelParams& params, const UWColor& color);

// From the OKLab colour whose a and b are enlarged by the factor 1 + k.
struct LinearColor {
    UWColor color;
    bool isInGamut; // every component lies within 0 to 1
};
LinearColor oklabToLinearRGB(float L, float a, float b, float k);

// NaN gives 0, so that the result can always be used as an index.
template <class T>
constexpr T clamp01(T value) {
    return value > 0 ? (value < 1 ? value : T(1)) : T(0);
}

constexpr float perceptualExponent = 1 / 2.2F; // a rough, fast encoding for measurements

float linearToSRGB(float value);
float srgbToLinear(float value);
// The same for samples.
const std::array<float, 256>& srgbToLinearTable8();
const std::array<float, 65536>& srgbToLinearTable16();
