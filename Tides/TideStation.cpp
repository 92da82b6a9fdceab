/*
 * Predicts the heights, currents, events and datums of one place from its harmonic constants, and
 * converts a station to and from a dictionary. stationWithDictionary() checks and reads the
 * entries; from then on the constants stay fixed, and each prediction is worked out from them for
 * the time or range asked. representation() writes the keys that stationWithDictionary() reads.
 * The datums can grow with use: datumLevel() looks a level up through datumOffset(), computes LAT
 * or MLLW when missing and adds it, so it changes the station it is called on.
 */
#include "Tides/TideStation.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/Dimension.h"
#include "Tides/TideExtrema.h"

#include <algorithm>

namespace {
// The 19 years, from 2020, in which the moon's node and perigee pass through all their positions.
constexpr double epochStart = 1577836800;
// Exclusive: the start of 2039, 6940 days after epochStart.
constexpr double epochEnd = 2177452800;
constexpr double tidalDay = 89428.32;    // s: the moon's, 24 h 50 min
constexpr double smallestTide = 0.002;   // m
constexpr double smallestCurrent = 0.01; // knots

// Works out the arguments for this one time; eventsBetween(), which asks for many, goes through a
// TideYearCache instead.
double valueAt(const HarmonicSet& harmonics, double time) {
    return harmonicHeightAt(harmonics, time, equilibriumArgumentsForYear(time));
}

// The number of constituents that the dictionary gives.
size_t readConstituents(const NN<BaseDictionary>& dictionary, HarmonicSet& harmonics) {
    size_t count = 0;
    for (const auto& [key, value] : BaseDictionary::entries(dictionary)) {
        const size_t index = tideConstituentIndex(asBaseString(key));
        const PN<BaseArray> constants = asBaseArray(value);
        // Unknown names, lists that don't have two entries and values that aren't finite are
        // passed over, so one odd entry doesn't cost the whole station. Of {"M2": [1, 10], "K1":
        // [0.1], "X1": [1, 2]} M2 alone is read, and the count is 1.
        if (index == tideConstituentCount || BaseArray::count(constants) != 2)
            continue;
        const double amplitude = BaseArray::doubleAtIndex(constants, 0);
        const double phase = BaseArray::doubleAtIndex(constants, 1);
        if (!std::isfinite(amplitude) || !std::isfinite(phase))
            continue;
        harmonics.amplitudes[index] = amplitude;
        harmonics.phases[index] = phase;
        ++count;
    }
    return count;
}
} // namespace

PN<TideStation> TideStation::stationWithDictionary(const PN<BaseDictionary>& dictionary) {
    const PN<BaseString> identifier = BaseDictionary::stringForKey(dictionary, "id");
    const PN<BaseString> name = BaseDictionary::stringForKey(dictionary, "name");
    const PN<BaseString> kindName = BaseDictionary::stringForKey(dictionary, "kind");
    const PN<BaseDictionary> constituents = BaseDictionary::dictionaryForKey(dictionary, "constituents");
    // NAN marks a missing coordinate, so that it is refused below instead of passing for 0°.
    const GeoPoint position{BaseDictionary::doubleForKey(dictionary, "lon", NAN, Dimension::angle),
                            BaseDictionary::doubleForKey(dictionary, "lat", NAN, Dimension::angle)};
    const PN<BaseNumber> kind = namesOf(TideStationKind()).findValueForName(kindName);
    if (!identifier || !name || !kind || !constituents || !isValidLatitude(position))
        return nullptr;

    HarmonicSet harmonics;
    if (!readConstituents(constituents.nonNull(), harmonics))
        return nullptr;
    // A "mean" is read for currents alone; heights already count from mean sea level.
    const bool isCurrent = kind->intValue() == static_cast<int>(TideStationKind::Current);
    if (isCurrent)
        harmonics.mean = BaseDictionary::numberForKey(dictionary, "mean", 0);

    const auto station =
        makeObject<TideStation>(isCurrent ? TideStationKind::Current : TideStationKind::Height,
                                identifier.nonNull(), name.nonNull(), position, harmonics);
    station->source_ = BaseDictionary::stringForKey(dictionary, "source");
    if (isCurrent) {
        station->floodDirection_ = BaseDictionary::numberForKey(dictionary, "flood");
        station->ebbDirection_ = BaseDictionary::numberForKey(dictionary, "ebb");
        station->depth_ = BaseDictionary::numberForKey(dictionary, "depth");
        // A current needs both directions, while its depth may be missing.
        if (std::isnan(station->floodDirection_) || std::isnan(station->ebbDirection_))
            return nullptr;
    } else if (const PN<BaseDictionary> datums = BaseDictionary::dictionaryForKey(dictionary, "datums")) {
        // A level that is no number, such as "?", is left out and the station is kept.
        for (const auto& [key, value] : BaseDictionary::entries(datums))
            if (const double level = numberValue(value); !std::isnan(level))
                station->datums_.push_back({asBaseString(key), level});
    }
    return station;
}

