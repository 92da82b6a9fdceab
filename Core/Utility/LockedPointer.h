#pragma once

#include "Core/Utility/BaseObject.h"

// A pointer to an object that threads read and replace, in one word: bit 0 is a spin lock, free in every
// address. It owns nothing by itself; whoever locks it decides what the change means for references. Nothing
// is released and nothing called while it is locked, but for the factory of a LazyStaticPointer.
class LockedPointer {
public:
    constexpr explicit LockedPointer(std::nullptr_t = nullptr) {}
    explicit LockedPointer(const BaseObject* object) : word_(reinterpret_cast<uintptr_t>(object)) {}

    // Locks the word and answers the object. Waits, in the end asleep, while another thread holds the lock.
    BaseObject* lock();
    // Stores the object and unlocks.
    void unlock(const BaseObject* object) {
        word_.store(reinterpret_cast<uintptr_t>(object), std::memory_order_release);
    }
    // The object with a reference taken while the word was locked; null when there is none or it is dying.
    PN<BaseObject> get();
    // Stores the object, which the word owns from now on, and answers the one that it owned before.
    Owned<BaseObject> exchange(Owned<BaseObject> object);

private:
    std::atomic<uintptr_t> word_{0};
};

// A field that holds an object and that any thread may read while another replaces it.
template <class T>
class AtomicObjectPointer {
public:
    constexpr AtomicObjectPointer() = default;
    ~AtomicObjectPointer() { pointer_.exchange(nullptr); }

    PN<T> get() const { return uncheckedCast<T>(pointer_.get()); }
    void set(const PN<T>& object) { pointer_.exchange(object); }

private:
    mutable LockedPointer pointer_;
};

// A shared object made on first use by a factory; a variable of static storage. It is never destroyed, since
// other threads may still use it while the process exits. If the factory throws, the next caller tries again.
// A factory that asks for its own object would wait for itself.
template <class T>
class LazyStaticPointer {
public:
    using Factory = Owned<T> (*)();

    constexpr explicit LazyStaticPointer(Factory factory) : factory_(factory) {}

    NN<T> get() {
        if (PN<BaseObject> object = pointer_.get())
            return uncheckedCast<T>(std::move(object)).nonNull();
        return create();
    }
    // Makes the object, unless another thread has made it meanwhile.
    NN<T> create();
    PN<T> getIfExists() { return uncheckedCast<T>(pointer_.get()); }
    void reset() { pointer_.exchange(nullptr); }
    void set(const PN<T>& object) { pointer_.exchange(object); }

private:
    LockedPointer pointer_;
    const Factory factory_;
};

template <class T>
NN<T> LazyStaticPointer<T>::create() {
    BaseObject* present = pointer_.lock();
    if (!present) {
        try {
            BaseAutoreleasePool pool;
            present = factory_().detach();
        } catch (...) {
            pointer_.unlock(nullptr);
            throw;
        }
    }
    NN<T> result(static_cast<T&>(*present));
    pointer_.unlock(present);
    return result;
}
