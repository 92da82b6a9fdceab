#pragma once

#include "Model/DiveModelObjectAbstract.h"
#include "Model/DivePhysics.h"

#include <compare>

// The depths between which a gas can be breathed, in whole metres; all NaN when there are none.
struct GasDepthLimits {
    double maximumPPO2;       // atm, as asked
    double endDepth;          // m, as asked: the greatest equivalent narcotic depth
    double minimumDepth;      // where the ppO2 reaches 0.18
    double minimumDepthAt016; // where it reaches 0.16
    double maximumDepth;
    double maximumDepthAt16; // for a ppO2 of 1.6
};

// At a depth; the better ones first. TooRich is also a gas below the user's switch depth for it.
enum class GasUsability : uint8_t { Usable, TooLean, TooRich };

// A breathing gas: oxygen and helium fractions from 0 to 1, the rest nitrogen. Depths in m, pressures in Pa,
// partial pressures in atm. Two gases are equal when their names are.
class GasBlend final : public DiveModelObjectAbstract {
public:
    // The gas that a name such as "EAN 32" or "Trimix 18/45" stands for; null when it names none.
    static PN<GasBlend> fromName(const NN<BaseString>& name);
    // A gas as records hold it; null when nobody can breathe it, also for NaN.
    static PN<GasBlend> fromFractions(double oxygenFraction, double heliumFraction);
    static NN<GasBlend> air();
    static NN<GasBlend> newActiveAir(); // switched on and breathed: the first gas of a live dive
    // The blends that the host offers, in stored form.
    static NN<BaseArray> standardGasBlends();

    GasBlend(double oxygenFraction, double heliumFraction);

    double getOxygenFraction() const { return oxygenFraction_; }
    double getHeliumFraction() const { return heliumFraction_; }
    double getNitrogenFraction() const { return nitrogenFraction_; }
    // Whether it holds less oxygen than air, by whole per cent. No other gas is ever too lean to breathe,
    // also not at the surface of a mountain lake.
    bool isLean() const;
    double getSwitchDepth() const { return switchDepth_; } // NaN for none
    void setSwitchDepth(double depth) { switchDepth_ = depth; }
    bool isActive() const { return isActive_; }
    bool isSelected() const { return isSelected_; }
    void setActive(bool isActive) { isActive_ = isActive; }
    void setSelected(bool isSelected) { isSelected_ = isSelected; }

    NN<BaseString> getName() const;      // "Nitrox 32"
    NN<BaseString> getShortName() const; // "32%"
    NN<BaseString> getIconName() const;  // "nitrox"

    // The ambient pressure counts in steps of 0.01 atm.
    double getPPO2AtPressure(double pressure) const;
    double getPressureForPPO2(double ppo2) const;
    double getMaximumOperatingDepth(double ppo2, WaterColumn water) const;
    // The smaller of the user's switch depth and the maximum operating depth, which is rounded to the stop
    // step unless that is 0; NaN without a switch depth.
    double getEffectiveSwitchDepth(double ppo2, WaterColumn water, double stopStep) const;
    GasDepthLimits getDepthLimits(double maximumPPO2, double endDepth, WaterColumn water) const;
    // With a setpoint above 0 the loop's inert gas is in the proportion of this gas.
    double getEquivalentAirDepth(double depth, WaterColumn water, double setPoint) const;
    double getEquivalentNarcoticDepth(double depth, WaterColumn water, double setPoint) const;
    // Whether a switch from the other gas raises an inert gas by more than 0.5 atm; `difference` is the
    // larger rise.
    bool isCounterDiffusionRisk(const GasBlend& other, double depth, WaterColumn water, bool isEnabled,
                                double& difference) const;
    double getSurfaceDensity() const; // kg/l at 1 atm

    // A gas with a switch depth may be breathed up to the second limit.
    GasUsability usabilityAtDepth(double depth, WaterColumn water, double maximumPPO2,
                                  double switchPPO2) const;
    // Less when this gas goes first: the richest usable one, or for a switch the one that is usable furthest
    // down.
    std::weak_ordering compareForDepth(const GasBlend& other, double depth, WaterColumn water,
                                       double maximumPPO2, double switchPPO2) const;
    std::weak_ordering compareForGasSwitch(const GasBlend& other, double depth, WaterColumn water) const;

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override; // neither active nor selected

private:
    double oxygenFraction_;
    double heliumFraction_;
    double nitrogenFraction_;
    double switchDepth_ = NAN;
    bool isActive_ = false;
    bool isSelected_ = false;
};

using GasBlends = BaseTypedArray<GasBlend>;

// For sorting: -1 when a has less oxygen, and the reverse.
int compareGasBlendsByOxygen(const NN<BaseObject>& a, const NN<BaseObject>& b);
int compareGasBlendsByOxygenDescending(const NN<BaseObject>& a, const NN<BaseObject>& b);
