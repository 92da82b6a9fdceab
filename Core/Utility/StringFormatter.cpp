#include "Core/Utility/BaseNumber.h"
#include "Core/Utility/FormatConversion.h"
#include "Core/Utility/PhysicalUnits.h"
#include "Core/Utility/TextFormat.h"
#include "Platform/NumberText.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {
namespace Type = FormatArgumentType;

bool isText(uint8_t type) {
    return type == Type::text || type == Type::string;
}
bool isReal(uint8_t type) {
    return type == Type::floatNumber || type == Type::doubleNumber || type >= Type::unitValue;
}

// The conversions that can show an argument of the type. The first stands in for any other that a format asks
// for.
std::string_view conversionsFor(uint8_t type) {
    switch (type) {
    case Type::boolean:
        return "dsSiuoxXqP";
    case Type::character:
        return "csSqP";
    case Type::integer:
    case Type::longInteger:
        return "dsSiuoxXkqP";
    case Type::unsignedInteger:
    case Type::unsignedLong:
        return "usSdioxXkqP";
    case Type::floatNumber:
    case Type::doubleNumber:
        return "fgsSFeEGaAkqP";
    case Type::text:
        return "sSqPp";
    case Type::string:
        return "Ss@qPp";
    case Type::object:
        return "@sSdiuoxXfFeEgGaAkqPp";
    case Type::pointer:
        return "psSqP";
    default: // unit values
        return "fgsSFeEGaAkqPU";
    }
}

// The value as the conversion reads it: an int under "%x" is unsigned and has 32 bits.
int64_t integerFor(char letter, uint8_t type, FormatArgument argument) {
    if (type == Type::object)
        return BaseObject::int64Value(borrow(argument.object));
    if (type == Type::longInteger || type == Type::unsignedLong)
        return argument.integer;
    if (letter == 'd' || letter == 'i')
        return static_cast<int32_t>(argument.integer);
    return static_cast<uint32_t>(argument.integer);
}

double realOf(uint8_t type, FormatArgument argument) {
    if (type == Type::object)
        return BaseObject::doubleValue(borrow(argument.object), 0);
    if (isReal(type))
        return argument.real;
    return type == Type::unsignedLong ? static_cast<double>(static_cast<uint64_t>(argument.integer))
                                      : static_cast<double>(argument.integer);
}

// Valid until the autorelease pool drains.
TextView objectText(const BaseObject* object, uint16_t formatCode) {
    return BaseObject::toStringWithFormat(borrow(object), formatCode);
}

// Writes one formatted text.
class StringFormatter {
public:
    StringFormatter(FormatBuffer& buffer, const FormatArguments& arguments)
        : buffer_(buffer), types_(arguments.types), values_(arguments.values) {}

    void append(const char* format);

private:
    uint8_t nextType() const { return static_cast<uint8_t>(types_[next_]); }
    int takeCount();
    void appendArgument(FormatConversion& conversion, const char* restOfFormat);
    void appendWithPrefix(const FormatConversion& conversion, uint8_t type, FormatArgument argument);
    TextView textOf(uint8_t type, FormatArgument argument);
    template <class... Number>
    TextView textOfNumber(Number... number);

    FormatBuffer& buffer_;
    const char* const types_;
    const FormatArgument* const values_;
    size_t next_ = 0;  // the next argument
    size_t taken_ = 0; // the arguments up to the furthest one taken
    char number_[32];  // the text of a number
};

void StringFormatter::append(const char* format) {
    for (;;) {
        const char* const text = format;
        while (*format && *format != '%')
            ++format;
        buffer_.appendBytes(text, static_cast<size_t>(format - text));
        if (!*format)
            break;
        FormatConversion conversion = FormatConversion::read(++format);
        if (!conversion.letter || conversion.letter == '%') {
            buffer_.appendByte('%');
            continue;
        }
        if (conversion.position)
            next_ = std::min(static_cast<size_t>(conversion.position) - 1, std::strlen(types_));
        if (conversion.takesWidth)
            conversion.width = takeCount();
        if (conversion.takesPrecision)
            conversion.precision = takeCount();
        if (!nextType())
            return buffer_.appendByte('%');
        appendArgument(conversion, format);
    }
    // Arguments that the format leaves out follow at the end.
    for (next_ = taken_; nextType();) {
        FormatConversion conversion;
        appendArgument(conversion, format);
    }
}

// The value of a '*'; one that no int stands for counts as 0.
int StringFormatter::takeCount() {
    if (nextType() != Type::integer)
        return 0;
    return static_cast<int>(values_[next_++].integer);
}

