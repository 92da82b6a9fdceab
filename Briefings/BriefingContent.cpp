/*
 * Turns the record of a dive site, and that of a briefing if there is one, into the dictionary of
 * texts, figures and tables that the PDF is filled from. The constructor picks the plan and the
 * conditions out of the briefing once, and makeContent() then asks the other methods for their
 * parts and puts the answers under the keys of the layout. Without a briefing those members are
 * null, reading a number from them gives NaN, and the figures come from the site instead. Page and
 * slate share most of the content; they differ in columns, theme and photos, and the slate gets
 * short lines for the plan and emergencies.
 */
#include "Briefings/BriefingVocabulary.h"
#include "Briefings/DiveBriefingToPDF.h"
#include "Core/Utility/BaseDate.h"
#include "Model/DiveInstruction.h"
#include "Model/DiveParameters.h"
#include "Model/GasBlend.h"

#include <algorithm>
#include <iterator>

using namespace BriefingTexts;

namespace {
// Both numbers of columns divide this, so the limit cuts between rows: six rows of two or four
// rows of three.
constexpr uint32_t mostFigures = 12;

// NaN stands for a missing number, since 0 is a value somebody may have entered. Callers therefore
// ask std::isnan() and don't compare with 0.
double numberOf(const PN<BaseDictionary>& record, KeyRef key, double defaultValue = NAN) {
    return BaseDictionary::numberForKey(record, key, defaultValue);
}

NN<BaseDictionary> figure(std::string_view title, std::string_view value) {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"title", BaseString::stringWithText(title)}, {"value", BaseString::stringWithText(value)}});
}
} // namespace

// The offset is added to the time itself before it is formatted: with an offset of 7200, a time of
// 36000 is formatted as 43200. Offsets stored as text count too, and without one the time stays as
// it is.
std::string briefingClockTime(const PN<BaseDictionary>& briefing, double time, TextView pattern) {
    const double offset =
        BaseDictionary::numberForKey(briefing, "utc_offset", 0, BaseObject::NumberTexts::Accept);
    return std::string(makeObject<BaseDate>(time + offset)->format(pattern)->text());
}

// Cuts twice: first the whole text to its limit in bytes, then line by line to the room there is.
// The result equals the full description just when nothing had to go, which the test of the
// sections relies on for showing the full text there.
std::string briefingDescriptionBesideSketch(const PN<BaseDictionary>& site) {
    constexpr size_t longest = 640, lineLength = 107, mostLines = 6; // in bytes
    const std::string text = shortened(textOf(site, "description"), longest);
    size_t linesLeft = mostLines;
    for (size_t begin = 0; begin < text.size();) {
        // The last line has no line break after it; find() then gives npos, and the minimum makes
        // that the end of the text.
        const size_t end = std::min(text.find('\n', begin), text.size());
        // Rounds up to the lines that a paragraph fills when it wraps: 600 bytes make (600 + 106)
        // / 107 = 6 lines. An empty paragraph would come to 0 but takes up a line as well, hence
        // the minimum of 1.
        const size_t lineCount = std::max<size_t>(1, (end - begin + lineLength - 1) / lineLength);
        // The room ran out exactly at the end of the paragraph before. Trimming removes the line
        // break there, so that the ellipsis follows the last word and doesn't start a seventh
        // line.
        if (linesLeft == 0)
            return trimmed(text.substr(0, begin)) + "…";
        // The paragraph fits in part. The ellipsis takes three bytes in UTF-8, which are set aside
        // first: with 5 lines left, 5 * 107 - 3 = 532 bytes remain for the text.
        if (lineCount > linesLeft)
            return text.substr(0, begin) + shortened(text.substr(begin, end - begin),
                                                     linesLeft * lineLength - std::string_view("…").size());
        linesLeft -= lineCount;
        // Skips the line break. After the last paragraph this is one past the size, which ends the
        // loop too.
        begin = end + 1;
    }
    return text;
}

