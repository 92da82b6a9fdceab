/*
 * Turns the depths drawn in a sketch, as contours or single points, into depths for the cells of
 * the grid. fromDepthItems lets addContour and addSpotDepth enter soundings into a Membrane, whose
 * solve then finds the surface between them. Collecting has to end before solving, because solve
 * cuts down the numbers of soundings that addSounding needs for its means.
 */
#include "Core/Utility/BaseDictionary.h"
#include "Sketch/SeabedGrid.h"
#include "Sketch/SketchItems.h"

namespace {
// An even surface through the cells whose depth is known. It is first found on a grid of at most 4 cells a
// side and then on finer and finer ones, so that also cells far from any sounding take part.
class Membrane {
public:
    explicit Membrane(const SeabedLattice& lattice)
        : lattice_(lattice), values_(lattice.cellCount()), weights_(lattice.cellCount()) {}

    // Several soundings in one cell count with their mean.
    void addSounding(double x, double y, double depth) {
        const auto index = lattice_.cellAt(x, y);
        if (!index)
            return;
        double& count = weights_[*index];
        // A running mean: 10 m and then 20 m give (1 * 10 + 20) / 2 = 15 m.
        values_[*index] = (count * values_[*index] + depth) / (count + 1);
        ++count;
        hasSoundings_ = true;
    }
    bool hasSoundings() const { return hasSoundings_; }
    bool isSounded(size_t index) const { return weights_[index] > 0; }

    // The result refers to the membrane's own values and lasts only as long as it does. Each level
    // first solves one with half the columns and rows, so 100 cells a side go through 50, 25, 13
    // and 7 to 4.
    const std::vector<double>& solve() {
        // Has to come before makeCoarser, so that a cell with many soundings weighs no more there
        // than a cell with one.
        limitWeights();
        if (std::max(lattice_.columns, lattice_.rows) <= 4) {
            double sum = 0, weight = 0;
            for (size_t index = 0; index < values_.size(); ++index) {
                sum += weights_[index] * values_[index];
                weight += weights_[index];
            }
            // Free cells start from the mean of the sounded ones. Without any sounding the lower
            // limit gives 0 instead of NaN.
            for (size_t index = 0; index < values_.size(); ++index)
                if (weights_[index] <= 0)
                    values_[index] = sum / std::max(weight, 1e-9);
            relax(200);
        } else {
            Membrane coarser = makeCoarser();
            coarser.solve();
            takeFrom(coarser);
            // The coarser surface brings the wide shapes, so these few sweeps only have to even
            // out the detail.
            relax(8);
        }
        return values_;
    }

private:
    void limitWeights() {
        for (double& weight : weights_)
            weight = std::min(weight, 1.0);
    }

    // With the weighted means of four cells each.
    Membrane makeCoarser() const {
        Membrane coarser({lattice_.cell * 2, (lattice_.columns + 1) / 2, (lattice_.rows + 1) / 2});
        for (uint32_t row = 0; row < lattice_.rows; ++row)
            for (uint32_t column = 0; column < lattice_.columns; ++column) {
                const size_t index = lattice_.indexOf(column, row);
                const size_t coarse = coarser.lattice_.indexOf(column / 2, row / 2);
                coarser.values_[coarse] += values_[index] * weights_[index];
                coarser.weights_[coarse] += weights_[index];
            }
        // Up to here the values are weighted sums. A coarser cell without soundings keeps the
        // weight 0 and stays free.
        for (size_t index = 0; index < coarser.values_.size(); ++index)
            if (coarser.weights_[index] > 0)
                coarser.values_[index] /= coarser.weights_[index];
        return coarser;
    }

    // Interpolates between the centres of the coarser cells.
    void takeFrom(const Membrane& coarser) {
        struct Place {
            uint32_t first;
            uint32_t second;
            double part; // of the way to the second
        };
        const auto placeOf = [](uint32_t cell, uint32_t coarseCount) -> Place {
            // Cell 3 has its centre at 3.5 / 2 - 0.5 = 1.25, a quarter of the way from coarser
            // cell 1 to 2. At the border the clamp holds the outermost value instead of
            // extrapolating.
            const double at = std::clamp((cell + 0.5) / 2 - 0.5, 0.0, coarseCount - 1.0);
            const auto first = static_cast<uint32_t>(at);
            return {first, std::min(first + 1, coarseCount - 1), at - first};
        };
        for (uint32_t row = 0; row < lattice_.rows; ++row) {
            const Place y = placeOf(row, coarser.lattice_.rows);
            for (uint32_t column = 0; column < lattice_.columns; ++column) {
                const Place x = placeOf(column, coarser.lattice_.columns);
                const auto alongRow = [&](uint32_t coarseRow) {
                    return (1 - x.part) * coarser.values_[coarser.lattice_.indexOf(x.first, coarseRow)] +
                           x.part * coarser.values_[coarser.lattice_.indexOf(x.second, coarseRow)];
                };
                mix(lattice_.indexOf(column, row),
                    (1 - y.part) * alongRow(y.first) + y.part * alongRow(y.second));
            }
        }
    }

