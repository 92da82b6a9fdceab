/*
 * Checks the conversion from UTF-8 to UTF-16 and back, what becomes of faulty input on each way,
 * and equality with other objects.
 */
#include "Core/Utility/UTF16String.h"

#include <gtest/gtest.h>

TEST(UTF16String, convertsBothWays) {
    BaseAutoreleasePool pool;
    // `back` differs from `utf8` just where the input is faulty: C3 lacks its second byte and
    // becomes U+FFFD, while the bracket behind it is kept. The second row holds the last and the
    // first surrogate pair, U+10FFFF and U+10000.
    const struct {
        const char* utf8;
        const char16_t* utf16;
        const char* back;
    } rows[] = {
        {"aé€\U0001F600", u"aé€\xD83D\xDE00", "aé€\U0001F600"},
        {"\U0010FFFF\U00010000", u"\xDBFF\xDFFF\xD800\xDC00", "\U0010FFFF\U00010000"},
        {"a\xC3(", u"a\xFFFD(", "a\uFFFD("},
        {"", u"", ""},
    };
    for (const auto& row : rows) {
        const Owned<UTF16String> string = makeObject<UTF16String>(BaseString::stringWithBytes(row.utf8));
        EXPECT_EQ(string->text(), row.utf16);
        EXPECT_EQ(string->toUTF8String()->text(), row.back);
        EXPECT_TRUE(string->isEqual(*makeObject<UTF16String>(row.utf16)));
    }
    // The literals are split because a hexadecimal escape takes in all hexadecimal digits that
    // follow, here the letters c, d and b. A lone high unit ends the text; a lone low one is
    // written as three bytes and the text goes on.
    const std::pair<const char16_t*, const char*> loneSurrogates[] = {{u"ab\xD800"
                                                                       u"cd",
                                                                       "ab"},
                                                                      {u"ab\xD800", "ab"},
                                                                      {u"a\xDC00"
                                                                       u"b",
                                                                       "a\xED\xB0\x80"
                                                                       "b"}};
    for (const auto& [utf16, utf8] : loneSurrogates)
        EXPECT_EQ(makeObject<UTF16String>(utf16)->toUTF8String()->text(), utf8);
}

TEST(UTF16String, differsFromPlainObjects) {
    struct PlainObject : BaseObject {};
    // Neither class overrides getClass, so the plain object can get as far as the cast in
    // isEqualToSameClass.
    EXPECT_FALSE(makeObject<UTF16String>(u"a")->isEqual(*makeObject<PlainObject>()));
    EXPECT_FALSE(makeObject<UTF16String>(u"a")->isEqual(*makeObject<UTF16String>(u"b")));
}
