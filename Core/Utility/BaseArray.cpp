/*
 * Keeps an ordered list of retained objects behind a read-write lock and does the slow or foreign
 * part of the work outside that lock. Reads take a read guard and copy out what they need, or loop
 * over `items`, which holds the guard for the whole loop. Simple writes change `items_` under a
 * write guard and raise `changes_`; those that may need room go through `writeWithRoomFor`. Writes
 * that must compare or judge items first build a `Plan` and hand it to `updateContainer` along
 * with the lock and the counter. Old items end up in a local list that outlives the guard, so that
 * their destructors do not run under the lock.
 */
#include "Core/Utility/BaseArray.h"

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseNull.h"

const char BaseArray::className[] = "BaseArray";

BaseArray::~BaseArray() {
    releaseFromLast(items_);
}

// Fixes the order in which items are released, last one first, which the destructor of std::vector
// leaves unspecified. Callers pass a list that no other thread can reach, so no lock is taken
// here.
void BaseArray::releaseFromLast(ItemList& items) {
    while (!items.empty())
        items.pop_back();
}

// The capacity counts the nulls too, so it is an upper bound: three objects with one null among
// them give room for three and a count of two.
Owned<BaseArray> BaseArray::arrayWithObjects(std::initializer_list<ValueRef> objects) {
    auto result = makeObject<BaseArray>(static_cast<uint32_t>(objects.size()));
    for (const ValueRef& object : objects)
        result->addObject(object);
    return result;
}

// The source is locked only while its list is copied. The deep copies are made from this array's
// own retained items, so the source may change or lose them meanwhile.
BaseArray::BaseArray(CopyMode mode, const BaseArray& source) : items_(source.retainedItems()) {
    if (mode == CopyMode::Shared)
        return;
    for (Owned<BaseObject>& item : items_) {
        // A pool for each item, so that temporaries of one copy are gone before the next begins
        // and don't pile up over a long array.
        BaseAutoreleasePool pool;
        item = item->copy();
    }
}

// Reading

uint32_t BaseArray::count(const PN<BaseArray>& array) {
    if (!array)
        return 0;
    ReadGuard guard(array->lock_);
    return static_cast<uint32_t>(array->items_.size());
}

// The result is built before the guard is destroyed, so another thread can't remove the item
// between the lookup and the moment the caller has it.
PN<BaseObject> BaseArray::objectAtIndex(const PN<BaseArray>& array, uint32_t index) {
    if (!array)
        return nullptr;
    ReadGuard guard(array->lock_);
    return index < array->items_.size() ? PN<BaseObject>(array->items_[index]) : nullptr;
}

PN<BaseObject> BaseArray::lastObject(const PN<BaseArray>& array) {
    if (!array)
        return nullptr;
    ReadGuard guard(array->lock_);
    return array->items_.empty() ? nullptr : PN<BaseObject>(array->items_.back());
}

// An index out of range needs no check here: `objectAtIndex` answers null for it, and the
// conversion turns null into the default. The other typed getters work the same way.
int32_t BaseArray::intAtIndex(const PN<BaseArray>& array, uint32_t index, int32_t defaultValue) {
    return intValue(objectAtIndex(array, index), defaultValue);
}

namespace {
// The class check comes before the static_cast and is what makes the cast valid. Each match is put
// into an `Owned`, so the result stays usable after the loop has given up the read lock.
template <class T>
std::vector<Owned<T>> itemsOfClass(const PN<BaseArray>& array) {
    std::vector<Owned<T>> result;
    for (const auto& item : BaseArray::items(array)) {
        if (BaseObject::hasClass(item, T::className))
            result.emplace_back(static_cast<const T*>(item.get()));
    }
    return result;
}
} // namespace

std::vector<Owned<BaseDictionary>> BaseArray::dictionaries(const PN<BaseArray>& array) {
    return itemsOfClass<BaseDictionary>(array);
}

std::vector<Owned<BaseString>> BaseArray::strings(const PN<BaseArray>& array) {
    return itemsOfClass<BaseString>(array);
}

