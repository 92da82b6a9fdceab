/*
 * Implements numbers that compare, hash and write themselves across four kinds, and the codes of
 * enumeration types. numberWithValue hands out shared immortal objects for common values and new
 * ones for the rest. Equality, hashing and ordering mostly go through doubleValue, with exact
 * paths where a double would lose digits; isEqual and hash must change together, or equal numbers
 * would land in different places of a hash table. Text is produced in appendTextForFormat, which
 * textForFormat only wraps.
 */
#include "Core/Utility/BaseNumber.h"

#include "Core/Utility/BaseString.h"
#include "Core/Utility/LightMutex.h"
#include "Core/Utility/PhysicalUnits.h"
#include "Core/Utility/TextFormat.h"

#include <array>
#include <atomic>
#include <bit>
#include <charconv>
#include <compare>
#include <mutex>
#include <typeindex>
#include <unordered_map>
#include <utility>

const char BaseNumber::className[] = "BaseNumber";

// Shared numbers. They are made on first use and never die, so threads don't fight over their counts.

namespace {
constexpr int64_t smallestShared = -10, largestShared = 100;
constexpr int64_t largestSharedWithoutTag = 10000; // the seconds of a dive, above all

// The place of a shared number, which is null before its first use; null for other numbers.
std::atomic<BaseNumber*>* sharedPlace(const BaseNumber::Value& value) {
    // By tag: integers from the smallest, then false and true. The system provides memory only for what is
    // used.
    using Row = std::array<std::atomic<BaseNumber*>, largestShared - smallestShared + 3>;
    // A row has 113 places: -10 is at 0, 100 at 110, false at 111 and true at 112.
    static constinit std::array<Row, 256> shared;
    // Has 9900 places, from 101 at 0 to 10000 at 9899.
    static constinit std::array<std::atomic<BaseNumber*>, largestSharedWithoutTag - largestShared> larger;

    // Booleans go first, because the integer member of the union may be read only for the integer
    // kind.
    if (value.kind == BaseNumber::Kind::Boolean)
        return &shared[value.tag][largestShared - smallestShared + 1 + value.boolean];
    if (value.kind != BaseNumber::Kind::Integer || value.integer < smallestShared)
        return nullptr;
    if (value.integer <= largestShared)
        return &shared[value.tag][static_cast<size_t>(value.integer - smallestShared)];
    if (!value.tag && value.integer <= largestSharedWithoutTag)
        return &larger[static_cast<size_t>(value.integer - largestShared - 1)];
    return nullptr;
}
} // namespace

// Double-checked creation: a lock-free look, then another under the mutex. Callers may compare
// shared numbers by address, so a place is filled once and never changed.
NN<BaseNumber> BaseNumber::numberWithValue(Value value) {
    static constinit std::mutex making;

    std::atomic<BaseNumber*>* const place = sharedPlace(value);
    if (!place)
        return makeObject<BaseNumber>(value);
    // Acquire pairs with the release store below, so a thread that sees the pointer also sees the
    // finished object.
    if (const BaseNumber* present = place->load(std::memory_order_acquire))
        return NN<BaseNumber>(*present);
    const std::lock_guard guard(making);
    // Another thread may have filled the place while this one waited for the mutex. Relaxed is
    // enough here, since the mutex already orders the accesses.
    if (!place->load(std::memory_order_relaxed)) {
        Owned<BaseNumber> made = makeObject<BaseNumber>(value);
        made->makeImmortal();
        // The object must be immortal before it is published, as other threads can use it at once.
        // detach leaves it to the place.
        place->store(made.detach(), std::memory_order_release);
    }
    return NN<BaseNumber>(*place->load(std::memory_order_relaxed));
}

// Values

bool BaseNumber::boolValue() const {
    return value_.kind == Kind::Integer ? value_.integer != 0 : doubleValue() != 0;
}

double BaseNumber::doubleValue() const {
    switch (value_.kind) {
    case Kind::Integer:
        return static_cast<double>(value_.integer);
    case Kind::Boolean:
        return value_.boolean;
    case Kind::Double:
        return value_.doubleNumber;
    case Kind::Float:
        return value_.floatNumber;
    }
    return NAN;
}

int64_t BaseNumber::int64Value(int64_t defaultValue) const {
    if (value_.kind == Kind::Integer)
        return value_.integer;
    // 2^63 is exact as a double, but the largest int64_t is not. Hence the upper bound is
    // exclusive and the lower one inclusive.
    constexpr double limit = 0x1p63;
    // Adding 0.5 first would be inexact: 2^52 + 1 would become 2^52 + 2.
    const double number = doubleValue(), below = std::floor(number);
    // 2.5 has floor 2 and a rest of 0.5, so it becomes 3; -2.5 has floor -3 and a rest of 0.5, so
    // it becomes -2.
    const double rounded = number - below < 0.5 ? below : below + 1;
    // NaN fails both comparisons and so gets the default. The check must precede the cast, which
    // is undefined for values out of range.
    return rounded >= -limit && rounded < limit ? static_cast<int64_t>(rounded) : defaultValue;
}

