#pragma once

#include "Sketch/SketchGeometry.h"

#include <bit>
#include <cstdint>
#include <optional>

// The cells from `begin` up to, but without, `end`.
struct CellRange {
    uint32_t begin = 0;
    uint32_t end = 0;
};

// Where the cells of a relief lie: a grid of squares whose origin is that of the sketch's frame. The cell in
// column c and row r covers c * cell to (c + 1) * cell in x and r * cell to (r + 1) * cell in y, in metres.
// Every position is allowed here, also far outside or NaN, so that no other code turns metres into cell
// numbers.
struct SeabedLattice {
    double cell = 1;
    uint32_t columns = 0;
    uint32_t rows = 0;
    PlanPoint frame{INFINITY, INFINITY}; // the far corner of the sketch's frame, which may cut the last cells

    bool isEmpty() const { return columns == 0 || rows == 0; }
    size_t cellCount() const { return size_t{columns} * rows; }
    size_t indexOf(uint32_t column, uint32_t row) const { return size_t{row} * columns + column; }
    double centerOf(uint32_t columnOrRow) const { return (columnOrRow + 0.5) * cell; }
    PlanPoint centerOfCell(size_t index) const {
        return {centerOf(static_cast<uint32_t>(index % columns)),
                centerOf(static_cast<uint32_t>(index / columns))};
    }
    // Where a drawing has to reach a cell to shape it: at its centre. Nobody draws beyond the frame, so when
    // the centre lies there, it is the middle of what the frame leaves of the cell.
    double placeOfColumn(uint32_t column) const { return placeWithin(column, frame.x); }
    double placeOfRow(uint32_t row) const { return placeWithin(row, frame.y); }
    PlanPoint placeOfCell(size_t index) const {
        return {placeOfColumn(static_cast<uint32_t>(index % columns)),
                placeOfRow(static_cast<uint32_t>(index / columns))};
    }

    // The columns that lie between two values of x, and the rows between two of y, those at both ends
    // included.
    CellRange columnsBetween(double minimum, double maximum) const;
    CellRange rowsBetween(double minimum, double maximum) const;
    // The index of the cell that holds a point; none outside.
    std::optional<size_t> cellAt(double x, double y) const;
    // The same, or the nearest cell of the border; 0 for NaN. Not for an empty grid.
    size_t nearestCellTo(double x, double y) const;

    // Of the points a + (b - a) * n / steps those n whose point can lie in the grid, and a few more. A line
    // may begin and end far outside.
    CellRange stepsInGrid(PlanPoint a, PlanPoint b, uint32_t steps) const;

    // The cells whose place lies inside a closed outline by the even-odd rule, as ranges of indexes in
    // ascending order.
    std::vector<CellRange> cellsInside(const PlanPoints& outline) const;
    // The same, or the cell that an outline between all of these places lies in.
    std::vector<CellRange> cellsOf(const PlanPoints& outline) const;
    // The cells whose place lies within `reach` of the line from a to b, and some around them, in ascending
    // order: visit(index, place). The time depends on their number, not on the length of the line.
    template <class Visit>
    void forEachCellNear(PlanPoint a, PlanPoint b, double reach, Visit visit) const {
        const CellRange visitedRows = rowsBetween(std::min(a.y, b.y) - reach, std::max(a.y, b.y) + reach);
        for (uint32_t row = visitedRows.begin; row < visitedRows.end; ++row) {
            const CellRange visitedColumns = columnsNear(a, b, reach, row);
            for (uint32_t column = visitedColumns.begin; column < visitedColumns.end; ++column)
                visit(indexOf(column, row), PlanPoint{placeOfColumn(column), placeOfRow(row)});
        }
    }

private:
    double placeWithin(uint32_t columnOrRow, double end) const {
        const double start = columnOrRow * cell, center = centerOf(columnOrRow);
        return center >= end && start < end ? (start + end) / 2 : center;
    }
    CellRange columnsNear(PlanPoint a, PlanPoint b, double reach, uint32_t row) const;
};

// For each cell the nearest of the lines between some points, as far as one is within reach of its centre. A
// line costs no more time than the cells take for which it can be the nearest so far.
class NearestLines {
public:
    struct Nearest {
        double distance = INFINITY;
        double value = 0; // whatever the line has to say about the cell
    };

    // Round ones also reach what lies beyond them, flat ones only what lies beside them.
    enum class LineEnds : uint8_t { Round, Flat };

