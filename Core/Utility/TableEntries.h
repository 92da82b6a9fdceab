#pragma once

#include "Core/Utility/LightMutex.h"
#include "Core/Utility/ProbeTable.h"

#include <algorithm>
#include <optional>
#include <vector>

enum class KeyOrder { Table, Sorted };

// The entries of a hashed container for a loop, which holds the container's read lock: in the order of its
// table, or sorted by key. `Entry` is what the loop sees of a slot.
template <class Slot, class Entry>
class TableEntries {
public:
    class Iterator {
    public:
        Iterator(const Slot* slot, const Slot* end) : slot_(slot), end_(end) { skipEmptySlots(); }
        Entry operator*() const { return static_cast<Entry>(*slot_); }
        Iterator& operator++() {
            ++slot_;
            skipEmptySlots();
            return *this;
        }
        bool operator==(const Iterator& other) const { return slot_ == other.slot_; }

    private:
        void skipEmptySlots() {
            while (slot_ != end_ && !slot_->key)
                ++slot_;
        }

        const Slot* slot_;
        const Slot* end_;
    };

    TableEntries() = default; // of a container that is null
    TableEntries(const BaseObject& container, LightMutex& lock, const ProbeTable<Slot>& table, KeyOrder order)
        : container_(&container), guard_(std::in_place, lock), begin_(table.begin()), end_(table.end()) {
        if (order == KeyOrder::Sorted)
            sort();
    }

    Iterator begin() const { return {begin_, end_}; }
    Iterator end() const { return {end_, end_}; }

private:
    void sort() {
        std::copy_if(begin_, end_, std::back_inserter(sorted_), [](const Slot& slot) { return slot.key; });
        std::stable_sort(sorted_.begin(), sorted_.end(), [](const Slot& a, const Slot& b) {
            return BaseObject::compareObjects(borrow(a.key), borrow(b.key)) < 0;
        });
        begin_ = sorted_.data();
        end_ = begin_ + sorted_.size();
    }

    Owned<BaseObject> container_; // may have come as a temporary
    std::optional<ReadGuard> guard_;
    std::vector<Slot> sorted_;
    const Slot* begin_ = nullptr;
    const Slot* end_ = nullptr;
};
