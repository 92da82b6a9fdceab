#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// In front of what lies at the same place.
constexpr double depthLead = 0.001;

// Among the depth bands a line would disappear under the areas that it crosses, so in the plan it lies above
// them. In space each segment finds its own place; over a relief by its nearer end, or the ground under that
// end would cover it.
DrawKey segmentKey(const SketchScene& scene, const ScenePoint& from, const ScenePoint& to) {
    const bool isPlan = scene.options().isPlan();
    const double depth = !isPlan && scene.content().hasSeabed()
                             ? std::min(scene.viewDepth(from), scene.viewDepth(to))
                             : scene.viewDepth(lerpPoint3(from, to, 0.5));
    DrawKey key{.layer = SketchLayer::site,
                .sublayer = isPlan ? scene.sublayerAboveBands() : scene.levelIndex(std::max(from.z, to.z)),
                .order = 1,
                .depth = depth - depthLead};
    key.depth = scene.depthBeforeSolids(from, to, key);
    return key;
}

// Not where a picture shows the ground, or a relief other than in a chart: its colours change all the time.
bool isOverDarkGround(const SketchScene& scene, PlanPoint place) {
    const SketchContent& content = scene.content();
    const bool isPainted = content.hasSeabed() && scene.options().theme != SketchTheme::Chart;
    if (isPainted || !content.backgroundFile.empty())
        return false;
    SketchColor ground = scene.depthColor(content.bottomDepth);
    if (content.hasSeabed())
        ground = scene.fillStyleColor(seabedNatureName(content.seabed.natureAt(place.x, place.y)),
                                      content.seabed.depthAt(place.x, place.y));
    else if (const SketchArea* area = scene.depthAreaAt(place))
        ground = scene.fillStyleColor(area->kind, area->depth, area->style);
    return luminance(ground) < 0.3;
}

// From a route down to what lies under it.
void addDropLines(SketchScene& scene, const ScenePoints& points, SketchColor stroke) {
    for (const ScenePoint& point : points) {
        const ScenePoint foot{point.x, point.y, scene.surfaceElevation({point.x, point.y})};
        SketchPrimitive line = makePolylinePrimitive(scene.projectPoints(ScenePoints{point, foot}),
                                                     blendColors(stroke, SketchColors::white, 0.4), 1);
        line.dashOn = line.dashOff = 3;
        DrawKey key{.layer = SketchLayer::site,
                    .sublayer = scene.levelIndex(point.z),
                    .order = 1,
                    .depth = scene.viewDepth(point)};
        key.depth = scene.depthBeforeSolids(point, foot, key);
        scene.addPrimitive(std::move(line), key);
    }
}

// What hides a part of a route lets it shine through, dashed: with a gap one route would look like two. Where
// the route itself is seen, this lies on it in its colour.
void addHiddenParts(SketchScene& scene, const SketchLine& route, const ScenePoints& points) {
    const auto [stroke, width] = scene.lineStyle(route);
    const auto add = [&](const ScenePoints& part, bool isLast) {
        SketchPrimitive line = makePolylinePrimitive(scene.projectPoints(part), stroke, 0.8 * width);
        line.dashOn = 3 * width;
        line.dashOff = 2 * width;
        line.opacity = 0.6;
        line.hasArrowAtEnd = route.hasArrows && isLast;
        scene.addPrimitive(std::move(line),
                           {.layer = SketchLayer::site, .sublayer = scene.sublayerAboveBands() + 1});
    };
    if (!route.isDashed)
        return add(points, true);
    for (size_t i = 1; i < points.size(); ++i) // as its own dashes, which begin anew at each point
        add({points[i - 1], points[i]}, i + 1 == points.size());
}
} // namespace

LineStyle SketchScene::lineStyle(const SketchLine& line, bool isPale) const {
    LineStyle style{SketchColors::ink, 1.5};
    if (line.type == SketchLineType::Route)
        style = {SketchColors::route, std::max(options_.textSize * 0.25, 2.0)};
    else if (line.type == SketchLineType::Contour)
        style = {colorFromRGB24(0x1864AB), 1};
    if (isPale)
        style.stroke = blendColors(style.stroke, SketchColors::white, 0.7);
    style.stroke = colorOption(line.style, "stroke", style.stroke);
    constexpr double greatestWidth = 16384; // pixels, as wide as a canvas can be
    const double width = BaseDictionary::numberForKey(line.style, "width", 0);
    if (width > 0 && width <= greatestWidth)
        style.width = width;
    return style;
}

ScenePoints SketchScene::linePoints(const SketchLine& line) const {
    constexpr double routeHeight = 1; // m above what lies under a route without depths
    ScenePoints points;
    for (const SketchPoint& point : line.points) {
        const double elevation = !std::isnan(point.depth)             ? -point.depth
                                 : line.hasDepth()                    ? -line.depth
                                 : line.type == SketchLineType::Route ? surfaceElevation(point) + routeHeight
                                                                      : groundElevation(point);
        points.push_back({point.x, point.y, elevation});
    }
    if (line.shape == "circle") {
        const ScenePoint center = points.front();
        points.clear();
        for (int i = 0; i <= 48; ++i) {
            const double angle = radians(i * 360.0 / 48);
            points.push_back({center.x + line.radius * std::cos(angle),
                              center.y + line.radius * std::sin(angle), center.z});
        }
    } else if (line.shape == "polygon") {
        points.push_back(points.front());
    }
    return points;
}

void SketchScene::renderLines() {
    std::vector<ScenePoints> pointsOfLines;
    for (const SketchLine& line : content_.lines) {
        pointsOfLines.push_back(line.type == SketchLineType::Wall ? ScenePoints() : linePoints(line));
        if (line.type == SketchLineType::Route)
            addHiddenParts(*this, line, pointsOfLines.back());
    }
    firstLine_ = primitives_.size(); // the hidden parts lie under what follows, and don't count twice
    const bool hasDropLines = options_.isIso() && dictionaryBool(view(), "drop_lines", false);
    for (size_t number = 0; number < content_.lines.size(); ++number) {
        const SketchLine& line = content_.lines[number];
        const ScenePoints& points = pointsOfLines[number];
        if (line.type == SketchLineType::Wall)
            continue;
        if (line.type == SketchLineType::Route)
            keepNamesOff(projectPoints(points));
        for (size_t i = 1; i < points.size(); ++i) {
            const ScenePoint middle = lerpPoint3(points[i - 1], points[i], 0.5);
            const bool isPale =
                line.type != SketchLineType::Route && isOverDarkGround(*this, {middle.x, middle.y});
            const LineStyle style = lineStyle(line, isPale);
            SketchPrimitive segment = makePolylinePrimitive(
                projectPoints(ScenePoints{points[i - 1], points[i]}), style.stroke, style.width);
            if (line.isDashed) {
                segment.dashOn = 3 * style.width;
                segment.dashOff = 2 * style.width;
            }
            segment.hasArrowAtEnd = line.hasArrows && i + 1 == points.size();
            segment.item = line.id;
            addPrimitive(std::move(segment), segmentKey(*this, points[i - 1], points[i]));
        }
        if (hasDropLines && line.type == SketchLineType::Route)
            addDropLines(*this, points, lineStyle(line).stroke);
        if (line.type == SketchLineType::Contour && line.hasDepth()) {
            const ScenePoint& place = points[points.size() / 2];
            const ScreenPoint middle = projectPoint(place);
            addLabel({.x = middle.x,
                      .y = middle.y,
                      .text = depthLabelText(line.depth),
                      .size = 0.8 * options_.textSize,
                      .item = line.id,
                      .opacity = opacityAt(place)});
        }
    }
}
