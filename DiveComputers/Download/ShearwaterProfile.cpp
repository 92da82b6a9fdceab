/*
 * Builds the profile of a dive from samples handed over in log order, and settles what depends on
 * all of them at the end. Each point gets the current gas and a row of raw transmitter words at
 * the same index, so dive_.samples and transmitters_ must grow together. Bookmarks and further
 * pressures go to the latest point. Gases are numbered in the order they turn up, and points store
 * that number; finish then picks the mode, writes the gas list in the same order and turns the
 * transmitter words into tanks.
 */
#include "DiveComputers/Download/ShearwaterProfile.h"

#include "Core/Utility/PhysicalUnits.h"

namespace {
constexpr double twoPSI = 2 * 0.0689475729 * 1e5; // Pa, the unit of all cylinder pressures
constexpr uint16_t noTransmitter = 0xFFF0;        // this and above: codes in place of a pressure
constexpr uint16_t pressureBits = 0xFFF;          // all 0 while the transmitter wasn't heard
} // namespace

// Byte 0 is a mask of the sensors, followed by a factor of two bytes for each. One selected factor
// other than 2100 turns the sensors on as a whole; if all are 2100, no reading is stored.
void ShearwaterProfile::readCalibration() {
    constexpr uint16_t uncalibrated = 2100;
    for (size_t i = 0; i < sensorFactors_.size(); ++i) {
        if (!(header_.calibration[0] & 1 << i))
            continue;
        const uint16_t factor = wordAt(header_.calibration, 1 + 2 * i);
        sensorFactors_[i] = factor / 100000.0;
        areSensorsCalibrated_ |= factor != uncalibrated;
    }
}

// Newer logs name the mode of the dive, and so which of the ten gases it could use. For the others the
// samples decide at the end.
void ShearwaterProfile::readMode() {
    using enum ComputerDiveMode;
    constexpr std::optional<ComputerDiveMode> modes[] = {
        Rebreather, OpenCircuit,  DepthGauge,   DepthGauge,   SemiClosedRebreather, Rebreather,  OpenCircuit,
        Apnea,      std::nullopt, std::nullopt, std::nullopt, std::nullopt,         OpenCircuit,
    };
    // Codes outside the table and those without a mode leave modeInHeader_ unset, and finish then
    // judges by the samples.
    if (header_.version >= 8 && header_.modeCode < std::size(modes))
        modeInHeader_ = modes[header_.modeCode];
    if (modeInHeader_ == DepthGauge || modeInHeader_ == Apnea)
        return;
    // The results can be ignored: with an empty gas list, ten slots at most can't exceed the limit
    // of 20.
    addHeaderGases(0, false);
    if (modeInHeader_ == Rebreather || modeInHeader_ == SemiClosedRebreather)
        addHeaderGases(5, true);
}

bool ShearwaterProfile::addHeaderGases(size_t firstSlot, bool areDiluents) {
    for (size_t slot = firstSlot; slot < firstSlot + 5; ++slot) {
        const Gas gas{header_.oxygen[slot], header_.helium[slot], areDiluents};
        // The shift binds tighter than the mask, and the mask tighter than the logical and. A slot
        // with 0% of both gases is unused even if its bit is set.
        const bool isUsed = header_.gasMask & 1 << slot && (gas.oxygen || gas.helium);
        if (isUsed && !indexOfGas(gas))
            return false;
    }
    return true;
}

// Finds the gas or appends it, and answers nothing when the list is full. The diluent flag is part
// of the gas, so 21% as diluent and 21% for open circuit are two entries.
std::optional<uint8_t> ShearwaterProfile::indexOfGas(const Gas& gas) {
    const auto index = static_cast<uint8_t>(std::ranges::find(gases_, gas) - gases_.begin());
    if (index == gases_.size()) {
        if (gases_.size() == maxGases)
            return std::nullopt;
        gases_.push_back(gas);
    }
    return index;
}

// The time comes from the number of points including the new one, so that the first lies one
// interval into the dive, not at 0. The codes put into transmitters_ mean "no pressure" to addTank
// until real words replace them.
ProfilePoint& ShearwaterProfile::addPoint() {
    ProfilePoint& point = dive_.samples.emplace_back();
    point.time = static_cast<double>(dive_.samples.size()) * header_.sampleInterval;
    point.gas = gas_;
    transmitters_.push_back({noTransmitter, noTransmitter, noTransmitter, noTransmitter});
    return point;
}

