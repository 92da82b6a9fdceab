/*
 * Keeps the dives of a day in one list, in their order, with one of them selected, and translates
 * between it and the dictionaries of a plan. There the list is split into the dives before the
 * selected one, the selected one and those that follow; fromPlan joins these parts and
 * toDictionary splits them again. The list has at least one dive and the selected index lies
 * inside it, which the changing methods preserve by refusing what would break it.
 */
#include "Planning/DiveDay.h"

#include "Model/CompositeUnit.h"
#include "Model/UnreadableValues.h"

std::optional<DiveDay> DiveDay::fromPlan(const PN<BaseDictionary>& computationParameters,
                                         const PN<BaseDictionary>& diveParameters) {
    // Created before the decoding, as its errors are asked for right after both dictionaries are
    // read.
    const UnreadableValues unreadable;
    DiveDay day;
    auto selectedDive = makeObject<DiveParameters>();
    if (!day.parameters_->decodeFromDictionary(computationParameters) ||
        !selectedDive->decodeFromDictionary(diveParameters) || BaseDictionary::count(unreadable.errors()) > 0)
        return std::nullopt;
    // The parameters leave out dives without a depth, which load no tissue. The day keeps them, so that the
    // host's indices hold.
    const auto addDives = [&](KeyRef key) {
        for (const auto& dive : BaseArray::items<DiveParameters>(DiveParameters::objectsFromDictionary(
                 computationParameters.nonNull(), key, *makeObject<DiveParameters>()))) {
            dive->repairInstructions();
            day.dives_.push_back(dive);
        }
    };
    addDives("Dives");
    // The number of earlier dives is the selected one's index: after two of them it is 2.
    day.selected_ = static_cast<uint32_t>(day.dives_.size());
    day.dives_.push_back(std::move(selectedDive));
    addDives("Following_dives");
    return day;
}

// Changes

bool DiveDay::select(uint32_t index) {
    if (index >= dives_.size())
        return false;
    selected_ = index;
    return true;
}

void DiveDay::addDive() {
    constexpr double surfaceInterval = 3600;
    // A copy, since otherwise the new interval would change the last dive as well.
    Owned<DiveParameters> dive = copyOf(*dives_.back());
    dive->setSurfaceIntervalDuration(surfaceInterval);
    dives_.push_back(std::move(dive));
    selected_ = static_cast<uint32_t>(dives_.size() - 1);
}

bool DiveDay::removeDive(uint32_t index) {
    if (dives_.size() < 2 || index >= dives_.size())
        return false;
    // With intervals of 0, 3600 and 7200 s, removing the second dive leaves 0 and 3600.
    if (index + 1 < dives_.size()) // the next dive comes as long after the one before
        dives_[index + 1]->setSurfaceIntervalDuration(dives_[index]->getSurfaceIntervalDuration());
    dives_.erase(dives_.begin() + index);
    // Keeps the same dive selected when an earlier one goes. If the selected dive itself goes, the
    // next one takes its place, or the one before if it was the last.
    if (selected_ > index || selected_ >= dives_.size())
        --selected_;
    return true;
}

bool DiveDay::keepOnly(uint32_t index) {
    if (index >= dives_.size())
        return false;
    dives_ = {dives_[index]};
    selected_ = 0;
    return true;
}

bool DiveDay::setSurfaceInterval(uint32_t index, double seconds) {
    if (index >= dives_.size())
        return false;
    dives_[index]->setSurfaceIntervalDuration(seconds);
    return true;
}

// The answer

namespace {
NN<BaseString> titleOf(const DiveParameters& dive) {
    const PN<DiveInstruction> deepest = dive.getDeepestInstruction();
    double duration = 0;
    for (const auto& level : DiveParameters::Instructions::items(dive.getLevels()))
        duration += level->getDuration();
    // Rounded here because the format alone would turn 24.5 min, from 1470 s, into 24 instead of
    // 25.
    return BaseString::stringWithFormat(
        "%S · %.0f min", CompositeUnit::depth(0)->formatValue(deepest ? deepest->getDepth() : 0),
        std::round(duration / 60));
}
} // namespace

NN<BaseDictionary> DiveDay::toDictionary() const {
    const UnitsModeScope unitsMode(parameters_->getUnitsMode());
    // Clears what an earlier call added, or the dives would pile up.
    parameters_->removeAllDives();
    const auto followingDives = makeObject<BaseArray>();
    const auto items = makeObject<BaseArray>();
    // With dive 1 of four selected, dive 0 goes into the parameters and dives 2 and 3 into the
    // following ones, while the host's list gets all four.
    for (uint32_t index = 0; index < dives_.size(); ++index) {
        const Owned<DiveParameters>& dive = dives_[index];
        if (index < selected_)
            parameters_->addDive(dive);
        else if (index > selected_)
            followingDives->addObject(dive);
        items->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"title", titleOf(*dive)},
             {"surface_interval", dive->getSurfaceIntervalDuration()},
             {"is_selected", index == selected_}}));
    }
    parameters_->setFollowingDives(followingDives);
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"computation_parameters", parameters_->encodeToDictionary()},
        {"dive_parameters", dives_[selected_]->encodeToDictionary()},
        {"selected", selected_},
        {"dives", items},
    });
}
