#pragma once

#include "Model/DiveParameters.h"

// One reading of a dive that the built-in dive computers keep. Times in s since 1970, depths in m, pressures
// in Pa, temperatures in K.
class DiveSample final : public BaseSerializableModuleAbstract {
public:
    struct Reading {
        Owned<BaseString> gasName; // of the gas breathed, or of the diluent on the loop
        double time = 0;
        double ambientPressure = 0; // not stored
        double depth = 0;
        double temperature = 0;
        DiveMode mode = DiveMode::OpenCircuit;
        double setPoint = 0; // bar, 0 unless on the loop
    };
    DiveSample() = default; // to be decoded
    explicit DiveSample(Reading reading) : reading_(std::move(reading)) {}

    const Reading& getReading() const { return reading_; }

    // BaseSerializableModuleAbstract. A sample without a gas, or at no time, does not load.
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;
    NN<BaseStringArray> requiredKeys() const override;

private:
    Reading reading_;
};
