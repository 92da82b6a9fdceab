/*
 * Draws a vertical section of the site onto the canvas of a SketchScene.
 * SketchScene::renderProfile builds a ProfileView, whose constructor gathers the content, measures
 * its extent and fixes the scale; only then can render turn distances and elevations into pixels.
 * Measuring fills the ground samples and the routes that rendering reads later. Rendering in turn
 * records where objects and symbols ended up, so names have to come after both. Inside the view
 * heights are elevations, positive above the water, while marks, objects and drawn items give
 * depths, so the sign changes wherever they enter.
 */
#include "Core/Utility/BaseArray.h"
#include "Sketch/SketchScene.h"
#include "Sketch/SketchSymbols.h"

#include <algorithm>
#include <map>
#include <numbers>

// The site in section: the distance along a line across the page, the depth down the page. The view either
// cuts the plan, along a route or any other line, or holds items of its own, drawn in distances and depths.

namespace {
// Both ends count, so there are 400 equal steps: a section of 100 m is sampled every 0.25 m.
constexpr int sampleCount = 401; // along the section
constexpr double margin = 12;
// Routes have the same order and are added after the surface, so they are drawn over it.
constexpr int32_t waterOrder = 3; // of the surface, above the ground

// The distance is exact, but the point may be moved a hair inwards at the two ends, see
// measurePlan.
struct Sample {
    double distance;
    PlanPoint point;
    double elevation; // of the ground
};

// An item that was drawn into the section; its points are distances and depths.
struct ProfileItem {
    NN<BaseDictionary> item;
    std::string id;
    std::string type;
    std::string kind;
    PlanPoints points;
};

// A route as the section shows it. What lies far beside the section is dashed: other ground lies under it.
struct ProfileRoute {
    // Points into the scene's content, whose lines must stay where they are while the view exists.
    // The two lists below run parallel, one entry for each point of the route.
    const SketchLine* line;
    PlanPoints points; // distances and elevations
    std::vector<bool> isBeside;
};

// Where the name of something drawn goes, see SketchLabel.
struct NamePlace {
    double x;
    double y;
    double lift;
    bool isHazard = false;
    CanvasBox thing{};
};

// Lives for one rendering and holds references into the scene. Its initializers build on one
// another: the route needs the scene's content, the section needs the route and the length needs
// the section. Members are initialized in the order of their declaration, so that order at the end
// of the class must not change.
class ProfileView {
public:
    explicit ProfileView(SketchScene& scene)
        : scene_(scene), options_(scene.options()), content_(scene.content()), items_(readItems(scene)),
          route_(findRoute()), section_(sectionLine()), length_(std::max(section_.length(), 0.001)) {
        if (items_.empty())
            measurePlan();
        else
            measureItems();

        // At least 1 m, so that a flat section at the surface doesn't lead to a division by zero.
        const double range = std::max(top_ - bottom_, 1.0);
        const double wanted =
            BaseDictionary::numberForKey(scene_.settingsWith("exaggeration"), "exaggeration", 0);
        // A wanted value is only capped, so one below 1 flattens the section. Otherwise the depths
        // are to take about 0.35 of the length: 100 m long and 20 m deep gives 0.35 * 100 / 20 =
        // 1.75, while 1000 m and 5 m would give 70 and is held at 30.
        exaggeration_ = wanted > 0 ? std::min(wanted, 50.0) : std::clamp(0.35 * length_ / range, 1.0, 30.0);
        // Leaves a strip below the deepest point, 1.6 m for a range of 20 m. It comes after the
        // exaggeration, which therefore goes by the real range.
        bottom_ -= 0.08 * range;
        // Room for the axis and its figures.
        left_ = 3.5 * options_.textSize + margin;
        // A symbol at the surface is centred one text size above it and is 1.5 high, so it reaches
        // 1 + 0.75 = 1.75 text sizes up, see renderSymbol.
        const double roomForBoats = items_.empty() ? 1.75 * options_.textSize : 0;
        const double above = std::max(margin, roomForBoats);
        const double height = options_.height - above - (2 * options_.textSize + margin);
        const double span = (top_ - bottom_) * exaggeration_;
        // The smaller scale of the two, so that height and width both fit. On a canvas of 400 by
        // 400 with text size 10, the section of 100 m by 20 m gets min(350.5 / 37.8, 341 / 100) =
        // 3.41 pixels per metre. The lower limit keeps the scale positive when the margins use up
        // a tiny canvas.
        scale_ = std::max(std::min(height / span, (options_.width - left_ - margin) / length_), 1e-6);
        // Centres the section in the height that the width left unused.
        upper_ = (height - span * scale_) / 2 + above;
    }