void StringFormatter::appendArgument(FormatConversion& conversion, const char* restOfFormat) {
    const uint8_t type = nextType();
    const FormatArgument argument = values_[next_++];
    const std::string_view conversions = conversionsFor(type);
    if (conversions.find(conversion.letter) == std::string_view::npos)
        conversion.letter = conversions[0];
    switch (conversion.letter) {
    case 'c':
        buffer_.appendByte(static_cast<char>(argument.integer));
        break;
    case 'd':
    case 'i':
    case 'o':
    case 'u':
    case 'x':
    case 'X':
        conversion.appendInteger(buffer_, integerFor(conversion.letter, type, argument));
        break;
    case 'p': {
        FormatArgument address;
        address.pointer = type == Type::text ? argument.text.data() : argument.pointer;
        conversion.appendText(buffer_, textOf(Type::pointer, address));
        break;
    }
    case 's':
    case 'S': {
        const TextView text = textOf(type, argument);
        conversion.appendText(buffer_, text.isNull() ? "(null)" : text);
        break;
    }
    case 'q':
        if (isText(type) || type == Type::object)
            buffer_.appendQuoted(
                type == Type::object && !argument.object ? TextView() : textOf(type, argument),
                conversion.hasFlag('#') ? FormatBuffer::Quote::Single : FormatBuffer::Quote::Double);
        break;
    case '@':
        // The width is the format code.
        buffer_.appendString(argument.object
                                 ? objectText(argument.object, static_cast<uint16_t>(conversion.width))
                                 : "(null)");
        break;
    case 'P':
        if (isText(type)) {
            const TextView component = textOf(type, argument);
            buffer_.appendPathComponent(component);
            // The separator that follows in the format is not doubled.
            if (!component.isNull() && *restOfFormat == '/' && buffer_.view().ends_with('/'))
                buffer_.setLength(buffer_.length() - 1);
        }
        break;
    case 'k':
        appendWithPrefix(conversion, type, argument);
        break;
    case 'U': {
        const bool hasFormat = isText(nextType());
        const TextView format = hasFormat ? textOf(nextType(), values_[next_]) : TextView();
        next_ += hasFormat;
        buffer_.appendString(formatUnitValue(format, argument.real, type - Type::unitValue));
        break;
    }
    default:
        conversion.appendReal(buffer_, realOf(type, argument));
    }
    taken_ = std::max(taken_, next_);
}

template <class... Number>
TextView StringFormatter::textOfNumber(Number... number) {
    return {number_, static_cast<size_t>(std::to_chars(number_, std::end(number_), number...).ptr - number_)};
}

// The text of an argument under "%s"; null for a text that is null.
TextView StringFormatter::textOf(uint8_t type, FormatArgument argument) {
    constexpr auto general = std::chars_format::general;
    switch (type) {
    case Type::boolean:
        return argument.integer ? "true" : "false";
    case Type::character:
        number_[0] = static_cast<char>(argument.integer);
        return {number_, 1};
    case Type::integer:
    case Type::unsignedInteger:
    case Type::longInteger:
        return textOfNumber(argument.integer);
    case Type::unsignedLong:
        return textOfNumber(static_cast<uint64_t>(argument.integer));
    case Type::floatNumber:
        return textOfNumber(argument.real, general, std::numeric_limits<float>::digits10);
    case Type::doubleNumber:
        return textOfNumber(argument.real, general, std::numeric_limits<double>::digits10);
    case Type::text:
        return argument.text;
    case Type::string:
        return static_cast<const BaseString*>(argument.object);
    case Type::object:
        if (BaseObject::hasClass(borrow(argument.object), BaseString::className))
            return textOf(Type::string, argument);
        return objectText(argument.object, TextFormat::hostJSON);
    case Type::pointer: {
        const int length = Platform::formatNumber(number_, sizeof(number_), "%p", argument.pointer);
        return {number_, static_cast<size_t>(length)};
    }
    default:
        return formatUnitValue(nullptr, argument.real, type - Type::unitValue);
    }
}

// A number with the SI prefix that leaves it at most as many digits before the point as the width says, at
// least 3.
void StringFormatter::appendWithPrefix(const FormatConversion& conversion, uint8_t type,
                                       FormatArgument argument) {
    static constexpr const char* prefixesUp[] = {"", "k", "M", "G", "T", "P", "E", "Z", "Y", "R", "Q"};
    static constexpr const char* prefixesDown[] = {"", "m", "μ", "n", "p", "f", "a", "z", "y", "r", "q"};
    constexpr int steps = 10;

    uint8_t dimension = Dimension::scalar;
    if (type >= Type::unitValue)
        dimension = type - Type::unitValue;
    else if (type == Type::object && BaseObject::hasClass(borrow(argument.object), BaseNumber::className))
        dimension = static_cast<const BaseNumber*>(argument.object)->tag();

    double value = realOf(type, argument);
    int decimals = std::clamp(conversion.precision, 0, 99);
    const int digits = std::clamp(conversion.width, 3, 99);
    const double halfUnit = 0.5 * std::pow(10, -decimals); // of the last decimal, which is rounded
    int up = 0, down = 0;
    for (; up < steps && std::abs(value) >= std::pow(10, digits) - halfUnit; ++up)
        value *= 0.001;
    if (!up && value != 0) {
        const double smallest = (isReal(type) ? std::pow(10, digits - 3) : 1) - halfUnit;
        for (; down < steps && value != 0 && std::abs(value) < smallest; ++down)
            value *= 1000;
    }
    if (!up && !down && value == std::trunc(value))
        decimals = 0;
    FormatConversion number;
    number.letter = 'f';
    number.precision = decimals;
    number.appendReal(buffer_, value);
    if (conversion.hasFlag(' '))
        buffer_.appendByte(' ');
    buffer_.appendString(up ? prefixesUp[up] : prefixesDown[down]);
    buffer_.appendString(unitsOfDimension(dimension)[0].symbol);
}
} // namespace

void FormatBuffer::appendFormatV(LiteralString format, const FormatArguments& arguments) {
    if (!format.text())
        return;
    const BaseAutoreleasePool pool; // for the texts of objects
    StringFormatter(*this, arguments).append(format.text());
}
