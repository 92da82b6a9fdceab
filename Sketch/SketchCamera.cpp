/*
 * Turns positions in the scene into positions on the canvas and back. setupCamera fills camera_
 * with direction, exaggeration, scale and origin, taken from the view, the content and the room on
 * the canvas, and has to run first. projectPoint turns the plan by the azimuth and tilts it by the
 * elevation, and the other projections go through it. unprojectPoint goes the other way by
 * following the line of sight until it meets the ground. locateScenePoints does this for a list of
 * canvas positions, while depthsAt reads the ground at plan positions and sets up no camera.
 */
#include "Core/Utility/BaseArray.h"
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <numbers>

namespace {

void setDirection(SketchCamera& camera, double azimuth, double elevation) {
    camera.azimuth = azimuth;
    camera.elevation = elevation;
    camera.azimuthSine = std::sin(radians(azimuth));
    camera.azimuthCosine = std::cos(radians(azimuth));
    // Exactly from above, or the order of shapes at the same depth would hang on rounding.
    camera.elevationSine = elevation == 90 ? 1 : std::sin(radians(elevation));
    camera.elevationCosine = elevation == 90 ? 0 : std::cos(radians(elevation));
}
} // namespace

void SketchScene::setupCamera() {
    camera_ = {};
    if (options_.isIso()) {
        setDirection(camera_, BaseDictionary::numberForKey(view_, "azimuth", 315),
                     std::clamp(BaseDictionary::numberForKey(view_, "elevation", 30), 10.0, 90.0));
        // Zero or less means automatic: the relief is stretched to 0.3 of the longer side of the
        // frame. A frame of 100 by 60 metres with 10 metres between lowest and highest gets 0.3 *
        // 100 / 10 = 3. Flat ground is left out, as its range of 0 can't be divided by.
        const double exaggeration = BaseDictionary::numberForKey(view_, "exaggeration", 0);
        const double range = content_.highestElevation - content_.lowestElevation;
        if (exaggeration > 0)
            camera_.exaggeration = std::min(exaggeration, 50.0);
        else if (range > 0)
            camera_.exaggeration =
                std::clamp(0.3 * std::max(content_.width, content_.height) / range, 1.0, 30.0);
    }

    // Measured with a scale of 1, then fitted into the canvas.
    double left = INFINITY, right = -INFINITY, top = INFINITY, bottom = -INFINITY;
    const auto include = [&](double x, double y, double z) {
        const ScreenPoint point = projectPoint({x, y, z});
        left = std::min(left, point.x);
        right = std::max(right, point.x);
        top = std::min(top, point.y);
        bottom = std::max(bottom, point.y);
    };
    for (const double x : {0.0, content_.width})
        for (const double y : {0.0, content_.height}) {
            include(x, y, options_.isIso() ? content_.lowestElevation : 0);
            include(x, y, options_.isIso() ? content_.highestElevation : 0);
        }
    if (options_.isIso())
        for (const SketchObject& object : content_.objects)
            include(object.point.x, object.point.y, -object.depth + object.height + object.length * 0.5);

    const double roomForTexts = options_.isIso() && options_.hasDecorations ? 4 * options_.textSize : 0;
    const CanvasBox& room = options_.mapRoom;
    // The fixed margin gives way on a small canvas. With texts of size 12 in a decorated iso view
    // it is 12 + 48 = 60, but in a room of 200 by 100 it is cut to 20.
    const double margin = std::min(0.2 * std::min(room.width(), room.height()), 12 + roomForTexts);
    const double width = std::max(right - left, 1e-6), height = std::max(bottom - top, 1e-6);
    const double scale = std::min((room.width() - 2 * margin) / width, (room.height() - 2 * margin) / height);
    // Stays above zero even when the margins leave no room, because unprojectPoint divides by it.
    camera_.scale = std::max(scale, 1e-6);
    // Centres the drawing. With left at -50, a width of 100, a scale of 5 and a room from 0 to
    // 800, the origin is 150 + 250 = 400, so the drawing reaches from 150 to 650.
    camera_.originX = room.left + (room.width() - width * camera_.scale) / 2 - camera_.scale * left;
    camera_.originY = room.top + (room.height() - height * camera_.scale) / 2 - camera_.scale * top;
}