    double exaggeration() const { return exaggeration_; }
    double scale() const { return scale_; }

    // The draw keys settle what covers what, but the calls depend on each other too: objects and
    // symbols enter their places in namePlaces_, and renderName looks there first. Shapes with
    // equal keys also keep the order of these calls.
    void render() {
        renderWater();
        if (items_.empty()) {
            renderGround();
            for (const SketchLine& line : content_.lines)
                if (line.type == SketchLineType::Wall)
                    renderWall(line);
            // Objects and their faces are matched by index, so both lists must have the same
            // order.
            for (size_t number = 0; number < content_.objects.size(); ++number)
                renderObject(content_.objects[number], content_.objectFaces[number]);
            for (const ProfileRoute& route : routes_)
                renderRoute(route);
            for (const SketchMark& mark : content_.marks)
                if (mark.type == SketchMarkType::Symbol)
                    renderSymbol(mark);
            for (const SketchMark& mark : content_.marks)
                if (mark.type == SketchMarkType::Label)
                    renderName(mark);
        } else {
            for (const ProfileItem& item : items_)
                renderItem(item);
        }
        if (options_.hasDecorations)
            renderDecorations();
    }

private:
    // What is shown

    static std::vector<ProfileItem> readItems(const SketchScene& scene) {
        // An item may give a list of points, a single point or both. One without a readable point
        // is dropped, so each item kept has at least one, on which renderItem relies for path[0].
        // When none is left, the view cuts the plan.
        std::vector<ProfileItem> items;
        const PN<BaseArray> list = BaseDictionary::arrayForKey(scene.settingsWith("items"), "items");
        for (const NN<BaseDictionary>& item : BaseArray::dictionaries(list)) {
            PlanPoints points = planPoints(parseSketchPoints(item, "points"));
            if (const auto point = parseSketchPoint(BaseDictionary::objectForKey(item, "point")))
                points.push_back(*point);
            if (!points.empty())
                items.push_back({item, sketchText(item, "id"), sketchText(item, "type"),
                                 sketchText(item, "kind"), std::move(points)});
        }
        return items;
    }

    // The route that the section follows; null without one.
    const SketchLine* findRoute() const {
        // Searched from the back: of several routes with the same id the last one counts. An empty
        // id matches nothing, and a route of fewer than two points can't carry a section.
        const std::string id = sketchText(scene_.settingsWith("route"), "route");
        const auto route =
            std::find_if(content_.lines.rbegin(), content_.lines.rend(), [&](const SketchLine& line) {
                return !id.empty() && line.id == id && line.type == SketchLineType::Route &&
                       line.points.size() >= 2;
            });
        return route == content_.lines.rend() ? nullptr : &*route;
    }

    MeasuredPolyline sectionLine() const {
        if (route_)
            return MeasuredPolyline(planPoints(scene_.linePoints(*route_)));
        // Without a route or given ends the section crosses the middle of the plan over its full
        // width. An end that can't be read keeps this default, and entries after the second are
        // ignored.
        PlanPoints ends{{0, content_.height / 2}, {content_.width, content_.height / 2}};
        const PN<BaseArray> given = BaseDictionary::arrayForKey(scene_.settingsWith("section"), "section");
        if (BaseArray::count(given) >= 2)
            for (uint32_t i = 0; i < 2; ++i)
                if (const auto point = parseSketchPoint(BaseArray::objectAtIndex(given, i)))
                    ends[i] = *point;
        return MeasuredPolyline(std::move(ends));
    }