// False means that the gas list is full; no point has been added then. Offsets count from behind
// the type byte of a record.
bool ShearwaterProfile::addSample(Bytes sample, bool isOpenCircuit) {
    constexpr uint8_t openCircuitBit = 1 << 4, semiClosedBit = 1 << 3;
    const uint8_t status = sample[11];
    const bool isClosed = !isOpenCircuit && !(status & openCircuitBit);
    // The first closed sample decides between closed and semi-closed for the whole dive.
    if (isClosed && !hasClosedCircuit_) {
        hasClosedCircuit_ = true;
        isSemiClosed_ = status & semiClosedBit;
    }
    // 0/0 keeps the gas of the sample before. This has to precede addPoint, which copies gas_ into
    // the point.
    if (sample[7] || sample[8]) {
        // If the header names a mode without a loop, a closed sample's gas isn't listed as
        // diluent.
        const bool canHaveDiluent = !modeInHeader_ || modeInHeader_ == ComputerDiveMode::Rebreather ||
                                    modeInHeader_ == ComputerDiveMode::SemiClosedRebreather;
        const auto index = indexOfGas({sample[7], sample[8], isClosed && canHaveDiluent});
        if (!index)
            return false;
        gas_ = *index;
    }

    ProfilePoint& point = addPoint();
    const double depthUnit = header_.depthUnit();
    // Depth comes in tenths but the stop depth in whole units: 1000 and 10 are 100 ft and 10 ft,
    // or 30.48 m and 3.048 m.
    point.depth = wordAt(sample, 0) / 10.0 * depthUnit;
    const uint16_t stopDepth = wordAt(sample, 2);
    point.decoType = stopDepth ? DecoType::Stop : DecoType::NoStop;
    point.decoDepth = stopDepth * depthUnit;
    point.decoTime = sample[9] * 60.0;
    point.timeToSurface = wordAt(sample, 4) * 60.0;
    point.cns = sample[22] / 100.0;
    // The computer writes a temperature below zero less 102; what lies between means 0.
    int temperature = static_cast<int8_t>(sample[13]);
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
        words[0] = wordAt(sample, 27);
        // Samples of the open circuit type leave the second transmitter at its "no pressure" code.
        if (!isOpenCircuit)
            words[1] = wordAt(sample, 19);
        if (sample[21] < gasTimeEnd)
            point.gasTime = sample[21] * 60.0;
    }
    // Lets a transmitter record that follows add to this point.
    isLastRegular_ = true;
    return true;
}

void ShearwaterProfile::readClosedCircuit(Bytes sample, ProfilePoint& point) {
    point.setPoint = sample[18] / 100.0;
    constexpr uint8_t withoutSensorsBit = 1 << 1;
    // Without sensors the setpoint is all there is to tell; the measured values stay unset.
    if (sample[11] & withoutSensorsBit)
        return;
    point.usedPPO2 = sample[6] / 100.0;
    constexpr std::array<size_t, 3> offsets{12, 14, 15}; // of the sensors' mV
    if (areSensorsCalibrated_)
        for (size_t i = 0; i < offsets.size(); ++i)
            point.sensorPPO2[i] = sensorFactors_[i] * sample[offsets[i]];
}

// Up to four samples; the first one begins with the type of the record.
void ShearwaterProfile::addFreediveSamples(Bytes record) {
    constexpr size_t groupSize = 8;
    constexpr double gravity = 9.80665, usualDensity = 1025; // m/s², kg/m³
    hasFreediveSamples_ = true;
    // Four groups of 8 bytes. The fields start at byte 1 of a group, as the type of the record
    // takes byte 0 of the first. An empty group ends the record.
    for (size_t offset = 0; offset < recordSize; offset += groupSize) {
        const Bytes group = record.subspan(offset, groupSize);
        if (isEmpty(group))
            return;
        ProfilePoint& point = addPoint();
        // Pressures are absolute and in mbar; taking off the surface pressure leaves that of the
        // water, here in Pa.
        const double pressure = (wordAt(group, 1) - header_.surfacePressure) * 100.0;
        const double density = header_.waterDensity ? header_.waterDensity : usualDensity;
        // At the surface the pressure may read a little too low, and the log refuses a dive above water.
        point.depth = std::max(pressure / (density * gravity), 0.0);
        point.temperature =
            temperatureToKelvin(static_cast<int16_t>(wordAt(group, 3)) / 10.0, TemperatureUnit::Celsius);
        // A transmitter record behind a freedive sample is thereby ignored.
        isLastRegular_ = false;
    }
}

