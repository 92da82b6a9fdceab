#pragma once

#include <string>
#include <string_view>

// Unicode's own tables, the same in every locale.
namespace Platform {
// A character without a counterpart that is a single character stays as it is: ß has no capital here.
char32_t lowercaseCharacter(char32_t character);
char32_t uppercaseCharacter(char32_t character);

// D takes characters apart (é becomes e and an accent), C puts them together; KD and KC also replace
// variants such as ligatures and full-width letters by the plain characters.
enum class NormalizationForm { D, C, KD, KC };

// Lone surrogates stay. Throws std::runtime_error when the text or its result is beyond the system's limits
// (2^31 units, or the memory there is).
std::u16string normalizedText(std::u16string_view text, NormalizationForm form);
} // namespace Platform
