/*
 * Draws the marks for items of type relief: dashed outlines, slope arrows and depth labels.
 * SketchScene::renderReliefMarks() makes a short-lived ReliefMarks per item, whose render() picks
 * the shape by kind. Lines are projected and styled in lineThrough() and stored by add(). The
 * arrow is only a flag that addArrowheads() turns into a head later, so relief marks have to be
 * added before that.
 */
#include "Core/Utility/BaseArray.h"
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <numbers>

// Thin lines on the plan that tell where the diver shaped the bottom, and how deep.

namespace {
class ReliefMarks {
public:
    ReliefMarks(SketchScene& scene, const NN<BaseDictionary>& item)
        : scene_(scene), item_(item), id_(sketchText(item_, "id")), kind_(sketchText(item_, "kind")) {}

    void render() {
        // A hump without a readable point goes on below and is drawn as an open line through its
        // points, if there are at least two.
        if (kind_ == "hump")
            if (const auto center = parseSketchPoint(BaseDictionary::objectForKey(item_, "point")))
                return renderHump(*center);
        const PlanPoints points = planPoints(parseSketchPoints(item_, "points"));
        if (points.size() < 2)
            return;
        if (kind_ == "slope")
            return renderSlope(points);
        PlanPoints outline = points;
        if (kind_ == "plateau" || kind_ == "hole")
            outline.push_back(points.front());
        addDashedLine(outline);
        // Counted without the closing point: of 3 points the second gets the label, of 2 the last.
        addDepthLabel(points[points.size() / 2], "depth");
    }

private:
    void renderHump(PlanPoint center) {
        const double radius = std::max(BaseDictionary::numberForKey(item_, "radius", 5), 0.5);
        PlanPoints circle;
        // Steps of 10°; the last, at 360°, repeats the first point and closes the ring.
        for (int i = 0; i <= 36; ++i) {
            const double angle = i * std::numbers::pi / 18;
            circle.push_back({center.x + radius * std::sin(angle), center.y + radius * std::cos(angle)});
        }
        addDashedLine(circle);
        addDepthLabel(center, "depth");
    }

    void renderSlope(const PlanPoints& points) {
        // The floor of 2 applies to text sizes below 10: 0.2 * 9 would give 1.8.
        SketchPrimitive arrow = lineThrough(points, std::max(0.2 * scene_.options().textSize, 2.0));
        arrow.hasArrowAtEnd = true;
        add(std::move(arrow));
        addDepthLabel(points.front(), "depth");
        addDepthLabel(points.back(), "to_depth");
    }

    void addDashedLine(const PlanPoints& points) {
        SketchPrimitive line = lineThrough(points, 1.2);
        line.dashOn = 5;
        line.dashOff = 4;
        add(std::move(line));
    }

    SketchPrimitive lineThrough(const PlanPoints& points, double width) const {
        SketchPrimitive line =
            makePolylinePrimitive(scene_.projectPoints(points), colorFromRGB24(0x343A40), width);
        line.opacity = 0.8;
        line.item = id_;
        return line;
    }

    void add(SketchPrimitive line) {
        scene_.addPrimitive(
            std::move(line),
            {.layer = SketchLayer::site, .sublayer = scene_.sublayerAboveBands() + 1, .order = 1});
    }

    void addDepthLabel(PlanPoint point, KeyRef key) {
        const double depth = BaseDictionary::numberForKey(item_, key);
        // NaN means that the item gives no such depth; the line then stays without a label.
        if (std::isnan(depth))
            return;
        const ScreenPoint place = scene_.projectPoint({point.x, point.y, 0});
        scene_.addLabel({.x = place.x,
                         .y = place.y,
                         .text = scene_.depthLabelText(depth),
                         .size = 0.8 * scene_.options().textSize,
                         .item = id_,
                         .isBold = true});
    }

    SketchScene& scene_;
    // Borrowed, so the item must outlive this object. It is declared before id_ and kind_ because
    // they are read from it.
    const NN<BaseDictionary>& item_;
    const std::string id_;
    const std::string kind_;
};
} // namespace

void SketchScene::renderReliefMarks() {
    for (const NN<BaseDictionary>& item : BaseDictionary::dictionariesForKey(sketch_, "items")) {
        const PN<BaseString> type = asBaseString(BaseDictionary::objectForKey(item, "type"));
        if (type && type->text() == "relief")
            ReliefMarks(*this, item).render();
    }
}
