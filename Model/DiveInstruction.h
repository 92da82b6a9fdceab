#pragma once

#include "Model/GasBlend.h"

enum class InstructionType : uint8_t { Level, GasSwitch, Surface };
constexpr SmartEnumBase namesOf(InstructionType) {
    return "Level, Gas_switch, Surface,U8";
}

// One step of a planned dive: stay at a depth (m) for a time (s), switch gas at a depth, or surface.
class DiveInstruction final : public DiveModelObjectAbstract {
public:
    DiveInstruction() = default;                            // a Surface instruction
    DiveInstruction(double depth, const PN<GasBlend>& gas); // a gas switch, Surface at depth 0
    DiveInstruction(double depth, double duration, const PN<GasBlend>& gas); // a level
    DiveInstruction(InstructionType type, double depth, double duration, const PN<GasBlend>& gas);

    InstructionType getInstructionType() const { return type_; }
    double getDepth() const { return depth_; }
    double getDuration() const { return duration_; }
    const PN<GasBlend>& getGasBlend() const { return gas_; } // null: the engine chooses
    void setDepth(double depth) { depth_ = depth; }
    void setDuration(double duration) { duration_ = duration; }
    void setGasBlend(const PN<GasBlend>& gas) { gas_ = gas; }

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override; // shares the gas

private:
    InstructionType type_ = InstructionType::Surface;
    double depth_ = 0;
    double duration_ = 0;
    Owned<GasBlend> gas_;
};
