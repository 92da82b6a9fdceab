/*
 * Plain aggregates describe a dive and its settings in a few braces, and inline builders turn them
 * into the objects that the engine works on. Much of that goes by way of dictionaries, so a test
 * also runs through the model's loading code; the rest is set directly. Depths are in metres and
 * times in minutes here, and the builders convert times to seconds. At the other end stopsOf turns
 * a computed dive into a short text that one string comparison can check.
 */
#pragma once

#include "Model/SaturationComputer.h"

// Short ways to write dives down, for the tests and benchmarks of the decompression engine.

struct PlannedLevel {
    double depth;
    double minutes;
    const char* gas = nullptr; // null: the engine chooses
};

struct PlannedCylinder {
    const char* gas;
    double waterVolume; // l
    const char* role = "BOTTOM";
    const char* reserveMode = "PRESSURE";
    double reserve = 0;
    double bar = 200;
};

// At least one gas is needed unless a diluent is named, also on open circuit, since diveParameters
// falls back on the first gas for the diluent.
struct PlannedDive {
    std::vector<PlannedLevel> levels = {};
    std::vector<const char*> gases = {"Air"}; // the diluent first on closed circuit
    DiveMode mode = DiveMode::OpenCircuit;
    double altitude = 0;
    double surfaceIntervalMinutes = 0;
    std::vector<PlannedCylinder> cylinders = {};
    const char* diluent = nullptr; // when it is none of the gases to bail out with
};

// A null name becomes a null gas, which a level may have; a cylinder needs a name, since its blend
// is used at once.
inline PN<GasBlend> gasNamed(const char* name) {
    return name ? GasBlend::fromName(BaseString::stringWithBytes(name)) : nullptr;
}

inline NN<DiveParameters> diveParameters(const PlannedDive& planned) {
    const NN<BaseArray> gases = makeObject<BaseArray>();
    for (const char* name : planned.gases)
        gases->addObject(gasNamed(name).nonNull()->encodeToDictionary());
    const auto diluent = BaseArray::arrayWithObjects(
        {gasNamed(planned.diluent ? planned.diluent : planned.gases[0])->encodeToDictionary()});
    const NN<BaseArray> cylinders = makeObject<BaseArray>();
    for (const PlannedCylinder& cylinder : planned.cylinders)
        cylinders->addObject(BaseDictionary::dictionaryWithKeysAndValues({
            {"name", cylinder.gas},
            {"gas_blend", gasNamed(cylinder.gas)->encodeToDictionary()},
            {"water_volume", cylinder.waterVolume},
            {"fill_pressure", cylinder.bar * 1e5},
            {"role", cylinder.role},
            {"reserve_mode", cylinder.reserveMode},
            {"reserve", cylinder.reserve},
        }));
    const NN<DiveParameters> dive = makeObject<DiveParameters>();
    // The load comes first and the setters after it, so levels, mode, water and interval hold
    // whatever the load does about absent keys.
    dive->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues({
        {"Gas_blends_available", gases},
        {"Gas_blends_available_diluent", diluent},
        {"Cylinders", cylinders},
        {"Surface_altitude",
         BaseDictionary::dictionaryWithKeysAndValues({{"value", planned.altitude}, {"type", "distance"}})},
    }));
    const auto levels = makeObject<DiveParameters::Instructions>();
    for (const PlannedLevel& level : planned.levels)
        levels->addObject(makeObject<DiveInstruction>(level.depth, level.minutes * 60, gasNamed(level.gas)));
    dive->setLevels(levels);
    dive->setDiveMode(planned.mode);
    dive->setWaterType(WaterType::Salt1030);
    dive->setSurfaceIntervalDuration(planned.surfaceIntervalMinutes * 60);
    return dive;
}

struct PlanSettings {
    double low = 0, high = 0; // gradient factors
    DecompressionModel model = DecompressionModel::ZH16C;
    UnitsMode units = UnitsMode::Metric;
    // Default initializers run in the order of declaration, so units has to stand above the two
    // depths that read it. Naming Imperial alone moves both from 3 m to 10 ft.
    double lastStop = units == UnitsMode::Imperial ? 10 * foot : 3; // m
    double stopStep = units == UnitsMode::Imperial ? 10 * foot : 3;
    bool isHurried = false; // the fastest ascents that are allowed
};

inline NN<ComputationParameters> computationParameters(const PlanSettings& settings) {
    const auto value = [](double number, const char* type) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"value", number}, {"type", type}});
    };
    const auto diver = BaseDictionary::dictionaryWithKeysAndValues({
        {"GF_low", settings.low},
        {"GF_hi", settings.high},
        {"Units_mode", nameOf(settings.units)},
    });
    const auto advanced =
        BaseDictionary::dictionaryWithKeysAndValues({{"Decompression_model", nameOf(settings.model)}});
    const auto depths = BaseDictionary::dictionaryWithKeysAndValues(
        {{"Decompression_last_stop_depth", value(settings.lastStop, "distance")}});
    const auto ascents = BaseDictionary::dictionaryWithKeysAndValues(
        {{"Decompression_stop_depth_steps", value(settings.stopStep, "distance")}});
    // A third of a metre per second is 20 m/min, negative because the way leads up. The 3.0
    // matters: whole numbers would divide to 0.
    if (settings.isHurried)
        for (const char* key :
             {"Ascent_rate", "Ascent_rate_between_deco_stops", "Ascent_rate_last_stop_to_surface"})
            ascents->setObjectForKey(value(-1 / 3.0, "speed"), BaseString::stringWithBytes(key));
    // Both keys get the same depths and rates, so the result does not hang on which of them is
    // read.
    for (const char* key : {"Parameters_M", "Parameters_I"}) {
        diver->setObjectForKey(depths, BaseString::stringWithBytes(key));
        advanced->setObjectForKey(ascents, BaseString::stringWithBytes(key));
    }
    const NN<ComputationParameters> parameters = makeObject<ComputationParameters>();
    parameters->loadFromDictionary(BaseDictionary::dictionaryWithKeysAndValues(
        {{"Diver_parameters", diver}, {"Advanced_parameters", advanced}}));
    return parameters;
}

// With air's water vapour pressure after Schneider, and default rates.
inline NN<ComputationParameters> computationParameters(double low, double high) {
    // Two plain numbers choose this overload, as in (0.3, 0.8); braces around them, as in ({0.3,
    // 0.8}), make a PlanSettings with its own stops and model instead.
    const NN<ComputationParameters> parameters = makeObject<ComputationParameters>();
    parameters->setGradientFactors(low, high);
    return parameters;
}

// The stops as "9/1 6/4 3/12": m and min.
inline std::string stopsOf(const ComputedDive& dive) {
    std::string text;
    // Four significant digits hide rounding noise and keep stops in feet readable: 3.048 m for 270
    // s gives "3.048/4.5". Without stops the text stays empty.
    for (const auto& stop : Phases::items(dive.getPhasesOfType(PhaseType::DecoStop)))
        text += std::string(text.empty() ? "" : " ") +
                std::string(
                    BaseString::stringWithFormat("%.4g/%.4g", stop->getStartDepth(), stop->getDuration() / 60)
                        ->text());
    return text;
}
