/*
 * Reads, checks, mends and summarises one dive, which is held as a dictionary. A dictionary or
 * JSON text becomes an entry once isDive() has accepted it, and the getters then read its keys
 * with a default for what is absent. The range tables serve both validate(), which reports by path
 * and changes nothing, and dropInvalidValues(), which removes what lies outside them from the dive
 * itself. listSummary() draws on the samples, the photos and planComparison() for a short form of
 * the dive. depthAtTime() and maxDepth() go back to the samples, and the former expects them in
 * the order of time.
 */
#include "DiveLog/LogEntry.h"

#include "Core/Cryptography/BaseUUID.h"
#include "Core/Utility/BaseDate.h"
#include "Core/Utility/JSONParser.h"
#include "Core/Utility/TextFormat.h"
#include "DiveLog/DiveNumbers.h"

namespace {
using Dictionaries = std::vector<Owned<BaseDictionary>>;

// Both bounds belong to the range.
struct Range {
    KeyRef key;
    double low;
    double high;
};
constexpr Range ranges[] = {
    {"duration", 0, 48 * 3600},
    {"max_depth", 0, 400},
    {"rating", 0, 5},
    {"altitude", -500, 6000},
    {"visibility", 0, 1000},
    {"weights", 0, 100},
    {"gf_low", 0, 1},
    {"gf_high", 0, 1},
    {"water_temperature", -3, 45},
    {"bottom_temperature", -3, 45},
};
// dropInvalidValues() takes these two by index, so a third line would be checked by validate() but
// not there.
constexpr Range positionRanges[] = {
    {"latitude", -90, 90},
    {"longitude", -180, 180},
};
constexpr Range cylinderRanges[] = {
    {"volume", 0, 50},          {"working_pressure", 0, 400},
    {"begin_pressure", 0, 400}, {"end_pressure", 0, 400},
    {"oxygen", 0, 1},           {"helium", 0, 1},
};
constexpr Range sampleDepth = {"depth", 0, 400};

// Up to the depth that the dive itself tells, not that of its samples: other devices go by it, too.
Range averageDepthRange(const NN<BaseDictionary>& dive) {
    // Without "max_depth" the upper bound is 0, so an average of 12 m is then refused, even when
    // the samples go deeper.
    return {"average_depth", 0, numberOrTextIn(dive, "max_depth", 0)};
}

// Values that are no numbers aren't looked at.
bool isInRange(const PN<BaseDictionary>& dictionary, const Range& range) {
    const PN<BaseNumber> number = asBaseNumber(BaseDictionary::objectForKey(dictionary, range.key));
    // A missing key counts as in range, so a true answer doesn't mean that there is a value. NaN
    // fails both comparisons and is out of range.
    return !number || (number->doubleValue() >= range.low && number->doubleValue() <= range.high);
}

// The messages are keyed by path, as in "cylinders.0.oxygen", with the kind of error as the value.
// A second message for the same path replaces the first.
void validateParts(const NN<BaseDictionary>& part, std::span<const Range> allowed, const NN<BaseString>& path,
                   const NN<BaseDictionary>& messages) {
    for (const Range& range : allowed)
        if (!isInRange(part, range))
            messages->setObjectForKey(
                "out_of_range"_S, BaseString::stringWithFormat("%S.%S", path, borrow(range.key.object())));
}

bool isOverfull(const PN<BaseDictionary>& cylinder) {
    // A gas that isn't given counts as 0. The small margin lets fractions pass that should add up
    // to 1 but come out slightly above it by rounding; 0.5 and 0.6 don't pass.
    return numberOrTextIn(cylinder, "oxygen", 0) + numberOrTextIn(cylinder, "helium", 0) > 1.000001;
}

void validateCylinders(const Dictionaries& cylinders, const NN<BaseDictionary>& messages) {
    for (size_t i = 0; i < cylinders.size(); ++i) {
        const NN<BaseString> path = BaseString::stringWithFormat("cylinders.%u", static_cast<uint32_t>(i));
        validateParts(cylinders[i], cylinderRanges, path, messages);
        // Comes after the ranges, so a helium of 1.2 is reported as "over_100_percent" and not as
        // "out_of_range": both have the path "cylinders.0.helium".
        if (isOverfull(cylinders[i]))
            messages->setObjectForKey("over_100_percent"_S, path->stringByAppendingString(".helium"));
    }
}

void validateSamples(const Dictionaries& samples, const NN<BaseDictionary>& messages) {
    // A sample without a time reads as -1 and is reported by the test for a negative time. Equal
    // times are accepted.
    double previousTime = -1;
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = numberOrTextIn(samples[i], "t", -1);
        const auto index = static_cast<uint32_t>(i);
        if (time < previousTime || time < 0)
            messages->setObjectForKey("not_ascending"_S, BaseString::stringWithFormat("samples.%u.t", index));
        if (!isInRange(samples[i], sampleDepth))
            messages->setObjectForKey("out_of_range"_S,
                                      BaseString::stringWithFormat("samples.%u.depth", index));
        // Set even after an error, so each sample is compared with its direct neighbour: of the
        // times 0, 10, 5, 7 only the 5 is reported, as 7 follows 5 in order.
        previousTime = time;
    }
}

