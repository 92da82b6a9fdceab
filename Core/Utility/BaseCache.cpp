/*
 * Looks up objects by key and lets the factory make what is missing. A hit stamps its entry with
 * the next number of a counter, and those numbers later tell which entries are oldest. An
 * insertion has two steps: prepareInsertion looks the key up again and plans the change, which may
 * allocate and throw, and insert carries the plan out without failing. finish then releases what
 * was pushed out and picks the object to answer.
 */
#include "Core/Utility/BaseCache.h"

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/FoundationHooks.h"

#include <algorithm>
#include <bit>

// A key, its object, and when it was last used: the value that the cache's counter had then.
class BaseCacheCommon::Entry final : public BaseObject {
public:
    Entry(const NN<BaseImmutableObject>& ownKey, const PN<BaseObject>& ownObject, uint64_t use)
        : key(ownKey), object(ownObject), lastUse(use) {}

    // A slot's key pointer leads here, so the entry has to stay retained as long as its slot is in
    // the table.
    const Owned<BaseImmutableObject> key;
    const Owned<BaseObject> object;
    // Atomic and mutable because several readers may stamp the same const entry at once under a
    // shared guard.
    mutable std::atomic<uint64_t> lastUse;
};

struct BaseCacheCommon::Insertion {
    Table::Place place;
    std::vector<Slot> evicted;
    Owned<Entry> present; // makes the insertion needless

    bool isNeeded() const { return !present; }
};

// Gives back the reference that insert took for the table.
void BaseCacheCommon::Slot::release() const {
    entry->release();
}

// The table is asked for twice the capacity rounded up to a power of two: 32 for 16, and 16 for 5.
BaseCacheCommon::BaseCacheCommon(uint32_t capacity, FunctionArgument<Factory> factory, CacheAccess access)
    : capacity_(capacity), factory_(std::move(factory)), table_(2 * std::bit_ceil(capacity)) {
    assert(capacity >= 2);
    // A cache of one thread is not registered: its unsynchronized methods take no lock, so a
    // removal coming from another thread could collide with them.
    if (access == CacheAccess::AnyThread)
        FoundationHooks::observeMemoryWarnings(borrowNonNull(this), [this] { removeAllObjects(); });
}

// Answers the entry, marked as used; null when there is none.
Owned<BaseCacheCommon::Entry> BaseCacheCommon::find(const BaseImmutableObject& key) {
    const Slot* slot = table_.find(&key);
    if (!slot)
        return nullptr;
    // Relaxed order is enough, as the number only ranks entries by age and publishes no other
    // data.
    slot->entry->lastUse.store(++useCounter_, std::memory_order_relaxed);
    // This reference is taken while the caller's guard still holds, so the entry survives a
    // removal right after it.
    return Owned<Entry>(slot->entry);
}

Owned<BaseCacheCommon::Entry> BaseCacheCommon::make(const NN<BaseImmutableObject>& key) {
    // What the factory autoreleases goes with this pool; the entry is built before that and owns
    // its object.
    BaseAutoreleasePool pool;
    const PN<BaseObject> object = (*factory_)(key);
    return makeObject<Entry>(key->immutableCopy(), object, ++useCounter_);
}

BaseCacheCommon::Insertion BaseCacheCommon::prepareInsertion(const Entry& entry) const {
    if (const Slot* slot = table_.find(entry.key.get()))
        return {{}, {}, Owned<Entry>(slot->entry)};
    if (table_.count() < capacity_)
        return {table_.placeFor(*entry.key), {}, nullptr};

    // Copied with their times of use, which other readers go on changing.
    std::vector<std::pair<uint64_t, Slot>> uses;
    for (const Slot& slot : table_)
        if (slot.key)
            uses.emplace_back(slot.entry->lastUse.load(std::memory_order_relaxed), slot);
    // nth_element moves the oldest entries to the front without sorting the rest. Of 16 entries 4
    // go; at a capacity of 2 or 3 the division gives 0, and max makes it 1.
    const uint32_t batch = std::max(capacity_ / 4, 1u);
    std::nth_element(uses.begin(), uses.begin() + batch, uses.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });

    // Slots are removed from a copy, so table_ stays whole if anything here throws. They are
    // collected unreleased, because table_ still refers to the same entries.
    Insertion insertion{{{}, table_.copy()}, {}, nullptr};
    Table& remaining = insertion.place.newTable;
    for (uint32_t i = 0; i < batch; ++i)
        insertion.evicted.push_back(remaining.remove({remaining.find(uses[i].second.key)}));
    // Located last, since the position must fit the table as the removals have left it.
    insertion.place.position = remaining.locate(*entry.key);
    return insertion;
}

