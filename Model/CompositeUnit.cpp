/*
 * Turns SI values into the texts that a diver reads in metric or imperial units. One table gives
 * the labels and factors, both to the lookup behind the named makers of units and to the templates
 * for the host. A maker adds the bounds of its use; displayedUnit then divides by the factor,
 * keeps the result within the bounds and picks the decimals, and DisplayedUnit::format writes the
 * text. Showing a value also changes it: the bounded value replaces the stored one, so a caller
 * who needs the original again has to set it again.
 */
#include "Model/CompositeUnit.h"

#include "Core/Configuration/BaseUnitFormatter.h"
#include "Core/Utility/DebugManager.h"
#include "Model/DivePhysics.h"

#include <algorithm>

namespace {
// The display units of each quantity; a factor is the number of SI units in one of them.
struct QuantityUnits {
    const char* quantity;
    const char* metricLabel;
    double metricFactor;
    const char* imperialLabel;
    double imperialFactor;
};
// The lookup compares the names as exact text. Each factor leads from the display unit to SI: 1
// ft/min is 0.3048 m / 60 s = 0.00508 m/s.
constexpr QuantityUnits quantities[] = {
    {"distance", "m", 1, "ft", foot},
    {"time", "min", 60, "min", 60},
    {"speed", "m/min", 1 / 60.0, "ft/min", 0.00508},
    {"pressure", "hPa", 100, "in/hg", 3386.39},
    {"cylinder_pressure", "bar", 100000, "psi", 6894.757},
    {"volume_flow", "l/min", 1 / 60.0, "cuft/min", 0.4719474},
    {"volume", "l", 1, "cuft", 28.31681990785707},
    {"weight", "kg", 1, "lb", 0.45359},
    {"metabolic_rate", "l/min", 1 / 60.0, "cuft/min", 0.4719474},
    {"setpoint", "", 1, "", 1},
};

UnitDescriptor descriptor(const char* label, double factor) {
    return {factor, BaseString::stringWithBytes(label)};
}
} // namespace

// Both units start with the default bounds, 0 to 1 in steps of 0.1, until withBounds replaces
// them.
CompositeUnit::CompositeUnit(UnitDescriptor metric, UnitDescriptor imperial, double value)
    : metric_{std::move(metric), {}}, imperial_{std::move(imperial), {}}, value_(value) {}

NN<BaseDictionary> CompositeUnit::defaultUnitTemplates() {
    const NN<BaseDictionary> templates = makeObject<BaseDictionary>();
    const auto add = [&](const char* quantity, UnitsMode mode, const char* label, double factor) {
        templates->setObjectForKey(
            BaseDictionary::dictionaryWithKeysAndValues({{"unit", label}, {"factor", factor}}),
            unitsModeKey(quantity, mode));
    };
    // Ten quantities in two modes give twenty entries, each under its own key.
    for (const QuantityUnits& units : quantities) {
        add(units.quantity, UnitsMode::Metric, units.metricLabel, units.metricFactor);
        add(units.quantity, UnitsMode::Imperial, units.imperialLabel, units.imperialFactor);
    }
    return templates;
}

NN<CompositeUnit> CompositeUnit::withQuantity(const NN<BaseString>& quantity, double value) {
    for (const QuantityUnits& units : quantities)
        if (quantity->text() == units.quantity)
            return makeObject<CompositeUnit>(descriptor(units.metricLabel, units.metricFactor),
                                             descriptor(units.imperialLabel, units.imperialFactor), value);
    DebugManager::log(LogLevel::Error,
                      "unable to find suitable descriptor for unit. Units might not be initialized (%S)",
                      quantity);
    return makeObject<CompositeUnit>(UnitDescriptor(), UnitDescriptor(), value);
}

NN<CompositeUnit> CompositeUnit::withBounds(const NN<BaseString>& quantity, double value,
                                            UnitValuesBounds metric, UnitValuesBounds imperial) {
    // The bounds are in the display unit and not in SI, so each mode has round limits of its own:
    // 300 m beside 985 ft, though 300 m is 984.25 ft.
    const NN<CompositeUnit> unit = withQuantity(quantity, value);
    unit->metric_.bounds = metric;
    unit->imperial_.bounds = imperial;
    return unit;
}

