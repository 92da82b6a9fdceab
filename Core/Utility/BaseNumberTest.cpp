/*
 * Tests sharing, equality with hashing, ordering, conversion and text of numbers, then mutable
 * numbers and enumeration codes. Most tests are tables whose rows hold edge cases and the expected
 * answer. The helpers below build their numbers through numberWithValue, so small integers and
 * booleans in the tables are shared objects, while real numbers are new ones.
 */
#include "Core/Utility/BaseNumber.h"

#include "Core/Utility/BaseString.h"
#include "Core/Utility/NotificationThread.h"
#include "Core/Utility/PhysicalUnits.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>
#include <thread>

namespace {
NN<BaseNumber> number(BaseNumber::Value value) {
    return BaseNumber::numberWithValue(value);
}
NN<BaseNumber> integer(int64_t value, uint8_t tag = 0) {
    return number(BaseNumber::valueWithInteger(value, tag));
}
// The literal picks the overload and with it the kind: 0.1 makes a double, 0.1F a float.
NN<BaseNumber> real(double value, uint8_t tag = 0) {
    return number(BaseNumber::valueWithDouble(value, tag));
}
NN<BaseNumber> real(float value, uint8_t tag = 0) {
    return number(BaseNumber::valueWithFloat(value, tag));
}
NN<BaseNumber> boolean(bool value) {
    return number(BaseNumber::valueWithBool(value));
}
} // namespace

TEST(BaseNumber, sharesSmallIntegersAndBooleans) {
    BaseAutoreleasePool pool;
    // The pointers are kept after the pool of the thread is gone, which works because shared
    // numbers never die.
    std::vector<const BaseNumber*> seen[2]; // by two threads at once
    const auto look = [](std::vector<const BaseNumber*>& numbers) {
        BaseAutoreleasePool threadPool;
        for (int64_t value = -10; value <= 100; ++value)
            for (const uint8_t tag : {0, 1, 255})
                numbers.push_back(integer(value, tag).get());
        for (const int64_t value : {101, 3600, 10000}) // seconds of a dive
            numbers.push_back(integer(value).get());
        numbers.push_back(boolean(false).get());
        numbers.push_back(boolean(true).get());
    };
    // Both threads ask for the same values in the same order, so they race to make each one.
    std::thread other(look, std::ref(seen[0]));
    look(seen[1]);
    other.join();
    // Equal position by position means that both threads got the same objects.
    EXPECT_EQ(seen[0], seen[1]);
    std::sort(seen[0].begin(), seen[0].end());
    // After sorting, an address used for two different values would stand next to itself. This
    // also shows that false isn't the object of 0, nor true that of 1.
    EXPECT_EQ(std::adjacent_find(seen[0].begin(), seen[0].end()), seen[0].end());

    // One past each limit: 10001 without a tag, 101 with one. Both objects live until the
    // comparison is done, so their addresses can't coincide by reuse.
    EXPECT_NE(integer(10001).get(), integer(10001).get());
    EXPECT_NE(integer(101, 1).get(), integer(101, 1).get());
    EXPECT_NE(real(7.0).get(), real(7.0).get());
}

TEST(BaseNumber, equalNumbersOfAllKindsHashAlike) {
    BaseAutoreleasePool pool;
    // 16777217 is 2^24 + 1, which a float would round to 16777216. The row is unequal because an
    // integer and a real number are compared as doubles. The last row would be equal as doubles
    // and needs the integer path.
    const struct {
        NN<BaseNumber> a, b;
        bool areEqual;
    } rows[] = {
        {integer(2), real(2.0), true},
        {integer(2), real(2.0F), true},
        {boolean(true), integer(1), true},
        {real(0.1), real(0.1F), true}, // compare as floats
        {integer(16777217), real(16777216.0F), false},
        {integer(0), real(-0.0), true},
        {real(0.0), real(-0.0), false},
        {real(NAN), real(NAN), true},
        {integer(7), integer(7, 3), true},
        {integer(7, 2), integer(7, 3), false},
        {real(1.0, Dimension::distance), real(1.0, Dimension::time), false},
        {integer((1LL << 60) + 1), integer(1LL << 60), false},
    };
    for (const auto& [a, b, areEqual] : rows) {
        SCOPED_TRACE(BaseString::stringWithFormat("%@, %@", a, b)->bytes());
        EXPECT_EQ(a->isEqual(*b), areEqual);
        // Equality must hold in both directions, whichever kind is on the left.
        EXPECT_EQ(b->isEqual(*a), areEqual);
        // Unequal numbers may share a hash, as 0.0 and -0.0 do, so nothing is asked of them.
        if (areEqual) {
            EXPECT_EQ(a->cachedHash(), b->cachedHash());
        }
    }
    // An object of another class is unequal even if its text looks the same.
    EXPECT_FALSE(integer(1)->isEqual(*"1"_S));
}

