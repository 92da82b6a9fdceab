#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <cmath>
#include <span>
#include <string>

// The words that sites and briefings are made of: tags, hazards, signals, licences and so on. Records hold
// codes
// ("boat_traffic"), which the host offers and the printed briefing turns into words of the user's language.

struct BriefingVocabularyEntry {
    std::string_view code;
    std::string_view title;     // in English
    std::string_view text = {}; // advice in English; may be empty
    double value = NAN;         // NaN for none: a strength from 0 to 1, metres or a bearing
};

struct BriefingVocabulary {
    std::string_view name;
    std::span<const BriefingVocabularyEntry> entries;
};
std::span<const BriefingVocabulary> briefingVocabularies();
// Null for names and codes that aren't there.
const BriefingVocabulary* findVocabulary(std::string_view name);
const BriefingVocabularyEntry* findVocabularyEntry(std::string_view name, std::string_view code);

// For the host: {"hazards": [{"code", "title", "text", "value"}, …], …}.
NN<BaseDictionary> vocabulariesDictionary();

// In the user's language. An unknown code is its own title, since people enter words of their own.
std::string vocabularyTitle(std::string_view name, std::string_view code);
std::string vocabularyText(std::string_view name, std::string_view code); // empty when there is no advice
// The titles of a list of codes; empty for none.
std::string vocabularyTitlesJoined(std::string_view name, const PN<BaseArray>& codes,
                                   std::string_view separator);
// The code that a person means who writes it, or its title in English or in the user's language; empty for
// none.
std::string_view vocabularyCodeForText(std::string_view name, std::string_view text);
// The key of the entry's title in the tables of texts; the advice has the same with "_TEXT".
NN<BaseString> vocabularyLocalizationKey(std::string_view name, std::string_view code);
