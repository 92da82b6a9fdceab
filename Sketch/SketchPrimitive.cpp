/*
 * Makes the shapes and colours that the passes draw with, orders them and turns them into
 * dictionaries for the host. A make function sets what its shape needs, and the caller adds item,
 * opacity and the like. isDrawnBefore compares key and sequence, which primitiveDictionary doesn't
 * write, so the shapes must be in order before they are handed over. Colours have channels from 0
 * to 1 and become hex text at the very end.
 */
#include "Sketch/SketchPrimitive.h"

#include "Core/Utility/BaseArray.h"

#include <algorithm>
#include <charconv>

// Colours

SketchColor parseHexColor(const PN<BaseObject>& text, SketchColor fallback) {
    // The cast below is valid only for a string, so anything of another class ends here.
    if (!BaseObject::hasClass(text, BaseString::className))
        return fallback;
    const std::string_view characters = static_cast<const BaseString&>(*text).text();
    // Just the long form with six digits is taken; "#FFF" gives the fallback.
    if (characters.size() != 7 || characters[0] != '#')
        return fallback;
    uint32_t rgb = 0;
    const auto read = std::from_chars(characters.data() + 1, characters.data() + characters.size(), rgb, 16);
    return read.ec == std::errc() ? colorFromRGB24(rgb) : fallback;
}

SketchColor colorOption(const PN<BaseDictionary>& dictionary, KeyRef key, SketchColor fallback) {
    return parseHexColor(BaseDictionary::objectForKey(dictionary, key), fallback);
}

NN<BaseString> hexColorText(SketchColor color) {
    std::string text = "#";
    for (const double channel : {color.red, color.green, color.blue}) {
        // The comparison also turns NaN into 0, so the byte stays within 0 to 255 and both indices
        // below 16. A channel of 0.5 gives 127.5, rounded to 128, which is "80".
        const auto byte = static_cast<unsigned>(std::round((channel > 0 ? std::min(channel, 1.0) : 0) * 255));
        constexpr char digits[] = "0123456789ABCDEF";
        text += digits[byte / 16];
        text += digits[byte % 16];
    }
    return BaseString::stringWithText(text);
}

// A factor below 1 darkens, as 0.8 does for the outline of a band. One above 1 lightens until a
// channel reaches 1, where it stops while the others go on, which can shift the hue.
SketchColor scaleColor(SketchColor color, double factor) {
    return {std::min(color.red * factor, 1.0), std::min(color.green * factor, 1.0),
            std::min(color.blue * factor, 1.0)};
}

// 0 gives the first colour and 1 the second. Nothing is clamped, so a t outside this range goes
// beyond them.
SketchColor blendColors(SketchColor from, SketchColor to, double t) {
    return {from.red + (to.red - from.red) * t, from.green + (to.green - from.green) * t,
            from.blue + (to.blue - from.blue) * t};
}

// The weights add up to 1, so white gives 1 and a grey gives its own value.
double luminance(SketchColor color) {
    return 0.2126 * color.red + 0.7152 * color.green + 0.0722 * color.blue;
}

SketchColor themedColor(SketchTheme theme, SketchColor color) {
    if (theme != SketchTheme::Slate)
        return color;
    // Squeezes all colours into light greys: black becomes 0.62 and white 0.92, so that dark ink
    // stays legible on them.
    const double grey = luminance(color) * 0.3 + 0.62;
    return {grey, grey, grey};
}

SketchColor profileGroundColor(SketchTheme theme) {
    return colorFromRGB24(theme == SketchTheme::Slate ? 0xD0D0D0 : 0xD9C79F);
}

// Expects a unit vector that points out of the face. The light comes from above and the northwest,
// so a level top gets about 0.73, and a face turned away gets 0 instead of a negative value.
double lightOnFace(const ScenePoint& normal) {
    // (-0.5, 0.5, 0.75) as a unit vector
    constexpr double x = -0.48507125007266594, y = 0.48507125007266594, z = 0.7276068751089989;
    return std::max(0.0, normal.x * x + normal.y * y + normal.z * z);
}

// Expects a unit vector too, but keeps the sign: a side facing west gets about 0.71, one facing
// east -0.71, and one facing northwest 1.
double lightOnSide(double normalX, double normalY) {
    return (normalY - normalX) / std::numbers::sqrt2;
}

// Shapes

SketchPrimitive makePolygonPrimitive(std::vector<CanvasPath> rings, SketchColor fill) {
    // The shape isn't set, as a new primitive is a polygon.
    SketchPrimitive primitive;
    primitive.paths = std::move(rings);
    primitive.fill = fill;
    return primitive;
}

SketchPrimitive makePolylinePrimitive(CanvasPath path, SketchColor stroke, double strokeWidth) {
    SketchPrimitive primitive;
    primitive.shape = SketchShape::Polyline;
    primitive.paths.push_back(std::move(path));
    primitive.stroke = stroke;
    primitive.strokeWidth = strokeWidth;
    return primitive;
}

// Has neither fill nor stroke yet; the caller must set one for it to be seen.
SketchPrimitive makeCirclePrimitive(double x, double y, double radius) {
    SketchPrimitive primitive;
    primitive.shape = SketchShape::Circle;
    primitive.x = x;
    primitive.y = y;
    primitive.radius = radius;
    return primitive;
}

