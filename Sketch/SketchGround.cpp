/*
 * Tells the depth or elevation at a point of a scene, whether the ground hides a place, and where
 * an item is anchored. indexDepthAreas fills the tiles that depthAreaAt reads, so it has to run
 * first. Elevations build on each other: groundDepth chooses between seabed, area and bottom,
 * surfaceElevation adds the tops of objects, and markElevation starts from that for marks without
 * a depth. Depths count downwards and elevations upwards, so a sign changes wherever one becomes
 * the other.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>

// What lies where in a scene.

namespace {
// The frame is divided into tiles, each with the areas near it: a drawing asks for some ten thousand depths,
// and a sketch may hold thousands of areas.
constexpr size_t tilesPerSide = 32;

// Of a coordinate; the outer tiles go on beyond the frame.
size_t tileAt(double coordinate, double frameSize) {
    const double tile = coordinate / frameSize * tilesPerSide;
    // In a frame of 100 m, 50 gives tile 16 and 150 gives 48, held at 31. Negative numbers and NaN
    // fail the comparison and go to tile 0.
    return tile > 0 ? static_cast<size_t>(std::min(tile, tilesPerSide - 1.0)) : 0;
}
} // namespace

void SketchScene::indexDepthAreas() {
    areasByTile_.resize(tilesPerSide * tilesPerSide);
    for (size_t i = 0; i < content_.depthAreas.size(); ++i) {
        const BoundedPolygon& outline = content_.depthAreas[i].outline;
        // An area is listed in every tile that its box touches, so a lookup needs just one tile.
        // An empty outline has its lowest corner at infinity, thus in tile 31, past the last tile
        // 0, and is listed nowhere.
        const size_t lastColumn = tileAt(outline.highest().x, content_.width);
        const size_t lastRow = tileAt(outline.highest().y, content_.height);
        for (size_t row = tileAt(outline.lowest().y, content_.height); row <= lastRow; ++row)
            for (size_t column = tileAt(outline.lowest().x, content_.width); column <= lastColumn; ++column)
                areasByTile_[row * tilesPerSide + column].push_back(static_cast<uint32_t>(i));
    }
}

const SketchArea* SketchScene::depthAreaAt(PlanPoint point) const {
    const std::vector<uint32_t>& candidates =
        areasByTile_[tileAt(point.y, content_.height) * tilesPerSide + tileAt(point.x, content_.width)];
    // Indices were added in rising order, so going backwards lets the later of two overlapping
    // areas win.
    for (auto index = candidates.rbegin(); index != candidates.rend(); ++index)
        if (const SketchArea& area = content_.depthAreas[*index]; pointInBoundedPolygon(area.outline, point))
            return &area;
    return nullptr;
}

double SketchScene::groundDepth(PlanPoint point) const {
    // A seabed takes precedence over all areas; the bottom depth serves where neither is known.
    if (content_.hasSeabed())
        return content_.seabed.depthAt(point.x, point.y);
    const SketchArea* area = depthAreaAt(point);
    return area ? area->depth : content_.bottomDepth;
}

double SketchScene::surfaceElevation(PlanPoint point) const {
    double elevation = groundElevation(point);
    // The index finds tops by their boxes, here with a box of no size; the outline decides. Tops
    // only ever raise the elevation.
    topIndex_.forEachOverlapping({point.x, point.y, point.x, point.y}, [&](size_t i) {
        const ObjectTop& top = content_.objectTops[i];
        if (top.elevation > elevation && pointInBoundedPolygon(top.outline, point))
            elevation = top.elevation;
    });
    return elevation;
}

double SketchScene::markElevation(const SketchMark& mark) const {
    if (mark.hasDepth())
        return -mark.depth;
    constexpr std::string_view kindsAtSurface[] = {"mooring",    "shot_line", "buoy",  "entry",
                                                   "exit",       "pick_up",   "boat",  "flag",
                                                   "lighthouse", "parking",   "ladder"};
    // The kind counts for symbols alone.
    const bool isAtSurface = mark.type == SketchMarkType::Symbol &&
                             std::ranges::find(kindsAtSurface, mark.kind) != std::end(kindsAtSurface);
    const double ground = surfaceElevation(mark.point);
    return isAtSurface ? std::max(ground, 0.0) : ground; // on land above it
}

// Follows the line of sight from the place in steps, rising on the way, until it leaves the frame
// or passes the highest elevation. The place is pale if the ground rises far enough above that
// line.
double SketchScene::opacityAt(const ScenePoint& place) const {
    if (!options_.isIso())
        return 1;
    constexpr double pale = 0.55, roundingError = 0.5; // m
    constexpr int stepsInRock = 4; // to the mouth of a cave that was drawn behind its wall
    // The lower bound keeps the division below finite when the cosine is 0.
    const double upright = std::max(camera_.elevationCosine * camera_.exaggeration, 1e-6); // of 1 m
    // In a frame of 60 by 80 m the diagonal is 100 m and a step about 1.6 m, so the steps allowed
    // in rock span some 6 m.
    const double step = std::hypot(content_.width, content_.height) / 64;
    bool isInRock = true;
    for (int steps = 0;; ++steps) {
        const ScenePoint sight{place.x - steps * step * camera_.azimuthSine,
                               place.y - steps * step * camera_.azimuthCosine,
                               place.z + steps * step * camera_.elevationSine / upright};
        const bool isInFrame =
            sight.x >= 0 && sight.x <= content_.width && sight.y >= 0 && sight.y <= content_.height;
        if (!isInFrame || sight.z > content_.highestElevation)
            return 1;
        const double hiddenHeight = groundElevation({sight.x, sight.y}) - sight.z;
        // Once the line has come out of the ground this stays false, so ground met later hides the
        // place even within the first steps.
        isInRock = isInRock && hiddenHeight > roundingError;
        // Behind a step lower than a line of text it can't seem to stand elsewhere.
        if (hiddenHeight * upright * camera_.scale > options_.textSize && !(isInRock && steps <= stepsInRock))
            return pale;
    }
}

// The last level at or below the elevation. Of -20, -10 and 0, an elevation of -10 gives 1; -25
// lies below them all and gives 0, as does an empty list. The levels must be sorted upwards.
int32_t SketchScene::levelIndex(double elevation) const {
    const std::vector<double>& levels = content_.depthLevels;
    const auto above = std::upper_bound(levels.begin(), levels.end(), elevation + 1e-6);
    return static_cast<int32_t>(std::max<std::ptrdiff_t>(above - levels.begin() - 1, 0));
}

// Cuts a range of elevations at the levels within it. With levels -20, -10 and 0, the range -15 to
// 5 gives -15 to -10, -10 to 0 and 0 to 5, with indices 0, 1 and 2. A range that is empty or
// upside down gives none.
std::vector<LevelSlice> SketchScene::levelSlices(double lowest, double highest) const {
    const std::vector<double>& levels = content_.depthLevels;
    auto next = std::upper_bound(levels.begin(), levels.end(), lowest);
    std::vector<LevelSlice> slices;
    for (double lower = lowest; lower < highest;) {
        const double upper = next == levels.end() ? highest : std::min(*next++, highest);
        // Slivers are dropped, such as when an end differs from a level by rounding alone.
        if (upper - lower > 1e-6)
            slices.push_back({lower, upper, levelIndex(lower)});
        lower = upper;
    }
    return slices;
}

// The kinds are searched in a fixed order and the first match wins. Labels are passed over, even
// with the same id.
std::optional<ScenePoint> SketchScene::itemAnchor(std::string_view id) const {
    const auto at = [](PlanPoint point, double elevation) { return ScenePoint{point.x, point.y, elevation}; };
    for (const SketchMark& mark : content_.marks)
        if (mark.type != SketchMarkType::Label && mark.id == id)
            return at(mark.point, markElevation(mark));
    for (const SketchLine& line : content_.lines)
        if (line.id == id) {
            // By count: the second of three points, the third of four. The line needs at least one
            // point. The depth of the point itself comes before that of the line, and the ground
            // is the last resort.
            const SketchPoint& middle = line.points[line.points.size() / 2];
            return at(middle, !std::isnan(middle.depth) ? -middle.depth
                              : line.hasDepth()         ? -line.depth
                                                        : groundElevation(middle));
        }
    // Anchored at the top: a depth of 12 m and a height of 3 m give -9.
    for (const SketchObject& object : content_.objects)
        if (object.id == id)
            return at(object.point, object.height - object.depth);
    for (const SketchArea& area : content_.depthAreas)
        if (area.id == id)
            return at(meanPoint(area.outline.ring()), -area.depth);
    for (const SketchArea& area : content_.natureAreas)
        if (area.id == id) {
            const PlanPoint middle = meanPoint(area.outline.ring());
            return at(middle, groundElevation(middle));
        }
    if (const auto relief = content_.reliefPlaces.find(id); relief != content_.reliefPlaces.end())
        return at(relief->second, groundElevation(relief->second));
    return std::nullopt;
}
