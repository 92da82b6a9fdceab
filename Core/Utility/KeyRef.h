#pragma once

#include "Core/Utility/BaseString.h"

// The key of a dictionary as an argument, borrowed for the call: a literal or any immutable object, possibly null.
class KeyRef {
public:
    constexpr KeyRef(std::nullptr_t) {}
    consteval KeyRef(const char* literal) : literal_(literal), isLiteral_(true) {}
    KeyRef(const BaseImmutableObject* key) : key_(key) {}
    template <class Reference>
        requires requires(const Reference& reference) {
            { reference.get() } -> std::convertible_to<const BaseImmutableObject*>;
        }
    KeyRef(const Reference& reference) : key_(reference.get()) {}

    // Valid as long as what the key was made of; null for none.
    const BaseImmutableObject* object() const {
        return isLiteral_ ? BaseString::stringWithLiteral(literal_).get() : key_;
    }

private:
    const BaseImmutableObject* key_ = nullptr;
    LiteralString literal_ = "";
    bool isLiteral_ = false;
};
