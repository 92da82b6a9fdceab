/*
 * Checks what BaseArray answers and what it holds after edits, keyed writes, loops, sorts, block
 * calls, copies and type filters. Mostly the array is written out with json and compared as text,
 * so a wrong item and a wrong position both show. Each test opens its own BaseAutoreleasePool for
 * the references dropped while it runs. The tests share no state, but the steps inside one build
 * on the array left by the steps before.
 */
#include "Core/Utility/BaseArray.h"

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/JSONTest.h"

#include <gtest/gtest.h>

namespace {
NN<BaseObject> number(int value) {
    return BaseNumber::numberWithValue(BaseNumber::valueWithInteger(value));
}
} // namespace

TEST(BaseArray, writesAtIndexesInsideAndPastTheEnd) {
    // Declared before the other locals, so it is destroyed last and can still take the references
    // they drop at the end of the scope.
    BaseAutoreleasePool pool;
    // The null is not stored: the first step below starts from [1,2,3].
    const auto array = BaseArray::arrayWithObjects({1, nullptr, 2, 3});
    // The steps run in order on one array, so each row starts from the text of the row above, and
    // a changed row affects those below it.
    const struct {
        // The value comes first and the index second: inserting 4 at index 5 of three items
        // appends it and answers false.
        std::function<int64_t()> write;
        // A bool answer widens to 0 or 1, while counts stay as they are. Going from five items to
        // two answers -3, and replacing [4,4] by [1] answers 3, two items gone and one new.
        int64_t answer;
        const char* text;
    } steps[] = {
        {[&] { return array->insertObjectAtIndex(4, 5); }, false, "[1,2,3,4]"},
        {[&] { return array->insertObjectAtIndex(5, 1); }, true, "[1,5,2,3,4]"},
        {[&] { return array->insertObjectAtIndex(nullptr, 1); }, false, "[1,5,2,3,4]"},
        {[&] { return array->setObjectAtIndex(1, 6); }, true, "[1,6,2,3,4]"},
        {[&] { return array->setObjectAtIndex(9, 7); }, false, "[1,6,2,3,4,7]"},
        {[&] { return array->setObjectAtIndex(1, nullptr); }, false, "[1,2,3,4,7]"},
        {[&] { return array->setObjectAtIndex(5, nullptr); }, false, "[1,2,3,4,7]"},
        {[&] { return array->addObjectIfAbsent(7); }, false, "[1,2,3,4,7]"},
        {[&] { return array->addObjectIfAbsent(8); }, true, "[1,2,3,4,7,8]"},
        {[&] { return BaseObject::intValue(array->removeObjectAtIndex(0)); }, 1, "[2,3,4,7,8]"},
        {[&] { return BaseObject::intValue(array->removeLastObject()); }, 8, "[2,3,4,7]"},
        {[&] { return array->addObjectsFromArray(array, 2); }, 2, "[2,3,4,7,4,7]"},
        {[&] { return array->removeObject(number(7)); }, 2, "[2,3,4,4]"},
        {[&] { return array->reverse(); }, 4, "[4,4,3,2]"},
        {[&] { return array->setCount(5); }, 1, "[4,4,3,2,null]"},
        {[&] { return array->setCount(2); }, -3, "[4,4]"},
        {[&] { return array->setArray(array); }, 0, "[4,4]"},
        {[&] { return array->setArray(BaseArray::arrayWithObjects({1})); }, 3, "[1]"},
        {[&] { return array->setArray(nullptr); }, 1, "[]"},
    };
    for (const auto& step : steps) {
        EXPECT_EQ(step.write(), step.answer) << step.text;
        EXPECT_EQ(json(array), step.text);
    }
}

