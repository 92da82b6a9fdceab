#pragma once

#include "Model/Phase.h"

class OxygenExposureComputer;
class RequiredGasComputer;

// The result of computing one dive: its phases in order, the gas it needs, the tissues before and after it,
// its oxygen exposure and its warnings. Times in s, CNS as a fraction of the limit.
class ComputedDive final : public DiveModelObjectAbstract {
public:
    ComputedDive() = default;

    // The saturation computer builds the dive in this order.
    void setWaterType(WaterType type) { waterType_ = type; }
    void setTissuesStartOfDive(const NN<Tissues>& tissues); // the tissues at the end start as a copy
    void setOxygenExposureAtStart(double cns, double otu);
    void setCCRSetPoint(double setPoint) { setPoint_ = setPoint; }
    void addPhase(const PN<Phase>& phase);
    // Marks gas switches, adds oxygen exposure and required gas, and advises a safety stop.
    void finishComputation(const OxygenExposureComputer& exposure, const RequiredGasComputer& requiredGas);

    const NN<BaseString>& getIdentifier() const { return identifier_; }
    void setIdentifier(const NN<BaseString>& identifier) { identifier_ = identifier; }
    const NN<Phases>& getPhases() const { return phases_; }
    NN<Phases> getPhasesOfType(PhaseType type) const;
    const NN<RequiredGasVolumes>& getGasRequired() const { return gasRequired_; }
    void setGasRequired(const NN<RequiredGasVolumes>& volumes) { gasRequired_ = volumes; }
    const PN<BaseDictionary>& getGasPlanning() const { return gasPlanning_; }
    void setGasPlanning(const PN<BaseDictionary>& planning) { gasPlanning_ = planning; }
    const NN<Tissues>& getTissuesStartOfDive() const { return tissuesAtStart_; }
    const NN<Tissues>& getTissuesEndOfDive() const { return tissuesAtEnd_; }
    double getCNSThisDive() const;
    double getCNSEndOfDive() const { return cnsAtStart_ + getCNSThisDive(); }
    double getOTUThisDive() const;
    double getOTUEndOfDive() const { return otuAtStart_ + getOTUThisDive(); }
    enum class CountedPhases { Levels, All };
    double getMaxPPO2(CountedPhases phases) const;
    // Of the lean gases that are breathed off the loop; infinite without such a gas.
    double getLowestLeanPPO2() const;
    double getCCRSetPoint() const { return setPoint_; }
    bool isSafetyStopRecommended() const { return isSafetyStopRecommended_; }

    enum class Ascents { Leave, Include };        // between two stops
    enum class StopTimes { Exact, WholeMinutes }; // each rounded up
    double getDecompressionDuration(Ascents ascents, StopTimes times) const;
    double getTotalDuration(StopTimes times) const;
    double getRequiredVolumeForGases(const NN<BaseArray>& gases) const;
    // False when the decompression model refused the dive, or an instruction could not be carried out.
    bool isComputed() const;
    // What kept instructions of the plan from being carried out.
    NN<BaseStringArray> getInstructionErrors() const;

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    void getWarnings() override; // its own, and those of every phase
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    Owned<BaseString> identifier_ = "NORMAL"_S;
    const Owned<Phases> phases_ = makeObject<Phases>();
    Owned<RequiredGasVolumes> gasRequired_ = makeObject<RequiredGasVolumes>(); // the leanest first
    Owned<Tissues> tissuesAtStart_ = makeObject<Tissues>();
    Owned<Tissues> tissuesAtEnd_ = makeObject<Tissues>();
    double noFlyDuration_ = 0;
    double desaturationDuration_ = 0;
    double cnsAtStart_ = 0;
    double otuAtStart_ = 0;
    Owned<BaseDictionary> gasPlanning_;
    double setPoint_ = 0;
    WaterType waterType_ = WaterType::Salt1030;
    bool isSafetyStopRecommended_ = false;
};

using ComputedDives = BaseTypedArray<ComputedDive>;
