#include "Core/IO/HeadlessInterface/SettingsCollection.h"

#include "Core/Configuration/BaseLocalizationManager.h"
#include "Core/IO/HeadlessInterface/SettingsTarget.h"
#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {
class DepthItem final : public SettingItem {
public:
    explicit DepthItem(const NN<BaseString>& identifier) : SettingItem(identifier) {}

    double value = 0;

    SettingValueValidation validateCandidateValue(const PN<BaseObject>&, const PN<BaseString>&) override {
        return SettingValueValidation::Accepted;
    }
    SettingChangeState changeState() const override { return SettingChangeState::NoChange; }
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override {
        value = BaseDictionary::doubleForKey(dictionary, "value");
        return true;
    }
};

// "halcyra" holds "units", which holds the items "shallow" and "deep".
class SettingsCollectionTest : public testing::Test {
protected:
    SettingsCollectionTest() {
        BaseThread::recordMainThread();
        root->addItem(units);
        units->addItem(shallow);
        units->addItem(deep);
    }
    static std::string rendered(const NN<SettingsCollection>& collection) {
        return json(collection->encodeToDictionary(), TextFormat::hostJSON);
    }

    BaseAutoreleasePool pool;
    const NN<SettingsCollection> root = makeObject<SettingsCollection>("halcyra"_S);
    const NN<SettingsCollection> units =
        makeObject<SettingsCollection>("units"_S, SettingsCollectionMode::Tabs);
    const NN<DepthItem> shallow = makeObject<DepthItem>("shallow"_S);
    const NN<DepthItem> deep = makeObject<DepthItem>("deep"_S);
};
} // namespace

