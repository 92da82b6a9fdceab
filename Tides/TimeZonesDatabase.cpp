/*
 * Finds the time zone of a place through a table of one-degree cells, and tests a zone's border
 * only where the cell isn't filled by one zone. The constructor reads the scale and the zones
 * before the cells, which refer to zones by index. If a step fails, the table is left empty and
 * places get an offset by their longitude. Borders are unpacked at the first need and kept;
 * nothing else changes after construction.
 */
#include "Tides/TimeZonesDatabase.h"

#include "Core/IO/StoragePaths.h"
#include "Core/Utility/DebugManager.h"
#include "Core/Utility/LockedPointer.h"

#include <algorithm>

namespace {
constexpr int32_t cellCount = 181 * 360;
constexpr double maxUnitsPerDegree = 1 << 20; // keeps products of two coordinates within 64 bits
constexpr double maxCoordinate = 360;         // degrees
constexpr double bandsPerDegree = 8;
constexpr size_t maxZones = UINT16_MAX;

constinit LazyStaticPointer<TimeZonesDatabase> shared([] {
    return makeObject<TimeZonesDatabase>(StoragePaths::databaseFromResource("timezones.db"_S));
});
} // namespace

NN<TimeZonesDatabase> TimeZonesDatabase::sharedInstance() {
    return shared.get();
}

TimeZonesDatabase::TimeZonesDatabase(const PN<SQLWrapper>& database) : database_(database) {
    if (database && readZones() && readCells())
        return;
    DebugManager::log(LogLevel::Warning,
                      "timezones.db is missing or damaged: time zones go by the longitude");
    // isAvailable() goes by this vector alone, so clearing it is what turns the lookup off.
    cellStarts_.clear();
}

bool TimeZonesDatabase::readZones() {
    // A scale that was never written is still 0 and fails the range check, as NaN does.
    if (!SQLWrapper::executeQuery(database_, "SELECT encfactor FROM bake"_S, &unitsPerDegree_) ||
        !(unitsPerDegree_ >= 1 && unitsPerDegree_ <= maxUnitsPerDegree))
        return false;
    std::vector<std::pair<int64_t, Owned<BaseString>>> rows;
    // The order by id is what the binary search in readCells relies on. The count is bounded
    // because cellZones_ keeps indices of 16 bits.
    if (!SQLWrapper::executeQuery(
            database_, "SELECT id, code FROM Boundaries WHERE code IS NOT NULL ORDER BY id"_S,
            [&](int64_t id, const NN<BaseString>& code) { rows.emplace_back(id, code); }) ||
        rows.size() > maxZones)
        return false;
    // Made at its full size at once: a once_flag can be neither copied nor moved, so the vector
    // couldn't grow row by row.
    zones_ = std::vector<Zone>(rows.size());
    for (size_t i = 0; i < rows.size(); ++i) {
        zones_[i].id = rows[i].first;
        zones_[i].code = rows[i].second;
    }
    return true;
}

bool TimeZonesDatabase::readCells() {
    std::vector<std::pair<int32_t, uint16_t>> entries;
    isFilled_.assign(cellCount, false);
    const auto addZone = [&](int64_t cell, int64_t id) {
        const auto zone = std::lower_bound(zones_.begin(), zones_.end(), id,
                                           [](const Zone& one, int64_t other) { return one.id < other; });
        if (zone != zones_.end() && zone->id == id)
            entries.emplace_back(static_cast<int32_t>(cell), static_cast<uint16_t>(zone - zones_.begin()));
    };
    // The filled cells must be read first, since the second query skips partial entries of cells
    // already marked.
    const bool isRead =
        SQLWrapper::executeQuery(database_, "SELECT geoindex, boundary_idx FROM CompletelyIn"_S,
                                 [&](int64_t cell, int64_t id) {
                                     if (cell < 0 || cell >= cellCount)
                                         return;
                                     // Marked even if addZone then finds no such zone. The cell is
                                     // left without entries and its places get the offset by
                                     // longitude.
                                     isFilled_[static_cast<size_t>(cell)] = true;
                                     addZone(cell, id);
                                 }) &&
        SQLWrapper::executeQuery(database_, "SELECT geoindex, boundary_idx FROM PartiallyIn ORDER BY rowid"_S,
                                 [&](int64_t cell, int64_t id) {
                                     if (cell >= 0 && cell < cellCount &&
                                         !isFilled_[static_cast<size_t>(cell)])
                                         addZone(cell, id);
                                 });
    if (!isRead)
        return false;

    // A stable sort keeps the order of the rows within a cell, and timeZoneAt takes the first zone
    // that fits.
    std::stable_sort(entries.begin(), entries.end(),
                     [](const auto& one, const auto& other) { return one.first < other.first; });
    // Each cell is counted one place further on, and a running sum turns the counts into starts.
    // Entries in cells 0, 0 and 2 give 0, 2, 0, 1 and then 0, 2, 2, 3, so cell 1 runs from 2 to 2
    // and is empty.
    cellStarts_.assign(cellCount + 1, 0);
    for (const auto& [cell, zone] : entries) {
        ++cellStarts_[static_cast<size_t>(cell) + 1];
        cellZones_.push_back(zone);
    }
    for (size_t cell = 0; cell < cellCount; ++cell)
        cellStarts_[cell + 1] += cellStarts_[cell];
    return true;
}