NN<CompositeUnit> CompositeUnit::altitude(double metres) {
    return withBounds("distance"_S, metres, {-430, 4000, 10}, {-1400, 13100, 100});
}
NN<CompositeUnit> CompositeUnit::depth(double metres) {
    return withBounds("distance"_S, metres, {0, 300, 1}, {0, 985, 5});
}
NN<CompositeUnit> CompositeUnit::fineDepth(double metres) {
    // The step of 0.5 gives metres one decimal, while the step of 5 leaves feet whole.
    return withBounds("distance"_S, metres, {0, 300, 0.5}, {0, 985, 5});
}
NN<CompositeUnit> CompositeUnit::cylinderPressure(double pascals) {
    return withBounds("cylinder_pressure"_S, pascals, {0, 300, 1}, {0, 4400, 10});
}
// An ascent is a negative speed, so its bounds mirror those of a descent. The bound next to zero
// keeps a very slow speed from being shown as none.
NN<CompositeUnit> CompositeUnit::speed(double metresPerSecond, Direction direction) {
    return direction == Direction::Descending
               ? withBounds("speed"_S, metresPerSecond, {1, 80, 1}, {3, 264, 3})
               : withBounds("speed"_S, metresPerSecond, {-80, -1, 1}, {-264, -3, 3});
}
NN<CompositeUnit> CompositeUnit::volume(double litres) {
    return withBounds("volume"_S, litres, {0, 999999, 1}, {0, 999999, 0.5});
}
NN<CompositeUnit> CompositeUnit::weight(double kilograms) {
    return withBounds("weight"_S, kilograms, {0, 999999, 0.1}, {0, 999999, 0.1});
}

DisplayedUnit CompositeUnit::displayedUnit(UnitsMode mode) {
    const Unit& unit = mode == UnitsMode::Imperial ? imperial_ : metric_;
    const double value = value_ / unit.descriptor.factor;
    // The bounds apply after the division. A depth of 400 m becomes 300 m in the metric mode.
    const double shown =
        value < unit.bounds.minimum ? unit.bounds.minimum : std::min(value, unit.bounds.maximum);
    // From here on the bounded value counts. After 400 m was shown as 300 m, the imperial mode
    // starts from 300 m and gives 984.25 ft.
    value_ = shown * unit.descriptor.factor;
    // Without display units of their own, SI values are shown in the metric ones.
    const double step = unit.bounds.step;
    // A step of 0.1 or 0.5 gives one decimal, a step of 1 or more none. The value isn't rounded to
    // the step: 18 m with a step of 5 ft stays 59 ft.
    return {shown, step < 0.1 ? 3u : step < 1 ? 1u : 0u, unit.bounds, unit.descriptor.label};
}

NN<BaseString> CompositeUnit::formatValue(double value, Given given) {
    // displayedUnit reads and overwrites value_, so the unit's own value is put aside here and put
    // back before the text is made.
    const double ownValue = value_;
    const UnitsMode mode = currentUnitsMode();
    // A value given in the display unit is first turned into SI, since displayedUnit divides by
    // the same factor: 60 ft becomes 18.288 m and then 60 ft again.
    value_ = given == Given::SI
                 ? value
                 : value * (mode == UnitsMode::Imperial ? imperial_ : metric_).descriptor.factor;
    const DisplayedUnit displayed = displayedUnit(mode);
    value_ = ownValue;
    return displayed.format();
}

NN<BaseString> CompositeUnit::formatWithUnit(UnitsMode mode, DisplayedUnit::Label shown) {
    return displayedUnit(mode).format(shown);
}

NN<BaseString> DisplayedUnit::format(Label shown) const {
    const auto formatter = makeObject<BaseUnitFormatter>();
    formatter->setUnitLabel(label);
    formatter->setDecimalsCount(decimals);
    return formatter->stringForValue(value, shown == Label::Show ? BaseUnitFormatter::WithUnit::Yes
                                                                 : BaseUnitFormatter::WithUnit::No);
}

NN<BaseString> formatMinutesSeconds(double seconds) {
    // The fraction is cut off and not rounded, so 59.99 s is still 00:59. Minutes run on past 59
    // without hours.
    const auto whole = static_cast<int64_t>(seconds);
    return BaseString::stringWithFormat("%02d:%02d", whole / 60, whole % 60);
}
