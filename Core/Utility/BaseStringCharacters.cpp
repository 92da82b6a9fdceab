/*
 * Decodes UTF-8, counts and locates characters, and writes strings escaped for XML or in the
 * syntax that a format code selects. The decoder steps through the bytes with a caller's index and
 * answers U+FFFD for a fault, which the validity check builds on; counting only looks for first
 * bytes and does not decode. Quoted syntaxes such as JSON and Lua share one escaping loop and
 * differ in how they write control characters. XML escaping and unescaping use the same entity
 * table, so the two stay in step.
 */
#include "Core/Utility/BaseString.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/TextFormat.h"

#include <algorithm>
#include <bit>

namespace {
constexpr uint32_t replacementCharacter = 0xFFFD;
}

// Characters

uint32_t BaseString::nextUnicodeCharacter(int64_t& index, Warn warn) const {
    const auto fault = [warn](LiteralString message, auto... values) {
        if (warn == Warn::Yes)
            DebugManager::log(LogLevel::Warning, message, values...);
        return replacementCharacter;
    };
    // The index must lie between 0 and length_; at length_ this reads the closing zero byte and
    // moves to length_ + 1. It advances even on a fault, so a loop over broken text still gets on.
    const auto first = static_cast<uint8_t>(bytes_[index++]);
    if (first < 0x80)
        return first;
    // The zero byte behind the text is no continuation, so a sequence that is cut off ends there.
    const auto length = static_cast<unsigned>(std::countl_one(first));
    if (length == 1)
        return fault("Invalid UTF-8 string");
    // The shift binds first: for three bytes the mask is 0x7F >> 3 = 0x0F. With E2 82 AC the value
    // goes from 2 to 0x82 to 0x20AC, the euro sign.
    uint32_t character = first & 0x7F >> length;
    for (unsigned i = 1; i < length; ++i, ++index) {
        const auto next = static_cast<uint8_t>(bytes_[index]);
        // The index stays on the byte that does not fit, so the next call starts there: in C3 28
        // the "(" is still read as a character.
        if ((next & 0xC0) != 0x80)
            return fault("Invalid UTF-8 string");
        character = character << 6 | (next & 0x3F);
    }

    // The smallest value that needs a sequence of that length; C1 BF gives 0x7F, below 0x80, and
    // is overlong. Sequences of five to eight bytes can never pass, as what is not overlong lies
    // above 0x10FFFF.
    constexpr uint32_t smallestOfLength[] = {0,        0,         0x80,       0x800,     0x10000,
                                             0x200000, 0x4000000, 0x80000000, 0xFFFFFFFF};
    if (character < smallestOfLength[length])
        return fault("Overlong character U+%X in UTF-8 in %u bytes", character, length);
    if (character >= 0xD800 && character < 0xE000)
        return fault("Illegal surrogate code point U+%X in UTF-8", character);
    if (character > 0x10FFFF)
        return fault("Unicode code point too high U+%X in UTF-8", character);
    if (character == 0xFFFE || character == 0xFFFF)
        return fault("Reserved Unicode code point U+%X in UTF-8", character);
    return character;
}

bool BaseString::isValidUTF8() const {
    int64_t index = 0;
    while (const uint32_t character = nextUnicodeCharacter(index))
        if (character == replacementCharacter)
            return false;
    // The loop also stops at a zero byte inside the text. Only the closing one leaves the index at
    // length_ + 1: "a\0b" stops at 2 instead of 4. A genuine U+FFFD counts as a fault, since the
    // decoder's answer looks the same.
    return index == length_ + 1;
}

namespace {
// Whether a character begins with this byte.
bool isFirstByte(char byte) {
    // Continuation bytes run from 0x80 to 0xBF, so skipping them leaves one byte per character.
    // 0xC0, which valid UTF-8 never contains, is skipped too. The casts matter where char is
    // signed.
    return static_cast<uint8_t>(byte) < 0x80 || static_cast<uint8_t>(byte) > 0xC0;
}
} // namespace

int64_t BaseString::characterCount(const PN<BaseString>& string) {
    const TextView text = TextView(string).upToZeroByte();
    return std::count_if(text.begin(), text.end(), isFirstByte);
}

int64_t BaseString::byteOffsetOfCharacter(int64_t index) const {
    const TextView text = TextView(this).upToZeroByte();
    // The index counts down only at first bytes: in "aé€b", index 2 gives offset 3. An index that
    // is negative or past the last character before a zero byte gives the full length.
    for (size_t i = 0; i < text.size(); ++i)
        if (isFirstByte(text[i]) && index-- == 0)
            return static_cast<int64_t>(i);
    return length_;
}

// Escaping