double TideStation::heightAt(double time) const {
    return isCurrent() ? NAN : valueAt(harmonics_, time);
}

double TideStation::currentAt(double time) const {
    return isCurrent() ? valueAt(harmonics_, time) : NAN;
}

std::vector<TideEvent> TideStation::eventsBetween(double start, double end) const {
    std::vector<TideEvent> events;
    if (!isCurrent()) {
        // After an extremum with isRising the water rises, so it is a low water.
        for (const TideExtremum& extremum : tideHighLowWaters(harmonics_, start, end, smallestTide))
            events.push_back({extremum.isRising ? TideEventKind::LowWater : TideEventKind::HighWater,
                              extremum.time, extremum.value});
        return events;
    }
    TideYearCache year;
    // The value is the current at the slack's own time. That is a whole second, so the value comes
    // close to 0 but need not be exactly 0.
    for (const TideExtremum& slack : tideCurrentEvents(harmonics_, start, end))
        events.push_back({TideEventKind::Slack, slack.time,
                          harmonicHeightAt(harmonics_, slack.time, year.argumentsAt(slack.time))});
    for (const TideExtremum& extremum : tideHighLowWaters(harmonics_, start, end, smallestCurrent)) {
        // The sign tells flood from ebb, and isRising a trough from a peak. A trough at -1.26 is
        // the strongest ebb, but one at 0.4 is a flood that slackens and grows again without
        // turning: MinFlood. Likewise a peak at 2.85 is MaxFlood and one at -0.3 MinEbb. Exactly 0
        // counts as ebb.
        const TideEventKind kind = extremum.isRising
                                       ? extremum.value > 0 ? TideEventKind::MinFlood : TideEventKind::MaxEbb
                                   : extremum.value > 0 ? TideEventKind::MaxFlood
                                                        : TideEventKind::MinEbb;
        events.push_back({kind, extremum.time, extremum.value});
    }
    // The slacks were added first, and a stable sort keeps them ahead of an extreme of the same
    // second.
    std::stable_sort(events.begin(), events.end(),
                     [](const TideEvent& one, const TideEvent& other) { return one.time < other.time; });
    return events;
}

NN<BaseDictionary> TideStation::datums() const {
    auto datums = makeObject<BaseDictionary>();
    for (const Datum& datum : datums_)
        datums->setObjectForKey(datum.level, datum.name);
    return datums;
}

// Looks up and computes nothing. "MSL" is answered before the station's own datums, so an entry of
// that name can't move the zero. Names are compared exactly.
double TideStation::datumOffset(const PN<BaseString>& datum) const {
    if (!datum)
        return NAN;
    if (datum->text() == "MSL")
        return 0;
    for (const Datum& own : datums_)
        if (own.name->text() == datum->text())
            return own.level;
    return NAN;
}

// The first request for a missing LAT or MLLW runs through 19 years of heights; the result is
// stored, so later ones are a lookup. This writes to datums_ without a lock. A NaN, as for a
// current or another unknown name, isn't stored.
double TideStation::datumLevel(const PN<BaseString>& datum) {
    double level = datumOffset(datum);
    if (!std::isnan(level) || !datum)
        return level;
    if (datum->text() == "LAT")
        level = computeLowestAstronomicalTide();
    else if (datum->text() == "MLLW")
        level = computeMeanLowerLowWater();
    if (!std::isnan(level))
        datums_.push_back({datum, level});
    return level;
}

