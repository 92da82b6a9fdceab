/*
 * Turns the site and briefing records into the table of sections that is printed.
 * SectionsTable::build walks the list from briefingSectionsForSite, lets a method for each kind of
 * section fill a SectionRows, and adds the free texts that both records hold for that section.
 * Sections that end up without rows are dropped, and a group's heading goes to the first section
 * that remains. Coded values are turned into titles through the vocabulary, while free text is
 * taken as it was written.
 */
#include "Briefings/BriefingSections.h"
#include "Briefings/BriefingVocabulary.h"
#include "Briefings/DiveBriefingToPDF.h"
#include "Core/Utility/BaseAutoreleasePool.h"

#include <algorithm>

using namespace BriefingTexts;

namespace {
constexpr size_t longestParagraph = 1200; // bytes; a row of a table can't be broken between two pages

struct NamedText {
    std::string_view id;
    std::string_view english;
};
// The header is missing because build skips it. An id without an entry is shown as the id itself.
constexpr NamedText sectionTitles[] = {
    {"overview", "The site"},
    {"conditions", "Conditions"},
    {"hazards", "Hazards"},
    {"team", "Team and roles"},
    {"entry_exit", "Entry and exit"},
    {"plan", "Dive plan"},
    {"gas_deco", "Gas and decompression"},
    {"signals", "Signals"},
    {"emergency", "Emergency"},
    {"environment", "Environment and local rules"},
    {"logistics", "Equipment and logistics"},
    {"pre_dive_check", "Pre-dive check"},
    {"post_dive", "After the dive"},
};
// The ids must equal the codes in the presets and in a briefing's "pre_dive_check"; a code that
// isn't here gives no row.
constexpr NamedText preDiveChecks[] = {
    {"BWRAF", "BCD, Weights, Releases, Air, Final OK"},
    {"BAR", "Buoyancy, Air, Releases"},
    {"START", "S-drill, Team, Air, Route, Tables"},
    {"GUE", "Goal, Unified team, Equipment, Exposure, Decompression, Gas, Environment"},
};

std::string sectionTitle(std::string_view id) {
    const auto* found = std::ranges::find(sectionTitles, id, &NamedText::id);
    return localizedWithSuffix("BRIEFING_SECTION_", id,
                               found == std::end(sectionTitles) ? id : found->english);
}

// NAN marks a missing number, as 0 can be a real depth or temperature. Test the result with
// std::isnan, since NAN isn't equal even to itself.
double numberOf(const PN<BaseDictionary>& record, KeyRef key, double defaultValue = NAN) {
    return BaseDictionary::numberForKey(record, key, defaultValue);
}

// The rows of one section.
class SectionRows {
public:
    // A label and its value; nothing when there is no value.
    void add(std::string_view label, std::string_view value) {
        // A value of nothing but blanks counts as none, though a value that is kept is stored
        // untrimmed.
        if (!trimmed(value).empty())
            addAlways(label, value);
    }
    void addAlways(std::string_view label, std::string_view value) { items_->addObject(row({label, value})); }
    // What has a name is told even when nothing else is known of it.
    void addNamed(std::string_view name, std::string_view usualLabel, std::string_view value) {
        return name.empty() ? add(usualLabel, value) : addAlways(name, value);
    }

    // Each line of the text becomes a row of its own, and a line over the limit is cut into
    // several.
    void addParagraphs(std::string_view text) {
        for (const auto& line :
             BaseStringArray::items(BaseString::stringWithText(text)->componentsSeparatedByString("\n")))
            for (const std::string& part : partsOf(line->text(), longestParagraph))
                texts_->addObject(row({part}));
    }

    bool isEmpty() const { return BaseArray::count(items_) == 0 && BaseArray::count(texts_) == 0; }
    // An empty list leaves no key behind, so the section has "item" or "text" just where there are
    // rows for it.
    void storeIn(const NN<BaseDictionary>& section) const {
        if (BaseArray::count(items_) > 0)
            section->setObjectForKey(items_, "item");
        if (BaseArray::count(texts_) > 0)
            section->setObjectForKey(texts_, "text");
    }

private:
    // The const fixes which array is held, not what is in it; the methods above go on adding to
    // it.
    const Owned<BaseArray> items_ = makeObject<BaseArray>();
    const Owned<BaseArray> texts_ = makeObject<BaseArray>();
};

// Keeps references to the caller's two pointers, not copies of them, so an object must not outlive
// the arguments it was made from.
class SectionsTable {
public:
    using Layout = DiveBriefingToPDF::Layout;