namespace {
struct XMLEntity {
    char character;
    std::string_view text;
};
constexpr XMLEntity xmlEntities[] = {
    {'"', "&quot;"}, {'&', "&amp;"}, {'\'', "&apos;"}, {'<', "&lt;"}, {'>', "&gt;"},
};
} // namespace

NN<BaseString> BaseString::escapeXML() const {
    if (text().find_first_of("\"&'<>") == std::string_view::npos)
        return NN<BaseString>(*this);
    FormatBuffer result;
    for (const char byte : text()) {
        const auto* entity = std::ranges::find(xmlEntities, byte, &XMLEntity::character);
        if (entity != std::end(xmlEntities))
            result.appendString(entity->text);
        else
            result.appendByte(byte);
    }
    return result.makeString();
}

NN<BaseString> BaseString::unescapeXML() const {
    std::string_view rest = text();
    size_t ampersand = rest.find('&');
    if (ampersand == std::string_view::npos)
        return NN<BaseString>(*this);
    FormatBuffer result;
    for (; ampersand != std::string_view::npos; ampersand = rest.find('&')) {
        result.appendString(rest.substr(0, ampersand));
        rest.remove_prefix(ampersand);
        const auto* entity = std::ranges::find_if(
            xmlEntities, [&](const XMLEntity& each) { return rest.starts_with(each.text); });
        const bool isKnown = entity != std::end(xmlEntities);
        result.appendByte(isKnown ? entity->character : '&');
        // An unknown entity loses only its ampersand, so the search goes on right behind it.
        // Decoded text is not scanned again, which keeps "&amp;lt;" at "&lt;" instead of "<".
        rest.remove_prefix(isKnown ? entity->text.size() : 1);
    }
    result.appendString(rest);
    return result.makeString();
}

void BaseString::appendQuotedWithEscapes(FormatBuffer& buffer, LiteralString byteFormat) const {
    buffer.appendByte('"');
    const char* const end = bytes_ + length_;
    const char* copied = bytes_; // everything before it is in the buffer
    for (;;) {
        // Without the cast, bytes of 0x80 and up would be negative where char is signed and would
        // be escaped as control characters.
        const char* const next = std::find_if(copied, end, [](char character) {
            return static_cast<uint8_t>(character) < 0x20 || character == '"' || character == '\\';
        });
        buffer.appendBytes(copied, static_cast<size_t>(next - copied));
        if (next == end)
            return buffer.appendByte('"');
        copied = next + 1;
        switch (*next) {
        case '\b':
            buffer.appendString("\\b");
            break;
        case '\t':
            buffer.appendString("\\t");
            break;
        case '\n':
            buffer.appendString("\\n");
            break;
        case '\r':
            buffer.appendString("\\r");
            break;
        case '"':
            buffer.appendString("\\\"");
            break;
        case '\\':
            buffer.appendString("\\\\");
            break;
        // The remaining control characters, including a zero byte, since the scan goes by length
        // and does not stop there.
        default:
            buffer.appendFormat(byteFormat, unsigned{static_cast<uint8_t>(*next)});
        }
    }
}

NN<BaseObject> BaseString::textForFormat(uint16_t formatCode) const {
    const TextFormat::Syntax syntax = TextFormat::syntaxOf(formatCode);
    // These two syntaxes write the text unchanged, so the string can stand for itself without a
    // copy. The choice must agree with appendTextForFormat.
    if (syntax == TextFormat::Plain || syntax == TextFormat::XMLElements)
        return NN<BaseString>(*this);
    FormatBuffer text;
    appendTextForFormat(text, formatCode);
    return text.makeString();
}

void BaseString::appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const {
    const auto textBeforeZero = [this] { return TextView(this).upToZeroByte(); };
    switch (TextFormat::syntaxOf(formatCode)) {
    case TextFormat::JSON:
        return appendQuotedWithEscapes(buffer, "\\u%04X");
    // Lua's escape is decimal and takes up to three digits, so padding to three keeps a digit that
    // follows out of it.
    case TextFormat::Lua:
        return appendQuotedWithEscapes(buffer, "\\%03d");
    case TextFormat::SourceLiteral:
        appendQuotedWithEscapes(buffer, "\\x%02X");
        return buffer.appendString("_S");
    case TextFormat::Plain:
    case TextFormat::XMLElements:
        return buffer.appendString(this);
    case TextFormat::PropertyList:
        buffer.appendString("<string>");
        buffer.appendString(textBeforeZero());
        return buffer.appendString("</string>");
    case TextFormat::Matlab:
        return buffer.appendQuoted(textBeforeZero(), FormatBuffer::Quote::Single);
    default:
        return buffer.appendQuoted(textBeforeZero());
    }
}
