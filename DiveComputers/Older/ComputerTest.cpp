/*
 * Drives the dive computer with made-up pressure readings and checks what it shows on its screen,
 * writes to its folder and takes up again after a restart. The helpers turn a depth and a time
 * into a reading, run a simple dive, and fetch the text of one screen item, so that a test reads
 * like a dive profile. State goes from one computer to the next through the folder, and a computer
 * takes up settings or an interrupted dive from there in load(), which some tests leave out on
 * purpose. The units mode belongs to the whole process, so the fixture puts it back after a test.
 */
#include "DiveComputers/Older/Computer.h"

#include "Core/IO/BaseFile.h"
#include "Core/IO/StoragePaths.h"
#include "Core/Utility/JSONTest.h"
#include "DiveComputers/DiveComputerTarget.h"
#include "Platform/UniqueIdentifier.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <set>

namespace {
// Times in the tests are seconds after this start. It is far from 0 because the computer uses a
// time of 0 for "has not happened".
constexpr double minute = 60, start = 1e9;

class ComputerTest : public testing::Test {
protected:
    // Runs when the computers of the test body are gone, and with them their threads, so nothing
    // writes to the folder while it is removed. A folder that was not created is no error for
    // remove_all.
    ~ComputerTest() override {
        setProcessUnitsMode(UnitsMode::Metric); // as other tests expect it
        std::filesystem::remove_all(folder_->bytes());
    }

    // Like a start of the app on this folder. Tests that call makeObject<Computer> themselves skip
    // load() and so begin with the default settings and no dive, whatever the folder holds.
    Owned<Computer> makeComputer() const {
        auto computer = makeObject<Computer>(folder_);
        computer->load();
        return computer;
    }
    NN<BaseString> path(const char* name) const {
        return folder_->stringByAppendingPathComponent(BaseString::stringWithBytes(name));
    }

    // Reads the file through a connection of its own, so it counts what has reached the logbook
    // and not what a computer still holds in memory.
    int64_t countDives() const {
        int64_t count = 0;
        SQLWrapper::executeQuery(SQLWrapper::open(path("logbook.sql"), 0), "SELECT COUNT(*) FROM dives"_S,
                                 &count);
        return count;
    }

    // Declared before folder_, so that the pool is there while the path is put together and
    // outlives it.
    BaseAutoreleasePool pool_;
    const NN<BaseString> folder_ = BaseFile::temporaryDirectory()->stringByAppendingPathComponent(
        BaseString::stringWithText(Platform::uniqueIdentifier()));
};

// In the salt water of the settings.
void read(Computer& computer, double time, double depth) {
    // 1030 kg/m³ and 101300 Pa are the default water of the computer, so the depth comes back
    // unchanged: 30 m give 101300 + 303129 = 404429 Pa. With other values here the expected depths
    // would be off.
    computer.registerPressure(101300 + depth * 1030 * 9.81, 283.15, start + time);
}

// Ends a minute after the diver has come up.
double diveTo(Computer& computer, double depth, double minutes, double time = 0) {
    // The reading at the end counts too. With 5 minutes from 0 on, there are readings at 0 to 300
    // s at depth and at 320 to 400 s near the surface, and 420 is returned, the time for a next
    // reading.
    for (const double end = time + minutes * minute; time <= end; time += 20)
        read(computer, time, depth);
    for (int i = 0; i < 5; ++i, time += 20)
        read(computer, time, 0.2);
    return time;
}

// Positions are the keys of the screen: "0" is the dive time, "1" the minutes up, or "--" without
// a dive, "2" the depth, "3" the stop. Tests pass "1" to std::stoi, which throws on "--", so a
// dive that is missing by mistake fails them.
std::string valueAt(Computer& computer, const char* position) {
    const PN<BaseDictionary> item =
        BaseDictionary::dictionaryForKey(computer.mainScreen(), BaseString::stringWithBytes(position));
    return std::string(BaseDictionary::stringForKey(item, "value")->text());
}
} // namespace

