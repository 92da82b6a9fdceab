#pragma once

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/LiteralString.h"
#include "Core/Utility/NotificationThread.h"
#include "Core/Utility/ObjectReference.h"

#include <atomic>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <new>
#include <typeinfo>

class BaseArray;
class BaseDictionary;
class BaseMutableNumber;
class BaseNull;
class BaseNumber;
class BaseString;
class BaseThread;
class FormatBuffer;
class RegExWrapper;
class WeakRefObject;

enum class CopyMode : uint32_t {
    Deep = 0,   // a container's values are copied too
    Shared = 1, // a container's values are shared
};

// The root of every object: a count of owners, and the operations that containers, text forms and services
// rely on. Objects are made by makeObject and deleted by the last reference that lets go; nothing else
// deletes them. Safe to share between threads; what a class adds says how far that holds for it.
class BaseObject {
public:
    static const char className[];

    BaseObject(const BaseObject&) = delete;
    BaseObject& operator=(const BaseObject&) = delete;

    // Equality and order. Containers ask while they hold their locks, so a comparison writes to no container
    // and opens no autorelease pool: the end of a pool can destroy an object whose destructor writes to one.
    //
    // isEqual calls isEqualToSameClass once the classes match.
    virtual bool isEqualToSameClass(const BaseObject& other) const { return this == &other; }
    virtual bool isEqual(const BaseObject& other) const;
    // The order among objects of one class: -1, 0 or 1. The base orders by address.
    virtual int compare(const BaseObject& other) const;
    // The literal that names the class; its address is the identity of the class. A class that others cast to
    // declares `static const char className[]` and defines it in its source file, so that there is one.
    virtual LiteralString getClass() const;
    // This object's text for a format code (TextFormat.h), or the LateInitPlaceholder: no text of its own.
    virtual NN<BaseObject> textForFormat(uint16_t formatCode) const;
    // The same at the end of a buffer, for codes without objectsByReference. Classes of which there are many
    // define their text here, so that containers write them without a string in between.
    virtual void appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const;
    // An object to write in place of this one, or the LateInitPlaceholder: none.
    virtual NN<BaseObject> representation() const;
    virtual void receiveNotification(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                     const PN<BaseObject>& sender);
    // `change` is a value of KeyObserverFlags.
    virtual void observeValueForKeyPath(const NN<BaseString>& keyPath, const PN<BaseObject>& value,
                                        uint16_t change);
    // BaseNull when the class gives no copy. An immutable object answers itself.
    virtual Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const;
    virtual void debugDump() const {}

    // Objects that may be null. Null comes before every object, then the names of the classes decide.
    static bool isEqualObjects(const PN<BaseObject>& a, const PN<BaseObject>& b);
    static int compareObjects(const PN<BaseObject>& a, const PN<BaseObject>& b);
    static bool hasClass(const PN<BaseObject>& object, const char* className);

    // The object's value as another type. Null, and objects that are neither numbers nor strings, give the
    // default. For boolValue only null does, also that of JSON: every other object is true but false, 0 and
    // the texts "false" (in any case) and "0".
    static bool boolValue(const PN<BaseObject>& object, bool defaultValue = false);
    static int32_t intValue(const PN<BaseObject>& object, int32_t defaultValue = 0);
    static int64_t int64Value(const PN<BaseObject>& object, int64_t defaultValue = 0);
    // For values from outside: a finite number, else the default. A boolean is none, and neither is a text,
    // unless texts that hold nothing but a number are accepted.
    enum class NumberTexts : uint8_t { Refuse, Accept };
    static double numberValue(const PN<BaseObject>& object, double defaultValue = NAN,
                              NumberTexts texts = NumberTexts::Refuse);
    // A text may hold a unit and is converted to SI; the default when its dimension is not the expected one.
    static double doubleValue(const PN<BaseObject>& object, double defaultValue = NAN,
                              uint8_t expectedDimension = 0);
    static PN<BaseString> stringValue(const PN<BaseObject>& object,
                                      const PN<BaseString>& defaultValue = nullptr);

    // The object's text in the syntax of a format code (TextFormat.h); null is written like BaseNull.
    static NN<BaseString> toStringWithFormat(const PN<BaseObject>& object, uint16_t formatCode);

    // The name of the run-time type, and the name that messages use for the object's class.
    NN<BaseString> getRTIClass() const;
    NN<BaseString> classDescription() const;

    [[noreturn]] static void throwCastException(const PN<BaseObject>& object,
                                                const std::type_info& expectedType);
    [[noreturn]] static void throwUnexpectedNullException(const char* message = nullptr);

    // Side data that any object can have without being wider for it; each is made at its first use.
    NN<WeakRefObject> getWeakReference() const;
    NN<BaseArray> getSubscriptions() const;
    // The thread for notifications that name none; NotificationThread::Default while nobody has set one.
    NotificationThread getNotificationThread() const;
    void setNotificationThread(NotificationThread thread) const;
    NN<BaseDictionary> getStoredValues() const;
    NN<BaseDictionary> getTimers() const;
    // The compiled expression of a pattern; given one, stores it.
    PN<RegExWrapper> regexpAttachment(const PN<RegExWrapper>& expression = nullptr) const;

    // Objects made and destroyed in the whole process. A thread adds its own counts every 1001 constructions
    // and at flushObjectCounters.
    static void flushObjectCounters();
    static int32_t getConstructorCount();
    static int32_t getDestructorCount();

