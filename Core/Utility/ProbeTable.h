#pragma once

#include "Core/Utility/BaseImmutableObject.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstdint>
#include <memory>
#include <utility>

// The hash table behind dictionaries, sets, caches and intern pools: open addressing, linear probing, a power
// of two of slots of which at most half are used, so that every search ends at an empty slot.
//
// A Slot is a plain struct with a field `key`, a pointer to an immutable object that is null in an empty
// slot, and a function `release()` for an entry's references. A ProbeTable does not own these: it may hold
// the entries of another table while it is prepared to take its place. An OwningTable does.
template <class Slot>
class ProbeTable {
public:
    ProbeTable() = default; // no slots: not a table yet
    explicit ProbeTable(uint32_t slotCount) : slots_(new Slot[slotCount]()), slotCount_(slotCount) {
        assert(std::has_single_bit(slotCount));
    }
    ProbeTable(ProbeTable&& other) noexcept { swap(other); }
    ProbeTable& operator=(ProbeTable&& other) noexcept {
        swap(other);
        return *this;
    }
    void swap(ProbeTable& other) noexcept {
        std::swap(slots_, other.slots_);
        std::swap(slotCount_, other.slotCount_);
        std::swap(count_, other.count_);
    }

    uint32_t count() const { return count_; }
    uint32_t slotCount() const { return slotCount_; }
    const Slot& operator[](uint32_t index) const { return slots_[index]; }
    // All slots, the empty ones too.
    const Slot* begin() const { return slots_.get(); }
    const Slot* end() const { return slots_.get() + slotCount_; }

    // The slot whose entry matches, or the empty slot where it would go.
    template <class Matches>
    uint32_t locate(uint32_t hash, Matches&& matches) const {
        for (uint32_t i = hash & (slotCount_ - 1);; i = next(i))
            if (!slots_[i].key || matches(slots_[i]))
                return i;
    }
    uint32_t locate(const BaseImmutableObject& key) const {
        const uint32_t hash = key.cachedHash();
        return locate(hash, [&](const Slot& slot) {
            return slot.key == &key || (slot.key->cachedHash() == hash && slot.key->isEqual(key));
        });
    }
    // The entry of a key; null when there is none, and for a null key.
    const Slot* find(const BaseImmutableObject* key) const {
        if (!key)
            return nullptr;
        const Slot& slot = slots_[locate(*key)];
        return slot.key ? &slot : nullptr;
    }

    // Where an entry will go: into this table or, when there is one, into the new table that takes its place.
    // Found while others may still read the table.
    struct Place {
        uint32_t index = 0;
        ProbeTable newTable;
    };
    // A table that is half full gives its place to one of twice the size.
    Place placeFor(const BaseImmutableObject& key) const {
        Place place;
        if (2 * uint64_t{count_} >= slotCount_)
            place.newTable = placedAnew(2 * slotCount_);
        place.index = (place.newTable.slotCount_ ? place.newTable : *this).locate(key);
        return place;
    }
    // Puts the entry there and answers the one that it displaced. Neither allocates nor frees: a table that
    // was replaced is left in `place`.
    Slot put(Place& place, const Slot& entry) noexcept {
        if (place.newTable.slotCount_)
            swap(place.newTable);
        return put(place.index, entry);
    }
    Slot put(uint32_t index, const Slot& entry) noexcept {
        count_ += !slots_[index].key;
        assert(2 * uint64_t{count_} <= slotCount_);
        return std::exchange(slots_[index], entry);
    }

    // The same entries in the same slots.
    ProbeTable copy() const {
        ProbeTable result(slotCount_);
        std::copy(begin(), end(), result.slots_.get());
        result.count_ = count_;
        return result;
    }
    // The same entries, placed one by one into an empty table.
    ProbeTable placedAnew(uint32_t slotCount) const {
        ProbeTable result(slotCount);
        for (const Slot& slot : *this)
            if (slot.key)
                result.place(slot);
        return result;
    }

    // An entry to remove; without one, nothing is to be done.
    struct Removal {
        const Slot* entry = nullptr;
        bool isNeeded() const { return entry; }
    };
    // Removes the entry and answers it. Those behind it are placed anew, so that each is still found.
    Slot remove(const Removal& removal) noexcept {
        const auto index = static_cast<uint32_t>(removal.entry - begin());
        const Slot removed = take(index);
        for (uint32_t i = next(index); slots_[i].key; i = next(i))
            place(take(i));
        return removed;
    }

private:
    uint32_t next(uint32_t index) const { return (index + 1) & (slotCount_ - 1); }
    void place(const Slot& entry) {
        put(locate(entry.key->cachedHash(), [](const Slot&) { return false; }), entry);
    }
    Slot take(uint32_t index) {
        --count_;
        return std::exchange(slots_[index], Slot());
    }

    std::unique_ptr<Slot[]> slots_;
    uint32_t slotCount_ = 0;
    uint32_t count_ = 0;
};

// A table that releases its entries when it ends: a container's own, and one that is swapped with it.
template <class Slot>
class OwningTable : public ProbeTable<Slot> {
public:
    using ProbeTable<Slot>::ProbeTable;
    explicit OwningTable(ProbeTable<Slot> entries) : ProbeTable<Slot>(std::move(entries)) {}
    OwningTable(OwningTable&&) = default;
    ~OwningTable() {
        for (const Slot& slot : *this)
            if (slot.key)
                slot.release();
    }

    // As a plan (ContainerUpdate.h) to empty a container: a table to take its table's place.
    static OwningTable emptyTableFor(const ProbeTable<Slot>& table) {
        return table.count() ? OwningTable(table.slotCount()) : OwningTable();
    }
    bool isNeeded() const { return this->slotCount(); }
};