    // Whole, however far it leads from the section: without its deep part a dive would look shallow. None
    // when it stays away from the section.
    std::optional<ProfileRoute> routeNear(const SketchLine& line) const {
        ProfileRoute route{&line, {}, {}};
        const ScenePoints points = scene_.linePoints(line);
        for (size_t i = 0; i < points.size(); ++i) {
            // The points of the section's own route take their distances by index. The nearest
            // place would be wrong where the route crosses or retraces itself, since a later leg
            // could land on an earlier one. This works because section_ was made from the same
            // points.
            const PolylinePosition position =
                &line == route_ ? PolylinePosition{.along = section_.distances[i], .distance = 0}
                                : nearestOnPolyline(section_, {points[i].x, points[i].y});
            route.points.push_back({position.along, points[i].z});
            route.isBeside.push_back(!isNear(position));
        }
        // One point near the section is enough. Failing that, a long leg may still cross it with
        // both ends far away, which only the search for crossings finds.
        bool isShown = std::ranges::find(route.isBeside, false) != route.isBeside.end();
        if (!isShown)
            forEachCrossing(planPoints(points), [&](size_t, double, double) { isShown = true; });
        return isShown ? std::optional(std::move(route)) : std::nullopt;
    }

    void measurePlan() {
        // The view reaches at least to the stated bottom, and since top_ starts at 0 the water
        // surface is in it too.
        bottom_ = -content_.bottomDepth;
        for (int i = 0; i < sampleCount; ++i) {
            const double distance = i * length_ / (sampleCount - 1);
            // On the frame's border itself an area that ends there is over.
            const double inside = std::clamp(distance, 1e-6 * length_, (1 - 1e-6) * length_);
            const PlanPoint point = interpolateAlongPolyline(section_, inside);
            samples_.push_back({distance, point, scene_.groundElevation(point)});
            top_ = std::max(top_, samples_.back().elevation);
            bottom_ = std::min(bottom_, samples_.back().elevation);
        }
        // Takes in objects that the section doesn't cut as well. One that stands 8 m high at a
        // depth of 5 m raises the top to 3 m above the water.
        for (const SketchObject& object : content_.objects)
            top_ = std::max(top_, object.height - object.depth);
        for (const SketchLine& line : content_.lines)
            if (line.type == SketchLineType::Route)
                if (std::optional<ProfileRoute> route = routeNear(line)) {
                    // Here y is an elevation. A route below the greatest depth of the seabed
                    // doesn't stretch the view any further.
                    for (const PlanPoint point : route->points)
                        bottom_ = std::min(bottom_, std::max(point.y, -SeabedGrid::greatestDepth));
                    routes_.push_back(std::move(*route));
                }
    }

    void measureItems() {
        // Replaces the length of the section line, which has no meaning for drawn items. The
        // constructor derives the exaggeration and scale from it, so it must be final here, and
        // points beyond the given length extend it.
        length_ = std::max(BaseDictionary::numberForKey(scene_.settingsWith("length"), "length", 0), 1.0);
        for (const ProfileItem& item : items_)
            for (const PlanPoint point : item.points) {
                length_ = std::max(length_, point.x);
                top_ = std::max(top_, -point.y);
                bottom_ = std::min(bottom_, -point.y);
            }
    }

    // From the section to the canvas

    double x(double distance) const { return distance * scale_ + left_; }
    // The top of the view lies at upper_, and lower elevations go down the page. In the example of
    // the constructor, 20 m of depth lies 20 * 1.75 * 3.41 = 119 pixels below the surface.
    double y(double elevation) const { return (top_ - elevation) * exaggeration_ * scale_ + upper_; }
    CanvasPath boxPath(double from, double to, double upper, double lower) const {
        return {x(from), y(upper), x(to), y(upper), x(to), y(lower), x(from), y(lower)};
    }
    // Canvas paths are flat: x and y of one point after the other.
    CanvasPath pathOf(const PlanPoints& distancesAndElevations) const {
        CanvasPath path;
        for (const PlanPoint point : distancesAndElevations)
            path.insert(path.end(), {x(point.x), y(point.y)});
        return path;
    }

