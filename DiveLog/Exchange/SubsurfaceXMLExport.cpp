/*
 * Writes dives as an XML log in which the sites stand before the dives that refer to them. One
 * pass over the source turns each dive into a finished element and, where it tells of a place, a
 * site element with an id that the dive repeats. As the two kinds are mixed in the source but
 * apart in the file, SubsurfaceDocument holds all texts in memory until the source is through, and
 * only then is anything written. Numbers that are NaN mostly leave their attribute out, which
 * appendQuantity sees to.
 */
#include "DiveLog/Exchange/ExchangeFormats.h"
#include "DiveLog/Exchange/ExportText.h"

// Attributes hold the values with their units, in single quotes.

namespace {
using Dictionaries = std::vector<Owned<BaseDictionary>>;

// Gathers the finished elements in the order of the dives. There can be fewer sites than dives, so
// the two lists don't match by index; the id links them.
struct SubsurfaceDocument {
    void addDive(const NN<BaseDictionary>& dive);
    bool addSite(const NN<BaseDictionary>& dive, uint32_t id);

    std::vector<Owned<BaseString>> sites, dives;
};

// Minutes run on past the hour: 3725 s gives "62:05 min". An unknown duration is written as 0:00,
// and the clamp keeps the cast to int within range.
NN<BaseString> clockText(double duration) {
    constexpr double longest = 1e9; // s; no dive takes so long
    const auto seconds =
        static_cast<int>(std::round(std::isnan(duration) ? 0 : std::clamp(duration, -longest, longest)));
    return BaseString::stringWithFormat("%d:%02d min", seconds / 60, std::abs(seconds % 60));
}

// Without texts the result is empty, by which addDive knows to leave the attribute or element out.
NN<BaseString> joinedTexts(const NN<BaseDictionary>& dive, KeyRef key) {
    const Owned<BaseArray> texts = makeObject<BaseArray>();
    for (const Owned<BaseString>& text : BaseDictionary::stringsForKey(dive, key))
        texts->addObject(text);
    return BaseString::stringByJoiningArray(texts, ", ");
}

// Appends " name='12.5 unit'" for a number.
void appendQuantity(FormatBuffer& xml, const char* name, double number, const char* unit, int decimals) {
    // Callers can pass an absent value without a test, and no "nan" gets into the file. The unit
    // brings its own space where it needs one: " l" but "%".
    if (!std::isnan(number))
        xml.appendFormat(" %s='%S%s'", name, formatTrimmedDecimal(number, decimals), unit);
}

// Tells whether a site was added, so that the dive refers only to one that exists. It writes to a
// buffer of its own, because the caller is still in the middle of the dive's opening tag.
bool SubsurfaceDocument::addSite(const NN<BaseDictionary>& dive, uint32_t id) {
    const PN<BaseString> site = textForKey(dive, "site"), place = textForKey(dive, "place");
    const PN<BaseDictionary> position = BaseDictionary::dictionaryForKey(dive, "entry");
    if (!site && !place && !position)
        return false;
    FormatBuffer xml;
    // The id has to be formatted as in the divesiteid of addDive, or the two won't match: 10 is
    // 0000000a in both. The name is empty when only a place or a position is known.
    xml.appendFormat("<site uuid='%08x' name='%S'", id, xmlText(site));
    const double latitude = BaseDictionary::numberForKey(position, "latitude");
    const double longitude = BaseDictionary::numberForKey(position, "longitude");
    // Half a position is of no use, so both are needed. Six decimals of a degree are about a tenth
    // of a metre.
    if (!std::isnan(latitude) && !std::isnan(longitude))
        xml.appendFormat(" gps='%S %S'", formatTrimmedDecimal(latitude, 6),
                         formatTrimmedDecimal(longitude, 6));
    xml.appendString(">\n");
    if (place)
        xml.appendFormat("  <notes>%S</notes>\n", xmlText(place));
    xml.appendString("</site>\n");
    sites.emplace_back(xml.makeString());
    return true;
}

void appendCylinder(FormatBuffer& xml, const NN<BaseDictionary>& cylinder) {
    const auto valueOf = [&](KeyRef key) { return BaseDictionary::numberForKey(cylinder, key); };
    xml.appendString("  <cylinder");
    appendQuantity(xml, "size", valueOf("volume"), " l", 1);
    appendQuantity(xml, "workpressure", valueOf("working_pressure"), " bar", 1);
    if (const PN<BaseString> name = textForKey(cylinder, "name"))
        xml.appendFormat(" description='%S'", xmlText(name));
    // Fractions become percents: 0.32 is written as 32%. An absent one stays NaN when multiplied
    // and is left out.
    appendQuantity(xml, "o2", 100 * valueOf("oxygen"), "%", 1);
    // False for NaN as well as for 0, so a mix without helium has no such attribute.
    if (valueOf("helium") > 0)
        appendQuantity(xml, "he", 100 * valueOf("helium"), "%", 1);
    appendQuantity(xml, "start", valueOf("begin_pressure"), " bar", 1);
    appendQuantity(xml, "end", valueOf("end_pressure"), " bar", 1);
    xml.appendString(" />\n");
}

// Goes through the samples twice, so that all gas changes stand before the first sample.
void appendProfile(FormatBuffer& xml, const Dictionaries& samples, size_t cylinderCount) {
    std::optional<int64_t> breathed;
    for (const Owned<BaseDictionary>& sample : samples) {
        const auto cylinder = cylinderOfSample(sample, cylinderCount);
        // A sample without a usable cylinder doesn't end the current gas: cylinders 0, none, 0, 1
        // give events at the first and the fourth sample. The first known cylinder always gets
        // one, as an empty optional equals no index.
        if (!cylinder || cylinder == breathed)
            continue;
        breathed = cylinder;
        xml.appendFormat("  <event time='%S' type='25' name='gaschange' cylinder='%d' />\n",
                         clockText(BaseDictionary::numberForKey(sample, "t")), *cylinder);
    }
    for (const Owned<BaseDictionary>& sample : samples) {
        // Long profiles have thousands of samples; a pool for each keeps their temporary texts
        // from piling up.
        const BaseAutoreleasePool pool;
        xml.appendFormat("  <sample time='%S'", clockText(BaseDictionary::numberForKey(sample, "t")));
        appendQuantity(xml, "depth", BaseDictionary::numberForKey(sample, "depth"), " m", 2);
        appendQuantity(xml, "temp", BaseDictionary::numberForKey(sample, "temperature"), " C", 1);
        xml.appendString(" />\n");
    }
}

void appendComputer(FormatBuffer& xml, const NN<BaseDictionary>& dive, size_t cylinderCount) {
    const PN<BaseDictionary> computer = BaseDictionary::dictionaryForKey(dive, "computer");
    const PN<BaseString> model = computer ? textForKey(computer.nonNull(), "model") : nullptr;
    const auto valueOf = [&](KeyRef key) { return BaseDictionary::numberForKey(dive, key); };
    xml.appendFormat("  <divecomputer model='%S'>\n  <depth", model ? xmlText(model) : "Halcyra"_S);
    // The maximum falls back on the samples and then on 0, so this element is written even for a
    // dive that tells no depth.
    appendQuantity(xml, "max", depthOfDive(dive), " m", 2);
    appendQuantity(xml, "mean", valueOf("average_depth"), " m", 2);
    xml.appendString(" />\n");
    const double water = valueOf("water_temperature"), air = valueOf("air_temperature");
    // One known temperature is enough for the element; the other attribute is then left out.
    if (!std::isnan(water) || !std::isnan(air)) {
        xml.appendString("  <temperature");
        appendQuantity(xml, "water", water, " C", 1);
        appendQuantity(xml, "air", air, " C", 1);
        xml.appendString(" />\n");
    }
    // The count keeps events from naming a cylinder that the dive doesn't list.
    appendProfile(xml, BaseDictionary::dictionariesForKey(dive, "samples"), cylinderCount);
    xml.appendString("  </divecomputer>\n");
}

void SubsurfaceDocument::addDive(const NN<BaseDictionary>& dive) {
    const BaseAutoreleasePool pool;
    const double start = BaseDictionary::numberForKey(dive, "start");
    const double utcOffset = BaseDictionary::numberForKey(dive, "utc_offset");
    const NN<BaseString> tags = joinedTexts(dive, "tags"), buddies = joinedTexts(dive, "buddies");
    // Taken before this dive joins the list, so the first one gets 1 and no two share an id. Dives
    // at the same place each get a site of their own.
    const auto siteId = static_cast<uint32_t>(dives.size() + 1);
    FormatBuffer xml;
    xml.appendString("<dive");
    if (const auto number = wholeNumberForKey(dive, "number"))
        xml.appendFormat(" number='%d'", *number);
    if (const auto rating = wholeNumberForKey(dive, "rating"))
        xml.appendFormat(" rating='%d'", *rating);
    if (tags->length())
        xml.appendFormat(" tags='%S'", xmlText(tags));
    // Has to happen before the tag is closed below, as the reference is an attribute of it.
    if (addSite(dive, siteId))
        xml.appendFormat(" divesiteid='%08x'", siteId);
    xml.appendFormat(" date='%S' time='%S' duration='%S'>\n", formatLocalDateTime(start, utcOffset, "%F"),
                     formatLocalDateTime(start, utcOffset, "%T"), clockText(durationOfDive(dive)));
    if (buddies->length())
        xml.appendFormat("  <buddy>%S</buddy>\n", xmlText(buddies));
    if (const PN<BaseString> notes = textForKey(dive, "notes"))
        xml.appendFormat("  <notes>%S</notes>\n", xmlText(notes));
    const Dictionaries cylinders = BaseDictionary::dictionariesForKey(dive, "cylinders");
    // Their order matters: gas changes name a cylinder by its index in this list.
    for (const Owned<BaseDictionary>& cylinder : cylinders)
        appendCylinder(xml, cylinder);
    appendComputer(xml, dive, cylinders.size());
    xml.appendString("</dive>\n");
    // The list owns the text, which therefore outlives the pool of this call.
    dives.emplace_back(xml.makeString());
}
} // namespace

bool exportSubsurfaceXML(DiveSource dives, WritePiece write) {
    SubsurfaceDocument document;
    dives([&](const NN<BaseDictionary>& dive) { document.addDive(dive); });
    // The first piece that can't be written ends the chain: the rest isn't tried and the result is
    // false.
    return write("<divelog program='halcyra' version='3'>\n<divesites>\n") &&
           std::ranges::all_of(document.sites, write) && write("</divesites>\n<dives>\n") &&
           std::ranges::all_of(document.dives, write) && write("</dives>\n</divelog>\n");
}
