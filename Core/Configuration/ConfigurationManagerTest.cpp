#include "Core/Configuration/ConfigurationManager.h"

#include "Core/Configuration/SettingsGroup.h"
#include "Core/IO/FileTest.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Platform/FailingFiles.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {
class ConfigurationManagerThreads : public FileTest {
protected:
    Owned<ConfigurationManager> manager() const {
        return makeObject<ConfigurationManager>(BaseString::stringWithText(folder_.string()));
    }
    // Stores a value in the system's scope, which the engine itself only reads.
    void setForSystem(const char* group, const NN<BaseString>& key, const ValueRef& value,
                      bool allowOverride) const {
        const auto settings =
            makeObject<SettingsGroup>(path(std::string("system/") + group + ".json"), nullptr, ""_S);
        settings->setValue(PN<BaseObject>(value.get()), key, allowOverride);
        EXPECT_TRUE(settings->save());
    }
};
} // namespace

TEST_F(ConfigurationManagerThreads, readsTypedValuesByKeyPath) {
    const auto settings = makeObject<ConfigurationManager>(":memory:"_S);
    settings->setValue("dive.depth", 17.5);
    settings->setValue("dive.isDeep", true);
    settings->setValue("name", "12");
    const struct {
        const char* keyPath;
        bool boolean;
        double real;
        int64_t integer;
        const char* text;
    } cases[] = {
        {"dive.depth", true, 17.5, 18, nullptr},
        {"dive.isDeep", true, 1, 1, nullptr},
        {"name", false, -1, 0, "12"}, // a text is no number
        {"default.name", false, -1, 0, "12"},
        {"any.other.name", false, -1, 0, "12"}, // only two pieces name a group
        {"dive.name", false, -1, 0, nullptr},
        {"depth", false, -1, 0, nullptr},
        {"", false, -1, 0, nullptr},
        {"dive.", false, -1, 0, nullptr},
    };
    for (const auto& [keyPath, boolean, real, integer, text] : cases) {
        SCOPED_TRACE(keyPath);
        EXPECT_EQ(settings->getBool(keyPath), boolean);
        EXPECT_EQ(settings->getDouble(keyPath, -1), real);
        EXPECT_EQ(settings->getInteger(keyPath), integer);
        EXPECT_EQ(TextView(settings->getString(keyPath)), TextView(text));
    }
    EXPECT_EQ(json(settings->getAllSettings()), R"({"dive.depth":17.5,"dive.isDeep":true,"name":"12"})");
    EXPECT_EQ(json(settings->getAllKeyPaths()), R"(["dive.depth","dive.isDeep","name"])");
    settings->removeValue("dive.depth");
    EXPECT_FALSE(settings->hasValue("dive.depth"));
    EXPECT_TRUE(settings->hasValue("dive.isDeep"));
}

TEST_F(ConfigurationManagerThreads, theSystemsValuesCountUntilTheUserHasOthers) {
    setForSystem("dive", "open"_S, 1, true);
    setForSystem("gas", "fixed"_S, 1, false);
    const auto settings = manager();
    EXPECT_EQ(settings->getInteger("dive.open"), 1);
    EXPECT_FALSE(settings->hasValue("dive.open"));
    EXPECT_TRUE(settings->setValue("dive.open", 2));
    EXPECT_EQ(settings->getInteger("dive.open"), 2);
    settings->removeValue("dive.open");
    EXPECT_EQ(settings->getInteger("dive.open"), 1);
    EXPECT_FALSE(settings->setValue("gas.fixed", 2));
    EXPECT_EQ(settings->getInteger("gas.fixed"), 1);
    EXPECT_FALSE(settings->setValue("dive.checksum", 2)); // the file's own
    EXPECT_FALSE(settings->hasValue("dive.checksum"));
}

TEST_F(ConfigurationManagerThreads, writesChangesByItself) {
    const auto settings = manager();
    settings->setValue("dive.depth", 17.5);
    EXPECT_TRUE(comesTrue([&] { return read("user/dive.json").find("17.5") != std::string::npos; }));
    settings->setValue("dive.depth", 18.5); // in the pause that follows
    EXPECT_TRUE(comesTrue([&] { return read("user/dive.json").find("18.5") != std::string::npos; }));
}

