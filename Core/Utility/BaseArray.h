#pragma once

#include "Core/Utility/BaseKeyPathStorageObject.h"
#include "Core/Utility/ContainerUpdate.h"
#include "Core/Utility/LightMutex.h"
#include "Core/Utility/ValueRef.h"

#include <algorithm>
#include <concepts>
#include <initializer_list>
#include <iterator>
#include <optional>
#include <span>
#include <vector>

// The ordered list of the engine: JSON arrays, lists of model objects, queues of work. Items are never null.
// Safe to share between threads. Reading works on an array that may be null: `BaseArray::count(list)`.
// Objects that leave an array are released after its lock is gone.
class BaseArray : public BaseKeyPathStorageObject {
public:
    static const char className[];
    static constexpr uint32_t notFound = 0xFFFFFFFF;

    explicit BaseArray(uint32_t capacity = 0) { items_.reserve(capacity); }
    // Takes the items over; none of them is null.
    explicit BaseArray(std::span<Owned<BaseObject>> items)
        : items_(std::make_move_iterator(items.begin()), std::make_move_iterator(items.end())) {}
    // With the source's items; CopyMode::Deep copies them.
    BaseArray(CopyMode mode, const BaseArray& source);
    ~BaseArray() override;

    static Owned<BaseArray> arrayWithObjects(std::initializer_list<ValueRef> objects); // nulls are left out

    // Reading. An index out of range answers null or the default.
    static uint32_t count(const PN<BaseArray>& array);
    static PN<BaseObject> objectAtIndex(const PN<BaseArray>& array, uint32_t index);
    static PN<BaseObject> lastObject(const PN<BaseArray>& array);
    static int32_t intAtIndex(const PN<BaseArray>& array, uint32_t index, int32_t defaultValue = 0);
    static double doubleAtIndex(const PN<BaseArray>& array, uint32_t index, double defaultValue = NAN,
                                uint8_t expectedDimension = 0);
    static PN<BaseString> stringAtIndex(const PN<BaseArray>& array, uint32_t index);
    static PN<BaseString> stringAtIndexWithDefault(const PN<BaseArray>& array, uint32_t index,
                                                   const PN<BaseString>& defaultValue);
    static bool containsObject(const PN<BaseArray>& array, const PN<BaseObject>& object);
    static uint32_t indexOfObject(const PN<BaseArray>& array, const PN<BaseObject>& object);
    static uint32_t indexOfObjectIdenticalTo(const PN<BaseArray>& array, const PN<BaseObject>& object);
    // The first index whose item is not less than the object, notFound past the end; with Match::Exact only
    // when that item equals it.
    enum class Match { InsertionPoint, Exact };
    using LessThan = FunctionRef<bool(const NN<BaseObject>&, const NN<BaseObject>&)>;
    static uint32_t indexOfObjectInSortedArray(const PN<BaseArray>& array, const NN<BaseObject>& object,
                                               Match match, LessThan lessThan);

    // The items for a loop: `for (const auto& item : BaseArray::items(array))`. The loop holds the read lock,
    // so its body must not write to this array.
    template <class T>
    class Items;
    enum class Direction { Forward, Reverse };
    template <class T = BaseObject>
    static Items<T> items(const PN<BaseArray>& array, uint32_t startIndex = 0,
                          Direction direction = Direction::Forward);

    // For lists from outside: the items of one kind in their order, those of another left out.
    static std::vector<Owned<BaseDictionary>> dictionaries(const PN<BaseArray>& array);
    static std::vector<Owned<BaseString>> strings(const PN<BaseArray>& array);
    static std::vector<double> numbers(const PN<BaseArray>& array); // finite ones, no booleans

