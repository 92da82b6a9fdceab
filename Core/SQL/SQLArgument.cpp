/*
 * Carries values between the program and SQLite in both directions. bindTo picks a bind call by
 * the kind of the argument and sends text and objects through bindText and bindObject, which lend
 * SQLite the caller's memory. On the way back, a SQLColumn reads one column of the current row as
 * a plain number or an object, with null objects for NULL. Where the storage class matters it is
 * asked for first, because SQLite leaves it undefined once a value has been converted.
 */
#include "Core/SQL/SQLArgument.h"

#include "Core/Utility/BaseBuffer.h"
#include "Core/Utility/BaseDate.h"

#include <sqlite3.h>

namespace {
// SQLite takes a null pointer for NULL, which an empty text is not.
int bindText(sqlite3_stmt* statement, int parameter, TextView text) {
    // SQLITE_STATIC makes SQLite keep the pointer without a copy, so the text has to stay alive
    // and unchanged until the binding is replaced or cleared.
    return sqlite3_bind_text64(statement, parameter, text.data(), text.size(), SQLITE_STATIC, SQLITE_UTF8);
}

int bindObject(sqlite3_stmt* statement, int parameter, const BaseObject* object) {
    const PN<BaseObject>& reference = borrow(object);
    if (BaseObject::hasClass(reference, BaseString::className))
        return bindText(statement, parameter, static_cast<const BaseString*>(object)->text());
    if (BaseObject::hasClass(reference, BaseNumber::className)) {
        const auto& number = *static_cast<const BaseNumber*>(object);
        // Double and Float go in as REAL; every other kind is bound as a 64-bit integer.
        const bool isReal =
            number.kind() == BaseNumber::Kind::Double || number.kind() == BaseNumber::Kind::Float;
        return isReal ? sqlite3_bind_double(statement, parameter, number.doubleValue())
                      : sqlite3_bind_int64(statement, parameter, number.int64Value());
    }
    if (isBuffer(reference)) {
        const std::string_view bytes = static_cast<const BaseBuffer*>(object)->text();
        // A null pointer would be bound as NULL, so an empty buffer lends the literal's address
        // and becomes a blob of length 0.
        return sqlite3_bind_blob64(statement, parameter, bytes.empty() ? "" : bytes.data(), bytes.size(),
                                   SQLITE_STATIC);
    }
    // A date is stored as a real number, the form in which object<BaseDate>() reads it back.
    if (BaseObject::hasClass(reference, BaseDate::className))
        return sqlite3_bind_double(statement, parameter, static_cast<const BaseDate*>(object)->timestamp());
    return sqlite3_bind_null(statement, parameter);
}
} // namespace

int SQLArgument::bindTo(sqlite3_stmt* statement, int parameter) const {
    switch (valueType_) {
    case FormatArgumentType::boolean:
    case FormatArgumentType::character:
    case FormatArgumentType::integer:
    case FormatArgumentType::unsignedInteger:
    case FormatArgumentType::longInteger:
    case FormatArgumentType::unsignedLong:
        return sqlite3_bind_int64(statement, parameter, value_.integer);
    case FormatArgumentType::text:
        return bindText(statement, parameter, value_.text);
    case FormatArgumentType::string:
    case FormatArgumentType::object:
        return bindObject(statement, parameter, value_.object);
    default: // a real number, with or without a dimension; SQLite stores NaN as NULL
        return sqlite3_bind_double(statement, parameter, value_.real);
    }
}

int64_t SQLColumn::integer() const {
    return sqlite3_column_int64(statement_, index_);
}

// sqlite3_column_double gives 0.0 for NULL, so NaN is what tells NULL from a stored 0.
double SQLColumn::real() const {
    return sqlite3_column_type(statement_, index_) == SQLITE_NULL ? NAN
                                                                  : sqlite3_column_double(statement_, index_);
}

template <>
PN<BaseString> SQLColumn::object() const {
    // The text has to be fetched before its length: this call may convert the value, and
    // sqlite3_column_bytes then counts the converted UTF-8.
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, index_));
    return text ? PN<BaseString>(BaseString::stringWithBytes(text, sqlite3_column_bytes(statement_, index_)))
                : nullptr;
}

PN<BaseNumber> SQLColumn::number(int storageClass) const {
    switch (storageClass) {
    case SQLITE_NULL:
        return nullptr;
    case SQLITE_INTEGER:
        return BaseNumber::numberWithValue(BaseNumber::valueWithInteger(integer()));
    // Text asked for as a number comes here too, and SQLite converts it: "12.5" gives 12.5.
    default:
        return BaseNumber::numberWithValue(
            BaseNumber::valueWithDouble(sqlite3_column_double(statement_, index_), dimension_));
    }
}

template <>
PN<BaseNumber> SQLColumn::object() const {
    return number(sqlite3_column_type(statement_, index_));
}

template <>
PN<BaseBuffer> SQLColumn::object() const {
    // NULL and an empty blob both give a null pointer below; the class read here makes the one
    // null and the other an empty buffer.
    const bool isBlob = sqlite3_column_type(statement_, index_) == SQLITE_BLOB;
    const void* bytes = sqlite3_column_blob(statement_, index_); // null for an empty blob too
    if (!isBlob && !bytes)
        return nullptr;
    return BaseBuffer::bufferWithBytes(bytes,
                                       static_cast<uint64_t>(sqlite3_column_bytes(statement_, index_)));
}

template <>
PN<BaseDate> SQLColumn::object() const {
    const double seconds = real();
    return std::isnan(seconds) ? nullptr : PN<BaseDate>(makeObject<BaseDate>(seconds));
}

template <>
PN<BaseObject> SQLColumn::object() const {
    const int storageClass = sqlite3_column_type(statement_, index_);
    switch (storageClass) {
    case SQLITE_TEXT:
        return object<BaseString>();
    case SQLITE_BLOB:
        return object<BaseBuffer>();
    default:
        return number(storageClass);
    }
}
