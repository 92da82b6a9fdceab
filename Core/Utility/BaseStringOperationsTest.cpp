/*
 * Checks the searches, comparisons, number readers and builders of BaseString, mostly through
 * tables of input and expected result. The rows concentrate on the edges: empty and null
 * arguments, zero bytes inside a text, letters beyond ASCII, and ranges or numbers out of bounds.
 * Comparisons of get() check identity, that is, that a function with nothing to do returned the
 * same object and not an equal one. Each test opens an autorelease pool before it makes its first
 * string.
 */
#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/Dimension.h"

#include <gmock/gmock.h>

using namespace std::string_view_literals;
using testing::ElementsAre;

namespace {
using Case = BaseString::Case;

// Takes a view with a length, so a row can carry a zero byte inside its text.
NN<BaseString> text(std::string_view text) {
    return BaseString::stringWithText(text);
}

// Copies the items into standard strings, which the matchers can compare and print.
std::vector<std::string> textsOf(const PN<BaseStringArray>& array) {
    std::vector<std::string> texts;
    for (const auto& item : BaseStringArray::items(array))
        texts.emplace_back(item->text());
    return texts;
}
} // namespace

TEST(BaseStringOperations, findsTexts) {
    BaseAutoreleasePool pool;
    // In the row with the zero byte the two readings of a text part ways: the search stops at the
    // zero and misses "bc", while the suffix test looks at the last two bytes and finds it.
    const struct {
        std::string_view string, part;
        int32_t index;
        bool isPrefix, isSuffix;
    } rows[] = {
        {"depth", "dep", 0, true, false},   {"depth", "pth", 2, false, true},
        {"depth", "", 0, true, true},       {"depth", "depths", -1, false, false},
        {"a\0bc"sv, "bc", -1, false, true}, {"", "a", -1, false, false},
    };
    for (const auto& row : rows) {
        const NN<BaseString> string = text(row.string);
        EXPECT_EQ(string->indexOfString(row.part), row.index) << row.part;
        // Must agree with the search above, as both see the same part of the text.
        EXPECT_EQ(BaseString::containsString(string, text(row.part)), row.index >= 0) << row.part;
        EXPECT_EQ(string->hasPrefix(row.part), row.isPrefix) << row.part;
        EXPECT_EQ(string->hasSuffix(row.part), row.isSuffix) << row.part;
    }
    EXPECT_TRUE(BaseString::hasPrefix("Depth"_S, "dEP", Case::Insensitive));
    // The string is shorter than the prefix, though the bytes it has all match.
    EXPECT_FALSE(BaseString::hasPrefix("De"_S, "dep", Case::Insensitive));
    EXPECT_TRUE(BaseString::hasSuffix("Depth"_S, "PTH", Case::Insensitive));
    EXPECT_FALSE(BaseString::hasSuffix("Depth"_S, "PTH"));
    EXPECT_FALSE(BaseString::hasPrefix(nullptr, ""));
    EXPECT_FALSE(BaseString::hasSuffix(nullptr, "", Case::Insensitive));
    // Needs "É" folded to "é", which byte-wise folding of ASCII would not do.
    EXPECT_TRUE(BaseString::containsString("ÉTÉ"_S, "té"_S, Case::Insensitive));
    // With both null, the missing string decides; in the next line but one a missing part counts
    // as found.
    EXPECT_FALSE(BaseString::containsString(nullptr, nullptr));
    EXPECT_TRUE(BaseString::containsString("a"_S, nullptr));
}

TEST(BaseStringOperations, comparesWithoutCase) {
    BaseAutoreleasePool pool;
    const std::string_view ascending[] = {"",  "_", "ABC", "abcd",
                                          "b", "É", "é"}; // "_" is below "a" and above "A"
    // Compares every pair in both orders and each text with itself. The expected value is the sign
    // of i - j: for i = 2 and j = 3 it is 0 - 1 = -1. "É" and "é" have places of their own, since
    // they count as different texts.
    for (size_t i = 0; i < std::size(ascending); ++i)
        for (size_t j = 0; j < std::size(ascending); ++j)
            EXPECT_EQ(text(ascending[i])->compareCaseInsensitive(text(ascending[j])), (i > j) - (i < j));
    // The comparison ends at the zero byte and does not get to the "d".
    EXPECT_EQ("abc\0d"_S->compareCaseInsensitive("ABC"_S), 0);
    EXPECT_EQ("a"_S->compareCaseInsensitive(nullptr), 1);
}

