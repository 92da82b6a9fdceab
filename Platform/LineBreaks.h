#pragma once

#include <cstddef>
#include <string_view>

struct UBreakIterator;

namespace Platform {
// Where Unicode allows a line of text to end, the same in every locale. Making one is slow, so keep it for
// many texts. Used by one thread at a time.
class LineBreaks {
public:
    LineBreaks();
    ~LineBreaks();
    LineBreaks(const LineBreaks&) = delete;
    LineBreaks& operator=(const LineBreaks&) = delete;

    // Borrows the text until the next call.
    void setText(std::u16string_view text) {
        text_ = text;
        isTextRead_ = false;
    }
    // The last place up to the index where a line may begin; 0 when there is none.
    std::size_t lastBreak(std::size_t index);

private:
    UBreakIterator* const iterator_; // null when the system has no rules; then a line may begin nowhere
    std::u16string_view text_;
    bool isTextRead_ = true; // most texts fit on a line and never are
};
} // namespace Platform
