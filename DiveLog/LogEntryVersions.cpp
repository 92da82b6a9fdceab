// When the keys of a dive have changed, and how two versions of it become one.

#include "Core/Utility/BaseDate.h"
#include "Core/Utility/JSONParser.h"
#include "DiveLog/DiveNumbers.h"
#include "DiveLog/LogEntry.h"

#include <algorithm>
#include <set>
#include <string>

namespace {
// {"modified", "most", "others": {key: time}}: the version that the times belong to, when most of its keys
// changed last, and when the others did. No host has such a key of its own.
constexpr KeyRef timesKey = "halcyra_times";

// What forms store for a field that the diver hasn't filled in counts as none.
PN<BaseObject> filledIn(const NN<BaseDictionary>& dictionary, const NN<BaseString>& key) {
    const PN<BaseObject> value = BaseDictionary::knownObjectForKey(dictionary, key);
    const PN<BaseString> text = asBaseString(value);
    const PN<BaseArray> list = asBaseArray(value);
    return (text && !text->length()) || (list && !BaseArray::count(list)) ? nullptr : value;
}

bool isFromComputer(const NN<BaseDictionary>& dive) {
    return BaseDictionary::objectForKey(BaseDictionary::dictionaryForKey(dive, "computer"), "fingerprint")
        .get();
}

// The keys of a version with the times at which they changed last. That a photo is there, or no longer,
// counts as a key of its own.
class TimedKeys {
public:
    explicit TimedKeys(double most) : most_(most) {}
    explicit TimedKeys(const NN<BaseDictionary>& version)
        : TimedKeys(numberIn(BaseDictionary::dictionaryForKey(version, timesKey), "most")) {
        const PN<BaseDictionary> times = BaseDictionary::dictionaryForKey(version, timesKey);
        others_->addEntriesFromDictionary(BaseDictionary::dictionaryForKey(times, "others"));
        values_->addEntriesFromDictionary(version);
        for (const KeyRef key : {timesKey, KeyRef("modified")})
            values_->removeObjectForKey(key);
        for (const Owned<BaseDictionary>& photo : BaseDictionary::dictionariesForKey(version, "photos"))
            values_->setObjectForKey(true, keyOfPhoto(BaseDictionary::stringForKey(photo, "uuid")));
    }

    static NN<BaseString> keyOfPhoto(const PN<BaseString>& uuid) {
        return BaseString::stringWithFormat("photo %S", uuid);
    }
    static bool isPhoto(const NN<BaseString>& key) { return key->hasPrefix("photo "); }
    // Those that either has, or has had.
    static NN<BaseStringArray> keysOf(const TimedKeys& one, const TimedKeys& other) {
        const auto all = makeObject<BaseDictionary>(64);
        for (const Owned<BaseDictionary>& keys : {one.values_, one.others_, other.values_, other.others_})
            all->addEntriesFromDictionary(keys);
        return BaseDictionary::allKeyStrings(all);
    }

    const NN<BaseDictionary>& values() const { return values_; }
    double most() const { return most_; }
    double time(const NN<BaseString>& key) const {
        // Who lacks a photo may never have heard of it.
        const bool isUnknown = isPhoto(key) && !BaseDictionary::objectForKey(values_, key);
        return numberIn(others_, key, isUnknown ? 0 : most_);
    }
    NN<BaseDictionary> times(double modified) const {
        return BaseDictionary::dictionaryWithKeysAndValues(
            {{"modified", modified},
             {"most", most_},
             {"others", BaseDictionary::count(others_) ? others_.get() : nullptr}});
    }

