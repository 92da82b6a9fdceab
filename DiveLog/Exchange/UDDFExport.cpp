/*
 * Renders the dives of the log as UDDF text and hands the finished document to a callback piece by
 * piece. A dive becomes XML as soon as it arrives, while its site, buddies and gas mixes go to
 * lists of their own, because the document puts these before the dives that link to them. So
 * nothing can be written until the last dive has been added. The ids of dives, sites and mixes
 * come from a running count of dives, which therefore has to stay the same from the start of a
 * dive to its end.
 */
#include "Core/Utility/BaseDate.h"
#include "DiveLog/Exchange/ExchangeFormats.h"
#include "DiveLog/Exchange/ExportText.h"
#include "Model/LogNames.h"

#include <map>
#include <string>

// UDDF keeps people, sites and gases apart from the dives that link them, in SI units. Its schema sets the
// order of the elements within a dive, and doesn't allow a list without elements.

namespace {
constexpr double freezingPoint = 273.15; // K
constexpr double pascalPerBar = 100000;

class UDDFDocument {
public:
    void addDive(const NN<BaseDictionary>& dive);
    bool write(WritePiece write) const;

private:
    using Dictionaries = std::vector<Owned<BaseDictionary>>;

    bool addSite(const NN<BaseDictionary>& dive);
    size_t idOfBuddy(const NN<BaseString>& name);
    void appendInformationBeforeDive(FormatBuffer& xml, const NN<BaseDictionary>& dive);
    void appendTanks(FormatBuffer& xml, const Dictionaries& cylinders);
    void appendSamples(FormatBuffer& xml, const NN<BaseDictionary>& dive, size_t cylinderCount) const;