std::vector<double> BaseArray::numbers(const PN<BaseArray>& array) {
    std::vector<double> result;
    // Only a hint: the lock is free between this count and the loop, and items that are not
    // numbers are skipped, so the result may be longer or shorter.
    result.reserve(count(array));
    for (const auto& item : items(array)) {
        const double number = numberValue(item);
        // `numberValue` marks an item that has no number with NaN, which drops it here.
        if (!std::isnan(number))
            result.push_back(number);
    }
    return result;
}

double BaseArray::doubleAtIndex(const PN<BaseArray>& array, uint32_t index, double defaultValue,
                                uint8_t expectedDimension) {
    return doubleValue(objectAtIndex(array, index), defaultValue, expectedDimension);
}

PN<BaseString> BaseArray::stringAtIndex(const PN<BaseArray>& array, uint32_t index) {
    return stringValue(objectAtIndex(array, index));
}

PN<BaseString> BaseArray::stringAtIndexWithDefault(const PN<BaseArray>& array, uint32_t index,
                                                   const PN<BaseString>& defaultValue) {
    return stringValue(objectAtIndex(array, index), defaultValue);
}

bool BaseArray::containsObject(const PN<BaseArray>& array, const PN<BaseObject>& object) {
    return indexOfObject(array, object) != notFound;
}

namespace {
// The loop holds the read lock, so `matches` runs under it and must not write to this array. A
// null array gives an empty loop and thus `notFound`.
template <class Matches>
uint32_t indexOfFirst(const PN<BaseArray>& array, Matches matches) {
    uint32_t index = 0;
    for (const auto& item : BaseArray::items(array)) {
        if (matches(item))
            return index;
        ++index;
    }
    return BaseArray::notFound;
}
} // namespace

uint32_t BaseArray::indexOfObject(const PN<BaseArray>& array, const PN<BaseObject>& object) {
    return indexOfFirst(array, [&](const NN<BaseObject>& item) { return isEqualObjects(item, object); });
}

// Compares addresses and not contents. Since items are never null, a null object is never found.
uint32_t BaseArray::indexOfObjectIdenticalTo(const PN<BaseArray>& array, const PN<BaseObject>& object) {
    return indexOfFirst(array, [&](const NN<BaseObject>& item) { return item.get() == object.get(); });
}

// A binary search, so the array must already be sorted by the same `lessThan`. With 10, 20, 30, 40
// and the object 25, middle 2 (30) sets end to 2, middle 1 (20) sets begin to 2, and the answer is
// 2, or `notFound` for Match::Exact. The object 50 ends with begin at 4, where there is no item,
// so the answer is `notFound` even for an insertion point.
uint32_t BaseArray::indexOfObjectInSortedArray(const PN<BaseArray>& array, const NN<BaseObject>& object,
                                               Match match, LessThan lessThan) {
    // The function may do anything, so it runs without the lock; the array may even shrink meanwhile.
    uint32_t begin = 0;
    for (uint32_t end = count(array); begin < end;) {
        const uint32_t middle = begin + (end - begin) / 2;
        const Owned<BaseObject> item = objectAtIndex(array, middle);
        // A null item means the array shrank below `middle` since the count was read; the search
        // then goes on to the left.
        if (item && lessThan(item, object))
            begin = middle + 1;
        else
            end = middle;
    }
    const Owned<BaseObject> found = objectAtIndex(array, begin);
    return found && (match == Match::InsertionPoint || isEqualObjects(found, object)) ? begin : notFound;
}

// A copy of the list that retains each item, for work that must go on without the lock. A start
// index past the end is clamped and gives an empty list.
BaseArray::ItemList BaseArray::retainedItems(uint32_t startIndex) const {
    ReadGuard guard(lock_);
    return {items_.begin() + std::min<ptrdiff_t>(startIndex, std::ssize(items_)), items_.end()};
}

// Writing

