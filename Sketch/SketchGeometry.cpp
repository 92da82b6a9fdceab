/*
 * Answers questions about points, rings and lines in the plan, and builds and reshapes rings for
 * the canvas. Rings are stored without repeating the first point, so loops over their edges wrap
 * around. BoundedPolygon sorts its edges into runs with a box each, and pointInBoundedPolygon uses
 * these to reach the result of pointInPlanPolygon with less work. MeasuredPolyline likewise adds
 * up distances once, for both searches along a line. The rest are functions without state, down to
 * the rounding and the hash that keep drawings steady.
 */
#include "Sketch/SketchGeometry.h"

#include <algorithm>
#include <numbers>

namespace {
constexpr size_t runLength = 64; // edges

// Edge i ends at corner i and begins here, so edge 0 is the one that closes the ring. The ring
// must not be empty.
const PlanPoint& cornerBefore(const PlanPoints& ring, size_t index) {
    return ring[index > 0 ? index - 1 : ring.size() - 1];
}

// Whether a line from the point to the right crosses an odd number of the edges that end at some corners.
bool crossesOddNumber(const PlanPoints& ring, size_t begin, size_t end, PlanPoint point) {
    bool isOdd = false;
    for (size_t i = begin; i < end; ++i) {
        const PlanPoint &corner = ring[i], &previous = cornerBefore(ring, i);
        // A corner level with the point counts as not above it, so a line through a corner is
        // counted once where the ring passes on and not at all, or twice, where it turns back. A
        // level edge fails this test, which also keeps the division below from dividing by zero.
        if ((corner.y > point.y) != (previous.y > point.y) &&
            point.x < (previous.x - corner.x) * (point.y - corner.y) / (previous.y - corner.y) + corner.x)
            isOdd = !isOdd;
    }
    return isOdd;
}
} // namespace

void PlanBox::include(const PlanPoints& points) {
    for (const PlanPoint& point : points) {
        lowest = {std::min(lowest.x, point.x), std::min(lowest.y, point.y)};
        highest = {std::max(highest.x, point.x), std::max(highest.y, point.y)};
    }
}

// The order of the members matters: ring_ takes the points first, then runs_ and box_ are made
// from it. The number of runs is rounded up: 130 corners give 193 / 64 = 3 runs, the last with 2
// edges.
BoundedPolygon::BoundedPolygon(PlanPoints ring)
    : ring_(std::move(ring)), runs_((ring_.size() + runLength - 1) / runLength), box_(ring_) {
    for (size_t i = 0; i < ring_.size(); ++i) {
        const PlanPoint &point = ring_[i], &previous = cornerBefore(ring_, i);
        // Both ends go in, so the box of a run also reaches back to the last corner of the run
        // before.
        runs_[i / runLength].include({std::min(point.x, previous.x), std::min(point.y, previous.y),
                                      std::max(point.x, previous.x), std::max(point.y, previous.y)});
    }
}

bool pointInPlanPolygon(const PlanPoints& ring, PlanPoint point) {
    return crossesOddNumber(ring, 0, ring.size(), point);
}

bool pointInBoundedPolygon(const BoundedPolygon& polygon, PlanPoint point) {
    const auto& [lowest, highest] = polygon.box_;
    // Negated so that a NaN ends here too. An empty polygon has an inverted infinite box and holds
    // no point.
    if (!(point.x >= lowest.x && point.x <= highest.x && point.y >= lowest.y && point.y <= highest.y))
        return false;
    bool isInside = false;
    for (size_t i = 0; i < polygon.runs_.size(); ++i) {
        const size_t begin = i * runLength, end = std::min(begin + runLength, polygon.ring_.size());
        const CanvasBox& box = polygon.runs_[i];
        // These boxes hold plan coordinates, so top is the smallest y. A run above, below or left
        // of the point can't meet a line to the right.
        if (point.y < box.top || point.y > box.bottom || point.x > box.right)
            continue;
        // What lies beside the point as a whole is crossed as often as a line between its ends.
        const bool isOdd = point.x < box.left ? (cornerBefore(polygon.ring_, begin).y > point.y) !=
                                                    (polygon.ring_[end - 1].y > point.y)
                                              : crossesOddNumber(polygon.ring_, begin, end, point);
        // Odd and odd make even: two runs crossed an odd number of times cancel out.
        isInside = isInside != isOdd;
    }
    return isInside;
}

