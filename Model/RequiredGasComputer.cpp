/*
 * Walks through the phases once, works out the gas that each one uses, writes it back to the phase
 * and adds it to the entry of that gas. The entries are then moved to an array and sorted.
 */
#include "Model/RequiredGasComputer.h"

NN<RequiredGasVolumes> RequiredGasComputer::computeRequiredGas(const NN<Phases>& phases,
                                                               WaterType water) const {
    const auto consumption = parameters_->getSurfaceAirConsumption();
    const auto bailout = parameters_->getBailoutSurfaceAirConsumption();
    const auto volumes = makeObject<BaseTypedDictionary<RequiredGasVolume>>(); // by the name of the gas

    for (const auto& phase : Phases::items(phases)) {
        BaseAutoreleasePool pool;
        const bool isStop =
            phase->getType() == PhaseType::DecoStop || phase->getType() == PhaseType::SafetyStop;
        double volume;
        // On the loop depth plays no part: metabolism times duration is the whole use. The other
        // modes depend on the depth of the phase and on the water.
        if (phase->getMode() == BreathingMode::ClosedCircuit)
            volume = phase->getDuration() * parameters_->getO2MetabolicRate();
        else if (phase->getMode() == BreathingMode::Bailout)
            volume = phase->getGasVolumeAtRate(isStop ? bailout.deco : bailout.work, water);
        else
            volume = phase->getGasVolumeAtRate(isStop ? consumption.deco : consumption.work, water);
        phase->setGasVolume(volume);

        const NN<GasBlend> gas = phase->getConsumedGas();
        // Blends of the same name share one entry, so a gas breathed in several phases is summed
        // up.
        const PN<BaseObject> entry = volumes->objectForKeyOrInsert(
            gas->getName(), [&] { return PN<BaseObject>(makeObject<RequiredGasVolume>(gas)); });
        static_cast<RequiredGasVolume&>(*entry).addVolume(volume);
    }
    const NN<RequiredGasVolumes> result = makeObject<RequiredGasVolumes>();
    BaseDictionary::addAllValuesToArray(volumes, result);
    // Gives an order that does not depend on how the dictionary hands out its values.
    result->sort();
    return result;
}
