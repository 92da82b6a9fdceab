/*
 * Checks that a weak reference answers its target until that dies, acts for it in comparisons and
 * formatting, and can be resolved while another thread gives up the target. The inner autorelease
 * pools bound the life of temporary references, so that the targets are dead once the block is
 * left.
 */
#include "Core/Utility/WeakRefObject.h"

#include "Core/Utility/TestSupport.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

#include <thread>

TEST(WeakRefObject, answersItsTargetUntilThatDies) {
    BaseAutoreleasePool pool;
    std::atomic<int> deaths = 0;
    Owned<BaseObject> target = makeObject<LifetimeProbe>(deaths);
    const NN<WeakRefObject> reference = target->getWeakReference();
    // An object has one weak reference, so asking again gives the same address.
    EXPECT_EQ(target->getWeakReference().get(), reference.get());
    {
        BaseAutoreleasePool inner;
        const PN<BaseObject> resolved = WeakRefObject::get(reference);
        EXPECT_EQ(resolved.get(), target.get());
        target = nullptr;
        EXPECT_TRUE(WeakRefObject::get(reference)); // `resolved` keeps it
    }
    // Checked after the block, when `resolved` and the inner pool are gone; until then the target
    // lives on without its first owner.
    EXPECT_EQ(deaths, 1);
    EXPECT_FALSE(WeakRefObject::get(reference));
    EXPECT_FALSE(WeakRefObject::get(nullptr));
}

TEST(WeakRefObject, standsForItsTarget) {
    BaseAutoreleasePool pool;
    const auto referenceTo = [](const NN<BaseObject>& target) { return target->getWeakReference(); };
    const NN<BaseString> text = BaseString::stringWithBytes("wreck"),
                         equalText = BaseString::stringWithBytes("wreck");
    // Declared outside the block, so that the references outlive their targets.
    PN<WeakRefObject> dead, otherDead;
    {
        BaseAutoreleasePool inner;
        dead = referenceTo(BaseString::stringWithBytes("reef"));
        otherDead = referenceTo(BaseString::stringWithBytes("cave"));
    }
    // The two strings are separate objects with equal text, so it is the contents that are
    // compared.
    EXPECT_TRUE(referenceTo(text)->isEqual(*referenceTo(equalText)));
    EXPECT_TRUE(dead->isEqual(*otherDead));
    EXPECT_FALSE(dead->isEqual(*referenceTo(text)));
    // The dead reference counts as null, which sorts before an object.
    EXPECT_EQ(BaseObject::compareObjects(dead, referenceTo(text)), -1);
    EXPECT_EQ(BaseObject::toStringWithFormat(referenceTo(text), TextFormat::JSON)->text(), "\"wreck\"");
    EXPECT_EQ(BaseObject::toStringWithFormat(dead, TextFormat::JSON)->text(), "null");
}

// The last release of the target meets a resolution again and again: neither may touch freed memory, and what
// was resolved is alive.
TEST(WeakRefObjectThreads, resolvingMeetsTheLastRelease) {
    constexpr int rounds = 1000000;
    constexpr uint64_t alive = 0x600DC0DE;
    struct Target final : BaseObject {
        ~Target() override { state = 0; }
        // The destructor overwrites the mark, so a resolved object that had already been destroyed
        // would show another value. Without volatile the compiler could leave out that last store.
        volatile uint64_t state = alive;
    };
    AtomicObjectPointer<WeakRefObject> current;
    std::atomic<bool> isDone = false;
    std::atomic<int> resolvedCount = 0;
    std::thread resolver([&] {
        while (!isDone) {
            // A pool for each round lets go of the resolved target before the next, so the last
            // release can also fall to this thread.
            BaseAutoreleasePool pool;
            const PN<Target> target = WeakRefObject::getAs<Target>(current.get());
            if (!target)
                continue;
            EXPECT_EQ(target->state, alive);
            ++resolvedCount;
        }
    });
    for (int i = 0; i < rounds; ++i) {
        BaseAutoreleasePool pool;
        // Released at the end of the round while `current` still holds its weak reference, which
        // is the moment the resolver is meant to hit.
        const Owned<Target> target = makeObject<Target>();
        current.set(target->getWeakReference());
    }
    // Has to come before join, or the resolver would loop for ever.
    isDone = true;
    resolver.join();
    // Without a single successful resolution the check of the mark would never have run.
    EXPECT_GT(resolvedCount, 0);
}
