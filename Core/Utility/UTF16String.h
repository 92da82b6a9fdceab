#pragma once

#include "Core/Utility/BaseString.h"

#include <string>

// A text in UTF-16, for services of the operating system that want it so.
class UTF16String final : public BaseObject {
public:
    // Faults in the UTF-8 text become U+FFFD.
    explicit UTF16String(const NN<BaseString>& string);
    explicit UTF16String(const char16_t* text) : text_(text) {}

    std::u16string_view text() const { return text_; } // a zero unit follows
    // Ends before a high surrogate that no low one follows.
    NN<BaseString> toUTF8String() const;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    NN<BaseObject> representation() const override { return toUTF8String(); }

private:
    std::u16string text_;
};
