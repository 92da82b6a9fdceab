/*
 * Tests the cache through factories that count their calls, which tells a remembered object from
 * one made anew. The cases cover which entries leave a full cache, removal by key, memory
 * warnings, and factories that throw, answer null or call the cache they serve.
 */
#include "Core/Utility/BaseCache.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/BaseDictionary.h"

#include <gtest/gtest.h>

namespace {
// A cache of numbers by their names, which counts how often it had to make one.
struct NumberCache {
    // The factory keeps the address of this object, so a NumberCache has to stay where it was
    // built.
    explicit NumberCache(uint32_t capacity, CacheAccess access = CacheAccess::AnyThread)
        : cache(makeObject<BaseCache<BaseNumber, BaseString>>(
              capacity,
              [this](const NN<BaseString>& key) {
                  ++made;
                  return PN<BaseNumber>(
                      BaseNumber::numberWithValue(BaseNumber::valueWithInteger(BaseString::intValue(key))));
              },
              access)) {}

    // Asking is itself a use: it refreshes the number's age, and a missing number is stored and
    // may push others out. The order of calls in a test therefore matters.
    bool isMadeFor(int number) {
        const int before = made;
        const PN<BaseNumber> value = cache->objectForKey(BaseString::stringWithFormat("%d", number));
        EXPECT_EQ(value->intValue(), number);
        return made != before;
    }
    uint32_t count() const { return BaseDictionary::count(cache->dictionaryRepresentation()); }

    int made = 0;
    Owned<BaseCache<BaseNumber, BaseString>> cache;
};
} // namespace

TEST(BaseCache, theQuarterUsedLeastRecentlyGoesAtOnce) {
    BaseAutoreleasePool pool;
    NumberCache numbers(16);
    for (int i = 0; i < 16; ++i)
        EXPECT_TRUE(numbers.isMadeFor(i));
    EXPECT_FALSE(numbers.isMadeFor(1)); // used again, so 0, 2, 3 and 4 are the oldest
    EXPECT_EQ(numbers.count(), 16u);
    // The cache is full, so this key drops 16 / 4 = 4 entries and adds one, which leaves 13.
    EXPECT_TRUE(numbers.isMadeFor(16));
    EXPECT_EQ(numbers.count(), 13u);
    for (int i : {1, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16})
        EXPECT_FALSE(numbers.isMadeFor(i)) << i;
    EXPECT_TRUE(numbers.isMadeFor(0));

    // At the smallest capacity one entry goes: 3 pushes out 1, and 2 stays.
    NumberCache pair(2);
    EXPECT_TRUE(pair.isMadeFor(1));
    EXPECT_TRUE(pair.isMadeFor(2));
    EXPECT_TRUE(pair.isMadeFor(3));
    EXPECT_FALSE(pair.isMadeFor(2));
    EXPECT_EQ(pair.count(), 2u);
}

TEST(BaseCache, removedObjectsAreMadeAgain) {
    BaseAutoreleasePool pool;
    NumberCache numbers(32);
    for (int i = 0; i < 32; ++i)
        numbers.isMadeFor(i);
    // Takes out the 11 keys from 0 to 30 that are divisible by 3, leaving gaps across which the
    // other 21 must still be found.
    for (int i = 0; i < 32; i += 3)
        numbers.cache->removeObjectForKey(BaseString::stringWithFormat("%d", i));
    // Making 11 numbers again brings the count from 21 back to 32, just the capacity, so no
    // eviction disturbs the result.
    for (int i = 0; i < 32; ++i)
        EXPECT_EQ(numbers.isMadeFor(i), i % 3 == 0) << i;
}

TEST(BaseCache, aMemoryWarningEmptiesCachesOfSeveralThreads) {
    BaseAutoreleasePool pool;
    NumberCache shared(8), ofOneThread(8, CacheAccess::OneThread);
    shared.isMadeFor(1);
    const NN<BaseString> key = "1"_S;
    // Held to the end, so that an equal address below can't belong to a new object in reused
    // memory.
    const PN<BaseNumber> kept = ofOneThread.cache->objectForKeyUnsynchronized(key);
    NotificationCenter::sharedInstance()->notify("UIApplicationDidReceiveMemoryWarningNotification"_S);
    EXPECT_TRUE(shared.isMadeFor(1));
    EXPECT_EQ(ofOneThread.cache->objectForKeyUnsynchronized(key).get(), kept.get());
    EXPECT_EQ(ofOneThread.made, 1);
}

// Nothing is stored before the factory has ended well, and it may use the cache itself.
TEST(BaseCache, factoriesMayFailAndRecur) {
    BaseAutoreleasePool pool;
    for (const bool isShared : {true, false}) {
        int calls = 0;
        // Set after construction, because the factory has to exist before the cache it calls;
        // nothing runs the factory in between.
        BaseCacheCommon* cache = nullptr;
        const auto object = [&](const NN<BaseImmutableObject>& key) {
            return isShared ? cache->objectForKey(key) : cache->objectForKeyUnsynchronized(key);
        };
        const auto owned = makeObject<BaseCacheCommon>(4, [&](const NN<BaseImmutableObject>& key) {
            if (++calls == 1)
                throw std::runtime_error("no object yet");
            // Five inner keys exceed the capacity of 4, so entries are evicted while "outer" is
            // still being made.
            if (key->isEqual(*"outer"_S))
                for (const auto& inner : {"1"_S, "2"_S, "3"_S, "4"_S, "5"_S})
                    object(inner);
            return key->isEqual(*"none"_S) ? nullptr : PN<BaseObject>(key);
        });
        cache = owned.get();
        EXPECT_THROW(object("outer"_S), std::runtime_error);
        EXPECT_EQ(object("outer"_S).get(), "outer"_S.get());
        // One failed call, one for "outer" and five for the inner keys make 7; "none" adds just
        // one more, though it is asked for twice.
        EXPECT_EQ(calls, 7);
        EXPECT_FALSE(object("none"_S));
        EXPECT_FALSE(object("none"_S)); // null is remembered like any object
        EXPECT_EQ(calls, 8);
    }
}