TEST_F(ComputerTest, findsDivesAndKeepsThem) {
    const auto computer = makeComputer();
    for (const double time : {0, 10})
        read(*computer, time, 5);
    read(*computer, 20, 0.99); // the count begins anew
    for (const double time : {30, 58})
        read(*computer, time, 5);
    // From 30 to 58 are 28 s, too short for a dive. Had the reading at 0.99 m not broken the
    // count, it would be 58 s since the first one.
    EXPECT_EQ(valueAt(*computer, "1"), "--");
    computer->registerPressure(0, 283.15, start + 58.5); // a dead sensor
    computer->registerPressure(NAN, 283.15, start + 58.6);
    read(*computer, 59, 5);
    // The two readings without a usable pressure have not broken the count. The dive is found at
    // 59, but its time runs from the first deep reading at 30.
    EXPECT_EQ(valueAt(*computer, "0"), "0:29");
    EXPECT_EQ(valueAt(*computer, "2"), "5.0 m");
    diveTo(*computer, 30, 25, 70);
    EXPECT_EQ(valueAt(*computer, "1"), "--");

    const auto database = makeObject<DivesDatabase>(path("logbook.sql"));
    const PN<LoggedDive> dive = database->lastDive();
    ASSERT_TRUE(dive);
    EXPECT_EQ(dive->getStart(), start + 30);
    EXPECT_EQ(dive->getMaxDepth(), 30);
    EXPECT_EQ(dive->getWaterType(), WaterType::Salt1030);
    // In the recreational mode this comes from the conservatism, here the medium one, and not from
    // the gradient factors in the settings.
    EXPECT_EQ(dive->getGradientFactors().low, 0.5);
    // diveTo alone has given 76 readings at 30 m: 1500 s in steps of 20 s, with both ends.
    EXPECT_GT(BaseArray::count(dive->getSamples()), 70u);
    // The next one begins with what this one has left, also after a restart.
    const auto next = makeComputer();
    // Has an empty folder and so no earlier dive. The other computer finds the first dive in the
    // logbook, with little more than half an hour at the surface since.
    const auto rested = makeObject<Computer>(path("another"));
    for (Computer* each : {next.get(), rested.get()})
        for (double time = 3600; time < 3600 + 20 * minute; time += 20)
            read(*each, time, 30);
    EXPECT_GT(std::stoi(valueAt(*next, "1")), std::stoi(valueAt(*rested, "1")));
}

TEST_F(ComputerTest, theNextDiveIsNotRestedWithoutALogbook) {
    const auto computer = makeComputer();
    std::ofstream(path("logbook.sql")->bytes()) << "no database";
    BaseFile::createDirectoryAtPath(path("full"));
    const auto broken = makeObject<Computer>(path("full/logbook.sql/x")); // below a folder that can't be
    std::ofstream(path("full/logbook.sql")->bytes()) << "a file";
    // One logbook is a file that is no database, the other lies below a path that is a file. Both
    // ways to fail must lead to the same time up after the same two dives.
    for (Computer* each : {computer.get(), broken.get()}) {
        diveTo(*each, 35, 25);
        for (double time = 3600; time < 3600 + 10 * minute; time += 20)
            read(*each, time, 30);
    }
    EXPECT_EQ(valueAt(*broken, "1"), valueAt(*computer, "1"));

    // As soon as there is one, it gets what it has missed.
    diveTo(*broken, 20, 5, 3600 + 10 * minute);
    std::filesystem::remove(path("full/logbook.sql")->bytes());
    // Called for its effect, not for the text: no reading comes after the obstacle is gone, so
    // drawing the screen has to store the waiting dives.
    valueAt(*broken, "0");
    int64_t dives = 0;
    ASSERT_TRUE(SQLWrapper::executeQuery(SQLWrapper::open(path("full/logbook.sql/x/logbook.sql"), 0),
                                         "SELECT COUNT(*) FROM dives"_S, &dives));
    // The 20 m part follows the 30 m part without a surfacing, so both are one dive, and the one
    // to 35 m is the other.
    EXPECT_EQ(dives, 2);
}

