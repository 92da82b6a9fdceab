#pragma once

#include <cstddef>
#include <cstdint>

class BaseObject;

// Collects references that were dropped, and releases them when it ends, so that an object taken from a
// dropped NN or PN stays valid until then. A local variable: it is the innermost pool of its thread while it
// lives, and pools end in the reverse order of their beginning. Costs nothing on the heap before its ninth
// object.
class BaseAutoreleasePool {
public:
    BaseAutoreleasePool() noexcept : outer_(innermost_) { innermost_ = this; }
    ~BaseAutoreleasePool();
    BaseAutoreleasePool(const BaseAutoreleasePool&) = delete;
    BaseAutoreleasePool& operator=(const BaseAutoreleasePool&) = delete;

    // Takes over one reference to the object.
    void add(const BaseObject* object) {
        if (next_ == end_)
            makeRoom();
        *next_++ = object;
    }

    // Releases everything in the order it was added, also what the releases themselves add. The pool stays.
    void drain();

    // The calling thread's innermost pool; null when it has none.
    static BaseAutoreleasePool* current() { return innermost_; }

private:
    static constexpr size_t inlineCount = 8;

    void makeRoom();

    // Read at every dropped reference, hence the fastest kind of thread-local access.
    [[gnu::tls_model("initial-exec")]] static constinit thread_local BaseAutoreleasePool* innermost_;

    BaseAutoreleasePool* const outer_;
    const BaseObject** heapEntries_ = nullptr; // the objects from the ninth on
    const BaseObject** next_ = inlineEntries_;
    const BaseObject** end_ = inlineEntries_ + inlineCount;
    const BaseObject* inlineEntries_[inlineCount];
};
