/*
 * Checks the log entry through short JSON texts. Most tests let dive() add their keys to a valid
 * entry, call a method on it and compare the result, often as JSON text with its keys in
 * alphabetical order. Where cases stand in a table, a failure prints the keys of its case. The
 * test for times of change sets a simulated clock and has to reset it before it ends.
 */
#include "DiveLog/LogEntry.h"

#include "DiveLog/LogEntryTest.h"

#include "Core/Utility/BaseDate.h"

#include <gmock/gmock.h>

namespace {
std::string messagesOf(const char* keys) {
    return json(dive(keys)->validate());
}
} // namespace

TEST(LogEntryTest, isMadeNewOrOfADictionaryWithAnIdentifierAndAStart) {
    BaseAutoreleasePool pool;
    const auto entry = makeObject<LogEntry>();
    EXPECT_EQ(BaseDictionary::count(entry->dictionary()), 3u);
    EXPECT_EQ(entry->modified(), std::floor(entry->modified()));
    EXPECT_EQ(BaseDictionary::doubleForKey(entry->dictionary(), "created"), entry->modified());

    // An identifier must be there and not be empty, a start must be a number rather than text, and
    // the whole must be a dictionary that can be parsed.
    for (const char* text : {R"({"start": 5})", R"({"uuid": "", "start": 5})", R"({"uuid": "a"})",
                             R"({"uuid": "a", "start": "5"})", "[]", "{"})
        EXPECT_FALSE(LogEntry::entryWithText(BaseString::stringWithBytes(text))) << text;
    // A number will do as identifier: it reads as "7" but stays a number in the stored text.
    // Emptying the source afterwards shows that the entry holds its own copy.
    const NN<BaseDictionary> source = parsed(R"({"uuid": 7, "start": 5, "mine": [1]})");
    const PN<LogEntry> copy = LogEntry::entryWithDictionary(source);
    source->removeAllObjects();
    EXPECT_EQ(copy->uuid()->text(), "7");
    EXPECT_EQ(copy->storedText()->text(), R"({"mine":[1],"start":5,"uuid":7})");
}

// Up to 2^53, which is 9007199254740992, a double holds every whole number exactly. The next one
// would round down to it, so 0 is expected for it, as for negative and huge numbers.
TEST(LogEntryTest, hasNoNumberThatOtherDevicesCouldNotRead) {
    BaseAutoreleasePool pool;
    const struct {
        const char* keys;
        int64_t number;
    } cases[] = {
        {"", 0},
        {R"("number": 3000000000)", 3000000000},
        {R"("number": -4)", 0},
        {R"("number": 9007199254740992)", 9007199254740992},
        {R"("number": 9007199254740993)", 0},
        {R"("number": 1e300)", 0},
    };
    for (const auto& [keys, number] : cases)
        EXPECT_EQ(dive(keys)->number(), number) << keys;
}

TEST(LogEntryTest, isChangedLaterThanTheVersionItWasMadeOn) {
    BaseAutoreleasePool pool;
    const double now = LogEntry::currentTime();
    const auto entry = makeObject<LogEntry>();
    entry->markChanged(dive(R"("modified": 5)"));
    EXPECT_NEAR(entry->modified(), now, 2);
    const auto stored = makeObject<LogEntry>();
    stored->setModified(now + 5000); // by a device whose clock is ahead
    entry->markChanged(stored);
    // By the clock alone the new version would look older than the one it was made on, so its time
    // is 2 s past the stored one.
    EXPECT_EQ(entry->modified(), now + 5002);
    // Microseconds have more digits than texts keep. Another device's merge of the version lies in between.
    constexpr double microseconds = 1.7e15;
    stored->setModified(microseconds);
    entry->markChanged(stored);
    const double merged = LogEntry::timeOfMerge(microseconds);
    // At 1.7e15 the last of 15 digits counts tens, so a step of 2 would vanish in the text. The
    // merge is written as 10 later and the change as 20 later, which keeps the three distinct and
    // in order.
    EXPECT_EQ(json(BaseArray::arrayWithObjects({microseconds, merged, entry->modified()})),
              "[1.7e+15,1.70000000000001e+15,1.70000000000002e+15]");
}

