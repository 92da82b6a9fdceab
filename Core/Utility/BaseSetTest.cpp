/*
 * Checks that a set keeps one immutable copy of a value and compares by content, and that a string
 * pool gives equal texts the same object. The tests open an autorelease pool first, then add, look
 * up and remove objects and compare the answers with results worked out by hand.
 */
#include "Core/Utility/BaseSet.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/StringInternPool.h"
#include "Core/Utility/TextFormat.h"

#include <gtest/gtest.h>

TEST(BaseSet, holdsOneImmutableCopyOfEachValue) {
    BaseAutoreleasePool pool;
    const auto set = makeObject<BaseTypedSet<BaseString>>();
    const auto changing = makeObject<BaseMutableString>("gas");
    EXPECT_TRUE(set->addObject(changing));
    EXPECT_FALSE(set->addObject("gas"));
    EXPECT_FALSE(set->addObject(nullptr));
    // The set copied the string while it read "gas", so this change must not reach the member. The
    // changed object now looks up "gases", which the set lacks.
    changing->appendString("es");
    EXPECT_TRUE(BaseSet::containsObject(set, "gas"));
    EXPECT_FALSE(BaseSet::containsObject(set, changing));
    EXPECT_FALSE(BaseSet::containsObject(set, nullptr));
    EXPECT_FALSE(BaseSet::containsObject(nullptr, "gas"));
    for (const auto& member : BaseTypedSet<BaseString>::objects(set))
        EXPECT_EQ(member->text(), "gas");
    EXPECT_FALSE(set->removeObject("gases"));
    EXPECT_TRUE(set->removeObject("gas"));
    EXPECT_EQ(set->removeAllObjects(), 0u);
}

TEST(BaseSet, findsItsMembersWhateverCameAndWent) {
    BaseAutoreleasePool pool;
    const auto set = makeObject<BaseSet>();
    const auto text = [](int i) { return BaseString::stringWithFormat("%d", i); };
    for (int i = 0; i < 200; ++i)
        EXPECT_TRUE(set->addObject(text(i)));
    // Removes the 67 multiples of 3 from 0 to 198, which leaves 133 of the 200.
    for (int i = 0; i < 200; i += 3)
        EXPECT_TRUE(set->removeObject(text(i)));
    for (int i = 0; i < 200; ++i)
        EXPECT_EQ(BaseSet::containsObject(set, text(i)), i % 3 != 0) << i;
    EXPECT_EQ(BaseSet::count(set), 133u);

    // Same members added in the opposite order, so equality must not depend on how the table was
    // filled.
    const auto reversed = makeObject<BaseSet>();
    for (int i = 200; i--;)
        if (i % 3)
            reversed->addObject(text(i));
    EXPECT_TRUE(set->isEqual(*reversed));
    EXPECT_TRUE(set->isEqual(*reversed->copy()));
    // Swapping 1 for 0 keeps the count at 133, so only comparing members can tell the sets apart.
    reversed->removeObject(text(1));
    reversed->addObject(text(0));
    EXPECT_FALSE(set->isEqual(*reversed));

    uint32_t removed = 0;
    EXPECT_EQ(set->removeAllObjectsWithCallback([&](const NN<BaseImmutableObject>&) { ++removed; }), 133u);
    EXPECT_EQ(removed, 133u);
}

TEST(StringInternPool, sharesEqualStrings) {
    BaseAutoreleasePool pool;
    StringInternPool names;
    const NN<BaseString> first = names.intern("depth");
    EXPECT_EQ(names.intern(std::string("depth")).get(), first.get());
    EXPECT_NE(names.intern("depths").get(), first.get());
    EXPECT_EQ(names.intern("").get(), names.intern("").get());
    // The explicit length carries the zero byte into the text, so this must stay distinct from
    // "a".
    EXPECT_EQ(names.intern({"a\0b", 3})->length(), 3);
    EXPECT_NE(names.intern({"a\0b", 3}).get(), names.intern("a").get());
}
