/*
 * Turns a symbol into shapes on the canvas, from a table of polygons, lines, circles and letters
 * that small constexpr functions fill. SymbolPainter scales, turns and moves the shapes and
 * collects them in the order in which they are added, the later ones on top. drawSketchSymbol goes
 * through the table twice, for light borders and then for the shapes themselves. The list of kinds
 * comes from the same table, so a new symbol needs nothing but its entries there. Currents are the
 * exception: their shapes are computed from the strength, and drawCurrentAcross does without the
 * table.
 */
#include "Sketch/SketchSymbols.h"

#include <algorithm>
#include <array>

// Symbols are drawn in a square from -1 to 1, x to the right and y down.

namespace {
// A list of points with a fixed capacity, so that the table can be built at compile time. The
// seahorse's body uses all 16 places; a longer outline in the table would index past the array and
// not compile until the capacity is raised.
struct SymbolPoints {
    constexpr SymbolPoints() = default;
    constexpr SymbolPoints(std::initializer_list<PlanPoint> list) {
        for (const PlanPoint& point : list)
            points[count++] = point;
    }
    // Scales about the middle of the square, then moves. With 0.5 at (-0.35, -0.45) the point
    // (-0.5, 0) goes to (-0.6, -0.45). The unused places change too, but count keeps them out.
    constexpr SymbolPoints placedAt(double x, double y, double scale) const {
        SymbolPoints placed = *this;
        for (PlanPoint& point : placed.points)
            point = {x + scale * point.x, y + scale * point.y};
        return placed;
    }

