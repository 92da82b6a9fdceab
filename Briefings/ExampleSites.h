#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// Three complete dive sites that show what can be told of a site: a reef wall, a wreck and a bay. They are
// made anew each time, with new identifiers and in the user's language.

// [{"id", "name", "summary", "site"}, …]
NN<BaseArray> listExampleSites();
// The site of an identifier such as "wreck"; null for another.
PN<BaseDictionary> makeExampleSite(const PN<BaseString>& key);