PN<BaseArray> profileOf(const Dictionaries& samples) {
    constexpr size_t longestProfile = 48;
    const size_t count = std::min(samples.size(), longestProfile);
    // One sample draws no line, and count - 1 would make the division below one by zero.
    if (count < 2)
        return nullptr;
    auto profile = makeObject<BaseArray>(static_cast<uint32_t>(count));
    const double step = static_cast<double>(samples.size() - 1);
    for (size_t i = 0; i < count; ++i) {
        // Spreads the picks evenly, with the first and the last sample among them. Of 95 samples,
        // step is 94 and the indices are 94 * i / 47, thus 0, 2, 4 up to 94; a short peak between
        // two picks doesn't show. With up to 48 samples the index is i itself.
        const double index = std::round(step * static_cast<double>(i) / static_cast<double>(count - 1));
        profile->addObject(numberOrTextIn(samples[static_cast<size_t>(index)], "depth", 0));
    }
    return profile;
}

PN<BaseObject> coverOf(const Dictionaries& photos) {
    // The first photo marked as cover wins when several are. Without a mark it is the first of the
    // list, which is why the list must be known not to be empty before front() is called.
    const auto cover = std::find_if(photos.begin(), photos.end(), [](const Owned<BaseDictionary>& photo) {
        return BaseDictionary::boolForKey(photo, "is_cover");
    });
    if (photos.empty())
        return nullptr;
    return BaseDictionary::objectForKey(cover == photos.end() ? photos.front() : *cover, "file");
}
} // namespace

const char LogEntry::className[] = "LogEntry";

LogEntry::LogEntry() : dictionary_(makeObject<BaseDictionary>()) {
    // Read once, so that "created" and "modified" of a new dive are equal.
    const double now = currentTime();
    dictionary_->setObjectsForKeys({{"uuid", BaseUUID::create()}, {"created", now}, {"modified", now}});
}

PN<LogEntry> LogEntry::entryWithDictionary(const PN<BaseDictionary>& dictionary) {
    // The copy keeps later changes to the entry's keys out of the caller's dictionary. The parsed
    // one in entryWithText() is handed to nobody else here and is taken over as it is.
    return isDive(dictionary) ? makeObject<LogEntry>(copyOf(*dictionary)) : nullptr;
}

PN<LogEntry> LogEntry::entryWithText(const PN<BaseString>& text) {
    const PN<BaseDictionary> dictionary = asBaseDictionary(JSONParser::parseString(text));
    return isDive(dictionary) ? makeObject<LogEntry>(dictionary.nonNull()) : nullptr;
}

bool LogEntry::isDive(const PN<BaseDictionary>& dictionary) {
    const PN<BaseString> uuid = BaseDictionary::stringForKey(dictionary, "uuid");
    // The start must be a number here, not a text. Zero passes and is left to validate(). An entry
    // from LogEntry() fails this until setStart() has been called, so its stored text can't be
    // read back before.
    return uuid && uuid->length() && asBaseNumber(BaseDictionary::objectForKey(dictionary, "start"));
}

NN<BaseString> LogEntry::storedText() const {
    return BaseObject::toStringWithFormat(times_ ? version() : NN<BaseDictionary>(dictionary_),
                                          TextFormat::storedJSON);
}

NN<BaseString> LogEntry::uuid() const {
    // Relies on the identifier that the constructor sets or isDive() has asked for. Removing
    // "uuid" through dictionary() would break this.
    return BaseDictionary::stringForKey(dictionary_, "uuid").nonNull();
}

