#pragma once

#include "Core/Utility/LocalTimeAdapter.h"

// An instant's wall-clock time in a zone.
struct DateComponents {
    int32_t year = 1970;
    uint8_t month = 1; // 1 to 12
    uint8_t day = 1;   // 1 to 31
    uint8_t hour = 0;
    uint8_t minute = 0;
    uint8_t second = 0;
    uint16_t fraction = 0;  // of the second, in units of 1/65536 s
    uint16_t weekday = 0;   // 0 Sunday to 6 Saturday
    uint16_t dayOfYear = 1; // 1 to 366
    int32_t offset = 0;     // seconds east of UTC
    NN<BaseString> zoneName = "UTC"_S;

    NN<BaseString> format(TextView pattern) const;
};

// An instant: seconds since 1970-01-01 00:00 UTC. The engine reads the time through this class, which can run
// on a simulated clock.
class BaseDate final : public BaseImmutableObject {
public:
    static const char className[];

    BaseDate(); // now, simulated when simulated time is active
    explicit BaseDate(double timestamp) : timestamp_(timestamp) {}
    // The instant at which the clocks of the adapter's zone show this time; UTC without an adapter.
    static NN<BaseDate> dateWithComponents(int year, int month, int day, int hour, int minute, int second,
                                           const PN<LocalTimeAdapter>& adapter = nullptr);
    // An instant of the real clock, seen through the simulation when simulated time is active.
    static NN<BaseDate> simulatedDate(double realTimestamp);
    static NN<BaseDate> now();

    double timestamp() const { return timestamp_; }
    // In the adapter's zone, UTC without one.
    DateComponents components(const PN<LocalTimeAdapter>& adapter = nullptr) const;
    // The text of a pattern such as "%Y-%m-%d %H:%M"; BaseDateFormat.cpp lists the conversions.
    NN<BaseString> format(TextView pattern, const PN<LocalTimeAdapter>& adapter = nullptr) const;

    // Now in seconds; simulated when active. Whoever measures waiting uses the monotonic clock instead.
    static double getTimestamp();
    static double getSystemTimestamp(); // always the real clock
    // A timestamp for what follows another one: by a step, or by as much more as it takes to tell the two
    // apart in a text, which keeps 15 digits.
    static double laterInText(double timestamp, double step);
    static bool isSimulatedTime();
    static void setSimulatedTime(double pretendingTime, double accelerationFactor = 1.0);
    static void resetSimulatedTime();

    static NN<LocalTimeAdapter> getLocalTimeAdapter() { return UserSelectedTimeAdapter::sharedInstance(); }

    // BaseImmutableObject
    uint32_t hash() const override { return hashBytes(&timestamp_, sizeof(timestamp_)); }

    // BaseObject
    bool isEqualToSameClass(const BaseObject& other) const override;
    int compare(const BaseObject& other) const override;
    LiteralString getClass() const override;
    NN<BaseObject> textForFormat(uint16_t formatCode) const override;

private:
    const double timestamp_;
};
