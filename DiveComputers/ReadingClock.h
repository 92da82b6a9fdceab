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

    // Whether a reading counts. In a dive one that is older than the latest never does. At the surface it
    // does when the host's clock was set back. That is so when older ones have come for a minute of their own
    // time, and none newer, and at once for one at the surface from the midst of the last dive. Deep readings
    // of that dive don't tell it: hosts may hand them in once more.
    bool follow(const Reading& reading, bool isDiving, const PN<LoggedDive>& lastDive);
    double latest() const { return latest_; }
    double olderSince() const { return olderSince_; } // the first of the older ones

    // Whether the dive was over before a reading came: after three hours without one, after 15 minutes when
    // he was just below the surface, where some watches fall silent, and after five when he had surfaced.
    static bool isDiveOver(const Reading& last, double time, bool hadSurfaced);
    // Whether nobody gets so fast from the surface to a depth, or back.
    static bool isJump(const Reading& from, const Reading& to);
    // Whether the sensor may have failed when he seems to have surfaced: after such a jump, and when readings
    // were missing, since it may have started anew.
    static bool isRiseInDoubt(const Reading& deep, const Reading& surfaced);
    // When the dive began whose first deep reading this is: mostly with it. If the sensor had failed (0: it
    // hadn't), and the depth jumps back, he has been down since then, for an hour at most. If readings were
    // missing, and he is too deep for a dive that has just begun, he has been down since the last one, for
    // five minutes at most.
    double diveStart(const Reading& last, const Reading& first, double sensorFailedSince) const;

private:
    double latest_ = 0;
    double olderSince_ = 0;
};
