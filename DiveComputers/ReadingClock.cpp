#include "DiveComputers/ReadingClock.h"

#include "DiveComputers/LiveSetup.h"

#include <algorithm>

namespace {
constexpr double minute = 60, hour = 3600;
constexpr double tooDeepToBegin = 10; // m
} // namespace

bool ReadingClock::follow(const Reading& reading, bool isDiving, const PN<LoggedDive>& lastDive) {
    const auto [time, depth] = reading;
    const bool isDeep = depth >= LiveSetup::diveDepth;
    // The last dive is handed in once more. Readings from before it have perhaps set the clock back, but
    // those of the dive mustn't begin another.
    if (!isDiving && isDeep && lastDive && time == lastDive->getStart())
        latest_ = std::max(latest_, lastDive->getEnd());
    if (time >= latest_) {
        olderSince_ = 0;
        latest_ = time;
        return true;
    }
    if (isDiving)
        return false;
    if (olderSince_ == 0 || time < olderSince_)
        olderSince_ = time;
    const bool isInLastDive = lastDive && time >= lastDive->getStart() && time <= lastDive->getEnd();
    if (isInLastDive && isDeep)
        return false;
    // He was under water then, but for the last minute, which ends a dive.
    const bool isFromAnotherClock =
        isInLastDive && depth < LiveSetup::surfaceDepth && time < lastDive->getEnd() - minute;
    if (!isFromAnotherClock && time - olderSince_ < minute)
        return false;
    latest_ = time;
    return true;
}

bool ReadingClock::isDiveOver(const Reading& last, double time, bool hadSurfaced) {
    constexpr double aboveStops = 2.5; // m; the last stop is at 3 m, and he may stay there for long
    const double longest = hadSurfaced ? 5 * minute : last.depth < aboveStops ? 15 * minute : 3 * hour;
    return time - last.time > longest;
}

bool ReadingClock::isJump(const Reading& from, const Reading& to) {
    constexpr double fastest = 2; // m/s
    const auto [higher, deeper] = std::minmax(from.depth, to.depth);
    return higher < LiveSetup::surfaceDepth && deeper > tooDeepToBegin &&
           deeper - higher > fastest * (to.time - from.time);
}

bool ReadingClock::isRiseInDoubt(const Reading& deep, const Reading& surfaced) {
    const bool isAfterGap = surfaced.time - deep.time > minute; // then every rise counts as a jump
    return isJump(deep, {isAfterGap ? deep.time : surfaced.time, surfaced.depth});
}

double ReadingClock::diveStart(const Reading& last, const Reading& first, double sensorFailedSince) const {
    const double duration = first.time - last.time;
    if (duration < 0) // the clock was set back
        return olderSince_;
    if (sensorFailedSince > 0 && isJump(last, first))
        return std::clamp(sensorFailedSince, first.time - hour, first.time); // by a clock that was ahead
    if (last.time > 0 && duration > minute && first.depth > tooDeepToBegin)
        return std::max(last.time, first.time - 5 * minute);
    return first.time;
}
