/*
 * Checks the gas choices of GasManager by comparing texts. Gases are made from short names, the
 * method under test runs, and described() turns the resulting legs or lists into one line, so that
 * a single comparison covers the gases, their order and the depths. The results carry the names
 * that the blends give themselves: EAN 50 comes back as Nitrox 50.
 */
#include "Model/PlannedDiveTest.h"

#include <gtest/gtest.h>

namespace {
// At 1.6 atm EAN 50 is usable up to an ambient pressure of 3.2 atm, at about 22 m, which the stop
// step of 3 m lowers to the 21 m expected below.
constexpr GasManager::Conditions conditions{{WaterType::Salt1030, standardAtmosphere}, 1.4, 1.6, 3};

NN<GasBlends> gasesNamed(std::initializer_list<const char*> names) {
    const NN<GasBlends> gases = makeObject<GasBlends>();
    for (const char* name : names)
        gases->addObject(gasNamed(name));
    return gases;
}

// "21 Trimix 18/45, 6 Nitrox 50, 0 OXYGEN"
std::string described(const std::vector<GasManager::Leg>& legs) {
    std::string text;
    // %.4g drops trailing zeros, so a depth of 21.0 reads "21".
    for (const GasManager::Leg& leg : legs)
        text +=
            (text.empty() ? "" : ", ") +
            std::string(BaseString::stringWithFormat("%.4g %S", leg.endDepth, leg.gas->getName())->text());
    return text;
}

// The names, divided by commas.
std::string described(const NN<GasBlends>& gases) {
    std::string text;
    for (const auto& gas : GasBlends::items(gases))
        text += (text.empty() ? "" : ", ") + std::string(gas->getName()->text());
    return text;
}
} // namespace

TEST(GasManager, switchesOnTheWayWhereTheNextGasCanBeBreathed) {
    BaseAutoreleasePool pool;
    const NN<GasBlends> gases = gasesNamed({"Oxygen", "EAN 50", "Trimix 18/45"});
    const NN<GasBlends> withSwitchDepth = gasesNamed({"Oxygen", "EAN 50", "Trimix 18/45"});
    // Index 1 is EAN 50. It is set in a second list so that the rows with the plain gases still
    // expect 21 m.
    GasBlends::objectAtIndex(withSwitchDepth, 1)->setSwitchDepth(15);
    // The rows refer to the lists above, which therefore have to outlive the table. A null name
    // stands for no gas.
    const struct {
        const char* why;
        double start, end;
        const char* current;
        const char* imposed;
        const NN<GasBlends>& gases;
        const char* legs;
    } rows[] = {
        {"richer gases on the way up", 40, 0, "Trimix 18/45", nullptr, gases,
         "21 Trimix 18/45, 6 Nitrox 50, 0 OXYGEN"},
        {"the user's switch depth counts", 40, 0, "Trimix 18/45", nullptr, withSwitchDepth,
         "15 Trimix 18/45, 6 Nitrox 50, 0 OXYGEN"},
        {"an imposed gas that is breathed already", 40, 0, "Trimix 18/45", "Trimix 18/45", gases,
         "0 Trimix 18/45"},
        {"a switch depth at either end is none", 21, 6, "Trimix 18/45", nullptr, gases, "6 Trimix 18/45"},
        {"no way", 12, 12, "EAN 50", nullptr, gases, "12 Nitrox 50"},
        {"down to a bottom gas", 0, 60, "EAN 50", "Trimix 18/45", gases, "18 Nitrox 50, 60 Trimix 18/45"},
        {"the gas for the start is chosen when there is none", 0, 50, nullptr, nullptr, gases,
         "50 Trimix 18/45"},
    };
    for (const auto& row : rows)
        EXPECT_EQ(described(GasManager::travelLegs(row.start, row.end, gasNamed(row.current),
                                                   gasNamed(row.imposed), row.gases, conditions)),
                  row.legs)
            << row.why;
}

TEST(GasManager, proposesGasesForEachPartOfADive) {
    BaseAutoreleasePool pool;
    const NN<DiveParameters> dive = makeObject<DiveParameters>();
    const NN<GasManager> manager = makeObject<GasManager>(makeObject<ComputationParameters>(), dive);
    // Changes the second instruction in place. The manager was made with this dive, so its next
    // answer follows the new depth.
    const auto planDepth = [&](double depth) {
        DiveParameters::Instructions::objectAtIndex(dive->getInstructions(), 1)->setDepth(depth);
    };
    dive->setGasBlendsAvailable(
        gasesNamed({"Air", "EAN 32", "EAN 50", "Oxygen", "Trimix 18/45", "Trimix 10/70"}));
    EXPECT_EQ(described(manager->decoGases()), "OXYGEN, Nitrox 50, Nitrox 32");
    EXPECT_EQ(described(manager->travelGases()), "AIR, Nitrox 32, Nitrox 50");
    planDepth(55); // air has 1.37 atm of oxygen there
    EXPECT_EQ(described(manager->bottomGases()), "Trimix 10/70, Trimix 18/45, AIR");
    // Even 10 % of oxygen comes to about 1.6 atm here, but the list must not be empty, so the
    // leanest gas stays.
    planDepth(150); // too deep for every gas
    EXPECT_EQ(described(manager->bottomGases()), "Trimix 10/70");
}

TEST(GasManager, addsTheGasesThatInstructionsName) {
    BaseAutoreleasePool pool;
    // Both modes take the same steps; only the gases expected at the end differ.
    for (const DiveMode mode : {DiveMode::OpenCircuit, DiveMode::ClosedCircuitRebreather}) {
        const NN<DiveParameters> dive = makeObject<DiveParameters>();
        dive->setDiveMode(mode);
        const NN<BaseArray> levels = makeObject<BaseArray>();
        levels->addObject(makeObject<DiveInstruction>(30.0, 600.0, gasNamed("EAN 32")));
        dive->setInstructions(levels);
        makeObject<GasManager>(makeObject<ComputationParameters>(), dive)->checkInstructionGases();
        EXPECT_EQ(BaseArray::count(dive->getInstructions()), 3); // with the surface on both sides
        EXPECT_EQ(described(dive->getGasBlendsAvailable()),
                  mode == DiveMode::OpenCircuit ? "Nitrox 32, AIR" : "AIR");
    }
}
