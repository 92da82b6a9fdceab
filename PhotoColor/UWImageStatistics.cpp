/*
 * Reduces an image to a grid of mean linear colours and derives from the darkest of them how much
 * light the water adds in each region. UWGridStats::compute makes the cells; estimateBackscatter
 * then fills the analysis's coarser grid with low quantiles, smooths it, measures the share of
 * open water and finally applies the settings. That order matters, as each step reads what the one
 * before left in analysis.backscatter. The parallel loops need no locks, because each index writes
 * only to elements of its own.
 */
#include "PhotoColor/UWImageStatistics.h"

#include "Core/Utility/BaseException.h"
#include "Core/Utility/ParallelFor.h"
#include "PhotoColor/UWPixelParams.h"

#include <algorithm>

void measureOnAllThreads(uint32_t count, FunctionRef<void(unsigned index)> function) {
    // After a failure some cells would lack their values, so the whole measurement is given up.
    if (ParallelFor::run(count, function).failures > 0)
        throw BaseException("The image can't be measured"_S);
}

UWGridStats UWGridStats::compute(const UWImageView& image) {
    constexpr uint32_t maxCells = 512;   // along the longer side
    constexpr uint8_t clippedFrom = 250; // of 255
    // Rounded up, so that no more than 512 cells result: a side of 4000 pixels gives 4511 / 512 =
    // 8 pixels per cell and 500 cells. The sum has 64 bits because it could overflow 32. A valid
    // image makes this at least 1, which the divisions below need.
    const uint32_t side = static_cast<uint32_t>(
        (uint64_t{std::max(image.width, image.height)} + maxCells - 1) / maxCells); // of a cell, in pixels
    UWGridStats stats;
    // A side shorter than a cell still gets one: 5 rows with cells of 8 pixels would otherwise
    // give none.
    stats.gridWidth = std::max(image.width / side, 1U);
    stats.gridHeight = std::max(image.height / side, 1U);
    stats.means.resize(size_t{stats.gridWidth} * stats.gridHeight);
    stats.clipped.resize(stats.means.size());

    const std::array<float, 256>& linear = srgbToLinearTable8();
    measureOnAllThreads(stats.gridHeight, [&](unsigned cellY) {
        const uint32_t top = cellY * side;
        // The last cell takes the remainder too. With 4007 pixels and cells of 8, the last of the
        // 500 has 15.
        const uint32_t bottom = cellY + 1 == stats.gridHeight ? image.height : top + side;
        for (uint32_t cellX = 0; cellX < stats.gridWidth; ++cellX) {
            const uint32_t left = cellX * side;
            const uint32_t right = cellX + 1 == stats.gridWidth ? image.width : left + side;
            double red = 0, green = 0, blue = 0;
            uint64_t clippedCount = 0;
            for (uint32_t y = top; y < bottom; ++y) {
                const uint8_t* pixel = image.row(y) + uint64_t{left} * image.channels;
                for (uint32_t x = left; x < right; ++x, pixel += image.channels) {
                    // Light adds up in linear values, so the bytes are converted before they are
                    // averaged and not after.
                    red += linear[pixel[image.redIndex()]];
                    green += linear[pixel[1]];
                    blue += linear[pixel[image.blueIndex()]];
                    // The largest of the first three bytes is the same in either order of colours;
                    // a fourth byte isn't looked at.
                    clippedCount += std::max({pixel[0], pixel[1], pixel[2]}) >= clippedFrom;
                }
            }
            const double count = static_cast<double>(right - left) * (bottom - top);
            const size_t index = size_t{cellY} * stats.gridWidth + cellX;
            stats.means[index] = {static_cast<float>(red / count), static_cast<float>(green / count),
                                  static_cast<float>(blue / count)};
            stats.clipped[index] = static_cast<float>(static_cast<double>(clippedCount) / count);
        }
    });
    return stats;
}