int32_t BaseNumber::intValue(int32_t defaultValue) const {
    // The default is passed down and fits 32 bits, so it comes back unchanged if the first
    // conversion fails.
    const int64_t value = int64Value(defaultValue);
    return std::in_range<int32_t>(value) ? static_cast<int32_t>(value) : defaultValue;
}

// BaseImmutableObject and BaseObject

uint32_t BaseNumber::hash() const {
    // Adding 0 makes -0.0 hash as the integer 0, which it equals.
    const float number = static_cast<float>(doubleValue()) + 0.0F;
    // Narrowing to float is needed because 0.1 and 0.1F are equal. The tag stays out of the hash,
    // since an untagged 7 equals a 7 with any tag.
    return hashBytes(&number, sizeof(number));
}

// Keeps the tag, unlike copy() of the mutable class.
NN<BaseImmutableObject> BaseNumber::mutableCopy() const {
    return makeObject<BaseMutableNumber>(value_);
}

bool BaseNumber::isEqual(const BaseObject& object) const {
    // BaseMutableNumber inherits getClass, so mutable and immutable numbers can be equal. The cast
    // below relies on this check.
    if (object.getClass().text() != className)
        return false;
    const Value& other = static_cast<const BaseNumber&>(object).value_;
    // Tags matter only if both are set: 7 with tag 2 and 7 with tag 3 each equal a plain 7, but
    // not each other.
    if (value_.tag && other.tag && value_.tag != other.tag)
        return false;
    const auto isReal = [](Kind kind) { return kind == Kind::Double || kind == Kind::Float; };
    // As doubles, 2^60 and 2^60 + 1 would be the same.
    if (value_.kind == Kind::Integer && other.kind == Kind::Integer)
        return value_.integer == other.integer;
    // Comparing bits makes a NaN equal to itself and keeps 0.0 and -0.0 apart.
    if (value_.kind == Kind::Double && other.kind == Kind::Double)
        return std::bit_cast<uint64_t>(value_.doubleNumber) == std::bit_cast<uint64_t>(other.doubleNumber);
    if (isReal(value_.kind) && isReal(other.kind)) // 0.1 and 0.1F are equal
        return std::bit_cast<uint32_t>(static_cast<float>(doubleValue())) ==
               std::bit_cast<uint32_t>(
                   static_cast<float>(static_cast<const BaseNumber&>(object).doubleValue()));
    // At least one side is an integer or a boolean here, so 0 equals both 0.0 and -0.0.
    return doubleValue() == static_cast<const BaseNumber&>(object).doubleValue();
}

// Orders by tag, then value, then kind. It is stricter than isEqual: integer 2 and real 2.0 are
// equal there but not 0 here. The cast is unchecked, so the argument must be a number.
int BaseNumber::compare(const BaseObject& object) const {
    const auto& other = static_cast<const BaseNumber&>(object);
    std::strong_ordering order = tag() <=> other.tag();
    if (order == 0 && kind() == Kind::Integer && other.kind() == Kind::Integer)
        order = value_.integer <=> other.value_.integer;
    if (order == 0) // -0.0 before 0.0, NaN beyond the infinities
        order = std::strong_order(doubleValue(), other.doubleValue());
    // The order of the enumerators in Kind decides: integer 1 comes before 1.0, and that before
    // 1.0F.
    if (order == 0)
        order = kind() <=> other.kind();
    return (order > 0) - (order < 0);
}

LiteralString BaseNumber::getClass() const {
    return className;
}

