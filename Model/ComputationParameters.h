#pragma once

#include "Model/DiveModelObjectAbstract.h"

#include <array>

class DiveParameters;

enum class DecompressionModel : uint8_t {
    ZH16C,
    ZH16B,
    ZH16A,
    ThalmannVVal79,
    ThalmannXValHe9_023,
    ThalmannXValHe9_040,
    ThalmannXValHe9_050,
};
constexpr SmartEnumBase namesOf(DecompressionModel) {
    return "DM_ZH16_C, DM_ZH16_B, DM_ZH16_A, DM_THALMANN_VVAL79, DM_THALMANN_XVALHE9_023, "
           "DM_THALMANN_XVALHE9_040, "
           "DM_THALMANN_XVALHE9_050,U8";
}
constexpr bool isZH16(DecompressionModel model) {
    return model <= DecompressionModel::ZH16A;
}

enum class WaterVaporModel : uint8_t { None, Schneider, USNavy, Buhlmann };
constexpr SmartEnumBase namesOf(WaterVaporModel) {
    return "No_water_vapor, Water_vapor_Schneider, Water_vapor_US_Navy, Water_vapor_Buhlmann,U8";
}

enum class GasSwitchMode : uint8_t { FirstDecoStop, FirstSuitableDepth, Manual };
constexpr SmartEnumBase namesOf(GasSwitchMode) {
    return "First_deco_stop, First_suitable_depth, Manual,U8";
}

// Every setting of a decompression computation that does not belong to one dive, and the other dives of the
// series. Values in SI units (m, s, Pa, m/s with ascents negative, l/s); partial pressures and setpoints in
// atm; gradient factors as fractions. What a diver sets in round metric or imperial numbers is kept once for
// each units mode, and the accessors answer that of the object's own mode.
class ComputationParameters final : public DiveModelObjectAbstract {
public:
    using Dives = BaseTypedArray<DiveParameters>;

    ComputationParameters();

    DecompressionModel getDecompressionModel() const { return decompressionModel_; }
    void setDecompressionModel(DecompressionModel model) { decompressionModel_ = model; }
    NN<BaseString> getDecompressionModelName() const; // "Bühlmann ZH-L16C"
    NN<BaseString> getConservatismText() const;       // "GF 30/85"

    struct GradientFactors {
        double low;
        double high;
    };
    GradientFactors getGradientFactors() const { return gradientFactors_; }
    void setGradientFactors(double low, double high); // the low one is at most the high one

    // Helium then loads the tissues like nitrogen.
    bool isHeliumPenaltyDisabled() const { return isHeliumPenaltyDisabled_; }
    void setHeliumPenaltyDisabled(bool isDisabled) { isHeliumPenaltyDisabled_ = isDisabled; }

    struct PPO2Limits {
        double work;
        double deco;
    };
    PPO2Limits getMaxPPO2() const { return maxPPO2_; }
    void setMaxPPO2(double work, double deco) { maxPPO2_ = {work, deco}; }

    double getSetPointFirstDescent() const { return setPointFirstDescent_; }
    double getSetPointBottom() const { return setPointBottom_; }
    double getSetPointDeco() const { return setPointDeco_; }
    void setSetPointFirstDescent(double setPoint) { setPointFirstDescent_ = setPoint; }
    void setSetPointBottom(double setPoint) { setPointBottom_ = setPoint; }
    void setSetPointDeco(double setPoint) { setPointDeco_ = setPoint; }

    double getWaterVaporPressure() const;

    struct Rates {
        double descent;
        double ascent;
        double ascentBetweenStops;
        double ascentToSurface; // from the last stop
    };
    Rates getRates() const;
    struct StopDepths {
        double last;
        double step;
    };
    StopDepths getStopDepths() const;
    double getStopDepthStep() const { return getStopDepths().step; }

    struct SurfaceAirConsumption {
        double work;
        double deco;
        double emergencyFactor;
    };
    SurfaceAirConsumption getSurfaceAirConsumption() const;
    struct BailoutSurfaceAirConsumption {
        double work;
        double deco;
    };
    BailoutSurfaceAirConsumption getBailoutSurfaceAirConsumption() const;
    double getO2MetabolicRate() const;

    struct GasPlanningOptions {
        double problemSolvingTime;
        bool usesRealGas;
        bool returnsSameWay;
    };
    GasPlanningOptions getGasPlanningOptions() const { return gasPlanning_; }

    // The dives before this one, and after it. New lists that share the dives.
    NN<Dives> getDives() const;
    NN<Dives> getFollowingDives() const;
    void addDive(const PN<DiveParameters>& dive);
    void removeAllDives();
    void setFollowingDives(const PN<BaseArray>& dives);

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    NN<BaseString> getSerializationName() const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;

private:
    // What is kept once for each units mode, in SI units.
    struct ModeValues {
        double workConsumption, decoConsumption, bailoutConsumption, bailoutDecoConsumption;
        double o2MetabolicRate;
        double lastStopDepth, stopDepthStep;
        double decoPPO2SwitchDepth; // stored for hosts, like the gas switch mode; no plan heeds it
        Rates rates;
    };
    const ModeValues& modeValues() const;
    void loadDiverParameters(const NN<BaseDictionary>& diver);
    void loadAdvancedParameters(const NN<BaseDictionary>& advanced);

    const Owned<Dives> dives_;
    const Owned<Dives> followingDives_;
    DecompressionModel decompressionModel_ = DecompressionModel::ZH16C;
    WaterVaporModel waterVaporModel_ = WaterVaporModel::Schneider;
    PPO2Limits maxPPO2_{1.4, 1.6};
    GradientFactors gradientFactors_{0.5, 0.75}; // stored parameters without a low one count as 0.4
    bool isHeliumPenaltyDisabled_ = false;
    double setPointFirstDescent_ = 0.7;
    double setPointBottom_ = 1.3;
    double setPointDeco_ = 1.3;
    double emergencyFactor_ = 2;
    GasPlanningOptions gasPlanning_{60, true, false};
    GasSwitchMode gasSwitchMode_ = GasSwitchMode::FirstDecoStop; // no plan heeds it
    std::array<ModeValues, 2> modeValues_;                       // Metric, which SI reads too, and Imperial
};
