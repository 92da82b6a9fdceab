#include "Core/Configuration/DocumentProtection.h"

#include "Core/Utility/BaseDate.h"

#include <random>

namespace {
// A scrambled file begins with a word of 64 bits, least significant byte first, under a mask: the key in its
// high half, the tag of the format in its low one. Each byte that follows is combined with one of the key's.
constexpr size_t headerSize = 8;
constexpr uint32_t formatTag = 0x31524353;
constexpr uint64_t headerMask = 0x9D3F6A21C4B7580E;

// Another one at each moment, so that equal documents differ.
uint32_t newKey() {
    const auto now = static_cast<uint64_t>(std::floor(BaseDate::getTimestamp() * 1e9 + 0.5)); // ns
    return static_cast<uint32_t>(std::mt19937(static_cast<uint32_t>(now >> 32 ^ now))());
}

uint8_t byteOf(uint64_t word, size_t index) {
    return static_cast<uint8_t>(word >> 8 * index);
}

void combineWithKey(uint8_t* target, const uint8_t* source, size_t count, uint32_t key) {
    for (size_t i = 0; i < count; ++i)
        target[i] = source[i] ^ byteOf(key, i % 4);
}
} // namespace

NN<BaseBuffer> scrambleBuffer(const BaseBuffer& buffer) {
    const uint32_t key = newKey();
    const uint64_t header = (static_cast<uint64_t>(key) << 32 | formatTag) ^ headerMask;
    const size_t count = buffer.text().size();
    return BaseBuffer::bufferWithLength(headerSize + count,
                                        [&](uint8_t* bytes) {
                                            for (size_t i = 0; i < headerSize; ++i)
                                                bytes[i] = byteOf(header, i);
                                            combineWithKey(bytes + headerSize, buffer.bytes(), count, key);
                                            return true;
                                        })
        .nonNull();
}

PN<BaseBuffer> unscrambleBuffer(const BaseBuffer& buffer) {
    if (buffer.text().size() < headerSize)
        return nullptr;
    uint64_t header = headerMask;
    for (size_t i = 0; i < headerSize; ++i)
        header ^= static_cast<uint64_t>(buffer.bytes()[i]) << 8 * i;
    if (static_cast<uint32_t>(header) != formatTag)
        return nullptr;
    const size_t count = buffer.text().size() - headerSize;
    return BaseBuffer::bufferWithLength(count, [&](uint8_t* bytes) {
        combineWithKey(bytes, buffer.bytes() + headerSize, count, static_cast<uint32_t>(header >> 32));
        return true;
    });
}
