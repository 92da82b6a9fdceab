/*
 * Stores objects under immutable keys in a hash table that threads can share. Reading takes lock_
 * for reading; changes go through updateContainer, with one step that prepares a plan and a
 * noexcept step that carries it out, except in setDictionary, which takes the write lock itself.
 * Each used slot owns a reference to its key and one to its value: detach() moves them from an
 * OwnedEntry into the table, and what the table gives back has to be released or adopted, which
 * happens after the update. New dictionaries are filled without the lock, through addToNewTable or
 * a Builder. The typed readers build on objectForKey.
 */
#include "Core/Utility/BaseDictionary.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/TextFormat.h"

#include <algorithm>
#include <bit>

const char BaseDictionary::className[] = "BaseDictionary";

// What the preparing step finds out for the step that stores. Only objectForKeyOrInsert fills in
// `present`; setObjectForKey leaves it null, so its insertion is needed even when the key is
// there.
struct BaseDictionary::InsertionPlan {
    Table::Place place;
    PN<BaseObject> present; // a value that makes the insertion needless

    bool isNeeded() const { return !present; }
};

uint32_t BaseDictionary::slotCountFor(uint32_t capacity) {
    // A power of two, at least 4, which the given capacity fills by half at most: 3 and 4 give 8
    // slots, 5 gives 16.
    return 2 * std::bit_ceil(std::max(capacity, 2u));
}

// The slots of a table that takes several entries at once and then holds at most `count`.
uint32_t BaseDictionary::slotCountToAdd(uint32_t slotCount, uint64_t count) {
    // Stays strictly below half full, unlike slotCountFor: with 16 slots a count of 7 fits, while
    // 8 leads to 32. slotCount must not be 0, which doubling would never raise.
    while (2 * count >= slotCount)
        slotCount *= 2;
    return slotCount;
}

BaseDictionary::BaseDictionary(uint32_t capacityHint) : table_(slotCountFor(capacityHint)) {}

BaseDictionary::BaseDictionary(Builder& entries) {
    // The builder loses its entries to this dictionary, references included, and is left with the
    // table that the dictionary began with.
    table_.swap(entries.table_);
    table_.pack();
}

Owned<BaseDictionary> BaseDictionary::dictionaryWithKeysAndValues(std::initializer_list<Pair> pairs) {
    // Sized by the pairs written, nulls included; a single pair gets the smallest table of all.
    const auto pairCount = static_cast<uint32_t>(pairs.size());
    auto result = Owned<BaseDictionary>::adopt(
        new BaseDictionary(pairCount < 2 ? 2 : slotCountFor(pairCount), pairCount));
    // Pairs without a key or a value are skipped. When a key is given twice the first pair stays,
    // whereas in setObjectsForKeys the last one wins.
    for (const Pair& pair : pairs)
        if (const BaseImmutableObject* key = pair.key.object(); key && pair.value.get())
            result->addToNewTable({key->immutableCopy(), Owned<BaseObject>(pair.value.get())});
    return result;
}

BaseDictionary::BaseDictionary(CopyMode mode, const BaseDictionary& source) {
    // The entries hold their own references, so the source can change while the values are being
    // copied.
    std::vector<OwnedEntry> entries = source.retainedEntries();
    const auto entryCount = static_cast<uint32_t>(entries.size());
    Table table(slotCountFor(entryCount), entryCount);
    table_.swap(table);
    for (OwnedEntry& entry : entries) {
        // A pool for each entry, so that what a deep copy autoreleases doesn't pile up until the
        // last value is done. Keys are shared in both modes.
        BaseAutoreleasePool pool;
        if (mode == CopyMode::Deep)
            entry.value = entry.value->copy();
        addToNewTable(std::move(entry));
    }
}

// Stores an entry unless its key is there, while nobody else can see the dictionary.
void BaseDictionary::addToNewTable(OwnedEntry entry) {
    // The references are detached only if the table takes the entry. Otherwise `entry` still owns
    // them and releases them on return.
    const Table::Position position = table_.locate(*entry.key);
    if (!position.isUsed)
        table_.put(position, {entry.key.detach(), entry.value.detach()});
}

