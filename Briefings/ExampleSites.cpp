/*
 * Builds example dive sites from a table of literals: sizes, texts and small JSON documents. A
 * lookup by key finds the entry, puts the localized texts into its JSON, shapes a seabed, encodes
 * it into a sketch, and joins sketch and record in a fresh SiteBriefing, whose dictionary is
 * handed out. The listing does this for each entry in turn and adds name and summary for display.
 * The table is constant and shared, while the dictionaries are built on each call, so changing a
 * returned site leaves the table as it is.
 */
#include "Briefings/ExampleSites.h"

#include "Briefings/SiteBriefing.h"
#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "Sketch/SeabedBrush.h"
#include "Sketch/SketchChecks.h"
#include "Sketch/SketchScene.h"

#include <algorithm>

namespace {
// A polygon of the seabed that gets one nature, laid over what the template left there. In the bay
// the seagrass spans x 88 to 152 and y 78 to 120 on a plan of 240 by 160.
struct NatureFill {
    SeabedNature nature;
    PlanPoints outline;
};

// In the JSON a text such as "$POI_1" stands for that text in the user's language.
struct ExampleSite {
    // Both the argument of makeExampleSite and the "id" in the list. It is not the name of the
    // template: the wreck has the key "wreck" but the template "wreck_sand".
    std::string_view key;
    std::string_view tag; // within the keys of the texts
    // Field name first, English text second. NAME must be there, as makeExampleSite asks for it;
    // the other fields matter where the JSON below has their placeholder. A placeholder without a
    // pair here would stay in the site as it stands.
    std::array<std::pair<std::string_view, std::string_view>, 5> texts;
    // Width and height span the plan in which the outlines and the points of the items lie.
    double width;
    double height;
    // Used twice: as the depth of the flat ground that the template then works on, and as the
    // "bottom" of the sketch. It need not equal the depth in the parameters: the wreck has 32 here
    // and 30 there.
    double bottom;
    std::string_view climate;
    std::string_view seabedTemplate;
    // A JSON object whose keys depend on the template: the reef wall gives "top" and "foot", the
    // bay "depth" and "width".
    std::string_view templateParameters;
    // Applied in this order after the template; with none, the ground stays as the template made
    // it.
    std::vector<NatureFill> fills;
    // A JSON array. A label names the "id" of another item as its "anchor", so the two must change
    // together. The corners of a route carry the depth as their third number: [84, 95, 26] is 26 m
    // down.
    std::string_view items;
    // A JSON object with keys that the constructor of SiteBriefing does not set. It has to agree
    // with the items: the "n" of a point of interest is that of its symbol, and "max_depth" must
    // cover the deepest corner of the route, such as 28 for the reef wall, whose route goes down
    // to 26.
    std::string_view record;
};

// Built at the first call and kept until the program ends, so references into it stay valid. The
// order of the entries is the order in which the list shows them.
const std::vector<ExampleSite>& exampleSites() {
    static const std::vector<ExampleSite> examples{
        {"reef_wall",
         "REEF_WALL",
         {{{"NAME", "Example: reef wall"},
           {"DESCRIPTION",
            "A reef top at 6 m, then a wall down to 26 m and a slope to the sand. Dived with the current "
            "from the mooring to the pick-up, the wall on the left shoulder."},
           {"POI_1", "The arch"},
           {"POI_2", "Cleaning station"},
           {"ROUTE", "Along the wall with the current"}}},
         220,
         160,
         34,
         "tropical",
         "reef_wall",
         R"({"top": 6, "foot": 26, "bottom": 34, "wall": 8, "slope": 40, "heading": 180, "y": 110})",
         {},
         R"([{"id": "mooring", "type": "symbol", "kind": "mooring", "point": [60, 132]},
             {"id": "entry", "type": "symbol", "kind": "entry", "point": [60, 124]},
             {"id": "pick_up", "type": "symbol", "kind": "pick_up", "point": [172, 132]},
             {"id": "hazard", "type": "symbol", "kind": "hazard", "point": [70, 138]},
             {"id": "current", "type": "symbol", "kind": "current", "point": [196, 40], "rotation": 90},
             {"id": "route", "type": "route", "arrows": true, "points": [[60, 120, 5], [60, 108, 5], [61, 101, 23],
                 [84, 95, 26], [108, 100, 23], [140, 103, 16], [166, 104, 10], [172, 108, 5], [172, 126, 5]]},
             {"id": "arch", "type": "symbol", "kind": "swim_through", "point": [62, 105]},
             {"id": "poi1", "type": "symbol", "kind": "poi", "n": 1, "point": [70, 105]},
             {"id": "poi2", "type": "symbol", "kind": "poi", "n": 2, "point": [108, 103.5]},
             {"id": "coral", "type": "symbol", "kind": "coral", "point": [112, 120]},
             {"id": "turtle", "type": "symbol", "kind": "turtle", "point": [130, 108]},
             {"id": "barracuda", "type": "symbol", "kind": "barracuda", "point": [184, 60]},
             {"id": "shark", "type": "symbol", "kind": "shark", "point": [28, 36]},
             {"id": "label_wall", "type": "label", "anchor": "poi1", "text": "$POI_1"},
             {"id": "label_station", "type": "label", "anchor": "poi2", "text": "$POI_2"}])",
         R"({"description": "$DESCRIPTION", "tags": ["reef", "wall", "drift"], "access": "boat",
             "depth": {"min": 6, "max": 30}, "level": {"certification": "advanced_30", "specialties": ["drift"]},
             "typical_conditions": {"current_strength": "moderate", "visibility_band": "20_30"},
             "hazards": [{"code": "current", "severity": 2}, {"code": "boat_traffic", "severity": 2},
                 {"code": "depth", "severity": 1}],
             "entries_exits": [{"kind": "entry", "methods": ["back_roll"]}, {"kind": "exit", "methods": ["rib_pick_up"]}],
             "routes": [{"id": "route", "name": "$ROUTE", "direction_code": "with_current", "max_depth": 28,
                 "duration": 2700}],
             "points_of_interest": [{"n": 1, "name": "$POI_1", "depth": 20}, {"n": 2, "name": "$POI_2", "depth": 24}],
             "equipment_required": ["dsmb", "reel", "computer"]})"},
        {"wreck",
         "WRECK",
         {{{"NAME", "Example: wreck on sand"},
           {"DESCRIPTION",
            "A cargo ship upright on a sand bottom at 30 m, broken in two behind the bridge. Down the shot "
            "line to the deck, round the hull clockwise, back up the line."},
           {"POI_1", "The bow"},
           {"POI_2", "The propeller"},
           {"ROUTE", "Round the hull"}}},
         200,
         140,
         32,
         "tropical",
         "wreck_sand",
         R"({"depth": 30, "angle": 2, "heading": 0})",
         {},
         R"([{"id": "hull", "type": "object", "kind": "hull", "point": [100, 70], "depth": 30, "height": 9, "length": 80,
                 "width": 14, "heading": 70, "sections": [{"from": 0, "to": 0.6, "list": 8},
                     {"from": 0.6, "to": 1, "gap": 6, "list": 30}]},
             {"id": "boiler", "type": "object", "kind": "cylinder", "point": [72, 90], "depth": 30, "height": 4, "width": 5},
             {"id": "shot_line", "type": "symbol", "kind": "shot_line", "point": [60, 60]},
             {"id": "entry", "type": "symbol", "kind": "entry", "point": [60, 68]},
             {"id": "route", "type": "route", "arrows": true, "points": [[60, 60, 5], [60, 60, 21], [55, 57, 27],
                 [55, 63, 27], [63, 71, 26], [143, 99, 24], [153, 89, 24], [150, 74, 22], [69, 45, 19], [60, 44, 18],
                 [60, 60, 18], [60, 60, 5]]},
             {"id": "poi1", "type": "symbol", "kind": "poi", "n": 1, "point": [140, 84]},
             {"id": "poi2", "type": "symbol", "kind": "poi", "n": 2, "point": [58, 56]},
             {"id": "hazard", "type": "symbol", "kind": "hazard", "point": [118, 58]},
             {"id": "current", "type": "symbol", "kind": "current", "point": [180, 120], "rotation": 90},
             {"id": "school", "type": "symbol", "kind": "school", "point": [112, 102]},
             {"id": "moray", "type": "symbol", "kind": "moray", "point": [92, 74]},
             {"id": "label_bow", "type": "label", "anchor": "poi1", "text": "$POI_1"},
             {"id": "label_propeller", "type": "label", "anchor": "poi2", "text": "$POI_2"}])",
         R"({"description": "$DESCRIPTION", "tags": ["wreck"], "access": "boat", "depth": {"min": 18, "max": 30},
             "level": {"certification": "advanced_30", "specialties": ["deep"]},
             "typical_conditions": {"current_strength": "light", "visibility_band": "10_20"},
             "hazards": [{"code": "depth", "severity": 2}, {"code": "entanglement", "severity": 2},
                 {"code": "sharp", "severity": 1}],
             "entries_exits": [{"kind": "both", "methods": ["shot_line"]}],
             "routes": [{"id": "route", "name": "$ROUTE", "direction_code": "clockwise", "max_depth": 30,
                 "duration": 2100}],
             "points_of_interest": [{"n": 1, "name": "$POI_1", "depth": 24}, {"n": 2, "name": "$POI_2", "depth": 29}],
             "equipment_required": ["torch", "cutter", "dsmb", "computer"]})"},
        {"shore_bay",
         "SHORE_BAY",
         {{{"NAME", "Example: shore dive in a bay"},
           {"DESCRIPTION",
            "A sheltered bay from the beach: a seagrass meadow at 6 m, the rocks on the east side down to "
            "15 m. Out along the rocks and back across the meadow."},
           {"POI_1", "Seagrass meadow"},
           {"POI_2", "The rocks"},
           {"ROUTE", "Out along the rocks, back over the meadow"}}},
         240,
         160,
         20,
         "temperate",
         "bay",
         R"({"depth": 29, "width": 130, "heading": 180, "y": 30})",
         {{SeabedNature::Seagrass, {{88, 120}, {152, 120}, {150, 78}, {90, 80}}},
          {SeabedNature::Rock, {{136, 68}, {164, 74}, {168, 4}, {134, 2}}}},
         R"([{"id": "parking", "type": "symbol", "kind": "parking", "point": [120, 154]},
             {"id": "flag", "type": "symbol", "kind": "flag", "point": [136, 144]},
             {"id": "entry", "type": "symbol", "kind": "entry", "point": [120, 136]},
             {"id": "route", "type": "route", "arrows": true, "points": [[120, 132, 1], [132, 100, 4], [148, 68, 6],
                 [148, 32, 10], [138, 12, 13], [128, 40, 10], [118, 90, 5], [118, 128, 1]]},
             {"id": "poi1", "type": "symbol", "kind": "poi", "n": 1, "point": [112, 96]},
             {"id": "poi2", "type": "symbol", "kind": "poi", "n": 2, "point": [146, 30]},
             {"id": "hazard", "type": "symbol", "kind": "hazard", "point": [120, 12]},
             {"id": "octopus", "type": "symbol", "kind": "octopus", "point": [154, 48]},
             {"id": "nudibranch", "type": "symbol", "kind": "nudibranch", "point": [102, 114]},
             {"id": "label_meadow", "type": "label", "anchor": "poi1", "text": "$POI_1"},
             {"id": "label_rocks", "type": "label", "anchor": "poi2", "text": "$POI_2"}])",
         R"({"description": "$DESCRIPTION", "tags": ["reef", "shore"], "access": "shore", "depth": {"min": 3, "max": 18},
             "level": {"certification": "open_water_18"},
             "typical_conditions": {"current_strength": "none", "visibility_band": "5_10", "tide_dependent": true},
             "hazards": [{"code": "surge", "severity": 1}, {"code": "urchins", "severity": 1},
                 {"code": "boat_traffic", "severity": 2}],
             "entries_exits": [{"kind": "both", "methods": ["beach"]}],
             "routes": [{"id": "route", "name": "$ROUTE", "direction_code": "out_and_back", "max_depth": 15,
                 "duration": 3000}],
             "points_of_interest": [{"n": 1, "name": "$POI_1", "depth": 6}, {"n": 2, "name": "$POI_2", "depth": 12}],
             "equipment_required": ["dsmb", "compass"], "facilities_list": ["parking", "showers"],
             "local_rules_list": ["no_collecting"]})"},
    };
    return examples;
}