    SectionsTable(const PN<BaseDictionary>& site, const PN<BaseDictionary>& briefing, Units units,
                  Layout layout)
        : site_(site), briefing_(briefing), sections_(BaseDictionary::dictionaryForKey(site, "sections")),
          units_(units), layout_(layout) {}

    NN<BaseArray> build() const {
        const auto table = makeObject<BaseArray>();
        std::string lastGroup;
        for (const auto& entry : BaseArray::dictionaries(briefingSectionsForSite(sections_))) {
            // Temporary objects made for one section are released before the next begins. What
            // must last longer is held by the table or, like lastGroup, is a plain string.
            const BaseAutoreleasePool pool;
            const std::string id(BaseDictionary::stringForKey(entry, "id")->text());
            if (id == "header")
                continue;
            SectionRows rows;
            addRows(id, BaseDictionary::boolForKey(entry, "custom"), rows);
            // Any section can have extra text under its id, built-in or not. The site's text comes
            // before the briefing's, and both come after the paragraphs of the section's own
            // method.
            for (const PN<BaseDictionary>& record : {site_, briefing_})
                rows.addParagraphs(textOf(BaseDictionary::dictionaryForKey(record, "texts"), argument(id)));
            // This stands before the group is noted, so an empty section doesn't use up the
            // heading. If "safety" begins with hazards and the site has none, the heading moves on
            // to conditions.
            if (rows.isEmpty())
                continue;

            const auto section = makeObject<BaseDictionary>();
            const std::string group = textOf(entry, "group");
            // The heading is set where the group changes. A site's order can pull a group apart,
            // and then its heading appears again at the later part.
            if (!group.empty() && group != lastGroup) {
                const std::string upperCase(argument(group)->uppercaseString()->text());
                section->setObjectForKey(singleCell(localizedWithSuffix("BRIEFING_GROUP_", group, upperCase)),
                                         "group");
            }
            // An empty group is noted too, so a section without a group ends the one before it.
            lastGroup = group;
            const PN<BaseString> title =
                BaseDictionary::stringForKey(entry, "title"); // of the site's own sections
            // A title in the entry is used as it is; without one the title is looked up by the id.
            section->setObjectsForKeys(
                {{"title", singleCell(title ? std::string(title->text()) : sectionTitle(id))},
                 {"section_id", argument(id)},
                 {"spacer", singleCell("")}});
            rows.storeIn(section);
            table->addObject(section);
        }
        return table;
    }

private:
    void addRows(std::string_view id, bool isCustom, SectionRows& rows) const {
        // Pairs each id with the method that fills its rows. "gas_deco" has none, so that section
        // appears only when one of the records has text for it.
        static constexpr std::pair<std::string_view, void (SectionsTable::*)(SectionRows&) const> builders[] =
            {
                {"overview", &SectionsTable::addOverview},
                {"conditions", &SectionsTable::addConditions},
                {"hazards", &SectionsTable::addHazards},
                {"team", &SectionsTable::addTeam},
                {"entry_exit", &SectionsTable::addEntries},
                {"plan", &SectionsTable::addRoutes},
                {"signals", &SectionsTable::addSignals},
                {"emergency", &SectionsTable::addEmergency},
                {"environment", &SectionsTable::addEnvironment},
                {"logistics", &SectionsTable::addLogistics},
                {"pre_dive_check", &SectionsTable::addPreDiveCheck},
                {"post_dive", &SectionsTable::addPostDive},
            };
        // The first match ends the search. The site's own sections never match, since
        // candidatesFor refuses built-in ids.
        for (const auto& [section, build] : builders)
            if (section == id)
                return (this->*build)(rows);
        // The entry carries just the id and the title, so the text is fetched from the site's
        // definition again.
        if (isCustom)
            for (const auto& custom : BaseDictionary::dictionariesForKey(sections_, "custom")) {
                const PN<BaseString> own = BaseDictionary::stringForKey(custom, "id");
                if (own && own->text() == id)
                    rows.addParagraphs(textOf(custom, "text"));
            }
    }

