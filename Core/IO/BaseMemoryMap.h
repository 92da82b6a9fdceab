#pragma once

#include "Core/Utility/BaseString.h"
#include "Platform/FileMap.h"

// A whole file as memory, for as long as the object lives. Whoever makes one sees to it that nobody shortens
// the file meanwhile. Many threads may read it.
class BaseMemoryMap final : public BaseObject {
public:
    using Access = Platform::MapAccess;

    BaseMemoryMap(const NN<BaseString>& path, Access access);
    ~BaseMemoryMap() override;

    uint8_t* data() const { return map_.bytes; } // null when the file is missing, empty or can't be mapped
    uint64_t size() const { return map_.size; }  // bytes, also when only the mapping failed

private:
    const Platform::FileMap map_;
};
