#pragma once

#include <cstddef>

class BaseString;
template <class T>
class NN;

// Constant text of the program: a string literal or a named constant array. Its address identifies it, so a
// class is known by the literal that names it, and a literal's string object or checked format is made once.
// The constructor runs in the compiler only, which refuses text whose address could be used again for
// another.
class LiteralString {
public:
    consteval LiteralString(const char* text) : text_(text) {}

    constexpr const char* text() const { return text_; }

    // The same literal, not merely the same text.
    friend constexpr bool operator==(LiteralString, LiteralString) = default;

private:
    // The compiler gives a literal operator nothing but literals.
    friend const NN<BaseString>& operator""_S(const char* literal, size_t length);
    struct FromLiteralOperator {};
    constexpr LiteralString(const char* text, FromLiteralOperator) : text_(text) {}

    const char* text_;
};
