#pragma once

#include "Core/Utility/BaseNull.h"
#include "Core/Utility/BaseNumber.h"

#include <algorithm>
#include <concepts>
#include <memory>
#include <vector>

// An array of one or more dimensions in one block of memory, the last dimension contiguous: planes of images,
// tables. One thread at a time changes it.
class BaseMatrixCommon : public BaseObject {
public:
    static const char className[];

    // Drops the old elements; the new ones hold whatever is in the memory.
    void allocate(std::vector<uint64_t> sizes, uint64_t elementSize);

    const std::byte* storage() const { return storage_.get(); }
    uint64_t totalSize() const { return totalSize_; }                 // in bytes
    const std::vector<uint64_t>& sizes() const { return sizes_; }     // elements in each dimension
    const std::vector<uint64_t>& strides() const { return strides_; } // bytes from one index to the next

    // The element at a byte offset.
    virtual double valueAtOffset(uint64_t offset) const = 0;
    virtual NN<BaseObject> objectAtOffset(uint64_t offset) const = 0;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> representation() const override; // arrays in arrays, one level for each dimension

protected:
    explicit BaseMatrixCommon(uint8_t dimensions) : sizes_(dimensions), strides_(dimensions) {}

    std::unique_ptr<std::byte[]> storage_;

private:
    NN<BaseObject> representationFrom(size_t dimension, uint64_t offset) const;

    uint64_t totalSize_ = 0;
    std::vector<uint64_t> sizes_;
    std::vector<uint64_t> strides_;
};

// A matrix of numbers, or of pointers, which have neither a value nor an object.
template <class T, uint8_t dimensions>
class BaseMatrixStorage final : public BaseMatrixCommon {
public:
    BaseMatrixStorage() : BaseMatrixCommon(dimensions) {}
    template <std::integral... Size>
    requires(sizeof...(Size) == dimensions) explicit BaseMatrixStorage(Size... sizes) : BaseMatrixStorage() {
        allocate({static_cast<uint64_t>(sizes)...}, sizeof(T));
    }

    T* data() { return reinterpret_cast<T*>(storage_.get()); }
    const T* data() const { return reinterpret_cast<const T*>(storage_.get()); }
    template <std::integral... Index>
    requires(sizeof...(Index) == dimensions) T& at(Index... indices) {
        return data()[elementIndex(indices...)];
    }
    template <std::integral... Index>
    requires(sizeof...(Index) == dimensions) const T& at(Index... indices) const {
        return data()[elementIndex(indices...)];
    }

    // BaseMatrixCommon
    double valueAtOffset(uint64_t offset) const override {
        if constexpr (std::is_pointer_v<T>)
            return NAN;
        else
            return static_cast<double>(elementAt(offset));
    }
    NN<BaseObject> objectAtOffset(uint64_t offset) const override {
        if constexpr (std::is_pointer_v<T>)
            return BaseNull::sharedInstance();
        else if constexpr (std::is_same_v<T, double>)
            return BaseNumber::numberWithValue(BaseNumber::valueWithDouble(elementAt(offset)));
        else if constexpr (std::is_same_v<T, float>)
            return BaseNumber::numberWithValue(BaseNumber::valueWithFloat(elementAt(offset)));
        else
            return BaseNumber::numberWithValue(BaseNumber::valueWithInteger(elementAt(offset)));
    }

    // BaseObject
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override {
        auto result = makeObject<BaseMatrixStorage>();
        result->allocate(sizes(), sizeof(T));
        std::copy_n(storage(), totalSize(), result->storage_.get());
        return result;
    }

private:
    const T& elementAt(uint64_t offset) const { return data()[offset / sizeof(T)]; }
    template <class... Index>
    uint64_t elementIndex(Index... indices) const {
        uint64_t index = 0;
        size_t dimension = 0;
        ((index = index * sizes()[dimension++] + static_cast<uint64_t>(indices)), ...);
        return index;
    }
};