TEST(BaseArray, keysAreDecimalIndexes) {
    BaseAutoreleasePool pool;
    const auto array = BaseArray::arrayWithObjects({1, 2});
    // Index 2 equals the count here, so the write appends and reports Added instead of Replaced.
    EXPECT_EQ(array->setValueForKey(number(3), "2"_S), KeyObserverFlags::Added);
    EXPECT_EQ(array->setValueForKey(number(4), "0"_S), KeyObserverFlags::Replaced);
    // Null removes the item and closes the gap, so [4,2,3] becomes [4,3]. Key 2 then names no
    // item, which is why the next removal is Unchanged.
    EXPECT_EQ(array->setValueForKey(nullptr, "1"_S), KeyObserverFlags::Removed);
    EXPECT_EQ(array->setValueForKey(nullptr, "2"_S), KeyObserverFlags::Unchanged);
    EXPECT_EQ(array->setValueForKey(number(5), "x"_S), KeyObserverFlags::UnreadableIndex);
    EXPECT_EQ(json(array), "[4,3]");
}

TEST(BaseArray, loopsForwardAndBackFromAnyIndex) {
    BaseAutoreleasePool pool;
    const auto joined = [](const PN<BaseArray>& array, uint32_t start, BaseArray::Direction direction) {
        std::string result;
        for (const auto& item : BaseArray::items<BaseNumber>(array, start, direction))
            result += std::to_string(item->intValue());
        return result;
    };
    const auto array = BaseArray::arrayWithObjects({1, 2, 3});
    EXPECT_EQ(joined(array, 0, BaseArray::Direction::Forward), "123");
    EXPECT_EQ(joined(array, 1, BaseArray::Direction::Forward), "23");
    // Start 0 in Reverse covers the whole array from its last item. Taken as the index of the
    // first item to visit, it would give only "1".
    EXPECT_EQ(joined(array, 0, BaseArray::Direction::Reverse), "321");
    // Neither a null nor an empty array yields an item, even though start 1 lies past the end of
    // both.
    for (const auto direction : {BaseArray::Direction::Forward, BaseArray::Direction::Reverse})
        for (const PN<BaseArray>& empty : {PN<BaseArray>(), PN<BaseArray>(makeObject<BaseArray>())})
            EXPECT_EQ(joined(empty, 1, direction), "");
}

// A comparator answers whether the first goes first, or the sign of the difference.
TEST(BaseArray, sortsByEitherKindOfComparatorAndKeepsTheOrderOfEquals) {
    BaseAutoreleasePool pool;
    // Integer division makes 32 and 31 equal, and 22 and 21 too, so only a stable sort leaves 22
    // before 21.
    const auto tens = [](const NN<BaseObject>& item) { return BaseObject::intValue(item) / 10; };
    const auto array = BaseArray::arrayWithObjects({32, 11, 31, 12, 22, 21});
    // The copy has its own list of items, so it keeps the unsorted order and lets the second
    // comparator start from the same input.
    const Owned<BaseObject> unsorted = array->copy(CopyMode::Shared);
    EXPECT_EQ(array->sortUsingComparator(
                  [&](const NN<BaseObject>& a, const NN<BaseObject>& b) { return tens(a) < tens(b); }),
              6u);
    EXPECT_EQ(json(array), "[11,12,22,21,32,31]");
    array->setArray(asBaseArray(unsorted));
    array->sortUsingComparator(
        [&](const NN<BaseObject>& a, const NN<BaseObject>& b) { return tens(a) - tens(b); });
    EXPECT_EQ(json(array), "[11,12,22,21,32,31]");
    array->sort();
    EXPECT_EQ(json(array), "[11,12,21,22,31,32]");

    const auto search = [&](int value, BaseArray::Match match) {
        return BaseArray::indexOfObjectInSortedArray(array, number(value), match,
                                                     [](const NN<BaseObject>& a, const NN<BaseObject>& b) {
                                                         return BaseObject::compareObjects(a, b) < 0;
                                                     });
    };
    // The six values differ, so both kinds of match must find the very index of each.
    for (uint32_t i = 0; i < 6; ++i) {
        const int value = BaseArray::intAtIndex(array, i);
        EXPECT_EQ(search(value, BaseArray::Match::Exact), i);
        EXPECT_EQ(search(value, BaseArray::Match::InsertionPoint), i);
    }
    // 11 and 12 go before 20, so it would be inserted at index 2.
    EXPECT_EQ(search(20, BaseArray::Match::InsertionPoint), 2u);
    EXPECT_EQ(search(20, BaseArray::Match::Exact), BaseArray::notFound);
    // A value greater than the last item gets notFound, not 6, so a caller that inserts must take
    // notFound as the end.
    EXPECT_EQ(search(33, BaseArray::Match::InsertionPoint), BaseArray::notFound);
}

