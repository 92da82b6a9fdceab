#pragma once

#include "Core/SQL/SQLWrapper.h"
#include "Tides/GeoPoint.h"
#include "Tides/ZoneBorder.h"

#include <memory>
#include <mutex>
#include <vector>

// Whose clock counts at a place, without a network. The resource "timezones.db" notes for each cell of one
// degree which zones it lies in, and keeps their borders (docs/Data.md).
//
// The cells stay in memory, and the border of each zone that was asked for. Safe from any thread.
class TimeZonesDatabase final : public BaseObject {
public:
    static NN<TimeZonesDatabase> sharedInstance();

    // A null or unusable database leaves the zones by longitude.
    explicit TimeZonesDatabase(const PN<SQLWrapper>& database);

    // Whether there is more than zones by longitude.
    bool isAvailable() const { return !cellStarts_.empty(); }
    // A name such as "Europe/Malta"; at sea the offset that the longitude gives, such as "UTC+1".
    NN<BaseString> timeZoneAt(GeoPoint position) const;

    // The row of the cell counts from the south pole; the north pole has one of its own, the last.
    static int32_t geoIndexOfPoint(GeoPoint position);

    // BaseObject
    LiteralString getClass() const override;

private:
    struct Zone {
        Owned<BaseString> code;
        int64_t id = 0;
        mutable std::once_flag isRead;
        mutable std::unique_ptr<const ZoneBorder> border; // null until read, or when it can't be
    };
    bool readZones();
    bool readCells();
    const ZoneBorder* borderOf(const Zone& zone) const;

    const Owned<SQLWrapper> database_;
    double unitsPerDegree_ = 0;
    std::vector<Zone> zones_; // by id
    // The zones of cell i are those from cellStarts_[i] to cellStarts_[i + 1], in the order in which they
    // count.
    std::vector<uint32_t> cellStarts_; // into cellZones_; empty without a usable database
    std::vector<uint16_t> cellZones_;  // into zones_
    std::vector<bool> isFilled_;       // whether a zone fills the cell, so that its border needn't be asked
};
