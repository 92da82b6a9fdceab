#include "Core/Utility/BaseDictionary.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/TextFormat.h"

#include <algorithm>
#include <bit>

const char BaseDictionary::className[] = "BaseDictionary";

struct BaseDictionary::InsertionPlan {
    Table grownTable; // empty unless the table has to grow
    uint32_t index = 0;
    PN<BaseObject> present; // a value that makes the insertion needless

    bool isNeeded() const { return !present; }
};

uint32_t BaseDictionary::slotCountFor(uint32_t capacity) { return 2 * std::bit_ceil(std::max(capacity, 2u)); }

// The slots of a table that takes several entries at once and then holds at most `count`.
uint32_t BaseDictionary::slotCountToAdd(uint32_t slotCount, uint64_t count) {
    while (2 * count >= slotCount)
        slotCount *= 2;
    return slotCount;
}

BaseDictionary::BaseDictionary(uint32_t capacityHint) : table_(slotCountFor(capacityHint)) {}

BaseDictionary::BaseDictionary(Builder& entries) { table_.swap(entries.table_); }

BaseDictionary::~BaseDictionary() { releaseEntries(table_); }

void BaseDictionary::releaseEntries(const Table& table) {
    for (const Slot& slot : table)
        if (!slot.isEmpty()) {
            slot.key->release();
            slot.value->release();
        }
}

Owned<BaseDictionary> BaseDictionary::dictionaryWithKeysAndValues(std::initializer_list<Pair> pairs) {
    // Sized by the pairs written, nulls included; a single pair gets the smallest table of all.
    const auto count = static_cast<uint32_t>(pairs.size());
    const SlotCount slotCount{count < 2 ? 2 : slotCountFor(count)};
    auto result = Owned<BaseDictionary>::adopt(new BaseDictionary(slotCount));
    std::vector<Entry> entries;
    entries.reserve(count);
    for (const Pair& pair : pairs)
        if (pair.key.object() && pair.value.get())
            entries.push_back({pair.key.object()->immutableCopy(), Owned<BaseObject>(pair.value.get())});
    result->fillNewTable(std::move(entries));
    return result;
}

void BaseDictionary::initWithDictionary(CopyMode mode, const BaseDictionary& source) {
    // Copies are made of retained entries, since a value's copy is foreign code.
    std::vector<Entry> entries = source.retainedEntries(KeyOrder::Table);
    if (mode == CopyMode::Deep)
        for (Entry& entry : entries)
            entry.value = entry.value->copy();
    table_ = Table(slotCountFor(static_cast<uint32_t>(entries.size())));
    fillNewTable(std::move(entries));
}

// Of equal keys the first counts.
void BaseDictionary::fillNewTable(std::vector<Entry> entries) {
    for (Entry& entry : entries) {
        const uint32_t index = locate(table_, *entry.key);
        if (table_[index].isEmpty())
            table_.fill(index, {entry.key.detach(), entry.value.detach()});
    }
}

uint32_t BaseDictionary::locate(const Table& table, const BaseImmutableObject& key) {
    return table.locate(key.cachedHash(),
                        [&](const Slot& slot) { return slot.key == &key || slot.key->isEqual(key); });
}

const BaseDictionary::Slot* BaseDictionary::find(const BaseImmutableObject* key) const {
    if (!key)
        return nullptr;
    const Slot& slot = table_[locate(table_, *key)];
    return slot.isEmpty() ? nullptr : &slot;
}

bool BaseDictionary::Builder::setObjectForKey(Owned<BaseObject> value, Owned<BaseImmutableObject> key) {
    if (table_.isHalfFull())
        table_ = table_.withSlotCount(2 * table_.slotCount());
    const uint32_t index = locate(table_, *key);
    if (table_[index].isEmpty()) {
        table_.fill(index, {key.detach(), value.detach()});
        return true;
    }
    const Slot replaced = std::exchange(table_[index], {key.detach(), value.detach()});
    replaced.key->release();
    replaced.value->release();
    return false;
}

void BaseDictionary::Builder::copyToNewTable() {
    Table copy(slotCountToAdd(slotCountFor(8), count()));
    for (const Slot& slot : table_)
        if (!slot.isEmpty())
            copy.place(slot);
    table_ = std::move(copy);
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
    const Slot* slot = dictionary->find(keyObject);
    return PN<BaseObject>(slot ? slot->value : nullptr);
}