TEST(LogEntryTest, tellsOtherDevicesWhenItsKeysChanged) {
    BaseAutoreleasePool pool;
    BaseDate::setSimulatedTime(100.5, 1e-9);
    // The first text is the version that was changed, the second the one made from it. In the
    // result, "most" is the time of the keys that have none of their own in "others".
    const auto timesOfChange = [](const char* former, const char* keys) {
        const Owned<LogEntry> entry = dive(keys);
        entry->markChanged(dive(former));
        return json(BaseDictionary::objectForKey(entry->version(), "halcyra_times"));
    };
    // Forms store empty values for what nobody has filled in.
    EXPECT_EQ(timesOfChange(R"("modified": 5, "notes": "n", "tags": [], "photos": [{"uuid": "p"}])",
                            R"("notes": "n", "site": "", "photos": [{"uuid": "p"}], "guide": null)"),
              R"({"modified":100,"most":5})");
    // Hosts that work in °F and psi hand in more digits than the log has.
    EXPECT_EQ(timesOfChange(R"("modified": 5, "cylinders": [{"begin_pressure": 206.842718795349}])",
                            R"("cylinders": [{"begin_pressure": 206.8427187953493}])"),
              R"({"modified":100,"most":5})");
    // Emptied notes, a new rating and a removed photo get the clock's 100.5, while "modified" is
    // the whole second 100. The unchanged site keeps 5 through "most". The photo has a time of its
    // own besides that of the list.
    EXPECT_EQ(
        timesOfChange(R"("modified": 5, "notes": "n", "site": "s", "photos": [{"uuid": "p"}])",
                      R"("notes": "", "rating": 3, "site": "s", "photos": [])"),
        R"({"modified":100,"most":5,"others":{"notes":100.5,"photo p":100.5,"photos":100.5,"rating":100.5}})");
    // Of a version from a device whose clock is ahead. Others may know no more of it than its "modified".
    EXPECT_EQ(timesOfChange(R"("modified": 200)", R"("notes": "n")"),
              R"({"modified":202,"most":200,"others":{"notes":202}})");
    // What a download adds to cylinders is only just later than the version here.
    EXPECT_EQ(
        timesOfChange(R"("modified": 9, "halcyra_times": {"modified": 9, "most": 5}, "cylinders": [{}])",
                      R"("computer": {"fingerprint": "f"}, "cylinders": [{"oxygen": 0.32}])"),
        R"({"modified":100,"most":5,"others":{"computer":100.5,"cylinders":9.001}})");
    // The simulated time would otherwise last into later tests. A failed EXPECT doesn't end the
    // test, so this line is still reached after one.
    BaseDate::resetSimulatedTime();
}

TEST(LogEntryTest, saysWhatIsWrong) {
    BaseAutoreleasePool pool;
    const struct {
        const char *keys, *messages;
    } cases[] = {
        {"", "{}"},
        {R"("duration": 172800, "max_depth": 400, "average_depth": 400, "entry": {"latitude": -90})", "{}"},
        {R"("start": 0)", R"({"start":"missing"})"},
        {R"("start": 9e9999)", R"({"start":"missing"})"},
        {R"("duration": -1, "max_depth": 9e9999, "average_depth": 600, "rating": "6", "gf_low": 1.1)",
         R"({"duration":"out_of_range","gf_low":"out_of_range","max_depth":"out_of_range"})"},
        {R"("entry": {"latitude": 91, "longitude": 180}, "exit": {"longitude": -181})",
         R"({"entry.latitude":"out_of_range","exit.longitude":"out_of_range"})"},
        {R"("max_depth": 0, "average_depth": 5)", R"({"average_depth":"deeper_than_maximum"})"},
        {R"("max_depth": 10, "average_depth": -1)", R"({"average_depth":"out_of_range"})"},
        {R"("cylinders": [{"oxygen": 0.5, "helium": 0.5000005}, 5, {"oxygen": 0.5, "helium": 0.6},
             {"volume": 51, "helium": 1.2}])",
         R"({"cylinders.1.helium":"over_100_percent","cylinders.2.helium":"over_100_percent",)"
         R"("cylinders.2.volume":"out_of_range"})"},
        {R"("samples": [{"t": 0}, {"t": 10}, {"t": 10, "depth": 401}, {"t": 5}, {}])",
         R"({"samples.2.depth":"out_of_range","samples.3.t":"not_ascending","samples.4.t":"not_ascending"})"},
        {R"("photos": ["a", {"uuid": 1, "file": "a.jpg"}, {"file": "b.jpg"}])", R"({"photos.1":"missing"})"},
    };
    // Positions in the messages count dictionaries alone: the 5 among the cylinders is passed
    // over, and the one after it is number 1. Values at a limit are valid, such as 400 m or
    // latitude -90, and so are equal sample times, but a sample without a time is not ascending.
    // Fractions that add up to 1.0000005 are tolerated, 1.1 isn't.
    for (const auto& [keys, messages] : cases)
        EXPECT_EQ(messagesOf(keys), messages) << keys;
}

