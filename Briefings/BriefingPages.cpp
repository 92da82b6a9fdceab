/*
 * Builds pages and slate lines of a dive briefing from two records: the roster comes from
 * briefingRecord_, while photos, routes, signals, phones and help come from siteRecord_.
 * rosterTable and photosTable return nested dictionaries and arrays of cells, or null when they
 * have nothing to show. The slate methods first gather plain strings; addSlateLines then lays them
 * out in rows and stores these in the dictionary its caller passes in. Nothing here changes the
 * records.
 */
#include "Briefings/BriefingVocabulary.h"
#include "Briefings/DiveBriefingToPDF.h"
#include "Core/IO/FileNames.h"

#include <algorithm>

using namespace BriefingTexts;

namespace {
// Callers test the result for null before they read a value, which keeps a missing number apart
// from a real 0.
PN<BaseNumber> numberUnder(const PN<BaseDictionary>& record, KeyRef key) {
    return asBaseNumber(BaseDictionary::objectForKey(record, key));
}

// The text handed over with the key is made from the kind itself: "swim_through" becomes "Swim
// through". Just an ASCII letter from a to z is raised, so the first byte of a longer UTF-8
// character stays intact.
std::string kindName(std::string_view kind) {
    std::string name(kind);
    std::ranges::replace(name, '_', ' ');
    if (!name.empty() && name[0] >= 'a' && name[0] <= 'z')
        name[0] = static_cast<char>(name[0] - 'a' + 'A');
    return localizedWithSuffix("BRIEFING_SYMBOL_", kind, name);
}

// With blanks that don't end a line between its groups.
std::string withWholePhoneNumber(std::string_view text) {
    // A blank counts when a digit or ")" stands before it and a digit, perhaps after "(", follows.
    // In "12 (3) 45" both blanks are replaced. The lookahead doesn't consume the next digit, so
    // that digit can also begin the next match, as in "1 2 3".
    return std::string(
        argument(text)->stringByReplacingRegex("([0-9)]) (?=\\(?[0-9])"_S, "$1\u00A0")->text());
}
} // namespace

PN<BaseDictionary> DiveBriefingToPDF::rosterTable() const {
    const auto divers = BaseDictionary::dictionariesForKey(briefingRecord_, "roster");
    if (divers.empty())
        return nullptr;
    // A number is formatted in the reader's units; anything else is shown as the text that was
    // entered.
    const auto pressure = [&](const PN<BaseDictionary>& diver, KeyRef key) {
        const PN<BaseNumber> number = numberUnder(diver, key);
        return number ? units_.pressure(BaseObject::doubleValue(number)) : textOf(diver, key);
    };
    const auto rows = makeObject<BaseArray>();
    for (const auto& diver : divers)
        rows->addObject(row({textOrNumberOf(diver, "name"), textOrNumberOf(diver, "certification"),
                             textOrNumberOf(diver, "buddy_group"), textOrNumberOf(diver, "gas"),
                             pressure(diver, "start_pressure"), pressure(diver, "end_pressure"),
                             textOrNumberOf(diver, "time_in"), textOrNumberOf(diver, "time_out")}));
    // These eight titles must keep the order of the eight cells in each diver's row above.
    const auto header = row(
        {localizedOrFallback("BRIEFING_DIVER"_S, "Diver"),
         localizedOrFallback("BRIEFING_CERTIFICATION"_S, "Certification"),
         localizedOrFallback("BRIEFING_BUDDY_GROUP"_S, "Pair"), localizedOrFallback("BRIEFING_GAS"_S, "Gas"),
         localizedOrFallback("BRIEFING_START"_S, "Start"), localizedOrFallback("BRIEFING_END"_S, "End"),
         localizedOrFallback("BRIEFING_IN"_S, "In"), localizedOrFallback("BRIEFING_OUT"_S, "Out")});
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"sections", BaseDictionary::dictionaryWithKeysAndValues(
                          {{"title", singleCell(localizedOrFallback("BRIEFING_ROSTER"_S, "Roster"))},
                           {"header", BaseArray::arrayWithObjects({header})},
                           {"values", rows}})}});
}

