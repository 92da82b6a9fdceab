#pragma once

#include "Tides/TideConstituents.h"

#include <vector>

// The harmonic constants of a place: how much each constituent moves its water. In metres above mean sea
// level for heights, in knots towards the flood for currents. Times in seconds since 1970 UTC.
struct HarmonicSet {
    double mean = 0;
    std::array<double, tideConstituentCount> amplitudes{}; // 0 where a constituent is absent
    std::array<double, tideConstituentCount> phases{};     // degrees behind the equilibrium at Greenwich
};

// The year's arguments for one computation, made anew only when it passes New Year.
class TideYearCache {
public:
    const TideYearArguments& argumentsAt(double time) {
        if (!arguments_.contains(time))
            arguments_ = equilibriumArgumentsForYear(time);
        return arguments_;
    }

private:
    TideYearArguments arguments_; // contains no time at first
};

// The height or the current at a time of that year.
double harmonicHeightAt(const HarmonicSet& set, double time, const TideYearArguments& year);
// Its change per hour.
double harmonicRateAt(const HarmonicSet& set, double time, const TideYearArguments& year);

// The same at equal steps, in less than a tenth of the time. From one sample to the next each wave turns by a
// fixed angle: the turns to all samples of a block are computed once, and at the start of a block, as at New
// Year, each wave starts afresh. So nothing adds up: the results stay within 1e-9 of the functions above.
class HarmonicSeries {
public:
    enum class Quantity : uint8_t { Height, Rate };
    HarmonicSeries(const HarmonicSet& set, double start, double step, Quantity quantity = Quantity::Height);

    // The time of the sample that comes next, and its value.
    double time() const { return timeOfSample(blockStart_ + position_); }
    double next() {
        if (position_ == count_)
            computeBlock();
        return block_[position_++];
    }

private:
    static constexpr size_t blockSize = 128;
    using Block = std::array<double, blockSize>;
    struct Turn {
        Block cosines, sines; // of the angles from the start of a block to its samples
    };

    double timeOfSample(uint64_t sample) const { return start_ + static_cast<double>(sample) * step_; }
    void computeBlock();

    const HarmonicSet set_;
    const double start_;
    const double step_;
    const Quantity quantity_;
    TideYearCache year_;
    std::vector<Turn> turns_; // by constituent

    Block block_{};           // samples from blockStart_
    uint64_t blockStart_ = 0; // counted from the first sample
    size_t count_ = 0;
    size_t position_ = 0; // in the block
};
