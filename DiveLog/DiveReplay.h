#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <cmath>
#include <cstdint>
#include <optional>
#include <vector>

// A logged dive once more, through the model of a dive in progress: does it behave like the computer that was
// worn? Entries are those of the dive log, as dictionaries. Depths in m, times in s, CNS and gradient factors
// as fractions.

// What the computer recorded at one moment, and what the model says. NaN where there is nothing.
struct ReplayRow {
    double time = NAN;
    double depth = 0;
    double computedStopDepth = 0; // 0 for no stop
    double computedStopTime = 0;
    double computedNoStopTime = 0;
    double computedTimeToSurface = 0;
    double computedCNS = 0;
    double stopDepth = NAN;
    double stopTime = NAN;
    double noStopTime = NAN;
    double cns = NAN;

    // With what a logged sample records; the computed values are the caller's.
    static ReplayRow fromSample(const NN<BaseDictionary>& sample);
    NN<BaseDictionary> toDictionary() const;
};

// How well the rows of a replay agree. Errors are means of absolute differences; NaN where no row compares.
struct ReplayAgreement {
    uint32_t comparedRows = 0;
    double decoDuration = 0;
    double computedDecoDuration = 0;
    double deepestStop = 0;
    double computedDeepestStop = 0;
    double stopAgreement = NAN; // the part of the rows on which both need a stop, or neither does
    double stopDepthError = NAN;
    double stopDepthBias = NAN; // above 0 when the model stops deeper
    double maxStopDepthError = NAN;
    double stopTimeError = NAN;
    double noStopTimeError = NAN;
    double firstStopTime = NAN;
    double computedFirstStopTime = NAN;
    double cnsEnd = NAN;
    double computedCNSEnd = NAN;

    NN<BaseDictionary> toDictionary() const;
};
ReplayAgreement replayStatistics(const std::vector<ReplayRow>& rows);
// `best` is null before the first one.
bool isBetterReplayAgreement(const ReplayAgreement& candidate, const ReplayAgreement* best);
// {"gf_low", "gf_high", "samples", "agreement"}
NN<BaseDictionary> replayResult(double gfLow, double gfHigh, const std::vector<ReplayRow>& rows);

// Such a result, with a row for every `stride`th sample and for the last; null for an entry with fewer than
// two samples.
PN<BaseDictionary> replayComputerDive(const NN<BaseDictionary>& entry, double gfLow, double gfHigh,
                                      uint32_t stride);
PN<BaseDictionary> replayComputerDiveFull(const NN<BaseDictionary>& entry, double gfLow, double gfHigh);
// The replay with the gradient factors that agree best; null also when the computer recorded neither stops
// nor no-stop times.
PN<BaseDictionary> fitGradientFactors(const NN<BaseDictionary>& entry);

// The oxygen in the loop at a sample, in bar: what the computer reckoned with, else the setpoint. NaN when
// the sample tells neither.
double loopPPO2(const NN<BaseDictionary>& sample);
// Which of an entry's cylinders feeds the loop: the first diluent that a sample names. Null when the dive was
// not made on a rebreather.
std::optional<uint32_t> diluentCylinderIndex(const NN<BaseDictionary>& entry,
                                             const std::vector<Owned<BaseDictionary>>& cylinders);
