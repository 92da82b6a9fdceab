#include "Model/DiveTableGenerator.h"

#include "Model/HalcyraException.h"

DiveTableGenerator::DiveTableGenerator(const NN<ComputationParameters>& parameters,
                                       const NN<DiveParameters>& dive, double timeStep, double timeRange)
    : ComputableDiveObjectAbstract(parameters, copyOf(*dive)) {
    BaseAutoreleasePool pool;
    dive_->setInstructions(makeObject<BaseArray>());
    computeTable(timeStep, static_cast<uint32_t>(timeRange / timeStep));
}

void DiveTableGenerator::computeTable(double timeStep, uint32_t columnCount) {
    const bool isImperial = parameters_->getUnitsMode() == UnitsMode::Imperial;
    const double depthStep = isImperial ? 10 * foot : 3; // m
    const uint32_t rowCount = isImperial ? 21 : 22;

    computer_->computeDives();
    updatePreviousDives();
    const PN<ComputedDive> previousDive = ComputedDives::lastObject(computer_->getComputedDives());
    for (uint32_t column = 1; column <= columnCount; ++column)
        columnTitles_->addObject(
            BaseString::stringWithFormat("%d min", static_cast<int>(column * timeStep / 60)));
    for (uint32_t row = 1; row <= rowCount; ++row) {
        BaseAutoreleasePool pool;
        rowTitles_->addObject(isImperial ? BaseString::stringWithFormat("%d ft", row * 10)
                                         : BaseString::stringWithFormat("%d m", row * 3));
        for (uint32_t column = 1; column <= columnCount; ++column)
            summaries_->addObject(computeCell(previousDive, row * depthStep, column * timeStep));
    }
}

// Empty when there is no dive, so that the cells after it keep their places.
NN<BaseDictionary> DiveTableGenerator::computeCell(const PN<ComputedDive>& previousDive, double depth,
                                                   double duration) {
    BaseAutoreleasePool pool;
    computer_->reset();
    if (previousDive)
        computer_->addComputedDive(previousDive);
    try {
        computer_->prepareDive(dive_, SaturationComputer::Start::AfterLastResult);
        computer_->checkPreparedDive();
        computer_->runInstruction(depth, duration, nullptr, 1);
        computer_->runInstruction(0, 0, nullptr, 2);
    } catch (const HalcyraException& exception) {
        if (const PN<ComputedDive> dive = computer_->getComputedDive())
            dive->addIssue(exception.toIssue());
    }
    const PN<ComputedDive> dive = computer_->getComputedDive();
    return dive ? getDiveSummary(*dive, parameters_->getUnitsMode())
                : NN<BaseDictionary>(makeObject<BaseDictionary>());
}

NN<BaseDictionary> DiveTableGenerator::getResultDictionary() const {
    const NN<BaseDictionary> result = getParametersDescription();
    result->setObjectsForKeys(
        {{"dives", summaries_}, {"columns_titles", columnTitles_}, {"rows_titles", rowTitles_}});
    return result;
}
