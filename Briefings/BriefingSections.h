#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// A briefing is spoken and printed in sections. Fourteen are built in; a preset puts them in the order and
// the groups of a training agency, and a site adds, moves and hides some.

NN<BaseArray> builtinSectionIds();
bool isBuiltinSectionId(const PN<BaseString>& identifier);

// [{"id", "groups": [{"sections", "id"}, …], "pre_dive_check"}, …]
NN<BaseArray> briefingPresets();
PN<BaseDictionary> briefingPresetNamed(const PN<BaseString>& name); // null for none

// The sections of a site in their order, [{"id", "custom", "group", "title"}, …], by what the site says under
// "sections": {"preset", "custom": [{"id", "title"}, …], "order", "hidden"}. Null stands for the usual ones.
NN<BaseArray> briefingSectionsForSite(const PN<BaseDictionary>& sections);
