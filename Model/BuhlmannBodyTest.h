#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

// For tests: a body that takes up gas by the published equations, apart from the engine's own tissues.

constexpr double atmosphere = 101325, waterVapor = 4930; // Pa, the latter as the default parameters have it

// What is breathed at an ambient pressure (Pa), with its fractions of inert gas.
struct Breath {
    double ambient;
    double nitrogen;
    double helium;
    bool isOnLoop = false;
    bool isAtSurface = false;
};

class Body {
public:
    virtual ~Body() = default;
    virtual void breathe(const Breath& breath, double seconds) = 0;
    // The largest part of the way from the ambient pressure to its limit that a compartment has gone.
    virtual double gradient(double ambient) const = 0;
};

// The published ZH-L16 compartments: half-time (min), a (bar) in the sets A, B and C, and b for nitrogen,
// then half-time, a and b for helium.
constexpr struct Compartment {
    double nitrogenHalfTime, nitrogenA[3], nitrogenB;
    double heliumHalfTime, heliumA, heliumB;
} compartments[] = {
    {4, {1.2599}, 0.5050, 1.51, 1.7424, 0.4245}, // only in set A
    {5, {1.1696, 1.1696, 1.1696}, 0.5578, 1.88, 1.6189, 0.4770},
    {8, {1.0000, 1.0000, 1.0000}, 0.6514, 3.02, 1.3830, 0.5747},
    {12.5, {0.8618, 0.8618, 0.8618}, 0.7222, 4.72, 1.1919, 0.6527},
    {18.5, {0.7562, 0.7562, 0.7562}, 0.7825, 6.99, 1.0458, 0.7223},
    {27, {0.6667, 0.6667, 0.6200}, 0.8126, 10.21, 0.9220, 0.7582},
    {38.3, {0.5933, 0.5600, 0.5043}, 0.8434, 14.48, 0.8205, 0.7957},
    {54.3, {0.5282, 0.4947, 0.4410}, 0.8693, 20.53, 0.7305, 0.8279},
    {77, {0.4710, 0.4500, 0.4000}, 0.8910, 29.11, 0.6502, 0.8553},
    {109, {0.4187, 0.4187, 0.3750}, 0.9092, 41.20, 0.5950, 0.8757},
    {146, {0.3798, 0.3798, 0.3500}, 0.9222, 55.19, 0.5545, 0.8903},
    {187, {0.3497, 0.3497, 0.3295}, 0.9319, 70.69, 0.5333, 0.8997},
    {239, {0.3223, 0.3223, 0.3065}, 0.9403, 90.34, 0.5189, 0.9073},
    {305, {0.2971, 0.2850, 0.2835}, 0.9477, 115.29, 0.5181, 0.9122},
    {390, {0.2737, 0.2737, 0.2610}, 0.9544, 147.42, 0.5176, 0.9171},
    {498, {0.2523, 0.2523, 0.2480}, 0.9602, 188.24, 0.5172, 0.9217},
    {635, {0.2327, 0.2327, 0.2327}, 0.9653, 240.03, 0.5119, 0.9267},
};

class BuhlmannBody final : public Body {
public:
    // At rest at the pressure (Pa).
    explicit BuhlmannBody(size_t set, double pressure = atmosphere) : set_(set) {
        for (auto& [nitrogen, helium] : loadings_)
            nitrogen = (pressure - waterVapor) * 0.79, helium = 0;
    }

    void breathe(const Breath& breath, double seconds) override {
        const double inspired = breath.ambient - waterVapor;
        const Gases& parts = partsIn(seconds);
        for (size_t i = 0; i < std::size(compartments); ++i) {
            auto& [nitrogen, helium] = loadings_[i];
            nitrogen += (inspired * breath.nitrogen - nitrogen) * parts[i][0];
            helium += (inspired * breath.helium - helium) * parts[i][1];
        }
    }

    double gradient(double ambientPressure) const override {
        const double ambient = ambientPressure / 1e5;
        double largest = 0;
        for (size_t i = 0; i < std::size(compartments); ++i) {
            const Compartment& compartment = compartments[i];
            if (compartment.nitrogenA[set_] == 0)
                continue;
            const auto [nitrogen, helium] = loadings_[i];
            const double loading = nitrogen + helium;
            const double a =
                (compartment.nitrogenA[set_] * nitrogen + compartment.heliumA * helium) / loading;
            const double b = (compartment.nitrogenB * nitrogen + compartment.heliumB * helium) / loading;
            largest = std::max(largest, (loading / 1e5 - ambient) / (a + ambient / b - ambient));
        }
        return largest;
    }

private:
    using Gases = std::array<std::array<double, 2>, std::size(compartments)>; // nitrogen and helium

    // How much of its way to the inspired pressure each compartment goes.
    static const Gases& partsIn(double seconds) {
        static thread_local std::map<double, Gases> known;
        const auto [entry, isNew] = known.try_emplace(seconds);
        for (size_t i = 0; isNew && i < std::size(compartments); ++i) {
            const auto part = [=](double halfTime) { return 1 - std::exp2(-seconds / 60 / halfTime); };
            entry->second[i] = {part(compartments[i].nitrogenHalfTime), part(compartments[i].heliumHalfTime)};
        }
        return entry->second;
    }

    const size_t set_;
    Gases loadings_; // Pa
};
