/*
 * Converts numbers between SI and other units, and reads and writes them as text. Constant tables,
 * one for each dimension, list the units with the base unit first, which has factor 1 and no
 * offset; the dimension's code picks the table. A map from symbols and aliases to units is built
 * from these tables at the first lookup and serves both parsing and formatting. Values are kept in
 * the base unit: parsing converts on the way in, formatting on the way out.
 */
#include "Core/Utility/PhysicalUnits.h"

#include "Core/Utility/ASCII.h"
#include "Core/Utility/FormatConversion.h"
#include "Platform/NumberText.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <unordered_map>

namespace {
// The empty symbol marks "no unit": lookups answer this entry when they find nothing.
constexpr PhysicalUnit scalarUnits[] = {{"", "", 1, 1}};
constexpr PhysicalUnit massUnits[] = {
    {"kg", "", 1, 1},
    {"lb", "", 0.45359237, 2.2046226218487757},
};
// Names are matched exactly, so another spelling or case needs an alias. A FlightLevel is 100 ft,
// or 30.48 m, and a MeanEarthDegree is MeanEarthRadius * π / 180.
constexpr PhysicalUnit distanceUnits[] = {
    {"m", "M", 1, 1},
    {"km", "KM", 1000, 0.001},
    {"ft", "FT,f", 0.3048, 3.280839895013123},
    {"NM", "", 1852, 0.0005399568034557236},
    {"SM", "", 1609.344, 0.0006213711922373339},
    {"FlightLevel", "", 30.48, 0.03280839895013123},
    {"MeanEarthRadius", "", 6372797.560856, 1.5691695687030094e-07},
    {"MeanEarthDegree", "", 111226.3, 8.990679362704684e-06},
    {"mm", "", 0.001, 1000},
    {"cm", "", 0.01, 100},
    {"in", "", 0.0254, 39.37007874015748},
};
// The two factors are those of the distance units exchanged: 1 /NM is 1 / 1852 /m.
constexpr PhysicalUnit perDistanceUnits[] = {
    {"/m", "per_m", 1, 1},
    {"/NM", "per_NM", 0.0005399568034557236, 1852},
    {"/MeanEarthDegree", "", 8.990679362704684e-06, 111226.3},
};
constexpr PhysicalUnit areaUnits[] = {
    {"m²", "m2", 1, 1},
    {"km²", "km2", 1000000, 1e-06},
    {"MeanEarthSteradian", "", 40612548751652.18, 2.4622931353435888e-14},
};
constexpr PhysicalUnit densityUnits[] = {{"kg/m³", "kg_per_m3", 1, 1}};
constexpr PhysicalUnit speedUnits[] = {
    {"m/s", "mps,m_per_s", 1, 1},
    {"m/min", "mpmin,m_per_min", 0.016666666666666666, 60},
    {"km/h", "kmh,km_per_h", 0.2777777777777778, 3.6},
    {"kts", "", 0.5144444444444445, 1.9438444924406046},
    {"ft/min", "ft_per_min", 0.00508, 196.85039370078738},
    {"mph", "", 0.44704, 2.236936292054402},
};
constexpr PhysicalUnit timeUnits[] = {
    {"s", "", 1, 1},
    {"min", "", 60, 0.016666666666666666},
    {"hour", "h", 3600, 0.0002777777777777778},
    {"day", "", 86400, 1.1574074074074073e-05},
    {"ms", "", 0.001, 1000},
};
constexpr PhysicalUnit accelerationUnits[] = {
    {"m/s²", "m_per_s2", 1, 1},
    {"G", "", 9.80665, 0.10197162129779283},
};
constexpr PhysicalUnit frequencyUnits[] = {
    {"Hz", "", 1, 1},
    {"kHz", "", 1000, 0.001},
    {"MHz", "", 1000000, 1e-06},
};
// The order must be that of TemperatureUnit, whose values serve as indices here. The offset is
// added before the factor is applied: 68 °F is (68 + 459.67) * 5 / 9 = 293.15 K.
constexpr PhysicalUnit temperatureUnits[] = {
    {"K", "", 1, 1},
    {"°C", "degC", 1, 1, 273.15},
    {"°F", "degF", 0.5555555555555556, 1.8, 459.67},
};
constexpr PhysicalUnit pressureUnits[] = {
    {"Pa", "", 1, 1},
    {"hPa", "", 100, 0.01},
    {"Bar", "", 100000, 1e-05},
    {"inHg", "", 3386.38, 0.0002953005864669647},
    {"Atm", "", 101325, 9.869232667160129e-06},
};
// Angles are based on the degree, not the radian, and so are the angle rates and the units per
// angle below.
constexpr PhysicalUnit angleUnits[] = {
    {"°", "deg", 1, 1},
    {"rad", "", 57.29577951308232, 0.017453292519943295},
    {"Revolution", "", 360, 0.002777777777777778},
    {"arcmin", "", 0.016666666666666666, 60},
    {"arcsec", "", 0.0002777777777777778, 3600},
};
constexpr PhysicalUnit angleRateUnits[] = {
    {"°/s", "deg_per_s", 1, 1},
    {"rad/s", "", 57.29577951308232, 0.017453292519943295},
};
constexpr PhysicalUnit perAngleUnits[] = {
    {"/°", "per_deg", 1, 1},
    {"/rad", "per_rad", 0.017453292519943295, 57.29577951308232},
};
constexpr PhysicalUnit massFlowRateUnits[] = {
    {"kg/s", "kg_per_s", 1, 1},
    {"kg/h", "kg_per_h", 0.0002777777777777777, 3600},
};
// A lb·in is the product of the factors of lb and in: 0.45359237 * 0.0254 = 0.011521246198.
constexpr PhysicalUnit momentUnits[] = {
    {"kg·m", "kg_m,kgm", 1, 1},
    {"kg·cm", "", 0.01, 100},
    {"lb·in", "", 0.011521246198, 86.79616621451872},
};
constexpr PhysicalUnit otherUnits[] = {{"[?]", "", 1, 1}};

// By dimension code.
constexpr std::span<const PhysicalUnit> dimensions[] = {
    scalarUnits, massUnits,      distanceUnits,     perDistanceUnits,  areaUnits,        densityUnits,
    speedUnits,  timeUnits,      accelerationUnits, frequencyUnits,    temperatureUnits, pressureUnits,
    angleUnits,  angleRateUnits, perAngleUnits,     massFlowRateUnits, momentUnits,      otherUnits,
};
// Catches a dimension without a table, but not two tables in the wrong order.
static_assert(std::size(dimensions) == Dimension::other + 1);

// Points into the constant tables above, so it stays valid for the whole run.
struct NamedUnit {
    uint8_t dimension;
    const PhysicalUnit* unit;
};
using UnitsByName = std::unordered_map<std::string_view, NamedUnit>;

// The keys are views of the string literals in the tables, so no text is copied. If a name occurs
// twice, emplace keeps the first unit.
UnitsByName makeUnitsByName() {
    UnitsByName result;
    // Starts behind the scalar unit, so that the empty name is not found.
    for (uint8_t dimension = Dimension::mass; dimension < std::size(dimensions); ++dimension) {
        for (const PhysicalUnit& unit : dimensions[dimension]) {
            result.emplace(unit.symbol, NamedUnit{dimension, &unit});
            for (std::string_view aliases = unit.aliases; !aliases.empty();) {
                // Without a further comma, find gives npos and the rest is the last alias. For
                // "mps,m_per_s" the lengths are 3 and 7; the second min below keeps the removal
                // from going past the end.
                const size_t length = std::min(aliases.find(','), aliases.size());
                result.emplace(aliases.substr(0, length), NamedUnit{dimension, &unit});
                aliases.remove_prefix(std::min(length + 1, aliases.size()));
            }
        }
    }
    return result;
}

const PhysicalUnit& temperatureUnit(TemperatureUnit unit) {
    return temperatureUnits[static_cast<size_t>(unit)];
}
} // namespace

