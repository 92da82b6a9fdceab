/*
 * Provides the cached hash of value objects, the byte hash and a key that compares by address. In
 * the cache 0 means "not computed", so computeHash() and hashBytes() both turn a result of 0 into
 * 1.
 */
#include "Core/Utility/BaseImmutableObject.h"

#include <bit>
#include <functional>

uint32_t BaseImmutableObject::computeHash() const {
    // Threads that come at the same time compute the same value.
    const uint32_t computed = hash();
    hash_.store(computed ? computed : 1, std::memory_order_relaxed);
    return computed ? computed : 1;
}

uint32_t hashBytes(const void* bytes, size_t length) {
    constexpr uint32_t c1 = 0xCC9E2D51, c2 = 0x1B873593;
    const auto mixed = [](uint32_t block) { return std::rotl(block * c1, 15) * c2; };

    const auto* data = static_cast<const uint8_t*>(bytes);
    uint32_t hash = 0;
    // Of 13 bytes this takes three blocks and leaves data at the last byte, for the tail.
    for (size_t blocks = length / 4; blocks; --blocks, data += 4) {
        const uint32_t block =
            uint32_t{data[0]} << 24 | uint32_t{data[1]} << 16 | uint32_t{data[2]} << 8 | data[3];
        hash = std::rotl(hash ^ mixed(block), 13) * 5 + 0xE6546B64;
    }
    uint32_t tail = 0; // least significant byte first, as the algorithm was published
    // Bytes 01 02 03 give 0x030201. An empty tail stays 0, which mixes to 0 and changes nothing.
    for (size_t i = length & 3; i; --i)
        tail = tail << 8 | data[i - 1];
    hash ^= mixed(tail);

    // Tells apart inputs that differ only in zero bytes at the end of the tail.
    hash ^= static_cast<uint32_t>(length);
    hash = (hash ^ hash >> 16) * 0x85EBCA6B;
    hash = (hash ^ hash >> 13) * 0xC2B2AE35;
    hash ^= hash >> 16;
    return hash ? hash : 1;
}

bool ImmutableObjectWrapper::isEqualToSameClass(const BaseObject& other) const {
    return pointer_ == static_cast<const ImmutableObjectWrapper&>(other).pointer_;
}

int ImmutableObjectWrapper::compare(const BaseObject& other) const {
    const void* otherPointer = static_cast<const ImmutableObjectWrapper&>(other).pointer_;
    // Gives -1, 0 or 1; std::less orders even unrelated pointers, which a plain < does not
    // promise.
    return std::less<>()(otherPointer, pointer_) - std::less<>()(pointer_, otherPointer);
}

LiteralString ImmutableObjectWrapper::getClass() const {
    return "ImmutableObjectWrapper";
}
