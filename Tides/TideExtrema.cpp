/*
 * Finds the instants at which a tide turns or a current is slack. Both are changes of sign, of the
 * rate or of the height, so one search serves both: it steps through a HarmonicSeries and halves
 * the steps in which the sign changes. High and low waters then get their heights and lose the
 * pairs that hardly differ.
 */
#include "Tides/TideExtrema.h"

#include <cmath>

namespace {
constexpr double searchStep = 360; // s

using Quantity = HarmonicSeries::Quantity;

// Where the quantity becomes positive or ceases to be.
TideExtrema findSignChanges(const HarmonicSet& set, double start, double end, Quantity quantity) {
    TideYearCache year;
    // Evaluates single instants between the steps of the series. It must treat 0 as the series
    // test does, as not positive, or the halving could run to the wrong end.
    const auto isPositiveAt = [&](double time) {
        const TideYearArguments& arguments = year.argumentsAt(time);
        return (quantity == Quantity::Height ? harmonicHeightAt(set, time, arguments)
                                             : harmonicRateAt(set, time, arguments)) > 0;
    };

    TideExtrema found;
    HarmonicSeries series(set, start, searchStep, quantity);
    bool isPositive = series.next() > 0;
    for (double stepStart = start; stepStart < end;) {
        // The time is taken before next() moves the series on, so it belongs to the value that
        // next() returns.
        double high = series.time(), low = stepStart;
        stepStart = high;
        const bool isPositiveAfter = series.next() > 0;
        if (isPositiveAfter == isPositive)
            continue;
        // Keeps the old sign at low and the new one at high. Ten halvings bring 360 s down to 0.35
        // s, enough to round to a whole second.
        while (high - low > 0.5) {
            const double middle = (low + high) / 2;
            (isPositiveAt(middle) == isPositive ? low : high) = middle;
        }
        const double time = std::floor((low + high) / 2 + 0.5);
        // The last step may reach beyond end, and rounding can land on end itself, which belongs
        // to the next interval.
        if (time >= start && time < end)
            found.push_back({time, 0, isPositiveAfter});
        isPositive = isPositiveAfter;
    }
    return found;
}
} // namespace

TideExtrema findTideExtrema(const HarmonicSet& set, double start, double end) {
    return findSignChanges(set, start, end, Quantity::Rate);
}

TideExtrema tideCurrentEvents(const HarmonicSet& set, double start, double end) {
    return findSignChanges(set, start, end, Quantity::Height);
}

TideExtrema tideHighLowWaters(const HarmonicSet& set, double start, double end, double threshold) {
    TideExtrema extrema = findTideExtrema(set, start, end);
    TideYearCache year;
    // Has to come before the pruning: the search leaves each value 0, and then all neighbours
    // would seem equal.
    for (TideExtremum& extremum : extrema)
        extremum.value = harmonicHeightAt(set, extremum.time, year.argumentsAt(extremum.time));
    pruneSmallTideExtrema(extrema, threshold);
    return extrema;
}

// Removing a pair takes out one high and one low, so the rest still alternate. With 2.0, 0.5,
// 0.55, 0.1 and a threshold of 0.1, the middle two go, and 2.0 and 0.1 remain as neighbours.
// Differences are therefore measured anew in each round.
void pruneSmallTideExtrema(TideExtrema& extrema, double threshold) {
    while (extrema.size() >= 2) {
        double smallest = INFINITY;
        auto first = extrema.begin();
        for (auto extremum = extrema.begin(); extremum + 1 != extrema.end(); ++extremum)
            if (const double difference = std::abs(extremum[1].value - extremum->value);
                difference < smallest) {
                smallest = difference;
                first = extremum;
            }
        if (!(smallest < threshold))
            return;
        extrema.erase(first, first + 2);
    }
}
