#pragma once

#include "Model/SaturationComputer.h"

// The base of the planners: computes the dives of a plan after the earlier dives of the day, and writes the
// reports that the host shows. The computation parameters are the caller's; they are as he left them whenever
// no planner computes.
class ComputableDiveObjectAbstract : public BaseObject {
public:
    // What a list of plans shows of one dive: title, depth, bottom time, stops, totals, warnings and a
    // colour. Lengths and their texts are in feet for the Imperial mode, else in metres.
    static NN<BaseDictionary> getDiveSummary(const ComputedDive& dive, UnitsMode mode);

protected:
    ComputableDiveObjectAbstract(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive)
        : parameters_(parameters), dive_(dive), computer_(makeObject<SaturationComputer>(parameters)) {}

    // The settings, the earlier dives and the legends: what every result of a planner begins with.
    NN<BaseDictionary> getParametersDescription() const;
    // Six lines of text that state the settings, for under a printed plan.
    NN<BaseString> getLegends() const;
    // Takes the computer's results as the earlier dives of the series.
    void updatePreviousDives();
    // A plan for a rebreather also lists the gases to bail out with.
    virtual bool hasBailoutPlan() const = 0;

    const Owned<ComputationParameters> parameters_;
    const Owned<DiveParameters> dive_;
    const Owned<SaturationComputer> computer_;

private:
    NN<BaseString> modelLegend() const;
    NN<BaseString> conservatismLegend() const;
    NN<BaseString> conditionsLegend() const;
    NN<BaseString> gasesLegend() const;

    const Owned<ComputedDives> previousDives_ = makeObject<ComputedDives>();
    const Owned<BaseArray> previousSummaries_ = makeObject<BaseArray>();
};
