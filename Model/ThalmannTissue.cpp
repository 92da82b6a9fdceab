/*
 * Works out how a compartment gains gas exponentially and loses it linearly above a crossover
 * tension, and builds the tables of rows for it. loadTissue() converts a load to fsw and minutes,
 * hands it to a Segment and turns the resulting tension back into Pa. The ceiling, the gradient
 * fraction and the limit check compare that tension with a straight line over ambient pressure.
 * The surface pressure, set by saturateAtSurface() or read from a dictionary, decides when the
 * crossover offset is dropped, so it has to be in place before loading.
 */
#include "Model/ThalmannTissue.h"

#include <algorithm>
#include <numbers>

namespace {
// The model's unit of pressure: a foot of sea water.
constexpr double fsw = standardAtmosphere / 33;

// One stretch of constant depth or of constant change of depth, in fsw and minutes.
class Segment {
public:
    Segment(const TissueLoad& load, double change, double offset, double k, double eliminationFactor)
        : load_(load), start_(load.ambientPressure / fsw), change_(change), offset_(offset), uptake_(k) {
        constexpr double nearlyOxygen = 0.2 + 1e-6; // inert fraction; a host's rounding must not decide
        // A setpoint selects the factor whatever the fractions are. The factor multiplies the rate
        // constant, so 0.7 slows elimination and 2.0 speeds it up; uptake keeps the plain k.
        const bool isFast = load.setPoint > 0 || load.nitrogenFraction + load.heliumFraction <= nearlyOxygen;
        elimination_ = isFast ? k * eliminationFactor : k;
    }

    // The tension after `minutes`, from p.
    double loaded(double p, double minutes) const {
        // The closed form needs a fixed depth and a crossover above the inspired pressure, since
        // it divides by their difference. Other stretches are integrated numerically.
        if (change_ == 0 && crossover(start_) > inspired(start_))
            return loadedAtLevel(p, minutes);
        constexpr double longestStep = 0.05; // min
        // Rounding up keeps a step within 0.05 min and makes the steps fill the stretch exactly:
        // 0.12 min gives 3 steps of 0.04.
        const double steps = std::ceil(minutes / longestStep);
        const double h = minutes / steps;
        for (double i = 0; i < steps; ++i) { // Runge and Kutta's fourth-order method
            const double t = i * h;
            const double k1 = rate(p, t);
            const double k2 = rate(p + h / 2 * k1, t + h / 2);
            const double k3 = rate(p + h / 2 * k2, t + h / 2);
            const double k4 = rate(p + h * k3, t + h);
            p += (k1 + 2 * k2 + 2 * k3 + k4) * h / 6;
        }
        return p;
    }

private:
    // The inspired inert pressure.
    double inspired(double ambient) const {
        constexpr double metabolicGases = 1.5;
        // With a setpoint the oxygen is the setpoint in fsw, at most the ambient pressure, and the
        // fractions are not used. A setpoint of 1.3 at 53 fsw gives 42.9 of oxygen and 53 - 42.9 -
        // 1.5 = 8.6 of inert gas.
        const double oxygen = load_.setPoint > 0
                                  ? std::min(ambient, load_.setPoint * 33)
                                  : (1 - load_.nitrogenFraction - load_.heliumFraction) * ambient;
        return std::max(0.0, ambient - oxygen - metabolicGases);
    }
    double crossover(double ambient) const { return ambient - 4.3 + offset_; }

    double rate(double p, double t) const {
        const double ambient = start_ + change_ * t;
        const double Pi = inspired(ambient), C = crossover(ambient);
        // Above the crossover the rate does not depend on p, which makes the loss linear. At p = C
        // both formulas agree as long as C lies above Pi.
        if (p > C)
            return (Pi - C) * elimination_;
        return (Pi - p) * (p > Pi ? elimination_ : uptake_);
    }

    double loadedAtLevel(double p, double minutes) const {
        const double Pi = inspired(start_), C = crossover(start_);
        if (p > C) {
            // Time until the linear phase ends. From p = 70 with C = 58.7, Pi = 0 and a rate
            // constant of 0.01213 it is 11.3 / 0.712, about 15.9 min; a shorter stretch stays
            // linear throughout.
            const double minutesToCrossover = (p - C) / ((C - Pi) * elimination_);
            if (minutesToCrossover >= minutes)
                return p + (Pi - C) * elimination_ * minutes;
            p = C;
            minutes -= minutesToCrossover;
        }
        // Runs for the minutes left after the linear phase, starting at C, or for the whole
        // stretch if p began at or below C.
        return Pi + (p - Pi) * std::exp(-(p > Pi ? elimination_ : uptake_) * minutes);
    }

