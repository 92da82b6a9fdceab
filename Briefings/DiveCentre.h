#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"

// The dive centre that gives the briefings: its name and logo, its own words, and what its sites have in
// common. A dictionary like those of sites.

// What is wrong, as SiteBriefing::validate tells it.
NN<BaseDictionary> validateCentre(const PN<BaseDictionary>& centre);
// Fills what is empty in a site with the centre's defaults, author and licence. Answers whether anything
// changed.
bool applyCentreDefaults(const PN<BaseDictionary>& centre, const NN<BaseDictionary>& site);
NN<BaseStringArray> centreImageNames(const PN<BaseDictionary>& centre); // its logo, if any