    void addOverview(SectionRows& rows) const {
        const PN<BaseDictionary> depth = BaseDictionary::dictionaryForKey(site_, "depth");
        const double least = numberOf(depth, "min"), greatest = numberOf(depth, "max");
        // A missing least depth counts as 0 in a range. With only a greatest depth of 18 the row
        // runs from 0 to 18; with only a least depth of 5 it reads "≥" and 5; with neither there
        // is no row.
        const std::string from = units_.length(std::isnan(least) ? 0 : least);
        if (!std::isnan(greatest))
            rows.add(localizedOrFallback("BRIEFING_DEPTH"_S, "Depth"),
                     from + " – " + units_.length(greatest));
        else if (!std::isnan(least))
            rows.add(localizedOrFallback("BRIEFING_DEPTH"_S, "Depth"), "≥ " + from);
        rows.add(localizedOrFallback("BRIEFING_SITE_TYPE"_S, "Type"), titlesOf("site_types", site_, "tags"));
        const PN<BaseDictionary> level = BaseDictionary::dictionaryForKey(site_, "level");
        const std::string certification = titleOf("certifications", level, "certification");
        // The coded certification wins; the free text is used when the code gives no title.
        rows.add(localizedOrFallback("BRIEFING_LEVEL"_S, "Level"),
                 certification.empty() ? textOf(level, "min_certification") : certification);
        rows.add(localizedOrFallback("BRIEFING_SPECIALTIES"_S, "Specialties"),
                 titlesOf("specialties", level, "specialties"));
        for (const auto& point : BaseDictionary::dictionariesForKey(site_, "points_of_interest")) {
            std::string label = textOf(point, "name");
            // A point with a number is labelled like "3 · Wreck", the form photoPlace uses too, so
            // a photo's caption can be matched to this row.
            if (asBaseNumber(BaseDictionary::objectForKey(point, "n")))
                label = format("%d · %S", BaseDictionary::intForKey(point, "n"), argument(label));
            if (const double metres = numberOf(point, "depth"); !std::isnan(metres))
                label += " (" + units_.length(metres) + ")";
            // A point is listed even without a description, since its label alone tells its
            // number, name and depth.
            rows.addAlways(label, textOf(point, "description"));
        }
        const std::string description = textOf(site_, "description");
        // Outside the slate, the description is left out when briefingDescriptionBesideSketch
        // gives the same text, so that it isn't told twice.
        if (layout_ == Layout::Slate || briefingDescriptionBesideSketch(site_) != trimmed(description))
            rows.addParagraphs(description);
    }

