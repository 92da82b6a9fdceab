#pragma once

#include <cstdint>
#include <span>

// Whole files as memory. Whoever maps a file sees to it that nobody shortens it meanwhile: touching what is
// gone ends the process.
namespace Platform {
enum class MapAccess : uint8_t { Read, ReadWrite };

struct FileMap {
    uint64_t size = 0;        // bytes, known once the file could be opened
    uint8_t* bytes = nullptr; // null when the file is missing, empty or can't be mapped
};
// What is written to the memory goes to the file. Its room on the disk is taken first, since a disk that
// turns out to be full later would end the process as well.
FileMap mapFile(const char* path, MapAccess access);
void unmapFile(const FileMap& map);
} // namespace Platform
