/*
 * Joins bytes into unsigned numbers; offset and size must lie within the span.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Numbers as dive computers write them: the highest byte first.

inline uint32_t bigEndian(std::span<const uint8_t> bytes) {
    uint32_t number = 0;
    // The bytes 1 and 2 give 1 << 8 | 2 = 258. Beyond four bytes the highest are lost.
    for (const uint8_t byte : bytes)
        number = number << 8 | byte;
    return number;
}
inline uint32_t numberAt(std::span<const uint8_t> bytes, size_t offset, size_t size = 4) {
    return bigEndian(bytes.subspan(offset, size));
}
inline uint16_t wordAt(std::span<const uint8_t> bytes, size_t offset) {
    return static_cast<uint16_t>(numberAt(bytes, offset, 2));
}
