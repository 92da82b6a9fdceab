#pragma once

#include "Core/Utility/FunctionRef.h"
#include "PhotoColor/UWAnalysis.h"

#include <vector>

// The steps in which UWAnalysis::analyseImage measures an image. None looks at single pixels, which noise and
// fish would spoil, but at the means of cells.

// Runs the function for the indices 0 to n-1. Throws when one failed, as for want of memory.
void measureOnAllThreads(uint32_t count, FunctionRef<void(unsigned index)> function);

// At most about 512 cells along the longer side; those at the right and lower edge may be larger.
struct UWGridStats {
    static UWGridStats compute(const UWImageView& image); // of a valid one with bytes as samples

    size_t cellCount() const { return means.size(); }
    // Calls `function(index, u, v)` for each cell with the place of its centre, on all threads.
    template <class Function>
    void forEachCell(Function function) const {
        measureOnAllThreads(gridHeight, [&](unsigned y) {
            for (uint32_t x = 0; x < gridWidth; ++x)
                function(size_t{y} * gridWidth + x,
                         (static_cast<float>(x) + 0.5F) / static_cast<float>(gridWidth),
                         (static_cast<float>(y) + 0.5F) / static_cast<float>(gridHeight));
        });
    }

    uint32_t gridWidth = 1;
    uint32_t gridHeight = 1;
    std::vector<UWColor> means;
    std::vector<float> clipped; // the part of each cell's pixels with a channel at its end
};

// Fills the analysis's backscatter and answers what the white balance needs to know of the water.
struct UWWater {
    UWColor meanBackscatter{};
    double fraction = 0; // of the image that shows open water
};
UWWater estimateBackscatter(const UWGridStats& stats, UWAnalysis& analysis);

// The value that the fraction of the list lies below; 0 for an empty list. NaN doesn't count.
float quantileOf(std::vector<float> values, double fraction);
