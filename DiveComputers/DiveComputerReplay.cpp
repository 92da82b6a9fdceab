#include "Core/Utility/PhysicalUnits.h"
#include "DiveComputers/DiveComputerCore.h"
#include "DiveComputers/RecordValue.h"
#include "DiveLog/DiveReplay.h"

#include <algorithm>

// A dive of the log as if it were dived now, with a computer of its own.

namespace {
// The setup's gases are the cylinders without the diluent.
double gasOfCylinder(double cylinder, std::optional<uint32_t> diluent) {
    return diluent && cylinder > *diluent ? cylinder - 1 : cylinder;
}

double depthOf(const NN<BaseDictionary>& sample) {
    return std::max(0.0, BaseDictionary::numberForKey(sample, "depth", 0));
}
} // namespace

NN<BaseDictionary> DiveComputerCore::replaySetup(const NN<BaseDictionary>& entry, double gfLow,
                                                 double gfHigh) {
    const auto cylinders = BaseDictionary::dictionariesForKey(entry, "cylinders");
    const auto samples = BaseDictionary::dictionariesForKey(entry, "samples");
    const std::optional<uint32_t> diluent = diluentCylinderIndex(entry, cylinders);

    double maxDepth = BaseDictionary::numberForKey(entry, "max_depth", 0);
    for (const auto& sample : samples)
        maxDepth = std::max(maxDepth, depthOf(sample));
    constexpr double beyondTheDive = 10; // m: no recorded depth reaches the limit of the sensor
    const NN<BaseDictionary> setup = BaseDictionary::dictionaryWithKeysAndValues(
        {{"mode", diluent ? "ccr" : "oc"},
         {"gf_low", gfLow},
         {"gf_high", gfHigh},
         {"sensor_max_depth", maxDepth + beyondTheDive},
         {"water", BaseDictionary::stringForKey(entry, "water")},
         {"surface_pressure", BaseDictionary::numberForKey(entry, "atmospheric", 1.01325)},
         {"computer", BaseDictionary::objectForKey(entry, "computer")}});
    setup->setDoubleForKey(BaseDictionary::numberForKey(entry, "utc_offset"), "utc_offset");

    const auto gases = makeObject<BaseArray>();
    for (uint32_t index = 0; index < cylinders.size(); ++index) {
        double oxygen = BaseDictionary::numberForKey(cylinders[index], "oxygen", airOxygenFraction);
        double helium = BaseDictionary::numberForKey(cylinders[index], "helium", 0);
        if (!GasBlend::fromFractions(oxygen, helium)) // unknown; left out it would move all that follow
            oxygen = airOxygenFraction, helium = 0;
        const auto gas =
            BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", oxygen}, {"helium", helium}});
        if (diluent == index)
            setup->setObjectForKey(gas, "diluent");
        else
            gases->addObject(gas);
    }
    setup->setObjectForKey(gases, "gases");

    if (samples.empty())
        return setup;
    const double gas = std::trunc(BaseDictionary::numberForKey(samples[0], "gas", 0));
    if (gas >= 0 && !(diluent && gas == *diluent))
        setup->setObjectForKey(gasOfCylinder(gas, diluent), "start_gas");
    const double setPoint = loopPPO2(samples[0]);
    if (diluent && LiveSetup::isSetPoint(setPoint))
        setup->setObjectForKey(setPoint, "setpoint");
    return setup;
}

namespace {
// Feeds a core as a host would, three times a second.
class Feeder {
public:
    Feeder(DiveComputerCore& core, double start) : core_(core), start_(start) {}

    // `time` in s since the first sample. One that is older than the last is ignored, and one that comes
    // right after it feeds nothing yet: a record may hold more samples a second than a host would send.
    void feed(double time, double depth, double temperature) {
        constexpr double step = 1 / 3.0;
        if (time < time_)
            return;
        if (!std::isnan(temperature))
            temperature_ = temperature;
        if (std::isnan(time_)) {
            registerSample(time, depth);
        } else if (time > time_) {
            if (time - time_ <= step / 2)
                return;
            for (int count = 1; time_ + count * step < time + step / 2; ++count) {
                const double part = std::min(1.0, count * step / (time - time_));
                registerSample(time_ + count * step, depth_ + part * (depth - depth_));
            }
        }
        time_ = time;
        depth_ = depth;
    }

private:
    void registerSample(double time, double depth) {
        const BaseAutoreleasePool pool;
        core_.registerSample(start_ + time, depth,
                             temperatureToKelvin(temperature_, TemperatureUnit::Celsius));
    }

