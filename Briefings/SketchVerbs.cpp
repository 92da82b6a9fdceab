/*
 * Answers a host's requests about dive-site sketches: making one, shaping its relief, drawing it,
 * finding what lies at a point, and reading depths. Each handler reads its parameters from the
 * ApiHandlerContext, refuses by naming the parameters at fault, and otherwise puts its outcome
 * into the answer or result. Verbs that change a sketch work on the copy in SketchParameter, which
 * pairs the dictionary with its decoded SeabedGrid; the grid has to be encoded back by answer()
 * before the change shows. Verbs that draw or project also go through Canvas, which reads the
 * picture's size and settings and logs unknown names.
 */
#include "Briefings/DiveBriefingsTarget.h"
#include "Sketch/SeabedBrush.h"
#include "Sketch/SeabedTemplates.h"
#include "Sketch/SketchChecks.h"
#include "Sketch/SketchScene.h"
#include "Sketch/StrokeShapes.h"

#include <algorithm>
#include <unordered_map>

// These store nothing: a verb that changes a sketch answers the changed one. What doesn't pass the checks, or
// lies out of range, is refused as a whole.

namespace {
// limitedPoints turns a longer list into null, which its callers refuse; usablePoints merely stops
// taking points once it has this many.
constexpr uint32_t maximumPoints = 10'000;
constexpr double greatestCoordinate = 100'000; // m

// The default is NaN so that a caller can tell a missing number from a given 0. Numbers written as
// text count, too.
double number(const ApiHandlerContext& context, KeyRef key, double defaultValue = NAN) {
    return BaseDictionary::numberForKey(context.parameters, key, defaultValue,
                                        BaseObject::NumberTexts::Accept);
}

// Points from the host

// The first two numbers of an element, NaN for what is none; nothing for an element that is no pair.
std::optional<PlanPoint> pairOf(const PN<BaseObject>& element) {
    // Further numbers of an element are ignored: [3, 4, 9] gives (3, 4), while [3] gives nothing.
    const PN<BaseArray> array = asBaseArray(element);
    if (BaseArray::count(array) < 2)
        return std::nullopt;
    const auto coordinate = [&](uint32_t index) {
        return BaseObject::doubleValue(asBaseNumber(BaseArray::objectAtIndex(array, index)));
    };
    return PlanPoint{coordinate(0), coordinate(1)};
}

PN<BaseArray> pointsOf(const ApiHandlerContext& context) {
    return BaseDictionary::arrayForKey(context.parameters, "points");
}

// Null for no list or for one that is too long.
PN<BaseArray> limitedPoints(const ApiHandlerContext& context) {
    const PN<BaseArray> points = pointsOf(context);
    return BaseArray::count(points) <= maximumPoints ? points : nullptr;
}

// Those that can be used; the others are left out.
PlanPoints usablePoints(const PN<BaseArray>& list) {
    PlanPoints points;
    for (const auto& element : BaseArray::items(list)) {
        const auto pair = pairOf(element);
        // Comparisons with NaN are false, so the two range checks also drop pairs with a
        // coordinate that is no number.
        if (pair && points.size() < maximumPoints && std::abs(pair->x) <= greatestCoordinate &&
            std::abs(pair->y) <= greatestCoordinate)
            points.push_back(*pair);
    }
    return points;
}

// Callers sort out NaN beforehand, as clamping has no sensible outcome for it.
double clampedCoordinate(double value) {
    return std::clamp(value, -greatestCoordinate, greatestCoordinate);
}

// The sketch of a request

// A copy that the verb may change, with its relief, if any. Only its own keys are copied.
struct SketchParameter {
    // Leaves sketch null when there is none or when the check reports an error. Handlers therefore
    // test the object itself before they touch seabed.
    explicit SketchParameter(const ApiHandlerContext& context) {
        const PN<BaseDictionary> given = BaseDictionary::dictionaryForKey(context.parameters, "sketch");
        if (!given)
            return;
        const auto errors = makeObject<BaseDictionary>();
        validateSketch(given, "", errors, &seabed);
        if (BaseDictionary::count(errors) > 0)
            return;
        // The request's own dictionary stays as it was when answer() or moveAreasToSeabed() sets
        // keys. Nested objects are still shared and have to be copied before they are changed.
        sketch = makeObject<BaseDictionary>(CopyMode::Shared, *given);
        if (seabed)
            seabed->coverFrame();
    }
    explicit operator bool() const { return static_cast<bool>(sketch); }

