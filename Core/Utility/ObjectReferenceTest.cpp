/*
 * Checks how the three kinds of reference count: converting to a base class and borrowing leave
 * the count alone, moving hands a reference over, copying adds one, and dropping one releases it
 * at once or through the pool. Extra owners show in hasOtherOwners(), destruction in a `deaths`
 * counter, which is declared first so that it outlives the objects and the pool.
 */
#include "Core/Utility/BaseException.h"
#include "Core/Utility/TestSupport.h"

#include <gtest/gtest.h>

namespace {
class Shape : public LifetimeProbe {
public:
    using LifetimeProbe::LifetimeProbe;
};
class Circle final : public Shape {
public:
    using Shape::Shape;
};

// Takes a reference to the base class on purpose: if converting a caller's Circle made a counted
// copy, that copy would be another owner and the answer true.
bool isShared(const PN<BaseObject>& object) {
    return object->hasOtherOwners();
}
bool isSharedNonNull(const NN<BaseObject>& object) {
    return object->hasOtherOwners();
}

// Whoever takes a reference by value keeps it.
struct Holders {
    Owned<Shape> owned;
    PN<Shape> possiblyNull;
};
} // namespace

TEST(ObjectReference, passesToBaseClassesWithoutCounting) {
    std::atomic<int> deaths = 0;
    {
        const Owned<Circle> circle = makeObject<Circle>(deaths);
        const Circle* const pointer = circle.get();
        EXPECT_FALSE(isShared(circle));
        EXPECT_FALSE(isSharedNonNull(circle));
        EXPECT_FALSE(isShared(borrow(pointer)));
        EXPECT_FALSE(isSharedNonNull(borrowNonNull(pointer)));
    }
    EXPECT_EQ(deaths, 1);

    const NN<Circle> nonNull = makeObject<Circle>(deaths);
    EXPECT_FALSE(isShared(nonNull));
    EXPECT_FALSE(isSharedNonNull(nonNull));
    const PN<Circle> possiblyNull = makeObject<Circle>(deaths);
    EXPECT_FALSE(isShared(possiblyNull));
    EXPECT_FALSE(isSharedNonNull(possiblyNull.nonNull()));
}

TEST(ObjectReference, movingTakesOverAndCopyingShares) {
    std::atomic<int> deaths = 0;
    BaseAutoreleasePool pool;
    {
        Owned<Circle> made = makeObject<Circle>(deaths);
        PN<Circle> possiblyNull = std::move(made);
        // The std::move selects the overload that takes the reference over. The other one would
        // leave it in possiblyNull, and `nonNull` would be a second owner.
        NN<Circle> nonNull = std::move(possiblyNull).nonNull();
        NN<Shape> shape = std::move(nonNull);
        Owned<Shape> owned = std::move(shape);
        EXPECT_FALSE(made);
        EXPECT_FALSE(possiblyNull);
        EXPECT_FALSE(owned->hasOtherOwners());

        // Three references now: `owned` and the two fields. Clearing the first field releases one
        // at once, which leaves two.
        Holders holders{owned, owned};
        holders.owned = nullptr;
        EXPECT_TRUE(owned->hasOtherOwners()); // the other holder
        // The source is already null, so this drops the field's reference, which passes to the
        // pool and counts until the drain.
        holders.possiblyNull = std::move(holders.owned);
        EXPECT_TRUE(owned->hasOtherOwners()); // the pool now
        pool.drain();
        EXPECT_FALSE(owned->hasOtherOwners());
        // The parameter is a copy, so the count goes to two and back to one and never reaches zero
        // on the way.
        owned = owned;
        EXPECT_FALSE(owned->hasOtherOwners());
        EXPECT_EQ(deaths, 0);
    }
    EXPECT_EQ(deaths, 1);
}

TEST(ObjectReference, onlyOwnedLetsGoAtOnce) {
    std::atomic<int> deaths = 0;
    {
        BaseAutoreleasePool pool;
        { const NN<Shape> dropped = makeObject<Shape>(deaths); }
        { const PN<Shape> dropped = makeObject<Shape>(deaths); }
        EXPECT_EQ(deaths, 0);
        { const Owned<Shape> dropped = makeObject<Shape>(deaths); }
        EXPECT_EQ(deaths, 1);
    }
    // The pool has drained and released the NN and the PN: one death plus two.
    EXPECT_EQ(deaths, 3);
    { const NN<Shape> droppedWithoutPool = makeObject<Shape>(deaths); }
    EXPECT_EQ(deaths, 4);
}

TEST(ObjectReference, refusesNullWhereNoneMayBe) {
    BaseAutoreleasePool pool;
    const Owned<Shape> emptyHolder;
    const PN<Shape> null;
    EXPECT_THROW(NN<Shape>{emptyHolder}, UnexpectedNullException);
    // The conversion of the argument throws, so the function is not entered.
    EXPECT_THROW(isSharedNonNull(emptyHolder), UnexpectedNullException);
    EXPECT_THROW(null.nonNull(), UnexpectedNullException);
    // A temporary takes the moving overload, the named `null` above the constant one; both must
    // check.
    EXPECT_THROW(PN<Shape>().nonNull(), UnexpectedNullException);
    EXPECT_THROW(NN<BaseObject>{Owned<Shape>()}, UnexpectedNullException);
}
