/*
 * Turns values from briefing records into printed words. Readers such as textOf give an empty
 * string for what is missing, and append skips empty parts, so callers can join texts without
 * checks of their own. Other functions cut long UTF-8 text to a number of bytes, look up localized
 * words and write quantities in metric or imperial units. Only Units holds any state, the flag set
 * at its construction.
 */
#include "Briefings/BriefingTexts.h"

#include "Briefings/BriefingVocabulary.h"
#include "Model/DivePhysics.h"

#include <array>
#include <cmath>

namespace BriefingTexts {
std::string trimmed(std::string_view text) {
    return std::string(BaseString::stringWithText(text)->stringByTrimmingWhitespace()->text());
}

// The digit is matched and put back as $1 while the unit is only looked at, so "18 m" just has its
// blank replaced by U+00A0. The word boundary leaves "5 more" alone. A Cyrillic м must have a
// blank, a listed mark or the end after it, which leaves "5 метров" alone.
std::string withWholeNumbers(std::string_view text) {
    return std::string(BaseString::stringWithText(text)
                           ->stringByReplacingRegex(
                               "([0-9]) (?=(m|min|ft|bar|psi|kt)\\b|°|м([ ,.)]|$)|мин|бар)"_S, "$1\u00A0")
                           ->text());
}

std::string textOf(const PN<BaseDictionary>& record, KeyRef key) {
    // Trimming only decides whether the text says anything; the result keeps its outer blanks.
    const PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(record, key));
    return text && !trimmed(text->text()).empty() ? std::string(text->text()) : std::string();
}

std::string textOrNumberOf(const PN<BaseDictionary>& record, KeyRef key) {
    const PN<BaseNumber> number = asBaseNumber(BaseDictionary::objectForKey(record, key));
    return number ? format("%.0f", BaseObject::doubleValue(number)) : textOf(record, key);
}

std::string titlesOf(std::string_view vocabulary, const PN<BaseDictionary>& record, KeyRef key,
                     std::string_view between) {
    return vocabularyTitlesJoined(vocabulary, BaseDictionary::arrayForKey(record, key), between);
}

std::string titleOf(std::string_view vocabulary, const PN<BaseDictionary>& record, KeyRef key) {
    const std::string code = textOf(record, key);
    return code.empty() ? code : vocabularyTitle(vocabulary, code);
}

void append(std::string& text, std::string_view part, std::string_view between) {
    if (part.empty())
        return;
    text += text.empty() ? std::string_view() : between;
    text += part;
}

size_t characterStart(std::string_view text, size_t position) {
    // Bytes of the form 10xxxxxx continue a UTF-8 character, so the position steps back until it
    // meets a first byte.
    for (int step = 0; step < 3 && position > 0 && position < text.size() && (text[position] & 0xC0) == 0x80;
         ++step)
        --position;
    return position;
}

std::string shortened(std::string_view text, size_t maximumBytes) {
    std::string result = trimmed(text);
    if (result.size() <= maximumBytes)
        return result;
    // A blank in the first half would waste too much text, so the cut is then made at half, inside
    // a word. With a maximum of 10, "Descend along the wall" has its last usable blank at 7 and
    // becomes "Descend…", while a single word of 20 letters keeps 5.
    const size_t space = result.rfind(' ', maximumBytes), half = maximumBytes / 2;
    result.resize(space != std::string::npos && space >= half ? space : characterStart(result, half));
    return result + "…";
}

std::vector<std::string> partsOf(std::string_view text, size_t maximumBytes) {
    std::vector<std::string> parts;
    std::string rest = trimmed(text);
    while (rest.size() > maximumBytes) {
        const size_t space = rest.rfind(' ', maximumBytes), half = maximumBytes / 2;
        // Each cut has to be above 0 or the loop would not advance. A maximum of 8 or more ensures
        // that: half is then at least 4, and characterStart goes back by 3 at most.
        const size_t cut = space != std::string::npos && space > half ? space : characterStart(rest, half);
        parts.push_back(rest.substr(0, cut));
        rest = trimmed(rest.substr(cut));
    }
    if (!rest.empty())
        parts.push_back(rest);
    return parts;
}

std::string localizedWithSuffix(std::string_view prefix, std::string_view suffix, std::string_view fallback) {
    std::string key(prefix);
    // Only ASCII letters are raised, whatever the locale; digits and underscores stay as they are.
    for (const char character : suffix)
        key += character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A') : character;
    return localizedOrFallback(BaseString::stringWithText(key), fallback);
}

std::string monthName(int month, bool isInDate) {
    constexpr std::array<std::string_view, 12> names = {"January",   "February", "March",    "April",
                                                        "May",       "June",     "July",     "August",
                                                        "September", "October",  "November", "December"};
    // The month counts from 1 to 12; at() throws for any other. The English fallback is the full
    // name in a date and its first three letters alone, such as "Sep".
    const std::string_view name = names.at(static_cast<size_t>(month - 1));
    return isInDate ? localizedWithSuffix("BRIEFING_MONTH_", std::to_string(month), name)
                    : localizedWithSuffix("BRIEFING_MONTH_ALONE_", std::to_string(month), name.substr(0, 3));
}

std::string Units::length(double metres) const {
    return isImperial_ ? format("%.0f ft", metres / foot) : format("%.0f m", metres);
}
std::string Units::pressure(double bar) const {
    return isImperial_ ? format("%.0f psi", bar * 14.5038) : format("%.0f bar", bar);
}
// Rounding has to come before the addition: -0.4 rounds to -0.0 and then becomes 0, whereas -0.4 +
// 0 would still be written as "-0".
std::string Units::temperature(double celsius) const {
    // Adding 0 makes -0.0, which is written with its sign, a plain 0.
    return isImperial_ ? format("%.0f °F", celsius * 9 / 5 + 32)
                       : format("%.0f °C", std::rint(celsius) + 0.0);
}
std::string Units::duration(double seconds) {
    return format("%.0f min", seconds / 60);
}
std::string Units::speed(double metresPerSecond) {
    return format("%.1f kt", metresPerSecond * 1.943844);
}

Owned<BaseArray> row(std::initializer_list<std::string_view> cells) {
    auto result = makeObject<BaseArray>();
    for (const std::string_view cell : cells)
        result->addObject(BaseString::stringWithText(cell));
    return result;
}

Owned<BaseArray> singleCell(std::string_view text) {
    return BaseArray::arrayWithObjects({row({text})});
}
} // namespace BriefingTexts