TEST_F(SettingsCollectionTest, rendersWhatTheScreenShows) {
    const auto texts = BaseLocalizationManager::sharedInstanceForApplication(""_S);
    texts->setStrings(BaseDictionary::dictionaryWithKeysAndValues({{"kDepth", "Depth"}}));
    shallow->primaryLabel.text = "kDepth|%d m"_S;
    shallow->badge = SettingItemAbstract::Badge{3, nullptr};
    deep->hidden = true;
    root->disabled = true;
    units->panelTitle = "kDepth|%d m"_S;
    units->setActionsMenu(makeObject<SettingsCollection>("__actions_menu"_S));
    units->setLeftButton(makeObject<SettingItemAbstract>("back"_S));
    units->pinnedItem = "deep"_S;
    const std::string text = rendered(units);
    EXPECT_THAT(text, HasSubstr(R"("id_absolute":"halcyra.units")"));
    EXPECT_THAT(text, HasSubstr(R"("panel_title":"Depth|%d m")"));
    EXPECT_THAT(text, HasSubstr(R"("id_absolute":"halcyra.units.__actions_menu")"));
    EXPECT_THAT(text, HasSubstr(R"("_left_button":{"id":"back","rank":"Primary","disabled":true})"));
    const PN<BaseArray> items = BaseDictionary::arrayForKey(units->encodeToDictionary(), "items");
    ASSERT_EQ(BaseArray::count(items), 1U);
    EXPECT_TRUE(BaseObject::isEqualObjects(
        BaseArray::objectAtIndex(items, 0),
        parsed(R"({"id":"shallow","label_primary":"Depth|%d m","rank":"Primary","disabled":true,)"
               R"("badge_count":3,"badge_color":"#ff0000"})")));
    EXPECT_THAT(text, Not(HasSubstr("pinned_item")));
    EXPECT_THAT(text, HasSubstr(R"("selected_tab":0)"));
    texts->setStrings(makeObject<BaseDictionary>());
}

TEST_F(SettingsCollectionTest, hostValuesChangeAndDeleteItems) {
    const LogCapture log(LogLevel::Error);
    int deletions = 0;
    const auto namesake = makeObject<DepthItem>("deep"_S);
    units->addItem(namesake);
    deep->deleteFunction = FunctionArgument<void(const NN<SettingItemAbstract>&)>(
        [&](const NN<SettingItemAbstract>&) { ++deletions; });
    EXPECT_TRUE(
        units->decodeFromDictionary(parsed(R"({"id": "other", "items": [{"id": "shallow", "value": 5}]})")));
    EXPECT_EQ(shallow->value, 0);
    EXPECT_TRUE(units->decodeFromDictionary(
        parsed(R"({"id": "units", "items": [{"id": "none"}, 7, {"id": "shallow", "value": 5},
                                            {"id": "deep", "deleted": true}]})")));
    EXPECT_EQ(shallow->value, 5);
    EXPECT_EQ(deletions, 1);
    EXPECT_EQ(units->findDirectItem("deep"_S).get(), namesake.get());
    EXPECT_THAT(log.text(),
                HasSubstr("Setting item with identifier 'none' not found in this collection 'units'"));
    // A root has nobody who could let go of it.
    EXPECT_TRUE(root->decodeFromDictionary(parsed(R"({"id": "halcyra", "deleted": true})")));
    EXPECT_TRUE(units->decodeFromDictionary(parsed(R"({"id": "units", "deleted": true})")));
    EXPECT_FALSE(root->findDirectItem("units"_S));
}

TEST_F(SettingsCollectionTest, tellsTheHostOfRealChangesOnly) {
    std::atomic<int> updates = 0;
    const auto listener = makeObject<BaseDictionary>();
    NotificationCenter::sharedInstance()->subscribe(
        listener, "settings_collection_did_update"_S, [&](const NN<NotificationMessage>&) { ++updates; },
        NotificationThread::Caller);
    units->notifyIfChanged();
    units->notifyIfChanged();
    EXPECT_EQ(updates, 1);
    deep->disabled = true;
    units->notifyIfChanged();
    EXPECT_EQ(updates, 2);
    root->notifyIfChanged(); // the host reads a root by itself
    EXPECT_EQ(updates, 2);
}

TEST_F(SettingsCollectionTest, remembersTheSelectedTab) {
    const auto first = makeObject<SettingsCollection>("first"_S);
    const auto second = makeObject<SettingsCollection>("second"_S);
    const auto tabs = makeObject<SettingsCollection>("tabs"_S, SettingsCollectionMode::Tabs);
    tabs->addItem(first);
    tabs->addItem(second);
    const auto menu = makeObject<SettingsCollection>("__actions_menu"_S);
    tabs->setActionsMenu(menu);
    second->willDisplay();
    menu->willDisplay(); // no tab
    EXPECT_THAT(rendered(tabs), HasSubstr(R"("selected_tab":1)"));
    const auto fewerTabs = makeObject<SettingsCollection>("tabs"_S, SettingsCollectionMode::Tabs);
    fewerTabs->addItem(first);
    EXPECT_THAT(rendered(fewerTabs), HasSubstr(R"("selected_tab":0)"));
}

TEST_F(SettingsCollectionTest, refreshesOnlyWhileDisplayed) {
    int refreshes = 0; // only ever touched by the main thread
    units->refreshInterval = 0.001;
    units->refreshFunction = FunctionArgument<void()>([&] { ++refreshes; });
    units->willDisplay();
    EXPECT_TRUE(comesTrue([&] {
        BaseEventLoop::sharedInstance()->runOnce();
        return refreshes >= 2;
    }));
    std::this_thread::sleep_for(std::chrono::milliseconds(20)); // more of them wait for the main thread
    units->didDismiss();
    const int refreshesAtTheEnd = refreshes;
    BaseEventLoop::sharedInstance()->runOnce();
    EXPECT_EQ(refreshes, refreshesAtTheEnd);
}

// Collections are found by their path below the root, by the identifier alone, and by the one that they
// render.
TEST_F(SettingsCollectionTest, theHostFindsCollectionsByPath) {
    class Gases final : public SettingsCollection {
    public:
        Gases() : SettingsCollection("gases"_S) {}
        void populate() override { addItem(makeObject<SettingsCollection>("oxygen"_S)); }
    };
    units->addItem(makeObject<Gases>());
    units->setActionsMenu(makeObject<SettingsCollection>("__actions_menu"_S));
    const NN<SettingsTarget> target = makeObject<SettingsTarget>();
    target->setRootCollection(root);
    target->registerAPIs();
    const std::pair<const char*, const char*> cases[] = {
        {"units", "units"},
        {"units.gases.oxygen", "oxygen"},
        {"oxygen", "oxygen"},
        {"halcyra.units.gases", "gases"},
        {"halcyra", "halcyra"},
        {"units.__actions_menu", "__actions_menu"},
        {"units.depth.gases", nullptr},
        {"units.shallow", nullptr}, // no collection
        {"__actions_menu", nullptr},
        {"", nullptr},
    };
    for (const auto& [path, identifier] : cases) {
        const PN<SettingsCollection> found = target->findCollection(BaseString::stringWithBytes(path));
        EXPECT_EQ(found ? found->identifier()->text() : "none",
                  std::string_view(identifier ? identifier : "none"))
            << path;
    }
    const auto call = [&](const NN<BaseString>& api) {
        auto status = HeadlessInterfaceStatus::None;
        const PN<BaseObject> answer = target->callAPI(
            api, parsed(R"({"collection_identifier": "units", "id": "deep", "value": 5})"), status);
        return json(answer);
    };
    EXPECT_EQ(call("validateCandidateValue"_S), R"({"result":"Accepted"})");
    EXPECT_EQ(call("getChangedState"_S), R"({"change_state":"NoChange"})");
}

// The host may call from any thread, also while a screen is refreshed.
TEST(SettingsCollectionThreads, refreshingAndTheHostTakeTurns) {
    BaseAutoreleasePool pool;
    BaseThread::recordMainThread();
    const auto root = makeObject<SettingsCollection>("halcyra"_S);
    const auto units = makeObject<SettingsCollection>("units"_S);
    root->addItem(units);
    const NN<SettingsTarget> target = SettingsTarget::sharedInstance();
    target->setRootCollection(root);
    target->registerAPIs();
    int refreshes = 0;
    units->refreshInterval = 0.001;
    units->refreshFunction = FunctionArgument<void()>(
        [&] { units->panelSubtitle = BaseString::stringWithFormat("%d", ++refreshes); });
    units->willDisplay();
    std::atomic<bool> isOver = false;
    std::thread host([&] {
        while (!isOver) {
            BaseAutoreleasePool inner;
            auto status = HeadlessInterfaceStatus::None;
            EXPECT_TRUE(target->callAPI(
                "get"_S, BaseDictionary::dictionaryWithKeysAndValues({{"collection_identifier", "units"}}),
                status));
        }
    });
    EXPECT_TRUE(comesTrue([&] {
        BaseEventLoop::sharedInstance()->runOnce();
        return refreshes >= 20;
    }));
    isOver = true;
    host.join();
    units->didDismiss();
    target->setRootCollection(makeObject<SettingsCollection>("halcyra"_S));
}
