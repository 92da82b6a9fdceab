#include "Core/IO/HeadlessInterface/HeadlessInterfaceTargetDialog.h"
#include "Core/IO/HeadlessInterface/KeyboardTarget.h"
#include "Core/IO/HeadlessInterface/TokenFieldTarget.h"
#include "Core/Utility/BaseEventLoop.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {
// Knows the tags "WRECK", "REEF" and "NIGHT DIVE"; ignores "THE".
class TagField final : public TokenFieldModel {
public:
    TagField() : TokenFieldModel("tags"_S, 5) {}

    std::atomic<int> searches = 0;
    int changes = 0;
    std::string submitted;

protected:
    static NN<BaseDictionary> tag(std::string_view label) {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"label", BaseString::stringWithText(label)}, {"id", 1}});
    }
    PN<BaseObject> searchContext() override { return makeObject<BaseDictionary>(); }
    NN<BaseArray> search(const NN<BaseString>& query, int32_t, const NN<BaseObject>&) override {
        ++searches;
        auto suggestions = makeObject<BaseArray>();
        for (const std::string_view label : {"WRECK", "REEF"})
            if (label.starts_with(query->text()))
                suggestions->addObject(tag(label));
        return suggestions;
    }
    PN<BaseDictionary> tokenForWord(const NN<BaseString>& word) override {
        if (word->text() == "NIGHT" && BaseArray::count(lookaheadWords()) == 1)
            return tag("NIGHT DIVE");
        return word->text() == "WRECK" || word->text() == "REEF" ? PN<BaseDictionary>(tag(word->text()))
                                                                 : nullptr;
    }
    NN<BaseDictionary> tokenForSuggestion(const NN<BaseDictionary>& suggestion) override {
        return suggestion;
    }
    bool submitTokens(const NN<BaseArray>& tokens, const NN<BaseArray>& unmatchedWords) override {
        submitted = std::to_string(BaseArray::count(tokens)) + " tokens, without " +
                    std::string(BaseString::stringByJoiningArray(unmatchedWords, " ")->text());
        return true;
    }
    bool isIgnoredWord(const NN<BaseString>& word) override { return word->text() == "THE"; }
    uint32_t minimumQueryLength() override { return 2; }
    void didChangeTokens() override { ++changes; }
};

class TokenFieldModelTest : public testing::Test {
protected:
    std::string state(KeyRef key) const {
        const PN<BaseObject> value = BaseDictionary::objectForKey(field->state(), key);
        return json(value, TextFormat::hostJSON);
    }

    BaseAutoreleasePool pool;
    const NN<TagField> field = makeObject<TagField>();
};
} // namespace

TEST_F(TokenFieldModelTest, completedWordsBecomeTokens) {
    field->setQuery("the wréck,re"_S);
    EXPECT_EQ(state("query"), R"("re")");
    EXPECT_EQ(state("tokens"), R"([{"label":"WRECK"}])");
    field->setQuery("sand re"_S); // what is no tag stays in the field
    EXPECT_EQ(state("query"), R"("sand re")");
    EXPECT_EQ(state("tokens"), R"([{"label":"WRECK"}])");
    EXPECT_EQ(field->changes, 1);
    field->setQuery("night dive "_S);
    EXPECT_THAT(state("tokens"), HasSubstr(R"({"label":"NIGHT DIVE"})"));
}

TEST_F(TokenFieldModelTest, suggestionsOfTheLastQueryArrive) {
    for (const char* query : {"w", "wr", "wre", "re"})
        field->setQuery(BaseString::stringWithBytes(query));
    EXPECT_EQ(state("searching"), "true");
    EXPECT_TRUE(comesTrue([&] {
        BaseEventLoop::sharedInstance()->runOnce();
        return state("searching") == "false" && state("suggestions") == R"([{"label":"REEF"}])";
    }));
    EXPECT_FALSE(field->acceptSuggestion(1));
    EXPECT_FALSE(field->acceptSuggestion(-1));
    EXPECT_TRUE(field->acceptSuggestion(0));
    EXPECT_EQ(state("query") + state("tokens") + state("suggestions"), R"(""[{"label":"REEF"}][])");
}

TEST_F(TokenFieldModelTest, tokensMoveWithinTheField) {
    field->setQuery("wreck reef "_S);
    field->moveToken(0, 0);
    field->moveToken(0, 2);
    field->moveToken(-1, 0);
    EXPECT_EQ(field->changes, 1);
    field->moveToken(0, 1);
    EXPECT_EQ(state("tokens"), R"([{"label":"REEF"},{"label":"WRECK"}])");
    field->removeToken(5);
    field->removeToken(0);
    field->clear();
    field->clear();
    EXPECT_EQ(field->changes, 4);
}

