/*
 * Checks BaseDate from the outside: the texts of its conversions, the fields of extreme instants,
 * the way back from a local time to an instant, order and equality, and the simulated clock. Many
 * of the tests walk a table of inputs and expected texts, which run through format() and, where a
 * zone matters, zone(). Without an adapter the expected texts are in UTC. The simulated clock is
 * state of the whole class, so the test that turns it on has to turn it off again.
 */
#include "Core/Utility/BaseDate.h"

#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gmock/gmock.h>

namespace {
// The .75 is 49152 in units of 1/65536, from which %q makes 49152 * 100 / 65536 = 75. Month 3, day
// 31, hour 2, minute 30 and second 5 all differ, so a conversion that reads the wrong field shows
// up.
constexpr double march2024 = 1711852205.75; // Sunday 2024-03-31 02:30:05.75 UTC

std::string format(double timestamp, const char* pattern, const PN<LocalTimeAdapter>& adapter = nullptr) {
    BaseAutoreleasePool pool;
    // Copied into a std::string before the pool goes, since the formatted string may not outlive
    // it.
    return std::string(BaseDate(timestamp).format(pattern, adapter)->text());
}

Owned<LocalTimeAdapter> zone(const char* name) {
    return LocalTimeAdapter::zoneNamed(BaseString::stringWithBytes(name));
}
} // namespace

TEST(BaseDate, writesEveryConversion) {
    // M_3 and ML_3 are the keys given to localize(), which come back unchanged here. In "a%"
    // nothing follows the '%', so nothing is added. The letter in "%äb" has two bytes in UTF-8,
    // and both must go, or a stray continuation byte would stay in the text.
    const std::pair<const char*, const char*> cases[] = {
        {"%%", "%"},
        {"%a %A", "Sun Sunday"},
        {"%b %h %B", "Mar Mar March"},
        {"%c", "Sun Mar 31 02:30:05 2024"},
        {"%C %y %Y", "20 24 2024"},
        {"%d %e", "31 31"},
        {"%D %x", "03/31/24 03/31/24"},
        {"%f %F %G", "2024/03/31 2024-03-31 31.03.2024"},
        {"%H %I %p", "02 02 AM"},
        {"%i", "2024-03-31T02:30:05Z"},
        {"%j", "091"},
        {"%J", "UTC"},
        {"%k %K", "M_3 ML_3"},
        {"%m %M", "03 30"},
        {"%N", "Sun, 31 Mar 2024 02:30:05 GMT"},
        {"%q %Q", "75 75000"},
        {"%r %R", "02:30:05 AM 02:30"},
        {"%S%n%s%t", "05\n \t"},
        {"%T %X", "02:30:05 02:30:05"},
        {"%u %w", "7 0"},
        {"%U %W", "13 13"},
        {"%z %Z %L %v", "+0000 UTC Z Z"},
        {"a%", "a"},
        {"a%Eb%&c%~d", "abcd"}, // no conversions
        {"%äb", "b"},
    };
    for (const auto& [pattern, text] : cases)
        EXPECT_EQ(format(march2024, pattern), text) << pattern;
}

TEST(BaseDate, writesTheOffsetOfAZone) {
    // -12600 s are 210 minutes, so 3 hours and 30 minutes behind a minus sign. %v cuts only a
    // closing "00": +0200 becomes Z+02, while Z-0330 stays whole. Offsets of NaN and 1e300 are
    // expected to act as UTC.
    struct {
        double offset;
        const char* text; // of "%z %J %L %v %N"
    } const cases[] = {
        {0, "+0000 UTC Z Z Thu, 01 Jan 1970 00:00:00 GMT"},
        {7200, "+0200 UTC+2 +0200 Z+02 Thu, 01 Jan 1970 02:00:00 +0200"},
        {-12600, "-0330 UTC-3:30 -0330 Z-0330 Wed, 31 Dec 1969 20:30:00 -0330"},
        {20700, "+0545 UTC+5:45 +0545 Z+0545 Thu, 01 Jan 1970 05:45:00 +0545"},
        {NAN, "+0000 UTC Z Z Thu, 01 Jan 1970 00:00:00 GMT"},
        {1e300, "+0000 UTC Z Z Thu, 01 Jan 1970 00:00:00 GMT"},
    };
    for (const auto& [offset, text] : cases) {
        BaseAutoreleasePool pool;
        EXPECT_EQ(format(0, "%z %J %L %v %N", LocalTimeAdapter::fixedOffset(offset)), text);
    }
}

