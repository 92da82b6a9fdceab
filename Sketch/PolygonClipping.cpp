/*
 * Does arithmetic on regions through the Clipper library, and adds two algorithms of its own:
 * thinning out a ring and tracing the outlines of grid cells. Library calls go one way: metres are
 * scaled to whole steps, the library works on those, and its result is scaled back by the same
 * factor. Outlines of cells come from a scan of the grid, row by row, that walks around each
 * border it meets and remembers the edges walked, so that none is traced twice. Nothing is kept
 * from one call to the next.
 */
#include "Sketch/PolygonClipping.h"

#include <array>

#include <polyclipping/clipper.hpp>

namespace {
// The library works on whole numbers. A power of two keeps what halves, quarters and so on are exact.
constexpr double clippingScale = 1024; // steps in a metre
constexpr double inflatingScale = 1000;

// Rounds to the nearest step, so at 1024 steps a coordinate moves by at most 1/2048 m: 0.3 m
// becomes 307 steps and comes back as about 0.2998 m. The way back through toRings needs the same
// scale.
ClipperLib::Paths toPaths(const PlanRings& rings, double scale) {
    ClipperLib::Paths paths;
    paths.reserve(rings.size());
    for (const PlanPoints& ring : rings) {
        ClipperLib::Path& path = paths.emplace_back();
        path.reserve(ring.size());
        for (const PlanPoint& point : ring)
            path.emplace_back(std::llround(point.x * scale), std::llround(point.y * scale));
    }
    return paths;
}

PlanRings toRings(const ClipperLib::Paths& paths, double scale) {
    PlanRings rings;
    rings.reserve(paths.size());
    for (const ClipperLib::Path& path : paths) {
        PlanPoints& ring = rings.emplace_back();
        ring.reserve(path.size());
        for (const ClipperLib::IntPoint& point : path)
            ring.push_back({static_cast<double>(point.X) / scale, static_cast<double>(point.Y) / scale});
    }
    return rings;
}

// A place is inside where the windings around it don't add up to zero. So a lone ring counts
// whichever way it runs, while a hole stays empty: the outline adds 1 and the clockwise hole takes
// 1 away.
PlanRings clip(ClipperLib::ClipType operation, const PlanRings& subject, const PlanRings& other) {
    // Without this option the library drops points in the middle of straight edges.
    ClipperLib::Clipper clipper(ClipperLib::ioPreserveCollinear);
    clipper.AddPaths(toPaths(subject, clippingScale), ClipperLib::ptSubject, true);
    clipper.AddPaths(toPaths(other, clippingScale), ClipperLib::ptClip, true);
    ClipperLib::Paths result;
    clipper.Execute(operation, result, ClipperLib::pftNonZero);
    return toRings(result, clippingScale);
}

// The cross product divided by the length of a–b leaves the height above that line. Where a and b
// coincide there is no line and the answer is 0, which lets simplifiedRing remove the tip of a
// spike that returns to where it came from.
double distanceFromLine(PlanPoint point, PlanPoint a, PlanPoint b) {
    const double dx = b.x - a.x, dy = b.y - a.y;
    const double length = std::hypot(dx, dy);
    return length > 0 ? std::abs((point.x - a.x) * dy - (point.y - a.y) * dx) / length : 0;
}

struct Corner {
    uint32_t column;
    uint32_t row;
    bool operator==(const Corner&) const = default;
};

// Walks along the border of the marked cells and always keeps one on its left.
class CellOutliner {
public:
    // Keeps a reference to the marks, which must outlive it. The stride is the length of a row in
    // memory; columns and rows may be fewer, and cells beyond them count as unmarked.
    CellOutliner(const std::vector<uint8_t>& isMarked, uint32_t stride, uint32_t columns, uint32_t rows)
        : isMarked_(isMarked), stride_(stride), columns_(columns), rows_(rows), isWalked_(isMarked.size()) {}

    // Only the corners, the first of which is the beginning of the given cell's lower edge.
    std::vector<Corner> walkFrom(Corner start) {
        // The outline must turn at the start, because the end is tested only after a turn: a start
        // within a straight stretch would be passed without stopping. Scanning each row from the
        // left ensures such a corner.
        std::vector<Corner> corners;
        Corner at = start;
        unsigned direction = 0; // east, north, west, south
        do {
            corners.push_back(at);
            unsigned turn = 0;
            while (!turn) {
                // Only a step east runs along the lower edge of the cell on its left. The mark
                // keeps isNewLowerEdge from starting the same outline again.
                if (direction == 0)
                    isWalked_[indexOf(at)] = true;
                at.column += direction == 0 ? 1 : direction == 2 ? -1 : 0;
                at.row += direction == 1 ? 1 : direction == 3 ? -1 : 0;
                // Cells that touch only at this corner stay apart: the left turn comes first.
                if (!isMarkedAhead(at, direction))
                    turn = 1;
                else if (isMarkedAhead(at, direction + 3))
                    turn = 3;
            }
            // A turn of 3 is one to the right: from east (0) to south (3).
            direction = (direction + turn) % 4;
        } while (at != start || direction != 0);
        // The cell at (0, 0) alone gives (0, 0), (1, 0), (1, 1), (0, 1): left turns throughout,
        // hence counterclockwise. Around a hole the same rule leads clockwise.
        return corners;
    }

