/*
 * Finds files that were built into the library by going through the linker's table of records and
 * comparing names. A result points at the bytes where they lie, and so does its copy.
 */
#include "Core/IO/ResourceBuffer.h"

#include <algorithm>
#include <span>

namespace {
struct EmbeddedResource {
    const char* name;
    const uint8_t* bytes;
    uint64_t length;
};
} // namespace

// The linker gathers the records of all embedded files between these; both are null when there are none.
extern "C" {
[[gnu::weak, gnu::visibility("hidden")]] extern const EmbeddedResource __start_embeddedResources[];
[[gnu::weak, gnu::visibility("hidden")]] extern const EmbeddedResource __stop_embeddedResources[];
}

PN<ResourceBuffer> ResourceBuffer::find(const NN<BaseString>& name) {
    // Applied to both names, so "Dive Sites.TXT" finds "dive_sites.txt": 'D' is 68 and becomes
    // 100, 'd'. Only ASCII letters change case.
    const auto comparable = [](char character) {
        return character == ' '                       ? '_'
               : character >= 'A' && character <= 'Z' ? static_cast<char>(character + 32)
                                                      : character;
    };
    // Two null ends make an empty span, so nothing is found. Of several records whose names
    // compare equal, the first wins.
    for (const EmbeddedResource& resource : std::span(__start_embeddedResources, __stop_embeddedResources))
        if (std::ranges::equal(std::string_view(resource.name), name->text(), {}, comparable, comparable))
            return makeObject<ResourceBuffer>(resource.bytes, resource.length);
    return nullptr;
}

// The mode makes no difference: even a deep copy shares the bytes, which are constant.
Owned<BaseObject> ResourceBuffer::copy(CopyMode) const {
    return makeObject<ResourceBuffer>(bytes_, length_);
}
