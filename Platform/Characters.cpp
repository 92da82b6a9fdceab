/*
 * Maps the case of single code points and normalises UTF-16 text with ICU. Only `normalizedText`
 * can fail, and it turns ICU's error code into an exception.
 */
#include "Platform/Characters.h"

#include <cstdint>
#include <limits>
#include <stdexcept>

#include <unicode/uchar.h>
#include <unicode/unorm2.h>

namespace {
constexpr std::size_t roomToGrow = 64; // units; spares most texts a second pass
// ICU counts in signed 32-bit numbers; with the room subtracted, text and room together still fit.
constexpr std::size_t maximumLength = std::numeric_limits<std::int32_t>::max() - roomToGrow;

const UNormalizer2* normalizerFor(Platform::NormalizationForm form, UErrorCode& error) {
    switch (form) {
    case Platform::NormalizationForm::D:
        return unorm2_getNFDInstance(&error);
    case Platform::NormalizationForm::C:
        return unorm2_getNFCInstance(&error);
    case Platform::NormalizationForm::KD:
        return unorm2_getNFKDInstance(&error);
    case Platform::NormalizationForm::KC:
        return unorm2_getNFKCInstance(&error);
    }
    // Only a value outside the enumeration gets here. ICU functions return at once when the error
    // is already set, so the null isn't used.
    error = U_ILLEGAL_ARGUMENT_ERROR;
    return nullptr;
}
} // namespace

char32_t Platform::lowercaseCharacter(char32_t character) {
    return static_cast<char32_t>(u_tolower(static_cast<UChar32>(character)));
}

char32_t Platform::uppercaseCharacter(char32_t character) {
    return static_cast<char32_t>(u_toupper(static_cast<UChar32>(character)));
}

std::u16string Platform::normalizedText(std::u16string_view text, NormalizationForm form) {
    if (text.size() > maximumLength)
        throw std::runtime_error("Text too long to normalise");
    std::u16string result(text.size() + roomToGrow, u'\0');
    const auto normalize = [&](UErrorCode& error) {
        const UNormalizer2* const normalizer = normalizerFor(form, error);
        return unorm2_normalize(normalizer, text.data(), static_cast<std::int32_t>(text.size()),
                                result.data(), static_cast<std::int32_t>(result.size()), &error);
    };
    UErrorCode error = U_ZERO_ERROR;
    std::int32_t length = normalize(error);
    // ICU then returns the length it needs: 100 units get room for 164, and a result of 180 takes
    // a second pass with 180. Without the reset of the error that pass would do nothing.
    if (error == U_BUFFER_OVERFLOW_ERROR) {
        result.resize(static_cast<std::size_t>(length));
        error = U_ZERO_ERROR;
        length = normalize(error);
    }
    if (U_FAILURE(error))
        throw std::runtime_error(u_errorName(error));
    result.resize(static_cast<std::size_t>(length));
    return result;
}
