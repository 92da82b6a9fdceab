#pragma once

#include <concepts>
#include <cstddef>
#include <type_traits>
#include <utility>

// The tool tears constrained constructors and the table below apart.
// clang-format off

class BaseObject;

template <class T>
class NN;
template <class T>
class PN;
template <class T>
class Owned;

// The three references to counted objects. Each holds one reference; copying retains, moving takes over.
//
//   NN<T>     never null     dropping it hands the object to the innermost autorelease pool, so that a
//   PN<T>     possibly null  pointer taken from it stays valid until that pool drains
//   Owned<T>  possibly null  dropping it releases at once: for fields, containers and objects just made
//
// Parameters are `const NN<T>&`, or `const PN<T>&` where null has a meaning; results are `NN<T>` or `PN<T>`.
// docs/Ownership.md tells the whole story.

// The pointer that all three share. Every one of them looks the same in memory, whatever its T, so that one
// can be seen as another without touching the count: passing an Owned<BaseString> as `const PN<BaseObject>&`
// costs nothing. may_alias tells the compiler that this happens.
class [[gnu::may_alias]] ObjectReference {
protected:
    constexpr ObjectReference() = default;
    constexpr explicit ObjectReference(BaseObject* owned) : object_(owned) {}
    ObjectReference(const ObjectReference& other) : object_(other.object_) { retain(object_); }
    ObjectReference(ObjectReference&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ObjectReference& operator=(const ObjectReference&) = delete;
    ~ObjectReference() = default;

    static void retain(const BaseObject* object);
    static void release(const BaseObject* object);
    static void autorelease(const BaseObject* object); // releases at once on a thread without a pool
    static BaseObject* checked(BaseObject* object);    // throws UnexpectedNullException for null

    template <class Reference>
    const Reference& seenAs() const {
        static_assert(sizeof(Reference) == sizeof(ObjectReference));
        return static_cast<const Reference&>(*this);
    }

    BaseObject* object_ = nullptr;

    template <class T>
    friend class NN;
    template <class T>
    friend class PN;
    template <class T>
    friend class Owned;
};

// References convert to those of a base class as constant references, without counting. To make a new
// reference from one, g++ 12 needs constructors beside these conversions, which clang then finds ambiguous.
#ifdef __clang__
#define HALCYRA_NEEDS_COPYING_CONSTRUCTORS false
#else
#define HALCYRA_NEEDS_COPYING_CONSTRUCTORS true
#endif

template <class T, class Base>
concept PointsTo = std::convertible_to<T*, Base*>;
template <class T, class Base>
concept PointsToOther = PointsTo<T, Base> && !std::same_as<T, Base>;
template <class T, class Base>
concept CopiesTo = HALCYRA_NEEDS_COPYING_CONSTRUCTORS && PointsTo<T, Base>;

template <class T>
class [[gnu::may_alias]] PN : public ObjectReference {
public:
    constexpr PN(std::nullptr_t = nullptr) {}
    explicit PN(const T* object) : ObjectReference(asBase(object)) { retain(object_); }
    PN(const PN&) = default;
    PN(PN&&) noexcept = default;
    template <PointsToOther<T> U>
    PN(PN<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    template <PointsTo<T> U>
    PN(NN<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    template <PointsTo<T> U>
    PN(Owned<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    template <CopiesTo<T> U>
        requires PointsToOther<U, T>
    PN(const PN<U>& other) : ObjectReference(other) {}
    template <CopiesTo<T> U>
    PN(const NN<U>& other) : ObjectReference(other) {}
    template <CopiesTo<T> U>
    PN(const Owned<U>& other) : ObjectReference(other) {}
    ~PN() { autorelease(object_); }
    PN& operator=(PN other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    explicit operator bool() const { return object_; }
    T* get() const { return static_cast<T*>(object_); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }

    // The same reference where null is not allowed; throws UnexpectedNullException when it is null.
    const NN<T>& nonNull() const& {
        checked(object_);
        return seenAs<NN<T>>();
    }
    NN<T> nonNull() && { return NN<T>(std::move(*this)); }

    template <class Base>
        requires PointsToOther<T, Base>
    operator const PN<Base>&() const& {
        return seenAs<PN<Base>>();
    }

private:
    static BaseObject* asBase(const T* object) { return const_cast<std::remove_const_t<T>*>(object); }
};

template <class T>
class [[gnu::may_alias]] NN : public ObjectReference {
public:
    explicit NN(const T& object) : ObjectReference(const_cast<T*>(&object)) { retain(object_); }
    NN(const NN&) = default;
    NN(NN&&) noexcept = default;
    template <PointsToOther<T> U>
    NN(NN<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    // An object just made is not null; an empty holder throws UnexpectedNullException.
    template <PointsTo<T> U>
    NN(Owned<U>&& other) : ObjectReference(std::move(other)) {
        checked(object_);
    }
    template <CopiesTo<T> U>
        requires PointsToOther<U, T>
    NN(const NN<U>& other) : ObjectReference(other) {}
    template <CopiesTo<T> U>
    NN(const Owned<U>& other) : ObjectReference(other) {
        checked(object_);
    }
    template <PointsTo<T> U>
    explicit NN(PN<U>&& other) : ObjectReference(std::move(other)) {
        checked(object_);
    }
    ~NN() { autorelease(object_); }
    NN& operator=(NN other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return static_cast<T*>(object_); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }

    template <class Base>
        requires PointsToOther<T, Base>
    operator const NN<Base>&() const& {
        return seenAs<NN<Base>>();
    }
    template <class Base>
        requires PointsTo<T, Base>
    operator const PN<Base>&() const& {
        return seenAs<PN<Base>>();
    }
};

template <class T>
class [[gnu::may_alias]] Owned : public ObjectReference {
public:
    constexpr Owned(std::nullptr_t = nullptr) {}
    explicit Owned(const T* object) : ObjectReference(const_cast<T*>(object)) { retain(object_); }
    Owned(const Owned&) = default;
    Owned(Owned&&) noexcept = default;
    template <PointsToOther<T> U>
    Owned(Owned<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    template <PointsTo<T> U>
    Owned(PN<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    template <PointsTo<T> U>
    Owned(NN<U>&& other) noexcept : ObjectReference(std::move(other)) {}
    template <PointsToOther<T> U>
    Owned(const Owned<U>& other) : ObjectReference(static_cast<const ObjectReference&>(other)) {}
    template <PointsTo<T> U>
    Owned(const PN<U>& other) : ObjectReference(static_cast<const ObjectReference&>(other)) {}
    template <PointsTo<T> U>
    Owned(const NN<U>& other) : ObjectReference(static_cast<const ObjectReference&>(other)) {}
    ~Owned() { release(object_); }
    Owned& operator=(Owned other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a reference that the caller owns.
    static Owned adopt(const T* object) {
        Owned owned;
        owned.object_ = const_cast<T*>(object);
        return owned;
    }
    // Gives up the reference: the caller owns it.
    T* detach() { return static_cast<T*>(std::exchange(object_, nullptr)); }

    explicit operator bool() const { return object_; }
    T* get() const { return static_cast<T*>(object_); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }

    template <class Base>
        requires PointsTo<T, Base>
    operator const PN<Base>&() const& {
        return seenAs<PN<Base>>();
    }
    template <class Base>
        requires PointsTo<T, Base>
    operator const NN<Base>&() const& { // throws UnexpectedNullException when the holder is empty
        checked(object_);
        return seenAs<NN<Base>>();
    }
};

// A plain pointer as a reference argument, without touching the count: `borrow(this)`. The result is valid as
// long as the pointer variable; for a pointer just computed, to the end of the expression. It relies on
// BaseObject being the first base of every class, so that a pointer to the object is one to its BaseObject.
template <class T>
const PN<T>& borrow(const T* const& pointer) {
    static_assert(sizeof(PN<T>) == sizeof(pointer));
    return reinterpret_cast<const PN<T>&>(pointer);
}
template <class T>
const NN<T>& borrowNonNull(const T* const& pointer) {
    static_assert(sizeof(NN<T>) == sizeof(pointer));
    return reinterpret_cast<const NN<T>&>(pointer);
}