    // For the references of ObjectReference.h; other code holds references instead of calling these.
    void retain() const {
        if (owners_.load(std::memory_order_relaxed) < immortalOwners)
            owners_.fetch_add(1, std::memory_order_relaxed);
    }
    void release() const;
    // Takes a reference unless the object is being destroyed. Whoever has none of their own may only ask once
    // the object has side data, such as its weak reference: else its last owner lets go without looking.
    bool tryRetain() const;
    // Whether anybody besides one owner holds the object.
    bool hasOtherOwners() const { return owners_.load(std::memory_order_acquire) > 0; }
    bool isDying() const { return owners_.load(std::memory_order_relaxed) < 0; }
    // The object is never destroyed, and threads no longer fight over its count. Before it is shared.
    void makeImmortal() const { owners_.store(immortalOwners, std::memory_order_relaxed); }

    // Room for a variable number of bytes behind an object's own fields.
    struct InlineBytes {
        size_t count;
    };
    static void* operator new(size_t size) { return ::operator new(size); }
    static void* operator new(size_t size, InlineBytes extra) { return ::operator new(size + extra.count); }
    // Without the size, which the compiler would give without the inline bytes.
    static void operator delete(void* memory) { ::operator delete(memory); }
    static void operator delete(void* memory, InlineBytes) { ::operator delete(memory); }

protected:
    BaseObject() {
        if (++threadCounts_.constructions > constructionsBeforeFlush)
            flushObjectCounters();
    }
    virtual ~BaseObject() {
        if (BaseDictionary* attachments = attachments_.load(std::memory_order_acquire))
            releaseAttachments(attachments);
        ++threadCounts_.destructions;
    }

private:
    static constexpr int32_t immortalOwners = 0x40000000;
    static constexpr int32_t dying = std::numeric_limits<int32_t>::min() / 2;
    static constexpr uint32_t constructionsBeforeFlush = 1000;

    struct ThreadCounts {
        uint32_t constructions = 0;
        uint32_t destructions = 0;
    };
    [[gnu::tls_model("initial-exec")]] static constinit thread_local ThreadCounts threadCounts_;

    void destroy() const;
    static void releaseAttachments(BaseDictionary* attachments);
    BaseDictionary& attachments() const;

    mutable std::atomic<BaseDictionary*> attachments_{nullptr};
    // Owners beyond the first; negative while the object is destroyed.
    mutable std::atomic<int32_t> owners_{0};
};

// The one way to make an object; the holder owns it.
template <class T, class... Arguments>
Owned<T> makeObject(Arguments&&... arguments) {
    return Owned<T>::adopt(new T(std::forward<Arguments>(arguments)...));
}
// The same with room for `inlineBytes` behind the object's own fields.
template <class T, class... Arguments>
Owned<T> makeObjectWithInlineBytes(size_t inlineBytes, Arguments&&... arguments) {
    return Owned<T>::adopt(new (BaseObject::InlineBytes{inlineBytes})
                               T(std::forward<Arguments>(arguments)...));
}

// The object as a T, which the caller knows that it is. A temporary is handed on without counting.
template <class T>
PN<T> uncheckedCast(PN<BaseObject> object) {
    return Owned<T>::adopt(static_cast<T*>(Owned<BaseObject>(std::move(object)).detach()));
}

// The object when its class is T by the literal that names it, else null: a typed array passes as a
// BaseArray, a mutable string as a BaseString. Hand over a temporary and nothing is counted.
template <class T>
PN<T> asClass(PN<BaseObject> object) {
    if (!BaseObject::hasClass(object, T::className))
        return nullptr;
    return uncheckedCast<T>(std::move(object));
}
PN<BaseArray> asBaseArray(PN<BaseObject> object);
PN<BaseDictionary> asBaseDictionary(PN<BaseObject> object);
PN<BaseNull> asBaseNull(PN<BaseObject> object);
PN<BaseNumber> asBaseNumber(PN<BaseObject> object);
PN<BaseString> asBaseString(PN<BaseObject> object);

// The object as a T or a class derived from it; throws CastException for null and for other objects.
template <class T>
NN<T> checkedCast(const PN<BaseObject>& object) {
    auto* cast = dynamic_cast<T*>(object.get());
    if (!cast)
        BaseObject::throwCastException(object, typeid(T));
    return NN<T>(*cast);
}

// A copy with the type of its original; throws CastException when the class gives none.
template <class T>
Owned<T> copyOf(const T& object, CopyMode mode = CopyMode::Deep) {
    Owned<BaseObject> copy = object.copy(mode);
    if (!dynamic_cast<T*>(copy.get()))
        BaseObject::throwCastException(copy, typeid(T));
    return Owned<T>::adopt(static_cast<T*>(copy.detach()));
}

inline void BaseObject::release() const {
    const int32_t owners = owners_.load(std::memory_order_acquire);
    // The only owner of an object without side data, hence without a weak reference: nobody can be taking a
    // reference at this moment, so the count needs no atomic change.
    if (owners == 0 && !attachments_.load(std::memory_order_relaxed))
        return destroy();
    if (owners >= immortalOwners)
        return;
    if (owners_.fetch_sub(1, std::memory_order_acq_rel) == 0)
        destroy();
}

inline void ObjectReference::retain(const BaseObject* object) {
    if (object)
        object->retain();
}
inline void ObjectReference::release(const BaseObject* object) {
    if (object)
        object->release();
}
inline void ObjectReference::autorelease(const BaseObject* object) {
    if (!object)
        return;
    BaseAutoreleasePool* const pool = BaseAutoreleasePool::current();
    // A reference that a destructor made to its own object: the pool would drain when the object is gone.
    if (pool && !object->isDying())
        pool->add(object);
    else
        object->release();
}
inline BaseObject* ObjectReference::checked(BaseObject* object) {
    if (!object)
        BaseObject::throwUnexpectedNullException();
    return object;
}