void BaseCacheCommon::insert(Insertion& insertion, const Entry& entry) noexcept {
    entry.retain();
    table_.put(insertion.place, {entry.key.get(), &entry});
}

// Answers the object that the cache has now.
PN<BaseObject> BaseCacheCommon::finish(const Insertion& insertion, const Entry& made) {
    // The key was stored while the factory ran, by another thread or by the factory itself: that
    // object wins, and the one just made is dropped.
    if (!insertion.isNeeded())
        return insertion.present->object;
    for (const Slot& evicted : insertion.evicted)
        evicted.release();
    return made.object;
}

PN<BaseObject> BaseCacheCommon::objectForKey(const NN<BaseImmutableObject>& key) {
    const Owned<Entry> present = [&] {
        ReadGuard guard(lock_);
        return find(*key);
    }();
    if (present)
        return present->object;
    const Owned<Entry> made = make(key);
    return finish(updateContainer(
                      lock_, changes_, [&] { return prepareInsertion(*made); },
                      [&](Insertion& insertion) noexcept { insert(insertion, *made); }),
                  *made);
}

PN<BaseObject> BaseCacheCommon::objectForKeyUnsynchronized(const NN<BaseImmutableObject>& key) {
    if (const Owned<Entry> present = find(*key))
        return present->object;
    const Owned<Entry> made = make(key);
    Insertion insertion = prepareInsertion(*made); // looks again: the function may have used this cache
    if (insertion.isNeeded())
        insert(insertion, *made);
    return finish(insertion, *made);
}

void BaseCacheCommon::removeObjectForKey(const NN<BaseImmutableObject>& key) {
    // Carries the slot out of the update, so that the release, which may destroy the object, comes
    // after it. A null key means that nothing was removed.
    Slot removed;
    updateContainer(
        lock_, changes_, [&] { return Table::Removal{table_.find(key.get())}; },
        [&](Table::Removal& removal) noexcept { removed = table_.remove(removal); });
    if (removed.key)
        removed.release();
}

void BaseCacheCommon::removeAllObjects() {
    // The empty table is allocated in the first step, so the noexcept one has only to swap. The
    // old entries leave with the local table.
    updateContainer(
        lock_, changes_, [&] { return OwningTable<Slot>::emptyTableFor(table_); },
        [&](OwningTable<Slot>& table) noexcept { table_.swap(table); });
}

NN<BaseDictionary> BaseCacheCommon::dictionaryRepresentation() const {
    // Entries are retained under the guard and the dictionary is filled after it, so the result is
    // a snapshot, and taking it leaves the times of use alone.
    std::vector<Owned<Entry>> entries;
    {
        ReadGuard guard(lock_);
        for (const Slot& slot : table_)
            if (slot.key)
                entries.emplace_back(slot.entry);
    }
    NN<BaseDictionary> result = makeObject<BaseDictionary>(static_cast<uint32_t>(entries.size()));
    for (const auto& entry : entries)
        result->setObjectForKey(entry->object, entry->key);
    return result;
}

LiteralString BaseCacheCommon::getClass() const {
    return "BaseCache";
}

NN<BaseObject> BaseCacheCommon::representation() const {
    return dictionaryRepresentation();
}
