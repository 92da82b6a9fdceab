/*
 * Applies one brush stroke to the depths and natures of a seabed grid and counts the cells that
 * changed. Fill takes the cells inside the stroke's outline. For the other brushes StrokeFootprint
 * finds the cells within reach, with a weight and a position along the stroke, and applyBrush
 * works out a new depth or nature for them. Both ways end in the same lambda, which writes through
 * reshape and does the counting. Depths grow downwards, so raising the seabed makes the number
 * smaller.
 */
#include "Sketch/SeabedBrush.h"

#include <numbers>

namespace {
// The cells under a stroke. It acts through points that are half a cell apart: each cell feels the nearest
// one.
class StrokeFootprint {
public:
    StrokeFootprint(const SeabedGrid& grid, const SeabedStroke& stroke)
        : grid_(grid), radius_(std::max(stroke.radius, 0.0)),
          isSoft_(stroke.op >= SeabedBrush::Raise && stroke.op <= SeabedBrush::Slope),
          nearest_(grid, stroke.points, std::max(radius_, grid.cell / 2)) {
        const MeasuredPolyline line(stroke.points);
        // The segments below leave out their starting points, so the very first point is sampled
        // here. For a dab of one point it is the only sample.
        addSamples(line.points[0], line.points[0], 1, 0, 0);
        NearestLines::forEachLine(line.points.size(), [&](size_t from, size_t to) {
            const PlanPoint a = line.points[from], b = line.points[to];
            // Not the difference of the distances: its last digits could add a sample and shift the others.
            const double length = std::hypot(b.x - a.x, b.y - a.y);
            // Repeated points are passed over: a length of 0 would give a count of 0 to divide by.
            // With cells of 1 m, a segment of 3 m gets 6 samples.
            if (length > 0)
                addSamples(a, b, std::min(std::ceil(length / (grid.cell / 2)), maximumSamples),
                           line.distances[from] / line.length(), length / line.length());
        });
    }

    // visit(index, weight, position) for each cell, with a weight above 0 up to 1 and the position along the
    // stroke from 0 to 1.
    template <class Visit>
    void forEachCell(Visit visit) const {
        nearest_.forEachCell([&](size_t index, const NearestLines::Nearest& nearest) {
            const auto [distance, position] = nearest;
            // A raised cosine: with a radius of 2 m the weight is 1 at the centre, 0.5 at 1 m and
            // 0 at 2 m. A narrow brush has to skip the division, as its radius may be 0.
            const double weight =
                isSoft_ && !isNarrow() ? (1 + std::cos(std::numbers::pi * distance / radius_)) / 2 : 1;
            if (distance <= radius_ && weight > 0)
                visit(index, weight, position);
        });
    }

private:
    static constexpr double maximumSamples = 100000; // of one segment

    // Too narrow to reach the centre of every cell that it crosses; it takes those cells whole.
    bool isNarrow() const { return grid_.cell / 2 > radius_; }

    // The points a + (b - a) * n / count for n from 1 to the count.
    void addSamples(PlanPoint a, PlanPoint b, double count, double position, double positionStep) {
        const auto sample = [=](double n) {
            return PlanPoint{a.x + (b.x - a.x) * n / count, a.y + (b.y - a.y) * n / count};
        };
        const auto positionOf = [=](double n) { return position + positionStep * n / count; };
        if (isNarrow()) {
            // This spares the steps far outside the grid, but its range is a little too wide, so
            // cellAt still decides. Step 0 is left to the segment before.
            const CellRange steps = grid_.stepsInGrid(a, b, static_cast<uint32_t>(count));
            for (uint32_t n = std::max(steps.begin, 1u); n < steps.end; ++n)
                if (const PlanPoint point = sample(n); const auto index = grid_.cellAt(point.x, point.y))
                    nearest_.offer(*index, {0, positionOf(n)});
            return;
        }
        const PlanPoint step{(b.x - a.x) / count, (b.y - a.y) / count};
        const double squaredStep = step.x * step.x + step.y * step.y;
        // Scaled so that its product with a cell's offset from a is the number of steps along the
        // line. For a single point it stays 0, and n becomes 1.
        const PlanPoint perStep =
            squaredStep > 0 ? PlanPoint{step.x / squaredStep, step.y / squaredStep} : step;
        // positionOf already holds a copy of the whole segment's share. The lambda below captures
        // the share of one sample, so this has to stand between the two.
        positionStep /= count;
        nearest_.addLine(a, b, [=](size_t, PlanPoint center) -> NearestLines::Nearest {
            // Half way between two samples the first one counts.
            const double steps = (center.x - a.x) * perStep.x + (center.y - a.y) * perStep.y;
            // 2.5 steps give sample 2, and 2.6 give sample 3. Cells before the start get sample 1,
            // those past the end the last one.
            const double n = std::clamp(std::ceil(steps - 0.5), 1.0, count);
            const double x = center.x - a.x - step.x * n, y = center.y - a.y - step.y * n;
            return {std::sqrt(x * x + y * y), position + positionStep * n};
        });
    }

