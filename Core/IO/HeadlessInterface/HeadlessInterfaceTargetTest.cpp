/*
 * Checks two promises of callAPI. One test sends a secret value through calls that succeed, throw,
 * reject their parameters or don't exist, and searches the captured log for the names but not the
 * value. The other runs a long handler on a second thread and shows that a call to the same target
 * gets through meanwhile.
 */
#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <future>

using testing::HasSubstr;
using testing::Not;

// Logs travel: to whoever helps the user, for example.
TEST(HeadlessInterfaceTargetTest, theLogNamesValuesWithoutTellingThem) {
    class Account final : public HeadlessInterfaceTarget {
    public:
        Account() : HeadlessInterfaceTarget("Account"_S) {}
        void registerAPIs() override {
            addAPI("open"_S, [](ApiHandlerContext& context) {
                // The configuration writes a log line of its own for a new value, so the secret
                // could leak there as well.
                makeObject<ConfigurationManager>(":memory:"_S)
                    ->setValue("code", BaseDictionary::stringForKey(context.parameters, "code"));
            });
            addAPI("close"_S, [](ApiHandlerContext&) { ApiHandlerContext::throwExceptionWithReason("no"); });
            // "code" is sent and "name" isn't, so the reason speaks of a missing parameter;
            // "unlock" below rejects two that are both present, which reads "can't be used".
            addAPI("find"_S, [](ApiHandlerContext& context) { context.rejectParameters({"code", "name"}); });
            addAPI("unlock"_S, [](ApiHandlerContext& context) {
                context.rejectParameters({"code", "user"});
                context.logOthersThan({"code"}, context.parameters);
            });
        }
    };
    BaseAutoreleasePool pool;
    const auto target = makeObject<Account>();
    target->registerAPIs();
    const LogCapture log(LogLevel::Verbose);
    // "lose" has no handler and takes the path of an invalid API, while "close" reaches its
    // handler and fails by the exception.
    for (const auto& api : {"open"_S, "close"_S, "lose"_S, "find"_S, "unlock"_S}) {
        auto status = HeadlessInterfaceStatus::None;
        // "user" comes first here, but the log sorts the names and shows {"code","user"}.
        target->callAPI(api, BaseDictionary::dictionaryWithKeysAndValues({{"user", 1}, {"code", "s3cret"}}),
                        status);
    }
    EXPECT_THAT(log.text(), HasSubstr(R"(headless.Account.open{"code","user"} returned 0 values)"));
    EXPECT_THAT(log.text(), HasSubstr(R"(Account find: "name" is missing)"));
    EXPECT_THAT(log.text(), HasSubstr(R"(Account unlock: "code", "user" can't be used)"));
    EXPECT_THAT(log.text(), HasSubstr(R"(Account unlock: "user" is no parameter)"));
    EXPECT_THAT(log.text(), Not(HasSubstr(R"("code" is no parameter)")));
    EXPECT_THAT(log.text(), HasSubstr("Configuration: Globals.code is set"));
    EXPECT_THAT(log.text(), HasSubstr(R"(headless.Account.close{"code","user"} failed with code)"));
    EXPECT_THAT(log.text(), HasSubstr(R"(headless.Account.lose{"code","user"} failed with code)"));
    EXPECT_THAT(log.text(), Not(HasSubstr("s3cret")));
}

TEST(HeadlessInterfaceTargetThreads, aLongCallOfItsOwnHoldsUpNoOther) {
    class Computer final : public HeadlessInterfaceTarget {
    public:
        Computer() : HeadlessInterfaceTarget("Computer"_S, Calls::OneByOne) {}
        void registerAPIs() override {
            const auto replay = [this](ApiHandlerContext& context) {
                hasBegun_.set_value();
                // Waits for "sample" while "replay" is still running. If the target held "sample"
                // up, the wait would end after 20 seconds and the rejected status would fail the
                // test, where a wait without limit would hang. Promises can be set once, so each
                // API is called once per target.
                if (hasSample_.get_future().wait_for(std::chrono::seconds(20)) != std::future_status::ready)
                    context.rejectParameters();
            };
            // AtOnce overrides the rule that the constructor set for the target; "sample" below
            // keeps OneByOne and takes the lock.
            addAPI("replay"_S, replay, Calls::AtOnce);
            addAPI("sample"_S, [this](ApiHandlerContext&) { hasSample_.set_value(); });
        }
        std::promise<void> hasBegun_, hasSample_;
    };
    const BaseAutoreleasePool pool;
    const auto target = makeObject<Computer>();
    target->registerAPIs();
    const auto statusOf = [&target](const NN<BaseString>& api) {
        const BaseAutoreleasePool callPool;
        auto status = HeadlessInterfaceStatus::None;
        target->callAPI(api, nullptr, status);
        return status;
    };
    auto replay = std::async(std::launch::async, statusOf, "replay"_S);
    // "sample" may be called only once "replay" is inside its handler; otherwise the two might run
    // one after the other and the test would prove nothing.
    target->hasBegun_.get_future().wait();
    EXPECT_EQ(statusOf("sample"_S), HeadlessInterfaceStatus::None);
    EXPECT_EQ(replay.get(), HeadlessInterfaceStatus::None);
}
