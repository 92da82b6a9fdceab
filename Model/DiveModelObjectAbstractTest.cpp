/*
 * Pins down what the static readers and checks promise and how issues survive storing. The first
 * test reads entries of the wrong kind, the second compares error texts letter by letter, and the
 * third sends issues through a dictionary and back. Each test opens an autorelease pool before it
 * creates objects. The expected issue texts are bare keys, as localizing gives the keys back here.
 */
#include "Model/DiveModelObjectAbstract.h"

#include <gtest/gtest.h>

namespace {
// Builds the stored form of a physical value by hand, so the reader is tested without relying on
// the writer.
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
    // Writes an unknown distance, which has to read as the default just like a key that was never
    // written.
    DiveModelObjectAbstract::writeDistance(NAN, values, "none");
    EXPECT_EQ(DiveModelObjectAbstract::distanceFromDictionary(values, "distance", 5), 12);
    // Each key fails for another reason: wrong type, bare number, bare text, value left out, no
    // entry. The default of 5 differs from the stored 12, so a value taken by mistake would show.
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
    // These three lie on a bound but for rounding or slack. 60 * 0.016666666667 is 1.00000000002,
    // over the maximum of 1 by less than the relative slack of 1e-9.
    EXPECT_TRUE(DiveModelObjectAbstract::validateSpeed(-0.014995, -1 / 3.0, -0.015, "key", errors));
    EXPECT_TRUE(DiveModelObjectAbstract::validateValue(60 * 0.016666666667, 0.08, 1, "key", errors));
    EXPECT_TRUE(DiveModelObjectAbstract::validateValue(4e7 * 1e-5, 1, 400, "key", errors));
    // A check that passes must leave no text behind.
    EXPECT_EQ(BaseDictionary::count(errors), 0u);
    // Misses the maximum by 0.005 m/s, far more than the slack of about 0.0000167. The failures
    // from here on share one key, so text() sees the latest.
    EXPECT_FALSE(DiveModelObjectAbstract::validateSpeed(-0.01, -1 / 3.0, -0.015, "key", errors));
    EXPECT_EQ(text(), "Speed -0.600000 is out of range -20.000000 ... -0.900000"); // m/min
    EXPECT_FALSE(DiveModelObjectAbstract::validateTime(50000, 0, 43200, "key", errors));
    EXPECT_EQ(text(), "Time 833.333333 is out of range 0.000000 ... 720.000000"); // min
    EXPECT_FALSE(DiveModelObjectAbstract::validateDistance(NAN, 0, 300, "key", errors));
    EXPECT_EQ(text(), "Invalid distance");
    EXPECT_FALSE(DiveModelObjectAbstract::validateValue(NAN, 0, 300, "key", errors));
    EXPECT_EQ(text(), "Missing value");
}

TEST(DiveModelObjectAbstractTest, readsBackTheIssuesThatItStores) {
    BaseAutoreleasePool pool;
    using enum ValidationSeverity;
    // One row for each form: a depth with a place, a gas with an amount, and a refusal. In the
    // first, the key keeps 42.5 m while both texts show 139 ft; in the last, the reason is the
    // whole message and the key is just the code.
    const struct {
        DiveIssue issue;
        const char* key;
        const char* message;
        const char* printed; // beside the schedule, which shows the place
    } rows[] = {
        {{Info, IssueCode::NarcoticDepth, {}, "(42.5 m)"_S, IssuePlace::EndOfDescent},
         "END_OVER_THAN|(42.5 m)|END_OF_DESCENT",
         "END_OVER_THAN 139 ft END_OF_DESCENT ",
         "END_OVER_THAN 139 ft"},
        {{Error, IssueCode::GasInsufficient, "Nitrox 50"_S, "(-12 cuft)"_S},
         "GAS_INSUFFICIENT|Nitrox 50|(-12 cuft)",
         "GAS_INSUFFICIENT Nitrox 50 (-12 cuft) ",
         "GAS_INSUFFICIENT Nitrox 50 (-12 cuft)"},
        {{.code = IssueCode::Model, .reason = "MODEL_NO_HELIUM"_S},
         "MODEL",
         "MODEL_NO_HELIUM",
         "MODEL_NO_HELIUM"},
    };
    const auto object = makeObject<DiveModelObjectAbstract>();
    object->setUnitsMode(UnitsMode::Imperial);
    // Without issues nothing is stored, not even an empty list.
    EXPECT_EQ(BaseDictionary::count(object->encodeToDictionary()), 0u);
    for (const auto& row : rows)
        object->addIssue(row.issue);

    // This object stays metric, which must not matter: the issues are rebuilt from keys, and the
    // texts are made anew in imperial units below.
    const auto again = makeObject<DiveModelObjectAbstract>();
    EXPECT_TRUE(again->decodeFromDictionary(object->encodeToDictionary()));
    EXPECT_TRUE(again->loadFromDictionary(makeObject<BaseDictionary>())); // which leaves them
    // Has to stop the test on a mismatch, since the loop indexes both lists by the same number.
    ASSERT_EQ(again->getIssues().size(), std::size(rows));
    for (size_t i = 0; i < std::size(rows); ++i) {
        const DiveIssue& issue = again->getIssues()[i];
        const auto message = issue.toMessage(UnitsMode::Imperial);
        EXPECT_EQ(issue.severity, rows[i].issue.severity);
        EXPECT_EQ(message->key()->text(), rows[i].key);
        EXPECT_EQ(message->message()->text(), rows[i].message);
        EXPECT_EQ(issue.text(UnitsMode::Imperial)->text(), rows[i].printed);
    }
    // An unknown code gives no issue rather than one with a default code, which would count as a
    // refusal.
    EXPECT_FALSE(DiveIssue::fromMessage(*makeObject<BaseValidationMessage>(Info, "LATE"_S, "Late"_S)));
}