    // Index of the dive that is being added, from 0. It goes into the ids of the dive, its site
    // and its mixes, and into the links to them.
    uint32_t diveCount_ = 0;
    // The value is the number in the buddy's id, so that a name shared by many dives is defined
    // once.
    std::map<std::string, size_t, std::less<>> buddyIds_; // by name
    // Finished pieces of XML, in the order in which the dives brought them.
    std::vector<Owned<BaseString>> buddies_, sites_, mixes_, dives_;
};

void appendNumber(FormatBuffer& xml, const char* element, double number, int decimals) {
    // An unknown value is NaN and leaves no element. NaN also survives the conversion of units, so
    // callers can calculate without a check of their own.
    if (!std::isnan(number))
        xml.appendFormat("<%s>%S</%s>", element, formatTrimmedDecimal(number, decimals), element);
}

void appendTemperature(FormatBuffer& xml, const char* element, const NN<BaseDictionary>& source, KeyRef key) {
    // 20 degrees Celsius become 293.15 K. A missing temperature has to be NaN here, as a 0 would
    // turn into a believable 273.15.
    appendNumber(xml, element, BaseDictionary::numberForKey(source, key) + freezingPoint, 2);
}

bool UDDFDocument::addSite(const NN<BaseDictionary>& dive) {
    // One of the three is enough for a site. Without them the answer is false, and the caller must
    // not write a link, for it would point to nothing.
    const PN<BaseString> site = textForKey(dive, "site"), place = textForKey(dive, "place");
    const PN<BaseDictionary> position = BaseDictionary::dictionaryForKey(dive, "entry");
    if (!site && !place && !position)
        return false;
    FormatBuffer xml;
    // The id takes the number of the dive, so two dives at one place give two sites with the same
    // name.
    xml.appendFormat("<site id=\"site-%u\"><name>%S</name><geography><location>%S</location>", diveCount_,
                     xmlText(site), xmlText(place));
    appendNumber(xml, "latitude", BaseDictionary::numberForKey(position, "latitude"), 6);
    appendNumber(xml, "longitude", BaseDictionary::numberForKey(position, "longitude"), 6);
    xml.appendString("</geography></site>\n");
    sites_.emplace_back(xml.makeString());
    return true;
}

size_t UDDFDocument::idOfBuddy(const NN<BaseString>& name) {
    // The size is taken before the insertion, so the first name gets 0 and the next new one 1. For
    // a known name emplace() changes nothing and hands back the entry with its old number.
    const auto [entry, isNew] = buddyIds_.emplace(name->text(), buddyIds_.size());
    if (isNew)
        buddies_.emplace_back(BaseString::stringWithFormat(
            "<buddy id=\"buddy-%u\"><personal><firstname>%S</firstname><lastname>"
            "</lastname></personal></buddy>\n",
            entry->second, xmlText(name)));
    return entry->second;
}

void UDDFDocument::appendInformationBeforeDive(FormatBuffer& xml, const NN<BaseDictionary>& dive) {
    xml.appendString("<informationbeforedive>");
    // The definition and this link both take their number from diveCount_, which is why they
    // match.
    if (addSite(dive))
        xml.appendFormat("<link ref=\"site-%u\"/>", diveCount_);
    for (const Owned<BaseString>& buddy : BaseDictionary::stringsForKey(dive, "buddies"))
        xml.appendFormat("<link ref=\"buddy-%u\"/>", idOfBuddy(buddy));
    // An empty optional compares as less than any number, so a missing dive number is left out
    // just like 0.
    if (const auto number = wholeNumberForKey(dive, "number"); number > 0)
        xml.appendFormat("<divenumber>%d</divenumber>", *number);
    xml.appendFormat("<datetime>%S</datetime>",
                     formatISODateTimeWithOffset(BaseDictionary::numberForKey(dive, "start"),
                                                 BaseDictionary::numberForKey(dive, "utc_offset")));
    appendTemperature(xml, "airtemperature", dive, "air_temperature");
    xml.appendString("</informationbeforedive>");
}

void UDDFDocument::appendTanks(FormatBuffer& xml, const Dictionaries& cylinders) {
    constexpr double litresPerCubicMetre = 1000;
    // A cylinder yields a mix for the list of gases and a tank for the dive, tied by dive and
    // position: the second cylinder of the first dive has mix-0-1. Equal gases aren't merged, so
    // that appendSamples() can name a mix by the position of its cylinder alone.
    for (size_t i = 0; i < cylinders.size(); ++i) {
        const auto valueOf = [&](KeyRef key) { return BaseDictionary::numberForKey(cylinders[i], key); };
        const auto valueOr = [&](KeyRef key, double value) {
            return BaseDictionary::numberForKey(cylinders[i], key, value);
        };
        const PN<BaseString> name = textForKey(cylinders[i], "name");
        FormatBuffer mix;
        mix.appendFormat("<mix id=\"mix-%u-%u\"><name>%S</name>", diveCount_, i,
                         xmlText(name ? name : PN<BaseString>(gasMixLabel(cylinders[i]))));
        // A cylinder that doesn't tell its gas counts as air.
        appendNumber(mix, "o2", valueOr("oxygen", 0.21), 6);
        appendNumber(mix, "he", valueOr("helium", 0), 6);
        mix.appendString("</mix>\n");
        mixes_.emplace_back(mix.makeString());

        xml.appendFormat("<tankdata><link ref=\"mix-%u-%u\"/>", diveCount_, i);
        // 12 litres become 0.012 cubic metres, and 200 bar become 20000000 Pa. Six decimals of a
        // cubic metre still tell single millilitres.
        appendNumber(xml, "tankvolume", valueOf("volume") / litresPerCubicMetre, 6);
        appendNumber(xml, "tankpressurebegin", valueOf("begin_pressure") * pascalPerBar, 0);
        appendNumber(xml, "tankpressureend", valueOf("end_pressure") * pascalPerBar, 0);
        xml.appendString("</tankdata>");
    }
}

void UDDFDocument::appendSamples(FormatBuffer& xml, const NN<BaseDictionary>& dive,
                                 size_t cylinderCount) const {
    const Dictionaries samples = BaseDictionary::dictionariesForKey(dive, "samples");
    if (samples.empty())
        return;
    const bool isOnRebreather = valueWithLogName(BaseDictionary::stringForKey(dive, "mode"),
                                                 DiveMode::OpenCircuit) == DiveMode::ClosedCircuitRebreather;
    xml.appendString("<samples>");
    for (const Owned<BaseDictionary>& sample : samples) {
        // Frees the temporary objects of a sample before the next one, so that they don't pile up
        // over a long dive.
        const BaseAutoreleasePool pool;
        xml.appendString("<waypoint>");
        appendNumber(xml, "depth", BaseDictionary::numberForKey(sample, "depth"), 2);
        appendNumber(xml, "divetime", BaseDictionary::numberForKey(sample, "t"), 1);
        // On a rebreather dive a sample counts as on the loop unless it is marked as open circuit.
        // Off the loop the set point says nothing about the gas that is breathed, so it is left
        // out.
        const bool isOnLoop = isOnRebreather && !BaseDictionary::boolForKey(sample, "open_circuit");
        if (const double setPoint = BaseDictionary::numberForKey(sample, "setpoint");
            isOnLoop && !std::isnan(setPoint))
            xml.appendFormat("<setpo2 setby=\"computer\">%S</setpo2>",
                             formatTrimmedDecimal(setPoint * pascalPerBar, 0));
        // The position among the cylinders completes the id that appendTanks() gave to the mix, so
        // both have to count the same list in the same order.
        if (const auto cylinder = cylinderOfSample(sample, cylinderCount))
            xml.appendFormat("<switchmix ref=\"mix-%u-%d\"/>", diveCount_, *cylinder);
        appendTemperature(xml, "temperature", sample, "temperature");
        if (isOnRebreather)
            xml.appendFormat("<divemode type=\"%s\"/>", isOnLoop ? "closedcircuit" : "opencircuit");
        xml.appendString("</waypoint>");
    }
    xml.appendString("</samples>");
}

void appendInformationAfterDive(FormatBuffer& xml, const NN<BaseDictionary>& dive) {
    xml.appendString("<informationafterdive>");
    appendNumber(xml, "greatestdepth", depthOfDive(dive), 2);
    appendNumber(xml, "averagedepth", BaseDictionary::numberForKey(dive, "average_depth"), 2);
    appendNumber(xml, "diveduration", durationOfDive(dive), 0);
    appendTemperature(xml, "lowesttemperature", dive, "water_temperature");
    appendNumber(xml, "visibility", BaseDictionary::numberForKey(dive, "visibility"), 6);
    if (const PN<BaseString> notes = textForKey(dive, "notes"))
        xml.appendFormat("<notes><para>%S</para></notes>", xmlText(notes));
    // The rating is doubled for the file, and the import halves it again: 4 is written as 8 and
    // comes back as 4.
    if (const auto rating = wholeNumberForKey(dive, "rating"); rating > 0)
        xml.appendFormat("<rating><ratingvalue>%d</ratingvalue></rating>", 2 * *rating);
    xml.appendString("</informationafterdive>");
}

void UDDFDocument::addDive(const NN<BaseDictionary>& dive) {
    const BaseAutoreleasePool pool;
    const Dictionaries cylinders = BaseDictionary::dictionariesForKey(dive, "cylinders");
    FormatBuffer xml;
    xml.appendFormat("<dive id=\"dive-%u\">", diveCount_);
    // These calls append to one buffer, so their order is that of the elements in the dive.
    appendInformationBeforeDive(xml, dive);
    appendTanks(xml, cylinders);
    appendSamples(xml, dive, cylinders.size());
    appendInformationAfterDive(xml, dive);
    xml.appendString("</dive>\n");
    dives_.emplace_back(xml.makeString());
    // Comes last, because the calls above build their ids from the old value.
    ++diveCount_;
}

bool UDDFDocument::write(WritePiece write) const {
    // all_of() stops at the first piece that the callback refuses, and the chains of && then skip
    // whatever is left. A failure so ends the export at once and comes back as false.
    const auto writeList = [&](const std::vector<Owned<BaseString>>& items, TextView begin, TextView end) {
        return write(begin) && std::ranges::all_of(items, write) && write(end);
    };
    // Tells the time of the export in UTC, hence the offset of 0.
    const NN<BaseString> head = BaseString::stringWithFormat(
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
        "<uddf version=\"3.2.3\" xmlns=\"http://www.streit.cc/uddf/3.2/\">\n"
        "<generator><name>Halcyra</name><type>logbook</type><manufacturer id=\"brinmoor\"><name>Brinmoor"
        "</name></manufacturer><datetime>%S</datetime></generator>\n",
        formatISODateTimeWithOffset(BaseDate::getTimestamp(), 0));
    // Definitions go before the dives. The list of buddies also holds the owner, so it has an
    // element even when no dive names a buddy.
    return write(head) &&
           writeList(buddies_,
                     "<diver><owner id=\"owner\"><personal><firstname>Diver</firstname><lastname></lastname>"
                     "</personal></owner>\n",
                     "</diver>\n") &&
           writeList(sites_, "<divesite>\n", "</divesite>\n") &&
           (mixes_.empty() || writeList(mixes_, "<gasdefinitions>\n", "</gasdefinitions>\n")) &&
           (dives_.empty() || writeList(dives_, "<profiledata><repetitiongroup id=\"group\">\n",
                                        "</repetitiongroup></profiledata>\n")) &&
           write("</uddf>\n");
}
} // namespace

bool exportUDDF(DiveSource dives, WritePiece write) {
    UDDFDocument document;
    // The document keeps text made from a dive, not its dictionary, so the source may let go of a
    // dive after the call.
    dives([&](const NN<BaseDictionary>& dive) { document.addDive(dive); });
    return document.write(write);
}
