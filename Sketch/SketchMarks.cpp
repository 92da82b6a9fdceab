/*
 * Draws what belongs to single points: symbols with their stems, text labels, spot depths and
 * numbered photos. renderPointItems() first maps ids to symbols, so that a label finds its symbol
 * wherever either stands in the list, then draws the marks and finally the photos. A place is
 * found in space first and then projected, and in the iso view symbols, their labels and anchored
 * photos are lifted by the same stem length. Symbols and photos also reserve the boxes they cover,
 * and photos avoid what is already there, including the photos before them.
 */
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Sketch/SketchScene.h"
#include "Sketch/SketchSights.h"
#include "Sketch/SketchSymbols.h"

#include <algorithm>
#include <unordered_map>

namespace {
// Compares by content, as each literal is compared with a string_view.
template <class... Kinds>
bool isOneOf(std::string_view kind, Kinds... kinds) {
    return ((kind == kinds) || ...);
}

double symbolSize(const SketchOptions& options) {
    return 1.7 * options.textSize;
}
// With a text size of 10 a plain symbol is 17 wide and one of these kinds 25.5.
double symbolSize(const SketchOptions& options, std::string_view kind) {
    return symbolSize(options) * (isOneOf(kind, "current", "entry", "exit", "boat", "pick_up") ? 1.5 : 1);
}
// In space symbols stand above their point; a current lies on the ground.
double stemLength(const SketchOptions& options, std::string_view kind = {}) {
    // Uses the plain size for larger kinds too, so all stems are equally long: 22.1 for a text
    // size of 10. Callers must add it in the iso view only.
    return kind == "current" ? 0 : 1.3 * symbolSize(options);
}

using SymbolsById = std::unordered_map<std::string_view, const SketchMark*>;

// Where a mark is: at its own depth, on what lies under it, or afloat.
ScenePoint placeOf(const SketchScene& scene, const SketchMark& mark) {
    return {mark.point.x, mark.point.y, scene.markElevation(mark)};
}

// Of the object with that id; empty for none, and for one that is small as a symbol.
CanvasBox largeObjectBox(const SketchScene& scene, std::string_view id) {
    const SketchContent& content = scene.content();
    CanvasBox box;
    // An empty id is ruled out first, or it would match the first object that has no id.
    const auto object =
        id.empty() ? content.objects.end() : std::ranges::find(content.objects, id, &SketchObject::id);
    // The faces are found by the object's index, as both lists have the same order.
    if (object != content.objects.end())
        for (const ObjectFace& face : content.objectFaces[object - content.objects.begin()])
            for (const ScenePoint& corner : face.points) {
                const ScreenPoint point = scene.projectPoint(corner);
                box.include(point.x, point.y);
            }
    // A small object is treated like a symbol: the label gets no box to keep clear of, only its
    // lift.
    return isSmallAsSymbol(box, scene.options()) ? CanvasBox() : box;
}

void addTextLabel(SketchScene& scene, const SketchMark& mark, const SymbolsById& symbols) {
    const bool isAnchored = !mark.anchor.empty();
    // An empty anchor never matches, because symbols without an id are not in the map.
    const auto found = symbols.find(mark.anchor);
    const SketchMark* symbol = found != symbols.end() ? found->second : nullptr;
    // A symbol comes before other items with that id, since its stem and size decide where the
    // text goes. An anchor that leads nowhere gives no place, and the label is dropped instead of
    // appearing at a wrong point.
    const std::optional<ScenePoint> place = symbol       ? placeOf(scene, *symbol)
                                            : isAnchored ? scene.itemAnchor(mark.anchor)
                                                         : placeOf(scene, mark);
    if (!place)
        return;
    const SketchOptions& options = scene.options();
    const ScreenPoint point = scene.projectPoint(*place);
    const std::string_view kind = symbol ? std::string_view(symbol->kind) : std::string_view();
    // y is the middle of the symbol, at the top of its stem. The lift then clears half the symbol
    // and most of a line: with a text size of 10, 8.5 + 8.5 = 17 for a plain symbol. A hazard's
    // label stays fully opaque, like its symbol.
    scene.addLabel({.x = point.x,
                    .y = point.y - (symbol && options.isIso() ? stemLength(options, kind) : 0),
                    .lift = isAnchored ? symbolSize(options, kind) / 2 + 0.85 * options.textSize : 0,
                    .thing = symbol ? CanvasBox() : largeObjectBox(scene, mark.anchor),
                    .text = mark.text,
                    .size = options.textSize,
                    .item = mark.id,
                    .opacity = kind == "hazard" ? 1 : scene.opacityAt(*place),
                    .isBold = true,
                    .isHazard = kind == "hazard"});
}

void addSpotDepth(SketchScene& scene, const SketchMark& mark) {
    // The depth is the text itself, so without one there is nothing to show.
    if (!mark.hasDepth())
        return;
    const ScenePoint place = placeOf(scene, mark);
    const ScreenPoint point = scene.projectPoint(place);
    scene.addLabel({.x = point.x,
                    .y = point.y,
                    .text = scene.depthLabelText(mark.depth),
                    .size = 0.8 * scene.options().textSize,
                    .item = mark.id,
                    .opacity = scene.opacityAt(place)});
}

void addSymbol(SketchScene& scene, const SketchMark& mark) {
    const SketchOptions& options = scene.options();
    const ScenePoint place = placeOf(scene, mark);
    const ScreenPoint point = scene.projectPoint(place);
    const std::string_view kind = mark.kind;
    // This key is for the stem, and in plan for the symbol too. One sublayer above
    // sublayerAboveBands() keeps symbols over the lines, which lie in that sublayer.
    DrawKey key{.layer = SketchLayer::site,
                .sublayer = options.isIso() ? scene.levelIndex(place.z) : scene.sublayerAboveBands() + 1,
                .order = 1,
                .depth = point.viewDepth};
    double y = point.y;
    // A current has no stem, so y stays at its point.
    if (const double stemHeight = stemLength(options, kind); options.isIso() && stemHeight > 0) {
        y -= stemHeight;
        SketchPrimitive stem = makePolylinePrimitive({point.x, point.y, point.x, y}, SketchColors::ink, 1.2);
        stem.item = mark.id;
        // Uses the key while it still names the site layer and the symbol's level; the change to
        // the overlay below must come later.
        key.depth = scene.depthBeforeSolids(place, place, key);
        scene.addPrimitive(std::move(stem), key);
    }

    const double size = symbolSize(options, kind);
    // Only these kinds turn with the mark's rotation. It is a bearing on the plan, which
    // screenBearing() converts for the view; other symbols stay upright.
    const bool hasHeading = isOneOf(kind, "current", "boat", "pick_up", "wreck", "entry", "exit");
    scene.reserveBox({point.x - size / 2, y - size / 2, point.x + size / 2, y + size / 2});
    // The stem stays among the things of the site, while the symbol on it moves to the overlay,
    // where no solid can cover it.
    if (options.isIso()) {
        key.layer = SketchLayer::overlay;
        key.sublayer = 0;
    }
    // A hazard disappears under no other symbol.
    key.depth = kind == "hazard" ? -INFINITY : key.depth - 0.001;
    std::vector<SketchPrimitive> shapes =
        drawSketchSymbol({.kind = kind,
                          .x = point.x,
                          .y = y,
                          .size = size,
                          .rotation = hasHeading ? scene.screenBearing(place, mark.rotation) : 0,
                          .number = mark.number,
                          .strength = mark.strength,
                          .item = mark.id});
    // Fully visible shapes keep the opacity that they were drawn with, and a hazard never fades.
    if (const double opacity = scene.opacityAt(place); opacity < 1 && kind != "hazard")
        for (SketchPrimitive& shape : shapes)
            shape.opacity = opacity;
    scene.addPrimitives(std::move(shapes), key);
}

struct CanvasSize {
    double width;
    double height;
};

// The picture's proportions, its longer side with the length given.
CanvasSize thumbnailSize(const PN<BaseDictionary>& photo, double side) {
    const double width = BaseDictionary::numberForKey(photo, "width", 0);
    const double height = BaseDictionary::numberForKey(photo, "height", 0);
    // Written as a negation so that sizes that aren't numbers also give the square.
    if (!(width > 0 && height > 0))
        return {side, side};
    // For a side of 36 a picture of 4000 by 3000 becomes 36 by 27, and one of 3000 by 4000 becomes
    // 27 by 36.
    return width <= height ? CanvasSize{width * side / height, side}
                           : CanvasSize{side, height * side / width};
}

// Where a photo was taken, on the canvas.
std::optional<PlanPoint> photoPoint(const SketchScene& scene, const PN<BaseDictionary>& photo) {
    const PN<BaseString> anchor = asBaseString(BaseDictionary::objectForKey(photo, "anchor"));
    // An anchor that is given but not found hides the photo, even if it also has a point; an empty
    // one counts as not given.
    if (anchor && !anchor->text().empty()) {
        const std::optional<ScenePoint> place = scene.itemAnchor(anchor->text());
        if (!place)
            return std::nullopt;
        const ScreenPoint point = scene.projectPoint(*place);
        // Raised by the length of a stem, so the line to the picture starts at the symbol and not
        // at its foot.
        return PlanPoint{point.x, point.y - (scene.options().isIso() ? stemLength(scene.options()) : 0)};
    }
    const std::optional<SketchPoint> taken = parseSketchPoint(BaseDictionary::objectForKey(photo, "point"));
    if (!taken)
        return std::nullopt;
    const ScreenPoint point = scene.projectPoint({taken->x, taken->y, scene.surfaceElevation(*taken)});
    return PlanPoint{point.x, point.y};
}

// The picture in a white frame beside its point, a line between them, and its number at the corner.
void addPhoto(SketchScene& scene, SketchSights& sights, PlanPoint point, const CanvasSize& size,
              std::string file, int number) {
    const double textSize = scene.options().textSize, badgeRadius = 0.6 * textSize;
    const double border = std::max(1.0, 0.15 * textSize), gap = 0.55 * symbolSize(scene.options());
    const auto [width, height] = size;
    // To the right and above, unless it leaves the picture there or hides more than elsewhere.
    CanvasBox box, outer;
    // Tries above right, above left, below right and below left. As only a smaller weight replaces
    // the best one, the earlier place wins a tie.
    double least = INFINITY;
    for (const double top : {point.y - gap - height, point.y + gap})
        for (const double left : {point.x + gap, point.x - gap - width}) {
            const CanvasBox frame{left - border, top - border, left + width + border, top + height + border};
            const bool isInPicture = frame.left >= 0 && frame.top >= 0 &&
                                     frame.right <= scene.options().width &&
                                     frame.bottom <= scene.options().height;
            // The 1e6 for leaving the canvas is meant to outweigh what a frame hides, yet a photo
            // near a corner still gets a place, as no position is excluded.
            const double weight = sights.weightUnder(frame, least) + (isInPicture ? 0 : 1e6);
            if (weight < least) {
                least = weight;
                box = {left, top, left + width, top + height};
                outer = frame;
            }
        }

    // All parts share one key, which therefore can't order them: they are added from back to
    // front, and the order of the calls below has to stay.
    const auto add = [&scene](SketchPrimitive primitive) {
        scene.addPrimitive(std::move(primitive), {.layer = SketchLayer::overlay, .order = 2, .depth = -1});
    };
    // Runs to the corner of the picture nearest to the point: its lower left one if the picture is
    // above and to the right. The frame is added later and covers the end of the line.
    SketchPrimitive leader =
        makePolylinePrimitive({point.x, point.y, box.right < point.x ? box.right : box.left,
                               box.bottom < point.y ? box.bottom : box.top},
                              SketchColors::ink, 0.8);
    leader.opacity = 0.7;
    add(std::move(leader));

    SketchPrimitive frame = makePolygonPrimitive({{outer.left, outer.top, outer.right, outer.top, outer.right,
                                                   outer.bottom, outer.left, outer.bottom}},
                                                 SketchColors::white);
    frame.stroke = SketchColors::ink;
    frame.strokeWidth = 0.6;
    add(std::move(frame));

    SketchPrimitive image;
    image.shape = SketchShape::Image;
    image.file = std::move(file);
    image.x = box.left;
    image.y = box.top;
    image.width = width;
    image.height = height;
    add(std::move(image));

    // Centred on the picture's upper left corner, so it sticks out beyond the frame.
    SketchPrimitive badge = makeCirclePrimitive(box.left, box.top, badgeRadius);
    badge.fill = SketchColors::ink;
    badge.stroke = SketchColors::white;
    badge.strokeWidth = 0.8;
    add(std::move(badge));

    SketchPrimitive text =
        makeTextPrimitive(box.left, box.top, std::to_string(number), 0.85 * textSize, SketchColors::white);
    text.isBold = true;
    add(std::move(text));
    // Includes the part of the badge outside the frame. Entered in sights as important, the box
    // makes later photos look for another place.
    const CanvasBox whole{box.left - badgeRadius, box.top - badgeRadius, outer.right, outer.bottom};
    scene.reserveBox(whole);
    sights.addBox(whole, SketchSights::important);
}
} // namespace

