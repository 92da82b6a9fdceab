/*
 * Holds the input of a dive plan and keeps it in a shape that can be computed: surface
 * instructions at both ends, at least one gas, and levels that breathe only gases on the list.
 * Setters and loading fill the lists, then repairGasBlends ties the gas of each instruction to the
 * carried one. repairInstructions is a separate step that the caller must ask for, and its answer
 * tells whether there is a dive at all. Saving and loading also serve as the way to copy a plan.
 */
#include "Model/DiveParameters.h"

#include "Core/Utility/DebugManager.h"
#include "Model/CompositeUnit.h"
#include "Model/UnreadableValues.h"

#include <algorithm>

// Starts as a complete plan: surface, 30 m for 1500 s (25 min), surface. The level names no gas,
// so the engine chooses, and air is there to choose.
DiveParameters::DiveParameters() {
    instructions_->addObject(makeObject<DiveInstruction>());
    instructions_->addObject(makeObject<DiveInstruction>(30.0, 1500.0, nullptr));
    instructions_->addObject(makeObject<DiveInstruction>());
    gases_->addObject(GasBlend::air());
    diluents_->addObject(GasBlend::air());
}

// Instructions

namespace {
bool hasType(const PN<DiveInstruction>& instruction, InstructionType type) {
    return instruction && instruction->getInstructionType() == type;
}
} // namespace

// Takes the list as it is, surfaces included. Unlike setLevels it adds nothing, so a list without
// them needs repairInstructions.
void DiveParameters::setInstructions(const NN<BaseArray>& instructions) {
    instructions_->setArray(instructions);
}

// Expects levels without surfaces, as it puts one before and one after them: two levels give four
// instructions.
void DiveParameters::setLevels(const NN<Instructions>& levels) {
    instructions_->setArray(levels);
    instructions_->insertObjectAtIndex(makeObject<DiveInstruction>(), 0);
    instructions_->addObject(makeObject<DiveInstruction>());
}

NN<DiveParameters::Instructions> DiveParameters::getLevels() const {
    const NN<Instructions> levels = makeObject<Instructions>();
    for (const auto& instruction : Instructions::items(instructions_))
        if (hasType(instruction, InstructionType::Level))
            levels->addObject(instruction);
    return levels;
}

// The search starts at 0 m and wants strictly deeper, so the first of equally deep levels wins,
// and the result is null when no level lies below the surface. repairInstructions relies on that
// null.
PN<DiveInstruction> DiveParameters::getDeepestInstruction() const {
    PN<DiveInstruction> deepest;
    for (const auto& level : Instructions::items(getLevels()))
        if (level->getDepth() > (deepest ? deepest->getDepth() : 0))
            deepest = level;
    return deepest;
}

// Brings the list into the form surface, ..., surface without levels at 0 m. A level at 0 m
// followed by one at 30 m becomes surface, 30 m, surface. False means that no level below the
// surface is left; the list may have been changed by then.
bool DiveParameters::repairInstructions() {
    // Has to come first: the steps below would fill an empty list with surfaces.
    if (!BaseArray::count(instructions_)) {
        DebugManager::log(LogLevel::Error, "Dive has no instructions");
        return false;
    }
    if (!hasType(Instructions::objectAtIndex(instructions_, 0), InstructionType::Surface)) {
        DebugManager::log(LogLevel::Info, "Missing first surface instruction. Adding it");
        instructions_->insertObjectAtIndex(makeObject<DiveInstruction>(), 0);
    }
    if (!hasType(Instructions::lastObject(instructions_), InstructionType::Surface)) {
        DebugManager::log(LogLevel::Warning, "Missing last surface instruction. Adding it");
        instructions_->addObject(makeObject<DiveInstruction>());
    }
    // Only a depth of exactly 0 is removed. Gas switches and surfaces stay whatever their depth.
    const uint32_t removed = instructions_->removeObjectsPassingTest([](const NN<BaseObject>& object) {
        const auto& instruction = static_cast<const DiveInstruction&>(*object);
        return instruction.getInstructionType() == InstructionType::Level && instruction.getDepth() == 0;
    });
    for (uint32_t i = 0; i < removed; ++i)
        DebugManager::log(LogLevel::Warning, "Invalid level instruction. Removing it.");
    if (getDeepestInstruction())
        return true;
    DebugManager::log(LogLevel::Error, "Missing at least one level instruction.");
    return false;
}

// Gases