    void set(const NN<BaseString>& key, const PN<BaseObject>& value, double time) {
        values_->setObjectForKey(value, key);
        others_->removeObjectForKey(key);
        if (this->time(key) != time)
            others_->setObjectForKey(time, key);
    }

private:
    const Owned<BaseDictionary> values_ = makeObject<BaseDictionary>(32);
    const Owned<BaseDictionary> others_ = makeObject<BaseDictionary>();
    const double most_;
};

// Whether whoever made the later version knew all that had changed in the earlier one.
bool hasSeen(const TimedKeys& later, const TimedKeys& earlier) {
    const NN<BaseStringArray> names = TimedKeys::keysOf(later, earlier);
    for (const auto& key : BaseStringArray::items(names))
        if (earlier.time(key) > later.time(key))
            return false;
    return true;
}

// Which keys of the earlier version count.
enum class Earlier : uint8_t { ChangedLast, OnlyPhotos };

// The dive of both versions, with the times.
NN<BaseDictionary> combine(const NN<BaseDictionary>& later, const NN<BaseDictionary>& earlier,
                           Earlier which) {
    const TimedKeys laterKeys(later), earlierKeys(earlier);
    const auto isFromEarlier = [&](const NN<BaseString>& key) {
        return earlierKeys.time(key) > laterKeys.time(key) &&
               (which == Earlier::ChangedLast || TimedKeys::isPhoto(key));
    };
    TimedKeys keys(which == Earlier::ChangedLast ? std::max(laterKeys.most(), earlierKeys.most())
                                                 : laterKeys.most());
    const NN<BaseStringArray> names = TimedKeys::keysOf(laterKeys, earlierKeys);
    for (const auto& key : BaseStringArray::items(names)) {
        const TimedKeys& source = isFromEarlier(key) ? earlierKeys : laterKeys;
        keys.set(key, BaseDictionary::objectForKey(source.values(), key), source.time(key));
    }

    const auto removed = makeObject<BaseArray>(), photos = makeObject<BaseArray>();
    std::set<std::string, std::less<>> removedOnes;
    for (const NN<BaseDictionary>& version : {later, earlier})
        for (const Owned<BaseString>& uuid : BaseDictionary::stringsForKey(version, "removed_photos")) {
            const NN<BaseString> key = TimedKeys::keyOfPhoto(uuid);
            keys.set(key, nullptr, keys.time(key));
            if (removedOnes.emplace(uuid->text()).second)
                removed->addObject(uuid);
        }
    const NN<BaseDictionary>& dive = keys.values();
    // The keys of the photos that stay give way to the photos themselves, each as one of the versions has it.
    const bool hasEarlierPhotos = isFromEarlier("photos"_S);
    for (const NN<BaseDictionary>& version :
         {hasEarlierPhotos ? earlier : later, hasEarlierPhotos ? later : earlier})
        for (const Owned<BaseDictionary>& photo : BaseDictionary::dictionariesForKey(version, "photos"))
            if (dive->removeObjectForKey(TimedKeys::keyOfPhoto(BaseDictionary::stringForKey(photo, "uuid"))))
                photos->addObject(photo);
    if (BaseArray::count(photos) || BaseDictionary::objectForKey(dive, "photos"))
        dive->setObjectForKey(photos, "photos");
    if (BaseArray::count(removed))
        dive->setObjectForKey(removed, "removed_photos");

    const bool hasEarlierCylinders = isFromEarlier("cylinders"_S);
    if (isFromComputer(dive) && !isFromComputer(hasEarlierCylinders ? earlier : later))
        LogEntry::addRecordedGases(
            dive, BaseDictionary::arrayForKey(hasEarlierCylinders ? later : earlier, "cylinders"));
    const PN<BaseObject> modified = BaseDictionary::objectForKey(later, "modified");
    dive->setObjectsForKeys(
        {{"modified", modified}, {timesKey, keys.times(numberOrTextIn(later, "modified", 0))}});
    return dive;
}
} // namespace

LogEntry::LogEntry(const NN<BaseDictionary>& dictionary)
    : dictionary_(dictionary), times_(BaseDictionary::dictionaryForKey(dictionary, timesKey)) {
    dictionary->removeObjectForKey(timesKey);
    if (numberIn(times_, "modified") != modified())
        times_ = nullptr;
}

NN<BaseDictionary> LogEntry::version() const {
    const NN<BaseDictionary> version = copyOf(*dictionary_, CopyMode::Shared);
    version->setObjectForKey(times(), timesKey);
    return version;
}

NN<BaseDictionary> LogEntry::times() const {
    return BaseDictionary::dictionaryWithKeysAndValues(
        {{"modified", modified()},
         {"most", numberIn(times_, "most", modified())},
         {"others", BaseDictionary::dictionaryForKey(times_, "others")}});
}

bool LogEntry::hasTimesOf(const NN<LogEntry>& other) const {
    return times()->isEqual(*other->times());
}

void LogEntry::markChanged(const PN<LogEntry>& stored) {
    setModified(std::max(currentTime(), stored ? timeOfChange(stored->modified()) : 0));
    times_ = nullptr;
    if (!stored)
        return;
    TimedKeys keys(stored->version());
    // By way of a text, since the log has fewer digits than a host that converts from °F or psi.
    const TimedKeys changed(asBaseDictionary(JSONParser::parseString(storedText())).nonNull());
    // By a clock that is behind a change is later than the version that it was made on, too.
    const double now = std::max(std::floor(1000 * BaseDate::getTimestamp()) / 1000, modified());
    const bool isDownload = isFromComputer(dictionary_) && !isFromComputer(stored->dictionary_);
    const NN<BaseStringArray> names = TimedKeys::keysOf(keys, changed);
    for (const auto& key : BaseStringArray::items(names)) {
        const PN<BaseObject> value = filledIn(changed.values(), key);
        if (BaseObject::isEqualObjects(value, filledIn(keys.values(), key)))
            continue;
        // What a download adds to cylinders is later than the version here, yet gives way to what the diver
        // types of them on another device.
        const bool isAddition = isDownload && key->text() == "cylinders";
        keys.set(key, value, isAddition ? BaseDate::laterInText(stored->modified(), 0.001) : now);
    }
    times_ = keys.times(modified());
}

NN<LogEntry> LogEntry::merge(const NN<LogEntry>& version, const NN<LogEntry>& other) {
    const bool isOtherLater = other->modified() > version->modified();
    const NN<LogEntry>&later = isOtherLater ? other : version, &earlier = isOtherLater ? version : other;
    // Who knew the other version may have put back a photo, which what follows would remove again.
    if (later->tellsTimes() && earlier->tellsTimes() &&
        hasSeen(TimedKeys(later->version()), TimedKeys(earlier->version())))
        return later;
    const auto combined = [&](Earlier which) {
        const NN<LogEntry> result =
            makeObject<LogEntry>(combine(later->version(), earlier->version(), which));
        for (const NN<LogEntry>& known : {other, version})
            if (result->hasTimesOf(known) && result->dictionary_->isEqual(*known->dictionary_))
                return known;
        // A version that neither side knows must not pass for one of theirs.
        result->setModified(timeOfMerge(later->modified()));
        return result;
    };
    const NN<LogEntry> result = combined(Earlier::ChangedLast);
    // The keys of both may not go together, such as a depth and a greater average.
    return BaseDictionary::count(result->validate()) ? combined(Earlier::OnlyPhotos) : result;
}