namespace {
// Expects NaN or an infinity; anything that isn't NaN is taken for an infinity.
const char* textOfNonFinite(double number, bool withJSONExtras) {
    if (std::isnan(number))
        return withJSONExtras ? "NaN" : "null";
    if (withJSONExtras)
        return number > 0 ? "Infinity" : "-Infinity";
    return number > 0 ? "9e9999" : "-9e9999"; // readers make infinity of it
}

void appendInteger(FormatBuffer& buffer, int64_t value) {
    // The longest value, -9223372036854775808, has 20 characters.
    constexpr size_t mostCharacters = 20;
    const size_t start = buffer.length();
    char* const digits = buffer.appendSpace(mostCharacters);
    const char* const end = std::to_chars(digits, digits + mostCharacters, value).ptr;
    // Cuts the reserved space back to what was written: for 42, two characters after start.
    buffer.setLength(start + static_cast<size_t>(end - digits));
}

// As "%.15g". Most numbers have few decimals and are written as a whole number of thousandths, which is
// several times faster. Up to 15 digits survive the way into a double and back, so it is the same text.
void appendDouble(FormatBuffer& buffer, double value) {
    const double rounded = std::rint(value * 1000);
    // Zero takes the long way because -0.0 needs its sign, as do values that round to 0, such as
    // 0.0005. The negated comparison also catches NaN. The division rejects numbers with more
    // decimals: 0.1 + 0.2 gives 300, but 300 / 1000 isn't the same double.
    if (rounded == 0 || !(std::fabs(rounded) < 1e12) || rounded / 1000 != value)
        return buffer.appendFormat("%.15g", value);
    const auto thousandths = static_cast<int64_t>(std::fabs(rounded));
    if (value < 0)
        buffer.appendByte('-');
    appendInteger(buffer, thousandths / 1000);
    if (int64_t decimals = thousandths % 1000) {
        buffer.appendByte('.');
        // Stops when nothing is left, so trailing zeros are dropped: 500 writes "5", while 50
        // writes "05".
        for (int64_t place = 100; decimals; decimals %= place, place /= 10)
            buffer.appendByte(static_cast<char>('0' + decimals / place));
    }
}
} // namespace

NN<BaseObject> BaseNumber::textForFormat(uint16_t formatCode) const {
    FormatBuffer text;
    appendTextForFormat(text, formatCode);
    return text.makeString();
}

void BaseNumber::appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const {
    const TextFormat::Syntax syntax = TextFormat::syntaxOf(formatCode);
    // The flag counts only together with JSON; other syntaxes ignore it.
    const bool withJSONExtras = syntax == TextFormat::JSON && formatCode & TextFormat::jsonExtras;
    const bool isReal = kind() == Kind::Double || kind() == Kind::Float;
    const char* const element = isReal ? "real" : "integer"; // a boolean is an element by itself
    const bool isElement = syntax == TextFormat::PropertyList;

    if (syntax == TextFormat::SourceLiteral)
        buffer.appendString("NBR(");
    else if (isElement)
        kind() == Kind::Boolean ? buffer.appendByte('<') : buffer.appendFormat("<%s>", element);

    switch (kind()) {
    case Kind::Integer:
        appendInteger(buffer, value_.integer);
        break;
    case Kind::Boolean:
        buffer.appendString(value_.boolean ? "true" : "false");
        break;
    case Kind::Double:
    case Kind::Float:
        // Outside JSON, infinities and NaN get the text of printf, such as "inf". A float gets six
        // digits, so that 0.1F reads 0.1 and not 0.100000001490116.
        if (syntax == TextFormat::JSON && !std::isfinite(doubleValue()))
            buffer.appendString(textOfNonFinite(doubleValue(), withJSONExtras));
        else if (kind() == Kind::Double)
            appendDouble(buffer, value_.doubleNumber);
        else
            buffer.appendFormat("%.6g", value_.floatNumber);
    }
    // The tag of an integer is an enumeration code, not a dimension, so only real numbers look up
    // a unit.
    const char* const symbol = isReal ? unitsOfDimension(tag())[0].symbol : "";
    if (*symbol && syntax == TextFormat::Description)
        buffer.appendFormat(" %s", symbol);
    if (*symbol && (syntax == TextFormat::SourceLiteral || withJSONExtras))
        buffer.appendFormat("_%s", symbol);

    if (syntax == TextFormat::SourceLiteral)
        buffer.appendByte(')');
    else if (isElement)
        kind() == Kind::Boolean ? buffer.appendString(" />") : buffer.appendFormat("</%s>", element);
}

Owned<BaseObject> BaseMutableNumber::copy(CopyMode) const {
    Value value = value_;
    // A plain copy loses its dimension or enumeration; mutableCopy and immutableCopy keep it.
    value.tag = 0;
    return makeObject<BaseMutableNumber>(value);
}

// KnownEnumerationsTypes

uint8_t KnownEnumerationsTypes::codeForType(const std::type_info& type) {
    static constinit LightMutex lock;
    static auto& codes =
        *new std::unordered_map<std::type_index, uint8_t>; // guarded by the lock; outlives every thread
    {
        // The common case, a known type, needs only the shared lock, so readers don't hold each
        // other up.
        const ReadGuard guard(lock);
        const auto found = codes.find(type);
        if (found != codes.end())
            return found->second;
    }
    constexpr size_t mostTypes = 255;
    const WriteGuard guard(lock);
    // try_emplace looks again, as another thread may have added the type between the two locks;
    // its code then stands. Codes run from 1 to 255, and 0 answers a new type once they are used
    // up.
    return codes.size() < mostTypes
               ? codes.try_emplace(type, static_cast<uint8_t>(codes.size() + 1)).first->second
               : 0;
}