TEST(BaseNumber, hasATotalOrder) {
    BaseAutoreleasePool pool;
    // The last two rows come after NaN because the tag outranks the value. Integer 0, false and
    // 0.0 have the same value and are ordered by kind, while -0.0 lies below all three.
    const NN<BaseNumber> ascending[] = {
        real(-NAN),
        real(-INFINITY),
        integer(-1),
        real(-0.0),
        integer(0),
        boolean(false),
        real(0.0),
        integer(1),
        real(1.0),
        real(1.0F),
        integer((1LL << 60)),
        integer((1LL << 60) + 1),
        real(INFINITY),
        real(NAN),
        integer(-5, 1),
        real(0.0, 2),
    };
    const int count = std::size(ascending);
    // Compares every pair both ways, and each number with itself: the later one must give 1, the
    // earlier one -1, the same one 0.
    for (int i = 0; i < count; ++i)
        for (int j = 0; j < count; ++j)
            EXPECT_EQ(ascending[i]->compare(*ascending[j]), (i > j) - (i < j)) << i << ", " << j;
}

TEST(BaseNumber, convertsItsValue) {
    constexpr int fallback = -1; // for what doesn't fit
    // 0.49999999999999994 is the largest double below one half; adding 0.5 to it would give 1. (5
    // << 32) + 7 has 7 in its low 32 bits, so a plain cast would answer 7 and not the fallback.
    const struct {
        NN<BaseNumber> number;
        int64_t integer;
        int32_t shortInteger;
        bool boolean;
    } rows[] = {
        {real(2.5), 3, 3, true},
        {real(-2.5), -2, -2, true},
        {real(-0.4F), 0, 0, true},
        {real(0.49999999999999994), 0, 0, true},
        {real(0x1p52 + 1), (1LL << 52) + 1, fallback, true},
        {boolean(true), 1, 1, true},
        {integer((5LL << 32) + 7), (5LL << 32) + 7, fallback, true},
        {real(NAN), fallback, fallback, true},
        {real(1e300), fallback, fallback, true},
        {real(0.0), 0, 0, false},
    };
    // The names bound here hide the helper functions of the same names inside the loop.
    for (const auto& [number, integer, shortInteger, boolean] : rows) {
        EXPECT_EQ(number->int64Value(fallback), integer);
        EXPECT_EQ(number->intValue(fallback), shortInteger);
        EXPECT_EQ(number->boolValue(), boolean);
    }
}

TEST(BaseNumber, hasATextInEverySyntax) {
    using namespace TextFormat;
    const NN<BaseNumber> distance = real(2.5, Dimension::distance);
    // The same distance shows where the unit goes: after a space in a description, after an
    // underscore in source and extended JSON, and nowhere in plain JSON or property lists. The
    // integer tagged with a dimension gets no unit.
    const struct {
        NN<BaseNumber> number;
        uint16_t formatCode;
        const char* text;
    } rows[] = {
        {real(2.0), JSON, "2"},
        {real(0.1), JSON, "0.1"},
        {real(0.1F), JSON, "0.1"},
        {integer(1234567890123), JSON, "1234567890123"},
        {real(INFINITY), JSON, "9e9999"},
        {real(-INFINITY), JSON, "-9e9999"},
        {real(NAN), JSON, "null"},
        {real(INFINITY), JSON | jsonExtras, "Infinity"},
        {real(-INFINITY), JSON | jsonExtras, "-Infinity"},
        {real(NAN), JSON | jsonExtras, "NaN"},
        {real(INFINITY), Lua, "inf"},
        {distance, Description, "2.5 m"},
        {distance, SourceLiteral, "NBR(2.5_m)"},
        {distance, JSON | jsonExtras, "2.5_m"},
        {distance, JSON, "2.5"},
        {distance, PropertyList, "<real>2.5</real>"},
        {boolean(true), PropertyList, "<true />"},
        {integer(3), PropertyList, "<integer>3</integer>"},
        {integer(3, Dimension::distance), Description, "3"},
        {integer(3), SourceLiteral, "NBR(3)"},
    };
    for (const auto& [number, formatCode, text] : rows)
        EXPECT_EQ(BaseObject::toStringWithFormat(number, formatCode)->text(), text) << formatCode;
}

