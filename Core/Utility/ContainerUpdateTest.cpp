#include "Core/Utility/ContainerUpdate.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseCache.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseSet.h"
#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"
#include "Core/Utility/WeakRefObject.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <thread>

// What holds for every container that threads share.

namespace {
// Runs foreign code at every occasion that a container gives to its members, also when it dies. As a key it
// is equal only to itself.
class Meddler final : public BaseImmutableObject {
public:
    explicit Meddler(std::function<void()> meddle) : meddle_(std::move(meddle)) {}
    ~Meddler() override { meddle_(); }

    uint32_t hash() const override { return 1; }
    NN<BaseObject> textForFormat(uint16_t) const override {
        meddle_();
        return "meddler"_S;
    }
    Owned<BaseObject> copy(CopyMode) const override {
        meddle_();
        return Owned<BaseObject>(this);
    }

private:
    const std::function<void()> meddle_;
};

// A deadlock ends the test instead of holding it up.
class ContainerUpdate : public testing::Test {
protected:
    ContainerUpdate() { LightMutex::hooks.writerLimit = 5; }
    ~ContainerUpdate() override { LightMutex::hooks = original_; }

private:
    const LightMutex::Hooks original_ = LightMutex::hooks;
};
} // namespace

TEST_F(ContainerUpdate, membersOfDictionariesMayWriteToThem) {
    const std::function<void(BaseDictionary&)> operations[] = {
        [](BaseDictionary& d) { d.setObjectForKey(1, "key"); },
        [](BaseDictionary& d) { d.setObjectForKey(nullptr, "key"); },
        [](BaseDictionary& d) {
            d.setObjectsForKeys({{"key", 1}, {"key", 2}});
        },
        [](BaseDictionary& d) { d.removeObjectForKey("key"); },
        [](BaseDictionary& d) { d.removeAllObjects(); },
        [](BaseDictionary& d) {
            d.setDictionary(BaseDictionary::dictionaryWithKeysAndValues({{"key", 1}}));
        },
        [](BaseDictionary& d) {
            d.addEntriesFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({{"key", 1}}));
        },
        [](BaseDictionary& d) {
            PN<BaseImmutableObject> key;
            d.removeAnyObject(key);
        },
        [](BaseDictionary& d) { BaseObject::toStringWithFormat(borrow(&d), TextFormat::storedJSON); },
        [](BaseDictionary& d) { d.copy(); },
    };
    for (const auto& operation : operations) {
        BaseAutoreleasePool outer;
        const auto dictionary = makeObject<BaseDictionary>();
        int meddled = 0;
        const auto meddle = [&] { dictionary->setObjectForKey(++meddled, "meddled"); };
        dictionary->setObjectForKey(makeObject<Meddler>(meddle), "key");
        {
            BaseAutoreleasePool pool;
            operation(*dictionary);
        }
        EXPECT_EQ(meddled, 1) << &operation - operations;
        EXPECT_EQ(BaseDictionary::intForKey(dictionary, "meddled"), 1);
        dictionary->removeObjectForKey("key");
    }
}

TEST_F(ContainerUpdate, membersOfArraysMayWriteToThem) {
    const auto isFirst = [](const NN<BaseObject>& item) {
        return !BaseObject::hasClass(item, BaseNumber::className);
    };
    const std::function<void(BaseArray&)> operations[] = {
        [](BaseArray& a) { a.setObjectAtIndex(0, 1); },
        [](BaseArray& a) { a.setObjectAtIndex(0, nullptr); },
        [](BaseArray& a) { a.removeObjectAtIndex(0); },
        [](BaseArray& a) { a.removeObject(BaseArray::objectAtIndex(borrow(&a), 0)); },
        [&](BaseArray& a) { a.removeObjectsPassingTest(isFirst); },
        [](BaseArray& a) { a.removeAllObjects(); },
        [](BaseArray& a) { a.removeAllObjects(BaseArray::Storage::Free); },
        [](BaseArray& a) { a.removeAllObjectsCallingBlock([](const NN<BaseObject>&) {}); },
        [](BaseArray& a) { a.setArray(BaseArray::arrayWithObjects({1})); },
        [](BaseArray& a) { a.setCount(0); },
        [](BaseArray& a) { BaseObject::toStringWithFormat(borrow(&a), TextFormat::storedJSON); },
        [](BaseArray& a) { a.copy(); },
    };
    for (const auto& operation : operations) {
        BaseAutoreleasePool outer;
        const auto array = makeObject<BaseArray>();
        int meddled = 0;
        array->addObject(makeObject<Meddler>([&] {
            ++meddled;
            array->addObject(10);
        }));
        array->addObject(5);
        {
            BaseAutoreleasePool pool;
            operation(*array);
        }
        EXPECT_EQ(meddled, 1) << &operation - operations;
        EXPECT_EQ(BaseObject::intValue(BaseArray::lastObject(array)), 10);
        array->removeAllObjects();
    }
}

