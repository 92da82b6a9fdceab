#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// The part of a line between two distances from its beginning.
struct LinePart {
    double begin;
    double end;
};

// Where a line that starts at a point of the canvas and runs in a unit direction lies on the canvas or within
// reach of it. Walls may begin and end far outside.
LinePart partOnCanvas(const SketchOptions& options, PlanPoint start, PlanPoint direction, LinePart part,
                      double reach) {
    const auto limit = [&](double position, double slope, double size) {
        const double toLow = -reach - position, toHigh = size + reach - position;
        if (std::abs(slope) > 1e-12)
            part = {std::max(part.begin, std::min(toLow / slope, toHigh / slope)),
                    std::min(part.end, std::max(toLow / slope, toHigh / slope))};
        else if (toLow > 0 || toHigh < 0)
            part.end = part.begin;
    };
    limit(start.x, direction.x, options.width);
    limit(start.y, direction.y, options.height);
    return part;
}

// As maps show a cliff: its upper edge with ticks on one side.
void addWallEdge(SketchScene& scene, const SketchLine& wall, size_t index, SketchColor color) {
    const double textSize = scene.options().textSize;
    const auto add = [&](PlanPoint from, PlanPoint to, double width) {
        SketchPrimitive line = makePolylinePrimitive({from.x, from.y, to.x, to.y}, color, width);
        line.item = wall.id;
        scene.addPrimitive(std::move(line),
                           {.layer = SketchLayer::site, .sublayer = scene.sublayerAboveBands(), .order = 1});
    };
    const auto topOnCanvas = [&](size_t i) {
        const ScreenPoint top =
            scene.projectPoint({wall.points[i].x, wall.points[i].y, wall.wallExtentAt(i).top});
        return PlanPoint{top.x, top.y};
    };
    const PlanPoint from = topOnCanvas(index), to = topOnCanvas(index + 1);
    add(from, to, std::max(0.2 * textSize, 2.0));

    const double length = std::hypot(to.x - from.x, to.y - from.y);
    if (!(length > 1))
        return;
    const PlanPoint direction{(to.x - from.x) / length, (to.y - from.y) / length};
    const double spacing = std::max(0.55 * textSize, 5.0), tick = 0.9 * spacing;
    const LinePart visible = partOnCanvas(scene.options(), from, direction, {0, length}, tick + 1);
    for (double i = std::max(0.0, std::ceil(visible.begin / spacing - 0.5));; ++i) {
        const double distance = (i + 0.5) * spacing;
        if (!(distance < visible.end))
            return;
        const PlanPoint foot{from.x + distance * direction.x, from.y + distance * direction.y};
        add(foot, {foot.x - tick * direction.y, foot.y + tick * direction.x}, 1);
    }
}

void addWallFace(SketchScene& scene, const SketchLine& wall, size_t index, SketchColor color) {
    const SketchPoint &from = wall.points[index], &to = wall.points[index + 1];
    const double dx = to.x - from.x, dy = to.y - from.y, length = std::max(std::hypot(dx, dy), 1e-9);
    const double light = std::abs(lightOnSide(dy / length, -dx / length)); // either side can face the viewer
    scene.addUprightFace({.from = from,
                          .to = to,
                          .start = wall.wallExtentAt(index),
                          .end = wall.wallExtentAt(index + 1),
                          .color = scaleColor(color, light * 0.15 + 0.8),
                          .item = wall.id,
                          .canFaceGround = true});
}

double between(double a, double b, double t) {
    return a + (b - a) * t;
}

// A long face can't be drawn as a whole: what stands before its one end lies behind its middle. So it is
// drawn in parts, each with a place of its own among the other shapes.
class UprightFacePainter {
public:
    UprightFacePainter(SketchScene& scene, const UprightFace& face)
        : scene_(scene), face_(face), length_(std::hypot(face.to.x - face.from.x, face.to.y - face.from.y)),
          cell_(scene.content().hasSeabed() ? scene.content().seabed.cell : 0),
          distanceStep_(std::max(scene.content().width, scene.content().height) / 32) {}

    void paint() {
        const std::vector<double> cuts = cell_ > 0 ? cutsByCells() : cutsByDistance();
        // A pixel more, or a thin line would show between two parts.
        const double overlap = 1 / std::max(length_ * scene_.camera().scale, 1.0);
        for (size_t i = 1; i < cuts.size(); ++i)
            if (!facesGround((cuts[i - 1] + cuts[i]) / 2))
                paintPart(cuts[i - 1], std::min(cuts[i] + overlap, 1.0));
        scene_.highlightFace(face_.item, inSpace(outlineOf(0, 1)));
    }

private:
    // Both answer fractions of the length from 0 to 1.
    std::vector<double> cutsByCells() const {
        constexpr double maximumParts = 200; // a longer face leaves the relief
        const double count = std::clamp(std::ceil(length_ / cell_), 1.0, maximumParts);
        std::vector<double> cuts;
        for (double i = 0; i <= count; ++i)
            cuts.push_back(i / count);
        return cuts;
    }
    // At fixed distances from the viewer: a wall and the terrace that it stands before are cut alike.
    std::vector<double> cutsByDistance() const {
        const double from = distanceAt(0), to = distanceAt(1);
        const double reach = std::hypot(scene_.content().width, scene_.content().height); // beyond the frame
        const double first = std::max(std::min(from, to), -reach), last = std::min(std::max(from, to), reach);
        std::vector<double> cuts{0};
        for (double i = std::floor(first / distanceStep_) + 1; i * distanceStep_ < last; ++i)
            cuts.push_back((i * distanceStep_ - from) / (to - from));
        if (from > to)
            std::reverse(cuts.begin() + 1, cuts.end());
        cuts.push_back(1);
        return cuts;
    }
    // Along the plan, in metres.
    double distanceAt(double fraction) const {
        const ScenePoint point = pointAt(fraction, 0);
        return point.x * scene_.camera().azimuthSine + point.y * scene_.camera().azimuthCosine;
    }

