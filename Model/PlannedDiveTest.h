#pragma once

#include "Model/SaturationComputer.h"

// Short ways to write dives down, for the tests and benchmarks of the decompression engine.

struct PlannedLevel {
    double depth;
    double minutes;
    const char* gas = nullptr; // null: the engine chooses
};

struct PlannedDive {
    std::vector<PlannedLevel> levels;
    std::vector<const char*> gases = {"Air"}; // the diluent first on closed circuit
    DiveMode mode = DiveMode::OpenCircuit;
    double altitude = 0;
    double surfaceIntervalMinutes = 0;
};

inline PN<GasBlend> gasNamed(const char* name) {
    return name ? GasBlend::fromName(BaseString::stringWithBytes(name)) : nullptr;
}

inline NN<DiveParameters> diveParameters(const PlannedDive& planned) {
    const NN<BaseArray> gases = makeObject<BaseArray>();
    for (const char* name : planned.gases)
        gases->addObject(gasNamed(name).nonNull()->encodeToDictionary());
    const NN<BaseArray> diluent = makeObject<BaseArray>();
    diluent->addObject(BaseArray::objectAtIndex(gases, 0));
    const NN<DiveParameters> dive = makeObject<DiveParameters>();
    dive->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({
        {"Gas_blends_available", gases},
        {"Gas_blends_available_diluent", diluent},
        {"Surface_altitude",
         BaseDictionary::dictionaryWithKeysAndValues({{"value", planned.altitude}, {"type", "distance"}})},
    }));
    const NN<BaseArray> instructions = makeObject<BaseArray>();
    instructions->addObject(makeObject<DiveInstruction>());
    for (const PlannedLevel& level : planned.levels)
        instructions->addObject(
            makeObject<DiveInstruction>(level.depth, level.minutes * 60, gasNamed(level.gas)));
    instructions->addObject(makeObject<DiveInstruction>());
    dive->setInstructions(instructions);
    dive->setDiveMode(planned.mode);
    dive->setWaterType(WaterType::Salt1030);
    dive->setSurfaceIntervalDuration(planned.surfaceIntervalMinutes * 60);
    return dive;
}

// With air's water vapour pressure after Schneider, and default rates.
inline NN<ComputationParameters> computationParameters(double low, double high) {
    const NN<ComputationParameters> parameters = makeObject<ComputationParameters>();
    parameters->setGradientFactors(low, high);
    return parameters;
}

// The stops as "9/1 6/4 3/12": m and min.
inline std::string stopsOf(const ComputedDive& dive) {
    std::string text;
    for (const auto& stop : Phases::items(dive.getPhasesOfType(PhaseType::DecoStop)))
        text += std::string(text.empty() ? "" : " ") +
                std::string(
                    BaseString::stringWithFormat("%.4g/%.4g", stop->getStartDepth(), stop->getDuration() / 60)
                        ->text());
    return text;
}
