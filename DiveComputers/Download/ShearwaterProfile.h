#pragma once

#include "DiveComputers/Download/BigEndian.h"
#include "DiveComputers/Download/DownloadedDive.h"

#include <algorithm>
#include <optional>
#include <span>

// What a log (ShearwaterLogDecoder.h) tells about the dive as a whole, in both layouts.
struct ShearwaterLogHeader {
    using Bytes = std::span<const uint8_t>;

    bool isImperial = false;
    uint32_t timestamp = 0;
    uint8_t gfLow = 0; // per cent, as the gases
    uint8_t gfHigh = 0;
    uint16_t surfacePressure = 0; // mbar
    uint8_t decoModel = 0;
    uint8_t conservatism = 0;
    uint16_t waterDensity = 0; // kg/m³
    Bytes calibration;         // of the oxygen sensors
    uint8_t version = 0;
    uint8_t modeCode = 0;
    double maxDepth = 0; // m or ft
    double duration = 0; // s
    double sampleInterval = 10;
    std::array<uint8_t, 10> oxygen{};
    std::array<uint8_t, 10> helium{};
    uint16_t gasMask = 0xFFFF; // a bit for each gas in use
    // Records that may be missing, and then are empty.
    Bytes utcOffset;
    Bytes entry;
    Bytes exit;
    Bytes final;
    std::array<Bytes, 2> tankNames;

    // The values that lie at the same place in both layouts.
    void readOpening(Bytes opening) {
        gfLow = opening[4];
        gfHigh = opening[5];
        isImperial = opening[8] == 1;
        timestamp = numberAt(opening, 12, 4);
        std::ranges::copy(opening.subspan(20, oxygen.size()), oxygen.begin());
    }

    // The code of the model that recorded the dive; 0 for unknown.
    uint8_t modelCode() const { return final.empty() ? 0 : final[13]; }
    double depthUnit() const { return isImperial ? 0.3048 : 1; }
};

// Turns the samples of a log into the profile, the gases and the tanks of a dive.
class ShearwaterProfile {
public:
    using Bytes = std::span<const uint8_t>;
    static constexpr size_t recordSize = 32; // bytes, as those of a sample in blocks
    static constexpr size_t maxGases = 20;
    // Nothing but zeros: the computer has not written there.
    static bool isEmpty(Bytes bytes) {
        return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
    }

    // The header and the dive have to outlive it.
    ShearwaterProfile(const ShearwaterLogHeader& header, DownloadedDive& dive)
        : header_(header), dive_(dive) {
        readCalibration();
        readMode();
    }

    // False when there are too many gases. The bytes of a record begin behind its type.
    bool addSample(Bytes sample, bool isOpenCircuit);
    void addFreediveSamples(Bytes record);
    void addBookmark(Bytes record);
    void addTransmitters(Bytes record);
    // Call it after the last sample. False when there are too many gases.
    bool finish();

private:
    struct Gas {
        uint8_t oxygen; // per cent
        uint8_t helium;
        bool isDiluent;
        bool operator==(const Gas&) const = default;
    };
    using TransmitterWords = std::array<uint16_t, 4>;

    void readCalibration();
    void readMode();
    bool addHeaderGases(size_t firstSlot, bool areDiluents);
    // Adds the gas unless it is there; its index, or none when there is no room.
    std::optional<uint8_t> indexOfGas(const Gas& gas);
    ProfilePoint& addPoint();
    void readClosedCircuit(Bytes sample, ProfilePoint& point);
    void addTank(size_t transmitter);
    PN<BaseString> tankName(size_t transmitter) const;

    const ShearwaterLogHeader& header_;
    DownloadedDive& dive_;
    std::array<double, 3> sensorFactors_{NAN, NAN, NAN}; // bar per mV
    bool areSensorsCalibrated_ = false;
    std::optional<ComputerDiveMode> modeInHeader_;
    std::vector<Gas> gases_;                     // in the order met
    uint8_t gas_ = 0;                            // breathed at the moment
    std::vector<TransmitterWords> transmitters_; // of each sample
    bool isLastRegular_ = false;                 // the last sample, and not one of a freedive
    bool hasFreediveSamples_ = false;
    bool hasClosedCircuit_ = false;
    bool isSemiClosed_ = false; // by the first sample on the loop
};
