// The block of one dive: its schedule, gases, oxygen exposure and warnings, as rows of cells by the sections
// of the layout's tables.

#include "Model/CompositeUnit.h"
#include "Planning/DiveplanToPDF.h"
#include "Planning/WarningLines.h"

namespace {
NN<BaseArray> row(std::initializer_list<ValueRef> cells) {
    return BaseArray::arrayWithObjects(cells);
}
// A section holds a list of rows even when it has just one, so the cells are wrapped twice:
// [["Depth", "Duration"]].
NN<BaseArray> onlyRow(std::initializer_list<ValueRef> cells) {
    return row({row(cells)});
}
} // namespace

// Decodes one encoded dive and fills a section for each part of the layout's tables. A dive that
// can't be decoded gives an empty block, without even a title.
NN<BaseDictionary> DiveplanToPDF::buildDiveBlock(const PN<BaseObject>& encodedDive, BlockTitle title) const {
    auto block = makeObject<BaseDictionary>();
    const BaseAutoreleasePool pool;
    const auto dive = makeObject<ComputedDive>();
    if (!dive->decodeFromDictionary(asBaseDictionary(encodedDive)))
        return block;
    // Kept at hand because a dive that wasn't computed gets a second title row below, after the
    // array is already in the block. The block must hold this same array for that row to show.
    const NN<BaseArray> titles = onlyRow({title(label(dive->getIdentifier()))});
    block->setObjectForKey(titles, "title");
    addScheduleHeader(block);
    addScheduleValues(*dive, block);
    addGasSections(*dive, block);
    // The schedule of a dive that could not be computed ends somewhere on the way.
    if (dive->isComputed())
        block->setObjectForKey(
            onlyRow({BaseString::stringWithFormat("CNS %.0f %% · OTU %.0f", dive->getCNSEndOfDive() * 100,
                                                  dive->getOTUEndOfDive())}),
            "oxygen_exposure");
    else
        titles->addObject(row({label("DIVE_NOT_COMPUTED"_S)}));
    addWarnings(*dive, block);
    return block;
}

// The schedule

void DiveplanToPDF::addScheduleHeader(const Block& block) const {
    // The first heading is empty, as its column holds the picture of a gas change. The order of
    // these six must match the six cells of scheduleRow.
    block->setObjectForKey(onlyRow({"", label("Depth"_S), label("Duration"_S), label("Runtime"_S),
                                    label("Gas"_S), label("PPO2"_S)}),
                           "header");
}

namespace {
// Decides which row shows a gas change: the one for the start of a descent or ascent, or the
// single row of any other phase.
bool isOnTheWay(const Phase& phase) {
    return phase.getType() == PhaseType::Descent || phase.getType() == PhaseType::Ascent;
}
} // namespace

// The ascents between stops are left out, since each stop tells where to go.
void DiveplanToPDF::addScheduleValues(const ComputedDive& dive, const Block& block) const {
    const auto rows = makeObject<BaseArray>();
    // Set by a decompression stop and cleared by a level. Other phases leave it as it is, so a
    // safety stop between two ascents doesn't bring the second one back into the list.
    bool isBehindStop = false;
    for (const auto& phase : Phases::items(dive.getPhases())) {
        const PhaseType type = phase->getType();
        // This comes before the ascent may be skipped, so that a gas change on a skipped ascent
        // still gets its row.
        if (phase->hasGasSwitch() && isOnTheWay(*phase))
            rows->addObject(scheduleRow(*phase, PhasePoint::Start));
        // Only ascents that end below the surface are dropped. After a stop at 21 m, the ascent to
        // 4.5 m goes unlisted, but the last one to 0 m stays and gives the time of surfacing.
        if (isBehindStop && type == PhaseType::Ascent && phase->getEndDepth() > 0)
            continue;
        rows->addObject(scheduleRow(*phase, PhasePoint::End));
        if (type == PhaseType::DecoStop || type == PhaseType::Level)
            isBehindStop = type == PhaseType::DecoStop;
    }
    block->setObjectForKey(rows, "values");
}

namespace {
// Metric depths get a decimal when more than a tenth of a metre is left over: 4.5 gives 45 mod 10
// = 5 and prints "4.5 m", while 21 gives 0 and prints as a whole number. Imperial depths go
// through the unit's own format.
NN<BaseString> depthText(double metres) {
    const bool hasDecimal = currentUnitsMode() == UnitsMode::Metric && std::fmod(metres * 10, 10) > 1;
    return hasDecimal ? BaseString::stringWithFormat("%.1f m", metres)
                      : CompositeUnit::depth(0)->formatValue(metres);
}
} // namespace