// Takes the nearest rank and doesn't interpolate: of 201 values, the fraction 0.005 gives 200 *
// 0.005 + 0.5, rounded down to rank 1, the second smallest. The list is a copy because nth_element
// reorders it.
float quantileOf(std::vector<float> values, double fraction) {
    // NaN has no place in an order, and nth_element needs one.
    std::erase_if(values, [](float value) { return std::isnan(value); });
    if (values.empty())
        return 0;
    const double last = static_cast<double>(values.size() - 1);
    const auto rank =
        static_cast<ptrdiff_t>(std::min(std::floor(last * std::max(fraction, 0.0) + 0.5), last));
    std::nth_element(values.begin(), values.begin() + rank, values.end());
    return values[static_cast<size_t>(rank)];
}

namespace {
using Grid = decltype(UWAnalysis::backscatter);

// Calls the function with each neighbour's colour inside the grid, the cell itself among them.
template <class Function>
void forEachNeighbour(const UWAnalysis& analysis, const Grid& grid, uint32_t x, uint32_t y,
                      Function function) {
    // Nothing is subtracted in row 0, where the unsigned number would wrap around. The upper bound
    // relies on a grid of at least one row.
    for (uint32_t row = y - (y > 0); row <= std::min(y + 1, analysis.gridHeight - 1); ++row)
        for (uint32_t column = x - (x > 0); column <= std::min(x + 1, analysis.gridWidth - 1); ++column)
            function(grid[row][column]);
}

template <class Function>
void forEachGridCell(const UWAnalysis& analysis, Function function) {
    for (uint32_t y = 0; y < analysis.gridHeight; ++y)
        for (uint32_t x = 0; x < analysis.gridWidth; ++x)
            function(x, y);
}

// Dark things may be missing from a region; then a neighbour's tell how much light the water adds there.
void smooth(UWAnalysis& analysis) {
    // The minimum has to come from a copy. Read from the grid being written, one dark cell would
    // spread to all cells after it.
    Grid source = analysis.backscatter;
    forEachGridCell(analysis, [&](uint32_t x, uint32_t y) {
        forEachNeighbour(analysis, source, x, y, [&](const UWColor& color) {
            // Each channel takes its own minimum, so the new colour may be put together from
            // several neighbours.
            for (size_t i = 0; i < 3; ++i)
                analysis.backscatter[y][x][i] = std::min(analysis.backscatter[y][x][i], color[i]);
        });
    });
    // Averaging softens the steps that the minimum leaves. Cells at the border have fewer
    // neighbours, hence the division by the count; the second pass starts from the result of the
    // first.
    for (int pass = 0; pass < 2; ++pass) {
        source = analysis.backscatter;
        forEachGridCell(analysis, [&](uint32_t x, uint32_t y) {
            UWColor sum{};
            float count = 0;
            forEachNeighbour(analysis, source, x, y, [&](const UWColor& color) {
                for (size_t i = 0; i < 3; ++i)
                    sum[i] += color[i];
                ++count;
            });
            for (size_t i = 0; i < 3; ++i)
                analysis.backscatter[y][x][i] = sum[i] / count;
        });
    }
}

// The part of the cells that are hardly brighter than the backscatter and have its colour.
double waterFraction(const UWGridStats& stats, const UWAnalysis& analysis) {
    const auto sumOf = [](const UWColor& color) { return color[0] + color[1] + color[2]; };
    // Bytes and not vector<bool>, whose packed bits several threads couldn't write at once.
    std::vector<uint8_t> isWater(stats.cellCount());
    stats.forEachCell([&](size_t index, float u, float v) {
        const UWColor& mean = stats.means[index];
        const UWColor water = analysis.sampleBackscatter(u, v);
        const float sum = sumOf(mean), waterSum = sumOf(water);
        // The negated form also turns away sums that are NaN. A cell may be up to twice as bright
        // as the water.
        if (!(sum > 0 && waterSum > 0 && double{sum} <= 2 * double{waterSum}))
            return;
        // Compares shares of the sum, so brightness doesn't count, and green follows from the
        // other two. The limit is a distance of 0.05: a cell of 0.1, 0.3, 0.4 and water of 0.05,
        // 0.2, 0.25 have red shares of 0.125 and 0.1 and equal blue ones, which makes the cell
        // water.
        const float red = mean[0] / sum - water[0] / waterSum, blue = mean[2] / sum - water[2] / waterSum;
        isWater[index] = red * red + blue * blue < 0.0025F;
    });
    return static_cast<double>(std::ranges::count(isWater, 1)) / static_cast<double>(stats.cellCount());
}
} // namespace

