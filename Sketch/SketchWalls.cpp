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

// Seen from the side: an upright face from the wall's top down to its foot.
class WallFace {
public:
    WallFace(SketchScene& scene, const SketchLine& wall, size_t index, SketchColor wallColor)
        : scene_(scene), id_(wall.id), from_(wall.points[index]), start_(wall.wallExtentAt(index)),
          end_(wall.wallExtentAt(index + 1)) {
        const SketchPoint& to = wall.points[index + 1];
        dx_ = to.x - from_.x;
        dy_ = to.y - from_.y;
        length_ = std::max(std::hypot(dx_, dy_), 1e-9);
        // Either side can face the viewer.
        color_ = scaleColor(wallColor, std::abs(lightOnSide(dy_ / length_, -dx_ / length_)) * 0.15 + 0.8);
    }

    // Over a relief every cell's length finds its own place among the cells, or the ground beside one end
    // would cover the other.
    void paint() {
        constexpr double maximumParts = 200; // a longer wall leaves the relief
        const double count =
            hasSeabed() ? std::clamp(std::ceil(length_ / scene_.content().seabed.cell), 1.0, maximumParts)
                        : 1;
        for (double i = 0; i < count; ++i)
            if (!isBehindItsGround((i + 0.5) / count))
                paintPart(i / count, (i + 1) / count);
    }

private:
    bool hasSeabed() const { return scene_.content().hasSeabed(); }

    // Whether the relief hides the wall because the viewer looks over its top.
    bool isBehindItsGround(double fraction) const {
        if (!hasSeabed())
            return false;
        const double distance = 1.5 * scene_.content().seabed.cell; // beyond the slope at the wall
        const ScenePoint top = pointAt(fraction, between(start_.top, end_.top, fraction));
        const double ground = scene_.groundElevation({top.x - distance * scene_.camera().azimuthSine,
                                                      top.y - distance * scene_.camera().azimuthCosine});
        return ground > between(top.z, between(start_.foot, end_.foot, fraction), 0.25);
    }

    // From one fraction of the length to another, cut at the depth bands.
    void paintPart(double begin, double end) {
        const PlanPoints face{{begin, between(start_.top, end_.top, begin)},
                              {end, between(start_.top, end_.top, end)},
                              {end, between(start_.foot, end_.foot, end)},
                              {begin, between(start_.foot, end_.foot, begin)}};
        for (const LevelSlice& slice :
             scene_.levelSlices(std::min(face[2].y, face[3].y), std::max(face[0].y, face[1].y))) {
            const PlanPoints ring = clipRingToLevel(clipRingToLevel(face, slice.lower, KeepSide::Above),
                                                    slice.upper, KeepSide::Below);
            if (ring.size() < 3)
                continue;
            ScenePoints corners;
            for (const PlanPoint& corner : ring)
                corners.push_back(pointAt(corner.x, corner.y));
            scene_
                .addFace(corners, color_, hasSeabed() ? color_ : scaleColor(color_, 0.85), 0.5,
                         {.layer = SketchLayer::site,
                          .sublayer = slice.sublayer,
                          .order = 1,
                          .depth = depthOf(slice, meanPoint(ring).x)})
                .item = id_;
        }
    }

    double depthOf(const LevelSlice& slice, double fraction) const {
        if (!hasSeabed())
            return scene_.viewDepth(pointAt(fraction, (slice.lower + slice.upper) / 2));
        // Before the slope that the relief has in place of the step.
        return scene_.viewDepth(pointAt(fraction, slice.upper)) -
               scene_.content().seabed.cell * scene_.camera().elevationCosine;
    }

    static double between(double a, double b, double t) { return a + (b - a) * t; }
    ScenePoint pointAt(double fraction, double elevation) const {
        return {from_.x + fraction * dx_, from_.y + fraction * dy_, elevation};
    }

    SketchScene& scene_;
    const std::string& id_;
    const PlanPoint from_;
    const WallExtent start_;
    const WallExtent end_;
    double dx_;
    double dy_;
    double length_;
    SketchColor color_;
};
} // namespace

void SketchScene::renderWalls() {
    for (const SketchLine& line : content_.lines) {
        if (line.type != SketchLineType::Wall)
            continue;
        const SketchColor color =
            themedColor(options_.theme, colorOption(line.style, "fill", SketchColors::stone));
        for (size_t i = 0; i + 1 < line.points.size(); ++i)
            if (options_.isIso())
                WallFace(*this, line, i, color).paint();
            else
                addWallEdge(*this, line, i, scaleColor(color, 0.6));
    }
}
