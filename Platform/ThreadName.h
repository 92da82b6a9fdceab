#pragma once

#include <string_view>

namespace Platform {
// Names the calling thread for debuggers and process lists. The system keeps only the first 15 bytes,
// less where that would split a UTF-8 character.
void setThreadName(std::string_view name);
} // namespace Platform
