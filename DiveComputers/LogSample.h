#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <optional>

// One line of a live dive's log, in the form of a dive computer's record: depths in m, times in s, partial
// pressures in bar.
struct LogSample {
    double time = 0; // since the start of the dive
    double depth = 0;
    double ppO2 = 0;
    double cns = 0;           // a fraction; the record has per cent
    uint32_t gas = 0;         // index into the record's gases, of which the diluent is the first
    double temperature = NAN; // K; the record has °C
    double stopDepth = 0;
    double stopTime = 0; // 0 without a stop
    double noStopTime = 0;
    double timeToSurface = 0;
    std::optional<bool> isOpenCircuit = std::nullopt; // only of a rebreather dive
    double setPoint = NAN;                            // only on the loop

    NN<BaseDictionary> toDictionary() const;
};
