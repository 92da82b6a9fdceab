#include "Sketch/ObjectFaces.h"
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <deque>
#include <set>
#include <tuple>

namespace {
ScenePoint meanOf(const ScenePoints& points) {
    ScenePoint sum{0, 0, 0};
    for (const ScenePoint& point : points)
        sum = {sum.x + point.x, sum.y + point.y, sum.z + point.z};
    const auto count = static_cast<double>(points.size());
    return {sum.x / count, sum.y / count, sum.z / count};
}

double dotProduct(const ScenePoint& a, const ScenePoint& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

struct VisibleFace {
    const ObjectFace* face;
    SketchColor color;
    double viewDepth;
};

// Whether a side of one footprint parts it from another, and on whose side the viewer stands: 1 when the
// other one lies behind, -1 when it lies before it, 0 when no side does.
int placeBeside(const PlanPoints& footprint, const PlanPoints& other, const SketchCamera& camera) {
    for (size_t i = 0; i < footprint.size(); ++i) {
        const PlanPoint &p = footprint[i], &q = footprint[(i + 1) % footprint.size()];
        const PlanPoint outwards{q.y - p.y, p.x - q.x};
        const double away = outwards.x * camera.azimuthSine + outwards.y * camera.azimuthCosine;
        if (std::abs(away) > 1e-9 && std::ranges::all_of(other, [&](PlanPoint point) {
                return outwards.x * (point.x - p.x) + outwards.y * (point.y - p.y) >= 0;
            }))
            return away > 0 ? 1 : -1;
    }
    return 0;
}

// Of two things whose boxes overlap, which can hide a part of the other one.
struct Hiding {
    bool byFirst = false;
    bool bySecond = false;
};
Hiding hidingBetween(const SolidPlace& first, const SolidPlace& second, const SketchCamera& camera) {
    const int placeOfSecond = placeBeside(first.footprint, second.footprint, camera);
    const int placeOfFirst = placeBeside(second.footprint, first.footprint, camera);
    if (placeOfSecond == 0 && placeOfFirst == 0)
        return {first.foot > second.middle, second.foot > first.middle};
    return {placeOfSecond != 0 ? placeOfSecond > 0 : placeOfFirst < 0,
            placeOfFirst != 0 ? placeOfFirst > 0 : placeOfSecond < 0};
}

CanvasBox boxOf(const ScreenPoint& point) {
    return {point.x, point.y, point.x, point.y};
}

// Between two objects of which one is drawn after the other there is room for a line.
constexpr double lineLead = 1e-6;
constexpr double objectLead = 2 * lineLead;

// What of a face lies in a slice. Cuts through it have exactly the slice's elevations.
ScenePoints partOfFace(const ScenePoints& face, const LevelSlice& slice) {
    ScenePoints part = face;
    for (const auto& [level, upwards] : {std::pair(slice.lower, 1), std::pair(slice.upper, -1)}) {
        const ScenePoints whole = std::exchange(part, {});
        for (size_t i = 0; i < whole.size(); ++i) {
            const ScenePoint &from = whole[i], &to = whole[(i + 1) % whole.size()];
            const double fromHeight = (from.z - level) * upwards, toHeight = (to.z - level) * upwards;
            if (fromHeight >= 0)
                part.push_back(from);
            if ((fromHeight >= 0) != (toHeight >= 0)) {
                part.push_back(lerpPoint3(from, to, fromHeight / (fromHeight - toHeight)));
                part.back().z = level;
            }
        }
    }
    return part;
}

class ObjectPainter {
public:
    ObjectPainter(SketchScene& scene, const SketchObject& object)
        : scene_(scene), object_(object), faces_(buildObjectFaces(object, scene.options().theme)) {
        PlanPoints plan;
        for (const ObjectFace& face : faces_)
            for (const ScenePoint& point : face.points) {
                points_.push_back(point);
                plan.push_back({point.x, point.y});
                lowest_ = std::min(lowest_, point.z);
                highest_ = std::max(highest_, point.z);
            }
        if (points_.empty())
            return;
        footprint_ = convexHull(std::move(plan));
        visible_ = visibleFaces();
        if (scene.options().isIso())
            slices_ = cutAtBands();
        if (scene.options().isIso() && scene.options().theme == SketchTheme::Illustrated)
            shadow_ = shadowOnGround();
    }

    bool isVisible() const { return !visible_.empty(); }

    SolidPlace place() const {
        SolidPlace place;
        place.footprint = footprint_;
        for (const ScenePoint& point : points_)
            place.box.include(boxOf(scene_.projectPoint(point)));
        place.foot = lowest_;
        place.middle = (lowest_ + highest_) / 2;
        for (const LevelSlice& slice : slices_)
            place.keys.push_back({.layer = SketchLayer::site,
                                  .sublayer = slice.sublayer,
                                  .order = 1,
                                  .depth = depthAt(slice.lower)});
        return place;
    }

    void paintInPlan() const {
        const DrawKey key{.layer = SketchLayer::site,
                          .sublayer = scene_.sublayerAboveBands(),
                          .order = 1,
                          .depth = object_.depth - object_.height};
        paint({lowest_, highest_, key.sublayer}, key);
    }

    void paintInSpace(const std::vector<DrawKey>& keys) const {
        for (size_t i = 0; i < slices_.size(); ++i)
            paint(slices_[i], keys[i]);
    }

private:
    // One key for all shapes keeps them in the order in which they are added.
    void paint(const LevelSlice& slice, const DrawKey& key) const {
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
            // A line around the parts of a face would show where it was cut.
            const SketchColor outline = isWhole ? scaleColor(item.color, 0.7) : item.color;
            if (part.size() > 2)
                scene_.addFace(part, item.color, outline, 0.6, key).item = object_.id;
        }
    }

    // In space it is drawn in a part for each depth band that it reaches through, or the terrace behind it
    // would cover its top.
    std::vector<LevelSlice> cutAtBands() const {
        std::vector<LevelSlice> slices;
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
        const ScenePoint toViewer{-camera.azimuthSine * camera.elevationCosine,
                                  -camera.azimuthCosine * camera.elevationCosine, camera.elevationSine};
        const ScenePoint center = meanOf(points_);
        std::vector<VisibleFace> visible;
        for (const ObjectFace& face : faces_) {
            const std::optional<ScenePoint> normal = outwardNormal(face.points, center);
            if (normal && dotProduct(*normal, toViewer) > 1e-9)
                visible.push_back({&face, scaleColor(face.color, lightOnFace(*normal) * 0.5 + 0.55),
                                   scene_.viewDepth(meanOf(face.points))});
        }
        std::stable_sort(visible.begin(), visible.end(), [](const VisibleFace& a, const VisibleFace& b) {
            return a.viewDepth > b.viewDepth;
        });
        return visible;
    }

    // Of the face as it is seen, with heights exaggerated; none for a face without an area.
    std::optional<ScenePoint> outwardNormal(const ScenePoints& face, const ScenePoint& center) const {
        if (face.size() < 3)
            return std::nullopt;
        const auto from = [&](const ScenePoint& origin, const ScenePoint& point) {
            return ScenePoint{point.x - origin.x, point.y - origin.y,
                              (point.z - origin.z) * scene_.camera().exaggeration};
        };
        const ScenePoint a = from(face[0], face[1]), b = from(face[0], face[2]);
        const ScenePoint normal{a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
        double length = std::sqrt(dotProduct(normal, normal));
        if (!(length >= 1e-12))
            return std::nullopt;
        if (dotProduct(from(center, meanOf(face)), normal) < 0)
            length = -length;
        return ScenePoint{normal.x / length, normal.y / length, normal.z / length};
    }

    // At the nearer end, or the terrace behind it would cover that end, and so would a relief the shadow.
    double depthAt(double elevation) const {
        double depth = INFINITY;
        for (const PlanPoint& point : footprint_)
            depth = std::min(depth, scene_.viewDepth({point.x, point.y, elevation}));
        if (scene_.content().hasSeabed())
            for (const ScenePoint& point : shadow_)
                depth = std::min(depth, scene_.viewDepth(point));
        return depth;
    }

    // Away from the light.
    ScenePoints shadowOnGround() const {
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
    const std::vector<ObjectFace> faces_;
    ScenePoints points_; // of all faces
    PlanPoints footprint_;
    double lowest_ = INFINITY;
    double highest_ = -INFINITY;
    std::vector<LevelSlice> slices_; // in space; the lowest first
    std::vector<VisibleFace> visible_;
    ScenePoints shadow_;
};

// Each object comes after those that it can hide a part of, else the farthest first. Their own distances
// don't tell which hides which: a wreck's near end may lie before what stands before its far end.
std::vector<uint32_t> orderFromBehind(const std::vector<SolidPlace>& places, const BoxIndex& index,
                                      const SketchCamera& camera) {
    std::vector<std::vector<uint32_t>> laterOnes(places.size());
    std::vector<uint32_t> earlierCounts(places.size()); // of those that the order lacks yet
    const auto paintLater = [&](uint32_t later, uint32_t earlier) {
        laterOnes[earlier].push_back(later);
        ++earlierCounts[later];
    };
    for (uint32_t i = 0; i < places.size(); ++i)
        index.forEachOverlapping(places[i].box, [&](uint32_t other) {
            if (other <= i)
                return;
            const Hiding hiding = hidingBetween(places[i], places[other], camera);
            if (hiding.byFirst)
                paintLater(i, other);
            if (hiding.bySecond)
                paintLater(other, i);
        });

    const auto turnOf = [&](uint32_t i) {
        return std::tuple(earlierCounts[i] > 0, -places[i].keys[0].depth, i);
    };
    std::set<decltype(turnOf(0))> turns;
    for (uint32_t i = 0; i < places.size(); ++i)
        turns.insert(turnOf(i));
    std::vector<uint32_t> order;
    while (!turns.empty()) {
        order.push_back(std::get<uint32_t>(turns.extract(turns.begin()).value()));
        for (const uint32_t later : laterOnes[order.back()]) {
            const auto turn = turnOf(later);
            if (--earlierCounts[later] == 0 && turns.erase(turn) > 0)
                turns.insert(turnOf(later));
        }
    }
    return order;
}
} // namespace

void SketchScene::renderObjects() {
    std::deque<ObjectPainter> painters;
    for (const SketchObject& object : content_.objects)
        if (!painters.emplace_back(*this, object).isVisible())
            painters.pop_back();
    if (!options_.isIso()) {
        for (const ObjectPainter& painter : painters)
            painter.paintInPlan();
        return;
    }

    std::vector<CanvasBox> boxes;
    size_t partCount = 0;
    for (const ObjectPainter& painter : painters) {
        objectPlaces_.push_back(painter.place());
        boxes.push_back(objectPlaces_.back().box);
        checkShapeCount(partCount += objectPlaces_.back().keys.size());
    }
    objectIndex_ = BoxIndex(boxes);
    std::vector<double> lastDepths(content_.depthLevels.size(), INFINITY); // in each depth band
    for (const uint32_t i : orderFromBehind(objectPlaces_, objectIndex_, camera_)) {
        for (DrawKey& key : objectPlaces_[i].keys) {
            double& last = lastDepths[static_cast<size_t>(key.sublayer)];
            last = key.depth = std::min(key.depth, last - objectLead);
        }
        painters[i].paintInSpace(objectPlaces_[i].keys);
    }
}

double SketchScene::depthBeforeObjects(const ScenePoint& from, const ScenePoint& to,
                                       const DrawKey& key) const {
    SolidPlace line;
    line.footprint = {{from.x, from.y}, {to.x, to.y}};
    line.foot = std::min(from.z, to.z);
    for (const ScenePoint& end : {from, to})
        line.box.include(boxOf(projectPoint(end)));
    double depth = key.depth;
    objectIndex_.forEachOverlapping(line.box, [&](size_t i) {
        const SolidPlace& object = objectPlaces_[i];
        const auto part = std::ranges::lower_bound(object.keys, key.sublayer, {}, &DrawKey::sublayer);
        if (part != object.keys.end() && part->sublayer == key.sublayer && part->depth - lineLead < depth &&
            hidingBetween(line, object, camera_).byFirst)
            depth = part->depth - lineLead;
    });
    return depth;
}