// A change that meets foreign code which writes begins again, and ends once that code leaves the array alone.
TEST_F(ContainerUpdate, predicatesAndComparatorsMayWriteToTheArray) {
    BaseAutoreleasePool pool;
    const auto array = BaseArray::arrayWithObjects({3, 2, 1});
    int additions = 2;
    const auto addSome = [&] {
        if (additions-- > 0)
            array->addObject(2);
    };
    EXPECT_EQ(array->removeObjectsPassingTest([&](const NN<BaseObject>& item) {
        addSome();
        return BaseObject::intValue(item) == 2;
    }),
              3u);
    additions = 2;
    array->sortUsingComparator([&](const NN<BaseObject>& a, const NN<BaseObject>& b) {
        addSome();
        return BaseObject::compareObjects(a, b);
    });
    EXPECT_EQ(BaseObject::toStringWithFormat(array, TextFormat::hostJSON)->text(), "[1,2,2,3]");
}

TEST_F(ContainerUpdate, membersOfSetsMayWriteToThem) {
    const std::function<void(BaseSet&, const BaseImmutableObject*)> operations[] = {
        [](BaseSet& s, const BaseImmutableObject* member) { s.removeObject(member); },
        [](BaseSet& s, const BaseImmutableObject*) { s.removeAllObjects(); },
        [](BaseSet& s, const BaseImmutableObject*) {
            BaseObject::toStringWithFormat(borrow(&s), TextFormat::hostJSON);
        },
    };
    for (const auto& operation : operations) {
        BaseAutoreleasePool outer;
        const auto set = makeObject<BaseSet>();
        int meddled = 0;
        Owned<Meddler> member = makeObject<Meddler>([&] {
            ++meddled;
            set->addObject("meddled");
        });
        const BaseImmutableObject* const pointer = member.get();
        set->addObject(member);
        member = nullptr;
        operation(*set, pointer);
        EXPECT_EQ(meddled, 1) << &operation - operations;
        EXPECT_TRUE(BaseSet::containsObject(set, "meddled"));
        set->removeAllObjects();
    }
}

TEST_F(ContainerUpdate, objectsOfCachesMayUseThem) {
    BaseAutoreleasePool outer;
    int meddled = 0;
    BaseCacheCommon* cache = nullptr;
    const auto owned =
        makeObject<BaseCacheCommon>(2, [&](const NN<BaseImmutableObject>& key) -> PN<BaseObject> {
            if (key->isEqual(*"last"_S))
                return key;
            return makeObject<Meddler>([&] {
                ++meddled;
                cache->objectForKey("last"_S);
            });
        });
    cache = owned.get();
    const auto use = [&](const char* key) {
        BaseAutoreleasePool pool;
        cache->objectForKey(BaseString::stringWithBytes(key));
    };
    use("first");
    use("second");
    use("third"); // takes the place of the first, whose end takes that of the second
    EXPECT_EQ(meddled, 2);
    cache->removeObjectForKey("third"_S);
    EXPECT_EQ(meddled, 3);
    use("first");
    cache->removeAllObjects();
    EXPECT_EQ(meddled, 4);
    EXPECT_EQ(BaseDictionary::count(cache->dictionaryRepresentation()), 1u);
}

// Comparing weak references can take over the last reference to a target.
TEST_F(ContainerUpdate, aComparisonDestroysNothingUnderTheLock) {
    struct Target final : BaseObject {
        explicit Target(std::function<void()> meddle) : meddle_(std::move(meddle)) {}
        ~Target() override { meddle_(); }
        bool isEqualToSameClass(const BaseObject&) const override {
            owner = nullptr;
            return false;
        }
        const std::function<void()> meddle_;
        mutable Owned<BaseObject> owner;
    };
    BaseAutoreleasePool outer;
    const auto array = makeObject<BaseArray>();
    Owned<Target> target = makeObject<Target>([&] { array->addObject("meddled"_S); });
    const auto other = makeObject<Target>([] {});
    array->addObject(target->getWeakReference());
    target->owner = target;
    target = nullptr;
    {
        BaseAutoreleasePool pool;
        EXPECT_FALSE(BaseArray::containsObject(array, other->getWeakReference()));
    }
    EXPECT_TRUE(BaseArray::containsObject(array, "meddled"_S));
}

TEST(ContainerUpdateThreads, aLoopMayReadAgainWhileAnotherThreadWaitsToWrite) {
    BaseAutoreleasePool pool;
    const auto dictionary = BaseDictionary::dictionaryWithKeysAndValues({{"a", 1}});
    std::thread writer;
    for (const auto& [key, value] : BaseDictionary::entries(dictionary)) {
        writer = std::thread([&] { dictionary->setObjectForKey(2, "a"); });
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(BaseDictionary::objectForKey(dictionary, key).get(), value.get());
    }
    writer.join();
    EXPECT_EQ(BaseDictionary::intForKey(dictionary, "a"), 2);
}

