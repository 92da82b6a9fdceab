/*
 * Turns a sketch into a sorted list of shapes, in a dictionary for the caller to draw. The
 * constructor settles the options and loads the sketch; render() then fills primitives_, by way of
 * renderProfile() or the steps for the other views. Selection highlights, label overlaps and
 * arrowheads follow once the drawing's own shapes are there, and drawing() applies slate colours
 * and the drawing order. renderSketchScene() runs all this and turns TooManyShapes into null.
 */
#include "Sketch/SketchScene.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/DebugManager.h"
#include "Model/DivePhysics.h"
#include "Model/UnitsMode.h"

#include <algorithm>
#include <numeric>

namespace {
constexpr double feetPerMetre = 3.280839895013123;

// FNV-1a
uint32_t seedFor(std::string_view id) {
    // Unsigned overflow wraps, which the hash needs, and the cast gives the same result whether
    // char is signed or not. An empty id leaves the starting value.
    uint32_t hash = 2166136261U;
    for (const char character : id)
        hash = (hash ^ static_cast<uint8_t>(character)) * 16777619U;
    return hash;
}

std::optional<CanvasBox> viewportIn(const PN<BaseDictionary>& options) {
    const PN<BaseArray> array = BaseDictionary::arrayForKey(options, "viewport");
    const std::vector<double> box = BaseArray::numbers(array);
    // Negated so that a NaN size fails as well. The box comes as x, y, width and height and leaves
    // as edges: 10, 20, 300, 200 becomes 10, 20, 310, 220.
    if (BaseArray::count(array) != 4 || box.size() != 4 || !(box[2] > 16 && box[3] > 16))
        return std::nullopt;
    return CanvasBox{box[0], box[1], box[0] + box[2], box[1] + box[3]};
}

SketchOptions readOptions(const PN<BaseDictionary>& sketch, const PN<BaseDictionary>& view, double width,
                          double height, const PN<BaseDictionary>& options) {
    SketchOptions result;
    result.width = std::max(width, 1.0);
    result.height = std::max(height, 1.0);
    result.kind = valueNamed(asBaseString(BaseDictionary::objectForKey(view, "kind")), SketchViewKind::Plan);
    result.hasDecorations = dictionaryBool(options, "decorations", true);
    result.isOnPaper = dictionaryBool(options, "on_paper", false);
    result.selection = sketchText(options, "selection");
    result.isImperial = unitsModeNamed(BaseDictionary::stringForKey(options, "units")) == UnitsMode::Imperial;
    result.isCoarse = sketchText(options, "detail") == "coarse";
    result.mapRoom = {0, 0, result.width, result.height};
    result.viewport = viewportIn(options).value_or(result.mapRoom);
    // The first source that holds a string decides, even if the name is unknown: that gives
    // Illustrated and not the theme of the next source.
    for (const PN<BaseDictionary>& source : {options, view, sketch})
        if (const PN<BaseString> theme = asBaseString(BaseDictionary::objectForKey(source, "theme"))) {
            result.theme = valueNamed(theme, SketchTheme::Illustrated);
            break;
        }
    result.seed = seedFor(sketchText(sketch, "id"));
    const double fontScale = BaseDictionary::numberForKey(options, "font_scale", 1);
    // On 1000 × 600 the size is 600 / 55 = 10.9. The floor of 9 comes after the scaling, so a font
    // scale of 0.5 gives 9 and not 5.5.
    result.textSize =
        std::max(9.0, std::min(result.width, result.height) / 55 * std::clamp(fontScale, 0.05, 4.0));
    return result;
}

// On a slate only greys print well.
SketchColor slateGrey(SketchColor color) {
    // Near-greys keep their brightness. Other colours are darkened, for example from 0.6 to 0.27,
    // except very light ones, which become white.
    const double grey = luminance(color);
    if (std::abs(color.red - color.green) < 0.02 && std::abs(color.green - color.blue) < 0.02)
        return {grey, grey, grey};
    return grey > 0.93 ? SketchColors::white : SketchColor{0.45 * grey, 0.45 * grey, 0.45 * grey};
}
} // namespace

SketchScene::SketchScene(const NN<BaseDictionary>& sketch, const PN<BaseDictionary>& view, double width,
                         double height, const PN<BaseDictionary>& options)
    : sketch_(sketch), view_(view), renderOptions_(options),
      options_(readOptions(sketch, view, width, height, options)) {
    loadSketch();
}