    void addConditions(SectionRows& rows) const {
        // These labels serve twice: first for coded values, further down for free text. A site
        // that has both gets two rows with the same label.
        const std::string current = localizedOrFallback("BRIEFING_CURRENT"_S, "Current");
        const std::string visibility = localizedOrFallback("BRIEFING_VISIBILITY"_S, "Visibility");
        const std::string water = localizedOrFallback("BRIEFING_WATER_TEMPERATURE"_S, "Water");
        const std::string season = localizedOrFallback("BRIEFING_BEST_SEASON"_S, "Best season");

        const PN<BaseDictionary> typical = BaseDictionary::dictionaryForKey(site_, "typical_conditions");
        std::string strength = titleOf("current_strengths", typical, "current_strength");
        // The note on the tide extends a known strength; without one it isn't shown.
        if (!strength.empty() && BaseDictionary::boolForKey(typical, "tide_dependent"))
            strength += ", " + localizedOrFallback("BRIEFING_TIDE_DEPENDENT"_S, "depends on the tide");
        rows.add(current, strength);
        rows.add(visibility, titleOf("visibility_bands", typical, "visibility_band"));
        // The key can hold a range or a text. The range is read here, the text further down.
        const PN<BaseDictionary> temperature = BaseDictionary::dictionaryForKey(typical, "temperature");
        const double coldest = numberOf(temperature, "min"), warmest = numberOf(temperature, "max");
        // Both ends are needed here, unlike the depth, where one is enough.
        if (!std::isnan(coldest) && !std::isnan(warmest))
            rows.add(water, units_.temperature(coldest) + " – " + units_.temperature(warmest));
        std::string months;
        for (const double month : BaseArray::numbers(BaseDictionary::arrayForKey(typical, "best_months")))
            if (month >= 1 && month < 13)
                append(months, monthName(static_cast<int>(month), false));
        rows.add(season, months);
        rows.add(localizedOrFallback("BRIEFING_EXPOSED_TO"_S, "Exposed to"),
                 titlesOf("directions", typical, "exposed_to"));
        rows.add(current, textOf(typical, "current"));
        rows.add(visibility, textOf(typical, "visibility"));
        rows.add(water, textOf(typical, "temperature"));
        rows.add(season, textOf(typical, "best_season"));
        rows.add(localizedOrFallback("BRIEFING_EXPOSURE"_S, "Exposure"), textOf(typical, "exposure"));

        // From here on the values are those of the briefing's day, with labels of their own to
        // keep them apart from the typical ones.
        const PN<BaseDictionary> today = BaseDictionary::dictionaryForKey(briefing_, "conditions");
        std::string slack;
        for (const double time : BaseArray::numbers(BaseDictionary::arrayForKey(today, "slack_times")))
            append(slack, briefingClockTime(briefing_, time, "%H:%M"), ", ");
        rows.add(localizedOrFallback("BRIEFING_SLACK"_S, "Slack water"), slack);
        rows.add(localizedOrFallback("BRIEFING_TIDES"_S, "Tides"), tides(today));
        rows.add(localizedOrFallback("BRIEFING_TODAY_CURRENT"_S, "Current today"),
                 titleOf("current_strengths", today, "current_strength"));
        rows.add(localizedOrFallback("BRIEFING_TODAY_VISIBILITY"_S, "Visibility today"),
                 titleOf("visibility_bands", today, "visibility_band"));
        rows.add(localizedOrFallback("BRIEFING_SEA_STATE"_S, "Sea"),
                 titleOf("sea_states", today, "sea_state"));
        // The two results can simply be joined because the key holds one form or the other.
        rows.add(localizedOrFallback("BRIEFING_WEATHER"_S, "Weather"),
                 titlesOf("weather", today, "weather") + textOf(today, "weather")); // a list or a text
        rows.addParagraphs(textOf(today, "notes"));
    }

    // Joins the tides in the order of the record. One without a kind or a time is left out, and a
    // kind other than "high_water" is told as low water.
    std::string tides(const PN<BaseDictionary>& today) const {
        std::string text;
        for (const auto& tide : BaseDictionary::dictionariesForKey(today, "tide_times")) {
            const std::string kind = textOf(tide, "kind");
            const double time = numberOf(tide, "time");
            if (!kind.empty() && !std::isnan(time))
                append(text,
                       (kind == "high_water" ? localizedOrFallback("BRIEFING_HIGH_WATER"_S, "High water")
                                             : localizedOrFallback("BRIEFING_LOW_WATER"_S, "Low water")) +
                           " " + briefingClockTime(briefing_, time, "%H:%M"));
        }
        const std::string source = textOf(today, "tide_source");
        // The source is added once, after all the times, and is dropped when there are no times
        // for it to explain.
        return text.empty() || source.empty() ? text : text + " (" + source + ")";
    }

    void addHazards(SectionRows& rows) const {
        constexpr std::string_view severities[] = {"low", "medium", "high"};
        for (const auto& hazard : BaseDictionary::dictionariesForKey(site_, "hazards")) {
            const std::string code = textOf(hazard, "code"), kind = textOf(hazard, "kind");
            std::string value = textOf(hazard, "text"), mitigation = textOf(hazard, "mitigation");
            // The site's own advice wins; the general text for the code fills in when there is
            // none. A hazard without a code gets no advice of that kind.
            if (mitigation.empty() && !code.empty())
                mitigation = vocabularyText("hazards", code);
            if (!mitigation.empty())
                append(value, "– " + mitigation, "\n");
            // The coded title comes first, then the free kind, then the general word, so the label
            // is never left to the value alone.
            std::string label = !code.empty()   ? vocabularyTitle("hazards", code)
                                : !kind.empty() ? kind
                                                : localizedOrFallback("BRIEFING_HAZARD"_S, "Hazard");
            if (const double severity = numberOf(hazard, "severity"); !std::isnan(severity)) {
                // Clamping keeps the index within the three words: 0 becomes 1, 2.7 becomes 2 and
                // 5 becomes 3. NAN has to be ruled out before, as converting it to int is
                // undefined.
                const auto level = static_cast<int>(std::clamp(severity, 1.0, 3.0));
                label +=
                    " (" +
                    localizedWithSuffix("BRIEFING_SEVERITY_", std::to_string(level), severities[level - 1]) +
                    ")";
            }
            // A hazard is listed even when nothing but its label is known.
            rows.addAlways(label, value);
        }
    }

