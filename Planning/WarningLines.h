#pragma once

#include "Model/ComputedDive.h"

#include <string>
#include <vector>

// The warnings of a dive and of its phases for a printed schedule, the worst first, each kind once and with
// its worst value: "• " before a warning, two blanks before its further lines. None is longer than 72 bytes
// and its beginning, unless a single word is.
std::vector<std::string> warningLines(const ComputedDive& dive);
