#pragma once

#include "Sketch/SketchGeometry.h"

// What is left of a region from which others are taken, one after the other. Where outlines grow long it is
// cut in two, again and again: each costs what lies along its own outline, not all there is.
class OpenRegion {
public:
    explicit OpenRegion(PlanRings region) : open_(std::move(region)), box_(open_) {}

    // Takes a region out and answers what of it was open. Both are regions as PolygonClipping answers them.
    PlanRings take(const PlanRings& region);
    PlanRings rest() const;

private:
    PlanRings takeWhole(const PlanRings& region);
    bool isCutFor(const PlanRings& region);
    PlanRings cutRegion(const PlanRings& region, double level, KeepSide side) const;
    PlanRings joined(PlanRings below, PlanRings above) const;

    PlanRings open_;
    PlanBox box_;                    // around what was open at first
    std::vector<OpenRegion> halves_; // below and above the border; then open_ is empty
    double PlanPoint::*axis_ = nullptr;
    double border_ = 0;
};
