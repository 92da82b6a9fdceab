/*
 * Works out which sections a briefing has and in which order. The presets are kept as compact
 * strings and parsed into dictionaries on request. For a site, candidatesFor collects the header,
 * the sections of the chosen preset and the site's own ones; briefingSectionsForSite then applies
 * the site's order and leaves out what it hides. A section that is in neither the preset nor the
 * site's own list can't be brought in by the order.
 */
#include "Briefings/BriefingSections.h"

#include <algorithm>
#include <set>
#include <string>

namespace {
// These ids are reserved: candidatesFor ignores a site's own section that uses one.
constexpr std::string_view builtinSections[] = {
    "header",   "overview", "conditions", "hazards",     "team",      "entry_exit",     "plan",
    "gas_deco", "signals",  "emergency",  "environment", "logistics", "pre_dive_check", "post_dive",
};

struct Preset {
    const char* id;
    const char* groups; // "group:section,section;group:section"; a group without a name has no heading
    const char* preDiveCheck;
};
// The first entry is the fallback for a site that names no preset or an unknown one, so its place
// matters. Neighbouring literals are joined into one string, so separators at their ends count.
constexpr Preset presets[] = {
    {"canonical",
     ":overview,conditions,hazards,team,entry_exit,plan,gas_deco,signals,emergency,environment,logistics,"
     "pre_dive_check,post_dive",
     "BWRAF"},
    {"padi", ":overview,conditions,hazards,team,entry_exit,plan,emergency,signals,environment,pre_dive_check",
     "BWRAF"},
    {"bsac",
     "safety:hazards,conditions,entry_exit,emergency;exercise:overview,plan;equipment:logistics,gas_deco;"
     "discipline:team;signals:signals;:pre_dive_check,post_dive",
     "BAR"},
    {"gue",
     "goal:overview;unified_team:team,signals,emergency;equipment:logistics;exposure:plan;deco_gas:gas_deco;"
     "environment:conditions,hazards,entry_exit,environment;:pre_dive_check,post_dive",
     "GUE"},
    {"tdi",
     "objectives:overview;profile:plan;gases:gas_deco;route:entry_exit,conditions,hazards;communication:"
     "signals;"
     "problem_solving:emergency;team:team;:pre_dive_check",
     "START"},
    {"liveaboard",
     ":overview,conditions,entry_exit,plan,hazards,emergency,environment,team,pre_dive_check,post_dive",
     "BWRAF"},
};

NN<BaseDictionary> briefingPresetDescription(const Preset& preset) {
    const auto groups = makeObject<BaseArray>();
    const NN<BaseString> text = BaseString::stringWithBytes(preset.groups);
    for (const auto& part : BaseStringArray::items(text->componentsSeparatedByString(";"))) {
        // Each group needs its colon, even without a name. In ":overview,plan" it is at 0 and the
        // group gets no id; in "safety:hazards,conditions" it is at 6, which gives the id "safety"
        // and two sections.
        const size_t colon = part->text().find(':');
        const NN<BaseString> sections = BaseString::stringWithText(part->text().substr(colon + 1));
        const auto group = BaseDictionary::dictionaryWithKeysAndValues(
            {{"sections", sections->componentsSeparatedByString(",")}});
        if (colon > 0)
            group->setObjectForKey(BaseString::stringWithText(part->text().substr(0, colon)), "id");
        groups->addObject(group);
    }
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"id", BaseString::stringWithBytes(preset.id)},
         {"groups", groups},
         {"pre_dive_check", BaseString::stringWithBytes(preset.preDiveCheck)}});
}