    // Within the site's layer a plan uses order 0 for the ground, 1 for its outline, 2 for walls
    // and objects, 3 for the surface and routes, and 4 for symbols. Depth stays 0 here, so shapes
    // of equal order are drawn as they were added.
    SketchPrimitive& add(SketchPrimitive shape, int32_t order, std::string item = {}) {
        shape.item = std::move(item);
        return scene_.addPrimitive(std::move(shape), {.layer = SketchLayer::site, .order = order});
    }

    void renderWater() {
        constexpr SketchColor water{0.8965, 0.96, 0.9812};
        // Begins at elevation 0 and not at the top of the view, so what rises out of the water
        // stands before plain paper.
        scene_.addPrimitive(makePolygonPrimitive({boxPath(0, length_, 0, bottom_)}, water),
                            {.layer = SketchLayer::paper});
        add(makePolylinePrimitive({x(0), y(0), x(length_), y(0)}, colorFromRGB24(0x74C0FC), 1.5), waterOrder);
    }

    // Items drawn into the section

    void renderItem(const ProfileItem& item) {
        // Items hold depths; pathOf wants elevations.
        PlanPoints points;
        for (const PlanPoint point : item.points)
            points.push_back({point.x, -point.y});
        CanvasPath path = pathOf(points);
        const PN<BaseDictionary> style = BaseDictionary::dictionaryForKey(item.item, "style");
        const bool isRoute = item.type == "route";
        // An area needs three points and a line two; with fewer the item draws nothing.
        if (item.type == "area" && points.size() >= 3) {
            // An area without a kind is rock. A kind without a colour of its own gets that of the
            // bottom depth, and a fill in the style goes before both.
            const SketchColor fill = scene_.fillStyleColor(
                item.kind.empty() ? std::string_view("rock") : item.kind, content_.bottomDepth, style);
            SketchPrimitive area = makePolygonPrimitive({std::move(path)}, fill);
            area.stroke = scaleColor(fill, 0.7);
            area.strokeWidth = 1;
            add(std::move(area), 1, item.id);
        } else if ((isRoute || item.type == "shape" || item.type == "contour") && points.size() >= 2) {
            SketchPrimitive line = makePolylinePrimitive(
                std::move(path),
                colorOption(style, "stroke", isRoute ? SketchColors::route : SketchColors::ink),
                isRoute ? routeWidth() : 1.5);
            line.hasArrowAtEnd = isRoute;
            add(std::move(line), 2, item.id);
        } else if (item.type == "symbol") {
            scene_.addPrimitives(
                drawSketchSymbol({.kind = item.kind,
                                  .x = path[0],
                                  .y = path[1],
                                  .size = 1.7 * options_.textSize,
                                  .rotation = BaseDictionary::numberForKey(item.item, "rotation", 0),
                                  .number = BaseDictionary::intForKey(item.item, "n"),
                                  .strength = BaseDictionary::numberForKey(item.item, "strength", 0),
                                  .item = item.id}),
                {.layer = SketchLayer::site, .order = 3});
        } else if (item.type == "label") {
            addLabel({path[0], path[1], 0}, sketchText(item.item, "text"), item.id);
        }
    }

    // What the section cuts or comes near to

