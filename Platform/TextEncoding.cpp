/*
 * Checks and repairs UTF-8 one character at a time with ICU's macros, and converts other encodings
 * through UTF-16 in pieces of fixed size.
 */
#include "Platform/TextEncoding.h"

#include <cstdint>
#include <iterator>
#include <limits>
#include <memory>

#include <unicode/ucnv.h>
#include <unicode/utf8.h>

namespace {
// ICU counts lengths in 32-bit signed integers.
constexpr std::size_t maximumLength = std::numeric_limits<std::int32_t>::max();
} // namespace

bool Platform::isUTF8(std::string_view bytes) {
    const auto* const text = reinterpret_cast<const std::uint8_t*>(bytes.data());
    const std::size_t length = bytes.size();
    for (std::size_t i = 0; i < length;) {
        UChar32 character = 0;
        // Moves the index behind the character, or behind the faulty bytes, and makes the
        // character negative for a fault. So each round advances.
        U8_NEXT(text, i, length, character);
        if (character < 0)
            return false;
    }
    return true;
}

std::string Platform::withoutFaults(std::string_view bytes) {
    const auto* const text = reinterpret_cast<const std::uint8_t*>(bytes.data());
    const std::size_t length = bytes.size();
    std::string sound;
    for (std::size_t begin = 0, end = 0; begin < length; begin = end) {
        UChar32 character = 0;
        U8_NEXT(text, end, length, character);
        sound += character < 0 ? "\uFFFD" : bytes.substr(begin, end - begin);
    }
    return sound;
}

std::optional<std::string> Platform::textFromEncoding(std::string_view bytes, const char* encoding) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> source(ucnv_open(encoding, &error), &ucnv_close);
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> target(ucnv_open("UTF-8", &error), &ucnv_close);
    // By default ICU puts a substitute for bytes it can't read; this makes it report an error
    // instead.
    if (U_SUCCESS(error))
        ucnv_setToUCallBack(source.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    if (U_FAILURE(error) || bytes.size() > maximumLength)
        return std::nullopt;
    std::string text;
    const char* read = bytes.data();
    const char* const end = read + bytes.size();
    UChar pivot[1024]; // holds what didn't fit into the last piece
    UChar *pivotSource = pivot, *pivotTarget = pivot;
    // An overflow only means that the piece is full. The converters, the read position and the
    // pivot keep their state for the next round, so only the first round resets them.
    for (bool isFirst = true; isFirst || error == U_BUFFER_OVERFLOW_ERROR; isFirst = false) {
        char piece[4096];
        char* written = piece;
        // ICU does nothing when it is called with an error still set, so the overflow must be
        // cleared.
        error = U_ZERO_ERROR;
        ucnv_convertEx(target.get(), source.get(), &written, piece + sizeof(piece), &read, end, pivot,
                       &pivotSource, &pivotTarget, pivot + std::size(pivot), isFirst, true, &error);
        text.append(piece, written);
    }
    return U_SUCCESS(error) ? std::optional(std::move(text)) : std::nullopt;
}
