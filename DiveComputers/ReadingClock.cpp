#include "DiveComputers/ReadingClock.h"

#include "DiveComputers/LiveSetup.h"

#include <algorithm>

namespace {
constexpr double minute = 60, hour = 3600;
constexpr double surface = 0.9; // m
} // namespace

bool ReadingClock::follow(const Reading& reading, bool isDiving, const PN<LoggedDive>& lastDive) {
    const auto [time, depth] = reading;
    if (time >= latest_) {
        olderSince_ = 0;
    } else {
        if (isDiving)
            return false;
        if (olderSince_ == 0 || time < olderSince_)
            olderSince_ = time;
        const bool isOfLastDive = lastDive && depth >= LiveSetup::diveDepth && time >= lastDive->getStart() &&
                                  time <= lastDive->getEnd();
        if (isOfLastDive || time - olderSince_ < minute)
            return false;
    }
    latest_ = time;
    return true;
}

bool ReadingClock::isOver(const Reading& last, const Reading& reading, double surfaced) {
    const bool isAtSurface = surfaced > 0 && reading.depth < surface;
    return reading.time - last.time > (isAtSurface ? 5 * minute : 3 * hour);
}

double ReadingClock::sensorFailedSince(const Reading& last, const Reading& reading, double surfaced) {
    constexpr double deep = 10, fastest = 2; // m, m/s
    const double duration = reading.time - last.time;
    const bool hasFailed = surfaced > 0 && duration >= 0 && last.depth < surface && reading.depth > deep &&
                           reading.depth - last.depth > fastest * duration;
    return hasFailed ? std::clamp(surfaced, reading.time - hour, reading.time) : 0;
}