    std::array<PlanPoint, 16> points{};
    size_t count = 0;
};

enum class Outline : uint8_t { None, Thin, Full };

// One piece of a symbol; entries with the same kind make up the whole. Sizes and points are in
// units of the square, colours are 0xRRGGBB. The texts are views, so whatever they point to must
// outlive the shape. Designated initialisers below need this order of fields.
struct SymbolShape {
    std::string_view kind;
    SketchShape shape;
    uint32_t color;
    double size = 0; // a line's width, a circle's radius or a text's size
    SymbolPoints points{};
    Outline outline = Outline::None;
    std::string_view text{};
};

constexpr uint32_t ink = 0x212529, white = 0xFFFFFF;
// Marks the shape drawn for a kind that the table doesn't have; sketchSymbolKinds leaves it out.
constexpr std::string_view unknownKind = "";

constexpr SymbolShape polygon(std::string_view kind, uint32_t color, const SymbolPoints& points,
                              Outline outline = Outline::Full) {
    return {
        .kind = kind, .shape = SketchShape::Polygon, .color = color, .points = points, .outline = outline};
}
constexpr SymbolShape plainPolygon(std::string_view kind, uint32_t color, const SymbolPoints& points) {
    return polygon(kind, color, points, Outline::None);
}
constexpr SymbolShape thinPolygon(std::string_view kind, uint32_t color, const SymbolPoints& points) {
    return polygon(kind, color, points, Outline::Thin);
}
constexpr SymbolShape line(std::string_view kind, uint32_t color, double width, const SymbolPoints& points) {
    return {.kind = kind, .shape = SketchShape::Polyline, .color = color, .size = width, .points = points};
}
// A circle without an outline, as for eyes and patches; its one point is the centre. A disc is the
// same with a full outline.
constexpr SymbolShape spot(std::string_view kind, double x, double y, double radius, uint32_t color) {
    return {.kind = kind, .shape = SketchShape::Circle, .color = color, .size = radius, .points = {{x, y}}};
}
constexpr SymbolShape disc(std::string_view kind, double x, double y, double radius, uint32_t color) {
    SymbolShape shape = spot(kind, x, y, radius, color);
    shape.outline = Outline::Full;
    return shape;
}
// Has no points, as makePrimitive puts a text at the symbol's own position.
constexpr SymbolShape letter(std::string_view kind, std::string_view text, uint32_t color, double size) {
    return {.kind = kind, .shape = SketchShape::Text, .color = color, .size = size, .text = text};
}

// What several symbols or lines share.
constexpr SymbolPoints boatHull{{0, -1}, {0.45, -0.35}, {0.45, 0.9}, {-0.45, 0.9}, {-0.45, -0.35}};
// An open line, shared by two kinds that also have the same colour and width, so a change here
// alters both.
constexpr SymbolPoints archway{{-0.9, 0.8},  {-0.85, -0.2}, {-0.55, -0.7}, {0, -0.9},
                               {0.55, -0.7}, {0.85, -0.2},  {0.9, 0.8}};
// The coral's three lines are drawn in a dark, wider version first and then in a light, narrower
// one. As all the dark ones come first, no rim cuts through the places where the branches join.
constexpr SymbolPoints coralTrunk{{0, 0.95}, {0, 0.25}, {-0.45, -0.25}, {-0.5, -0.8}};
constexpr SymbolPoints coralBranch{{0, 0.25}, {0.45, -0.2}, {0.6, -0.75}};
constexpr SymbolPoints coralTwig{{-0.2, -0.03}, {0.05, -0.55}, {0, -0.9}};
// Fins and tail reach a little into the body, which comes after them in the table and covers the
// joints together with their outlines.
constexpr SymbolPoints sharkTail{{-0.65, 0.05}, {-0.98, -0.45}, {-0.85, 0.05}, {-0.95, 0.38}};
constexpr SymbolPoints sharkBackFin{{-0.05, -0.2}, {0.1, -0.62}, {0.25, -0.18}};
constexpr SymbolPoints sharkSideFin{{0.2, 0.15}, {0.05, 0.45}, {0.4, 0.17}};
constexpr SymbolPoints sharkBody{{-0.7, 0.05}, {-0.2, -0.2}, {0.1, -0.23}, {0.6, -0.14},
                                 {0.95, 0.02}, {0.6, 0.17},  {0, 0.22},    {-0.6, 0.13}};
// Drawn twice, 0.3 wide in ink and then 0.2 wide in colour, which leaves a rim of 0.05 on either
// side.
constexpr SymbolPoints morayBody{{-0.95, 0.45}, {-0.6, 0.12}, {-0.25, 0.38},
                                 {0.1, 0.06},   {0.45, 0.22}, {0.7, -0.08}};

// The tail must come before the body, which overlaps its tip. The fish looks to the right.
constexpr SymbolShape fishTail(std::string_view kind, double x, double y, double scale, uint32_t color) {
    constexpr SymbolPoints tail{{-0.5, 0}, {-0.95, -0.45}, {-0.85, 0}, {-0.95, 0.45}};
    return thinPolygon(kind, color, tail.placedAt(x, y, scale));
}
constexpr SymbolShape fishBody(std::string_view kind, double x, double y, double scale, uint32_t color) {
    constexpr SymbolPoints body{{-0.55, 0}, {-0.3, -0.4}, {0.15, -0.48}, {0.55, -0.25},
                                {0.78, 0},  {0.55, 0.25}, {0.15, 0.48},  {-0.3, 0.4}};
    return thinPolygon(kind, color, body.placedAt(x, y, scale));
}
// The offsets shrink with the fish: at (0.4, -0.1) with a scale of 0.5 the eye lies at (0.625,
// -0.14) with a radius of 0.04.
constexpr SymbolShape fishEye(std::string_view kind, double x, double y, double scale) {
    return spot(kind, x + 0.45 * scale, y - 0.08 * scale, 0.08 * scale, ink);
}
// The sign of the reach chooses the side and its amount how far the arm spreads. For -0.55 it runs
// from (-0.22, 0) through (-0.55, 0.4) and (-0.715, 0.55) to (-0.605, 0.9).
constexpr SymbolShape octopusArm(double reach) {
    return line("octopus", 0xAD3760, 0.16,
                {{0.4 * reach, 0}, {reach, 0.4}, {1.3 * reach, 0.55}, {1.1 * reach, 0.9}});
}

// An arrow whose length grows with the strength.
constexpr uint32_t currentColor = 0x1971C2;
// Half the length of the arrow: 0.45 without any strength, 0.95 at 1, and from 1.1 on 1, the edge
// of the square.
constexpr double currentSize(double strength) {
    return std::min(1.0, 0.5 * strength + 0.45);
}
constexpr SymbolShape currentArrow(double strength) {
    // The arrow points up, from tip at its tail to -tip at its head. The head stays 0.55 long and
    // the shaft takes the rest: at strength 1 the shoulder is at -0.4 and the shaft 1.35 long, at
    // strength 0 it is at 0.1 and the shaft 0.35 long.
    const double tip = currentSize(strength), shoulder = 0.55 - tip;
    return polygon("current", currentColor,
                   {{-0.18, tip},
                    {0.18, tip},
                    {0.18, shoulder},
                    {0.5, shoulder},
                    {0, -tip},
                    {-0.5, shoulder},
                    {-0.18, shoulder}});
}

// What symbols there are, in the order of the legend. Later shapes of a symbol lie on top.
constexpr SymbolShape shapes[] = {
    disc("poi", 0, 0, 1, 0x1C7ED6),
    line("mooring", ink, 0.12, {{0.55, -0.55}, {1.1, -1.1}}),
    disc("mooring", 0, 0, 0.85, white),
    plainPolygon("mooring", 0x1C7ED6, {{-0.84, -0.18}, {0.84, -0.18}, {0.84, 0.18}, {-0.84, 0.18}}),
    line("shot_line", ink, 0.1, {{0, -0.2}, {0, 1}}),
    disc("shot_line", 0, -0.45, 0.5, 0xE03131),
    disc("buoy", 0, 0, 0.7, 0xFAB005),
    polygon("entry", 0x2F9E44,
            {{-0.45, -1}, {0.45, -1}, {0.45, 0.1}, {0.9, 0.1}, {0, 1}, {-0.9, 0.1}, {-0.45, 0.1}}),
    polygon("exit", 0xE03131,
            {{-0.45, 1}, {0.45, 1}, {0.45, -0.1}, {0.9, -0.1}, {0, -1}, {-0.9, -0.1}, {-0.45, -0.1}}),
    polygon("pick_up", 0xFAB005, boatHull),
    letter("pick_up", "P", ink, 0.9),
    polygon("boat", white, boatHull),
    currentArrow(1),
    polygon("hazard", 0xFAB005, {{0, -1}, {1, 0.8}, {-1, 0.8}}),
    letter("hazard", "!", ink, 1.1),
    line("anchor", ink, 0.16, {{0, -0.9}, {0, 0.8}}),
    line("anchor", ink, 0.16, {{-0.45, -0.45}, {0.45, -0.45}}),
    line("anchor", ink, 0.16, {{-0.8, 0.25}, {-0.55, 0.65}, {0, 0.85}, {0.55, 0.65}, {0.8, 0.25}}),
    disc("anchor", 0, -0.95, 0.15, white),
    line("swim_through", 0x495057, 0.3, archway),
    polygon("cave", 0x495057,
            {{-1, 0.7}, {-0.92, -0.05}, {-0.65, -0.55}, {0, -0.8}, {0.65, -0.55}, {0.92, -0.05}, {1, 0.7}}),
    line("arch", 0x495057, 0.3, archway),
    polygon("wreck", 0x8B5A3C, {{-1, -0.25}, {-0.1, -0.25}, {0.05, 0.1}, {-0.15, 0.45}, {-0.85, 0.45}}),
    polygon("wreck", 0x8B5A3C,
            {{0.15, -0.35}, {0.65, -0.35}, {1, -0.05}, {0.6, 0.35}, {0.3, 0.35}, {0.35, 0}}),
    polygon("lighthouse", white, {{-0.35, 1}, {0.35, 1}, {0.2, -0.5}, {-0.2, -0.5}}),
    polygon("lighthouse", 0xE03131, {{-0.3, -0.5}, {0.3, -0.5}, {0.3, -0.85}, {-0.3, -0.85}}),
    polygon("parking", 0x1C7ED6, {{-0.85, -0.85}, {0.85, -0.85}, {0.85, 0.85}, {-0.85, 0.85}}),
    letter("parking", "P", white, 1.2),
    line("ladder", ink, 0.14, {{-0.45, -1}, {-0.45, 1}}),
    line("ladder", ink, 0.14, {{0.45, -1}, {0.45, 1}}),
    line("ladder", ink, 0.12, {{-0.45, -0.6}, {0.45, -0.6}}),
    line("ladder", ink, 0.12, {{-0.45, -0.1}, {0.45, -0.1}}),
    line("ladder", ink, 0.12, {{-0.45, 0.4}, {0.45, 0.4}}),
    line("ladder", ink, 0.12, {{-0.45, 0.85}, {0.45, 0.85}}),
    polygon("flag", 0xE03131, {{-0.9, -0.7}, {0.9, -0.7}, {0.9, 0.7}, {-0.9, 0.7}}),
    plainPolygon("flag", white,
                 {{-0.9, -0.7}, {-0.55, -0.7}, {0.9, 0.35}, {0.9, 0.7}, {0.55, 0.7}, {-0.9, -0.35}}),
    line("coral", 0xCC5656, 0.22, coralTrunk),
    line("coral", 0xCC5656, 0.22, coralBranch),
    line("coral", 0xCC5656, 0.18, coralTwig),
    line("coral", 0xFF6B6B, 0.12, coralTrunk),
    line("coral", 0xFF6B6B, 0.12, coralBranch),
    line("coral", 0xFF6B6B, 0.1, coralTwig),
    fishTail("fish", 0, 0, 1, 0xF59F00),
    fishBody("fish", 0, 0, 1, 0xF59F00),
    fishEye("fish", 0, 0, 1),
    fishTail("school", -0.35, -0.45, 0.5, 0x74C0FC),
    fishBody("school", -0.35, -0.45, 0.5, 0x74C0FC),
    fishEye("school", -0.35, -0.45, 0.5),
    fishTail("school", 0.4, -0.1, 0.5, 0x74C0FC),
    fishBody("school", 0.4, -0.1, 0.5, 0x74C0FC),
    fishEye("school", 0.4, -0.1, 0.5),
    fishTail("school", -0.25, 0.5, 0.5, 0x74C0FC),
    fishBody("school", -0.25, 0.5, 0.5, 0x74C0FC),
    fishEye("school", -0.25, 0.5, 0.5),
    polygon("shark", 0x868E96, sharkTail),
    polygon("shark", 0x868E96, sharkBackFin),
    polygon("shark", 0x868E96, sharkSideFin),
    polygon("shark", 0x868E96, sharkBody),
    spot("shark", 0.72, -0.04, 0.05, ink),
    polygon("whale_shark", 0x495057, sharkTail),
    polygon("whale_shark", 0x495057, sharkBackFin),
    polygon("whale_shark", 0x495057, sharkSideFin),
    polygon("whale_shark", 0x495057, sharkBody),
    spot("whale_shark", -0.3, -0.05, 0.05, white),
    spot("whale_shark", 0, -0.1, 0.05, white),
    spot("whale_shark", 0.3, -0.05, 0.05, white),
    spot("whale_shark", -0.1, 0.08, 0.05, white),
    spot("whale_shark", 0.2, 0.08, 0.05, white),
    spot("whale_shark", 0.5, -0.02, 0.05, white),
    spot("whale_shark", 0.72, -0.04, 0.05, ink),
    line("ray", 0x7A6447, 0.08, {{0, 0.55}, {0.12, 1}}),
    polygon("ray", 0xA68A64, {{0, -0.75}, {0.78, 0}, {0, 0.6}, {-0.78, 0}}),
    spot("ray", -0.15, -0.35, 0.06, ink),
    spot("ray", 0.15, -0.35, 0.06, ink),
    line("manta", ink, 0.06, {{0, 0.45}, {0, 0.95}}),
    polygon("manta", 0x343A40,
            {{0, -0.32},
             {0.35, -0.48},
             {0.98, -0.12},
             {0.4, 0.15},
             {0.1, 0.5},
             {-0.1, 0.5},
             {-0.4, 0.15},
             {-0.98, -0.12},
             {-0.35, -0.48}}),
    polygon("manta", 0x343A40, {{-0.2, -0.38}, {-0.28, -0.7}, {-0.1, -0.42}}),
    polygon("manta", 0x343A40, {{0.2, -0.38}, {0.28, -0.7}, {0.1, -0.42}}),
    polygon("turtle", 0x8CC152, {{0.3, -0.3}, {0.95, -0.6}, {0.45, -0.02}}),
    polygon("turtle", 0x8CC152, {{-0.3, -0.3}, {-0.95, -0.6}, {-0.45, -0.02}}),
    polygon("turtle", 0x8CC152, {{0.28, 0.35}, {0.6, 0.62}, {0.12, 0.5}}),
    polygon("turtle", 0x8CC152, {{-0.28, 0.35}, {-0.6, 0.62}, {-0.12, 0.5}}),
    disc("turtle", 0, -0.7, 0.17, 0x8CC152),
    polygon("turtle", 0x2F9E44,
            {{0, -0.55},
             {0.36, -0.45},
             {0.48, 0},
             {0.36, 0.45},
             {0, 0.58},
             {-0.36, 0.45},
             {-0.48, 0},
             {-0.36, -0.45}}),
    polygon("turtle", 0x63B673,
            {{0, -0.3}, {0.2, -0.15}, {0.2, 0.15}, {0, 0.3}, {-0.2, 0.15}, {-0.2, -0.15}}),
    polygon("dolphin", 0x5C7CFA, {{-0.75, 0.05}, {-1, -0.3}, {-0.9, 0.05}, {-1, 0.36}}),
    polygon("dolphin", 0x5C7CFA, {{-0.05, -0.26}, {-0.22, -0.64}, {0.2, -0.26}}),
    polygon("dolphin", 0x5C7CFA, {{0.2, 0.15}, {0.04, 0.46}, {0.36, 0.18}}),
    polygon("dolphin", 0x5C7CFA,
            {{-0.8, 0.05},
             {-0.4, -0.2},
             {0.2, -0.29},
             {0.6, -0.16},
             {0.8, -0.05},
             {0.98, 0},
             {0.8, 0.06},
             {0.5, 0.16},
             {-0.1, 0.21},
             {-0.6, 0.15}}),
    spot("dolphin", 0.66, -0.07, 0.045, ink),
    polygon("barracuda", 0xADB5BD, {{-0.8, 0}, {-1, -0.32}, {-0.93, 0}, {-1, 0.32}}),
    polygon("barracuda", 0xADB5BD,
            {{-0.85, 0}, {-0.4, -0.14}, {0.4, -0.13}, {0.98, 0.02}, {0.4, 0.11}, {-0.4, 0.12}}),
    line("barracuda", 0x495057, 0.04, {{-0.5, 0}, {0.5, 0}}),
    spot("barracuda", 0.75, -0.03, 0.045, ink),
    line("moray", ink, 0.3, morayBody),
    line("moray", 0x9AA829, 0.2, morayBody),
    polygon("moray", 0x9AA829, {{0.6, -0.05}, {0.75, -0.3}, {0.98, -0.22}, {0.92, -0.05}}),
    spot("moray", 0.8, -0.2, 0.045, ink),
    octopusArm(-0.55),
    octopusArm(-0.25),
    octopusArm(0.05),
    octopusArm(0.35),
    octopusArm(0.6),
    polygon("octopus", 0xE64980, {{-0.38, 0.05}, {-0.33, -0.6}, {0, -0.88}, {0.33, -0.6}, {0.38, 0.05}}),
    spot("octopus", -0.13, -0.25, 0.07, white),
    spot("octopus", 0.13, -0.25, 0.07, white),
    line("nudibranch", 0xFD7E14, 0.1, {{0.6, -0.05}, {0.72, -0.48}}),
    line("nudibranch", 0xFD7E14, 0.1, {{0.42, -0.08}, {0.5, -0.48}}),
    polygon("nudibranch", 0xBE4BDB,
            {{-0.95, 0.28},
             {-0.6, 0.02},
             {0, -0.1},
             {0.6, -0.06},
             {0.88, 0.15},
             {0.6, 0.32},
             {0, 0.38},
             {-0.6, 0.36}}),
    thinPolygon("nudibranch", 0xFD7E14, {{-0.75, -0.02}, {-0.45, -0.42}, {-0.15, -0.02}}),
    polygon("seahorse", 0xFD7E14, {{0.45, -0.72}, {0.9, -0.66}, {0.5, -0.55}}),
    polygon("seahorse", 0xFD7E14,
            {{0.1, -0.92},
             {0.45, -0.78},
             {0.55, -0.55},
             {0.35, -0.4},
             {0.42, -0.1},
             {0.32, 0.3},
             {0.05, 0.55},
             {0.12, 0.78},
             {-0.12, 0.95},
             {-0.28, 0.72},
             {-0.1, 0.45},
             {0, 0.15},
             {-0.12, -0.2},
             {-0.05, -0.5},
             {-0.3, -0.55},
             {-0.15, -0.78}}),
    spot("seahorse", 0.28, -0.7, 0.05, ink),
    line("jellyfish", 0xAE5FC2, 0.07, {{-0.4, 0}, {-0.5, 0.45}, {-0.35, 0.92}}),
    line("jellyfish", 0xAE5FC2, 0.07, {{-0.12, 0}, {-0.22, 0.45}, {0, 0.92}}),
    line("jellyfish", 0xAE5FC2, 0.07, {{0.18, 0}, {0.08, 0.45}, {0.24, 0.92}}),
    line("jellyfish", 0xAE5FC2, 0.07, {{0.42, 0}, {0.5, 0.45}, {0.38, 0.92}}),
    polygon("jellyfish", 0xDA77F2, {{-0.62, 0.02}, {-0.52, -0.45}, {0, -0.72}, {0.52, -0.45}, {0.62, 0.02}}),
    line("crab", 0xBC3E3E, 0.08, {{-0.45, -0.05}, {-0.85, 0.3}}),
    line("crab", 0xBC3E3E, 0.08, {{0.45, -0.05}, {0.85, 0.3}}),
    line("crab", 0xBC3E3E, 0.08, {{-0.45, 0.1}, {-0.85, 0.45}}),
    line("crab", 0xBC3E3E, 0.08, {{0.45, 0.1}, {0.85, 0.45}}),
    line("crab", 0xBC3E3E, 0.08, {{-0.45, 0.25}, {-0.85, 0.6}}),
    line("crab", 0xBC3E3E, 0.08, {{0.45, 0.25}, {0.85, 0.6}}),
    line("crab", 0xBC3E3E, 0.1, {{-0.35, -0.25}, {-0.65, -0.5}}),
    line("crab", 0xBC3E3E, 0.1, {{0.35, -0.25}, {0.65, -0.5}}),
    disc("crab", -0.72, -0.6, 0.18, 0xFA5252),
    disc("crab", 0.72, -0.6, 0.18, 0xFA5252),
    polygon("crab", 0xFA5252,
            {{-0.52, -0.05}, {-0.32, -0.36}, {0.32, -0.36}, {0.52, -0.05}, {0.32, 0.27}, {-0.32, 0.27}}),
    polygon(unknownKind, 0x868E96, {{0, -0.8}, {0.8, 0}, {0, 0.8}, {-0.8, 0}}),
};

// Keeps a reference to the symbol, which therefore has to outlive the painter. Half of the
// symbol's size is one unit of the square, as the square is 2 wide.
class SymbolPainter {
public:
    explicit SymbolPainter(const SketchSymbol& symbol)
        : symbol_(symbol), scale_(symbol.size / 2), sine_(std::sin(radians(symbol.rotation))),
          cosine_(std::cos(radians(symbol.rotation))) {}

