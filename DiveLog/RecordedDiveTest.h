#pragma once

#include "Core/Utility/BaseArray.h"
#include "DiveLog/DiveReplay.h"

#include <algorithm>

// For tests and benchmarks: an entry of the log whose computer showed what the model of this engine says with
// these gradient factors. 25 min at 45 m on air, a sample every `step` seconds, and `minutes` in all.
inline NN<BaseDictionary> recordedDive(double gfLow, double gfHigh, double step, double minutes = 75) {
    const auto samples = makeObject<BaseArray>();
    for (double time = 0; time <= minutes * 60; time += step) {
        const double depth = time < 1500 ? std::min(45.0, time / 3) : std::max(4.5, 45 - (time - 1500) / 6);
        samples->addObject(BaseDictionary::dictionaryWithKeysAndValues({{"t", time}, {"depth", depth}}));
    }
    const NN<BaseDictionary> entry = BaseDictionary::dictionaryWithKeysAndValues({{"samples", samples}});
    const PN<BaseDictionary> shown = replayComputerDiveFull(entry, gfLow, gfHigh);
    uint32_t index = 1; // the first sample has no row
    for (const auto& row : BaseDictionary::dictionariesForKey(shown, "samples")) {
        const PN<BaseDictionary> sample = asBaseDictionary(BaseArray::objectAtIndex(samples, index++));
        const double stop = BaseDictionary::numberForKey(row, "computed_stop_depth");
        sample->setObjectForKey(stop, "deco_depth");
        sample->setObjectForKey(BaseDictionary::objectForKey(row, stop > 0 ? KeyRef("computed_stop_time")
                                                                           : KeyRef("computed_ndl")),
                                "deco_time");
    }
    return entry;
}