// The briefing may be null. Members are initialised in the order of their declaration, whatever
// the order here, so the class has to declare briefingRecord_ before plan_ and conditions_, which
// are read from it.
DiveBriefingToPDF::DiveBriefingToPDF(const NN<SiteBriefing>& site, const PN<DiveBriefing>& briefing,
                                     const NN<BaseString>& imagesDirectory, Layout layout, Units units)
    : site_(site), briefing_(briefing), imagesDirectory_(imagesDirectory), layout_(layout), units_(units),
      siteRecord_(site->record()),
      briefingRecord_(briefing ? Owned<BaseDictionary>(briefing->record()) : Owned<BaseDictionary>()),
      plan_(BaseDictionary::dictionaryForKey(briefingRecord_, "plan")),
      conditions_(BaseDictionary::dictionaryForKey(briefingRecord_, "conditions")) {}

// Puts the date first, then who dives and where. With a site and a briefing that say nothing of
// these the text stays empty.
std::string DiveBriefingToPDF::subtitle() const {
    std::string text;
    const double date = numberOf(briefingRecord_, "date");
    if (!std::isnan(date)) {
        // Each part of the date is formatted separately, all from the same time and with the same
        // offset, so they belong to one moment.
        const auto part = [&](TextView pattern) {
            return argument(briefingClockTime(briefingRecord_, date, pattern));
        };
        // The month goes through text into a number because its name comes from monthName(), not
        // from the pattern. Text that isn't a number gives 1, and the clamp keeps the number
        // within 1 to 12.
        const int month = std::clamp(BaseObject::intValue(part("%m"), 1), 1, 12);
        // The order of the parts is up to the translated text; a translation may move the
        // placeholders or leave some out.
        NN<BaseString> words =
            argument(localizedOrFallback("BRIEFING_DATE"_S, "{day} {month} {year}, {time}"));
        for (const auto& [placeholder, value] : {std::pair(TextView("{day}"), part("%d")),
                                                 {"{month}", argument(monthName(month, true))},
                                                 {"{year}", part("%Y")},
                                                 {"{time}", part("%H:%M")}})
            words = words->stringByReplacingOccurrencesOfString(placeholder, value);
        append(text, words->text());
    }
    append(text, textOf(briefingRecord_, "group"));
    append(text, textOf(briefingRecord_, "briefer"));
    append(text, textOf(siteRecord_, "region"));
    append(text, textOf(siteRecord_, "country"));
    return text;
}

// Describes one of the two drawings of the first sketch. The main one has no "view" entry; the
// second one has the same sketch with a view from another side.
NN<BaseDictionary> DiveBriefingToPDF::sketchContent(bool isMain) const {
    // Needs at least one sketch, as front() of an empty list is undefined. makeContent() checks
    // that before it calls this.
    const NN<BaseDictionary> sketch = BaseDictionary::dictionariesForKey(siteRecord_, "sketches").front();
    const auto options = BaseDictionary::dictionaryWithKeysAndValues(
        {{"units", units_.isImperial() ? "imperial"_S : "metric"_S}, {"font_scale", isMain ? 1.1 : 0.85}});
    if (isMain) {
        options->setObjectForKey(true, "full_legend");
        if (layout_ == Layout::Slate)
            options->setObjectForKey("slate"_S, "theme");
    }
    const PN<BaseArray> photos = BaseDictionary::arrayForKey(siteRecord_, "photos");
    if (BaseArray::count(photos) > 0 && layout_ == Layout::Page)
        options->setObjectForKey(photos, "photos");
    const auto content = BaseDictionary::dictionaryWithKeysAndValues(
        {{"sketch", sketch}, {"options", options}, {"images_directory", imagesDirectory_}});
    if (isMain)
        return content;

    // From another side: as the site wants it in three dimensions, else the depths along its first route.
    const auto views = BaseDictionary::dictionariesForKey(sketch, "views");
    const auto iso =
        std::ranges::find_if(views, [](const auto& view) { return textOf(view, "kind") == "iso"; });
    const auto section = BaseDictionary::dictionaryWithKeysAndValues({{"kind", "profile"_S}});
    const auto items = BaseDictionary::dictionariesForKey(sketch, "items");
    // A section refers to its route by the id, so routes without one are passed over. If none is
    // left, the section goes without a "route" entry.
    const auto route = std::ranges::find_if(items, [](const auto& item) {
        return textOf(item, "type") == "route" && !textOf(item, "id").empty();
    });
    if (route != items.end())
        section->setObjectForKey(argument(textOf(*route, "id")), "route");
    content->setObjectForKey(iso != views.end() ? *iso : section, "view");
    return content;
}

