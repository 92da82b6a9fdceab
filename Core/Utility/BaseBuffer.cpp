/*
 * Implements byte buffers that are also streams, and base64 in both directions. An immutable
 * buffer keeps its bytes in the same allocation, right behind the object, and is filled once
 * through a callback before anyone else sees it. A mutable buffer owns a separate block, which is
 * replaced when it grows, so pointers into it end with the next growth. Reading moves a position
 * that never passes the length, and whatever shortens a buffer has to keep it so.
 */
#include "Core/Utility/BaseBuffer.h"

#include "Core/Utility/BaseNull.h"
#include "Core/Utility/TextFormat.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <utility>

const char BaseBuffer::className[] = "BaseBuffer";

// Immutable buffers

NN<BaseBuffer> BaseBuffer::bufferWithBytes(const void* bytes, uint64_t length) {
    // The callback always answers true, so the result cannot be null. It skips memcpy for length
    // 0, where bytes may be null.
    return bufferWithLength(length,
                            [&](uint8_t* destination) {
                                if (length)
                                    std::memcpy(destination, bytes, length);
                                return true;
                            })
        .nonNull();
}

// The callback has to write all the bytes before it answers true, since nothing here clears them.
// On false the new buffer is dropped.
PN<BaseBuffer> BaseBuffer::bufferWithLength(uint64_t length, FunctionRef<bool(uint8_t* bytes)> fill) {
    auto buffer = makeObjectWithInlineBytes<BaseBuffer>(length, BytesBehindObject(), length);
    if (!fill(const_cast<uint8_t*>(buffer->bytes_)))
        return nullptr;
    return buffer;
}

// IOAbstract

bool BaseBuffer::read(void* buffer, uint64_t& count) {
    // Also tells the caller how much was read: with 2 bytes left, a request for 5 sets count to 2.
    // The next read sets it to 0 and answers false, as does a request for 0 bytes. The subtraction
    // relies on the position not passing the length.
    count = std::min(count, length_ - position_);
    if (!count)
        return false;
    std::memcpy(buffer, bytes_ + position_, count);
    position_ += count;
    return true;
}

bool BaseBuffer::write(const void*, uint64_t) {
    return false;
}

bool BaseBuffer::setOffset(int64_t offset) {
    // The length itself is a valid offset, from which read finds nothing.
    if (offset < 0 || static_cast<uint64_t>(offset) > length_)
        return false;
    position_ = static_cast<uint64_t>(offset);
    return true;
}

// BaseImmutableObject and BaseObject

NN<BaseImmutableObject> BaseBuffer::mutableCopy() const {
    return makeObject<BaseMutableBuffer>(bytes_, length_);
}

// A mutable buffer does not override getClass, so it can equal an immutable one with the same
// bytes. The class is compared first because the cast is valid only for a buffer.
bool BaseBuffer::isEqual(const BaseObject& other) const {
    return other.getClass().text() == className && text() == static_cast<const BaseBuffer&>(other).text();
}

// Casts without a check, so the caller must pass a buffer. Length decides before content: "b"
// comes before "aa". The result is brought down to -1, 0 or 1.
int BaseBuffer::compare(const BaseObject& other) const {
    const auto& buffer = static_cast<const BaseBuffer&>(other);
    if (length_ != buffer.length_)
        return length_ > buffer.length_ ? 1 : -1;
    const int order = text().compare(buffer.text());
    return (order > 0) - (order < 0);
}

LiteralString BaseBuffer::getClass() const {
    return className;
}

// Copies the bytes whatever the mode; the copy reads from position 0.
Owned<BaseObject> BaseBuffer::copy(CopyMode) const {
    return bufferWithBytes(bytes_, length_);
}

// Text forms

NN<BaseString> BaseBuffer::hexDump() const {
    constexpr char digits[] = "0123456789abcdef";
    FormatBuffer dump;
    for (uint64_t i = 0; i < length_; ++i) {
        // Starts a line before bytes 0, 16, 32 and so on, so 17 bytes give two lines and an empty
        // buffer gives empty text.
        if (i % 16 == 0)
            dump.appendString("\n  ");
        const char byte[] = {' ', digits[bytes_[i] >> 4], digits[bytes_[i] & 0xF]};
        dump.appendBytes(byte, sizeof(byte));
    }
    return dump.makeString();
}

