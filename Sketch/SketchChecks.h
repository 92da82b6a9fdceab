#pragma once

#include "Sketch/RecordChecks.h"
#include "Sketch/SeabedGrid.h"

// The checks of a sketch, and new ones that pass them.

// An empty sketch of a frame in metres, seen from above and in three dimensions.
Owned<BaseDictionary> makeNewSketch(double width, double height);

// The file name of the picture under the sketch; null without one.
PN<BaseString> sketchBackgroundFile(const PN<BaseDictionary>& sketch);

// Checks the whole sketch, unless it has too many items or points. Puts its relief, which has to be unpacked
// for that, into `seabed` when there is one.
void validateSketch(const PN<BaseDictionary>& sketch, std::string_view path, const NN<BaseDictionary>& errors,
                    std::optional<SeabedGrid>* seabed = nullptr);
