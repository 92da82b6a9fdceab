#pragma once

#include "Core/Utility/BaseBuffer.h"

// The bytes of a file that was built into the library, in place. Tools/EmbedResources.cmake puts them there.
class ResourceBuffer final : public BaseBuffer {
public:
    // The file of that name, in any case and with '_' for every space; null when there is none.
    static PN<ResourceBuffer> find(const NN<BaseString>& name);

    ResourceBuffer(const uint8_t* bytes, uint64_t length) : BaseBuffer(bytes, length) {}

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;
};