// Tag and field make the localization key: "REEF_WALL" and "POI_1" give
// "BRIEFING_EXAMPLE_REEF_WALL_POI_1". The English text of the table serves as the fallback. The
// field must be one of the names in `texts`, since the result of the search is read at once.
std::string exampleText(const ExampleSite& example, std::string_view field) {
    const auto& [name, english] =
        *std::ranges::find(example.texts, field, &std::pair<std::string_view, std::string_view>::first);
    const std::string key = "BRIEFING_EXAMPLE_" + std::string(example.tag) + "_" + std::string(name);
    return localizedOrFallback(BaseString::stringWithText(key), english);
}

// Works on the JSON as text and parses it only when the translations are in, so the same way
// serves items, record and template parameters; JSON without placeholders is parsed unchanged. The
// result is an array or a dictionary, whichever the JSON holds, and callers that need a dictionary
// cast it.
PN<BaseObject> parsed(const ExampleSite& example, std::string_view json) {
    std::string text(json);
    for (const auto& [field, english] : example.texts) {
        // The quotes are part of the placeholder. So only a string that consists of "$POI_1" alone
        // is replaced, and the closing quote keeps it from matching the start of a longer name
        // such as "$POI_10".
        const std::string placeholder = "\"$" + std::string(field) + "\"";
        // The JSON form of the text brings its own quotes and escapes, which make up for the
        // quotes replaced below and keep a quote within a translation from ending the string
        // early.
        const NN<BaseString> quoted = BaseObject::toStringWithFormat(
            BaseString::stringWithText(exampleText(example, field)), TextFormat::hostJSON);
        // Replaces the placeholder however often it occurs; each search goes on from the last
        // place instead of the beginning.
        for (size_t at = text.find(placeholder); at != std::string::npos; at = text.find(placeholder, at))
            text.replace(at, placeholder.size(), quoted->text());
    }
    return JSONParser::parseString(BaseString::stringWithText(text));
}

