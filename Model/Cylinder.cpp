/*
 * Converts between the pressure in a set of equal cylinders and the free gas it holds, and stores
 * the set. getGasVolume is the base: the usable volume is a difference of two of its results, and
 * getPressureAfterConsuming inverts it. A caller has to stay with one gas law throughout, since
 * the two give different volumes for the same pressure.
 */
#include "Model/Cylinder.h"

#include "Model/RealGas.h"

#include <algorithm>

namespace {
constexpr double bar = 100000; // Pa
}

Cylinder::Cylinder() : gas_(GasBlend::air()) {}

// One litre of water volume holds one litre of free gas per bar, so 12 l at 232 bar hold 2784 l.
// The real law divides that by the compressibility factor. Pressures of 0, below 0 or NaN skip the
// division.
double Cylinder::getGasVolume(double pressure, GasLaw law) const {
    const double volume = count_ * waterVolume_ * (pressure * 1e-5);
    if (law == GasLaw::Ideal || !(pressure > 0))
        return volume;
    return volume /
           compressibilityFactorAtPressure({gas_->getOxygenFraction(), gas_->getHeliumFraction()}, pressure);
}

double Cylinder::getReservePressure() const {
    if (reserveMode_ == ReserveMode::Thirds) // one third may be used on the way out
        return fillPressure_ * 2 / 3;
    // Any other pressure than those that the cylinder can have would make gas out of nothing.
    const double reserve = reserveMode_ == ReserveMode::Percent ? reserve_ * fillPressure_ : reserve_;
    return std::min(std::max(0.0, reserve), fillPressure_);
}

double Cylinder::getUsableGasVolume(GasLaw law) const {
    // Volumes are subtracted, not pressures, because real gas does not grow in proportion to the
    // pressure.
    return std::max(0.0, getFullGasVolume(law) - getGasVolume(getReservePressure(), law));
}

double Cylinder::getPressureAfterConsuming(double volume, GasLaw law) const {
    const double remaining = getFullGasVolume(law) - volume;
    if (law == GasLaw::Ideal || !(remaining > 0)) // a real gas is used up at 0 too
        return remaining / (count_ * waterVolume_) * bar;
    // The compressibility depends on the pressure sought, so it is found by halving the range from
    // 0 to the fill pressure, in bar. This needs a volume that grows with pressure. Sixty halvings
    // of 232 bar leave about 2e-16, and a negative volume taken ends at the fill pressure.
    double low = 0, high = fillPressure_ * 1e-5;
    for (int i = 0; i < 60; ++i) {
        const double middle = (low + high) / 2;
        (remaining > getGasVolume(middle * bar, law) ? low : high) = middle;
    }
    return (low + high) / 2 * bar;
}

double cylinderWaterVolumeFor(double volume, double pressure, const GasBlend& gas) {
    if (!(pressure > 0))
        return 0;
    return compressibilityFactorAtPressure({gas.getOxygenFraction(), gas.getHeliumFraction()}, pressure) *
           volume / (pressure * 1e-5);
}

// Storing

bool Cylinder::validate(const NN<BaseDictionary>& errors) const {
    return validateValue(waterVolume_, 0.1, 100, "water_volume", errors) &&
           validateValue(fillPressure_ * 1e-5, 1, 400, "fill_pressure", errors);
}

bool Cylinder::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    name_ = BaseDictionary::stringForKeyWithDefault(dictionary, "name", ""_S);
    // The range is tested before the cast, which would be undefined for a value that uint32_t
    // cannot hold. NaN fails the test too and gives 1, while 2.6 becomes 3.
    const double count = std::round(numberFromDictionary(dictionary, "count", 1));
    count_ = count >= 1 && count <= INT32_MAX ? static_cast<uint32_t>(count) : 1;
    waterVolume_ = numberFromDictionary(dictionary, "water_volume", 12);
    fillPressure_ = numberFromDictionary(dictionary, "fill_pressure", 23200000);
    // Other names of a plan are written as "Bailout" is, so hosts may send a "Diluent".
    const auto readInAnyCase = [&](KeyRef key, auto defaultValue) {
        // The default also tells which enum is meant. Whatever is no string, or no known name in
        // capitals, goes on to readEnumValue.
        const PN<BaseString> name = asBaseString(BaseDictionary::objectForKey(dictionary, key));
        return name && namesOf(defaultValue).findValueForName(name->uppercaseString())
                   ? valueNamed(name->uppercaseString(), defaultValue)
                   : readEnumValue(dictionary, key, defaultValue);
    };
    role_ = readInAnyCase("role", CylinderRole::Bottom);
    if (role_ > CylinderRole::Oxygen) // "MAX" counts the names and is none
        role_ = CylinderRole::Bottom;
    reserveMode_ = readInAnyCase("reserve_mode", ReserveMode::Thirds);
    if (reserveMode_ > ReserveMode::Thirds)
        reserveMode_ = ReserveMode::Thirds;
    reserve_ = numberFromDictionary(dictionary, "reserve", 0);
    gas_ = GasBlend::air();
    // It starts from air so that nothing of the former gas stays. The result is not looked at: an
    // unreadable gas does not make the cylinder fail.
    gas_->decodeFromDictionary(dictionaryFromDictionary(dictionary, "gas_blend"));
    return true;
}

NN<BaseDictionary> Cylinder::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    result->setObjectForKey(name_, "name");
    result->setObjectForKey(count_, "count");
    result->setDoubleForKey(waterVolume_, "water_volume");
    result->setDoubleForKey(fillPressure_, "fill_pressure");
    result->setDoubleForKey(reserve_, "reserve");
    writeEnumValue(role_, result, "role");
    writeEnumValue(reserveMode_, result, "reserve_mode");
    result->setObjectForKey(gas_->encodeToDictionary(), "gas_blend");
    return result;
}

// BaseObject

bool Cylinder::isEqualToSameClass(const BaseObject& other) const {
    const auto* o = dynamic_cast<const Cylinder*>(&other); // cylinders compare whatever their units modes
    return o && name_->isEqual(*o->name_) && count_ == o->count_ && waterVolume_ == o->waterVolume_ &&
           fillPressure_ == o->fillPressure_ && gas_->isEqual(*o->gas_) && role_ == o->role_ &&
           reserveMode_ == o->reserveMode_ && reserve_ == o->reserve_;
}

// The copy goes through the dictionary, so a new field has to be added to both saving and loading,
// or copies lose it. The mode makes no difference.
Owned<BaseObject> Cylinder::copy(CopyMode) const {
    auto result = makeObject<Cylinder>();
    result->loadFromDictionary(saveToDictionary());
    return result;
}
