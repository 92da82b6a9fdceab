#pragma once

#include "Core/Utility/BaseString.h"
#include "Core/Utility/LockedPointer.h"

// Answers, for an instant, how far the local time is from UTC and what the zone is called then. Safe from any
// thread.
class LocalTimeAdapter : public BaseObject {
public:
    struct Offset {
        double seconds; // east of UTC
        NN<BaseString> zoneName;
    };
    virtual Offset offsetAt(double timestamp) const = 0;

    static NN<LocalTimeAdapter> utc();
    // The zone of the operating system.
    static NN<LocalTimeAdapter> operatingSystem();
    // A zone of the time-zone database such as "Europe/Paris", or a fixed one such as "UTC+5:30". UTC, with
    // an error in the log, when the database does not know it.
    static NN<LocalTimeAdapter> zoneNamed(const NN<BaseString>& name);
    static NN<LocalTimeAdapter> fixedOffset(double seconds);
};

// The engine's local time: the zone that the user has chosen, UTC until then.
class UserSelectedTimeAdapter final : public LocalTimeAdapter {
public:
    static NN<UserSelectedTimeAdapter> sharedInstance();

    UserSelectedTimeAdapter() { selected_.set(utc()); }

    // What the settings of these names hold, with the defaults for those that are not set.
    struct Settings {
        int64_t timeZoneMode = 0;      // 1: the operating system's zone, else UTC
        int64_t debugTimeZoneMode = 0; // 1 to 4 come before the mode above: UTC, the operating system's, the
                                       // named one, the fixed offset
        PN<BaseString> debugTimeZoneName = nullptr;
        double debugFixedOffsetTimeZone = 0; // seconds
    };
    // For the configuration: at its start and after each change of these settings. Posts the notification
    // "kLocalTimeAdapterChanged".
    void applyConfiguration(const Settings& settings);

    // LocalTimeAdapter
    Offset offsetAt(double timestamp) const override;

private:
    AtomicObjectPointer<LocalTimeAdapter> selected_; // never null
};
