/*
 * Answers geometric questions about a lattice of square cells: which cells lie in a span, under a
 * point, inside an outline or near a line. Ranges include their beginning but not their end, and
 * an empty one means that nothing was hit. The lattice functions build on cellsBetween, which
 * clips positions to the grid. NearestLines keeps data just for the rectangle that its points can
 * reach, and divides it into blocks so that canBeNearest can rule out a line for many cells at
 * once.
 */
#include "Sketch/SeabedCells.h"

namespace {
// Clipped before the conversion: a double beyond the integer's range has no value there.
CellRange cellsBetween(double minimum, double maximum, double cell, uint32_t count) {
    // With 7 cells of 1 m, the span from -0.5 to 2.3 gives the cells 0 to 2, returned as 0 and 3.
    // A position exactly on the far edge, at 7, is outside.
    const double first = std::floor(minimum / cell);
    const double last = std::floor(maximum / cell);
    if (!(count > 0 && first <= last && first < count && last >= 0)) // also for NaN
        return {};
    return {static_cast<uint32_t>(std::max(first, 0.0)),
            static_cast<uint32_t>(std::min(last, count - 1.0)) + 1};
}

uint32_t nearestCell(double position, double cell, uint32_t count) {
    // Positions outside move to the first or last cell. The order of the arguments matters: this
    // way NaN ends up as 0. There has to be at least one cell, else the 0 stands for a cell that
    // doesn't exist.
    return static_cast<uint32_t>(std::max(0.0, std::min(std::floor(position / cell), count - 1.0)));
}
} // namespace

CellRange SeabedLattice::columnsBetween(double minimum, double maximum) const {
    return cellsBetween(minimum, maximum, cell, columns);
}

CellRange SeabedLattice::rowsBetween(double minimum, double maximum) const {
    return cellsBetween(minimum, maximum, cell, rows);
}

std::optional<size_t> SeabedLattice::cellAt(double x, double y) const {
    const CellRange column = columnsBetween(x, x);
    const CellRange row = rowsBetween(y, y);
    if (column.begin == column.end || row.begin == row.end)
        return {};
    return indexOf(column.begin, row.begin);
}

size_t SeabedLattice::nearestCellTo(double x, double y) const {
    return indexOf(nearestCell(x, cell, columns), nearestCell(y, cell, rows));
}

// Clips the line from a to b, divided into steps, to the grid. The range is widened by a step at
// both ends to make up for rounding, so a caller still has to check each point.
CellRange SeabedLattice::stepsInGrid(PlanPoint a, PlanPoint b, uint32_t steps) const {
    double from = 0, to = 1; // fractions of the line
    const auto clip = [&](double start, double end, double size) {
        // Along this axis the line doesn't move: it is either inside all the way or outside all
        // the way, and the division below would be by 0.
        if (start == end) {
            if (start < 0 || start > size)
                to = -1;
            return;
        }
        // From -10 to 30 over a grid 10 m wide, the line is inside between the fractions 0.25 and
        // 0.5. Of 40 steps that leaves 10 to 20, widened to 9 to 21.
        const double atZero = -start / (end - start), atSize = (size - start) / (end - start);
        from = std::max(from, std::min(atZero, atSize));
        to = std::min(to, std::max(atZero, atSize));
    };
    clip(a.x, b.x, cell * columns);
    clip(a.y, b.y, cell * rows);
    if (!(from <= to + 1e-9)) // a line may touch just a corner
        return {};
    return {static_cast<uint32_t>(std::max(std::floor(from * steps) - 1, 0.0)),
            static_cast<uint32_t>(std::min<double>(std::ceil(to * steps) + 1, steps)) + 1};
}

std::vector<CellRange> SeabedLattice::cellsInside(const PlanPoints& outline) const {
    // Where the outline crosses the lines through the places of the rows: an even number of times each.
    std::vector<std::pair<uint32_t, double>> crossings;
    for (size_t at = 0; at < outline.size(); ++at) {
        // The first point is joined to the last one, which closes the outline.
        const PlanPoint from = outline[at ? at - 1 : outline.size() - 1], to = outline[at];
        const CellRange crossedRows = rowsBetween(std::min(from.y, to.y), std::max(from.y, to.y));
        for (uint32_t row = crossedRows.begin; row < crossedRows.end; ++row) {
            const double y = placeOfRow(row);
            // A corner that lies exactly on the line counts as below it for both of its edges,
            // which keeps the number of crossings even. Level edges never pass, so the division is
            // never by 0.
            if ((to.y > y) != (from.y > y))
                crossings.emplace_back(row, (from.x - to.x) * (y - to.y) / (from.y - to.y) + to.x);
        }
    }
    // Sorted by row and then by x, two crossings that follow each other are the left and right
    // ends of a piece inside the outline.
    std::sort(crossings.begin(), crossings.end());

    // The first column whose place isn't left of x.
    const auto columnFrom = [this](double x) {
        // Clamped before the conversion, which also limits the search to the grid. The result may
        // equal the number of columns, meaning that no place lies there or further right.
        auto column = static_cast<uint32_t>(std::clamp<double>(std::floor(x / cell), 0, columns));
        while (column < columns && placeOfColumn(column) < x)
            ++column;
        return column;
    };
    std::vector<CellRange> ranges;
    for (size_t at = 0; at < crossings.size(); at += 2) {
        const auto [row, left] = crossings[at];
        // Crossings at x = 1 and x = 4 give the columns 1 to 3 with cells of 1 m. A place exactly
        // on the left edge is inside, one on the right edge is not.
        const uint32_t begin = columnFrom(left), end = columnFrom(crossings[at + 1].second);
        if (begin < end)
            ranges.push_back(
                {static_cast<uint32_t>(indexOf(begin, row)), static_cast<uint32_t>(indexOf(end, row))});
    }
    return ranges;
}

