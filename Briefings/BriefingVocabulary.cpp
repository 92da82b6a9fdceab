/*
 * Holds the words of briefings as compile-time tables whose entries pair a code with an English
 * title and, in some cases, advice or a number. The list of vocabularies gives each table the name
 * by which findVocabulary reaches it, and findVocabularyEntry then looks for a code inside it.
 * Titles and advice pass through titleOf and textOf, which ask for a localized text under a key
 * from vocabularyLocalizationKey and fall back on the English one. vocabulariesDictionary exports
 * all of it for the host, while vocabularyCodeForText goes the other way, from typed words to a
 * code. The tables never change at run time, so lookups can come in any order.
 */
#include "Briefings/BriefingVocabulary.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// Codes need to be unique only within their own table: "drift" is here and also among the
// specialties, contingencies and dive types. The views point at string literals, so they stay
// valid as long as the program runs.
constexpr BriefingVocabularyEntry siteTypes[] = {
    {"reef", "Reef"},         {"wall", "Wall"},        {"wreck", "Wreck"},
    {"cave", "Cave"},         {"cavern", "Cavern"},    {"drift", "Drift"},
    {"pinnacle", "Pinnacle"}, {"muck", "Muck"},        {"kelp", "Kelp forest"},
    {"sinkhole", "Sinkhole"}, {"lake", "Lake"},        {"artificial_reef", "Artificial reef"},
    {"night", "Night"},       {"shore", "Shore dive"},
};
// The text lists matching certificates rather than advice, but it takes the same path through
// textOf. The number at the end of a code is just part of the name and nothing here parses it:
// "trimix_100" is titled "Trimix, beyond 60 m". No row sets a value, so it stays NAN.
constexpr BriefingVocabularyEntry certifications[] = {
    {"supervised_12", "Supervised diver, 12 m", "PADI and SSI Scuba Diver · ISO 24801-1"},
    {"open_water_18", "Open water, 18 m",
     "PADI and SSI Open Water · NAUI Scuba Diver · BSAC Ocean Diver · CMAS 1 star · ISO 24801-2"},
    {"advanced_30", "Advanced, 30 m",
     "PADI Advanced Open Water · SSI Advanced Adventurer · NAUI Advanced · BSAC Sports Diver · CMAS 2 stars"},
    {"deep_40", "Deep, 40 m", "PADI Deep Diver · SSI Deep Diving · NAUI Deep · BSAC Dive Leader"},
    {"rescue", "Rescue diver", "PADI Rescue Diver · SSI Stress and Rescue · NAUI Rescue Scuba Diver"},
    {"divemaster", "Divemaster or dive guide",
     "PADI Divemaster · SSI Dive Guide · NAUI Divemaster · BSAC Dive Leader · ISO 24801-3"},
    {"tec_deco_45", "Technical decompression, 45 m",
     "TDI Decompression Procedures · PADI Tec 45 · IANTD Advanced Nitrox and Decompression"},
    {"normoxic_trimix_60", "Normoxic trimix, 60 m", "TDI and IANTD Normoxic Trimix · PADI Tec 60"},
    {"trimix_100", "Trimix, beyond 60 m", "TDI and IANTD Trimix · PADI Tec Trimix · GUE Tech 2"},
};
constexpr BriefingVocabularyEntry specialties[] = {
    {"deep", "Deep"},         {"nitrox", "Nitrox"}, {"wreck_penetration", "Wreck penetration"},
    {"cavern", "Cavern"},     {"cave", "Cave"},     {"drysuit", "Drysuit"},
    {"night", "Night"},       {"drift", "Drift"},   {"sidemount", "Sidemount"},
    {"altitude", "Altitude"},
};
// The empty braces stand for the text, so that the number lands in the value. The 0 of "none" is a
// real strength and not the same as having no value, which is NAN.
constexpr BriefingVocabularyEntry currentStrengths[] = {
    {"none", "No current", {}, 0},
    {"light", "Light current", {}, 0.25},
    {"moderate", "Moderate current", {}, 0.5},
    {"strong", "Strong current", {}, 1},
};
// The value is the lower edge of the band in metres: "10_20" has 10 and "under_5" has 0. The upper
// edge is found only in the words or as the value of the next row, so keep the rows in rising
// order.
constexpr BriefingVocabularyEntry visibilityBands[] = {
    {"under_5", "Under 5 m", {}, 0}, {"5_10", "5 to 10 m", {}, 5},     {"10_20", "10 to 20 m", {}, 10},
    {"20_30", "20 to 30 m", {}, 20}, {"over_30", "Over 30 m", {}, 30},
};
// Bearings in degrees clockwise from north, 45 apart: SE is three steps on, 3 × 45 = 135. The
// codes are capitals and lookups compare exactly, so findVocabularyEntry finds nothing for "ne".
constexpr BriefingVocabularyEntry directions[] = {
    {"N", "N", {}, 0},   {"NE", "NE", {}, 45},  {"E", "E", {}, 90},  {"SE", "SE", {}, 135},
    {"S", "S", {}, 180}, {"SW", "SW", {}, 225}, {"W", "W", {}, 270}, {"NW", "NW", {}, 315},
};
// Every row here has advice, so each one gets a "text" in the host's dictionary. A translation can
// replace the wording, but it is found through the code, so changing a code cuts the row off from
// its translations and from records that hold it.
constexpr BriefingVocabularyEntry hazards[] = {
    {"current", "Current",
     "Descend on the line together. Swim into the current at the start, so it brings you back. Turn early if "
     "it gets stronger."},
    {"down_current", "Down-current",
     "Stay close to the reef and off the open water. If pulled down: add air, fin away from the wall, ditch "
     "the weight if needed."},
    {"surge", "Surge",
     "Keep away from the rocks and overhangs in the shallows. Go with the surge, swim only on the ebb."},
    {"boat_traffic", "Boat traffic",
     "Surface on your DSMB and close to the line or the reef. Listen for engines before surfacing. Stay "
     "together at the surface."},
    {"depth", "Depth and narcosis",
     "Respect the maximum depth and your computer. Check your buddy often. Ascend a few metres at the first "
     "sign of narcosis."},
    {"overhead", "Overhead environment",
     "Penetrate only with the training, a line and three lights. Rule of thirds for gas. Stay out "
     "otherwise."},
    {"entanglement", "Entanglement",
     "Carry a cutter where both hands reach it. Keep hoses tucked in. Stop, back out slowly, ask your buddy "
     "for help."},
    {"sharp", "Sharp coral or metal",
     "Keep good buoyancy and distance. Gloves only where allowed. Watch your fins and hoses."},
    {"fire_coral", "Fire coral",
     "Do not touch. Rinse a sting with sea water, not fresh water; vinegar helps."},
    {"urchins", "Sea urchins",
     "Look where you put your hands and knees, mostly at night and on entries over rocks."},
    {"stonefish", "Stonefish and scorpionfish",
     "Never touch the bottom. A sting is very painful: hot water as hot as can be borne, and medical help."},
    {"jellyfish", "Jellyfish",
     "Cover your skin. Watch at the surface and the safety stop. Rinse with sea water, vinegar for box "
     "jellyfish."},
    {"sharks", "Sharks",
     "Stay calm and together, close to the reef. Keep watching them. No fish or food in the water. Leave "
     "slowly if one is curious."},
    {"low_visibility", "Low visibility",
     "Stay within touching distance of your buddy. Agree on a lost-buddy plan. Torches help even by day."},
    {"cold", "Cold water",
     "Wear the right protection and a hood. Shorten the dive when cold: cold raises gas use and "
     "decompression risk."},
    {"surface_exit", "Surface conditions on exit",
     "Check the exit before the dive. Keep fins on until holding the ladder or line. Leave the water one at "
     "a time."},
    {"silt_out", "Silt-out",
     "Frog kick, stay off the bottom, and keep a hand on the line in a cave or wreck. Stop and wait if "
     "visibility drops."},
    {"restrictions", "Restrictions",
     "Only with the training and the right configuration. Never with a buddy in front stuck. Turn back if in "
     "doubt."},
    {"altitude", "Altitude",
     "Use your computer's altitude setting. Shallower stops and longer safety stops. Drive over passes only "
     "after the no-fly time."},
};
// Advice is optional row by row: only "negative_entry" has some, so it is the only row here that
// reaches the host with a "text".
constexpr BriefingVocabularyEntry entryMethods[] = {
    {"back_roll", "Back roll"},
    {"giant_stride", "Giant stride"},
    {"seated", "Seated entry"},
    {"beach", "Beach walk-in"},
    {"ladder", "Ladder"},
    {"platform", "Platform"},
    {"rib_pick_up", "RIB pick-up"},
    {"shore_steps", "Shore steps"},
    {"negative_entry", "Negative entry",
     "Enter negatively buoyant and descend at once, as a group: no waiting at the surface (current, waves)."},
    {"shot_line", "Down the shot line"},
    {"cavern_line", "Cavern line"},
};
constexpr BriefingVocabularyEntry routeDirections[] = {
    {"clockwise", "Clockwise"},
    {"anticlockwise", "Anticlockwise"},
    {"with_current", "With the current"},
    {"out_and_back", "Out and back"},
};
// Some codes also occur elsewhere with other titles: "cold" is "Cold" here but "Cold water" among
// the hazards. A code therefore means something only together with the name of its vocabulary.
constexpr BriefingVocabularyEntry handSignals[] = {
    {"ok", "OK"},
    {"problem", "Something is wrong"},
    {"up", "Go up"},
    {"down", "Go down"},
    {"turn", "Turn the dive"},
    {"stop", "Stop"},
    {"low_on_air", "Low on air"},
    {"out_of_air", "Out of air"},
    {"safety_stop", "Safety stop"},
    {"buddy_up", "Stay with your buddy"},
    {"look", "Look"},
    {"current", "Current"},
    {"cold", "Cold"},
    {"pressure", "Show me your pressure"},
};
constexpr BriefingVocabularyEntry lightSignals[] = {
    {"ok", "OK: a circle"},
    {"attention", "Attention: side to side"},
    {"emergency", "Emergency: fast up and down"},
};
constexpr BriefingVocabularyEntry recallSignals[] = {
    {"tank_banging", "Tank banging"},
    {"recall_device", "Underwater recall device"},
    {"engine_revving", "Engine revving"},
    {"flag", "Flag or light from the boat"},
};
// "low_on_air" is a hand signal as well. The vocabulary's name is part of the key, so the two are
// translated apart, as BRIEFING_VOC_CONTINGENCIES_LOW_ON_AIR and
// BRIEFING_VOC_HAND_SIGNALS_LOW_ON_AIR.
constexpr BriefingVocabularyEntry contingencies[] = {
    {"lost_buddy", "Lost buddy",
     "Look around for one minute, turning slowly and looking up. Not found: ascend slowly, safety stop, meet "
     "at the surface."},
    {"low_on_air", "Low on air",
     "Signal your buddy and the guide, ascend together and start the safety stop with the reserve."},
    {"out_of_air", "Out of air",
     "Signal and take your buddy's alternate air source. Ascend together slowly, safety stop if the gas "
     "allows."},
    {"separated_group", "Separated from the group",
     "Do not search far. Ascend together with your buddy, DSMB at the safety stop, wait for the boat."},
    {"missed_pick_up", "Missed pick-up",
     "Inflate the DSMB fully, stay together, signal with the whistle, mirror or light, save energy. Do not "
     "swim against the current."},
    {"drift", "Drifting away",
     "DSMB up at once, stay together, inflate your BCD, signal device ready. The boat follows the DSMBs."},
    {"lost_line", "Lost line",
     "Stop, mark your place, search with a safety spool from it. Never leave the line without a spool."},
    {"light_failure", "Light failure", "Switch to the backup light, signal the team and turn the dive."},
};
constexpr BriefingVocabularyEntry localRules[] = {
    {"marine_park", "Marine park"},
    {"no_touching", "No touching"},
    {"no_gloves", "No gloves"},
    {"no_collecting", "No collecting"},
    {"no_spearfishing", "No spearfishing"},
    {"reef_hooks", "Reef hooks allowed"},
    {"permit", "Permit or fee"},
    {"buoy_line", "Buoy line required"},
    {"no_night_dives", "No night dives"},
    {"group_size", "Maximum group size"},
};
constexpr BriefingVocabularyEntry equipment[] = {
    {"dsmb", "SMB or DSMB"},
    {"reel", "Reel or spool"},
    {"torch", "Torch"},
    {"backup_torch", "Backup torch"},
    {"cutter", "Cutter"},
    {"compass", "Compass"},
    {"computer", "Dive computer"},
    {"reef_hook", "Reef hook"},
    {"whistle", "Whistle or air horn"},
    {"plb", "Personal locator beacon"},
    {"gloves", "Gloves"},
    {"hood", "Hood"},
    {"drysuit", "Drysuit"},
    {"line_markers", "Line markers"},
};
constexpr BriefingVocabularyEntry facilities[] = {
    {"parking", "Parking"},     {"toilets", "Toilets"},
    {"showers", "Showers"},     {"rinse_tank", "Rinse tank"},
    {"air_fills", "Air fills"}, {"nitrox_fills", "Nitrox fills"},
    {"food", "Food"},           {"shade", "Shade"},
};
constexpr BriefingVocabularyEntry phoneLabels[] = {
    {"dan", "DAN emergency hotline"},     {"coastguard", "Coastguard"}, {"hospital", "Hospital"},
    {"chamber", "Recompression chamber"}, {"police", "Police"},         {"dive_centre", "Dive centre"},
    {"emergency", "Emergency number"},
};
constexpr BriefingVocabularyEntry oxygenPlaces[] = {
    {"boat", "On the boat"},
    {"dive_centre", "At the dive centre"},
    {"car", "In the car"},
    {"shore", "On the shore"},
};
// The text is the web address of the licence, without a scheme; the last row has none. These codes
// contain hyphens and dots, and vocabularyLocalizationKey replaces only the hyphens.
constexpr BriefingVocabularyEntry licences[] = {
    {"public_domain", "Public domain (CC0)", "creativecommons.org/publicdomain/zero/1.0"},
    {"CC-BY-4.0", "CC BY 4.0", "creativecommons.org/licenses/by/4.0"},
    {"CC-BY-SA-4.0", "CC BY-SA 4.0", "creativecommons.org/licenses/by-sa/4.0"},
    {"CC-BY-NC-4.0", "CC BY-NC 4.0", "creativecommons.org/licenses/by-nc/4.0"},
    {"CC-BY-NC-SA-4.0", "CC BY-NC-SA 4.0", "creativecommons.org/licenses/by-nc-sa/4.0"},
    {"CC-BY-ND-4.0", "CC BY-ND 4.0", "creativecommons.org/licenses/by-nd/4.0"},
    {"all_rights_reserved", "All rights reserved"},
};
constexpr BriefingVocabularyEntry seaStates[] = {
    {"calm", "Calm"},
    {"slight", "Slight"},
    {"moderate", "Moderate"},
    {"rough", "Rough"},
};
constexpr BriefingVocabularyEntry weather[] = {
    {"sun", "Sunny"}, {"cloud", "Cloudy"}, {"rain", "Rain"},
    {"wind", "Wind"}, {"fog", "Fog"},      {"storm", "Storm"},
};
constexpr BriefingVocabularyEntry diveTypes[] = {
    {"guided", "Guided"}, {"buddy", "Buddy dive"}, {"drift", "Drift"},
    {"deep", "Deep"},     {"night", "Night"},      {"training", "Training"},
};

