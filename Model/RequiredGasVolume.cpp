/*
 * Pairs a gas blend with a volume and derives the mass from both. Saving and loading go through a
 * dictionary, and copy uses the same two steps.
 */
#include "Model/RequiredGasVolume.h"

RequiredGasVolume::RequiredGasVolume() : gas_(GasBlend::air()) {}

double RequiredGasVolume::getMassRequired() const {
    return volume_ * gas_->getSurfaceDensity();
}

bool RequiredGasVolume::validate(const NN<BaseDictionary>& errors) const {
    return validateObject(gas_, "Gas_blend", errors) &&
           validateValue(volume_, 0, 50000, "Volume_required", errors);
}

bool RequiredGasVolume::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    volume_ = unitValueFromDictionary(dictionary, "Volume_required", "volume", 0);
    // A new blend takes the place of the old one before decoding writes into it, so a blend handed
    // in earlier keeps its values.
    gas_ = GasBlend::air();
    gas_->decodeFromDictionary(BaseDictionary::dictionaryForKey(dictionary, "Gas_blend"));
    return true;
}

NN<BaseDictionary> RequiredGasVolume::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    writeVolume(volume_, result, "Volume_required");
    // Written for readers of the dictionary; loading takes the volume alone and the mass follows
    // from it.
    writeWeight(getMassRequired(), result, "Mass_of_gas_required");
    result->setObjectForKey(gas_->encodeToDictionary(), "Gas_blend");
    return result;
}

bool RequiredGasVolume::isEqualToSameClass(const BaseObject& other) const {
    return DiveModelObjectAbstract::isEqualToSameClass(other) &&
           volume_ == static_cast<const RequiredGasVolume&>(other).volume_ &&
           gas_->isEqual(*static_cast<const RequiredGasVolume&>(other).gas_);
}

int RequiredGasVolume::compare(const BaseObject& other) const {
    // The volume has no say in the order, though it counts for equality.
    return compareGasBlendsByOxygen(gas_, static_cast<const RequiredGasVolume&>(other).gas_);
}

NN<BaseObject> RequiredGasVolume::textForFormat(uint16_t) const {
    return BaseString::stringWithFormat("%S: %.1f L", gas_->getName(), volume_);
}

Owned<BaseObject> RequiredGasVolume::copy(CopyMode) const {
    auto result = makeObject<RequiredGasVolume>();
    // A field added to the class has to be saved and loaded as well, or copies will lose it.
    result->loadFromDictionary(saveToDictionary());
    return result;
}
