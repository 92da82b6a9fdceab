#pragma once

#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/SmartEnumBase.h"
#include "Tides/GeoPoint.h"
#include "Tides/HarmonicSet.h"

#include <vector>

enum class TideStationKind : uint8_t { Height, Current };
constexpr SmartEnumBase namesOf(TideStationKind) {
    return "height, current,U8";
}

// What happens to the water: the highest and the lowest levels, and of a current the slacks and the extremes.
enum class TideEventKind : uint8_t { LowWater, HighWater, Slack, MaxFlood, MaxEbb, MinFlood, MinEbb };
constexpr SmartEnumBase namesOf(TideEventKind) {
    return "low_water, high_water, slack, max_flood, max_ebb, min_flood, min_ebb,U8";
}
struct TideEvent {
    TideEventKind kind;
    double time;  // a whole second
    double value; // height or current
};

// A place whose tides can be predicted: a gauge, the place of a current meter or a point of the ocean model.
//
// Heights are metres above mean sea level; currents are knots, positive towards the flood. Times are seconds
// since 1970 UTC, within ±1e12. A station may be shared between threads; only the datums of one's own copy
// are ever added to.
class TideStation final : public BaseObject {
public:
    // A station as the station file (TideStationDatabase.h) and representation() write it; null when it lacks
    // what a prediction needs.
    static PN<TideStation> stationWithDictionary(const PN<BaseDictionary>& dictionary);

    TideStation(TideStationKind kind, const NN<BaseString>& identifier, const NN<BaseString>& name,
                GeoPoint position, const HarmonicSet& harmonics)
        : kind_(kind), identifier_(identifier), name_(name), position_(position), harmonics_(harmonics) {}

    TideStationKind kind() const { return kind_; }
    bool isCurrent() const { return kind_ == TideStationKind::Current; }
    const NN<BaseString>& identifier() const { return identifier_; }
    const NN<BaseString>& name() const { return name_; }
    PN<BaseString> source() const { return source_; } // whose constants these are
    void setSource(const PN<BaseString>& source) { source_ = source; }
    GeoPoint position() const { return position_; }
    const HarmonicSet& harmonics() const { return harmonics_; }

    double heightAt(double time) const;  // NaN for a current
    double currentAt(double time) const; // NaN for a height
    // In [start, end), by time; a slack comes before an extreme of the same second.
    std::vector<TideEvent> eventsBetween(double start, double end) const;

    // The levels that charts and tables count from, in metres above mean sea level. "MSL" is 0.
    NN<BaseDictionary> datums() const;
    double datumOffset(const PN<BaseString>& datum) const; // NaN when the station doesn't have it
    // The same; "LAT" and "MLLW" are computed where a gauge lacks them, and are among its datums afterwards.
    double datumLevel(const PN<BaseString>& datum);
    double computeLowestAstronomicalTide() const; // over the 19 years from 2020; NaN for a current
    double computeMeanLowerLowWater() const;

    // What a host sees of a station: all but its constants and datums.
    NN<BaseDictionary> description() const;

    // BaseObject
    LiteralString getClass() const override;
    NN<BaseObject> representation() const override;
    Owned<BaseObject> copy(CopyMode mode = CopyMode::Deep) const override;

private:
    struct Datum {
        Owned<BaseString> name;
        double level;
    };

    const TideStationKind kind_;
    const Owned<BaseString> identifier_;
    const Owned<BaseString> name_;
    Owned<BaseString> source_;
    const GeoPoint position_;
    const HarmonicSet harmonics_;
    std::vector<Datum> datums_;
    double floodDirection_ = NAN; // degrees; of currents only
    double ebbDirection_ = NAN;
    double depth_ = NAN; // where the current was measured, as the station file gives it
};
