#pragma once

#include "Model/ComputableDiveObjectAbstract.h"

// A dive table: a square dive for every depth and bottom time, each after the same earlier dives of the day.
// All is computed by the constructor. Times in s.
class DiveTableGenerator final : public ComputableDiveObjectAbstract {
public:
    // The dive gives gases, place and surface interval; its own instructions don't count.
    DiveTableGenerator(const NN<ComputationParameters>& parameters, const NN<DiveParameters>& dive,
                       double timeStep, double timeRange);

    // The summaries row by row, a row for each depth.
    NN<BaseDictionary> getResultDictionary() const;

protected:
    // ComputableDiveObjectAbstract
    bool hasBailoutPlan() const override { return dive_->getDiveMode() == DiveMode::Bailout; }

private:
    void computeTable(double timeStep, uint32_t columnCount);
    NN<BaseDictionary> computeCell(double depth, double duration);

    const Owned<BaseArray> summaries_ = makeObject<BaseArray>();
    const Owned<BaseArray> columnTitles_ = makeObject<BaseArray>();
    const Owned<BaseArray> rowTitles_ = makeObject<BaseArray>();
};