void ShearwaterProfile::addBookmark(Bytes record) {
    // A bookmark marks the sample before it, and here there is none.
    if (dive_.samples.empty())
        return;
    constexpr uint32_t noBearing = 0xFFFFFFFF;
    dive_.samples.back().hasBookmark = true;
    if (const uint32_t bearing = numberAt(record, 8, 4); bearing != noBearing)
        dive_.samples.back().bearing = bearing;
}

// More pressures of the sample before.
void ShearwaterProfile::addTransmitters(Bytes record) {
    // The flag also ensures that there is a point to add to, as addSample sets it after adding
    // one.
    if (header_.version < 13 || !isLastRegular_)
        return;
    transmitters_.back()[2] = wordAt(record, 1);
    transmitters_.back()[3] = wordAt(record, 3);
    if (header_.version < 14)
        return;
    ProfilePoint& point = dive_.samples.back();
    if (const uint16_t diluent = wordAt(record, 5))
        point.diluentPressure = diluent * twoPSI;
    if (const uint16_t oxygen = wordAt(record, 7))
        point.oxygenPressure = oxygen * twoPSI;
}

// To be called once, after the last sample. The mode in the header comes first, then freedive
// samples, then what the closed samples said.
bool ShearwaterProfile::finish() {
    using enum ComputerDiveMode;
    dive_.mode = modeInHeader_         ? *modeInHeader_
                 : hasFreediveSamples_ ? Apnea
                 : !hasClosedCircuit_  ? OpenCircuit
                 : isSemiClosed_       ? SemiClosedRebreather
                                       : Rebreather;
    const bool isRebreather = dive_.mode == Rebreather || dive_.mode == SemiClosedRebreather;
    // With a mode from the header, readMode has already added the diluents. Appending them now
    // keeps the indices that the points hold, but may exceed the limit.
    if (!modeInHeader_ && isRebreather && !addHeaderGases(5, true))
        return false;
    for (const Gas& gas : gases_)
        dive_.gasMixes.push_back({gas.oxygen / 100.0, gas.helium / 100.0, gas.isDiluent});
    for (size_t transmitter = 0; transmitter < TransmitterWords().size(); ++transmitter)
        addTank(transmitter);
    return true;
}

// A tank for a transmitter that was heard at least once.
void ShearwaterProfile::addTank(size_t transmitter) {
    // Tanks are numbered without gaps: if the first transmitter was never heard, the second one's
    // tank gets index 0. Pressures are filed under this index, not under the transmitter's number.
    const size_t index = dive_.tanks.size();
    for (size_t i = 0; i < transmitters_.size(); ++i) {
        const uint16_t word = transmitters_[i][transmitter];
        if (word >= noTransmitter || !(word & pressureBits))
            continue;
        const double pressure = (word & pressureBits) * twoPSI;
        // The first pressure heard creates the tank and stays its begin pressure; each later one
        // moves the end pressure.
        if (dive_.tanks.size() == index)
            dive_.tanks.push_back({pressure, pressure, Owned<BaseString>(tankName(transmitter))});
        dive_.tanks[index].endPressure = pressure;
        dive_.samples[i].tankPressures[index] = pressure;
    }
}

PN<BaseString> ShearwaterProfile::tankName(size_t transmitter) const {
    constexpr struct { size_t record, offset; } places[] = {{0, 20}, {0, 23}, {1, 2}, {1, 12}};
    const auto [record, offset] = places[transmitter];
    // Block logs have no name records, and in a log of records they are optional.
    if (header_.version < 13 || header_.tankNames[record].empty())
        return nullptr;
    std::string name;
    // Drops bytes that aren't printable ASCII: 0x54 0x31 gives "T1", while 0x00 0x01 leaves
    // nothing and so no name.
    for (const uint8_t byte : header_.tankNames[record].subspan(offset, 2))
        if (byte >= 0x20 && byte <= 0x7E)
            name += static_cast<char>(byte);
    return name.empty() ? PN<BaseString>() : BaseString::stringWithText(name);
}
