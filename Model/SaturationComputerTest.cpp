#include "Model/PlannedDiveTest.h"

#include <gtest/gtest.h>

TEST(Scratch, prints) {
    BaseAutoreleasePool pool;
    for (double depth : {12, 15, 18, 21, 24, 27, 30, 33, 36, 39, 42}) {
        double minutes = 3;
        for (;; ++minutes) {
            BaseAutoreleasePool inner;
            const auto parameters = computationParameters(1, 1);
            parameters->addDive(diveParameters({{{depth, minutes}}}));
            const auto computer = makeObject<SaturationComputer>(parameters);
            computer->computeDives();
            if (!stopsOf(*ComputedDives::lastObject(computer->getComputedDives())).empty()) break;
        }
        printf("B %g: %g\n", depth, minutes - 1);
    }
    for (double feet : {30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 150, 160, 170, 180, 190}) {
        double minutes = 2;
        for (;; ++minutes) {
            BaseAutoreleasePool inner;
            const auto parameters = computationParameters(1, 1);
            parameters->setDecompressionModel(DecompressionModel::ThalmannVVal79);
            parameters->setUnitsMode(UnitsMode::Imperial);
            parameters->addDive(diveParameters({{{feet * 0.3048, minutes}}}));
            const auto computer = makeObject<SaturationComputer>(parameters);
            computer->computeDives();
            if (!stopsOf(*ComputedDives::lastObject(computer->getComputedDives())).empty()) break;
        }
        printf("N %g: %g\n", feet, minutes - 1);
    }
    for (auto [feet, minutes] : {std::pair{100., 30.}, {100., 35.}, {100., 40.}, {100., 50.}, {100., 60.}, {60., 70.}, {60., 80.}, {60., 100.}, {60., 120.}, {150., 30.}}) {
            const auto parameters = computationParameters(1, 1);
            parameters->setDecompressionModel(DecompressionModel::ThalmannVVal79);
            parameters->setUnitsMode(UnitsMode::Imperial);
            parameters->addDive(diveParameters({{{feet * 0.3048, minutes}}}));
            const auto computer = makeObject<SaturationComputer>(parameters);
            computer->computeDives();
            printf("N %g %g %s\n", feet, minutes, stopsOf(*ComputedDives::lastObject(computer->getComputedDives())).c_str());
    }
}
