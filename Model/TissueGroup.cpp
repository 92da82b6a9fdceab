/*
 * Loads compartments with inert gas over time and measures the result against the M-values.
 * loadAllTissues() first turns a diluent and setpoint into the fractions actually breathed, then
 * calls the virtual loadTissue() of the compartments, so other models can share this path.
 * loadAllTissuesOnTheWay() cuts a closed-circuit change of depth into level pieces and sends them
 * the same way. Loadings are kept in Pa and converted to bar for the equations; limit() supplies
 * the weighted coefficients for the ceiling and the gradient fraction.
 */
#include "Model/TissueGroup.h"

#include <algorithm>
#include <numbers>

namespace {
constexpr double bar = 100000; // Pa

// Inert gas pressure in a compartment after t minutes (Schreiner's equation; R = 0 gives Haldane's).
// Pi inspired and P0 initial pressure in bar, R change of Pi in bar/min, k = ln 2 / half-time in 1/min.
double loadedPressure(double Pi, double P0, double R, double k, double t) {
    // At t = 0 the terms cancel to P0. After one half-time at constant depth the result is midway
    // between P0 and Pi. k must not be 0.
    return Pi + R * (t - 1 / k) - (Pi - P0 - R / k) * std::exp(-k * t);
}
} // namespace

// The loadings start at 0, which means no gas at all, not a diver at rest; saturateAtSurface() has
// to follow for that.
TissueGroup::TissueGroup(uint8_t identifier, Coefficients nitrogen, Coefficients helium,
                         double waterVaporPressure)
    : nitrogen_(nitrogen), helium_(helium), waterVaporPressure_(waterVaporPressure), identifier_(identifier) {
}

void TissueGroup::loadAllTissues(const NN<Tissues>& tissues, TissueLoad load, bool isHeliumPenaltyDisabled) {
    if (load.setPoint > 0) {
        const double inert = load.nitrogenFraction + load.heliumFraction;
        // The cap keeps the inert share from going negative where the setpoint exceeds the ambient
        // pressure. A setpoint of 1.3 at 4 atm leaves 1 - 0.325 = 0.675, which a diluent of 37 %
        // nitrogen and 45 % helium splits into about 0.305 and 0.370.
        const double loopInert = 1 - std::min(1.0, load.setPoint / pascalToAtmosphere(load.ambientPressure));
        // A diluent of pure oxygen adds no inert gas.
        load.nitrogenFraction = inert > 0 ? load.nitrogenFraction / inert * loopInert : 0;
        load.heliumFraction = inert > 0 ? load.heliumFraction / inert * loopInert : 0;
    }
    // Moves the breathed helium to nitrogen and zeroes it in one step. Helium that a compartment
    // already holds is not moved and goes on leaving at its own half-time.
    if (isHeliumPenaltyDisabled)
        load.nitrogenFraction += std::exchange(load.heliumFraction, 0);
    for (const auto& tissue : Tissues::items(tissues))
        tissue->loadTissue(load);
}

void TissueGroup::loadAllTissuesOnTheWay(const NN<Tissues>& tissues, TissueLoad load, double endPressure,
                                         double depthChange, bool isHeliumPenaltyDisabled) {
    constexpr double longestPiece = 10; // m
    // On open circuit the fractions stay constant on the way, so one load with its rate is enough.
    // A depth change of 0 must also leave here, as it would make the count 0 and the divisions
    // below meaningless.
    if (load.rate == 0 || depthChange == 0 || !(load.setPoint > 0))
        return loadAllTissues(tissues, load, isHeliumPenaltyDisabled);
    // A change of 25 m gives 3 pieces, each a third of the duration.
    const double count = std::ceil(std::abs(depthChange) / longestPiece);
    const double startPressure = load.ambientPressure;
    // The pieces step through the pressures themselves; a rate left in place would count the
    // change of depth twice.
    load.rate = 0;
    load.duration /= count;
    for (double piece = 0; piece < count; ++piece) {
        // Takes the middle of the piece: from 4 to 1.5 bar in 3 pieces the pressures are about
        // 3.58, 2.75 and 1.92 bar. `load` keeps the diluent's fractions, because loadAllTissues()
        // works on its own copy and derives the loop's share afresh at each pressure.
        load.ambientPressure = startPressure + (piece + 0.5) / count * (endPressure - startPressure);
        loadAllTissues(tissues, load, isHeliumPenaltyDisabled);
    }
}

