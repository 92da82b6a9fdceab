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
    // Computation
    void computePlans();
    void computeContingencyPlan(double extraDepth, double extraTime);
    void computeLevelGasFigures();
    void computeLostGasPlans();
    void computeBailoutPlan();
    PN<ComputedDive> worstExit(SaturationComputer& computer) const;
    NN<ComputedDive> compute(SaturationComputer& computer, const NN<DiveParameters>& dive) const;
    NN<SaturationComputer> computerWith(FunctionRef<void(ComputationParameters&)> change) const;
    NN<DiveParameters> diveUpToLevel(uint32_t count) const;

    // Results
    enum class Role : uint8_t { Plan, Bailout, Variant };
    void addPlan(Role role, const PN<ComputedDive>& plan, const NN<BaseString>& identifier);
    static PN<BaseDictionary> blockingIssueOf(const ComputedDive& plan, Role role);
    static PN<BaseDictionary> evaluateBottomTime(const NN<ComputationParameters>& parameters,
                                                 const NN<DiveParameters>& dive, double depth, int minutes);

    const Owned<ComputedDives> plans_ = makeObject<ComputedDives>();
    const Owned<BaseArray> summaries_ = makeObject<BaseArray>();
    Owned<BaseDictionary> blockingIssue_; // the first that keeps a diver from this plan
    GasVolumes rockBottom_;               // over all levels
};
