/*
 * Holds the unit tables against the name lookup, then checks parsing, temperatures and formatting
 * with rows of input and expected output. The first test walks through the tables themselves, so
 * it covers new units without a change, except for the total number of names.
 */
#include "Core/Utility/PhysicalUnits.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(PhysicalUnits, eachNameFindsItsOwnUnit) {
    int names = 0;
    for (uint8_t dimension = Dimension::mass; dimension <= Dimension::other; ++dimension) {
        for (const PhysicalUnit& unit : unitsOfDimension(dimension)) {
            std::string rest = std::string(unit.symbol) + "," + unit.aliases;
            if (!*unit.aliases)
                rest.pop_back();
            // The stream works on its own copy of the text, so `rest` can take the single names.
            for (std::stringstream list(rest); std::getline(list, rest, ',');) {
                const PhysicalUnit* found = nullptr;
                EXPECT_EQ(unitForName(rest, found), dimension) << rest;
                // Compares addresses: a name used by two units finds the one entered first and
                // fails for the other.
                EXPECT_EQ(found, &unit) << rest;
                ++names;
            }
            EXPECT_NEAR(unit.toSIFactor * unit.fromSIFactor, 1, 1e-9) << unit.symbol;
        }
        EXPECT_EQ(unitsOfDimension(dimension)[0].toSIFactor, 1);
        EXPECT_EQ(siUnitSymbol(dimension)->text(), unitsOfDimension(dimension)[0].symbol);
    }
    // Symbols and aliases together, 15 of them for distance alone. Adding or removing a name means
    // changing this number.
    EXPECT_EQ(names, 87);

    const PhysicalUnit* none = nullptr;
    // "ft" and "FT" are both names, but case is not ignored.
    EXPECT_EQ(unitForName("Ft", none), Dimension::scalar);
    EXPECT_STREQ(none->symbol, "");
    EXPECT_FALSE(siUnitSymbol(Dimension::scalar));
    EXPECT_FALSE(siUnitSymbol(200)); // the tag of a stored number can be anything
}

TEST(PhysicalUnits, readsValuesWithUnits) {
    const struct {
        const char* text;
        double value; // NaN: refused
        uint8_t dimension;
    } rows[] = {
        {"12.5 ft", 3.81, Dimension::distance},
        {"12.5_ft", 3.81, Dimension::distance},
        {"12.5ft", 3.81, Dimension::distance},
        {"20 degC", 293.15, Dimension::temperature},
        {"68 °F", 293.15, Dimension::temperature},
        {"-1e3 km/h", -277.777778, Dimension::speed},
        {" 20", 20, Dimension::scalar},
        {"20 parsec", NAN, 0},
        {"20 ft ", NAN, 0},
        {"20 ", NAN, 0},
        {"x", NAN, 0},
        {"", NAN, 0},
    };
    for (const auto& [text, expected, expectedDimension] : rows) {
        // No accepted row expects these starting values, so a result that was never written shows
        // up.
        double value = NAN;
        uint8_t dimension = Dimension::other;
        EXPECT_EQ(parseValueWithUnit(text, value, dimension), !std::isnan(expected)) << text;
        if (!std::isnan(expected)) {
            EXPECT_NEAR(value, expected, 1e-6) << text;
            EXPECT_EQ(dimension, expectedDimension) << text;
        }
    }
}

TEST(PhysicalUnits, convertsTemperatures) {
    // 273.15 * 1.8 = 491.67, less 459.67 is 32.
    EXPECT_NEAR(temperatureFromKelvin(273.15, TemperatureUnit::Fahrenheit), 32, 1e-9);
    EXPECT_NEAR(temperatureToKelvin(100, TemperatureUnit::Celsius), 373.15, 1e-9);
    EXPECT_EQ(temperatureToKelvin(5, TemperatureUnit::Kelvin), 5);
}

// The rows cover each way to the default format, the NaN text, unknown names and odd conversions.
// A '*' takes no argument, and a huge width is cut down: the last row expects 99 characters.
TEST(PhysicalUnits, writesValuesInUnits) {
    constexpr auto m = Dimension::distance;
    const struct {
        const char* format;
        double value;
        uint8_t dimension;
        std::string expected;
    } rows[] = {
        {nullptr, 1.5, m, "1.5 m"},
        {nullptr, NAN, m, "-"},
        {nullptr, 101325, Dimension::pressure, "101325 Pa"},
        {"depth_1", 1.5, m, "1.5 m"},
        {"%.1f and much more than 32 bytes of text", 1.5, m, "1.5 m"},
        {"%.1f [ft]", 3.048, m, "10.0 ft"},
        {"%.1f[?ft]", 3.048, m, "10.0"},
        {"%.2f [m]", 3.048, m, "3.05 m"}, // names of one letter are not looked up
        {"%.0f [°C]", 293.15, Dimension::temperature, "20 °C"},
        {"%.1f [parsec]", 1.5, m, "1.5 m"},
        {"%.0f%% [", 5, m, "5% ["},
        {"%.1f [ft]|none", NAN, m, "none"},
        {"%g", NAN, m, "nan"},
        // No format reads arguments that aren't there or fills memory.
        {"%s%n%d", 1, m, "%s%n%d"},
        {"%*f", 1.5, m, "1.500000"},
        {"%999999999.0f", 1, m, std::string(98, ' ') + "1"},
    };
    // A null format is named in the message, since a null char pointer must not be streamed.
    for (const auto& [format, value, dimension, expected] : rows)
        EXPECT_EQ(formatUnitValue(format, value, dimension)->text(), expected) << (format ? format : "null");
}
