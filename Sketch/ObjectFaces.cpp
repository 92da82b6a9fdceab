/*
 * Gives each kind of object its shape as flat faces and puts them into the scene.
 * buildObjectFaces() picks the builder, which works in the object's own axes and yields one or
 * more parts; placePart() then tilts, turns and moves each. The shapes themselves come from
 * buildTaperedFaces(), with a scale of 1 for prisms and 0 for cones. The colour is shared by the
 * whole object, the middle point only by the faces of one part.
 */
#include "Sketch/ObjectFaces.h"

#include <algorithm>

namespace {
SketchColor defaultColor(std::string_view kind) {
    if (kind == "hull")
        return colorFromRGB24(0x8B5A3C);
    if (kind == "coral_head")
        return colorFromRGB24(0xE8836B);
    if (kind == "boulder" || kind == "arch" || kind == "cone")
        return SketchColors::stone;
    return colorFromRGB24(0x868E96);
}

// A piece of an object before it is put in its place: x along the object, y to its right, z up from the
// bottom, in metres.
struct ObjectPart {
    std::vector<ScenePoints> faces;
    double list;
    double pitch;
    double pivot = 0; // the x about which it pitches
};

PlanPoints rectangle(double fromX, double toX, double halfWidth) {
    return {{fromX, -halfWidth}, {toX, -halfWidth}, {toX, halfWidth}, {fromX, halfWidth}};
}

// A prism whose top is scaled, down to a point at 0.
std::vector<ScenePoints> buildTaperedFaces(const PlanPoints& ring, double bottom, double top,
                                           double topScale) {
    std::vector<ScenePoints> faces;
    ScenePoints cap;
    for (size_t i = 0; i < ring.size(); ++i) {
        const PlanPoint &p = ring[i], &q = ring[(i + 1) % ring.size()];
        // Goes along the bottom from p to q and back over the top. With a scale of 0 both top
        // points would coincide, so only one is added and the side is a triangle.
        ScenePoints& side = faces.emplace_back(ScenePoints{{p.x, p.y, bottom}, {q.x, q.y, bottom}});
        if (topScale > 0)
            side.push_back({topScale * q.x, topScale * q.y, top});
        side.push_back({topScale * p.x, topScale * p.y, top});
        cap.push_back(side.back());
    }
    if (topScale > 0)
        faces.push_back(std::move(cap));
    return faces;
}

std::vector<ScenePoints> buildCoralHead(const SketchObject& object) {
    PlanPoints ring = ellipseRing(object.length / 2, object.width / 2, 9);
    for (size_t i = 0; i < ring.size(); ++i) {
        // The remainders scatter the steps: the points get 0.85, 1.06, 0.97, 0.88 and so on, up to
        // 1.12, and the same for each head.
        const double scale = 0.85 + static_cast<double>(i * 37 % 10) * 0.03; // knobbly
        ring[i] = {ring[i].x * scale, ring[i].y * scale};
    }
    return buildTaperedFaces(ring, 0, object.height, 0.65);
}

std::vector<ScenePoints> buildBoulder(const SketchObject& object) {
    if (object.outline.size() < 3)
        return buildPrismFaces(ellipseRing(object.length / 2, object.width / 2, 9), 0, object.height);
    // The outline is in the sketch's coordinates, while placePart() turns and moves what it gets.
    // This undoes both beforehand: at a heading of 90 degrees, a point 3 m to the east gets x = 3.
    const double sine = std::sin(radians(object.heading)), cosine = std::cos(radians(object.heading));
    PlanPoints ring;
    for (const PlanPoint& point : object.outline) {
        const double dx = point.x - object.point.x, dy = point.y - object.point.y;
        ring.push_back({dx * sine + dy * cosine, dx * cosine - dy * sine});
    }
    return buildPrismFaces(ring, 0, object.height);
}

std::vector<ObjectPart> buildArch(const SketchObject& object) {
    const double end = object.length / 2, halfWidth = object.width / 2;
    // An arch 4 m long and 3 m high gets the lesser of 0.8 and 0.9, thus 0.8 m, above a clearance
    // of 2.2 m.
    const double thickness = std::max(0.3, std::min(0.2 * object.length, 0.3 * object.height));
    const double clearance = object.height - thickness;
    // The blocks keep their pivot at 0, so the arch tilts as one.
    const auto block = [&](double fromX, double toX, double bottom, double top) {
        return ObjectPart{.faces = buildPrismFaces(rectangle(fromX, toX, halfWidth), bottom, top),
                          .list = object.list,
                          .pitch = object.pitch};
    };
    return {block(-end, thickness - end, 0, clearance), block(end - thickness, end, 0, clearance),
            block(-end, end, clearance, object.height)};
}

// A broken hull lies in pieces, each moved forward by the gaps before it and turned about its own middle.
std::vector<ObjectPart> buildHull(const SketchObject& object) {
    const double length = object.length, end = length / 2, halfWidth = object.width / 2;
    // y along the hull, so that the pieces can be cut at levels
    PlanPoints outline{{-0.8, -1},   {-1, -0.9}, {-1, 0.5}, {-0.55, 0.84}, {0, 1},
                       {0.55, 0.84}, {1, 0.5},   {1, -0.9}, {0.8, -1}};
    for (PlanPoint& point : outline)
        point = {point.x * halfWidth, point.y * end};

    std::vector<ObjectSection> sections = object.sections;
    // The object's own list and pitch hold only for a hull without sections; pieces bring theirs.
    if (sections.empty())
        sections.push_back({.list = object.list, .pitch = object.pitch});
    std::vector<ObjectPart> parts;
    double gap = 0;
    for (const ObjectSection& section : sections) {
        // Added before the check, so that the gap of an empty piece still moves those after it.
        gap += section.gap;
        // Shares of the length, counted from the rear: in a hull of 20 m, 0.5 to 1 means 0 to 10.
        // After gaps of 5 m that piece lies from 5 to 15 and pitches about 10.
        const double from = length * section.from - end, to = length * section.to - end;
        if (!(from < to))
            continue;
        PlanPoints ring =
            clipRingToLevel(clipRingToLevel(outline, from, KeepSide::Above), to, KeepSide::Below);
        for (PlanPoint& point : ring)
            point = {point.y + gap, point.x};
        parts.push_back({.faces = buildPrismFaces(ring, 0, object.height),
                         .list = section.list,
                         .pitch = section.pitch,
                         .pivot = (from + to) / 2 + gap});
    }
    return parts;
}

std::vector<ScenePoints> buildWholeObject(const SketchObject& object) {
    const std::string_view kind = object.kind;
    if (kind == "coral_head")
        return buildCoralHead(object);
    // Cylinders and cones take their diameter from the width and ignore the length.
    if (kind == "cylinder")
        return buildPrismFaces(ellipseRing(object.width / 2, object.width / 2, 16), 0, object.height);
    if (kind == "cone")
        return buildTaperedFaces(ellipseRing(object.width / 2, object.width / 2, 16), 0, object.height, 0);
    if (kind == "boulder")
        return buildBoulder(object);
    return buildPrismFaces(rectangle(-object.length / 2, object.length / 2, object.width / 2), 0,
                           object.height);
}

// Rolls, pitches and turns a part, then puts it on the bottom. With a positive list its top leans to the
// right, with a positive pitch its front rises.
void placePart(ObjectPart& part, const SketchObject& object) {
    const double listSine = std::sin(radians(part.list)), listCosine = std::cos(radians(part.list));
    const double pitchSine = std::sin(radians(part.pitch)), pitchCosine = std::cos(radians(part.pitch));
    const double sine = std::sin(radians(object.heading)), cosine = std::cos(radians(object.heading));
    for (ScenePoints& face : part.faces)
        for (ScenePoint& point : face) {
            // The list turns about the middle line of the base, not of the body: at 90 degrees a
            // top 3 m up ends 3 m to the right, and the right half of the base goes below the
            // bottom.
            const double right = point.y * listCosine + point.z * listSine;
            const double up = point.z * listCosine - point.y * listSine;
            const double fromPivot = point.x - part.pivot;
            const double along = fromPivot * pitchCosine - up * pitchSine + part.pivot;
            // The heading counts clockwise from the y axis: 0 degrees leads along y, 90 along x.
            // Heights are negative below the surface, so the bottom is at -depth.
            point = {along * sine + right * cosine + object.point.x,
                     along * cosine - right * sine + object.point.y,
                     up * pitchCosine + fromPivot * pitchSine - object.depth};
        }
}
} // namespace

