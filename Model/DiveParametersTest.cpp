/*
 * Feeds the dive and computation parameters what a host may send, often with parts missing or
 * malformed, and compares what they keep, repair and report. A typical test builds an object or
 * loads it from a dictionary, changes it, and then checks it through helpers that turn a list or
 * its errors into one line of text, so a single comparison covers content and order. Each test
 * opens an autorelease pool before it makes model objects, so that temporary ones end with the
 * test.
 */
#include "Model/DiveParameters.h"

#include "Core/Utility/JSONTest.h"
#include "Model/ComputationParameters.h"
#include "Model/LogNames.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {
// Ten minutes at the depth. With a gas name the gas is made from the name alone, so it has the
// fractions the name states, not those of a measured mix in a dive. Without one the instruction
// has no gas.
NN<DiveInstruction> level(double depth, const char* gas = nullptr) {
    return makeObject<DiveInstruction>(depth, 600.0,
                                       gas ? GasBlend::fromName(BaseString::stringWithBytes(gas)) : nullptr);
}

// "Surface, Level 30 AIR, Surface"
std::string instructionsOf(const DiveParameters& dive) {
    std::string text;
    for (const auto& instruction : DiveParameters::Instructions::items(dive.getInstructions())) {
        const auto& gas = instruction->getGasBlend();
        // The text is empty only before the first item, so no comma leads the list.
        text += text.empty() ? "" : ", ";
        text += nameOf(instruction->getInstructionType())->text();
        // Surface instructions print as a bare word, without " 0".
        if (instruction->getDepth() > 0)
            text += BaseString::stringWithFormat(" %.4g", instruction->getDepth())->text();
        // An instruction without a gas ends after its depth, which lets a test see that a gas was
        // taken away: "Level 10" against "Level 10 OXYGEN".
        if (gas)
            text += " " + std::string(gas->getName()->text());
    }
    return text;
}

// The names stand in the order of the dive's list, so a comparison also checks how the gases are
// sorted.
std::string gasesOf(const DiveParameters& dive) {
    std::string text;
    for (const auto& gas : GasBlends::items(dive.getGasBlendsAvailable()))
        text += (text.empty() ? "" : ", ") + std::string(gas->getName()->text());
    return text;
}

// Each call also checks that the answer of validate agrees with the dictionary: true exactly when
// no error was added. A valid object gives "{}".
std::string errorsOf(const DiveModelObjectAbstract& object) {
    const auto errors = makeObject<BaseDictionary>();
    const bool isValid = object.validate(errors);
    EXPECT_EQ(isValid, BaseDictionary::count(errors) == 0);
    return json(errors);
}
} // namespace

// In the last case a Surface, a level at 0 m and one at 20 m come in. The level at 0 m goes, the
// leading Surface is kept and not doubled, and a closing one is added.
TEST(DiveParametersTest, repairsWhatAHostLeavesOut) {
    BaseAutoreleasePool pool;
    const struct {
        std::vector<NN<DiveInstruction>> instructions;
        const char* repaired; // null for no dive
    } cases[] = {
        {{}, nullptr},
        {{level(0)}, nullptr},
        {{level(30)}, "Surface, Level 30, Surface"},
        {{makeObject<DiveInstruction>(), level(0), level(20)}, "Surface, Level 20, Surface"},
    };
    for (const auto& [instructions, repaired] : cases) {
        const auto dive = makeObject<DiveParameters>();
        const auto list = makeObject<BaseArray>();
        for (const auto& instruction : instructions)
            list->addObject(instruction);
        dive->setInstructions(list);
        EXPECT_EQ(dive->repairInstructions(), repaired != nullptr);
        // Without a dive only the result counts, not what is left in the list.
        if (repaired) {
            EXPECT_EQ(instructionsOf(*dive), repaired);
        }
    }
}

