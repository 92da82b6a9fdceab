/*
 * Models a breathing gas as fractions of oxygen, helium and nitrogen, and derives its names, its
 * depth limits and its rank among other gases from them. Names are parsed into fractions and then
 * validated, while a stored gas brings all three fractions itself. Naming, equality and the test
 * for a lean gas work in whole percents; the physics uses the exact fractions. A switch depth of
 * NaN means that none is set, and the methods that use it branch on that. The two comparisons
 * build on the usability at a depth and put the better gas of equal usability first.
 */
#include "Model/GasBlend.h"

#include "Core/Utility/DebugManager.h"

#include <algorithm>

namespace {
constexpr double hypoxicPPO2 = 0.18; // atm; below it a gas does not keep a diver awake

// Subtracting fractions can leave a remainder such as -1e-17 where 0 is meant, which would fail
// the tests for a negative share and count as nitrogen.
double withoutRoundingError(double fraction) {
    return std::abs(fraction) < 1e-9 ? 0 : fraction;
}

int percent(double fraction) {
    constexpr double highest = 1e6; // for gases that nobody breathes and so nobody checks; NaN counts as it
    // The order of the arguments matters: std::min returns its first one when the comparison with
    // NaN is false, so NaN becomes the highest value. Without the bounds, converting a huge double
    // to int would be undefined.
    return static_cast<int>(std::round(std::max(-highest, std::min(highest, fraction * 100))));
}

int threeWay(double a, double b) {
    return (a > b) - (a < b);
}
} // namespace

GasBlend::GasBlend(double oxygenFraction, double heliumFraction)
    : oxygenFraction_(oxygenFraction), heliumFraction_(heliumFraction),
      nitrogenFraction_(withoutRoundingError(1 - oxygenFraction - heliumFraction)) {}

PN<GasBlend> GasBlend::fromFractions(double oxygenFraction, double heliumFraction) {
    // Written as a negated condition so that NaN, which fails each comparison, is refused too. The
    // limits are wider than those of validate: 0.02 oxygen passes here.
    if (!(oxygenFraction > 0 && heliumFraction >= 0 &&
          withoutRoundingError(1 - oxygenFraction - heliumFraction) >= 0))
        return nullptr;
    return makeObject<GasBlend>(oxygenFraction, heliumFraction);
}

NN<GasBlend> GasBlend::air() {
    return makeObject<GasBlend>(airOxygenFraction, 0.0);
}

NN<GasBlend> GasBlend::newActiveAir() {
    const NN<GasBlend> gas = air();
    gas->setActive(true);
    gas->setSelected(true);
    return gas;
}

// Names

