#include "DiveComputers/ReadingClock.h"

#include <algorithm>

namespace {
constexpr double farAhead = 3600; // s
}

ReadingClock::Diver ReadingClock::diverInDive(double depth, double lastDepth) {
    constexpr double surface = 0.9, deep = 2.5; // m
    if (depth < surface)
        return Diver::BackAtSurface;
    return depth <= deep || lastDepth <= deep ? Diver::UnderWater : Diver::Deep;
}

std::optional<double> ReadingClock::read(double hostTime, Diver diver, bool isKnown) {
    constexpr double longestStep = 60, longestDive = 6 * 3600; // s
    double time = evenTime(hostTime);
    if (time < latest_) {
        if (isKnown)
            olderCount_ = 0;
        if (isKnown || !isSetBack(time))
            return std::nullopt;
        const double step = std::min((time - olderFirst_) / (olderCount_ - 1), longestStep);
        const bool isDiving = diver != Diver::AtSurface && diver != Diver::Descending;
        const bool wasLeapFalse = !isDiving && olderFirst_ >= beforeLeap_;
        if (!wasLeapFalse)
            offset_ += latest_ + step - olderFirst_;
    } else if (diver >= Diver::Descending && latest_ > 0 && time - latest_ > farAhead) {
        if (!isAgreed(time))
            return std::nullopt;
        if (diver == Diver::Deep && waiting_ - latest_ > longestDive)
            offset_ -= waiting_ - latest_ - std::min(time - waiting_, longestStep);
    }
    time = evenTime(hostTime);
    beforeLeap_ = time - latest_ > farAhead ? latest_ : time;
    latest_ = time;
    waiting_ = olderCount_ = 0;
    return time;
}

// Counts the older readings in a row; one that is not later than the one before it begins anew.
bool ReadingClock::isSetBack(double time) {
    constexpr int several = 3;
    if (olderCount_ == 0 || time <= olderLast_) {
        olderCount_ = 0;
        olderFirst_ = time;
    }
    olderLast_ = time;
    return ++olderCount_ >= several;
}

// Whether a reading that is far ahead follows one that waits.
bool ReadingClock::isAgreed(double time) {
    if (waiting_ > 0 && time >= waiting_ && time - waiting_ <= farAhead)
        return true;
    waiting_ = time;
    return false;
}
