/*
 * Lets a weak reference stand for its target: comparing, formatting and notifying first resolve
 * target_ and then work on the object or null that this gives.
 */
#include "Core/Utility/WeakRefObject.h"

#include "Core/Utility/BaseNull.h"
#include "Core/Utility/BaseString.h"

bool WeakRefObject::isEqualToSameClass(const BaseObject& other) const {
    // Two references whose targets have died both resolve to null and so are equal.
    return isEqualObjects(target_.get(), static_cast<const WeakRefObject&>(other).target_.get());
}

int WeakRefObject::compare(const BaseObject& other) const {
    return compareObjects(target_.get(), static_cast<const WeakRefObject&>(other).target_.get());
}

LiteralString WeakRefObject::getClass() const {
    return "WeakRefObject";
}

NN<BaseObject> WeakRefObject::textForFormat(uint16_t formatCode) const {
    return toStringWithFormat(target_.get(), formatCode);
}

NN<BaseObject> WeakRefObject::representation() const {
    // Resolved once and held, since the target could die between a test and a second resolution.
    const PN<BaseObject> target = target_.get();
    return target ? target->representation() : BaseObject::representation();
}

void WeakRefObject::receiveNotification(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                                        const PN<BaseObject>& sender) {
    // A notification for a dead target is dropped.
    if (const PN<BaseObject> target = target_.get())
        target->receiveNotification(name, data, sender);
}