const PN<BaseDictionary>& SketchScene::settingsWith(KeyRef key) const {
    return BaseDictionary::objectForKey(view_, key) ? view() : renderOptions();
}

// The list of shapes

SketchPrimitive& SketchScene::addPrimitive(SketchPrimitive primitive, const DrawKey& key) {
    primitive.key = key;
    // The shape's index in the list, which records the order of adding.
    primitive.sequence = primitives_.size();
    return appendPrimitive(std::move(primitive));
}

SketchPrimitive& SketchScene::appendPrimitive(SketchPrimitive&& primitive) {
    // Checked before the list grows. addArrowhead() comes here directly, since addPrimitive()
    // would overwrite the key and sequence it has copied.
    checkShapeCount(primitives_.size() + 1);
    return primitives_.emplace_back(std::move(primitive));
}

SketchPrimitive& SketchScene::addFace(const ScenePoints& corners, SketchColor fill, SketchColor stroke,
                                      double strokeWidth, const DrawKey& key) {
    SketchPrimitive face = makePolygonPrimitive({projectPoints(corners)}, fill);
    face.stroke = stroke;
    face.strokeWidth = strokeWidth;
    return addPrimitive(std::move(face), key);
}

void SketchScene::addPrimitives(std::vector<SketchPrimitive> primitives, const DrawKey& key) {
    for (SketchPrimitive& primitive : primitives)
        addPrimitive(std::move(primitive), key);
}

std::string SketchScene::depthLabelText(double depth) const {
    return std::string(BaseString::stringWithFormat("%.0f %s",
                                                    options_.isImperial ? depth * feetPerMetre : depth,
                                                    options_.isImperial ? "ft" : "m")
                           ->text());
}

std::string SketchScene::distanceLabelText(double metres) const {
    // %g keeps fractions of a metre, so 2.5 stays "2.5 m", while feet are rounded to whole ones.
    return std::string((options_.isImperial ? BaseString::stringWithFormat("%.0f ft", metres / foot)
                                            : BaseString::stringWithFormat("%g m", metres))
                           ->text());
}

void SketchScene::addArrowheads() {
    // Taken before the loop, since heads are appended to the same list.
    const size_t count = primitives_.size();
    for (size_t i = 0; i < count; ++i) {
        if (primitives_[i].shape != SketchShape::Polyline || primitives_[i].paths.empty())
            continue;
        // Reading a flag also clears it, so a second call adds no second head. A line of fewer
        // than two points loses its flags too.
        const bool isAtEnd = std::exchange(primitives_[i].hasArrowAtEnd, false);
        const bool isAtStart = std::exchange(primitives_[i].hasArrowAtStart, false);
        const size_t length = primitives_[i].paths[0].size();
        if (length < 4)
            continue;
        // Indices count numbers, two per point: the tip is the last point and its neighbour the
        // one before.
        if (isAtEnd)
            addArrowhead(i, length - 2, length - 4);
        if (isAtStart)
            addArrowhead(i, 0, 2);
    }
}

// Works by index and reads line and path only before the append, after which the list may have
// moved its shapes.
void SketchScene::addArrowhead(size_t index, size_t tip, size_t neighbor) {
    const SketchPrimitive& line = primitives_[index];
    const CanvasPath& path = line.paths[0];
    const double tipX = path[tip], tipY = path[tip + 1];
    const double dx = tipX - path[neighbor], dy = tipY - path[neighbor + 1], distance = std::hypot(dx, dy);
    // Without a length there is no direction; the negated test also catches NaN.
    if (!(distance >= 1e-6))
        return;
    const double x = dx / distance, y = dy / distance;
    // A stroke of 2 gives a head 12 long and 13.2 wide. With the tip at (100, 50) pointing right,
    // the base corners are (88, 56.6) and (88, 43.4).
    const double length = line.strokeWidth * 3.5 + 5, halfWidth = 0.55 * length;
    const double baseX = tipX - length * x, baseY = tipY - length * y;
    SketchPrimitive head = makePolygonPrimitive({{tipX, tipY, baseX - halfWidth * y, baseY + halfWidth * x,
                                                  baseX + halfWidth * y, baseY - halfWidth * x}},
                                                line.stroke.value_or(SketchColor()));
    head.item = line.item;
    head.opacity = line.opacity;
    head.key = line.key;
    head.sequence = line.sequence; // drawn right after its line
    appendPrimitive(std::move(head));
}

