/*
 * Checks the text of null in each syntax and that copying it gives the same object, then that the
 * placeholder ends the process. The fatal calls run in death tests, whose child process dies in
 * place of the test run.
 */
#include "Core/Utility/BaseNull.h"

#include "Core/Utility/BaseString.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <csignal>

TEST(BaseNull, hasATextInEverySyntax) {
    // The position is the syntax number, so a syntax inserted or moved in TextFormat shifts this
    // table. A null pointer must give these texts.
    const char* const texts[] = {"NULL", "null", "nil", "<BaseNull/>", "null", "BASE_NULL", "", "NA"};
    for (uint16_t syntax = 0; syntax < std::size(texts); ++syntax)
        EXPECT_EQ(BaseObject::toStringWithFormat(nullptr, syntax)->text(), texts[syntax]);
    EXPECT_EQ(BaseNull::sharedInstance()->copy().get(), BaseNull::sharedInstance().get());
}

TEST(LateInitPlaceholderDeathTest, endsTheProcessOnUse) {
    const NN<BaseObject>& placeholder = LateInitPlaceholder::sharedInstance();
    // The two calls that must survive come first and run in the test process itself.
    EXPECT_STREQ(placeholder->getClass().text(), "LateInitPlaceholder");
    placeholder->debugDump();
    EXPECT_EXIT(placeholder->copy(), testing::KilledBySignal(SIGABRT), "");
    EXPECT_EXIT(placeholder->textForFormat(0), testing::KilledBySignal(SIGABRT), "");
    // A field that only the expected class has lies behind the end of readable memory.
    EXPECT_DEATH(
        static_cast<const volatile char*>(static_cast<const void*>(placeholder.get()))[sizeof(BaseObject)],
        "");
}
