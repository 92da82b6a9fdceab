#pragma once

#include "Core/Utility/ObjectReference.h"

#include <string>
#include <string_view>

class BaseString;

// Text as an argument, borrowed for the call: a literal, a BaseString or any UTF-8 bytes. A null string is an
// empty text that knows that it was null.
class TextView : public std::string_view {
public:
    constexpr TextView(std::nullptr_t = nullptr) {}
    constexpr TextView(const char* text)
        : std::string_view(text ? std::string_view(text) : std::string_view()) {}
    constexpr TextView(std::string_view text) : std::string_view(text) {}
    TextView(const std::string& text) : std::string_view(text) {}
    constexpr TextView(const char* bytes, size_t length) : std::string_view(bytes, length) {}
    TextView(const BaseString* string);
    template <class Reference>
    requires requires(const Reference& string) {
        { string.get() } -> std::convertible_to<const BaseString*>;
    }
    TextView(const Reference& string) : TextView(static_cast<const BaseString*>(string.get())) {}

    constexpr bool isNull() const { return !data(); }
    // The text before its first zero byte.
    constexpr TextView upToZeroByte() const { return substr(0, find('\0')); }
};