// The drawing

void SketchScene::renderWaterSurface() {
    if (!dictionaryBool(view(), "water_surface", true))
        return;
    constexpr SketchColor water = colorFromRGB24(0x74C0FC);
    const double width = content_.width, height = content_.height;
    // The last point repeats the first so that the dashed outline closes.
    const CanvasPath path =
        projectPoints(PlanPoints{{0, 0}, {width, 0}, {width, height}, {0, height}, {0, 0}});
    if (options_.theme != SketchTheme::Slate) {
        SketchPrimitive surface = makePolygonPrimitive({path}, water);
        surface.opacity = 0.12;
        addPrimitive(std::move(surface), {.layer = SketchLayer::overlay});
    }
    SketchPrimitive outline = makePolylinePrimitive(path, water, 1.2);
    outline.dashOn = 6;
    outline.dashOff = 4;
    outline.opacity = 0.8;
    addPrimitive(std::move(outline), {.layer = SketchLayer::overlay});
}

NN<BaseDictionary> SketchScene::render() {
    if (options_.kind == SketchViewKind::Profile) {
        renderProfile();
    } else {
        // Room for the legend is set aside before the camera is set up, and the steps that draw
        // come after the camera, as projecting points depends on it.
        buildDepthBands();
        if (options_.isPlan() && options_.isOnPaper && options_.hasDecorations)
            makeRoomForLegend();
        setupCamera();
        renderPlanLayers();
        if (options_.isIso())
            renderWaterSurface();
        renderWalls();
        renderObjects();
        renderLines();
        renderPointItems();
        if (options_.hasDecorations)
            renderDecorations();
    }
    addSelectionHighlights();
    resolveLabelOverlaps();
    // Comes last, so that lines from the steps above get their heads.
    addArrowheads();
    return drawing();
}

NN<BaseDictionary> SketchScene::drawing() {
    if (options_.theme == SketchTheme::Slate)
        for (SketchPrimitive& primitive : primitives_) {
            // Pointers, so that the grey is written back into the shape; an unset colour stays
            // unset.
            for (std::optional<SketchColor>* color : {&primitive.fill, &primitive.stroke, &primitive.halo})
                if (*color)
                    *color = slateGrey(**color);
            if (primitive.shape == SketchShape::Text && primitive.isBold && !primitive.halo)
                primitive.fill = SketchColors::white; // a letter on a symbol, which is dark now
        }

    // Sorts indices and leaves the shapes in place. The sort has to be stable: an arrowhead shares
    // its line's key and sequence, and its later index keeps it behind the line.
    std::vector<size_t> order(primitives_.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [this](size_t a, size_t b) { return isDrawnBefore(primitives_[a], primitives_[b]); });
    const auto shapes = makeObject<BaseArray>(static_cast<uint32_t>(order.size()));
    for (const size_t index : order) {
        // Drops each round's temporaries at once instead of gathering them for the whole list; the
        // array keeps the finished dictionary.
        const BaseAutoreleasePool pool;
        shapes->addObject(primitiveDictionary(primitives_[index]));
    }

    auto answer = BaseDictionary::dictionaryWithKeysAndValues({
        {"view", nameOf(options_.kind)},
        {"theme", nameOf(options_.theme)},
        {"primitives", shapes},
        {"width", options_.width},
        {"height", options_.height},
        {"exaggeration", std::round(camera_.exaggeration * 100) / 100},
        {"scale", camera_.scale},
    });
    if (options_.isPlan())
        answer->setObjectsForKeys({{"origin_x", camera_.originX}, {"origin_y", camera_.originY}});
    return answer;
}

PN<BaseDictionary> renderSketchScene(const NN<BaseDictionary>& sketch, const PN<BaseDictionary>& view,
                                     double width, double height, const PN<BaseDictionary>& options) {
    // Unwinding discards the half-built scene. Other exceptions pass on to the caller.
    try {
        return SketchScene(sketch, view, width, height, options).render();
    } catch (const TooManyShapes&) {
        DebugManager::log(LogLevel::Warning, "A sketch is not drawn: it has more than %u shapes",
                          static_cast<unsigned>(maximumShapes));
        return nullptr;
    }
}
