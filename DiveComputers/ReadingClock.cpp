#include "DiveComputers/ReadingClock.h"

#include "Core/Utility/BaseArray.h"
#include "DiveComputers/RecordValue.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr double farAhead = 3600;  // s
constexpr double longestStep = 60; // s; when readings are further apart, some are missing
constexpr int several = 3;

bool isInDive(ReadingClock::Diver diver) {
    return diver != ReadingClock::Diver::AtSurface && diver != ReadingClock::Diver::Descending;
}
} // namespace

ReadingClock::Diver ReadingClock::diverInDive(double depth, double lastDepth) {
    constexpr double surface = 0.9, deep = 2.5; // m
    if (depth < surface)
        return Diver::BackAtSurface;
    return depth <= deep || lastDepth <= deep ? Diver::UnderWater : Diver::Deep;
}

std::optional<ReadingClock::Moment> ReadingClock::read(double hostTime, double depth, Diver diver) {
    constexpr double longestDive = 6 * 3600; // s
    bool isInDoubt = false;
    if (hostTime < countedUntil_) {
        if (!countsAgain(hostTime, depth, diver))
            return std::nullopt;
        isInDoubt = older_.count > 0 && isInDive(diver);
    } else {
        isInDoubt = comeBack(hostTime, diver);
        const double time = evenTime(hostTime);
        if (diver >= Diver::Descending && latest_ > 0 && time - latest_ > farAhead) {
            if (!isAgreed(time))
                return std::nullopt;
            if (diver == Diver::Deep && waiting_ - latest_ > longestDive)
                offset_ -= waiting_ - latest_ - std::min(time - waiting_, longestStep);
        }
    }
    const double time = evenTime(hostTime);
    beforeLeap_ = time - latest_ > farAhead ? latest_ : time;
    latest_ = time;
    waiting_ = 0;
    if (older_.count == 0) {
        countedUntil_ = hostTime;
        countedOffset_ = offset_;
    }
    remember(hostTime, depth);
    return Moment{time, isInDoubt};
}

// Whether a reading counts although its time has counted before. Sets the clock back when it has to.
bool ReadingClock::countsAgain(double hostTime, double depth, Diver diver) {
    constexpr double longestPause = 60;               // s, for which a diver may read what was
    constexpr double farAway = 2;                     // m
    constexpr int longestQueue = 60;                  // of late readings, and
    constexpr double longestQueued = 600;             // s
    const bool isLate = evenTime(hostTime) < latest_; // else the clock counts as set back already
    if (older_.count == 0 || hostTime <= older_.stay.end || isLate != older_.areLate)
        older_ = {.stay = {hostTime, hostTime, depth, depth},
                  .before = stays_.empty() ? Stay{} : stays_.back(),
                  .areLate = isLate};
    older_.stay.add(hostTime, depth);
    ++older_.count;

    const Memory memory = memoryOf(hostTime, depth);
    older_.newCount = memory == Memory::Elsewhere ? older_.newCount + 1 : 0;
    if (older_.origin == Origin::Unclear && memory == Memory::Elsewhere)
        older_.origin = Origin::New;
    else if (older_.origin == Origin::Unclear && memory == Memory::There &&
             !older_.before.holds(depth, farAway))
        older_.origin = Origin::Known;
    if (memory == Memory::There)
        older_.unknownCount = 0;
    else if (++older_.unknownCount == 1)
        older_.unknownSince = hostTime;
    const bool isNew = older_.newCount >= several ||
                       (older_.unknownCount > longestQueue && hostTime - older_.unknownSince > longestQueued);
    if (older_.origin == Origin::Known && !isNew)
        return false;
    if (isLate) {
        if (older_.count < several)
            return false;
        if (!isInDive(diver) && evenTime(older_.stay.begin) >= beforeLeap_) { // the latest time was false
            std::erase_if(stays_, [&](const Stay& stay) { return stay.begin > hostTime; });
            older_ = {};
            return true;
        }
        if (!isNew && hostTime - older_.stay.begin < longestPause)
            return false;
        setBack();
    }
    if (isNew)
        older_ = {};
    return true;
}

// The older readings in a row go on from the latest time.
void ReadingClock::setBack() {
    const double step = (older_.stay.end - older_.stay.begin) / (older_.count - 1);
    offset_ += latest_ + std::min(step, longestStep) - evenTime(older_.stay.begin);
    older_.areLate = false;
    remember(older_.stay);
}