// Sorts the points, then builds the lower side from left to right and the upper side back again,
// dropping corners that don't turn left.
PlanPoints convexHull(PlanPoints points) {
    std::sort(points.begin(), points.end(),
              [](PlanPoint a, PlanPoint b) { return a.x != b.x ? a.x < b.x : a.y < b.y; });
    // Works only on sorted points, where equal ones are neighbours.
    points.erase(std::unique(points.begin(), points.end()), points.end());
    if (points.size() < 3)
        return points;

    PlanPoints hull;
    const auto addChain = [&hull](auto begin, auto end) {
        // Keeps the second chain from removing points of the first.
        const size_t start = hull.size();
        for (auto point = begin; point != end; ++point) {
            while (hull.size() >= start + 2) {
                const PlanPoint a = hull[hull.size() - 2], b = hull.back();
                // Above 0 is a left turn. For (0, 0), (2, 0), (4, 0) it is 0, so the middle point
                // goes.
                if ((b.x - a.x) * (point->y - a.y) - (b.y - a.y) * (point->x - a.x) > 0)
                    break;
                hull.pop_back();
            }
            hull.push_back(*point);
        }
        hull.pop_back(); // begins the next chain
    };
    addChain(points.begin(), points.end());
    addChain(points.rbegin(), points.rend());
    return hull;
}

PlanPoints planPoints(const ScenePoints& points) {
    PlanPoints plan;
    for (const ScenePoint& point : points)
        plan.push_back({point.x, point.y});
    return plan;
}

// The mean of the corners, not the centre of the area: a side with many points pulls it over.
PlanPoint meanPoint(const PlanPoints& points) {
    PlanPoint sum{0, 0};
    for (const PlanPoint& point : points)
        sum = sum + point;
    const double count = std::max<double>(1, static_cast<double>(points.size()));
    return {sum.x / count, sum.y / count};
}

ScenePoint meanPoint(const ScenePoints& points) {
    ScenePoint sum{0, 0, 0};
    for (const ScenePoint& point : points)
        sum = {sum.x + point.x, sum.y + point.y, sum.z + point.z};
    const auto count = static_cast<double>(points.size());
    return {sum.x / count, sum.y / count, sum.z / count};
}

// Goes round the edges, keeps the corners on the wanted side and adds a point wherever an edge
// changes sides. Parts that the level separates stay in one ring, joined along the level.
PlanPoints clipRingToLevel(const PlanPoints& ring, double level, KeepSide side, double PlanPoint::*axis) {
    const auto isInside = [&](const PlanPoint& point) {
        return side == KeepSide::Above ? point.*axis >= level : point.*axis <= level;
    };
    PlanPoints result;
    for (size_t i = 0; i < ring.size(); ++i) {
        const PlanPoint &from = ring[i], &to = ring[(i + 1) % ring.size()];
        if (isInside(from))
            result.push_back(from);
        const double rise = to.*axis - from.*axis, part = level - from.*axis;
        // Ends on different sides can still be almost level with each other; dividing by so small
        // a rise is avoided.
        if (isInside(from) != isInside(to) && std::abs(rise) > 1e-12) {
            result.push_back(
                {from.x + (to.x - from.x) * part / rise, from.y + (to.y - from.y) * part / rise});
            // Exactly the level, whatever the rounding above did, so that the parts above and
            // below meet.
            result.back().*axis = level;
        }
    }
    return result;
}

// Each pass replaces an edge by two points, one near either end, which cuts off the corner between
// two edges. A ring can double its points with every pass.
PlanPoints smoothRing(PlanPoints ring, int iterations, double frameWidth, double frameHeight, double cut) {
    const auto isFree = [&](const PlanPoint& point) {
        return point.x >= 1e-6 && point.y >= 1e-6 && point.x <= frameWidth - 1e-6 &&
               point.y <= frameHeight - 1e-6;
    };
    for (; iterations > 0 && ring.size() >= 3; --iterations) {
        PlanPoints smoothed;
        smoothed.reserve(2 * ring.size());
        // Two edges that meet at a fixed point both add it; the second one is dropped. The last
        // point isn't compared with the first.
        const auto append = [&smoothed](PlanPoint point) {
            if (smoothed.empty() || std::abs(smoothed.back().x - point.x) >= 1e-9 ||
                std::abs(smoothed.back().y - point.y) >= 1e-9)
                smoothed.push_back(point);
        };
        for (size_t i = 0; i < ring.size(); ++i) {
            const PlanPoint &p = ring[i], &q = ring[(i + 1) % ring.size()];
            const double dx = q.x - p.x, dy = q.y - p.y, length = std::hypot(dx, dy);
            // At most a quarter of the edge, so the two cuts never meet. With a cut of 1 an edge
            // of 10 gives 0.1, an edge of 2 gives 0.25 instead of 0.5.
            const double t = length > 1e-12 ? std::min(cut / length, 0.25) : 0.25;
            append(isFree(p) ? PlanPoint{p.x + dx * t, p.y + dy * t} : p);
            append(isFree(q) ? PlanPoint{q.x - dx * t, q.y - dy * t} : q);
        }
        ring = std::move(smoothed);
    }
    return ring;
}

// distances gets one entry for each point, beginning with 0; the functions below use the same
// index for both.
MeasuredPolyline::MeasuredPolyline(PlanPoints linePoints) : points(std::move(linePoints)) {
    double distance = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        if (i > 0)
            distance += std::hypot(points[i].x - points[i - 1].x, points[i].y - points[i - 1].y);
        distances.push_back(distance);
    }
}