bool BaseDictionary::Builder::setObjectForKey(Owned<BaseObject> value, Owned<BaseImmutableObject> key) {
    // The place has to be found before detach() empties `key`. Returns true for a new key and
    // false when a value was replaced.
    Table::Place place = table_.placeFor(*key);
    const Slot replaced = table_.put(place, {key.detach(), value.detach()});
    if (replaced.key)
        replaced.release();
    return !replaced.key;
}

void BaseDictionary::Builder::copyToNewTable() {
    // Starts from 16 slots, whatever the size of the old table, and doubles as needed: 20 entries
    // lead to 64.
    Table copy = table_.placedAnew(slotCountToAdd(slotCountFor(8), count()));
    table_.swap(copy);
}

// Reading

uint32_t BaseDictionary::count(const PN<BaseDictionary>& dictionary) {
    if (!dictionary)
        return 0;
    ReadGuard guard(dictionary->lock_);
    return dictionary->table_.count();
}

PN<BaseObject> BaseDictionary::objectForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    if (!dictionary)
        return nullptr;
    const BaseImmutableObject* keyObject = key.object();
    ReadGuard guard(dictionary->lock_);
    // The result is made while the guard is still held. Once the lock is free, a writer may remove
    // the value and release it.
    const Slot* slot = dictionary->table_.find(keyObject);
    return PN<BaseObject>(slot ? slot->value : nullptr);
}

PN<BaseObject> BaseDictionary::knownObjectForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    const PN<BaseObject> object = objectForKey(dictionary, key);
    // A stored BaseNull looks like a missing key here, while objectForKey returns it.
    return asBaseNull(object) ? PN<BaseObject>() : object;
}

// What these read is released at once, and burdens no autorelease pool: a dive has thousands of numbers.

bool BaseDictionary::boolForKey(const PN<BaseDictionary>& dictionary, KeyRef key, bool defaultValue) {
    // A null dictionary and a missing key look the same to the conversion: it gets a null object
    // and the default.
    return boolValue(Owned<BaseObject>(objectForKey(dictionary, key)), defaultValue);
}

int32_t BaseDictionary::intForKey(const PN<BaseDictionary>& dictionary, KeyRef key, int32_t defaultValue) {
    return intValue(Owned<BaseObject>(objectForKey(dictionary, key)), defaultValue);
}

int64_t BaseDictionary::int64ForKey(const PN<BaseDictionary>& dictionary, KeyRef key, int64_t defaultValue) {
    return int64Value(Owned<BaseObject>(objectForKey(dictionary, key)), defaultValue);
}

double BaseDictionary::numberForKey(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue,
                                    NumberTexts texts) {
    return numberValue(Owned<BaseObject>(objectForKey(dictionary, key)), defaultValue, texts);
}

double BaseDictionary::doubleForKey(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue,
                                    uint8_t expectedDimension) {
    return doubleValue(Owned<BaseObject>(objectForKey(dictionary, key)), defaultValue, expectedDimension);
}

PN<BaseString> BaseDictionary::stringForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return stringValue(objectForKey(dictionary, key));
}

PN<BaseString> BaseDictionary::stringForKeyWithDefault(const PN<BaseDictionary>& dictionary, KeyRef key,
                                                       const PN<BaseString>& defaultValue) {
    return stringValue(objectForKey(dictionary, key), defaultValue);
}

PN<BaseDictionary> BaseDictionary::dictionaryForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return asBaseDictionary(objectForKey(dictionary, key));
}

PN<BaseArray> BaseDictionary::arrayForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return asBaseArray(objectForKey(dictionary, key));
}

std::vector<Owned<BaseDictionary>> BaseDictionary::dictionariesForKey(const PN<BaseDictionary>& dictionary,
                                                                      KeyRef key) {
    return BaseArray::dictionaries(arrayForKey(dictionary, key));
}

std::vector<Owned<BaseString>> BaseDictionary::stringsForKey(const PN<BaseDictionary>& dictionary,
                                                             KeyRef key) {
    return BaseArray::strings(arrayForKey(dictionary, key));
}

NN<BaseTypedArray<BaseImmutableObject>> BaseDictionary::allKeys(const PN<BaseDictionary>& dictionary) {
    std::vector<Owned<BaseObject>> keys;
    for (const auto& [key, value] : entries(dictionary))
        keys.push_back(key);
    return makeObject<BaseTypedArray<BaseImmutableObject>>(keys);
}

