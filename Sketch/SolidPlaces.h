#pragma once

#include "Sketch/BoxIndex.h"
#include "Sketch/SketchPrimitive.h"

struct SketchCamera;

// What stands in space, for the question which of two things hides the other.
struct SolidPlace {
    PlanPoints footprint;      // convex, counterclockwise; two points for a line or an upright face
    CanvasBox box{};           // on the canvas
    double foot = 0;           // elevations
    double middle = 0;         // what lies above it is seen before the thing
    std::vector<DrawKey> keys; // of its parts in the depth bands, the lowest first
};

// Between two things of which one is drawn after the other there is room for a line.
constexpr double lineLead = 1e-6;
constexpr double objectLead = 2 * lineLead;

struct SolidPlaces {
    void buildIndex(); // after the last place

    // Each after those that it can hide a part of, else the farthest first. Their own distances don't tell
    // which hides which: a wreck's near end may lie before what stands before its far end.
    std::vector<uint32_t> orderFromBehind(const SketchCamera& camera) const;

    // The depth key for something that has the given one: smaller when a thing behind it would cover it.
    double depthBefore(const SolidPlace& something, const DrawKey& key, const SketchCamera& camera) const;

    std::vector<SolidPlace> places;
    BoxIndex index;
};
