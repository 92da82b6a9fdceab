#include "DiveComputers/ReadingClock.h"

#include "DiveComputers/LiveSetup.h"

#include <algorithm>

namespace {
constexpr double minute = 60, hour = 3600;
constexpr double surface = 0.9, tooDeepToBegin = 10; // m

// Whether nobody gets from one depth to the other in that time.
bool isJump(double surfaced, double deep, double duration) {
    constexpr double fastest = 2; // m/s
    return surfaced < surface && deep > tooDeepToBegin && deep - surfaced > fastest * duration;
}
} // namespace

bool ReadingClock::follow(const Reading& reading, bool isDiving, const PN<LoggedDive>& lastDive) {
    const auto [time, depth] = reading;
    if (time >= latest_) {
        olderSince_ = 0;
        latest_ = time;
        return true;
    }
    if (isDiving)
        return false;
    if (olderSince_ == 0 || time < olderSince_)
        olderSince_ = time;
    const bool isOfLastDive = lastDive && depth >= LiveSetup::diveDepth && time >= lastDive->getStart() &&
                              time <= lastDive->getEnd();
    if (isOfLastDive || time - olderSince_ < minute)
        return false;
    latest_ = time;
    return true;
}

bool ReadingClock::isOver(const Reading& last, const Reading& reading, double surfaced) {
    const bool isAtSurface = surfaced > 0 && reading.depth < surface;
    return reading.time - last.time > (isAtSurface ? 5 * minute : 3 * hour);
}

bool ReadingClock::isRiseInDoubt(const Reading& deep, const Reading& surfaced) {
    const double duration = surfaced.time - deep.time;
    return isJump(surfaced.depth, deep.depth, duration > minute ? 0 : duration);
}

double ReadingClock::downSince(const Reading& last, const Reading& first,
                               const PN<LoggedDive>& lastDive) const {
    const double duration = first.time - last.time;
    if (duration < 0) // the clock was set back
        return olderSince_;
    if (lastDive && isJump(last.depth, first.depth, duration))
        return std::clamp(lastDive->getEnd() - minute, first.time - hour, first.time);
    if (last.time > 0 && duration > minute && first.depth > tooDeepToBegin)
        return std::max(last.time, first.time - 5 * minute);
    return first.time;
}
