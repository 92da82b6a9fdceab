#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

#include <optional>

// What the writers of dives for other programs share.

// Without trailing zeros: 12.5 for 12.50.
NN<BaseString> formatTrimmedDecimal(double number, int decimals);
// "Air", "O2", "EAN32" or "Tx 21/35" for fractions; without them (NaN) it is air.
NN<BaseString> gasMixLabel(double oxygen, double helium);
NN<BaseString> gasMixLabel(const NN<BaseDictionary>& cylinder);
// The dive's own clock, by a pattern of BaseDate, to the nearest second. An unknown offset (NaN) is 0.
NN<BaseString> formatLocalDateTime(double start, double utcOffset, TextView pattern);
NN<BaseString> formatUTCOffset(double utcOffset);                           // "+02:00"
NN<BaseString> formatISODateTimeWithOffset(double start, double utcOffset); // "2024-05-01T10:20:30+02:00"
// In quotes where a comma, a quote or a line feed needs them.
NN<BaseString> csvQuote(const PN<BaseString>& text);
// Escaped, and without the characters that no XML document may hold.
NN<BaseString> xmlText(const PN<BaseString>& text);

// The text when there is one that isn't empty; else null.
PN<BaseString> textForKey(const NN<BaseDictionary>& dive, KeyRef key);
// The number without its fraction; none when it is absent or too large for one.
std::optional<int64_t> wholeNumberForKey(const NN<BaseDictionary>& dictionary, KeyRef key);
// The index of the cylinder that a sample is breathed from; none when the dive doesn't have it.
std::optional<int64_t> cylinderOfSample(const NN<BaseDictionary>& sample, size_t cylinderCount);

// What the samples tell of their dive; NaN for what they don't.
struct SampleSummary {
    explicit SampleSummary(const NN<BaseDictionary>& dive);

    size_t count = 0;
    double lastTime = NAN; // s
    double deepest = 0;    // m
    double coldest = NAN;  // °C
};
// The dive's own values, or those of its samples, or 0.
double durationOfDive(const NN<BaseDictionary>& dive);
double depthOfDive(const NN<BaseDictionary>& dive);