PN<GasBlend> DiveParameters::getDiluent() const {
    // The first diluent is the one in use, so the order of that list matters. The constructor and
    // loading put air in when there is no other.
    return GasBlends::objectAtIndex(diluents_, 0);
}

// Instructions may still name gases of the former list, so they are matched again once the new one
// stands.
void DiveParameters::setGasBlendsAvailable(const PN<BaseArray>& gases) {
    gases_->setArray(gases);
    gases_->sortUsingComparator(compareGasBlendsByOxygenDescending);
    repairGasBlends();
}

// Skips a gas that is already there and sorts again each time, so the list stays ordered from rich
// to lean in oxygen. Instructions aren't touched.
void DiveParameters::addGasBlend(const NN<GasBlend>& gas) {
    gases_->addObjectIfAbsent(gas);
    gases_->sortUsingComparator(compareGasBlendsByOxygenDescending);
}

void DiveParameters::repairGasBlends() {
    if (!BaseArray::count(gases_))
        gases_->addObject(GasBlend::air());
    for (const auto& instruction : Instructions::items(instructions_)) {
        // Refers to the field of the instruction itself. After setGasBlend below it would show the
        // new gas, so the warning has to name the old one before that.
        const PN<GasBlend>& gas = instruction->getGasBlend();
        if (!gas)
            continue;
        // A name tells whole per cent. Breathed is what the diver carries, with its own switch depth.
        const PN<GasBlend> carried = GasBlends::objectAtIndex(gases_, BaseArray::indexOfObject(gases_, gas));
        if (!carried)
            DebugManager::log(LogLevel::Warning, "Ignoring the gas of a level: there is no %S",
                              gas->getName());
        // Sets null for a gas that isn't carried, which leaves the choice to the engine.
        instruction->setGasBlend(carried);
    }
}

NN<BaseString> DiveParameters::getMODText(const GasBlend& gas) const {
    const auto depthText = [&](double ppo2) {
        // The wanted partial pressure divided by the oxygen fraction is the absolute pressure to
        // look up: with 32 % oxygen, 1.4 / 0.32 gives 4.375 atm.
        const double depth = depthFromAbsolutePressureAtm(ppo2 / gas.getOxygenFraction(), getWater());
        // Rounds down, since rounding up would name a depth where the partial pressure is already
        // higher than stated.
        return CompositeUnit::depth(0)->formatValue(std::floor(depth));
    };
    return BaseString::stringWithFormat("MOD %s @ 1.4, %s @ 1.6", depthText(1.4), depthText(1.6));
}

// The place and the mode

double DiveParameters::getSurfacePressure() const {
    if (surfaceAltitude_ == 0) // also where a host tells the pressure of a lake, not its altitude
        return pressureAtSeaLevel_;
    // The altitude is first adjusted to the pressure at sea level, so that both settings count,
    // and the standard atmosphere then gives the pressure there.
    return isaPressureAtAltitude(pressureAltitude(surfaceAltitude_, pressureAtSeaLevel_));
}

double DiveParameters::getSetPoint() const {
    // Other modes answer 0 even while a set point is held, so callers needn't ask for the mode.
    return diveMode_ == DiveMode::ClosedCircuitRebreather ? setPoint_ : 0;
}

// Storing

bool DiveParameters::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    for (const auto& key : {"Surface_altitude"_S, "Pressure_at_sea_level"_S, "Surface_interval_duration"_S})
        UnreadableValues::addWithoutValue(dictionary, key);
    surfaceAltitude_ = distanceFromDictionary(dictionary, "Surface_altitude", 0);
    pressureAtSeaLevel_ = pressureFromDictionary(dictionary, "Pressure_at_sea_level", standardAtmosphere);
    UnreadableValues::addItemWithout(dictionary, "Instructions");
    // Null items are reported here, unlike in the lists below: an instruction that got lost would
    // change the dive.
    instructions_->setArray(objectsFromDictionary(dictionary, "Instructions", *makeObject<DiveInstruction>(),
                                                  NullItems::Unreadable));
    surfaceInterval_ = timeFromDictionary(dictionary, "Surface_interval_duration", 0);
    waterType_ = readEnumValue(dictionary, "Water_type", WaterType::Salt);
    diveMode_ = readEnumValue(dictionary, "Dive_mode", DiveMode::OpenCircuit);
    contingencyDepth_ = distanceFromDictionary(dictionary, "Contingency_depth", 0);
    contingencyTime_ = timeFromDictionary(dictionary, "Contingency_time", 0);
    isContingencyGF100_ = BaseDictionary::boolForKey(dictionary, "Contingency_GF100");

    const NN<GasBlend> air = GasBlend::air();
    // addGasBlend only adds, so the list must be emptied first or the former gases would stay. It
    // also drops duplicates and sorts.
    gases_->removeAllObjects();
    for (const auto& gas :
         BaseArray::items<GasBlend>(objectsFromDictionary(dictionary, "Gas_blends_available", *air)))
        addGasBlend(gas);
    // Duplicates go here too, but nothing is sorted, because getDiluent takes the first.
    diluents_->removeAllObjects();
    for (const auto& gas :
         BaseArray::items(objectsFromDictionary(dictionary, "Gas_blends_available_diluent", *air)))
        diluents_->addObjectIfAbsent(gas);
    if (!BaseArray::count(diluents_))
        diluents_->addObject(air);
    cylinders_->setArray(objectsFromDictionary(dictionary, "Cylinders", *makeObject<Cylinder>()));
    // Must follow the loading of both instructions and gases, as it matches one against the other.
    // It also supplies air when no gas could be read.
    repairGasBlends();
    return true;
}

