/*
 * Finds line breaks with an ICU iterator, which receives a text only when the first question about
 * it comes.
 */
#include "Platform/LineBreaks.h"

#include <algorithm>
#include <cstdint>

#include <unicode/ubrk.h>

namespace {
UBreakIterator* openIterator() {
    UErrorCode error = U_ZERO_ERROR;
    return ubrk_open(UBRK_LINE, "root", nullptr, 0, &error);
}
} // namespace

Platform::LineBreaks::LineBreaks() : iterator_(openIterator()) {}

Platform::LineBreaks::~LineBreaks() {
    ubrk_close(iterator_);
}

std::size_t Platform::LineBreaks::lastBreak(std::size_t index) {
    if (!iterator_)
        return 0;
    if (!isTextRead_) {
        UErrorCode error = U_ZERO_ERROR;
        ubrk_setText(iterator_, text_.data(), static_cast<std::int32_t>(text_.size()), &error);
        isTextRead_ = true;
    }
    // ubrk_preceding looks strictly before its argument, so adding 1 lets a break at the index
    // itself count. Its answer for none is -1, which becomes 0.
    return static_cast<std::size_t>(
        std::max(0, ubrk_preceding(iterator_, static_cast<std::int32_t>(index + 1))));
}
