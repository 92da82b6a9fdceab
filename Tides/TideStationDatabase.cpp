/*
 * Reads the station file into a list of stations and finds them by identifier or by distance.
 * load() parses the JSON piece by piece, turns each entry into a TideStation at once and collects
 * the other members for the defaults and attributions. Both lookups go through the whole list and
 * hand out copies, so the shared stations stay as loaded.
 */
#include "Tides/TideStationDatabase.h"

#include "Core/Utility/BaseAutoreleasePool.h"
#include "Core/Utility/JSONParser.h"
#include "Tides/Geodesic.h"

#include <algorithm>

PN<TideStationDatabase> TideStationDatabase::load(const PN<BaseBuffer>& file) {
    if (!file)
        return nullptr;
    // One station at a time, since all of them as dictionaries take ten times the room of the stations.
    JSONParser::Parser parser(file->text());
    std::vector<Owned<TideStation>> stations;
    // The pool frees each entry's temporary objects before the next is read, while the list owns
    // its stations. False means broken JSON and ends the load; an entry that makes no station is
    // skipped with true.
    const auto readStation = [&](const PN<BaseString>&) {
        const BaseAutoreleasePool pool;
        Owned<BaseObject> entry;
        if (parser.parseValue(entry) == JSONValueKind::kNone)
            return false;
        if (const PN<TideStation> station = TideStation::stationWithDictionary(asBaseDictionary(entry)))
            stations.push_back(station);
        return true;
    };
    const auto description = makeObject<BaseDictionary>();
    const auto readEntry = [&](const PN<BaseString>& key) {
        if (key && key->text() == "stations")
            return parser.parseMembers(readStation);
        Owned<BaseObject> value;
        const bool isRead = parser.parseValue(value) != JSONValueKind::kNone;
        description->setObjectForKey(value, key);
        return isRead;
    };
    // Text after the end of the object makes the file invalid too.
    if (!parser.parseMembers(readEntry) || !parser.isAtEnd() || stations.empty())
        return nullptr;
    // Waits until everything is parsed, since "source_name" may come after "stations".
    for (const Owned<TideStation>& station : stations) {
        const BaseAutoreleasePool pool;
        if (!station->source())
            station->setSource(BaseDictionary::stringForKey(description, "source_name"));
    }
    stations.shrink_to_fit();
    return makeObject<TideStationDatabase>(std::move(stations),
                                           BaseDictionary::arrayForKey(description, "attributions"));
}

// Of several stations with the same identifier the first in the file is found.
PN<TideStation> TideStationDatabase::stationWithId(const PN<BaseString>& identifier) const {
    if (identifier)
        for (const auto& station : stations_)
            if (station->identifier()->isEqual(*identifier))
                return copyOf(*station);
    return nullptr;
}

NN<BaseTypedArray<TideStation>> TideStationDatabase::stationsNear(GeoPoint position, TideStationKind kind,
                                                                  double radius, size_t limit) const {
    std::vector<std::pair<double, const TideStation*>> found;
    for (const auto& station : stations_) {
        // The difference in latitude alone is a lower bound of the distance and cheaper to
        // compute. With a radius of 50 km, a station half a degree further north, some 55 km, is
        // dropped here.
        if (station->kind() != kind ||
            std::abs(station->position().latitude - position.latitude) * metresPerDegree > radius)
            continue;
        const double distance = haversineDistance(position, station->position());
        if (distance <= radius)
            found.emplace_back(distance, station.get());
    }
    std::sort(found.begin(), found.end());
    auto stations = makeObject<BaseTypedArray<TideStation>>();
    // Copies are made for the stations returned, not for all those found.
    for (size_t i = 0; i < std::min(found.size(), limit); ++i)
        stations->addObject(copyOf(*found[i].second));
    return stations;
}

LiteralString TideStationDatabase::getClass() const {
    return "TideStationDatabase";
}