    void add(const SymbolShape& shape) {
        SketchPrimitive& primitive = primitives_.emplace_back(makePrimitive(shape));
        primitive.item = symbol_.item;
        if (shape.outline == Outline::None)
            return;
        // At a size of 40 the scale is 20, so a full outline is 2.4 wide and a thin one 1.6. The
        // minimum keeps outlines visible on small symbols.
        primitive.stroke = SketchColors::ink;
        primitive.strokeWidth =
            shape.outline == Outline::Full ? std::max(1.0, 0.12 * scale_) : std::max(0.8, 0.08 * scale_);
    }

    // What a selection doesn't outline, or little else would be seen.
    void addPart(const SymbolShape& shape) {
        // add puts the new primitive at the back, where the next line marks it.
        add(shape);
        primitives_.back().isPart = true;
    }

    // Without a light border a current, an anchor or an archway disappears over deep water.
    void addBorder(const SymbolShape& shape) {
        // A current counts as dark whatever its luminance. Circles and texts get no border, nor do
        // light shapes.
        const bool isDark = shape.kind == "current" || luminance(colorFromRGB24(shape.color)) < 0.32;
        if (!isDark || (shape.shape != SketchShape::Polyline && shape.shape != SketchShape::Polygon))
            return;
        addPart(shape);
        primitives_.back().stroke = SketchColors::white;
        // The stroke lies half on each side of the edge, hence the 2. At a scale of 20 a line of
        // the anchor grows from 3.2 to 6.4, so that 1.6 of white shows on either side once the
        // line itself is drawn over it.
        primitives_.back().strokeWidth += 2 * std::max(0.8, 0.08 * scale_);
    }

