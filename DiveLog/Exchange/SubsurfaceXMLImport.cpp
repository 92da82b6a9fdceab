/*
 * Reads an XML dive log into dictionaries with the keys that the rest of the dive log uses. The
 * sites are read first into a map by their id, because dives only name the id; readDive then
 * merges the site, the lists, the cylinders and the first dive computer into one dictionary. Gas
 * changes stand apart from the samples in the file and are joined with them by time. A dive
 * without a readable date is counted as unusable, while the others are still imported.
 */
#include "DiveLog/Exchange/ExchangeFormats.h"
#include "DiveLog/Exchange/XMLImport.h"

#include <map>
#include <string>

// Values carry their units: metric ones from the program itself, imperial ones from some others.

namespace {
using Elements = BaseTypedArray<XML_MiniNode>;
using Sites = std::map<std::string, Owned<BaseDictionary>>; // the keys that they give a dive

// A change as the file tells it. The time is parsed in the same way as a sample's, so the two can
// be compared; the cylinder is an index into the dive's cylinder elements.
struct GasChange {
    double time;
    int64_t cylinder;
};

// Makes an absent text and an empty one alike, so that callers have a single case.
PN<BaseString> nonEmpty(const PN<BaseString>& text) {
    return text && text->length() ? text : nullptr;
}

// Makes a copy of its own, which can serve as a key of the map after the element is gone.
std::string textOf(const PN<BaseString>& text) {
    return std::string(TextView(text));
}

double attributeQuantity(const PN<XML_MiniNode>& element, KeyRef name) {
    return leadingQuantity(attributeText(element, name));
}

// Each site becomes a dictionary of just the keys that a dive takes over. When two have the same
// id, the later one replaces the earlier.
Sites readSites(const PN<XML_MiniNode>& root) {
    Sites sites;
    const PN<Elements> elements =
        XML_MiniNode::childrenNamed(XML_MiniNode::childNamed(root, "divesites"_S), "site"_S);
    for (const auto& site : Elements::items(elements)) {
        const BaseAutoreleasePool pool;
        const PN<BaseString> gps = attributeText(site, "gps");
        const std::string_view position = TextView(gps);
        // The latitude ends at the first blank after its start, so blanks in front do no harm: in
        // "47.5 8.25" the separator is at 4 and the longitude is read from there. Blank or single
        // values have no separator, and the longitude is then NaN.
        const size_t separator = position.find_first_of(" \t\n", position.find_first_not_of(" \t\n"));
        const double longitude = separator == std::string_view::npos
                                     ? NAN
                                     : leadingNumber(BaseString::stringWithText(position.substr(separator)));
        sites[textOf(attributeText(site, "uuid"))] = BaseDictionary::dictionaryWithKeysAndValues(
            {{"site", nonEmpty(attributeText(site, "name"))},
             {"place", childElementText(site, "notes"_S)},
             {"entry", importedPosition(leadingNumber(gps), longitude)}});
    }
    return sites;
}

// The parts between commas; null when there are none.
PN<BaseArray> splitList(const PN<BaseString>& text) {
    PN<BaseArray> parts;
    // Parts are trimmed before the test for emptiness, so "wreck, ,night" gives two parts.
    for (const Owned<BaseString>& part :
         BaseArray::strings(BaseString::componentsSeparatedByString(text, ",")))
        if (const NN<BaseString> trimmed = part->stringByTrimmingWhitespace(); trimmed->length()) {
            // Made only for the first real part, so a text of mere commas gives null and not an
            // empty list.
            if (!parts)
                parts = makeObject<BaseArray>();
            parts->addObject(trimmed);
        }
    return parts;
}

double startOfDive(const NN<XML_MiniNode>& element, double deviceUTCOffset) {
    // The zeros stand for whatever part of the time isn't told.
    double components[6] = {};
    const PN<BaseString> dateText = attributeText(element, "date"), timeText = attributeText(element, "time");
    std::string_view date = TextView(dateText), time = TextView(timeText);
    // A date needs all its three numbers; without them the NaN makes readDive give up the dive.
    if (readWholeNumbers(date, "--", std::span(components).first<3>()) < 3)
        return NAN;
    // The count doesn't matter here: "10:20" leaves the seconds at 0, and without a time the dive
    // starts at midnight.
    readWholeNumbers(time, "::", std::span(components).last<3>());
    // The file gives a local clock without an offset, so the device's is assumed: 10:20:30 with an
    // offset of 7200 s is 08:20:30 UTC.
    return utcTimestampFromComponents(components) - deviceUTCOffset;
}

// Every cylinder element gets an entry, even one without attributes, and the order stays. Gas
// changes refer to cylinders by index, so leaving one out would shift those behind it.
PN<BaseArray> readCylinders(const NN<XML_MiniNode>& dive) {
    const PN<Elements> elements = XML_MiniNode::childrenNamed(dive, "cylinder"_S);
    if (!elements)
        return nullptr;
    auto cylinders = makeObject<BaseArray>();
    for (const auto& element : Elements::items(elements)) {
        const double oxygen = attributeDouble(element, "o2"), helium = attributeDouble(element, "he");
        // The file has percents and the dive has fractions: 32 becomes 0.32. Without oxygen the
        // mix counts as air, and without helium as having none.
        const Owned<BaseDictionary> cylinder = BaseDictionary::dictionaryWithKeysAndValues(
            {{"oxygen", std::isnan(oxygen) ? 0.21 : oxygen / 100},
             {"helium", std::isnan(helium) ? 0 : helium / 100},
             {"name", nonEmpty(attributeText(element, "description"))}});
        cylinder->setDoubleForKey(attributeQuantity(element, "size"), "volume");
        cylinder->setDoubleForKey(attributeQuantity(element, "workpressure"), "working_pressure");
        cylinder->setDoubleForKey(attributeQuantity(element, "start"), "begin_pressure");
        cylinder->setDoubleForKey(attributeQuantity(element, "end"), "end_pressure");
        cylinders->addObject(cylinder);
    }
    return cylinders;
}

std::vector<GasChange> readGasChanges(const PN<XML_MiniNode>& computer) {
    std::vector<GasChange> changes;
    const PN<Elements> events = XML_MiniNode::childrenNamed(computer, "event"_S);
    for (const auto& event : Elements::items(events)) {
        const double cylinder = attributeDouble(event, "cylinder");
        // The comparisons are false for NaN, so an event without a cylinder is skipped, and they
        // keep the cast within range.
        if (textOf(attributeText(event, "name")) == "gaschange" && cylinder >= 0 && cylinder < 1e6)
            changes.push_back(
                {parseClockDuration(attributeText(event, "time")), static_cast<int64_t>(cylinder)});
    }
    return changes;
}

// Joins two sequences in one pass. Each change goes to the first sample at or after its time: with
// samples every 60 s, changes at 0 and 95 s mark the samples at 0 and 120 s. Samples between them
// get no gas of their own. The changes are taken in file order, so they should be sorted by time
// like the samples.
Owned<BaseArray> readSamples(const PN<XML_MiniNode>& computer) {
    const std::vector<GasChange> changes = readGasChanges(computer);
    auto nextChange = changes.begin();
    Owned<BaseArray> samples = makeObject<BaseArray>();
    consumeChildElements(computer, [&](const NN<XML_MiniNode>& element) {
        if (element->name()->text() != "sample")
            return;
        const double time = parseClockDuration(attributeText(element, "time"));
        const PN<BaseDictionary> sample =
            importedSample(time, attributeQuantity(element, "depth"), attributeQuantity(element, "temp"));
        // Left before any change is used up, so a change that is due waits for the next usable
        // sample.
        if (!sample)
            return;
        // When several changes are due at one sample, each overwrites the one before and the last
        // stays.
        for (; nextChange != changes.end() && nextChange->time <= time; ++nextChange)
            sample->setObjectForKey(nextChange->cylinder, "gas");
        samples->addObject(sample);
    });
    return samples;
}

void readComputer(const PN<XML_MiniNode>& computer, const NN<BaseDictionary>& dive) {
    if (const PN<BaseString> model = attributeText(computer, "model"))
        dive->setObjectForKey(BaseDictionary::dictionaryWithKeysAndValues({{"model", model}}), "computer");
    const PN<XML_MiniNode> depth = XML_MiniNode::childNamed(computer, "depth"_S);
    const PN<XML_MiniNode> temperature = XML_MiniNode::childNamed(computer, "temperature"_S);
    dive->setDoubleForKey(attributeQuantity(depth, "max"), "max_depth");
    dive->setDoubleForKey(attributeQuantity(depth, "mean"), "average_depth");
    dive->setDoubleForKey(attributeQuantity(temperature, "water"), "water_temperature");
    dive->setDoubleForKey(attributeQuantity(temperature, "air"), "air_temperature");
    // The key is set only when there are samples, so a dive without a profile has no empty list.
    if (const Owned<BaseArray> samples = readSamples(computer); BaseArray::count(samples))
        dive->setObjectForKey(samples, "samples");
}

// Null when it tells no time of its start.
PN<BaseDictionary> readDive(const NN<XML_MiniNode>& element, const Sites& sites, double deviceUTCOffset) {
    // Comes first, so that nothing is built for a dive that can't be used.
    const double start = startOfDive(element, deviceUTCOffset);
    if (std::isnan(start))
        return nullptr;
    NN<BaseDictionary> dive = newImportedEntryDictionary();
    // The offset is the one that was subtracted from the start, so adding it again gives the clock
    // time in the file.
    dive->setObjectsForKeys({{"start", start}, {"utc_offset", deviceUTCOffset}});
    dive->setDoubleForKey(attributeDouble(element, "number"), "number");
    dive->setDoubleForKey(attributeDouble(element, "rating"), "rating");
    dive->setDoubleForKey(parseClockDuration(attributeText(element, "duration")), "duration");
    // An id that no site has leaves the dive without a place. Several dives can name the same
    // site, so each takes its entries from a copy and doesn't share them with the others.
    if (const PN<BaseString> id = attributeText(element, "divesiteid"))
        if (const auto site = sites.find(textOf(id)); site != sites.end())
            dive->addEntriesFromDictionary(copyOf(*site->second));
    dive->setObjectForKey(splitList(attributeText(element, "tags")), "tags");
    dive->setObjectForKey(splitList(childElementText(element, "buddy"_S)), "buddies");
    dive->setObjectForKey(childElementText(element, "notes"_S), "notes");
    dive->setObjectForKey(readCylinders(element), "cylinders");
    // There is one for each computer that was worn.
    const PN<Elements> computers = XML_MiniNode::childrenNamed(element, "divecomputer"_S);
    // Only the first computer is read, so a dive has one profile even when the file has several.
    readComputer(Elements::objectAtIndex(computers, 0), dive);
    // Has to follow readComputer, which puts the samples and the file's own depths into the dive.
    fillSummaryFromSamples(dive);
    return dive;
}
} // namespace

