#pragma once

#include "Model/Cylinder.h"
#include "Model/DiveInstruction.h"

enum class DiveMode : uint8_t { OpenCircuit, ClosedCircuitRebreather, Bailout };
constexpr SmartEnumBase namesOf(DiveMode) {
    return "Open_Circuit, Closed_Circuit_Rebreather, Bailout,U8";
}

// One planned dive: its steps, gases and cylinders, the place, the surface interval before it, and the
// contingencies to plan for. Depths in m, times in s, pressures in Pa.
class DiveParameters final : public DiveModelObjectAbstract {
public:
    using Instructions = BaseTypedArray<DiveInstruction>;

    // 25 minutes at 30 m on air.
    DiveParameters();

    const NN<Instructions>& getInstructions() const { return instructions_; } // the dive's own list
    NN<BaseTypedArray<DiveInstruction>> getLevels() const; // a new list of the Level instructions
    const NN<GasBlends>& getGasBlendsAvailable() const { return gases_; } // the richest first
    PN<GasBlend> getDiluent() const;
    const NN<Cylinders>& getCylinders() const { return cylinders_; }
    void setInstructions(const NN<BaseArray>& instructions);
    void setLevels(const NN<Instructions>& levels); // from the surface over them and back
    // Instructions that name a gas which is not among them lose it.
    void setGasBlendsAvailable(const PN<BaseArray>& gases);
    void addGasBlend(const NN<GasBlend>& gas); // unless there is one of that name
    void repairGasBlends();
    // Adds missing Surface instructions and removes levels at the surface. False when no dive is left.
    bool repairInstructions();
    PN<DiveInstruction> getDeepestInstruction() const;

    WaterType getWaterType() const { return waterType_; }
    void setWaterType(WaterType type) { waterType_ = type; }
    DiveMode getDiveMode() const { return diveMode_; }
    void setDiveMode(DiveMode mode) { diveMode_ = mode; }
    double getSurfaceAltitude() const { return surfaceAltitude_; }
    double getPressureAtSeaLevel() const { return pressureAtSeaLevel_; }
    void setPressureAtSeaLevel(double pressure) { pressureAtSeaLevel_ = pressure; }
    double getSurfacePressure() const; // at the altitude
    WaterColumn getWater() const { return {waterType_, getSurfacePressure()}; }
    double getSurfaceIntervalDuration() const { return surfaceInterval_; }
    void setSurfaceIntervalDuration(double duration) { surfaceInterval_ = duration; }
    double getContingencyDepth() const { return contingencyDepth_; }
    double getContingencyTime() const { return contingencyTime_; }
    bool isContingencyGF100() const { return isContingencyGF100_; }
    double getSetPoint() const; // of a live rebreather dive, 0 in other modes
    double getStoredSetPoint() const { return setPoint_; }
    void setSetPoint(double setPoint) { setPoint_ = setPoint; }

    // "MOD 34 m @ 1.4, 40 m @ 1.6"
    NN<BaseString> getMODText(const GasBlend& gas) const;

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    NN<BaseString> getSerializationName() const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override; // what is stored

private:
    const Owned<Instructions> instructions_ = makeObject<Instructions>();
    const Owned<GasBlends> gases_ = makeObject<GasBlends>();
    const Owned<GasBlends> diluents_ = makeObject<GasBlends>();
    const Owned<Cylinders> cylinders_ = makeObject<Cylinders>();
    double surfaceAltitude_ = 0;
    double pressureAtSeaLevel_ = standardAtmosphere;
    double contingencyDepth_ = 0;
    double contingencyTime_ = 0;
    double surfaceInterval_ = 0;
    double setPoint_ = 1.3;
    WaterType waterType_ = WaterType::Salt1030;
    DiveMode diveMode_ = DiveMode::OpenCircuit;
    bool isContingencyGF100_ = false;
};