// Keys and units have to agree with loadFromDictionary, and copy depends on that as well.
NN<BaseDictionary> DiveParameters::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    result->setObjectForKey(isContingencyGF100_, "Contingency_GF100");
    encodeArray(gases_, result, "Gas_blends_available");
    encodeArray(diluents_, result, "Gas_blends_available_diluent");
    encodeArray(cylinders_, result, "Cylinders");
    writeDistance(surfaceAltitude_, result, "Surface_altitude");
    writePressure(pressureAtSeaLevel_, result, "Pressure_at_sea_level");
    encodeArray(instructions_, result, "Instructions");
    writeTime(surfaceInterval_, result, "Surface_interval_duration");
    writeEnumValue(waterType_, result, "Water_type");
    writeEnumValue(diveMode_, result, "Dive_mode");
    writeDistance(contingencyDepth_, result, "Contingency_depth");
    writeTime(contingencyTime_, result, "Contingency_time");
    return result;
}

NN<BaseString> DiveParameters::getSerializationName() const {
    return "Dive_parameters"_S;
}

// The pressure is checked in hPa, so 101325 Pa is tested and shown as 1013.25. The surface
// interval may last up to 604800 s, which is 7 days. Diluents count only outside open circuit, so
// a bad one doesn't block a dive that won't breathe it.
bool DiveParameters::validate(const NN<BaseDictionary>& errors) const {
    // Every check runs, so that the diver sees all that is wrong at once.
    const bool results[] = {
        validateDistance(surfaceAltitude_, -430, 4000, "Surface_altitude", errors),
        validateValue(pressureAtSeaLevel_ * 0.01, 850, 1050, "Pressure_at_sea_level", errors),
        validateTime(surfaceInterval_, 0, 604800, "Surface_interval_duration", errors),
        validateObjects(instructions_, "Instructions", errors),
        validateObjects(gases_, "Gas_blends_available", errors),
        diveMode_ == DiveMode::OpenCircuit ||
            validateObjects(diluents_, "Gas_blends_available_diluent", errors),
        validateObjects(cylinders_, "Cylinders", errors),
        validateDistance(contingencyDepth_, 0, 30, "Contingency_depth", errors),
        validateTime(contingencyTime_, 0, 1800, "Contingency_time", errors),
    };
    return std::ranges::all_of(results, [](bool passed) { return passed; });
}

// BaseObject

bool DiveParameters::isEqualToSameClass(const BaseObject& other) const {
    if (!DiveModelObjectAbstract::isEqualToSameClass(other))
        return false;
    // Valid only after the check above, which has made sure of the class. Numbers are then
    // compared exactly, without slack.
    const auto& o = static_cast<const DiveParameters&>(other);
    return surfaceAltitude_ == o.surfaceAltitude_ && pressureAtSeaLevel_ == o.pressureAtSeaLevel_ &&
           surfaceInterval_ == o.surfaceInterval_ && waterType_ == o.waterType_ &&
           instructions_->isEqual(*o.instructions_) && gases_->isEqual(*o.gases_) &&
           cylinders_->isEqual(*o.cylinders_);
}

// Goes through the stored form, so the lists are built from new objects and the copy mode makes no
// difference. A new field reaches the copy only when it is both saved and loaded.
Owned<BaseObject> DiveParameters::copy(CopyMode) const {
    auto result = makeObject<DiveParameters>();
    result->loadFromDictionary(saveToDictionary());
    return result;
}
