#pragma once

#include "Model/ComputationParameters.h"
#include "Model/DivePhysics.h"

class TissueGroup;
using Tissues = BaseTypedArray<TissueGroup>; // in the order of the model's rows

// What a compartment is loaded with over a stretch of constant depth or of constant change of depth.
struct TissueLoad {
    double ambientPressure; // Pa, at the start
    double nitrogenFraction;
    double heliumFraction;
    double duration;     // s
    double rate = 0;     // m/s, ascents negative
    double setPoint = 0; // atm, 0 on open circuit
};

// One inert-gas compartment of the Bühlmann model. Pressures are absolute, in Pa; the model's equations work
// in bar.
class TissueGroup : public DiveModelObjectAbstract {
public:
    // Half-times in s, a in bar.
    struct Coefficients {
        double halfTime;
        double a;
        double b;
        bool operator==(const Coefficients&) const = default;
    };
    TissueGroup(uint8_t identifier, Coefficients nitrogen, Coefficients helium, double waterVaporPressure);

    // Every compartment. On closed circuit the loop's inert gas is what the setpoint leaves, in the diluent's
    // proportion; with the helium penalty disabled helium counts as nitrogen.
    static void loadAllTissues(const NN<Tissues>& tissues, TissueLoad load, bool isHeliumPenaltyDisabled);
    // The same on a way of `depthChange` m to another ambient pressure. The loop's inert fraction changes on
    // the way: there it goes in pieces of at most 10 m, each at its middle.
    static void loadAllTissuesOnTheWay(const NN<Tissues>& tissues, TissueLoad load, double endPressure,
                                       double depthChange, bool isHeliumPenaltyDisabled);

    virtual void loadTissue(const TissueLoad& load);
    virtual void saturateAtSurface(double nitrogenFraction, double heliumFraction, double surfacePressure);
    virtual void setWaterType(WaterType) {}
    // The lowest ambient pressure that the compartment tolerates at a gradient factor.
    virtual double getCeiling(double gradientFactor) const;
    // The supersaturation as a fraction of the way to the M-value; 0 without one.
    virtual double getGradientFraction(double ambientPressure) const;
    virtual bool isOverLimit(double ambientPressure, double gradientFactor) const;
    bool isDesaturated(double surfacePressure) const;

    uint8_t getID() const { return identifier_; }
    double getN2HalfTime() const { return nitrogen_.halfTime; }
    double getN2Loading() const { return nitrogenLoading_; }
    double getHeLoading() const { return heliumLoading_; }
    void setN2Loading(double loading) { nitrogenLoading_ = loading; }
    void setHeLoading(double loading) { heliumLoading_ = loading; }

    // "2|76152.050|0.000|4930.000": how the dive computer's logbook keeps a compartment. A text of another
    // compartment, or of another form, is refused.
    NN<BaseString> toCompactString() const;
    bool fromCompactString(const NN<BaseString>& text);

    // DiveModelObjectAbstract
    bool validate(const NN<BaseDictionary>& errors) const override;
    bool loadFromDictionary(const NN<BaseDictionary>& dictionary) override;
    NN<BaseDictionary> saveToDictionary() const override;

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

protected:
    Coefficients nitrogen_;
    Coefficients helium_;
    double nitrogenLoading_ = 0;
    double heliumLoading_ = 0;
    double waterVaporPressure_;
    uint8_t identifier_;

private:
    struct Limit {
        double loading; // bar
        double a;
        double b;
    };
    Limit limit() const;
};

// The coefficient sets of Bühlmann's models, and the door to those of all models.
namespace ZH16 {
// New compartments of a model, and its display name. Throws BaseException for a model that does not exist.
NN<Tissues> getTissuesForModel(DecompressionModel model, PN<BaseString>& name, double waterVaporPressure);
} // namespace ZH16
