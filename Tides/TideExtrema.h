#pragma once

#include "Tides/HarmonicSet.h"

#include <vector>

// Where a tide or a current turns. Times are whole seconds since 1970 UTC, found by looking every 6 minutes:
// what turns twice in between stays unseen.
struct TideExtremum {
    double time;
    double value;  // 0 where a function doesn't say that it fills it in
    bool isRising; // afterwards: a low, or the current begins to flood
};
using TideExtrema = std::vector<TideExtremum>;

// The highs and lows in [start, end), by time.
TideExtrema findTideExtrema(const HarmonicSet& set, double start, double end);
// The same with their values, without those that differ by less than the threshold.
TideExtrema tideHighLowWaters(const HarmonicSet& set, double start, double end, double threshold);
// Removes the neighbours that differ least, as a pair, until none differ by less than the threshold.
void pruneSmallTideExtrema(TideExtrema& extrema, double threshold);
// The slacks in [start, end): where the value itself passes 0.
TideExtrema tideCurrentEvents(const HarmonicSet& set, double start, double end);
