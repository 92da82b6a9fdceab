#pragma once

#include <cstdint>
#include <optional>

// The time of a dive computer's readings, in s. Hosts date them by the clock on the wall, which people put
// right, on the boat and in the middle of a dive. This one turns the host's times into a time that goes on
// evenly, so that nothing that was breathed is forgotten.
class ReadingClock {
public:
    ReadingClock() = default;
    // To go on from a saved state.
    ReadingClock(double latest, double offset) : latest_(latest), beforeLeap_(latest), offset_(offset) {}

    enum class Diver : uint8_t {
        AtSurface,
        BackAtSurface, // but the dive isn't over
        Descending,    // but no dive has begun
        UnderWater,
        Deep, // too deep for the begin of a dive
    };
    // In a dive, by the depths of this reading (NaN for unknown) and the last one, in m.
    static Diver diverInDive(double depth, double lastDepth);
    // The even time of a reading; nothing for one that doesn't count:
    //   - One that is older than the latest comes late. Several in a row that ascend mean that the clock was
    //     set back, unless they are known: after a restart a host may hand in again what it has handed in.
    //   - One under water that is more than an hour ahead waits until the next agrees with it. When it is
    //     more than six hours and he is still deep, the clock was put forward.
    // At the surface the answer may be earlier than the latest time, which was false then.
    std::optional<double> read(double hostTime, Diver diver, bool isKnown = false);

    double latest() const { return latest_; } // 0 before the first reading
    double offset() const { return offset_; }
    double evenTime(double hostTime) const { return hostTime + offset_; }
    double hostTime(double evenTime) const { return evenTime - offset_; }

private:
    bool isSetBack(double time);
    bool isAgreed(double time);

    double latest_ = 0;
    double beforeLeap_ = 0; // the latest time, or the one before it if that is more than an hour older
    double offset_ = 0;     // of the even time from the host's
    double waiting_ = 0;    // the reading that is far ahead; 0 for none
    // The older readings in a row
    int olderCount_ = 0;
    double olderFirst_ = 0;
    double olderLast_ = 0;
};
