#pragma once

#include "Model/RequiredGasVolume.h"
#include "Model/TissueGroup.h"

enum class PhaseType : uint8_t { Descent, Ascent, Level, DecoStop, SafetyStop };
constexpr SmartEnumBase namesOf(PhaseType) {
    return "DESCENT, ASCENT, LEVEL, DECOSTOP, SAFETYSTOP,U8";
}

enum class BreathingMode : uint8_t { OpenCircuit, ClosedCircuit, Bailout };
constexpr SmartEnumBase namesOf(BreathingMode) {
    return "OC, CCR, BO,U8";
}

// Below 0.18 atm of oxygen a diver is cautioned. What is above this one reads 0.18 as well, and is left out.
constexpr double highestLowPPO2 = 0.175;

// One segment of a computed dive: a descent, an ascent, a level, or a stop. Depths in m, times in s from the
// start of the dive, pressures in Pa, partial pressures in atm. The saturation computer makes and fills it;
// the computed dive adds gas switches, oxygen exposure and gas volumes and then asks it for its warnings.
class Phase final : public DiveModelObjectAbstract {
public:
    struct Segment {
        PhaseType type = PhaseType::Level;
        double startDepth = 0;
        double startTime = 0;
        double endDepth = 0;
        double duration = 0;
        double maximumPPO2 = 0;
        double surfacePressure = 0;
        BreathingMode mode = BreathingMode::OpenCircuit;
        bool isInDecompressionZone = false; // ends above the first decompression stop
    };
    Phase() : Phase(Segment()) {}
    explicit Phase(const Segment& segment);

    PhaseType getType() const { return segment_.type; }
    BreathingMode getMode() const { return segment_.mode; }
    const NN<GasBlend>& getGasBlend() const {
        return gasAndVolume_->getGasBlend();
    } // the diluent on closed circuit
    double getGasVolume() const { return gasAndVolume_->getVolume(); }
    NN<GasBlend> getConsumedGas() const; // what that volume is of: oxygen on closed circuit
    bool hasGasSwitch() const { return hasGasSwitch_; }
    double getMinPPO2() const; // of the gas itself, also on the loop
    double getMaxPPO2() const; // at least the setpoint on closed circuit
    double getStartTime() const { return segment_.startTime; }
    double getEndTime() const { return segment_.startTime + segment_.duration; }
    double getDuration() const { return segment_.duration; }
    double getStartDepth() const { return segment_.startDepth; }
    double getEndDepth() const { return segment_.endDepth; }
    double getMaxDepth() const;
    double getCCRSetPoint() const { return setPoint_; } // 0 on open circuit
    double getSurfacePressure() const { return segment_.surfacePressure; }
    double getStopDurationIncludingAscent() const; // 0 unless it is a decompression stop
    // What the phase uses at a consumption in l/s at the surface.
    double getGasVolumeAtRate(double rate, WaterType water) const;

    void setGasBlend(const NN<GasBlend>& gas,
                     WaterType waterType); // after the setpoint, which counts for the END
    void setCCRSetPoint(double setPoint) { setPoint_ = setPoint; }
    void setGradientFactors(double atStart, double atEnd);
    void setGasVolume(double litres) { gasAndVolume_->setVolume(litres); }
    void setHasGasSwitch(bool hasSwitch) { hasGasSwitch_ = hasSwitch; }
    void setLastStopTime(double seconds) { lastStopTime_ = seconds; }
    void setOxygenExposure(double cns, double otu);
    double getCNS() const { return cns_; }
    double getOTU() const { return otu_; }
    void setTissues(const NN<Tissues>& tissues); // at the start; the compartments are shared
    const NN<Tissues>& getTissues() const { return tissues_; }

    // Warns when a switch from the previous gas lets inert gas rise too fast.
    void checkIsobaricCounterDiffusion(const PN<GasBlend>& previousGas);

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    void getWarnings() override; // partial pressure of oxygen, narcosis and gas density at both ends
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject>
    copy(CopyMode mode = CopyMode::Deep) const override; // without gas, tissues and exposure

private:
    WaterColumn water() const { return {waterType_, segment_.surfacePressure}; }
    void checkPPO2(double depth, IssuePlace place);
    void checkEND(double depth, IssuePlace place);
    void checkGasDensity(double depth, IssuePlace place);
    void checkTissuesOverLimit();

    Segment segment_;
    const Owned<RequiredGasVolume> gasAndVolume_ = makeObject<RequiredGasVolume>();
    const Owned<Tissues> tissues_ = makeObject<Tissues>();
    double lastStopTime_ = 0;
    double equivalentAirDepth_ = 0;
    double equivalentNarcoticDepth_ = 0;
    double setPoint_ = 0;
    double gradientFactorAtStart_ = 0;
    double gradientFactorAtEnd_ = 0;
    double cns_ = 0; // fraction of the limit
    double otu_ = 0;
    WaterType waterType_ = WaterType::Salt1030;
    bool hasGasSwitch_ = false;
};

using Phases = BaseTypedArray<Phase>;
