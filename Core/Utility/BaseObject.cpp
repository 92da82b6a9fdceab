/*
 * Carries the lifetime of counted objects, the side data they can grow, their equality and order,
 * and the reading of possibly null objects as plain values. Side data lives in one dictionary per
 * object, installed by attachments() at first need and taken down by releaseAttachments() when the
 * base destructor runs. Its presence also changes how the last owner lets go: release() skips the
 * atomic decrement only for an object without it. Conversions tell classes apart by the address
 * that getClass() returns, so a subclass that keeps the inherited literal is treated as that
 * class.
 */
#include "Core/Utility/BaseObject.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/BaseException.h"
#include "Core/Utility/BaseNull.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"
#include "Core/Utility/NotificationThread.h"
#include "Core/Utility/RegExWrapper.h"
#include "Core/Utility/TextFormat.h"
#include "Core/Utility/WeakRefObject.h"
#include "Platform/NumberText.h"
#include "Platform/RuntimeTypeName.h"

#include <cstring>

const char BaseObject::className[] = "BaseObject";
constinit thread_local BaseObject::ThreadCounts BaseObject::threadCounts_;

// Life and death

namespace {
// Totals of the process. A thread's work shows here after its next flush; until then they can lag
// by up to 1000 constructions for that thread.
std::atomic<int32_t> constructorCount{0};
std::atomic<int32_t> destructorCount{0};
} // namespace

// The constructor calls this once the thread's count passes 1000. Destructions trigger nothing
// themselves and wait for the next flush. Zero counts are skipped to spare a write to an atomic
// that all threads share.
void BaseObject::flushObjectCounters() {
    if (threadCounts_.constructions)
        constructorCount += static_cast<int32_t>(threadCounts_.constructions);
    if (threadCounts_.destructions)
        destructorCount += static_cast<int32_t>(threadCounts_.destructions);
    threadCounts_ = {};
}

int32_t BaseObject::getConstructorCount() {
    return constructorCount;
}
int32_t BaseObject::getDestructorCount() {
    return destructorCount;
}

// The count leaves out the first owner, so 0 still means one owner and may be raised to 1; only
// negative values refuse. A failed exchange reloads owners and the loop looks at the sign again,
// so an object that began to die in between is not revived. An immortal one is answered without a
// write.
bool BaseObject::tryRetain() const {
    int32_t owners = owners_.load(std::memory_order_relaxed);
    while (owners >= 0)
        if (owners >= immortalOwners ||
            owners_.compare_exchange_weak(owners, owners + 1, std::memory_order_relaxed))
            return true;
    return false;
}

// With dying at -1073741824, a retain inside a destructor gives -1073741823 and the matching
// release finds that instead of 0, so destroy() is not entered twice.
void BaseObject::destroy() const {
    // Far below zero, so that a reference to itself that a destructor makes and drops does no harm.
    owners_.store(dying, std::memory_order_relaxed);
    // Derived destructors run first and can still use the side data; ~BaseObject then hands it to
    // releaseAttachments().
    delete this;
}

// Takes over the reference that attachments() detached. The pool is declared first and so ends
// last, after the dictionary is let go: what is autoreleased on the way is released before the
// destructor goes on.
void BaseObject::releaseAttachments(BaseDictionary* attachments) {
    BaseAutoreleasePool pool;
    const auto owned = Owned<BaseDictionary>::adopt(attachments);
    if (const PN<WeakRefObject> reference =
            uncheckedCast<WeakRefObject>(BaseDictionary::objectForKey(owned, "_WeakReference"))) {
        // Others may hold the weak reference longer than the dictionary does, so it must drop its
        // target before the memory is freed.
        reference->forgetTarget();
        // Subscriptions are withdrawn through the weak reference, because the derived parts of the
        // object are already destroyed here.
        const PN<BaseArray> names = BaseDictionary::arrayForKey(owned, "_Subscriptions");
        if (names && FoundationHooks::unsubscribe)
            for (const auto& name : BaseArray::items(names))
                if (hasClass(name, BaseString::className))
                    FoundationHooks::unsubscribe(reference.nonNull(), static_cast<BaseString&>(*name));
    }
}

// Attachments

BaseDictionary& BaseObject::attachments() const {
    // Acquire pairs with the exchange below: a thread that sees the pointer also sees the
    // dictionary fully built.
    if (BaseDictionary* present = attachments_.load(std::memory_order_acquire))
        return *present;
    Owned<BaseDictionary> made = makeObject<BaseDictionary>();
    BaseDictionary* installed = nullptr;
    // Two threads may each build a dictionary. For the slower one the exchange fails and fills
    // installed with the winner's pointer; its own spare is released as made leaves scope.
    if (!attachments_.compare_exchange_strong(installed, made.get(), std::memory_order_acq_rel))
        return *installed;
    // From here on the field owns this reference.
    return *made.detach();
}