double SketchScene::viewDepth(const ScenePoint& point) const {
    // Grows with the distance from the viewer: a point farther along the direction of view has
    // more, a higher one less.
    return (point.x * camera_.azimuthSine + point.y * camera_.azimuthCosine) * camera_.elevationCosine -
           point.z * camera_.exaggeration * camera_.elevationSine;
}

bool SketchScene::facesViewer(double normalX, double normalY) const {
    // A normal that points back at the viewer has a negative product with the direction of view. A
    // wall seen edge-on gives about 0 and counts as turned away, whatever the rounding.
    return normalY * camera_.azimuthCosine + normalX * camera_.azimuthSine < -1e-9;
}

ScreenPoint SketchScene::projectPoint(const ScenePoint& point) const {
    const double along = point.x * camera_.azimuthSine + point.y * camera_.azimuthCosine;
    const double across = point.x * camera_.azimuthCosine - point.y * camera_.azimuthSine;
    const double up =
        along * camera_.elevationSine + point.z * camera_.exaggeration * camera_.elevationCosine;
    // The canvas counts y downwards, so `up` is subtracted.
    return {across * camera_.scale + camera_.originX, camera_.originY - up * camera_.scale, viewDepth(point)};
}

CanvasPath SketchScene::projectPoints(const ScenePoints& points) const {
    CanvasPath path;
    path.reserve(2 * points.size());
    for (const ScenePoint& point : points) {
        const ScreenPoint projected = projectPoint(point);
        path.push_back(projected.x);
        path.push_back(projected.y);
    }
    return path;
}

CanvasPath SketchScene::projectPoints(const PlanPoints& points, double elevation) const {
    ScenePoints lifted;
    lifted.reserve(points.size());
    for (const PlanPoint& point : points)
        lifted.push_back({point.x, point.y, elevation});
    return projectPoints(lifted);
}

// Projects a second point one metre away in the bearing and measures the line between both,
// clockwise from the top of the canvas. With an azimuth of 90, a bearing of 90 leads straight up
// and gives 0.
double SketchScene::screenBearing(const ScenePoint& point, double bearing) const {
    const ScreenPoint from = projectPoint(point);
    const ScreenPoint to =
        projectPoint({point.x + std::sin(radians(bearing)), point.y + std::cos(radians(bearing)), point.z});
    return std::atan2(to.x - from.x, from.y - to.y) * 180 / std::numbers::pi;
}

