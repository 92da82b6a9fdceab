/*
 * Maps the file on construction and hands the mapping back on destruction, even a failed one.
 */
#include "Core/IO/BaseMemoryMap.h"

#include "Core/IO/BaseFile.h"

BaseMemoryMap::BaseMemoryMap(const NN<BaseString>& path, Access access)
    : map_(Platform::mapFile(BaseFile::osPath(path)->bytes(), access)) {}

BaseMemoryMap::~BaseMemoryMap() {
    Platform::unmapFile(map_);
}
