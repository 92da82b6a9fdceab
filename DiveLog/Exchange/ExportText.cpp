/*
 * Turns the loosely typed values of a dive's dictionary into the texts and numbers that the
 * exporters write. A value that is absent arrives as NaN or null, and each function settles what
 * stands for it: 0, air, an empty text or no result. The functions share no state, so they can be
 * called in any order. Duration and depth fall back on SampleSummary, which walks through the
 * samples at each call.
 */
#include "DiveLog/Exchange/ExportText.h"

#include "Core/Utility/BaseDate.h"

NN<BaseString> formatTrimmedDecimal(double number, int decimals) {
    FormatBuffer text;
    text.appendFormat("%.*f", decimals, number);
    // Without decimals no point ends the loop below, and 100 would be cut to 1.
    if (decimals > 0) {
        size_t length = text.length();
        while (text.bytes()[length - 1] == '0')
            --length;
        // The point goes too when nothing is left behind it: with two decimals, 12.50 becomes
        // "12.5" and 12.00 becomes "12." and then "12".
        text.setLength(length - (text.bytes()[length - 1] == '.'));
    }
    // A small negative number rounds to this: -0.04 with one decimal prints as "-0.0" and is
    // trimmed to "-0".
    return text.view() == TextView("-0") ? "0"_S : text.makeString();
}

NN<BaseString> gasMixLabel(double oxygen, double helium) {
    // The choice below is made on whole percents, so 0.209 counts as 21 and is air.
    const double oxygenPercent = std::round(100 * (std::isnan(oxygen) ? 0.21 : oxygen));
    const double heliumPercent = std::round(100 * (std::isnan(helium) ? 0 : helium));
    // Helium comes first, or a mix of 21 % oxygen and 35 % helium would be called air. Less than
    // half a percent rounds to 0 and doesn't count.
    if (heliumPercent >= 1)
        return BaseString::stringWithFormat("Tx %.0f/%.0f", oxygenPercent, heliumPercent);
    if (oxygenPercent == 21)
        return "Air"_S;
    if (oxygenPercent == 100)
        return "O2"_S;
    return BaseString::stringWithFormat("EAN%.0f", oxygenPercent);
}

NN<BaseString> gasMixLabel(const NN<BaseDictionary>& cylinder) {
    return gasMixLabel(BaseDictionary::numberForKey(cylinder, "oxygen"),
                       BaseDictionary::numberForKey(cylinder, "helium"));
}

NN<BaseString> formatLocalDateTime(double start, double utcOffset, TextView pattern) {
    return makeObject<BaseDate>(std::round(start + (std::isnan(utcOffset) ? 0 : utcOffset)))->format(pattern);
}

NN<BaseString> formatUTCOffset(double utcOffset) {
    constexpr double most = 99 * 60 + 59; // that two digits can tell
    // The sign is judged after rounding, so -20 s gives "+00:00". -12600 s gives -210 minutes and
    // "-03:30".
    const double minutes = std::isnan(utcOffset) ? 0 : std::round(utcOffset / 60);
    const int shown = static_cast<int>(std::min(std::fabs(minutes), most));
    return BaseString::stringWithFormat("%c%02d:%02d", minutes < 0 ? '-' : '+', shown / 60, shown % 60);
}

NN<BaseString> formatISODateTimeWithOffset(double start, double utcOffset) {
    constexpr double minute = 60;
    // By the offset as it is written, so that both together tell the start.
    return formatLocalDateTime(start, std::round(utcOffset / minute) * minute, "%FT%T")
        ->stringByAppendingString(formatUTCOffset(utcOffset));
}

NN<BaseString> csvQuote(const PN<BaseString>& text) {
    if (!text)
        return BaseString::emptyString();
    // Other texts pass unchanged. In quotes, each inner quote is doubled: 5" hose becomes "5""
    // hose".
    if (text->text().find_first_of(",\"\r\n") == std::string_view::npos)
        return text.nonNull();
    return BaseString::stringWithFormat("\"%S\"", text->stringByReplacingOccurrencesOfString("\"", "\"\""));
}

NN<BaseString> xmlText(const PN<BaseString>& text) {
    if (!text)
        return BaseString::emptyString();
    constexpr uint32_t replacement = 0xFFFD; // also stands for a fault
    FormatBuffer allowed;
    for (int64_t end = 0; end < text->length();) {
        // Must be taken before the next line moves the end past the character; the bytes between
        // the two are that character's.
        const char* const begin = text->bytesAtIndex(end);
        const uint32_t character = text->nextUnicodeCharacter(end, BaseString::Warn::No);
        const std::string_view bytes(begin, static_cast<size_t>(text->bytes() + end - begin));
        // A decoding fault also yields U+FFFD, so the bytes decide: a real one is kept, a broken
        // sequence is dropped. Below the space only tab, line feed and carriage return stay.
        if (character < ' ' ? character == '\t' || character == '\n' || character == '\r'
                            : character != replacement || bytes == "\uFFFD")
            allowed.appendString(bytes);
    }
    return allowed.makeString()->escapeXML();
}

PN<BaseString> textForKey(const NN<BaseDictionary>& dive, KeyRef key) {
    PN<BaseString> text = asBaseString(BaseDictionary::objectForKey(dive, key));
    return text && text->length() ? text : nullptr;
}

std::optional<int64_t> wholeNumberForKey(const NN<BaseDictionary>& dictionary, KeyRef key) {
    constexpr double largest = 9007199254740992; // beyond it JSON readers lose digits
    const double number = std::trunc(BaseDictionary::numberForKey(dictionary, key));
    // NaN fails the comparison, so an absent number gives none. The limit also keeps the cast
    // within range.
    return std::fabs(number) <= largest ? std::optional(static_cast<int64_t>(number)) : std::nullopt;
}

std::optional<int64_t> cylinderOfSample(const NN<BaseDictionary>& sample, size_t cylinderCount) {
    const double gas = BaseDictionary::numberForKey(sample, "gas");
    // Written as a negation so that NaN is turned away too. With two cylinders, 0 and 1 pass,
    // while -1 and 2 don't.
    if (!(gas >= 0 && gas < static_cast<double>(cylinderCount)))
        return std::nullopt;
    return static_cast<int64_t>(gas);
}

SampleSummary::SampleSummary(const NN<BaseDictionary>& dive) {
    for (const auto& sample : BaseDictionary::dictionariesForKey(dive, "samples")) {
        ++count;
        // fmax and fmin pass over a NaN when the other operand is a number, so samples without a
        // value change nothing: temperatures of 18, none and 14 give 14.
        lastTime = std::fmax(lastTime, BaseDictionary::numberForKey(sample, "t"));
        deepest = std::fmax(deepest, BaseDictionary::numberForKey(sample, "depth"));
        coldest = std::fmin(coldest, BaseDictionary::numberForKey(sample, "temperature"));
    }
}

double durationOfDive(const NN<BaseDictionary>& dive) {
    const double duration = BaseDictionary::numberForKey(dive, "duration");
    // A duration of 0 in the dive still wins over the samples. Without any sample time, fmax turns
    // the NaN into 0.
    return std::isnan(duration) ? std::fmax(0, SampleSummary(dive).lastTime) : duration;
}

double depthOfDive(const NN<BaseDictionary>& dive) {
    const double depth = BaseDictionary::numberForKey(dive, "max_depth");
    return std::isnan(depth) ? SampleSummary(dive).deepest : depth;
}
