#include "Core/Utility/BaseBuffer.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {
using Sign = IOAbstract::Sign;

NN<BaseMutableBuffer> stream(std::string_view bytes = {}) {
    return makeObject<BaseMutableBuffer>(bytes.data(), bytes.size());
}

// The bytes as hexadecimal digits.
std::string hex(const NN<BaseMutableBuffer>& buffer) {
    std::string text;
    for (const char digit : buffer->hexDump()->text())
        if (digit != ' ' && digit != '\n')
            text += digit;
    return text;
}

template <class... T>
std::string written(LiteralString format, const T&... values) {
    const NN<BaseMutableBuffer> buffer = stream();
    return buffer->writeStructure(format, values...) ? hex(buffer) : "failed";
}
} // namespace

TEST(IOAbstract, writesStructures) {
    BaseAutoreleasePool pool;
    const std::pair<std::string, const char*> cases[] = {
        {written("<U16", 0x1234), "1234"},
        {written(">U16", 0x1234), "3412"},
        {written("U16", 0x1234), "3412"},
        {written(">U32 U32", uint32_t(1), 0xFFFFFFFE), "01000000feffffff"},
        {written("<U4 U4 S8", 0xA, 0xB, -2), "abfe"},
        {written("U4 U4", 0xA, 0xB), "ba"},
        {written("<U3U13", 5, 1), "a001"},
        {written("<S64", int64_t(-1)), "ffffffffffffffff"},
        {written("<U64", 1L << 40), "0000010000000000"},
        {written(">S64", 1LL << 40), "0000000000010000"},
        {written("<F32 F64", 1.5, -2.0), "3fc00000c000000000000000"},
        {written("C64", "abc"), "6162632020202020"},
        {written("C16", "abc"_S), "6162"},
        {written("Z Z", "abc", PN<BaseString>()), "61626300"
                                                  "00"},
        {written("V V v v v", 0, 300, -1, 1, -64), "00"
                                                   "ac02"
                                                   "03"
                                                   "02"
                                                   "8101"},
        {written("v", INT64_MIN), "01"},
        {written("V", UINT64_MAX), "ffffffffffffffffff01"},
        {written("<z U8 N U8 G72 U8", 1, 2, 3.0, 4, 5), "0204"
                                                        "000000000000000000"
                                                        "05"},
        {written("U8 $", 1), "failed"}, // a buffer is read from its start, and so is not at its end
        {written("$"), ""},
    };
    for (const auto& [result, expected] : cases)
        EXPECT_EQ(result, expected);
}

TEST(IOAbstract, readsWhatItWrote) {
    BaseAutoreleasePool pool;
    const NN<BaseMutableBuffer> buffer = stream();
    constexpr LiteralString format = ">S5 U3 < S16 U32 >S64 V v F32 F64 C64 Z P G24 z N U1 U7";
    ASSERT_TRUE(buffer->writeStructure(format, -16, 7, -2, 0xFFFFFFFF, INT64_MIN, UINT64_MAX, INT64_MIN + 1,
                                       0.5, std::numbers::pi, " text", "more text",
                                       static_cast<const void*>(&pool), 0, 0.0, 1, 127));
    int8_t five = 0;
    uint8_t three = 0;
    int16_t sixteen = 0;
    int64_t word = 0, variableSigned = 0, zero = 9;
    long smallest = 0;
    uint64_t variable = 0, seven = 0;
    double half = 0, pi = 0, notANumber = 0;
    float mismatch = 3;
    PN<BaseString> padded, ended;
    void* address = nullptr;
    bool bit = false;
    ASSERT_TRUE(buffer->readStructure(format, &five, &three, &sixteen, &word, &smallest, &variable,
                                      &variableSigned, &half, &pi, &padded, &ended, &address, &zero,
                                      &notANumber, &bit, &seven));
    EXPECT_EQ(std::tie(five, three, sixteen, word, smallest), std::tuple(-16, 7, -2, 0xFFFFFFFF, INT64_MIN));
    EXPECT_EQ(std::tie(variable, variableSigned, half, pi),
              std::tuple(UINT64_MAX, INT64_MIN + 1, 0.5, std::numbers::pi));
    EXPECT_EQ(padded->text(), " text");
    EXPECT_EQ(ended->text(), "more text");
    EXPECT_EQ(address, &pool);
    EXPECT_TRUE(std::isnan(notANumber));
    EXPECT_EQ(std::tuple(zero, bit, seven), std::tuple(0, true, 127u));

    // A destination of another kind stays as it is, and so do those behind the end.
    EXPECT_FALSE(buffer->readStructure("^U8 Z $", &mismatch, &three));
    EXPECT_EQ(std::tuple(mismatch, three), std::tuple(3, 7));
}

TEST(IOAbstract, failsWhereTheStreamEnds) {
    BaseAutoreleasePool pool;
    uint32_t first = 0, second = 7;
    EXPECT_FALSE(stream({"\1\0\0\0\2", 5})->readStructure("U32 U32", &first, &second));
    EXPECT_EQ(std::tuple(first, second), std::tuple(1u, 7u));
    PN<BaseString> text;
    EXPECT_FALSE(stream("no zero byte")->readStructure("Z", &text));
    EXPECT_TRUE(stream("short")->readStructure("C64", &text));
    EXPECT_EQ(text->text(), "short");
    EXPECT_FALSE(BaseBuffer::bufferWithBytes("", 0)->writeStructure("Z", "refused"));
    EXPECT_THROW(stream()->readNextByte(), IOException);
    // Ten bytes hold 64 bits; a hostile stream has more.
    EXPECT_EQ(stream(std::string(9, '\x80') + '\1')->readVariableInteger(Sign::Unsigned), INT64_MIN);
    EXPECT_THROW(stream(std::string(10, '\x80') + '\1')->readVariableInteger(Sign::Unsigned), IOException);
}

TEST(IOAbstract, readsLinesAndSkips) {
    BaseAutoreleasePool pool;
    const NN<BaseMutableBuffer> input = stream("first\r\nsecond"), line = BaseMutableBuffer::buffer();
    EXPECT_TRUE(input->readUntil("\r\n", line));
    EXPECT_EQ(line->text(), "first\r\n");
    EXPECT_FALSE(input->readUntil("\r\n", line));
    EXPECT_EQ(line->text(), "second");
    EXPECT_TRUE(input->readUntil("", line));
    EXPECT_EQ(line->text(), "");

    const NN<BaseMutableBuffer> large = stream(std::string(40000, 'x') + "end");
    EXPECT_TRUE(large->IOAbstract::skip(40000));
    EXPECT_EQ(large->readNextByte(), 'e');
    EXPECT_TRUE(large->skip(0));
    EXPECT_TRUE(large->skip(2));
    EXPECT_FALSE(large->skip(1));
}
