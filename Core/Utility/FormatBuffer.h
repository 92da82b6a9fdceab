#pragma once

#include "Core/Utility/FormatArguments.h"
#include "Core/Utility/TextView.h"

#include <cstdlib>
#include <cstring>

// The growable byte buffer that texts are built in: 1024 bytes in place, then a heap block. A local variable
// of one thread.
class FormatBuffer {
public:
    FormatBuffer() = default;
    ~FormatBuffer() {
        if (bytes_ != inlineBytes_)
            std::free(bytes_);
    }
    FormatBuffer(const FormatBuffer&) = delete;
    FormatBuffer& operator=(const FormatBuffer&) = delete;

    size_t length() const { return length_; }
    const char* bytes() const { return bytes_; }
    TextView view() const { return {bytes_, length_}; }

    void appendByte(char byte) {
        if (length_ == capacity_)
            grow(1);
        bytes_[length_++] = byte;
    }
    void appendBytes(const char* bytes, size_t count) {
        if (count == 1) // separators above all
            appendByte(*bytes);
        else if (count)
            std::memcpy(appendSpace(count), bytes, count);
    }
    void appendString(TextView text) { appendBytes(text.data(), text.size()); }
    void appendUnicodeCharacter(uint32_t codePoint); // as UTF-8
    // Joins a path component with one '/' between; null adds only the separator.
    void appendPathComponent(TextView component);
    // The text in double quotes with its control characters and quotes escaped, or in single quotes with its
    // apostrophes doubled.
    enum class Quote { Double, Single };
    void appendQuoted(TextView text, Quote quote = Quote::Double);
    template <class... T>
    void appendFormat(LiteralString format, const T&... arguments) {
        withFormatArguments([&](const FormatArguments& packed) { appendFormatV(format, packed); },
                            arguments...);
    }
    // The core of every formatting call (StringFormatter.cpp).
    void appendFormatV(LiteralString format, const FormatArguments& arguments);

    // Room for `count` more bytes, which the caller writes.
    char* appendSpace(size_t count) {
        if (count > capacity_ - length_)
            grow(count);
        length_ += count;
        return bytes_ + length_ - count;
    }
    // Shortens the text.
    void setLength(size_t length) { length_ = length; }

    NN<BaseString> makeString() const;

private:
    void grow(size_t count); // to the larger of what is needed and twice the capacity

    size_t length_ = 0;
    size_t capacity_ = sizeof(inlineBytes_);
    char* bytes_ = inlineBytes_;
    char inlineBytes_[1024];
};
