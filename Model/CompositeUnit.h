#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Model/UnitsMode.h"

// A display unit: its label, and how many SI units it is.
struct UnitDescriptor {
    double factor = 0;
    Owned<BaseString> label = ""_S;
};

// The values that a display unit shows, in that unit.
struct UnitValuesBounds {
    double minimum = 0;
    double maximum = 1;
    double step = 0.1; // decides the number of decimals
};

// A value as a diver reads it.
struct DisplayedUnit {
    double value = 0;
    unsigned decimals = 0;
    UnitValuesBounds bounds;
    Owned<BaseString> label = ""_S;

    enum class Label { Hide, Show };
    NN<BaseString> format(Label shown = Label::Show) const;
};

// A quantity with its metric and its imperial display unit. The value is in SI; what is shown is kept within
// the bounds of the display unit.
class CompositeUnit final : public BaseObject {
public:
    // The units of each use, with their bounds.
    static NN<CompositeUnit> altitude(double metres);
    static NN<CompositeUnit> depth(double metres);
    static NN<CompositeUnit> fineDepth(double metres);
    static NN<CompositeUnit> cylinderPressure(double pascals);
    enum class Direction { Descending, Ascending };
    static NN<CompositeUnit> speed(double metresPerSecond, Direction direction);
    static NN<CompositeUnit> volume(double litres);
    static NN<CompositeUnit> weight(double kilograms);
    // "distance", "time", "speed", "pressure", "cylinder_pressure", "volume", "volume_flow", "weight",
    // "metabolic_rate" or "setpoint". An unknown quantity is logged and has empty units.
    static NN<CompositeUnit> withQuantity(const NN<BaseString>& quantity, double value);

    // What the host is told about display units: {"distance_M": {"unit": "m", "factor": 1}, ...}.
    static NN<BaseDictionary> defaultUnitTemplates();

    void setValue(double value) { value_ = value; }
    // The value within the bounds, which it keeps from then on.
    DisplayedUnit displayedUnit(UnitsMode mode);
    // Another value's text in the current units mode.
    enum class Given { SI, DisplayUnit };
    NN<BaseString> formatValue(double value, Given unit = Given::SI);
    NN<BaseString> formatWithUnit(UnitsMode mode, DisplayedUnit::Label shown = DisplayedUnit::Label::Show);

    CompositeUnit(UnitDescriptor metric, UnitDescriptor imperial, double value);

private:
    struct Unit {
        UnitDescriptor descriptor;
        UnitValuesBounds bounds;
    };
    static NN<CompositeUnit> withBounds(const NN<BaseString>& quantity, double value, UnitValuesBounds metric,
                                        UnitValuesBounds imperial);

    Unit metric_;
    Unit imperial_;
    double value_;
};

// "62:05" for 3725.9 s.
NN<BaseString> formatMinutesSeconds(double seconds);
