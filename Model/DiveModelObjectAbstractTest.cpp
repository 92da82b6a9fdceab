#include "Model/DiveModelObjectAbstract.h"

#include <gtest/gtest.h>

namespace {
NN<BaseDictionary> unitValue(double value, const char* type) {
    return BaseDictionary::dictionaryWithKeysAndValues({{"value", value}, {"type", type}});
}
} // namespace

TEST(DiveModelObjectAbstractTest, valuesOfAnotherKindReadAsTheDefault) {
    BaseAutoreleasePool pool;
    const auto values = BaseDictionary::dictionaryWithKeysAndValues({{"distance", unitValue(12, "distance")},
                                                                     {"time", unitValue(12, "time")},
                                                                     {"number", 12},
                                                                     {"text", "12 m"},
                                                                     {"mode", "imperial"}});
    DiveModelObjectAbstract::writeDistance(NAN, values, "none");
    EXPECT_EQ(DiveModelObjectAbstract::distanceFromDictionary(values, "distance", 5), 12);
    for (const char* key : {"time", "number", "text", "none", "absent"})
        EXPECT_EQ(
            DiveModelObjectAbstract::distanceFromDictionary(values, BaseString::stringWithBytes(key), 5), 5)
            << key;
    EXPECT_EQ(DiveModelObjectAbstract::readEnumValue(values, "mode", UnitsMode::SI), UnitsMode::SI);
}

TEST(DiveModelObjectAbstractTest, saysWhatIsOutOfRange) {
    BaseAutoreleasePool pool;
    const auto errors = makeObject<BaseDictionary>();
    const auto text = [&] { return BaseDictionary::stringForKey(errors, "key")->text(); };
    EXPECT_TRUE(DiveModelObjectAbstract::validateSpeed(-0.014995, -1 / 3.0, -0.015, "key", errors));
    EXPECT_EQ(BaseDictionary::count(errors), 0u);
    EXPECT_FALSE(DiveModelObjectAbstract::validateSpeed(-0.01, -1 / 3.0, -0.015, "key", errors));
    EXPECT_EQ(text(), "Speed -0.600000 is out of range -20.000000 ... -0.900000"); // m/min
    EXPECT_FALSE(DiveModelObjectAbstract::validateTime(50000, 0, 43200, "key", errors));
    EXPECT_EQ(text(), "Time 833.333333 is out of range 0.000000 ... 720.000000"); // min
    EXPECT_FALSE(DiveModelObjectAbstract::validateDistance(NAN, 0, 300, "key", errors));
    EXPECT_EQ(text(), "Invalid distance");
    EXPECT_FALSE(DiveModelObjectAbstract::validateValue(NAN, 0, 300, "key", errors));
    EXPECT_EQ(text(), "Missing value");
}

TEST(DiveModelObjectAbstractTest, messagesShowDepthsInTheUnitsOfTheirObject) {
    BaseAutoreleasePool pool;
    const auto object = makeObject<DiveModelObjectAbstract>();
    object->setUnitsMode(UnitsMode::Imperial);
    EXPECT_EQ(BaseDictionary::count(object->encodeToDictionary()), 0u);
    object->addIssueWithText(ValidationSeverity::Info, "DEEP|(42.5 m)|(5 ft)"_S);
    object->addIssueWithText(ValidationSeverity::Error, "LATE"_S);

    const auto again = makeObject<DiveModelObjectAbstract>();
    EXPECT_TRUE(again->decodeFromDictionary(object->encodeToDictionary()));
    EXPECT_TRUE(again->loadFromDictionary(makeObject<BaseDictionary>())); // which leaves them
    auto severity = ValidationSeverity::Ok;
    const auto issues = again->getIssues(severity);
    EXPECT_EQ(severity, ValidationSeverity::Error);
    const auto message = BaseValidationResults::Messages::objectAtIndex(issues, 1); // the worst comes first
    EXPECT_EQ(message->key()->text(), "DEEP|(42.5 m)|(5 ft)");
    EXPECT_EQ(message->message()->text(), "DEEP 139 ft (5 ft) ");
}