    // Empties the painter, so this comes last.
    std::vector<SketchPrimitive> takePrimitives() { return std::move(primitives_); }

private:
    SketchPrimitive makePrimitive(const SymbolShape& shape) const {
        const SketchColor color = colorFromRGB24(shape.color);
        // Empty for a text, which doesn't read it; a circle needs its one point.
        const CanvasPath path = place(shape.points);
        switch (shape.shape) {
        case SketchShape::Polygon:
            return makePolygonPrimitive({path}, color);
        case SketchShape::Polyline:
            // At a size of 12 a line of 0.12 would be 0.72 wide, so it gets 1 instead.
            return makePolylinePrimitive(path, color, std::max(1.0, shape.size * scale_));
        case SketchShape::Circle: {
            SketchPrimitive circle = makeCirclePrimitive(path[0], path[1], shape.size * scale_);
            circle.fill = color;
            return circle;
        }
        // Texts leave the switch here and are made below it.
        default:
            break;
        }
        // Texts stay upright.
        SketchPrimitive text =
            makeTextPrimitive(symbol_.x, symbol_.y, std::string(shape.text), shape.size * scale_, color);
        text.isBold = true;
        return text;
    }

    // Turns about the middle, then scales and moves, and returns x and y in turn. As y goes down,
    // a positive angle turns clockwise: with a sine of 1 and a cosine of 0, the head of an arrow
    // at (0, -0.95) goes to (0.95, 0) and points right.
    CanvasPath place(const SymbolPoints& points) const {
        CanvasPath path;
        for (size_t i = 0; i < points.count; ++i) {
            const PlanPoint& point = points.points[i];
            path.push_back((point.x * cosine_ - point.y * sine_) * scale_ + symbol_.x);
            path.push_back((point.x * sine_ + point.y * cosine_) * scale_ + symbol_.y);
        }
        return path;
    }