// A table can be found and exported only once it is listed here. The name is the host's key and
// also part of every localization key, so renaming one orphans its translations. Names must
// differ, because findVocabulary stops at the first match. The spans take their length from the
// arrays, so a row added to a table needs no change here.
constexpr BriefingVocabulary vocabularies[] = {
    {"site_types", siteTypes},
    {"certifications", certifications},
    {"specialties", specialties},
    {"current_strengths", currentStrengths},
    {"visibility_bands", visibilityBands},
    {"directions", directions},
    {"hazards", hazards},
    {"entry_methods", entryMethods},
    {"route_directions", routeDirections},
    {"hand_signals", handSignals},
    {"light_signals", lightSignals},
    {"recall_signals", recallSignals},
    {"contingencies", contingencies},
    {"local_rules", localRules},
    {"equipment", equipment},
    {"facilities", facilities},
    {"phone_labels", phoneLabels},
    {"oxygen_places", oxygenPlaces},
    {"licences", licences},
    {"sea_states", seaStates},
    {"weather", weather},
    {"dive_types", diveTypes},
};
// Needs the vocabulary too, since an entry doesn't know which table it belongs to and the key is
// built from both.
std::string titleOf(const BriefingVocabulary& vocabulary, const BriefingVocabularyEntry& entry) {
    return localizedOrFallback(vocabularyLocalizationKey(vocabulary.name, entry.code), entry.title);
}

