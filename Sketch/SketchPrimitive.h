#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Sketch/SketchGeometry.h"

#include <optional>
#include <string>

// Red, green and blue from 0 to 1.
struct SketchColor {
    double red = 0;
    double green = 0;
    double blue = 0;
    bool operator==(const SketchColor&) const = default;
};

enum class SketchTheme : uint8_t { Illustrated, Chart, Slate };
constexpr SmartEnumBase namesOf(SketchTheme) {
    return "illustrated, chart, slate,U8";
}

constexpr SketchColor colorFromRGB24(uint32_t rgb) {
    return {(rgb >> 16 & 255) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0};
}
// What several passes paint with.
namespace SketchColors {
constexpr SketchColor ink = colorFromRGB24(0x212529);
constexpr SketchColor white = colorFromRGB24(0xFFFFFF);
constexpr SketchColor shadow = colorFromRGB24(0x08243F);
constexpr SketchColor route = colorFromRGB24(0xE8590C);
constexpr SketchColor frame = colorFromRGB24(0x1C3D5A);
constexpr SketchColor stone = colorFromRGB24(0x7D7468); // walls and rocks
} // namespace SketchColors

// The colour of a text such as "#1a2B3c", and the fallback for anything else.
SketchColor parseHexColor(const PN<BaseObject>& text, SketchColor fallback);
// The same for the text under a key; the dictionary may be null.
SketchColor colorOption(const PN<BaseDictionary>& dictionary, KeyRef key, SketchColor fallback);
NN<BaseString> hexColorText(SketchColor color);           // "#1A2B3C"
SketchColor scaleColor(SketchColor color, double factor); // no channel above 1
SketchColor blendColors(SketchColor from, SketchColor to, double t);
double luminance(SketchColor color);
// Walls and objects on a slate are light grey; in the other themes the colour stays.
SketchColor themedColor(SketchTheme theme, SketchColor color);
// The ground where a section or the side of a block shows it.
SketchColor profileGroundColor(SketchTheme theme);

// Light comes from the north-west. Answers how much of it falls on a face with this unit normal, from 0 to 1.
double lightOnFace(const ScenePoint& normal);
// The same for an upright face, where it also says how far the face lies in the shade: from 1 to -1.
double lightOnSide(double normalX, double normalY);

// When a shape is drawn: by layer, sublayer and order, the smallest first; then by depth, the greatest first;
// then in the order in which the shapes were added.
struct DrawKey {
    int32_t layer = 0;
    int32_t sublayer = 0; // within the site the depth band, see SketchScene::levelIndex
    int32_t order = 0;
    double depth = 0; // from the viewer, or below the surface
};
namespace SketchLayer {
constexpr int32_t paper = 0;
constexpr int32_t site = 1;
constexpr int32_t overlay = 2; // the frame's border, the water surface, symbols on stems, photos
constexpr int32_t highlight = 4;
constexpr int32_t labels = 5;
constexpr int32_t decorations = 6;
} // namespace SketchLayer

enum class SketchShape : uint8_t { Polygon, Polyline, Circle, Text, Image };
enum class TextAnchor : uint8_t { Middle, Start, End };

// A large site has some 30,000 shapes. Beyond this limit the answer would fill the memory, and a map with
// parts missing would mislead.
constexpr size_t maximumShapes = 250'000;
struct TooManyShapes {};
inline void checkShapeCount(size_t count) {
    if (count > maximumShapes)
        throw TooManyShapes();
}

// One shape of a drawing, in pixels of the canvas with y downwards.
struct SketchPrimitive {
    SketchShape shape = SketchShape::Polygon;
    std::vector<CanvasPath> paths; // the rings of a polygon, or the one path of a polyline
    double x = 0;                  // of a circle's centre, a text's anchor or an image's upper left corner
    double y = 0;
    double radius = 0;
    double width = 0; // of an image
    double height = 0;

    std::optional<SketchColor> fill; // also the colour of a text
    std::optional<SketchColor> stroke;
    double strokeWidth = 1;
    double opacity = 1;
    double dashOn = 0; // 0 for a solid line
    double dashOff = 0;
    bool hasArrowAtStart = false; // of a polyline; SketchScene::addArrowheads makes heads of them
    bool hasArrowAtEnd = false;
    bool isPart = false; // of a face in space or a symbol, of which a selection outlines the whole

    std::string text;
    TextAnchor anchor = TextAnchor::Middle;
    double size = 10;
    bool isBold = false;
    std::optional<SketchColor> halo;

    std::string file; // name of an image
    std::string item; // the id of what the shape belongs to

    DrawKey key; // both are set by SketchScene::addPrimitive
    uint64_t sequence = 0;
};

SketchPrimitive makePolygonPrimitive(std::vector<CanvasPath> rings, SketchColor fill);
SketchPrimitive makePolylinePrimitive(CanvasPath path, SketchColor stroke, double strokeWidth);
SketchPrimitive makeCirclePrimitive(double x, double y, double radius);
SketchPrimitive makeTextPrimitive(double x, double y, std::string text, double size, SketchColor color);

// Whether a is drawn before b.
bool isDrawnBefore(const SketchPrimitive& a, const SketchPrimitive& b);

// The shape for the host; null for a text without characters.
Owned<BaseDictionary> primitiveDictionary(const SketchPrimitive& primitive);

// The id of the topmost item under a point of a drawing that renderSketchScene answered; null for none.
PN<BaseString> hitTestScenePrimitives(const PN<BaseDictionary>& drawing, double x, double y,
                                      double tolerance);