NN<BaseObject> BaseBuffer::textForFormat(uint16_t formatCode) const {
    // This flag wins over the syntax in the same code. With jsonExtras the suffix is added after
    // formatting, so it stands outside anything the format puts around the text.
    if (formatCode & TextFormat::base64Buffers) {
        const NN<BaseString> base64 = base64Encode(bytes_, length_);
        if (formatCode & TextFormat::jsonExtras)
            return toStringWithFormat(base64, formatCode)->stringByAppendingString("_b64");
        // The literal is split because a hex escape takes in every hex digit that follows, and B,
        // 6 and 4 would be read as part of it.
        return toStringWithFormat(BaseString::stringWithFormat("\x1B"
                                                               "B64(%s)",
                                                               base64->bytes()),
                                  formatCode);
    }
    switch (TextFormat::syntaxOf(formatCode)) {
    case TextFormat::Description:
        return BaseString::stringWithFormat("BUFFER ( %s )", hexDump()->bytes());
    case TextFormat::PropertyList:
        return BaseString::stringWithFormat("<data>%S</data>", hexDump());
    case TextFormat::SourceLiteral:
        return BaseString::stringWithFormat(
            "BaseBuffer::buffer(%S)", toStringWithFormat(BaseString::stringWithText(text()), formatCode));
    case TextFormat::XMLElements:
        return hexDump();
    case TextFormat::Matlab: {
        FormatBuffer list;
        list.appendString("uint8([");
        // Bytes 1 and 255 give "uint8([ 1 255])".
        for (const uint8_t byte : std::span(bytes_, length_))
            list.appendFormat(" %u", byte);
        list.appendString("])");
        return list.makeString();
    }
    default:
        return toStringWithFormat(BaseString::stringWithText(text()), formatCode);
    }
}

// Mutable buffers

namespace {
// The smallest capacity that growth by appending leads to, and the one that removeAllBytes returns
// to.
constexpr uint64_t usualCapacity = 256;
}

BaseMutableBuffer::BaseMutableBuffer(uint64_t capacity)
    : BaseBuffer(new uint8_t[capacity], 0), capacity_(capacity) {}

// The block is exactly as long as the bytes, so this append fits without a second allocation.
BaseMutableBuffer::BaseMutableBuffer(const void* bytes, uint64_t length) : BaseMutableBuffer(length) {
    appendBytes(bytes, length);
}

// The base class never frees its bytes, since they usually lie behind the object; only this class
// has a block of its own to delete.
BaseMutableBuffer::~BaseMutableBuffer() {
    delete[] bytes_;
}

NN<BaseMutableBuffer> BaseMutableBuffer::buffer() {
    return makeObject<BaseMutableBuffer>();
}

// The new capacity must not be below length_, since that many bytes are copied. A caller that
// ignores the answer frees the old block at the end of its statement.
std::unique_ptr<const uint8_t[]> BaseMutableBuffer::setCapacity(uint64_t capacity) {
    auto* block = new uint8_t[capacity];
    std::memcpy(block, bytes_, length_);
    capacity_ = capacity;
    return std::unique_ptr<const uint8_t[]>(std::exchange(bytes_, block));
}

// For callers about to change the content, hence the hash is forgotten even if nothing moves. At
// least doubling keeps repeated appends cheap: with 250 of 256 bytes used, 10 more lead to
// max(260, 512, 256) = 512.
std::unique_ptr<const uint8_t[]> BaseMutableBuffer::makeRoom(uint64_t count) {
    forgetHash();
    return count > capacity_ - length_
               ? setCapacity(std::max({length_ + count, 2 * capacity_, usualCapacity}))
               : nullptr;
}

void BaseMutableBuffer::appendBytes(const void* bytes, uint64_t count) {
    // Kept in a variable so that the old block outlives the memcpy; as an ignored result it would
    // be freed before.
    const auto replaced = makeRoom(count); // may hold the bytes to append
    if (count)
        std::memcpy(mutableBytes() + length_, bytes, count);
    length_ += count;
}

// The new bytes count towards the length at once but hold no defined value until the caller writes
// them. With length 10 and count 4, it answers the address of byte 10 and the length becomes 14.
// The pointer is valid until the block is replaced.
uint8_t* BaseMutableBuffer::appendSpace(uint64_t count) {
    makeRoom(count);
    return mutableBytes() + std::exchange(length_, length_ + count);
}

// The buffer may be this one: its address and length are read before appendBytes moves anything.
void BaseMutableBuffer::appendBuffer(const PN<BaseBuffer>& buffer) {
    if (buffer)
        appendBytes(buffer->bytes(), static_cast<uint64_t>(buffer->length()));
}

void BaseMutableBuffer::appendString(const PN<BaseObject>& string) {
    if (!string || hasClass(string, BaseNull::className))
        return;
    const NN<BaseString> text = checkedCast<BaseString>(string);
    appendBytes(text->bytes(), static_cast<uint64_t>(text->length()));
}

void BaseMutableBuffer::appendRepeatedByte(uint64_t count, uint8_t byte) {
    // Taken before setLength changes it, while the address below is read afterwards, since the
    // block may have moved.
    const uint64_t oldLength = length_;
    setLength(length_ + count);
    std::memset(mutableBytes() + oldLength, byte, count);
}