// Searches by the hour first, then by the minute around the lowest hour. An hourly reading can
// miss a low water by half an hour, in which M2 turns by 14.5°: with an amplitude of 2 m that is 6
// cm. Half a minute makes far less than a millimetre.
double TideStation::computeLowestAstronomicalTide() const {
    if (isCurrent())
        return NAN;
    double lowest = INFINITY, lowestTime = 0;
    const auto search = [&](double start, double end, double step) {
        for (HarmonicSeries heights(harmonics_, start, step); heights.time() < end;) {
            // The time has to be read before next(), which moves the series on by a step.
            const double time = heights.time(), height = heights.next();
            if (height < lowest) {
                lowest = height;
                lowestTime = time;
            }
        }
    };
    search(epochStart, epochEnd, 3600);
    // The bounds are passed by value, so the search may move lowestTime meanwhile. The extra
    // second lets the last minute in, as the end is exclusive: 121 readings. The lowest so far is
    // kept and can only be undercut.
    search(lowestTime - 3600, lowestTime + 3600 + 1, 60);
    return lowest;
}

double TideStation::computeMeanLowerLowWater() const {
    if (isCurrent())
        return NAN;
    double sum = 0, dayEnd = epochStart + tidalDay, lowestOfDay = INFINITY;
    int days = 0;
    for (HarmonicSeries heights(harmonics_, epochStart, 900); heights.time() < epochEnd;) {
        // Closes a day before the reading that lies beyond it is taken. The first day has the 100
        // readings from 0 to 89100 s, and the one at 90000 s opens the second. A step is much
        // shorter than a day, so none is skipped.
        if (heights.time() >= dayEnd) {
            sum += lowestOfDay;
            ++days;
            lowestOfDay = INFINITY;
            dayEnd += tidalDay;
        }
        lowestOfDay = std::min(lowestOfDay, heights.next());
    }
    // The epoch holds 6704 whole tidal days; the unfinished one at its end isn't in the sum.
    return sum / days;
}

// Has to build a new dictionary on each call, because representation() adds to the one it gets.
NN<BaseDictionary> TideStation::description() const {
    const auto description = BaseDictionary::dictionaryWithKeysAndValues({{"id", identifier_},
                                                                          {"name", name_},
                                                                          {"lat", position_.latitude},
                                                                          {"lon", position_.longitude},
                                                                          {"kind", nameOf(kind_)},
                                                                          {"source", source_}});
    if (isCurrent()) {
        description->setObjectsForKeys(
            {{"mean", harmonics_.mean}, {"flood", floodDirection_}, {"ebb", ebbDirection_}});
        description->setDoubleForKey(depth_, "depth");
    }
    return description;
}

LiteralString TideStation::getClass() const {
    return "TideStation";
}

NN<BaseObject> TideStation::representation() const {
    const auto constituents = makeObject<BaseDictionary>();
    // Constituents of amplitude 0 add nothing and are left out. The names come from the table, so
    // a station read with "lambda2" is written with "LAM2".
    for (size_t i = 0; i < tideConstituentCount; ++i)
        if (harmonics_.amplitudes[i] != 0)
            constituents->setObjectForKey(
                BaseArray::arrayWithObjects({harmonics_.amplitudes[i], harmonics_.phases[i]}),
                BaseString::stringWithBytes(tideConstituentTable[i].name));
    const NN<BaseDictionary> representation = description();
    representation->setObjectForKey(constituents, "constituents");
    if (!datums_.empty())
        representation->setObjectForKey(datums(), "datums");
    return representation;
}

// The constructor covers the const members; a field outside it has to be copied by hand here. The
// copy gets its own list of datums, so what datumLevel() adds there doesn't reach the original.
Owned<BaseObject> TideStation::copy(CopyMode) const {
    auto copy = makeObject<TideStation>(kind_, identifier(), name(), position_, harmonics_);
    copy->source_ = source_;
    copy->datums_ = datums_;
    copy->floodDirection_ = floodDirection_;
    copy->ebbDirection_ = ebbDirection_;
    copy->depth_ = depth_;
    return copy;
}
