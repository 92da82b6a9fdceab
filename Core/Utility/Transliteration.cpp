/*
 * Changes the letters of UTF-8 text: maps case, writes other scripts in Latin letters, normalises
 * and removes diacritics. The mapping loops share one pattern: nextUnicodeCharacter decodes a
 * character and moves the index on, its 0 ends the loop, and a FormatBuffer collects the result.
 * Case mapping and normalisation first look for bytes that could change and hand back the same
 * string when there are none. Removing diacritics builds on normalisation, which goes through
 * UTF-16 because Platform works on that.
 */
#include "Core/Utility/BaseString.h"

#include "Core/Utility/UTF16String.h"

#include <algorithm>
#include <array>

// Case

namespace {
bool isASCII(char byte) {
    // Where char is signed, bytes from 0x80 on are negative and would pass the comparison without
    // the cast.
    return static_cast<uint8_t>(byte) < 0x80;
}

// Maps all characters from the first byte on that is in the given range or begins a character beyond ASCII.
NN<BaseString> mapCase(const BaseString& string, char firstLetter, char lastLetter,
                       char32_t (*map)(char32_t)) {
    const std::string_view text = string.text();
    const auto first = std::ranges::find_if(
        text, [=](char byte) { return !isASCII(byte) || (byte >= firstLetter && byte <= lastLetter); });
    if (first == text.end())
        return NN<BaseString>(string);
    // All bytes before this index are ASCII that the map leaves alone, so they are copied unseen.
    // The byte found begins a character, so decoding starts on a boundary: for "abÉ" in
    // lowercaseString the index is 2.
    int64_t index = first - text.begin();
    FormatBuffer result;
    result.appendBytes(text.data(), static_cast<size_t>(index));
    while (const uint32_t character = string.nextUnicodeCharacter(index))
        result.appendUnicodeCharacter(character > 0xFFFF ? character : map(character));
    return result.makeString();
}
} // namespace

NN<BaseString> BaseString::lowercaseString() const {
    return mapCase(*this, 'A', 'Z', Platform::lowercaseCharacter);
}
NN<BaseString> BaseString::uppercaseString() const {
    return mapCase(*this, 'a', 'z', Platform::uppercaseCharacter);
}

// Latin letters for others

namespace {
// Each letter, two bytes long, with what is written for it, up to the next space.
constexpr std::string_view latinLetters =
    // Latin
    "ßss ÆAE ÐTH ØÖ ÞTH æae ðth øö þth đth ıu ŁL łl ŋn ŒOE œoe ƏE əe "
    // Cyrillic
    "АA аa БB бb ВV вv ГG гg ДD дd ЕE еe ЁË ёë ЖZh жzh ЗZ зz ИI иi ІĪ іī ЙĬ йĭ КK кk ѲḞ ѳḟ ѴẎ ѵẏ ЮIU юiu "
    "ЯIA яia ЛL лl МM мm НN нn ОO оo ПP пp РR рr СS сs ТT тt УU уu ФF фf ХKh хkh ЦTS цts ЧCh чch ШSh шsh "
    "ЩShch щshch ЭĖ эė ЫY ыy Ъ ъ Ь ь "
    // Greek
    "ΑA αa ΒB βb ΓG γg ΔD δd ΕE εe ΖZ ζz ΗĒ ηē ΘTh θth ΙI ιi ΚK κk ΛL λl ΜM μm ΝN νn ΞX ξx ΟO οo ΠP πp ΡR ρr "
    "ΣS σs ςs ΤT τt ΥY υy ΦPh φph ΧCh χch ΨPs ψps ΩŌ ωō ϜW ϝw ϘḲ ϙḳ ";

// Where the text for each character begins in latinLetters; 0 for characters that stay.
constexpr auto latinLetterOffsets = [] {
    // Indexed by code point, U+0000 to U+047D; callers check the size before they look up.
    std::array<uint16_t, 0x47E> offsets{};
    // The table has to end with a space: the last find then gives the final index and the step
    // reaches size(). Without it npos + 1 would be 0 and the loop would start over.
    for (size_t entry = 0; entry < latinLetters.size(); entry = latinLetters.find(' ', entry) + 1) {
        const auto lead = static_cast<uint8_t>(latinLetters[entry]),
                   next = static_cast<uint8_t>(latinLetters[entry + 1]);
        // Decodes a two-byte UTF-8 letter: ß is C3 9F, so 3 << 6 | 0x1F gives 0xDF. The smallest
        // offset stored is 2, which leaves 0 free to mean no entry.
        offsets[(lead & 0x1F) << 6 | (next & 0x3F)] = static_cast<uint16_t>(entry + 2);
    }
    return offsets;
}();
} // namespace

NN<BaseString> BaseString::replaceCommonScriptLettersToLatin() const {
    FormatBuffer result;
    int64_t index = 0;
    while (const uint32_t character = nextUnicodeCharacter(index)) {
        // An entry may have an empty text, as for ъ and ь: its offset is not 0, so the letter is
        // dropped rather than kept.
        const size_t offset = character < latinLetterOffsets.size() ? latinLetterOffsets[character] : 0;
        if (character >= 0x4E00 && character <= 0x9FFF)
            result.appendFormat(" CJK%04X ", character);
        else if (offset)
            result.appendString(latinLetters.substr(offset, latinLetters.find(' ', offset) - offset));
        else
            result.appendUnicodeCharacter(character);
    }
    return result.makeString();
}

// Normalisation

NN<BaseString> BaseString::stringByRemovingDiacritics() const {
    // Form D splits é into e and U+0301, so that the mark can be left out alone. The result is not
    // composed again afterwards.
    const NN<BaseString> decomposed = stringByNormalizing(Platform::NormalizationForm::D);
    FormatBuffer result;
    int64_t index = 0;
    while (const uint32_t character = decomposed->nextUnicodeCharacter(index))
        if (character < 0x300 || character > 0x36F) // the combining diacritical marks
            result.appendUnicodeCharacter(character);
    return result.makeString();
}

NN<BaseString> BaseString::stringByNormalizing(Platform::NormalizationForm form) const {
    // ASCII text, and so an empty one, is already normal in each of the forms.
    if (std::ranges::all_of(text(), isASCII))
        return NN<BaseString>(*this);
    const Owned<UTF16String> units = makeObject<UTF16String>(borrowNonNull(this));
    const std::u16string normalized = Platform::normalizedText(units->text(), form);
    return makeObject<UTF16String>(normalized.c_str())->toUTF8String();
}
