#pragma once

#include "Core/Utility/IOAbstract.h"

#include <cstring>
#include <string_view>
#include <vector>

// The unread bytes of an input that a parser has in memory: the rest of a text, or the part of a stream that
// was last read. Reading more moves the bytes, so pointers into the window end with the next call that may
// read. The text or stream outlives the window.
class InputWindow {
public:
    explicit InputWindow(std::string_view text)
        : start_(text.data()), position_(text.data()), end_(text.data() + text.size()) {}
    // Reads `refillSize` bytes at a time, more only for a token that is longer.
    InputWindow(IOAbstract& stream, uint64_t refillSize);

    const char* position() const { return position_; }
    const char* end() const { return end_; }
    size_t length() const { return static_cast<size_t>(end_ - position_); }
    std::string_view text() const { return {position_, length()}; }
    // The position in bytes from the start of the input.
    uint64_t offset() const { return startOffset_ + static_cast<uint64_t>(position_ - start_); }

    // Moves behind bytes that the window holds.
    void moveTo(const char* position) { position_ = position; }
    void skip(size_t count) { position_ += count; }

    // Lengthens the window; false when the input has no more bytes.
    bool readMore() { return stream_ && refill(); }
    bool canReadMore() const { return stream_; }
    // Whether that many bytes are left; then they are in the window.
    bool has(size_t count) {
        while (length() < count)
            if (!readMore())
                return false;
        return true;
    }

    // Moves behind the byte or the text when it comes next.
    bool take(char byte) {
        const bool isNext = has(1) && *position_ == byte;
        position_ += isNext;
        return isNext;
    }
    bool take(std::string_view text) {
        const bool isNext = has(text.size()) && this->text().starts_with(text);
        position_ += isNext ? text.size() : 0;
        return isNext;
    }
    // Moves behind the next place that holds the text, or to the end of the input.
    void skipThrough(std::string_view text);

    // The length of the run, from `start` bytes behind the position on, of bytes that pass the test. The
    // window then holds the run and the byte behind it.
    template <class Test>
    size_t endOfRun(Test test, size_t start = 0) {
        for (size_t i = start;; ++i)
            if (!has(i + 1) || !test(position_[i]))
                return i;
    }

private:
    bool refill();

    IOAbstract* stream_ = nullptr; // null for a text, and once the stream has ended
    std::vector<char> buffer_;     // holds the window of a stream
    const char* start_ = nullptr;
    const char* position_ = nullptr;
    const char* end_ = nullptr;
    uint64_t startOffset_ = 0; // of the byte at start_ in the input
};
