#pragma once

#include "Core/Utility/BaseNumber.h"
#include "Core/Utility/BaseString.h"

// An object as an argument to be stored: any reference, possibly null, or a plain value, which becomes a
// number or a string. `answer->setObjectForKey(12.5, "depth")`.
class ValueRef {
public:
    ValueRef(std::nullptr_t) {}
    ValueRef(const BaseObject* object) : object_(object) {}
    template <ObjectReferenceArgument Reference>
    ValueRef(const Reference& reference) : object_(reference.get()) {}

    template <std::integral T>
    ValueRef(T value)
        : ValueRef(std::same_as<T, bool> ? BaseNumber::valueWithBool(value)
                                         : BaseNumber::valueWithInteger(static_cast<int64_t>(value))) {}
    ValueRef(double value) : ValueRef(BaseNumber::valueWithDouble(value)) {}
    ValueRef(float value) : ValueRef(BaseNumber::valueWithFloat(value)) {} // written with its own digits
    template <uint8_t dimension>
    ValueRef(UnitValue<dimension> value) : ValueRef(BaseNumber::valueWithDouble(value.value, dimension)) {}
    ValueRef(BaseNumber::Value value) : made_(BaseNumber::numberWithValue(value)), object_(made_.get()) {}
    ValueRef(const char* text) : made_(BaseString::stringWithBytes(text)), object_(made_.get()) {}

    // Valid as long as this argument.
    const BaseObject* get() const { return object_; }

private:
    Owned<BaseObject> made_;
    const BaseObject* object_ = nullptr;
};