    const SeabedGrid& grid_;
    // Has to be declared before nearest_, whose initializer reads it.
    const double radius_;
    const bool isSoft_;
    NearestLines nearest_;
};

// The nearest terrace above or below a stored depth. Storing rounds to 0.1 m, so a terrace counts only when
// its stored depth differs: else the cell would never leave it.
double nextTerraceAbove(float depth, double step) {
    // A cell at 8.8 m with terraces of 1.25 m starts at 10 m, passes 8.75 m and ends at 7.5 m. The
    // second condition ends the search for a cell that is already at the shallowest depth.
    double terrace = std::ceil(depth / step);
    while (SeabedGrid::storableDepth(terrace * step) >= depth && terrace * step > SeabedGrid::shallowestDepth)
        --terrace;
    return terrace * step;
}

double nextTerraceBelow(float depth, double step) {
    double terrace = std::floor(depth / step);
    while (SeabedGrid::storableDepth(terrace * step) <= depth && terrace * step < SeabedGrid::greatestDepth)
        ++terrace;
    return terrace * step;
}

double meanAround(const SeabedGrid& grid, const std::vector<float>& depths, size_t index) {
    const auto column = static_cast<uint32_t>(index % grid.columns);
    const auto row = static_cast<uint32_t>(index / grid.columns);
    double sum = 0;
    int count = 0;
    // The cell itself counts too, and the square is cut off at the edges: on a grid of 3 × 3 cells
    // the middle has 9 cells to average, a side 6 and a corner 4.
    for (uint32_t r = row ? row - 1 : 0; r < std::min(row + 2, grid.rows); ++r)
        for (uint32_t c = column ? column - 1 : 0; c < std::min(column + 2, grid.columns); ++c, ++count)
            sum += depths[grid.indexOf(c, r)];
    return sum / count;
}
} // namespace

std::optional<SeabedBrush> seabedBrushFromName(const PN<BaseString>& name) {
    const PN<BaseNumber> value = namesOf(SeabedBrush()).findValueForName(name);
    if (!value)
        return {};
    return static_cast<SeabedBrush>(value->int64Value());
}

uint32_t SeabedGrid::applyBrush(const SeabedStroke& stroke) {
    if (isEmpty() || stroke.points.empty())
        return 0;
    // The natures may be missing or too few, but the lambda below needs one for each cell.
    nature.resize(cellCount());
    uint32_t changedCells = 0;
    const auto change = [&](size_t index, double newDepth, std::optional<SeabedNature> newNature) {
        // Read before reshape, which may change the nature itself, as when land sinks under water.
        // A nature from the stroke then overrides that result.
        const SeabedNature oldNature = nature[index];
        const bool isNewDepth = reshape(index, newDepth);
        nature[index] = newNature.value_or(nature[index]);
        if (isNewDepth || nature[index] != oldNature)
            ++changedCells;
    };

    if (stroke.op == SeabedBrush::Fill) {
        if (stroke.points.size() >= 3)
            for (const CellRange cells : cellsInside(stroke.points))
                for (uint32_t index = cells.begin; index < cells.end; ++index)
                    change(index, stroke.depth, stroke.nature);
        return changedCells;
    }

    // The terrace functions divide by the step and walk by whole terraces, so it must stay well
    // above 0 and above the 0.1 m of storing.
    const double terraceStep = std::clamp(step, 0.5, 5.0);
    const double strength = std::clamp(stroke.strength, 0.0, 1.0);
    // Smooth reads neighbours that the same stroke may have changed already, so it needs a copy.
    // The other brushes read just the cell that they change.
    const std::vector<float> depthsBefore = stroke.op == SeabedBrush::Smooth ? depths : std::vector<float>();
    StrokeFootprint(*this, stroke).forEachCell([&](size_t index, double weight, double position) {
        const double depth = depths[index];
        // From 10 m towards 20 m, a strength of 0.5 and a weight of 0.5 give 12.5 m.
        const auto towards = [&](double target) { return depth + (target - depth) * strength * weight; };
        double newDepth = depth;
        std::optional<SeabedNature> newNature;
        switch (stroke.op) {
        case SeabedBrush::BlockRaise:
            newDepth = nextTerraceAbove(depths[index], terraceStep);
            break;
        case SeabedBrush::BlockLower:
            newDepth = nextTerraceBelow(depths[index], terraceStep);
            break;
        case SeabedBrush::Paint:
            newDepth = stroke.depth;
            break;
        case SeabedBrush::Raise:
            newDepth = depth - stroke.amount * weight;
            break;
        case SeabedBrush::Lower:
            newDepth = depth + stroke.amount * weight;
            break;
        case SeabedBrush::Flatten:
            newDepth = towards(stroke.depth);
            break;
        case SeabedBrush::Smooth:
            newDepth = towards(meanAround(*this, depthsBefore, index));
            break;
        case SeabedBrush::Slope:
            newDepth = towards(stroke.depth + (stroke.toDepth - stroke.depth) * position);
            break;
        case SeabedBrush::Nature:
            newNature = stroke.nature;
            break;
        // Not reached, as Fill has returned above.
        case SeabedBrush::Fill:
            break;
        }
        change(index, newDepth, newNature);
    });
    return changedCells;
}