    // Draws every cell towards the mean of its neighbours, those before it already moved.
    void relax(int sweeps) {
        const uint32_t columns = lattice_.columns, rows = lattice_.rows;
        for (; sweeps > 0; --sweeps)
            for (uint32_t row = 0; row < rows; ++row)
                for (uint32_t column = 0; column < columns; ++column) {
                    const size_t index = lattice_.indexOf(column, row);
                    if (weights_[index] >= 1)
                        continue;
                    double sum = 0;
                    int count = 0;
                    const auto add = [&](bool exists, size_t neighbour) {
                        if (exists) {
                            sum += values_[neighbour];
                            ++count;
                        }
                    };
                    // The index of a missing neighbour may wrap around, but add doesn't read it
                    // then. A cell at the border takes the mean of just the neighbours it has.
                    add(column > 0, index - 1);
                    add(column + 1 < columns, index + 1);
                    add(row > 0, index - columns);
                    add(row + 1 < rows, index + columns);
                    if (count > 0)
                        mix(index, sum / count);
                }
    }

    // After limitWeights a weight is 0 or 1, so a sounded cell keeps its depth here and a free one
    // takes the new value.
    void mix(size_t index, double value) {
        values_[index] = weights_[index] * values_[index] + (1 - weights_[index]) * value;
    }

    // A copy, because makeCoarser passes a temporary lattice.
    const SeabedLattice lattice_;
    std::vector<double> values_;
    std::vector<double>
        weights_; // 1 for a depth that is known, 0 for a free one; while collecting, the soundings
    bool hasSoundings_ = false;
};

// Also the cells beside the point, so that the surface is level around it.
void addSpotDepth(Membrane& membrane, double cell, PlanPoint point, double depth) {
    // With cells of 0.25 m this covers a disc of 1 m radius; with cells of 2 m it covers the cell
    // and its four direct neighbours, as the diagonal ones are 2.83 m away. The tiny addition
    // keeps rounding from losing the last step.
    const double reach = std::max(cell, 1.0) + 1e-9;
    for (double y = -std::max(cell, 1.0); y <= reach; y += cell)
        for (double x = -std::max(cell, 1.0); x <= reach; x += cell)
            if (std::sqrt(x * x + y * y) <= reach)
                membrane.addSounding(point.x + x, point.y + y, depth);
}

void addContour(Membrane& membrane, const SeabedLattice& lattice, const std::vector<SketchPoint>& line) {
    for (size_t at = 1; at < line.size(); ++at) {
        const SketchPoint &a = line[at - 1], &b = line[at];
        // One unknown end is enough to make the sum NaN, and then there is nothing to interpolate
        // along this piece.
        if (std::isnan(a.depth + b.depth))
            continue;
        const double length = std::hypot(b.x - a.x, b.y - a.y);
        // Steps of at most half a cell leave no wide gaps in the line, unless the limit on their
        // number takes effect: 10 m in cells of 2 m make 10 steps. Two points in the same place
        // make none, hence the test before the division below.
        const auto steps = static_cast<uint32_t>(std::min(std::ceil(length / (lattice.cell / 2)), 100000.0));
        const CellRange inGrid = lattice.stepsInGrid(a, b, steps);
        for (uint32_t step = inGrid.begin; step < inGrid.end; ++step) {
            const double part = steps ? double{1} * step / steps : 0;
            membrane.addSounding(a.x + part * (b.x - a.x), a.y + part * (b.y - a.y),
                                 std::lerp(a.depth, b.depth, part));
        }
    }
}
} // namespace

bool SeabedGrid::fromDepthItems(const PN<BaseDictionary>& sketch) {
    Membrane membrane(*this);
    for (const Owned<BaseDictionary>& item : BaseDictionary::dictionariesForKey(sketch, "items")) {
        const TextView type = asBaseString(BaseDictionary::objectForKey(item, "type"));
        const double depth =
            BaseDictionary::numberForKey(item, "depth", NAN, BaseObject::NumberTexts::Accept);
        // Else each point has its own, if any.
        const auto withDepth = [depth](SketchPoint point) {
            // A depth of the item wins over that of the point. With neither, the result stays NaN,
            // which addContour and the test for single points pass over.
            point.depth = std::clamp(std::isnan(depth) ? point.depth : depth, shallowestDepth, greatestDepth);
            return point;
        };
        if (type == "contour") {
            std::vector<SketchPoint> line = parseSketchPoints(item, "points");
            std::ranges::transform(line, line.begin(), withDepth);
            addContour(membrane, *this, line);
        } else if (type == "depth") {
            const auto point = parseSketchPoint(BaseDictionary::objectForKey(item, "point"));
            if (point && !std::isnan(withDepth(*point).depth))
                addSpotDepth(membrane, cell, *point, withDepth(*point).depth);
        }
    }
    if (!membrane.hasSoundings())
        return false;
    const std::vector<double>& surface = membrane.solve();
    for (size_t index = 0; index < depths.size(); ++index) {
        const float depth = storableDepth(surface[index]);
        // The surface between soundings must not flood land: land at -2 m stays there under a
        // surface of 5 m, but rises to -4 m with a surface of -4 m. A sounding in the cell itself
        // overrules the land.
        const bool maySink = !isDryLand(index) || membrane.isSounded(index);
        depths[index] = maySink ? depth : std::min(depths[index], depth);
    }
    return true;
}
