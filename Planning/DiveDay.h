#pragma once

#include "Model/ComputationParameters.h"
#include "Model/DiveParameters.h"

// The dives planned for one day, one of them selected. The host keeps the day as the plan of the selected
// dive, whose computation parameters carry the dives before and after it.
class DiveDay {
public:
    // Null when a dictionary is missing or can't be read.
    static std::optional<DiveDay> fromPlan(const PN<BaseDictionary>& computationParameters,
                                           const PN<BaseDictionary>& diveParameters);

    // The plan of the selected dive and a short list of all: "computation_parameters", "dive_parameters",
    // "selected" and "dives".
    NN<BaseDictionary> toDictionary() const;

    uint32_t selectedIndex() const { return selected_; }
    // Each answers false, and changes nothing, for a dive that does not exist.
    bool select(uint32_t index);
    bool removeDive(uint32_t index); // not the only one
    bool keepOnly(uint32_t index);
    bool setSurfaceInterval(uint32_t index, double seconds);
    void addDive(); // like the last one, an hour after it

private:
    DiveDay() = default;

    Owned<ComputationParameters> parameters_ = makeObject<ComputationParameters>();
    std::vector<Owned<DiveParameters>> dives_;
    uint32_t selected_ = 0;
};