std::vector<Owned<BaseDictionary>> candidatesFor(const PN<BaseDictionary>& sections) {
    std::vector<Owned<BaseDictionary>> candidates;
    const auto add = [&](const PN<BaseString>& identifier, bool isCustom) {
        candidates.push_back(
            BaseDictionary::dictionaryWithKeysAndValues({{"id", identifier}, {"custom", isCustom}}));
    };
    // No preset lists the header, so it is added here, ahead of the others.
    add("header"_S, false);
    const PN<BaseDictionary> named =
        briefingPresetNamed(asBaseString(BaseDictionary::objectForKey(sections, "preset")));
    const NN<BaseDictionary> preset = named ? named.nonNull() : briefingPresetDescription(presets[0]);
    for (const auto& group : BaseDictionary::dictionariesForKey(preset, "groups"))
        for (const auto& section : BaseDictionary::stringsForKey(group, "sections")) {
            add(section, false);
            // Works on the candidate that add has just appended. The group's id travels with the
            // section, so that a heading can be set later even after the sections were reordered.
            candidates.back()->setObjectForKey(BaseDictionary::objectForKey(group, "id"), "group");
        }
    for (const auto& custom : BaseDictionary::dictionariesForKey(sections, "custom")) {
        const PN<BaseString> identifier = BaseDictionary::stringForKey(custom, "id");
        // Without an id a section couldn't be ordered or hidden, and with a built-in one it would
        // clash with the preset's.
        if (!identifier || isBuiltinSectionId(identifier))
            continue;
        add(identifier, true);
        // The site's own sections alone carry a title, with the id standing in for a missing one;
        // titles of built-in sections are looked up by whoever shows them.
        candidates.back()->setObjectForKey(
            BaseDictionary::stringForKeyWithDefault(custom, "title", identifier), "title");
    }
    return candidates;
}
} // namespace

NN<BaseArray> builtinSectionIds() {
    const auto list = makeObject<BaseArray>();
    for (const std::string_view section : builtinSections)
        list->addObject(BaseString::stringWithText(section));
    return list;
}

// Null is no section and gives false.
bool isBuiltinSectionId(const PN<BaseString>& identifier) {
    return identifier && std::ranges::find(builtinSections, identifier->text()) != std::end(builtinSections);
}

NN<BaseArray> briefingPresets() {
    const auto list = makeObject<BaseArray>();
    for (const Preset& preset : presets)
        list->addObject(briefingPresetDescription(preset));
    return list;
}

// The name must match an id exactly, including case. Each call builds a new description.
PN<BaseDictionary> briefingPresetNamed(const PN<BaseString>& name) {
    const auto* preset =
        std::ranges::find_if(presets, [&](const Preset& one) { return name && name->text() == one.id; });
    return preset == std::end(presets) ? PN<BaseDictionary>() : briefingPresetDescription(*preset);
}

// Listed sections come first, the others follow in the order of the preset. With the order "plan",
// "plan", "hazards" and "hazards" hidden, plan comes first and once, hazards is left out, and the
// header and the rest follow.
NN<BaseArray> briefingSectionsForSite(const PN<BaseDictionary>& sections) {
    const auto candidates = candidatesFor(sections);
    // Reads the id without a check, as candidatesFor gives one to each candidate.
    const auto idOf = [](const Owned<BaseDictionary>& candidate) {
        return BaseDictionary::stringForKey(candidate, "id")->text();
    };
    std::set<std::string, std::less<>> hidden, placed;
    for (const auto& identifier : BaseDictionary::stringsForKey(sections, "hidden"))
        hidden.emplace(identifier->text());

    const auto result = makeObject<BaseArray>();
    for (const auto& identifier : BaseDictionary::stringsForKey(sections, "order")) {
        const auto candidate = std::ranges::find(candidates, identifier->text(), idOf);
        // Unknown ids are passed over, and so is a repeated one, because emplace reports that it
        // was placed before.
        if (candidate == candidates.end() || !placed.emplace(identifier->text()).second)
            continue;
        if (!hidden.contains(identifier->text()))
            result->addObject(*candidate);
    }
    // The header gets no special treatment here: if the order lists other sections but not the
    // header, those stand before it.
    for (const auto& candidate : candidates)
        if (!placed.contains(idOf(candidate)) && !hidden.contains(idOf(candidate)))
            result->addObject(candidate);
    return result;
}
