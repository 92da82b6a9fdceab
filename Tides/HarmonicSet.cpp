/*
 * Adds up cosine waves, one for each constituent with an amplitude, around a mean.
 * harmonicHeightAt and harmonicRateAt do so for a single time, with arguments that must belong to
 * its year. HarmonicSeries works in blocks: next() calls computeBlock whenever the block is used
 * up, and as count_ and position_ both start at 0, the first call does so too.
 */
#include "Tides/HarmonicSet.h"

#include "Tides/Degrees.h"

namespace {
// A constituent's wave at a time: height · cos(angle).
struct Wave {
    double height = 0;
    double angle = 0; // radians
};

Wave waveAt(const HarmonicSet& set, size_t constituent, double time, const TideYearArguments& year) {
    return {year.nodeFactors[constituent] * set.amplitudes[constituent],
            ((time - year.start) * year.speeds[constituent] + year.equilibrium[constituent] -
             set.phases[constituent]) *
                radiansPerDegree};
}

double radiansPerHour(size_t constituent, const TideYearArguments& year) {
    // Speeds are in degrees per second, so 3600 makes the rates hourly.
    return year.speeds[constituent] * 3600 * radiansPerDegree;
}
} // namespace

double harmonicHeightAt(const HarmonicSet& set, double time, const TideYearArguments& year) {
    double sum = set.mean;
    for (size_t i = 0; i < tideConstituentCount; ++i)
        if (set.amplitudes[i] != 0) {
            const Wave wave = waveAt(set, i, time, year);
            sum += wave.height * std::cos(wave.angle);
        }
    return sum;
}

double harmonicRateAt(const HarmonicSet& set, double time, const TideYearArguments& year) {
    double sum = 0;
    for (size_t i = 0; i < tideConstituentCount; ++i)
        if (set.amplitudes[i] != 0) {
            const Wave wave = waveAt(set, i, time, year);
            // The derivative of height · cos(angle), hence the minus sign.
            sum -= wave.height * radiansPerHour(i, year) * std::sin(wave.angle);
        }
    return sum;
}

HarmonicSeries::HarmonicSeries(const HarmonicSet& set, double start, double step, Quantity quantity)
    : set_(set), start_(start), step_(step), quantity_(quantity), turns_(tideConstituentCount) {
    const TideYearArguments& year = year_.argumentsAt(start);
    for (size_t i = 0; i < tideConstituentCount; ++i)
        if (set_.amplitudes[i] != 0) {
            // Made from the speeds of the first year and kept for later ones, so a constituent's
            // speed has to be the same in each year.
            const double turn = step * year.speeds[i] * radiansPerDegree;
            for (size_t sample = 0; sample < blockSize; ++sample) {
                turns_[i].cosines[sample] = std::cos(static_cast<double>(sample) * turn);
                turns_[i].sines[sample] = std::sin(static_cast<double>(sample) * turn);
            }
        }
}

void HarmonicSeries::computeBlock() {
    // count_ still belongs to the block before, so this steps past its samples; on the first call
    // it is 0.
    blockStart_ += count_;
    position_ = 0;
    const double time = timeOfSample(blockStart_);
    const TideYearArguments& year = year_.argumentsAt(time);

    Block block;
    block.fill(quantity_ == Quantity::Height ? set_.mean : 0);
    for (size_t i = 0; i < tideConstituentCount; ++i)
        if (set_.amplitudes[i] != 0) {
            const Wave wave = waveAt(set_, i, time, year);
            // The wave as a point (x, y). Turned on by an angle b, its height is x · cos(b) - y ·
            // sin(b), which the loop below adds for each sample.
            double x = wave.height * std::cos(wave.angle), y = wave.height * std::sin(wave.angle);
            if (quantity_ == Quantity::Rate) {
                const double speed = radiansPerHour(i, year);
                // Kept because x is overwritten before y needs it. The rate is the same wave a
                // quarter turn ahead, times its speed, so the loop below serves both quantities.
                const double height = x;
                x = -speed * y;
                y = speed * height;
            }
            const Turn& turn = turns_[i];
            for (size_t sample = 0; sample < blockSize; ++sample)
                block[sample] += x * turn.cosines[sample] - y * turn.sines[sample];
        }
    block_ = block;

    // What lies behind New Year belongs to the next block.
    count_ = 1;
    // At least one sample counts, so next() always has a value to give. Daily samples from 1
    // December make a block of 31 instead of 128, and the next one starts at New Year with new
    // arguments.
    while (count_ < blockSize && timeOfSample(blockStart_ + count_) < year.end)
        ++count_;
}
