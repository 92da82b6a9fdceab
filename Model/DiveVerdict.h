#pragma once

#include "Core/Utility/BaseColor.h"
#include "Core/Utility/TextView.h"

#include <algorithm>
#include <array>

// How serious a dive is. Summaries, which hosts and printed tables read, say it by a colour.
enum class DiveVerdict : uint8_t { NoStops, Stops, Caution, Warning };

inline NN<BaseColor> colorOf(DiveVerdict verdict) {
    switch (verdict) {
    case DiveVerdict::NoStops:
        return BaseColor::colorWithRGBA255(176, 228, 110, 255);
    case DiveVerdict::Stops:
        return BaseColor::colorWithRGBA255(92, 199, 247, 255);
    case DiveVerdict::Caution:
        return BaseColor::yellowColor();
    case DiveVerdict::Warning:
        break;
    }
    return BaseColor::orangeColor();
}

// Any other colour, or none, is a warning.
inline DiveVerdict verdictWithColor(TextView hexColor) {
    constexpr std::array milder = {DiveVerdict::NoStops, DiveVerdict::Stops, DiveVerdict::Caution};
    const auto* const found = std::ranges::find_if(
        milder, [&](DiveVerdict verdict) { return hexColor == colorOf(verdict)->hexString()->text(); });
    return found == milder.end() ? DiveVerdict::Warning : *found;
}
