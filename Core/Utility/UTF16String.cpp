/*
 * Converts between the UTF-8 of BaseString and UTF-16 units, going through code points in both
 * directions. Characters from U+10000 on take two units, a surrogate pair, which the way back
 * joins again.
 */
#include "Core/Utility/UTF16String.h"

UTF16String::UTF16String(const NN<BaseString>& string) {
    text_.reserve(static_cast<size_t>(string->length()));
    int64_t index = 0;
    while (const uint32_t character = string->nextUnicodeCharacter(index)) {
        if (character < 0x10000) {
            text_ += static_cast<char16_t>(character);
        } else {
            // U+1F600 less 0x10000 is 0xF600: its upper bits, 0x3D, give 0xD83D and its lower ten,
            // 0x200, give 0xDE00.
            text_ += static_cast<char16_t>(0xD800 | (character - 0x10000) >> 10);
            text_ += static_cast<char16_t>(0xDC00 | ((character - 0x10000) & 0x3FF));
        }
    }
}

NN<BaseString> UTF16String::toUTF8String() const {
    const auto isHighSurrogate = [](uint32_t unit) { return unit >= 0xD800 && unit < 0xDC00; };
    const auto isLowSurrogate = [](uint32_t unit) { return unit >= 0xDC00 && unit < 0xE000; };
    FormatBuffer result;
    for (size_t i = 0; i < text_.size(); ++i) {
        uint32_t character = text_[i];
        if (isHighSurrogate(character)) {
            const uint32_t low = text_.c_str()[++i]; // at the end of the text, the zero unit
            // Drops the rest of the text too, even when ordinary characters follow.
            if (!isLowSurrogate(low))
                break;
            character = 0x10000 + ((character & 0x3FF) << 10 | (low & 0x3FF));
        }
        result.appendUnicodeCharacter(character);
    }
    return result.makeString();
}

bool UTF16String::isEqualToSameClass(const BaseObject& other) const {
    // The class has no name of its own, so that any plain object may come here.
    const auto* string = dynamic_cast<const UTF16String*>(&other);
    // The cast gives null for an object of another type, which is then unequal.
    return string && text_ == string->text_;
}
