#include "Core/Utility/InputWindow.h"

#include <algorithm>

InputWindow::InputWindow(IOAbstract& stream, uint64_t refillSize)
    : stream_(&stream), buffer_(std::max<uint64_t>(refillSize, 1)), start_(buffer_.data()), position_(start_),
      end_(start_) {}

bool InputWindow::refill() {
    const size_t unread = length();
    startOffset_ = offset();
    std::memmove(buffer_.data(), position_, unread);
    if (unread == buffer_.size())
        buffer_.resize(2 * buffer_.size());
    start_ = position_ = buffer_.data();

    const uint64_t room = buffer_.size() - unread;
    uint64_t count = room;
    if (!stream_->read(buffer_.data() + unread, count))
        count = 0;
    if (count < room)
        stream_ = nullptr;
    end_ = position_ + unread + count;
    return count > 0;
}

void InputWindow::skipThrough(std::string_view text) {
    for (;;) {
        const size_t found = this->text().find(text);
        if (found != std::string_view::npos)
            return skip(found + text.size());
        // The end of the window may hold the beginning of the text.
        skip(length() - std::min(length(), text.size() - 1));
        if (!readMore())
            return skip(length());
    }
}
