#include "Sketch/SketchItems.h"

#include "Core/Utility/BaseArray.h"

#include <algorithm>
#include <array>

namespace {
constexpr double greatestCoordinate = 1e6; // m; keeps what is drawn within the range of the polygon library
} // namespace

std::optional<SketchPoint> parseSketchPoint(const PN<BaseObject>& value) {
    if (!BaseObject::hasClass(value, BaseArray::className))
        return std::nullopt;
    const auto* array = static_cast<const BaseArray*>(value.get());
    std::array<double, 4> numbers{NAN, NAN, NAN, NAN};
    size_t count = 0;
    for (const auto& item : BaseArray::items(borrow(array))) {
        numbers[count++] = BaseObject::numberValue(item);
        if (count == numbers.size())
            break;
    }
    if (std::abs(numbers[0]) <= greatestCoordinate && std::abs(numbers[1]) <= greatestCoordinate)
        return SketchPoint{{numbers[0], numbers[1]}, numbers[2], numbers[3]};
    return std::nullopt;
}

std::vector<SketchPoint> parseSketchPoints(const PN<BaseDictionary>& item, KeyRef key) {
    const PN<BaseArray> list = BaseDictionary::arrayForKey(item, key);
    std::vector<SketchPoint> points;
    points.reserve(BaseArray::count(list));
    for (const auto& value : BaseArray::items(list))
        if (const std::optional<SketchPoint> point = parseSketchPoint(value))
            points.push_back(*point);
    return points;
}

PlanPoints planPoints(const std::vector<SketchPoint>& points) {
    return {points.begin(), points.end()};
}

WallExtent SketchLine::wallExtentAt(size_t index) const {
    double top = hasDepth() ? depth : 0, foot = bottom;
    if (index < points.size()) {
        if (!std::isnan(points[index].depth))
            top = points[index].depth;
        if (!std::isnan(points[index].bottom))
            foot = points[index].bottom;
    }
    return {-top, -std::max(foot, top)};
}

bool sketchHasDepthItems(const PN<BaseDictionary>& sketch) {
    const auto items = BaseArray::dictionaries(BaseDictionary::arrayForKey(sketch, "items"));
    return std::any_of(items.begin(), items.end(), [](const auto& item) {
        const PN<BaseString> type = asBaseString(BaseDictionary::objectForKey(item, "type"));
        return type &&
               (type->text() == "wall" ||
                (type->text() == "area" && !std::isnan(BaseDictionary::numberForKey(
                                               item, "depth", NAN, BaseObject::NumberTexts::Accept))));
    });
}
