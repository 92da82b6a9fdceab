/*
 * Checks the formatters from outside, through the texts they write and the numbers they read. Most
 * tests run through tables of cases, for lengths, the rounding of negative temperatures,
 * conversions both ways and typed texts. The later ones store and copy a formatter, let it follow
 * a setting in the shared ConfigurationManager, and let two threads change that setting at once.
 * The fixture removes the setting after each test, so that the next one starts without a stored
 * unit.
 */
#include "Core/Configuration/BaseUnitFormatter.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {
const NN<BaseString> settingKey() {
    // Has a group and a key, so a change that arrives as "unit" alone must still be recognised by
    // the formatter.
    return "formatterTest.unit"_S;
}

class BaseUnitFormatterThreads : public testing::Test {
protected:
    ~BaseUnitFormatterThreads() override {
        // The shared manager outlives the test, and a unit left there would win over the default
        // tag of the next one. The pool is a member and so still exists here.
        ConfigurationManager::sharedInstance()->removeValue(settingKey());
    }

private:
    BaseAutoreleasePool pool_;
};

std::string textOf(const BaseUnitFormatter& formatter) {
    return std::string(formatter.displayTextWithUnit()->text());
}
} // namespace

TEST_F(BaseUnitFormatterThreads, writesLengthsInTheChosenUnit) {
    const struct {
        const char* tag;
        uint32_t decimals;
        double metres;
        const char* text;
    } cases[] = {
        {"ft", 0, 10, "33 ft"},   {"nm", 1, 1852, "1.0 NM"}, {nullptr, 1, 1500, "1.5 km"},
        {"m", 1, -0.04, "0.0 m"}, {"m", 1, NAN, "***"},      {"m", 4000000000, 0.5, nullptr},
    };
    // The old tag "nm" has to give "NM", a null tag kilometres, and NaN the placeholder without a
    // unit. A case without a text asks for more decimals than an int can hold.
    for (const auto& [tag, decimals, metres, text] : cases) {
        const auto formatter = makeObject<DistanceFormatter>();
        EXPECT_TRUE(formatter->setUnitTag(tag ? PN<BaseString>(BaseString::stringWithBytes(tag)) : nullptr));
        formatter->setDecimalsCount(decimals);
        formatter->setValue(metres);
        if (text)
            EXPECT_EQ(textOf(*formatter), text);
        else
            EXPECT_THAT(textOf(*formatter), HasSubstr("0.5000")); // as many digits as a format can ask for
    }
    // The base class knows no units, so its factor stays 1 and the number is shown as it is.
    const auto formatter = makeObject<BaseUnitFormatter>();
    formatter->setMinimumDisplayableValue(0.5);
    EXPECT_EQ(formatter->stringForValue(0.2, BaseUnitFormatter::WithUnit::No)->text(), "< 0.5");
    formatter->setUnitLabel("u"_S);
    EXPECT_EQ(formatter->stringForValue(12.34)->text(), "12.3 u");
}

// A negative value whose first hidden digit is 5 is rounded up, every other one to the nearest.
TEST_F(BaseUnitFormatterThreads, roundsNegativeTemperatures) {
    // This class turns the special rounding on in its constructor; a DistanceFormatter would leave
    // these values to the format.
    const auto formatter = makeObject<TemperatureFormatter>();
    formatter->setUnitTag("dC"_S);
    const struct {
        double celsius;
        uint32_t decimals;
        const char* text;
    } cases[] = {
        {-2.6, 0, "-3"},      {-2.5, 0, "-2"},    {-2.4, 0, "-2"},      {-14.96, 1, "-15.0"},
        {-14.95, 1, "-14.9"}, {-2.45, 1, "-2.4"}, {-2.46, 1, "-2.5"},   {-0.04, 1, "0.0"},
        {-0.5, 0, "0"},       {-0.6, 0, "-1"},    {-1.125, 2, "-1.12"}, {-10, 0, "-10"},
        {-0.996, 2, "-1.00"}, {2.6, 0, "3"},
    };
    for (const auto& [celsius, decimals, text] : cases) {
        formatter->setDecimalsCount(decimals);
        EXPECT_EQ(formatter->stringForValue(celsius, BaseUnitFormatter::WithUnit::No)->text(), text)
            << celsius;
    }
    // Whole tenths, against whole numbers.
    formatter->setDecimalsCount(0);
    // The expected number comes from integers alone: -25 tenths give (25 + 4) / 10 = 2, so "-2",
    // and -26 give 30 / 10 = 3, so "-3". For -5 to -1 the result is "0".
    for (int tenths = -1000; tenths < 0; ++tenths)
        EXPECT_EQ(formatter->stringForValue(tenths / 10.0, BaseUnitFormatter::WithUnit::No)->text(),
                  std::to_string(-((-tenths + 4) / 10)))
            << tenths;
}

