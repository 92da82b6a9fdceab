#include "Core/Utility/BaseAutoreleasePool.h"

#include "Core/Utility/BaseObject.h"
#include "Core/Utility/DebugManager.h"

#include <algorithm>

constinit thread_local BaseAutoreleasePool* BaseAutoreleasePool::innermost_ = nullptr;

BaseAutoreleasePool::~BaseAutoreleasePool() {
    drain();
    innermost_ = outer_;
}

void BaseAutoreleasePool::drain() {
    // A release can add objects to this very pool and so move its storage: nothing is kept over a release.
    for (size_t i = 0; i < inlineCount; ++i) {
        if (!heapEntries_ && inlineEntries_ + i == next_)
            break;
        inlineEntries_[i]->release();
    }
    for (size_t i = 0; heapEntries_ && heapEntries_ + i != next_; ++i)
        heapEntries_[i]->release();
    delete[] heapEntries_;
    heapEntries_ = nullptr;
    next_ = inlineEntries_;
    end_ = inlineEntries_ + inlineCount;
}

void BaseAutoreleasePool::makeRoom() {
    const size_t count = heapEntries_ ? static_cast<size_t>(next_ - heapEntries_) : 0;
    const size_t capacity = std::max<size_t>(16, 2 * count);
    auto** entries = new const BaseObject*[capacity];
    std::copy_n(heapEntries_, count, entries);
    delete[] heapEntries_;
    heapEntries_ = entries;
    next_ = entries + count;
    end_ = entries + capacity;
    // Logged after the storage is consistent again, since the log may use this pool.
    if (count == 1024)
        DebugManager::log(LogLevel::Warning, "Big BaseAutorelease pool detected (>1032 objects)");
    else if (count == 32768)
        DebugManager::log(LogLevel::Error, "Huge BaseAutorelease pool detected (>32776 objects)");
}
