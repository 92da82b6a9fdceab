#pragma once

#include "Core/Utility/BaseObject.h"
#include "Core/Utility/Dimension.h"
#include "Core/Utility/TextView.h"

#include <cstdint>
#include <type_traits>

// The type codes of arguments, one byte each, that every formatting call passes beside its format.
namespace FormatArgumentType {
constexpr uint8_t boolean = 1, character = 2, integer = 3, unsignedInteger = 4, longInteger = 5,
                  unsignedLong = 6, floatNumber = 7, doubleNumber = 8, text = 9, string = 10, object = 11,
                  pointer = 12,
                  unitValue = 24; // and above: plus the code of the dimension
} // namespace FormatArgumentType

// One argument: what its type code says is in it.
union FormatArgument {
    FormatArgument() : integer(0) {}

    int64_t integer; // sign- or zero-extended
    double real;     // floating-point numbers and unit values
    TextView text;
    const BaseObject* object; // strings too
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
    else if constexpr (std::is_integral_v<Value> && sizeof(Value) > sizeof(int))
        return std::is_signed_v<Value> ? Type::longInteger : Type::unsignedLong;
    else if constexpr (std::is_integral_v<Value>)
        return std::is_signed_v<Value> ? Type::integer : Type::unsignedInteger;
    else if constexpr (std::is_same_v<Value, float>)
        return Type::floatNumber;
    else if constexpr (std::is_floating_point_v<Value>)
        return Type::doubleNumber;
    else if constexpr (ObjectReferenceArgument<Value>)
        return std::is_convertible_v<decltype(std::declval<Value>().get()), const BaseString*> ? Type::string
                                                                                               : Type::object;
    else if constexpr (std::is_convertible_v<Value, const BaseString*>)
        return Type::string;
    else if constexpr (std::is_convertible_v<Value, const BaseObject*>)
        return Type::object;
    else if constexpr (std::is_same_v<Value, LiteralString> || std::is_convertible_v<Value, TextView>)
        return Type::text;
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
    else if constexpr (ObjectReferenceArgument<T>)
        argument.object = value.get();
    else if constexpr (std::is_convertible_v<T, const BaseObject*>)
        argument.object = value;
    else if constexpr (std::is_same_v<T, LiteralString>)
        argument.text = value.text();
    else if constexpr (std::is_convertible_v<T, TextView>)
        argument.text = TextView(value);
    else if constexpr (std::is_convertible_v<T, const void*>)
        argument.pointer = value;
    else
        argument.real = value.value;
    return argument;
}

// The arguments of one formatting call: a constant of the call site with their types, and their values, which
// live until the end of the calling expression.
struct FormatArguments {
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
