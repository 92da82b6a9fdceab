/*
 * Reads a UDDF file into dives for the log. The definitions of sites, buddies and mixes are
 * gathered by id first, so that the links in the dives can be resolved; then the dives are read
 * one after another and dropped from the tree. Within a dive the tanks come before the samples,
 * which can add cylinders, and the summary is completed from the samples at the end. Much of the
 * code copes with devices that stray from the format in units, time zones and missing links. A
 * value that can't be read becomes NaN or null instead of failing the import.
 */
#include "Core/Utility/ASCII.h"
#include "Core/Utility/PhysicalUnits.h"
#include "DiveLog/Exchange/ExchangeFormats.h"
#include "DiveLog/Exchange/XMLImport.h"
#include "Model/LogNames.h"

#include <map>
#include <string>

namespace {
using Elements = BaseTypedArray<XML_MiniNode>;

// The start is in UTC, and NaN if the file doesn't tell it. The offset is in seconds, positive to
// the east.
struct StartTime {
    double start = NAN;
    double utcOffset = 0;
};

// The zone behind a time: "Z", "+02:00" or "-03". Without one it is that of the device.
double offsetOfZone(std::string_view zone, double deviceUTCOffset) {
    if (zone.starts_with('Z'))
        return 0;
    if (!zone.starts_with('+') && !zone.starts_with('-'))
        return deviceUTCOffset;
    const double sign = zone.starts_with('-') ? -1 : 1;
    zone.remove_prefix(1);
    double numbers[2] = {};
    // "05:30" gives 5 and 30. A part that is missing stays 0.
    const size_t count = readWholeNumbers(zone, ":", numbers);
    auto [hours, minutes] = numbers;
    // A single number from 100 on holds both parts: 530 is split into 5 hours and 30 minutes.
    if (count == 1 && hours >= 100) { // "+0200"
        minutes = std::fmod(hours, 100);
        hours = std::floor(hours / 100);
    }
    // A zone that makes no sense is treated as if there were none.
    if (!count || hours > 24 || minutes > 59)
        return deviceUTCOffset;
    // Some devices write the hours where the minutes belong: no zone is that near to UTC.
    if (hours == 0 && minutes >= 1 && minutes <= 14)
        std::swap(hours, minutes);
    // "+00:02" arrives here as 2 hours and gives 7200, "-03:30" gives -12600.
    return sign * (hours * 3600 + minutes * 60);
}

StartTime readStartTime(const PN<BaseString>& text, double deviceUTCOffset) {
    double components[6] = {};
    std::string_view rest = TextView(text);
    // Date, hour and minute are required. Missing seconds stay 0.
    if (readWholeNumbers(rest, "--T::", components) < 5)
        return {};
    // Skips the fraction of a second in "10:30:15.250+02:00", which would otherwise hide the zone
    // behind it.
    while (!rest.empty() && (ASCII::isDigit(rest.front()) || rest.front() == '.'))
        rest.remove_prefix(1);
    const double utcOffset = offsetOfZone(rest, deviceUTCOffset);
    // The components are local time: 10:00 at +02:00 is 08:00 in UTC. Components out of range give
    // NaN, which the subtraction keeps.
    return {utcTimestampFromComponents(components) - utcOffset, utcOffset};
}

// The constructor fills the maps and nothing changes them later, so the dives can be read in any
// order. The maps hold dictionaries and texts rather than nodes, because the tree shrinks while
// the dives are read.
class UDDFReader {
public:
    UDDFReader(const PN<XML_MiniNode>& root, double deviceUTCOffset);
    // Null when it tells no time of its start.
    PN<BaseDictionary> readDive(const NN<XML_MiniNode>& element) const;

private:
    // The cylinders of a dive, in the order in which it names them.
    struct Cylinders {
        Owned<BaseArray> list = makeObject<BaseArray>();
        std::map<std::string, uint32_t> ofMix; // positions
    };

    void followLinks(const PN<XML_MiniNode>& information, const NN<BaseDictionary>& dive) const;
    Cylinders readTanks(const NN<XML_MiniNode>& element) const;
    Owned<BaseArray> readSamples(const PN<XML_MiniNode>& samples, Cylinders& cylinders,
                                 const NN<BaseDictionary>& dive) const;
    NN<BaseDictionary> cylinderOfMix(const std::string& id) const;