namespace {
// The numbers of a name such as "Trimix 18/45" without its words; none when there are not `count` of them.
std::vector<double> numbersOf(const NN<BaseString>& name, std::initializer_list<const char*> words,
                              const char* separator, size_t count) {
    // The words are given in capitals because fromName passes the name in capitals. "TRIMIX 18/45"
    // becomes "18/45" and then 18 and 45.
    NN<BaseString> rest = name;
    for (const char* word : words)
        rest = rest->stringByReplacingOccurrencesOfString(word, "");
    rest = rest->stringByTrimmingWhitespace();
    std::vector<double> numbers;
    for (const auto& part : BaseStringArray::items(rest->componentsSeparatedByString(separator))) {
        // NAN as the fallback marks a part that is no number; one such part discards the whole
        // name.
        const double number = BaseString::doubleValue(part, NAN);
        if (std::isnan(number))
            return {};
        numbers.push_back(number);
    }
    return numbers.size() == count ? numbers : std::vector<double>();
}

PN<GasBlend> nitroxNamed(const NN<BaseString>& name) {
    const std::vector<double> oxygen = numbersOf(name, {"EAN", "NITROX"}, "/", 1);
    // The test for empty must come first, as it guards the access to the element. "EAN 32" gives
    // 0.32 oxygen, the rest nitrogen.
    if (oxygen.empty() || oxygen[0] < 21 || oxygen[0] > 100)
        return nullptr;
    return makeObject<GasBlend>(oxygen[0] / 100, 0.0);
}

PN<GasBlend> trimixNamed(const NN<BaseString>& name) {
    const std::vector<double> mix = numbersOf(name, {"TRIMIX", "TRIOX"}, "/", 2);
    if (mix.empty())
        return nullptr;
    const double oxygen = mix[0], helium = mix[1];
    // Only logged: a Triox name with 21 or less is still made if it meets the limits below.
    if (name->hasPrefix("TRIOX") && oxygen <= 21)
        DebugManager::log(LogLevel::Warning, "Triox blend must have an O2 value of more than 21 %% -> %.1f",
                          oxygen);
    // Some nitrogen must remain, so 18/82 is refused here and has to be named as Heliox. These
    // limits are a first sieve; fromName validates the result again with its own.
    if (oxygen < 3 || oxygen > 95 || helium < 5 || helium > 97 || oxygen + helium >= 100)
        return nullptr;
    return makeObject<GasBlend>(oxygen / 100, helium / 100);
}

PN<GasBlend> helioxNamed(const NN<BaseString>& name) {
    // With a single number helium fills the rest: "HELIOX 21" gives 0.21 and 0.79. No range is
    // checked in either form, which leaves that to the validation in fromName.
    if (name->indexOfString("/") < 0) {
        const std::vector<double> oxygen = numbersOf(name, {"HELIOX"}, "/", 1);
        if (oxygen.empty())
            return nullptr;
        return makeObject<GasBlend>(oxygen[0] / 100, (100 - oxygen[0]) / 100);
    }
    const std::vector<double> mix = numbersOf(name, {"HELIOX"}, "/", 2);
    if (mix.empty())
        return nullptr;
    // A sum other than 100 is no refusal; for 20/70 the constructor turns the missing 10 % into
    // nitrogen.
    if (mix[0] + mix[1] != 100)
        DebugManager::log(LogLevel::Warning, "Heliox blend doesn't match 100 %% -> %.1f", mix[0] + mix[1]);
    return makeObject<GasBlend>(mix[0] / 100, mix[1] / 100);
}
} // namespace

// Case doesn't matter. A name that matches no branch leaves the gas null, and so do short forms
// without a word, such as "18/45".
PN<GasBlend> GasBlend::fromName(const NN<BaseString>& name) {
    const NN<BaseString> upper = name->uppercaseString();
    PN<GasBlend> gas;
    if (upper->text() == "AIR")
        gas = air();
    else if (upper->text() == "OXYGEN")
        gas = makeObject<GasBlend>(1.0, 0.0);
    else if (upper->hasPrefix("EAN") || upper->hasPrefix("NITROX"))
        gas = nitroxNamed(upper);
    else if (upper->hasPrefix("TRIMIX") || upper->hasPrefix("TRIOX"))
        gas = trimixNamed(upper);
    else if (upper->hasPrefix("HELIOX"))
        gas = helioxNamed(upper);
    // Every parsed gas passes through the same limits; the error details go into a throwaway
    // dictionary, so the caller only learns that there is no gas.
    return gas && gas->validate(makeObject<BaseDictionary>()) ? gas : nullptr;
}

// Decided in whole percents, so 0.4 % of helium counts as none. With helium, 21/35 is Trimix,
// 24/35 is Triox, and 21/79 is Heliox as no nitrogen remains. Equality rests on this text, so a
// change here also changes which gases are equal.
NN<BaseString> GasBlend::getName() const {
    const int oxygen = percent(oxygenFraction_), helium = percent(heliumFraction_);
    if (helium) {
        if (!percent(nitrogenFraction_))
            return BaseString::stringWithFormat("Heliox %d/%d", oxygen, helium);
        return oxygen < 22 ? BaseString::stringWithFormat("Trimix %d/%d", oxygen, helium)
                           : BaseString::stringWithFormat("Triox %d/%d", oxygen, helium);
    }
    if (oxygen < 21)
        return BaseString::stringWithFormat("Hypoxic blend %d%%", oxygen);
    if (oxygen == 21)
        return "AIR"_S;
    return oxygen < 100 ? BaseString::stringWithFormat("Nitrox %d", oxygen) : "OXYGEN"_S;
}