std::vector<CellRange> SeabedLattice::cellsOf(const PlanPoints& outline) const {
    std::vector<CellRange> cells = cellsInside(outline);
    const PlanPoint middle = meanPoint(outline);
    // An outline too small or too thin to hold the place of any cell still gets one, the cell
    // under its mean point, provided that this is on the grid.
    if (const auto index = cellAt(middle.x, middle.y); cells.empty() && index)
        cells.push_back({static_cast<uint32_t>(*index), static_cast<uint32_t>(*index) + 1});
    return cells;
}

// For a line from (0, 0) to (10, 10), a reach of 1 and a row placed at 4.5, the piece runs from x
// = 3.5 to 5.5, so the span to look at is 2.5 to 6.5. These are candidates only: a line that is
// wholly out of reach shrinks to one of its ends and still yields columns.
CellRange SeabedLattice::columnsNear(PlanPoint a, PlanPoint b, double reach, uint32_t row) const {
    // Only the piece of the line that is within reach of the row in y can be within reach of its cells.
    double from = 0, to = 1; // fractions of the line
    if (const double height = b.y - a.y; height != 0) {
        const double atBottom = (placeOfRow(row) - reach - a.y) / height;
        const double atTop = (placeOfRow(row) + reach - a.y) / height;
        from = std::clamp(std::min(atBottom, atTop), 0.0, 1.0);
        to = std::clamp(std::max(atBottom, atTop), 0.0, 1.0);
    }
    const double x0 = a.x + (b.x - a.x) * from, x1 = a.x + (b.x - a.x) * to;
    return columnsBetween(std::min(x0, x1) - reach, std::max(x0, x1) + reach);
}

NearestLines::NearestLines(const SeabedLattice& lattice, const PlanPoints& points, double reach,
                           LineEnds ends)
    : lattice_(lattice), reach_(reach), ends_(ends) {
    const BoundedPolygon bounds(points);
    columns_ = lattice.columnsBetween(bounds.lowest().x - reach, bounds.highest().x + reach);
    rows_ = lattice.rowsBetween(bounds.lowest().y - reach, bounds.highest().y + reach);
    nearest_.resize(size_t{columns_.end - columns_.begin} * (rows_.end - rows_.begin));
    // Blocks are counted from the lattice's origin, not from this rectangle, so it may begin and
    // end inside a block. With blocks of 8, the columns 6 to 20 would touch 20 / 8 - 6 / 8 + 1 = 3
    // of them. At infinity, no line is ruled out by comparison yet.
    farthestInBlock_.assign(size_t{columns_.end / blockSize - columns_.begin / blockSize + 1} *
                                (rows_.end / blockSize - rows_.begin / blockSize + 1),
                            INFINITY);
}

// Takes block numbers of the whole lattice, which must lie within the rectangle, as nothing checks
// them here.
double& NearestLines::farthestIn(uint32_t blockColumn, uint32_t blockRow) {
    const uint32_t firstColumn = columns_.begin / blockSize;
    const uint32_t blocksPerRow = columns_.end / blockSize - firstColumn + 1;
    return farthestInBlock_[size_t{blockRow - rows_.begin / blockSize} * blocksPerRow + blockColumn -
                            firstColumn];
}

// A quick test that may say yes for nothing but must not say no to a line that matters. It
// measures from the middle of the block and allows for its corners.
bool NearestLines::canBeNearest(PlanPoint a, PlanPoint b, uint32_t blockColumn, uint32_t blockRow) {
    const double halfSize = blockSize * lattice_.cell / 2;
    const PlanPoint center{(2 * blockColumn + 1) * halfSize, (2 * blockRow + 1) * halfSize};
    // No cell's centre is further from the block's than half its diagonal; the last digits make up for
    // rounding.
    const double toCorner = halfSize * 1.4143;
    const double nearest = distanceFromSegment(center, a, b) - toCorner;
    // A line through the block gives a negative value, which counts as 0. The comparison is
    // strict, so a line that could at best equal what the block has is left out.
    if (!(nearest <= reach_ && std::max(nearest, 0.0) < farthestIn(blockColumn, blockRow)))
        return false;
    if (ends_ == LineEnds::Round)
        return true;
    const double dx = b.x - a.x, dy = b.y - a.y, length = std::hypot(dx, dy);
    const double along = (center.x - a.x) * dx + (center.y - a.y) * dy; // times the length
    // Without round ends, a line reaches only the cells beside it. The block has to touch the
    // strip between the two ends; both sides are multiplied by the length, so a line of length 0
    // needs no division.
    return along >= -toCorner * length && along <= (length + toCorner) * length;
}

double distanceFromSegment(PlanPoint point, PlanPoint a, PlanPoint b) {
    const double dx = b.x - a.x, dy = b.y - a.y;
    const double squaredLength = dx * dx + dy * dy;
    const double along = (point.x - a.x) * dx + (point.y - a.y) * dy;
    // For a line from (0, 0) to (10, 0), the point (3, 4) has the part 0.3 and the distance 4. For
    // (13, 4) the part is held at 1, and the distance to the end is 5. If both ends are the same
    // point, the distance to it counts.
    const double part = squaredLength > 0 ? std::clamp(along / squaredLength, 0.0, 1.0) : 0;
    const double x = a.x + part * dx - point.x, y = a.y + part * dy - point.y;
    return std::sqrt(x * x + y * y);
}
