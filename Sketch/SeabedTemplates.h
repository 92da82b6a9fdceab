#pragma once

#include "Core/Utility/BaseArray.h"

// The profiles of typical dive sites that SeabedGrid::applyTemplate writes: "reef_wall", "pinnacle",
// "channel" and so on. One dictionary for each, with its "name", how it meets the relief ("combine") and its
// "parameters", each with "key", "unit" ("m" or "deg"), "value" (the default), "minimum" and "maximum".
NN<BaseArray> seabedTemplateCatalogue();
