/*
 * Provides two process-wide single objects: the null that writes itself in each syntax, and a
 * placeholder that aborts when it is used. Both are built inside a function-local static on the
 * first call of sharedInstance, so threads that race there get the same object. They then pass
 * through immortal, which leaves them alive to the end of the process.
 */
#include "Core/Utility/BaseNull.h"

#include "Core/Utility/BaseString.h"
#include "Core/Utility/TextFormat.h"
#include "Platform/GuardedMemory.h"

#include <cstdlib>

const char BaseNull::className[] = "BaseNull";

namespace {
// Made once, never destroyed, and too busy to be counted.
template <class T>
const NN<T>& immortal(Owned<T> object) {
    object->makeImmortal();
    // The handle itself is leaked too, so the returned reference stays valid even while static
    // objects are destroyed at exit.
    return *new NN<T>(std::move(object));
}
} // namespace

const NN<BaseNull>& BaseNull::sharedInstance() {
    static const NN<BaseNull>& instance = immortal(makeObject<BaseNull>());
    return instance;
}

LiteralString BaseNull::getClass() const {
    return className;
}

NN<BaseObject> BaseNull::textForFormat(uint16_t formatCode) const {
    // Syntaxes without a case of their own, JSON among them, get "null". XML elements get an empty
    // text.
    switch (TextFormat::syntaxOf(formatCode)) {
    case TextFormat::Description:
        return "NULL"_S;
    case TextFormat::Lua:
        return "nil"_S;
    case TextFormat::PropertyList:
        return "<BaseNull/>"_S;
    case TextFormat::SourceLiteral:
        return "BASE_NULL"_S;
    case TextFormat::XMLElements:
        return BaseString::emptyString();
    case TextFormat::Matlab:
        return "NA"_S;
    default:
        return "null"_S;
    }
}

const NN<BaseObject>& LateInitPlaceholder::sharedInstance() {
    static const NN<BaseObject>& instance = [&]() -> const NN<BaseObject>& {
        // The object ends where readable memory ends.
        void* memory = Platform::guardedMemory(sizeof(LateInitPlaceholder), alignof(LateInitPlaceholder));
        // The object is built in place in memory that didn't come from new, so it must never be
        // deleted; immortal sees to that.
        return immortal(Owned<BaseObject>::adopt(::new (memory) LateInitPlaceholder));
    }();
    return instance;
}

// This override and those below replace inherited behaviour that could otherwise give a plausible
// answer and hide the mistake.
bool LateInitPlaceholder::isEqualToSameClass(const BaseObject&) const {
    std::abort();
}
bool LateInitPlaceholder::isEqual(const BaseObject&) const {
    std::abort();
}
int LateInitPlaceholder::compare(const BaseObject&) const {
    std::abort();
}
LiteralString LateInitPlaceholder::getClass() const {
    return "LateInitPlaceholder";
}
NN<BaseObject> LateInitPlaceholder::textForFormat(uint16_t) const {
    std::abort();
}
NN<BaseObject> LateInitPlaceholder::representation() const {
    std::abort();
}
void LateInitPlaceholder::receiveNotification(const NN<BaseString>&, const PN<BaseDictionary>&,
                                              const PN<BaseObject>&) {
    std::abort();
}
void LateInitPlaceholder::observeValueForKeyPath(const NN<BaseString>&, const PN<BaseObject>&, uint16_t) {
    std::abort();
}
Owned<BaseObject> LateInitPlaceholder::copy(CopyMode) const {
    std::abort();
}