TEST_F(ConfigurationManagerThreads, aGroupThatCantBeWrittenHoldsUpNoOther) {
    const std::string tooLongForAFile(300, 'x');
    const auto settings = manager();
    settings->setValue(tooLongForAFile + ".depth", 1);
    EXPECT_FALSE(settings->savePendingModifications());
    const auto start = std::chrono::steady_clock::now();
    for (const char* depth : {"17.5", "18.5"}) { // the second after the thread has met the failure
        settings->setValue("dive.depth", depth);
        EXPECT_TRUE(comesTrue([&] { return read("user/dive.json").find(depth) != std::string::npos; }));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_FALSE(settings->savePendingModifications()); // it is still to be written
}

TEST_F(ConfigurationManagerThreads, theGlobalsLeaveNoFiles) {
    {
        const auto globals = makeObject<ConfigurationManager>(":memory:"_S);
        globals->setValue("dive.depth", 17.5);
        EXPECT_TRUE(globals->savePendingModifications());
    }
    EXPECT_EQ(tree(), "");
}

// Whatever fails, the file or its previous version holds one whole state, and what could not be written stays
// pending.
TEST_F(ConfigurationManagerThreads, aFailedSaveLosesNothing) {
    for (const auto fault : {FailingFiles::Fault::DiskFull, FailingFiles::Fault::PowerCut})
        for (int step = 0, hasFailed = true; hasFailed; ++step) {
            SCOPED_TRACE(step);
            std::filesystem::remove_all(folder_);
            std::filesystem::create_directories(folder_ / "user");
            // Without the manager's thread, so that the steps come in one order.
            const auto group = makeObject<SettingsGroup>(path("user/dive.json"), nullptr, ""_S);
            const auto storedDepth = [&] {
                return BaseObject::intValue(
                    makeObject<SettingsGroup>(path("user/dive.json"), nullptr, ""_S)->getValue("depth"_S));
            };
            group->setValue(BaseNumber::numberWithValue(BaseNumber::valueWithInteger(1)), "depth"_S, true);
            ASSERT_TRUE(group->save());
            group->setValue(BaseNumber::numberWithValue(BaseNumber::valueWithInteger(2)), "depth"_S, true);
            bool isSaved;
            {
                FailingFiles files(step, fault);
                isSaved = group->save();
                group->save(); // a second failure must not take the only good copy
                hasFailed = files.hasFailed();
            }
            const int32_t depth = storedDepth();
            EXPECT_TRUE(depth == 2 || (depth == 1 && !isSaved)) << depth;
            EXPECT_TRUE(group->save());
            EXPECT_EQ(storedDepth(), 2);
        }
}

namespace {
// Notes what it hears through observeValueForKeyPath.
struct Listener final : BaseObject {
    void observeValueForKeyPath(const NN<BaseString>& keyPath, const PN<BaseObject>& value,
                                uint16_t change) override {
        heard += std::string(keyPath->text()) + '=' + json(value) + '/' + std::to_string(change) + ' ';
    }
    std::string heard;
};
} // namespace

TEST_F(ConfigurationManagerThreads, tellsObserversOfChanges) {
    const auto settings = makeObject<ConfigurationManager>(":memory:"_S);
    const auto listener = makeObject<Listener>();
    settings->setValue("dive.depth", 1);
    constexpr auto deliver = ConfigurationManager::InitialValue::Deliver;
    settings->addObserver(listener, "dive.depth", nullptr, NotificationThread::Caller, deliver);
    settings->setValue("dive.depth", 1); // the same: no change
    settings->setValue("dive.depth", 2);
    settings->removeValue("dive.depth");
    settings->removeValue("dive.depth");
    settings->setValue("dive.depth", 3);
    settings->removeObserver(*listener, "dive.depth");
    settings->setValue("dive.depth", 4);
    EXPECT_EQ(listener->heard, "dive.depth=1/8 depth=2/4 depth=null/2 depth=3/1 ");

    listener->heard.clear();
    settings->addObserverForKeyPaths(listener, {"dive.depth", "dive.time"}, nullptr,
                                     NotificationThread::Caller, deliver);
    settings->addObserverForKeyPaths(listener, {}, nullptr, NotificationThread::Caller, deliver);
    EXPECT_EQ(listener->heard, "dive.depth=4/8 ");
}

// One observer's fault is not that of the others, nor of whoever changes a setting.
TEST_F(ConfigurationManagerThreads, anObserverThatThrowsStopsNothing) {
    const auto settings = manager();
    const auto listener = makeObject<Listener>();
    settings->addObserver(
        listener, "dive.depth", [](const NN<ConfigurationMessage>&) { throw std::runtime_error("broken"); },
        NotificationThread::Caller);
    settings->addObserver(listener, "dive.depth", nullptr, NotificationThread::Caller);
    const LogCapture log;
    EXPECT_TRUE(settings->setValue("dive.depth", 1));
    EXPECT_EQ(listener->heard, "depth=1/1 ");
    EXPECT_THAT(log.text(), HasSubstr("broken"));
    settings->savePendingModifications();
    EXPECT_THAT(read("user/dive.json"), HasSubstr("depth"));
}

TEST_F(ConfigurationManagerThreads, observersComeAndGoWhileThreadsChangeSettings) {
    const auto settings = manager();
    std::atomic<int> calls = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            BaseAutoreleasePool pool;
            for (int i = 0; i < 200; ++i) {
                BaseAutoreleasePool inner;
                const auto owner = makeObject<Listener>();
                settings->addObserver(
                    owner, "dive.depth", [&](const NN<ConfigurationMessage>&) { ++calls; },
                    thread % 2 ? NotificationThread::Caller : NotificationThread::Center);
                settings->setValue("dive.depth", thread * 1000 + i);
                settings->setValue(BaseString::stringWithFormat("group%d.key", i % 10), i);
                if (i % 50 == 0)
                    settings->savePendingModifications();
                if (i % 2)
                    settings->removeObserver(*owner, "dive.depth");
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_GE(calls, 400);
    const int64_t depth = settings->getInteger("dive.depth");
    EXPECT_TRUE(settings->savePendingModifications());
    EXPECT_EQ(manager()->getInteger("dive.depth"), depth);
}

TEST_F(ConfigurationManagerThreads, backgroundIsASwitchOfTheGlobals) {
    const NN<ConfigurationManager> globals = ConfigurationManager::getGlobals();
    std::string heard;
    const auto owner = makeObject<Listener>();
    FoundationHooks::observeBackground(
        owner, [&](bool isInBackground) { heard += isInBackground ? "in " : "out "; });
    EXPECT_FALSE(FoundationHooks::isInBackground());
    globals->setValue("Background", true);
    EXPECT_TRUE(FoundationHooks::isInBackground());
    globals->removeValue("Background");
    EXPECT_FALSE(FoundationHooks::isInBackground());
    EXPECT_EQ(heard, "in out ");
}
