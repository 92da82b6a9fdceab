/*
 * Fills a grid of dive summaries by replanning one private copy of the dive for each depth and
 * bottom time. The constructor does all the work through computeTable, which calls computeCell row
 * by row; getResultDictionary then only packs the three arrays.
 */
#include "Model/DiveTableGenerator.h"

DiveTableGenerator::DiveTableGenerator(const NN<ComputationParameters>& parameters,
                                       const NN<DiveParameters>& dive, double timeStep, double timeRange)
    : ComputableDiveObjectAbstract(parameters, copyOf(*dive)) {
    // The division is cut down to whole columns: a range of 7200 s in steps of 1500 s gives 4.8,
    // so 4 columns. The step must be above zero.
    BaseAutoreleasePool pool;
    computeTable(timeStep, static_cast<uint32_t>(timeRange / timeStep));
}

void DiveTableGenerator::computeTable(double timeStep, uint32_t columnCount) {
    const bool isImperial = parameters_->getUnitsMode() == UnitsMode::Imperial;
    const double depthStep = isImperial ? 10 * foot : 3; // m
    // Rows end at 210 ft or 66 m.
    const uint32_t rowCount = isImperial ? 21 : 22;

    for (uint32_t column = 1; column <= columnCount; ++column)
        columnTitles_->addObject(
            BaseString::stringWithFormat("%d min", static_cast<int>(column * timeStep / 60)));
    // Cells lie flat in summaries_, so the one at row r and column c, both from 1, has index (r -
    // 1) * columnCount + c - 1.
    for (uint32_t row = 1; row <= rowCount; ++row) {
        BaseAutoreleasePool pool;
        rowTitles_->addObject(isImperial ? BaseString::stringWithFormat("%d ft", row * 10)
                                         : BaseString::stringWithFormat("%d m", row * 3));
        for (uint32_t column = 1; column <= columnCount; ++column)
            summaries_->addObject(computeCell(row * depthStep, column * timeStep));
    }
}

NN<BaseDictionary> DiveTableGenerator::computeCell(double depth, double duration) {
    BaseAutoreleasePool pool;
    const auto levels = makeObject<DiveParameters::Instructions>();
    levels->addObject(makeObject<DiveInstruction>(depth, duration, nullptr));
    // Replaces the level of the cell before; the rest of the dive stays as the constructor copied
    // it.
    dive_->setLevels(levels);
    return getDiveSummary(*computer_->computeDive(dive_), parameters_->getUnitsMode());
}

NN<BaseDictionary> DiveTableGenerator::getResultDictionary() const {
    const NN<BaseDictionary> result = getParametersDescription();
    result->setObjectsForKeys(
        {{"dives", summaries_}, {"columns_titles", columnTitles_}, {"rows_titles", rowTitles_}});
    return result;
}