    // Writing.
    void addObject(const ValueRef& object); // null adds nothing
    bool addNonNullObject(const ValueRef& object);
    void addObjectByMove(Owned<BaseObject> object);
    // At or past the end the object is appended, and the answer is false.
    bool insertObjectAtIndex(const ValueRef& object, uint32_t index);
    // Replaces the item (true), appends at or past the end (false), or removes the item for null (false).
    bool setObjectAtIndex(uint32_t index, const ValueRef& object);
    bool addObjectIfAbsent(const ValueRef& object);
    uint32_t addObjectsFromArray(const PN<BaseArray>& other, uint32_t startIndex = 0);
    // Replaces all items. Answers the old count plus the new count, 0 for the array itself.
    uint32_t setArray(const PN<BaseArray>& other);
    // Shortens the array, or lengthens it with BaseNull. Answers the new count minus the old one.
    int32_t setCount(uint32_t count);
    PN<BaseObject> removeObjectAtIndex(uint32_t index);
    PN<BaseObject> removeLastObject();
    uint32_t removeObject(const PN<BaseObject>& object); // every item equal to it
    // The predicate runs without a lock, and again when another thread wrote meanwhile: it only decides.
    uint32_t removeObjectsPassingTest(FunctionRef<bool(const NN<BaseObject>&)> predicate);
    enum class Storage { Keep, Free };
    uint32_t removeAllObjects(Storage storage = Storage::Keep);
    // Takes all items out at once and calls the block on each in a pool of its own; what is added meanwhile
    // stays.
    uint32_t removeAllObjectsCallingBlock(FunctionRef<void(const NN<BaseObject>&)> block);
    uint32_t reverse();
    // Keeps the order of items that compare neither way. The comparator answers whether the first goes before
    // the second, or a negative number when it does. Answers the count.
    template <class Comparator>
    uint32_t sortUsingComparator(Comparator&& comparator) {
        return sortItems([&](const NN<BaseObject>& a, const NN<BaseObject>& b) -> bool {
            if constexpr (std::same_as<decltype(comparator(a, b)), bool>)
                return comparator(a, b);
            else
                return comparator(a, b) < 0;
        });
    }
    uint32_t sort(); // by class name, then by each class's own order

    // BaseKeyPathStorageObject; the key is a decimal index
    uint32_t setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) override;
    PN<BaseObject> valueForKey(const NN<BaseString>& key) const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const final;
    void appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    using ItemList = std::vector<Owned<BaseObject>>;

    uint32_t sortItems(LessThan lessThan);
    ItemList retainedItems(uint32_t startIndex = 0) const;
    template <class Write>
    void writeWithRoomFor(size_t additional, Write write);
    static void releaseFromLast(ItemList& items);

    mutable LightMutex lock_; // guards everything below
    uint64_t changes_ = 0;
    ItemList items_;
};

// The items of an array under its read lock, each a `const NN<T>&`.
template <class T>
class BaseArray::Items {
public:
    class Iterator {
    public:
        Iterator(const Owned<BaseObject>* position, Direction direction)
            : position_(position), direction_(direction) {}
        const NN<T>& operator*() const {
            return reinterpret_cast<const NN<T>&>(direction_ == Direction::Forward ? *position_
                                                                                   : position_[-1]);
        }
        Iterator& operator++() {
            position_ += direction_ == Direction::Forward ? 1 : -1;
            return *this;
        }
        bool operator==(const Iterator& other) const { return position_ == other.position_; }

    private:
        const Owned<BaseObject>* position_; // the item behind it is next, in reverse the one before it
        Direction direction_;
    };

    Items(const PN<BaseArray>& array, uint32_t startIndex, Direction direction)
        : array_(array), direction_(direction) {
        if (!array)
            return;
        guard_.emplace(array->lock_);
        const ItemList& items = array->items_;
        begin_ = items.data() + std::min<size_t>(startIndex, items.size());
        end_ = items.data() + items.size();
        if (direction == Direction::Reverse)
            std::swap(begin_, end_);
    }
    Iterator begin() const { return {begin_, direction_}; }
    Iterator end() const { return {end_, direction_}; }

private:
    Owned<BaseArray> array_; // may have come as a temporary
    std::optional<ReadGuard> guard_;
    const Owned<BaseObject>* begin_ = nullptr;
    const Owned<BaseObject>* end_ = nullptr;
    const Direction direction_;
};

template <class T>
BaseArray::Items<T> BaseArray::items(const PN<BaseArray>& array, uint32_t startIndex, Direction direction) {
    return Items<T>(array, startIndex, direction);
}

// An array whose items are all of class T, by convention.
template <class T>
class BaseTypedArray final : public BaseArray {
public:
    using BaseArray::BaseArray;

    static PN<T> objectAtIndex(const PN<BaseTypedArray>& array, uint32_t index) {
        return uncheckedCast<T>(BaseArray::objectAtIndex(array, index));
    }
    static PN<T> lastObject(const PN<BaseTypedArray>& array) {
        return uncheckedCast<T>(BaseArray::lastObject(array));
    }
    static Items<T> items(const PN<BaseTypedArray>& array, uint32_t startIndex = 0,
                          Direction direction = Direction::Forward) {
        return BaseArray::items<T>(array, startIndex, direction);
    }

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override {
        return makeObject<BaseTypedArray>(mode, *this);
    }
};

inline PN<BaseArray> asBaseArray(PN<BaseObject> object) {
    return asClass<BaseArray>(std::move(object));
}
