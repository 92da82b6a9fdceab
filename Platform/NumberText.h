#pragma once

#include <cstddef>

// Numbers as text with a decimal point, whatever locale the host has set for the process or for one of its
// threads.
namespace Platform {
// As strtod: skips white space, reads the longest number, and sets `end`, unless it is null, behind it
// or to `text` when there is none.
double parseDouble(const char* text, char** end);

// As snprintf: returns the length of the whole text, of which at most `size` - 1 bytes are stored.
[[gnu::format(printf, 3, 4)]] int formatNumber(char* buffer, std::size_t size, const char* format, ...);
} // namespace Platform