namespace {
class Counted final : public BaseObject {
public:
    Counted() { ++constructions; }
    ~Counted() override { ++destructions; }
    Owned<BaseObject> copy(CopyMode) const override { return makeObject<Counted>(); }

    static inline std::atomic<int> constructions{0}, destructions{0};
};

// Eight threads call the function with a random number and one of 20 keys.
void writeFromAllSides(FunctionRef<void(unsigned choice, const NN<BaseString>& key)> write) {
    std::vector<std::thread> threads;
    for (unsigned seed = 0; seed < 8; ++seed)
        threads.emplace_back([=] {
            std::mt19937 random(seed);
            for (int round = 0; round < 2000; ++round) {
                BaseAutoreleasePool pool;
                write(random() % 100,
                      BaseString::stringWithFormat("%u", static_cast<unsigned>(random() % 20)));
            }
        });
    for (std::thread& thread : threads)
        thread.join();
}
} // namespace

TEST(ContainerUpdateThreads, dictionariesNeitherLoseNorKeepValues) {
    BaseAutoreleasePool pool;
    const auto dictionary = makeObject<BaseDictionary>(2);
    writeFromAllSides([&](unsigned choice, const NN<BaseString>& key) {
        const auto make = [] { return PN<BaseObject>(makeObject<Counted>()); };
        if (choice < 30)
            dictionary->setObjectForKey(make(), key);
        else if (choice < 60)
            dictionary->removeObjectForKey(key);
        else if (choice < 80)
            EXPECT_TRUE(dictionary->objectForKeyOrInsert(key, make));
        else if (choice < 85)
            dictionary->copy(choice % 2 ? CopyMode::Deep : CopyMode::Shared);
        else if (choice < 90)
            dictionary->setObjectsForKeys({{key, make()}, {"0", make()}});
        else if (choice < 95) {
            PN<BaseImmutableObject> removed;
            dictionary->removeAnyObject(removed);
        } else if (choice < 96)
            dictionary->removeAllObjects();
        else
            for (const auto& [present, value] : BaseDictionary::entries(dictionary))
                EXPECT_EQ(BaseDictionary::objectForKey(dictionary, present).get(), value.get());
    });
    uint32_t found = 0;
    for (const auto& [key, value] : BaseDictionary::entries(dictionary))
        found += BaseDictionary::objectForKey(dictionary, key).get() == value.get();
    EXPECT_EQ(found, BaseDictionary::count(dictionary));
    pool.drain();
    dictionary->removeAllObjects();
    EXPECT_EQ(Counted::constructions, Counted::destructions);
}

TEST(ContainerUpdateThreads, arraysNeitherLoseNorKeepItems) {
    BaseAutoreleasePool pool;
    const auto array = makeObject<BaseArray>();
    std::atomic<int> added = 0, removed = 0;
    writeFromAllSides([&](unsigned choice, const NN<BaseString>&) {
        const Owned<BaseObject> item = makeObject<Counted>();
        if (choice < 30)
            added += array->addNonNullObject(item);
        else if (choice < 40)
            added += array->addObjectIfAbsent(item);
        else if (choice < 50) {
            array->insertObjectAtIndex(item, choice);
            ++added;
        } else if (choice < 70)
            removed += static_cast<bool>(array->removeLastObject());
        else if (choice < 80)
            removed += static_cast<bool>(array->removeObjectAtIndex(choice));
        else if (choice < 90)
            removed += static_cast<int>(array->removeObject(BaseArray::objectAtIndex(array, choice)));
        else if (choice < 92)
            removed += static_cast<int>(array->removeAllObjects());
        else if (choice < 96)
            array->sort();
        else
            array->copy();
    });
    EXPECT_EQ(static_cast<int>(BaseArray::count(array)), added - removed);
    pool.drain();
    array->removeAllObjects();
    EXPECT_EQ(Counted::constructions, Counted::destructions);
}

TEST(ContainerUpdateThreads, setsAndCachesFindWhatTheyHold) {
    BaseAutoreleasePool pool;
    const auto set = makeObject<BaseSet>();
    const auto cache = makeObject<BaseCacheCommon>(
        8, [](const NN<BaseImmutableObject>&) { return PN<BaseObject>(makeObject<Counted>()); });
    std::atomic<int> added = 0, removed = 0;
    writeFromAllSides([&](unsigned choice, const NN<BaseString>& key) {
        if (choice < 50) {
            added += set->addObject(key);
            EXPECT_TRUE(cache->objectForKey(key));
        } else if (choice < 99) {
            removed += set->removeObject(key);
            cache->removeObjectForKey(key);
        } else {
            removed += static_cast<int>(set->removeAllObjects());
            cache->removeAllObjects();
        }
    });
    EXPECT_EQ(static_cast<int>(BaseSet::count(set)), added - removed);
    for (const auto& member : BaseSet::objects(set))
        EXPECT_TRUE(BaseSet::containsObject(set, member));
    pool.drain();
    cache->removeAllObjects();
    EXPECT_EQ(Counted::constructions, Counted::destructions);
}