TEST_F(TokenFieldModelTest, submittingUsesWhatIsTyped) {
    EXPECT_FALSE(field->submit());
    EXPECT_EQ(field->submitted, "");
    field->setQuery("sand"_S);
    EXPECT_FALSE(field->submit());
    EXPECT_EQ(field->submitted, "0 tokens, without SAND");
    field->setQuery("reef wre"_S);
    EXPECT_TRUE(field->submit());
    EXPECT_EQ(field->submitted, "2 tokens, without ");
}

TEST_F(TokenFieldModelTest, anEmptiedFieldWaitsForNoSearch) {
    field->setQuery("wreck"_S);
    EXPECT_EQ(state("searching"), "true");
    EXPECT_TRUE(field->submit());
    EXPECT_EQ(state("searching"), "false");
}

TEST_F(TokenFieldModelTest, theHostUsesAFieldByItsName) {
    const NN<TokenFieldTarget> target = makeObject<TokenFieldTarget>();
    target->registerAPIs();
    target->addModel(field, "tags"_S);
    struct {
        const char* api;
        const char* parameters;
        const char* query;
        const char* tokens;
    } const cases[] = {
        {"set_query", R"("query": "wreck reef w")", R"("w")", R"([{"label":"WRECK"},{"label":"REEF"}])"},
        {"move_token", R"("from": 1, "to": 0)", R"("w")", R"([{"label":"REEF"},{"label":"WRECK"}])"},
        {"move_token", R"("from": 1)", R"("w")", R"([{"label":"REEF"},{"label":"WRECK"}])"},
        {"remove_token", R"("index": 4294967296)", R"("w")", R"([{"label":"REEF"},{"label":"WRECK"}])"},
        {"remove_token", R"("index": 0)", R"("w")", R"([{"label":"WRECK"}])"},
        {"accept_suggestion", R"("index": 0)", R"("w")", R"([{"label":"WRECK"}])"}, // there is none
        {"get_state", R"("query": "ignored")", R"("w")", R"([{"label":"WRECK"}])"},
        {"set_query", R"("index": 0)", R"("")", R"([{"label":"WRECK"}])"},
        {"clear", R"("index": 0)", R"("")", "[]"},
    };
    for (const auto& [api, parameters, query, tokens] : cases) {
        auto status = HeadlessInterfaceStatus::None;
        const PN<BaseObject> answer =
            target->callAPI(BaseString::stringWithBytes(api),
                            parsed(std::string(R"({"field": "tags", )") + parameters + "}"), status);
        EXPECT_EQ(status, HeadlessInterfaceStatus::None);
        EXPECT_TRUE(BaseObject::isEqualObjects(answer, field->state())) << api;
        EXPECT_EQ(state("query") + state("tokens"), std::string(query) + tokens) << api << ' ' << parameters;
    }
}

// Answers to dialogs and keys reach who waits for them.

TEST(HeadlessInterfaceTargetDialogTest, answersADialogOnce) {
    BaseAutoreleasePool pool;
    const NN<HeadlessInterfaceTargetDialog> target = makeObject<HeadlessInterfaceTargetDialog>();
    target->registerAPIs();
    std::vector<std::string> answers;
    target->addPendingDialog(
        "delete"_S,
        makeObject<DialogCallback>([&](const PN<BaseDictionary>&) { answers.push_back("confirmed"); },
                                   [&](const PN<BaseDictionary>&) { answers.push_back("cancelled"); }));
    const auto parameters = BaseDictionary::dictionaryWithKeysAndValues({{"dialog_id", "delete"_S}});
    auto status = HeadlessInterfaceStatus::None;
    for (const auto& api : {"cancelled_dialog"_S, "confirmed_dialog"_S})
        target->callAPI(api, parameters, status);
    EXPECT_THAT(answers, ElementsAre("cancelled"));
}

TEST(KeyboardManagerTest, filtersKeysForEachReceiver) {
    struct Receiver : BaseObject, KeyboardReceiver {
        void keyPressed(uint32_t keyCode, uint32_t) override { keys.push_back(keyCode); }
        std::vector<uint32_t> keys;
    };
    BaseAutoreleasePool pool;
    const NN<KeyboardManager> manager = makeObject<KeyboardManager>();
    const NN<Receiver> all = makeObject<Receiver>();
    const NN<Receiver> enterOnly = makeObject<Receiver>();
    manager->addReceiver(all);
    manager->addReceiver(enterOnly, {{KeyCode::enter}});
    manager->dispatch(KeyCode::tab, 0);
    manager->dispatch(KeyCode::enter, 0);
    manager->removeReceiver(*all);
    manager->dispatch(KeyCode::enter, 0);
    EXPECT_THAT(all->keys, ElementsAre(KeyCode::tab, KeyCode::enter));
    EXPECT_THAT(enterOnly->keys, ElementsAre(KeyCode::enter, KeyCode::enter));
}
