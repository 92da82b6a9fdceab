#pragma once

#include "Model/TissueGroup.h"

// A compartment of the Thalmann linear-exponential model: gas goes in exponentially; it goes out linearly
// while the compartment is supersaturated beyond a crossover, then exponentially. Its limit is a tension that
// grows with the ambient pressure, whatever the gradient factors. All inert gas counts as one, held as
// nitrogen.
class ThalmannTissue final : public TissueGroup {
public:
    struct Parameters {
        double halfTime;          // s
        double eliminationFactor; // of the rate constant, on closed circuit or on oxygen
        double tensionLimit;      // Pa, at 1 atm
        double limitSlope;        // per unit of ambient pressure
        double crossoverOffset;   // Pa
        bool operator==(const Parameters&) const = default;
    };
    ThalmannTissue(uint8_t identifier, const Parameters& parameters);

    static NN<Tissues> vval79Tissues();                  // for nitrogen
    static NN<Tissues> xvalHe9Tissues(unsigned variant); // for helium on closed circuit; 0, 1 or 2
    static bool isThalmannDictionary(const PN<BaseDictionary>& dictionary);

    // TissueGroup
    void loadTissue(const TissueLoad& load) override;
    void saturateAtSurface(double nitrogenFraction, double heliumFraction, double surfacePressure) override;
    void setWaterType(WaterType type) override { waterType_ = type; }
    double getCeiling(double gradientFactor) const override;
    double getGradientFraction(double ambientPressure) const override;
    bool isOverLimit(double ambientPressure, double gradientFactor) const override;

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    double tension() const { return nitrogenLoading_ + heliumLoading_; }
    double highestTension(double ambientPressure) const;

    Parameters parameters_; // its half-time is the base's
    double surfacePressure_ = standardAtmosphere;
    WaterType waterType_ = WaterType::Salt1030;
};
