#pragma once

#include "Model/LoggedDive.h"

// What a live dive computer makes of readings that are late, missing or false. Hosts date them by a clock
// that people put right, and sensors that fail read 0 m. Times in s since 1970, 0 for none; depths in m.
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
    // is never so in a dive, nor for readings of the last dive, which are handed in once more. It is so at
    // once for one at the surface from the midst of that dive.
    bool follow(const Reading& reading, bool isDiving, const PN<LoggedDive>& lastDive);
    double latest() const { return latest_; }
    double olderSince() const { return olderSince_; } // the first of the older ones

    // Whether the dive was over before a reading came: after three hours without one, and after five minutes
    // when he had surfaced.
    static bool isOver(double lastTime, double time, bool hadSurfaced);
    // Whether nobody gets so fast from the surface to a depth, or back.
    static bool isJump(const Reading& from, const Reading& to);
    // Whether the sensor may have failed when he seems to have surfaced: after such a jump, and when readings
    // were missing, since it may have started anew.
    static bool isRiseInDoubt(const Reading& deep, const Reading& surfaced);
    // Since when he has been at the depth of the first reading of a dive. When only a failing sensor had
    // ended the last one (0 when it hadn't), all the time, for an hour at most. When readings were missing,
    // and he is too deep for a dive that has just begun, for five minutes at most.
    double downSince(const Reading& last, const Reading& first, double sensorFailedSince) const;

private:
    double latest_ = 0;
    double olderSince_ = 0;
};
