#pragma once

#include "Model/DivePhysics.h"

class Phase;

// Oxygen toxicity of a dive: CNS exposure as a fraction (1 = the full limit) and pulmonary exposure in OTU.
// Limits by ppO2 (atm) come from a table, linear between rows; above 1.65 atm the rate is fixed. Times in s.
class OxygenExposureComputer final : public BaseObject {
public:
    explicit OxygenExposureComputer(WaterColumn water) : water_(water) {}

    static double cnsForExposure(double ppo2, double duration);
    static double otuForExposure(double ppo2, double duration);
    static double cnsAfterSurfaceInterval(double cns, double interval);
    // The partial pressure that counts: on closed circuit the setpoint, as far as the ambient pressure allows
    // it.
    static double effectivePPO2(double openCircuitPPO2, double setPoint, double ambientAtmospheres);

    struct Exposure {
        double cns;
        double otu;
    };
    Exposure exposureForPhase(const Phase& phase) const;
    void applyToPhase(Phase& phase) const;

    double getSurfacePressure() const { return water_.surfacePressure; }

private:
    const WaterColumn water_;
};
