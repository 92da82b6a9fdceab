#pragma once

#include "Core/Utility/ContainerUpdate.h"
#include "Core/Utility/KeyRef.h"
#include "Core/Utility/TableEntries.h"

#include <vector>

// A set of values, at most one of each. It holds immutable copies, so a mutable string can go on changing
// after it was added. Safe to share between threads; objects that leave a set are released after its lock is
// gone. Null is in no set.
class BaseSet : public BaseObject {
public:
    using ObjectList = std::vector<Owned<BaseImmutableObject>>;
    static const char className[];

    BaseSet() : table_(16) {}
    // With these objects; nulls and repetitions are left out.
    explicit BaseSet(const ObjectList& objects);

    static uint32_t count(const PN<BaseSet>& set);
    static bool containsObject(const PN<BaseSet>& set, KeyRef object);
    // The objects for a loop: `for (const auto& object : BaseSet::objects(set))`. The loop holds the read
    // lock, so its body must not write to this set.
    template <class T = BaseImmutableObject>
    static auto objects(const PN<BaseSet>& set, KeyOrder order = KeyOrder::Table);

    bool addObject(KeyRef object); // false when an equal one is there
    bool removeObject(KeyRef object);
    uint32_t removeAllObjects();
    // Empties the set and then calls the function on each object in a pool of its own.
    uint32_t removeAllObjectsWithCallback(FunctionRef<void(const NN<BaseImmutableObject>&)> callback);

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

protected:
    ObjectList retainedObjects(KeyOrder order = KeyOrder::Table) const;
    // The object with that hash that matches; null when there is none.
    PN<BaseImmutableObject> findObject(uint32_t hash,
                                       FunctionRef<bool(const BaseImmutableObject&)> matches) const;

private:
    struct Slot {
        const BaseImmutableObject* key = nullptr;

        void release() const { key->release(); }
        template <class T>
        explicit operator const NN<T>&() const {
            return reinterpret_cast<const NN<T>&>(key);
        }
    };
    using Table = ProbeTable<Slot>;

    mutable LightMutex lock_; // guards everything below
    uint64_t changes_ = 0;
    OwningTable<Slot> table_;
};

template <class T>
auto BaseSet::objects(const PN<BaseSet>& set, KeyOrder order) {
    using Objects = TableEntries<Slot, const NN<T>&>;
    return set ? Objects(*set, set->lock_, set->table_, order) : Objects();
}

// A set whose objects are all of class T, by convention.
template <class T>
class BaseTypedSet : public BaseSet {
public:
    using BaseSet::BaseSet;

    static auto objects(const PN<BaseTypedSet>& set, KeyOrder order = KeyOrder::Table) {
        return BaseSet::objects<T>(set, order);
    }

    // BaseObject
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override {
        return makeObject<BaseTypedSet>(retainedObjects());
    }
};