TEST_F(ComputerTest, settingsSurviveARestart) {
    const auto computer = makeComputer();
    // A gradient factor may come in percent, so 30 is stored as 0.3. The 0 for GF_hi and the
    // unknown water can't be used, and 0.85 and Salt_1030 stay.
    computer->setSettings(parsed(R"({"dive_mode": "Open_Circuit_Tec", "Units_mode": "Imperial", "GF_low": 30,
        "GF_hi": 0, "set_point": 130, "Water_type": "Mud"})"));
    computer->setEditableGases(makeObject<GasBlends>()); // mode 1 may have none
    // With no gas in the list the computer falls back to air, and the dive that follows has to
    // work with that.
    EXPECT_EQ(valueAt(*computer, "6"), "Air");
    diveTo(*computer, 20, 5);
    ASSERT_TRUE(computer->save());
    // Without this the process would still be in the Imperial mode, and the check below would pass
    // even if the mode was not loaded.
    setProcessUnitsMode(UnitsMode::Metric);
    const auto restarted = makeComputer();
    EXPECT_EQ(currentUnitsMode(), UnitsMode::Imperial);
    EXPECT_EQ(json(restarted->settings()),
              R"({"Disable_Helium_Penalty":false,"GF_hi":0.85,"GF_low":0.3,"Units_mode":"Imperial",)"
              R"("Water_type":"Salt_1030","dive_mode":"Open_Circuit_Tec","rec_conservatism":"kMedium",)"
              R"("set_point":1.3})");
    EXPECT_EQ(BaseArray::count(restarted->editableGases()), 0u);

    // What can't be read is not written over.
    std::ofstream(path("Computer.json")->bytes()) << "{damaged";
    // The computer is destroyed at the end of this statement, with whatever its thread had left to
    // do, before the file is compared.
    makeComputer();
    EXPECT_EQ(BaseFile::readStringAtPath(path("Computer.json"))->text(), "{damaged");
}

TEST_F(ComputerTest, showsStopsAndDangers) {
    const auto computer = makeObject<Computer>(path("any"));
    // The color of the oxygen pressure: 0 is normal and 2 is danger. Air at 40 m has about 5.05
    // bar × 0.21 = 1.06 bar.
    const auto ppO2Color = [&] {
        return BaseDictionary::intForKey(BaseDictionary::dictionaryForKey(computer->mainScreen(), "7"),
                                         "color");
    };
    for (double time = 0; time < 25 * minute; time += 20)
        read(*computer, time, 40);
    EXPECT_EQ(ppO2Color(), 0);
    // The Bühlmann plan for it has 4 min at 9 m, 7 min at 6 m and 17 min at 3 m.
    double time = 25 * minute;
    // Stays a minute longer than planned at 9 m and at 6 m, then does 2 of the 17 minutes at 3 m.
    // About 15 are left, and the check below asks for more than 5 to leave room for differences in
    // the model.
    for (const auto& [depth, minutes] : {std::pair(9, 5), {6, 8}, {3, 2}})
        for (const double end = time + minutes * minute; time < end; time += 20)
            read(*computer, time, depth);
    const std::string stop = valueAt(*computer, "3");
    EXPECT_EQ(stop.substr(0, 4), "3 m\n");
    EXPECT_GT(std::stoi(stop.substr(4)), 5);
    computer->setSettings(parsed(R"({"dive_mode": "Open_Circuit_Tec"})"));
    read(*computer, time, 75); // 1.8 bar of oxygen
    EXPECT_EQ(ppO2Color(), 2);

    // In feet each stop lies on a round depth.
    const auto inFeet = makeObject<Computer>(path("feet"));
    // The low gradient factor makes the stops begin deep, so that many depths appear while the
    // diver stays at 55 m.
    inFeet->setSettings(
        parsed(R"({"Units_mode": "Imperial", "dive_mode": "Open_Circuit_Tec", "GF_low": 0.2})"));
    std::set<std::string> stops;
    for (time = 0; time < 45 * minute; time += 20) {
        read(*inFeet, time, 55);
        const std::string shown = valueAt(*inFeet, "3");
        // A stop is shown as its depth, a line break and its minutes. A text without a line break
        // names no stop and is left out.
        if (const size_t end = shown.find('\n'); end != std::string::npos)
            stops.insert(shown.substr(0, end));
    }
    EXPECT_THAT(stops, testing::IsSupersetOf({"40 ft", "50 ft", "60 ft", "70 ft", "80 ft"}));
    // Stops in steps of 3 m that were merely converted would show depths such as 39 ft.
    EXPECT_THAT(stops, testing::Each(testing::EndsWith("0 ft")));
}

