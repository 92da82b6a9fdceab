#pragma once

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseNull.h"

#include <span>

// A growing list of plain values of one type. Its text is that of null, so that what it holds, such as the
// addresses of a call stack, is never written into JSON.
template <class T>
class DynamicArray final : public BaseMutableBuffer {
public:
    explicit DynamicArray(std::span<const T> items = {})
        : BaseMutableBuffer(items.data(), items.size_bytes()) {}

    void add(const T& item) { appendBytes(&item, sizeof(item)); }
    std::span<const T> items() const { return {reinterpret_cast<const T*>(bytes_), length_ / sizeof(T)}; }

    // BaseObject
    NN<BaseObject> textForFormat(uint16_t formatCode) const override {
        return BaseNull::sharedInstance()->textForFormat(formatCode);
    }
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override {
        return makeObject<DynamicArray>(items());
    }
};