// Numbers with few decimals take a shorter way to the same text.
TEST(BaseNumber, writesRealNumbersAsPrintfDoes) {
    BaseAutoreleasePool pool;
    // 999999999.999 is the largest number of thousandths below the 1e12 limit and 1e9 the first
    // value beyond it, so both ways are tried at the border.
    std::vector<double> numbers = {0.0,           -0.0, 0.001, -0.001, 0.0005, 0.1 + 0.2,
                                   999999999.999, 1e9,  1e12,  1e15,   1e300};
    // A fixed seed gives the same numbers in each run, so a failure can be repeated.
    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; ++i) {
        // Up to three decimals suit the short way; the divisor 10000 mostly leads to the long one.
        const auto decimals = static_cast<double>(std::array{1, 10, 100, 1000, 10000}[random() % 5]);
        // Shifting by 0 to 59 bits spreads the sizes from a few digits to 19, and the signed type
        // brings in negative numbers.
        const auto digits = static_cast<double>(static_cast<int64_t>(random()) >> (random() % 60));
        numbers.push_back(digits / decimals);
        // The nearest double towards 0 is no longer an exact number of thousandths, though 15
        // digits often give the same text.
        numbers.push_back(std::nextafter(digits / decimals, 0));
    }
    for (const double number : numbers) {
        char expected[40];
        std::snprintf(expected, sizeof(expected), "%.15g", number);
        const auto object = makeObject<BaseNumber>(BaseNumber::valueWithDouble(number));
        ASSERT_EQ(BaseObject::toStringWithFormat(object, TextFormat::hostJSON)->text(), expected);
    }
}

TEST(BaseMutableNumber, copiesItsValue) {
    const NN<BaseImmutableObject> tagged = real(2.5, Dimension::distance)->mutableCopy();
    const auto& changing = static_cast<BaseMutableNumber&>(*tagged);
    EXPECT_EQ(changing.tag(), Dimension::distance);
    // The same object answers both checks: mutableCopy kept the tag, copy drops it.
    EXPECT_EQ(static_cast<BaseNumber&>(*changing.copy()).tag(), 0);
    EXPECT_EQ(changing.copy().get() == &changing, false);

    const auto number = makeObject<BaseMutableNumber>(BaseNumber::valueWithInteger(7));
    // Asking for the hash first stores it, so the later check fails if setValue doesn't forget it.
    const uint32_t hash = number->cachedHash();
    // The immutable copy of a small integer is the shared object, not a new one.
    EXPECT_EQ(number->immutableCopy().get(), integer(7).get());
    number->setValue(BaseNumber::valueWithInteger(8));
    EXPECT_NE(number->cachedHash(), hash);
    EXPECT_EQ(number->intValue(), 8);
}

TEST(KnownEnumerationsTypes, keepsTheCodeOfAType) {
    // The type is local to this test, so no other code can have asked for its code before.
    enum class Colour {};
    const uint8_t code = KnownEnumerationsTypes::codeForType(typeid(Colour));
    EXPECT_NE(code, 0);
    EXPECT_NE(code, KnownEnumerationsTypes::codeForType(typeid(NotificationThread)));
    // Asked again after another type was looked up, which must not move the code.
    EXPECT_EQ(code, KnownEnumerationsTypes::codeForType(typeid(Colour)));
}
