#pragma once

#include "Core/Utility/BaseString.h"
#include "Core/Utility/LockedPointer.h"

// Answers, for an instant, how far the local time is from UTC and what the zone is called then. Safe from any thread.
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
    // A zone of the time-zone database such as "Europe/Paris", or a fixed one such as "UTC+5:30". UTC, with an error
    // in the log, when the database does not know it.
    static NN<LocalTimeAdapter> zoneNamed(const NN<BaseString>& name);
    static NN<LocalTimeAdapter> fixedOffset(double seconds);
};

// The engine's local time: the zone that the user has chosen, UTC until then.
class UserSelectedTimeAdapter final : public LocalTimeAdapter {
public:
    static NN<UserSelectedTimeAdapter> sharedInstance();

    UserSelectedTimeAdapter();

    void select(const NN<LocalTimeAdapter>& adapter) { selected_.set(adapter); }

    // LocalTimeAdapter
    Offset offsetAt(double timestamp) const override;

private:
    AtomicObjectPointer<LocalTimeAdapter> selected_;
};
