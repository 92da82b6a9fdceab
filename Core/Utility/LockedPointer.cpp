/*
 * Reads and replaces an object pointer under a lock bit; each lock() here is followed by an
 * unlock() that stores the next address.
 */
#include "Core/Utility/LockedPointer.h"

#include <chrono>
#include <thread>

BaseObject* LockedPointer::lock() {
    constexpr int spins = 100, yields = 1000;
    for (int attempts = 0;; ++attempts) {
        uintptr_t word = word_.load(std::memory_order_relaxed);
        if (!(word & 1) &&
            word_.compare_exchange_weak(word, word | 1, std::memory_order_acquire, std::memory_order_relaxed))
            return reinterpret_cast<BaseObject*>(word);
        // Attempts 0 to 100 retry at once, 101 to 1100 yield, and later ones sleep.
        if (attempts > spins + yields)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        else if (attempts > spins)
            std::this_thread::yield();
    }
}

PN<BaseObject> LockedPointer::get() {
    // A word that is locked while empty is 1, not 0, so this shortcut is not taken and the reader
    // waits.
    if (!word_.load(std::memory_order_acquire))
        return nullptr;
    BaseObject* object = lock();
    const bool isRetained = object && object->tryRetain();
    unlock(object);
    return Owned<BaseObject>::adopt(isRetained ? object : nullptr);
}

Owned<BaseObject> LockedPointer::exchange(Owned<BaseObject> object) {
    BaseObject* previous = lock();
    // The old object is adopted only after unlocking, so its destructor can't run under the lock.
    unlock(object.detach());
    return Owned<BaseObject>::adopt(previous);
}
