/*
 * Loads the tide stations and the ocean model from the resources and holds them for every
 * prediction. Either may be absent, and a damaged file counts as absent, so callers ask for null
 * first. Datum levels are worked out at the first need and kept.
 */
#include "Tides/TidesData.h"

#include "Core/IO/StoragePaths.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"

namespace {
constinit LazyStaticPointer<TidesData> shared([] {
    return makeObject<TidesData>(StoragePaths::bufferFromResource("noaa_tide_stations.json"_S),
                                 StoragePaths::bufferFromResource("eot20_tides.bin"_S));
});

template <class T>
PN<T> checked(const PN<BaseBuffer>& file, PN<T> loaded, const char* name) {
    // A null file is an ordinary case and stays silent; only a file that is there but gives
    // nothing is logged.
    if (file && !loaded)
        DebugManager::log(LogLevel::Warning, "%s is damaged: the engine goes on without it", name);
    return loaded;
}
} // namespace

NN<TidesData> TidesData::loadedInstance() {
    return shared.get();
}

TidesData::TidesData(const PN<BaseBuffer>& stationFile, const PN<BaseBuffer>& gridFile)
    : stations_(checked(stationFile, TideStationDatabase::load(stationFile), "noaa_tide_stations.json")),
      grid_(checked(gridFile, gridFile ? TideModelGrid::parse(gridFile.nonNull()) : nullptr,
                    "eot20_tides.bin")) {}

double TidesData::datumLevel(const NN<TideStation>& station, const NN<BaseString>& datum) const {
    const GeoPoint position = station->position();
    // The position is part of the key because the ocean model gives its stations one identifier at
    // all places. Five decimals of a degree tell places about a metre apart.
    const NN<BaseString> key = BaseString::stringWithFormat("%S|%.5f,%.5f|%S", station->identifier(),
                                                            position.latitude, position.longitude, datum);
    return BaseObject::doubleValue(computedDatums_->objectForKeyOrInsert(key, [&]() -> PN<BaseObject> {
        const double level = station->datumLevel(datum);
        return std::isnan(level)
                   ? nullptr
                   : PN<BaseObject>(BaseNumber::numberWithValue(BaseNumber::valueWithDouble(level)));
    }));
}

LiteralString TidesData::getClass() const {
    return "TidesData";
}
