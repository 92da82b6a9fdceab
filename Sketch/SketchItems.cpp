/*
 * Turns the dictionaries of a sketch into plain structs with usable values. The fromItem methods
 * share the point parsers and numberIn, so a missing value ends up as a default, which for depths
 * is NaN. Marks and objects without a place are refused, whereas areas and lines come back even if
 * their points are empty. Values that depend on others are read after them: a line's bottom after
 * its depth, an object's sections after its own list and pitch. The last two functions look at the
 * whole sketch and judge what it tells about the depth of its ground.
 */
#include "Sketch/SketchItems.h"

#include "Core/Utility/BaseArray.h"

#include <algorithm>
#include <array>

namespace {
constexpr double greatestCoordinate = 1e6; // m; keeps what is drawn within the range of the polygon library

// Without a default a missing number becomes NaN, which the hasDepth methods read as "not given".
double numberIn(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue = NAN) {
    return BaseDictionary::numberForKey(dictionary, key, defaultValue);
}
} // namespace

bool dictionaryBool(const PN<BaseDictionary>& dictionary, KeyRef key, bool defaultValue) {
    const PN<BaseNumber> value = asBaseNumber(BaseDictionary::objectForKey(dictionary, key));
    return value ? value->boolValue() : defaultValue;
}

std::string sketchText(const PN<BaseDictionary>& dictionary, KeyRef key) {
    const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(dictionary, key));
    return text ? std::string(text->text()) : std::string();
}

std::optional<SketchPoint> parseSketchPoint(const PN<BaseObject>& value) {
    // The class is checked first because the static_cast below relies on it.
    if (!BaseObject::hasClass(value, BaseArray::className))
        return std::nullopt;
    const auto* array = static_cast<const BaseArray*>(value.get());
    // NaN stands for what the array lacks: [3, 4, 12] yields a depth of 12 and no bottom, while
    // [3] leaves y at NaN and is refused below.
    std::array<double, 4> numbers{NAN, NAN, NAN, NAN};
    size_t count = 0;
    for (const auto& item : BaseArray::items(borrow(array))) {
        numbers[count++] = BaseObject::numberValue(item);
        // Further elements are ignored. Without this stop a fifth one would be written past the
        // end of the array.
        if (count == numbers.size())
            break;
    }
    // Comparisons with NaN are false, so a missing coordinate fails here just like one that is too
    // great.
    if (std::abs(numbers[0]) <= greatestCoordinate && std::abs(numbers[1]) <= greatestCoordinate)
        return SketchPoint{{numbers[0], numbers[1]}, numbers[2], numbers[3]};
    return std::nullopt;
}

// Since unusable entries are skipped, an index into the result may differ from the one in the
// sketch.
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

PlanPoints reliefPoints(const PN<BaseDictionary>& item) {
    // The single "point" is used whenever "points" yields nothing valid, not just when that key is
    // missing.
    PlanPoints points = planPoints(parseSketchPoints(item, "points"));
    if (points.empty())
        if (const auto point = parseSketchPoint(BaseDictionary::objectForKey(item, "point")))
            points.push_back(*point);
    return points;
}

PlanPoint sketchFrame(const PN<BaseDictionary>& sketch) {
    constexpr double greatestSide = 20000; // m
    const PN<BaseDictionary> frame = BaseDictionary::dictionaryForKey(sketch, "frame");
    const auto side = [&](KeyRef key) {
        // A width of 0 becomes 1 and one of 50000 becomes 20000.
        return std::clamp(BaseDictionary::numberForKey(frame, key, 100, BaseObject::NumberTexts::Accept), 1.0,
                          greatestSide);
    };
    return {side("width"), side("height")};
}