    // A new relief, made from the sketch.
    void makeSeabed(double cell, SeabedLook look, double step) {
        // Replaces any relief the sketch already had, so whoever needs the old cells must copy
        // them first, as enlargeCells does.
        seabed = SeabedGrid::makeFromSketch(sketch, cell);
        seabed->look = look;
        seabed->step = step;
        for (float& depth : seabed->depths) // else what only rounds them would count as a change
            depth = SeabedGrid::storableDepth(depth);
    }
    // One that reaches as far as the sketch, with the natures and depths of the old one.
    void enlargeCells() {
        // Copied because makeSeabed overwrites the member. Old and new cells are matched by the
        // place of their centres and not by index, since the two grids can differ in extent and
        // cell size.
        const SeabedGrid old = *seabed;
        makeSeabed(0, old.look, old.step);
        for (size_t index = 0; index < seabed->cellCount(); ++index) {
            const PlanPoint place = seabed->centerOfCell(index);
            seabed->nature[index] = old.natureAt(place.x, place.y);
            seabed->setDepth(index, old.depthAt(place.x, place.y));
        }
    }
    // The relief takes the place of the areas with a depth, but for those that lie between its cells'
    // centres. A name that belongs to one goes to its middle.
    void moveAreasToSeabed() {
        // Needs a relief that was already made from the sketch: the areas are removed here, and
        // makeFromSketch could no longer find them afterwards.
        std::unordered_map<std::string, PlanPoint> middles; // by the areas' ids
        // Tells whether an item is to be removed and, on the way, notes the middle of each removed
        // area. The map is captured by reference, so copies of this predicate made by erase_if
        // still fill the same one.
        const auto goesToSeabed = [&](const PN<BaseDictionary>& item) {
            if (sketchText(item, "type") != "area" || !BaseDictionary::objectForKey(item, "depth"))
                return false;
            const PlanPoints outline = planPoints(parseSketchPoints(item, "points"));
            // Fewer than three points enclose nothing: the item goes, without a middle for labels
            // to move to.
            if (outline.size() < 3)
                return true;
            // An area that catches no cell centre left no trace in the relief, so it stays an item
            // of its own.
            if (seabed->cellsInside(outline).empty())
                return false;
            // A square from (0, 0) to (60, 60) notes (30, 30). With duplicate ids the first one
            // counts, as emplace doesn't overwrite.
            middles.emplace(sketchText(item, "id"), meanPoint(outline));
            return true;
        };
        std::vector<Owned<BaseDictionary>> items = BaseDictionary::dictionariesForKey(sketch, "items");
        std::erase_if(items, goesToSeabed);
        const auto list = makeObject<BaseArray>();
        for (Owned<BaseDictionary>& item : items) {
            const std::string anchor = sketchText(item, "anchor");
            // The lookup comes after the removal is complete, so a label is found a place even if
            // it stands before its area in the list.
            const auto middle = middles.find(anchor);
            // An area with an empty id is noted under the empty text; without the test for an
            // empty anchor, labels that belong to nothing would jump to it.
            if (sketchText(item, "type") == "label" && !anchor.empty() && middle != middles.end()) {
                // The item is still shared with the request, so it is copied before its anchor is
                // exchanged for a fixed point.
                item = makeObject<BaseDictionary>(CopyMode::Shared, *item);
                item->removeObjectForKey("anchor");
                item->setObjectForKey(BaseArray::arrayWithObjects({middle->second.x, middle->second.y}),
                                      "point");
            }
            list->addObject(item);
        }
        sketch->setObjectForKey(list, "items");
    }