// Without helium, anything below 22 % is "Air", also a mix that getName calls hypoxic.
NN<BaseString> GasBlend::getShortName() const {
    const int oxygen = percent(oxygenFraction_), helium = percent(heliumFraction_);
    if (helium)
        return BaseString::stringWithFormat("%d/%d", oxygen, helium);
    if (oxygen < 22)
        return "Air"_S;
    return oxygen == 100 ? "O2"_S : BaseString::stringWithFormat("%d%%", oxygen);
}

// Unlike the names, this looks at the exact fractions: 0.214 oxygen gets the nitrox icon although
// its name is "AIR". Heliox shares the trimix icon.
NN<BaseString> GasBlend::getIconName() const {
    if (heliumFraction_ > 0)
        return "trimix"_S;
    if (oxygenFraction_ >= 1)
        return "oxygen"_S;
    return oxygenFraction_ > 0.21 ? "nitrox"_S : "air"_S;
}

NN<BaseArray> GasBlend::standardGasBlends() {
    constexpr const char* names[] = {"Air",          "EAN 24",       "EAN 28",     "EAN 32",
                                     "EAN 36",       "EAN 40",       "EAN 50",     "Oxygen",
                                     "Trimix 21/35", "Trimix 18/45", "Triox 24/35"};
    const NN<BaseArray> blends = makeObject<BaseArray>();
    for (const char* name : names) {
        const NN<BaseString> identifier = BaseString::stringWithBytes(name);
        // Each listed name must parse and validate, since nonNull takes the result for granted.
        // The listed spelling is kept as the identifier because the saved name can differ: "Trimix
        // 18/45" is saved as "18/45".
        const NN<BaseDictionary> blend = fromName(identifier).nonNull()->saveToDictionary();
        blend->setObjectForKey(identifier, "Gas_identifier");
        blends->addObject(blend);
    }
    return blends;
}

// Storing

bool GasBlend::validate(const NN<BaseDictionary>& errors) const {
    // Stops at the first value that fails. The sum matters for loaded gases, whose three fractions
    // are read independently; rounding lets 99.6 % pass as 100.
    return validateValue(oxygenFraction_, 0.04, 1, "O2", errors) &&
           validateValue(nitrogenFraction_, 0, 0.8, "N2", errors) &&
           validateValue(heliumFraction_, 0, 0.96, "He", errors) &&
           validateValue(std::round((nitrogenFraction_ + oxygenFraction_ + heliumFraction_) * 100), 100, 100,
                         "O2+N2+He", errors);
}

bool GasBlend::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    oxygenFraction_ = withoutRoundingError(numberFromDictionary(dictionary, "O2_PP", 0.21));
    heliumFraction_ = withoutRoundingError(numberFromDictionary(dictionary, "He_PP", 0));
    // Nitrogen is read and not derived, so a record with 0.32 oxygen and no nitrogen gets that of
    // air and a sum above 100 %. Loading doesn't refuse it; validate does.
    nitrogenFraction_ = withoutRoundingError(numberFromDictionary(dictionary, "N2_PP", airNitrogenFraction));
    isActive_ = BaseDictionary::boolForKey(dictionary, "active");
    isSelected_ = BaseDictionary::boolForKey(dictionary, "selected");
    switchDepth_ = distanceFromDictionary(dictionary, "Switch_depth", NAN);
    return true;
}

NN<BaseDictionary> GasBlend::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    const int oxygen = percent(oxygenFraction_);
    // Oxygen from 22 to 99 % without helium is saved in the form "EAN 32", which fromName can
    // read. Loading goes by the fractions and ignores the name.
    const bool isNitrox = !percent(heliumFraction_) && oxygen >= 22 && oxygen != 100;
    result->setObjectForKey(isNitrox ? BaseString::stringWithFormat("EAN %d", oxygen) : getShortName(),
                            "name");
    result->setDoubleForKey(oxygenFraction_, "O2_PP");
    result->setDoubleForKey(heliumFraction_, "He_PP");
    result->setDoubleForKey(nitrogenFraction_, "N2_PP");
    result->setObjectForKey(isActive_, "active");
    result->setObjectForKey(isSelected_, "selected");
    // Left out when unset, so that loading finds no key and falls back to NaN.
    if (!std::isnan(switchDepth_))
        writeDistance(switchDepth_, result, "Switch_depth");
    return result;
}

