/*
 * Checks the record of a dive centre and passes its defaults on to sites. Filling goes through
 * fillIfEmpty, which never replaces what a site already says, so applying the same defaults again
 * changes nothing and answers false. Validation gathers its errors in one dictionary and goes on
 * after each, so a host learns of them together.
 */
#include "Briefings/DiveCentre.h"

#include "Briefings/BriefingVocabulary.h"
#include "Core/IO/FileNames.h"
#include "Sketch/RecordChecks.h"

namespace {
constexpr uint32_t maximumWords = 500;

// Blank texts, empty arrays and empty dictionaries count as empty, like null. A number or a false
// is a value and is kept.
bool isEmptyValue(const PN<BaseObject>& value) {
    if (const PN<BaseString> text = asBaseString(value))
        return text->stringByTrimmingWhitespace()->text().empty();
    if (const PN<BaseArray> array = asBaseArray(value))
        return BaseArray::count(array) == 0;
    if (const PN<BaseDictionary> dictionary = asBaseDictionary(value))
        return BaseDictionary::count(dictionary) == 0;
    return !value;
}

// Answers whether it has filled anything.
bool fillIfEmpty(const NN<BaseDictionary>& record, KeyRef key, const PN<BaseObject>& value) {
    if (isEmptyValue(value) || !isEmptyValue(BaseDictionary::objectForKey(record, key)))
        return false;
    // A copy, so that the site's list can change without changing the centre's.
    record->setObjectForKey(value->copy(), key);
    return true;
}

// Merges field by field: a site with only a "vhf_channel" keeps it and still gets the centre's
// "oxygen_location". The work is done on a copy that is stored only after a change, so a site
// without emergency data gets no empty dictionary.
bool fillEmergency(const PN<BaseDictionary>& defaults, const NN<BaseDictionary>& site) {
    const PN<BaseDictionary> present = BaseDictionary::dictionaryForKey(site, "emergency");
    const NN<BaseDictionary> emergency =
        present ? copyOf<BaseDictionary>(*present) : makeObject<BaseDictionary>();
    bool hasChanged = false;
    for (const auto& [key, value] : BaseDictionary::entries(defaults))
        hasChanged |= fillIfEmpty(emergency, key, value);
    if (hasChanged)
        site->setObjectForKey(emergency, "emergency");
    return hasChanged;
}

void validateDefaults(const RecordCheck& defaults) {
    for (const KeyRef key :
         {KeyRef("signals"), KeyRef("light_signals"), KeyRef("recall_signals"), KeyRef("equipment_required"),
          KeyRef("local_rules_list"), KeyRef("facilities_list")})
        defaults.strings(key, maximumWords);
    defaults.count("contingencies", maximumWords);
    // It may be missing, but if it is there it must be a dictionary.
    if (defaults.has("emergency") && !defaults.child("emergency").record())
        defaults.add("emergency", RecordError::wrongType);
    defaults.child("emergency").count("phones", 20);
    defaults.child("emergency").strings("oxygen_places", 10);
}
} // namespace

NN<BaseDictionary> validateCentre(const PN<BaseDictionary>& record) {
    const NN<BaseDictionary> errors = makeObject<BaseDictionary>();
    const RecordCheck centre(record, "", errors);
    for (const KeyRef key : {KeyRef("name"), KeyRef("briefer"), KeyRef("licence"), KeyRef("logo")})
        centre.text(key);
    const PN<BaseString> logo = centre.string("logo");
    // The name is later joined to the folder of the centre's pictures, so it must not be a path.
    if (logo && !isSafeFileName(logo->text()))
        centre.add("logo", RecordError::notAFileName);
    checkJsonDictionaryType(record, "author", "", errors);
    if (checkJsonDictionaryType(record, "defaults", "", errors))
        validateDefaults(centre.child("defaults"));
    // Goes through the vocabularies themselves, so a new one is checked without a change here.
    if (checkJsonDictionaryType(record, "own", "", errors))
        for (const BriefingVocabulary& vocabulary : briefingVocabularies())
            centre.child("own").strings(BaseString::stringWithText(vocabulary.name), maximumWords);
    limitJsonSize(record, "", {}, errors);
    return errors;
}

bool applyCentreDefaults(const PN<BaseDictionary>& centre, const NN<BaseDictionary>& site) {
    const PN<BaseDictionary> defaults = BaseDictionary::dictionaryForKey(centre, "defaults");
    bool hasChanged = false;
    // Lists are taken whole or not at all, never mixed. The |= calls fillIfEmpty for every key,
    // where || would stop after the first change. A key added here belongs in validateDefaults
    // too.
    for (const KeyRef key :
         {KeyRef("signals"), KeyRef("light_signals"), KeyRef("recall_signals"), KeyRef("equipment_required"),
          KeyRef("local_rules_list"), KeyRef("facilities_list"), KeyRef("contingencies")})
        hasChanged |= fillIfEmpty(site, key, BaseDictionary::objectForKey(defaults, key));
    hasChanged |= fillEmergency(BaseDictionary::dictionaryForKey(defaults, "emergency"), site);
    for (const KeyRef key : {KeyRef("author"), KeyRef("licence")})
        hasChanged |= fillIfEmpty(site, key, BaseDictionary::objectForKey(centre, key));
    return hasChanged;
}

// Checks the name again, as the record given here need not have passed validateCentre.
NN<BaseStringArray> centreImageNames(const PN<BaseDictionary>& centre) {
    const auto names = makeObject<BaseStringArray>();
    const PN<BaseString> logo = asBaseString(BaseDictionary::objectForKey(centre, "logo"));
    if (logo && isSafeFileName(logo->text()))
        names->addObject(logo);
    return names;
}