// Runs `write` under the write lock once the storage has room for that many more items. Memory is taken and
// given back outside the lock.
template <class Write>
void BaseArray::writeWithRoomFor(size_t additional, Write write) {
    ItemList larger;
    // The first pass usually finds room and writes. Otherwise it only learns `needed`, leaves the
    // lock, reserves and tries again. With 8 items filling a capacity of 8, adding one needs 9 and
    // reserves 18; should other threads grow the array past 17 items meanwhile, 18 is too little
    // and another round follows. `write` runs exactly once, so it may move from what it captured.
    for (;;) {
        size_t needed;
        {
            WriteGuard guard(lock_);
            needed = items_.size() + additional;
            // Both sizes are checked anew under the lock, as the array may have changed since
            // `larger` was reserved. Moving the items over can't allocate here, and after the swap
            // `larger` carries the old storage out of the lock.
            if (needed > items_.capacity() && needed <= larger.capacity()) {
                for (Owned<BaseObject>& item : items_)
                    larger.push_back(std::move(item));
                items_.swap(larger);
            }
            if (needed <= items_.capacity()) {
                write();
                ++changes_;
                return;
            }
        }
        // Frees the list that proved too small before a bigger one is reserved, so the two don't
        // exist at once.
        larger = ItemList();
        larger.reserve(std::max<size_t>(2 * needed, 8));
    }
}

void BaseArray::addObject(const ValueRef& object) {
    addNonNullObject(object);
}

bool BaseArray::addNonNullObject(const ValueRef& object) {
    if (!object.get())
        return false;
    addObjectByMove(Owned<BaseObject>(object.get()));
    return true;
}

void BaseArray::addObjectByMove(Owned<BaseObject> object) {
    if (object)
        writeWithRoomFor(1, [&] { items_.push_back(std::move(object)); });
}

bool BaseArray::insertObjectAtIndex(const ValueRef& object, uint32_t index) {
    if (!object.get())
        return false;
    Owned<BaseObject> item(object.get());
    bool isInside = false;
    // The end is judged inside the lock, when the position is final. With 3 items, index 1 shifts
    // the last two and answers true; index 3 or 9 appends and answers false.
    writeWithRoomFor(1, [&] {
        isInside = index < items_.size();
        items_.insert(items_.begin() + std::min<ptrdiff_t>(index, std::ssize(items_)), std::move(item));
    });
    return isInside;
}

bool BaseArray::setObjectAtIndex(uint32_t index, const ValueRef& object) {
    if (!object.get()) {
        removeObjectAtIndex(index);
        return false;
    }
    Owned<BaseObject> item(object.get()); // holds the replaced item afterwards
    bool isInside = false;
    // Room for one more is asked for even if the item will be replaced, because only under the
    // lock is it known whether the index is still inside.
    writeWithRoomFor(1, [&] {
        isInside = index < items_.size();
        if (isInside)
            std::swap(items_[index], item);
        else
            items_.push_back(std::move(item));
    });
    return isInside;
}

bool BaseArray::addObjectIfAbsent(const ValueRef& object) {
    if (!object.get())
        return false;
    struct Plan {
        ItemList items; // all items and the new one, when there was no room
        bool isNew;
        bool isNeeded() const { return isNew; }
    };
    Owned<BaseObject> item(object.get());
    // Looking for an equal item and appending must count as one step, or two threads could both
    // miss it and add it twice. `item` is moved only in the commit, so a plan that is made again
    // still finds it intact.
    return updateContainer(
               lock_, changes_,
               [&] {
                   Plan plan{
                       {}, std::none_of(items_.begin(), items_.end(), [&](const Owned<BaseObject>& present) {
                           return isEqualObjects(present, item);
                       })};
                   // Reserves in the plan because the commit is noexcept and must not allocate. A
                   // full list of 8 gets room for 16, an empty one without storage gets 8. If
                   // there is room, `plan.items` keeps a capacity of zero, which tells the commit
                   // to append in place.
                   if (plan.isNew && items_.size() == items_.capacity())
                       plan.items.reserve(std::max<size_t>(2 * items_.size(), 8));
                   return plan;
               },
               [&](Plan& plan) noexcept {
                   if (plan.items.capacity()) {
                       for (Owned<BaseObject>& present : items_)
                           plan.items.push_back(std::move(present));
                       items_.swap(plan.items);
                   }
                   items_.push_back(std::move(item));
               })
        .isNew;
}