void SketchScene::renderPointItems() {
    // Keys and pointers refer into content_.marks, so that list must not change while the map is
    // in use.
    SymbolsById symbols;
    for (const SketchMark& mark : content_.marks)
        if (mark.type == SketchMarkType::Symbol && !mark.id.empty())
            symbols.emplace(mark.id, &mark); // the first one keeps the id
    for (const SketchMark& mark : content_.marks)
        switch (mark.type) {
        case SketchMarkType::Label:
            addTextLabel(*this, mark, symbols);
            break;
        case SketchMarkType::Depth:
            addSpotDepth(*this, mark);
            break;
        case SketchMarkType::Symbol:
            addSymbol(*this, mark);
        }
    // Comes last, so that the places for the photos are weighed with the marks already in the
    // scene.
    renderPhotoMarkers();
}

void SketchScene::renderPhotoMarkers() {
    if (options_.isCoarse)
        return;
    SketchSights sights(*this, {0, 0, options_.width, options_.height});
    int number = 0; // also counts photos that can't be shown: the host's list has the same numbers
    for (const auto& photo : BaseDictionary::dictionariesForKey(renderOptions(), "photos")) {
        const BaseAutoreleasePool pool;
        // Counted before any check: if the second photo has no file, the third is still number 3.
        ++number;
        const PN<BaseString> file = asBaseString(BaseDictionary::objectForKey(photo, "file"));
        if (!file || file->text().empty())
            continue;
        // A photo whose place isn't found is left out, but its number stays used. The longer side
        // of its picture is 3.6 times the text size, 36 for a size of 10.
        if (const std::optional<PlanPoint> point = photoPoint(*this, photo))
            addPhoto(*this, sights, *point, thumbnailSize(photo, 3.6 * options_.textSize),
                     std::string(file->text()), number);
    }
}