    NearestLines(const SeabedLattice& lattice, const PlanPoints& points, double reach,
                 LineEnds ends = LineEnds::Round);

    // `measure(index, centre)` answers a Nearest for the line from a to b, two of the points. Its distance
    // may be greater than that from the line. Of equally near lines the one with the smaller value stays.
    template <class Measure>
    void addLine(PlanPoint a, PlanPoint b, Measure measure) {
        const CellRange nearRows =
            lattice_.rowsBetween(std::min(a.y, b.y) - reach_, std::max(a.y, b.y) + reach_);
        const CellRange nearColumns =
            lattice_.columnsBetween(std::min(a.x, b.x) - reach_, std::max(a.x, b.x) + reach_);
        for (uint32_t row = nearRows.begin; row < nearRows.end; row = endOfBlock(row, nearRows))
            for (uint32_t column = nearColumns.begin; column < nearColumns.end;
                 column = endOfBlock(column, nearColumns))
                if (canBeNearest(a, b, column / blockSize, row / blockSize))
                    measureBlock(column / blockSize, row / blockSize, measure);
    }
    // The same for a single cell among those of the lines.
    void offer(size_t index, const Nearest& found) {
        keepNearer(nearestAt(static_cast<uint32_t>(index % lattice_.columns),
                             static_cast<uint32_t>(index / lattice_.columns)),
                   found);
    }

    // add(from, to) with the numbers of each two neighbouring points, far ones first: they soon bound the
    // distances everywhere, and the lines between them then have few cells left.
    template <class Add>
    static void forEachLine(size_t pointCount, Add add) {
        for (size_t stride = std::bit_ceil(pointCount); stride > 0; stride /= 2)
            for (size_t to = stride; to < pointCount; to += 2 * stride)
                add(to - 1, to);
    }

    // visit(index, nearest) for each cell that a line can have reached, in ascending order.
    template <class Visit>
    void forEachCell(Visit visit) const {
        auto nearest = nearest_.begin();
        for (uint32_t row = rows_.begin; row < rows_.end; ++row)
            for (uint32_t column = columns_.begin; column < columns_.end; ++column)
                visit(lattice_.indexOf(column, row), *nearest++);
    }

private:
    static constexpr uint32_t blockSize = 8; // cells a side
    static uint32_t endOfBlock(uint32_t cell, CellRange range) {
        return std::min((cell / blockSize + 1) * blockSize, range.end);
    }

    static void keepNearer(Nearest& nearest, const Nearest& found) {
        if (found.distance < nearest.distance ||
            (found.distance == nearest.distance && found.value < nearest.value))
            nearest = found;
    }
    Nearest& nearestAt(uint32_t column, uint32_t row) {
        return nearest_[size_t{row - rows_.begin} * (columns_.end - columns_.begin) + column -
                        columns_.begin];
    }
    // The greatest distance in a block.
    double& farthestIn(uint32_t blockColumn, uint32_t blockRow);
    bool canBeNearest(PlanPoint a, PlanPoint b, uint32_t blockColumn, uint32_t blockRow);

    template <class Measure>
    void measureBlock(uint32_t blockColumn, uint32_t blockRow, Measure& measure) {
        double farthest = 0;
        const uint32_t firstRow = std::max(blockRow * blockSize, rows_.begin);
        const uint32_t firstColumn = std::max(blockColumn * blockSize, columns_.begin);
        for (uint32_t row = firstRow; row < endOfBlock(firstRow, rows_); ++row)
            for (uint32_t column = firstColumn; column < endOfBlock(firstColumn, columns_); ++column) {
                Nearest& nearest = nearestAt(column, row);
                const Nearest found = measure(lattice_.indexOf(column, row),
                                              PlanPoint{lattice_.centerOf(column), lattice_.centerOf(row)});
                keepNearer(nearest, found);
                farthest = std::max(farthest, nearest.distance);
            }
        farthestIn(blockColumn, blockRow) = farthest;
    }

    const SeabedLattice lattice_;
    const double reach_;
    const LineEnds ends_;
    CellRange columns_; // the cells that any line can reach
    CellRange rows_;
    std::vector<Nearest> nearest_;        // for each of them
    std::vector<double> farthestInBlock_; // for each block that holds one of them
};

double distanceFromSegment(PlanPoint point, PlanPoint a, PlanPoint b);
