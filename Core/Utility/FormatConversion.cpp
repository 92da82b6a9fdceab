#include "Core/Utility/FormatConversion.h"

#include "Core/Utility/ASCII.h"
#include "Platform/NumberText.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

namespace {
constexpr int widest = 99;         // wider fields and longer fractions are cut to it
constexpr size_t numberSize = 512; // holds the largest double with its sign, point and `widest` decimals
constexpr int largestCount = 0xFFFF;

int readDigits(const char*& text) {
    int count = 0;
    for (; ASCII::isDigit(*text); ++text)
        count = std::min(10 * count + (*text - '0'), largestCount);
    return count;
}

// A '*' counts as 0 until its argument is taken.
int readCount(const char*& text, bool& isTakenFromArgument) {
    isTakenFromArgument = *text == '*';
    text += isTakenFromArgument;
    return readDigits(text);
}
} // namespace

FormatConversion FormatConversion::read(const char*& text) {
    FormatConversion result;
    if (ASCII::isDigit(*text) && *text != '0') {
        const char* end = text;
        const int position = readDigits(end);
        if (*end == '$') {
            result.position = position;
            text = end + 1;
        }
    }
    const char* const flags = text;
    while (*text == '-' || *text == '+' || *text == ' ' || *text == '#' || *text == '0')
        ++text;
    result.flags = {flags, static_cast<size_t>(text - flags)};
    result.width = readCount(text, result.takesWidth);
    if (*text == '.')
        result.precision = readCount(++text, result.takesPrecision);
    while (*text == 'h' || *text == 'l' || *text == 'L' || *text == 'z')
        ++text;
    result.letter = *text;
    if (*text)
        ++text;
    return result;
}

void FormatConversion::appendInteger(FormatBuffer& buffer, int64_t value) const {
    if (!isPlain() || precision >= 0 || (letter != 'd' && letter != 'i'))
        return appendByPrintf(buffer, "ll", value);
    char digits[24];
    buffer.appendBytes(digits,
                       static_cast<size_t>(std::to_chars(digits, std::end(digits), value).ptr - digits));
}

void FormatConversion::appendReal(FormatBuffer& buffer, double value) const {
    if (!isPlain() || (letter != 'f' && letter != 'g'))
        return appendByPrintf(buffer, "", value);
    char digits[numberSize];
    const auto end = std::to_chars(digits, std::end(digits), value,
                                   letter == 'f' ? std::chars_format::fixed : std::chars_format::general,
                                   precision < 0 ? 6 : std::min(precision, widest));
    buffer.appendBytes(digits, static_cast<size_t>(end.ptr - digits));
}

template <class Number>
void FormatConversion::appendByPrintf(FormatBuffer& buffer, const char* lengthModifier, Number value) const {
    char format[16]; // at most "%-+ #0*.*lld"
    char* end = format;
    *end++ = '%';
    for (const char flag : {'-', '+', ' ', '#', '0'})
        if (hasFlag(flag))
            *end++ = flag;
    for (const char* rest : {"*.*", lengthModifier})
        while (*rest)
            *end++ = *rest++;
    *end++ = letter;
    *end = 0;
    char number[numberSize];
    const int length =
        Platform::formatNumber(number, sizeof(number), format, std::clamp(width, -widest, widest),
                               std::min(precision, widest), value);
    buffer.appendBytes(number, static_cast<size_t>(length));
}

void FormatConversion::appendText(FormatBuffer& buffer, std::string_view text) const {
    if (precision >= 0)
        text = text.substr(0, static_cast<size_t>(precision));
    const auto fieldSize = static_cast<size_t>(std::min(std::abs(width), widest));
    const size_t padding = fieldSize > text.size() ? fieldSize - text.size() : 0;
    const bool isLeftAligned = width < 0 || hasFlag('-');
    if (!isLeftAligned)
        std::memset(buffer.appendSpace(padding), ' ', padding);
    buffer.appendString(text);
    if (isLeftAligned)
        std::memset(buffer.appendSpace(padding), ' ', padding);
}
