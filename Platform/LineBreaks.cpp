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

void Platform::LineBreaks::setText(std::u16string_view text) {
    UErrorCode error = U_ZERO_ERROR;
    if (iterator_)
        ubrk_setText(iterator_, text.data(), static_cast<std::int32_t>(text.size()), &error);
}

std::size_t Platform::LineBreaks::lastBreak(std::size_t index) {
    const auto following = static_cast<std::int32_t>(index + 1);
    return iterator_ ? static_cast<std::size_t>(std::max(0, ubrk_preceding(iterator_, following))) : 0;
}
