/*
 * Picks the depths worth a contour line and traces the lines through a grid.
 * SeabedGrid::contourLines() hands one level after another to a single ContourTracer, which cuts
 * the squares between four cell centres into pieces, notes each piece at the two edges it ends on,
 * and then walks from piece to piece by way of these notes. Pieces and notes belong to one level
 * and are cleared between levels. seabedContourLevels() works apart from this and needs only the
 * range of depths.
 */
#include "Sketch/SeabedGrid.h"

#include <array>

namespace {
// Traces the lines of one depth after another between the cells' centres, by marching squares. An edge joins
// the centres of two neighbours; its number is twice the index of its left or lower cell, plus 1 when it goes
// up.
class ContourTracer {
public:
    explicit ContourTracer(const SeabedGrid& grid) : grid_(grid), piecesAt_(2 * grid.cellCount()) {}

    void traceLevel(double level, std::vector<SeabedContour>& contours) {
        level_ = level;
        pieces_.clear();
        for (uint32_t row = 0; row + 1 < grid_.rows; ++row)
            for (uint32_t column = 0; column + 1 < grid_.columns; ++column)
                addPiecesOfSquare(column, row);

        // Open lines first: their ends lie on the border and belong to one piece only.
        for (const Piece& piece : pieces_)
            for (const uint32_t end : piece.ends)
                if (!piece.isUsed && piecesAt_[end].count == 1)
                    contours.push_back(walkFrom(end));
        // What is left has a second piece at each end, so it forms rings, which can start at any
        // of their edges.
        for (const Piece& piece : pieces_)
            if (!piece.isUsed)
                contours.push_back(walkFrom(piece.ends[0]));

        // Resets only the edges in use, not the whole grid. Otherwise the counts would run past
        // the two places of an edge at the next level.
        for (const Piece& piece : pieces_)
            for (const uint32_t end : piece.ends)
                piecesAt_[end] = {};
    }

private:
    // A part of a line within one square, from edge to edge.
    struct Piece {
        std::array<uint32_t, 2> ends;
        bool isUsed = false;
    };
    struct PiecesAtEdge { // one from each side
        std::array<uint32_t, 2> pieces{};
        uint8_t count = 0;
    };

    void addPiece(uint32_t from, uint32_t to) {
        // At most two squares share an edge and each ends at most one piece on it, so the count
        // stays within 2. The number stored is that of the piece pushed next.
        for (const uint32_t end : {from, to})
            piecesAt_[end].pieces[piecesAt_[end].count++] = static_cast<uint32_t>(pieces_.size());
        pieces_.push_back({{from, to}});
    }

    void addPiecesOfSquare(uint32_t column, uint32_t row) {
        const auto corner = static_cast<uint32_t>(grid_.indexOf(column, row));
        const uint32_t above = corner + grid_.columns;
        const float a = grid_.depths[corner], b = grid_.depths[corner + 1], c = grid_.depths[above + 1],
                    d = grid_.depths[above];
        const uint32_t lower = 2 * corner, left = lower + 1, right = left + 2, upper = 2 * above;
        // One bit for each deep corner, a depth equal to the level included. A pattern and its
        // complement, such as 1 and 14, share a line; 0 and 15 have none.
        const unsigned deepCorners =
            (a >= level_) | (b >= level_) << 1 | (c >= level_) << 2 | (d >= level_) << 3;
        switch (deepCorners) {
        case 1:
        case 14:
            return addPiece(left, lower);
        case 2:
        case 13:
            return addPiece(lower, right);
        case 3:
        case 12:
            return addPiece(left, right);
        case 4:
        case 11:
            return addPiece(right, upper);
        case 6:
        case 9:
            return addPiece(lower, upper);
        case 7:
        case 8:
            return addPiece(left, upper);
        case 5:
        case 10: { // a saddle: the middle tells whether the two deep corners are joined across it
            const bool isMiddleDeep = (a + b + c + d) * 0.25 >= level_;
            // With a = c = 20 and b = d = 10 the middle is 15. At level 14 it is deep, so the
            // pieces cut off b and d; at level 16 it isn't, and they cut off a and c.
            if ((deepCorners == 5) != isMiddleDeep) {
                addPiece(lower, left);
                addPiece(upper, right);
            } else {
                addPiece(lower, right);
                addPiece(upper, left);
            }
        }
        }
    }

    PlanPoint crossingOf(uint32_t edge) const {
        const uint32_t from = edge / 2, column = from % grid_.columns, row = from / grid_.columns;
        const bool goesUp = edge % 2;
        const double depth = grid_.depths[from];
        const double difference = grid_.depths[goesUp ? from + grid_.columns : from + 1] - depth;
        // Depths 10 and 20 with level 12.5 give 0.25. Both squares at an edge get the same point,
        // so their pieces meet exactly. Nearly equal depths take the middle instead of a division
        // by almost nothing.
        const double part =
            std::abs(difference) > 1e-9 ? std::clamp((level_ - depth) / difference, 0.0, 1.0) : 0.5;
        return {(column + 0.5 + (goesUp ? 0 : part)) * grid_.cell,
                (row + 0.5 + (goesUp ? part : 0)) * grid_.cell};
    }

    Piece* unusedPieceAt(uint32_t edge) {
        const PiecesAtEdge& there = piecesAt_[edge];
        for (uint8_t at = 0; at < there.count; ++at)
            if (!pieces_[there.pieces[at]].isUsed)
                return &pieces_[there.pieces[at]];
        return nullptr;
    }

    SeabedContour walkFrom(const uint32_t start) {
        SeabedContour contour{level_, {crossingOf(start)}, false};
        uint32_t edge = start;
        // Marking the pieces ends the walk: at the border there is no second piece, and in a ring
        // the one at the start is used by then.
        while (Piece* const piece = unusedPieceAt(edge)) {
            piece->isUsed = true;
            edge = piece->ends[piece->ends[0] == edge ? 1 : 0];
            contour.points.push_back(crossingOf(edge));
        }
        // A ring has come back to its start, so its first point is there twice and the last one
        // goes.
        if (edge == start && contour.points.size() > 2) {
            contour.isClosed = true;
            contour.points.pop_back();
        }
        return contour;
    }

    const SeabedGrid& grid_;
    double level_ = 0;
    std::vector<Piece> pieces_;
    std::vector<PiecesAtEdge> piecesAt_; // by edge
};
} // namespace

std::vector<double> seabedContourLevels(double shallowest, double deepest) {
    const double shallowestWater = std::max(shallowest, 0.0);
    const double span = deepest - shallowestWater;
    // From 0 to 60 m there is a line every 5 m, from 0 to 60.5 m every 10 m, and from 2 to 9 m
    // every metre.
    const double interval = span > 60 ? 10 : span < 8 && deepest < 12 ? 1 : 5;
    std::vector<double> levels;
    if (shallowest < 0 && deepest > 0)
        levels.push_back(0); // the waterline
    // The first multiple that is deeper than the shallowest water, not equal to it: from 10 m at
    // an interval of 5 m it is 15.
    for (double level = std::floor(shallowestWater / interval + 1) * interval; level < deepest;
         level += interval)
        levels.push_back(level);
    return levels;
}

std::vector<SeabedContour> SeabedGrid::contourLines(const std::vector<double>& levels) const {
    std::vector<SeabedContour> contours;
    if (columns < 2 || rows < 2)
        return contours;
    ContourTracer tracer(*this);
    for (const double level : levels)
        tracer.traceLevel(level, contours);
    return contours;
}