TEST(BaseStringOperations, recognisesIdentifiers) {
    BaseAutoreleasePool pool;
    for (const char* identifier : {"_a1", "Z", "_"})
        EXPECT_TRUE(text(identifier)->isIdentifier()) << identifier;
    // An empty text, a leading digit, and bytes other than ASCII letters, digits and the
    // underscore are each refused.
    for (const char* other : {"", "1a", "a-b", "é", "a "})
        EXPECT_FALSE(text(other)->isIdentifier()) << other;
}

TEST(BaseStringOperations, readsNumbers) {
    BaseAutoreleasePool pool;
    // The default passed below is 99, so that value marks a text that is refused. "0x10" gives 0
    // because reading in base 10 stops at the "x". The two long rows stand on either side of the
    // largest 64-bit value: the first is still read, the second overflows.
    const std::pair<const char*, int64_t> integers[] = {{"12", 12},
                                                        {" \n-7 m", -7},
                                                        {"+3.9", 3},
                                                        {"0x10", 0},
                                                        {"9223372036854775807", INT64_MAX},
                                                        {"9223372036854775808", 99},
                                                        {"x", 99},
                                                        {"-", 99},
                                                        {"", 99}};
    for (const auto& [string, value] : integers) {
        EXPECT_EQ(BaseString::int64Value(text(string), 99), value) << string;
        // The largest 64-bit value is read but does not fit 32 bits, so this call falls back to
        // the default.
        EXPECT_EQ(BaseString::intValue(text(string), 99), value > INT32_MAX ? 99 : value) << string;
    }
    EXPECT_EQ(BaseString::intValue(nullptr, 5), 5);

    // The default here is -1. Ten feet come out as 3.048, in metres, and are refused only where a
    // time is expected; a number without a unit passes for any dimension. An unknown unit spoils
    // the whole text, even though it starts with a number.
    const struct {
        const char* string;
        uint8_t dimension;
        double value;
    } reals[] = {
        {"12.5", 0, 12.5},
        {"12.5", Dimension::distance, 12.5},
        {"10 ft", 0, 3.048},
        {"10 ft", Dimension::distance, 3.048},
        {"10 ft", Dimension::time, -1},
        {"10 parsec", 0, -1},
        {"deep", 0, -1},
    };
    for (const auto& row : reals)
        EXPECT_DOUBLE_EQ(BaseString::doubleValue(text(row.string), -1, row.dimension), row.value)
            << row.string;
    // Without a default of its own the call gives NaN, which is unequal to itself and so needs
    // isnan.
    EXPECT_TRUE(std::isnan(BaseString::doubleValue(nullptr)));
}

TEST(BaseStringOperations, cutsAndTrims) {
    BaseAutoreleasePool pool;
    const NN<BaseString> string = "a b"_S;
    // The text has three bytes. Ends beyond it are pulled back to 3, a start of -5 to 0, and the
    // reversed range 2 to 1 comes out empty.
    const struct {
        int64_t from, to;
        const char* result;
    } rows[] = {{0, 1, "a"}, {1, 3, " b"}, {2, 99, "b"}, {2, 1, ""}, {9, 12, ""}, {-5, 1, "a"}};
    for (const auto& row : rows)
        EXPECT_EQ(string->substring(row.from, row.to)->text(), row.result);
    // The clamped range covers the whole text, so no new string is made.
    EXPECT_EQ(string->substring(0, 99).get(), string.get());

    EXPECT_EQ(string->stringByTrimmingWhitespace().get(), string.get());
    // All six whitespace bytes stand in front, and one behind; the space between the letters
    // stays.
    EXPECT_EQ(" \t\n\v\f\ra b\n"_S->stringByTrimmingWhitespace()->text(), "a b");
    EXPECT_EQ("   "_S->stringByTrimmingWhitespace()->text(), "");

    EXPECT_EQ(string->stringByRemovingPrefix("a ")->text(), "b");
    EXPECT_EQ(string->stringByRemovingPrefix("a b")->text(), "");
    // "b" occurs in the text but not at its start, so nothing is removed. A null prefix in the
    // next line has the same effect.
    EXPECT_EQ(string->stringByRemovingPrefix("b").get(), string.get());
    EXPECT_EQ(string->stringByRemovingPrefix(nullptr).get(), string.get());
}

