#include "Sketch/SketchScene.h"

#include <algorithm>

void SketchScene::addSelectionHighlights() {
    if (options_.selection.empty())
        return;
    const size_t count = primitives_.size();
    for (size_t i = 0; i < count; ++i) {
        if (primitives_[i].item != options_.selection || primitives_[i].shape == SketchShape::Text)
            continue;
        SketchPrimitive highlight = primitives_[i];
        highlight.fill = std::nullopt;
        highlight.stroke = colorFromRGB24(0xFF2D55);
        highlight.strokeWidth = std::max(highlight.strokeWidth + 2, 2.5);
        highlight.dashOn = highlight.dashOff = 0;
        highlight.opacity = 1;
        addPrimitive(std::move(highlight), {.layer = SketchLayer::highlight});
    }
}