uint32_t BaseArray::addObjectsFromArray(const PN<BaseArray>& other, uint32_t startIndex) {
    if (!other)
        return 0;
    // The other array's lock is released before this one's is taken. So the two are never held
    // together, and an array can be added to itself.
    ItemList added = other->retainedItems(startIndex);
    if (!added.empty())
        writeWithRoomFor(added.size(), [&] {
            for (Owned<BaseObject>& item : added)
                items_.push_back(std::move(item));
        });
    // The moved-from entries are still in `added`, so its size is the number of items appended.
    return static_cast<uint32_t>(added.size());
}

uint32_t BaseArray::setArray(const PN<BaseArray>& other) {
    if (other.get() == this)
        return 0;
    // A null array counts as an empty one, so it clears this array and the answer is just the old
    // count.
    ItemList items = other ? other->retainedItems() : ItemList();
    const size_t newCount = items.size();
    {
        WriteGuard guard(lock_);
        items_.swap(items);
        ++changes_;
    }
    // After the swap `items` holds the former contents. Replacing 3 items by 5 answers 8.
    const size_t oldCount = items.size();
    releaseFromLast(items);
    return static_cast<uint32_t>(oldCount + newCount);
}

int32_t BaseArray::setCount(uint32_t count) {
    struct Plan {
        ItemList items;
        int32_t difference;
        bool isNeeded() const { return difference; }
    };
    return updateContainer(
               lock_, changes_,
               [&] {
                   const size_t kept = std::min<size_t>(count, items_.size());
                   // The subtraction is unsigned and wraps when the array gets shorter; the cast
                   // brings the sign back. From 5 items to a count of 2 the difference is -3.
                   Plan plan{{items_.begin(), items_.begin() + static_cast<ptrdiff_t>(kept)},
                             static_cast<int32_t>(count - items_.size())};
                   plan.items.resize(count, BaseNull::sharedInstance());
                   return plan;
               },
               [&](Plan& plan) noexcept { items_.swap(plan.items); })
        .difference;
}

PN<BaseObject> BaseArray::removeObjectAtIndex(uint32_t index) {
    WriteGuard guard(lock_);
    if (index >= items_.size())
        return nullptr;
    // The item is moved into the result before its slot is erased. Later items then move down by
    // one, so an index that a caller remembered may now mean another item.
    PN<BaseObject> removed = std::move(items_[index]);
    items_.erase(items_.begin() + index);
    ++changes_;
    return removed;
}

PN<BaseObject> BaseArray::removeLastObject() {
    WriteGuard guard(lock_);
    if (items_.empty())
        return nullptr;
    PN<BaseObject> removed = std::move(items_.back());
    items_.pop_back();
    ++changes_;
    return removed;
}

uint32_t BaseArray::removeObject(const PN<BaseObject>& object) {
    return removeObjectsPassingTest([&](const NN<BaseObject>& item) { return isEqualObjects(item, object); });
}

uint32_t BaseArray::removeObjectsPassingTest(FunctionRef<bool(const NN<BaseObject>&)> predicate) {
    struct Plan {
        ItemList items; // those that stay; after the commit all that were there
        size_t removedCount = 0;
        bool isNeeded() const { return removedCount; }
    };
    // The predicate judges a copy of the list, so `items_` stays whole until the commit swaps the
    // two. The former list then sits in `plan` and is released when this method returns.
    const Plan plan = updateContainer(
        lock_, changes_, [&] { return Plan{items_}; },
        [&](Plan& decided) {
            decided.removedCount = std::erase_if(decided.items, [&](const Owned<BaseObject>& item) {
                BaseAutoreleasePool pool;
                return predicate(item);
            });
        },
        [&](Plan& decided) noexcept { items_.swap(decided.items); });
    return static_cast<uint32_t>(plan.removedCount);
}