// Gases shown under the same name count as one: 0.321 and 0.318 both read Nitrox 32, so four of
// the five mixes stay.
TEST(DiveParametersTest, breathesOnlyAvailableGases) {
    BaseAutoreleasePool pool;
    const auto gases = makeObject<BaseArray>();
    for (const double oxygen : {0.21, 1.0, 0.321, 0.318, 0.5}) // two are shown as nitrox 32
        gases->addObject(makeObject<GasBlend>(oxygen, 0.0)->encodeToDictionary());
    const auto instructions = makeObject<BaseArray>();
    for (const char* gas : {"EAN 32", "EAN 40", "Oxygen"})
        instructions->addObject(level(10, gas)->encodeToDictionary());
    const auto dive = makeObject<DiveParameters>();
    dive->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues(
        {{"Gas_blends_available", gases}, {"Instructions", instructions}}));
    EXPECT_EQ(gasesOf(*dive), "OXYGEN, Nitrox 50, Nitrox 32, AIR");
    // Gases are matched by the mix and not by the spelling: "EAN 32" finds Nitrox 32. There is no
    // gas with 40 % oxygen, so the second level loses its gas but stays in the dive.
    EXPECT_EQ(instructionsOf(*dive), "Level 10 Nitrox 32, Level 10, Level 10 OXYGEN");
    const PN<DiveInstruction> first = DiveParameters::Instructions::objectAtIndex(dive->getInstructions(), 0);
    EXPECT_EQ(first->getGasBlend()->getOxygenFraction(), 0.321); // as it was analysed, not as its name says
    // Null leaves air alone and not an empty list. No instruction breathes air here, so all of
    // them lose their gas.
    dive->setGasBlendsAvailable(nullptr);
    EXPECT_EQ(gasesOf(*dive), "AIR");
    EXPECT_EQ(instructionsOf(*dive), "Level 10, Level 10, Level 10");
}

TEST(DiveParametersTest, keepsWhatItStores) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<DiveParameters>();
    dive->setWaterType(WaterType::Fresh);
    dive->setDiveMode(DiveMode::Bailout);
    dive->setSetPoint(1.0);
    const PN<DiveParameters> copy = copyOf(*dive);
    // Equality leaves out the set point: the dive has 1.0 and its copy 1.3, yet they are equal.
    EXPECT_TRUE(copy->isEqual(*dive));
    EXPECT_TRUE(copy->encodeToDictionary()->isEqual(*dive->encodeToDictionary()));
    EXPECT_EQ(copy->getStoredSetPoint(), 1.3); // a live dive's, which is not stored
    // The copy is in Bailout mode, where the 1.3 it holds is not in effect.
    EXPECT_EQ(copy->getSetPoint(), 0);

    const auto empty = makeObject<DiveParameters>();
    empty->loadFromDictionary(makeObject<BaseDictionary>());
    // Loading replaces the level of a new dive even when the dictionary names no instructions, so
    // nothing is left to repair.
    EXPECT_FALSE(empty->repairInstructions());
    EXPECT_EQ(empty->getWaterType(), WaterType::Salt); // unlike a new dive's
    // For 1.4: 1.4 / 0.32 is 4.375 atm, of which 3.375 atm or 341972 Pa come from the water. At
    // 10006.2 Pa per metre of Salt that is 34.2 m.
    EXPECT_EQ(empty->getMODText(GasBlend(0.32, 0))->text(), "MOD 34 m @ 1.4, 40 m @ 1.6");
}

// As the live computer does, which knows no altitude.
TEST(DiveParametersTest, takesThePressureOfALakeAsItIs) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<DiveParameters>();
    // The setter takes a value that validate would refuse, as it lies below 85000 Pa. With the
    // altitude of 0 that a new dive has, it comes back unchanged.
    dive->setPressureAtSeaLevel(63000);
    EXPECT_EQ(dive->getSurfacePressure(), 63000);
}

TEST(DiveParametersTest, saysAllThatIsWrong) {
    BaseAutoreleasePool pool;
    const auto dive = makeObject<DiveParameters>();
    // A new dive has to be valid, so that the errors below come from the changes alone.
    EXPECT_EQ(errorsOf(*dive), "{}");
    const auto longLevel = level(30);
    // One second more than the 12 hours allowed. The message counts in minutes: 43201 / 60 =
    // 720.016667.
    longLevel->setDuration(43201);
    dive->setInstructions(BaseArray::arrayWithObjects(
        {makeObject<DiveInstruction>(), longLevel, makeObject<DiveInstruction>(21.0, nullptr)}));
    dive->setPressureAtSeaLevel(80000);
    // What is wrong inside an instruction stands under its own key, and "Instructions.N", counted
    // from 0, tells which one failed. The pressure is reported in hPa: 80000 Pa reads as 800.
    EXPECT_EQ(errorsOf(*dive),
              R"({"Duration":"Time 720.016667 is out of range 0.000000 ... 720.000000",)"
              R"("GasBlend":"Missing object",)"
              R"("Instructions.1":"Invalid object",)"
              R"("Instructions.2":"Invalid object",)"
              R"("Pressure_at_sea_level":"Value 800.000000 is out of range 850.000000 ... 1050.000000"})");
}