std::string textOf(const BriefingVocabulary& vocabulary, const BriefingVocabularyEntry& entry) {
    // The suffix is added after the key has been put in capitals, so it has to be in capitals
    // itself. The advice for "sharp" among the hazards is under BRIEFING_VOC_HAZARDS_SHARP_TEXT.
    return localizedOrFallback(
        vocabularyLocalizationKey(vocabulary.name, entry.code)->stringByAppendingString("_TEXT"), entry.text);
}
} // namespace

std::span<const BriefingVocabulary> briefingVocabularies() {
    // A view of the static array: callers may keep it, and pointers into it, without owning
    // anything.
    return vocabularies;
}

const BriefingVocabulary* findVocabulary(std::string_view name) {
    // Compares the whole name, with its case. For an array the search returns a plain pointer, and
    // the one past the end must become null, as it points at no vocabulary.
    const auto* found = std::ranges::find(vocabularies, name, &BriefingVocabulary::name);
    return found == std::end(vocabularies) ? nullptr : found;
}

// An unknown vocabulary and an unknown code give the same null, so a caller can't tell which of
// the two was missing.
const BriefingVocabularyEntry* findVocabularyEntry(std::string_view name, std::string_view code) {
    const BriefingVocabulary* vocabulary = findVocabulary(name);
    if (!vocabulary)
        return nullptr;
    const auto found = std::ranges::find(vocabulary->entries, code, &BriefingVocabularyEntry::code);
    // The iterator of a span need not be a pointer, so it is turned into one here. The test comes
    // first because end() must not be dereferenced.
    return found == vocabulary->entries.end() ? nullptr : &*found;
}

