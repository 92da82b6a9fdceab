/*
 * Answers three requests: the sources of the data, the stations near a place, and a prediction for
 * one station. The two that take parameters check them before any work and leave with a rejection
 * when they don't fit. A prediction takes its station from the ocean model or the database,
 * settles the datum as one offset, and subtracts that from samples and events alike. Times are in
 * seconds, distances in metres.
 */
#include "Tides/TidesTarget.h"

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/Dimension.h"
#include "Tides/Daylight.h"
#include "Tides/Geodesic.h"
#include "Tides/TimeZonesDatabase.h"

namespace {
constexpr double defaultRadius = 100000; // m
constexpr int64_t defaultLimit = 5;
constexpr int64_t maxLimit = 20;
constexpr double modelRadius = 30000;   // m, for the ocean model's nearest cell
constexpr double maxRange = 35 * 86400; // s
constexpr double maxTime = 1e12;        // s; far behind it a step no longer changes the time
constexpr double defaultStep = 600;     // s
constexpr double minStep = 60;          // s
constexpr double nightStep = 600;       // s

// Not valid when a coordinate is missing or no place has it.
GeoPoint readPosition(const PN<BaseDictionary>& parameters) {
    // NaN stands for a missing coordinate. Comparisons with it are false, so a missing longitude
    // fails the range check just as 181 does.
    const GeoPoint position{BaseDictionary::doubleForKey(parameters, "lon", NAN, Dimension::angle),
                            BaseDictionary::doubleForKey(parameters, "lat", NAN, Dimension::angle)};
    return isValidLatitude(position) && std::abs(position.longitude) <= 180 ? position : GeoPoint();
}

NN<BaseDictionary> stationDictionary(const NN<TideStation>& station, GeoPoint position) {
    const NN<BaseDictionary> dictionary = station->description();
    // A prediction by identifier may come without a position, and then there is no distance to
    // tell.
    if (isValidLatitude(position))
        dictionary->setObjectForKey(haversineDistance(position, station->position()), "distance");
    if (!station->isCurrent())
        dictionary->setObjectForKey(station->datums(), "datums");
    return dictionary;
}

// Null, which leaves a key out, without the database of time zones.
PN<BaseString> timeZoneAt(GeoPoint position) {
    // Without its database timeZoneAt would still answer, with an offset by the longitude, so
    // isAvailable is asked first.
    const NN<TimeZonesDatabase> timeZones = TimeZonesDatabase::sharedInstance();
    return timeZones->isAvailable() ? PN<BaseString>(timeZones->timeZoneAt(position)) : nullptr;
}

void listSources(ApiHandlerContext& context, const NN<TidesData>& data) {
    const auto attributions = makeObject<BaseArray>();
    if (data->stations()) {
        attributions->addObject("NOAA CO-OPS harmonic constants (public domain)"_S);
        attributions->addObjectsFromArray(data->stations()->attributions());
    }
    if (data->grid()) {
        attributions->addObject(data->grid()->attribution());
        // This name is also the "id" by which predict chooses the ocean model.
        context.answer->setObjectForKey(data->grid()->modelName(), "model");
    }
    context.answer->setObjectsForKeys(
        {{"stations", data->stations() ? data->stations()->count() : 0}, {"attributions", attributions}});
}

void findStationsNear(ApiHandlerContext& context, const NN<TidesData>& data) {
    context.logOthersThan({"lat", "lon", "radius", "limit"}, context.parameters);
    const GeoPoint position = readPosition(context.parameters);
    const double radius = BaseDictionary::doubleForKey(context.parameters, "radius", defaultRadius);
    const int64_t limit = BaseDictionary::int64ForKey(context.parameters, "limit", defaultLimit);
    if (!isValidLatitude(position))
        return context.rejectParameters({"lat", "lon"});
    // Written as a negation so that NaN is rejected along with zero and negative radii.
    if (!(radius > 0))
        return context.rejectParameters({"radius"});
    if (limit < 1)
        return context.rejectParameters({"limit"});

    // Heights and currents are limited separately, so a limit of 5 allows five of each. A limit
    // above 20 is lowered without a rejection, and the check above for at least 1 keeps the cast
    // to an unsigned type from wrapping.
    const auto stationsOfKind = [&](TideStationKind kind) {
        auto dictionaries = makeObject<BaseArray>();
        if (data->stations())
            for (const auto& station : BaseTypedArray<TideStation>::items(data->stations()->stationsNear(
                     position, kind, radius, static_cast<size_t>(std::min(limit, maxLimit)))))
                dictionaries->addObject(stationDictionary(station, position));
        return dictionaries;
    };
    // The model's cell is sought within its own 30 km, whatever radius was asked for.
    const PN<TideStation> modelStation =
        data->grid() ? data->grid()->modelStationAt(position, modelRadius) : nullptr;
    context.answer->setObjectsForKeys({
        {"heights", stationsOfKind(TideStationKind::Height)},
        {"currents", stationsOfKind(TideStationKind::Current)},
        {"model",
         modelStation ? PN<BaseDictionary>(stationDictionary(modelStation.nonNull(), position)) : nullptr},
        {"time_zone", timeZoneAt(position)},
    });
}

// The stretches without daylight, as [start, end].
NN<BaseArray> findNights(GeoPoint position, double start, double end) {
    auto nights = makeObject<BaseArray>();
    double nightStart = NAN;
    // Runs one step past the end, where isNight is false by definition, so that a night still open
    // gets closed. With start 0, end 1500 and darkness throughout, the times are 0, 600, 1200 and
    // 1800; the last closes the night as [0, 1500]. Changes are seen only at these steps, so dusk
    // and dawn may each be noted up to ten minutes late.
    for (double time = start; time <= end + nightStep; time += nightStep) {
        const bool isNight = time <= end && !isDaylight(position, time);
        if (isNight && std::isnan(nightStart)) {
            nightStart = time;
        } else if (!isNight && !std::isnan(nightStart)) {
            nights->addObject(BaseArray::arrayWithObjects({nightStart, std::min(time, end)}));
            nightStart = NAN;
        }
    }
    return nights;
}

void predict(ApiHandlerContext& context, const NN<TidesData>& data) {
    context.logOthersThan({"id", "lat", "lon", "start", "end", "step", "datum"}, context.parameters);
    const PN<BaseString> identifier = BaseDictionary::stringForKey(context.parameters, "id");
    const GeoPoint position = readPosition(context.parameters);
    const double start = BaseDictionary::doubleForKey(context.parameters, "start");
    const double end = BaseDictionary::doubleForKey(context.parameters, "end");
    const double step = BaseDictionary::doubleForKey(context.parameters, "step", defaultStep);
    if (!identifier)
        return context.rejectParameters({"id"});
    // The first two conditions are negated so that NaN fails them; the last one alone would let it
    // pass. The range may be 35 days at most, which with the smallest step of 60 s bounds the
    // answer to 50401 samples.
    if (!(std::abs(start) <= maxTime && std::abs(end) <= maxTime) || !(end > start) || end - start > maxRange)
        return context.rejectParameters({"start", "end"});
    if (!(step >= minStep))
        return context.rejectParameters({"step"});

    PN<TideStation> found;
    // The model's name comes before any station of the same identifier. It needs a position,
    // because the model has a station wherever there is sea, while a station of the database
    // brings its own.
    if (data->grid() && data->grid()->modelName()->isEqual(*identifier)) {
        if (!isValidLatitude(position))
            return context.rejectParameters({"lat", "lon"});
        found = data->grid()->modelStationAt(position, modelRadius);
    } else if (data->stations()) {
        found = data->stations()->stationWithId(identifier);
    }
    // An unknown station, or a place too far from the model's sea, is a regular answer with a
    // status and not a rejected parameter.
    if (!found) {
        context.answer->setObjectForKey("NOT_FOUND"_S, "status");
        return;
    }
    const NN<TideStation>& station = found.nonNull();

    NN<BaseString> datum = "MSL"_S;
    // Stays 0 for a current, whose values are given as they are.
    double offset = 0;
    if (!station->isCurrent()) {
        // Charts count from MLLW where the station knows it, elsewhere from the lowest tide of all.
        const PN<BaseString> asked = BaseDictionary::stringForKey(context.parameters, "datum");
        if (asked && asked->text() != "CD")
            datum = asked.nonNull();
        else
            datum = std::isnan(station->datumOffset("MLLW"_S)) ? "LAT"_S : "MLLW"_S;
        // The station's own offset comes first, then a computed level, and a datum that neither
        // knows is rejected. Heights are counted from it: with an offset of -1.03, a value of 0.50
        // becomes 1.53.
        offset = station->datumOffset(datum);
        if (std::isnan(offset))
            offset = data->datumLevel(station, datum);
        if (std::isnan(offset))
            return context.rejectParameters({"datum"});
    }

    const auto samples = makeObject<BaseArray>();
    // The range is never empty, so the first sample replaces both infinities. The extremes go by
    // the samples and not by the events.
    double lowest = INFINITY, highest = -INFINITY;
    // An infinite step passes the check above. The cap, one second more than the longest range,
    // keeps it finite and still leaves a single sample, at the start.
    for (HarmonicSeries series(station->harmonics(), start, std::min(step, maxRange + 1));
         series.time() <= end;) {
        // The time has to be read before next(), which moves the series on; the loop has no
        // increment of its own.
        const double time = series.time(), value = series.next() - offset;
        samples->addObject(BaseArray::arrayWithObjects({time, value}));
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
    }
    const auto events = makeObject<BaseArray>();
    for (const TideEvent& event : station->eventsBetween(start, end))
        events->addObject(BaseDictionary::dictionaryWithKeysAndValues(
            {{"kind", nameOf(event.kind)},
             {"time", event.time},
             {station->isCurrent() ? KeyRef("current") : KeyRef("height"), event.value - offset}}));

    // Nights and time zone go by the place asked for, and by the station only when the request
    // names none.
    const GeoPoint place = isValidLatitude(position) ? position : station->position();
    context.answer->setObjectsForKeys({
        {"status", "OK"_S},
        {"station", stationDictionary(station, position)},
        {"datum", datum},
        {"samples", samples},
        {"events", events},
        {"min", lowest},
        {"max", highest},
        {"nights", findNights(place, start, end)},
        {"time_zone", timeZoneAt(place)},
    });
}
} // namespace

void TidesTarget::registerAPIs() {
    using Operation = void(ApiHandlerContext&, const NN<TidesData>&);
    const auto add = [this](const NN<BaseString>& name, Operation* operation) {
        // The handler keeps copies of the two function pointers and not the target itself. data()
        // is called in the handler, so registering loads nothing.
        addAPI(name, [data = data_, operation](ApiHandlerContext& context) { operation(context, data()); });
    };
    add("sources"_S, listSources);
    add("near"_S, findStationsNear);
    add("predict"_S, predict);
}
