/*
 * Holds one step of a dive: a level, a gas switch or the surface. Loading does not refuse bad
 * input; for a level it reports a depth or duration without a readable value to UnreadableValues
 * and goes on. Whether the values make sense is left to validate, so it has to be called after
 * loading.
 */
#include "Model/DiveInstruction.h"

#include "Core/Utility/DebugManager.h"
#include "Model/DivePhysics.h"
#include "Model/UnreadableValues.h"

// A depth of exactly 0 makes it the surface, any other a gas switch; neither takes time.
DiveInstruction::DiveInstruction(double depth, const PN<GasBlend>& gas)
    : DiveInstruction(depth == 0 ? InstructionType::Surface : InstructionType::GasSwitch, depth, 0, gas) {}

DiveInstruction::DiveInstruction(double depth, double duration, const PN<GasBlend>& gas)
    : DiveInstruction(InstructionType::Level, depth, duration, gas) {}

DiveInstruction::DiveInstruction(InstructionType type, double depth, double duration, const PN<GasBlend>& gas)
    : type_(type), depth_(depth), duration_(duration), gas_(gas) {}

// The limits are 300 m and 12 hours. Only a gas switch needs a gas, and checking ends at the first
// failure.
bool DiveInstruction::validate(const NN<BaseDictionary>& errors) const {
    return validateDistance(depth_, 0, 300, "Depth", errors) &&
           validateTime(duration_, 0, 43200, "Duration", errors) &&
           (type_ != InstructionType::GasSwitch || validateObject(gas_, "GasBlend", errors));
}

bool DiveInstruction::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    // Without a name the present gas stays, while a name that is unknown clears it.
    if (const PN<BaseString> gasName = nameFromDictionary(dictionary, "GasBlend")) {
        gas_ = GasBlend::fromName(gasName.nonNull());
        if (!gas_)
            DebugManager::log(LogLevel::Warning, "Ignoring the gas of a level: %@ names none", gasName);
    }
    type_ = readEnumValue(dictionary, "Instruction_type", InstructionType::Level);
    if (type_ == InstructionType::Level) {
        if (!BaseDictionary::objectForKey(dictionary, "Depth")) // null is a level that isn't filled in yet
            UnreadableValues::addItemWithout(dictionary, "Depth");
        UnreadableValues::addWithoutValue(dictionary, "Depth");
        UnreadableValues::addWithoutValue(dictionary, "Duration");
    }
    // Equality compares depths exactly, so the tiny remainders of a unit conversion are rounded
    // away here.
    depth_ = inWholeNanometres(distanceFromDictionary(dictionary, "Depth", 0));
    duration_ = timeFromDictionary(dictionary, "Duration", 0);
    return true;
}

NN<BaseDictionary> DiveInstruction::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    writeEnumValue(type_, result, "Instruction_type");
    writeDistance(depth_, result, "Depth");
    if (gas_)
        result->setObjectForKey(gas_->getName(), "GasBlend");
    // Other types are written without a duration, so theirs comes back as 0.
    if (type_ == InstructionType::Level)
        writeTime(duration_, result, "Duration");
    return result;
}

bool DiveInstruction::isEqualToSameClass(const BaseObject& other) const {
    if (!DiveModelObjectAbstract::isEqualToSameClass(other))
        return false;
    const auto& o = static_cast<const DiveInstruction&>(other);
    // The gas counts for switches alone: two levels that differ only in their gas are equal.
    return type_ == o.type_ && depth_ == o.depth_ && duration_ == o.duration_ &&
           (type_ != InstructionType::GasSwitch || isEqualObjects(gas_, o.gas_));
}

Owned<BaseObject> DiveInstruction::copy(CopyMode) const {
    return makeObject<DiveInstruction>(type_, depth_, duration_, gas_);
}