// The result is never empty, so callers may take element 0 for any code.
std::span<const PhysicalUnit> unitsOfDimension(uint8_t dimension) {
    return dimension < std::size(dimensions) ? dimensions[dimension] : scalarUnits;
}

// The map is built once, by the first call, and only read afterwards. `unit` is set in either case
// and never null on return.
uint8_t unitForName(TextView name, const PhysicalUnit*& unit) {
    static const UnitsByName& unitsByName = *new UnitsByName(makeUnitsByName()); // outlives every thread
    const auto found = unitsByName.find(name);
    const NamedUnit result =
        found == unitsByName.end() ? NamedUnit{Dimension::scalar, scalarUnits} : found->second;
    unit = result.unit;
    return result.dimension;
}

// Both results are written only on success; after false the caller's variables are as they were.
bool parseValueWithUnit(const char* text, double& value, uint8_t& dimension) {
    char* end = nullptr;
    const double number = Platform::parseDouble(text, &end);
    if (end == text)
        return false;
    if (!*end) {
        value = number;
        dimension = Dimension::scalar;
        return true;
    }
    const PhysicalUnit* unit = nullptr;
    // Only what stands before the name is skipped. "20 ft " is refused because "ft " is no name,
    // and "20 " because the empty name is none.
    const uint8_t unitDimension = unitForName(end + std::strspn(end, " _"), unit);
    if (unitDimension == Dimension::scalar)
        return false;
    value = unit->toSI(number);
    dimension = unitDimension;
    return true;
}

