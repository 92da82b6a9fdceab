#pragma once

#include "Sketch/SeabedGrid.h"

// What a stroke does to the cells under it. The brushes from Raise to Slope are soft: their effect fades out
// towards the radius.
enum class SeabedBrush : uint8_t {
    BlockRaise, // to the next terrace above
    BlockLower, // to the next terrace below
    Paint,      // sets the depth
    Fill,       // sets the depth, the nature or both inside the stroke, which is an outline here
    Raise,      // by the amount
    Lower,
    Flatten, // towards the depth
    Smooth,  // towards the mean of the cells around
    Slope,   // towards a ramp along the stroke, from `depth` to `toDepth`
    Nature,  // sets the nature
};
constexpr SmartEnumBase namesOf(SeabedBrush) {
    return "block_raise, block_lower, paint, fill, raise, lower, flatten, smooth, slope, nature,U8";
}
std::optional<SeabedBrush> seabedBrushFromName(const PN<BaseString>& name);

// For SeabedGrid::applyBrush. Metres, in the sketch's frame.
struct SeabedStroke {
    SeabedBrush op = SeabedBrush::Paint;
    PlanPoints points = {};
    double radius = 0;
    double depth = NAN; // none: Paint, Flatten and Slope then change nothing
    double toDepth = 0;
    double amount = 1;
    double strength = 0.5; // of Flatten, Smooth and Slope: how much of the way a stroke goes, 0 to 1
    std::optional<SeabedNature> nature = {}; // none: stays as it is
};
