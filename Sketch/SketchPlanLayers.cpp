/*
 * Adds everything that lies under the objects and lines of a sketch: paper, depth bands or relief,
 * areas without a depth, textures and the frame's border. renderPlanLayers runs the passes, and
 * the view, the theme and the presence of a seabed decide which of them take part. A pass projects
 * outlines from metres to the canvas and hands them to the scene with a DrawKey. That key decides
 * what covers what; the order of the calls matters just where keys are equal.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// Two shapes with this depth compare as equal, so the one added later is drawn over the other.
constexpr double lastOfItsOrder = -INFINITY;      // depth keys: the smallest is drawn last
// Finite, so that within the same sublayer and order a shape with lastOfItsOrder still comes
// later.
constexpr double aboveTheRelief = -2'000'000'000; // above all that a relief consists of

SketchColor paperColor(SketchTheme theme) {
    return theme == SketchTheme::Chart   ? colorFromRGB24(0xF6F8FA)
           : theme == SketchTheme::Slate ? SketchColors::white
                                         : colorFromRGB24(0xEEF2F5);
}

// The corners as a flat list of x and y, from the top left by way of the top right.
CanvasPath rectanglePath(double left, double top, double right, double bottom) {
    return {left, top, right, top, right, bottom, left, bottom};
}

void renderBands(SketchScene& scene) {
    const bool isOnPicture = scene.isOnPicture();
    for (const DepthBand& band : scene.content().bands) {
        // Open water would veil the picture that already shows it.
        if (band.isOpenWater && isOnPicture)
            continue;
        std::vector<CanvasPath> rings;
        for (const PlanPoints& ring : band.rings)
            rings.push_back(scene.projectPoints(ring, band.level));
        SketchPrimitive shape = makePolygonPrimitive(std::move(rings), band.color);
        if (band.hasOutline)
            shape.stroke = scaleColor(band.color, 0.8);
        // Has no effect without a stroke, as the width is written for the host just together with
        // one.
        shape.strokeWidth = 0.6;
        shape.item = band.id;
        shape.opacity = isOnPicture ? 0.55 : 1;
        // A band with its own depth key is sorted by distance among the shapes of the default
        // sublayer. Without one its level is the sublayer, so that higher bands cover lower ones.
        const DrawKey key =
            band.depthKey ? DrawKey{.layer = SketchLayer::site, .depth = *band.depthKey}
                          : DrawKey{.layer = SketchLayer::site, .sublayer = scene.levelIndex(band.level)};
        scene.addPrimitive(std::move(shape), key);
        if (scene.options().isIso())
            scene.renderBandSides(band);
    }
}

// What a click into an area of the relief finds. Seen from the side only land is found, as areas without a
// depth are.
void renderHitTargets(SketchScene& scene) {
    for (const SketchArea& area : scene.content().depthAreas) {
        if (scene.options().isIso() && (area.kind != landKind || area.depth != usualDepthOfLand))
            continue;
        // Depths count downwards and elevations upwards, so a depth of 24 is projected at -24. All
        // targets share one key, and an area that comes later in the list therefore lies over an
        // earlier one.
        SketchPrimitive target = makePolygonPrimitive({scene.projectPoints(area.outline.ring(), -area.depth)},
                                                      SketchColors::white);
        target.opacity = 0;
        target.item = area.id;
        scene.addPrimitive(std::move(target), {.layer = SketchLayer::site, .depth = aboveTheRelief});
    }
}

void renderNatureAreas(SketchScene& scene) {
    // Seen from the side, what stands in the area is drawn after it. A relief has its colour itself, and only
    // a click finds the area.
    const bool isIso = scene.options().isIso();
    const double opacity = isIso && scene.content().hasSeabed() ? 0 : SketchScene::natureAreaOpacity;
    for (const SketchArea& area : scene.content().natureAreas) {
        // Each corner gets the elevation of the ground under it, so that seen from the side the
        // outline follows the relief instead of floating at one level.
        ScenePoints outline;
        for (const PlanPoint point : area.outline.ring())
            outline.push_back({point.x, point.y, scene.groundElevation(point)});
        SketchPrimitive shape =
            makePolygonPrimitive({scene.projectPoints(outline)}, scene.natureAreaColor(area));
        shape.opacity = opacity;
        shape.item = area.id;
        // From above, order 1 puts the area over the shapes of order 0 in its sublayer. From the
        // side it keeps order 0, and the depth key makes it the last of these.
        scene.addPrimitive(std::move(shape), {.layer = SketchLayer::site,
                                              .sublayer = scene.natureSublayer(area),
                                              .order = isIso ? 0 : 1,
                                              .depth = lastOfItsOrder});
    }
}

void renderBorder(SketchScene& scene) {
    const double width = scene.content().width, height = scene.content().height;
    SketchPrimitive border = makePolygonPrimitive(
        {scene.projectPoints(PlanPoints{{0, 0}, {width, 0}, {width, height}, {0, height}})},
        SketchColors::white);
    // Just the line is wanted: a filled polygon in the overlay would cover the whole sketch.
    border.fill = std::nullopt;
    border.stroke = scene.options().theme == SketchTheme::Slate ? SketchColors::ink : SketchColors::frame;
    border.strokeWidth = 0.8;
    border.opacity = 0.6;
    scene.addPrimitive(std::move(border), {.layer = SketchLayer::overlay});
}
} // namespace

SketchColor SketchScene::natureAreaColor(const SketchArea& area) const {
    return fillStyleColor(area.kind, content_.bottomDepth, borrow(area.style.get()));
}

// The level of the highest ground under a corner, so that the band there doesn't hide the area.
// Corners at -24 and -8 give the sublayer of -8. The bottom is the lowest possible answer, also
// for an empty outline.
int32_t SketchScene::natureSublayer(const SketchArea& area) const {
    double highest = -content_.bottomDepth;
    for (const PlanPoint point : area.outline.ring())
        highest = std::max(highest, groundElevation(point));
    return levelIndex(highest);
}

// With the frame's shadow and its picture, under everything else.
void SketchScene::renderPaper() {
    // Everything here shares this key, so the calls below must keep their order: paper, shadows,
    // picture.
    constexpr DrawKey paper{.layer = SketchLayer::paper};
    addPrimitive(makePolygonPrimitive({rectanglePath(0, 0, options_.width, options_.height)},
                                      paperColor(options_.theme)),
                 paper);
    if (!options_.isPlan())
        return;

    // The plan has north at the top, so the largest y gives the upper edge on the canvas, and
    // these two points are its top left and bottom right corners.
    const ScreenPoint corner = projectPoint({0, content_.height, 0});
    const ScreenPoint opposite = projectPoint({content_.width, 0, 0});
    if (options_.theme != SketchTheme::Slate)
        for (const double offset : {1.5, 3.5, 6.0}) {
            // The three rectangles overlap and fade outwards: beyond the right edge the first 1.5
            // units lie under all three, together about 0.14 opaque, the next 2 under two and the
            // last 2.5 under one.
            SketchPrimitive shadow =
                makePolygonPrimitive({rectanglePath(corner.x + offset, corner.y + offset, opposite.x + offset,
                                                    opposite.y + offset)},
                                     SketchColors::shadow);
            shadow.opacity = 0.05;
            addPrimitive(std::move(shadow), paper);
        }
    if (!content_.backgroundFile.empty()) {
        SketchPrimitive picture;
        picture.shape = SketchShape::Image;
        picture.file = content_.backgroundFile;
        picture.x = corner.x;
        picture.y = corner.y;
        picture.width = opposite.x - corner.x;
        picture.height = opposite.y - corner.y;
        picture.opacity = content_.backgroundOpacity;
        addPrimitive(std::move(picture), paper);
    }
}

void SketchScene::renderPlanLayers() {
    renderPaper();
    if (options_.isIso()) {
        // Starts with an empty range, so that the first corner sets both ends and nothing remains
        // from an earlier call. The eight corners of the box between the lowest ground and the
        // water's surface then widen it.
        camera_.nearestViewDepth = INFINITY;
        camera_.farthestViewDepth = -INFINITY;
        for (const double x : {0.0, content_.width})
            for (const double y : {0.0, content_.height})
                for (const double elevation : {content_.lowestElevation, 0.0}) {
                    const double depth = viewDepth({x, y, elevation});
                    camera_.nearestViewDepth = std::min(camera_.nearestViewDepth, depth);
                    camera_.farthestViewDepth = std::max(camera_.farthestViewDepth, depth);
                }
    }
    renderBands(*this);

    const bool isPlan = options_.isPlan();
    if (isPlan && content_.hasSeabed()) {
        if (options_.theme == SketchTheme::Illustrated)
            renderShading();
        // Needed just with a relief, whose shapes don't tell which area they belong to; bands
        // carry the id of theirs.
        renderHitTargets(*this);
        renderContours();
    } else if (content_.hasSeabed()) {
        if (content_.seabed.look == SeabedLook::Smooth)
            renderSeabedSurface();
        else
            renderSeabedBlocks();
        renderHitTargets(*this);
    }
    // Doesn't ask for a seabed: a relief item is marked even where it makes no relief.
    if (isPlan)
        renderReliefMarks();
    renderNatureAreas(*this);
    if (isPlan) {
        // Must follow the nature areas, since marks with the same key are seen only if they are
        // added later.
        if (options_.theme != SketchTheme::Chart)
            renderBottomTextures();
        renderBorder(*this);
    }
}
