#pragma once

#include <cstdint>
#include <span>

// Whether the numbers in a TrueType file agree with each other and with its length. libharu believes them,
// and would divide by zero, or read and write outside of its memory.
bool isSoundTrueType(std::span<const uint8_t> file);
