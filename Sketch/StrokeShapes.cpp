/*
 * Guesses which simple shape a hand-drawn stroke stands for and ranks the guesses by how badly
 * they fit. strokeSuggestions cleans the numbers into points first, so that the fits see neither
 * infinite values nor a doubled start. An open stroke is then compared with a line, a closed one
 * with a circle and a rectangle, and a smoothed copy is added when there are enough points. The
 * fits are scaled so that one limit, worstFit, suits all measured shapes and they can be sorted
 * together. snapShapeSuggestions packs the same result for the host.
 */
#include "Sketch/StrokeShapes.h"

#include "Core/Utility/BaseDictionary.h"

#include <algorithm>
#include <numbers>

namespace {
constexpr double smallestStroke = 1;
constexpr double worstFit = 0.18; // of what is suggested, but for smoothed strokes
constexpr double smoothFit = 0.5;
constexpr double worstLineRatio = 0.08; // of the mean distance from a line to its length

// The root of the mean square of the distances from the line.
double meanDistance(const PlanPoints& points, const MeasuredPolyline& line) {
    double sum = 0;
    for (const PlanPoint point : points) {
        const double distance = nearestOnPolyline(line, point).distance;
        sum += distance * distance;
    }
    // Needs at least one point, or it divides by zero.
    return std::sqrt(sum / static_cast<double>(points.size()));
}

double extentOf(const PlanPoints& points) {
    const BoundedPolygon polygon(points);
    return std::max(polygon.highest().x - polygon.lowest().x, polygon.highest().y - polygon.lowest().y);
}

std::optional<ShapeSuggestion> fitLine(const PlanPoints& stroke) {
    // Joins the two ends of the stroke instead of averaging all points, so a suggested line starts
    // and ends where the stroke did.
    const MeasuredPolyline line({stroke.front(), stroke.back()});
    // A stroke that comes back to its start has almost no length to divide by, however far it went
    // in between.
    if (line.length() < 1)
        return {};
    const double ratio = meanDistance(stroke, line) / line.length();
    if (ratio >= worstLineRatio)
        return {};
    // Maps the allowed ratios onto the range up to worstFit: 0.04 becomes 0.09, and 0.08 would be
    // 0.18. A line therefore needs no second check by the caller.
    return ShapeSuggestion{"line", ratio / worstLineRatio * worstFit, line.points};
}
} // namespace

std::vector<ShapeSuggestion> strokeSuggestions(const std::vector<double>& numbers, bool isClosed) {
    const PlanPoints stroke = strokePointsFromNumbers(numbers);
    if (stroke.size() < 3 || extentOf(stroke) < smallestStroke)
        return {};
    std::vector<ShapeSuggestion> suggestions;
    if (isClosed) {
        for (const auto& shape : {fitCircle(stroke), fitRectangle(stroke)})
            if (shape && shape->fit < worstFit)
                suggestions.push_back(*shape);
    } else if (const auto line = fitLine(stroke)) {
        suggestions.push_back(*line);
    }
    // The smoothed copy has a constant fit above worstFit, so it comes after every shape that was
    // recognized.
    if (stroke.size() >= (isClosed ? 5 : 4))
        suggestions.push_back({"smooth", smoothFit, chaikinSmooth(stroke, isClosed)});
    // Stable, so that a circle stays ahead of a rectangle with the same fit.
    std::stable_sort(suggestions.begin(), suggestions.end(),
                     [](const ShapeSuggestion& a, const ShapeSuggestion& b) { return a.fit < b.fit; });
    return suggestions;
}

NN<BaseArray> snapShapeSuggestions(const std::vector<double>& numbers, bool isClosed) {
    auto answer = makeObject<BaseArray>();
    for (const auto& [kind, fit, points] : strokeSuggestions(numbers, isClosed)) {
        auto pairs = makeObject<BaseArray>();
        for (const PlanPoint point : points)
            pairs->addObject(BaseArray::arrayWithObjects({roundedTo(point.x, 10), roundedTo(point.y, 10)}));
        answer->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"kind", BaseString::stringWithBytes(kind)}, {"fit", roundedTo(fit, 100)}, {"points", pairs}}));
    }
    return answer;
}

PlanPoints strokePointsFromNumbers(const std::vector<double>& numbers) {
    PlanPoints points;
    // A single number at the end has no partner and is ignored.
    for (size_t i = 0; i + 1 < numbers.size(); i += 2)
        if (std::isfinite(numbers[i]) && std::isfinite(numbers[i + 1]))
            points.push_back({numbers[i], numbers[i + 1]});
    // Compares the last finite point, after the others are gone. A doubled start would count twice
    // in the means and add a side without a direction. Open strokes lose it too.
    if (points.size() >= 2 && std::abs(points.back().x - points.front().x) <= 1e-9 &&
        std::abs(points.back().y - points.front().y) <= 1e-9)
        points.pop_back();
    return points;
}