TEST_F(BaseUnitFormatterThreads, convertsTemperaturesBothWays) {
    const struct {
        const char* tag;
        const char* text;
        const char* typed;
    } cases[] = {
        {"dC", "20.0 °C", "20"},       {"dF", "68.0 °F", "68"},
        {"ISA", "ISA+5", "5"},         {"dC", "20.0 °C", "68 °F"},
        {"dF", "68.0 °F", "293.15 K"}, {"K", "293.1 K", "293.15"}, // which is a little less in binary
    };
    // Each case shows 20 °C in one unit and reads a text that means 20 °C, in the chosen unit or
    // in another one. The deviation of 5 belongs to altitude 0.
    for (const auto& [tag, text, typed] : cases) {
        SCOPED_TRACE(typed);
        const auto formatter = makeObject<TemperatureFormatter>();
        EXPECT_TRUE(formatter->setUnitTag(BaseString::stringWithBytes(tag)));
        formatter->setValue(20);
        EXPECT_EQ(textOf(*formatter), text);
        EXPECT_NEAR(formatter->parseValue(BaseString::stringWithBytes(typed), NAN), 20, 1e-9);
        // There and back: the display value set again has to lead to the same stored value.
        const double displayed = formatter->convertValue(20);
        formatter->setDisplayValue(displayed);
        EXPECT_NEAR(formatter->value(), 20, 1e-9);
    }
    const auto formatter = makeObject<TemperatureFormatter>();
    formatter->setUnitTag("dF"_S);
    // The minimum is given in degrees Celsius and shown as 32 °F.
    formatter->setMinimumDisplayableValue(0);
    EXPECT_EQ(formatter->stringForValue(-5)->text(), "< 32.0 °F");
}

TEST_F(BaseUnitFormatterThreads, readsTypedLengths) {
    const auto formatter = makeObject<DistanceFormatter>();
    formatter->setUnitTag("yd"_S);
    const struct {
        const char* text;
        double metres;
    } cases[] = {
        {"3 ft", 0.9144}, {" 3FT ", 0.9144}, {"3 f", 0.9144}, {"3", 2.7432},
        {"3 yd", 2.7432}, {"abc", -1},       {"e", -1},
    };
    // The fallback of -1 comes back where there is no number; "e" gets past the pattern and fails
    // only as a number.
    for (const auto& [text, metres] : cases)
        EXPECT_NEAR(formatter->parseValue(BaseString::stringWithBytes(text), -1), metres, 1e-6) << text;
    const LogCapture log;
    // An unknown unit gives NaN in spite of the fallback, and one warning.
    EXPECT_TRUE(std::isnan(formatter->parseValue("3 parsec"_S, -1)));
    EXPECT_EQ(log.text(), "Warning: Unknown unit name 'parsec'\n");
}

TEST_F(BaseUnitFormatterThreads, storesEveryField) {
    // The unit and the values set below all differ from their defaults, so a field that saving or
    // loading forgets makes the comparison fail.
    const auto formatter = DistanceFormatter::create(settingKey(), "ft"_S, 3);
    formatter->setLeadingZeroCount(7);
    formatter->setMinimumDisplayableValue(0.25);
    formatter->setInvalidPlaceholder("?"_S);
    formatter->setFormatterID(9);
    const NN<BaseDictionary> stored = formatter->encodeToDictionary().nonNull();
    const auto again = makeObject<DistanceFormatter>();
    EXPECT_TRUE(again->decodeFromDictionary(stored));
    EXPECT_TRUE(BaseObject::isEqualObjects(again->encodeToDictionary(), stored));

    const Owned<BaseObject> copy = formatter->copy(); // which follows no setting
    // The copy has no key, so the entry has to go before the two can be equal.
    stored->removeObjectForKey("kUserDefaultsKey");
    EXPECT_TRUE(
        BaseObject::isEqualObjects(static_cast<DistanceFormatter&>(*copy).encodeToDictionary(), stored));

    // The tag is the one entry without which loading fails.
    stored->removeObjectForKey("kUnitTag");
    EXPECT_FALSE(again->decodeFromDictionary(stored));
}

TEST_F(BaseUnitFormatterThreads, followsItsSetting) {
    const NN<ConfigurationManager> settings = ConfigurationManager::sharedInstance();
    const NN<DistanceFormatter> formatter = DistanceFormatter::create(settingKey(), "ft"_S, 0);
    EXPECT_EQ(TextView(settings->getString(settingKey())), "ft"); // the default is remembered
    formatter->setValue(10);
    // The change sets the value back to 0, hence "0 m" and not "10 m".
    settings->setValue(settingKey(), "m");
    EXPECT_EQ(textOf(*formatter), "0 m");
    settings->setValue(settingKey(), 5); // a host can store anything
    // A number is no tag, so the default unit is taken.
    EXPECT_EQ(textOf(*formatter), "0 km");
    formatter->setValue(10000);
    settings->setValue(settingKey(), "furlong"); // which is no unit here
    // The unknown tag leaves kilometres in use, but the value is reset all the same; otherwise
    // this would read "10 km".
    EXPECT_EQ(textOf(*formatter), "0 km");
    EXPECT_TRUE(formatter->setUnitTag("yd"_S, BaseUnitFormatter::Remember::Yes));
    // The new formatter finds "yd" in the setting and ignores its default "ft".
    EXPECT_EQ(textOf(*DistanceFormatter::create(settingKey(), "ft"_S, 0)), "0 yd");
}

// Each change makes both formatters choose their unit anew, on the thread of the other.
TEST_F(BaseUnitFormatterThreads, twoFormattersOfOneSettingChangeAtOnce) {
    const auto change = [](const char* tag) {
        // Each thread needs a pool of its own, and the inner one frees the objects of each round
        // instead of piling them up.
        BaseAutoreleasePool pool;
        const NN<DistanceFormatter> formatter = DistanceFormatter::create(settingKey(), nullptr, 0);
        for (int i = 0; i < 300; ++i) {
            BaseAutoreleasePool inner;
            // Writing the setting runs the other formatter's observer on this thread, while the
            // other thread does the same the other way round. A formatter that kept its lock
            // during the write could block both for good.
            formatter->setUnitTag(i % 2 ? "km"_S : BaseString::stringWithBytes(tag),
                                  BaseUnitFormatter::Remember::Yes);
            formatter->stringForValue(i);
        }
    };
    std::thread other(change, "ft");
    change("m");
    // Nothing is compared: the test is passed when both threads come to their end.
    other.join();
}