NN<BaseStringArray> BaseDictionary::allKeyStrings(const PN<BaseDictionary>& dictionary, KeyOrder order) {
    std::vector<Owned<BaseObject>> keys;
    // Keys of other classes are left out, so there can be fewer strings than entries.
    for (const auto& [key, value] : entries(dictionary, order))
        if (hasClass(key, BaseString::className))
            keys.push_back(key);
    return makeObject<BaseStringArray>(keys);
}

void BaseDictionary::addAllValuesToArray(const PN<BaseDictionary>& dictionary, const NN<BaseArray>& array) {
    // Collected first and added in one call, so the array isn't changed while the dictionary is
    // being walked.
    std::vector<Owned<BaseObject>> values;
    for (const auto& [key, value] : entries(dictionary))
        values.push_back(value);
    array->addObjectsFromArray(makeObject<BaseArray>(values));
}

std::vector<BaseDictionary::OwnedEntry> BaseDictionary::retainedEntries(KeyOrder order) const {
    std::vector<OwnedEntry> result;
    // Only an estimate if others write: the count is read before the entries are, and the vector
    // grows when there turn out to be more.
    result.reserve(count(borrow(this)));
    for (const auto& [key, value] : entries(borrow(this), order))
        result.push_back({key, value});
    return result;
}

// Writing

uint32_t BaseDictionary::setObjectForKey(const ValueRef& value, KeyRef key) {
    const BaseImmutableObject* keyObject = key.object();
    if (!keyObject)
        return KeyObserverFlags::Refused;
    // Setting null means removing, so a null value is never stored.
    if (!value.get())
        return removeObjectForKey(keyObject) ? KeyObserverFlags::Removed : KeyObserverFlags::Unchanged;

    // The table keeps an immutable copy of the key. If a stored key could change, its hash would
    // no longer lead to its slot. Both references stay with `entry` until the storing step
    // detaches them, so they are released if preparing fails.
    OwnedEntry entry{keyObject->immutableCopy(), Owned<BaseObject>(value.get())};
    Slot replaced;
    updateContainer(
        lock_, changes_,
        [&] {
            return InsertionPlan{table_.placeFor(*entry.key), nullptr};
        },
        [&](InsertionPlan& plan) noexcept {
            replaced = table_.put(plan.place, {entry.key.detach(), entry.value.detach()});
        });
    if (!replaced.key)
        return KeyObserverFlags::Added;
    // From here `entry` holds the old key and value and releases them on return. The new value is
    // in the table even if it equals the old one: the comparison only decides what is reported,
    // and without reportsEqualReplacements_ an equal value counts as Replaced.
    entry = OwnedEntry::adopt(replaced);
    const bool isSame = reportsEqualReplacements_.load(std::memory_order_relaxed) &&
                        isEqualObjects(entry.value, borrow(value.get()));
    return isSame ? KeyObserverFlags::Unchanged : KeyObserverFlags::Replaced;
}

uint32_t BaseDictionary::setDoubleForKey(double value, KeyRef key, uint8_t dimension) {
    // NaN stands for no value: it removes the key.
    if (std::isnan(value))
        return setObjectForKey(nullptr, key);
    return setObjectForKey(BaseNumber::valueWithDouble(value, dimension), key);
}

uint32_t BaseDictionary::setObjectsForKeys(std::initializer_list<Pair> pairs) {
    std::vector<OwnedEntry> entries;
    entries.reserve(pairs.size());
    // A pair without a value is passed over and leaves an existing entry alone, whereas
    // setObjectForKey would remove it.
    for (const Pair& pair : pairs)
        if (const BaseImmutableObject* key = pair.key.object(); key && pair.value.get())
            entries.push_back({key->immutableCopy(), Owned<BaseObject>(pair.value.get())});
    return storeEntries(entries, pairs.size());
}

uint32_t BaseDictionary::addEntriesFromDictionary(const PN<BaseDictionary>& other) {
    if (!other)
        return 0;
    // The other dictionary is read out before this one is updated, so adding a dictionary to
    // itself works as well.
    std::vector<OwnedEntry> entries = other->retainedEntries();
    return storeEntries(entries, entries.size());
}

