#pragma once

#include "DiveComputers/Download/DownloadedDive.h"

#include <optional>
#include <span>

// Reads the log of one dive as a Shearwater computer keeps it in its memory.
//
// There are two layouts; numbers are big-endian in both. A log that begins with FF FF consists of blocks: an
// opening one of 128 bytes, a sample every 32 bytes, a closing and a final one of 128 bytes. Any other is a
// list of records of 32 bytes, whose first byte tells what they hold. Both may use feet and °F.
class ShearwaterLogDecoder {
public:
    // `modelNumber` is what the computer has identified itself with. The log has to outlive the decoder.
    ShearwaterLogDecoder(std::span<const uint8_t> log, uint32_t modelNumber)
        : log_(log), modelNumber_(modelNumber) {}

    // The dive without its fingerprint and its raw bytes; none when the log can't be read, and `error` then
    // tells why.
    std::optional<DownloadedDive> decodeDive();
    PN<BaseString> error() const { return error_; }

private:
    PN<BaseString> decodeBlockLog(DownloadedDive& dive) const;
    PN<BaseString> decodeRecordLog(DownloadedDive& dive) const;

    const std::span<const uint8_t> log_;
    const uint32_t modelNumber_;
    Owned<BaseString> error_;
};
