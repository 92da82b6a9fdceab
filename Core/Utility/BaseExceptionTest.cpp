/*
 * Checks the texts that an exception makes from its entries, the frames in its stack trace, and
 * what remains of both when a kind brings entries of its own. Each test opens an autorelease pool
 * first, for the objects that the calls create along the way.
 */
#include "Core/Utility/BaseException.h"

#include "Core/Utility/BaseNull.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gmock/gmock.h>

namespace {
// A kind that carries entries of its own.
class PlanException final : public BaseException {
public:
    // None of the keys that the base class reads is given, so its methods have to get by on their
    // defaults.
    PlanException()
        : BaseException(Information{
              BaseDictionary::dictionaryWithKeysAndValues({{"key", "gas"}, {"text", "too rich"}})}) {}
};

// Copies the characters, so the result does not depend on the string object any more.
std::string text(const NN<BaseString>& string) {
    return std::string(string->text());
}
} // namespace

TEST(BaseException, tellsWhereItWasThrownAndWhy) {
    BaseAutoreleasePool pool;
    const Owned<BaseDictionary> reason =
        BaseDictionary::dictionaryWithKeysAndValues({{"error", "no gas"}, {"depth", 40}});
    const BaseException exception(reason, "PlanningException");
    // Line and column are matched by pattern because they move with every edit. Of the path, only
    // the last directory and the file name remain.
    EXPECT_THAT(
        text(exception.description()),
        testing::MatchesRegex("PlanningException thrown at Utility/BaseExceptionTest.cpp:[0-9]+:[0-9]+ in "
                              "virtual void BaseException_.*::TestBody\\(\\): DICTIONARY.*"));
    // The digest puts "depth" first although it was given second.
    EXPECT_EQ(text(exception.shortDescription()), R"(PlanningException:{"depth":40,"error":"no gas"})");
    // The call stack has no JSON form; its entry becomes null and the rest is still written.
    EXPECT_THAT(text(BaseObject::toStringWithFormat(exception.information(), TextFormat::storedJSON)),
                testing::HasSubstr(R"("stack":null)"));
    // Seven entries less the payload, which is left out when it is null.
    EXPECT_EQ(BaseDictionary::count(BaseException(nullptr).information()), 6u);
    EXPECT_EQ(text(BaseException(nullptr).shortDescription()), "BaseException:null");
}

TEST(BaseException, itsStackTraceStartsAtTheThrow) {
    BaseAutoreleasePool pool;
    const std::string trace = text(BaseException(nullptr).getStackTrace());
    EXPECT_THAT(trace, testing::StartsWith("Exception stack trace:\n\t"));
    EXPECT_THAT(trace, testing::ContainsRegex("\n\tBaseExceptionTest.cpp:[0-9]+: "));
    EXPECT_THAT(trace, testing::EndsWith("\n"));
}

TEST(BaseException, aMissingObjectIsNamedByItsMessage) {
    BaseAutoreleasePool pool;
    const auto descriptionOf = [](const char* message) -> std::string {
        try {
            BaseObject::throwUnexpectedNullException(message);
        } catch (const UnexpectedNullException& exception) {
            return text(exception.shortDescription());
        }
    };
    // Without a message the text "UnexpectedNullException" takes its place. The kind before the
    // colon is "BaseException", the name which that class hands to its base.
    EXPECT_EQ(descriptionOf(nullptr), "BaseException:\"UnexpectedNullException\"");
    EXPECT_EQ(descriptionOf("no record"), "BaseException:\"no record\"");
}

TEST(BaseException, kindsMayReplaceItsEntries) {
    BaseAutoreleasePool pool;
    const LogCapture log(LogLevel::Debug);
    try {
        throw PlanException();
    } catch (const BaseException& exception) {
        EXPECT_EQ(text(exception.shortDescription()), "BaseException:null");
        exception.log();
    }
    // At level Debug both texts are logged. "gas" and "too rich" show up in neither, since only
    // the usual keys are read.
    EXPECT_EQ(log.text(),
              "Error: BaseException thrown at :0:0 in : (null)\nDebug: Exception stack trace:\n\n");
}