    void renderGround() {
        // Unless the seabed is smooth, its depth holds up to a sample and then jumps. From -5 m to
        // -6 m at a distance of 10.25 m, the line gets (10.25, -5) and then (10.25, -6), a
        // vertical edge instead of a slope.
        const bool isSmooth = content_.hasSeabed() && content_.seabed.look == SeabedLook::Smooth;
        PlanPoints line;
        for (const Sample& sample : samples_) {
            if (!isSmooth && !line.empty() && line.back().y != sample.elevation)
                line.push_back({sample.distance, line.back().y}); // a step
            line.push_back({sample.distance, sample.elevation});
        }
        const SketchColor color = profileGroundColor(options_.theme);
        // Kept apart from the filled shape, which is closed along the bottom: the dark line is to
        // follow only the upper edge.
        const CanvasPath outline = pathOf(line);
        CanvasPath ground = outline;
        ground.insert(ground.end(), {x(length_), y(bottom_), x(0), y(bottom_)});
        add(makePolygonPrimitive({std::move(ground)}, color), 0);
        add(makePolylinePrimitive(outline, scaleColor(color, 0.55), 1.5), 1);
    }

    // Where a line crosses the section: the index of the point before it, how far from there to the next one
    // as a fraction, and the distance along the section.
    template <class Use>
    void forEachCrossing(const PlanPoints& line, Use use) const {
        // Tries each stretch of the line against each stretch of the section. A crossing at a
        // point shared by two stretches can be reported for both.
        for (size_t j = 1; j < line.size(); ++j)
            for (size_t i = 1; i < section_.points.size(); ++i) {
                const PlanPoint &a = line[j - 1], &b = line[j];
                const PlanPoint &c = section_.points[i - 1], &d = section_.points[i];
                const PlanPoint along{b.x - a.x, b.y - a.y}, across{d.x - c.x, d.y - c.y},
                    way{c.x - a.x, c.y - a.y};
                // Zero for parallel stretches, which have no single crossing, so a line that runs
                // along the section yields none.
                const double denominator = along.x * across.y - along.y * across.x;
                if (std::abs(denominator) < 1e-12)
                    continue;
                // For a line from (0, 0) to (10, 0) and a section stretch from (4, -5) to (4, 5)
                // the denominator is 100, t = 40 / 100 = 0.4 and u = 50 / 100 = 0.5. Both must lie
                // from 0 to 1, or only the prolonged lines meet.
                const double t = (way.x * across.y - way.y * across.x) / denominator;
                const double u = (way.x * along.y - way.y * along.x) / denominator;
                if (std::min({t, 1 - t, u, 1 - u}) >= 0)
                    use(j - 1, t, std::lerp(section_.distances[i - 1], section_.distances[i], u));
            }
    }

    void renderWall(const SketchLine& wall) {
        // In metres: at least 3 m wide in all, and at least 6 pixels when the scale is small.
        const double halfWidth = std::max(3 / scale_, 1.5);
        forEachCrossing(planPoints(wall.points), [&](size_t i, double t, double distance) {
            // The wall's top and foot may differ from point to point, so both are interpolated at
            // the crossing. The next index exists because a crossing lies between two points.
            const WallExtent from = wall.wallExtentAt(i), to = wall.wallExtentAt(i + 1);
            add(makePolygonPrimitive(
                    {boxPath(distance - halfWidth, distance + halfWidth, std::lerp(from.top, to.top, t),
                             std::lerp(from.foot, to.foot, t))},
                    themedColor(options_.theme, SketchColors::stone)),
                2, wall.id);
        });
    }

