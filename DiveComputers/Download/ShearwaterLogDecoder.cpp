/*
 * Turns the raw bytes of one dive into a DownloadedDive. The first two bytes choose between the
 * block layout and the record layout. Either reader gathers the header fields from their places,
 * lets readHeader copy them into the dive, and then passes the samples in log order to a
 * ShearwaterProfile, whose finish call settles mode, gases and tanks. Some header fields are spans
 * of the log, not copies. A reader answers null for success, and decodeDive drops the half-filled
 * dive otherwise.
 */
#include "DiveComputers/Download/ShearwaterLogDecoder.h"

#include "DiveComputers/Download/ShearwaterProfile.h"

namespace {
using Bytes = std::span<const uint8_t>;

constexpr size_t recordSize = ShearwaterProfile::recordSize;
constexpr size_t blockSize = 128; // bytes

// Takes the bits as two's complement, so that 0xFFFFFFC4 gives -60.
int32_t signedNumberAt(Bytes bytes, size_t offset) {
    return static_cast<int32_t>(numberAt(bytes, offset));
}

// An empty record, or a fix byte other than 2 or 3, gives a default position. Coordinates count
// 1/100000 degree: 4712345 becomes 47.12345.
DivePosition readPosition(Bytes record) {
    const bool hasFix = !record.empty() && (record[16] == 2 || record[16] == 3);
    if (!hasFix)
        return {};
    return {signedNumberAt(record, 21) / 100000.0, signedNumberAt(record, 25) / 100000.0};
}

void readHeader(const ShearwaterLogHeader& header, uint32_t modelNumber, DownloadedDive& dive) {
    constexpr DecoModel models[] = {DecoModel::GradientFactors, DecoModel::VPMB, DecoModel::VPMBGFS,
                                    DecoModel::DCIEM};
    dive.start = header.timestamp;
    // A code past the table leaves the dive's model untouched, and the branches below depend on
    // that model: DCIEM takes over neither gradient factors nor conservatism.
    if (header.decoModel < std::size(models))
        dive.decoModel = models[header.decoModel];
    if (dive.decoModel == DecoModel::GradientFactors) {
        dive.gfLow = header.gfLow / 100.0;
        dive.gfHigh = header.gfHigh / 100.0;
    } else if (dive.decoModel == DecoModel::VPMB || dive.decoModel == DecoModel::VPMBGFS) {
        dive.conservatism = header.conservatism;
    }
    dive.duration = header.duration;
    dive.maxDepth = header.maxDepth * header.depthUnit();
    if (header.waterDensity)
        dive.waterDensity = header.waterDensity;
    if (header.surfacePressure)
        dive.atmospheric = header.surfacePressure * 100.0;

    constexpr uint32_t modelWithUTCOffset = 8;
    // The model in the log outranks the one passed in, which counts when the log gives 0.
    const uint32_t model = header.modelCode() ? header.modelCode() : modelNumber;
    // The record with the offset is optional, hence the check for empty. Minutes are a signed
    // number and hours a signed byte: -60 min and 2 h make -3600 + 7200 = 3600 s.
    if (!header.utcOffset.empty() && header.version >= 9 && model == modelWithUTCOffset)
        dive.utcOffset =
            signedNumberAt(header.utcOffset, 26) * 60.0 + static_cast<int8_t>(header.utcOffset[30]) * 3600.0;
    if (header.version >= 17) {
        dive.entry = readPosition(header.entry);
        dive.exit = readPosition(header.exit);
    }
    // A log of records may stop without its final record; serial and firmware then stay as they
    // were.
    if (!header.final.empty()) {
        dive.serial = numberAt(header.final, 2, 4);
        dive.firmware = (header.final[10] >> 4) * 10u + (header.final[10] & 0xFu); // decimal digits
    }
}

PN<BaseString> tooManyGases() {
    return BaseString::stringWithFormat("More than %u gases", ShearwaterProfile::maxGases);
}
} // namespace

std::optional<DownloadedDive> ShearwaterLogDecoder::decodeDive() {
    DownloadedDive dive;
    if (log_.size() < recordSize)
        error_ = BaseString::stringWithFormat("Dive of %u bytes: too short", log_.size());
    else
        error_ = log_[0] == 0xFF && log_[1] == 0xFF ? decodeBlockLog(dive) : decodeRecordLog(dive);
    return error_ ? std::nullopt : std::optional(std::move(dive));
}

// Both answer null, or why the log can't be read.

