#pragma once

#include "Core/Utility/BaseFunction.h"
#include "Core/Utility/ContainerUpdate.h"
#include "Core/Utility/ProbeTable.h"

#include <vector>

// Whether several threads may use a cache. One that belongs to a single thread also keeps its objects when
// memory runs short.
enum class CacheAccess : uint8_t { AnyThread, OneThread };

// Keeps the objects that a function makes for keys, as many as its capacity. When a new key would exceed it,
// the quarter that was used least recently goes at once. Objects that leave a cache are released after its
// lock is gone. BaseCache gives it types.
class BaseCacheCommon : public BaseObject {
public:
    // May answer null, which is kept like any object.
    using Factory = PN<BaseObject>(const NN<BaseImmutableObject>& key);

    // The capacity is at least 2, so that a full cache holds more than what goes at once.
    BaseCacheCommon(uint32_t capacity, FunctionArgument<Factory> factory,
                    CacheAccess access = CacheAccess::AnyThread);

    // The key's object, made when it is missing, without any lock held. Of two threads that make it at once
    // both get the same.
    PN<BaseObject> objectForKey(const NN<BaseImmutableObject>& key);
    // The same without locks, for CacheAccess::OneThread.
    PN<BaseObject> objectForKeyUnsynchronized(const NN<BaseImmutableObject>& key);
    void removeObjectForKey(const NN<BaseImmutableObject>& key);
    void removeAllObjects();
    NN<BaseDictionary> dictionaryRepresentation() const;

    // BaseObject
    LiteralString getClass() const override;
    NN<BaseObject> representation() const override;

private:
    class Entry;
    struct Slot {
        const BaseImmutableObject* key = nullptr; // the entry's
        const Entry* entry = nullptr;

        void release() const;
    };
    using Table = ProbeTable<Slot>;
    struct Insertion;

    Owned<Entry> find(const BaseImmutableObject& key);
    Owned<Entry> make(const NN<BaseImmutableObject>& key);
    Insertion prepareInsertion(const Entry& entry) const;
    void insert(Insertion& insertion, const Entry& entry) noexcept;
    static PN<BaseObject> finish(const Insertion& insertion, const Entry& made);

    const uint32_t capacity_;
    const Owned<BaseFunction<Factory>> factory_;
    std::atomic<uint64_t> useCounter_{0};

    mutable LightMutex lock_; // guards everything below
    uint64_t changes_ = 0;
    OwningTable<Slot> table_;
};

// A cache of objects of class V by keys of class K.
template <class V, class K>
class BaseCache final : public BaseCacheCommon {
public:
    BaseCache(uint32_t capacity, FunctionArgument<PN<V>(const NN<K>& key)> factory,
              CacheAccess access = CacheAccess::AnyThread)
        : BaseCacheCommon(
              capacity,
              [factory = std::move(factory)](const NN<BaseImmutableObject>& key) {
                  return PN<BaseObject>((*factory)(uncheckedCast<K>(key).nonNull()));
              },
              access) {}

    PN<V> objectForKey(const NN<K>& key) { return uncheckedCast<V>(BaseCacheCommon::objectForKey(key)); }
    PN<V> objectForKeyUnsynchronized(const NN<K>& key) {
        return uncheckedCast<V>(BaseCacheCommon::objectForKeyUnsynchronized(key));
    }
};