int64_t LogEntry::number() const {
    constexpr int64_t largest = int64_t(1) << 53; // beyond it JSON readers lose digits
    const int64_t number = BaseDictionary::int64ForKey(dictionary_, "number");
    return number > 0 && number <= largest ? number : 0;
}

NN<BaseString> LogEntry::site() const {
    return BaseDictionary::stringForKeyWithDefault(dictionary_, "site", BaseString::emptyString()).nonNull();
}

double LogEntry::start() const {
    return numberOrTextIn(dictionary_, "start", 0);
}

double LogEntry::duration() const {
    return numberOrTextIn(dictionary_, "duration", 0);
}

double LogEntry::maxDepth() const {
    // NaN as the default tells a missing depth from a recorded 0, which is returned as it stands.
    // The samples are searched only when the key gives no number; without samples the answer is 0.
    const double depth = numberOrTextIn(dictionary_, "max_depth", NAN);
    if (!std::isnan(depth))
        return depth;
    double deepest = 0;
    for (const Owned<BaseDictionary>& sample : BaseDictionary::dictionariesForKey(dictionary_, "samples"))
        deepest = std::fmax(deepest, numberOrTextIn(sample, "depth", 0));
    return deepest;
}

double LogEntry::modified() const {
    return numberOrTextIn(dictionary_, "modified", 0);
}

NN<BaseArray> LogEntry::photos() const {
    const PN<BaseArray> photos = BaseDictionary::arrayForKey(dictionary_, "photos");
    // The empty array isn't put into the dive, so adding a photo to it doesn't change the dive.
    return photos ? photos.nonNull() : NN<BaseArray>(makeObject<BaseArray>());
}

double LogEntry::timeOfMerge(double modified) {
    return BaseDate::laterInText(std::floor(modified), 1);
}

double LogEntry::currentTime() {
    return std::floor(BaseDate::getTimestamp());
}

NN<BaseDictionary> LogEntry::validate() const {
    auto messages = makeObject<BaseDictionary>();
    // Written as a negation so that NaN is reported too, along with a missing, zero or negative
    // start.
    if (!(start() > 0))
        messages->setObjectForKey("missing"_S, "start");
    for (const Range& range : ranges)
        if (!isInRange(dictionary_, range))
            messages->setObjectForKey("out_of_range"_S, range.key);
    for (const NN<BaseString>& key : {"entry"_S, "exit"_S})
        if (const PN<BaseDictionary> position = BaseDictionary::dictionaryForKey(dictionary_, key))
            validateParts(position.nonNull(), positionRanges, key, messages);
    // The bound of the average comes from "max_depth", so when that is already reported, the
    // average isn't judged by it. Otherwise an average of 30 m with a maximum of 20 m is
    // "deeper_than_maximum", and one of -2 m is "out_of_range".
    if (!BaseDictionary::objectForKey(messages, "max_depth") &&
        !isInRange(dictionary_, averageDepthRange(dictionary_)))
        messages->setObjectForKey(
            numberOrTextIn(dictionary_, "average_depth", 0) > 0 ? "deeper_than_maximum"_S : "out_of_range"_S,
            "average_depth");
    validateCylinders(BaseDictionary::dictionariesForKey(dictionary_, "cylinders"), messages);
    validateSamples(BaseDictionary::dictionariesForKey(dictionary_, "samples"), messages);
    const Dictionaries photos = BaseDictionary::dictionariesForKey(dictionary_, "photos");
    for (size_t i = 0; i < photos.size(); ++i)
        if (!BaseDictionary::stringForKey(photos[i], "uuid") ||
            !BaseDictionary::stringForKey(photos[i], "file"))
            messages->setObjectForKey("missing"_S,
                                      BaseString::stringWithFormat("photos.%u", static_cast<uint32_t>(i)));
    return messages;
}

