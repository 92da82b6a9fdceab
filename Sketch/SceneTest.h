/*
 * Builds scenes from JSON text for tests and looks up what they contain. A test gets its scene
 * from sceneOf, or from sceneWithItems when it has only a list of items to give, then picks the
 * primitives of one item with shapesOf and measures them with canvasBox.
 */
#pragma once

#include "Core/Utility/JSONTest.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

// Scenes for tests of single passes.

inline SketchScene sceneOf(std::string_view sketch, std::string_view view = "{}",
                           std::string_view options = "{}", double width = 400, double height = 400) {
    return SketchScene(parsed(sketch), parsed(view), width, height, parsed(options));
}

// With the camera and the depth bands in place. 100 × 100 m lie 12 pixels inside a canvas of 424 × 424, at 4
// pixels a metre.
inline SketchScene sceneWithItems(const std::string& items, std::string_view view = "{}",
                                  std::string_view options = "{}", std::string_view theme = "chart") {
    // The items are pasted in as the inside of a JSON array, so several of them need commas in
    // between.
    SketchScene scene = sceneOf(R"({"theme": ")" + std::string(theme) + R"(", "items": [)" + items + "]}",
                                view, options, 424, 424);
    scene.setupCamera();
    scene.buildDepthBands();
    return scene;
}

inline CanvasBox canvasBox(const SketchPrimitive& shape) {
    CanvasBox box;
    // A path lists x and y in turn, hence the steps of two.
    for (const CanvasPath& path : shape.paths)
        for (size_t i = 0; i < path.size(); i += 2)
            box.include(path[i], path[i + 1]);
    return box;
}

inline std::vector<SketchPrimitive> shapesOf(const SketchScene& scene, std::string_view item) {
    std::vector<SketchPrimitive> shapes;
    std::copy_if(scene.primitives().begin(), scene.primitives().end(), std::back_inserter(shapes),
                 [&](const SketchPrimitive& shape) { return shape.item == item; });
    return shapes;
}