TEST(LogEntryTest, canDoWithoutOddReadings) {
    BaseAutoreleasePool pool;
    const struct {
        const char *keys, *kept;
    } cases[] = {
        {R"("samples": [{"t": 9}, {"t": 9, "gas": 1}], "max_depth": 9)",
         R"({"max_depth":9,"samples":[{"t":9},{"gas":1,"t":9}])"},
        {R"("duration": -1, "max_depth": 20, "average_depth": 21, "entry": {"latitude": 5, "longitude": 181},
             "exit": {"latitude": 5, "longitude": 6})",
         R"({"exit":{"latitude":5,"longitude":6},"max_depth":20)"},
        {R"("cylinders": [{"oxygen": 0.3, "end_pressure": 401}, {"oxygen": 0.5, "helium": 0.6, "role": "deco"}])",
         R"({"cylinders":[{"oxygen":0.3},{"role":"deco"}])"},
        // The clock was set back by 15 s.
        {R"("samples": [{"t": 0, "depth": -0.1}, {"t": 10}, {"t": 20, "depth": 9}, {"t": 15}, {"t": 25}, {}])",
         R"({"samples":[{"t":10},{"t":15},{"depth":9,"t":20},{"t":25}])"},
    };
    // Values that belong together go together: a bad longitude takes the latitude with it, and a
    // mix over 100 % loses both fractions while its role stays. A sample with a negative depth or
    // without a time goes as a whole. The rest are sorted by time, and equal times keep their
    // order.
    for (const auto& [keys, kept] : cases) {
        const Owned<LogEntry> entry = dive(keys);
        entry->dropInvalidValues();
        // The kept text leaves its brace open, because "start" and "uuid" sort after the keys of
        // these cases.
        EXPECT_EQ(json(entry->dictionary()), std::string(kept) + R"(,"start":1000,"uuid":"a"})");
        EXPECT_EQ(json(entry->validate()), "{}");
    }
}

TEST(LogEntryTest, isFoundByItsTextsWithoutDiacritics) {
    BaseAutoreleasePool pool;
    EXPECT_EQ(dive(R"("notes": "PÉCS", "site": "Blue Hole", "buddies": ["Zoë", 5], "tags": ["deep"])")
                  ->searchText()
                  ->text(),
              "blue hole\nzoe\ndeep\npecs\n");
}

