/*
 * Checks buffers from the outside: equality, hash and order, reading from a position, growth of
 * the mutable kind, the text that a syntax gives for the bytes, and Base64 in both directions.
 * Short tables of input and expected result drive the cases whose rule is easiest to see side by
 * side, among them the lenient Base64 inputs.
 */
#include "Core/Utility/BaseBuffer.h"

#include "Core/Utility/BaseNull.h"
#include "Core/Utility/DynamicArray.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <concepts>
#include <random>

namespace {
// The length comes from the view, not from a terminating zero; a view made from a plain C string
// still ends at its first zero byte.
NN<BaseBuffer> bufferOf(std::string_view bytes) {
    return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size());
}
} // namespace

TEST(BaseBuffer, isAValue) {
    BaseAutoreleasePool pool;
    const NN<BaseBuffer> fixed = bufferOf("abc");
    const NN<BaseMutableBuffer> growing = BaseMutableBuffer::buffer();
    growing->appendString("ab"_S);
    // Read before the next append, so that a hash remembered from "ab" would show up as stale once
    // the content is "abc".
    const uint32_t hashBefore = growing->cachedHash();
    growing->appendString("c"_S);
    EXPECT_NE(growing->cachedHash(), hashBefore);
    EXPECT_TRUE(fixed->isEqual(*growing) && growing->isEqual(*fixed));
    EXPECT_EQ(fixed->cachedHash(), growing->cachedHash());
    // The same three bytes in an object of another class are not equal.
    EXPECT_FALSE(fixed->isEqual(*"abc"_S));
    EXPECT_TRUE(growing->immutableCopy()->isEqual(*fixed) && fixed->mutableCopy()->isEqual(*fixed));
    // The shorter buffer comes first whatever it holds, so "z" is less than "aa". At equal lengths
    // the bytes decide as unsigned numbers: 'b' is 0x62 and comes before 0xFF, which a signed char
    // would read as -1.
    const std::pair<const char*, const char*> ascending[] = {{"", "a"}, {"z", "aa"}, {"ab", "a\xFF"}};
    for (const auto& [less, greater] : ascending) {
        EXPECT_EQ(bufferOf(less)->compare(*bufferOf(greater)), -1) << less;
        EXPECT_EQ(bufferOf(greater)->compare(*bufferOf(less)), 1) << less;
    }
    EXPECT_EQ(fixed->compare(*growing), 0);
    // A filler that answers false yields null in place of a buffer.
    EXPECT_FALSE(BaseBuffer::bufferWithLength(1, [](uint8_t*) { return false; }));
}

TEST(BaseBuffer, isReadFromItsPosition) {
    BaseAutoreleasePool pool;
    const NN<BaseBuffer> buffer = bufferOf("abcde");
    char bytes[4];
    // Goes in as the number of bytes wanted and comes out as the number read: 4 of 4, then 1 of 4,
    // then 0 of 1 with the answer false.
    uint64_t count = 4;
    EXPECT_TRUE(buffer->read(bytes, count) && count == 4 && buffer->tell() == 4);
    EXPECT_TRUE(buffer->read(bytes, count) && count == 1 && bytes[0] == 'e');
    EXPECT_FALSE(buffer->read(bytes, count) || count);
    // Refused offsets and a refused write leave the position where the reads ended, at 5.
    EXPECT_FALSE(buffer->setOffset(6) || buffer->setOffset(-1) || buffer->write("f", 1));
    EXPECT_EQ(buffer->tell(), 5);
}

TEST(BaseTypedBuffer, hasRoomForItsNumbers) {
    static_assert(!std::constructible_from<BaseTypedBuffer<float>, uint64_t>);
    const float depths[] = {18.5, 12, 5};
    // The count is in elements: three floats take the 12 bytes that the comparison below expects.
    const auto buffer = BaseTypedBuffer<float>::bufferWithCount(std::size(depths));
    std::ranges::copy(depths, buffer->data());
    EXPECT_TRUE(buffer->isEqual(*BaseBuffer::bufferWithBytes(depths, sizeof(depths))));
}

