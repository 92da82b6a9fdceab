/*
 * Checks decoding, character counts and offsets, the written form in several syntaxes, and XML
 * escaping. Decoding and writing run through tables whose rows pair an input with its expected
 * result, so a new case is usually just a new row. Texts with a zero byte inside use the sv
 * suffix, which keeps the bytes behind it.
 */
#include "Core/Utility/BaseString.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

using namespace std::string_view_literals;

TEST(BaseStringCharacters, decodesAndReportsFaults) {
    BaseAutoreleasePool pool;
    constexpr char invalid[] = "Invalid UTF-8 string";
    // An empty warning marks a valid row. The length is how far the index moves, which for a
    // broken sequence stops before the byte that does not fit: E2 82 ends after 2 at the closing
    // zero byte.
    const struct {
        std::string_view bytes;
        uint32_t character;
        int64_t length; // of the sequence
        std::string warning;
    } rows[] = {
        {"A", 'A', 1, ""},
        {"é", 0xE9, 2, ""},
        {"€", 0x20AC, 3, ""},
        {"\xF4\x8F\xBF\xBF", 0x10FFFF, 4, ""},
        {"", 0, 1, ""},
        {"\x80", 0xFFFD, 1, invalid},
        {"\xC3(", 0xFFFD, 1, invalid},
        {"\xE2\x82", 0xFFFD, 2, invalid},
        {"\xE0\x80\x80", 0xFFFD, 3, "Overlong character U+0 in UTF-8 in 3 bytes"},
        {"\xC1\xBF", 0xFFFD, 2, "Overlong character U+7F in UTF-8 in 2 bytes"},
        {"\xED\xA0\x80", 0xFFFD, 3, "Illegal surrogate code point U+D800 in UTF-8"},
        {"\xEF\xBF\xBE", 0xFFFD, 3, "Reserved Unicode code point U+FFFE in UTF-8"},
        {"\xF4\x90\x80\x80", 0xFFFD, 4, "Unicode code point too high U+110000 in UTF-8"},
        {"\xFE\x80\x80\x80\x80\x80\x80", 0xFFFD, 7, "Overlong character U+0 in UTF-8 in 7 bytes"},
        {"\xFF\x80\x83\xBF\xBF\xBF\xBF\xBF", 0xFFFD, 8, "Unicode code point too high U+FFFFFFFF in UTF-8"},
    };
    for (const auto& row : rows) {
        const NN<BaseString> string = BaseString::stringWithText(row.bytes);
        const LogCapture log;
        int64_t index = 0;
        EXPECT_EQ(string->nextUnicodeCharacter(index), row.character) << row.warning;
        EXPECT_EQ(index, row.length) << row.warning;
        EXPECT_NE(log.text().find(row.warning), std::string::npos) << log.text();
        // Needed beside the search above, which finds an empty warning in whatever was logged.
        EXPECT_EQ(log.text().empty(), row.warning.empty()) << log.text();
        EXPECT_EQ(string->isValidUTF8(), row.warning.empty()) << row.warning;

        // Taken after isValidUTF8, which logs faults as well, so that a change from here on can
        // only come from the quiet call.
        const std::string logged = log.text();
        index = 0;
        string->nextUnicodeCharacter(index, BaseString::Warn::No);
        EXPECT_EQ(log.text(), logged);
    }
    EXPECT_FALSE("\xEF\xBF\xBD"_S->isValidUTF8()); // U+FFFD itself
    // Decoding stops at the inner zero byte with the index at 2, short of the 4 that a valid
    // three-byte text reaches.
    EXPECT_FALSE(BaseString::stringWithText("a\0b"sv)->isValidUTF8());
}

TEST(BaseStringCharacters, countsCharacters) {
    BaseAutoreleasePool pool;
    const NN<BaseString> string = BaseString::stringWithText("aé€b\0cd"sv);
    EXPECT_EQ(BaseString::characterCount(string), 4);
    EXPECT_EQ(BaseString::characterCount(nullptr), 0);
    // The characters before the zero byte take 1, 2, 3 and 1 bytes. Index 4 finds no further
    // character there and gives the full length, 10.
    const int64_t offsets[] = {0, 1, 3, 6, string->length()};
    for (int64_t i = 0; i < 5; ++i)
        EXPECT_EQ(string->byteOffsetOfCharacter(i), offsets[i]);
    EXPECT_EQ(string->characterAtIndex(-1), 'd');
    EXPECT_EQ(string->characterAtIndex(0), 'a');
}

TEST(BaseStringCharacters, writesItselfInEverySyntax) {
    BaseAutoreleasePool pool;
    using namespace TextFormat;
    const struct {
        std::string_view text;
        uint16_t format;
        std::string_view written;
    } rows[] = {
        {"a\"b\t\\", Description, R"("a\"b\t\")"},
        {"a\0b"sv, Description, R"("a")"},
        {"\b\t\n\r\"\\/\x01\f\x7Fé", hostJSON, "\"\\b\\t\\n\\r\\\"\\\\/\\u0001\\u000C\x7Fé\""},
        {"a\0b"sv, JSON, R"("a\u0000b")"},
        {"\x01\f", Lua, R"("\001\012")"},
        {"a<b", PropertyList, "<string>a<b</string>"},
        {"a<b\0c"sv, PropertyList, "<string>a<b</string>"},
        {"a\x0B", SourceLiteral, R"("a\x0B"_S)"},
        {"it's", Matlab, "'it''s'"},
        {"a\"b", Plain, "a\"b"},
        {"a<b", XMLElements, "a<b"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(asBaseString(BaseString::stringWithText(row.text)->textForFormat(row.format))->text(),
                  row.written);
}

TEST(BaseStringCharacters, escapesXML) {
    BaseAutoreleasePool pool;
    const NN<BaseString> raw = "<a b=\"c\">&'é</a>"_S, plain = "é;#"_S;
    EXPECT_EQ(raw->escapeXML()->text(), "&lt;a b=&quot;c&quot;&gt;&amp;&apos;é&lt;/a&gt;");
    EXPECT_EQ(raw->escapeXML()->unescapeXML()->text(), raw->text());
    // Only the five named entities are decoded, and only with their semicolon, so "&#65;" and a
    // final "&amp" stay as they are.
    EXPECT_EQ("&lt;&#65;&amp"_S->unescapeXML()->text(), "<&#65;&amp");
    // The first entity gives "&" and the "lt;" behind it is plain text; the lone ampersand is kept
    // and "&gt;" still decodes.
    EXPECT_EQ("&amp;lt;&&gt;"_S->unescapeXML()->text(), "&lt;&>");
    // With nothing to replace, both directions must return the same object and not merely an equal
    // one.
    EXPECT_EQ(plain->escapeXML().get(), plain.get());
    EXPECT_EQ(plain->unescapeXML().get(), plain.get());
}
