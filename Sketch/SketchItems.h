#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Sketch/SketchGeometry.h"

#include <optional>
#include <string>

// What a diver drew into a sketch, as its readers see it. Depths are metres, positive downwards, and NaN
// where none is given; angles are degrees, headings clockwise from north.

// A point of an item: [x, y], [x, y, depth] or [x, y, depth, bottom].
struct SketchPoint : PlanPoint {
    double depth = NAN;
    double bottom = NAN; // of a wall: the depth of its foot
};

// None for anything but an array whose x and y are numbers within a million metres.
std::optional<SketchPoint> parseSketchPoint(const PN<BaseObject>& value);
// Leaves out what is no point.
std::vector<SketchPoint> parseSketchPoints(const PN<BaseDictionary>& item, KeyRef key);
PlanPoints planPoints(const std::vector<SketchPoint>& points);
// Of an item that shapes the ground: a hump needs only one.
PlanPoints reliefPoints(const PN<BaseDictionary>& item);

// What stands under a key of a dictionary that may be null. Anything but a text is empty.
std::string sketchText(const PN<BaseDictionary>& dictionary, KeyRef key);
bool dictionaryBool(const PN<BaseDictionary>& dictionary, KeyRef key, bool defaultValue);

// The far corner of the frame: its width and height, 100 m each unless the sketch says otherwise.
PlanPoint sketchFrame(const PN<BaseDictionary>& sketch);

// An area of this kind that states no depth lies a metre above the water.
constexpr std::string_view landKind = "land";
constexpr double usualDepthOfLand = -1;

struct SketchArea {
    static SketchArea fromItem(const PN<BaseDictionary>& item);

    bool hasDepth() const { return !std::isnan(depth); }

    std::string id;
    std::string kind; // of the bottom: "sand", "rock", …
    BoundedPolygon outline;
    double depth = NAN;
    Owned<BaseDictionary> style;
};

// Elevations of a wall at one of its points.
struct WallExtent {
    double top;
    double foot;
};

enum class SketchLineType : uint8_t { Contour, Route, Shape, Wall };
struct SketchLine {
    static SketchLine fromItem(const PN<BaseDictionary>& item, SketchLineType type);

    bool hasDepth() const { return !std::isnan(depth); }
    WallExtent wallExtentAt(size_t index) const;

    std::string id;
    SketchLineType type = SketchLineType::Shape;
    std::string shape; // "circle": of `radius` around the first point; "polygon": closed
    std::vector<SketchPoint> points;
    bool hasArrows = false;
    bool isDashed = false;
    double depth = NAN;
    double radius = 0;
    double bottom = 10; // depth of a wall's foot
    Owned<BaseDictionary> style;
};

enum class SketchMarkType : uint8_t { Symbol, Depth, Label };
struct SketchMark {
    // None for an item without a place.
    static std::optional<SketchMark> fromItem(const PN<BaseDictionary>& item, SketchMarkType type);

    bool hasDepth() const { return !std::isnan(depth); }

    std::string id;
    SketchMarkType type = SketchMarkType::Symbol;
    std::string kind; // of the symbol
    std::string text;
    PlanPoint point{0, 0};
    double depth = NAN;
    double rotation = 0;
    int32_t number = 0;  // "n", shown by points of interest
    double strength = 0; // of a current
    std::string anchor;  // of a label: the id of the item that it belongs to
};

// A piece of a broken hull.
struct ObjectSection {
    double from = 0; // fractions of the length
    double to = 1;
    double gap = 0; // metres between this piece and the one before it
    double list = 0;
    double pitch = 0;
};

// Something solid that stands on the bottom.
struct SketchObject {
    // None for an item without a place.
    static std::optional<SketchObject> fromItem(const PN<BaseDictionary>& item);

    std::string id;
    std::string kind; // "hull", "coral_head", "boulder", "arch", "cone", "cylinder"; others are boxes
    PlanPoint point{0, 0};
    double depth = NAN; // of the bottom under it; always a number once a scene holds it
    double height = 2;
    double length = 4;
    double width = 1;
    double heading = 0; // of its length
    double list = 0;    // roll
    double pitch = 0;
    std::vector<ObjectSection> sections;
    PlanPoints outline; // of a boulder; may be empty
    Owned<BaseDictionary> style;
};

// A face of an object on which something else can lie.
struct ObjectTop {
    BoundedPolygon outline;
    double elevation;
};

// Whether the sketch says enough about depths to make a relief from it.
bool sketchHasDepthItems(const PN<BaseDictionary>& sketch);

// How deep the ground is where the sketch doesn't say it: as deep as anything in it, or 10 m.
double usualBottomDepth(const PN<BaseDictionary>& sketch);
