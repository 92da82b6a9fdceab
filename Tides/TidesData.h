#pragma once

#include "Tides/TideModelGrid.h"
#include "Tides/TideStationDatabase.h"

// All that tides are predicted from: the stations, the ocean model when there is one, and the datums computed
// so far. It is complete once it is made; any thread may ask it, and none waits for another's datum.
class TidesData final : public BaseObject {
public:
    // Made at the first call, from the resources (docs/Data.md).
    static NN<TidesData> loadedInstance();

    // A damaged file counts as a missing one and is logged.
    TidesData(const PN<BaseBuffer>& stationFile, const PN<BaseBuffer>& gridFile);

    const PN<TideStationDatabase>& stations() const { return stations_; } // null without its file
    const PN<TideModelGrid>& grid() const { return grid_; }

    // TideStation::datumLevel, which is then computed only once for each position and kept for later
    // stations.
    double datumLevel(const NN<TideStation>& station, const NN<BaseString>& datum) const;

    // BaseObject
    LiteralString getClass() const override;

private:
    const Owned<TideStationDatabase> stations_;
    const Owned<TideModelGrid> grid_;
    const Owned<BaseDictionary> computedDatums_ = makeObject<BaseDictionary>();
};
