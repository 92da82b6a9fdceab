#include "Core/Utility/FormatBuffer.h"

#include <algorithm>
#include <new>

void FormatBuffer::grow(size_t count) {
    const size_t capacity = std::max(length_ + count, 2 * capacity_);
    // Large blocks are moved without copying them.
    const bool isInline = bytes_ == inlineBytes_;
    auto* const larger = static_cast<char*>(std::realloc(isInline ? nullptr : bytes_, capacity));
    if (!larger)
        throw std::bad_alloc();
    if (isInline)
        std::memcpy(larger, inlineBytes_, length_);
    bytes_ = larger;
    capacity_ = capacity;
}

void FormatBuffer::appendUnicodeCharacter(uint32_t codePoint) {
    constexpr uint32_t highestCodePoint = 0x10FFFF, replacementCharacter = 0xFFFD;
    if (codePoint > highestCodePoint)
        codePoint = replacementCharacter;
    if (codePoint < 0x80)
        return appendByte(static_cast<char>(codePoint));
    // The first byte tells by its leading ones how many bytes there are; each further one holds six bits.
    const int furtherBytes = codePoint < 0x800 ? 1 : codePoint < 0x10000 ? 2 : 3;
    appendByte(static_cast<char>(0xFF00 >> (1 + furtherBytes) | codePoint >> 6 * furtherBytes));
    for (int i = furtherBytes - 1; i >= 0; --i)
        appendByte(static_cast<char>(0x80 | (codePoint >> 6 * i & 0x3F)));
}

void FormatBuffer::appendPathComponent(TextView component) {
    if (length_) {
        const bool endsWithSeparator = bytes_[length_ - 1] == '/';
        if (component.starts_with('/'))
            length_ -= endsWithSeparator;
        else if (!endsWithSeparator)
            appendByte('/');
    }
    appendString(component);
}

void FormatBuffer::appendQuoted(TextView text, Quote quote) {
    if (quote == Quote::Single) {
        appendByte('\'');
        for (const char byte : text) {
            if (byte == '\'')
                appendByte('\'');
            appendByte(byte);
        }
        return appendByte('\'');
    }
    appendByte('"');
    for (const char byte : text) {
        switch (byte) {
        case '\0':
            appendString("\\000");
            break;
        case '\t':
            appendString("\\t");
            break;
        case '\n':
            appendString("\\n");
            break;
        case '\r':
            appendString("\\r");
            break;
        case '"':
            appendString("\\\"");
            break;
        default:
            appendByte(byte);
        }
    }
    appendByte('"');
}