TEST(BaseMutableBuffer, grows) {
    BaseAutoreleasePool pool;
    const NN<BaseMutableBuffer> buffer = BaseMutableBuffer::buffer();
    EXPECT_EQ(buffer->capacity(), 256u);
    buffer->setLength(10);
    EXPECT_EQ(buffer->text(), std::string(10, '\0'));
    // 10 + 246 fills the 256 bytes exactly, which must not grow the buffer yet; the append after
    // it has to.
    buffer->appendRepeatedByte(246, 'x');
    EXPECT_EQ(buffer->capacity(), 256u);
    buffer->appendBuffer(buffer); // its own bytes, while they move
    EXPECT_EQ(buffer->capacity(), 512u);
    EXPECT_EQ(buffer->text(),
              std::string(10, '\0') + std::string(246, 'x') + std::string(10, '\0') + std::string(246, 'x'));
    buffer->setLength(4096);
    EXPECT_TRUE(buffer->capacity() == 4096u && buffer->hasSuffix("") && buffer->bytes()[4095] == 0);
    // The new bytes start at the old length, 4096, and count at once, so the length is 4106 before
    // anything is written there.
    const uint8_t* const space = buffer->appendSpace(10);
    EXPECT_EQ(space, buffer->bytes() + 4096);
    EXPECT_EQ(buffer->length(), 4106);
    EXPECT_TRUE(buffer->setOffset(4000));
    // The position 4000 lies beyond the new end and is pulled back to 5.
    buffer->setLength(5);
    EXPECT_EQ(buffer->tell(), 5);
    buffer->setLength(0);
    EXPECT_EQ(buffer->capacity(), 256u);
    // Null and BaseNull append nothing. An object that is no string throws and leaves the length
    // alone.
    buffer->appendString(nullptr);
    buffer->appendString(BaseNull::sharedInstance());
    EXPECT_THROW(buffer->appendString(buffer), CastException);
    EXPECT_EQ(buffer->length(), 0);
}

TEST(BaseBuffer, hasATextInEverySyntax) {
    BaseAutoreleasePool pool;
    const struct {
        std::string_view bytes;
        // Holds a syntax, alone or with a flag added as in the last case; the loop narrows it to
        // uint16_t. The 17 bytes of the XMLElements case are one more than a line takes.
        int formatCode;
        const char* text;
    } cases[] = {
        {"\1\2\xFF", TextFormat::Description, "BUFFER ( \n   01 02 ff )"},
        {"", TextFormat::Description, "BUFFER (  )"},
        {"a\"b", TextFormat::JSON, R"("a\"b")"},
        {"\1", TextFormat::PropertyList, "<data>\n   01</data>"},
        {"ab", TextFormat::Plain, "ab"},
        {"0123456789abcdef0", TextFormat::XMLElements,
         "\n   30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66\n   30"},
        {"\1\2\xFF", TextFormat::Matlab, "uint8([ 1 2 255])"},
        {"", TextFormat::Matlab, "uint8([])"},
        {"abc", TextFormat::digestJSON, R"x("\u001BB64(YWJj)")x"},
        {"abc", TextFormat::digestJSON | TextFormat::jsonExtras, R"("YWJj"_b64)"},
    };
    for (const auto& [bytes, formatCode, text] : cases)
        EXPECT_EQ(BaseObject::toStringWithFormat(bufferOf(bytes), static_cast<uint16_t>(formatCode))->text(),
                  text);
    EXPECT_EQ(BaseObject::toStringWithFormat(makeObject<DynamicArray<int>>(), TextFormat::hostJSON)->text(),
              "null");
}

TEST(Base64, codesEveryLengthAndReadsWhatOthersWrite) {
    BaseAutoreleasePool pool;
    // One, two and three bytes cover each kind of padding. 0xFB 0xEF 0xBE is the six bits 111110
    // four times over, hence four times '+'.
    const std::pair<std::string_view, std::string_view> pairs[] = {
        {"", ""}, {"abc", "YWJj"}, {"\xFF", "/w=="}, {"\xFF\xFE", "//4="}, {"\xFB\xEF\xBE", "++++"}};
    for (const auto& [bytes, text] : pairs)
        EXPECT_EQ(base64EncodeBuffer(bufferOf(bytes))->text(), text);
    // What is no digit is skipped, '=' included, and a lone "Y" has six bits, too few for a byte.
    // So "YQ==YQ==" is read as the one group "YQYQ", whose 24 bits are 0x61 0x06 0x10.
    const std::pair<const char*, std::string_view> lenient[] = {
        {"YW Jj\n", "abc"}, {"YWJj====", "abc"},       {"Y", ""},
        {"YQ", "a"},        {"YQ==YQ==", "a\x06\x10"}, {"\xFF*", ""}};
    for (const auto& [text, bytes] : lenient)
        EXPECT_EQ(base64Decode(BaseString::stringWithBytes(text))->text(), bytes) << text;
    EXPECT_EQ(base64Decode(nullptr)->length(), 0);

    // The fixed seed gives the same bytes in every run. A byte is added after each check, so the
    // lengths go from 0 to 99.
    std::mt19937 random(1);
    std::string bytes;
    for (int length = 0; length < 100; ++length, bytes += static_cast<char>(random()))
        EXPECT_EQ(base64Decode(base64Encode(bytes.data(), bytes.size()))->text(), bytes);
}
