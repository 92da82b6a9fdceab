#include "Core/Utility/BaseValidationResults.h"

#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

namespace {
std::string text(const PN<BaseObject>& object, uint16_t formatCode = TextFormat::Description) {
    return std::string(BaseObject::toStringWithFormat(object, formatCode)->text());
}

Owned<BaseValidationMessage> message(ValidationSeverity severity, const char* words) {
    return makeObject<BaseValidationMessage>(severity, "gas"_S, BaseString::stringWithBytes(words));
}
} // namespace

TEST(BaseValidationResults, knowsTheWorstSeverity) {
    BaseAutoreleasePool pool;
    const Owned<BaseValidationResults> results = makeObject<BaseValidationResults>();
    EXPECT_TRUE(text(results).starts_with("Max severity: OK, 0 message(s)\n"));
    const struct {
        ValidationSeverity added, worst;
    } rows[] = {
        {ValidationSeverity::Ok, ValidationSeverity::Ok},
        {ValidationSeverity::Info, ValidationSeverity::Info},
        {ValidationSeverity::Error, ValidationSeverity::Error},
        {ValidationSeverity::Warning, ValidationSeverity::Error},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(results->addMessage(message(row.added, "too rich")), row.added);
        EXPECT_EQ(results->maxSeverity(), row.worst);
    }
    EXPECT_EQ(text(results->sortedMessages(), TextFormat::Plain | TextFormat::compact),
              "ERROR gas too rich,WARNING gas too rich,INFO gas too rich,OK gas too rich");
    EXPECT_EQ(text(results->messagesWithSeverity(ValidationSeverity::Info),
                   TextFormat::Plain | TextFormat::compact),
              "INFO gas too rich");
    results->removeAllMessages();
    EXPECT_EQ(results->maxSeverity(), ValidationSeverity::Ok);
    EXPECT_EQ(BaseArray::count(results->messages()), 0u);
}

TEST(BaseValidationResults, readsBackWhatItStores) {
    BaseAutoreleasePool pool;
    const Owned<BaseValidationResults> results = makeObject<BaseValidationResults>();
    results->addMessage(message(ValidationSeverity::Warning, "thin"));
    results->addMessage(message(ValidationSeverity::Info, "fine"));
    const PN<BaseDictionary> stored = results->encodeToDictionary();
    EXPECT_EQ(text(stored, TextFormat::storedJSON),
              R"({"messages_list":[{"_key":"gas","_message":"thin","_sev":2},)"
              R"({"_key":"gas","_message":"fine","_sev":1}]})");
    const Owned<BaseValidationResults> read = makeObject<BaseValidationResults>();
    read->addMessage(message(ValidationSeverity::Error, "goes away"));
    EXPECT_TRUE(read->decodeFromDictionary(stored));
    EXPECT_EQ(text(read), text(results));
    EXPECT_EQ(read->maxSeverity(), ValidationSeverity::Warning);
    EXPECT_EQ(text(message(ValidationSeverity::Ok, "copied")->copy()), "OK gas copied");
}

TEST(BaseValidationResults, readsDamagedMessages) {
    BaseAutoreleasePool pool;
    const struct {
        const char* stored;
        const char* messages;
        ValidationSeverity worst;
    } rows[] = {
        {R"({})", "", ValidationSeverity::Ok},
        {R"({"messages_list": [{}]})", "INFO  ", ValidationSeverity::Info},
        {R"({"messages_list": [7, {"_sev": 99, "_key": null}, "x"]})", "ERROR  ", ValidationSeverity::Error},
        {R"({"messages_list": [{"_sev": -1, "_message": 5}]})", "ERROR  5", ValidationSeverity::Error},
    };
    for (const auto& row : rows) {
        const Owned<BaseValidationResults> results = makeObject<BaseValidationResults>();
        EXPECT_TRUE(results->decodeFromDictionary(parsed(row.stored)));
        EXPECT_EQ(text(results->messages(), TextFormat::Plain | TextFormat::compact), row.messages);
        EXPECT_EQ(results->maxSeverity(), row.worst);
    }
}
