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

void addWallFace(SketchScene& scene, const SketchLine& wall, size_t index, SketchColor wallColor) {
    const SketchPoint &from = wall.points[index], &to = wall.points[index + 1];
    const WallExtent start = wall.wallExtentAt(index), end = wall.wallExtentAt(index + 1);
    const double dx = to.x - from.x, dy = to.y - from.y, length = std::max(std::hypot(dx, dy), 1e-9);
    // Either side can face the viewer.
    const double light = std::abs(lightOnSide(dy / length, -dx / length));
    const SketchColor color = scaleColor(wallColor, light * 0.15 + 0.8);

    const PlanPoints face{{0, start.top}, {1, end.top}, {1, end.foot}, {0, start.foot}}; // x along the wall
    for (const LevelSlice& slice :
         scene.levelSlices(std::min(start.foot, end.foot), std::max(start.top, end.top))) {
        const PlanPoints ring = clipRingToLevel(clipRingToLevel(face, slice.lower, KeepSide::Above),
                                                slice.upper, KeepSide::Below);
        if (ring.size() < 3)
            continue;
        ScenePoints corners;
        for (const PlanPoint& corner : ring)
            corners.push_back({from.x + corner.x * dx, from.y + corner.x * dy, corner.y});
        const double middle = meanPoint(ring).x;
        const double depth =
            scene.viewDepth({from.x + middle * dx, from.y + middle * dy, (slice.lower + slice.upper) / 2});
        scene
            .addFace(corners, color, scaleColor(color, 0.85), 0.5,
                     {.layer = SketchLayer::site, .sublayer = slice.sublayer, .order = 1, .depth = depth})
            .item = wall.id;
    }
}
} // namespace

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
}