// A gas without nitrogen or a cylinder of -12 l gives a plan that nobody survives.
TEST(DiveParametersTest, refusesDiluentsAndCylindersThatCannotBe) {
    BaseAutoreleasePool pool;
    const auto only = [](const NN<BaseDictionary>& item) { return BaseArray::arrayWithObjects({item}); };
    // The fractions are passed on as they are and need not add up to 1, which allows gases that
    // cannot exist: those of the second case add up to 1.79.
    const auto gas = [](double oxygen, double nitrogen, double helium) {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"O2_PP", oxygen}, {"N2_PP", nitrogen}, {"He_PP", helium}});
    };
    const auto cylinder = [](double waterVolume) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"water_volume", waterVolume}});
    };
    const struct {
        DiveMode mode;
        const char* key;
        NN<BaseDictionary> item;
        const char* error; // null: the dive is valid
    } cases[] = {
        {DiveMode::ClosedCircuitRebreather, "Gas_blends_available_diluent", gas(0, 0, 0),
         R"("Gas_blends_available_diluent.0":"Invalid object")"},
        {DiveMode::Bailout, "Gas_blends_available_diluent", gas(0.1, 0.79, 0.9),
         R"("Gas_blends_available_diluent.0":"Invalid object")"},
        {DiveMode::ClosedCircuitRebreather, "Gas_blends_available_diluent", gas(0.1, 0, 0.9), nullptr},
        {DiveMode::OpenCircuit, "Gas_blends_available_diluent", gas(0, 0, 0), nullptr}, // nobody breathes it
        {DiveMode::OpenCircuit, "Cylinders", cylinder(-12), R"("Cylinders.0":"Invalid object")"},
        {DiveMode::OpenCircuit, "Cylinders", cylinder(12), nullptr},
    };
    for (const auto& [mode, key, item, error] : cases) {
        const auto dive = makeObject<DiveParameters>();
        dive->loadFromDictionary(
            BaseDictionary::dictionaryWithKeysAndValues({{BaseString::stringWithBytes(key), only(item)}}));
        // Set after loading, so that the load cannot replace it.
        dive->setDiveMode(mode);
        const std::string errors = errorsOf(*dive);
        // An expected error is searched for as a part of the text, since the faults of the item
        // itself are listed beside it. A valid case must give no error at all, although such a
        // dive has no level.
        if (error)
            EXPECT_THAT(errors, HasSubstr(error));
        else
            EXPECT_EQ(errors, "{}");
    }
}

TEST(LogNames, areReadAsTheyAreWritten) {
    BaseAutoreleasePool pool;
    const struct {
        WaterType water;
        const char* name;
    } waters[] = {{WaterType::Salt1030, "SALTED_1030"},
                  {WaterType::Salt, "SALTED_EN13319"},
                  {WaterType::Fresh, "FRESH"}};
    for (const auto& [water, name] : waters) {
        EXPECT_EQ(logNameOf(water)->text(), name);
        // The fallback is Salt, so a name that is not recognised would show for the other two
        // waters. For Salt itself only the comparison of the text above proves anything.
        EXPECT_EQ(valueWithLogName(logNameOf(water), WaterType::Salt), water);
    }
    for (const DiveMode mode : {DiveMode::OpenCircuit, DiveMode::ClosedCircuitRebreather, DiveMode::Bailout})
        EXPECT_EQ(valueWithLogName(logNameOf(mode), DiveMode::OpenCircuit), mode);
    EXPECT_EQ(logNameOf(DiveMode::Bailout)->text(), "CCR_BAILOUT");
    // Null, a name in the wrong case and an unknown name all give the fallback.
    for (const PN<BaseString>& other : {PN<BaseString>(), PN<BaseString>("fresh"_S), PN<BaseString>("MAX"_S)})
        EXPECT_EQ(valueWithLogName(other, WaterType::Salt), WaterType::Salt);
}

// The getters answer in metres and seconds in either mode. In Imperial a stop step of 10 ft is
// 3.048 m, and a descent of 60 ft/min is 0.3048 m/s.
TEST(ComputationParametersTest, answersTheValuesOfItsUnitsMode) {
    BaseAutoreleasePool pool;
    const auto parameters = makeObject<ComputationParameters>();
    EXPECT_EQ(parameters->getStopDepthStep(), 3);
    parameters->setUnitsMode(UnitsMode::Imperial);
    EXPECT_NEAR(parameters->getStopDepthStep(), 3.048, 1e-12);
    EXPECT_NEAR(parameters->getRates().descent, 0.3048, 1e-12);
    EXPECT_EQ(errorsOf(*parameters), "{}");
    parameters->setUnitsMode(UnitsMode::SI); // has none of its own
    EXPECT_EQ(errorsOf(*parameters), "{}");
}

