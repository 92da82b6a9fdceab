/*
 * One `fwrite` per line, as each call locks the stream.
 */
#include "Platform/DeveloperOutput.h"

#include <cstdio>

void Platform::writeDeveloperOutput(std::string_view line) {
    std::fwrite(line.data(), 1, line.size(), stderr);
}