    // A box for each run of samples that lie inside: a route may cross a wreck several times.
    void renderObject(const SketchObject& object, const std::vector<ObjectFace>& facesInSpace) {
        std::vector<BoundedPolygon> faces; // as seen from above; together they cover what the object covers
        for (const ObjectFace& face : facesInSpace)
            faces.emplace_back(planPoints(face.points));
        const auto isInside = [&](const Sample& sample) {
            return std::ranges::any_of(
                faces, [&](const BoundedPolygon& face) { return pointInBoundedPolygon(face, sample.point); });
        };
        const SketchColor color = themedColor(options_.theme, object.kind == "hull" ? colorFromRGB24(0x8B5A3C)
                                                                                    : SketchColors::stone);
        // Each round finds the next sample inside and the first one after it that is outside, then
        // goes on from there. The box spans the outermost samples inside; std::prev is valid
        // because the run holds at least one.
        for (auto first = samples_.begin();;) {
            first = std::find_if(first, samples_.end(), isInside);
            if (first == samples_.end())
                break;
            const auto end = std::find_if_not(first, samples_.end(), isInside);
            const CanvasBox box{x(first->distance), y(object.height - object.depth),
                                x(std::prev(end)->distance), y(-object.depth)};
            SketchPrimitive shape = makePolygonPrimitive(
                {{box.left, box.top, box.right, box.top, box.right, box.bottom, box.left, box.bottom}},
                color);
            shape.stroke = scaleColor(color, 0.6);
            add(std::move(shape), 2, object.id);
            // try_emplace keeps an existing entry, so an object cut several times is named at its
            // first box.
            namePlaces_.try_emplace(object.id, NamePlace{.x = (box.left + box.right) / 2,
                                                         .y = box.top,
                                                         .lift = 1.2 * options_.textSize,
                                                         .thing = box});
            first = end;
        }
    }

    void renderRoute(const ProfileRoute& route) {
        const LineStyle style = scene_.lineStyle(*route.line);
        // A stretch from point i to the next counts as beside the section if either end does.
        const auto isBeside = [&](size_t i) { return route.isBeside[i] || route.isBeside[i + 1]; };
        // Can't wrap around: routeNear only answers routes with a point near the section or a leg
        // across it, so there is at least one point.
        const size_t last = route.points.size() - 1;
        scene_.keepNamesOff(pathOf(route.points));
        // Joins stretches of the same kind into one line. With only the third of five points
        // beside, stretches 1 and 2 are dashed, which gives lines over the points 0 to 1, 1 to 3
        // and 3 to 4. Neighbours share a point, so the route has no gaps.
        for (size_t first = 0, end = 0; first < last; first = end) {
            end = first + 1;
            while (end < last && isBeside(end) == isBeside(first))
                ++end;
            SketchPrimitive line =
                makePolylinePrimitive(pathOf({route.points.begin() + first, route.points.begin() + end + 1}),
                                      style.stroke, style.width);
            if (route.line->isDashed || isBeside(first)) {
                line.dashOn = 3 * style.width;
                line.dashOff = 2 * style.width;
            }
            // Only the last line ends where the route ends.
            line.hasArrowAtEnd = route.line->hasArrows && end == last;
            add(std::move(line), 3, route.line->id);
        }
    }

    void renderSymbol(const SketchMark& mark) {
        const auto distance = distanceNear(mark.point);
        if (!distance)
            return;
        double elevation = scene_.markElevation(mark);
        // Its own place may lie beside the section over deeper ground, and there the symbol would
        // sink into the ground drawn here.
        if (mark.kind == "current" && !mark.hasDepth()) // flows over the ground that the section shows
            elevation =
                std::max(elevation, scene_.groundElevation(interpolateAlongPolyline(section_, *distance)));
        const double size = 1.5 * options_.textSize;
        const CanvasBox place = freePlace(x(*distance), y(elevation) - options_.textSize, size);
        const double middleX = place.left + size / 2, middleY = place.top + size / 2;
        // Entered with the place that was found, not the one wanted, so that the name follows a
        // symbol moved aside.
        namePlaces_.try_emplace(
            mark.id, NamePlace{middleX, middleY, size / 2 + 0.85 * options_.textSize, mark.kind == "hazard"});
        const DrawKey key{.layer = SketchLayer::site, .order = 4};
        SketchSymbol symbol{.kind = mark.kind,
                            .x = middleX,
                            .y = middleY,
                            .size = size,
                            .number = mark.number,
                            .strength = mark.strength,
                            .item = mark.id};
        // A current along the section turns to the right or left of the page. One that crosses it
        // can't be shown by rotation and gets a drawing of its own.
        if (mark.kind == "current") {
            const PageDirection direction = directionOnPage(*distance, mark.rotation);
            if (direction == PageDirection::Away || direction == PageDirection::Nearer)
                return scene_.addPrimitives(drawCurrentAcross(symbol, direction == PageDirection::Away), key);
            symbol.rotation = direction == PageDirection::Right ? 90 : 270;
        }
        scene_.addPrimitives(drawSketchSymbol(symbol), key);
    }

