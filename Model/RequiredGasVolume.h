#pragma once

#include "Model/GasBlend.h"

// How much of a gas a dive or a phase of it uses, in l at the surface.
class RequiredGasVolume final : public DiveModelObjectAbstract {
public:
    RequiredGasVolume();
    explicit RequiredGasVolume(const NN<GasBlend>& gas) : gas_(gas) {}

    const NN<GasBlend>& getGasBlend() const { return gas_; }
    void setGasBlend(const NN<GasBlend>& gas) { gas_ = gas; }
    double getVolume() const { return volume_; }
    void setVolume(double litres) { volume_ = litres; }
    void addVolume(double litres) { volume_ += litres; }
    double getMassRequired() const; // kg

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override; // by oxygen
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    Owned<GasBlend> gas_;
    double volume_ = 0;
};

using RequiredGasVolumes = BaseTypedArray<RequiredGasVolume>;