// Knows two kinds of plan: a "diveplan", whose figures are worked out from its levels and gases,
// and a plan whose numbers were entered directly. If the dive parameters are missing or can't be
// decoded, nothing is added, and keyFigures() falls back on the depth of the site.
void DiveBriefingToPDF::addPlanFigures(const NN<BaseArray>& figures) const {
    const std::string maxDepth = localizedOrFallback("BRIEFING_MAX_DEPTH"_S, "Max depth");
    if (textOf(plan_, "kind") == "diveplan") {
        const auto parameters = makeObject<DiveParameters>();
        const PN<BaseDictionary> dive = BaseDictionary::dictionaryForKey(plan_, "dive_parameters");
        if (!dive || !parameters->decodeFromDictionary(dive))
            return;
        double depth = 0, duration = 0;
        // The deepest level counts for the depth, the sum of all levels for the time: 600 s at 30
        // m and 1200 s at 18 m give 30 m and 1800 s.
        for (const auto& level : BaseTypedArray<DiveInstruction>::items(parameters->getLevels())) {
            depth = std::max(depth, level->getDepth());
            duration += level->getDuration();
        }
        std::string gases;
        // The name of a gas is both the key of its translation and the text to fall back on, so a
        // name without a translation is shown as it is.
        for (const auto& gas : GasBlends::items(parameters->getGasBlendsAvailable()))
            append(gases, localizedOrFallback(gas->getName(), gas->getName()->text()), ", ");
        figures->addObject(figure(maxDepth, units_.length(depth)));
        figures->addObject(
            figure(localizedOrFallback("BRIEFING_BOTTOM_TIME"_S, "Bottom time"), Units::duration(duration)));
        figures->addObject(figure(localizedOrFallback("BRIEFING_GASES"_S, "Gases"), gases));
        return;
    }
    // A number the plan doesn't have gets no figure at all. The function for the text is called
    // just for numbers that are there, so it needn't deal with NaN.
    const auto add = [&](KeyRef key, const std::string& title, auto text) {
        const double number = numberOf(plan_, key);
        if (!std::isnan(number))
            figures->addObject(figure(title, text(number)));
    };
    const auto pressure = [&](double bar) { return units_.pressure(bar); };
    add("max_depth", maxDepth, [&](double metres) { return units_.length(metres); });
    add("max_time", localizedOrFallback("BRIEFING_MAX_TIME"_S, "Max time"), Units::duration);
    add("turn_pressure", localizedOrFallback("BRIEFING_TURN_PRESSURE"_S, "Turn pressure"), pressure);
    add("surfacing_pressure", localizedOrFallback("BRIEFING_SURFACING_PRESSURE"_S, "On the surface with"),
        pressure);
    // The entry alone is enough for a stop: an empty dictionary gives the usual 180 s at 5 m. A
    // plan without the entry gets no figure.
    if (const PN<BaseDictionary> stop = BaseDictionary::dictionaryForKey(plan_, "safety_stop")) {
        std::string value = Units::duration(numberOf(stop, "duration", 180));
        append(value, units_.length(numberOf(stop, "depth", 5)));
        figures->addObject(figure(localizedOrFallback("BRIEFING_SAFETY_STOP"_S, "Safety stop"), value));
    }
}

