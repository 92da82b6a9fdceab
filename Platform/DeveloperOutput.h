#pragma once

#include <string_view>

namespace Platform {
// Shows a line, which brings its own line end, where a developer looks for it: in the standard error output.
// Lines from several threads don't mix.
void writeDeveloperOutput(std::string_view line);
} // namespace Platform