// Takes the entries over. The table grows for all pairs that were given, those without a value included.
uint32_t BaseDictionary::storeEntries(std::vector<OwnedEntry>& entries, size_t pairCount) {
    if (entries.empty())
        return 0;
    struct Plan {
        Table table; // with the container's own references and those of the entries
        std::vector<Slot> displaced;
        uint32_t newKeys = 0;

        bool isNeeded() const { return true; }
    };
    const Plan plan = updateContainer(
        lock_, changes_,
        [&] {
            // With 8 slots and 2 entries, one more pair makes 3 and the table is copied at its
            // size; two more make 4, half of 8, and the entries are placed anew in 16 slots.
            const uint32_t slotCount = slotCountToAdd(table_.slotCount(), table_.count() + pairCount);
            const uint32_t room = table_.count() + static_cast<uint32_t>(entries.size());
            Plan prepared{
                slotCount == table_.slotCount() ? table_.copy(room) : table_.placedAnew(slotCount, room), {}};
            for (const OwnedEntry& entry : entries) {
                // The new table only borrows the pointers for now. If preparing fails, the entries
                // still own their references and table_ is as it was. For a key given twice, the
                // second pair displaces the first, which then joins `displaced`.
                const Slot displaced = prepared.table.put(prepared.table.locate(*entry.key),
                                                          {entry.key.get(), entry.value.get()});
                if (displaced.key)
                    prepared.displaced.push_back(displaced);
            }
            prepared.newKeys = prepared.table.count() - table_.count();
            return prepared;
        },
        [&](Plan& prepared) noexcept {
            table_.swap(prepared.table);
            // The table now owns every reference the entries had, those of displaced duplicates
            // too. The latter are released below with the replaced ones, so none is lost or
            // released twice.
            for (OwnedEntry& entry : entries) {
                entry.key.detach();
                entry.value.detach();
            }
        });
    for (const Slot& displaced : plan.displaced)
        displaced.release();
    // Counts new keys only: two pairs of which one replaces a value return 1.
    return plan.newKeys;
}

uint32_t BaseDictionary::setDictionary(const PN<BaseDictionary>& other) {
    if (!count(other))
        return removeAllObjects();
    // Copying and retaining happen under one read lock, so the references belong to just the
    // entries copied. The lock is gone before the write lock is taken, which lets a dictionary be
    // set to itself.
    OwningTable<Slot> table = [&] {
        ReadGuard guard(other->lock_);
        Table copy = other->table_.copy();
        for (const auto& [key, value] : entries(other)) {
            key->retain();
            value->retain();
        }
        return OwningTable<Slot>(std::move(copy));
    }();
    const uint32_t newCount = table.count();
    {
        // The block ends the lock before `table`, which holds the old entries after the swap,
        // releases them at the end of the method. changes_ is raised by hand, as updateContainer
        // isn't involved.
        WriteGuard guard(lock_);
        table_.swap(table);
        ++changes_;
    }
    // After the swap table.count() is the old count: replacing 3 entries by 2 returns 5.
    return table.count() + newCount;
}

PN<BaseObject> BaseDictionary::objectForKeyOrInsert(KeyRef key, FunctionRef<PN<BaseObject>()> factory) {
    const BaseImmutableObject* keyObject = key.object();
    if (!keyObject)
        return nullptr;
    if (PN<BaseObject> present = objectForKey(borrow(this), keyObject))
        return present;
    // The factory runs without the lock, so it may use this dictionary itself. If it returns null,
    // nothing is stored.
    PN<BaseObject> made = factory();
    if (!made)
        return nullptr;

    OwnedEntry entry{keyObject->immutableCopy(), made};
    InsertionPlan plan = updateContainer(
        lock_, changes_,
        [&] {
            // A second look, because the key may have been set while the factory ran. The value
            // found then wins and the one just made is dropped, so callers get the object that is
            // in the dictionary.
            if (const Slot* slot = table_.find(entry.key.get()))
                return InsertionPlan{{}, PN<BaseObject>(slot->value)};
            return InsertionPlan{table_.placeFor(*entry.key), nullptr};
        },
        [&](InsertionPlan& insertion) noexcept {
            table_.put(insertion.place, {entry.key.detach(), entry.value.detach()});
        });
    return plan.present ? std::move(plan.present) : std::move(made);
}

