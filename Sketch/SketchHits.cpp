/*
 * Finds the item under a point in a finished drawing, which is read from dictionaries rather than
 * from the scene. hitTestScenePrimitives goes through the shapes from the last to the first, and
 * HitTest chooses the test by the kind of shape. The tolerance widens lines, circles and text, but
 * not polygons.
 */
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// What lies under a point, in the drawing as the host has it.
class HitTest {
public:
    HitTest(double x, double y, double tolerance) : x_(x), y_(y), tolerance_(tolerance) {}

    // A shape without a kind, or of an unknown one, is never hit.
    bool hits(const PN<BaseDictionary>& shape) const {
        const PN<BaseString> op = asBaseString(BaseDictionary::objectForKey(shape, "op"));
        const std::string_view name = op ? op->text() : std::string_view();
        if (name == "polygon")
            return hitsPolygon(BaseDictionary::arrayForKey(shape, "rings"));
        if (name == "polyline")
            return hitsPolyline(points(BaseDictionary::arrayForKey(shape, "points")),
                                BaseDictionary::numberForKey(shape, "stroke_width", 1));
        if (name == "circle")
            return std::hypot(x_ - BaseDictionary::numberForKey(shape, "x", 0),
                              y_ - BaseDictionary::numberForKey(shape, "y", 0)) <=
                   BaseDictionary::numberForKey(shape, "r", 0) + tolerance_;
        return name == "text" && hitsText(shape);
    }

private:
    static PlanPoints points(const PN<BaseArray>& path) {
        const std::vector<double> numbers = BaseArray::numbers(path);
        PlanPoints result;
        // Takes the numbers in pairs; a last one without a partner is left out.
        for (size_t i = 0; i + 1 < numbers.size(); i += 2)
            result.push_back({numbers[i], numbers[i + 1]});
        return result;
    }

    // The tolerance doesn't count here: a hole is a hole.
    bool hitsPolygon(const PN<BaseArray>& rings) const {
        // Each ring around the point turns the answer over: within the outline and a hole makes
        // two, thus outside.
        bool isInside = false;
        for (const auto& ring : BaseArray::items(rings))
            if (pointInPlanPolygon(points(asBaseArray(ring)), {x_, y_}))
                isInside = !isInside;
        return isInside;
    }

    bool hitsPolyline(PlanPoints path, double strokeWidth) const {
        const MeasuredPolyline line(std::move(path));
        // Half the stroke lies on either side of the line. A path of fewer than two points has an
        // infinite distance and is never hit.
        return nearestOnPolyline(line, {x_, y_}).distance <= strokeWidth * 0.5 + tolerance_;
    }

    // A box around the anchor, whichever side the text goes.
    bool hitsText(const PN<BaseDictionary>& shape) const {
        const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(shape, "text"));
        const double size = BaseDictionary::numberForKey(shape, "size", 10);
        // Wide characters count twice. Four narrow letters at size 10 give a half width of 10 *
        // 0.3 * 4 = 12, a whole text width to each side if a letter takes about 0.6 of the size.
        const auto letters =
            BaseString::characterCount(text) + std::ranges::count_if(TextView(text), beginsWideCharacter);
        const double halfWidth = size * 0.3 * static_cast<double>(letters);
        return std::abs(x_ - BaseDictionary::numberForKey(shape, "x", 0)) <= tolerance_ * 0.5 + halfWidth &&
               std::abs(y_ - BaseDictionary::numberForKey(shape, "y", 0)) <= size * 0.6 + tolerance_ * 0.5;
    }

    const double x_;
    const double y_;
    const double tolerance_;
};
} // namespace

PN<BaseString> hitTestScenePrimitives(const PN<BaseDictionary>& drawing, double x, double y,
                                      double tolerance) {
    const HitTest test(x, y, tolerance);
    auto shapes = BaseDictionary::dictionariesForKey(drawing, "primitives");
    // Where shapes overlap, the later one wins.
    for (auto shape = shapes.rbegin(); shape != shapes.rend(); ++shape) {
        // Frees the temporary objects of each shape at once instead of gathering those of the
        // whole drawing.
        const BaseAutoreleasePool pool;
        PN<BaseString> item = asBaseString(BaseDictionary::objectForKey(*shape, "item"));
        // Shapes without an item are passed over and don't cover what lies below them.
        if (item && test.hits(*shape))
            return item;
    }
    return nullptr;
}
