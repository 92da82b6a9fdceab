#pragma once

#include "Core/Utility/SmartEnumBase.h"
#include "Model/RealGas.h"

#include <array>
#include <span>

// Filling a cylinder by partial pressure: what has to be let out and added to get from one mix to another.
// Pressures in Pa, volumes in litres of free gas. The functions keep nothing between calls.

enum class BlendStepKind : uint8_t { Bleed, Helium, Oxygen, TopUp };
constexpr SmartEnumBase namesOf(BlendStepKind) {
    return "BLEED, HELIUM, OXYGEN, TOP_UP, MAX,U8";
}

enum class BlendStatus : uint8_t { OK, Invalid, Unreachable };
constexpr SmartEnumBase namesOf(BlendStatus) {
    return "OK, INVALID, UNREACHABLE, MAX,U8";
}

struct BlendRequest {
    double startPressure;
    GasFractions startMix;
    double targetPressure;
    GasFractions targetMix;
    GasFractions topUpMix; // at least 1 % nitrogen
    double waterVolume;    // of the cylinder, in litres
    bool isRealGas;        // accounts for compressibility
    bool isOxygenFirst;
};

struct BlendStep {
    BlendStepKind kind;
    double pressureAfter;
    double pressureChange; // negative for a bleed
    double volume;         // added; 0 for a bleed
};

struct BlendResult {
    BlendStatus status = BlendStatus::Invalid;
    std::array<BlendStep, 4> stepStorage{};
    uint8_t stepCount = 0;
    bool needsOxygenService = false; // the cylinder gets pure oxygen
    bool isHypoxic = false;          // the target mix, at the surface

    std::span<const BlendStep> steps() const { return {stepStorage.data(), stepCount}; }
};

BlendResult planBlend(const BlendRequest& request);

bool isHypoxicAtSurface(const GasFractions& mix);

// The richest mix within the limits at a depth in salt water, in whole percent, with as little helium as they
// allow. Depths in m, the ppO2 in atm, the density in g/l. False, with the mix untouched, when there is none.
bool bestMixForDepth(double depth, double maximumPPO2, double maximumEND, double maximumDensity,
                     GasFractions& mix);