    // Whether the viewer looks over the top of the face, and ground of that height hides it.
    bool facesGround(double fraction) const {
        if (!face_.canFaceGround)
            return false;
        const double distance = cell_ > 0 ? 1.5 * cell_ : distanceStep_ / 2; // beyond the slope of a relief
        const double top = between(face_.start.top, face_.end.top, fraction);
        const double foot = between(face_.start.foot, face_.end.foot, fraction);
        const ScenePoint point = pointAt(fraction, top);
        const auto isGroundHigh = [&](double before) {
            const double x = point.x - before * scene_.camera().azimuthSine;
            const double y = point.y - before * scene_.camera().azimuthCosine;
            return scene_.groundElevation({std::clamp(x, 0.0, scene_.content().width),
                                           std::clamp(y, 0.0, scene_.content().height)}) >
                   between(top, foot, 0.25);
        };
        // A strip is left of the reef whose wall was drawn a little behind its edge.
        return isGroundHigh(distance) && isGroundHigh(2.5 * distance);
    }

    // From one fraction of the length to another, as fractions and elevations.
    PlanPoints outlineOf(double begin, double end) const {
        return {{begin, between(face_.start.top, face_.end.top, begin)},
                {end, between(face_.start.top, face_.end.top, end)},
                {end, between(face_.start.foot, face_.end.foot, end)},
                {begin, between(face_.start.foot, face_.end.foot, begin)}};
    }
    ScenePoints inSpace(const PlanPoints& fractionsAndElevations) const {
        ScenePoints points;
        for (const PlanPoint& point : fractionsAndElevations)
            points.push_back(pointAt(point.x, point.y));
        return points;
    }

    // Cut at the depth bands.
    void paintPart(double begin, double end) {
        const PlanPoints outline = outlineOf(begin, end);
        SolidPlace place;
        for (const double fraction : {begin, end}) {
            const ScenePoint point = pointAt(fraction, 0);
            place.footprint.push_back({point.x, point.y});
        }
        place.foot = std::min(outline[2].y, outline[3].y);
        place.middle = (place.foot + std::max(outline[0].y, outline[1].y)) / 2;
        for (const LevelSlice& slice :
             scene_.levelSlices(std::min(outline[2].y, outline[3].y), std::max(outline[0].y, outline[1].y))) {
            const PlanPoints ring = clipRingToLevel(clipRingToLevel(outline, slice.lower, KeepSide::Above),
                                                    slice.upper, KeepSide::Below);
            if (ring.size() < 3)
                continue;
            place.keys.push_back({.layer = SketchLayer::site,
                                  .sublayer = slice.sublayer,
                                  .order = 1,
                                  .depth = depthOf(slice, begin, end)});
            SketchPrimitive& part =
                scene_.addFace(inSpace(ring), face_.color, face_.color, 0.5, place.keys.back());
            for (size_t i = 0; i < part.paths[0].size(); i += 2)
                place.box.include(part.paths[0][i], part.paths[0][i + 1]);
            part.item = face_.item;
            part.isPart = true;
        }
        if (!place.keys.empty())
            scene_.addUprightPlace(std::move(place));
    }

    double depthOf(const LevelSlice& slice, double begin, double end) const {
        const double middle = (begin + end) / 2;
        if (cell_ > 0) // before the slope that the relief has in place of the step
            return scene_.viewDepth(pointAt(middle, slice.upper)) - cell_ * scene_.camera().elevationCosine;
        const double distance = (std::floor(distanceAt(middle) / distanceStep_) + 0.5) * distanceStep_;
        return distance * scene_.camera().elevationCosine +
               scene_.viewDepth({0, 0, (slice.lower + slice.upper) / 2});
    }

    ScenePoint pointAt(double fraction, double elevation) const {
        return {between(face_.from.x, face_.to.x, fraction), between(face_.from.y, face_.to.y, fraction),
                elevation};
    }

    SketchScene& scene_;
    const UprightFace& face_;
    const double length_;
    const double cell_; // of the relief; 0 without one
    const double distanceStep_;
};
} // namespace

void SketchScene::addUprightFace(const UprightFace& face) {
    UprightFacePainter(*this, face).paint();
}

void SketchScene::renderWalls() {
    for (const SketchLine& line : content_.lines) {
        if (line.type != SketchLineType::Wall)
            continue;
        const SketchColor color =
            themedColor(options_.theme, colorOption(line.style, "fill", SketchColors::stone));
        for (size_t i = 0; i + 1 < line.points.size(); ++i)
            if (options_.isIso())
                addWallFace(*this, line, i, color);
            else
                addWallEdge(*this, line, i, scaleColor(color, 0.6));
    }
    uprightFaces_.buildIndex();
}
