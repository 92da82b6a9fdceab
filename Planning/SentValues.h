#pragma once

#include "Core/Utility/BaseDictionary.h"

// Whether a host has sent the values that decide about decompression in the form in which they are read,
// {"value": 40, "type": "distance"}. One in another form, such as 40, reads as its default, and the plan
// would be that of another dive. What is absent or null is fine.

// The altitude, the pressure at sea level and the surface interval of a dive; writes "Invalid object" under
// the key of each that can't be read.
bool validateSentPlace(const PN<BaseDictionary>& dive, const NN<BaseDictionary>& errors);
// The depths and durations of a dive's levels.
bool areSentLevelsReadable(const PN<BaseDictionary>& dive);
// The same for every dive of a list, such as "Dives" of the computation parameters.
bool areSentDivesReadable(const PN<BaseDictionary>& computation, KeyRef key);