bool BaseDictionary::removeObjectForKey(KeyRef key, const BaseObject* onlyValue) {
    const BaseImmutableObject* keyObject = key.object();
    Slot removed;
    updateContainer(
        lock_, changes_,
        [&] {
            const Slot* slot = table_.find(keyObject);
            // `onlyValue` is compared by identity, not with isEqual, and in the same step that
            // finds the slot. An equal but different object stays.
            return Table::Removal{slot && (!onlyValue || slot->value == onlyValue) ? slot : nullptr};
        },
        [&](Table::Removal& removal) noexcept { removed = table_.remove(removal); });
    if (removed.key)
        removed.release();
    // The key may be gone after release(); the pointer only tells whether there was an entry.
    return removed.key;
}

uint32_t BaseDictionary::removeAllObjects() {
    return removeAllObjectsCallingBlock([](const NN<BaseImmutableObject>&, const NN<BaseObject>&) {});
}

uint32_t BaseDictionary::removeAllObjectsCallingBlock(
    FunctionRef<void(const NN<BaseImmutableObject>&, const NN<BaseObject>&)> block) {
    // The whole table is exchanged for an empty one. The block is called afterwards, when the
    // dictionary no longer has these entries, and `removed` keeps their references until all calls
    // are done.
    const OwningTable<Slot> removed = updateContainer(
        lock_, changes_, [&] { return OwningTable<Slot>::emptyTableFor(table_); },
        [&](OwningTable<Slot>& table) noexcept { table_.swap(table); });
    for (const Slot& slot : removed)
        if (slot.key)
            block(borrowNonNull(slot.key), borrowNonNull(slot.value));
    return removed.count();
}

PN<BaseObject> BaseDictionary::removeAnyObject(PN<BaseImmutableObject>& key) {
    Slot removed;
    updateContainer(
        lock_, changes_,
        [&] {
            // Without an entry the second loop below would never end.
            if (!table_.count())
                return Table::Removal();
            // The last entry of a run: no other entry has to move when it goes.
            const uint32_t lastSlot = table_.slotCount() - 1;
            // The start varies with changes_: at 5, with 8 slots, it is 15 & 7 = 7. The first loop
            // walks on to a free slot, which the table must have, and the second walks back to an
            // entry. With slots 2 and 3 used and a start at 3, they go to 4 and back to 3. The
            // mask wraps at both ends because slot counts are powers of two.
            uint32_t index = (static_cast<uint16_t>(changes_) * 3u) & lastSlot;
            while (table_.entryInSlot(index))
                index = (index + 1) & lastSlot;
            while (!table_.entryInSlot(index))
                index = (index - 1) & lastSlot;
            return Table::Removal{table_.entryInSlot(index)};
        },
        [&](Table::Removal& removal) noexcept { removed = table_.remove(removal); });
    // Key and value leave with the references the table had. From an empty dictionary both come
    // out null, and whatever `key` held before is overwritten.
    OwnedEntry entry = OwnedEntry::adopt(removed);
    key = std::move(entry.key);
    return std::move(entry.value);
}

// BaseKeyPathStorageObject

uint32_t BaseDictionary::setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) {
    return setObjectForKey(value, key);
}

PN<BaseObject> BaseDictionary::valueForKey(const NN<BaseString>& key) const {
    return objectForKey(borrow(this), key);
}

// BaseObject

bool BaseDictionary::isEqualToSameClass(const BaseObject& other) const {
    const auto& otherDictionary = static_cast<const BaseDictionary&>(other);
    ReadGuard guard(lock_);
    ReadGuard otherGuard(otherDictionary.lock_);
    // With equal counts and unique keys it is enough to look up each key of one side in the other:
    // {a: 1} and {b: 1} have the same count, but `a` isn't found.
    return table_.count() == otherDictionary.table_.count() &&
           std::all_of(table_.begin(), table_.end(), [&](const Slot& slot) {
               if (!slot.key)
                   return true;
               const Slot* otherSlot = otherDictionary.table_.find(slot.key);
               return otherSlot && isEqualObjects(borrow(slot.value), borrow(otherSlot->value));
           });
}

LiteralString BaseDictionary::getClass() const {
    return className;
}

Owned<BaseObject> BaseDictionary::copy(CopyMode mode) const {
    return makeObject<BaseDictionary>(mode, *this);
}
