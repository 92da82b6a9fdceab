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
    // A packed table has memory only for its entries, in the order of their slots, and a bit for each used
    // slot: a log has millions of dictionaries of a few numbers. A spread one has memory for every slot, and
    // is faster to fill. Large tables are always spread.
    enum class Layout : uint8_t { Packed, Spread };
    static constexpr uint32_t mostPackedSlots = 32;

    ProbeTable() = default; // no slots: not a table yet
    // A packed table has memory for `room` entries at first.
    explicit ProbeTable(uint32_t slotCount, uint32_t room = 0, Layout layout = Layout::Packed)
        : slotCountExponent_(static_cast<uint8_t>(std::countr_zero(slotCount))),
          layout_(slotCount <= mostPackedSlots ? layout : Layout::Spread) {
        assert(slotCount >= 2 && std::has_single_bit(slotCount));
        if (isPacked())
            room_ = static_cast<uint8_t>(std::min(room, slotCount / 2));
        if (const uint32_t size = isPacked() ? room_ : slotCount)
            entries_.reset(new Slot[size]());
    }
    ProbeTable(ProbeTable&& other) noexcept { swap(other); }
    ProbeTable& operator=(ProbeTable&& other) noexcept {
        swap(other);
        return *this;
    }
    void swap(ProbeTable& other) noexcept {
        std::swap(entries_, other.entries_);
        std::swap(usage_, other.usage_);
        std::swap(slotCountExponent_, other.slotCountExponent_);
        std::swap(packedCount_, other.packedCount_);
        std::swap(room_, other.room_);
        std::swap(layout_, other.layout_);
    }

    uint32_t count() const { return isPacked() ? packedCount_ : usage_; }
    uint32_t slotCount() const { return slotCountExponent_ ? lastSlot() + 1 : 0; }
    // The entries in the order of their slots; those of a spread table with the empty slots between them.
    const Slot* begin() const { return entries_.get(); }
    const Slot* end() const { return begin() + (isPacked() ? count() : slotCount()); }

    // A slot, and where its entry lies, or would lie, in memory.
    struct Position {
        uint32_t slot = 0;
        uint32_t index = 0;
        bool isUsed = false;
    };
    // The slot whose entry matches, or the empty slot where it would go.
    template <class Matches>
    [[gnu::always_inline]] Position locate(uint32_t hash, Matches&& matches) const {
        const uint32_t last = lastSlot();
        uint32_t slot = hash & last;
        if (!isPacked()) {
            while (entries_[slot].key && !matches(entries_[slot]))
                slot = (slot + 1) & last;
            return {slot, slot, entries_[slot].key != nullptr};
        }
        uint32_t index = countBits(usage_ & ((1u << slot) - 1));
        while (usage_ >> slot & 1) {
            if (matches(entries_[index]))
                return {slot, index, true};
            slot = (slot + 1) & last;
            index = slot ? index + 1 : 0;
        }
        return {slot, index, false};
    }
    [[gnu::always_inline]] Position locate(const BaseImmutableObject& key) const {
        const uint32_t hash = key.cachedHash();
        return locate(hash, [&](const Slot& slot) {
            return slot.key == &key || (slot.key->cachedHash() == hash && slot.key->isEqual(key));
        });
    }
    // The entry at a position or in a slot; null when the slot is empty.
    const Slot* entryAt(const Position& position) const {
        return position.isUsed ? &entries_[position.index] : nullptr;
    }
    const Slot* entryInSlot(uint32_t slot) const { return entryAt(positionOf(slot)); }
    // The entry of a key; null when there is none, and for a null key.
    const Slot* find(const BaseImmutableObject* key) const { return key ? entryAt(locate(*key)) : nullptr; }

    // Where an entry will go: into this table or, when there is one, into the new table that takes its place.
    // Found while others may still read the table.
    struct Place {
        Position position;
        ProbeTable newTable;
    };
    // A table that is half full gives its place to one of twice the size.
    Place placeFor(const BaseImmutableObject& key) const {
        const uint32_t entryCount = count(), moreRoom = std::max(4u, 2 * entryCount);
        Place place;
        if (2 * uint64_t{entryCount} >= slotCount()) {
            place.newTable = placedAnew(2 * slotCount(), moreRoom, layout_);
        } else {
            place.position = locate(key);
            if (place.position.isUsed || !isPacked() || entryCount < room_)
                return place;
            place.newTable = copy(moreRoom);
        }
        place.position = place.newTable.locate(key);
        return place;
    }
    // Puts the entry there and answers the one that it displaced. Neither allocates nor frees: a table that
    // was replaced is left in `place`.
    Slot put(Place& place, const Slot& entry) noexcept {
        if (place.newTable.slotCount())
            swap(place.newTable);
        return put(place.position, entry);
    }
    // The table has room for the entry.
    Slot put(const Position& position, const Slot& entry) noexcept {
        Slot* const place = &entries_[position.index];
        if (position.isUsed)
            return std::exchange(*place, entry);
        assert(2 * uint64_t{count()} < slotCount() && (!isPacked() || count() < room_));
        if (isPacked()) {
            Slot* const behind = entries_.get() + packedCount_++;
            std::move_backward(place, behind, behind + 1);
            usage_ |= 1u << position.slot;
        } else {
            ++usage_;
        }
        *place = entry;
        return Slot();
    }

    // The same entries in the same slots, with room for so many.
    ProbeTable copy(uint32_t room = 0) const {
        ProbeTable result(slotCount(), std::max(room, count()), layout_);
        std::copy(begin(), end(), result.entries_.get());
        result.usage_ = usage_;
        result.packedCount_ = packedCount_;
        return result;
    }
    // The same entries, placed one by one into an empty table.
    ProbeTable placedAnew(uint32_t slotCount, uint32_t room = 0, Layout layout = Layout::Packed) const {
        ProbeTable result(slotCount, std::max(room, count()), layout);
        for (const Slot& slot : *this)
            if (slot.key)
                result.place(slot);
        return result;
    }
    // Gives the memory of empty slots back, unless the table is large.
    void pack() {
        if (isPacked() || slotCount() > mostPackedSlots)
            return;
        ProbeTable packed(slotCount(), count());
        for (uint32_t slot = 0; slot <= lastSlot(); ++slot)
            if (entries_[slot].key) {
                packed.entries_[packed.packedCount_++] = entries_[slot];
                packed.usage_ |= 1u << slot;
            }
        swap(packed);
    }

    // An entry to remove; without one, nothing is to be done.
    struct Removal {
        const Slot* entry = nullptr;
        bool isNeeded() const { return entry; }
    };
    // Removes the entry and answers it. Those behind it are placed anew, so that each is still found.
    Slot remove(const Removal& removal) noexcept {
        uint32_t slot = slotOf(removal.entry);
        const Slot removed = take(positionOf(slot));
        for (;;) {
            slot = (slot + 1) & lastSlot();
            const Position behind = positionOf(slot);
            if (!behind.isUsed)
                return removed;
            place(take(behind));
        }
    }

