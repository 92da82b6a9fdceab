/*
 * Checks when and in which order a pool releases what was dropped, which of two nested pools takes
 * it, and when growth is logged. Objects that act or count on their death make the moment of
 * release visible.
 */
#include "Core/Utility/BaseFunction.h"
#include "Core/Utility/TestSupport.h"

#include <gtest/gtest.h>

namespace {
// Calls a function when it dies.
class LastWords final : public BaseObject {
public:
    explicit LastWords(FunctionArgument<void()> function) : function_(std::move(function)) {}
    // Runs inside the pool's release, so what the function drops goes to the pool being drained.
    ~LastWords() override { (*function_)(); }

private:
    const Owned<BaseFunction<void()>> function_;
};

struct PlainObject final : BaseObject {};

void drop(FunctionArgument<void()> lastWords) {
    const NN<BaseObject> dropped = makeObject<LastWords>(std::move(lastWords));
}
} // namespace

TEST(BaseAutoreleasePool, releasesInOrderAlsoWhatReleasesAdd) {
    std::string order;
    {
        BaseAutoreleasePool pool;
        // Of the 26 objects 8 lie inline and 18 on the heap, which has room for 32. The 26 added
        // during the drain bring the heap to 44, so the storage moves while it is being walked.
        for (char name = 'a'; name <= 'z'; ++name)
            drop([&order, name] {
                order += name;
                drop([&order, name] { order += static_cast<char>(name - 'a' + 'A'); });
            });
        EXPECT_EQ(order, "");
    }
    EXPECT_EQ(order, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ");
}

TEST(BaseAutoreleasePool, theInnermostPoolTakesWhatIsDropped) {
    std::atomic<int> deaths = 0;
    BaseAutoreleasePool outer;
    { const NN<BaseObject> dropped = makeObject<LifetimeProbe>(deaths); }
    {
        BaseAutoreleasePool inner;
        { const NN<BaseObject> dropped = makeObject<LifetimeProbe>(deaths); }
        inner.drain();
        EXPECT_EQ(deaths, 1);
        EXPECT_EQ(BaseAutoreleasePool::current(), &inner); // draining does not end it
        { const NN<BaseObject> dropped = makeObject<LifetimeProbe>(deaths); }
        EXPECT_EQ(deaths, 1);
    }
    EXPECT_EQ(deaths, 2);
    EXPECT_EQ(BaseAutoreleasePool::current(), &outer);
    outer.drain();
    EXPECT_EQ(deaths, 3);
}

TEST(BaseAutoreleasePool, releasesAnObjectAsOftenAsItWasAdded) {
    std::atomic<int> deaths = 0;
    const Owned<BaseObject> object = makeObject<LifetimeProbe>(deaths);
    {
        BaseAutoreleasePool pool;
        // Each pass drops one more reference to the same object, and the pool must give back all
        // three without touching the one held by the Owned.
        for (int i = 0; i < 3; ++i)
            const NN<BaseObject> dropped = object;
        EXPECT_TRUE(object->hasOtherOwners());
    }
    EXPECT_FALSE(object->hasOtherOwners());
    EXPECT_EQ(deaths, 0);
}

TEST(BaseAutoreleasePool, warnsOnceAtEachSize) {
    const Owned<BaseObject> object = makeObject<PlainObject>();
    const auto logOf = [&](int count) {
        const LogCapture log;
        BaseAutoreleasePool pool;
        for (int i = 0; i < count; ++i)
            const NN<BaseObject> dropped = object;
        return log.text();
    };
    const std::string big = "Warning: Big BaseAutorelease pool detected (>1032 objects)\n";
    // The first 8 entries are inline, and the log is written when the heap block is full: 8 + 1024
    // = 1032 entries still fit, and the next one warns. Likewise 8 + 32768 = 32776 is the last
    // size without the error.
    EXPECT_EQ(logOf(1032), "");
    EXPECT_EQ(logOf(1033), big);
    EXPECT_EQ(logOf(32776), big);
    EXPECT_EQ(logOf(40000), big + "Error: Huge BaseAutorelease pool detected (>32776 objects)\n");
}