UWWater estimateBackscatter(const UWGridStats& stats, UWAnalysis& analysis) {
    constexpr double darkInImage = 0.005, darkInRegion = 0.01; // fractions of the cells
    UWColor darkest;
    measureOnAllThreads(3, [&](unsigned i) {
        std::vector<float> values(stats.cellCount());
        std::ranges::transform(stats.means, values.begin(), [i](const UWColor& mean) { return mean[i]; });
        // Each channel has its own quantile, so the three values may stem from different cells.
        darkest[i] = quantileOf(std::move(values), darkInImage);
    });

    // The longer side gets 12 regions and the other as many as its proportion asks for: 512 by 341
    // cells give 12 by 8. Small grids get fewer, so that a region keeps at least 8 cells per side:
    // 40 cells give 5 regions. Below 8 cells a single region is left.
    const auto gridSize = [](uint32_t size, uint32_t other) {
        constexpr uint32_t usualSize = 12, cellsPerRegion = 8;
        const auto wanted =
            size < other ? static_cast<uint32_t>(std::lround(1.0 * size * usualSize / other)) : usualSize;
        return std::clamp(std::min(wanted, size / cellsPerRegion), 1U, UWAnalysis::maxGridSize);
    };
    analysis.gridWidth = gridSize(stats.gridWidth, stats.gridHeight);
    analysis.gridHeight = gridSize(stats.gridHeight, stats.gridWidth);

    measureOnAllThreads(analysis.gridHeight, [&](unsigned y) {
        for (uint32_t x = 0; x < analysis.gridWidth; ++x)
            for (size_t i = 0; i < 3; ++i) {
                std::vector<float> values;
                // A region ends where the same formula starts the next, so none overlap and no
                // cell is left out: 341 rows in 8 regions start at 0, 42, 85 and so on.
                for (uint32_t row = stats.gridHeight * y / analysis.gridHeight;
                     row < stats.gridHeight * (y + 1) / analysis.gridHeight; ++row)
                    for (uint32_t column = stats.gridWidth * x / analysis.gridWidth;
                         column < stats.gridWidth * (x + 1) / analysis.gridWidth; ++column)
                        values.push_back(stats.means[size_t{row} * stats.gridWidth + column][i]);
                analysis.backscatter[y][x][i] = quantileOf(std::move(values), darkInRegion);
            }
    });
    UWWater water;
    // The mean is taken before smooth, whose minima would lower it.
    forEachGridCell(analysis, [&](uint32_t x, uint32_t y) {
        for (size_t i = 0; i < 3; ++i)
            water.meanBackscatter[i] +=
                analysis.backscatter[y][x][i] / static_cast<float>(analysis.gridWidth * analysis.gridHeight);
    });
    smooth(analysis);
    // This needs the smoothed grid as it is before the settings scale it; with a strength of 0
    // there would be no water colour left to compare with.
    water.fraction = waterFraction(stats, analysis);

    const auto local = static_cast<float>(clamp01(analysis.settings.localBackscatter));
    const float removal = static_cast<float>(clamp01(analysis.settings.backscatterRemoval)) *
                          static_cast<float>(clamp01(analysis.settings.strength));
    forEachGridCell(analysis, [&](uint32_t x, uint32_t y) {
        for (size_t i = 0; i < 3; ++i) {
            float& value = analysis.backscatter[y][x][i];
            // localBackscatter blends from one value for the whole image to the region's own. With
            // darkest 0.02, a region of 0.06, local 0.5 and removal 0.8 this gives (0.02 + 0.5 *
            // 0.04) * 0.8 = 0.032. A region below darkest is raised to it.
            value = (darkest[i] + local * std::max(value - darkest[i], 0.0F)) * removal;
        }
    });
    return water;
}