NN<BaseArray> DiveplanToPDF::scheduleRow(const Phase& phase, PhasePoint point) const {
    const BaseAutoreleasePool pool;
    const GasBlend& gas = *phase.getGasBlend();
    const bool isStart = point == PhasePoint::Start;
    const bool isStop = phase.getType() == PhaseType::DecoStop || phase.getType() == PhaseType::SafetyStop;
    // The pressure of oxygen grows with depth, so the start of a descent is the phase's lowest
    // value. The other rows show the highest, which for an ascent is the value where it began.
    const bool isShallowest = isStart && phase.getStartDepth() < phase.getEndDepth();
    // Equal flags mean the right row: the start row of a descent or ascent, or the end row of a
    // stop or level. The end row of a descent with a change therefore has no picture.
    const bool isGasChange = phase.hasGasSwitch() && isStart == isOnTheWay(phase);
    const auto icon = makeObject<BaseDictionary>();
    if (isGasChange)
        icon->setObjectForKey(BaseString::stringWithFormat("GasSwitch_%S", gas.getIconName()), "style");
    // Only stops show a duration. The runtime is rounded to whole minutes, halves to the even one,
    // so 25.5 and 26.5 minutes both print as 26.
    return row({
        isGasChange ? ValueRef(icon) : ValueRef(""),
        depthText(isStart ? phase.getStartDepth() : phase.getEndDepth()),
        isStop ? formatMinutesSeconds(phase.getDuration()) : ""_S,
        BaseString::stringWithFormat("( %.0f )", (isStart ? phase.getStartTime() : phase.getEndTime()) / 60),
        label(gas.getName()),
        BaseString::stringWithFormat("%.2f", isShallowest ? phase.getMinPPO2() : phase.getMaxPPO2()),
    });
}

// Gases

// The cylinders with their pressures, when the plan has some; else how much of each gas it takes.
void DiveplanToPDF::addGasSections(const ComputedDive& dive, const Block& block) const {
    const BaseAutoreleasePool pool;
    NN<BaseArray> rows = cylinderRows(dive);
    const bool hasCylinders = BaseArray::count(rows) > 0;
    if (!hasCylinders)
        rows = requirementRows(dive);
    // Without rows the header is left out too, so that no table of headings alone is printed.
    if (BaseArray::count(rows) == 0)
        return;
    block->setObjectForKey(
        hasCylinders ? onlyRow({label("CYLINDER"_S), label("END_PRESSURE"_S), label("TURN_PRESSURE"_S)})
                     : onlyRow({label("GAS_REQUIREMENT"_S), label("Volume"_S), label("Weight"_S)}),
        "gas_header");
    block->setObjectForKey(rows, "gas_values");
}

namespace {
// Takes pascals and prints them in the current units: 5e6 becomes "50 bar". A missing key counts
// as 0 and prints "0 bar".
NN<BaseString> pressureText(const PN<BaseDictionary>& cylinder, KeyRef key) {
    const DisplayedUnit pressure =
        CompositeUnit::cylinderPressure(BaseDictionary::doubleForKey(cylinder, key, 0))
            ->displayedUnit(currentUnitsMode());
    return BaseString::stringWithFormat("%.0f %S", pressure.value, pressure.label);
}
} // namespace

NN<BaseArray> DiveplanToPDF::cylinderRows(const ComputedDive& dive) const {
    auto rows = makeObject<BaseArray>();
    // Collected apart so that these rows follow all the cylinders instead of standing between
    // them.
    const auto rockBottomRows = makeObject<BaseArray>();
    for (const auto& item :
         BaseArray::items(BaseDictionary::arrayForKey(dive.getGasPlanning(), "cylinders"))) {
        const PN<BaseDictionary> cylinder = asBaseDictionary(item);
        const NN<BaseString> gas = label(BaseDictionary::stringForKey(cylinder, "gas"));
        const PN<BaseString> name = BaseDictionary::stringForKey(cylinder, "name");
        rows->addObject(
            row({name && name->length() > 0 ? BaseString::stringWithFormat("%S · %S", name, gas) : gas,
                 pressureText(cylinder, "end_pressure"), pressureText(cylinder, "turn_pressure")}));
        // The reserve gets a row only when it is above 0. Its last cell is empty to keep the three
        // columns of the header.
        if (BaseDictionary::doubleForKey(cylinder, "rock_bottom_pressure", 0) > 0)
            rockBottomRows->addObject(
                row({BaseString::stringWithFormat("%S · %S", label("ROCK_BOTTOM"_S), gas),
                     pressureText(cylinder, "rock_bottom_pressure"), ""}));
    }
    rows->addObjectsFromArray(rockBottomRows);
    return rows;
}

NN<BaseArray> DiveplanToPDF::requirementRows(const ComputedDive& dive) const {
    auto rows = makeObject<BaseArray>();
    for (const auto& required : RequiredGasVolumes::items(dive.getGasRequired()))
        rows->addObject(row({label(required->getGasBlend()->getName()),
                             CompositeUnit::volume(0)->formatValue(required->getVolume()),
                             CompositeUnit::weight(0)->formatValue(required->getMassRequired())}));
    return rows;
}

// Warnings

void DiveplanToPDF::addWarnings(const ComputedDive& dive, const Block& block) {
    const BaseAutoreleasePool pool;
    const auto rows = makeObject<BaseArray>();
    for (const std::string& line : warningLines(dive))
        rows->addObject(row({BaseString::stringWithText(line)}));
    // The section exists only when there is something to warn about.
    if (BaseArray::count(rows) > 0)
        block->setObjectForKey(rows, "warnings");
}
