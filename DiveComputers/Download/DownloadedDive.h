#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/SmartEnumBase.h"

#include <array>
#include <vector>

enum class ComputerDiveMode : uint8_t { OpenCircuit, Rebreather, SemiClosedRebreather, Apnea, DepthGauge };
constexpr SmartEnumBase namesOf(ComputerDiveMode) {
    return "OpenCircuit, Rebreather, SemiClosedRebreather, Apnea, DepthGauge,U8";
}

enum class DecoModel : uint8_t { Unknown, GradientFactors, VPMB, VPMBGFS, DCIEM };
constexpr SmartEnumBase namesOf(DecoModel) {
    return "Unknown, GradientFactors, VPMB, VPMBGFS, DCIEM,U8";
}

enum class DecoType : uint8_t { NoStop, Stop };
constexpr SmartEnumBase namesOf(DecoType) {
    return "NoStop, Stop,U8";
}

enum class BreathingCircuit : uint8_t { Unknown, Open, Closed };

// A dive as a dive computer recorded it, in SI units; NaN stands for what it didn't tell. `toDictionary`
// gives the record that hosts pass on to the dive log, in bar and °C; what isn't known is left out there.

struct BreathingGas {
    double oxygen = 0; // fractions
    double helium = 0;
    bool isDiluent = false; // of a rebreather

    NN<BaseDictionary> toDictionary() const;
};

// What a transmitter on a cylinder has sent.
struct TransmitterTank {
    double beginPressure = 0;
    double endPressure = 0;
    Owned<BaseString> name; // null for none

    NN<BaseDictionary> toDictionary() const;
};

struct ProfilePoint {
    double time = 0; // since the start of the dive
    double depth = 0;
    double temperature = NAN;
    std::array<double, 3> sensorPPO2{NAN, NAN, NAN}; // bar, as all that is named ppO2 or set point
    double setPoint = NAN;
    double usedPPO2 = NAN; // the one that the computer reckoned with
    BreathingCircuit circuit = BreathingCircuit::Unknown;
    double cns = NAN; // fraction
    uint8_t gas = 0;  // index into the dive's gases
    DecoType decoType = DecoType::NoStop;
    double decoDepth = 0; // of the stop; 0 for none
    double decoTime = 0;  // without a stop: how long none is needed
    double timeToSurface = NAN;
    std::array<double, 4> tankPressures{NAN, NAN, NAN, NAN}; // by the dive's tanks
    double diluentPressure = NAN;
    double oxygenPressure = NAN;
    double gasTime = NAN; // how long the gas lasts
    double bearing = NAN; // degrees
    bool hasBookmark = false;

    NN<BaseDictionary> toDictionary() const;
};

struct DivePosition {
    double latitude = NAN; // degrees
    double longitude = NAN;

    PN<BaseDictionary> toDictionary() const; // null unless both are known
};

struct DownloadedDive {
    double start = 0;       // s since 1970 by the computer's own clock, which shows local time
    double utcOffset = NAN; // to subtract from it
    double duration = 0;
    double maxDepth = 0;
    ComputerDiveMode mode = ComputerDiveMode::OpenCircuit;
    double waterDensity = NAN;
    double atmospheric = NAN;
    DecoModel decoModel = DecoModel::Unknown;
    double gfLow = NAN; // fractions
    double gfHigh = NAN;
    int32_t conservatism = -1; // of the VPM models; -1 for unknown
    DivePosition entry;
    DivePosition exit;
    uint32_t serial = 0; // 0 for unknown, as for the firmware
    uint32_t firmware = 0;
    std::vector<BreathingGas> gasMixes; // in the computer's order
    std::vector<TransmitterTank> tanks;
    std::vector<ProfilePoint> samples;
    Owned<BaseBuffer> fingerprint; // identifies the dive on the computer; null for none
    Owned<BaseBuffer> raw;         // the log as the computer keeps it; null for none

    NN<BaseDictionary> toDictionary() const;
};
