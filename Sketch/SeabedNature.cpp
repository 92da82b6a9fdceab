/*
 * Gives a kind of bottom to the cells under water that have none yet. fillNature measures the
 * slope of a cell, its place between the shallowest and the deepest water and two noise values,
 * and hands them as a Ground to the rules for temperate or tropical sites. These test from steep
 * to flat, and the first match decides. The depths have to be filled in before.
 */
#include "Sketch/SeabedGrid.h"

namespace {
// Patches that a bottom of one kind is broken into: even pseudo-random numbers from 0 to 1 at the whole
// numbers, and a smooth surface between them.
double valueNoise(double x, double y, uint32_t seed) {
    // Rounds down also below zero, where a bare cast would give 0 for both -0.5 and 0.5.
    const auto column = static_cast<int32_t>(std::floor(x)), row = static_cast<int32_t>(std::floor(y));
    const auto valueAt = [&](int32_t right, int32_t up) {
        return latticeHash(static_cast<uint32_t>(column) + right, static_cast<uint32_t>(row) + up, seed, 0);
    };
    // Level at 0 and 1, so that the surface has no crease where two squares meet; a quarter of the
    // way gives 0.156.
    const auto smoothStep = [](double part) { return part * part * (3 - 2 * part); };
    const double right = smoothStep(x - column), up = smoothStep(y - row);
    const double lower = std::lerp(valueAt(0, 0), valueAt(1, 0), right);
    const double upper = std::lerp(valueAt(0, 1), valueAt(1, 1), right);
    return std::lerp(lower, upper, up);
}

struct Ground {
    double depth;
    double slope;         // metres down per metre
    double relativeDepth; // from 0, the shallowest water of the site, to 1, its deepest
    bool isOnShelf;       // in the shallow part of a site that also has a deep one
    double patches;       // noise in patches of some 6 m, from 0 to 1
    double meadows;       // the same for 18 m
};

SeabedNature temperateNature(const Ground& ground) {
    using enum SeabedNature;
    if (ground.slope > 0.84)
        return Rock;
    if (ground.slope > 0.27) {
        if (ground.relativeDepth < 0.5)
            return ground.depth < 15 && ground.patches > 0.45 ? Kelp : Rock;
        return ground.patches > 0.5 ? Rubble : Sand;
    }
    // At a depth of 10 m, patches of 0.5 give kelp, 0.4 rock and 0.2 sand.
    if (ground.isOnShelf) {
        if (ground.depth < 12 && ground.patches > 0.45)
            return Kelp;
        return ground.patches > 0.3 ? Rock : Sand;
    }
    return ground.depth < 15 && ground.meadows > 0.62 ? Seagrass : Sand;
}

SeabedNature tropicalNature(const Ground& ground) {
    using enum SeabedNature;
    if (ground.slope > 0.84)
        return Rock;
    if (ground.slope > 0.27) {
        if (ground.relativeDepth < 0.5)
            return ground.patches > 0.4 ? Coral : Rubble;
        return ground.patches > 0.55 ? Rubble : Sand;
    }
    if (ground.isOnShelf)
        return ground.patches > 0.5 ? Coral : Sand;
    return ground.depth < 15 && ground.meadows > 0.62 ? Seagrass : Sand;
}
} // namespace

void SeabedGrid::fillNature(uint32_t seed, bool isTemperate) {
    nature.resize(cellCount());
    const DepthRange range = depthRange();
    // Dry land has negative depths, which must not widen the range of the water.
    const double shallowest = std::max(range.minimum, 0.0);
    const double span = range.maximum - shallowest;
    const auto depthOf = [this](uint32_t column, uint32_t row) -> double {
        return depths[indexOf(column, row)];
    };
    for (uint32_t row = 0; row < rows; ++row)
        for (uint32_t column = 0; column < columns; ++column) {
            const size_t index = indexOf(column, row);
            const double depth = depths[index];
            if (nature[index] != SeabedNature::None || depth < 0)
                continue;
            const double slopeX =
                depthOf(std::min(column + 1, columns - 1), row) - depthOf(column ? column - 1 : 0, row);
            const double slopeY =
                depthOf(column, std::min(row + 1, rows - 1)) - depthOf(column, row ? row - 1 : 0);
            const double x = centerOf(column), y = centerOf(row);
            // With cells of 2 m, neighbours on both sides that differ by 4 m along one axis give a
            // slope of 4 / 4 = 1. In a site from 5 to 25 m the shelf ends at 5 + 0.3 * 20 = 11 m.
            // An even site counts as deepest, which avoids a division by 0. The second seed keeps
            // the meadows from being an enlarged copy of the patches.
            const Ground ground = {
                .depth = depth,
                .slope = std::sqrt(slopeX * slopeX + slopeY * slopeY) / (2 * cell),
                .relativeDepth = span > 1e-6 ? (depth - shallowest) / span : 1,
                .isOnShelf = span > 3 && depth <= shallowest + std::max(0.3 * span, 3.0) && depth < 25,
                .patches = valueNoise(x / 6, y / 6, seed),
                .meadows = valueNoise(x / 18, y / 18, seed ^ 0x9E3779B9),
            };
            nature[index] = isTemperate ? temperateNature(ground) : tropicalNature(ground);
        }
}
