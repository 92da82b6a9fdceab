/*
 * Adds up the oxygen load of a dive's phases. exposureForPhase cuts a phase into constant depths,
 * finds the ppO2 that counts at each with effectivePPO2, and sums what the two static exposure
 * functions return for it. applyToPhase stores that sum in the phase, so depths, duration, gas and
 * setpoint have to be set before it is called.
 */
#include "Model/OxygenExposureComputer.h"

#include "Core/Utility/InterpolatedMatrix.h"
#include "Model/Phase.h"

#include <algorithm>

namespace {
constexpr double lowestToxicPPO2 = 0.5; // atm

// Partial pressure of oxygen (atm) and the longest exposure to it (min).
constexpr double cnsLimits[][2] = {
    {0.5, 9000}, {0.6, 714},  {0.64, 667}, {0.66, 625}, {0.68, 588}, {0.7, 556},  {0.74, 526}, {0.76, 500},
    {0.78, 476}, {0.8, 455},  {0.82, 435}, {0.84, 417}, {0.86, 400}, {0.88, 385}, {0.9, 357},  {0.92, 345},
    {0.94, 333}, {0.96, 323}, {0.98, 313}, {1, 303},    {1.02, 286}, {1.04, 278}, {1.06, 263}, {1.08, 250},
    {1.1, 238},  {1.12, 233}, {1.14, 233}, {1.16, 227}, {1.18, 217}, {1.2, 213},  {1.22, 208}, {1.24, 196},
    {1.26, 192}, {1.28, 185}, {1.3, 179},  {1.32, 175}, {1.34, 167}, {1.36, 161}, {1.38, 159}, {1.4, 154},
    {1.42, 147}, {1.44, 141}, {1.46, 135}, {1.48, 128}, {1.5, 120},  {1.52, 108}, {1.54, 96},  {1.56, 84},
    {1.58, 68},  {1.6, 45},   {1.62, 20},  {1.65, 16},  {1.67, 13},  {1.7, 10},   {1.72, 8},   {1.74, 5},
    {1.77, 4},   {1.79, 3},   {1.8, 2},    {1.82, 1},
};

double cnsLimit(double ppo2) {
    // Built once on the first call. Detaching gives up ownership on purpose, so the table lives
    // until the process ends and no destruction order at exit can matter.
    static const InterpolatedMatrix& table = *[] {
        auto limits = makeObject<InterpolatedMatrix>();
        limits->setTable(&cnsLimits[0][0], std::size(cnsLimits), 2);
        return limits.detach();
    }();
    return table.valueAt(ppo2);
}
} // namespace

double OxygenExposureComputer::cnsForExposure(double ppo2, double duration) {
    constexpr double highestTabulated = 1.65, cnsPerMinuteAbove = 0.15;
    const double minutes = duration / 60;
    // Negated so that NaN also gives 0, as it fails every comparison.
    if (!(ppo2 >= lowestToxicPPO2))
        return 0;
    // 1.65 atm itself still uses the table: one minute gives 1/16 = 0.0625, while a minute at 1.66
    // gives 0.15.
    return ppo2 > highestTabulated ? minutes * cnsPerMinuteAbove : minutes / cnsLimit(ppo2);
}

double OxygenExposureComputer::otuForExposure(double ppo2, double duration) {
    // Also keeps a negative base away from the power below, which would give NaN.
    if (!(ppo2 >= lowestToxicPPO2))
        return 0;
    return duration / 60 * std::pow((ppo2 - lowestToxicPPO2) / lowestToxicPPO2, 0.83333333);
}

double OxygenExposureComputer::cnsAfterSurfaceInterval(double cns, double interval) {
    constexpr double halfTime = 90; // min
    // Halves every 90 minutes: after 3 hours, two half-times, 0.8 has become 0.2.
    return cns * std::exp2(-interval / 60 / halfTime);
}

double OxygenExposureComputer::effectivePPO2(double openCircuitPPO2, double setPoint,
                                             double ambientAtmospheres) {
    return setPoint > 0 ? std::min(setPoint, ambientAtmospheres) : openCircuitPPO2;
}

OxygenExposureComputer::Exposure OxygenExposureComputer::exposureForPhase(const Phase& phase) const {
    const auto exposureAt = [&](double depth, double duration) {
        const double ambient = absolutePressureAtmAtDepth(depth, water_);
        // The setpoint alone decides here, not the breathing mode: above 0 it replaces the ppO2 of
        // the gas.
        const double ppo2 = effectivePPO2(phase.getGasBlend()->getOxygenFraction() * ambient,
                                          phase.getCCRSetPoint(), ambient);
        return Exposure{cnsForExposure(ppo2, duration), otuForExposure(ppo2, duration)};
    };
    const double change = phase.getEndDepth() - phase.getStartDepth();
    // A level has to be handled apart, since the slices below divide by the change of depth.
    if (change == 0)
        return exposureAt(phase.getStartDepth(), phase.getDuration());
    // At every metre of the way, both ends included, for the time that a metre takes.
    Exposure sum{0, 0};
    for (double metres = 0; metres <= std::trunc(std::abs(change)); ++metres) {
        // copysign gives the step the direction of travel. From 40 m to 30 m in 600 s this takes
        // 11 depths, 40 to 30, for 60 s each.
        const Exposure slice = exposureAt(phase.getStartDepth() + std::copysign(metres, change),
                                          phase.getDuration() / std::abs(change));
        sum.cns += slice.cns;
        sum.otu += slice.otu;
    }
    return sum;
}

void OxygenExposureComputer::applyToPhase(Phase& phase) const {
    const Exposure exposure = exposureForPhase(phase);
    phase.setOxygenExposure(exposure.cns, exposure.otu);
}