    // Below row 0 the number wraps around and counts as unmarked, so the edge there is a border.
    // Holes are found here too, by a marked cell above them.
    bool isNewLowerEdge(Corner cell) const {
        return isMarked(cell) && !isMarked({cell.column, cell.row - 1}) && !isWalked_[indexOf(cell)];
    }

private:
    size_t indexOf(Corner cell) const { return size_t{cell.row} * stride_ + cell.column; }
    // Numbers below 0 have wrapped around and lie outside too.
    bool isMarked(Corner cell) const {
        // The limits come first: indexOf would turn a column beyond the row into a cell of another
        // row.
        return cell.column < columns_ && cell.row < rows_ && isMarked_[indexOf(cell)];
    }
    // The cell ahead on the left of a corner; on the right it is the one for the direction before.
    bool isMarkedAhead(Corner at, unsigned direction) const {
        // By direction: walking east, the cell lies up and to the right of the corner, walking
        // north up and to the left. Adding -1u steps back by one.
        constexpr Corner offsets[] = {{0, 0}, {-1u, 0}, {-1u, -1u}, {0, -1u}};
        const Corner offset = offsets[direction % 4];
        return isMarked({at.column + offset.column, at.row + offset.row});
    }

    const std::vector<uint8_t>& isMarked_;
    const uint32_t stride_;
    const uint32_t columns_;
    const uint32_t rows_;
    std::vector<bool> isWalked_; // the lower edge of each cell
};

// How many cells begin before the frame ends.
uint32_t cellsWithin(double length, double cell, uint32_t count) {
    // The cell numbered i begins at i * cell. With cells of 2 m, 13 of them stay in a frame of 25
    // m, as the last begins at 24; of 9 in a frame of 16 m, 8 stay, as the ninth begins just at
    // the end.
    while (count > 0 && (count - 1) * cell >= length)
        --count;
    return count;
}
} // namespace

PlanRings unionOfRegions(const PlanRings& region, const PlanRings& other) {
    return clip(ClipperLib::ctUnion, region, other);
}

PlanRings intersectionOfRegions(const PlanRings& region, const PlanRings& other) {
    return clip(ClipperLib::ctIntersection, region, other);
}

PlanRings differenceOfRegions(const PlanRings& region, const PlanRings& removed) {
    return clip(ClipperLib::ctDifference, region, removed);
}

PlanRings inflatedRegion(const PlanRings& region, double distance) {
    // A corner's tip moves by the distance divided by the sine of half its angle: 1.41 times at a
    // right angle, which stays sharp, but more than 2 times below 60°, where it is cut off.
    ClipperLib::ClipperOffset offset(2); // the miter limit
    offset.AddPaths(toPaths(region, inflatingScale), ClipperLib::jtMiter, ClipperLib::etClosedPolygon);
    ClipperLib::Paths result;
    offset.Execute(result, distance * inflatingScale);
    return toRings(result, inflatingScale);
}

// Links the points into a circle, so that removing one only joins its neighbours. It goes round
// until a whole lap finds nothing within epsilon or two points are left. Rings of fewer than four
// points come back unchanged, however small.
PlanPoints simplifiedRing(const PlanPoints& ring, double epsilon) {
    struct Point {
        size_t previous;
        size_t next;
        double distance; // from the line through both neighbours
        bool isRemoved = false;
    };
    const size_t count = ring.size();
    if (count < 4)
        return ring;
    std::vector<Point> points(count);
    const auto measure = [&](size_t at) {
        points[at].distance = distanceFromLine(ring[at], ring[points[at].previous], ring[points[at].next]);
    };
    for (size_t at = 0; at < count; ++at) {
        points[at].previous = at ? at - 1 : count - 1;
        points[at].next = at + 1 < count ? at + 1 : 0;
        measure(at);
    }

    size_t left = count;
    for (size_t at = 0, passedOver = 0; left > 2 && passedOver < left;) {
        if (points[at].distance > epsilon) {
            at = points[at].next;
            ++passedOver;
            continue;
        }
        // Looks just one point ahead. If the next is nearer to its own line it goes first, and the
        // present one is measured again without it.
        if (points[points[at].next].distance < points[at].distance)
            at = points[at].next;
        const auto [previous, next, distance, isRemoved] = points[at];
        points[at].isRemoved = true;
        points[previous].next = next;
        points[next].previous = previous;
        measure(previous);
        measure(next);
        --left;
        // Both neighbours have new distances, so points already passed may now qualify: the lap
        // starts over.
        passedOver = 0;
        at = next;
    }

    PlanPoints result;
    for (size_t at = 0; at < count; ++at)
        if (!points[at].isRemoved)
            result.push_back(ring[at]);
    return result;
}

PlanRings outlinesOfCells(const std::vector<uint8_t>& isMarked, uint32_t columns, double cell,
                          double frameWidth, double frameHeight) {
    const uint32_t usedColumns = cellsWithin(frameWidth, cell, columns);
    const uint32_t usedRows =
        cellsWithin(frameHeight, cell, columns ? static_cast<uint32_t>(isMarked.size() / columns) : 0);
    // The stride stays the full number of columns even where the frame drops some, or the rows
    // would be read askew.
    CellOutliner outliner(isMarked, columns, usedColumns, usedRows);
    PlanRings rings;
    for (uint32_t row = 0; row < usedRows; ++row)
        for (uint32_t column = 0; column < usedColumns; ++column) {
            if (!outliner.isNewLowerEdge({column, row}))
                continue;
            PlanPoints& ring = rings.emplace_back();
            // Corners beyond the frame are pulled back to it: column 13 of 2 m cells lies at 25 in
            // a frame of 25 m, not at 26.
            for (const Corner corner : outliner.walkFrom({column, row}))
                ring.push_back(
                    {std::min(corner.column * cell, frameWidth), std::min(corner.row * cell, frameHeight)});
        }
    return rings;
}
