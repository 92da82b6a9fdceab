#pragma once

#include "Core/Utility/LockedPointer.h"

// Points at an object without keeping it alive, and answers null as soon as the object has begun to die.
// Every object has at most one: `object->getWeakReference()`. Safe from any thread.
class WeakRefObject final : public BaseObject {
public:
    explicit WeakRefObject(const BaseObject* target) : target_(target) {}

    // The target, kept alive by the result; null for a null reference.
    static PN<BaseObject> get(const PN<WeakRefObject>& reference) {
        return reference ? reference->target_.get() : nullptr;
    }
    // The same for a reference whose target is known to be a T.
    template <class T>
    static PN<T> getAs(const PN<WeakRefObject>& reference) {
        return uncheckedCast<T>(get(reference));
    }

    // BaseObject; each works on the target. References compare equal when their targets do, so code that runs
    // under a container's lock compares WeakRefObjects by address instead: resolving one can destroy its
    // target.
    bool isEqualToSameClass(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    NN<BaseObject> representation() const override;
    void receiveNotification(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                             const PN<BaseObject>& sender) override;
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override { return Owned<BaseObject>(this); }

private:
    friend class BaseObject;
    void forgetTarget() {
        target_.lock();
        target_.unlock(nullptr);
    }

    mutable LockedPointer target_; // not owned
};