PN<BaseString> siUnitSymbol(uint8_t dimension) {
    const char* const symbol = unitsOfDimension(dimension)[0].symbol;
    return *symbol ? BaseString::stringWithBytes(symbol) : PN<BaseString>();
}

double temperatureToKelvin(double value, TemperatureUnit unit) {
    return temperatureUnit(unit).toSI(value);
}
double temperatureFromKelvin(double kelvin, TemperatureUnit unit) {
    return temperatureUnit(unit).fromSI(kelvin);
}

namespace {
constexpr TextView defaultUnitFormat = "%.15g []|-";
constexpr size_t longestUnitFormat = 31;
} // namespace

// Works in three steps: choose the format or its NaN part, find the unit in the first brackets and
// convert the value, then copy the text while replacing conversions and brackets.
NN<BaseString> formatUnitValue(TextView format, double value, uint8_t dimension) {
    if (format.isNull() || format.size() > longestUnitFormat || ASCII::isIdentifier(format))
        format = defaultUnitFormat;
    // Without a bar, NaN goes through the number conversion like any value and "%g" gives "nan".
    // The part behind the bar is processed like a format as well.
    const size_t bar = format.find('|');
    if (bar != TextView::npos)
        format = std::isnan(value) ? format.substr(bar + 1) : format.substr(0, bar);

    const PhysicalUnit* unit = &unitsOfDimension(dimension)[0];
    // Without '[' the second search starts at npos and finds nothing either, so one check covers
    // both.
    const size_t opening = format.find('['), closing = format.find(']', opening);
    if (closing != TextView::npos) {
        std::string_view name = format.substr(opening + 1, closing - opening - 1);
        if (name.starts_with('?'))
            name.remove_prefix(1);
        const PhysicalUnit* named = nullptr;
        // The size is in bytes, so "°" with its two bytes in UTF-8 is looked up while "m" is not.
        // If nothing is found, value and symbol stay those of the base unit.
        if (name.size() >= 2 && unitForName(name, named) != Dimension::scalar) {
            unit = named;
            value = unit->fromSI(value);
        }
    }

    FormatBuffer buffer;
    const std::string text(format); // the conversions are read up to a zero byte
    for (const char* next = text.c_str(); *next;) {
        if (*next == '%') {
            const char* end = next + 1;
            const FormatConversion conversion = FormatConversion::read(end);
            // The letter is tested first because strchr would find a zero byte at the end of the
            // list. Conversions that don't take a real number, such as "%s" or "%d", remain as
            // text.
            if (conversion.letter && std::strchr("fFeEgGaA", conversion.letter)) {
                conversion.appendReal(buffer, value);
                next = end;
                continue;
            }
            // Skips the first of two percent signs; the second is written below.
            if (next[1] == '%')
                ++next;
        } else if (const char* end = std::strchr(next, ']'); *next == '[' && end) {
            // Any brackets get the symbol of the unit chosen above, whatever name they hold.
            if (next[1] != '?')
                buffer.appendString(unit->symbol);
            next = end + 1;
            continue;
        }
        // Also takes a '%' that begins no accepted conversion and a '[' that is never closed.
        buffer.appendByte(*next++);
    }
    return buffer.makeString();
}
