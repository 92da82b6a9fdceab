/*
 * Formats values with the printf-like formatter and compares the texts with those of snprintf or
 * with literals. One helper takes the text from a fresh string object, the other appends to a
 * buffer that already holds some, and tables of such results go with their expected texts to
 * expectTexts.
 */
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {
template <class... T>
std::string format(LiteralString format, const T&... arguments) {
    return std::string(BaseString::stringWithFormat(format, arguments...)->text());
}
template <class... T>
std::string formatAfter(const char* text, LiteralString format, const T&... arguments) {
    // The first text must be in the buffer before the format runs, since %P decides by it whether
    // to add a slash.
    FormatBuffer buffer;
    buffer.appendString(text);
    buffer.appendFormat(format, arguments...);
    return std::string(buffer.view());
}

struct Row {
    std::string text;
    std::string expected;
};
void expectTexts(std::initializer_list<Row> rows) {
    for (const Row& row : rows)
        EXPECT_EQ(row.text, row.expected);
}

enum class Level : uint8_t { Low = 3 };
using Metres = UnitValue<Dimension::distance>;
using Seconds = UnitValue<Dimension::time>;
} // namespace

TEST(StringFormatter, writesNumbersLikePrintf) {
    constexpr LiteralString integerFormats[] = {"%d", "%i", "%5d", "%-5d|", "%05d", "%+d", "% d",
                                                "%u", "%x", "%#x", "%08X",  "%o",   "%.3d"};
    constexpr LiteralString realFormats[] = {"%f",  "%g",     "%.0f",    "%.1f",    "%.15g", "%.17g",
                                             "%e",  "%10.3f", "%-9.2f|", "%012.4f", "%+.0f", "%#g",
                                             "% g", "%G",     "%.f",     "%.99f"};
    std::mt19937_64 random(1); // the bits of numbers of every size
    std::vector<double> reals = {
        0.0, -0.0, 0.5, 1.5, 2.5, 0.1, 1e15, 1e16, 5e-324, 1.7976931348623157e308, INFINITY};
    for (int i = 0; i < 500; ++i)
        reals.push_back(std::bit_cast<double>(random()));

    // The longest text is that of the largest double under %.99f: 309 digits, a point and 99
    // decimals, which make 411 bytes with a minus and the closing zero.
    char expected[512];
    for (const LiteralString& oneFormat : integerFormats)
        for (const int number : {0, 1, -1, 42, 123456, std::numeric_limits<int>::min()}) {
            std::snprintf(expected, sizeof(expected), oneFormat.text(), number);
            EXPECT_EQ(format(oneFormat, number), expected) << oneFormat.text();
        }
    for (const LiteralString& oneFormat : realFormats)
        for (const double number : reals) {
            std::snprintf(expected, sizeof(expected), oneFormat.text(), number);
            EXPECT_EQ(format(oneFormat, number), expected) << oneFormat.text();
        }
}

// The type of the argument rules, not the letter: %d writes 1.5 as 1.500000, a 64-bit number needs
// no length modifier, and -1 under %u keeps the 32 bits of an int.
TEST(StringFormatter, followsTheTypesOfTheArguments) {
    const int64_t large = 1234567890123;
    const char* const text = "x";
    const PN<BaseString> noString;
    // Unlike a plain double, a number object obeys the conversion: 2.5 gives 3 under %d, rounded
    // away from zero, and 2.50 under %.2f.
    const PN<BaseObject> noObject, number = BaseNumber::numberWithValue(BaseNumber::valueWithDouble(2.5));
    expectTexts({
        {format("%d %lu %u", large, std::numeric_limits<uint64_t>::max(), -1),
         "1234567890123 18446744073709551615 4294967295"},
        {format("%d %x", std::numeric_limits<int64_t>::min(), int64_t{-1}),
         "-9223372036854775808 ffffffffffffffff"},
        {format("%d %d %d", 1.5, "a", "b"_S), "1.500000 a b"},
        {format("%f %g %c", 1, 2u, 3), "1 2 3"},
        {format("%d %c %d %s", 'a', 'b', true, false), "a b 1 false"},
        {format("%s %s %s %S %s", -3, 0.1, 0.1F, 1e300, 4000000000u), "-3 0.1 0.1 1e+300 4000000000"},
        {format("%d %s", Level::Low, Level::Low), "3 3"},
        {format("%d %.2f %s", number, number, number), "3 2.50 2.5"},
        {format("%s %S %s %@ %@", static_cast<const char*>(nullptr), noString, noObject, noString, noObject),
         "(null) (null) null (null) (null)"},
        {format("%s %p", "x", static_cast<const void*>(nullptr)), "x (nil)"},
        {format("%p", text), format("%p", static_cast<const void*>(text))},
        {format("%@", static_cast<const void*>(nullptr)), "(nil)"}, // not every pointer is one to an object
        {format("%@ %1@", BaseDictionary::dictionaryWithKeysAndValues({{"a", 1}}),
                BaseDictionary::dictionaryWithKeysAndValues({{"a", 1}})),
         "DICTIONARY ( a -> 1 ) { \"a\" : 1 }"},
        {format("%s", BaseDictionary::dictionaryWithKeysAndValues({{"a", "x"}})), "{\"a\":\"x\"}"},
    });
}

