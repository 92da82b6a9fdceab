/*
 * Draws the solid objects of a scene from their faces and gives each a place in the drawing order.
 * An ObjectPainter works out hull, visible faces, slices and shadow when it is built, hands out a
 * SolidPlace with one draw key per slice, and later paints with the keys it gets back. In space
 * renderObjects first adjusts those keys, from the farthest object to the nearest, so that nearer
 * ones cover farther ones. The places stay in objects_, where depthBeforeSolids uses them to put
 * lines before the solids.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <deque>

namespace {
double dotProduct(const ScenePoint& a, const ScenePoint& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

// A face that looks towards the viewer, with its shaded colour. It points into the scene's
// content, which must outlive it; a larger viewDepth is farther away.
struct VisibleFace {
    const ObjectFace* face;
    SketchColor color;
    double viewDepth;
};

// What of a face lies in a slice. Cuts through it have exactly the slice's elevations.
ScenePoints partOfFace(const ScenePoints& face, const LevelSlice& slice) {
    ScenePoints part = face;
    // Clips twice, first to what is above the lower level, then to what is below the upper one.
    // The factor -1 turns the second test round, so the same code serves both.
    for (const auto& [level, upwards] : {std::pair(slice.lower, 1), std::pair(slice.upper, -1)}) {
        // The second pass starts from the result of the first. If nothing was left, the loop does
        // not run and the part stays empty.
        const ScenePoints whole = std::exchange(part, {});
        for (size_t i = 0; i < whole.size(); ++i) {
            const ScenePoint &from = whole[i], &to = whole[(i + 1) % whole.size()];
            const double fromHeight = (from.z - level) * upwards, toHeight = (to.z - level) * upwards;
            if (fromHeight >= 0)
                part.push_back(from);
            // Cut just where an edge changes sides, so the two heights differ and the division
            // below cannot be by zero. From z = 0 to z = 10 with a lower level of 4 the heights
            // are -4 and 6, and the cut is at -4 / -10 = 0.4 of the way.
            if ((fromHeight >= 0) != (toHeight >= 0)) {
                part.push_back(lerpPoint3(from, to, fromHeight / (fromHeight - toHeight)));
                // Interpolation may miss the level by a rounding error; set exactly, neighbouring
                // slices meet without a gap.
                part.back().z = level;
            }
        }
    }
    return part;
}

class ObjectPainter {
public:
    // The number indexes both objects and objectFaces, which run in parallel. The painter keeps
    // references to them and to the scene.
    ObjectPainter(SketchScene& scene, size_t number)
        : scene_(scene), object_(scene.content().objects[number]),
          faces_(scene.content().objectFaces[number]) {
        PlanPoints plan;
        for (const ObjectFace& face : faces_)
            for (const ScenePoint& point : face.points) {
                points_.push_back(point);
                plan.push_back({point.x, point.y});
                lowest_ = std::min(lowest_, point.z);
                highest_ = std::max(highest_, point.z);
            }
        // Without faces the extremes stay infinite and nothing is visible, so renderObjects drops
        // the painter before it asks for a place.
        if (points_.empty())
            return;
        footprint_ = convexHull(std::move(plan));
        visible_ = visibleFaces();
        if (scene.options().isIso())
            slices_ = cutAtBands();
        else
            slices_ = {{lowest_, highest_, scene.sublayerAboveBands()}};
        // Comes after the footprint, from which the shadow is made.
        if (scene.options().isIso() && scene.options().theme == SketchTheme::Illustrated)
            shadow_ = shadowOnGround();
    }

    bool isVisible() const { return !visible_.empty(); }

    SolidPlace place() const {
        SolidPlace place;
        place.footprint = footprint_;
        for (const ScenePoint& point : points_) {
            const ScreenPoint projected = scene_.projectPoint(point);
            place.box.include(projected.x, projected.y);
        }
        place.foot = lowest_;
        place.middle = (lowest_ + highest_) / 2;
        // One key for each slice, in the same order, as paint pairs them by index. Outside the
        // space view the depth is that of the object's top: 30 m deep and 4 m high gives 26, so of
        // two objects the one reaching higher counts as nearer.
        for (const LevelSlice& slice : slices_)
            place.keys.push_back(
                {.layer = SketchLayer::site,
                 .sublayer = slice.sublayer,
                 .order = 1,
                 .depth = scene_.options().isIso() ? depthAt(slice.lower) : object_.depth - object_.height});
        return place;
    }

    void paint(const std::vector<DrawKey>& keys) const {
        for (size_t i = 0; i < slices_.size(); ++i)
            paint(slices_[i], keys[i]);
        // After all slices, and with the uncut faces, so that no later part covers a highlight.
        for (const VisibleFace& item : visible_)
            scene_.highlightFace(object_.id, item.face->points);
    }

private:
    // One key for all shapes keeps them in the order in which they are added.
    void paint(const LevelSlice& slice, const DrawKey& key) const {
        // Goes with the lowest slice and before its faces, which therefore cover it. In views
        // without a shadow the list is empty.
        if (shadow_.size() > 2 && slice.lower == lowest_) {
            SketchPrimitive shape =
                makePolygonPrimitive({scene_.projectPoints(shadow_)}, SketchColors::shadow);
            shape.opacity = 0.22;
            scene_.addPrimitive(std::move(shape), key);
        }
        for (const VisibleFace& item : visible_) {
            const bool isWhole = std::ranges::all_of(item.face->points, [&](const ScenePoint& point) {
                return slice.lower <= point.z && point.z <= slice.upper;
            });
            const ScenePoints part = isWhole ? item.face->points : partOfFace(item.face->points, slice);
            // The face lies outside this slice or touches it in a point or an edge.
            if (part.size() < 3)
                continue;
            // A line around the parts of a face would show where it was cut.
            const SketchColor stroke = isWhole ? scaleColor(item.color, 0.7) : item.color;
            SketchPrimitive& shape = scene_.addFace(part, item.color, stroke, 0.6, key);
            shape.item = object_.id;
            shape.isPart = true;
        }
    }

    // In space it is drawn in a part for each depth band that it reaches through, or the terrace behind it
    // would cover its top.
    std::vector<LevelSlice> cutAtBands() const {
        std::vector<LevelSlice> slices;
        // Neighbouring slices in the same sublayer are joined, so an object has one key per band:
        // -32 to -30 and -30 to -20, both in sublayer 0, become -32 to -20.
        for (const LevelSlice& slice : scene_.levelSlices(lowest_, highest_))
            if (!slices.empty() && slices.back().sublayer == slice.sublayer) // from below all bands
                slices.back().upper = slice.upper;
            else
                slices.push_back(slice);
        if (slices.empty()) // it is flat
            slices.push_back({lowest_, highest_, scene_.levelIndex(lowest_)});
        return slices;
    }

    // Those that look towards the viewer, the farthest first.
    std::vector<VisibleFace> visibleFaces() const {
        const SketchCamera& camera = scene_.camera();
        // A unit vector. With azimuth 0 and an elevation of 30 degrees it is (0, -0.87, 0.5): the
        // viewer is in the south and above.
        const ScenePoint toViewer{-camera.azimuthSine * camera.elevationCosine,
                                  -camera.azimuthCosine * camera.elevationCosine, camera.elevationSine};
        std::vector<VisibleFace> visible;
        for (const ObjectFace& face : faces_) {
            const std::optional<ScenePoint> normal = outwardNormal(face);
            // Faces seen edge-on are left out too. Light of 0 leaves 0.55 of the colour and light
            // of 1 gives 1.05, so faces in the dark keep their hue.
            if (normal && dotProduct(*normal, toViewer) > 1e-9)
                visible.push_back({&face, scaleColor(face.color, lightOnFace(*normal) * 0.5 + 0.55),
                                   scene_.viewDepth(meanPoint(face.points))});
        }
        // Faces share one key, so this order alone decides which covers which. Those equally far
        // keep the order of the content.
        std::stable_sort(visible.begin(), visible.end(), [](const VisibleFace& a, const VisibleFace& b) {
            return a.viewDepth > b.viewDepth;
        });
        return visible;
    }

    // Of the face as it is seen, with heights exaggerated; none for a face without an area.
    std::optional<ScenePoint> outwardNormal(const ObjectFace& face) const {
        const double exaggeration = scene_.camera().exaggeration;
        ScenePoint normal = faceNormal(face.points);
        const ScenePoint middle = meanPoint(face.points), &block = face.blockMiddle;
        // The order of a face's points may give a normal either way. One that points back to the
        // middle of its block is inward and gets a negative length below, which flips it.
        const bool isInward =
            dotProduct({middle.x - block.x, middle.y - block.y, middle.z - block.z}, normal) < 0;
        // Stretching heights tilts a normal towards the horizontal, so x and y are scaled, not z.
        // At an exaggeration of 2 the normal (1, 0, 1) of a slope becomes (2, 0, 1).
        normal = {exaggeration * normal.x, exaggeration * normal.y, normal.z};
        const double length = (isInward ? -1 : 1) * std::sqrt(dotProduct(normal, normal));
        // Written as a negation so that a length that is not a number is rejected as well.
        if (!(std::abs(length) >= 1e-12))
            return std::nullopt;
        return ScenePoint{normal.x / length, normal.y / length, normal.z / length};
    }

    // At the nearer end, or the terrace behind it would cover that end, and so would a relief the shadow.
    double depthAt(double elevation) const {
        double depth = INFINITY;
        for (const PlanPoint& point : footprint_)
            depth = std::min(depth, scene_.viewDepth({point.x, point.y, elevation}));
        // The shadow can reach nearer to the viewer than the object does, so its points count too
        // where there is a relief to cover it.
        if (scene_.content().hasSeabed())
            for (const ScenePoint& point : shadow_)
                depth = std::min(depth, scene_.viewDepth(point));
        return depth;
    }

    // Away from the light.
    ScenePoints shadowOnGround() const {
        // An object 4 m high throws its shadow 1.4 m towards positive x and negative y. Each
        // corner takes the height of the ground at its own new position.
        const double offset = 0.35 * object_.height;
        ScenePoints shadow;
        for (const PlanPoint& corner : footprint_) {
            const PlanPoint point{corner.x + offset, corner.y - offset};
            shadow.push_back({point.x, point.y, scene_.groundElevation(point)});
        }
        return shadow;
    }

    SketchScene& scene_;
    const SketchObject& object_;
    const std::vector<ObjectFace>& faces_;
    ScenePoints points_; // of all faces
    PlanPoints footprint_;
    // Start values that the first point replaces.
    double lowest_ = INFINITY;
    double highest_ = -INFINITY;
    std::vector<LevelSlice> slices_; // in space; the lowest first
    std::vector<VisibleFace> visible_;
    ScenePoints shadow_;
};

} // namespace

void SketchScene::renderObjects() {
    // Adding to the end of a deque does not move the painters already in it.
    std::deque<ObjectPainter> painters;
    size_t partCount = 0;
    for (size_t number = 0; number < content_.objects.size(); ++number) {
        // Invisible objects get neither painter nor place, so painters[i] and places[i] belong
        // together, while i may differ from the object's number.
        if (!painters.emplace_back(*this, number).isVisible()) {
            painters.pop_back();
            continue;
        }
        objects_.places.push_back(painters.back().place());
        const CanvasBox& box = objects_.places.back().box;
        if (isSmallAsSymbol(box, options_))
            reserveBox(box); // a name would cover all of it
        // The running total of slices is checked before anything is painted.
        checkShapeCount(partCount += objects_.places.back().keys.size());
    }
    // Needs every place, and must come before the ordering and the depth queries.
    objects_.buildIndex();
    if (!options_.isIso()) {
        for (size_t i = 0; i < painters.size(); ++i)
            painters[i].paint(objects_.places[i].keys);
        return;
    }

    // Indexed by sublayer, so in space a key's sublayer has to be below the number of depth
    // levels. Infinity leaves the first object of a band free.
    std::vector<double> lastDepths(content_.depthLevels.size(), INFINITY); // in each depth band
    for (const uint32_t i : objects_.orderFromBehind(camera_)) {
        SolidPlace& place = objects_.places[i];
        for (DrawKey& key : place.keys) {
            double& last = lastDepths[static_cast<size_t>(key.sublayer)];
            // Depths in a band must keep falling, or a nearer object could be drawn first. If the
            // last depth was 40 and depthBefore gives 42, the key gets 40 - objectLead; if it
            // gives 35, it keeps 35. The key is changed in place, so later queries see the final
            // depth.
            last = key.depth = std::min(uprightFaces_.depthBefore(place, key, camera_), last - objectLead);
        }
        painters[i].paint(place.keys);
    }
}

// Treats the line as a solid with two corners. Upright faces and objects each give a depth, and
// the smaller, nearer one puts the line before both. It relies on the places and keys that
// renderObjects leaves.
double SketchScene::depthBeforeSolids(const ScenePoint& from, const ScenePoint& to,
                                      const DrawKey& key) const {
    SolidPlace line;
    line.footprint = {{from.x, from.y}, {to.x, to.y}};
    // On a map, who leaves a wreck's deck stays before it.
    line.foot = options_.isPlan() ? std::max(from.z, to.z) : std::min(from.z, to.z);
    for (const ScenePoint& end : {from, to}) {
        const ScreenPoint projected = projectPoint(end);
        line.box.include(projected.x, projected.y);
    }
    return std::min(uprightFaces_.depthBefore(line, key, camera_), objects_.depthBefore(line, key, camera_));
}
