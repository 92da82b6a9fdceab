#pragma once

#include "Sketch/SketchItems.h"
#include "Sketch/SketchPrimitive.h"

// The shapes of solid objects: wrecks, coral heads, boulders, arches and the like.

struct ObjectFace {
    ScenePoints points;
    SketchColor color;
    ScenePoint blockMiddle; // of the solid block that has the face; arches and broken wrecks have several
};

// At right angles to a flat face; 0 when all its points lie in a line, which a face's first three also may.
ScenePoint faceNormal(const ScenePoints& points);

// All faces of an object, placed on the bottom.
std::vector<ObjectFace> buildObjectFaces(const SketchObject& object, SketchTheme theme);

// An upright prism without its base: a face for each edge of the ring, then the ring itself at the top.
std::vector<ScenePoints> buildPrismFaces(const PlanPoints& ring, double bottom, double top);

PlanPoints ellipseRing(double radiusX, double radiusY, int count);
