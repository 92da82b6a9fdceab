#pragma once

#include "Model/ComputationParameters.h"
#include "Model/GasBlend.h"

// How a live dive computer is set up, read from the host's dictionary. What is missing or can't be right has
// its default, since a wrong number could switch the model off: with factors of 40 in place of 0.4 there
// would never be a stop. Depths in m, pressures in Pa, partial pressures in bar, times in s.
//
//   "mode"                 "ccr" for a rebreather, else open circuit
//   "gases"                [{"oxygen", "helium", "active"}] to breathe on open circuit; fractions, or %
//   "diluent"              such a gas; of a rebreather only
//   "setpoints"            {"low", "high"}
//   "gf_low", "gf_high"    fractions, or %
//   "max_ppo2", "max_ppo2_deco"   from 0.16 to 2 bar
//   "water"                "SALTED_1030", "SALTED_EN13319" or "FRESH"
//   "surface_pressure"     bar, kPa, millibar or Pa
//   "sensor_max_depth"     where the depth sensor ends
//   "utc_offset"           what the diver's local time is ahead of UTC
//   "start_gas"            an index into "gases"; without one the first active gas
//   "setpoint"             to begin with; without one the low one
//   "computer"             what the log calls the computer
struct LiveSetup {
    explicit LiveSetup(const NN<BaseDictionary>& dictionary);

    // Null for a gas that nobody can breathe, and for null.
    static PN<GasBlend> gasFromDictionary(const PN<BaseDictionary>& dictionary);
    // Names in the log what a host gives in vain: keys that nothing reads, such as "gf_hi", and those whose
    // value can't be right.
    static void logWhatDoesNotCount(const NN<BaseDictionary>& dictionary);
    // A loop holds nothing outside of these.
    static bool isSetPoint(double bar) { return bar > 0.2 && bar < 2; }
    // Who stays below the one is diving, and who then stays above the other has surfaced.
    static constexpr double diveDepth = 1.2;
    static constexpr double surfaceDepth = 0.9;
    static double gradientFactor(double value, double defaultValue);

    bool isClosedCircuit = false;
    Owned<GasBlends> gases = makeObject<GasBlends>(); // in the order of the setup
    Owned<GasBlend> diluent;                          // null on open circuit
    double setPointLow = 0.7;
    double setPointHigh = 1.3;
    ComputationParameters::GradientFactors gradientFactors{0.4, 0.85};
    ComputationParameters::PPO2Limits maxPPO2{1.4, 1.6};
    WaterColumn water{WaterType::Salt, standardAtmosphere};
    double sensorMaxDepth = 40;
    double utcOffset = 0;
    uint32_t startGas = 0;
    double startSetPoint = 0.7;
    std::string unusableKeys; // each after a blank
};
