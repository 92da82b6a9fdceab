#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseBuffer.h"
#include "Tides/TideStation.h"

#include <vector>

// The gauges and current meters of the station file. It never changes, so any thread may ask it; the stations
// that it answers are copies. The file is a JSON object:
//
//   "source_name"    the source of the stations that name none
//   "attributions"   whom a host has to name besides NOAA, if anybody
//   "stations"       an object for each:
//       "id", "name", "lat" and "lon" (degrees), "kind" ("height" or "current"), "source"
//       "constituents": {"M2": [0.5, 142], …}   amplitude in metres or knots, phase in degrees
//       "datums": {"MLLW": -0.832, …}           of a height, metres above mean sea level
//       "mean", "flood", "ebb", "depth"         of a current, knots and degrees; "depth" may be absent
class TideStationDatabase final : public BaseObject {
public:
    // Null when the bytes are no station file or hold no station. A station that can't be read is left out.
    static PN<TideStationDatabase> load(const PN<BaseBuffer>& file);

    // Of load.
    TideStationDatabase(std::vector<Owned<TideStation>> stations, const PN<BaseArray>& attributions)
        : stations_(std::move(stations)), attributions_(attributions) {}

    size_t count() const { return stations_.size(); }
    PN<BaseArray> attributions() const { return attributions_; }

    PN<TideStation> stationWithId(const PN<BaseString>& identifier) const;
    // The nearest first. The radius is in metres.
    NN<BaseTypedArray<TideStation>> stationsNear(GeoPoint position, TideStationKind kind, double radius,
                                                 size_t limit) const;

    // BaseObject
    LiteralString getClass() const override;

private:
    const std::vector<Owned<TideStation>> stations_;
    const Owned<BaseArray> attributions_;
};