SketchPrimitive makeTextPrimitive(double x, double y, std::string text, double size, SketchColor color) {
    SketchPrimitive primitive;
    primitive.shape = SketchShape::Text;
    primitive.x = x;
    primitive.y = y;
    primitive.text = std::move(text);
    primitive.size = size;
    // Letters take their colour from the fill; a stroke on a text isn't written for the host.
    primitive.fill = color;
    return primitive;
}

bool isDrawnBefore(const SketchPrimitive& a, const SketchPrimitive& b) {
    if (a.key.layer != b.key.layer)
        return a.key.layer < b.key.layer;
    if (a.key.sublayer != b.key.sublayer)
        return a.key.sublayer < b.key.sublayer;
    if (a.key.order != b.key.order)
        return a.key.order < b.key.order;
    // The other way round than the keys above: what is farther away comes first and is covered by
    // what is nearer, so 7 is drawn before 3. Infinite depths are fine, but NaN would leave the
    // shapes without a consistent order.
    if (a.key.depth != b.key.depth)
        return a.key.depth > b.key.depth;
    // Makes the order definite for equal keys: what was added later is drawn over what came
    // before.
    return a.sequence < b.sequence;
}

// For the host

namespace {
double toTenths(double value) {
    return roundedTo(value, 10);
}

Owned<BaseArray> pathArray(const CanvasPath& path) {
    std::vector<Owned<BaseObject>> numbers;
    numbers.reserve(path.size());
    for (const double coordinate : path)
        numbers.emplace_back(BaseNumber::numberWithValue(BaseNumber::valueWithDouble(toTenths(coordinate))));
    return makeObject<BaseArray>(std::span(numbers));
}

void writePosition(BaseDictionary& answer, const SketchPrimitive& primitive) {
    answer.setObjectForKey(toTenths(primitive.x), "x");
    answer.setObjectForKey(toTenths(primitive.y), "y");
}

void writeText(BaseDictionary& answer, const SketchPrimitive& primitive) {
    writePosition(answer, primitive);
    answer.setObjectForKey(BaseString::stringWithText(primitive.text), "text");
    answer.setObjectForKey(toTenths(primitive.size), "size");
    answer.setObjectForKey(primitive.anchor == TextAnchor::Middle  ? "middle"_S
                           : primitive.anchor == TextAnchor::Start ? "start"_S
                                                                   : "end"_S,
                           "anchor");
    // Written only if they apply, so a missing key means plain letters without a halo.
    if (primitive.isBold)
        answer.setObjectForKey(true, "bold");
    if (primitive.halo)
        answer.setObjectForKey(hexColorText(*primitive.halo), "halo");
}

// Writes the keys that belong to the kind of shape and returns the name of the operation, which
// the caller stores.
const NN<BaseString>& writeShape(BaseDictionary& answer, const SketchPrimitive& primitive) {
    switch (primitive.shape) {
    case SketchShape::Polygon: {
        const auto rings = makeObject<BaseArray>(static_cast<uint32_t>(primitive.paths.size()));
        for (const CanvasPath& path : primitive.paths)
            rings->addObjectByMove(pathArray(path));
        answer.setObjectForKey(rings, "rings");
        return "polygon"_S;
    }
    case SketchShape::Polyline:
        // A polyline has a single path; further ones are ignored, and without one the list of
        // points is empty.
        answer.setObjectForKey(pathArray(primitive.paths.empty() ? CanvasPath() : primitive.paths[0]),
                               "points");
        return "polyline"_S;
    case SketchShape::Circle:
        writePosition(answer, primitive);
        answer.setObjectForKey(toTenths(primitive.radius), "r");
        return "circle"_S;
    case SketchShape::Text:
        writeText(answer, primitive);
        return "text"_S;
    // Handled after the switch, so that the function returns a name on every way through it.
    case SketchShape::Image:
        break;
    }
    writePosition(answer, primitive);
    answer.setObjectForKey(toTenths(primitive.width), "w");
    answer.setObjectForKey(toTenths(primitive.height), "h");
    answer.setObjectForKey(BaseString::stringWithText(primitive.file), "file");
    return "image"_S;
}
} // namespace

// Gives null for a text without characters, so callers must be ready to leave a primitive out.
Owned<BaseDictionary> primitiveDictionary(const SketchPrimitive& primitive) {
    if (primitive.shape == SketchShape::Text && primitive.text.empty())
        return nullptr;
    auto answer = makeObject<BaseDictionary>();
    // The argument is evaluated first, so the shape's own keys are already in the dictionary when
    // its name is added.
    answer->setObjectForKey(writeShape(*answer, primitive), "op");
    if (primitive.fill)
        answer->setObjectForKey(hexColorText(*primitive.fill), "fill");
    if (primitive.stroke && primitive.shape != SketchShape::Text) {
        answer->setObjectForKey(hexColorText(*primitive.stroke), "stroke");
        answer->setObjectForKey(toTenths(primitive.strokeWidth), "stroke_width");
    }
    // No dash key means a solid line. The two lengths are rounded to tenths like coordinates.
    if (primitive.dashOn > 0)
        answer->setObjectForKey(pathArray({primitive.dashOn, primitive.dashOff}), "dash");
    // A missing key means opaque. Hundredths are needed here, as the 0.05 of the frame's shadow
    // can't be expressed in tenths. Shapes with opacity 0 are written as well, because their item
    // is what a tap looks for.
    if (primitive.opacity < 1)
        answer->setObjectForKey(roundedTo(primitive.opacity, 100), "opacity");
    if (!primitive.item.empty())
        answer->setObjectForKey(BaseString::stringWithText(primitive.item), "item");
    return answer;
}