// BaseObject

bool GasBlend::isEqualToSameClass(const BaseObject& other) const {
    // Mixes of 32.1 and 32.4 % oxygen are equal, as both are "Nitrox 32". This comparison doesn't
    // look at the switch depth or the flags.
    return DiveModelObjectAbstract::isEqualToSameClass(other) &&
           getName()->isEqual(*static_cast<const GasBlend&>(other).getName());
}

NN<BaseObject> GasBlend::textForFormat(uint16_t) const {
    const auto yesNo = [](bool value) { return value ? "yes" : "no"; };
    return BaseString::stringWithFormat("O2: %.1f %%, He: %.1f %% active: %s current %s",
                                        oxygenFraction_ * 100, heliumFraction_ * 100, yesNo(isActive_),
                                        yesNo(isSelected_));
}

// The switch depth goes along, but the active and selected flags don't. Nitrogen is derived anew
// from the other two.
Owned<BaseObject> GasBlend::copy(CopyMode) const {
    auto result = makeObject<GasBlend>(oxygenFraction_, heliumFraction_);
    result->switchDepth_ = switchDepth_;
    return result;
}

// Physics

bool GasBlend::isLean() const {
    // Compared in whole percents, so that 20.9 % isn't leaner than 21 %.
    return percent(oxygenFraction_) < percent(airOxygenFraction);
}

double GasBlend::getPPO2AtPressure(double pressure) const {
    // The pressure is rounded to 0.01 atm before it is multiplied: 3.996 atm counts as 4, which
    // gives 1.4 atm for 35 % oxygen. getPressureForPPO2 doesn't round, so the two aren't exact
    // inverses.
    return std::round(pascalToAtmosphere(pressure) * 100) * 0.01 * oxygenFraction_;
}

double GasBlend::getPressureForPPO2(double ppo2) const {
    return atmosphereToPascal(ppo2 / oxygenFraction_);
}

double GasBlend::getMaximumOperatingDepth(double ppo2, WaterColumn water) const {
    return depthFromAbsolutePressure(getPressureForPPO2(ppo2), water);
}

double GasBlend::getEffectiveSwitchDepth(double ppo2, WaterColumn water, double stopStep) const {
    if (std::isnan(switchDepth_))
        return NAN;
    // The oxygen limit can only make the set depth shallower: with a limit of 33 m, a switch depth
    // of 21 m stays and one of 40 m becomes 33 m. A step of 0 leaves the limit unrounded.
    double operatingDepth = getMaximumOperatingDepth(ppo2, water);
    if (stopStep > 0)
        operatingDepth = roundStopDepth(operatingDepth, StopRounding::StepAtOrAbove, stopStep, 0);
    return std::min(operatingDepth, switchDepth_);
}

GasDepthLimits GasBlend::getDepthLimits(double maximumPPO2, double endDepth, WaterColumn water) const {
    constexpr double slack = 0.001; // m, so that a whole metre stays one
    constexpr double absolutelyHypoxicPPO2 = 0.16, absoluteMaximumPPO2 = 1.6;
    const auto depthFor = [&](double atmospheres) {
        return depthFromAbsolutePressureAtm(atmospheres, water);
    };
    // A gas that isn't lean can be breathed from the surface. One with 10 % oxygen needs 0.18 /
    // 0.10 = 1.8 atm.
    const auto minimumFor = [&](double ppo2) { return isLean() ? depthFor(ppo2 / oxygenFraction_) : 0; };
    // Where oxygen and nitrogen together press as much as the whole gas does at the END depth.
    const double narcoticLimit =
        depthFor(absolutePressureAtmAtDepth(endDepth, water) / (1 - heliumFraction_));
    const double minimum = minimumFor(hypoxicPPO2);
    const double minimumAt016 = minimumFor(absolutelyHypoxicPPO2);
    const double maximum = std::min(getMaximumOperatingDepth(maximumPPO2, water), narcoticLimit);
    const double maximumAt16 = std::min(getMaximumOperatingDepth(absoluteMaximumPPO2, water), narcoticLimit);
    // Both ranges must exist, or neither is given. The negation also catches NaN, and
    // compareForGasSwitch relies on NaN to recognise a gas without a range.
    if (!(maximum >= minimum && maximumAt16 >= minimumAt016))
        return {maximumPPO2, endDepth, NAN, NAN, NAN, NAN};
    // Minimums round down the dive and maximums up, so the whole metres stay inside the exact
    // range: 12.3 to 40.7 becomes 13 to 40.
    return {maximumPPO2,
            endDepth,
            std::ceil(minimum - slack) + 0.0, // never a negative zero
            std::ceil(minimumAt016 - slack) + 0.0,
            std::floor(maximum + slack),
            std::floor(maximumAt16 + slack)};
}