// Builds a new dictionary on each call, with the titles and advice looked up at that moment. Each
// vocabulary becomes an array, which keeps the rows in the order of the table.
NN<BaseDictionary> vocabulariesDictionary() {
    const auto answer = makeObject<BaseDictionary>();
    for (const BriefingVocabulary& vocabulary : vocabularies) {
        // Lets go of the temporary objects of each vocabulary before the next one starts, so they
        // don't pile up over all the tables. The answer is made outside the pool because it has to
        // outlive it.
        const BaseAutoreleasePool pool;
        const auto entries = makeObject<BaseArray>();
        for (const BriefingVocabularyEntry& entry : vocabulary.entries) {
            const auto row = BaseDictionary::dictionaryWithKeysAndValues({
                {"code", BaseString::stringWithText(entry.code)},
                {"title", BaseString::stringWithText(titleOf(vocabulary, entry))},
            });
            // The English advice decides whether the row has a "text" at all. A translation alone,
            // for an entry whose English text is empty, doesn't reach the host.
            if (!entry.text.empty())
                row->setObjectForKey(BaseString::stringWithText(textOf(vocabulary, entry)), "text");
            // Set for every row, so entries without a number pass NAN on to setDoubleForKey.
            row->setDoubleForKey(entry.value, "value");
            entries->addObject(row);
        }
        answer->setObjectForKey(entries, BaseString::stringWithText(vocabulary.name));
    }
    return answer;
}

