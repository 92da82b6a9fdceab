/*
 * Decodes the raw log of one dive into a DownloadedDive. decodeDive tells two layouts apart by the
 * first two bytes; the decoder of each gathers its values in a LogHeader, whose spans point into
 * log_. readHeader turns these into the general values of the dive, then a ProfileReader takes the
 * samples in the order of the log, and finish() settles mode, gases and tanks. The header must be
 * filled before the ProfileReader is made, since its constructor already reads calibration, mode
 * and gases from it.
 */
#include "DiveComputers/ShearwaterLogDecoder.h"

#include "Core/Utility/PhysicalUnits.h"

#include <algorithm>

namespace {
using Bytes = std::span<const uint8_t>;

// A block is four records long, so the three blocks around the samples don't change the remainder
// when the length of a log is divided by recordSize.
constexpr size_t recordSize = 32, blockSize = 128; // bytes
constexpr size_t maxGases = 20;
constexpr double feet = 0.3048;                   // m
constexpr double twoPSI = 2 * 0.0689475729 * 1e5; // Pa, the unit of all cylinder pressures
constexpr uint16_t noTransmitter = 0xFFF0;        // this and above: codes in place of a pressure

// Reads big-endian numbers of up to four bytes: 0x01 0x2C gives 1 * 256 + 44 = 300. The span isn't
// checked here, so the caller must know that offset + size lies within it.
uint32_t numberAt(Bytes bytes, size_t offset, size_t size) {
    uint32_t number = 0;
    for (const uint8_t byte : bytes.subspan(offset, size))
        number = number << 8 | byte;
    return number;
}
uint16_t wordAt(Bytes bytes, size_t offset) {
    return static_cast<uint16_t>(numberAt(bytes, offset, 2));
}
// Two's complement, so four bytes of 0xFF give -1.
int32_t signedNumberAt(Bytes bytes, size_t offset) {
    return static_cast<int32_t>(numberAt(bytes, offset, 4));
}

// What both layouts tell about a dive, as they tell it.
struct LogHeader {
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
    // In seconds. This default holds for block logs, and for record logs that don't name an
    // interval.
    double sampleInterval = 10;
    std::array<uint8_t, 10> oxygen{};
    std::array<uint8_t, 10> helium{};
    // Block logs set no mask, so by default each slot counts as in use.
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
    double depthUnit() const { return isImperial ? feet : 1; }
};

DivePosition readPosition(Bytes record) {
    // The test for an empty record must come first, since byte 16 is read only behind it. A record
    // without a fix gives a default position.
    const bool hasFix = !record.empty() && (record[16] == 2 || record[16] == 3);
    if (!hasFix)
        return {};
    // Fixed-point numbers with five decimals: 4712345 becomes 47.12345.
    return {signedNumberAt(record, 21) / 100000.0, signedNumberAt(record, 25) / 100000.0};
}

// Fills in what doesn't depend on the samples. A zero density or surface pressure, a missing
// record and an unknown model code leave the dive's own defaults in place.
void readHeader(const LogHeader& header, uint32_t modelNumber, DownloadedDive& dive) {
    constexpr DecoModel models[] = {DecoModel::GradientFactors, DecoModel::VPMB, DecoModel::VPMBGFS,
                                    DecoModel::DCIEM};
    dive.start = header.timestamp;
    // The code is the index in the table above, so the order there must stay; codes from 4 on are
    // ignored.
    if (header.decoModel < std::size(models))
        dive.decoModel = models[header.decoModel];
    if (dive.decoModel == DecoModel::GradientFactors) {
        dive.gfLow = header.gfLow / 100.0;
        dive.gfHigh = header.gfHigh / 100.0;
    } else if (dive.decoModel == DecoModel::VPMB || dive.decoModel == DecoModel::VPMBGFS) {
        dive.conservatism = header.conservatism;
    }
    dive.duration = header.duration;
    // A log in feet is converted here: 100 ft become 30.48 m.
    dive.maxDepth = header.maxDepth * header.depthUnit();
    if (header.waterDensity)
        dive.waterDensity = header.waterDensity;
    if (header.surfacePressure)
        dive.atmospheric = header.surfacePressure * 100.0;

    constexpr uint32_t modelWithUTCOffset = 8;
    // The code in the final record takes precedence; the number handed to the decoder only stands
    // in when that is missing or 0.
    const uint32_t model = header.modelCode() ? header.modelCode() : modelNumber;
    // The offset is the sum of a count of minutes and a signed byte of hours: -300 minutes and 1
    // hour give -18000 + 3600 = -14400 s.
    if (!header.utcOffset.empty() && header.version >= 9 && model == modelWithUTCOffset)
        dive.utcOffset =
            signedNumberAt(header.utcOffset, 26) * 60.0 + static_cast<int8_t>(header.utcOffset[30]) * 3600.0;
    if (header.version >= 17) {
        dive.entry = readPosition(header.entry);
        dive.exit = readPosition(header.exit);
    }
    if (!header.final.empty()) {
        dive.serial = numberAt(header.final, 2, 4);
        // Each half of the byte is one decimal digit: 0x93 is version 93, not 147.
        dive.firmware = (header.final[10] >> 4) * 10u + (header.final[10] & 0xFu); // decimal digits
    }
}

// Turns the samples of a log into the profile, the gases and the tanks of a dive.
class ProfileReader {
public:
    // Both references must outlive the reader. The dive must come without samples, because times
    // and the entries of transmitters_ are counted along with dive_.samples.
    ProfileReader(const LogHeader& header, DownloadedDive& dive) : header_(header), dive_(dive) {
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
        // The flag takes part, so one mix used both as diluent and on open circuit gets two
        // entries.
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

    const LogHeader& header_;
    DownloadedDive& dive_;
    // NaN stays for a sensor without calibration, and so its computed PPO2 is NaN too.
    std::array<double, 3> sensorFactors_{NAN, NAN, NAN}; // bar per mV
    bool areSensorsCalibrated_ = false;
    // Empty for older logs and for codes without a known meaning; finish() then decides by the
    // samples.
    std::optional<ComputerDiveMode> modeInHeader_;
    // The points of the profile hold indices into this, so gases may be appended but not reordered
    // or removed.
    std::vector<Gas> gases_;                     // in the order met
    uint8_t gas_ = 0;                            // breathed at the moment
    // Runs parallel to dive_.samples; addPoint() extends both, and addTank() relies on equal
    // indices.
    std::vector<TransmitterWords> transmitters_; // of each sample
    bool isLastRegular_ = false;                 // the last sample, and not one of a freedive
    bool hasFreediveSamples_ = false;
    bool hasClosedCircuit_ = false;
    bool isSemiClosed_ = false; // by the first sample on the loop
};

// The first byte has a bit for each calibrated sensor, and three words with the factors follow at
// 1, 3 and 5. A factor of 2100 means 0.021 bar per mV.
void ProfileReader::readCalibration() {
    constexpr uint16_t uncalibrated = 2100;
    for (size_t i = 0; i < sensorFactors_.size(); ++i) {
        if (!(header_.calibration[0] & 1 << i))
            continue;
        const uint16_t factor = wordAt(header_.calibration, 1 + 2 * i);
        sensorFactors_[i] = factor / 100000.0;
        // One sensor with another factor is enough. If all those present have this one, the sensor
        // values are left out of the profile.
        areSensorsCalibrated_ |= factor != uncalibrated;
    }
}

// Newer logs name the mode of the dive, and so which of the ten gases it could use. For the others the
// samples decide at the end.
void ProfileReader::readMode() {
    using enum ComputerDiveMode;
    // The index is the mode code. Codes 8 to 11 are left open, so those dives are treated like
    // older logs.
    constexpr std::optional<ComputerDiveMode> modes[] = {
        Rebreather, OpenCircuit,  DepthGauge,   DepthGauge,   SemiClosedRebreather, Rebreather,  OpenCircuit,
        Apnea,      std::nullopt, std::nullopt, std::nullopt, std::nullopt,         OpenCircuit,
    };
    if (header_.version >= 8 && header_.modeCode < std::size(modes))
        modeInHeader_ = modes[header_.modeCode];
    // No gases are taken from the header for these modes; those named by samples are still added.
    if (modeInHeader_ == DepthGauge || modeInHeader_ == Apnea)
        return;
    // The table is empty here and the header has ten slots at most, fewer than maxGases, so the
    // result needs no check.
    addHeaderGases(0, false);
    if (modeInHeader_ == Rebreather || modeInHeader_ == SemiClosedRebreather)
        addHeaderGases(5, true);
}

bool ProfileReader::addHeaderGases(size_t firstSlot, bool areDiluents) {
    for (size_t slot = firstSlot; slot < firstSlot + 5; ++slot) {
        const Gas gas{header_.oxygen[slot], header_.helium[slot], areDiluents};
        // A slot counts when its bit is set and it isn't blank: the mask 0x0021 permits slots 0
        // and 5. Plain air has helium 0, so either share suffices.
        const bool isUsed = header_.gasMask & 1 << slot && (gas.oxygen || gas.helium);
        if (isUsed && !indexOfGas(gas))
            return false;
    }
    return true;
}

std::optional<uint8_t> ProfileReader::indexOfGas(const Gas& gas) {
    // When nothing is found this is the size of the table, which is just the index that the new
    // gas gets. maxGases keeps it within a byte.
    const auto index = static_cast<uint8_t>(std::ranges::find(gases_, gas) - gases_.begin());
    if (index == gases_.size()) {
        if (gases_.size() == maxGases)
            return std::nullopt;
        gases_.push_back(gas);
    }
    return index;
}

// The reference holds only until the next point is added, since the vector may move its elements.
ProfilePoint& ProfileReader::addPoint() {
    ProfilePoint& point = dive_.samples.emplace_back();
    // The new point is already counted, so the first one lies one interval after the start: with
    // 10 s the times are 10, 20, 30.
    point.time = static_cast<double>(dive_.samples.size()) * header_.sampleInterval;
    point.gas = gas_;
    transmitters_.push_back({noTransmitter, noTransmitter, noTransmitter, noTransmitter});
    return point;
}

// The offsets count from behind the type byte, or from the start of the sample in a block log,
// which has no types. The gas is settled before addPoint(), because that copies gas_ into the
// point.
bool ProfileReader::addSample(Bytes sample, bool isOpenCircuit) {
    constexpr uint8_t openCircuitBit = 1 << 4, semiClosedBit = 1 << 3;
    const uint8_t status = sample[11];
    const bool isClosed = !isOpenCircuit && !(status & openCircuitBit);
    // Only the first sample on the loop tells semi-closed from closed; later ones don't change it.
    if (isClosed && !hasClosedCircuit_) {
        hasClosedCircuit_ = true;
        isSemiClosed_ = status & semiClosedBit;
    }
    // Where both shares are 0, the gas of the sample before stays in use.
    if (sample[7] || sample[8]) {
        // A mode in the header that has no loop rules out diluents, even if the status bits of a
        // sample say closed.
        const bool canHaveDiluent = !modeInHeader_ || modeInHeader_ == ComputerDiveMode::Rebreather ||
                                    modeInHeader_ == ComputerDiveMode::SemiClosedRebreather;
        const auto index = indexOfGas({sample[7], sample[8], isClosed && canHaveDiluent});
        if (!index)
            return false;
        gas_ = *index;
    }

    ProfilePoint& point = addPoint();
    const double depthUnit = header_.depthUnit();
    // Depths come in tenths but stops in whole units, both in the unit of the log: 305 is 30.5 m,
    // or about 9.3 m when it means feet.
    point.depth = wordAt(sample, 0) / 10.0 * depthUnit;
    const uint16_t stopDepth = wordAt(sample, 2);
    point.decoType = stopDepth ? DecoType::Stop : DecoType::NoStop;
    point.decoDepth = stopDepth * depthUnit;
    point.decoTime = sample[9] * 60.0;
    point.timeToSurface = wordAt(sample, 4) * 60.0;
    point.cns = sample[22] / 100.0;
    // The computer writes a temperature below zero less 102; what lies between means 0.
    int temperature = static_cast<int8_t>(sample[13]);
    // Thus -104 is read as -2, while -50 would give 52 and is cut to 0.
    if (temperature < 0)
        temperature = std::min(temperature + 102, 0);
    point.temperature = temperatureToKelvin(temperature, header_.isImperial ? TemperatureUnit::Fahrenheit
                                                                            : TemperatureUnit::Celsius);
    point.circuit = isClosed ? BreathingCircuit::Closed : BreathingCircuit::Open;
    if (isClosed)
        readClosedCircuit(sample, point);

    if (header_.version >= 7) {
        constexpr uint8_t gasTimeEnd = 240; // this and above: codes in place of a time
        TransmitterWords& words = transmitters_.back();
        // The index in words stands for the same transmitter in addTransmitters(), addTank() and
        // tankName().
        words[0] = wordAt(sample, 27);
        // In a record of the open circuit type these bytes aren't taken for a pressure, and the
        // entry keeps the code set by addPoint().
        if (!isOpenCircuit)
            words[1] = wordAt(sample, 19);
        if (sample[21] < gasTimeEnd)
            point.gasTime = sample[21] * 60.0;
    }
    // Allows a transmitter record that follows to add its pressures to this sample.
    isLastRegular_ = true;
    return true;
}

void ProfileReader::readClosedCircuit(Bytes sample, ProfilePoint& point) {
    point.setPoint = sample[18] / 100.0;
    constexpr uint8_t withoutSensorsBit = 1 << 1;
    // Without sensors only the set point is known; the PPO2 values keep their defaults.
    if (sample[11] & withoutSensorsBit)
        return;
    point.usedPPO2 = sample[6] / 100.0;
    // Byte 13 is left out since it holds the temperature. With a factor of 0.021, a reading of 50
    // mV gives 1.05 bar.
    constexpr std::array<size_t, 3> offsets{12, 14, 15}; // of the sensors' mV
    if (areSensorsCalibrated_)
        for (size_t i = 0; i < offsets.size(); ++i)
            point.sensorPPO2[i] = sensorFactors_[i] * sample[offsets[i]];
}

// Up to four samples; the first one begins with the type of the record.
void ProfileReader::addFreediveSamples(Bytes record) {
    constexpr size_t groupSize = 8;
    constexpr double gravity = 9.80665, usualDensity = 1025; // m/s², kg/m³
    hasFreediveSamples_ = true;
    // In the first group byte 0 is the record type, and in the others it isn't read, so the
    // offsets within a group are the same for all four.
    for (size_t offset = 0; offset < recordSize; offset += groupSize) {
        const Bytes group = record.subspan(offset, groupSize);
        // A blank group ends the record. The first can't be blank, as its type isn't 0.
        if (std::ranges::all_of(group, [](uint8_t byte) { return byte == 0; }))
            return;
        ProfilePoint& point = addPoint();
        // Absolute pressure less that at the surface, from mbar to Pa: 2019 - 1013 = 1006 mbar are
        // 100600 Pa, about 10 m at the usual density. The difference is a signed int, so it may
        // fall below zero.
        const double pressure = (wordAt(group, 1) - header_.surfacePressure) * 100.0;
        const double density = header_.waterDensity ? header_.waterDensity : usualDensity;
        // At the surface the pressure may read a little too low, and the log refuses a dive above water.
        point.depth = std::max(pressure / (density * gravity), 0.0);
        point.temperature =
            temperatureToKelvin(static_cast<int16_t>(wordAt(group, 3)) / 10.0, TemperatureUnit::Celsius);
        // Keeps addTransmitters() from writing into a point of a freedive.
        isLastRegular_ = false;
    }
}

// Marks the latest sample, so a bookmark before the first one is dropped. The bearing is set only
// when the record has one.
void ProfileReader::addBookmark(Bytes record) {
    if (dive_.samples.empty())
        return;
    constexpr uint32_t noBearing = 0xFFFFFFFF;
    dive_.samples.back().hasBookmark = true;
    if (const uint32_t bearing = numberAt(record, 8, 4); bearing != noBearing)
        dive_.samples.back().bearing = bearing;
}

// More pressures of the sample before.
void ProfileReader::addTransmitters(Bytes record) {
    // The flag is also false before the first sample, so back() is valid behind this check.
    if (header_.version < 13 || !isLastRegular_)
        return;
    transmitters_.back()[2] = wordAt(record, 1);
    transmitters_.back()[3] = wordAt(record, 3);
    if (header_.version < 14)
        return;
    ProfilePoint& point = dive_.samples.back();
    // Here 0 means no pressure, and the field stays unset; 1000 would be 2000 PSI, about 138 bar.
    if (const uint16_t diluent = wordAt(record, 5))
        point.diluentPressure = diluent * twoPSI;
    if (const uint16_t oxygen = wordAt(record, 7))
        point.oxygenPressure = oxygen * twoPSI;
}

bool ProfileReader::finish() {
    using enum ComputerDiveMode;
    // The header has the first say, then freedive samples, then whether a sample was on the loop
    // and of which kind.
    dive_.mode = modeInHeader_         ? *modeInHeader_
                 : hasFreediveSamples_ ? Apnea
                 : !hasClosedCircuit_  ? OpenCircuit
                 : isSemiClosed_       ? SemiClosedRebreather
                                       : Rebreather;
    const bool isRebreather = dive_.mode == Rebreather || dive_.mode == SemiClosedRebreather;
    // Without a mode in the header the diluents could not be added earlier. They go to the end, so
    // the indices in the samples hold. The samples may have filled the table by now, so this can
    // fail.
    if (!modeInHeader_ && isRebreather && !addHeaderGases(5, true))
        return false;
    // The order is kept, because the gas of each point is an index into gasMixes.
    for (const Gas& gas : gases_)
        dive_.gasMixes.push_back({gas.oxygen / 100.0, gas.helium / 100.0, gas.isDiluent});
    for (size_t transmitter = 0; transmitter < TransmitterWords().size(); ++transmitter)
        addTank(transmitter);
    return true;
}

// A tank for a transmitter that was heard at least once.
void ProfileReader::addTank(size_t transmitter) {
    // The place that the tank will get if there is one. A transmitter that was silent throughout
    // takes no place, so the tanks have no gaps.
    const size_t index = dive_.tanks.size();
    for (size_t i = 0; i < transmitters_.size(); ++i) {
        const uint16_t word = transmitters_[i][transmitter];
        if (word >= noTransmitter)
            continue;
        // The upper four bits aren't part of the pressure: 0x15DC gives 0x5DC = 1500, thus 3000
        // PSI or about 207 bar.
        const double pressure = (word & 0xFFF) * twoPSI;
        // The first pressure heard creates the tank and stays its start pressure; each later one
        // replaces the end pressure, so the last one remains.
        if (dive_.tanks.size() == index)
            dive_.tanks.push_back({pressure, pressure, Owned<BaseString>(tankName(transmitter))});
        dive_.tanks[index].endPressure = pressure;
        dive_.samples[i].tankPressures[index] = pressure;
    }
}

PN<BaseString> ProfileReader::tankName(size_t transmitter) const {
    // For each transmitter the record of names and the offset of its two characters: the third has
    // bytes 2 and 3 of the second record.
    constexpr struct { size_t record, offset; } places[] = {{0, 20}, {0, 23}, {1, 2}, {1, 12}};
    const auto [record, offset] = places[transmitter];
    if (header_.version < 13 || header_.tankNames[record].empty())
        return nullptr;
    std::string name;
    // Bytes that aren't printable ASCII are dropped. If none remains, the tank has no name rather
    // than an empty one.
    for (const uint8_t byte : header_.tankNames[record].subspan(offset, 2))
        if (byte >= 0x20 && byte <= 0x7E)
            name += static_cast<char>(byte);
    return name.empty() ? PN<BaseString>() : BaseString::stringWithText(name);
}

PN<BaseString> tooManyGases() {
    return BaseString::stringWithFormat("More than %u gases", static_cast<unsigned>(maxGases));
}
} // namespace

std::optional<DownloadedDive> ShearwaterLogDecoder::decodeDive() {
    DownloadedDive dive;
    // Both layouts need at least one record, and the test of the first two bytes relies on this
    // check.
    if (log_.size() < recordSize)
        error_ = BaseString::stringWithFormat("Dive of %u bytes: too short", log_.size());
    else
        error_ = log_[0] == 0xFF && log_[1] == 0xFF ? decodeBlockLog(dive) : decodeRecordLog(dive);
    // A null error_ means success. On failure the partly filled dive is dropped.
    return error_ ? std::nullopt : std::optional(std::move(dive));
}

// Both answer null, or why the log can't be read.

PN<BaseString> ShearwaterLogDecoder::decodeBlockLog(DownloadedDive& dive) const {
    if (log_.size() < 3 * blockSize)
        return BaseString::stringWithFormat(
            "Dive of %u bytes: shorter than its opening, closing and final blocks", log_.size());
    if (log_.size() % recordSize)
        return BaseString::stringWithFormat("Dive of %u bytes: not a whole number of %u byte samples",
                                            log_.size(), recordSize);
    // The closing block is the last but one. In a log of 512 bytes it begins at 256 and the final
    // block at 384, which leaves bytes 128 to 255 for four samples.
    const Bytes opening = log_.first(blockSize), closing = log_.last(2 * blockSize).first(blockSize);
    LogHeader header;
    header.readOpening(opening);
    std::ranges::copy(opening.subspan(30, header.helium.size()), header.helium.begin());
    header.surfacePressure = wordAt(opening, 47);
    header.decoModel = opening[67];
    header.conservatism = opening[68];
    header.waterDensity = wordAt(opening, 83);
    header.calibration = opening.subspan(86, 7);
    header.modeCode = opening[112];
    header.version = opening[127];
    // Unlike in the record layout, the depth is in whole units and the duration in minutes.
    header.maxDepth = wordAt(closing, 4);
    header.duration = wordAt(closing, 6) * 60.0;
    header.final = log_.last(blockSize);
    readHeader(header, modelNumber_, dive);

    ProfileReader profile(header, dive);
    // Empty when the log consists of just the three blocks; the dive then has no profile.
    const Bytes samples = log_.subspan(blockSize, log_.size() - 3 * blockSize);
    // There are no record types here, so the status bit alone tells open circuit from the loop.
    for (size_t offset = 0; offset < samples.size(); offset += recordSize)
        if (!profile.addSample(samples.subspan(offset, recordSize), false))
            return tooManyGases();
    return profile.finish() ? PN<BaseString>() : tooManyGases();
}

// Goes through the log twice: first for the opening, closing and final records, then for the
// samples. The closing records may lie behind the samples, but the ProfileReader needs a complete
// header.
PN<BaseString> ShearwaterLogDecoder::decodeRecordLog(DownloadedDive& dive) const {
    enum RecordType : uint8_t {
        Sample = 0x01,
        FreediveSamples = 0x02,
        OpenCircuitSample = 0x03,
        Opening = 0x10, // and the nine above, as for the closing records
        Closing = 0x20,
        Event = 0x30,
        Transmitters = 0xE1,
        Final = 0xFF,
    };
    // Ten types of each kind, 0x10 to 0x19 and 0x20 to 0x29. The first five of both must be there;
    // the others may be empty, and their readers check for that.
    constexpr size_t kinds = 10, needed = 5;
    std::array<Bytes, kinds> openings, closings;
    LogHeader header;
    size_t end = 0; // of the samples
    // Stops at the final record, or where less than a whole record is left, so a cut-off rest is
    // ignored.
    for (; end + recordSize <= log_.size() && log_[end] != Final; end += recordSize) {
        const uint8_t type = log_[end];
        const bool isOpening = type >= Opening && type < Opening + kinds;
        if (!isOpening && !(type >= Closing && type < Closing + kinds))
            continue;
        // The type gives the index: 0x14 goes to openings[4]. If a type comes twice, the first
        // record counts.
        Bytes& first = isOpening ? openings[type - Opening] : closings[type - Closing];
        if (first.empty())
            first = log_.subspan(end, recordSize);
    }
    // True only if the loop stopped at a final record. Without one the model code is unknown, and
    // serial and firmware stay unset.
    if (end + recordSize <= log_.size())
        header.final = log_.subspan(end, recordSize);
    for (unsigned i = 0; i < needed; ++i) {
        if (openings[i].empty())
            return BaseString::stringWithFormat("Opening record %u missing", i);
        if (closings[i].empty())
            return BaseString::stringWithFormat("Closing record %u missing", i);
    }

    header.readOpening(openings[0]);
    // Only two helium shares fit behind the oxygen in a record of 32 bytes; the other eight follow
    // the type byte of the next opening record.
    std::ranges::copy(openings[0].subspan(30, 2), header.helium.begin());
    std::ranges::copy(openings[1].subspan(1, 8), header.helium.begin() + 2);
    header.surfacePressure = wordAt(openings[1], 16);
    header.decoModel = openings[2][18];
    header.conservatism = openings[2][19];
    header.waterDensity = wordAt(openings[3], 3);
    header.calibration = openings[3].subspan(6, 7);
    header.modeCode = openings[4][1];
    header.version = openings[4][16];
    header.gasMask = wordAt(openings[4], 17);
    header.utcOffset = openings[5];
    // In milliseconds: 2000 means a sample every 2 s. A missing record, a 0 or an older version
    // keeps the default.
    if (const uint16_t interval = openings[5].empty() ? 0 : wordAt(openings[5], 23);
        interval && header.version >= 9)
        header.sampleInterval = interval / 1000.0;
    header.tankNames = {openings[6], openings[7]};
    header.entry = openings[9];
    header.exit = closings[9];
    header.maxDepth = wordAt(closings[0], 4) / 10.0;
    // Seconds in three bytes, while block logs count minutes.
    header.duration = numberAt(closings[0], 6, 3);
    readHeader(header, modelNumber_, dive);

    ProfileReader profile(header, dive);
    // The order of the log matters: bookmarks and transmitter records belong to the sample before
    // them. Other types, such as the opening records, are passed over.
    for (size_t offset = 0; offset < end; offset += recordSize) {
        constexpr uint8_t bookmark = 0x26;
        const Bytes record = log_.subspan(offset, recordSize);
        const uint8_t type = record[0];
        if (type == Sample || type == OpenCircuitSample) {
            // Without the type byte the values lie at the same offsets as in a block log.
            if (!profile.addSample(record.subspan(1), type == OpenCircuitSample))
                return tooManyGases();
        } else if (type == FreediveSamples) {
            // Handed over whole, as the type byte is part of the first group of eight.
            profile.addFreediveSamples(record);
        } else if (type == Event && record[1] == bookmark) {
            profile.addBookmark(record);
        } else if (type == Transmitters) {
            profile.addTransmitters(record);
        }
    }
    return profile.finish() ? PN<BaseString>() : tooManyGases();
}
