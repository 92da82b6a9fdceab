/*
 * Exercises a lazily made object and a replaceable field, including calls from several threads at
 * once. The probes share two global counters, so a test that checks one of them sets it to 0
 * first.
 */
#include "Core/Utility/LockedPointer.h"

#include "Core/Utility/TestSupport.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

namespace {
std::atomic<int> made;
std::atomic<int> deaths;

Owned<BaseObject> makeProbe() {
    ++made;
    return makeObject<LifetimeProbe>(deaths);
}
} // namespace

TEST(LockedPointerThreads, aLazyStaticIsMadeOnce) {
    static LazyStaticPointer<BaseObject> slot([]() -> Owned<BaseObject> {
        std::this_thread::sleep_for(std::chrono::milliseconds(5)); // so that the others have to wait
        return makeProbe();
    });
    made = 0;
    EXPECT_FALSE(slot.getIfExists());
    EXPECT_EQ(made, 0);
    std::atomic<BaseObject*> first = nullptr;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            BaseAutoreleasePool pool;
            const NN<BaseObject> object = slot.get();
            BaseObject* none = nullptr;
            // The first thread swaps its pointer in for null; for the others the swap fails and
            // they compare with the stored one. A failed swap overwrites `none`, so each thread
            // needs its own.
            EXPECT_TRUE(first.compare_exchange_strong(none, object.get()) || first == object.get());
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(made, 1);
    EXPECT_EQ(slot.getIfExists().get(), first);
}

TEST(LockedPointer, aFactoryThatThrowsIsTriedAgain) {
    // The factory is a plain function pointer, so its lambda can't capture; a static variable is
    // within reach all the same.
    static bool fails;
    static LazyStaticPointer<BaseObject> slot([] {
        if (fails)
            throw std::runtime_error("no memory");
        return makeProbe();
    });
    fails = true;
    EXPECT_THROW(slot.get(), std::runtime_error);
    // Also shows that the failed attempt has unlocked the word: otherwise this call would wait
    // forever.
    EXPECT_FALSE(slot.getIfExists());
    fails = false;
    const NN<BaseObject> object = slot.get();
    EXPECT_EQ(slot.getIfExists().get(), object.get());
}

TEST(LockedPointer, aReplacedObjectMayReachItsOwnSlot) {
    struct Curious final : BaseObject {
        explicit Curious(LazyStaticPointer<BaseObject>& itsSlot, bool& itFoundNothing)
            : slot(itsSlot), foundNothing(itFoundNothing) {}
        // Asks the slot that is just letting go of this object. If the old object were released
        // before the word is unlocked, this would never return.
        ~Curious() override { foundNothing = !slot.getIfExists(); }
        LazyStaticPointer<BaseObject>& slot;
        bool& foundNothing;
    };
    static LazyStaticPointer<BaseObject> slot(makeProbe);
    bool foundNothing = false;
    slot.set(makeObject<Curious>(slot, foundNothing));
    slot.reset();
    EXPECT_TRUE(foundNothing);
    slot.set(makeObject<Curious>(slot, foundNothing));
    slot.set(makeProbe());
    // The flag was true from the reset; the second Curious died with the new probe already in the
    // slot, so its destructor wrote false.
    EXPECT_FALSE(foundNothing);
    EXPECT_TRUE(slot.getIfExists());
}

TEST(LockedPointerThreads, aFieldIsReadWhileItIsReplaced) {
    constexpr int replacements = 20000;
    deaths = 0;
    {
        AtomicObjectPointer<BaseObject> field;
        std::atomic<bool> isDone = false;
        std::thread reader([&] {
            while (!isDone) {
                BaseAutoreleasePool pool;
                const PN<BaseObject> object = field.get();
                // Calls into the object to show that it is still alive after a replacement. Null
                // is allowed because the field is empty until the first one.
                EXPECT_TRUE(!object || object->getClass() == BaseObject::className);
            }
        });
        for (int i = 0; i < replacements; ++i) {
            BaseAutoreleasePool pool;
            field.set(makeProbe());
        }
        isDone = true;
        // The reader uses the field and the flag by reference, so it must end before they go out
        // of scope.
        reader.join();
    }
    // 19999 probes die by being replaced, and the last one when the field is destroyed at the end
    // of the block.
    EXPECT_EQ(deaths, replacements);
}
