#include "Tides/TideStationDatabase.h"

#include "Core/Utility/JSONParser.h"
#include "Tides/Geodesic.h"

#include <algorithm>

PN<TideStationDatabase> TideStationDatabase::load(const PN<BaseBuffer>& file) {
    const BaseAutoreleasePool pool; // the parsed text takes ten times the room of the stations
    const PN<BaseDictionary> dictionary = asBaseDictionary(JSONParser::parseBuffer(file));
    const PN<BaseString> sourceName = BaseDictionary::stringForKey(dictionary, "source_name");
    std::vector<Owned<TideStation>> stations;
    for (const auto& entry : BaseArray::items(BaseDictionary::arrayForKey(dictionary, "stations"))) {
        const BaseAutoreleasePool stationPool;
        if (const PN<TideStation> station = TideStation::stationWithDictionary(asBaseDictionary(entry))) {
            if (!station->source())
                station->setSource(sourceName);
            stations.push_back(station);
        }
    }
    if (stations.empty())
        return nullptr;
    stations.shrink_to_fit();
    return makeObject<TideStationDatabase>(std::move(stations),
                                           BaseDictionary::arrayForKey(dictionary, "attributions"));
}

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
        if (station->kind() != kind ||
            std::abs(station->position().latitude - position.latitude) * metresPerDegree > radius)
            continue;
        const double distance = haversineDistance(position, station->position());
        if (distance <= radius)
            found.emplace_back(distance, station.get());
    }
    std::sort(found.begin(), found.end());
    auto stations = makeObject<BaseTypedArray<TideStation>>();
    for (size_t i = 0; i < std::min(found.size(), limit); ++i)
        stations->addObject(copyOf(*found[i].second));
    return stations;
}

LiteralString TideStationDatabase::getClass() const {
    return "TideStationDatabase";
}