WallExtent SketchLine::wallExtentAt(size_t index) const {
    // Starts with the line's values, which the point's own numbers replace below. An index past
    // the points keeps the line's, and without a depth the top is at the surface.
    double top = hasDepth() ? depth : 0, foot = bottom;
    if (index < points.size()) {
        if (!std::isnan(points[index].depth))
            top = points[index].depth;
        if (!std::isnan(points[index].bottom))
            foot = points[index].bottom;
    }
    // Depths become elevations, hence the signs. The foot can't end up above the top: with a
    // bottom of 15 from the line and a depth of 20 from the point, both are -20.
    return {-top, -std::max(foot, top)};
}

SketchArea SketchArea::fromItem(const PN<BaseDictionary>& item) {
    SketchArea area;
    area.id = sketchText(item, "id");
    area.kind = sketchText(item, "kind");
    area.outline = BoundedPolygon(planPoints(parseSketchPoints(item, "points")));
    area.depth = numberIn(item, "depth");
    area.style = BaseDictionary::dictionaryForKey(item, "style");
    return area;
}

SketchLine SketchLine::fromItem(const PN<BaseDictionary>& item, SketchLineType type) {
    SketchLine line;
    line.id = sketchText(item, "id");
    line.type = type;
    line.shape = sketchText(item, "shape");
    line.points = parseSketchPoints(item, "points");
    // A circle may name its centre as "point". Its x and y are taken over, but not a depth given
    // there.
    if (line.points.empty() && line.shape == "circle")
        if (const auto center = parseSketchPoint(BaseDictionary::objectForKey(item, "point")))
            line.points.push_back({{center->x, center->y}});
    line.hasArrows = dictionaryBool(item, "arrows", type == SketchLineType::Route);
    line.isDashed = dictionaryBool(item, "dashed", type == SketchLineType::Contour);
    line.depth = numberIn(item, "depth");
    line.radius = numberIn(item, "radius", 0);
    // Needs the depth read above: a line at 12 m gets a foot at 22 m, one without a depth gets it
    // at 10 m.
    line.bottom = numberIn(item, "bottom", (line.hasDepth() ? line.depth : 0) + 10);
    line.style = BaseDictionary::dictionaryForKey(item, "style");
    return line;
}

std::optional<SketchMark> SketchMark::fromItem(const PN<BaseDictionary>& item, SketchMarkType type) {
    SketchMark mark;
    mark.id = sketchText(item, "id");
    mark.type = type;
    mark.kind = sketchText(item, "kind");
    mark.text = sketchText(item, "text");
    mark.anchor = sketchText(item, "anchor");
    mark.depth = numberIn(item, "depth");
    // A label that names an anchor may lack a point. It then stays at 0, 0, and the anchor tells
    // where it belongs.
    if (const auto point = parseSketchPoint(BaseDictionary::objectForKey(item, "point"))) {
        mark.point = *point;
        // The item's own "depth" wins; the third number of its point is a substitute.
        if (!mark.hasDepth())
            mark.depth = point->depth;
    } else if (type != SketchMarkType::Label || mark.anchor.empty()) {
        return std::nullopt;
    }
    mark.rotation = numberIn(item, "rotation", 0);
    mark.number = BaseDictionary::intForKey(item, "n");
    mark.strength = numberIn(item, "strength", 0);
    return mark;
}