void DiveBriefingToPDF::addConditionFigures(const NN<BaseArray>& figures) const {
    const PN<BaseDictionary> current = BaseDictionary::dictionaryForKey(conditions_, "current");
    // A missing current reads as NaN just like a missing strength, so neither needs a check for
    // null. A strength of 0 is shown.
    if (const double strength = numberOf(current, "strength"); !std::isnan(strength)) {
        std::string value = Units::speed(strength);
        // The direction is an addition to the strength; without a strength it isn't shown.
        if (const double direction = numberOf(current, "direction"); !std::isnan(direction))
            value = format("%S → %.0f°", argument(value), direction);
        figures->addObject(figure(localizedOrFallback("BRIEFING_CURRENT"_S, "Current"), value));
    }
    if (const double visibility = numberOf(conditions_, "visibility"); !std::isnan(visibility))
        figures->addObject(
            figure(localizedOrFallback("BRIEFING_VISIBILITY"_S, "Visibility"), units_.length(visibility)));
    if (const double temperature = numberOf(conditions_, "water_temperature"); !std::isnan(temperature))
        figures->addObject(figure(localizedOrFallback("BRIEFING_WATER_TEMPERATURE"_S, "Water"),
                                  units_.temperature(temperature)));
}

// Rows of figures, the last one filled up.
NN<BaseArray> DiveBriefingToPDF::keyFigures() const {
    // The order of adding is the order of importance, as figures beyond the limit are dropped from
    // the end: first the plan, then the site, then the conditions.
    const auto figures = makeObject<BaseArray>();
    if (plan_)
        addPlanFigures(figures);
    const double siteDepth = numberOf(BaseDictionary::dictionaryForKey(siteRecord_, "depth"), "max");
    // The depth of the site is a substitute. A single figure from the plan is enough to keep it
    // out, so that the two depths don't stand side by side.
    if (BaseArray::count(figures) == 0 && !std::isnan(siteDepth))
        figures->addObject(
            figure(localizedOrFallback("BRIEFING_MAX_DEPTH"_S, "Max depth"), units_.length(siteDepth)));
    const PN<BaseDictionary> level = BaseDictionary::dictionaryForKey(siteRecord_, "level");
    if (asBaseString(BaseDictionary::objectForKey(level, "certification")))
        figures->addObject(figure(localizedOrFallback("BRIEFING_LEVEL"_S, "Level"),
                                  titleOf("certifications", level, "certification")));
    // Takes the first way in that names its methods, and then stops. Entries without a kind and
    // those of kind "exit" don't count.
    for (const auto& entry : BaseDictionary::dictionariesForKey(siteRecord_, "entries_exits")) {
        const PN<BaseString> kind = asBaseString(BaseDictionary::objectForKey(entry, "kind"));
        const std::string methods = titlesOf("entry_methods", entry, "methods", ", ");
        if (kind && kind->text() != "exit" && !methods.empty()) {
            figures->addObject(figure(localizedOrFallback("BRIEFING_ENTRY"_S, "Entry"), methods));
            break;
        }
    }
    // With a plan the time is up to the plan, even if it has none. Otherwise the first route that
    // has a duration stands in for it.
    if (!plan_)
        for (const auto& route : BaseDictionary::dictionariesForKey(siteRecord_, "routes"))
            if (const double duration = numberOf(route, "duration"); !std::isnan(duration)) {
                figures->addObject(figure(localizedOrFallback("BRIEFING_BOTTOM_TIME"_S, "Bottom time"),
                                          Units::duration(duration)));
                break;
            }
    addConditionFigures(figures);

    const uint32_t columns = layout_ == Layout::Slate ? 3 : 2;
    const auto rows = makeObject<BaseArray>();
    // Seven figures in two columns make four rows, the last with one blank cell; in three columns
    // they make three rows with two blank cells. The blanks give all rows the same number of
    // cells. The inner loop needn't look at the limit, since a row never crosses it.
    for (uint32_t first = 0; first < std::min(BaseArray::count(figures), mostFigures); first += columns) {
        const auto cells = makeObject<BaseArray>();
        for (uint32_t i = first; i < first + columns; ++i)
            cells->addObject(i < BaseArray::count(figures) ? BaseArray::objectAtIndex(figures, i)
                                                           : PN<BaseObject>(figure("", "")));
        rows->addObject(cells);
    }
    return rows;
}

