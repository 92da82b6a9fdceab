#pragma once

#include "Model/GasBlend.h"

enum class CylinderRole : uint8_t { Bottom, Stage, Bailout, Diluent, Oxygen };
constexpr SmartEnumBase namesOf(CylinderRole) {
    return "BOTTOM, STAGE, BAILOUT, DILUENT, OXYGEN, MAX,U8";
}

enum class ReserveMode : uint8_t { Pressure, Percent, Thirds };
constexpr SmartEnumBase namesOf(ReserveMode) {
    return "PRESSURE, PERCENT, THIRDS, MAX,U8";
}

// A cylinder of a planned dive, or a set of equal ones. Pressures in Pa, volumes in l of free gas at the
// surface but for the water volume.
class Cylinder final : public DiveModelObjectAbstract {
public:
    Cylinder();

    const NN<BaseString>& getName() const { return name_; }
    const NN<GasBlend>& getGasBlend() const { return gas_; }
    CylinderRole getRole() const { return role_; }
    ReserveMode getReserveMode() const { return reserveMode_; }
    double getFillPressure() const { return fillPressure_; }

    // Whether the gas is taken as real, which holds less of most gases at high pressure, or as ideal.
    enum class GasLaw { Ideal, Real };
    double getGasVolume(double pressure, GasLaw law) const;
    double getFullGasVolume(GasLaw law) const { return getGasVolume(fillPressure_, law); }
    double getReservePressure() const;
    double getUsableGasVolume(GasLaw law) const; // above the reserve
    // What is left of a full cylinder after that volume was taken; negative when it holds less.
    double getPressureAfterConsuming(double volume, GasLaw law) const;

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    Owned<BaseString> name_ = ""_S;
    Owned<GasBlend> gas_;
    uint32_t count_ = 1;
    double waterVolume_ = 12; // l, of one cylinder
    double fillPressure_ = 23200000;
    CylinderRole role_ = CylinderRole::Bottom;
    ReserveMode reserveMode_ = ReserveMode::Thirds;
    double reserve_ = 0; // Pa, or a fraction of the fill pressure, by the mode
};

using Cylinders = BaseTypedArray<Cylinder>;

// The water volume (l) that holds the volume of free gas at the pressure; 0 without a pressure.
double cylinderWaterVolumeFor(double volume, double pressure, const GasBlend& gas);