// The grid is shaped apart from the sketch and gets into it only through `encode`. Template, fills
// and look must therefore be done before the keys are set: a later change to the grid would not
// reach the sketch.
NN<BaseDictionary> exampleSketch(const ExampleSite& example) {
    const NN<BaseDictionary> sketch = makeNewSketch(example.width, example.height);
    SeabedGrid seabed = SeabedGrid::makeFromSketch(sketch);
    // The order counts: level ground first, then the template, then the fills, so that within
    // their outlines the fills have the last word on the nature.
    seabed.applyTemplate("flat"_S, BaseDictionary::dictionaryWithKeysAndValues({{"depth", example.bottom}}));
    seabed.applyTemplate(BaseString::stringWithText(example.seabedTemplate),
                         asBaseDictionary(parsed(example, example.templateParameters)));
    for (const NatureFill& fill : example.fills)
        seabed.applyBrush({.op = SeabedBrush::Fill, .points = fill.outline, .nature = fill.nature});
    seabed.look = SeabedLook::Smooth;
    sketch->setObjectsForKeys({{"bottom", example.bottom},
                               {"climate", BaseString::stringWithText(example.climate)},
                               {"seabed", seabed.encode()},
                               {"items", parsed(example, example.items)}});
    return sketch;
}
} // namespace