void LogEntry::dropInvalidValues() {
    // A dive without messages is left untouched, and its samples aren't rebuilt.
    if (BaseDictionary::count(validate()) == 0)
        return;
    const auto drop = [](const NN<BaseDictionary>& part, std::span<const Range> allowed) {
        for (const Range& range : allowed)
            if (!isInRange(part, range))
                part->removeObjectForKey(range.key);
    };
    drop(dictionary_, ranges);
    // Must follow the drop above, since the bound is read from what is left: once a "max_depth" of
    // 500 is gone, the bound is 0 and an average above it goes as well.
    const Range averageDepth[] = {averageDepthRange(dictionary_)};
    drop(dictionary_, averageDepth);
    // Half a position is of no use, so a latitude of 95 takes the whole "entry" with it.
    for (const KeyRef key : {KeyRef("entry"), KeyRef("exit")})
        if (const PN<BaseDictionary> position = BaseDictionary::dictionaryForKey(dictionary_, key);
            position && !(isInRange(position, positionRanges[0]) && isInRange(position, positionRanges[1])))
            dictionary_->removeObjectForKey(key);
    // Values are taken out of a cylinder, but the cylinder stays in the list: the samples name
    // their gas by its index. This needs the list to hold the dive's own dictionaries, not copies.
    for (const Owned<BaseDictionary>& cylinder :
         BaseDictionary::dictionariesForKey(dictionary_, "cylinders")) {
        drop(cylinder, cylinderRanges);
        // Tested after the single ranges. Oxygen 1.2 with helium 0.5 loses just the oxygen; 0.7
        // with 0.5 loses both, as nothing tells which of them is wrong.
        if (isOverfull(cylinder)) {
            cylinder->removeObjectForKey("oxygen");
            cylinder->removeObjectForKey("helium");
        }
    }
    const auto timeOf = [](const Owned<BaseDictionary>& sample) { return numberOrTextIn(sample, "t", -1); };
    Dictionaries samples = BaseDictionary::dictionariesForKey(dictionary_, "samples");
    // Samples without a time go too, since they read as -1.
    std::erase_if(samples, [&](const Owned<BaseDictionary>& sample) {
        return timeOf(sample) < 0 || !isInRange(sample, sampleDepth);
    });
    // Stable, so that samples with equal times keep the order in which they were recorded.
    std::ranges::stable_sort(samples, {}, timeOf);
    // Keeps a dive without samples from getting an empty list.
    if (BaseDictionary::arrayForKey(dictionary_, "samples")) {
        const auto sorted = makeObject<BaseArray>(static_cast<uint32_t>(samples.size()));
        for (const Owned<BaseDictionary>& sample : samples)
            sorted->addObject(sample);
        dictionary_->setObjectForKey(sorted, "samples");
    }
}

NN<BaseString> LogEntry::searchText() const {
    constexpr KeyRef keys[] = {"site", "place", "buddies", "guide", "dive_centre", "tags", "notes"};
    const auto text = makeObject<BaseMutableString>();
    for (const KeyRef key : keys) {
        // A value may be one text or a list of texts, and both forms are handled. Each text ends
        // with a line break, so that the end of one and the start of the next don't read as one
        // word.
        const PN<BaseObject> value = BaseDictionary::objectForKey(dictionary_, key);
        if (const PN<BaseString> line = asBaseString(value))
            text->appendFormat("%S\n", line);
        for (const Owned<BaseString>& line : BaseArray::strings(asBaseArray(value)))
            text->appendFormat("%S\n", line);
    }
    // What is searched for must be converted in the same way, or "Café" won't be found in "cafe".
    return text->stringByRemovingDiacritics()->lowercaseString();
}

NN<BaseDictionary> LogEntry::listSummary() const {
    constexpr KeyRef keys[] = {
        "uuid",  "number",  "start", "utc_offset", "duration",          "max_depth",          "site",
        "place", "country", "mode",  "rating",     "water_temperature", "bottom_temperature", "tags"};
    auto summary = makeObject<BaseDictionary>(32);
    for (const KeyRef key : keys)
        summary->setObjectForKey(BaseDictionary::objectForKey(dictionary_, key), key);
    const PN<BaseDictionary> entry = BaseDictionary::dictionaryForKey(dictionary_, "entry");
    // Null for a dive without a plan or a computer, so `from` is also called with null.
    const PN<BaseDictionary> comparison = planComparison();
    const Dictionaries photos = BaseDictionary::dictionariesForKey(dictionary_, "photos");
    const auto from = [](const PN<BaseDictionary>& source, KeyRef key) {
        return BaseDictionary::objectForKey(source, key);
    };
    summary->setObjectsForKeys({
        {"latitude", from(entry, "latitude")},
        {"longitude", from(entry, "longitude")},
        {"profile", profileOf(BaseDictionary::dictionariesForKey(dictionary_, "samples"))},
        {"plan_matches", from(comparison, "matches")},
        {"plan_depth_difference", from(comparison, "depth_difference")},
        {"plan_run_time_difference", from(comparison, "run_time_difference")},
        {"photo_count", static_cast<int64_t>(photos.size())},
        {"cover", coverOf(photos)},
    });
    return summary;
}