// No result means that the file isn't such a log at all; a log without dives gives an empty result
// instead.
std::optional<ImportedDives> importSubsurfaceXML(const NN<BaseBuffer>& file, double deviceUTCOffset) {
    const PN<XML_MiniNode> root = parseXMLFromBuffer(file);
    if (!root || root->name()->text() != "divelog")
        return std::nullopt;
    const Sites sites = readSites(root);
    ImportedDives result;
    // Trips are set aside during the walk and read after it, so dives outside trips come first in
    // the result. The list owns the elements, which keeps them alive until then.
    std::vector<Owned<XML_MiniNode>> trips;
    // Serves both levels, the dives in the list itself and those within a trip. Elements with
    // other names are passed over and don't count as unusable.
    const auto read = [&](const NN<XML_MiniNode>& element) {
        if (element->name()->text() != "dive")
            return;
        if (const PN<BaseDictionary> dive = readDive(element, sites, deviceUTCOffset))
            result.add(dive.nonNull());
        else
            ++result.unusableCount;
    };
    consumeChildElements(XML_MiniNode::childNamed(root, "dives"_S), [&](const NN<XML_MiniNode>& element) {
        if (element->name()->text() == "trip")
            trips.emplace_back(element);
        else
            read(element);
    });
    for (const Owned<XML_MiniNode>& trip : trips)
        consumeChildElements(trip, read);
    return result;
}