    // Held by reference, so a segment must not outlive the load it was made from.
    const TissueLoad& load_;
    const double start_;  // ambient pressure
    const double change_; // of it, a minute
    const double offset_;
    const double uptake_; // rate constants, 1/min
    double elimination_;
};
} // namespace

// The base's a and b stay 0, so its M-value formulas cannot be used here; the ceiling, gradient
// and limit methods are overridden for that reason. Water vapour is 0 because the metabolic gases
// are subtracted instead.
ThalmannTissue::ThalmannTissue(uint8_t identifier, const Parameters& parameters)
    : TissueGroup(identifier, {parameters.halfTime, 0, 0}, {parameters.halfTime, 0, 0}, 0),
      parameters_(parameters) {}

// The tables, in minutes and fsw

namespace {
void addRow(const NN<Tissues>& tissues, double halfTime, double eliminationFactor, double limit, double slope,
            double offset) {
    // The count before adding is the new row's index, so identifiers run from 0 in table order.
    const auto identifier = static_cast<uint8_t>(BaseArray::count(tissues));
    tissues->addObject(
        makeObject<ThalmannTissue>(identifier, ThalmannTissue::Parameters{halfTime * 60, eliminationFactor,
                                                                          limit * fsw, slope, offset * fsw}));
}
} // namespace

NN<Tissues> ThalmannTissue::vval79Tissues() {
    constexpr double rows[][2] = {{5, 99.3},   {10, 87.7},  {20, 78.0},  {40, 56.0}, {80, 48.5},
                                  {120, 45.5}, {160, 44.5}, {200, 44.0}, {240, 43.5}};
    const NN<Tissues> tissues = makeObject<Tissues>();
    for (const auto& [halfTime, limit] : rows)
        addRow(tissues, halfTime, 0.7, limit, 1, 10);
    return tissues;
}

NN<Tissues> ThalmannTissue::xvalHe9Tissues(unsigned variant) {
    // The variants differ in this last row alone. The columns are half-time in minutes, limit in
    // fsw and slope.
    constexpr double slowest[][3] = {{210, 34.165, 1.0}, {200, 38.274, 1.18821}, {190, 40.437, 1.309571}};
    const NN<Tissues> tissues = makeObject<Tissues>();
    addRow(tissues, 10, 1.0, 85.0, 1, 0);
    addRow(tissues, 20, 2.0, 64.0, 1, 0);
    addRow(tissues, 20, 0.67, 83.0, 1, 0);
    addRow(tissues, 120, 1.0, 41.731, 2, 0);
    // The variant is used as an index unchecked, so the caller must keep it within 0 to 2.
    const auto& [halfTime, limit, slope] = slowest[variant];
    addRow(tissues, halfTime, 1.0, limit, slope, 0);
    return tissues;
}

// TissueGroup

void ThalmannTissue::loadTissue(const TissueLoad& load) {
    constexpr double nearSurface = 5000; // Pa
    // Written as a negation so that a NaN duration is turned away too, leaving the loading as it
    // was.
    if (!(load.duration > 0))
        return;
    // The metres covered in a minute, converted like a depth, give the pressure change per minute.
    const double change = hydrostaticPressureAtDepth(load.rate * 60, waterType_) / fsw;
    // Judged by the pressure at the start of the stretch, so an ascent from deeper keeps its
    // offset to the end. On air at 33 fsw an offset of 10 would put the crossover at 38.7 instead
    // of 28.7, and with Pi = 24.57 the linear loss would run at 14.13 k instead of 4.13 k.
    const bool isSurfacing = change <= 0 && load.ambientPressure <= surfacePressure_ + nearSurface;
    const double offset = isSurfacing ? 0 : parameters_.crossoverOffset / fsw;
    const double k = std::numbers::ln2 / (nitrogen_.halfTime / 60);
    const Segment segment(load, change, offset, k, parameters_.eliminationFactor);
    nitrogenLoading_ = segment.loaded(tension() / fsw, load.duration / 60) * fsw;
    // tension() already counted the helium into the result, so leaving it here would count it
    // twice at the next load.
    heliumLoading_ = 0;
}

void ThalmannTissue::saturateAtSurface(double nitrogenFraction, double heliumFraction,
                                       double surfacePressure) {
    constexpr double metabolicGases = 1.5; // fsw
    surfacePressure_ = surfacePressure;
    // Same value as Segment::inspired() on open circuit, so a compartment at rest on this gas
    // stays put. Both copies of the 1.5 must change together.
    nitrogenLoading_ =
        std::max(0.0, (nitrogenFraction + heliumFraction) * surfacePressure / fsw - metabolicGases) * fsw;
    heliumLoading_ = 0;
}

