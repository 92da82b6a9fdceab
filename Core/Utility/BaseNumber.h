#pragma once

#include "Core/Utility/BaseImmutableObject.h"

// The number of every numeric JSON field, setting and database column: a 64-bit integer, a boolean, a double
// or a float, with a tag. The tag of a real number is the physical dimension of its value, which is then in
// SI units; that of an integer is the code of the enumeration it belongs to. 0 is none.
class BaseNumber : public BaseImmutableObject {
public:
    static const char className[];

    enum class Kind : uint8_t { Integer, Boolean, Double, Float };

    struct Value {
        union {
            int64_t integer;
            bool boolean;
            double doubleNumber;
            float floatNumber;
        };
        Kind kind;
        uint8_t tag;
    };
    static Value valueWithInteger(int64_t value, uint8_t tag = 0) {
        return {{.integer = value}, Kind::Integer, tag};
    }
    static Value valueWithBool(bool value) { return {{.boolean = value}, Kind::Boolean, 0}; }
    static Value valueWithDouble(double value, uint8_t tag = 0) {
        return {{.doubleNumber = value}, Kind::Double, tag};
    }
    static Value valueWithFloat(float value, uint8_t tag = 0) {
        return {{.floatNumber = value}, Kind::Float, tag};
    }

    // Booleans and small integers, without a tag up to 10,000, are one shared object for each value and tag.
    static NN<BaseNumber> numberWithValue(Value value);

    explicit BaseNumber(Value value) : value_(value) {}

    const Value& value() const { return value_; }
    Kind kind() const { return value_.kind; }
    uint8_t tag() const { return value_.tag; }
    bool boolValue() const; // NaN is true
    double doubleValue() const;
    // Real numbers are rounded, halves up; one that doesn't fit answers the default.
    int64_t int64Value(int64_t defaultValue = 0) const;
    int32_t intValue(int32_t defaultValue = 0) const;

    // BaseImmutableObject
    uint32_t hash() const override; // numbers that are equal across kinds hash alike
    NN<BaseImmutableObject> mutableCopy() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject&) const override { return false; }
    bool isEqual(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const final;
    void appendTextForFormat(FormatBuffer& buffer, uint16_t formatCode) const override;

protected:
    Value value_;
};

// A number that is changed in place. One thread at a time changes it.
class BaseMutableNumber final : public BaseNumber {
public:
    using BaseNumber::BaseNumber;

    void setValue(Value value) {
        value_ = value;
        forgetHash();
    }

    // BaseImmutableObject
    NN<BaseImmutableObject> immutableCopy() const override { return numberWithValue(value_); }
    NN<BaseImmutableObject> mutableCopy() const override { return NN<BaseImmutableObject>(*this); }

    // BaseObject
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override; // without the tag
};

// Gives every enumeration type a one-byte code, in the order in which the types are first used in a run.
class KnownEnumerationsTypes {
public:
    static uint8_t codeForType(const std::type_info& type);
};

inline PN<BaseNumber> asBaseNumber(PN<BaseObject> object) {
    return asClass<BaseNumber>(std::move(object));
}