std::optional<ScenePoint> SketchScene::unprojectPoint(double x, double y) const {
    if (options_.kind == SketchViewKind::Profile)
        return std::nullopt;
    const double across = (x - camera_.originX) / camera_.scale, up = (camera_.originY - y) / camera_.scale;
    // The line of sight over the plan: `along` metres in the direction of the camera.
    const auto planPoint = [&](double along) {
        return PlanPoint{across * camera_.azimuthCosine + along * camera_.azimuthSine,
                         along * camera_.azimuthCosine - across * camera_.azimuthSine};
    };
    const auto isInFrame = [&](PlanPoint point) { // false for NaN
        return point.x >= 0 && point.x <= content_.width && point.y >= 0 && point.y <= content_.height;
    };
    const auto onGround = [&](PlanPoint point) {
        return ScenePoint{point.x, point.y, groundElevation(point)};
    };
    // From above, `up` is already the way along the plan, so no search is needed; the division by
    // elevationCosine below would fail here.
    if (camera_.elevationCosine < 1e-6) {
        const PlanPoint point = planPoint(up);
        return isInFrame(point) ? std::optional(onGround(point)) : std::nullopt;
    }

    // Solves the formula for `up` in projectPoint for the elevation of the line of sight at this
    // place, which sinks as `along` grows. The first place where the ground reaches it is the one
    // seen.
    const auto isUnderGround = [&](double along) {
        const double elevation =
            (up - along * camera_.elevationSine) / (camera_.elevationCosine * camera_.exaggeration);
        return groundElevation(planPoint(along)) >= elevation;
    };
    const double diagonal = std::hypot(content_.width, content_.height);
    const double cell = content_.hasSeabed() ? content_.seabed.cell : 1;
    // A quarter of a cell at most, so that narrow relief isn't stepped over, but not below 5
    // centimetres. A frame of 100 by 60 metres with cells of 1 metre gets 116.6 / 2000 = 0.058.
    const double step = std::max(0.05, std::min(diagonal / 2000, cell * 0.25));
    // Only where the line lies over the frame and not above all ground can it meet any.
    double begin = -diagonal, end = diagonal;
    // Narrows the search to where start + along * slope lies between 0 and size. The slope may be
    // negative, hence min and max: 10, -0.5 and 100 give -180 to 20. A slope of almost 0 sets no
    // limit, and isInFrame decides alone.
    const auto limitTo = [&](double start, double slope, double size) {
        if (std::abs(slope) < 1e-12)
            return;
        begin = std::max(begin, std::min(-start / slope, (size - start) / slope));
        end = std::min(end, std::max(-start / slope, (size - start) / slope));
    };
    limitTo(across * camera_.azimuthCosine, camera_.azimuthSine, content_.width);
    limitTo(-across * camera_.azimuthSine, camera_.azimuthCosine, content_.height);
    const double highest = std::max(content_.highestElevation, -content_.bottomDepth) +
                           content_.seabed.step; // terraces are rounded
    begin = std::max(begin,
                     (up - highest * camera_.elevationCosine * camera_.exaggeration) / camera_.elevationSine);

    // The steps begin at -diagonal wherever the first one of interest is.
    std::optional<double> lastMiss;
    for (double count = std::floor((begin + diagonal) / step) - 1;; ++count) {
        double along = count * step - diagonal;
        if (!(along <= end + step))
            return std::nullopt;
        if (!isInFrame(planPoint(along))) {
            // A miss from before the frame must not serve as the clear end of the halving below.
            lastMiss.reset();
            continue;
        }
        if (!isUnderGround(along)) {
            lastMiss = along;
            continue;
        }
        // Without a miss the line enters the frame already below the ground, through a side of the
        // block, and that first place is the answer.
        double miss = lastMiss.value_or(along);
        // Halves the last step, keeping `along` under the ground and `miss` above it. A step of
        // 0.25 needs 12 rounds to get below 0.0001.
        for (int i = 0; i < 20 && along - miss > 0.0001; ++i) {
            const double middle = (along + miss) / 2;
            (isUnderGround(middle) ? along : miss) = middle;
        }
        return onGround(planPoint(along));
    }
}

NN<BaseArray> locateScenePoints(const NN<BaseDictionary>& sketch, const PN<BaseDictionary>& view,
                                double width, double height, const std::vector<double>& coordinates,
                                const PN<BaseDictionary>& options) {
    SketchScene scene(sketch, view, width, height, options);
    scene.setupCamera();
    auto answer = makeObject<BaseArray>();
    const auto rounded = [](double value) { return std::round(value * 100) / 100 + 0.0; }; // never -0
    // Each pair gets one entry, an empty array where it meets no ground, so the answers stay in
    // step with the pairs. A single number left at the end is ignored.
    for (size_t i = 0; i + 1 < coordinates.size(); i += 2) {
        const std::optional<ScenePoint> point = scene.unprojectPoint(coordinates[i], coordinates[i + 1]);
        answer->addObject(
            point ? BaseArray::arrayWithObjects({rounded(point->x), rounded(point->y), rounded(-point->z)})
                  : makeObject<BaseArray>());
    }
    return answer;
}

NN<BaseArray> SketchScene::depthsAt(const NN<BaseDictionary>& sketch,
                                    const std::vector<double>& coordinates) {
    // A section keeps the relief at its full resolution.
    const auto view = BaseDictionary::dictionaryWithKeysAndValues({{"kind", "profile"}});
    const SketchScene scene(sketch, view, 100, 100, nullptr);
    auto answer = makeObject<BaseArray>();
    // The depths are rounded to 0.1 metres, one for each pair of x and y.
    for (size_t i = 0; i + 1 < coordinates.size(); i += 2)
        answer->addObject(std::round(scene.groundDepth({coordinates[i], coordinates[i + 1]}) * 10) / 10 +
                          0.0);
    return answer;
}
