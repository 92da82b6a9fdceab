#include "Core/IO/HeadlessInterface/HeadlessInterfaceTarget.h"

#include "Core/Configuration/ConfigurationManager.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

// Logs travel: to whoever helps the user, for example.
TEST(HeadlessInterfaceTargetTest, theLogNamesValuesWithoutTellingThem) {
    class Account final : public HeadlessInterfaceTarget {
    public:
        Account() : HeadlessInterfaceTarget("Account"_S) {}
        void registerAPIs() override {
            addAPI("open"_S, [](ApiHandlerContext& context) {
                makeObject<ConfigurationManager>(":memory:"_S)
                    ->setValue("code", BaseDictionary::stringForKey(context.parameters, "code"));
            });
            addAPI("close"_S, [](ApiHandlerContext&) { ApiHandlerContext::throwExceptionWithReason("no"); });
        }
    };
    BaseAutoreleasePool pool;
    const auto target = makeObject<Account>();
    target->registerAPIs();
    const LogCapture log(LogLevel::Verbose);
    for (const auto& api : {"open"_S, "close"_S, "lose"_S}) {
        auto status = HeadlessInterfaceStatus::None;
        target->callAPI(api, BaseDictionary::dictionaryWithKeysAndValues({{"user", 1}, {"code", "s3cret"}}),
                        status);
    }
    EXPECT_THAT(log.text(), HasSubstr(R"(headless.Account.open{"code","user"} returned 0 values)"));
    EXPECT_THAT(log.text(), HasSubstr("Configuration: Globals.code is set"));
    EXPECT_THAT(log.text(), HasSubstr(R"(headless.Account.close{"code","user"} failed with code)"));
    EXPECT_THAT(log.text(), HasSubstr(R"(headless.Account.lose{"code","user"} failed with code)"));
    EXPECT_THAT(log.text(), Not(HasSubstr("s3cret")));
}