    const SketchSymbol& symbol_;
    const double scale_;
    const double sine_;
    const double cosine_;
    std::vector<SketchPrimitive> primitives_;
};
} // namespace

std::span<const std::string_view> sketchSymbolKinds() {
    // Built at the first call and kept, so that the returned span stays valid.
    static const std::vector<std::string_view> kinds = [] {
        std::vector<std::string_view> list;
        // A kind is compared with the last one in the list alone, so the shapes of a symbol must
        // stand together in the table, or its kind would be listed twice.
        for (const SymbolShape& shape : shapes)
            if (shape.kind != unknownKind && (list.empty() || shape.kind != list.back()))
                list.push_back(shape.kind);
        return list;
    }();
    return kinds;
}

std::vector<SketchPrimitive> drawSketchSymbol(const SketchSymbol& symbol) {
    const auto kinds = sketchSymbolKinds();
    const bool isKnown = std::ranges::find(kinds, symbol.kind) != kinds.end();
    SymbolPainter painter(symbol);
    // The member function passed in decides what becomes of each matching shape. A current's entry
    // in the table supplies its kind and place in the order; the arrow itself is made anew for the
    // symbol's strength.
    const auto addShapes = [&](auto add) {
        for (const SymbolShape& shape : shapes)
            if (shape.kind == (isKnown ? symbol.kind : unknownKind))
                (painter.*add)(shape.kind == "current" ? currentArrow(symbol.strength) : shape);
    };
    // All borders go below all shapes. If each shape came right after its own border, the white
    // around one line of the anchor would cut through the line drawn before it.
    addShapes(&SymbolPainter::addBorder);
    addShapes(&SymbolPainter::add);
    if (symbol.kind == "poi" && symbol.number > 0) {
        // The letter holds a view of these digits, and add copies them into the primitive, so they
        // need to live no longer than that call. Added last, the number lies on top of the disc.
        const std::string number = std::to_string(symbol.number);
        painter.add(letter("poi", number, white, 1.15));
    }
    return painter.takePrimitives();
}

// For a current that runs along the line of sight, where an arrow would have no length: a cross
// stands for one that goes away, a dot for one that comes closer.
std::vector<SketchPrimitive> drawCurrentAcross(const SketchSymbol& symbol, bool goesAway) {
    SymbolPainter painter(symbol);
    // The ends of the cross lie 0.6 * √2 = 0.85 of the radius from the centre and so stay inside
    // the disc. At strength 1 the radius is 0.95 and the feather 0.57.
    const double size = currentSize(symbol.strength), feather = 0.6 * size;
    painter.add(disc("current", 0, 0, size, currentColor));
    if (goesAway) {
        // Cross and dot are parts, so that a selection outlines the disc alone.
        painter.addPart(line("current", white, 0.25, {{-feather, -feather}, {feather, feather}}));
        painter.addPart(line("current", white, 0.25, {{-feather, feather}, {feather, -feather}}));
    } else {
        painter.addPart(spot("current", 0, 0, 0.35 * size, white));
    }
    return painter.takePrimitives();
}