namespace {
// A gas's share of the pressure: of the inert part that the setpoint leaves, in the proportion of the gas's
// own inert fractions, or of the whole on open circuit.
double inertShare(double fraction, double otherFraction, double setPoint, double atmospheres) {
    if (!(setPoint > 0))
        return fraction;
    // With 0.37 nitrogen, 0.45 helium and a setpoint of 1.3 at 4 atm, nitrogen gets 0.37 / 0.82 *
    // (1 - 0.325), about 0.30. A setpoint above the ambient pressure leaves no inert part instead
    // of a negative one, and pure oxygen avoids 0 / 0.
    const double inert = fraction + otherFraction;
    return inert > 0 ? fraction / inert * (1 - std::min(1.0, setPoint / atmospheres)) : 0;
}
} // namespace

double GasBlend::getEquivalentAirDepth(double depth, WaterColumn water, double setPoint) const {
    const double atmospheres = absolutePressureAtmAtDepth(depth, water);
    const double nitrogen = inertShare(nitrogenFraction_, heliumFraction_, setPoint, atmospheres);
    // At 4 atm a gas with 0.68 nitrogen matches air at about 3.4 atm. The lower bound of 1 atm
    // keeps gases with little nitrogen from giving a pressure below that of the surface.
    return depthFromAbsolutePressureAtm(std::max(1.0, nitrogen * atmospheres / airNitrogenFraction), water);
}

double GasBlend::getEquivalentNarcoticDepth(double depth, WaterColumn water, double setPoint) const {
    const double atmospheres = absolutePressureAtmAtDepth(depth, water);
    const double helium = inertShare(heliumFraction_, nitrogenFraction_, setPoint, atmospheres);
    // Only helium is taken off, so oxygen counts as narcotic like nitrogen: 45 % helium at 6 atm
    // leaves 3.3 atm.
    return depthFromAbsolutePressureAtm((1 - helium) * atmospheres, water);
}

bool GasBlend::isCounterDiffusionRisk(const GasBlend& other, double depth, WaterColumn water, bool isEnabled,
                                      double& difference) const {
    // The difference isn't written in this case, so the caller must have set it beforehand.
    if (!isEnabled)
        return false;
    constexpr double largestRise = 0.5; // atm
    const double atmospheres = absolutePressureAtmAtDepth(depth, water);
    // Positive where this gas holds more than the other, so this is the gas switched to. From
    // 18/45 to 50 % oxygen at 4 atm, nitrogen rises by 4 * 0.13 = 0.52 atm, which is a risk.
    difference = std::max(atmospheres * (nitrogenFraction_ - other.nitrogenFraction_),
                          atmospheres * (heliumFraction_ - other.heliumFraction_));
    return difference > largestRise;
}

double GasBlend::getSurfaceDensity() const {
    return gasDensity(oxygenFraction_, nitrogenFraction_, heliumFraction_);
}

// Choosing a gas

namespace {
GasUsability usabilityAt(const GasBlend& gas, double pressure, double maximumPPO2) {
    const double ppo2 = gas.getPPO2AtPressure(pressure);
    if (ppo2 > maximumPPO2)
        return GasUsability::TooRich;
    // Only a lean gas can be too lean. Air at 0.8 atm has about 0.17 atm of oxygen, below the
    // limit, and stays usable.
    return gas.isLean() && ppo2 < hypoxicPPO2 ? GasUsability::TooLean : GasUsability::Usable;
}
} // namespace