// The host's time is as late as it was before the older readings, if there were any. Answers whether the time
// since is in doubt.
bool ReadingClock::comeBack(double hostTime, Diver diver) {
    constexpr double longestRepeated = 2 * 3600; // s, at the surface
    if (older_.count == 0 && evenTime(countedUntil_) <= latest_)
        return false;
    const double sinceCounted = hostTime - countedUntil_, gap = evenTime(hostTime) - latest_;
    const bool isKnown = older_.origin == Origin::Known;
    bool isInDoubt = false;
    if (evenTime(countedUntil_) <= latest_) { // the clock doesn't count as set back
        const double step = (older_.stay.end - older_.stay.begin) / std::max(1, older_.count - 1);
        isInDoubt = isInDive(diver) && older_.count >= several && !isKnown &&
                    hostTime - older_.stay.end <= 3 * step; // else they were late
        if (isInDoubt)
            setBack();
        else if (older_.origin == Origin::New)
            remember(older_.stay);
    } else if (!isInDive(diver)) {
        if (isKnown || gap > longestStep || offset_ - countedOffset_ < longestRepeated)
            offset_ = countedOffset_;
    } else if (isKnown || (gap > longestStep && sinceCounted <= longestStep)) {
        offset_ = latest_ + sinceCounted - hostTime;
    } else {
        isInDoubt = true;
    }
    older_ = {};
    return isInDoubt;
}

// Whether a reading that is far ahead follows one that waits.
bool ReadingClock::isAgreed(double time) {
    if (waiting_ > 0 && time >= waiting_ && time - waiting_ <= farAhead)
        return true;
    waiting_ = time;
    return false;
}

// Where the diver was

bool ReadingClock::Stay::holds(double depth, double slack) const {
    return !(depth < shallowest - slack || depth > deepest + slack);
}

void ReadingClock::Stay::add(double hostTime, double depth) {
    end = hostTime;
    shallowest = std::fmin(shallowest, depth); // the other one where one is NaN
    deepest = std::fmax(deepest, depth);
}

// Whether he was at a depth then. When the clock was set back, the host has had a time twice.
ReadingClock::Memory ReadingClock::memoryOf(double hostTime, double depth) const {
    constexpr double slack = 0.5; // m, between two readings
    bool isKnown = false, mayBeLost = false;
    for (auto stay = stays_.begin(); stay != stays_.end(); ++stay) {
        const auto next = stay + 1;
        if (hostTime < stay->begin ||
            (hostTime > stay->end && (next == stays_.end() || hostTime >= next->begin)))
            continue;
        Stay around = *stay;
        if (hostTime > stay->end) {
            if (next->begin - stay->end > longestStep) {
                mayBeLost = true;
                continue;
            }
            around.add(next->begin, next->shallowest);
            around.add(next->begin, next->deepest);
        }
        if (around.holds(depth, slack))
            return Memory::There;
        isKnown = true;
    }
    return mayBeLost && !isKnown ? Memory::None : Memory::Elsewhere;
}

void ReadingClock::remember(double hostTime, double depth) {
    constexpr double highest = 1, shortest = 10; // m, s
    if (!stays_.empty() && hostTime >= stays_.back().end && hostTime - stays_.back().end <= longestStep) {
        Stay longer = stays_.back();
        longer.add(hostTime, depth);
        if (longer.deepest - longer.shallowest <= highest || hostTime - longer.begin < shortest) {
            stays_.back() = longer;
            return;
        }
    }
    remember({hostTime, hostTime, depth, depth});
}

void ReadingClock::remember(const Stay& stay) {
    constexpr size_t mostStays = 2500; // hours of a dive
    if (std::isnan(stay.deepest))
        return;
    stays_.push_back(stay);
    if (stays_.size() > mostStays)
        stays_.pop_front();
}

// Storing

NN<BaseDictionary> ReadingClock::toDictionary() const {
    constexpr double rounding = 0.01; // a stay must not become shorter
    const auto stays = makeObject<BaseArray>();
    for (const auto& [begin, end, shallowest, deepest] : stays_)
        for (const double value :
             {countedUntil_ - begin + rounding, countedUntil_ - end, shallowest, deepest})
            stays->addObject(inHundredths(value));
    return BaseDictionary::dictionaryWithKeysAndValues({{"before_leap", beforeLeap_},
                                                        {"counted_until", countedUntil_},
                                                        {"counted_offset", countedOffset_},
                                                        {"stays", stays}});
}

ReadingClock ReadingClock::fromDictionary(const PN<BaseDictionary>& stored, double latest, double offset) {
    const auto number = [&](KeyRef key, double defaultValue) {
        return BaseDictionary::numberForKey(stored, key, defaultValue);
    };
    ReadingClock clock;
    if (!(latest > 0))
        return clock;
    clock.latest_ = latest;
    clock.offset_ = offset;
    clock.beforeLeap_ = number("before_leap", latest);
    clock.countedUntil_ = number("counted_until", clock.hostTime(latest));
    clock.countedOffset_ = number("counted_offset", offset);
    const std::vector<double> stays = BaseArray::numbers(BaseDictionary::arrayForKey(stored, "stays"));
    for (size_t index = 0; index + 3 < stays.size(); index += 4)
        clock.stays_.push_back({clock.countedUntil_ - stays[index], clock.countedUntil_ - stays[index + 1],
                                stays[index + 2], stays[index + 3]});
    return clock;
}
