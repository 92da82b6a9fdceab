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
    if (first.key.sublayer != second.key.sublayer)
        return {};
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

class ObjectPainter {
public:
    ObjectPainter(SketchScene& scene, const SketchObject& object)
        : scene_(scene), object_(object), faces_(buildObjectFaces(object, scene.options().theme)) {
        PlanPoints plan;
        for (const ObjectFace& face : faces_)
            for (const ScenePoint& point : face.points) {
                points_.push_back(point);
                plan.push_back({point.x, point.y});
                place_.box.include(boxOf(scene.projectPoint(point)));
            }
        if (points_.empty())
            return;
        place_.footprint = convexHull(std::move(plan));
        place_.foot = -object.depth;
        place_.middle = object.height / 2 - object.depth;
        visible_ = visibleFaces();
        if (scene.options().isIso() && scene.options().theme == SketchTheme::Illustrated)
            shadow_ = shadowOnGround();
        place_.key = drawKey();
    }

    bool isVisible() const { return !visible_.empty(); }
    const SolidPlace& place() const { return place_; }

    // One key for all shapes keeps them in the order in which they are added.
    void paint(const DrawKey& key) const {
        if (shadow_.size() > 2) {
            SketchPrimitive shape =
                makePolygonPrimitive({scene_.projectPoints(shadow_)}, SketchColors::shadow);
            shape.opacity = 0.22;
            scene_.addPrimitive(std::move(shape), key);
        }
        for (const VisibleFace& item : visible_)
            scene_.addFace(item.face->points, item.color, scaleColor(item.color, 0.7), 0.6, key).item =
                object_.id;
    }

private:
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

    DrawKey drawKey() const {
        DrawKey key{.layer = SketchLayer::site, .order = 1};
        if (scene_.options().isPlan()) {
            key.sublayer = scene_.sublayerAboveBands();
            key.depth = object_.depth - object_.height;
            return key;
        }
        const ScenePoint anchor{object_.point.x, object_.point.y, -object_.depth};
        key.sublayer = scene_.levelIndex(anchor.z);
        key.depth = scene_.viewDepth(anchor);
        // Or the terrace behind its nearer end would cover that end, and so would a relief the shadow.
        for (const ScenePoint& point : points_)
            key.depth = std::min(key.depth, scene_.viewDepth({point.x, point.y, anchor.z}));
        if (scene_.content().hasSeabed())
            for (const ScenePoint& point : shadow_)
                key.depth = std::min(key.depth, scene_.viewDepth(point));
        return key;
    }

    // Away from the light.
    ScenePoints shadowOnGround() const {
        const double offset = 0.35 * object_.height;
        ScenePoints shadow;
        for (const PlanPoint& corner : place_.footprint) {
            const PlanPoint point{corner.x + offset, corner.y - offset};
            shadow.push_back({point.x, point.y, scene_.groundElevation(point)});
        }
        return shadow;
    }

    SketchScene& scene_;
    const SketchObject& object_;
    const std::vector<ObjectFace> faces_;
    ScenePoints points_; // of all faces
    SolidPlace place_;
    std::vector<VisibleFace> visible_;
    ScenePoints shadow_;
};

// Draws each object after those that it can hide a part of, else the farthest first. Their own distances
// don't tell which hides which: a wreck's near end may lie before what stands before its far end. The places
// get the keys with which the objects are drawn.
void paintFromBehind(const std::deque<ObjectPainter>& painters, const SketchCamera& camera,
                     const BoxIndex& index, std::vector<SolidPlace>& places) {
    std::vector<std::vector<uint32_t>> laterOnes(places.size());
    std::vector<uint32_t> earlierCounts(places.size()); // of those not painted yet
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

    const auto turnOf = [&](size_t i) {
        return std::tuple(places[i].key.sublayer, earlierCounts[i] > 0, -places[i].key.depth, i);
    };
    std::set<decltype(turnOf(0))> turns;
    for (size_t i = 0; i < places.size(); ++i)
        turns.insert(turnOf(i));
    const SolidPlace* previous = nullptr;
    while (!turns.empty()) {
        const size_t next = std::get<size_t>(turns.extract(turns.begin()).value());
        SolidPlace& place = places[next];
        if (previous && previous->key.sublayer == place.key.sublayer)
            place.key.depth = std::min(place.key.depth, previous->key.depth - objectLead);
        painters[next].paint(place.key);
        previous = &place;
        for (const size_t later : laterOnes[next]) {
            const auto turn = turnOf(later);
            if (--earlierCounts[later] == 0 && turns.erase(turn) > 0)
                turns.insert(turnOf(later));
        }
    }
}
} // namespace

void SketchScene::renderObjects() {
    std::deque<ObjectPainter> painters;
    for (const SketchObject& object : content_.objects)
        if (!painters.emplace_back(*this, object).isVisible())
            painters.pop_back();
    if (!options_.isIso()) {
        for (const ObjectPainter& painter : painters)
            painter.paint(painter.place().key);
        return;
    }
    std::vector<CanvasBox> boxes;
    for (const ObjectPainter& painter : painters) {
        objectPlaces_.push_back(painter.place());
        boxes.push_back(painter.place().box);
    }
    objectIndex_ = BoxIndex(boxes);
    paintFromBehind(painters, camera_, objectIndex_, objectPlaces_);
}

double SketchScene::depthBeforeObjects(const ScenePoint& from, const ScenePoint& to,
                                       const DrawKey& key) const {
    SolidPlace line{
        .footprint = {{from.x, from.y}, {to.x, to.y}}, .foot = std::min(from.z, to.z), .key = key};
    for (const ScenePoint& end : {from, to})
        line.box.include(boxOf(projectPoint(end)));
    double depth = key.depth;
    objectIndex_.forEachOverlapping(line.box, [&](size_t i) {
        const SolidPlace& object = objectPlaces_[i];
        if (object.key.depth - lineLead < depth && hidingBetween(line, object, camera_).byFirst)
            depth = object.key.depth - lineLead;
    });
    return depth;
}
