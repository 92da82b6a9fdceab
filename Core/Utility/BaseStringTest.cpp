#include "Core/Utility/BaseString.h"

#include "Core/Utility/BaseBuffer.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::string_view_literals;

TEST(BaseString, resolvesLengths) {
    BaseAutoreleasePool pool;
    const struct {
        const char* bytes;
        int64_t length;
        std::string_view text;
    } rows[] = {
        {"depth", -1, "depth"}, {"depth", -2, "dept"}, {"depth", 2, "de"}, {"a\0b", 3, "a\0b"sv},
        {"depth", 0, ""},       {"depth", -9, ""},     {"", -2, ""},       {nullptr, 5, ""},
    };
    for (const auto& row : rows) {
        const NN<BaseString> string = BaseString::stringWithBytes(row.bytes, row.length);
        EXPECT_EQ(string->text(), row.text);
        EXPECT_EQ(string->bytes()[string->length()], 0);
        EXPECT_EQ(string->text().empty(), string.get() == BaseString::emptyString().get());
    }

    const PN<BaseBuffer> buffer = BaseBuffer::bufferWithBytes("depth", 5);
    EXPECT_EQ(BaseString::stringWithBuffer(buffer)->text(), "depth");
    EXPECT_EQ(BaseString::stringWithBuffer(nullptr)->text(), "");
}

TEST(BaseString, knowsLiteralsByTheirAddress) {
    BaseAutoreleasePool pool;
    // So many that they push each other out of the thread's cache.
    static constexpr char texts[1000][8] = {"salt", "fresh"};
    static constexpr auto literals = []<size_t... index>(std::index_sequence<index...>) {
        return std::array<LiteralString, sizeof...(index)>{texts[index]...};
    }
    (std::make_index_sequence<std::size(texts)>());
    const auto stringsOfAll = [] {
        std::vector<const BaseString*> found;
        for (const LiteralString literal : literals)
            found.push_back(BaseString::stringWithLiteral(literal).get());
        return found;
    };

    std::vector<const BaseString*> strings[4];
    {
        std::vector<std::jthread> threads;
        for (auto& found : strings)
            threads.emplace_back([&] { found = stringsOfAll(); });
    }
    for (const auto& found : strings)
        EXPECT_EQ(found, stringsOfAll());

    static constexpr char sameText[] = "salt";
    const NN<BaseString>& other = BaseString::stringWithLiteral(sameText);
    EXPECT_NE(other.get(), strings[0][0]);
    EXPECT_TRUE(other->isEqual(*strings[0][0]));
    EXPECT_NE(strings[0][2], strings[0][3]); // both empty
}

TEST(BaseString, comparesBytes) {
    BaseAutoreleasePool pool;
    const struct {
        std::string_view a, b;
        int order;
        bool areEqual;
    } rows[] = {
        {"a", "a", 0, true},   {"a", "b", -1, false},     {"é", "z", 1, false}, // bytes are unsigned
        {"ab", "a", 1, false}, {"a\0b"sv, "a", 0, false}, {"", "", 0, true},
    };
    for (const auto& row : rows) {
        const NN<BaseString> a = BaseString::stringWithText(row.a);
        const NN<BaseString> b = makeObject<BaseMutableString>(row.b);
        EXPECT_EQ(a->compare(*b), row.order) << row.a;
        EXPECT_EQ(b->compare(*a), -row.order) << row.a;
        EXPECT_EQ(a->isEqual(*b), row.areEqual) << row.a;
        EXPECT_EQ(a->cachedHash() == b->cachedHash(), row.areEqual) << row.a;
    }
}

TEST(BaseMutableString, grows) {
    BaseAutoreleasePool pool;
    const auto string = makeObject<BaseMutableString>();
    string->setLengthWithFill(64, 'x');
    EXPECT_EQ(string->capacity(), 65U);
    string->appendCharacter('y');
    EXPECT_EQ(string->capacity(), 130U);

    const auto longer = makeObject<BaseMutableString>();
    longer->setLength(1000);
    EXPECT_EQ(longer->capacity(), 1001U);

    const auto filled = makeObject<BaseMutableString>("a");
    filled->setLengthWithFill(3, 'x');
    EXPECT_EQ(filled->text(), "axx");
    filled->setLength(2);
    EXPECT_STREQ(filled->bytes(), "ax");
}

TEST(BaseMutableString, appendsAndForgetsItsHash) {
    BaseAutoreleasePool pool;
    const auto string = makeObject<BaseMutableString>("ab");
    const uint32_t hash = string->cachedHash();
    string->appendString(string);
    string->appendBytes(string->bytes() + 1, 2); // its own bytes, which move
    string->appendString(nullptr);
    string->appendBytes(nullptr);
    string->appendUnicodeCharacter(0x20AC);
    string->appendFormat("%d%S", 7, string);
    EXPECT_EQ(string->text(), "ababba€7ababba€");
    EXPECT_NE(string->cachedHash(), hash);
    EXPECT_EQ(string->cachedHash(), BaseString::stringWithText(string)->cachedHash());

    const NN<BaseImmutableObject> frozen = string->immutableCopy();
    const Owned<BaseObject> copy = string->copy();
    string->setLength(0);
    EXPECT_EQ(static_cast<BaseString&>(*frozen).text(), "ababba€7ababba€");
    EXPECT_TRUE(frozen->isEqual(*copy));
    EXPECT_EQ(frozen->immutableCopy().get(), frozen.get());
    EXPECT_EQ(frozen->copy().get(), frozen.get());
    EXPECT_EQ(string->mutableCopy().get(), string.get());
}