PN<BaseString> ShearwaterLogDecoder::decodeBlockLog(DownloadedDive& dive) const {
    // Has to come before the blocks are cut out: they need 384 bytes, and first and last must not
    // ask a span for more than it holds.
    if (log_.size() < 3 * blockSize)
        return BaseString::stringWithFormat(
            "Dive of %u bytes: shorter than its opening, closing and final blocks", log_.size());
    if (log_.size() % recordSize)
        return BaseString::stringWithFormat("Dive of %u bytes: not a whole number of %u byte samples",
                                            log_.size(), recordSize);
    // The closing block is the last but one; the final block follows it.
    const Bytes opening = log_.first(blockSize), closing = log_.last(2 * blockSize).first(blockSize);
    ShearwaterLogHeader header;
    header.readOpening(opening);
    std::ranges::copy(opening.subspan(30, header.helium.size()), header.helium.begin());
    header.surfacePressure = wordAt(opening, 47);
    header.decoModel = opening[67];
    header.conservatism = opening[68];
    header.waterDensity = wordAt(opening, 83);
    header.calibration = opening.subspan(86, 7);
    header.modeCode = opening[112];
    header.version = opening[127];
    header.maxDepth = wordAt(closing, 4);
    // Minutes here, seconds in the other layout; readHeader expects seconds.
    header.duration = wordAt(closing, 6) * 60.0;
    header.final = log_.last(blockSize);
    readHeader(header, modelNumber_, dive);

    ShearwaterProfile profile(header, dive);
    const Bytes samples = log_.subspan(blockSize, log_.size() - 3 * blockSize);
    for (size_t offset = 0; offset < samples.size(); offset += recordSize) {
        const Bytes sample = samples.subspan(offset, recordSize);
        // A skipped sample adds no point. As the profile derives times from the number of points,
        // it takes up no time either.
        if (!ShearwaterProfile::isEmpty(sample) && !profile.addSample(sample, false))
            return tooManyGases();
    }
    return profile.finish() ? PN<BaseString>() : tooManyGases();
}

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
    constexpr size_t kinds = 10, needed = 5;
    std::array<Bytes, kinds> openings, closings;
    ShearwaterLogHeader header;
    size_t end = 0; // of the samples
    // Stops at the first final record, or where less than a whole record is left, so that an
    // incomplete tail is ignored.
    for (; end + recordSize <= log_.size() && log_[end] != Final; end += recordSize) {
        const uint8_t type = log_[end];
        const bool isOpening = type >= Opening && type < Opening + kinds;
        if (!isOpening && !(type >= Closing && type < Closing + kinds))
            continue;
        // The first record of a kind counts; later ones of the same type are ignored.
        Bytes& first = isOpening ? openings[type - Opening] : closings[type - Closing];
        if (first.empty())
            first = log_.subspan(end, recordSize);
    }
    if (end + recordSize <= log_.size())
        header.final = log_.subspan(end, recordSize);
    // Kinds 0 to 4 are read below without a check, so they must exist. Kinds 5 to 9 may stay
    // empty.
    for (unsigned i = 0; i < needed; ++i) {
        if (openings[i].empty())
            return BaseString::stringWithFormat("Opening record %u missing", i);
        if (closings[i].empty())
            return BaseString::stringWithFormat("Closing record %u missing", i);
    }

    header.readOpening(openings[0]);
    // The helium of the ten gases is split: slots 0 and 1 are here, slots 2 to 9 in the next
    // record, where byte 4 belongs to slot 5.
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
    // Milliseconds: 500 makes a sample every 0.5 s. Zero keeps the interval that the header
    // already has.
    if (const uint16_t interval = openings[5].empty() ? 0 : wordAt(openings[5], 23);
        interval && header.version >= 9)
        header.sampleInterval = interval / 1000.0;
    header.tankNames = {openings[6], openings[7]};
    header.entry = openings[9];
    header.exit = closings[9];
    header.maxDepth = wordAt(closings[0], 4) / 10.0;
    header.duration = numberAt(closings[0], 6, 3);
    readHeader(header, modelNumber_, dive);

    ShearwaterProfile profile(header, dive);
    // A second pass, because the samples need header fields that may stand behind them in the log.
    // Order matters: bookmarks and transmitter records add to the sample before them.
    for (size_t offset = 0; offset < end; offset += recordSize) {
        constexpr uint8_t bookmark = 0x26;
        const Bytes record = log_.subspan(offset, recordSize);
        const uint8_t type = record[0];
        if (type == Sample || type == OpenCircuitSample) {
            // Without the type byte, the fields have the same offsets as in a sample of the block
            // layout.
            if (!profile.addSample(record.subspan(1), type == OpenCircuitSample))
                return tooManyGases();
        } else if (type == FreediveSamples) {
            profile.addFreediveSamples(record);
        } else if (type == Event && record[1] == bookmark) {
            profile.addBookmark(record);
        } else if (type == Transmitters) {
            profile.addTransmitters(record);
        }
    }
    return profile.finish() ? PN<BaseString>() : tooManyGases();
}