NN<BaseString> TimeZonesDatabase::timeZoneAt(GeoPoint position) const {
    if (isAvailable() && isValidLatitude(position)) {
        const auto cell = static_cast<size_t>(geoIndexOfPoint(position));
        const UnitPoint point{static_cast<int32_t>(reducedLongitude(position.longitude) * unitsPerDegree_),
                              static_cast<int32_t>(position.latitude * unitsPerDegree_)};
        for (uint32_t i = cellStarts_[cell]; i < cellStarts_[cell + 1]; ++i) {
            const Zone& zone = zones_[cellZones_[i]];
            if (isFilled_[cell])
                return zone.code;
            // A zone whose border can't be read is passed over, and the next one in the cell gets
            // its turn. A point on the border counts as inside.
            const ZoneBorder* border = borderOf(zone);
            if (border && border->pointInPolygon(point) != ZoneBorder::Place::Outside)
                return zone.code;
        }
    }
    // Each offset spans 15 degrees around its meridian. For -7.4 the sum is about 0.007 and the
    // floor 0, printed as "+0"; std::round would give a negative zero and print "-0".
    return BaseString::stringWithFormat("UTC%+.0f", std::floor(position.longitude / 15 + 0.5));
}

// The latitude must be valid. A point at 0.1, 0.1 gives (0 + 90) * 360 + 0 + 180 = 32580. Floor
// and not a plain cast, which would put -0.5 and 0.5 into one cell.
int32_t TimeZonesDatabase::geoIndexOfPoint(GeoPoint position) {
    return (static_cast<int32_t>(std::floor(position.latitude)) + 90) * 360 +
           static_cast<int32_t>(std::floor(reducedLongitude(position.longitude))) + 180;
}

const ZoneBorder* TimeZonesDatabase::borderOf(const Zone& zone) const {
    // Threads that need the same border wait for the first, and see what it wrote once call_once
    // returns. A damaged border also counts as read, so it is logged once and stays null.
    std::call_once(zone.isRead, [&] {
        const BaseAutoreleasePool pool;
        PN<BaseBuffer> packed;
        std::vector<UnitRing> rings;
        // Bands are an eighth of a degree high, but at least one unit: 100 units per degree give
        // 12, and 5 would give 0 without the lower bound.
        if (SQLWrapper::executeQuery(database_, "SELECT boundary FROM Boundaries WHERE id=?"_S, zone.id,
                                     &packed) &&
            packed &&
            BasePolygonPacking::unpack(*packed, static_cast<int32_t>(maxCoordinate * unitsPerDegree_), rings))
            zone.border = std::make_unique<ZoneBorder>(
                rings, std::max(1, static_cast<int32_t>(unitsPerDegree_ / bandsPerDegree)));
        else
            DebugManager::log(LogLevel::Warning, "timezones.db: the border of %S is damaged", zone.code);
    });
    return zone.border.get();
}

LiteralString TimeZonesDatabase::getClass() const {
    return "TimeZonesDatabase";
}