TEST_F(ComputerTest, theHostHearsOfSettingsThatAreNotStored) {
    BaseFile::createDirectoryAtPath(folder_);
    // The path for private data is a file, so no settings can be stored below it. The folder has
    // to exist first, as ofstream creates none.
    std::ofstream(path("full")->bytes()) << "a file";
    StoragePaths::setPathForKey(path("full"), "sp_path_key_private"_S);
    const auto target = makeObject<DiveComputerTarget>();
    target->registerAPIs();
    auto status = HeadlessInterfaceStatus::None;
    target->callAPI("setSettings"_S, parsed(R"({"GF_low": 0.3})"), status);
    EXPECT_EQ(status, HeadlessInterfaceStatus::ExceptionWhenComputingValue);
}

TEST_F(ComputerTest, conservatismMakesTheStopsLonger) {
    const auto minutesUp = [&](const char* settings) {
        // Several computers share this folder one after the other. As none of them calls load(), a
        // dive that an earlier one kept there is not resumed.
        const auto computer = makeObject<Computer>(path("any"));
        computer->setSettings(parsed(settings));
        for (double time = 0; time < 25 * minute; time += 20)
            read(*computer, time, 35);
        return std::stoi(valueAt(*computer, "1"));
    };
    const int low = minutesUp(R"({"rec_conservatism": "kLow"})"), medium = minutesUp("{}");
    const int high = minutesUp(R"({"rec_conservatism": "kHigh"})");
    EXPECT_LT(low, medium);
    EXPECT_LT(medium, high);
    // The low conservatism is sent along to see that it has no say in the technical mode. 0.35 and
    // 0.75 are what the high one stands for.
    EXPECT_EQ(minutesUp(R"({"rec_conservatism": "kLow", "dive_mode": "Open_Circuit_Tec", "GF_low": 0.35,
                             "GF_hi": 0.75})"),
              high);
    // At 35 m the pressure is about 4.55 bar. The loop leaves 3.25 bar for inert gas, air about
    // 3.6 bar, so less is taken up.
    EXPECT_LT(minutesUp(R"({"dive_mode": "Closed_Circuit_Rebreather"})"), medium); // the loop holds 1.3 bar
}

TEST_F(ComputerTest, settingsCountInMidDive) {
    const auto minutesUp = [&](const char* settings, const char* change) {
        const auto computer = makeObject<Computer>(path("any"));
        computer->setSettings(parsed(settings));
        for (double time = 0; time < 25 * minute; time += 20)
            read(*computer, time, 40);
        computer->setSettings(parsed(change));
        // Read before another reading arrives, so the change must already count for the dive in
        // progress. The next reading may then move the result by no more than 2 minutes.
        const int atOnce = std::stoi(valueAt(*computer, "1"));
        read(*computer, 25 * minute, 40);
        EXPECT_NEAR(std::stoi(valueAt(*computer, "1")), atOnce, 2) << change;
        return std::stoi(valueAt(*computer, "1"));
    };
    constexpr char loop[] = R"({"dive_mode": "Closed_Circuit_Rebreather"})";
    const int onLoop = minutesUp(loop, "{}");
    // The 25 minutes at depth were spent at the default set point, so the added time comes from
    // the way up alone, with less oxygen and more inert gas in the loop.
    EXPECT_GT(minutesUp(loop, R"({"set_point": 0.7})"), onLoop + 5);
    EXPECT_GT(minutesUp(loop, R"({"dive_mode": "Bailout"})"), onLoop + 10);

    // What is not sent, or can't be read, stays.
    constexpr char cautious[] = R"({"dive_mode": "Open_Circuit_Tec", "GF_low": "0.3", "GF_hi": "70"})";
    const int up = minutesUp(cautious, "{}");
    EXPECT_GT(up, minutesUp(cautious, R"({"GF_low": 0.5, "GF_hi": 0.85})") + 10);
    // The units and the water can be read here, but must not change the minutes: a dive keeps the
    // water that it began in, and the fresh water counts from the next one on.
    EXPECT_EQ(minutesUp(cautious, R"({"Units_mode": "Imperial", "GF_low": "low", "GF_hi": null,
                                      "dive_mode": 7, "set_point": 0, "Water_type": "Fresh"})"),
              up);
}

