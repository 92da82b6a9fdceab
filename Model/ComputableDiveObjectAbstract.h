#pragma once

#include "Model/SaturationComputer.h"

// The base of the planners: computes the earlier dives of the day, after which those of the plan follow, and
// writes the reports that the host shows. The computation parameters are the caller's, and stay as they are.
class ComputableDiveObjectAbstract : public BaseObject {
public:
    // What a list of plans shows of one dive: title, depth, bottom time, stops, totals, warnings and a
    // colour. Lengths and their texts are in feet for the Imperial mode, else in metres.
    static NN<BaseDictionary> getDiveSummary(const ComputedDive& dive, UnitsMode mode);

protected:
    ComputableDiveObjectAbstract(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive);

    // The settings, the earlier dives and the legends: what every result of a planner begins with.
    NN<BaseDictionary> getParametersDescription() const;
    // Six lines of text that state the settings, for under a printed plan.
    NN<BaseString> getLegends() const;
    // A plan for a rebreather also lists the gases to bail out with.
    virtual bool hasBailoutPlan() const = 0;

    const Owned<ComputationParameters> parameters_;
    const Owned<DiveParameters> dive_;
    const Owned<SaturationComputer> computer_; // its results are the earlier dives

private:
    NN<BaseString> modelLegend() const;
    NN<BaseString> conservatismLegend() const;
    NN<BaseString> conditionsLegend() const;
    NN<BaseString> gasesLegend() const;

    const Owned<BaseArray> previousSummaries_ = makeObject<BaseArray>();
};