    DiveComputerCore& core_;
    const double start_;
    double time_ = NAN, depth_ = 0;
    double temperature_ = NAN; // °C
};
} // namespace

PN<BaseDictionary> DiveComputerCore::replay(const NN<BaseDictionary>& entry, double gfLow, double gfHigh) {
    constexpr double longest = 48 * 3600; // what spans more is damaged, and would take for ever
    const auto samples = BaseDictionary::dictionariesForKey(entry, "samples");
    if (samples.size() < 2)
        return nullptr;
    const double firstTime = BaseDictionary::numberForKey(samples[0], "t", 0);
    for (const auto& sample : samples)
        if (BaseDictionary::numberForKey(sample, "t") - firstTime > longest)
            return nullptr;

    const auto cylinders = BaseDictionary::dictionariesForKey(entry, "cylinders");
    const std::optional<uint32_t> diluent = diluentCylinderIndex(entry, cylinders);
    const double cnsStart = BaseDictionary::numberForKey(entry, "cns_start", 0);
    const auto core = makeObject<DiveComputerCore>();
    core->setup(replaySetup(entry, gfLow, gfHigh));
    Feeder feeder(*core, BaseDictionary::numberForKey(entry, "start", 0));
    double breathed = std::trunc(BaseDictionary::numberForKey(samples[0], "gas", 0)); // cylinder
    const NN<BaseDictionary> equipment = makeObject<BaseDictionary>(); // as the samples have told it so far
    std::vector<ReplayRow> rows;
    for (const auto& sample : samples) {
        BaseAutoreleasePool pool;
        const auto number = [&](KeyRef key) { return BaseDictionary::numberForKey(sample, key); };
        ReplayRow row = ReplayRow::fromSample(sample);
        if (std::isnan(row.time))
            continue;
        feeder.feed(row.time - firstTime, row.depth, number("temperature"));
        // Many records name a gas once, when it changes, and that may be before the dive has begun.
        if (const double gas = number("gas"); !std::isnan(gas))
            equipment->setObjectForKey(gas, "gas");
        if (const double setPoint = loopPPO2(sample); !std::isnan(setPoint))
            equipment->setObjectForKey(setPoint, "setpoint");
        equipment->setObjectForKey(BaseDictionary::boolForKey(sample, "open_circuit"), "open_circuit");
        if (!core->isDiving())
            continue;
        core->followSample(equipment, cylinders.size(), diluent, breathed);

        const auto [stopDepth, stopTime] = core->dive_->getCurrentStop();
        if (stopTime > 0) {
            row.computedStopDepth = inTenths(stopDepth);
            row.computedStopTime = std::round(stopTime);
        } else {
            row.computedNoStopTime = std::round(core->dive_->getNoDecoTime());
        }
        row.computedTimeToSurface = std::round(core->dive_->getTimeToSurface());
        row.computedCNS = inTenths(core->dive_->getCNSEnd() * 100) / 100 + cnsStart;
        rows.push_back(row);
    }
    const NN<BaseDictionary> result = replayResult(gfLow, gfHigh, rows);
    result->setObjectForKey(core->endDive(), "finished"); // unless there was no dive
    return result;
}

// Does what the diver did by the time of the sample. `breathed` is the cylinder that was switched to last.
void DiveComputerCore::followSample(const NN<BaseDictionary>& sample, size_t cylinderCount,
                                    std::optional<uint32_t> diluent, double& breathed) {
    const double cylinder = std::trunc(BaseDictionary::numberForKey(sample, "gas"));
    if (cylinder >= 0 && cylinder < static_cast<double>(cylinderCount) && cylinder != breathed &&
        ((diluent && cylinder == *diluent) ||
         switchGas(static_cast<uint32_t>(gasOfCylinder(cylinder, diluent)))))
        breathed = cylinder;
    if (!diluent)
        return;
    const bool isOpenCircuit = BaseDictionary::boolForKey(sample, "open_circuit");
    if (isOpenCircuit == isOnLoop_)
        setMode(!isOpenCircuit);
    const double setPoint = BaseDictionary::numberForKey(sample, "setpoint");
    if (isOnLoop_ && setPoint != setPoint_)
        setSetpoint(setPoint); // refuses what is none
}
