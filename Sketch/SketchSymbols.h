#pragma once

#include "Sketch/SketchPrimitive.h"

#include <span>

// A symbol of a map: a mooring, an entry, a shark, …
struct SketchSymbol {
    std::string_view kind; // an unknown one is a diamond
    double x;              // its centre on the canvas
    double y;
    double size;
    double rotation = 0;     // degrees
    int32_t number = 0;      // shown by "poi" from 1 up
    double strength = 0;     // of a "current"
    std::string_view item{}; // the id that its shapes carry
};

// What a symbol can be, in the order of the legend.
std::span<const std::string_view> sketchSymbolKinds();

// The shapes of a symbol, those on top last. The caller adds them to a scene with a draw key.
std::vector<SketchPrimitive> drawSketchSymbol(const SketchSymbol& symbol);
// A current that runs through the picture: an arrow seen from behind when it goes away from the viewer, else
// its tip.
std::vector<SketchPrimitive> drawCurrentAcross(const SketchSymbol& symbol, bool goesAway);