// A conversion without an argument leaves a single % and ends the text, and surplus arguments
// follow at the end. With positions, the surplus starts after the highest one used: in the row
// that gives 57, the 5 is argument two and the 7 is left over. A huge width is cut to 99
// characters, and a negative precision counts as none.
TEST(StringFormatter, missingAndSurplusArgumentsShow) {
    expectTexts({
        {format("a=%d b=%d c", 5), "a=5 b=%"},
        {format("b=%5d c"), "b=%"},
        {format("x", 1, 2), "x12"},
        {format("x", 'a', 2u, 3.5, "b", "c"_S, Metres{1.5}), "xa23.500000bc1.500000"},
        {format("100%"), "100%"},
        {format("100%%, %5%"), "100%, %"},
        {format("%*d|%-*d|%*d", 5, 42, 5, 42, -5, 42), "   42|42   |42   "},
        {format("%*d", 1.5, 7), "1.5000007"},
        {format("%.*f %0*.*f", 2, 1.0, 6, 1, 2.5), "1.00 0002.5"},
        // Counts come from stored files, too.
        {format("%*d", std::numeric_limits<int>::max(), 1), std::string(98, ' ') + "1"},
        {format("%.*s", std::numeric_limits<int>::min(), "abc"), "abc"},
        {format("%2$s-%1$s", "x", "y"), "y-x"},
        {format("%2$d, %1$s, %2$d", "x", 5, 7), "5, x, 57"},
        {format("%3$s %1$s", "x"), "%"},
        {format("%2$s", "x", "y"), "y"},
    });
}

TEST(StringFormatter, fitsTextsIntoFields) {
    const std::string longText(150, 'x');
    expectTexts({
        {format("%.3s|%5s|%-5s|%5.1s", "abcdef", "ab", "ab", "ab"), "abc|   ab|ab   |    a"},
        {format("%5s", longText), longText},
        {format("%.120S", BaseString::stringWithText(longText)), std::string(120, 'x')},
        {format("%5s %.2s", 12, 3.14159), "   12 3."},
    });
    EXPECT_EQ(format("%s", BaseString::stringWithBytes("a\0b", 3)), std::string("a\0b", 3));
}

// The plain form escapes with backslashes, the # form doubles single quotes. A list becomes JSON
// first and is then quoted like a text, so its own quotes are escaped.
TEST(StringFormatter, quotes) {
    const PN<BaseObject> list = BaseArray::arrayWithObjects({1, "b"}), none;
    expectTexts({
        {format("%q", "a\"b\t\\\n"), R"("a\"b\t\\n")"},
        {format("%#q", "it's"), "'it''s'"},
        {format("%q%q%q", static_cast<const char*>(nullptr), none, 5), R"("""")"},
        {format("%q", BaseString::stringWithBytes("a\0b", 3)), R"("a\000b")"},
        {format("%q %q", list, PN<BaseObject>("a"_S)), R"("[1,\"b\"]" "a")"},
    });
}

// One slash joins the parts, whichever side brought its own, and a closing slash of the argument
// is dropped: a, b/ and /x give a/b/x. A null path still adds the slash, hence a//x. At the start
// of the text none is added.
TEST(StringFormatter, joinsPaths) {
    const PN<BaseString> none;
    expectTexts({
        {formatAfter("a", "%P", "b"), "a/b"},
        {formatAfter("a/", "%P", "/b"_S), "a/b"},
        {formatAfter("a", "%P/x", "b/"), "a/b/x"},
        {formatAfter("a", "%P", none), "a/"},
        {formatAfter("a", "%P/x", none), "a//x"},
        {format("%P", "b"), "b"},
        {format("%s%P%P", "a", "b", "c"), "a/b/c"},
    });
}

// Rounding comes before the choice of the prefix: 999.6 without decimals becomes 1000 and so 1k,
// while 999.94 with one decimal stays 999.9. Beyond the largest and the smallest prefix the number
// itself grows or becomes 0.
TEST(StringFormatter, choosesPrefixesOfSIUnits) {
    expectTexts({
        {format("% .1k", 0.0025), "2.5 m"},
        {format("%k %k %k %k", 1500.0, 1500, 7, 0), "2k 2k 7 0"},
        {format("%.1k", -1500), "-1.5k"},
        {format("%k %k", 1e33, 1e-40), "1000Q 0q"},
        {format("%.1k %k", 999.94, 999.6), "999.9 1k"},
        {format("% 4k|% 4k|% 4k", Seconds{0.0123}, Seconds{5}, Seconds{12345}), "12 ms|5000 ms|12 ks"},
        {format("%.1k", BaseNumber::numberWithValue(BaseNumber::valueWithDouble(2500, Dimension::distance))),
         "2.5km"},
        {format("%.2k", std::numeric_limits<uint64_t>::max()), "18.45E"},
    });
}

// %U takes a following text as the format with its unit in brackets, so 3.048 m becomes 10.0 ft;
// without one the quantity is written in metres. %.1f writes the bare number, and NaN shows as a
// dash under %S.
TEST(StringFormatter, writesUnits) {
    expectTexts({
        {format("%s %S %.1f", Metres{1.5}, Metres{NAN}, Metres{1.5}), "1.5 m - 1.5"},
        {format("%U, %U, %U", Metres{3.048}, "%.1f [ft]", Metres{1}, "%.0f [cm]"_S, Metres{2}),
         "10.0 ft, 100 cm, 2 m"},
        {format("%U", 5), "5"},
    });
}
