#pragma once

#include "Core/Utility/BaseObject.h"

#include <cstdint>
#include <type_traits>

// A double in SI units of a physical dimension (PhysicalUnits.h) as an argument of a format: "%S" writes it with
// its unit.
template <uint8_t dimension>
struct UnitValue {
    static constexpr uint8_t dimensionCode = dimension;
    double value;
};

// The codes of argument types, one byte each, that every formatting call passes beside its format.
namespace FormatArgumentType {
constexpr uint8_t boolean = 1, character = 2, signedChar = 3, unsignedChar = 4, shortInteger = 5,
                  unsignedShort = 6, integer = 7, unsignedInteger = 8, longInteger = 9, unsignedLong = 10,
                  longLong = 11, unsignedLongLong = 12, floatNumber = 13, doubleNumber = 14, longDouble = 15,
                  text = 16, literalText = 17, string = 18, object = 19, pointer = 22, unitValue = 24;
} // namespace FormatArgumentType

// One argument: what its type code says is in it.
union FormatArgument {
    int64_t integer; // types 1 to 12, sign- or zero-extended
    double real;     // types 13 to 15 and unit values
    const void* pointer;
};

template <class T>
concept ObjectReferenceArgument = requires(const T& reference) {
    { reference.get() } -> std::convertible_to<const BaseObject*>;
};

// The type code of an argument of static type T.
template <class T>
consteval uint8_t formatArgumentType() {
    namespace Type = FormatArgumentType;
    using Value = std::decay_t<T>;
    if constexpr (std::is_enum_v<Value>)
        return formatArgumentType<std::underlying_type_t<Value>>();
    else if constexpr (std::is_same_v<Value, bool>)
        return Type::boolean;
    else if constexpr (std::is_same_v<Value, char>)
        return Type::character;
    else if constexpr (std::is_same_v<Value, signed char>)
        return Type::signedChar;
    else if constexpr (std::is_same_v<Value, unsigned char>)
        return Type::unsignedChar;
    else if constexpr (std::is_same_v<Value, short>)
        return Type::shortInteger;
    else if constexpr (std::is_same_v<Value, unsigned short>)
        return Type::unsignedShort;
    else if constexpr (std::is_same_v<Value, int>)
        return Type::integer;
    else if constexpr (std::is_same_v<Value, unsigned>)
        return Type::unsignedInteger;
    else if constexpr (std::is_integral_v<Value>) // long is a 64-bit type here
        return std::is_signed_v<Value> ? Type::longLong : Type::unsignedLongLong;
    else if constexpr (std::is_same_v<Value, float>)
        return Type::floatNumber;
    else if constexpr (std::is_same_v<Value, double>)
        return Type::doubleNumber;
    else if constexpr (std::is_same_v<Value, long double>)
        return Type::longDouble;
    else if constexpr (std::is_same_v<Value, LiteralString>)
        return Type::literalText;
    else if constexpr (std::is_convertible_v<Value, const char*>)
        return Type::text;
    else if constexpr (ObjectReferenceArgument<Value>)
        return std::is_convertible_v<decltype(std::declval<Value>().get()), const BaseString*> ? Type::string
                                                                                               : Type::object;
    else if constexpr (std::is_convertible_v<Value, const BaseString*>)
        return Type::string;
    else if constexpr (std::is_convertible_v<Value, const BaseObject*>)
        return Type::object;
    else if constexpr (std::is_convertible_v<Value, const void*>)
        return Type::pointer;
    else
        return Type::unitValue + Value::dimensionCode;
}

template <class T>
FormatArgument formatArgument(const T& value) {
    FormatArgument argument;
    if constexpr (std::is_enum_v<T> || std::is_integral_v<T>)
        argument.integer = static_cast<int64_t>(value);
    else if constexpr (std::is_floating_point_v<T>)
        argument.real = static_cast<double>(value);
    else if constexpr (std::is_same_v<T, LiteralString>)
        argument.pointer = value.text();
    else if constexpr (ObjectReferenceArgument<T>)
        argument.pointer = static_cast<const BaseObject*>(value.get());
    else if constexpr (std::is_convertible_v<T, const BaseObject*>)
        argument.pointer = static_cast<const BaseObject*>(value);
    else if constexpr (std::is_convertible_v<T, const void*>)
        argument.pointer = value;
    else
        argument.real = value.value;
    return argument;
}

// The arguments of one formatting call: a constant of the call site with their types, and their values, which
// live until the end of the calling expression.
class FormatArguments {
public:
    const char* types;
    const FormatArgument* values;
};

template <class... T>
inline constexpr char formatArgumentTypes[] = {static_cast<char>(formatArgumentType<T>())..., 0};

// Calls `use` with the arguments packed for the formatter.
template <class Use, class... T>
decltype(auto) withFormatArguments(Use&& use, const T&... arguments) {
    const FormatArgument values[sizeof...(T) + 1] = {formatArgument(arguments)...};
    return use(FormatArguments{formatArgumentTypes<T...>, values});
}