// Absent dictionaries leave the values of a new object, absent keys give the defaults of old files.
TEST(ComputationParametersTest, readsPartsOfItself) {
    BaseAutoreleasePool pool;
    const auto loaded = [](const NN<BaseDictionary>& dictionary) {
        const auto parameters = makeObject<ComputationParameters>();
        parameters->loadFromDictionary(dictionary);
        return parameters;
    };
    EXPECT_TRUE(loaded(makeObject<BaseDictionary>())->isEqual(*makeObject<ComputationParameters>()));
    // Both groups hold an empty Parameters_I. It is present, so its values come from the defaults
    // for absent keys and not from a new object.
    const auto imperial = loaded(BaseDictionary::dictionaryWithKeysAndValues(
        {{"Diver_parameters",
          BaseDictionary::dictionaryWithKeysAndValues(
              {{"Units_mode", "imperial"}, {"Parameters_I", makeObject<BaseDictionary>()}})},
         {"Advanced_parameters",
          BaseDictionary::dictionaryWithKeysAndValues({{"WaterVapor_model", "Water_vapor_Buhlmann"},
                                                       {"Decompression_model", "unknown"},
                                                       {"Parameters_I", makeObject<BaseDictionary>()}})}}));
    EXPECT_EQ(imperial->getGradientFactors().low, 0.4);
    // In l/s: 0.3333333 * 60 is 20, while 0.7 cubic feet a minute would be about 0.3304.
    EXPECT_EQ(imperial->getSurfaceAirConsumption().work, 0.3333333); // 20 l/min, not 0.7 cuft/min
    // Ascents are negative: 3 ft/min is 0.9144 m/min or 0.01524 m/s.
    EXPECT_NEAR(imperial->getRates().ascentToSurface, -0.01524, 1e-12);
    EXPECT_EQ(imperial->getWaterVaporPressure(), 6270);
    // An unknown model name falls back to this one.
    EXPECT_EQ(imperial->getDecompressionModel(), DecompressionModel::ZH16C);
    EXPECT_TRUE(loaded(imperial->encodeToDictionary().nonNull())->isEqual(*imperial));
}

// The nitrogen of an earlier dive counts, also when the host leaves out that it began at the surface.
TEST(ComputationParametersTest, keepsEveryDiveWithALevel) {
    BaseAutoreleasePool pool;
    const auto levelOnly = makeObject<DiveParameters>();
    levelOnly->setInstructions(BaseArray::arrayWithObjects({level(30)}));
    // The empty dictionary has no level and the string is no dictionary, so two of the four
    // entries remain in each list.
    const auto dives = BaseArray::arrayWithObjects({makeObject<DiveParameters>()->encodeToDictionary(),
                                                    levelOnly->encodeToDictionary(),
                                                    makeObject<BaseDictionary>(), "no dive"_S});
    const auto parameters = makeObject<ComputationParameters>();
    parameters->loadFromDictionary(
        BaseDictionary::dictionaryWithKeysAndValues({{"Dives", dives}, {"Following_dives", dives}}));
    EXPECT_EQ(BaseArray::count(parameters->getFollowingDives()), 2u);
    // Stops the test here if it fails, as the lines below need a last dive.
    ASSERT_EQ(BaseArray::count(parameters->getDives()), 2u);
    // Loading repairs each dive: this one was stored with its level alone.
    EXPECT_EQ(instructionsOf(*ComputationParameters::Dives::lastObject(parameters->getDives())),
              "Surface, Level 30, Surface");

    parameters->setGradientFactors(0.9, 0.7);
    // The low factor may not exceed the high one, so 0.9 is shown as 70.
    EXPECT_EQ(parameters->getConservatismText()->text(), "GF 70/70");
    // The list hands out the dive itself and not a copy, so this change makes the parameters
    // invalid.
    ComputationParameters::Dives::lastObject(parameters->getDives())->setPressureAtSeaLevel(0);
    parameters->setMaxPPO2(1.4, 3);
    EXPECT_THAT(errorsOf(*parameters), HasSubstr(R"("Dives.1":"Invalid object")"));
    EXPECT_THAT(errorsOf(*parameters), HasSubstr(R"("PPO2Max_deco_phase":)"));
}