// Odd times of single readings after 25 minutes at 40 m change nothing of what the computer says a little
// later.
TEST_F(ComputerTest, goesOnWhateverTheTimeOfAReading) {
    int expected = 0;
    // In turn a time given twice, no time, one 15 minutes back and one a day ahead. The first
    // serves as the measure for the others. After the late one, the regular times look like a
    // clock that was set back.
    for (const double odd : {25 * minute, double(NAN), 10 * minute, 25 * 60 * minute}) {
        const auto computer = makeObject<Computer>(path("any"));
        double time = 0;
        for (; time <= 25 * minute; time += 10)
            read(*computer, time, 40);
        read(*computer, odd, 40);
        for (; time <= 30 * minute; time += 10)
            read(*computer, time, 40);
        const int up = std::stoi(valueAt(*computer, "1"));
        if (expected == 0)
            expected = up;
        EXPECT_NEAR(up, expected, 1) << odd;
    }
}

TEST_F(ComputerTest, whoMayHaveStayedDeepHasStops) {
    const auto computer = makeObject<Computer>(path("any"));
    read(*computer, 0, 38);
    read(*computer, 30 * minute, 12);
    // Nothing is known of the 30 minutes between the two readings, so the computer has to assume
    // the greater depth for them and not a quick ascent to 12 m.
    EXPECT_GT(std::stoi(valueAt(*computer, "1")), 30);

    // So has he whose sensor read 0 m for a time, in which the dive may have ended.
    const auto minutesUp = [&](double falseMinutes, double clockChange = 0) {
        // The sensor reads 0 m from minute 10 on for falseMinutes, and the clock jumps by
        // clockChange at minute 13, which lies within a failure of 5 minutes.
        const auto failing = makeObject<Computer>(path("any"));
        for (double time = 0; time < 25 * minute; time += 10)
            read(*failing, time + (time >= 13 * minute ? clockChange : 0),
                 time >= 10 * minute && time < (10 + falseMinutes) * minute ? 0 : 35);
        return std::stoi(valueAt(*failing, "1"));
    };
    const int steady = minutesUp(0);
    // Half a minute gives three false readings, at 600, 610 and 620 s. That is too short to end
    // the dive, so nothing at all may change.
    EXPECT_EQ(minutesUp(0.5), steady);
    EXPECT_NEAR(minutesUp(5), steady, 2);
    // The times no longer tell how long the failure lasted, so part of the load may be lost, but
    // the dive must not start from zero.
    EXPECT_GT(minutesUp(5, -3600), steady / 2); // the clock was set back meanwhile
}

