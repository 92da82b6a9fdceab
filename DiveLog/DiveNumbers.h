#pragma once

#include "Core/Utility/BaseDictionary.h"

// Numbers of dives, which may come from anywhere: what is none, or infinite, counts as absent.
inline double numberIn(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue = NAN) {
    return BaseDictionary::numberForKey(dictionary, key, defaultValue);
}

// Where a text such as "12" counts, too.
inline double numberOrTextIn(const PN<BaseDictionary>& dictionary, KeyRef key, double defaultValue) {
    return BaseDictionary::numberForKey(dictionary, key, defaultValue, BaseObject::NumberTexts::Accept);
}