    // What stands at the same distance, as a boat and its shot line do, stands side by side.
    CanvasBox freePlace(double middleX, double middleY, double size) {
        // Tries its own place, then one step right, one left, two right and two left, with a gap
        // of 1 pixel: a size of 15 moves by 16. If all are taken or off the canvas, it stays at
        // its own place and overlaps. Earlier marks get the better places.
        const auto placeAside = [&](int steps) {
            const double left = middleX - size / 2 + steps * (size + 1), top = middleY - size / 2;
            return CanvasBox{left, top, left + size, top + size};
        };
        CanvasBox place = placeAside(0);
        for (const int steps : {0, 1, -1, 2, -2})
            if (const CanvasBox free = placeAside(steps);
                free.left >= 0 && free.right <= options_.width &&
                std::ranges::none_of(symbols_,
                                     [&](const CanvasBox& other) { return free.overlaps(other); })) {
                place = free;
                break;
            }
        symbols_.push_back(place);
        scene_.reserveBox(place);
        return place;
    }

    // At what it names, else at its own place.
    void renderName(const SketchMark& name) {
        // An anchor that was drawn gives its place on the canvas directly. Otherwise a point of
        // the plan is needed, and the name is dropped if that lies too far from the section. A
        // name without anchor and depth lies on the ground.
        const auto place = namePlaces_.find(name.anchor);
        std::optional<ScenePoint> point;
        if (name.anchor.empty())
            point = {name.point.x, name.point.y,
                     name.hasDepth() ? -name.depth : scene_.groundElevation(name.point)};
        else if (place != namePlaces_.end())
            return addLabel(place->second, name.text, name.id);
        else if (std::ranges::count(content_.objects, name.anchor, &SketchObject::id) == 0)
            point = scene_.itemAnchor(name.anchor); // an object beside the section isn't named either
        if (const auto distance = point ? distanceNear({point->x, point->y}) : std::nullopt)
            addLabel({x(*distance), y(point->z), 1.2 * options_.textSize}, name.text, name.id);
    }

    // Where something that moves over the plan goes in the section: to whichever of the four it is nearest.
    enum class PageDirection : uint8_t { Away, Right, Nearer, Left };
    // Counts quarter turns clockwise from the section's direction, which points right on the page.
    // The remainder lies from -2 to 2, and adding 5 fits it to the order of the enum: 0 gives 5 %
    // 4 = 1, Right; 1 gives Nearer; -1 gives Away; both 2 and -2 give Left. With a section to the
    // east, a current to the north is -1 and flows away.
    PageDirection directionOnPage(double distance, double bearing) const {
        const PlanPoint along = directionAt(distance);
        // x comes first so that the angle runs clockwise from the y axis, as bearings do.
        const double sectionBearing = std::atan2(along.x, along.y);
        const double quarters = (radians(bearing) - sectionBearing) / (std::numbers::pi / 2);
        return static_cast<PageDirection>(std::lround(std::remainder(quarters, 4) + 5) % 4);
    }

    // In which direction of the plan the section leads there, 1 m long.
    PlanPoint directionAt(double distance) const {
        const PlanPoint from = interpolateAlongPolyline(section_, distance - 0.001 * length_);
        const PlanPoint to = interpolateAlongPolyline(section_, distance + 0.001 * length_);
        // The lower limit avoids a division by zero where both points coincide.
        const double length = std::max(std::hypot(to.x - from.x, to.y - from.y), 1e-9);
        return {(to.x - from.x) / length, (to.y - from.y) / length};
    }

