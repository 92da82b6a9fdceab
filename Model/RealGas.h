#pragma once

// A mix by its fractions from 0 to 1; the rest is nitrogen.
struct GasFractions {
    double oxygen;
    double helium;
    double nitrogen() const { return 1 - oxygen - helium; }
    bool canBe() const {
        return oxygen >= 0 && oxygen <= 1 && helium >= 0 && helium <= 1 && nitrogen() > -1e-9;
    }
};

// How far a real mix of oxygen, helium and nitrogen is from an ideal gas: above 1 it holds less at that
// pressure.
double compressibilityFactor(const GasFractions& mix, double pressureBar);
double compressibilityFactorAtPressure(const GasFractions& mix, double pressure); // Pa
