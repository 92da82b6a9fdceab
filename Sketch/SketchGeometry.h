#pragma once

#include "Graphics/BasePolygon.h"

#include <algorithm>
#include <numbers>
#include <vector>

// The geometry that all views of a sketch share. Plan points are metres in the sketch's frame, x to the east
// and y to the north; elevations are metres above the surface, so a depth of 12 m is an elevation of -12.

using PlanPoint = BasePointT<double>;
using PlanPoints = std::vector<PlanPoint>; // a line, or a ring whose last point joins the first one
using PlanRings = std::vector<PlanPoints>; // outlines and the holes in them

struct ScenePoint {
    double x;
    double y;
    double z; // elevation
};
using ScenePoints = std::vector<ScenePoint>;

PlanPoints planPoints(const ScenePoints& points);

// Points of a shape on the canvas, in pixels with y downwards: x0, y0, x1, y1, …
using CanvasPath = std::vector<double>;

// A part of the canvas, in pixels; a BoxIndex also takes parts of the plan. Empty until something is
// included.
struct CanvasBox {
    double left = INFINITY;
    double top = INFINITY;
    double right = -INFINITY;
    double bottom = -INFINITY;

    double width() const { return right - left; }
    double height() const { return bottom - top; }
    // Also when they only touch.
    bool overlaps(const CanvasBox& other) const {
        return left <= other.right && other.left <= right && top <= other.bottom && other.top <= bottom;
    }
    void include(double x, double y) { include({x, y, x, y}); }
    void include(const CanvasBox& other) {
        *this = {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                 std::max(bottom, other.bottom)};
    }
};

constexpr double radians(double degrees) {
    return degrees * std::numbers::pi / 180;
}

template <class Use>
void forEachEdge(const PlanRings& rings, Use use) {
    for (const PlanPoints& ring : rings)
        for (size_t i = 0; i < ring.size(); ++i)
            use(ring[i], ring[i + 1 < ring.size() ? i + 1 : 0]);
}

// The box around points of the plan; empty until some are included.
struct PlanBox {
    PlanBox() = default;
    explicit PlanBox(const PlanPoints& points) { include(points); }
    explicit PlanBox(const PlanRings& rings) {
        for (const PlanPoints& ring : rings)
            include(ring);
    }
    void include(const PlanPoints& points);
    // More than a common border.
    bool overlaps(const PlanBox& other) const {
        return lowest.x < other.highest.x && other.lowest.x < highest.x && lowest.y < other.highest.y &&
               other.lowest.y < highest.y;
    }

    PlanPoint lowest{INFINITY, INFINITY};
    PlanPoint highest{-INFINITY, -INFINITY};
};

// A ring with the box around it, which answers most questions about points by itself.
class BoundedPolygon {
public:
    BoundedPolygon() = default;
    explicit BoundedPolygon(PlanPoints ring);

    const PlanPoints& ring() const { return ring_; }
    PlanPoint lowest() const { return box_.lowest; } // the corners of the box
    PlanPoint highest() const { return box_.highest; }

    friend bool pointInBoundedPolygon(const BoundedPolygon& polygon, PlanPoint point);

private:
    PlanPoints ring_;
    // Around some edges in a row each. A fine outline has thousands, of which few lie near a point.
    std::vector<CanvasBox> runs_;
    PlanBox box_;
};

// By the even-odd rule.
bool pointInPlanPolygon(const PlanPoints& ring, PlanPoint point);
bool pointInBoundedPolygon(const BoundedPolygon& polygon, PlanPoint point);
// Counter-clockwise, from the lowest x and y; points on its edges are left out.
PlanPoints convexHull(PlanPoints points);
PlanPoint meanPoint(const PlanPoints& points); // (0, 0) for none
ScenePoint meanPoint(const ScenePoints& points);

// The part of a closed ring at or above the level, or at or below it. The level is a y, for faces in
// (distance, elevation) an elevation, unless an axis is given.
enum class KeepSide : uint8_t { Above, Below };
PlanPoints clipRingToLevel(const PlanPoints& ring, double level, KeepSide side,
                           double PlanPoint::*axis = &PlanPoint::y);

// Rounds the corners of a closed ring, each time cutting at most `cut` metres off both ends of an edge.
// Points on the border of the frame stay where they are.
PlanPoints smoothRing(PlanPoints ring, int iterations, double frameWidth, double frameHeight, double cut);

// A line and the distance from its beginning to each of its points.
struct MeasuredPolyline {
    explicit MeasuredPolyline(PlanPoints points);

    double length() const { return distances.empty() ? 0 : distances.back(); }

    PlanPoints points;
    std::vector<double> distances;
};
// The point at a distance from the beginning, at most the last one.
PlanPoint interpolateAlongPolyline(const MeasuredPolyline& line, double distance);
struct PolylinePosition {
    double along = 0;           // from the beginning of the line
    double distance = INFINITY; // of the point from the line; infinite for a line of fewer than two points
};
PolylinePosition nearestOnPolyline(const MeasuredPolyline& line, PlanPoint point);

// Rings on the canvas.
void appendRegularPolygonRing(std::vector<CanvasPath>& rings, double centerX, double centerY, double radius,
                              int count, double phase);
void appendSegmentBar(std::vector<CanvasPath>& rings, PlanPoint from, PlanPoint to, double width);

ScenePoint lerpPoint3(const ScenePoint& a, const ScenePoint& b, double t);

// The largest of 1, 2 and 5 times a power of ten that is not above x; 1 unless x is above 0.
double niceStep(double x);

// For the host: 10 parts round to tenths. Neither -0 nor infinite.
double roundedTo(double value, double parts);

// An even pseudo-random number in [0, 1) for a place of a lattice. Textures rely on it: a sketch looks the
// same every time it is drawn.
double latticeHash(uint32_t column, uint32_t row, uint32_t seed, uint32_t draw);