double ThalmannTissue::highestTension(double ambientPressure) const {
    return parameters_.tensionLimit + parameters_.limitSlope * (ambientPressure - standardAtmosphere);
}

// Inverse of highestTension(). With a limit of 56 fsw and slope 1, a tension of 66 gives 66 - 56 +
// 33 = 43 fsw absolute. The slope must not be 0.
double ThalmannTissue::getCeiling(double) const {
    return (tension() - parameters_.tensionLimit) / parameters_.limitSlope + standardAtmosphere;
}

// Reaches 1 at the limit: at 33 fsw with a limit of 56, a tension of 44.5 gives 11.5 / 23 = 0.5.
double ThalmannTissue::getGradientFraction(double ambientPressure) const {
    return tension() > ambientPressure
               ? (tension() - ambientPressure) / (highestTension(ambientPressure) - ambientPressure)
               : 0;
}

// A tension exactly at the limit still passes, unlike in the base class, where equality counts as
// over.
bool ThalmannTissue::isOverLimit(double ambientPressure, double) const {
    return tension() > highestTension(ambientPressure);
}

// Storing

bool ThalmannTissue::isThalmannDictionary(const PN<BaseDictionary>& dictionary) {
    // The base class does not write this key, so its presence tells the two kinds apart;
    // saveToDictionary() must go on writing it.
    return static_cast<bool>(BaseDictionary::objectForKey(dictionary, "TH_MPTT0"));
}

// Does not call the base's check, which would refuse the zero a and b. A missing limit is read as
// 0 and fails here.
bool ThalmannTissue::validate(const NN<BaseDictionary>& errors) const {
    return validateTime(nitrogen_.halfTime, 60, 42000, "N2_ht", errors) &&
           validateValue(parameters_.eliminationFactor, 0.1, 2.0, "TH_SDR", errors) &&
           validateValue(parameters_.tensionLimit / fsw, 33, 200, "TH_MPTT0", errors) &&
           validateValue(parameters_.limitSlope, 0.5, 2.0, "TH_MPTT_slope", errors) &&
           validateValue(parameters_.crossoverOffset / fsw, 0, 20, "TH_PBOVP", errors);
}

bool ThalmannTissue::loadFromDictionary(const NN<BaseDictionary>& dictionary) {
    parameters_.eliminationFactor = decodeDouble(dictionary, "TH_SDR", 1);
    parameters_.tensionLimit = pressureFromDictionary(dictionary, "TH_MPTT0", 0);
    parameters_.limitSlope = decodeDouble(dictionary, "TH_MPTT_slope", 1);
    surfacePressure_ = pressureFromDictionary(dictionary, "TH_Sfc", standardAtmosphere);
    parameters_.crossoverOffset = pressureFromDictionary(dictionary, "TH_PBOVP", 10 * fsw);
    waterType_ = readEnumValue(dictionary, "TH_Water", WaterType::Salt1030);
    const bool isLoaded = TissueGroup::loadFromDictionary(dictionary);
    // Must follow the base's loading, which reads the half-time. copy() builds from parameters_,
    // so a stale value there would give the copy another half-time.
    parameters_.halfTime = nitrogen_.halfTime;
    return isLoaded;
}

NN<BaseDictionary> ThalmannTissue::saveToDictionary() const {
    const NN<BaseDictionary> result = TissueGroup::saveToDictionary();
    encodeDouble(parameters_.eliminationFactor, result, "TH_SDR");
    writePressure(parameters_.tensionLimit, result, "TH_MPTT0");
    encodeDouble(parameters_.limitSlope, result, "TH_MPTT_slope");
    writePressure(surfacePressure_, result, "TH_Sfc");
    writePressure(parameters_.crossoverOffset, result, "TH_PBOVP");
    writeEnumValue(waterType_, result, "TH_Water");
    return result;
}

// BaseObject

bool ThalmannTissue::isEqualToSameClass(const BaseObject& other) const {
    if (!TissueGroup::isEqualToSameClass(other))
        return false;
    const auto& o = static_cast<const ThalmannTissue&>(other);
    return parameters_ == o.parameters_ && surfacePressure_ == o.surfacePressure_ &&
           waterType_ == o.waterType_;
}

// The constructor sets only the row's parameters; state that changes during a dive is carried over
// by hand, and a new field of that kind needs a line here.
Owned<BaseObject> ThalmannTissue::copy(CopyMode) const {
    auto result = makeObject<ThalmannTissue>(identifier_, parameters_);
    result->surfacePressure_ = surfacePressure_;
    result->waterType_ = waterType_;
    result->nitrogenLoading_ = nitrogenLoading_;
    result->heliumLoading_ = heliumLoading_;
    return result;
}
