#pragma once

#include "Core/Utility/BaseArray.h"
#include "Sketch/SketchGeometry.h"

#include <optional>

// What a stroke drawn by hand was meant to be: a line or a curve when it is open; a circle, a rectangle or a
// rounded outline when it is closed.

struct ShapeSuggestion {
    const char* kind; // "line", "smooth", "circle" or "rectangle"
    double fit;       // how far the stroke is from it: 0 is perfect
    PlanPoints points;
};

// Best first; `numbers` are x0, y0, x1, y1, …
std::vector<ShapeSuggestion> strokeSuggestions(const std::vector<double>& numbers, bool isClosed);
// The same for the host: [{"kind", "fit", "points": [[x, y], …]}].
NN<BaseArray> snapShapeSuggestions(const std::vector<double>& numbers, bool isClosed);

// Leaves out pairs that aren't finite, and a last point that repeats the first one.
PlanPoints strokePointsFromNumbers(const std::vector<double>& numbers);

struct AreaCentroid {
    double area; // above 0 when the ring runs counter-clockwise
    PlanPoint centroid;
};
AreaCentroid polygonAreaCentroid(const PlanPoints& ring);

// None when the stroke is too small for the shape.
std::optional<ShapeSuggestion> fitCircle(const PlanPoints& stroke);
std::optional<ShapeSuggestion> fitRectangle(const PlanPoints& stroke);

// Cuts the corners twice, a quarter of each side at both ends.
PlanPoints chaikinSmooth(PlanPoints points, bool isClosed);