std::string vocabularyTitle(std::string_view name, std::string_view code) {
    const BriefingVocabularyEntry* entry = findVocabularyEntry(name, code);
    // An entry was found, so its vocabulary exists and the second search can't return null. The
    // same holds in vocabularyText.
    return entry ? titleOf(*findVocabulary(name), *entry) : std::string(code);
}

// Unlike a title, advice for an unknown code comes back empty, since the code itself would make no
// sense as advice.
std::string vocabularyText(std::string_view name, std::string_view code) {
    const BriefingVocabularyEntry* entry = findVocabularyEntry(name, code);
    return entry ? textOf(*findVocabulary(name), *entry) : std::string();
}

// Keeps the order of the codes, and repeats a title if its code is repeated. With ", " as the
// separator, the site types "reef", "" and "my bay" give "Reef, my bay" in English: the blank one
// is dropped and the unknown one stands for itself.
std::string vocabularyTitlesJoined(std::string_view name, const PN<BaseArray>& codes,
                                   std::string_view separator) {
    std::string joined;
    for (const NN<BaseString>& code : BaseArray::strings(codes)) {
        // Trimming serves only this test. The lookup below gets the text as it was stored, with
        // any spaces around it.
        if (code->stringByTrimmingWhitespace()->text().empty())
            continue;
        // The separator goes before a title and only when something is already there, so skipped
        // codes leave no stray separators at either end.
        joined += joined.empty() ? "" : separator;
        joined += vocabularyTitle(name, code->text());
    }
    return joined;
}

