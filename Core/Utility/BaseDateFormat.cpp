#include "Core/Utility/BaseDate.h"

#include "Core/Utility/FoundationHooks.h"

#include <cstdlib>

// The pattern language of dates: '%' and a letter stand for a field, or for another pattern. Names are
// English; only %k and %K are in the user's language.
//
//   %a %A     weekday, short and whole         %H %I %p  hour, hour of 12, AM or PM
//   %b %h %B  month, short and whole           %M %S     minute, second
//   %k %K     month in the user's language     %q %Q     hundredths, hundred-thousandths of the second
//   %C %y %Y  century, year of it, year        %z %L     the offset as +0200, %L with Z for none
//   %m %d %e  month and day, %e without zero   %v %J     the same as Z+02 and UTC+2
//   %j        day of the year                  %Z        the name of the zone
//   %u %w     weekday from 1 or, Sunday, 0     %n %s %t  line feed, space, tab
//   %U %W     week of the year, beginning on Sunday or Monday
//
// The rest are patterns of these. A letter that means nothing is dropped with its '%'.

namespace {
struct Pattern {
    char conversion;
    const char* pattern;
};
constexpr Pattern patterns[] = {
    {'c', "%a %h %e %T %Y"}, {'D', "%m/%d/%y"}, {'x', "%m/%d/%y"},    {'f', "%Y/%m/%d"}, {'F', "%Y-%m-%d"},
    {'G', "%d.%m.%Y"},       {'i', "%FT%T%L"},  {'r', "%I:%M:%S %p"}, {'R', "%H:%M"},    {'T', "%H:%M:%S"},
    {'X', "%H:%M:%S"},       {'n', "\n"},       {'s', " "},           {'t', "\t"},
};
constexpr TextView weekdays[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                 "Thursday", "Friday", "Saturday"};
constexpr TextView months[] = {"January", "February", "March",     "April",   "May",      "June",
                               "July",    "August",   "September", "October", "November", "December"};

bool isContinuationByte(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}

class DateFormatter {
public:
    explicit DateFormatter(const DateComponents& date) : date_(date) {}

    void append(TextView pattern) {
        for (size_t i = 0; i < pattern.size(); ++i) {
            if (pattern[i] != '%') {
                text_.appendByte(pattern[i]);
                continue;
            }
            if (++i < pattern.size())
                appendConversion(pattern[i]);
            while (i + 1 < pattern.size() && isContinuationByte(pattern[i + 1]))
                ++i; // the rest of a dropped character
        }
    }
    NN<BaseString> text() const { return text_.makeString(); }

private:
    void appendConversion(char conversion);
    bool appendNumber(char conversion);
    void appendName(char conversion);
    void appendOffset() {
        const int minutes = std::abs(date_.offset) / 60;
        text_.appendFormat("%c%02d%02d", date_.offset < 0 ? '-' : '+', minutes / 60, minutes % 60);
    }
    int weekOfYear(int firstWeekday) const {
        return (date_.dayOfYear - 1 + 7 - (date_.weekday + 7 - firstWeekday) % 7) / 7;
    }

    const DateComponents& date_;
    FormatBuffer text_;
};

void DateFormatter::appendConversion(char conversion) {
    for (const Pattern& known : patterns)
        if (known.conversion == conversion)
            return append(known.pattern);
    if (!appendNumber(conversion))
        appendName(conversion);
}

bool DateFormatter::appendNumber(char conversion) {
    const struct {
        char conversion;
        LiteralString format;
        int value;
    } fields[] = {
        {'C', "%02d", date_.year / 100},
        {'d', "%02d", date_.day},
        {'e', "%2d", date_.day},
        {'H', "%02d", date_.hour},
        {'I', "%02d", (date_.hour + 11) % 12 + 1},
        {'j', "%03d", date_.dayOfYear},
        {'m', "%02d", date_.month},
        {'M', "%02d", date_.minute},
        {'q', "%02d", date_.fraction * 100 / 65536},
        {'Q', "%05d", static_cast<int>(date_.fraction * 100000LL / 65536)},
        {'S', "%02d", date_.second},
        {'u', "%d", (date_.weekday + 6) % 7 + 1},
        {'U', "%02d", weekOfYear(0)},
        {'w', "%d", date_.weekday},
        {'W', "%02d", weekOfYear(1)},
        {'y', "%02d", date_.year % 100},
        {'Y', "%d", date_.year},
    };
    for (const auto& field : fields)
        if (field.conversion == conversion) {
            text_.appendFormat(field.format, field.value);
            return true;
        }
    return false;
}

void DateFormatter::appendName(char conversion) {
    const TextView weekday = weekdays[date_.weekday], month = months[date_.month - 1];
    const int offsetMinutes = std::abs(date_.offset) / 60;
    switch (conversion) {
    case '%':
        return text_.appendByte('%');
    case 'a':
        return text_.appendString(weekday.substr(0, 3));
    case 'A':
        return text_.appendString(weekday);
    case 'b':
    case 'h':
        return text_.appendString(month.substr(0, 3));
    case 'B':
        return text_.appendString(month);
    case 'k':
    case 'K':
        return text_.appendString(FoundationHooks::localize(
            BaseString::stringWithFormat("%s_%i", conversion == 'k' ? "M" : "ML", date_.month)));
    case 'p':
        return text_.appendString(date_.hour < 12 ? "AM" : "PM");
    case 'J':
        text_.appendString("UTC");
        if (date_.offset)
            text_.appendFormat("%c%d", date_.offset < 0 ? '-' : '+', offsetMinutes / 60);
        if (offsetMinutes % 60)
            text_.appendFormat(":%02d", offsetMinutes % 60);
        return;
    case 'L':
        return date_.offset ? appendOffset() : text_.appendByte('Z');
    case 'N':
        append("%a, %d %h %Y %T ");
        return date_.offset ? appendOffset() : text_.appendString("GMT");
    case 'v':
        text_.appendByte('Z');
        if (date_.offset)
            appendOffset();
        if (text_.view().ends_with("00"))
            text_.setLength(text_.length() - 2);
        return;
    case 'z':
        return appendOffset();
    case 'Z':
        return text_.appendString(date_.zoneName);
    }
}
} // namespace

NN<BaseString> DateComponents::format(TextView pattern) const {
    DateFormatter formatter(*this);
    formatter.append(pattern);
    return formatter.text();
}