// Tries three sources in turn: the sketch item whose id is the photo's anchor, then the bare fact
// that the photo has a point, then an empty string.
std::string DiveBriefingToPDF::photoPlace(const PN<BaseDictionary>& photo) const {
    const std::string anchor = textOf(photo, "anchor");
    const auto sketches = BaseDictionary::dictionariesForKey(siteRecord_, "sketches");
    // Items are looked up in the first sketch alone. With no sketch or no anchor there is nothing
    // to search; the list of sketches then merely gives both branches one type, and the test below
    // matches none of it.
    const auto items = sketches.empty() || anchor.empty()
                           ? sketches
                           : BaseDictionary::dictionariesForKey(sketches.front(), "items");
    const auto found = std::ranges::find_if(
        items, [&](const auto& item) { return !anchor.empty() && textOf(item, "id") == anchor; });
    if (found != items.end()) {
        const NN<BaseDictionary> item = *found;
        const std::string kind = textOf(item, "kind"), text = textOf(item, "text");
        // A numbered point of interest is named from the site's own list: number 3 gives "3 · "
        // and the name. If no point there has both a name and that number, the general term with
        // the number is returned. A "poi" item without a number goes on to its text or kind.
        if (const PN<BaseNumber> number = numberUnder(item, "n"); kind == "poi" && number) {
            const int32_t n = BaseObject::intValue(number);
            for (const auto& point : BaseDictionary::dictionariesForKey(siteRecord_, "points_of_interest"))
                if (const std::string name = textOf(point, "name");
                    !name.empty() && numberUnder(point, "n") && BaseDictionary::intForKey(point, "n") == n)
                    return format("%d · %S", n, argument(name));
            return format("%S %d",
                          argument(localizedOrFallback("BRIEFING_POINT_OF_INTEREST"_S, "Point of interest")),
                          n);
        }
        // The item's own text wins over its kind. An item with neither falls through to the test
        // for a point on the map.
        if (!text.empty() || !kind.empty())
            return text.empty() ? kindName(kind) : text;
    }
    return BaseDictionary::arrayForKey(photo, "point")
               ? localizedOrFallback("BRIEFING_PHOTO_ON_MAP"_S, "On the map")
               : std::string();
}

PN<BaseDictionary> DiveBriefingToPDF::photosTable() const {
    struct Photo {
        // Holds a dictionary with the image, or an empty string in the place that fills up the
        // last pair.
        Owned<BaseObject> picture;
        std::string caption;
    };
    std::vector<Photo> photos;
    unsigned number = 0; // as in the site, where some may be unusable
    for (const auto& photo : BaseDictionary::dictionariesForKey(siteRecord_, "photos")) {
        ++number;
        const std::string file = textOf(photo, "file");
        // A rejected file name still uses up its number: if the second of three photos is skipped,
        // the captions begin with 1 and 3.
        if (!isSafeFileName(file))
            continue;
        std::string caption = std::to_string(number);
        append(caption, textOf(photo, "caption"));
        append(caption, photoPlace(photo));
        const NN<BaseString> path = imagesDirectory_->stringByAppendingPathComponent(argument(file));
        photos.push_back({BaseDictionary::dictionaryWithKeysAndValues(
                              {{"image", BaseString::stringWithFormat("file://%S", path)}}),
                          caption});
    }
    if (photos.empty())
        return nullptr;

    // The first group holds just the title; the groups added below hold two photos each.
    const auto groups = BaseArray::arrayWithObjects({BaseDictionary::dictionaryWithKeysAndValues(
        {{"title", singleCell(localizedOrFallback("BRIEFING_PHOTOS"_S, "Photos"))}})});
    // Rounds up to an even count, 3 to 4 while 4 stays 4, because the loop below reads photos[i +
    // 1] without a check.
    photos.resize((photos.size() + 1) / 2 * 2, {""_S, ""});
    for (size_t i = 0; i < photos.size(); i += 2)
        groups->addObject(BaseDictionary::dictionaryWithKeysAndValues({
            {"pair", BaseArray::arrayWithObjects(
                         {BaseArray::arrayWithObjects({photos[i].picture, ""_S, photos[i + 1].picture})})},
            {"caption", BaseArray::arrayWithObjects({row({photos[i].caption, "", photos[i + 1].caption})})},
            {"spacer", singleCell("")},
        }));
    return BaseDictionary::dictionaryWithKeysAndValues({{"sections", groups}});
}

