/*
 * Outlines the selected item by drawing its shapes again in the highlight layer, without fill,
 * dashes or transparency. Faces can be added by their corners, other shapes are copied from the
 * primitives of the scene.
 */
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
void addHighlight(SketchScene& scene, SketchPrimitive shape) {
    shape.fill = std::nullopt;
    shape.stroke = colorFromRGB24(0xFF2D55);
    // Wider than the line beneath, so it shows on both sides: 1 becomes 3, and 0.5 or less 2.5.
    shape.strokeWidth = std::max(shape.strokeWidth + 2, 2.5);
    shape.dashOn = shape.dashOff = 0;
    shape.opacity = 1;
    scene.addPrimitive(std::move(shape), {.layer = SketchLayer::highlight});
}
} // namespace

void SketchScene::highlightFace(std::string_view item, const ScenePoints& corners) {
    if (item.empty() || item != options_.selection)
        return;
    SketchPrimitive face = makePolygonPrimitive({projectPoints(corners)}, {});
    face.strokeWidth = 0.5;
    face.item = item;
    addHighlight(*this, std::move(face));
}

void SketchScene::addSelectionHighlights() {
    if (options_.selection.empty())
        return;
    // Counted beforehand, so the loop doesn't run on into the highlights it adds.
    const size_t count = primitives_.size();
    for (size_t i = 0; i < count; ++i)
        if (const SketchPrimitive& shape = primitives_[i];
            shape.item == options_.selection && shape.shape != SketchShape::Text && !shape.isPart &&
            shape.key.layer != SketchLayer::highlight)
            addHighlight(*this, shape);
}
