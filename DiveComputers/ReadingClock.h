#pragma once

#include "Model/LoggedDive.h"

// What a dive computer believes of the times of its readings. Hosts date them by a clock that people put
// right, and hand some in late or twice. Times in s since 1970, 0 for none; depths in m.
class ReadingClock {
public:
    struct Reading {
        double time = 0;
        double depth = 0; // NaN when it is unknown
    };
    ReadingClock() = default;
    ReadingClock(double latest, double olderSince) : latest_(latest), olderSince_(olderSince) {}

    // Whether a reading counts. One that is older than the latest doesn't. But when older ones have come for
    // a minute of their own time, and none newer, the clock was set back, and the latest time with it. That
    // is never so in a dive, nor for readings of the last dive, which are handed in once more.
    bool follow(const Reading& reading, bool isDiving, const PN<LoggedDive>& lastDive);
    double latest() const { return latest_; }
    // Where the older readings in a row began; that is also where the clock was set back to.
    double olderSince() const { return olderSince_; }

    // Whether the dive was over before a reading came: after three hours without one, and after five minutes
    // when he had surfaced (0 for not yet) and is there still.
    static bool isOver(const Reading& last, const Reading& reading, double surfaced);
    // Nobody dives at 2 m/s. When a reading at depth follows that fast on one at the surface, the sensor had
    // failed, and the diver has been there since he seemed to surface (0 for never), for an hour at most.
    // Answers since when; 0 when it hasn't failed.
    static double sensorFailedSince(const Reading& last, const Reading& reading, double surfaced);
    // Likewise after the end of the last dive, which had a minute at the surface.
    static double sensorFailedSince(const Reading& last, const Reading& reading,
                                    const PN<LoggedDive>& lastDive) {
        return sensorFailedSince(last, reading, lastDive ? lastDive->getEnd() - 60 : 0);
    }

private:
    double latest_ = 0;
    double olderSince_ = 0;
};