    // Where along the section a point of the plan belongs; none when it lies too far from it.
    std::optional<double> distanceNear(PlanPoint point) const {
        const PolylinePosition position = nearestOnPolyline(section_, point);
        return isNear(position) ? std::optional(position.along) : std::nullopt;
    }
    bool isNear(const PolylinePosition& position) const {
        // 30 m for a section of 200 m, but never less than 10 m. Routes, symbols and names share
        // this limit.
        return position.distance <= std::max(0.15 * length_, 10.0);
    }

    double routeWidth() const { return std::max(0.25 * options_.textSize, 2.0); }
    void addLabel(const NamePlace& place, std::string text, std::string item) {
        scene_.addLabel({.x = place.x,
                         .y = place.y,
                         .lift = place.lift,
                         .thing = place.thing,
                         .text = std::move(text),
                         .size = options_.textSize,
                         .item = std::move(item),
                         .isBold = true,
                         .isHazard = place.isHazard});
    }

    // The axis of depths and the scale bar

    void renderDecorations() {
        constexpr DrawKey key{.layer = SketchLayer::decorations};
        const auto addLine = [&](CanvasPath path, double width) {
            scene_.addPrimitive(makePolylinePrimitive(std::move(path), SketchColors::ink, width), key);
        };
        const auto addText = [&](double textX, double textY, std::string text, TextAnchor anchor) {
            SketchPrimitive label =
                makeTextPrimitive(textX, textY, std::move(text), 0.8 * options_.textSize, SketchColors::ink);
            label.anchor = anchor;
            scene_.addPrimitive(std::move(label), key);
        };

        const double axis = x(0) - 4;
        addLine({axis, y(0), axis, y(bottom_)}, 1.2);
        // Keeps the strip from the canvas edge to the axis taken.
        scene_.reserveBox({0, y(0), axis, y(bottom_)}); // the depths beside it
        const double step = niceStep(std::max(-bottom_, 1.0) / 5);
        double roomForText = y(0); // begins there: some figures are left out of a low section
        // Each depth is multiplied out, so rounding errors don't add up, and the small allowance
        // keeps a tick that falls right on the bottom.
        for (int i = 0; - i * step >= bottom_ - 1e-6; ++i) {
            const double tick = y(-i * step);
            addLine({axis - 4, tick, axis, tick}, 1.2);
            // The tick stays; only its figure is left out when it would come within a text size of
            // the last one written.
            if (tick < roomForText)
                continue;
            addText(axis - 6, tick, scene_.depthLabelText(i * step), TextAnchor::End);
            roomForText = tick + options_.textSize;
        }

        // About a quarter of the section, rounded to a convenient figure. The bar measures
        // distances only, as depths are drawn exaggerated.
        const double bar = niceStep(0.25 * length_), base = options_.viewport.bottom - margin;
        addLine({x(0), base - 4, x(0), base, x(bar), base, x(bar), base - 4}, 1.5);
        addText(x(bar / 2), base - 0.8 * options_.textSize, scene_.distanceLabelText(bar),
                TextAnchor::Middle);
    }

    SketchScene& scene_;
    const SketchOptions& options_;
    const SketchContent& content_;
    const std::vector<ProfileItem> items_; // without any the plan is cut
    const SketchLine* const route_;
    const MeasuredPolyline section_;
    std::vector<Sample> samples_;
    std::vector<ProfileRoute> routes_;
    std::vector<CanvasBox> symbols_;
    // The keys are views of ids held by the scene's content and must not outlive them.
    std::map<std::string_view, NamePlace> namePlaces_; // of the symbols and the cut objects

    double length_;  // metres
    double top_ = 0; // elevations
    double bottom_ = 0;
    double exaggeration_ = 1;
    double scale_ = 1; // pixels per metre
    double left_ = 0;  // where the section begins on the canvas
    double upper_ = 0;
};
} // namespace

// The camera takes over the exaggeration and scale after the view has measured and before anything
// is added, so the scene holds the section's values while it is drawn.
void SketchScene::renderProfile() {
    renderPaper();
    ProfileView profile(*this);
    camera_.exaggeration = profile.exaggeration();
    camera_.scale = profile.scale();
    profile.render();
}
