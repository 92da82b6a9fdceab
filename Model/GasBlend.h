#pragma once

#include "Model/DiveModelObjectAbstract.h"
#include "Model/DivePhysics.h"

// The depths between which a gas can be breathed, in whole metres; all NaN when there are none.
struct GasDepthLimits {
    double maximumPPO2;       // atm, as asked
    double endDepth;          // m, as asked: the greatest equivalent narcotic depth
    double minimumDepth;      // where the ppO2 reaches 0.18
    double minimumDepthAt016; // where it reaches 0.16
    double maximumDepth;
    double maximumDepthAt16; // for a ppO2 of 1.6
};

// A breathing gas: oxygen and helium fractions from 0 to 1, the rest nitrogen. Depths in m, pressures in Pa,
// partial pressures in atm. Two gases are equal when their names are.
class GasBlend final : public DiveModelObjectAbstract {
public:
    // The gas that a name such as "EAN 32" or "Trimix 18/45" stands for; null when it names none.
    static PN<GasBlend> fromName(const NN<BaseString>& name);
    static NN<GasBlend> air();
    static NN<GasBlend> newActiveAir(); // switched on and breathed: the first gas of a live dive
    // The blends that the host offers, in stored form.
    static NN<BaseArray> standardGasBlends();

    GasBlend(double oxygenFraction, double heliumFraction);

    double getOxygenFraction() const { return oxygenFraction_; }
    double getHeliumFraction() const { return heliumFraction_; }
    double getNitrogenFraction() const { return nitrogenFraction_; }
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
    double getMaximumOperatingDepth(double ppo2, WaterType water, double surfacePressure) const;
    // The smaller of the user's switch depth and the maximum operating depth, which is rounded to the stop
    // step unless that is 0; NaN without a switch depth.
    double getEffectiveSwitchDepth(double ppo2, WaterType water, double surfacePressure,
                                   double stopStep) const;
    GasDepthLimits getDepthLimits(double maximumPPO2, double endDepth, WaterType water,
                                  double surfacePressure) const;
    // With a setpoint above 0 the loop's inert gas is in the proportion of this gas.
    double getEquivalentAirDepth(double depth, WaterType water, double surfacePressure,
                                 double setPoint) const;
    double getEquivalentNarcoticDepth(double depth, WaterType water, double surfacePressure,
                                      double setPoint) const;
    // Whether a switch from the other gas raises an inert gas by more than 0.5 atm; `difference` is the
    // larger rise.
    bool isCounterDiffusionRisk(const GasBlend& other, double depth, WaterType water, double surfacePressure,
                                bool isEnabled, double& difference) const;
    double getSurfaceDensity() const; // kg/l at 1 atm

    // 0 usable, -1 hypoxic, 1 too deep or too rich.
    int usabilityAtDepth(double depth, double ppo2AtDepth, WaterType water, double surfacePressure,
                         double maximumPPO2, double switchPPO2) const;
    // Negative when this gas goes first: the richest usable one, or for a switch the one that is usable
    // furthest down.
    int compareForDepth(const GasBlend& other, double depth, WaterType water, double surfacePressure,
                        double maximumPPO2, double switchPPO2) const;
    int compareForGasSwitch(const GasBlend& other, double depth, WaterType water,
                            double surfacePressure) const;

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
