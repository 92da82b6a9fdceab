#pragma once

#include "Core/Utility/SmartEnumBase.h"

// The units that a diver reads. Everything inside the model is SI.
enum class UnitsMode : uint8_t { Metric, Imperial, SI };
constexpr SmartEnumBase namesOf(UnitsMode) {
    return "Metric, Imperial, SI,U8";
}

// The mode of a name in capital or small letters, since hosts send both; the default for any other text.
UnitsMode unitsModeNamed(const PN<BaseString>& name, UnitsMode defaultMode = UnitsMode::Metric);

// The mode in which the calling thread formats texts: that of its innermost scope, else the process's.
UnitsMode currentUnitsMode();
void setProcessUnitsMode(UnitsMode mode);

// While it lives, its thread formats texts in this mode. Other threads keep theirs.
class UnitsModeScope {
public:
    explicit UnitsModeScope(UnitsMode mode);
    ~UnitsModeScope();
    UnitsModeScope(const UnitsModeScope&) = delete;
    UnitsModeScope& operator=(const UnitsModeScope&) = delete;

private:
    const int outer_; // the mode of the scope outside, -1 for none
};

// "Parameters" in Metric gives "Parameters_M": the key of a value that is stored once for each mode.
NN<BaseString> unitsModeKey(const char* name, UnitsMode mode);