ScenePoint faceNormal(const ScenePoints& points) {
    const auto fromFirst = [&](size_t i) {
        return ScenePoint{points[i].x - points[0].x, points[i].y - points[0].y, points[i].z - points[0].z};
    };
    // Tries the triangle from the first point to each further edge and keeps the greatest: for (0,
    // 0), (1, 0), (2, 0), (2, 1) in a level face the first gives 0, the second 2 along z. The
    // result is not scaled to length 1.
    ScenePoint widest{0, 0, 0};
    double greatest = 0;
    for (size_t i = 2; i < points.size(); ++i) {
        const ScenePoint a = fromFirst(i - 1), b = fromFirst(i);
        const ScenePoint normal{a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
        const double size = normal.x * normal.x + normal.y * normal.y + normal.z * normal.z;
        if (size > greatest) {
            greatest = size;
            widest = normal;
        }
    }
    return widest;
}

std::vector<ObjectFace> buildObjectFaces(const SketchObject& object, SketchTheme theme) {
    std::vector<ObjectPart> parts;
    if (object.kind == "hull")
        parts = buildHull(object);
    else if (object.kind == "arch")
        parts = buildArch(object);
    else
        parts.push_back({.faces = buildWholeObject(object), .list = object.list, .pitch = object.pitch});

    // The theme comes last and so is applied to a fill from the style as well as to the default.
    const SketchColor color =
        themedColor(theme, colorOption(object.style, "fill", defaultColor(object.kind)));
    std::vector<ObjectFace> faces;
    for (ObjectPart& part : parts) {
        placePart(part, object);
        // Gathered after placing, since the middle is wanted in the scene, and before the faces
        // are moved away. A corner counts once for each face that has it.
        ScenePoints points;
        for (const ScenePoints& face : part.faces)
            points.insert(points.end(), face.begin(), face.end());
        for (ScenePoints& face : part.faces)
            faces.push_back({std::move(face), color, meanPoint(points)});
    }
    return faces;
}

std::vector<ScenePoints> buildPrismFaces(const PlanPoints& ring, double bottom, double top) {
    return buildTaperedFaces(ring, bottom, top, 1);
}

PlanPoints ellipseRing(double radiusX, double radiusY, int count) {
    PlanPoints ring;
    for (int i = 0; i < count; ++i) {
        // The first point is not repeated at the end. An odd count falls short of the radius at
        // the rear: 9 points reach only 0.94 of it.
        const double angle = radians(360.0 * i / count);
        ring.push_back({radiusX * std::cos(angle), radiusY * std::sin(angle)});
    }
    return ring;
}