// Each call goes through the constructor of SiteBriefing, which sets the format, the time stamps
// and a new identifier, so two calls for "wreck" give two sites with different ids. The key is
// compared as it stands, capitals included. A null key matches no entry and ends like an unknown
// one.
PN<BaseDictionary> makeExampleSite(const PN<BaseString>& key) {
    const auto& examples = exampleSites();
    const auto example =
        std::ranges::find_if(examples, [&](const ExampleSite& one) { return key && key->text() == one.key; });
    if (example == examples.end())
        return nullptr;
    const auto site = makeObject<SiteBriefing>(BaseString::stringWithText(exampleText(*example, "NAME")));
    // A site can have several sketches, so even a single one goes into an array.
    site->record()->setObjectForKey(BaseArray::arrayWithObjects({exampleSketch(*example)}), "sketches");
    // Joins the keys of the JSON to those that are already set. No example has "id", "name" or
    // "sketches" in its record, so the two sets do not meet; keep it so when adding a site.
    site->record()->addEntriesFromDictionary(asBaseDictionary(parsed(*example, example->record)));
    // The plain dictionary goes out, not the SiteBriefing around it. Whoever needs its methods
    // wraps it again, as the tests do with fromDictionary.
    return site->record();
}

// Name and summary are read back from the finished site, so the list shows the same localized
// texts as the site itself. The keys come from the table, so makeExampleSite finds each of them
// and does not return null here.
NN<BaseArray> listExampleSites() {
    const auto list = makeObject<BaseArray>();
    for (const ExampleSite& example : exampleSites()) {
        // One pool for each turn, so that the temporary objects of one site, with its parsed JSON
        // and its grid, need not pile up until the last site is done. The list is made before the
        // loop and outlives the pools.
        const BaseAutoreleasePool pool;
        const NN<BaseString> key = BaseString::stringWithText(example.key);
        const PN<BaseDictionary> site = makeExampleSite(key);
        list->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"id", key},
             {"name", BaseDictionary::objectForKey(site, "name")},
             {"summary", BaseDictionary::objectForKey(site, "description")},
             {"site", site}}));
    }
    return list;
}
