#pragma once

#include "Core/Utility/BaseNumber.h"
#include "Core/Utility/BaseString.h"

class SmartEnumValues;

// The names of an enumeration's values, for enumerations that cross into text. One line of text defines them
// in order: "undefined = -1, left, center, right,S8". A number restarts the counting, the last word is the
// storage type, and names that share a value are aliases. The text is read at its first use.
//
// For a C++ enumeration that line stands right below it:
//     enum class Severity : uint8_t { Ok, Info, Warning };
//     constexpr SmartEnumBase namesOf(Severity) { return "ok, info, warning,U8"; }
// `nameOf(Severity::Info)` then is "info", and `valueNamed(text, Severity::Ok)` the value that a text names.
class SmartEnumBase {
public:
    consteval SmartEnumBase(const char* definition) : definition_(definition) {}

    // The value of a name and the name of a value. An unknown one throws a BaseException that holds it and
    // the definition.
    int64_t convert(const PN<BaseString>& name) const;
    NN<BaseString> convertToName(int64_t value, uint32_t aliasIndex = 0) const;

    // The same, answering null or the default for an unknown one. An alias index past the end means the last
    // alias.
    PN<BaseNumber> findValueForName(const PN<BaseString>& name) const;
    int64_t convertWithDefault(const PN<BaseString>& name, int64_t defaultValue) const;
    PN<BaseString> nameForValue(int64_t value, uint32_t aliasIndex = 0) const;
    // The name of the value, else that of the fallback value, else null.
    PN<BaseString> convertWithFallback(int64_t value, int64_t fallbackValue, uint32_t aliasIndex = 0) const;

    // The parsed definition; there is one for each text.
    NN<SmartEnumValues> values() const { return valuesForDefinition(definition_); }
    static NN<SmartEnumValues> valuesForDefinition(LiteralString definition);

private:
    LiteralString definition_;
};

template <class Enumeration>
concept NamedEnumeration = requires(Enumeration value) {
    { namesOf(value) } -> std::same_as<SmartEnumBase>;
};

// Throws a BaseException for a value without a name.
template <NamedEnumeration Enumeration>
NN<BaseString> nameOf(Enumeration value) {
    return namesOf(value).convertToName(static_cast<int64_t>(value));
}

// The value of a name; the default for null and for an unknown name.
template <NamedEnumeration Enumeration>
Enumeration valueNamed(const PN<BaseString>& name, Enumeration defaultValue) {
    return static_cast<Enumeration>(
        namesOf(defaultValue).convertWithDefault(name, static_cast<int64_t>(defaultValue)));
}