namespace {
// The value under the key, a T made with the arguments at its first use.
template <class T, class... Arguments>
NN<T> attachment(BaseDictionary& attachments, KeyRef key, const Arguments&... arguments) {
    const auto make = [&] { return PN<BaseObject>(makeObject<T>(arguments...)); };
    // The cast is unchecked, so a key must keep to one type: whatever is stored under "_Timers"
    // has to be a BaseDictionary.
    return uncheckedCast<T>(attachments.objectForKeyOrInsert(key, make)).nonNull();
}
} // namespace

// Asking for it also installs the side data, which moves release() from its shortcut to the atomic
// decrement that tryRetain() depends on.
NN<WeakRefObject> BaseObject::getWeakReference() const {
    return attachment<WeakRefObject>(attachments(), "_WeakReference", this);
}

NN<BaseArray> BaseObject::getSubscriptions() const {
    return attachment<BaseArray>(attachments(), "_Subscriptions");
}

// Reads the field directly instead of through attachments(), so that merely asking does not create
// a dictionary.
NotificationThread BaseObject::getNotificationThread() const {
    BaseDictionary* present = attachments_.load(std::memory_order_acquire);
    return static_cast<NotificationThread>(BaseDictionary::intForKey(borrow(present), "_NotificationThread"));
}

void BaseObject::setNotificationThread(NotificationThread thread) const {
    attachments().setObjectForKey(static_cast<int>(thread), "_NotificationThread");
}

NN<BaseDictionary> BaseObject::getStoredValues() const {
    return attachment<BaseDictionary>(attachments(), "_StoredValues");
}

NN<BaseDictionary> BaseObject::getTimers() const {
    return attachment<BaseDictionary>(attachments(), "_Timers");
}

// Setter and getter in one: null means "read", so a stored expression can be replaced but not
// removed this way.
PN<RegExWrapper> BaseObject::regexpAttachment(const PN<RegExWrapper>& expression) const {
    if (expression) {
        attachments().setObjectForKey(expression, "_regexp");
        return expression;
    }
    BaseDictionary* present = attachments_.load(std::memory_order_acquire);
    return uncheckedCast<RegExWrapper>(BaseDictionary::objectForKey(borrow(present), "_regexp"));
}

// Class, equality and order

LiteralString BaseObject::getClass() const {
    return className;
}

// Because the class is compared first, an override of isEqualToSameClass may cast its argument
// without a check of its own.
bool BaseObject::isEqual(const BaseObject& other) const {
    return getClass() == other.getClass() && isEqualToSameClass(other);
}

// std::less orders unrelated pointers, for which the plain operator promises nothing. With this at
// the higher address the result is 1 - 0 = 1, at the lower 0 - 1 = -1, and for the same object 0.
int BaseObject::compare(const BaseObject& other) const {
    return std::less<>()(&other, this) - std::less<>()(this, &other);
}

bool BaseObject::isEqualObjects(const PN<BaseObject>& a, const PN<BaseObject>& b) {
    return a.get() == b.get() || (a && b && a->isEqual(*b));
}

int BaseObject::compareObjects(const PN<BaseObject>& a, const PN<BaseObject>& b) {
    // Null against an object gives 0 - 1 = -1, and two nulls give 0.
    if (!a || !b)
        return static_cast<bool>(a) - static_cast<bool>(b);
    // The names are compared by their characters, not their addresses, so the order does not
    // depend on where the literals lie. strcmp promises only a sign, which is reduced to -1 or 1.
    const int names = std::strcmp(a->getClass().text(), b->getClass().text());
    return names ? (names > 0) - (names < 0) : a->compare(*b);
}

// Compares addresses, not characters: pass the className member of the class, since an equal text
// stored elsewhere does not match.
bool BaseObject::hasClass(const PN<BaseObject>& object, const char* className) {
    return object && object->getClass().text() == className;
}

// Defaults of the virtual operations

NN<BaseObject> BaseObject::textForFormat(uint16_t) const {
    return LateInitPlaceholder::sharedInstance();
}
NN<BaseObject> BaseObject::representation() const {
    return LateInitPlaceholder::sharedInstance();
}
Owned<BaseObject> BaseObject::copy(CopyMode) const {
    return BaseNull::sharedInstance();
}

void BaseObject::receiveNotification(const NN<BaseString>& name, const PN<BaseDictionary>&,
                                     const PN<BaseObject>&) {
    DebugManager::log(LogLevel::Info, "received message %S", name);
}

void BaseObject::observeValueForKeyPath(const NN<BaseString>&, const PN<BaseObject>&, uint16_t) {}

// Values

