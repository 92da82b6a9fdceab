/*
 * Checks how callables become functions, how long their captures live, and that a deferred block
 * keeps its exception to itself. A LifetimeProbe counts its death in an atomic, which shows when
 * the function holding it is gone.
 */
#include "Core/Utility/BaseFunction.h"

#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

#include <stdexcept>

namespace {
// Null counts as no function and gives 0.
int callTwice(FunctionArgument<int(int)> function) {
    return function ? (*function)((*function)(1)) : 0;
}
} // namespace

TEST(BaseFunction, isMadeOfAnyCallable) {
    const Owned<BaseFunction<int(int)>> made =
        BaseFunction<int(int)>::make([](int value) { return 3 * value; });
    const PN<BaseFunction<int(int)>> possiblyNull = made;
    EXPECT_EQ(callTwice(made), 9);
    EXPECT_EQ(callTwice(possiblyNull), 9);
    // Both calls reach the same stored lambda, so its counter goes on: 1 + 1 = 2, then 2 + 2 = 4.
    EXPECT_EQ(callTwice([calls = 0](int value) mutable { return value + ++calls; }), 4);
    EXPECT_EQ(callTwice(nullptr), 0);
    EXPECT_EQ(callTwice(PN<BaseFunction<int(int)>>()), 0);
}

TEST(BaseFunction, whatItCapturedDiesWithTheLastReference) {
    std::atomic<int> deaths = 0;
    auto function = BaseFunction<void()>::make([probe = makeObject<LifetimeProbe>(deaths)] {});
    // Shares the function object, so the probe dies once, with the second reference.
    auto other = function;
    function = nullptr;
    EXPECT_EQ(deaths, 0);
    other = nullptr;
    EXPECT_EQ(deaths, 1);
}

TEST(BaseFunction, deferredBlocksThrowNothing) {
    const LogCapture log;
    std::atomic<int> deaths = 0;
    runDeferredBlock(BaseFunction<void()>::make(
        [probe = makeObject<LifetimeProbe>(deaths)] { throw std::runtime_error("disk full"); }));
    EXPECT_EQ(deaths, 1);
    EXPECT_THAT(log.text(), testing::HasSubstr("disk full"));
}
