#pragma once

#include "Core/Utility/BaseString.h"

// The key of a dictionary as an argument, borrowed for the call: a literal or any immutable object, possibly
// null. Two words, so that it travels in registers.
class KeyRef {
public:
    constexpr KeyRef(std::nullptr_t) : key_(nullptr), isLiteral_(false) {}
    consteval KeyRef(const char* literal) : literal_(literal), isLiteral_(true) {}
    KeyRef(const BaseImmutableObject* key) : key_(key), isLiteral_(false) {}
    template <class Reference>
    requires requires(const Reference& reference) {
        { reference.get() } -> std::convertible_to<const BaseImmutableObject*>;
    }
    KeyRef(const Reference& reference) : KeyRef(static_cast<const BaseImmutableObject*>(reference.get())) {}

    // Valid as long as what the key was made of; null for none.
    const BaseImmutableObject* object() const {
        return isLiteral_ ? BaseString::stringWithLiteral(literal_).get() : key_;
    }

private:
    union {
        const BaseImmutableObject* key_;
        LiteralString literal_;
    };
    bool isLiteral_;
};
