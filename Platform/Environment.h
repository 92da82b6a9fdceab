#pragma once

#include <optional>
#include <string>

namespace Platform {
// Nothing when the variable isn't set; an empty text when it is set to one.
std::optional<std::string> environmentVariable(const std::string& name);

// The absolute path of the shared library or program whose code or data holds `address`; empty when none
// does. A library loaded by a relative path is looked for in the current folder: ask before anything changes
// that.
std::string modulePathForAddress(const void* address);
// What a relative path leads to from the current folder; empty for an empty one.
std::string absolutePath(const std::string& path);
// The file of the program that this process runs, the host's; empty when the system doesn't tell.
std::string programPath();
} // namespace Platform