void TissueGroup::loadTissue(const TissueLoad& load) {
    constexpr double metresPerBar = 10; // of any water
    const double minutes = load.duration / 60;
    const auto loaded = [&](double loading, double fraction, const Coefficients& gas) {
        // The equation would give 0 here as well; this saves the exponential.
        if (loading == 0 && fraction == 0) // the helium of most dives
            return 0.0;
        const double inspired = (load.ambientPressure - waterVaporPressure_) * fraction / bar;
        // Metres per second become bar of this gas per minute: -1/6 m/s with 79 % nitrogen is -10
        // m/min, or -0.79 bar/min.
        const double change = load.rate * 60 * fraction / metresPerBar;
        const double k = std::numbers::ln2 / (gas.halfTime / 60);
        return loadedPressure(inspired, loading / bar, change, k, minutes) * bar;
    };
    nitrogenLoading_ = loaded(nitrogenLoading_, load.nitrogenFraction, nitrogen_);
    heliumLoading_ = loaded(heliumLoading_, load.heliumFraction, helium_);
}

void TissueGroup::saturateAtSurface(double nitrogenFraction, double heliumFraction, double surfacePressure) {
    // These are the inspired pressures that loadTissue() works towards, so loading at the surface
    // with the same gas changes nothing.
    heliumLoading_ = (surfacePressure - waterVaporPressure_) * heliumFraction;
    nitrogenLoading_ = (surfacePressure - waterVaporPressure_) * nitrogenFraction;
}

// The line of the M-values, weighted by what the compartment holds: M = a + P / b, in bar.
TissueGroup::Limit TissueGroup::limit() const {
    // The weights divide by the total, so a and b have a meaning only for a compartment that holds
    // gas.
    const double nitrogen = nitrogenLoading_ / bar, helium = heliumLoading_ / bar;
    const double loading = nitrogen + helium;
    return {loading, (nitrogen_.a * nitrogen + helium_.a * helium) / loading,
            (nitrogen_.b * nitrogen + helium_.b * helium) / loading};
}

// Solves loading = P + gradientFactor * (a + P / b - P) for P. With 2.5 bar, a = 1 and b = 0.6514,
// a factor of 1 gives 0.977 bar and 0.3 gives 2.2 / 1.1605 = 1.896 bar; a factor of 0 gives the
// loading itself.
double TissueGroup::getCeiling(double gradientFactor) const {
    const auto [loading, a, b] = limit();
    return (loading - a * gradientFactor) / (gradientFactor / b + 1 - gradientFactor) * bar;
}

double TissueGroup::getGradientFraction(double ambientPressure) const {
    const auto [loading, a, b] = limit();
    const double ambient = ambientPressure / bar;
    return loading > ambient ? (loading - ambient) / (a + ambient / b - ambient) : 0;
}

bool TissueGroup::isOverLimit(double ambientPressure, double gradientFactor) const {
    return getGradientFraction(ambientPressure) >= gradientFactor;
}

bool TissueGroup::isDesaturated(double surfacePressure) const {
    // The loading nears its equilibrium ever more slowly, so the 1.5 % lets the end be reached in
    // a finite time.
    constexpr double slack = 1.015;
    return nitrogenLoading_ + heliumLoading_ < surfacePressure * airNitrogenFraction * slack;
}

// Storing

NN<BaseString> TissueGroup::toCompactString() const {
    // The half-times and coefficients are not in the text, so it can be read back only into a
    // compartment of the same model. Three decimals round the pressures to 0.001 Pa.
    return BaseString::stringWithFormat("%d|%.3f|%.3f|%.3f", identifier_, nitrogenLoading_, heliumLoading_,
                                        waterVaporPressure_);
}

bool TissueGroup::fromCompactString(const NN<BaseString>& text) {
    constexpr double highestLoading = 3.2e6; // Pa: saturated with inert gas at 300 m
    const NN<BaseStringArray> fields = text->componentsSeparatedByString("|");
    // What is not a number becomes NAN, which fails the comparisons below because they are written
    // as negated conditions.
    const auto pressure = [&](uint32_t index) {
        return numberValue(BaseArray::objectAtIndex(fields, index), NAN, NumberTexts::Accept);
    };
    const double nitrogen = pressure(1), helium = pressure(2), waterVapor = pressure(3);
    // Everything is checked before the first assignment, so a refused text leaves the compartment
    // unchanged. The default of -1 cannot equal an identifier, which is unsigned.
    if (BaseArray::count(fields) != 4 || BaseArray::intAtIndex(fields, 0, -1) != identifier_ ||
        !(nitrogen >= 0 && helium >= 0 && nitrogen + helium <= highestLoading) ||
        !(waterVapor >= 0 && waterVapor < standardAtmosphere))
        return false;
    nitrogenLoading_ = nitrogen;
    heliumLoading_ = helium;
    waterVaporPressure_ = waterVapor;
    return true;
}