private:
    // As std::popcount, which calls a function where a processor may lack the instruction.
    static uint32_t countBits(uint32_t bits) {
        bits -= bits >> 1 & 0x55555555;
        bits = (bits & 0x33333333) + (bits >> 2 & 0x33333333);
        return ((bits + (bits >> 4)) & 0x0F0F0F0F) * 0x01010101 >> 24;
    }

    bool isPacked() const { return layout_ == Layout::Packed; }
    uint32_t lastSlot() const { return (1u << slotCountExponent_) - 1; }
    Position positionOf(uint32_t slot) const {
        if (isPacked())
            return {slot, countBits(usage_ & ((1u << slot) - 1)), (usage_ >> slot & 1) != 0};
        return {slot, slot, entries_[slot].key != nullptr};
    }
    uint32_t slotOf(const Slot* entry) const {
        auto index = static_cast<uint32_t>(entry - begin());
        if (!isPacked())
            return index;
        uint32_t slots = usage_;
        for (; index; --index)
            slots &= slots - 1; // without the first
        return static_cast<uint32_t>(std::countr_zero(slots));
    }

    void place(const Slot& entry) {
        put(locate(entry.key->cachedHash(), [](const Slot&) { return false; }), entry);
    }
    Slot take(const Position& position) {
        Slot* const place = &entries_[position.index];
        const Slot taken = std::exchange(*place, Slot());
        if (isPacked()) {
            std::move(place + 1, entries_.get() + packedCount_--, place);
            usage_ &= ~(1u << position.slot);
        } else {
            --usage_;
        }
        return taken;
    }

    std::unique_ptr<Slot[]> entries_;
    uint32_t usage_ = 0; // of a packed table a bit for each used slot, of a spread one their number
    uint8_t slotCountExponent_ = 0; // 0: no slots
    uint8_t packedCount_ = 0;       // the entries of a packed table
    uint8_t room_ = 0;              // those for which it has memory
    Layout layout_ = Layout::Packed;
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
