#pragma once

#include <string>

namespace Platform {
// A new random UUID: 36 characters, lower-case hexadecimal digits with hyphens.
std::string uniqueIdentifier();
} // namespace Platform
