#pragma once

#include "Core/Utility/BaseDictionary.h"

#include <cstdint>
#include <deque>
#include <optional>

// The time of a dive computer's readings, in s. Hosts date them by the clock on the wall, which people put
// right, on the boat and in the middle of a dive. They also hand in readings late, or once more. This clock
// turns the host's times into a time that goes on evenly, so that nothing that was breathed is forgotten and
// nothing counts twice. To tell the two apart it remembers how deep the diver was when. Depths in m.
class ReadingClock {
public:
    enum class Diver : uint8_t {
        AtSurface,
        BackAtSurface, // but the dive isn't over
        Descending,    // but no dive has begun
        UnderWater,
        Deep, // too deep for the begin of a dive
    };
    // In a dive, by the depths of this reading (NaN for unknown) and the last one.
    static Diver diverInDive(double depth, double lastDepth);

    struct Moment {
        double time = 0; // the even one
        // The time since the last reading may have counted before: what he takes up counts again, what he
        // gives off doesn't.
        bool isInDoubt = false;
    };
    // When a reading was taken; nothing for one that doesn't count:
    //   - One that is older than another comes late. Several in a row that ascend mean that the clock was set
    //     back, unless the diver was where they say, and isn't there now. If he is still there, both may be,
    //     and they are in doubt.
    //   - One under water that is more than an hour ahead waits until the next agrees with it. When it is
    //     more than six hours and he is still deep, the clock was put forward.
    // At the surface the answer may be earlier than the latest time, which was false then.
    std::optional<Moment> read(double hostTime, double depth, Diver diver);

    double latest() const { return latest_; } // 0 before the first reading
    double offset() const { return offset_; }
    double evenTime(double hostTime) const { return hostTime + offset_; }
    double hostTime(double evenTime) const { return evenTime - offset_; }

    // What it remembers besides the latest time and the offset, to go on after a restart.
    NN<BaseDictionary> toDictionary() const;
    static ReadingClock fromDictionary(const PN<BaseDictionary>& stored, double latest, double offset);

private:
    // A time at about one depth, as the host dated it.
    struct Stay {
        double begin, end;
        double shallowest, deepest;
        void add(double hostTime, double depth);
        bool holds(double depth, double slack) const;
    };
    enum class Memory : uint8_t { None, There, Elsewhere };
    Memory memoryOf(double hostTime, double depth) const;
    void remember(double hostTime, double depth);
    void remember(const Stay& stay);

    bool countsAgain(double hostTime, double depth, Diver diver);
    void setBack();
    bool comeBack(double hostTime, Diver diver);
    bool isAgreed(double time);

    double latest_ = 0;
    double beforeLeap_ = 0; // the latest time, or the one before it if that is more than an hour older
    double offset_ = 0;     // of the even time from the host's
    double waiting_ = 0;    // the reading that is far ahead; 0 for none
    std::deque<Stay> stays_;

    // The host's times before this one have counted, with that offset. It is that of the latest reading,
    // unless the clock may have been set back.
    double countedUntil_ = 0;
    double countedOffset_ = 0;
    // The readings in a row that are older than that. The first one that is clear tells where they come from.
    enum class Origin : uint8_t { Unclear, Known, New };
    struct Older {
        Stay stay{};
        Stay before{};        // where he was then
        bool areLate = false; // and the clock doesn't count as set back
        int count = 0;
        int newCount = 0; // of the last ones, which say where he wasn't
        // Of the last ones, which don't say where he was. After many there is no other explanation than a
        // clock that was set back to a time of which nothing is known, such as a night without readings.
        int unknownCount = 0;
        double unknownSince = 0;
        Origin origin = Origin::Unclear;
    } older_;
};
