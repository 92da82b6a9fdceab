#pragma once

#include "Sketch/SketchGeometry.h"

#include <cstdint>

// Regions of the plan, in metres within ±1,000,000 of the origin. A region is a set of closed rings whose
// last point leads back to the first. All functions here answer outlines that run counterclockwise and holes
// that run clockwise. The order of the rings and their first points mean nothing.

// Each takes two regions from functions of this file, or one ring as it was drawn in place of a region: what
// it encloses, whichever way it runs and also where it crosses itself. Several drawn rings don't do: those
// that overlap and run in opposite directions cancel each other.
PlanRings unionOfRegions(const PlanRings& region, const PlanRings& other);
PlanRings intersectionOfRegions(const PlanRings& region, const PlanRings& other);
PlanRings differenceOfRegions(const PlanRings& region, const PlanRings& removed);

// Moves every edge outwards by a distance. Corners stay sharp up to twice that distance.
PlanRings inflatedRegion(const PlanRings& region, double distance);

// Without the points that lie within `epsilon` of the line through their neighbours, the nearest of two
// neighbours first. What shrinks to two points has no area left: callers leave it out of the drawing.
PlanPoints simplifiedRing(const PlanPoints& ring, double epsilon);

// The outlines of the marked cells of a grid: row by row, `columns` in each. They end at the frame, which may
// cut the last column and row. Cells that only touch at a corner have an outline each.
PlanRings outlinesOfCells(const std::vector<uint8_t>& isMarked, uint32_t columns, double cell,
                          double frameWidth, double frameHeight);
