#pragma once

#include <cstdint>

// What a write did to a key of a container or of the configuration.
namespace KeyObserverFlags {
constexpr uint32_t Added = 1;
constexpr uint32_t Removed = 2;
constexpr uint32_t Replaced = 4;
constexpr uint32_t Unchanged = 8;
constexpr uint32_t Refused = 0xFFFFFFFF;
constexpr uint32_t UnreadableIndex = 0xFFFF; // the key of an array that is no decimal index
} // namespace KeyObserverFlags
