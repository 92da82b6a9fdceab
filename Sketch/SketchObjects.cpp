#include "Sketch/ObjectFaces.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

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

class ObjectPainter {
public:
    ObjectPainter(SketchScene& scene, const SketchObject& object)
        : scene_(scene), object_(object), faces_(buildObjectFaces(object, scene.options().theme)) {
        for (const ObjectFace& face : faces_)
            points_.insert(points_.end(), face.points.begin(), face.points.end());
    }

    void paint() {
        if (points_.empty())
            return;
        const std::vector<VisibleFace> visible = visibleFaces();
        if (visible.empty())
            return;
        ScenePoints shadow;
        if (scene_.options().isIso() && scene_.options().theme == SketchTheme::Illustrated)
            shadow = shadowOnGround();
        // One key for all keeps them in the order in which they are added.
        const DrawKey key = drawKey(shadow);
        if (shadow.size() > 2) {
            SketchPrimitive shape =
                makePolygonPrimitive({scene_.projectPoints(shadow)}, SketchColors::shadow);
            shape.opacity = 0.22;
            scene_.addPrimitive(std::move(shape), key);
        }
        for (const VisibleFace& item : visible)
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

    DrawKey drawKey(const ScenePoints& shadow) const {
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
            for (const ScenePoint& point : shadow)
                key.depth = std::min(key.depth, scene_.viewDepth(point));
        return key;
    }

    // Away from the light.
    ScenePoints shadowOnGround() const {
        const double offset = 0.35 * object_.height;
        PlanPoints shifted;
        for (const ScenePoint& point : points_)
            shifted.push_back({point.x + offset, point.y - offset});
        ScenePoints shadow;
        for (const PlanPoint& point : convexHull(std::move(shifted)))
            shadow.push_back({point.x, point.y, scene_.groundElevation(point)});
        return shadow;
    }

    SketchScene& scene_;
    const SketchObject& object_;
    const std::vector<ObjectFace> faces_;
    ScenePoints points_; // of all faces
};
} // namespace

void SketchScene::renderObjects() {
    for (const SketchObject& object : content_.objects)
        ObjectPainter(*this, object).paint();
}