// Collects whom the content has to be credited to: the author, the licence, the site's own
// attribution and those of the sketches' backgrounds.
std::string DiveBriefingToPDF::footer() const {
    std::string text;
    const PN<BaseDictionary> author = BaseDictionary::dictionaryForKey(siteRecord_, "author");
    append(text, textOf(author, "name"));
    append(text, textOf(author, "organisation"), ", ");
    if (const std::string licence = textOf(siteRecord_, "licence"); !licence.empty()) {
        // The licence may be one of the vocabulary or free text. A known one is shown by its
        // title, with the advice in brackets if there is some; free text stands as it was entered.
        const std::string_view code = vocabularyCodeForText("licences", licence);
        const std::string advice = code.empty() ? "" : vocabularyText("licences", code);
        append(text, (code.empty() ? licence : vocabularyTitle("licences", code)) +
                         (advice.empty() ? "" : " (" + advice + ")"));
    }
    append(text, textOf(siteRecord_, "attribution"));
    for (const auto& sketch : BaseDictionary::dictionariesForKey(siteRecord_, "sketches")) {
        const std::string attribution =
            textOf(BaseDictionary::dictionaryForKey(sketch, "background"), "attribution");
        // Sketches often share a background, and its attribution is wanted once. An empty
        // attribution is found in any text, so this check leaves it out as well.
        if (text.find(attribution) == std::string::npos)
            append(text, attribution);
    }
    return text;
}

NN<BaseDictionary> DiveBriefingToPDF::makeContent() const {
    const auto table = [](const PN<BaseObject>& sections) {
        return BaseDictionary::dictionaryWithKeysAndValues({{"sections", sections}});
    };
    // Has a name of its own because a slate passes the same dictionary to addSlateLines() further
    // down.
    const auto figures = BaseDictionary::dictionaryWithKeysAndValues({{"figures", keyFigures()}});
    // The description is shortened first and gets its no-break spaces afterwards. These take two
    // bytes each in UTF-8 where a space takes one, so they don't count towards the limits for the
    // length.
    const auto content = BaseDictionary::dictionaryWithKeysAndValues({
        {"b-title", site_->name()},
        {"c-subtitle", argument(subtitle())},
        {"key-figures", table(figures)},
        {"h-description", argument(withWholeNumbers(briefingDescriptionBesideSketch(siteRecord_)))},
        {"sections-table", table(briefingSectionsTable(siteRecord_, briefingRecord_, units_, layout_))},
        {"z-footer", argument(footer())},
        {"roster-table", rosterTable()},
    });
    // Both sketch entries are there or neither is. The check also keeps sketchContent() from
    // taking the first of no sketches.
    if (!BaseDictionary::dictionariesForKey(siteRecord_, "sketches").empty())
        content->setObjectsForKeys(
            {{"e-sketch-main", sketchContent(true)}, {"f-sketch-second", sketchContent(false)}});
    if (layout_ == Layout::Page) {
        content->setObjectForKey(photosTable(), "photos-table");
        return content;
    }
    // The layout lets the lines flow on to the next page. Others may have an area for each text.
    addSlateLines(figures);
    // Joins the lines and cuts the whole at its end, so what comes first in a list is what stays
    // when there is too much.
    const auto text = [](const std::vector<std::string>& lines) {
        constexpr size_t longest = 600; // bytes
        std::string whole;
        for (const std::string& line : lines)
            append(whole, line, "\n");
        return argument(shortened(whole, longest));
    };
    // Routes come before signals and phone numbers before the other help, because a text that is
    // too long loses its end. The help is added in reverse, so its last lines are the ones more
    // likely to stay.
    std::vector<std::string> plan = slateRoutes(RouteFigures::LeftOut), emergency = slatePhones();
    std::ranges::copy(slateSignals(), std::back_inserter(plan));
    std::ranges::reverse_copy(slateHelp(), std::back_inserter(emergency));
    content->setObjectsForKeys({{"h-plan", text(plan)}, {"i-emergency", text(emergency)}});
    return content;
}