std::optional<SketchObject> SketchObject::fromItem(const PN<BaseDictionary>& item) {
    SketchObject object;
    object.outline = planPoints(parseSketchPoints(item, "points"));
    // A stated point wins. Otherwise the mean of the outline serves, which takes at least three
    // points.
    if (const auto point = parseSketchPoint(BaseDictionary::objectForKey(item, "point")))
        object.point = *point;
    else if (object.outline.size() > 2)
        object.point = meanPoint(object.outline);
    else
        return std::nullopt;
    object.id = sketchText(item, "id");
    object.kind = sketchText(item, "kind");
    object.depth = numberIn(item, "depth");
    // As in every valid sketch; sites are also printed without being checked.
    constexpr double greatestSide = 2000, greatestGap = 1000;
    const auto side = [&](KeyRef key, double defaultValue) {
        return std::clamp(numberIn(item, key, defaultValue), 0.1, greatestSide);
    };
    object.height = side("height", 2);
    object.length = side("length", 4);
    // The default is a quarter of the clamped length, so the length has to be read first: 40 m
    // gives 10 m, while 0.2 m gives 0.05 m, which is raised to 0.1 m.
    object.width = side("width", object.length * 0.25);
    object.heading = numberIn(item, "heading", 0);
    object.list = numberIn(item, "list", 0);
    object.pitch = numberIn(item, "pitch", 0);
    // Pieces without a list or pitch inherit the object's, so this has to follow those. Fractions
    // are clamped: a "to" of 1.5 becomes 1.
    for (const auto& section : BaseDictionary::dictionariesForKey(item, "sections"))
        object.sections.push_back({.from = std::clamp(numberIn(section, "from", 0), 0.0, 1.0),
                                   .to = std::clamp(numberIn(section, "to", 1), 0.0, 1.0),
                                   .gap = std::clamp(numberIn(section, "gap", 0), 0.0, greatestGap),
                                   .list = numberIn(section, "list", object.list),
                                   .pitch = numberIn(section, "pitch", object.pitch)});
    object.style = BaseDictionary::dictionaryForKey(item, "style");
    return object;
}

bool sketchHasDepthItems(const PN<BaseDictionary>& sketch) {
    const auto items = BaseDictionary::dictionariesForKey(sketch, "items");
    // A wall counts even if it states no depth, an area needs a number there.
    return std::any_of(items.begin(), items.end(), [](const auto& item) {
        const PN<BaseString> type = asBaseString(BaseDictionary::objectForKey(item, "type"));
        return type &&
               (type->text() == "wall" ||
                (type->text() == "area" && !std::isnan(BaseDictionary::numberForKey(
                                               item, "depth", NAN, BaseObject::NumberTexts::Accept))));
    });
}

double usualBottomDepth(const PN<BaseDictionary>& sketch) {
    // Greatest depths, by what they tell: of the ground itself, of reliefs in it, and of other
    // things in the water. Starting with NaN keeps "nothing said" apart from 0 m.
    double ground = NAN, holes = NAN, visited = NAN; // fmax prefers numbers
    for (const auto& item : BaseDictionary::dictionariesForKey(sketch, "items")) {
        const std::string type = sketchText(item, "type");
        const auto include = [&item](double& deepest, KeyRef key) {
            deepest = std::fmax(
                deepest, BaseDictionary::numberForKey(item, key, NAN, BaseObject::NumberTexts::Accept));
        };
        if (type == "area" || type == "contour" || type == "depth") {
            include(ground, "depth");
        } else if (type == "wall") {
            include(ground, "depth");
            include(ground, "bottom");
            // A point may have a deeper foot of its own than the wall as a whole.
            for (const SketchPoint& point : parseSketchPoints(item, "points"))
                ground = std::fmax(ground, point.bottom);
        } else if (type == "relief") {
            include(holes, "depth");
            include(holes, "to_depth");
        } else {
            include(visited, "depth");
            if (const auto point = parseSketchPoint(BaseDictionary::objectForKey(item, "point")))
                visited = std::fmax(visited, point->depth);
            for (const SketchPoint& point : parseSketchPoints(item, "points"))
                visited = std::fmax(visited, point.depth);
        }
    }
    // Where a diver or a wreck is, there is water. In a hole that says nothing about the ground around it.
    if (visited > 0 && !(visited <= holes))
        ground = std::fmax(std::isnan(ground) ? 10 : ground, visited);
    // Ground at 18 m and a wreck at 30 m make 30, but with a relief down to 35 m the result stays
    // 18. A wreck at 6 m and nothing else makes 10. If the one depth given is that of land above
    // the water, the result is 0.
    return std::isnan(ground) ? 10 : std::max(ground, 0.0);
}