// Any instant has fields that are in range, since texts are looked up by them. The supported calendar begins
// in 1600.
TEST(BaseDate, takesAnyInstant) {
    // Out of range, the fields stop at an end: 1e300 gives the last second of 9999, minus infinity
    // the first day of year 1. NaN counts as 1970. Instants round down, not towards zero, so -0.25
    // is still in 1969.
    const std::pair<double, const char*> cases[] = {
        {-11670912000, "Wed Mar  1 00:00:00 1600 061"}, {-14831769600, "Mon Jan  1 00:00:00 1500 001"},
        {-0.25, "Wed Dec 31 23:59:59 1969 365"},        {951782400, "Tue Feb 29 00:00:00 2000 060"},
        {253402300799, "Fri Dec 31 23:59:59 9999 365"}, {1e300, "Fri Dec 31 23:59:59 9999 365"},
        {-INFINITY, "Mon Jan  1 00:00:00 1 001"},       {NAN, "Thu Jan  1 00:00:00 1970 001"},
    };
    for (const auto& [timestamp, text] : cases)
        EXPECT_EQ(format(timestamp, "%c %j"), text) << timestamp;
}

TEST(BaseDate, weeksAreThoseOfC) {
    // Steps of 5 days meet every weekday, as 5 and 7 share no divisor, and run from 1970 into
    // 1978, past two leap days.
    for (int day = 0; day < 3000; day += 5) {
        const std::time_t time = 86400L * day;
        char expected[16];
        std::strftime(expected, sizeof(expected), "%U %W %u %j", std::gmtime(&time));
        ASSERT_EQ(format(static_cast<double>(time), "%U %W %u %j"), expected) << day;
    }
}

TEST(BaseDate, findsTheInstantOfALocalTime) {
    // In Paris the clocks jump from 02:00 to 03:00 on 31 March 2024. For 02:30 the offset before
    // the jump, one hour, still applies: the result is 01:30 UTC, when the clocks there show
    // 03:30.
    struct {
        const char* zone;
        int year, month, day, hour, minute, second;
        const char* utc;
    } const cases[] = {
        {nullptr, 1970, 1, 1, 0, 0, 0, "1970-01-01T00:00:00Z"},
        {nullptr, 2024, 2, 30, 0, 0, 0, "2024-03-01T00:00:00Z"}, // runs on into the next month
        {nullptr, 2024, 13, 5, 0, 0, 0, "2024-01-05T00:00:00Z"}, // no month counts as January
        {nullptr, 1600, 3, 1, 0, 0, 0, "1600-03-01T00:00:00Z"},
        {nullptr, 9999, 12, 31, 23, 59, 59, "9999-12-31T23:59:59Z"},
        {"UTC+5:30", 2024, 6, 1, 12, 0, 0, "2024-06-01T06:30:00Z"},
        {"Europe/Paris", 2024, 3, 31, 1, 59, 59, "2024-03-31T00:59:59Z"},
        {"Europe/Paris", 2024, 3, 31, 2, 30, 0, "2024-03-31T01:30:00Z"}, // the clocks skip this hour
        {"Europe/Paris", 2024, 3, 31, 3, 0, 0, "2024-03-31T01:00:00Z"},
        {"Europe/Paris", 2024, 10, 27, 4, 0, 0, "2024-10-27T03:00:00Z"},
        {"Asia/Kathmandu", 2024, 1, 1, 5, 45, 0, "2024-01-01T00:00:00Z"},
        {"America/St_Johns", 2024, 7, 1, 0, 0, 0, "2024-07-01T02:30:00Z"},
    };
    for (const auto& [name, year, month, day, hour, minute, second, utc] : cases) {
        BaseAutoreleasePool pool;
        const Owned<LocalTimeAdapter> adapter = name ? zone(name) : nullptr;
        EXPECT_EQ(BaseDate::dateWithComponents(year, month, day, hour, minute, second, adapter)
                      ->format("%i")
                      ->text(),
                  utc)
            << utc;
    }
}