    void addTeam(SectionRows& rows) const {
        rows.add(localizedOrFallback("BRIEFING_BRIEFER"_S, "Briefer"), textOf(briefing_, "briefer"));
        rows.add(localizedOrFallback("BRIEFING_DIVE_TYPE"_S, "Dive"),
                 titlesOf("dive_types", briefing_, "dive_types"));
        // The count is tested here because add would accept "0" as a value.
        if (const size_t divers = BaseDictionary::dictionariesForKey(briefing_, "roster").size(); divers > 0)
            rows.add(localizedOrFallback("BRIEFING_DIVERS"_S, "Divers"), std::to_string(divers));
    }

    void addEntries(SectionRows& rows) const {
        for (const auto& entry : BaseDictionary::dictionariesForKey(site_, "entries_exits")) {
            const std::string methods = titlesOf("entry_methods", entry, "methods"),
                              method = textOf(entry, "method");
            std::string label = method.empty() ? localizedOrFallback("BRIEFING_ENTRY"_S, "Entry") : method;
            std::string value = textOf(entry, "text");
            // Without a method in the site's own words, the coded methods become the label. With
            // one, they move to the front of the value: "Giant stride" and "Mind the ladder" give
            // "Giant stride. Mind the ladder". With neither, the label is the general word for an
            // entry.
            if (!methods.empty() && method.empty())
                label = methods;
            else if (!methods.empty())
                value = value.empty() ? methods : methods + ". " + value;
            rows.addAlways(label, value);
        }
    }

    void addRoutes(SectionRows& rows) const {
        for (const auto& route : BaseDictionary::dictionariesForKey(site_, "routes")) {
            std::string value;
            // Each part that isn't empty ends with a full stop and a blank, so the description can
            // follow directly. A depth and a duration give two short sentences ahead of it.
            const auto addSentence = [&value](const std::string& text) {
                value += text.empty() ? text : text + ". ";
            };
            if (const double depth = numberOf(route, "max_depth"); !std::isnan(depth))
                addSentence(localizedOrFallback("BRIEFING_MAX_DEPTH"_S, "Max depth") + " " +
                            units_.length(depth));
            if (const double duration = numberOf(route, "duration"); !std::isnan(duration))
                addSentence(Units::duration(duration));
            // Both the coded direction and the free one are told here, whereas slateRoutes picks
            // one of them.
            addSentence(titleOf("route_directions", route, "direction_code"));
            addSentence(textOf(route, "direction"));
            // A route with a name is listed even if nothing else is known; one without needs some
            // value.
            rows.addNamed(textOf(route, "name"), localizedOrFallback("BRIEFING_ROUTE"_S, "Route"),
                          value + textOf(route, "description"));
        }
    }

    void addSignals(SectionRows& rows) const {
        for (const auto& signal : BaseDictionary::stringsForKey(site_, "signals"))
            rows.addParagraphs("• " + vocabularyTitle("hand_signals", signal->text()));
        // The hand signals are paragraphs, while these two are labelled rows, so they end up in
        // different lists.
        rows.add(localizedOrFallback("BRIEFING_LIGHT_SIGNALS"_S, "Light signals"),
                 titlesOf("light_signals", site_, "light_signals"));
        rows.add(localizedOrFallback("BRIEFING_RECALL"_S, "Recall"),
                 titlesOf("recall_signals", site_, "recall_signals"));
    }

