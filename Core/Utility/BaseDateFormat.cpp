#include "Core/Utility/BaseDate.h"

#include "Core/Utility/FoundationHooks.h"

#include <cstdlib>

// The pattern language of dates: '%' and a letter stand for a field, or for another pattern. Names are English.
//
//   %a %A weekday            %b %h %B month           %C century     %d day, two digits     %e day, one or two
//   %H hour                  %I hour of 12            %p AM or PM    %M minute              %S second
//   %j day of the year       %m month number          %y %Y year     %u %w weekday number   %U %W week of the year
//   %q %Q 1/100, 1/100000 s  %k %K month in the user's language      %n line feed           %s space    %t tab
//   %z +0200                 %L Z or +0200            %v Z+02        %J UTC+2               %Z name of the zone
//
// The rest are patterns of these. A letter that means nothing is dropped with its '%'.

namespace {
constexpr const char* weekdays[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
constexpr const char* months[] = {"January", "February", "March",     "April",   "May",      "June",
                                  "July",    "August",   "September", "October", "November", "December"};

const char* patternFor(char conversion) {
    switch (conversion) {
    case 'c': return "%a %h %e %T %Y";
    case 'D':
    case 'x': return "%m/%d/%y";
    case 'f': return "%Y/%m/%d";
    case 'F': return "%Y-%m-%d";
    case 'G': return "%d.%m.%Y";
    case 'i': return "%FT%T%L";
    case 'r': return "%I:%M:%S %p";
    case 'R': return "%H:%M";
    case 'T':
    case 'X': return "%H:%M:%S";
    default: return nullptr;
    }
}

class DateFormatter {
public:
    explicit DateFormatter(const DateComponents& date) : date_(date) {}

    void append(TextView pattern) {
        for (size_t i = 0; i < pattern.size(); ++i)
            if (pattern[i] != '%')
                text_.appendByte(pattern[i]);
            else if (++i < pattern.size())
                appendConversion(pattern[i]);
    }
    NN<BaseString> text() const { return text_.makeString(); }

private:
    void appendConversion(char conversion);
    void appendOffset() {
        const int minutes = std::abs(date_.offset) / 60;
        text_.appendFormat("%c%02d%02d", date_.offset < 0 ? '-' : '+', minutes / 60, minutes % 60);
    }
    void appendLocalizedMonth(LiteralString key) {
        text_.appendString(FoundationHooks::localize(BaseString::stringWithFormat(key, date_.month)));
    }
    int weekOfYear(int firstWeekday) const {
        return (date_.dayOfYear - 1 + 7 - (date_.weekday + 7 - firstWeekday) % 7) / 7;
    }

    const DateComponents& date_;
    FormatBuffer text_;
};

void DateFormatter::appendConversion(char conversion) {
    if (const char* pattern = patternFor(conversion))
        return append(pattern);
    const int offsetMinutes = std::abs(date_.offset) / 60;
    switch (conversion) {
    case '%': return text_.appendByte('%');
    case 'a': return text_.appendBytes(weekdays[date_.weekday], 3);
    case 'A': return text_.appendString(weekdays[date_.weekday]);
    case 'b':
    case 'h': return text_.appendBytes(months[date_.month - 1], 3);
    case 'B': return text_.appendString(months[date_.month - 1]);
    case 'C': return text_.appendFormat("%02d", date_.year / 100);
    case 'd': return text_.appendFormat("%02d", date_.day);
    case 'e': return text_.appendFormat("%2d", date_.day);
    case 'H': return text_.appendFormat("%02d", date_.hour);
    case 'I': return text_.appendFormat("%02d", (date_.hour + 11) % 12 + 1);
    case 'j': return text_.appendFormat("%03d", date_.dayOfYear);
    case 'J':
        text_.appendString("UTC");
        if (date_.offset)
            text_.appendFormat("%c%d", date_.offset < 0 ? '-' : '+', offsetMinutes / 60);
        if (offsetMinutes % 60)
            text_.appendFormat(":%02d", offsetMinutes % 60);
        return;
    case 'k': return appendLocalizedMonth("M_%i");
    case 'K': return appendLocalizedMonth("ML_%i");
    case 'L': return date_.offset ? appendOffset() : text_.appendByte('Z');
    case 'm': return text_.appendFormat("%02d", date_.month);
    case 'M': return text_.appendFormat("%02d", date_.minute);
    case 'n': return text_.appendByte('\n');
    case 'N':
        append("%a, %d %h %Y %T ");
        return date_.offset ? appendOffset() : text_.appendString("GMT");
    case 'p': return text_.appendString(date_.hour < 12 ? "AM" : "PM");
    case 'q': return text_.appendFormat("%02d", date_.fraction * 100 / 65536);
    case 'Q': return text_.appendFormat("%05d", int64_t{date_.fraction} * 100000 / 65536);
    case 's': return text_.appendByte(' ');
    case 'S': return text_.appendFormat("%02d", date_.second);
    case 't': return text_.appendByte('\t');
    case 'u': return text_.appendFormat("%d", (date_.weekday + 6) % 7 + 1);
    case 'U': return text_.appendFormat("%02d", weekOfYear(0));
    case 'v':
        text_.appendByte('Z');
        if (date_.offset)
            appendOffset();
        if (text_.view().ends_with("00"))
            text_.setLength(text_.length() - 2);
        return;
    case 'w': return text_.appendFormat("%d", date_.weekday);
    case 'W': return text_.appendFormat("%02d", weekOfYear(1));
    case 'y': return text_.appendFormat("%02d", date_.year % 100);
    case 'Y': return text_.appendFormat("%d", date_.year);
    case 'z': return appendOffset();
    case 'Z': return text_.appendString(date_.zoneName);
    default: return;
    }
}
} // namespace

NN<BaseString> DateComponents::format(TextView pattern) const {
    DateFormatter formatter(*this);
    formatter.append(pattern);
    return formatter.text();
}
