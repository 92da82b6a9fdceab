/*
 * Enciphers bytes in blocks of eight with a key taken from the MD5 digest of a text, and appends
 * the plain length unenciphered. Decryption needs that length to cut off the zeros that fill the
 * last block, and checks it against the blocks present before it deciphers anything.
 */
#include "Core/Cryptography/BaseTEA.h"

#include "Core/Cryptography/BaseMD5.h"

#include <nettle/macros.h>

#include <cassert>

namespace {
constexpr uint32_t delta = 0x9E3779B9; // 2^32 divided by the golden ratio
constexpr unsigned cycleCount = 32;
constexpr uint64_t blockSize = 8;  // two words, least significant byte first
constexpr uint64_t lengthSize = 4; // the plain length at the end, most significant byte first

uint32_t mixed(uint32_t word, uint32_t sum, uint32_t leftKey, uint32_t rightKey) {
    return ((word << 4) + leftKey) ^ (word + sum) ^ ((word >> 5) + rightKey);
}
} // namespace

BaseTEA::BaseTEA(const NN<BaseString>& key) {
    const auto digest = makeObject<BaseMD5>();
    digest->appendString(key);
    const NN<BaseBuffer> bytes = digest->digestBuffer();
    // The 16 bytes of the digest make four words, read in a fixed byte order so that files work on
    // any machine.
    for (size_t i = 0; i < key_.size(); ++i)
        key_[i] = LE_READ_UINT32(bytes->bytes() + 4 * i);
}

NN<BaseBuffer> BaseTEA::encrypt(std::string_view plain) const {
    assert(plain.size() <= UINT32_MAX);
    const auto buffer = makeObject<BaseMutableBuffer>(plain.data(), plain.size());
    // Ten bytes get (8 - 2) % 8 = 6 zeros; the outer remainder keeps a full last block from
    // getting eight more.
    buffer->appendRepeatedByte((blockSize - plain.size() % blockSize) % blockSize, 0);
    uint8_t* block = buffer->mutableBytes();
    for (uint8_t* const end = block + buffer->length(); block < end; block += blockSize) {
        uint32_t a = LE_READ_UINT32(block), b = LE_READ_UINT32(block + 4), sum = 0;
        for (unsigned cycle = 0; cycle < cycleCount; ++cycle) {
            sum += delta;
            a += mixed(b, sum, key_[0], key_[1]);
            // Uses the a that was just changed, so decryption has to undo b first.
            b += mixed(a, sum, key_[2], key_[3]);
        }
        LE_WRITE_UINT32(block, a);
        LE_WRITE_UINT32(block + 4, b);
    }
    uint8_t length[lengthSize];
    WRITE_UINT32(length, plain.size());
    buffer->appendBytes(length, lengthSize);
    return buffer;
}

PN<BaseBuffer> BaseTEA::decryptBuffer(const NN<BaseBuffer>& buffer) const {
    const uint64_t cipherSize = buffer->text().size();
    if (cipherSize < lengthSize)
        return nullptr;
    // Rounds down to whole blocks: 20 bytes and 21 bytes both give 16, and the stray byte is
    // ignored. The length is read from the very end.
    const uint64_t size = (cipherSize - lengthSize) / blockSize * blockSize;
    const uint32_t length = READ_UINT32(buffer->bytes() + cipherSize - lengthSize);
    // Also ensures that setLength() below can only shorten the buffer.
    if (length > size)
        return nullptr;
    const auto plain = makeObject<BaseMutableBuffer>(buffer->bytes(), size);
    uint8_t* block = plain->mutableBytes();
    for (uint8_t* const end = block + size; block < end; block += blockSize) {
        // The sum that encryption ends with, wrapped to 32 bits: 0xC6EF3720.
        uint32_t a = LE_READ_UINT32(block), b = LE_READ_UINT32(block + 4), sum = delta * cycleCount;
        for (unsigned cycle = 0; cycle < cycleCount; ++cycle) {
            b -= mixed(a, sum, key_[2], key_[3]);
            a -= mixed(b, sum, key_[0], key_[1]);
            sum -= delta;
        }
        LE_WRITE_UINT32(block, a);
        LE_WRITE_UINT32(block + 4, b);
    }
    plain->setLength(length);
    return plain;
}

PN<BaseString> BaseTEA::decryptToString(const NN<BaseBuffer>& buffer) const {
    // Stricter than decryptBuffer(): whole blocks and the length leave a remainder of 4, as with
    // 16 + 4 = 20 bytes, so stray bytes are refused.
    if (buffer->text().size() % blockSize != lengthSize)
        return nullptr;
    const PN<BaseBuffer> plain = decryptBuffer(buffer);
    return plain ? PN<BaseString>(BaseString::stringWithBuffer(plain)) : nullptr;
}
