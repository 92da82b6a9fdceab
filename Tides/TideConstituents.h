#pragma once

#include "Core/Utility/BaseString.h"

#include <array>
#include <cstddef>
#include <cstdint>

// The waves that tides are made of, and how moon and sun move them: the speed of each, its angle at an
// instant, and the slow change of its height over the 18.6 years in which the moon's orbit turns. After
// Schureman, "Manual of Harmonic Analysis and Prediction of Tides" (1940), as NOAA predicts. Angles in
// degrees, times in seconds since 1970 UTC.

constexpr size_t tideConstituentCount = 37; // also the index that stands for none

struct TideConstituent {
    struct NodeTerm {
        uint8_t formula = 0; // nodeFactorTerm's; 0 for none
        double exponent = 0;
    };

    const char* name;
    std::array<int8_t, 6> multiples; // of τ, s, h, p, N and p1
    int8_t quarterTurns;             // added to the angle
    std::array<NodeTerm, 2> nodeTerms{};
    int8_t extraPerigeeSpeed = 0; // a multiple of p that counts for the speed alone
};
extern const std::array<TideConstituent, tideConstituentCount> tideConstituentTable;

// The index of a name in any case, such as "M2" or "LAMBDA2"; tideConstituentCount for null and for others.
size_t tideConstituentIndex(const PN<BaseString>& name);

// Where moon and sun stand. The symbols are Schureman's.
struct AstronomicalArguments {
    std::array<double, 6> means; // τ lunar time, longitudes: s moon, h sun, p lunar perigee, N node, p1 solar
                                 // perigee
    double omega; // obliquity of the ecliptic
    double i;     // inclination of the moon's orbit to the ecliptic
    double I;     // and to the equator
    double xi, nu, nuPrime, nuSecond, P;
};
AstronomicalArguments astronomicalArguments(double time);

// How the node changes a constituent: the factor f on its height and the angle u.
struct NodeFactor {
    double f = 1;
    double u = 0;
};
NodeFactor nodeFactorTerm(uint8_t formula, const AstronomicalArguments& arguments);

// What predictions of one calendar year (UTC) need, by the index of the constituent. NOAA takes the node by
// the year, so a curve jumps a little at New Year: 7 mm in the median, 13 cm at most.
struct TideYearArguments {
    double start = 0;                                       // 1 January
    double end = 0;                                         // the next one
    std::array<double, tideConstituentCount> equilibrium{}; // V0 + u at the start, in [0, 360)
    std::array<double, tideConstituentCount> nodeFactors{}; // f
    std::array<double, tideConstituentCount> speeds{};      // degrees per second

    bool contains(double time) const { return time >= start && time < end; }
};
// For the year that holds the time, which lies within ±1e12.
TideYearArguments equilibriumArgumentsForYear(double time);
