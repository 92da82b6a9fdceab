#pragma once

#include "Core/Utility/BaseDictionary.h"

// Methods of classes, each described by a signature such as "static bool deleteFile(BaseString* path, int
// flags=0)", so that a script can look them up by name. No class is described yet.
class BaseRPC final : public BaseObject {
public:
    class ClassInfoAbstract : public BaseObject {
    public:
        explicit ClassInfoAbstract(const NN<BaseString>& name) : name_(name) {}

        const NN<BaseString>& name() const { return name_; }
        // The object when it is one of the class, else null.
        virtual PN<BaseObject> cast(const PN<BaseObject>& object) const = 0;

    private:
        const Owned<BaseString> name_;
    };
    template <class T>
    class ClassInfo final : public ClassInfoAbstract {
    public:
        using ClassInfoAbstract::ClassInfoAbstract;

        PN<BaseObject> cast(const PN<BaseObject>& object) const override {
            return PN<BaseObject>(dynamic_cast<T*>(object.get()));
        }
    };

    // Calls the method; the object is null for static methods and constructors.
    using Function = PN<BaseObject> (*)(const PN<BaseObject>& object, const NN<BaseArray>& arguments);

    struct MethodEntry final : BaseObject {
        Owned<BaseString> signature;
        Owned<ClassInfoAbstract> classInfo;
        Owned<BaseArray> defaultValues; // of the last parameters
        Function function = nullptr;
        uint16_t flags = 0;
        uint8_t requiredParameterCount = 0; // those without a default value
        uint8_t parameterCount = 0;
        bool isStatic = false; // also for constructors

        // BaseObject
        LiteralString getClass() const override;
    };

    void addMethod(const NN<ClassInfoAbstract>& classInfo, const NN<BaseString>& signature, Function function,
                   uint16_t flags = 0);
    // The entries of that name in all classes; constructors are under "new CLASS". Null when there are none.
    PN<BaseArray> methodsNamed(KeyRef name) const { return BaseDictionary::arrayForKey(methods_, name); }

private:
    const Owned<BaseDictionary> methods_ = makeObject<BaseDictionary>();
};