    // Requires both sketch and seabed. Without encode() the host would get back the relief it
    // sent, as brushes and templates change only the decoded grid.
    void answer(const ApiHandlerContext& context) const {
        sketch->setObjectForKey(seabed->encode(), "seabed");
        context.answer->setObjectForKey(sketch, "sketch");
    }

    Owned<BaseDictionary> sketch; // null when the request has none, or one that doesn't pass the checks
    std::optional<SeabedGrid> seabed;
};

// Drawing and finding

struct Canvas {
    // Reading also logs: names outside these lists are reported as misspelt but don't make the
    // request fail. A parameter added to a view, to the options or to a verb that draws has to be
    // added here as well. The first list covers scene, hit_test and locate together.
    explicit Canvas(ApiHandlerContext& context)
        : width(number(context, "width", 0)), height(number(context, "height", 0)),
          view(BaseDictionary::dictionaryForKey(context.parameters, "view")),
          options(BaseDictionary::dictionaryForKey(context.parameters, "options")) {
        context.logOthersThan(
            {"sketch", "width", "height", "view", "options", "x", "y", "tolerance", "points"},
            context.parameters);
        context.logOthersThan({"kind", "theme", "azimuth", "elevation", "exaggeration", "water_surface",
                               "depth_ruler", "drop_lines", "route", "section", "items", "length"},
                              view);
        context.logOthersThan({"theme", "units", "decorations", "full_legend", "font_scale", "selection",
                               "viewport", "detail", "photos", "strings", "on_paper",
                               // as a view has them
                               "exaggeration", "route", "section", "items", "length"},
                              options);
    }
    // A missing width or height was read as 0 and so fails here.
    bool isValid() const { return isWithin(width, 16, 16384) && isWithin(height, 16, 16384); }

