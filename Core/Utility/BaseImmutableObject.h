#pragma once

#include "Core/Utility/BaseObject.h"

// The base of values that serve as keys of dictionaries and members of sets: strings, numbers, buffers,
// colours, dates. Equal values of one class have equal hashes.
class BaseImmutableObject : public BaseObject {
public:
    // The hash, computed once; never 0.
    uint32_t cachedHash() const {
        const uint32_t known = hash_.load(std::memory_order_relaxed);
        return known ? known : computeHash();
    }

    virtual uint32_t hash() const = 0;
    // The value as an object that never changes: itself unless it is a mutable one.
    virtual NN<BaseImmutableObject> immutableCopy() const { return NN<BaseImmutableObject>(*this); }
    virtual NN<BaseImmutableObject> mutableCopy() const { return NN<BaseImmutableObject>(*this); }

    // BaseObject
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override { return Owned<BaseObject>(this); }

protected:
    // For mutable values, after every change.
    void forgetHash() { hash_.store(0, std::memory_order_relaxed); }

private:
    uint32_t computeHash() const;

    mutable std::atomic<uint32_t> hash_{0}; // 0: not computed yet
};

// The 32-bit hash of byte strings behind every hashed container. It decides the order in which the entries of
// a dictionary reach the host: MurmurHash3 (x86, 32 bits, seed 0) with blocks read most significant byte
// first. Never 0.
uint32_t hashBytes(const void* bytes, size_t length);

// An object, compared by address, as a key.
class ImmutableObjectWrapper final : public BaseImmutableObject {
public:
    explicit ImmutableObjectWrapper(const void* pointer) : pointer_(pointer) {}

    const void* pointer() const { return pointer_; }

    // BaseImmutableObject
    uint32_t hash() const override { return hashBytes(&pointer_, sizeof(pointer_)); }

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override;
    LiteralString getClass() const override;

private:
    const void* const pointer_;
};