void BaseMutableBuffer::setLength(uint64_t length) {
    // Length 0 therefore also brings the capacity back to the usual one.
    if (!length)
        return removeAllBytes();
    // Grows to exactly the length asked for, without the doubling of makeRoom.
    if (length > capacity_)
        setCapacity(length);
    // Also clears old bytes that come back into use: going from 10 to 4 and back to 10 leaves
    // bytes 4 to 9 zero.
    if (length > length_)
        std::memset(mutableBytes() + length_, 0, length - length_);
    length_ = length;
    // Shortening may leave the position past the end, where the subtraction in read would wrap
    // around.
    position_ = std::min(position_, length_);
    forgetHash();
}

void BaseMutableBuffer::removeAllBytes(Capacity capacity) {
    // Must come before setCapacity, which copies length_ bytes and would overrun the new block if
    // more than 256 were still counted.
    length_ = 0;
    position_ = 0;
    if (capacity == Capacity::Reset && capacity_ != usualCapacity)
        setCapacity(usualCapacity);
    forgetHash();
}

// Appends at the end wherever the read position is, and leaves that position alone.
bool BaseMutableBuffer::write(const void* bytes, uint64_t count) {
    appendBytes(bytes, count);
    return true;
}

// Copies the bytes, so later changes to this buffer do not reach the result.
NN<BaseImmutableObject> BaseMutableBuffer::immutableCopy() const {
    return bufferWithBytes(bytes_, length_);
}
Owned<BaseObject> BaseMutableBuffer::copy(CopyMode) const {
    return makeObject<BaseMutableBuffer>(bytes_, length_);
}

// Base64

namespace {
constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
// One more than the greatest digit value, 63, so it cannot be mistaken for a digit. Padding gets
// it too, as '=' is not in the alphabet.
constexpr uint8_t noDigit = 64;

constexpr std::array<uint8_t, 256> digitValues = [] {
    std::array<uint8_t, 256> values{};
    values.fill(noDigit);
    for (uint8_t value = 0; value < 64; ++value)
        values[static_cast<uint8_t>(alphabet[value])] = value;
    return values;
}();
} // namespace

NN<BaseString> base64Encode(const void* bytes, uint64_t count) {
    FormatBuffer text;
    // Each group of three bytes, also a begun one, takes four characters: 4 bytes give (4 + 2) / 3
    // * 4 = 8.
    char* next = text.appendSpace((count + 2) / 3 * 4);
    for (const auto* group = static_cast<const uint8_t*>(bytes); count; group += 3) {
        const uint64_t size = std::min<uint64_t>(count, 3);
        // Missing bytes of the last group count as zero. The single byte 255 gives the digits 63
        // and 48 and then two padding characters, "/w==".
        const uint32_t bits = static_cast<uint32_t>(group[0] << 16 | (size > 1 ? group[1] << 8 : 0) |
                                                    (size > 2 ? group[2] : 0));
        *next++ = alphabet[bits >> 18];
        *next++ = alphabet[bits >> 12 & 63];
        *next++ = size > 1 ? alphabet[bits >> 6 & 63] : '=';
        *next++ = size > 2 ? alphabet[bits & 63] : '=';
        count -= size;
    }
    return text.makeString();
}

NN<BaseString> base64EncodeBuffer(const PN<BaseBuffer>& buffer) {
    return buffer ? base64Encode(buffer->bytes(), static_cast<uint64_t>(buffer->length()))
                  : BaseString::emptyString();
}

NN<BaseBuffer> base64Decode(const PN<BaseString>& text) {
    const TextView characters = text;
    const auto valueOf = [](char character) { return digitValues[static_cast<uint8_t>(character)]; };
    // Digits are counted first because the buffer's length is fixed when it is made. The loop
    // below writes just as many bytes: 2 digits give 1, 3 give 2, and a lone digit gives none.
    const auto digitCount = static_cast<uint64_t>(
        std::ranges::count_if(characters, [&](char character) { return valueOf(character) != noDigit; }));
    // Four digits hold three bytes; what is left of the last digit's bits belongs to no byte.
    return BaseBuffer::bufferWithLength(digitCount * 3 / 4,
                                        [&](uint8_t* next) {
                                            uint32_t bits = 0;
                                            unsigned bitCount = 0;
                                            for (const char character : characters) {
                                                if (valueOf(character) == noDigit)
                                                    continue;
                                                // Bits already written are not cleared; they move up
                                                // and are cut off by the cast to a byte. For "/w"
                                                // the value is 63 * 64 + 48 = 4080 with 12 bits, and
                                                // shifting by 4 gives 255 again.
                                                bits = bits << 6 | valueOf(character);
                                                bitCount += 6;
                                                if (bitCount >= 8)
                                                    *next++ = static_cast<uint8_t>(bits >> (bitCount -= 8));
                                            }
                                            return true;
                                        })
        .nonNull();
}
