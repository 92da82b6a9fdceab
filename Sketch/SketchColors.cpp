/*
 * Chooses the colours of water, land and filled areas for the theme of the sketch. depthColor maps
 * a depth, relative to the deepest point, to a ramp or a formula; fillStyleColor starts from that
 * colour, mixes in the kind of ground and lets the item's own style have the last word.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// The stops have to ascend in t and end at 1, as rampColor takes the first one that t doesn't
// exceed.
struct RampStop {
    double t;
    SketchColor color;
};
constexpr RampStop depthRamp[] = {
    {0, colorFromRGB24(0xCDF3F1)},    {0.12, colorFromRGB24(0x8EDBE0)}, {0.3, colorFromRGB24(0x4FB3D3)},
    {0.55, colorFromRGB24(0x2A7DB8)}, {0.8, colorFromRGB24(0x175A93)},  {1, colorFromRGB24(0x0C3A68)},
};
constexpr SketchColor land = colorFromRGB24(0xD8C08F);

struct FillStyle {
    std::string_view kind;
    SketchColor base;
    SketchColor light;
};
constexpr FillStyle fillStyles[] = {
    {landKind, colorFromRGB24(0xD8C08F), colorFromRGB24(0xE8D6AE)},
    {"sand", colorFromRGB24(0xE9D8A6), colorFromRGB24(0xF2E3B9)},
    {"kelp", colorFromRGB24(0x5C7F4F), colorFromRGB24(0x7FA06A)},
    {"rubble", colorFromRGB24(0xB8AD9C), colorFromRGB24(0xD2CABD)},
    {"rock", colorFromRGB24(0x8A8178), colorFromRGB24(0xA9A096)},
    {"seagrass", colorFromRGB24(0x7FA36B), colorFromRGB24(0x9CC48A)},
    {"coral", colorFromRGB24(0xE8836B), colorFromRGB24(0xF4AE96)},
    {"mud", colorFromRGB24(0xA89A82), colorFromRGB24(0xC1B49C)},
};

constexpr SketchColor grey(double value) {
    return {value, value, value};
}

// 0 at the surface, 1 at the bottom; a shallow site doesn't use the dark colours up.
double normalizedDepth(double depth, double bottomDepth) {
    // At least 5 metres count as the full depth: the bottom of a site of 3 metres gets 0.6. This
    // also avoids a division by 0.
    return std::min(depth / std::max(bottomDepth, 5.0), 1.0);
}

SketchColor rampColor(double t) {
    for (size_t i = 1; i < std::size(depthRamp); ++i) {
        const RampStop &from = depthRamp[i - 1], &to = depthRamp[i];
        // For t = 0.21 this is the stop at 0.3, and (0.21 - 0.12) / 0.18 = 0.5 mixes both
        // neighbours equally.
        if (t <= to.t)
            return blendColors(from.color, to.color, (t - from.t) / (to.t - from.t));
    }
    return std::end(depthRamp)[-1].color;
}
} // namespace

SketchColor SketchScene::depthColor(double depth) const {
    const double t = normalizedDepth(depth, content_.bottomDepth);
    if (options_.theme == SketchTheme::Slate)
        return grey(depth < 0 ? 230 / 255.0 : (255 - 89 * t) / 255);
    // Has to come before the ramp and the power below, which don't work with a negative t.
    if (depth < 0)
        return land;
    if (options_.theme == SketchTheme::Illustrated)
        return rampColor(t);
    const double u = std::pow(t, 0.8);
    // Runs from 211, 238, 247 at the surface to 11, 58, 99 at the bottom.
    return {(211 - 200 * u) / 255, (238 - 180 * u) / 255, (247 - 148 * u) / 255};
}

SketchColor SketchScene::fillStyleColor(std::string_view kind, double depth,
                                        const PN<BaseDictionary>& style) const {
    SketchColor color = depthColor(depth);
    const auto* found = std::find_if(std::begin(fillStyles), std::end(fillStyles),
                                     [&](const auto& row) { return row.kind == kind; });
    // An unknown kind keeps the colour of the depth.
    if (found != std::end(fillStyles)) {
        if (options_.theme == SketchTheme::Slate)
            color = grey(luminance(found->base) * 0.2 + 0.78);
        else if (options_.theme == SketchTheme::Chart || depth < 0 || kind == landKind)
            color = found->base;
        else // the kind fades into the blue with the depth
            color =
                blendColors(color, found->light, 0.8 - 0.55 * normalizedDepth(depth, content_.bottomDepth));
    }
    return colorOption(style, "fill", color);
}