TEST(BaseDate, hasATextInEverySyntax) {
    const std::pair<uint16_t, const char*> cases[] = {
        {TextFormat::Description, "Sun, 31 Mar 2024 02:30:05 GMT"},
        {TextFormat::JSON, "1711852205.75"},
        {TextFormat::JSON | TextFormat::datesAsText, "\"2024-03-31T02:30:05Z\""},
        {TextFormat::Lua, "1711852205.75"},
        {TextFormat::PropertyList, "<date>2024-03-31T02:30:05Z</date>"},
        {TextFormat::Plain, "1711852205.75"},
        {TextFormat::SourceLiteral, "New<BaseDate>(1711852205.75_s)"},
        {TextFormat::XMLElements, "Sun, 31 Mar 2024 02:30:05 GMT"},
        {TextFormat::Matlab, "1711852205.75"},
    };
    BaseAutoreleasePool pool;
    for (const auto& [formatCode, text] : cases)
        EXPECT_EQ(BaseObject::toStringWithFormat(makeObject<BaseDate>(march2024), formatCode)->text(), text);
    // JSON has no number for NaN, so null takes its place.
    EXPECT_EQ(BaseObject::toStringWithFormat(makeObject<BaseDate>(NAN), TextFormat::JSON)->text(), "null");
}

TEST(BaseDate, comparesByTime) {
    // In ascending order.
    const double timestamps[] = {-INFINITY, -5, -0.0, 0.0, 5, INFINITY, NAN};
    // References, not copies: the addresses of a and b are places in the array, and their order is
    // what compare() must return. It puts -0.0 before 0.0 and NaN last, level with itself, whereas
    // isEqual() follows ==, where the zeros are equal and NaN equals nothing.
    for (const double& a : timestamps)
        for (const double& b : timestamps) {
            EXPECT_EQ(BaseDate(a).compare(BaseDate(b)), (&a > &b) - (&a < &b)) << a << ' ' << b;
            EXPECT_EQ(BaseDate(a).isEqual(BaseDate(b)), a == b) << a << ' ' << b;
        }
}

TEST(BaseDate, canRunOnASimulatedClock) {
    EXPECT_FALSE(BaseDate::isSimulatedTime());
    // Read before the simulation starts, so this is the real clock's time.
    const double real = BaseDate::getTimestamp();
    BaseDate::setSimulatedTime(1000, 1e6);
    EXPECT_TRUE(BaseDate::isSimulatedTime());
    const double first = BaseDate::getTimestamp();
    EXPECT_GE(first, 1000);
    EXPECT_TRUE(
        comesTrue([&] { return BaseDate().timestamp() >= first + 1000; })); // a millisecond of the real clock
    EXPECT_NEAR(BaseDate::getSystemTimestamp(), real, 20);
    BaseAutoreleasePool pool;
    // One real second into the simulation it is about 1000 + 1e6. The tolerance of 1e5 allows a
    // tenth of a real second between reading `real` and starting the simulation.
    EXPECT_NEAR(BaseDate::simulatedDate(real + 1)->timestamp(), 1e6, 1e6 * 0.1);
    // A failed EXPECT doesn't end the test, so this line is still reached and later tests get the
    // real clock.
    BaseDate::resetSimulatedTime();
    EXPECT_NEAR(BaseDate::getTimestamp(), real, 20);
}
