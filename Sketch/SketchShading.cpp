#include "Sketch/PolygonClipping.h"
#include "Sketch/SketchScene.h"

#include <algorithm>
#include <numbers>

// Slopes that face the light, in the upper left, look lighter, the others darker.

namespace {
constexpr uint32_t maximumCellsPerSide = 100;

// From the darkest on. A dark shade begins at its limit and goes down, a light one goes up; ground in between
// keeps its colour.
struct Shade {
    double limit;
    SketchColor color;
    double opacity;
};
constexpr Shade shades[] = {
    {-0.3, SketchColors::shadow, 0.32}, {-0.18, SketchColors::shadow, 0.2},
    {-0.08, SketchColors::shadow, 0.1}, {0.08, SketchColors::white, 0.16},
    {0.18, SketchColors::white, 0.3},
};

const Shade* shadeFor(double light) {
    if (light < 0) {
        const auto* found =
            std::find_if(shades, shades + 3, [&](const Shade& shade) { return light <= shade.limit; });
        return found == shades + 3 ? nullptr : found;
    }
    return light >= shades[4].limit ? &shades[4] : light >= shades[3].limit ? &shades[3] : nullptr;
}

// How much lighter than flat ground each cell is: the cosine between its normal and the way to the light.
std::vector<double> lightOf(const SeabedGrid& seabed) {
    const auto elevation = [&](uint32_t column, uint32_t row) {
        return -seabed.depths[seabed.indexOf(column, row)];
    };
    constexpr double flat = 1 / std::numbers::sqrt2;
    std::vector<double> light;
    light.reserve(seabed.cellCount());
    for (uint32_t row = 0; row < seabed.rows; ++row)
        for (uint32_t column = 0; column < seabed.columns; ++column) {
            const double east = elevation(std::min(column + 1, seabed.columns - 1), row) -
                                elevation(column > 0 ? column - 1 : 0, row);
            const double north = elevation(column, std::min(row + 1, seabed.rows - 1)) -
                                 elevation(column, row > 0 ? row - 1 : 0);
            const double gx = east / seabed.cell, gy = north / seabed.cell; // heights doubled
            light.push_back((0.5 * gx - 0.5 * gy + flat) / std::sqrt(gx * gx + gy * gy + 1) - flat);
        }
    return light;
}

// Each value becomes a mean of those around it: the nearer, the heavier.
std::vector<double> smoothed(const std::vector<double>& values, const SeabedLattice& lattice) {
    std::vector<double> result;
    result.reserve(values.size());
    for (uint32_t row = 0; row < lattice.rows; ++row)
        for (uint32_t column = 0; column < lattice.columns; ++column) {
            double sum = 0, weights = 0;
            for (uint32_t y = row > 0 ? row - 1 : 0; y <= std::min(row + 1, lattice.rows - 1); ++y)
                for (uint32_t x = column > 0 ? column - 1 : 0; x <= std::min(column + 1, lattice.columns - 1);
                     ++x) {
                    const double weight = (x == column ? 2 : 1) * (y == row ? 2 : 1);
                    sum += weight * values[lattice.indexOf(x, y)];
                    weights += weight;
                }
            result.push_back(sum / weights);
        }
    return result;
}
} // namespace

void SketchScene::renderShading() {
    const SeabedGrid seabed = content_.seabed.coarsened(content_.seabed.strideFor(maximumCellsPerSide));
    if (seabed.columns < 3 || seabed.rows < 3)
        return;
    const std::vector<double> light = smoothed(lightOf(seabed), seabed);
    std::vector<uint8_t> isMarked(light.size());
    for (const Shade& shade : shades) {
        std::transform(light.begin(), light.end(), isMarked.begin(),
                       [&](double value) { return shadeFor(value) == &shade; });
        std::vector<CanvasPath> rings;
        for (const PlanPoints& ring : softOutlines(
                 outlinesOfCells(isMarked, seabed.columns, seabed.cell, content_.width, content_.height),
                 seabed.cell))
            rings.push_back(projectPoints(ring));
        if (rings.empty())
            continue;
        SketchPrimitive shape = makePolygonPrimitive(std::move(rings), shade.color);
        shape.opacity = shade.opacity;
        constexpr double aboveTheBands = -1e9;
        addPrimitive(std::move(shape), {.layer = SketchLayer::site, .depth = aboveTheBands});
    }
}
