#pragma once

#include "Model/DiveParameters.h"

// How dive logs, dive computers and lists of plans name the mode and the water of a dive. (Stored plans have
// other names: those of namesOf.)

constexpr SmartEnumBase logNamesOf(DiveMode) {
    return "OPEN_CIRCUIT, CLOSED_CIRCUIT_REBREATHER, CCR_BAILOUT,U8";
}
constexpr SmartEnumBase logNamesOf(WaterType) {
    return "SALTED_1030, SALTED_EN13319, FRESH,U8";
}

// logNameOf(WaterType::Fresh) is "FRESH".
template <class Enumeration>
NN<BaseString> logNameOf(Enumeration value) {
    return logNamesOf(value).convertToName(static_cast<int64_t>(value));
}

// The value that has this name, exactly as written; the default for null and for any other text.
template <class Enumeration>
Enumeration valueWithLogName(const PN<BaseString>& name, Enumeration defaultValue) {
    return static_cast<Enumeration>(
        logNamesOf(defaultValue).convertWithDefault(name, static_cast<int64_t>(defaultValue)));
}

// The same for a stored value, which may also be the number behind a name, or its digits.
template <class Enumeration>
Enumeration storedLogValue(const PN<BaseObject>& stored, Enumeration defaultValue) {
    const double number = BaseObject::numberValue(stored, NAN, BaseObject::NumberTexts::Accept);
    if (std::isnan(number))
        return valueWithLogName(BaseObject::stringValue(stored), defaultValue);
    for (uint8_t value = 0; logNamesOf(defaultValue).nameForValue(value); ++value)
        if (value == number)
            return static_cast<Enumeration>(value);
    return defaultValue;
}