GasUsability GasBlend::usabilityAtDepth(double depth, WaterColumn water, double maximumPPO2,
                                        double switchPPO2) const {
    constexpr double slack = 0.01; // m or atm
    const double pressure = absolutePressureAtDepth(depth, onOrdinaryDay(water));
    if (std::isnan(switchDepth_))
        return usabilityAt(*this, pressure, maximumPPO2 + slack);
    // With a switch depth set, that depth is a limit of its own and the oxygen is held to
    // switchPPO2 instead of maximumPPO2. The slack keeps a gas usable at 21.005 m when its switch
    // depth is 21 m.
    return depth > switchDepth_ + slack ? GasUsability::TooRich
                                        : usabilityAt(*this, pressure, switchPPO2 + slack);
}

std::weak_ordering GasBlend::compareForDepth(const GasBlend& other, double depth, WaterColumn water,
                                             double maximumPPO2, double switchPPO2) const {
    const GasUsability usability = usabilityAtDepth(depth, water, maximumPPO2, switchPPO2);
    const GasUsability otherUsability = other.usabilityAtDepth(depth, water, maximumPPO2, switchPPO2);
    if (usability != otherUsability)
        return usability <=> otherUsability;
    // std::weak_order is used because a plain <=> on doubles gives a partial ordering, which
    // doesn't convert to the return type.
    const auto byOxygen = std::weak_order(oxygenFraction_, other.oxygenFraction_);
    // Less means better. Of two gases that are too rich the one with less oxygen comes first;
    // otherwise 0 <=> reverses the order, so 50 % comes before 32 %.
    return usability == GasUsability::TooRich ? byOxygen : 0 <=> byOxygen;
}

std::weak_ordering GasBlend::compareForGasSwitch(const GasBlend& other, double depth,
                                                 WaterColumn water) const {
    // Fixed limits: switch depths set on the gases play no part in this comparison.
    constexpr double maximumPPO2 = 1.4, endDepth = 60, furthestBelow = 1000;
    water = onOrdinaryDay(water);
    const double pressure = absolutePressureAtDepth(depth, water);
    const GasUsability usability = usabilityAt(*this, pressure, maximumPPO2);
    const GasUsability otherUsability = usabilityAt(other, pressure, maximumPPO2);
    if (usability != otherUsability)
        return usability <=> otherUsability;
    if (usability == GasUsability::Usable) {
        // Metres from this depth downwards in which the gas can be breathed: at 20 m, limits of 0
        // and 33 m give 13. The cap bounds gases whose limit lies extremely deep, and no range
        // counts as 0.
        const auto rangeBelow = [&](const GasBlend& gas) {
            const GasDepthLimits limits = gas.getDepthLimits(maximumPPO2, endDepth, water);
            if (std::isnan(limits.maximumDepth))
                return 0.0;
            return std::max(0.0, std::min(limits.maximumDepth, depth + furthestBelow) -
                                     std::max(limits.minimumDepth, depth));
        };
        // The operands are swapped so that the longer range comes first. Equal ranges fall through
        // to the oxygen below.
        if (const auto order = std::weak_order(rangeBelow(other), rangeBelow(*this)); order != 0)
            return order;
    }
    const auto byOxygen = std::weak_order(oxygenFraction_, other.oxygenFraction_);
    // Of two that hold too little oxygen the one with more of it is the better one.
    return usability == GasUsability::TooLean ? 0 <=> byOxygen : byOxygen;
}

// The casts are unchecked, so both objects must be gas blends. Exact fractions count here, so
// gases that are equal by name can still have an order.
int compareGasBlendsByOxygen(const NN<BaseObject>& a, const NN<BaseObject>& b) {
    return threeWay(static_cast<const GasBlend&>(*a).getOxygenFraction(),
                    static_cast<const GasBlend&>(*b).getOxygenFraction());
}

int compareGasBlendsByOxygenDescending(const NN<BaseObject>& a, const NN<BaseObject>& b) {
    // Swapping the operands reverses the order and keeps ties at 0.
    return compareGasBlendsByOxygen(b, a);
}
