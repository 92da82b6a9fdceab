#include "Core/Utility/BaseSet.h"

#include <algorithm>
#include <bit>

const char BaseSet::className[] = "BaseSet";

BaseSet::BaseSet(const ObjectList& objects)
    : table_(2 * std::bit_ceil(std::max(static_cast<uint32_t>(objects.size()), 4u))) {
    for (const auto& object : objects)
        addObject(object);
}

uint32_t BaseSet::count(const PN<BaseSet>& set) {
    if (!set)
        return 0;
    ReadGuard guard(set->lock_);
    return set->table_.count();
}

bool BaseSet::containsObject(const PN<BaseSet>& set, KeyRef object) {
    if (!set)
        return false;
    const BaseImmutableObject* sought = object.object();
    ReadGuard guard(set->lock_);
    return set->table_.find(sought);
}

PN<BaseImmutableObject> BaseSet::findObject(uint32_t hash,
                                            FunctionRef<bool(const BaseImmutableObject&)> matches) const {
    ReadGuard guard(lock_);
    const Slot* slot = table_.entryAt(table_.locate(
        hash, [&](const Slot& each) { return each.key->cachedHash() == hash && matches(*each.key); }));
    return PN<BaseImmutableObject>(slot ? slot->key : nullptr);
}

BaseSet::ObjectList BaseSet::retainedObjects(KeyOrder order) const {
    ObjectList result;
    for (const auto& object : objects(borrow(this), order))
        result.push_back(object);
    return result;
}

bool BaseSet::addObject(KeyRef object) {
    const BaseImmutableObject* given = object.object();
    if (!given)
        return false;
    struct Plan {
        Table::Place place;
        bool isNew = false;
        bool isNeeded() const { return isNew; }
    };
    Owned<BaseImmutableObject> added = given->immutableCopy();
    return updateContainer(
               lock_, changes_,
               [&] {
                   return table_.find(added.get()) ? Plan() : Plan{table_.placeFor(*added), true};
               },
               [&](Plan& plan) noexcept { table_.put(plan.place, {added.detach()}); })
        .isNew;
}

bool BaseSet::removeObject(KeyRef object) {
    const BaseImmutableObject* given = object.object();
    Slot removed;
    updateContainer(
        lock_, changes_, [&] { return Table::Removal{table_.find(given)}; },
        [&](Table::Removal& removal) noexcept { removed = table_.remove(removal); });
    if (removed.key)
        removed.release();
    return removed.key;
}

uint32_t BaseSet::removeAllObjects() {
    return removeAllObjectsWithCallback([](const NN<BaseImmutableObject>&) {});
}

uint32_t BaseSet::removeAllObjectsWithCallback(FunctionRef<void(const NN<BaseImmutableObject>&)> callback) {
    const OwningTable<Slot> removed = updateContainer(
        lock_, changes_, [&] { return OwningTable<Slot>::emptyTableFor(table_); },
        [&](OwningTable<Slot>& table) noexcept { table_.swap(table); });
    for (const Slot& slot : removed)
        if (slot.key) {
            BaseAutoreleasePool pool;
            callback(borrowNonNull(slot.key));
        }
    return removed.count();
}

bool BaseSet::isEqualToSameClass(const BaseObject& other) const {
    const auto& otherSet = static_cast<const BaseSet&>(other);
    ReadGuard guard(lock_);
    ReadGuard otherGuard(otherSet.lock_);
    return table_.count() == otherSet.table_.count() &&
           std::all_of(table_.begin(), table_.end(),
                       [&](const Slot& slot) { return !slot.key || otherSet.table_.find(slot.key); });
}

LiteralString BaseSet::getClass() const {
    return className;
}

Owned<BaseObject> BaseSet::copy(CopyMode) const {
    return makeObject<BaseSet>(retainedObjects());
}
