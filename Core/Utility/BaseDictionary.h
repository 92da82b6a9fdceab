#pragma once

#include "Core/Utility/BaseKeyPathStorageObject.h"
#include "Core/Utility/ContainerUpdate.h"
#include "Core/Utility/KeyRef.h"
#include "Core/Utility/TableEntries.h"
#include "Core/Utility/ValueRef.h"

#include <initializer_list>
#include <vector>

// The map of the engine, from immutable keys to objects: JSON objects, parameters, results, settings. Safe to
// share between threads. Entries come in the order of the hash table unless sorted keys are asked for; that
// order reaches the host, so the hash, the probing and the table sizes are part of the interface.
//
// Reading works on a dictionary that may be null: `BaseDictionary::stringForKey(parameters, "name")`. Objects
// that leave a dictionary are released after its lock is gone.
class BaseDictionary : public BaseKeyPathStorageObject {
public:
    static const char className[];

    // A key and its value as an argument: `{"depth", 12.5}`.
    struct Pair {
        KeyRef key;
        ValueRef value;
    };

    // Empty, with twice the next power of two at or above the hint as slots: 16 when nothing is said.
    explicit BaseDictionary(uint32_t capacityHint = 8);
    // With the entries of a builder, which is empty afterwards.
    class Builder;
    explicit BaseDictionary(Builder& entries);
    // With the source's entries; CopyMode::Deep copies their values.
    BaseDictionary(CopyMode mode, const BaseDictionary& source);

    // A dictionary of the given pairs: `dictionaryWithKeysAndValues({{"name", name}, {"depth", 12.5}})`. A
    // null value leaves its key out; of equal keys the first counts.
    static Owned<BaseDictionary> dictionaryWithKeysAndValues(std::initializer_list<Pair> pairs);

    // Reading. A null dictionary, a null key and an absent key answer the default.
    static uint32_t count(const PN<BaseDictionary>& dictionary);
    static PN<BaseObject> objectForKey(const PN<BaseDictionary>& dictionary, KeyRef key);
    // The same without the null of JSON, which hosts may write for what they don't know.
    static PN<BaseObject> knownObjectForKey(const PN<BaseDictionary>& dictionary, KeyRef key);
    static bool boolForKey(const PN<BaseDictionary>& dictionary, KeyRef key, bool defaultValue = false);
    static int32_t intForKey(const PN<BaseDictionary>& dictionary, KeyRef key, int32_t defaultValue = 0);
    static int64_t int64ForKey(const PN<BaseDictionary>& dictionary, KeyRef key, int64_t defaultValue = 0);
    static double doubleForKey(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue = NAN,
                               uint8_t expectedDimension = 0);
    // For values from outside: a finite number, else the default (BaseObject::numberValue).
    static double numberForKey(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue = NAN,
                               NumberTexts texts = NumberTexts::Refuse);
    static PN<BaseString> stringForKey(const PN<BaseDictionary>& dictionary, KeyRef key);
    static PN<BaseString> stringForKeyWithDefault(const PN<BaseDictionary>& dictionary, KeyRef key,
                                                  const PN<BaseString>& defaultValue);
    // The value when it is a dictionary or an array; else null.
    static PN<BaseDictionary> dictionaryForKey(const PN<BaseDictionary>& dictionary, KeyRef key);
    static PN<BaseArray> arrayForKey(const PN<BaseDictionary>& dictionary, KeyRef key);
    // For lists from outside: the items of one kind in their order; none when the value is no array.
    static std::vector<Owned<BaseDictionary>> dictionariesForKey(const PN<BaseDictionary>& dictionary,
                                                                 KeyRef key);
    static std::vector<Owned<BaseString>> stringsForKey(const PN<BaseDictionary>& dictionary, KeyRef key);
    static NN<BaseTypedArray<BaseImmutableObject>> allKeys(const PN<BaseDictionary>& dictionary);
    static NN<BaseStringArray> allKeyStrings(const PN<BaseDictionary>& dictionary,
                                             KeyOrder order = KeyOrder::Table);
    static void addAllValuesToArray(const PN<BaseDictionary>& dictionary, const NN<BaseArray>& array);

    // The entries for a loop: `for (const auto& [key, value] : BaseDictionary::entries(dictionary))`. The
    // loop holds the read lock, so its body must not write to this dictionary.
    static auto entries(const PN<BaseDictionary>& dictionary, KeyOrder order = KeyOrder::Table);