uint32_t BaseArray::removeAllObjects(Storage storage) {
    ItemList removed;
    // The new storage is reserved before the lock is taken: an array of 100 items ends up empty
    // with room for 100. With Storage::Free the swap leaves it without storage.
    if (storage == Storage::Keep)
        removed.reserve(count(borrow(this)));
    {
        WriteGuard guard(lock_);
        items_.swap(removed);
        ++changes_;
    }
    const auto removedCount = static_cast<uint32_t>(removed.size());
    releaseFromLast(removed);
    return removedCount;
}

// The lock is gone before the first call, so the block may use this array, even add to it. `taken`
// keeps every item alive until the last call is over, and the array starts again without storage.
uint32_t BaseArray::removeAllObjectsCallingBlock(FunctionRef<void(const NN<BaseObject>&)> block) {
    ItemList taken;
    {
        WriteGuard guard(lock_);
        items_.swap(taken);
        ++changes_;
    }
    for (const Owned<BaseObject>& item : taken) {
        BaseAutoreleasePool pool;
        block(item);
    }
    return static_cast<uint32_t>(taken.size());
}

uint32_t BaseArray::reverse() {
    WriteGuard guard(lock_);
    std::reverse(items_.begin(), items_.end());
    ++changes_;
    return static_cast<uint32_t>(items_.size());
}

uint32_t BaseArray::sort() {
    return sortUsingComparator(
        [](const NN<BaseObject>& a, const NN<BaseObject>& b) { return compareObjects(a, b); });
}

// Sorts a copy, so the comparator runs on a list no other thread can change. The comparator must
// be a strict weak ordering, as std::stable_sort requires.
uint32_t BaseArray::sortItems(LessThan lessThan) {
    struct Plan {
        ItemList items;
        bool isNeeded() const { return items.size() > 1; }
    };
    const Plan plan = updateContainer(
        lock_, changes_, [&] { return Plan{items_}; },
        [&](Plan& sorted) {
            std::stable_sort(sorted.items.begin(), sorted.items.end(),
                             [&](const Owned<BaseObject>& a, const Owned<BaseObject>& b) {
                                 BaseAutoreleasePool pool;
                                 return lessThan(a, b);
                             });
        },
        [&](Plan& sorted) noexcept { items_.swap(sorted.items); });
    // The plan holds the former, unsorted list after a commit, or the untouched copy when there
    // were fewer than two items. Its size is the count in both cases.
    return static_cast<uint32_t>(plan.items.size());
}

// BaseKeyPathStorageObject

uint32_t BaseArray::setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) {
    // The default -1 becomes 0xFFFFFFFF in the cast, which is `notFound`, so a key that is no
    // number is told apart from an index. The key "-1" counts as unreadable too.
    const auto index = static_cast<uint32_t>(BaseString::intValue(key, -1));
    if (index == notFound)
        return KeyObserverFlags::UnreadableIndex;
    if (!value)
        return removeObjectAtIndex(index) ? KeyObserverFlags::Removed : KeyObserverFlags::Unchanged;
    return setObjectAtIndex(index, value) ? KeyObserverFlags::Replaced : KeyObserverFlags::Added;
}

// A key that can't be read becomes the index `notFound`, which lies out of range and so gives
// null.
PN<BaseObject> BaseArray::valueForKey(const NN<BaseString>& key) const {
    return objectAtIndex(borrow(this), static_cast<uint32_t>(BaseString::intValue(key, -1)));
}

// BaseObject

bool BaseArray::isEqualToSameClass(const BaseObject& other) const {
    const auto& otherArray = static_cast<const BaseArray&>(other);
    ReadGuard guard(lock_);
    ReadGuard otherGuard(otherArray.lock_);
    return std::equal(
        items_.begin(), items_.end(), otherArray.items_.begin(), otherArray.items_.end(),
        [](const Owned<BaseObject>& a, const Owned<BaseObject>& b) { return isEqualObjects(a, b); });
}

LiteralString BaseArray::getClass() const {
    return className;
}

Owned<BaseObject> BaseArray::copy(CopyMode mode) const {
    return makeObject<BaseArray>(mode, *this);
}