bool BaseDictionary::boolForKey(const PN<BaseDictionary>& dictionary, KeyRef key) {
    return boolValue(objectForKey(dictionary, key));
}

int32_t BaseDictionary::intForKey(const PN<BaseDictionary>& dictionary, KeyRef key, int32_t defaultValue) {
    return intValue(objectForKey(dictionary, key), defaultValue);
}

int64_t BaseDictionary::int64ForKey(const PN<BaseDictionary>& dictionary, KeyRef key, int64_t defaultValue,
                                    uint8_t enumerationCode) {
    return int64Value(objectForKey(dictionary, key), defaultValue, enumerationCode);
}

double BaseDictionary::doubleForKey(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue,
                                    uint8_t expectedDimension) {
    return doubleValue(objectForKey(dictionary, key), defaultValue, expectedDimension);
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

NN<BaseTypedArray<BaseImmutableObject>> BaseDictionary::allKeys(const PN<BaseDictionary>& dictionary) {
    auto keys = makeObject<BaseTypedArray<BaseImmutableObject>>(count(dictionary));
    for (const auto& [key, value] : entries(dictionary))
        keys->addObject(key);
    return keys;
}

NN<BaseStringArray> BaseDictionary::allKeyStrings(const PN<BaseDictionary>& dictionary, KeyOrder order) {
    auto keys = makeObject<BaseStringArray>(count(dictionary));
    for (const auto& [key, value] : entries(dictionary, order))
        if (hasClass(key, BaseString::className))
            keys->addObject(key);
    return keys;
}

void BaseDictionary::addAllValuesToArray(const PN<BaseDictionary>& dictionary, const NN<BaseArray>& array) {
    for (const auto& [key, value] : entries(dictionary))
        array->addObject(value);
}

BaseDictionary::Entries BaseDictionary::entries(const PN<BaseDictionary>& dictionary, KeyOrder order) {
    return Entries(dictionary, order);
}

BaseDictionary::Entries::Entries(const PN<BaseDictionary>& dictionary, KeyOrder order) : dictionary_(dictionary) {
    if (!dictionary)
        return;
    guard_.emplace(dictionary->lock_);
    begin_ = dictionary->table_.begin();
    end_ = dictionary->table_.end();
    if (order == KeyOrder::Table)
        return;
    std::copy_if(begin_, end_, std::back_inserter(sorted_), [](const Slot& slot) { return !slot.isEmpty(); });
    std::stable_sort(sorted_.begin(), sorted_.end(), [](const Slot& a, const Slot& b) {
        return compareObjects(borrow(a.key), borrow(b.key)) < 0;
    });
    begin_ = sorted_.data();
    end_ = begin_ + sorted_.size();
}

std::vector<BaseDictionary::Entry> BaseDictionary::retainedEntries(KeyOrder order) const {
    std::vector<Entry> result;
    for (const auto& [key, value] : Entries(borrow(this), order))
        result.push_back({key, value});
    return result;
}

// Writing

uint32_t BaseDictionary::setObjectForKey(const ValueRef& value, KeyRef key) {
    const BaseImmutableObject* keyObject = key.object();
    if (!keyObject)
        return KeyObserverFlags::Refused;
    if (!value.get())
        return removeObjectForKey(key) ? KeyObserverFlags::Removed : KeyObserverFlags::Unchanged;

    Entry entry{keyObject->immutableCopy(), Owned<BaseObject>(value.get())};
    updateContainer(
        lock_, changes_,
        [&] {
            InsertionPlan plan;
            if (table_.isHalfFull())
                plan.grownTable = table_.withSlotCount(2 * table_.slotCount());
            plan.index = locate(plan.grownTable.slotCount() ? plan.grownTable : table_, *entry.key);
            return plan;
        },
        [&](InsertionPlan& plan) noexcept {
            if (plan.grownTable.slotCount())
                table_.swap(plan.grownTable);
            const Slot stored{entry.key.detach(), entry.value.detach()};
            if (table_[plan.index].isEmpty()) {
                table_.fill(plan.index, stored);
            } else {
                const Slot replaced = std::exchange(table_[plan.index], stored);
                entry = {Owned<BaseImmutableObject>::adopt(const_cast<BaseImmutableObject*>(replaced.key)),
                         Owned<BaseObject>::adopt(const_cast<BaseObject*>(replaced.value))};
            }
        });
    if (!entry.value)
        return KeyObserverFlags::Added;
    const bool isSame = reportsEqualReplacements_.load(std::memory_order_relaxed) &&
                        isEqualObjects(entry.value, borrow(value.get()));
    return isSame ? KeyObserverFlags::Unchanged : KeyObserverFlags::Replaced;
}

uint32_t BaseDictionary::setDoubleForKey(double value, KeyRef key, uint8_t dimension) {
    if (std::isnan(value))
        return setObjectForKey(nullptr, key);
    return setObjectForKey(BaseNumber::valueWithDouble(value, dimension), key);
}

uint32_t BaseDictionary::setObjectsForKeys(std::initializer_list<Pair> pairs) {
    std::vector<Entry> entries;
    entries.reserve(pairs.size());
    for (const Pair& pair : pairs)
        if (pair.key.object() && pair.value.get())
            entries.push_back({pair.key.object()->immutableCopy(), Owned<BaseObject>(pair.value.get())});
    return storeEntries(std::move(entries));
}

uint32_t BaseDictionary::addEntriesFromDictionary(const PN<BaseDictionary>& other) {
    return other ? storeEntries(other->retainedEntries(KeyOrder::Table)) : 0;
}

namespace {
// A table to be swapped in. What it holds afterwards is released by its maker.
template <class Table>
struct ReplacementPlan {
    Table table;
    bool isNeeded() const { return table.slotCount(); }
};
} // namespace

uint32_t BaseDictionary::storeEntries(std::vector<Entry> entries) {
    if (entries.empty())
        return 0;
    uint32_t added = 0;
    std::vector<Slot> displaced;
    updateContainer(
        lock_, changes_,
        [&] {
            ReplacementPlan<Table> plan{
                table_.withSlotCount(slotCountToAdd(table_.slotCount(), table_.count() + entries.size()))};
            displaced.clear();
            for (const Entry& entry : entries) {
                const Slot slot{entry.key.get(), entry.value.get()};
                const uint32_t index = locate(plan.table, *slot.key);
                if (plan.table[index].isEmpty())
                    plan.table.fill(index, slot);
                else
                    displaced.push_back(std::exchange(plan.table[index], slot));
            }
            added = plan.table.count() - table_.count();
            return plan;
        },
        [&](ReplacementPlan<Table>& plan) noexcept {
            table_.swap(plan.table);
            for (Entry& entry : entries) {
                entry.key.detach();
                entry.value.detach();
            }
        });
    for (const Slot& slot : displaced) {
        slot.key->release();
        slot.value->release();
    }
    return added;
}

uint32_t BaseDictionary::setDictionary(const PN<BaseDictionary>& other) {
    if (!count(other))
        return removeAllObjects();
    Table table;
    {
        ReadGuard guard(other->lock_);
        table = other->table_.withSlotCount(other->table_.slotCount());
        for (const Slot& slot : table)
            if (!slot.isEmpty()) {
                slot.key->retain();
                slot.value->retain();
            }
    }
    const uint32_t newCount = table.count();
    {
        WriteGuard guard(lock_);
        table_.swap(table);
        ++changes_;
    }
    releaseEntries(table);
    return table.count() + newCount;
}

PN<BaseObject> BaseDictionary::objectForKeyOrInsert(KeyRef key, FunctionRef<PN<BaseObject>()> factory) {
    const BaseImmutableObject* keyObject = key.object();
    if (!keyObject)
        return nullptr;
    if (PN<BaseObject> present = objectForKey(borrow(this), keyObject))
        return present;
    PN<BaseObject> made = factory();
    if (!made)
        return nullptr;

    Entry entry{keyObject->immutableCopy(), made};
    InsertionPlan plan = updateContainer(
        lock_, changes_,
        [&] {
            InsertionPlan insertion;
            if (const Slot* slot = find(entry.key.get())) {
                insertion.present = PN<BaseObject>(slot->value);
                return insertion;
            }
            if (table_.isHalfFull())
                insertion.grownTable = table_.withSlotCount(2 * table_.slotCount());
            insertion.index = locate(insertion.grownTable.slotCount() ? insertion.grownTable : table_, *entry.key);
            return insertion;
        },
        [&](InsertionPlan& insertion) noexcept {
            if (insertion.grownTable.slotCount())
                table_.swap(insertion.grownTable);
            table_.fill(insertion.index, {entry.key.detach(), entry.value.detach()});
        });
    return plan.present ? std::move(plan.present) : std::move(made);
}

namespace {
struct RemovalPlan {
    uint32_t index;
    bool isPresent;
    bool isNeeded() const { return isPresent; }
};
} // namespace

bool BaseDictionary::removeObjectForKey(KeyRef key, const BaseObject* onlyValue) {
    const BaseImmutableObject* keyObject = key.object();
    if (!keyObject)
        return false;
    Slot removed;
    updateContainer(
        lock_, changes_,
        [&] {
            const Slot* slot = find(keyObject);
            if (!slot || (onlyValue && slot->value != onlyValue))
                return RemovalPlan{0, false};
            return RemovalPlan{static_cast<uint32_t>(slot - table_.begin()), true};
        },
        [&](RemovalPlan& plan) noexcept {
            removed = table_[plan.index];
            table_.remove(plan.index);
        });
    if (removed.isEmpty())
        return false;
    removed.key->release();
    removed.value->release();
    return true;
}

uint32_t BaseDictionary::removeAllObjects() {
    return removeAllObjectsCallingBlock([](const NN<BaseImmutableObject>&, const NN<BaseObject>&) {});
}

uint32_t BaseDictionary::removeAllObjectsCallingBlock(
    FunctionRef<void(const NN<BaseImmutableObject>&, const NN<BaseObject>&)> block) {
    const auto plan = updateContainer(
        lock_, changes_,
        [&] { return ReplacementPlan<Table>{table_.count() ? Table(table_.slotCount()) : Table()}; },
        [&](ReplacementPlan<Table>& emptied) noexcept { table_.swap(emptied.table); });
    std::vector<Entry> removed;
    removed.reserve(plan.table.count());
    for (const Slot& slot : plan.table)
        if (!slot.isEmpty())
            removed.push_back({Owned<BaseImmutableObject>::adopt(const_cast<BaseImmutableObject*>(slot.key)),
                               Owned<BaseObject>::adopt(const_cast<BaseObject*>(slot.value))});
    for (const Entry& entry : removed)
        block(entry.key, entry.value);
    return static_cast<uint32_t>(removed.size());
}

PN<BaseObject> BaseDictionary::removeAnyObject(PN<BaseImmutableObject>& key) {
    Slot removed;
    updateContainer(
        lock_, changes_,
        [&] {
            if (!table_.count())
                return RemovalPlan{0, false};
            // The last entry of a run: no other entry has to move when it goes.
            const uint32_t lastSlot = table_.slotCount() - 1;
            uint32_t index = (static_cast<uint16_t>(changes_) * 3u) & lastSlot;
            while (!table_[index].isEmpty())
                index = (index + 1) & lastSlot;
            while (table_[index].isEmpty())
                index = (index - 1) & lastSlot;
            return RemovalPlan{index, true};
        },
        [&](RemovalPlan& plan) noexcept {
            removed = table_[plan.index];
            table_.remove(plan.index);
        });
    key = Owned<BaseImmutableObject>::adopt(const_cast<BaseImmutableObject*>(removed.key));
    return Owned<BaseObject>::adopt(const_cast<BaseObject*>(removed.value));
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
    return table_.count() == otherDictionary.table_.count() &&
           std::all_of(table_.begin(), table_.end(), [&](const Slot& slot) {
               if (slot.isEmpty())
                   return true;
               const Slot* otherSlot = otherDictionary.find(slot.key);
               return otherSlot && isEqualObjects(borrow(slot.value), borrow(otherSlot->value));
           });
}

LiteralString BaseDictionary::getClass() const { return className; }

Owned<BaseObject> BaseDictionary::copy(CopyMode mode) const {
    auto result = makeObject<BaseDictionary>();
    result->initWithDictionary(mode, *this);
    return result;
}