    double width;
    double height;
    PN<BaseDictionary> view;
    PN<BaseDictionary> options;
};

// Null, and the request is refused, when its parameters are of no use.
PN<BaseDictionary> drawScene(ApiHandlerContext& context) {
    // Works on the request's own dictionary, without SketchParameter's copy, because drawing puts
    // nothing into it.
    const PN<BaseDictionary> sketch = BaseDictionary::dictionaryForKey(context.parameters, "sketch");
    // Built before the checks, so that misspelt names reach the log even when the request is then
    // refused.
    const Canvas canvas(context);
    const auto errors = makeObject<BaseDictionary>();
    validateSketch(sketch, "", errors);
    if (!sketch || BaseDictionary::count(errors) > 0)
        context.rejectParameters({"sketch"});
    else if (!canvas.isValid())
        context.rejectParameters({"width", "height"});
    // From here on the sketch is known to exist, which nonNull() relies on.
    if (!context.rejected.empty())
        return nullptr;
    const PN<BaseDictionary> drawing =
        renderSketchScene(sketch.nonNull(), canvas.view, canvas.width, canvas.height, canvas.options);
    if (!drawing) // it would have too many shapes
        context.rejectParameters({"sketch"});
    return drawing;
}

void scene(ApiHandlerContext& context) {
    // On null the refusal is already recorded in the context, so nothing is left to do.
    if (const PN<BaseDictionary> drawing = drawScene(context))
        context.result = drawing;
}

void hitTest(ApiHandlerContext& context) {
    const double x = number(context, "x"), y = number(context, "y");
    // Checked before the drawing, which is the costly part.
    if (std::isnan(x) || std::isnan(y))
        return context.rejectParameters({"x", "y"});
    // Tests against the same primitives that scene would answer for these parameters, so the host
    // has to send the size, view and options of the picture it shows.
    if (const PN<BaseDictionary> drawing = drawScene(context))
        context.answer->setObjectForKey(
            hitTestScenePrimitives(drawing, x, y, number(context, "tolerance", 8)), "item");
}

void locate(ApiHandlerContext& context) {
    const SketchParameter parameter(context);
    const PN<BaseArray> points = limitedPoints(context);
    const Canvas canvas(context);
    if (!parameter || !points || !canvas.isValid())
        return context.rejectParameters({"sketch", "points", "width", "height"});
    std::vector<double> coordinates;
    for (const auto& element : BaseArray::items(points)) {
        // An element that is no pair becomes two NaN instead of being skipped: [[1, 2], [5], [3,
        // 4]] gives 1, 2, NaN, NaN, 3, 4. Skipping it would shift the places of those behind it.
        const PlanPoint pair = pairOf(element).value_or(PlanPoint{NAN, NAN});
        coordinates.insert(coordinates.end(), {pair.x, pair.y});
    }
    context.answer->setObjectForKey(locateScenePoints(parameter.sketch, canvas.view, canvas.width,
                                                      canvas.height, coordinates, canvas.options),
                                    "points");
}

void depthAt(ApiHandlerContext& context) {
    const SketchParameter parameter(context);
    const PN<BaseArray> points = limitedPoints(context);
    if (!parameter || !points)
        return context.rejectParameters({"sketch", "points"});
    std::vector<double> coordinates; // a pair for each element, so that the answer lines up with the request
    for (const auto& element : BaseArray::items(points)) {
        const PlanPoint pair = pairOf(element).value_or(PlanPoint{0, 0});
        // Out-of-range coordinates are moved to the limit and not refused: [250000, 10] is looked
        // up at (100000, 10), and an unusable number at 0.
        for (const double coordinate : {pair.x, pair.y})
            coordinates.push_back(std::isnan(coordinate) ? 0 : clampedCoordinate(coordinate));
    }
    context.answer->setObjectForKey(SketchScene::depthsAt(parameter.sketch, coordinates), "depths");
}

void depthRange(ApiHandlerContext& context) {
    SketchParameter parameter(context);
    if (!parameter)
        return context.rejectParameters({"sketch"});
    // Start values in the wrong order mean that no depth was found yet; lowest <= greatest holds
    // only after the first include.
    double lowest = INFINITY, greatest = -INFINITY;
    const auto include = [&](double depth) {
        // Also keeps out the NaN of a missing key, which would otherwise spoil the minimum and
        // maximum.
        if (depth >= 0) {
            lowest = std::min(lowest, depth);
            greatest = std::max(greatest, depth);
        }
    };
    const auto includeKey = [&](const PN<BaseDictionary>& dictionary, KeyRef key) {
        include(
            std::clamp(BaseDictionary::numberForKey(dictionary, key, NAN, BaseObject::NumberTexts::Accept),
                       SeabedGrid::shallowestDepth, SeabedGrid::greatestDepth));
    };
    // With a relief, the range comes from its cells after the sketch's items were applied to them.
    // This happens on the decoded grid only and isn't answered.
    if (parameter.seabed) {
        parameter.seabed->fitFrame();
        parameter.seabed->applySketchItems(parameter.sketch);
        std::ranges::for_each(parameter.seabed->depths, include);
    } else {
        for (const auto& item : BaseDictionary::dictionariesForKey(parameter.sketch, "items")) {
            const std::string_view type = asBaseString(BaseDictionary::objectForKey(item, "type"))->text();
            // Without a relief, only the depths written on these kinds of item and the sketch's
            // bottom count.
            if (type == "area" || type == "depth" || type == "contour" || type == "wall") {
                includeKey(item, "depth");
                includeKey(item, "bottom");
            }
        }
        // A given bottom always counts. The usual one is added only if some item had a depth, so a
        // sketch without depths isn't given a range that nobody entered.
        if (BaseDictionary::objectForKey(parameter.sketch, "bottom"))
            includeKey(parameter.sketch, "bottom");
        else if (lowest <= greatest)
            include(std::min(usualBottomDepth(parameter.sketch), SeabedGrid::greatestDepth));
    }
    // Rounded to half metres: 3.3 becomes 3.5 and 17.8 becomes 18. Without depths the answer has
    // neither key.
    if (lowest <= greatest)
        context.answer->setObjectsForKeys(
            {{"min", std::round(2 * lowest) / 2}, {"max", std::round(2 * greatest) / 2}});
}

// Making and changing

void newSketch(ApiHandlerContext& context) {
    const double width = number(context, "width", 200), height = number(context, "height", 200);
    if (!isWithin(width, 1, 20000) || !isWithin(height, 1, 20000))
        return context.rejectParameters({"width", "height"});
    context.answer->setObjectForKey(makeNewSketch(width, height), "sketch");
}

void makeSeabed(ApiHandlerContext& context) {
    SketchParameter parameter(context);
    const double cell = number(context, "cell", 0), step = number(context, "step", 1);
    if (!parameter)
        return context.rejectParameters({"sketch"});
    // 0 stands for a cell size that wasn't given and is passed on as it is; other sizes have to
    // lie within the range.
    if (!(cell == 0 || isWithin(cell, 0.5, 100)))
        return context.rejectParameters({"cell"});
    if (!isWithin(step, 0.5, 5))
        return context.rejectParameters({"step"});
    const PN<BaseString> look = asBaseString(BaseDictionary::objectForKey(context.parameters, "look"));
    // The relief has to be made first, while the areas are still in the sketch to shape it; only
    // then may they be moved.
    parameter.makeSeabed(cell, valueNamed(look, SeabedLook::Blocks), step);
    parameter.moveAreasToSeabed();
    parameter.answer(context);
}

void applySeabedTemplate(ApiHandlerContext& context) {
    SketchParameter parameter(context);
    const PN<BaseString> name = asBaseString(BaseDictionary::objectForKey(context.parameters, "template"));
    if (!parameter || !name)
        return context.rejectParameters({"sketch", "template"});
    // A sketch without relief gets one on the spot, with its areas taken in, so that the template
    // has cells to work on. An existing relief is kept.
    if (!parameter.seabed) {
        parameter.makeSeabed(0, SeabedLook::Smooth, 1);
        parameter.moveAreasToSeabed();
    }
    const auto changed = parameter.seabed->applyTemplate(
        name, BaseDictionary::dictionaryForKey(context.parameters, "parameters"),
        usablePoints(pointsOf(context)));
    // Refused before answer(), so a template that can't be applied hands back no half-changed
    // sketch.
    if (!changed)
        return context.rejectParameters({"template"});
    parameter.answer(context);
    context.answer->setObjectForKey(*changed, "changed");
}

// None, and the request is refused, when the brush doesn't know what to do.
std::optional<SeabedStroke> readStroke(ApiHandlerContext& context) {
    // Reads all parameters first and then checks them one after the other, so a refusal names the
    // first problem only. Amount and strength are forced into their range, an amount of 250
    // becoming 100, whereas radius and depth are refused outside theirs.
    const auto brush =
        seabedBrushFromName(asBaseString(BaseDictionary::objectForKey(context.parameters, "op")));
    SeabedStroke stroke{
        .points = usablePoints(limitedPoints(context)),
        .radius = number(context, "radius", 0),
        .depth = number(context, "depth"),
        .amount = std::clamp(number(context, "amount", 1), 0.0, 100.0),
        .strength = std::clamp(number(context, "strength", 0.5), 0.0, 1.0),
    };
    // Depth keeps its NaN when missing, since some brushes can do without it and others can't.
    const bool hasDepth = !std::isnan(stroke.depth);
    const auto refuse = [&](std::initializer_list<KeyRef> names) {
        context.rejectParameters(names);
        return std::nullopt;
    };
    if (!brush)
        return refuse({"op"});
    if (stroke.points.empty())
        return refuse({"points"});
    if (!isWithin(stroke.radius, 0, 20000))
        return refuse({"radius"});
    if (hasDepth && !isWithin(stroke.depth, SeabedGrid::shallowestDepth, SeabedGrid::greatestDepth))
        return refuse({"depth"});
    stroke.op = *brush;
    // Without to_depth, the stroke ends at the depth it starts with: a depth of 12 alone gives 12
    // at both ends.
    stroke.toDepth = std::clamp(number(context, "to_depth", hasDepth ? stroke.depth : 0),
                                SeabedGrid::shallowestDepth, SeabedGrid::greatestDepth);
    if (const auto nature = asBaseString(BaseDictionary::objectForKey(context.parameters, "nature")))
        stroke.nature = seabedNatureFromName(nature);

    // A brush added to SeabedBrush that can't work without a depth belongs in this list, or it
    // would be applied with NaN.
    const bool needsDepth = stroke.op == SeabedBrush::Paint || stroke.op == SeabedBrush::Flatten ||
                            stroke.op == SeabedBrush::Slope;
    if (needsDepth && !hasDepth)
        return refuse({"depth"});
    if (stroke.op == SeabedBrush::Nature && !stroke.nature)
        return refuse({"nature"});
    // Fill may set the depth, the nature or both, so it is refused only when neither is there.
    if (stroke.op == SeabedBrush::Fill && !hasDepth && !stroke.nature)
        return refuse({"depth", "nature"});
    return stroke;
}

void editSeabed(ApiHandlerContext& context) {
    SketchParameter parameter(context);
    // Unlike templates and depth items, a brush doesn't make a relief of its own; the host calls
    // make_seabed first.
    if (!parameter || !parameter.seabed)
        return context.rejectParameters({"sketch"});
    const std::optional<SeabedStroke> stroke = readStroke(context);
    // readStroke has already recorded the refusal.
    if (!stroke)
        return;
    const uint32_t changed = parameter.seabed->applyBrush(*stroke);
    parameter.answer(context);
    context.answer->setObjectForKey(changed, "changed");
}

void shapeFromDepths(ApiHandlerContext& context) {
    SketchParameter parameter(context);
    if (!parameter)
        return context.rejectParameters({"sketch"});
    // Either a new relief is made or one that falls short of the frame is enlarged, so that depth
    // items near the edge meet cells, too.
    if (!parameter.seabed) // the areas stay: they shape the new relief, too
        parameter.makeSeabed(0, SeabedLook::Smooth, 1);
    else if (!parameter.seabed->reachesFrame())
        parameter.enlargeCells();
    // When the items yield no shape, the request is refused, and the relief made or enlarged above
    // is dropped with the copy.
    if (!parameter.seabed->fromDepthItems(parameter.sketch))
        return context.rejectParameters({"sketch"});
    parameter.answer(context);
}

void snapShape(ApiHandlerContext& context) {
    const PN<BaseArray> points = limitedPoints(context);
    if (!points)
        return context.rejectParameters({"points"});
    std::vector<double> coordinates;
    // Unusable elements are left out here, without placeholders: the suggestions concern the
    // outline as a whole, and an invented point would bend it.
    for (const auto& element : BaseArray::items(points))
        if (const auto pair = pairOf(element); pair && !std::isnan(pair->x) && !std::isnan(pair->y))
            coordinates.insert(coordinates.end(), {clampedCoordinate(pair->x), clampedCoordinate(pair->y)});
    const bool isClosed = BaseDictionary::boolForKey(context.parameters, "closed");
    context.answer->setObjectForKey(snapShapeSuggestions(coordinates, isClosed), "suggestions");
}
} // namespace

// Binds the handlers to the names hosts call them by; a changed name breaks those hosts.
void DiveBriefingsTarget::addSketchVerbs() {
    addAPI("new_sketch"_S, newSketch);
    addAPI("make_seabed"_S, makeSeabed);
    addAPI("seabed_templates"_S, [](ApiHandlerContext& context) {
        context.answer->setObjectForKey(seabedTemplateCatalogue(), "templates");
    });
    addAPI("apply_seabed_template"_S, applySeabedTemplate);
    addAPI("edit_seabed"_S, editSeabed);
    addAPI("scene"_S, scene);
    addAPI("hit_test"_S, hitTest);
    addAPI("depth_range"_S, depthRange);
    addAPI("depth_at"_S, depthAt);
    addAPI("snap_shape"_S, snapShape);
    addAPI("shape_from_depths"_S, shapeFromDepths);
    addAPI("locate"_S, locate);
}