PN<BaseDictionary> LogEntry::planComparison() const {
    const PN<BaseDictionary> plan = BaseDictionary::dictionaryForKey(dictionary_, "plan");
    const double depth = BaseDictionary::numberForKey(plan, "max_depth");
    const double runTime = BaseDictionary::numberForKey(plan, "run_time");
    // A missing number reads as NaN here, so a plan needs both its depth and its run time to be
    // compared.
    if (!BaseDictionary::dictionaryForKey(dictionary_, "computer") || std::isnan(depth) ||
        std::isnan(runTime))
        return nullptr;
    constexpr double depthTolerance = 1.5, runTimeTolerance = 180;
    // Positive when the dive went deeper or took longer than planned. With 30 m and 2400 s
    // planned, 31.2 m and 2550 s give 1.2 and 150 and match; 2700 s would give 300, above the 180
    // allowed.
    const double depthDifference = maxDepth() - depth;
    const double runTimeDifference = duration() - runTime;
    return BaseDictionary::dictionaryWithKeysAndValues({
        {"max_depth", depth},
        {"run_time", runTime},
        {"depth_difference", depthDifference},
        {"run_time_difference", runTimeDifference},
        {"matches",
         std::fabs(depthDifference) <= depthTolerance && std::fabs(runTimeDifference) <= runTimeTolerance},
    });
}

double LogEntry::depthAtTime(double time) const {
    const double t = time - start();
    // The end is that of "duration", not of the last sample; without a duration only the very
    // start is inside. A NaN time is refused by the negation.
    if (!(t >= 0 && t <= duration()))
        return NAN;
    double earlierTime = NAN, earlierDepth = NAN;
    for (const Owned<BaseDictionary>& sample : BaseDictionary::dictionariesForKey(dictionary_, "samples")) {
        const double sampleTime = numberOrTextIn(sample, "t", 0);
        const double depth = numberOrTextIn(sample, "depth", NAN);
        if (std::isnan(depth))
            continue;
        // Stops at the first sample at or after t and interpolates from the one before: with 10 m
        // at 60 s and 16 m at 120 s, 90 s gives 13 m. Before the first known depth earlierTime is
        // still NaN, the comparison is false, and that first depth is taken.
        if (sampleTime >= t)
            return earlierTime < sampleTime
                       ? std::lerp(earlierDepth, depth, (t - earlierTime) / (sampleTime - earlierTime))
                       : depth;
        earlierTime = sampleTime;
        earlierDepth = depth;
    }
    // After the last sample its depth holds until the end of the dive.
    if (!std::isnan(earlierDepth))
        return earlierDepth;
    // Without any depth in the samples, one value stands for the whole dive, the average before
    // the maximum. Zero counts as unknown.
    for (const KeyRef key : {KeyRef("average_depth"), KeyRef("max_depth")})
        if (const double depth = numberOrTextIn(dictionary_, key, 0); depth > 0)
            return depth;
    return NAN;
}

// These are suggestions: validate() doesn't look at "tags", so a dive may have others.
NN<BaseArray> LogEntry::tagGroups() {
    return BaseArray::arrayWithObjects({
        BaseDictionary::dictionaryWithKeysAndValues(
            {{"group", "recreational"},
             {"tags",
              BaseArray::arrayWithObjects(
                  {"shore", "boat",     "liveaboard", "reef",   "wall",     "wreck",    "drift", "night",
                   "muck",  "kelp",     "lake",       "quarry", "river",    "altitude", "ice",   "photo",
                   "video", "wildlife", "nitrox",     "guided", "training", "refresher"})}}),
        BaseDictionary::dictionaryWithKeysAndValues(
            {{"group", "technical"},
             {"tags", BaseArray::arrayWithObjects({"deep", "deco", "trimix", "cave", "cavern", "mine",
                                                   "penetration", "sidemount", "twinset", "stages", "dpv",
                                                   "solo", "exploration"})}}),
    });
}

LiteralString LogEntry::getClass() const {
    return className;
}
