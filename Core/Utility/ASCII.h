#pragma once

#include <algorithm>
#include <string_view>

// Classes of characters, whatever locale the host has set. The bytes of characters beyond ASCII are in none.
namespace ASCII {
constexpr bool isDigit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool isLetter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr bool isWordCharacter(char c) {
    return isLetter(c) || isDigit(c) || c == '_';
}

// A letter or '_', then letters, digits and '_'.
constexpr bool isIdentifier(std::string_view text) {
    return !text.empty() && !isDigit(text[0]) && std::ranges::all_of(text, isWordCharacter);
}
} // namespace ASCII
