#pragma once

#include "Core/Utility/BaseObject.h"

// The null of containers and JSON, where no null pointer may stand. There is one.
class BaseNull final : public BaseObject {
public:
    static const char className[];
    static const NN<BaseNull>& sharedInstance();

    // BaseObject
    int compare(const BaseObject&) const override { return 0; }
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode = CopyMode::Deep) const override { return Owned<BaseObject>(this); }
};

// What textForFormat and representation answer when a class provides nothing. Any use of it but getClass and
// debugDump aborts, and reading past its end faults: an answer taken for a real object shows at once.
class LateInitPlaceholder final : public BaseObject {
public:
    static const NN<BaseObject>& sharedInstance();

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    bool isEqual(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    NN<BaseObject> representation() const override;
    void receiveNotification(const NN<BaseString>& name, const PN<BaseDictionary>& data,
                             const PN<BaseObject>& sender) override;
    void observeValueForKeyPath(const NN<BaseString>& keyPath, const PN<BaseObject>& value,
                                uint16_t change) override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;
};

inline PN<BaseNull> asBaseNull(PN<BaseObject> object) {
    return asClass<BaseNull>(std::move(object));
}
