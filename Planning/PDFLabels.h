#pragma once

#include "Core/Utility/BaseDictionary.h"

// The fixed words of printed plans and tables by their keys, in the language of that code, such as "de". Any
// code that isn't one of the twelve languages gives English.
NN<BaseDictionary> pdfLabels(const PN<BaseString>& languageCode);
