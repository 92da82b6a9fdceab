/*
 * Keeps a matrix of any number of dimensions in one block of bytes, with strides that turn indices
 * into byte offsets. allocate() sets sizes, strides and storage together, and comparison and
 * representation rely on their agreement.
 */
#include "Core/Utility/BaseMatrixCommon.h"

#include "Core/Utility/BaseArray.h"

#include <algorithm>
#include <cstring>

const char BaseMatrixCommon::className[] = "BaseMatrix";

void BaseMatrixCommon::allocate(std::vector<uint64_t> sizes, uint64_t elementSize) {
    std::vector<uint64_t> strides(sizes.size());
    uint64_t total = elementSize;
    // Runs from the last dimension to the first: sizes 2 and 3 with elements of 4 bytes give
    // strides 12 and 4, and 24 bytes in all.
    for (size_t dimension = sizes.size(); dimension-- > 0;) {
        strides[dimension] = total;
        // The sizes may come from a file.
        if (__builtin_mul_overflow(total, sizes[dimension], &total))
            throw std::bad_array_new_length();
    }
    // Frees the old block first, so the two never take up memory together.
    storage_.reset();
    // The bytes start out uninitialised and must be filled before they are read.
    storage_ = std::make_unique_for_overwrite<std::byte[]>(total);
    totalSize_ = total;
    sizes_ = std::move(sizes);
    strides_ = std::move(strides);
}

bool BaseMatrixCommon::isEqualToSameClass(const BaseObject& other) const {
    const auto& matrix = static_cast<const BaseMatrixCommon&>(other);
    return sizes_ == matrix.sizes_ && strides_ == matrix.strides_ &&
           std::equal(storage(), storage() + totalSize_, matrix.storage());
}

LiteralString BaseMatrixCommon::getClass() const {
    return className;
}

NN<BaseObject> BaseMatrixCommon::representation() const {
    return representationFrom(0, 0);
}

NN<BaseObject> BaseMatrixCommon::representationFrom(size_t dimension, uint64_t offset) const {
    // All indices are applied, so the offset is that of one element.
    if (dimension == sizes_.size())
        return objectAtOffset(offset);
    Owned<BaseArray> result = makeObject<BaseArray>(static_cast<uint32_t>(sizes_[dimension]));
    for (uint64_t i = 0; i < sizes_[dimension]; ++i) {
        // Frees the temporaries of each round at once, so they do not pile up over a large matrix.
        BaseAutoreleasePool pool;
        result->addObject(representationFrom(dimension + 1, offset + i * strides_[dimension]));
    }
    return result;
}