    void addEmergency(SectionRows& rows) const {
        for (const auto& contingency : BaseDictionary::dictionariesForKey(site_, "contingencies")) {
            const std::string code = textOf(contingency, "code"), text = textOf(contingency, "text");
            // The code gives the name of the row, and also its text when the site wrote none.
            // Without a code or a text there is no row.
            rows.addNamed(titleOf("contingencies", contingency, "code"),
                          localizedOrFallback("BRIEFING_CONTINGENCY"_S, "Contingency"),
                          text.empty() && !code.empty() ? vocabularyText("contingencies", code) : text);
        }
        const PN<BaseDictionary> emergency = BaseDictionary::dictionaryForKey(site_, "emergency");
        for (const auto& phone : BaseDictionary::dictionariesForKey(emergency, "phones")) {
            // The coded label is tried first here, then the free one, then the general word. A
            // phone without a number gives no row.
            std::string label = titleOf("phone_labels", phone, "label_code");
            if (label.empty())
                label = textOf(phone, "label");
            rows.add(label.empty() ? localizedOrFallback("BRIEFING_PHONE"_S, "Phone") : label,
                     textOrNumberOf(phone, "number"));
        }
        const std::string oxygen = localizedOrFallback("BRIEFING_OXYGEN"_S, "Oxygen");
        // The coded places and, further down, the described location are separate rows with the
        // same label, so one doesn't hide the other.
        rows.add(oxygen, titlesOf("oxygen_places", emergency, "oxygen_places"));
        rows.add(localizedOrFallback("BRIEFING_VHF"_S, "VHF channel"),
                 textOrNumberOf(emergency, "vhf_channel"));
        rows.add(oxygen, textOf(emergency, "oxygen_location"));
        rows.add(localizedOrFallback("BRIEFING_CHAMBER"_S, "Recompression chamber"),
                 textOf(emergency, "chamber"));
        rows.addParagraphs(textOf(emergency, "notes"));
    }

    // The coded rules and the free text are stored under different keys and don't replace each
    // other. addLogistics treats the facilities in the same way.
    void addEnvironment(SectionRows& rows) const {
        rows.add(localizedOrFallback("BRIEFING_LOCAL_RULES"_S, "Rules"),
                 titlesOf("local_rules", site_, "local_rules_list"));
        rows.addParagraphs(textOf(site_, "local_rules"));
    }

    void addLogistics(SectionRows& rows) const {
        rows.add(localizedOrFallback("BRIEFING_EQUIPMENT"_S, "Equipment"),
                 titlesOf("equipment", site_, "equipment_required"));
        rows.add(localizedOrFallback("BRIEFING_FACILITIES"_S, "Facilities"),
                 titlesOf("facilities", site_, "facilities_list"));
        rows.addParagraphs(textOf(site_, "facilities"));
    }

    void addPreDiveCheck(SectionRows& rows) const {
        // The briefing's own choice wins over the check of the preset that the site names.
        std::string code = textOf(briefing_, "pre_dive_check");
        if (code.empty())
            code =
                textOf(briefingPresetNamed(asBaseString(BaseDictionary::objectForKey(sections_, "preset"))),
                       "pre_dive_check");
        // The code is compared exactly, so "bwraf" wouldn't find its entry.
        const auto* check = std::ranges::find(preDiveChecks, code, &NamedText::id);
        if (check != std::end(preDiveChecks))
            rows.add(code, localizedWithSuffix("BRIEFING_CHECK_", code, check->english));
    }

    void addPostDive(SectionRows& rows) const {
        std::string covered;
        // The briefing stores ids of sections, which are shown here under the same titles as in
        // the table.
        for (const auto& section : BaseDictionary::stringsForKey(briefing_, "checks_covered"))
            append(covered, sectionTitle(section->text()));
        rows.add(localizedOrFallback("BRIEFING_BRIEFED"_S, "Briefed"), covered);
        // This text doesn't depend on the records, so the section isn't dropped as empty even when
        // no checks were recorded.
        rows.addParagraphs(localizedOrFallback("BRIEFING_POST_DIVE_TEXT"_S,
                                               "Count everyone back on board. Log depth, time and end "
                                               "pressure. Debrief. No flying for 18 hours after "
                                               "repetitive dives (24 hours after deco dives)."));
    }

    const PN<BaseDictionary>& site_;
    const PN<BaseDictionary>& briefing_;
    const PN<BaseDictionary> sections_;
    const Units units_;
    const Layout layout_;
};
} // namespace

NN<BaseArray> briefingSectionsTable(const PN<BaseDictionary>& site, const PN<BaseDictionary>& briefing,
                                    Units units, DiveBriefingToPDF::Layout layout) {
    // The object lives for this one expression, so the references it keeps stay valid while build
    // runs.
    return SectionsTable(site, briefing, units, layout).build();
}