    const double deviceUTCOffset_;
    std::map<std::string, Owned<BaseDictionary>> sites_; // the keys that they give a dive
    std::map<std::string, Owned<BaseString>> buddies_;
    std::map<std::string, Owned<BaseDictionary>> mixes_;
};

// NaN also for 0 K, which devices write for a temperature that they don't know.
double childElementCelsius(const PN<XML_MiniNode>& element, const NN<BaseString>& name) {
    const double kelvin = childElementDouble(element, name);
    // The comparison is also false for the NaN of a missing element.
    return kelvin > 0 ? temperatureFromKelvin(kelvin, TemperatureUnit::Celsius) : NAN;
}

std::string attribute(const PN<XML_MiniNode>& element, KeyRef name) {
    // A copy, since the maps need keys that outlive the text of the node.
    return std::string(TextView(attributeText(element, name)));
}

// The texts that there are, with the separator between them; null for none.
PN<BaseString> join(std::initializer_list<PN<BaseString>> texts, const char* separator) {
    const Owned<BaseArray> parts = makeObject<BaseArray>();
    for (const PN<BaseString>& text : texts)
        parts->addObject(text);
    if (!BaseArray::count(parts))
        return nullptr;
    return BaseString::stringByJoiningArray(parts, separator);
}

UDDFReader::UDDFReader(const PN<XML_MiniNode>& root, double deviceUTCOffset)
    : deviceUTCOffset_(deviceUTCOffset) {
    // Hands the elements of one name in one section of the file to the reader, together with their
    // ids.
    const auto forEach = [&](const NN<BaseString>& parent, const NN<BaseString>& name, auto read) {
        const PN<Elements> elements =
            XML_MiniNode::childrenNamed(XML_MiniNode::childNamed(root, parent), name);
        for (const auto& element : Elements::items(elements)) {
            const BaseAutoreleasePool pool;
            read(attribute(element, "id"), element);
        }
    };
    forEach("divesite"_S, "site"_S, [&](const std::string& id, const NN<XML_MiniNode>& site) {
        const PN<XML_MiniNode> geography = XML_MiniNode::childNamed(site, "geography"_S);
        // The keys are those of a dive, so that followLinks() can merge a site into it without
        // translation. If an id comes twice, the later definition wins.
        sites_[id] = BaseDictionary::dictionaryWithKeysAndValues(
            {{"site", childElementText(site, "name"_S)},
             {"place", childElementText(geography, "location"_S)},
             {"entry", importedPosition(childElementDouble(geography, "latitude"_S),
                                        childElementDouble(geography, "longitude"_S))}});
    });
    forEach("diver"_S, "buddy"_S, [&](const std::string& id, const NN<XML_MiniNode>& buddy) {
        const PN<XML_MiniNode> personal = XML_MiniNode::childNamed(buddy, "personal"_S);
        buddies_[id] =
            join({childElementText(personal, "firstname"_S), childElementText(personal, "lastname"_S)}, " ");
    });
    forEach("gasdefinitions"_S, "mix"_S, [&](const std::string& id, const NN<XML_MiniNode>& mix) {
        const double oxygen = childElementDouble(mix, "o2"_S), helium = childElementDouble(mix, "he"_S);
        // One value above 1 marks both as per cent: 18 and 45 become 0.18 and 0.45. Exactly 1 is
        // still pure oxygen. A missing value is NaN, compares as false and so decides nothing.
        const double whole = oxygen > 1 || helium > 1 ? 100 : 1; // some programs write per cent
        mixes_[id] = BaseDictionary::dictionaryWithKeysAndValues(
            {{"oxygen", std::isnan(oxygen) ? 0.21 : oxygen / whole},
             {"helium", std::isnan(helium) ? 0 : helium / whole}});
    });
}

// Air for a mix that the file doesn't define.
NN<BaseDictionary> UDDFReader::cylinderOfMix(const std::string& id) const {
    // A copy, because readTanks() adds volume and pressures to it. Two tanks with the same mix
    // would otherwise overwrite each other's values.
    if (const auto mix = mixes_.find(id); mix != mixes_.end())
        return copyOf(*mix->second);
    return BaseDictionary::dictionaryWithKeysAndValues({{"oxygen", 0.21}, {"helium", 0}});
}

void UDDFReader::followLinks(const PN<XML_MiniNode>& information, const NN<BaseDictionary>& dive) const {
    const Owned<BaseArray> buddies = makeObject<BaseArray>();
    const PN<Elements> links = XML_MiniNode::childrenNamed(information, "link"_S);
    for (const auto& link : Elements::items(links)) {
        // A link doesn't tell what kind of thing it refers to, so its id is looked up among sites
        // and buddies alike. An id that neither of them knows is passed over.
        const std::string id = attribute(link, "ref");
        if (const auto site = sites_.find(id); site != sites_.end())
            dive->addEntriesFromDictionary(copyOf(*site->second));
        if (const auto buddy = buddies_.find(id); buddy != buddies_.end())
            buddies->addObject(buddy->second);
    }
    if (BaseArray::count(buddies))
        dive->setObjectForKey(buddies, "buddies");
}

UDDFReader::Cylinders UDDFReader::readTanks(const NN<XML_MiniNode>& element) const {
    constexpr double litresPerCubicMetre = 1000, pascalPerBar = 100000;
    Cylinders cylinders;
    std::vector<Owned<BaseDictionary>> unlinked;
    const PN<Elements> tanks = XML_MiniNode::childrenNamed(element, "tankdata"_S);
    for (const auto& tank : Elements::items(tanks)) {
        const PN<XML_MiniNode> link = XML_MiniNode::childNamed(tank, "link"_S);
        // An absent element gives NaN. The test below is written as !(x > 0) so that NaN and 0
        // both count as an unused slot.
        const double volume = childElementDouble(tank, "tankvolume"_S);
        const double begin = childElementDouble(tank, "tankpressurebegin"_S);
        const double end = childElementDouble(tank, "tankpressureend"_S);
        // Devices write all the slots that they have for tanks.
        if (!link && !(volume > 0) && !(begin > 0) && !(end > 0))
            continue;
        const std::string mix = attribute(link, "ref");
        const NN<BaseDictionary> cylinder = cylinderOfMix(mix);
        // 0.012 cubic metres become 12 litres, and 20000000 Pa become 200 bar.
        cylinder->setDoubleForKey(volume * litresPerCubicMetre, "volume");
        cylinder->setDoubleForKey(begin / pascalPerBar, "begin_pressure");
        cylinder->setDoubleForKey(end / pascalPerBar, "end_pressure");
        // The count is the position that the tank is about to get, so this has to come before
        // addObject(). When two tanks share a mix, emplace() keeps the first position, and a
        // switch to that mix then means the first tank.
        if (link)
            cylinders.ofMix.emplace(mix, BaseArray::count(cylinders.list));
        else
            unlinked.emplace_back(cylinder);
        cylinders.list->addObject(cylinder);
    }
    if (unlinked.empty())
        return cylinders;

    // All tanks hold the only gas, even if the file doesn't say so.
    std::map<std::string, uint32_t> breathed = cylinders.ofMix;
    const PN<Elements> waypoints =
        XML_MiniNode::childrenNamed(XML_MiniNode::childNamed(element, "samples"_S), "waypoint"_S);
    // A gas that is known just from a switch gets position 0. This is used if it turns out to be
    // the sole gas: then no tank has a link, and the first tank is the one to point at. Gases of
    // linked tanks keep their positions.
    for (const auto& waypoint : Elements::items(waypoints))
        if (const PN<XML_MiniNode> change = XML_MiniNode::childNamed(waypoint, "switchmix"_S))
            breathed.emplace(attribute(change, "ref"), 0);
    // Take two tanks without links and switches to "ean32" alone: both tanks get that mix, and
    // ofMix leads to tank 0, so readSamples() doesn't add a third cylinder. With several gases
    // there is no telling which tank held which, and the tanks stay as they are.
    if (breathed.size() == 1) {
        // These are the same dictionaries as in the list. A mix brings just oxygen and helium, so
        // volume and pressures remain.
        for (const Owned<BaseDictionary>& tank : unlinked)
            tank->addEntriesFromDictionary(cylinderOfMix(breathed.begin()->first));
        cylinders.ofMix = std::move(breathed);
    }
    return cylinders;
}

// The oxygen in a rebreather's loop, in bar. By the format it is in Pa, but devices write bar.
double loopPPO2(const NN<XML_MiniNode>& waypoint) {
    // The size of the number tells its unit, as no loop holds 10 bar of oxygen and 10 Pa would be
    // next to nothing: 130000 becomes 1.3, while 1.3 stays. NaN passes through unchanged.
    constexpr double pascalPerBar = 100000, greatest = 10; // bar
    // The calculated pressure is preferred. The set point, which the loop merely aims at, stands
    // in where it is absent.
    double ppo2 = childElementDouble(waypoint, "calculatedpo2"_S);
    if (std::isnan(ppo2))
        ppo2 = childElementDouble(waypoint, "setpo2"_S);
    return ppo2 > greatest ? ppo2 / pascalPerBar : ppo2;
}

// Also tells the dive whether it was on a rebreather: on open circuit the diluent would give the diver far
// less oxygen, and the log would tell him too low a CNS.
Owned<BaseArray> UDDFReader::readSamples(const PN<XML_MiniNode>& samples, Cylinders& cylinders,
                                         const NN<BaseDictionary>& dive) const {
    Owned<BaseArray> result = makeObject<BaseArray>();
    // isOnLoop follows the latest mode that a waypoint told. wasOnLoop stays true once it is set,
    // which is how a later sample off the loop is recognized as a bailout.
    bool isOnLoop = false, wasOnLoop = false;
    const auto markOpenCircuit = [&](const NN<BaseDictionary>& sample) {
        sample->setObjectForKey(true, "open_circuit");
        dive->setObjectForKey(true, "bailout");
    };
    Owned<BaseNumber> nextGas; // of a waypoint that is no sample
    // This empties the element as it goes. Whatever else needs the waypoints, such as the search
    // for switches in readTanks(), has to run before.
    consumeChildElements(samples, [&](const NN<XML_MiniNode>& waypoint) {
        if (waypoint->name()->text() != "waypoint")
            return;
        const PN<XML_MiniNode> change = XML_MiniNode::childNamed(waypoint, "switchmix"_S);
        if (attributeText(change, "ref")) {
            const std::string mix = attribute(change, "ref");
            // A mix without a tank gets a cylinder of its own at the end of the list: behind two
            // tanks its position is 2.
            const auto [position, isNew] = cylinders.ofMix.emplace(mix, BaseArray::count(cylinders.list));
            if (isNew)
                cylinders.list->addObject(cylinderOfMix(mix));
            nextGas = BaseNumber::numberWithValue(BaseNumber::valueWithInteger(position->second));
        }
        // Without a time or a depth there is no sample. The switch was handled first, so that it
        // isn't lost with such a waypoint.
        const PN<BaseDictionary> sample = importedSample(childElementDouble(waypoint, "divetime"_S),
                                                         childElementDouble(waypoint, "depth"_S),
                                                         childElementCelsius(waypoint, "temperature"_S));
        if (!sample)
            return;
        // A waypoint that tells no mode keeps the last one. Any type other than "closedcircuit"
        // means off the loop.
        if (const std::string mode = attribute(XML_MiniNode::childNamed(waypoint, "divemode"_S), "type");
            !mode.empty())
            isOnLoop = mode == "closedcircuit";
        if (isOnLoop) {
            sample->setDoubleForKey(loopPPO2(waypoint), "setpoint");
            // Entered once, at the first sample on the loop. The result then holds just the
            // samples before it, which passed as open circuit without a mark and get it now. For
            // the modes open, open, closed, open, the first, second and fourth samples end up
            // marked.
            if (!std::exchange(wasOnLoop, true)) {
                dive->setObjectForKey(logNameOf(DiveMode::ClosedCircuitRebreather), "mode");
                for (const Owned<BaseDictionary>& earlier : BaseArray::dictionaries(result))
                    markOpenCircuit(earlier);
            }
        } else if (wasOnLoop) {
            markOpenCircuit(sample.nonNull());
        }
        sample->setObjectForKey(nextGas, "gas");
        // Cleared once it is handed over, so that a gas stands at the sample where it changes and
        // isn't repeated.
        nextGas = nullptr;
        result->addObject(sample);
    });
    return result;
}

PN<BaseString> readNotes(const PN<XML_MiniNode>& notes) {
    const Owned<BaseArray> paragraphs = makeObject<BaseArray>();
    const PN<Elements> elements = XML_MiniNode::childrenNamed(notes, "para"_S);
    // Blank paragraphs are skipped, so notes of nothing but white space end up as null.
    for (const auto& element : Elements::items(elements))
        if (const PN<BaseString>& text = element->text())
            if (const NN<BaseString> paragraph = text->stringByTrimmingWhitespace(); paragraph->length())
                paragraphs->addObject(paragraph);
    if (!BaseArray::count(paragraphs))
        return nullptr;
    return BaseString::stringByJoiningArray(paragraphs, "\n");
}

PN<BaseDictionary> UDDFReader::readDive(const NN<XML_MiniNode>& element) const {
    const PN<XML_MiniNode> before = XML_MiniNode::childNamed(element, "informationbeforedive"_S);
    const auto [start, utcOffset] = readStartTime(childElementText(before, "datetime"_S), deviceUTCOffset_);
    // The caller counts such a dive as unusable.
    if (std::isnan(start))
        return nullptr;
    NN<BaseDictionary> dive = newImportedEntryDictionary();
    dive->setObjectsForKeys({{"start", start}, {"utc_offset", utcOffset}});
    dive->setDoubleForKey(childElementDouble(before, "divenumber"_S), "number");
    dive->setDoubleForKey(childElementCelsius(before, "airtemperature"_S), "air_temperature");
    followLinks(before, dive);

    // Has to run before readSamples(), which uses up the waypoints.
    Cylinders cylinders = readTanks(element);
    const Owned<BaseArray> samples =
        readSamples(XML_MiniNode::childNamed(element, "samples"_S), cylinders, dive);
    // Stored after the samples are read, since these may have added cylinders.
    if (BaseArray::count(cylinders.list))
        dive->setObjectForKey(cylinders.list, "cylinders");
    if (BaseArray::count(samples))
        dive->setObjectForKey(samples, "samples");

    const PN<XML_MiniNode> after = XML_MiniNode::childNamed(element, "informationafterdive"_S);
    dive->setDoubleForKey(childElementDouble(after, "greatestdepth"_S), "max_depth");
    dive->setDoubleForKey(childElementDouble(after, "averagedepth"_S), "average_depth");
    dive->setDoubleForKey(childElementDouble(after, "diveduration"_S), "duration");
    dive->setDoubleForKey(childElementCelsius(after, "lowesttemperature"_S), "water_temperature");
    // Typed by the diver: "20 ft".
    dive->setDoubleForKey(leadingQuantity(childElementText(after, "visibility"_S)), "visibility");
    dive->setObjectForKey(readNotes(XML_MiniNode::childNamed(after, "notes"_S)), "notes");
    const double rating = childElementDouble(XML_MiniNode::childNamed(after, "rating"_S), "ratingvalue"_S);
    // Halves the scale of the file for the log and rounds halves up: 7 gives 3.5 and then 4. A
    // missing rating stays NaN.
    dive->setDoubleForKey(std::round(rating * 0.5), "rating");
    // Comes last, because it fills just what the file left unknown.
    fillSummaryFromSamples(dive);
    return dive;
}
} // namespace

std::optional<ImportedDives> importUDDF(const NN<BaseBuffer>& file, double deviceUTCOffset) {
    const PN<XML_MiniNode> root = parseXMLFromBuffer(file);
    // Null tells that this isn't UDDF at all. A UDDF file without dives gives an empty result
    // instead.
    if (!root || root->name()->text() != "uddf")
        return std::nullopt;
    // Reads the definitions ahead of the dives, so it doesn't matter where in the file they stand.
    const UDDFReader reader(root, deviceUTCOffset);
    ImportedDives result;
    const PN<Elements> groups =
        XML_MiniNode::childrenNamed(XML_MiniNode::childNamed(root, "profiledata"_S), "repetitiongroup"_S);
    // A dive leaves the tree once it has been read, so the tree shrinks while the result grows.
    for (const auto& group : Elements::items(groups))
        consumeChildElements(group, [&](const NN<XML_MiniNode>& element) {
            if (element->name()->text() != "dive")
                return;
            if (const PN<BaseDictionary> dive = reader.readDive(element))
                result.add(dive.nonNull());
            else
                ++result.unusableCount;
        });
    return result;
}