TEST_F(ComputerTest, aLogbookOfAnotherVersionIsBegunAnew) {
    // Opens the logbook anew for each call, so the version is checked again and nothing comes from
    // memory.
    const auto lastDepth = [&] {
        const PN<LoggedDive> dive = makeObject<DivesDatabase>(path("logbook.sql"))->lastDive();
        return dive ? dive->getMaxDepth() : 0;
    };
    EXPECT_EQ(lastDepth(), 0);
    diveTo(*makeComputer(), 20, 5);
    EXPECT_EQ(lastDepth(), 20);
    ASSERT_TRUE(SQLWrapper::executeQuery(SQLWrapper::open(path("logbook.sql"), 0),
                                         "UPDATE metadata SET version=2"_S));
    EXPECT_EQ(lastDepth(), 0);
    // The logbook that was begun anew must also take dives, not just be empty.
    diveTo(*makeComputer(), 25, 5);
    EXPECT_EQ(lastDepth(), 25);
}

class ComputerThreads : public ComputerTest {
protected:
    void restart(Owned<Computer>& computer) const {
        // The old computer must be gone before the new one loads, because its destructor finishes
        // the writing of the dive. In one assignment the new one would be made first and could
        // read an older state.
        computer = nullptr;
        computer = makeComputer();
    }
};

// Wherever a restart happens, the stops and the logbook are those of the dive without one, up to the minute
// that may be lost.
TEST_F(ComputerThreads, aRestartChangesNoDive) {
    constexpr std::pair<double, double> way[] = {{0, 0},  {2, 40},   {25, 40}, {28.1, 9}, {33, 9}, {33.3, 6},
                                                 {41, 6}, {41.3, 3}, {62, 3},  {62.3, 0}, {65, 0}}; // min, m
    struct Outcome {
        std::vector<int> minutesUp; // every ten minutes
        PN<LoggedDive> logged;
    };
    const auto dive = [&](double restartMinute) {
        std::filesystem::remove_all(folder_->bytes());
        Outcome outcome;
        Owned<Computer> computer = makeComputer();
        const auto* next = way;
        for (int i = 0; i <= 65 * 3; ++i) {
            const double now = i / 3.0;
            // Finds the leg of the way that holds this time. It stops at the last leg because the
            // loop ends at exactly 65.
            while (now > next[1].first)
                ++next;
            // The depth is interpolated within the leg: at 1 min it is 0 + 40 × 1 / 2 = 20 m.
            const auto [from, to] = std::pair(next[0], next[1]);
            read(*computer, now * minute,
                 from.second + (to.second - from.second) * (now - from.first) / (to.first - from.first));
            // A restarted computer loads fresh water but must go on with the salt water of the
            // dive. Otherwise 40 m would become about 41 m, and the check of the greatest depth
            // would fail.
            if (i == 10 * 3) { // counts from the next dive on
                computer->setSettings(parsed(R"({"Water_type": "Fresh"})"));
                computer->save();
            }
            // The window is shorter than the 20 s between readings, so there is at most one
            // restart: 24.9 gives the one at minute 25.
            if (now >= restartMinute && now < restartMinute + 0.3) {
                const std::string up = valueAt(*computer, "1");
                restart(computer);
                // Near the start and after surfacing there may be no dive on the screen, and "--"
                // is no number for std::stoi.
                if (now > 1 && now < 62) {
                    EXPECT_NEAR(std::stoi(valueAt(*computer, "1")), std::stoi(up), 3) << now;
                }
            }
            if (i % 30 == 29 && now < 60)
                outcome.minutesUp.push_back(std::stoi(valueAt(*computer, "1")));
        }
        EXPECT_EQ(valueAt(*computer, "1"), "--");
        EXPECT_EQ(countDives(), 1);
        outcome.logged = makeObject<DivesDatabase>(path("logbook.sql"))->lastDive();
        return outcome;
    };
    // The way ends at 65, so this run has no restart and is the measure for the others.
    const Outcome expected = dive(100);
    EXPECT_GT(expected.minutesUp[1], 20);
    // The restarts fall in the descent, at the end of the bottom time, in the ascent, just after
    // surfacing while the dive still counts, and after its end.
    for (const double restartMinute : {1.6, 24.9, 26.5, 62.6, 64.5}) {
        const Outcome outcome = dive(restartMinute);
        for (size_t i = 0; i < expected.minutesUp.size(); ++i)
            EXPECT_NEAR(outcome.minutesUp[i], expected.minutesUp[i], 2) << restartMinute << ", " << i;
        ASSERT_TRUE(outcome.logged);
        EXPECT_NEAR(outcome.logged->getStart(), expected.logged->getStart(), minute) << restartMinute;
        EXPECT_NEAR(outcome.logged->getEnd(), expected.logged->getEnd(), minute) << restartMinute;
        EXPECT_NEAR(outcome.logged->getMaxDepth(), 40, 0.1) << restartMinute;
        EXPECT_NEAR(outcome.logged->getCNSEnd(), expected.logged->getCNSEnd(), 0.01) << restartMinute;
        // Three samples are the minute that a restart may cost.
        EXPECT_NEAR(BaseArray::count(outcome.logged->getSamples()),
                    BaseArray::count(expected.logged->getSamples()), 3)
            << restartMinute;
    }
}

