/*
 * Checks the texts of display units in both modes, and that the units mode set by a scope holds
 * for one thread and ends with the scope. The first test sets SI values on ready-made units; the
 * second formats through the current units mode of the thread.
 */
#include "Model/CompositeUnit.h"

#include "Core/Utility/BaseAutoreleasePool.h"

#include <gtest/gtest.h>

#include <thread>

TEST(CompositeUnitTest, showsValuesAsDiversReadThem) {
    BaseAutoreleasePool pool;
    using enum CompositeUnit::Direction;
    // Some values lie outside the bounds on purpose: 400 m stops at 300 m and 985 ft, and a
    // positive speed on an ascent stops at the slowest ascent, -1 m/min.
    const struct {
        NN<CompositeUnit> unit;
        double value;
        const char *metric, *imperial;
    } cases[] = {
        {CompositeUnit::depth(0), 30, "30 m", "98 ft"},
        {CompositeUnit::depth(0), 400, "300 m", "985 ft"},
        {CompositeUnit::fineDepth(0), 10.26, "10.3 m", "34 ft"},
        {CompositeUnit::altitude(0), -100, "-100 m", "-328 ft"},
        {CompositeUnit::cylinderPressure(0), 2e7, "200 bar", "2901 psi"},
        {CompositeUnit::weight(0), 2, "2.0 kg", "4.4 lb"},
        {CompositeUnit::speed(0, Descending), 0.3, "18 m/min", "59 ft/min"},
        {CompositeUnit::speed(0, Ascending), 0.3, "-1 m/min", "-3 ft/min"},
    };
    for (const auto& [unit, value, metric, imperial] : cases) {
        unit->setValue(value);
        EXPECT_EQ(unit->formatWithUnit(UnitsMode::Metric)->text(), metric);
        // Showing the metric text has put the bounded value into the unit, so the value is set
        // again. Otherwise 400 m would go on as 300 m and give 984 ft.
        unit->setValue(value);
        EXPECT_EQ(unit->formatWithUnit(UnitsMode::Imperial)->text(), imperial);
    }
    EXPECT_EQ(formatMinutesSeconds(3725.9)->text(), "62:05");
    EXPECT_EQ(formatMinutesSeconds(59.99)->text(), "00:59");
}

// A plan in feet must not change what the live dive computer shows on another thread.
TEST(CompositeUnitTest, aScopeChangesTheUnitsOfItsThreadAlone) {
    BaseAutoreleasePool pool;
    const auto depth = [] { return std::string(CompositeUnit::depth(0)->formatValue(18.288)->text()); };
    const UnitsModeScope imperial(UnitsMode::Imperial);
    EXPECT_EQ(depth(), "60 ft");
    EXPECT_EQ(CompositeUnit::depth(0)->formatValue(60, CompositeUnit::Given::DisplayUnit)->text(), "60 ft");
    // This thread runs while the imperial scope is still alive outside, and is joined before that
    // scope ends.
    std::thread([&] {
        BaseAutoreleasePool threadPool;
        EXPECT_EQ(depth(), "18 m");
    }).join();
    {
        const UnitsModeScope metric(UnitsMode::Metric);
        EXPECT_EQ(depth(), "18 m");
    }
    // The end of the inner scope brings back the imperial mode and not the default one.
    EXPECT_EQ(depth(), "60 ft");
}