AreaCentroid polygonAreaCentroid(const PlanPoints& ring) {
    double area = 0;
    PlanPoint moment{0, 0};
    for (size_t i = 0; i < ring.size(); ++i) {
        const PlanPoint &previous = ring[(i + ring.size() - 1) % ring.size()], &point = ring[i];
        // Twice the signed area of the triangle from the origin to this side. For a square from
        // (0, 0) to (2, 2), run counter-clockwise, these are 0, 0, 4 and 4: the area is 4, and the
        // x moment 24 / (6 * 4) gives the center 1. In a clockwise ring both signs flip and the
        // center stays the same.
        const double cross = previous.x * point.y - point.x * previous.y;
        area += cross / 2;
        moment = {moment.x + (point.x + previous.x) * cross, moment.y + (point.y + previous.y) * cross};
    }
    // Points on one line enclose nothing, and dividing by their area would throw the center far
    // away.
    if (std::abs(area) <= 1e-9)
        return {area, meanPoint(ring)};
    return {area, {moment.x / (6 * area), moment.y / (6 * area)}};
}

std::optional<ShapeSuggestion> fitCircle(const PlanPoints& stroke) {
    // The center of the area doesn't move when points crowd at one spot of the outline, as the
    // mean of the points would.
    const auto [area, center] = polygonAreaCentroid(stroke);
    const double count = static_cast<double>(stroke.size());
    double radius = 0, variance = 0;
    for (const PlanPoint point : stroke)
        radius += std::hypot(point.x - center.x, point.y - center.y) / count;
    if (radius < 0.5)
        return {};
    for (const PlanPoint point : stroke) {
        const double difference = std::hypot(point.x - center.x, point.y - center.y) - radius;
        variance += difference * difference / count;
    }
    const double circleArea = std::numbers::pi * radius * radius;
    std::vector<CanvasPath> rings;
    appendRegularPolygonRing(rings, center.x, center.y, radius, 32, 0);
    // The worse of two errors counts: how much the radius varies, and half of how far the enclosed
    // area is from that of the circle. The second one catches points at a constant distance that
    // don't go around once.
    return ShapeSuggestion{
        "circle", std::max(std::sqrt(variance) / radius, 0.5 * std::abs(std::abs(area) / circleArea - 1)),
        strokePointsFromNumbers(rings.front())};
}

// The smallest rectangle around the stroke lies along one of its edges, as far as this looks.
std::optional<ShapeSuggestion> fitRectangle(const PlanPoints& stroke) {
    const PlanPoints hull = convexHull(stroke); // its points alone decide how far the stroke reaches
    double smallestArea = INFINITY, width = 0, height = 0;
    PlanPoints corners;
    for (size_t i = 0; i < stroke.size(); ++i) {
        const PlanPoint &previous = stroke[(i + stroke.size() - 1) % stroke.size()], &point = stroke[i];
        // Turning the hull back by the angle of this side lays the side along the x axis, where
        // the lowest and highest coordinates give the rectangle. The side from the last point to
        // the first one is tried as well.
        const double angle = std::atan2(point.y - previous.y, point.x - previous.x);
        const double cosine = std::cos(angle), sine = std::sin(angle);
        PlanPoints turned;
        for (const PlanPoint corner : hull)
            turned.push_back({corner.x * cosine + corner.y * sine, corner.y * cosine - corner.x * sine});
        const BoundedPolygon box(std::move(turned));
        const PlanPoint low = box.lowest(), high = box.highest();
        const double area = (high.x - low.x) * (high.y - low.y);
        if (!(area < smallestArea))
            continue;
        smallestArea = area;
        width = high.x - low.x;
        height = high.y - low.y;
        corners.clear();
        // Turns the corners back into the stroke's own direction. They run counter-clockwise from
        // the lowest one.
        for (const PlanPoint corner : {low, PlanPoint{high.x, low.y}, high, PlanPoint{low.x, high.y}})
            corners.push_back({corner.x * cosine - corner.y * sine, corner.x * sine + corner.y * cosine});
    }
    // Written so that NaN fails too. Past this point corners holds its four points.
    if (!(smallestArea >= 0.25 && smallestArea < INFINITY))
        return {};
    const MeasuredPolyline sides({corners[3], corners[0], corners[1], corners[2], corners[3]});
    // Measured against half the shorter side, so that a narrow rectangle forgives less: 0.1 off is
    // 0.1 for a height of 2, but 0.02 for one of 10.
    const double distance = meanDistance(stroke, sides) / std::max(std::min(width, height) / 2, 0.5);
    // The part of the rectangle that the stroke leaves empty. A circle fills about 0.79 of its
    // square, which gives 0.6 * 0.21, or about 0.13.
    const double missingArea = 1 - std::abs(polygonAreaCentroid(stroke).area) / smallestArea;
    return ShapeSuggestion{"rectangle", std::max(distance, 0.6 * missingArea), corners};
}

PlanPoints chaikinSmooth(PlanPoints points, bool isClosed) {
    for (int pass = 0; pass < 2; ++pass) {
        PlanPoints smoothed;
        if (!isClosed)
            smoothed.push_back(points.front());
        // An open stroke has no side from its last point to its first, and its ends are kept as
        // they are. Either way each pass doubles the number of points, so 4 become 16. Open
        // strokes need at least one point.
        for (size_t i = 0; i + (isClosed ? 0 : 1) < points.size(); ++i) {
            const PlanPoint &p = points[i], &q = points[(i + 1) % points.size()];
            // A side from 0 to 4 leaves the points 1 and 3.
            smoothed.push_back({p.x + 0.25 * (q.x - p.x), p.y + 0.25 * (q.y - p.y)});
            smoothed.push_back({p.x + 0.75 * (q.x - p.x), p.y + 0.75 * (q.y - p.y)});
        }
        if (!isClosed)
            smoothed.push_back(points.back());
        points = std::move(smoothed);
    }
    return points;
}
