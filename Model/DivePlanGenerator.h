#pragma once

#include "Model/ComputableDiveObjectAbstract.h"
#include "Model/GasPlanning.h"

// A planned dive, computed with the variants that a diver prepares for: deeper or longer than planned,
// without gradient factors, bailing out of a rebreather, and with decompression gases lost. Each variant has
// a label and comes with its summary and, when the plan has cylinders, its gas planning. All is computed by
// the constructor.
class DivePlanGenerator final : public ComputableDiveObjectAbstract {
public:
    DivePlanGenerator(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive);

    const NN<ComputedDives>& getPlans() const { return plans_; } // the plan itself first
    NN<BaseDictionary> getResultDictionary() const;

    // The longest bottom time at a depth, in whole minutes up to 180, and what limits it: {"bottom_time": 42,
    // "depth": 40, "limited_by": {"kind": "GAS", "gas": "Air"}}.
    static NN<BaseDictionary> computeMaxBottomTime(const NN<ComputationParameters>& parameters,
                                                   const NN<DiveParameters>& dive, double depth);

protected:
    // ComputableDiveObjectAbstract
    bool hasBailoutPlan() const override { return true; }

private:
    PN<ComputedDive> compute(const NN<DiveParameters>& dive); // after the earlier dives of the series
    bool wantsFullGradientFactors() const;
    void computePlans();
    void computeMainPlan();
    void computeContingencyPlan(double extraDepth, double extraTime);
    void computeLevelGasFigures();
    enum class GradientFactors { Planned, Full };
    PN<ComputedDive> computeBailoutPlan(GradientFactors factors);
    void computeBailoutPlans();
    void computeLostGasPlans(const NN<GasManager>& gases);
    void addPlan(const PN<ComputedDive>& plan, const NN<BaseString>& identifier);
    PN<BaseDictionary> blockingIssue() const;
    static PN<BaseDictionary> evaluateBottomTime(const NN<ComputationParameters>& parameters,
                                                 const NN<DiveParameters>& dive, double depth, int minutes);

    const Owned<ComputedDives> plans_ = makeObject<ComputedDives>();
    const Owned<BaseArray> summaries_ = makeObject<BaseArray>();
    GasVolumes rockBottom_; // over all levels
};