    // Writing. Answers a code of KeyObserverFlags; a null value removes the key, a null key is refused.
    uint32_t setObjectForKey(const ValueRef& value, KeyRef key);
    uint32_t setDoubleForKey(double value, KeyRef key, uint8_t dimension = 0); // NaN removes the key
    // Stores all pairs at once; null values are skipped, of equal keys the last counts. Answers how many were
    // new.
    uint32_t setObjectsForKeys(std::initializer_list<Pair> pairs);
    uint32_t addEntriesFromDictionary(const PN<BaseDictionary>& other);
    // Takes the other's entries in the other's table order. Answers the old count plus the new count.
    uint32_t setDictionary(const PN<BaseDictionary>& other);
    // The value for the key, made by the factory, without any lock held, when there is none. Of two threads
    // that make it at once both get the same. A null from the factory stores nothing.
    PN<BaseObject> objectForKeyOrInsert(KeyRef key, FunctionRef<PN<BaseObject>()> factory);
    // With `onlyValue`, only while that very object is the value.
    bool removeObjectForKey(KeyRef key, const BaseObject* onlyValue = nullptr);
    uint32_t removeAllObjects();
    uint32_t removeAllObjectsCallingBlock(
        FunctionRef<void(const NN<BaseImmutableObject>& key, const NN<BaseObject>& value)> block);
    // Removes one entry and answers its value; null when empty.
    PN<BaseObject> removeAnyObject(PN<BaseImmutableObject>& key);
    // From now on replacing a value by an equal one answers Unchanged.
    void reportEqualReplacements() { reportsEqualReplacements_.store(true, std::memory_order_relaxed); }

    // Indented JSON with sorted keys, by atomic replacement of the file.
    bool writeToFile(const NN<BaseString>& path) const;

    // BaseKeyPathStorageObject
    uint32_t setValueForKey(const PN<BaseObject>& value, const NN<BaseString>& key) override;
    PN<BaseObject> valueForKey(const NN<BaseString>& key) const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const final;
    void appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    struct Slot {
        const BaseImmutableObject* key = nullptr;
        const BaseObject* value = nullptr;

        void release() const {
            key->release();
            value->release();
        }
    };
    using Table = ProbeTable<Slot>;
    // What a loop sees of a slot.
    struct Entry {
        const NN<BaseImmutableObject>& key;
        const NN<BaseObject>& value;

        explicit Entry(const Slot& slot) : key(borrowNonNull(slot.key)), value(borrowNonNull(slot.value)) {}
    };
    // An entry outside the table, with its references.
    struct OwnedEntry {
        Owned<BaseImmutableObject> key;
        Owned<BaseObject> value;

        static OwnedEntry adopt(const Slot& slot) {
            return {Owned<BaseImmutableObject>::adopt(slot.key), Owned<BaseObject>::adopt(slot.value)};
        }
    };
    struct InsertionPlan;

    // With memory for `room` entries.
    BaseDictionary(uint32_t slotCount, uint32_t room) : table_(slotCount, room) {}
    static uint32_t slotCountFor(uint32_t capacity);
    static uint32_t slotCountToAdd(uint32_t slotCount, uint64_t count);

    void addToNewTable(OwnedEntry entry);
    uint32_t storeEntries(std::vector<OwnedEntry>& entries, size_t pairCount);
    std::vector<OwnedEntry> retainedEntries(KeyOrder order = KeyOrder::Table) const;
    bool appendPlainEntries(FormatBuffer& buffer, uint16_t formatCode) const;

    std::atomic<bool> reportsEqualReplacements_{false};
    mutable LightMutex lock_; // guards everything below
    uint64_t changes_ = 0;
    OwningTable<Slot> table_;
};

inline auto BaseDictionary::entries(const PN<BaseDictionary>& dictionary, KeyOrder order) {
    using Entries = TableEntries<Slot, Entry>;
    return dictionary ? Entries(*dictionary, dictionary->lock_, dictionary->table_, order) : Entries();
}

// The entries of a dictionary that nobody else can see yet: they are stored without any lock. They lie in the
// same slots as if they had been stored into a dictionary.
class BaseDictionary::Builder {
public:
    Builder() : table_(slotCountFor(8), 0, Table::Layout::Spread) {}

    uint32_t count() const { return table_.count(); }
    // As BaseDictionary::setObjectForKey, for an immutable key; answers whether the key was new.
    bool setObjectForKey(Owned<BaseObject> value, Owned<BaseImmutableObject> key);
    // As if a new dictionary had taken the entries by addEntriesFromDictionary.
    void copyToNewTable();

private:
    friend class BaseDictionary;
    OwningTable<Slot> table_;
};

// A dictionary whose values are all of class V and its keys of class K, by convention.
template <class V, class K = BaseString>
class BaseTypedDictionary final : public BaseDictionary {
public:
    using BaseDictionary::BaseDictionary;

    static PN<V> objectForKey(const PN<BaseTypedDictionary>& dictionary, KeyRef key) {
        return uncheckedCast<V>(BaseDictionary::objectForKey(dictionary, key));
    }

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override {
        return makeObject<BaseTypedDictionary>(mode, *this);
    }
};

inline PN<BaseDictionary> asBaseDictionary(PN<BaseObject> object) {
    return asClass<BaseDictionary>(std::move(object));
}