TEST(BaseArray, whatIsAddedWhileAllIsTakenStays) {
    BaseAutoreleasePool pool;
    const auto array = BaseArray::arrayWithObjects({1, 2, 3});
    int sum = 0;
    // The block puts each item back. If these were visited again, the sum would pass 6; the answer
    // counts only the three taken.
    EXPECT_EQ(array->removeAllObjectsCallingBlock([&](const NN<BaseObject>& item) {
        sum += BaseObject::intValue(item);
        array->addObject(item);
    }),
              3u);
    EXPECT_EQ(sum, 6);
    EXPECT_EQ(json(array), "[1,2,3]");
    // The block throws at the first item. The exception reaches the caller, yet the array ends up
    // empty, without the two items never visited.
    EXPECT_THROW(array->removeAllObjectsCallingBlock([](const NN<BaseObject>&) { throw 1; }), int);
    EXPECT_EQ(json(array), "[]");
}

TEST(BaseArray, copiesShareItemsOrCopyThemToo) {
    BaseAutoreleasePool pool;
    const NN<BaseObject> inner = makeObject<BaseArray>();
    const auto array = makeObject<BaseTypedArray<BaseArray>>();
    array->addObject(inner);
    // Has no copy of its own, so the deep copy holds BaseNull in its place and the list keeps its
    // length.
    struct WithoutCopy final : BaseObject {};
    array->addObject(makeObject<WithoutCopy>());
    const PN<BaseArray> shared = asBaseArray(array->copy(CopyMode::Shared)),
                        deep = asBaseArray(array->copy());
    EXPECT_EQ(BaseArray::indexOfObjectIdenticalTo(shared, inner), 0u);
    EXPECT_EQ(BaseArray::indexOfObjectIdenticalTo(deep, inner), BaseArray::notFound);
    // The copied inner array is another object but equal by content, so the search by equality
    // finds it where the search by identity does not.
    EXPECT_EQ(BaseArray::indexOfObject(deep, inner), 0u);
    EXPECT_EQ(BaseArray::lastObject(deep).get(), BaseNull::sharedInstance().get());
    // The copy keeps the dynamic type of the array, not just its items.
    EXPECT_TRUE(dynamic_cast<BaseTypedArray<BaseArray>*>(deep.get()));
}

TEST(BaseArray, takesWhatItWantsFromMixedLists) {
    BaseAutoreleasePool pool;
    const auto list = BaseArray::arrayWithObjects({1.5, "a", makeObject<BaseDictionary>(), true, INFINITY,
                                                   "2", makeObject<BaseNull>(), 3, makeObject<BaseArray>()});
    // Neither true nor INFINITY counts as a number here, and the string "2" is not converted.
    EXPECT_EQ(BaseArray::numbers(list), (std::vector<double>{1.5, 3}));
    EXPECT_EQ(BaseArray::dictionaries(list).size(), 1u);
    const std::vector<Owned<BaseString>> strings = BaseArray::strings(list);
    ASSERT_EQ(strings.size(), 2u);
    EXPECT_EQ(strings[1]->text(), "2");
    EXPECT_TRUE(BaseArray::numbers(nullptr).empty());
}
