/*
 * Finds how much of a drawing a box on the canvas would hide. The constructor copies boxes and
 * line pieces with their weights out of the scene, and add keeps those that overlap the part of
 * interest. weightUnder then sums up what a box covers. Later drawing doesn't reach this copy, so
 * the scene has to be drawn first.
 */
#include "Sketch/SketchSights.h"

SketchSights::SketchSights(const SketchScene& scene, const CanvasBox& part) : part_(part) {
    for (const CanvasBox& box : scene.reservedBoxes())
        addBox(box, important);
    for (const SketchPrimitive& shape : scene.linesAndMarks())
        if (shape.shape == SketchShape::Text) {
            addBox(textBox(shape), 0.01);
        } else if (shape.shape == SketchShape::Polyline) {
            const CanvasPath& path = shape.paths[0];
            // The path is flat, x and y in turn, and i is the y of a piece's end; a single point
            // gives no piece.
            for (size_t i = 3; i < path.size(); i += 2)
                addLine({path[i - 3], path[i - 2]}, {path[i - 1], path[i]});
        }
    for (const SketchObject& object : scene.content().objects) {
        const double reach = std::max(object.length, object.width) / 2 * scene.camera().scale;
        // Once at the foot and once at the top, so a box over both counts 0.2.
        for (const double height : {0.0, object.height}) {
            const ScreenPoint point =
                scene.projectPoint({object.point.x, object.point.y, height - object.depth});
            addBox({point.x - reach, point.y - reach, point.x + reach, point.y + reach}, 0.1);
        }
    }
}

double SketchSights::weightUnder(const CanvasBox& box, double limit) const {
    double weight = 0;
    for (const Sight& sight : sights_)
        if (sight.box.overlaps(box) && (!sight.isLine || sight.crosses(box))) {
            weight += sight.weight;
            // The sum may stop short of the full one, but not below the limit.
            if (weight >= limit)
                break;
        }
    return weight;
}

// For a line whose box overlaps the other one: whether corners of that lie on both sides.
bool SketchSights::Sight::crosses(const CanvasBox& other) const {
    const auto sideOf = [&](double x, double y) {
        return (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x);
    };
    const auto [least, greatest] =
        std::minmax({sideOf(other.left, other.top), sideOf(other.right, other.top),
                     sideOf(other.left, other.bottom), sideOf(other.right, other.bottom)});
    // Zero means that a corner lies on the line, which counts as crossing.
    return least <= 0 && greatest >= 0;
}

void SketchSights::addLine(PlanPoint from, PlanPoint to) {
    Sight line{.weight = important, .isLine = true, .from = from, .to = to};
    line.box.include(from.x, from.y);
    line.box.include(to.x, to.y);
    add(line);
}

void SketchSights::add(const Sight& sight) {
    if (sight.box.overlaps(part_))
        sights_.push_back(sight);
}