// Stops at the first failed check. The identifier, loadings and water vapour are not looked at.
bool TissueGroup::validate(const NN<BaseDictionary>& errors) const {
    return validateTime(nitrogen_.halfTime, 240, 42000, "N2_ht", errors) &&
           validateValue(nitrogen_.a, 0.2, 1.5, "N2_fA", errors) &&
           validateValue(nitrogen_.b, 0.5, 1.0, "N2_fB", errors) &&
           validateTime(helium_.halfTime, 60, 18000, "He_ht", errors) &&
           validateValue(helium_.a, 0.5, 2.0, "He_fA", errors) &&
           validateValue(helium_.b, 0.4, 1.0, "He_fB", errors);
}

// Returns true even when keys are missing: absent half-times and coefficients become -1, which
// validate() refuses, while absent loadings count as 0.
bool TissueGroup::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    identifier_ = static_cast<uint8_t>(BaseDictionary::intForKey(dictionary, "ID", 0));
    nitrogen_ = {timeFromDictionary(dictionary, "N2_ht", -1), decodeDouble(dictionary, "N2_fA", -1),
                 decodeDouble(dictionary, "N2_fB", -1)};
    helium_ = {timeFromDictionary(dictionary, "He_ht", -1), decodeDouble(dictionary, "He_fA", -1),
               decodeDouble(dictionary, "He_fB", -1)};
    nitrogenLoading_ = pressureFromDictionary(dictionary, "N2_Sat", 0);
    heliumLoading_ = pressureFromDictionary(dictionary, "He_Sat", 0);
    waterVaporPressure_ = pressureFromDictionary(dictionary, "WV_PP", 0);
    return true;
}

// Derived classes add their own entries to this dictionary, so their keys must differ from these.
NN<BaseDictionary> TissueGroup::saveToDictionary() const {
    const NN<BaseDictionary> result = makeObject<BaseDictionary>();
    result->setObjectForKey(identifier_, "ID");
    writeTime(nitrogen_.halfTime, result, "N2_ht");
    encodeDouble(nitrogen_.a, result, "N2_fA");
    encodeDouble(nitrogen_.b, result, "N2_fB");
    writeTime(helium_.halfTime, result, "He_ht");
    encodeDouble(helium_.a, result, "He_fA");
    encodeDouble(helium_.b, result, "He_fB");
    writePressure(nitrogenLoading_, result, "N2_Sat");
    writePressure(heliumLoading_, result, "He_Sat");
    writePressure(waterVaporPressure_, result, "WV_PP");
    return result;
}

// BaseObject

bool TissueGroup::isEqualToSameClass(const BaseObject& other) const {
    // The base's check comes before the cast. The pressures are compared exactly, without a
    // tolerance.
    if (!DiveModelObjectAbstract::isEqualToSameClass(other))
        return false;
    const auto& o = static_cast<const TissueGroup&>(other);
    return nitrogenLoading_ == o.nitrogenLoading_ && heliumLoading_ == o.heliumLoading_ &&
           waterVaporPressure_ == o.waterVaporPressure_ && identifier_ == o.identifier_ &&
           nitrogen_ == o.nitrogen_ && helium_ == o.helium_;
}

NN<BaseObject> TissueGroup::textForFormat(uint16_t) const {
    return BaseString::stringWithFormat("%d: %.2f ATM", identifier_,
                                        (nitrogenLoading_ + heliumLoading_) / bar);
}

// Makes a plain TissueGroup, so a derived class has to override this to keep its type and its own
// fields.
Owned<BaseObject> TissueGroup::copy(CopyMode) const {
    auto result = makeObject<TissueGroup>(identifier_, nitrogen_, helium_, waterVaporPressure_);
    result->nitrogenLoading_ = nitrogenLoading_;
    result->heliumLoading_ = heliumLoading_;
    return result;
}