TEST(BaseStringOperations, splits) {
    BaseAutoreleasePool pool;
    constexpr uint32_t noLimit = 0xFFFFFFFF;
    const NN<BaseString> list = "a,b,c"_S;
    EXPECT_THAT(textsOf(list->componentsSeparatedByString(",")), ElementsAre("a", "b", "c"));
    EXPECT_THAT(textsOf(list->componentsSeparatedByString(",", 2)), ElementsAre("a", "b,c"));
    // A separator at the very end leaves an empty last item.
    EXPECT_THAT(textsOf(list->componentsSeparatedByString("b,c")), ElementsAre("a,", ""));
    // The two limits work one after the other: two items at most from cutting, then padding up to
    // three, so the minimum can exceed the maximum.
    EXPECT_THAT(textsOf(list->componentsSeparatedByString(",", 2, 3)), ElementsAre("a", "b,c", ""));
    EXPECT_THAT(textsOf(""_S->componentsSeparatedByString(",", noLimit, 3)), ElementsAre("", "", ""));
    // A separator that does not occur and an empty one both leave a single item, the very string
    // that was to be split.
    for (const char* absent : {";", ""})
        EXPECT_EQ(BaseStringArray::objectAtIndex(list->componentsSeparatedByString(absent), 0).get(),
                  list.get());
    EXPECT_FALSE(BaseString::componentsSeparatedByString(nullptr, ","));
    // A null separator gives no array at all, unlike the empty one above.
    EXPECT_FALSE(BaseString::componentsSeparatedByString(list, nullptr));
}

TEST(BaseStringOperations, joins) {
    BaseAutoreleasePool pool;
    // Items of different kinds show that each is turned into its own text: a string, a number and
    // the null object.
    const Owned<BaseArray> array = BaseArray::arrayWithObjects({"a", 1.5, BaseNull::sharedInstance()});
    EXPECT_EQ(BaseString::stringByJoiningArray(array, ", ", "[", "]")->text(), "[a, 1.5, null]");
    // Without items the prefix and suffix still appear.
    EXPECT_EQ(BaseString::stringByJoiningArray(makeObject<BaseArray>(), ", ", "[", "]")->text(), "[]");
    EXPECT_EQ(BaseString::stringByJoiningArray(nullptr, ", ")->text(), "");
    EXPECT_EQ("a"_S->stringByAppendingString("b")->text(), "ab");
    // The result is an empty string, not null.
    EXPECT_EQ(BaseString::stringByAppendingString(nullptr, nullptr)->text(), "");
}

TEST(BaseStringOperations, replaces) {
    BaseAutoreleasePool pool;
    // The first two rows show that matches do not overlap and are taken from the left: in "aaa"
    // the first two bytes become "b" and the last "a" stays. A null replacement deletes the
    // target.
    const struct {
        const char *string, *target, *replacement, *result;
    } rows[] = {{"aaaa", "aa", "a", "aa"},
                {"aaa", "aa", "b", "ba"},
                {"a-b-", "-", nullptr, "ab"},
                {"ab", "c", "d", "ab"},
                {"ab", "", "", "ab"}};
    for (const auto& row : rows)
        EXPECT_EQ(BaseString::replacingOccurrencesOf(text(row.string), row.target, row.replacement)->text(),
                  row.result);
    EXPECT_FALSE(BaseString::replacingOccurrencesOf("a"_S, "", "x"));
    EXPECT_FALSE(BaseString::replacingOccurrencesOf(nullptr, "a", "b"));

    // The byte after the zero is replaced too, so this function works on the whole text.
    EXPECT_EQ(BaseString::replacingCharacterOf(text("a\0a"sv), 'a', 'b')->text(), "b\0b"sv);
    EXPECT_EQ(BaseString::replacingCharacterOf(nullptr, 'a', 'b')->text(), "");
    // Null stays null here, where replacingCharacterOf above turns it into an empty string.
    EXPECT_FALSE(BaseString::stringByReplacingCharacter(nullptr, 'a', 'b'));
}
