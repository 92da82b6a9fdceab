#pragma once

#include "Model/DiveSample.h"
#include "Model/TissueGroup.h"

// A dive of the built-in dive computers: what the next dive needs to know of it, and its readings. Times in s
// since 1970, durations in s, depths in m, pressures in Pa, CNS and gradient factors as fractions.
class LoggedDive : public DiveModelObjectAbstract {
public:
    using Samples = BaseTypedArray<DiveSample>;

    LoggedDive(); // of a rested diver at sea level

    double getStart() const { return start_; }
    double getDuration() const { return duration_; }
    double getEnd() const { return start_ + duration_; }
    double getMaxDepth() const { return maxDepth_; }
    double getAltitude() const { return altitude_; }
    double getSurfacePressure() const { return water_.surfacePressure; }
    WaterType getWaterType() const { return water_.type; }
    DiveMode getDiveMode() const { return mode_; }
    ComputationParameters::GradientFactors getGradientFactors() const { return gradientFactors_; }
    double getCNSStart() const { return cnsStart_; }
    double getCNSEnd() const { return cnsEnd_; } // of a dive in progress: now
    const NN<Tissues>& getTissues() const { return tissues_; }
    const NN<Samples>& getSamples() const { return samples_; } // in the order of time

    // The compartments as "0|76152.050|0.000|4930.000;1|…".
    NN<BaseString> tissuesText() const;

    // DiveModelObjectAbstract. A dive without a start, or with other compartments or damaged ones, does not
    // load; what was read before that stays.
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

protected:
    Owned<Tissues> tissues_;
    const Owned<Samples> samples_ = makeObject<Samples>();
    double start_ = 0;
    double duration_ = 0;
    double maxDepth_ = 0;
    double altitude_ = 0;
    WaterColumn water_{WaterType::Salt1030, standardAtmosphere};
    double cnsStart_ = 0;
    double cnsEnd_ = 0;
    ComputationParameters::GradientFactors gradientFactors_{0, 0};
    DiveMode mode_ = DiveMode::OpenCircuit;

private:
    bool loadTissues(const PN<BaseString>& text);
};