TEST_F(ComputerThreads, aDiveThatEndedMeanwhileIsLoggedOnce) {
    for (const double silence : {20 * minute, 2 * 60 * minute, 50 * 60 * minute}) {
        std::filesystem::remove_all(folder_->bytes());
        Owned<Computer> computer = makeComputer();
        double time = 0;
        for (; time < 25 * minute; time += 20)
            read(*computer, time, 30);
        restart(computer);
        EXPECT_NE(valueAt(*computer, "1"), "--");
        // Saves the file of the dive in progress, to be put back later as if it had not been
        // removed.
        std::filesystem::copy(path("CurrentDive.json")->bytes(), path("copy")->bytes());
        time += silence;
        for (int i = 0; i < 5; ++i, time += 20)
            read(*computer, time, 0);
        EXPECT_EQ(countDives(), 1) << silence;
        // The thread may still have the file to remove. Its work is done when the destructor
        // returns, so the check has to wait for that.
        computer = nullptr;
        EXPECT_FALSE(BaseFile::existsAtPath(path("CurrentDive.json")));

        // The process was killed after the logbook had taken the dive.
        std::filesystem::copy(path("copy")->bytes(), path("CurrentDive.json")->bytes());
        computer = makeComputer();
        EXPECT_EQ(valueAt(*computer, "1"), "--");
        // The logbook then holds the old dive and this one. A third would mean that the file put
        // back was logged again.
        diveTo(*computer, 10, 5, time + 60 * minute);
        EXPECT_EQ(countDives(), 2) << silence;
    }
}

TEST_F(ComputerThreads, aFileThatIsOfNoUseStopsNoDive) {
    // It can't be written.
    Owned<Computer> computer = makeComputer();
    // A folder with something in it, in the place of the file, can be neither opened for writing
    // nor removed like a file.
    std::filesystem::create_directories(path("CurrentDive.json/x")->bytes());
    diveTo(*computer, 20, 10);
    restart(computer);
    EXPECT_EQ(countDives(), 1);
    std::filesystem::remove_all(path("CurrentDive.json")->bytes());

    // It is damaged.
    for (double time = 60 * minute; time < 70 * minute; time += 20)
        read(*computer, time, 20);
    computer = nullptr;
    // Cuts the JSON off in the middle. The computer had to go first, or its thread could write the
    // whole file again.
    std::filesystem::resize_file(path("CurrentDive.json")->bytes(), 2000);
    computer = makeComputer();
    EXPECT_EQ(valueAt(*computer, "1"), "--");

    // It is from a clock that was ahead by a century, and has been put right since.
    for (const double year : {100, 0}) {
        // The first pass keeps a dive dated 100 years ahead, the second dives with the right time.
        // Different depths, 30 and 20 m, show that the screen follows the new readings and not the
        // kept dive.
        for (double time = 80 * minute; time < 90 * minute; time += 20)
            read(*computer, year * 365 * 24 * 60 * minute + time, 20 + year / 10);
        EXPECT_EQ(valueAt(*computer, "2"), year ? "30.0 m" : "20.0 m");
        restart(computer);
    }
}