bool BaseObject::boolValue(const PN<BaseObject>& object, bool defaultValue) {
    if (!object || hasClass(object, BaseNull::className))
        return defaultValue;
    if (hasClass(object, BaseNumber::className))
        return static_cast<BaseNumber&>(*object).boolValue();
    // Only these exact forms are false: "FALSE" is, while "0.0" and "no" are true.
    if (hasClass(object, BaseString::className)) {
        const auto& text = static_cast<BaseString&>(*object);
        return text.text() != "0" && text.compareCaseInsensitive("false"_S) != 0;
    }
    return true;
}

// The default travels on into the parser, so a text without a number gives it too: "no" with a
// default of 7 gives 7.
int32_t BaseObject::intValue(const PN<BaseObject>& object, int32_t defaultValue) {
    if (hasClass(object, BaseNumber::className))
        return static_cast<BaseNumber&>(*object).intValue(defaultValue);
    return hasClass(object, BaseString::className)
               ? BaseString::intValue(borrow(static_cast<BaseString*>(object.get())), defaultValue)
               : defaultValue;
}

int64_t BaseObject::int64Value(const PN<BaseObject>& object, int64_t defaultValue) {
    if (hasClass(object, BaseNumber::className))
        return static_cast<BaseNumber&>(*object).int64Value(defaultValue);
    return hasClass(object, BaseString::className)
               ? BaseString::int64Value(borrow(static_cast<BaseString*>(object.get())), defaultValue)
               : defaultValue;
}

// For a number neither the default nor expectedDimension is consulted; both matter only for texts.
double BaseObject::doubleValue(const PN<BaseObject>& object, double defaultValue, uint8_t expectedDimension) {
    if (hasClass(object, BaseNumber::className))
        return static_cast<BaseNumber&>(*object).doubleValue();
    return hasClass(object, BaseString::className)
               ? BaseString::doubleValue(borrow(static_cast<BaseString*>(object.get())), defaultValue,
                                         expectedDimension)
               : defaultValue;
}

double BaseObject::numberValue(const PN<BaseObject>& object, double defaultValue, NumberTexts texts) {
    // NAN stands for "nothing accepted yet", so that every refusal below ends in the one test for
    // a finite value.
    double value = NAN;
    if (hasClass(object, BaseNumber::className)) {
        const auto& number = static_cast<const BaseNumber&>(*object);
        if (number.kind() != BaseNumber::Kind::Boolean)
            value = number.doubleValue();
    } else if (texts == NumberTexts::Accept && hasClass(object, BaseString::className)) {
        const auto& text = static_cast<const BaseString&>(*object);
        char* end = nullptr;
        // The parser must have reached the very end of the text: for "10 ft" it stops after two of
        // five characters and the text is refused.
        const double number = Platform::parseDouble(text.bytes(), &end);
        // White space and the words for infinity are no part of a number, nor are hexadecimal digits.
        if (text.length() && end == text.bytes() + text.length() &&
            text.text().find_first_not_of("+-.0123456789eE") == std::string_view::npos)
            value = number;
    }
    // Also catches texts made of permitted characters whose value is too large, such as "1e999".
    return std::isfinite(value) ? value : defaultValue;
}

PN<BaseString> BaseObject::stringValue(const PN<BaseObject>& object, const PN<BaseString>& defaultValue) {
    if (hasClass(object, BaseNumber::className))
        return toStringWithFormat(object, TextFormat::Lua);
    return hasClass(object, BaseString::className) ? asBaseString(object) : defaultValue;
}

// Names of classes

NN<BaseString> BaseObject::getRTIClass() const {
    // Dereferencing this makes typeid report the run-time type; during construction or destruction
    // that is the class whose constructor or destructor is running.
    return BaseString::stringWithText(Platform::runtimeTypeName(typeid(*this)));
}

// Gives the shortest name that still tells the type. A type name containing the class text yields
// the class text alone; a class that kept the literal of BaseObject yields its type name;
// otherwise both appear, as in "BaseArray/Impostor".
NN<BaseString> BaseObject::classDescription() const {
    const NN<BaseString> typeName = getRTIClass();
    const LiteralString classText = getClass();
    if (typeName->text().find(classText.text()) != std::string_view::npos)
        return BaseString::stringWithLiteral(classText);
    if (classText == className)
        return typeName;
    return BaseString::stringWithFormat("%s/%s", classText, typeName);
}

void BaseObject::throwCastException(const PN<BaseObject>& object, const std::type_info& expectedType) {
    const std::string expected = Platform::runtimeTypeName(expectedType);
    // Null has to be dealt with first, as the other message asks the object for its description.
    if (!object)
        throw CastException(
            BaseString::stringWithFormat("Object of expected type %s is NULL", expected.c_str()));
    throw CastException(BaseString::stringWithFormat("Object at %p of type %s cannot be casted to type %s",
                                                     static_cast<const void*>(object.get()),
                                                     object->classDescription(), expected.c_str()));
}

void BaseObject::throwUnexpectedNullException(const char* message) {
    throw UnexpectedNullException(BaseString::stringWithBytes(message ? message : "UnexpectedNullException"));
}
