#include "Core/Utility/FormatBuffer.h"

#include <gtest/gtest.h>

TEST(FormatBuffer, keepsItsTextWhenItGrows) {
    FormatBuffer buffer;
    std::string expected;
    for (int i = 0; i < 3000; ++i) {
        buffer.appendByte(static_cast<char>('a' + i % 26));
        buffer.appendString("0123456789");
        expected += static_cast<char>('a' + i % 26);
        expected += "0123456789";
    }
    EXPECT_EQ(buffer.view(), expected);
}

TEST(FormatBuffer, encodesCodePoints) {
    FormatBuffer buffer;
    for (const uint32_t codePoint : {0x7F, 0x80, 0x7FF, 0x800, 0xFFFD, 0x10000, 0x10FFFF, 0x110000})
        buffer.appendUnicodeCharacter(codePoint);
    EXPECT_EQ(buffer.view(), "\x7F\u0080\u07FF\u0800\uFFFD\U00010000\U0010FFFF\uFFFD");
}
