#pragma once

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstdint>
#include <memory>
#include <utility>

// The hash table behind dictionaries, sets, caches and intern pools: open addressing, linear probing, a power of
// two of slots of which at most half are used, so that every search ends at an empty slot. It holds plain slots;
// the container owns the references in them. A Slot has `isEmpty()` and `hash()`.
template <class Slot>
class ProbeTable {
public:
    static constexpr uint32_t notFound = 0xFFFFFFFF;

    ProbeTable() = default;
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
    Slot& operator[](uint32_t index) { return slots_[index]; }
    const Slot& operator[](uint32_t index) const { return slots_[index]; }
    const Slot* begin() const { return slots_.get(); }
    const Slot* end() const { return slots_.get() + slotCount_; }

    // The slot whose entry matches, or the empty slot where it would go.
    template <class Matches>
    uint32_t locate(uint32_t hash, Matches&& matches) const {
        for (uint32_t i = hash & (slotCount_ - 1);; i = (i + 1) & (slotCount_ - 1))
            if (slots_[i].isEmpty() || (slots_[i].hash() == hash && matches(slots_[i])))
                return i;
    }

    // Whether one more entry needs a larger table first.
    bool isHalfFull() const { return 2 * uint64_t{count_} >= slotCount_; }

    // Puts an entry into the empty slot that locate gave for it.
    void fill(uint32_t index, const Slot& entry) {
        assert(slots_[index].isEmpty() && 2 * count_ + 2 <= slotCount_);
        slots_[index] = entry;
        ++count_;
    }
    // Puts an entry that is not in the table yet where it belongs.
    void place(const Slot& entry) {
        fill(locate(entry.hash(), [](const Slot&) { return false; }), entry);
    }

    // The same entries, placed in slot order into a table of another size; with the same size, where they are.
    ProbeTable withSlotCount(uint32_t slotCount) const {
        ProbeTable result(slotCount);
        if (slotCount == slotCount_) {
            std::copy(begin(), end(), result.slots_.get());
            result.count_ = count_;
        } else {
            for (const Slot& slot : *this)
                if (!slot.isEmpty())
                    result.place(slot);
        }
        return result;
    }

    // Empties a slot and places the entries behind it anew, so that each is still found.
    void remove(uint32_t index) {
        slots_[index] = Slot();
        --count_;
        for (uint32_t i = (index + 1) & (slotCount_ - 1); !slots_[i].isEmpty(); i = (i + 1) & (slotCount_ - 1)) {
            const Slot entry = std::exchange(slots_[i], Slot());
            --count_;
            place(entry);
        }
    }

private:
    std::unique_ptr<Slot[]> slots_;
    uint32_t slotCount_ = 0;
    uint32_t count_ = 0;
};