// Gives one or two lines for a route: its name, with depth and duration if asked for, then its
// direction.
std::vector<std::string> DiveBriefingToPDF::slateRoutes(RouteFigures routeFigures) const {
    std::vector<std::string> lines;
    for (const auto& route : BaseDictionary::dictionariesForKey(siteRecord_, "routes")) {
        const std::string name = textOf(route, "name"), direction = textOf(route, "direction");
        // This also declares figures, which starts empty and stays so for a route with neither
        // depth nor duration.
        std::string line = name.empty() ? localizedOrFallback("BRIEFING_ROUTE"_S, "Route") : name, figures;
        if (const PN<BaseNumber> depth = numberUnder(route, "max_depth"))
            figures = units_.length(BaseObject::doubleValue(depth));
        if (const PN<BaseNumber> duration = numberUnder(route, "duration"))
            append(figures, Units::duration(BaseObject::doubleValue(duration)), "\u00A0·\u00A0"); // one line
        if (routeFigures == RouteFigures::Shown)
            append(line, figures);
        lines.push_back(line);
        // The direction in the site's own words wins over the coded one. The variable is used
        // again, as the first line is already stored.
        line = direction.empty() ? titleOf("route_directions", route, "direction_code") : direction;
        if (!line.empty())
            lines.push_back(line);
    }
    return lines;
}

std::vector<std::string> DiveBriefingToPDF::slateSignals() const {
    std::vector<std::string> lines;
    // addSlateLines looks for exactly this bullet and blank to tie them together, so change both
    // places at once.
    for (const auto& signal : BaseDictionary::stringsForKey(siteRecord_, "signals"))
        lines.push_back("• " + vocabularyTitle("hand_signals", signal->text()));
    return lines;
}

// Gives at most two lines, oxygen before radio; addSlateLines relies on that limit.
std::vector<std::string> DiveBriefingToPDF::slateHelp() const {
    const PN<BaseDictionary> emergency = BaseDictionary::dictionaryForKey(siteRecord_, "emergency");
    std::vector<std::string> lines;
    // The described location wins over the titles of the coded places.
    const std::string place = textOf(emergency, "oxygen_location"),
                      places = titlesOf("oxygen_places", emergency, "oxygen_places");
    if (!place.empty() || !places.empty())
        lines.push_back("O2" + localizedOrFallback(": "_S, ": ") + (place.empty() ? places : place));
    if (const std::string channel = textOrNumberOf(emergency, "vhf_channel"); !channel.empty())
        lines.push_back("VHF " + channel);
    return lines;
}

std::vector<std::string> DiveBriefingToPDF::slatePhones() const {
    const PN<BaseDictionary> emergency = BaseDictionary::dictionaryForKey(siteRecord_, "emergency");
    std::vector<std::string> lines;
    for (const auto& phone : BaseDictionary::dictionariesForKey(emergency, "phones")) {
        const std::string label = textOf(phone, "label");
        // A label in the site's own words wins over the coded one. The blanks in the number are
        // made unbreakable here, which is why addSlateLines adds the phones unchanged.
        lines.push_back((label.empty() ? titleOf("phone_labels", phone, "label_code") : label) + "  " +
                        withWholePhoneNumber(textOrNumberOf(phone, "number")));
    }
    return lines;
}

void DiveBriefingToPDF::addSlateLines(const NN<BaseDictionary>& sections) const {
    std::vector<std::string> help = slateHelp();
    if (!help.empty()) {
        // Fills up to the two cells of the row. With a radio channel but no oxygen, the channel
        // stands in the first cell and the second is empty.
        help.resize(2);
        sections->setObjectForKey(
            BaseArray::arrayWithObjects({row({withWholeNumbers(help[0]), withWholeNumbers(help[1])})}),
            "help");
    }
    const std::vector<std::string> routes = slateRoutes(RouteFigures::Shown), phones = slatePhones();
    const auto rows = makeObject<BaseArray>();
    // Routes and phones are independent columns side by side. With four route lines and two
    // phones, rows three and four have an empty right cell.
    for (size_t i = 0; i < std::max(routes.size(), phones.size()); ++i)
        rows->addObject(
            row({i < routes.size() ? withWholeNumbers(routes[i]) : "", i < phones.size() ? phones[i] : ""}));
    sections->setObjectForKey(rows, "lines");

    constexpr size_t longestCell = 900; // bytes; a cell can't be broken between two pages
    std::string signals;
    for (const std::string& signal : slateSignals())
        append(signals, signal, " ");
    // No bullet stands alone at the end of a line.
    const NN<BaseString> text = argument(signals)->stringByReplacingOccurrencesOfString("• ", "•\u00A0"_S);
    const auto cells = makeObject<BaseArray>();
    // The text is cut after its blanks were replaced, since a no-break space takes two bytes in
    // UTF-8 and would otherwise push a part over the limit.
    for (const std::string& part : partsOf(withWholeNumbers(text->text()), longestCell))
        cells->addObject(row({part}));
    sections->setObjectForKey(cells, "signals");
}
