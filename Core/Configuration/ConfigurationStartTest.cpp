#include "Core/Configuration/ConfigurationManager.h"
#include "Core/IO/FileTest.h"
#include "Core/Utility/BaseDate.h"
#include "Host/Halcyra.h"

#include <cstdlib>
#include <thread>

using testing::ExitedWithCode;

namespace {
// Processes of their own, in which nothing has used the settings yet. They begin with the test's start and
// share its folder.
class ConfigurationStartDeathTest : public testing::Test {
protected:
    ConfigurationStartDeathTest() {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        const std::string folder = testing::TempDir() + "halcyra-" + Platform::uniqueIdentifier();
        setenv("HALCYRA_TEST_FOLDER", folder.c_str(), 0);
        folder_ = std::getenv("HALCYRA_TEST_FOLDER");
    }
    ~ConfigurationStartDeathTest() override {
        std::filesystem::remove_all(folder_);
        unsetenv("HALCYRA_TEST_FOLDER");
    }

    // A process that hangs ends with an error.
    static void limitTime() {
        std::thread([] {
            std::this_thread::sleep_for(std::chrono::seconds(20));
            std::_Exit(1);
        }).detach();
    }

    std::filesystem::path folder_;
};

std::string localTime() {
    return BaseDate(0).format("%H:%M", BaseDate::getLocalTimeAdapter())->bytes();
}
} // namespace

// Settings and local time ask each other, and the log asks for both.
TEST_F(ConfigurationStartDeathTest, whoeverComesFirstIsServed) {
    const std::pair<const char*, void (*)()> firstUses[] = {
        {"settings", [] { ConfigurationManager::sharedInstance()->getBool("debug.logNotifications"); }},
        {"switches", [] { ConfigurationManager::getGlobals()->getBool("Background"); }},
        {"local time", [] { localTime(); }},
    };
    for (const auto& [name, use] : firstUses)
        for (const bool isStarted : {false, true}) {
            SCOPED_TRACE(name);
            EXPECT_EXIT(
                {
                    limitTime();
                    setenv("QOR_DEBUGS", "/dev/null|verbose", 1);
                    setenv("QOR_DEBUGS_FORMAT", "%[%T%] %m%012", 1);
                    BaseAutoreleasePool pool;
                    if (isStarted)
                        hcStart(folder_.c_str());
                    use();
                    hcStart(folder_.c_str());
                    for (const auto& [otherName, otherUse] : firstUses)
                        otherUse();
                    std::exit(0);
                },
                ExitedWithCode(0), "");
        }
}

TEST_F(ConfigurationStartDeathTest, changesTakeEffectAtOnceAndOutliveTheProcess) {
    EXPECT_EXIT(
        {
            limitTime();
            BaseAutoreleasePool pool;
            // A relative folder stays the same one when the host goes elsewhere.
            std::filesystem::current_path(folder_.parent_path());
            hcStart(folder_.filename().c_str());
            std::filesystem::current_path("/proc");
            const NN<ConfigurationManager> settings = ConfigurationManager::sharedInstance();
            settings->setValue("debug.fixedOffsetTimeZone", 5400);
            settings->setValue("debug.timeZoneMode", 4);
            settings->setValue("debug.logNotifications", true);
            hcRunEventLoopOnce();
            std::fputs(localTime().c_str(), stderr);
            std::thread([] { std::exit(0); }).join(); // one that has never called the engine
        },
        ExitedWithCode(0), "01:30");
    int logCount = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder_ / "Documents"))
        logCount += file.path().filename().string().starts_with("notifications_");
    EXPECT_EQ(logCount, 1);
    // The next process finds what the first one had no time to write on its thread.
    EXPECT_EXIT(
        {
            limitTime();
            BaseAutoreleasePool pool;
            hcStart(folder_.c_str());
            std::fputs(localTime().c_str(), stderr);
            std::exit(0);
        },
        ExitedWithCode(0), "01:30");
}
