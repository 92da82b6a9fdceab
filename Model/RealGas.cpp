/*
 * Adds to the 1 of an ideal gas a cubic in pressure for each gas, weighted by its fraction.
 */
#include "Model/RealGas.h"

#include <algorithm>

double compressibilityFactor(const GasFractions& mix, double pressureBar) {
    // The virial coefficients of each gas, per bar, bar² and bar³.
    const auto share = [P = pressureBar](double fraction, double first, double second, double third) {
        // Pure oxygen at 100 bar: the sum is -0.000536, times 100 bar, so the factor is about
        // 0.946.
        return fraction * (first + second * P + third * P * P);
    };
    return 1 + pressureBar * (share(mix.oxygen, -0.0007745149, 2.399133e-6, -1.618059e-10) +
                              share(mix.helium, 0.0004868445, -5.919723e-8, 2.121929e-11) +
                              share(std::max(0.0, mix.nitrogen()), -0.0002873681, 3.185837e-6, -2.249147e-9));
}

double compressibilityFactorAtPressure(const GasFractions& mix, double pressure) {
    // From Pa to bar: 2e7 Pa is 200 bar.
    return compressibilityFactor(mix, pressure * 1e-5);
}