PlanPoint interpolateAlongPolyline(const MeasuredPolyline& line, double distance) {
    const PlanPoints& points = line.points;
    if (points.size() < 2)
        return points.empty() ? PlanPoint{0, 0} : points.front();
    // Leaving out the first and last entry keeps i between 1 and the last index, so distances
    // beyond the ends fall to the outer edges. With distances 0, 10, 10, 20 a distance of 13 gives
    // i = 3 and t = 0.3.
    const auto found = std::lower_bound(line.distances.begin() + 1, line.distances.end() - 1, distance);
    const size_t i = static_cast<size_t>(found - line.distances.begin());
    const double start = line.distances[i - 1], length = line.distances[i] - start;
    const double t = length > 0 ? std::clamp((distance - start) / length, 0.0, 1.0) : 0;
    return {points[i - 1].x + (points[i].x - points[i - 1].x) * t,
            points[i - 1].y + (points[i].y - points[i - 1].y) * t};
}

PolylinePosition nearestOnPolyline(const MeasuredPolyline& line, PlanPoint point) {
    PolylinePosition nearest;
    for (size_t i = 1; i < line.points.size(); ++i) {
        const PlanPoint &from = line.points[i - 1], &to = line.points[i];
        // How far the point lies outside the box of the edge, negative within it. The edge can't
        // be nearer than that, so many edges need no projection.
        const double aside = std::max({std::min(from.x, to.x) - point.x, point.x - std::max(from.x, to.x),
                                       std::min(from.y, to.y) - point.y, point.y - std::max(from.y, to.y)});
        if (aside > nearest.distance)
            continue;
        const double dx = to.x - from.x, dy = to.y - from.y, squaredLength = dx * dx + dy * dy;
        const double projection = (point.x - from.x) * dx + (point.y - from.y) * dy;
        const double t = squaredLength > 0 ? std::clamp(projection / squaredLength, 0.0, 1.0) : 0;
        const double distance = std::hypot(from.x + t * dx - point.x, from.y + t * dy - point.y);
        // Of edges equally near the first one stays.
        if (distance < nearest.distance)
            nearest = {line.distances[i - 1] + t * (line.distances[i] - line.distances[i - 1]), distance};
    }
    return nearest;
}

void appendRegularPolygonRing(std::vector<CanvasPath>& rings, double centerX, double centerY, double radius,
                              int count, double phase) {
    CanvasPath& ring = rings.emplace_back();
    for (int i = 0; i < count; ++i) {
        const double angle = i * 2 * std::numbers::pi / count + phase;
        ring.push_back(centerX + radius * std::cos(angle));
        ring.push_back(centerY + radius * std::sin(angle));
    }
}

void appendSegmentBar(std::vector<CanvasPath>& rings, PlanPoint from, PlanPoint to, double width) {
    const double dx = to.x - from.x, dy = to.y - from.y;
    // Half the width for each unit of length. From (0, 0) to (10, 0) with width 4 it is 0.2, which
    // puts the corners 2 to either side. The lower bound avoids a division by zero when both ends
    // are the same.
    const double scale = width / 2 / std::max(std::hypot(dx, dy), 1e-6);
    const double mx = -dy * scale, my = dx * scale;
    rings.push_back(
        {from.x + mx, from.y + my, to.x + mx, to.y + my, to.x - mx, to.y - my, from.x - mx, from.y - my});
}

ScenePoint lerpPoint3(const ScenePoint& a, const ScenePoint& b, double t) {
    return {a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t, a.z + (b.z - a.z) * t};
}

double niceStep(double x) {
    // Written this way so that NaN gives 1 as well.
    if (!(x > 0))
        return 1;
    const double power = std::pow(10, std::floor(std::log10(x)));
    // From 1 up to 10: 0.07 has power 0.01 and ratio 7, which gives 0.05.
    const double ratio = x / power;
    return power * (ratio >= 5 ? 5 : ratio >= 2 ? 2 : 1);
}

double roundedTo(double value, double parts) {
    const double rounded = std::round(value * parts) / parts;
    // -0 equals 0 and so becomes a plain 0: -0.04 in tenths rounds to -0. NaN and infinity give 0
    // too.
    return std::isfinite(rounded) && rounded != 0 ? rounded : 0;
}

double latticeHash(uint32_t column, uint32_t row, uint32_t seed, uint32_t draw) {
    // Unsigned numbers wrap around by definition, so the result is the same on every platform.
    // Another constant or shift would move all textures.
    uint32_t hash = column * 73856093U ^ row * 19349663U ^ seed ^ draw * 83492791U;
    hash = (hash ^ hash >> 16) * 0x7FEB352DU;
    hash = (hash ^ hash >> 15) * 0x846CA68BU;
    hash ^= hash >> 16;
    // The low 24 bits divided by 2 to the 24th, so always below 1.
    return (hash & 0xFFFFFF) / 16777216.0;
}