// Matches exactly, with case and spaces. Rows are tried in table order and the first that fits in
// any of the three ways wins; the localized title is looked up only when the code and the English
// title have both failed. The result is a view of the table's own code, not of the caller's text,
// so it may outlive that text.
std::string_view vocabularyCodeForText(std::string_view name, std::string_view text) {
    if (const BriefingVocabulary* vocabulary = findVocabulary(name))
        for (const BriefingVocabularyEntry& entry : vocabulary->entries)
            if (entry.code == text || entry.title == text || titleOf(*vocabulary, entry) == text)
                return entry.code;
    return {};
}

// For "licences" and "CC-BY-4.0" the key is BRIEFING_VOC_LICENCES_CC_BY_4.0: letters become
// capitals, hyphens become underscores and the dot stays. Codes of one vocabulary that differ only
// in case, or in a hyphen against an underscore, would share a key and so a translation.
NN<BaseString> vocabularyLocalizationKey(std::string_view name, std::string_view code) {
    std::string key = "BRIEFING_VOC_" + std::string(name) + "_" + std::string(code);
    // Changes only the letters a to z, by arithmetic and not by locale, so the key is the same
    // whatever language the user has set.
    for (char& character : key)
        character = character == '-'                       ? '_'
                    : character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A')
                                                           : character;
    return BaseString::stringWithText(key);
}