TEST(LogEntryTest, isSummarisedForLists) {
    BaseAutoreleasePool pool;
    // The second photo is the cover because it is marked as one. The profile skips the 3 and takes
    // a missing depth as 0. Against the plan the dive is 31.5 - 30 = 1.5 m deeper and 1980 - 1800
    // = 180 s longer.
    EXPECT_EQ(
        json(dive(R"("site": "Wall", "notes": "long", "tags": ["night"], "max_depth": 31.5,
                              "entry": {"latitude": 1, "longitude": 2}, "duration": 1980,
                              "samples": [{"t": 0}, 3, {"t": 5, "depth": 9}], "computer": {},
                              "plan": {"max_depth": 30, "run_time": 1800},
                              "photos": [{"file": "a.jpg"}, {"file": "b.jpg", "is_cover": true}])")
                 ->listSummary()),
        R"({"cover":"b.jpg","duration":1980,"latitude":1,"longitude":2,"max_depth":31.5,"photo_count":2,)"
        R"("plan_depth_difference":1.5,"plan_matches":true,"plan_run_time_difference":180,)"
        R"("profile":[0,9],"site":"Wall","start":1000,"tags":["night"],"uuid":"a"})");

    const Owned<LogEntry> entry = dive("");
    const auto samples = makeObject<BaseArray>();
    for (int i = 0; i < 100; ++i)
        samples->addObject(BaseDictionary::dictionaryWithKeysAndValues({{"t", i}, {"depth", i}}));
    entry->dictionary()->setObjectForKey(samples, "samples");
    const std::vector<double> profile =
        BaseArray::numbers(BaseDictionary::arrayForKey(entry->listSummary(), "profile"));
    // ASSERT ends the test if the profile is too short, since the next lines would read past its
    // end.
    ASSERT_EQ(profile.size(), 48u);
    // The 48 points are spread evenly over the 100 samples, in steps of 99 / 47 or about 2.11: the
    // sixth falls on 10.53, rounded to 11, and the last on 99.
    EXPECT_EQ(std::vector(profile.begin(), profile.begin() + 6), std::vector<double>({0, 2, 4, 6, 8, 11}));
    EXPECT_EQ(profile.back(), 99);
}

TEST(LogEntryTest, isComparedWithItsPlanWhenAComputerRecordedIt) {
    BaseAutoreleasePool pool;
    const char* const plan =
        R"("plan": {"max_depth": 30, "run_time": 1800}, "duration": 1620, "max_depth": )";
    EXPECT_FALSE(dive((std::string(plan) + "30").c_str())->planComparison());
    const auto matches = [&](const char* depth) {
        return BaseDictionary::boolForKey(
            dive((R"("computer": {}, )" + std::string(plan) + depth).c_str())->planComparison(), "matches");
    };
    // A dive 1.5 m shallower than planned still matches and one 1.6 m deeper doesn't, both being
    // 180 s shorter than planned.
    EXPECT_TRUE(matches("28.5"));
    EXPECT_FALSE(matches("31.6"));
}

TEST(LogEntryTest, knowsItsDepthAtATime) {
    BaseAutoreleasePool pool;
    const struct {
        const char* keys;
        double time, depth;
    } cases[] = {
        {R"("duration": 60, "samples": [{"t": 10, "depth": 10}, {"t": 15}, {"t": 20, "depth": 20}])", 1012,
         12},
        {R"("duration": 60, "samples": [{"t": 10, "depth": 10}, {"t": 20, "depth": 20}])", 1000, 10},
        {R"("duration": 60, "samples": [{"t": 10, "depth": 10}, {"t": 20, "depth": 20}])", 1060, 20},
        {R"("duration": 60, "samples": [{"t": 10, "depth": 10}])", 999, NAN},
        {R"("duration": 60, "samples": [{"t": 10, "depth": 10}])", 1061, NAN},
        {R"("duration": 60, "average_depth": 12, "max_depth": 30)", 1030, 12},
        {R"("duration": 60, "max_depth": 30)", 1030, 30},
        {R"("duration": 60)", 1030, NAN},
        {R"("max_depth": 30)", 1001, NAN},
    };
    // Times are absolute and the dives start at 1000, so 1012 is 12 s in. Its 12 m lie on the line
    // from 10 s to 20 s, past the sample at 15 s that has no depth. Up to the first sample and
    // from the last one on, their depths hold, but outside the dive the depth is NaN. Without
    // samples the average depth serves, then the maximum. NaN doesn't equal itself, hence the
    // matcher.
    for (const auto& [keys, time, depth] : cases)
        EXPECT_THAT(dive(keys)->depthAtTime(time), testing::NanSensitiveDoubleEq(depth)) << keys << time;
}
