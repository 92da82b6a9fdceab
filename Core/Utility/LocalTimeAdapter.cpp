#include "Core/Utility/LocalTimeAdapter.h"

#include "Core/Utility/DebugManager.h"
#include "Core/Utility/FoundationHooks.h"
#include "Platform/TimeZone.h"

#include <algorithm>
#include <cmath>

namespace {
class UTCTimeAdapter final : public LocalTimeAdapter {
public:
    Offset offsetAt(double) const override { return {0, "UTC"_S}; }
};

// The years 1 to 9999: all that the calendar and the time-zone database can tell about.
int64_t calendarSeconds(double timestamp) {
    constexpr double earliest = -62135596800, latest = 253402300799;
    return std::isnan(timestamp) ? 0
                                 : static_cast<int64_t>(std::floor(std::clamp(timestamp, earliest, latest)));
}

class OperatingSystemTimeAdapter final : public LocalTimeAdapter {
public:
    Offset offsetAt(double timestamp) const override {
        try {
            const Platform::ZoneOffset offset = Platform::offsetInCurrentZone(calendarSeconds(timestamp));
            return {offset.seconds, BaseString::stringWithText(offset.abbreviation)};
        } catch (const std::exception& exception) {
            DebugManager::log(LogLevel::Error, "Cannot find current time zone: %q", exception.what());
            return {0, "UTC"_S};
        }
    }
};

class TimeZoneAdapter final : public LocalTimeAdapter {
public:
    explicit TimeZoneAdapter(const NN<BaseString>& name) : name_(name) {}

    Offset offsetAt(double timestamp) const override {
        if (name_->hasPrefix("UTC"))
            return {fixedOffset(), name_};
        try {
            const Platform::ZoneOffset offset =
                Platform::offsetInZone(std::string(name_->text()), calendarSeconds(timestamp));
            return {offset.seconds, BaseString::stringWithText(offset.abbreviation)};
        } catch (const std::exception& exception) {
            DebugManager::log(LogLevel::Error, "Could not compute offset for timezone '%s': %q", name_,
                              exception.what());
            return {0, "UTC"_S};
        }
    }

private:
    // "UTC+5" and "UTC-3:30", the form that dates are written with.
    double fixedOffset() const {
        const NN<BaseString> text = name_->substring(3, name_->length());
        const int32_t colon = text->indexOfString(":");
        const double hours = BaseString::doubleValue(colon < 0 ? text : text->substring(0, colon), 0);
        const double minutes =
            colon < 0 ? 0 : BaseString::doubleValue(text->substring(colon + 1, text->length()), 0);
        return hours * 3600 + std::copysign(minutes * 60, text->hasPrefix("-") ? -1.0 : 1.0);
    }

    const Owned<BaseString> name_;
};

class FixedOffsetTimeAdapter final : public LocalTimeAdapter {
public:
    explicit FixedOffsetTimeAdapter(double seconds) : seconds_(seconds) {}
    Offset offsetAt(double) const override { return {seconds_, BaseString::stringWithDouble(seconds_)}; }

private:
    const double seconds_;
};

constinit LazyStaticPointer<LocalTimeAdapter> utcAdapter([]() -> Owned<LocalTimeAdapter> {
    return makeObject<UTCTimeAdapter>();
});
constinit LazyStaticPointer<LocalTimeAdapter> systemAdapter([]() -> Owned<LocalTimeAdapter> {
    return makeObject<OperatingSystemTimeAdapter>();
});
constinit LazyStaticPointer<UserSelectedTimeAdapter> userSelectedAdapter([] {
    return makeObject<UserSelectedTimeAdapter>();
});
} // namespace

NN<LocalTimeAdapter> LocalTimeAdapter::utc() {
    return utcAdapter.get();
}
NN<LocalTimeAdapter> LocalTimeAdapter::operatingSystem() {
    return systemAdapter.get();
}
NN<LocalTimeAdapter> LocalTimeAdapter::zoneNamed(const NN<BaseString>& name) {
    return makeObject<TimeZoneAdapter>(name);
}
NN<LocalTimeAdapter> LocalTimeAdapter::fixedOffset(double seconds) {
    return makeObject<FixedOffsetTimeAdapter>(seconds);
}

// The user's choice

NN<UserSelectedTimeAdapter> UserSelectedTimeAdapter::sharedInstance() {
    return userSelectedAdapter.get();
}

namespace {
NN<LocalTimeAdapter> adapterFor(const UserSelectedTimeAdapter::Settings& settings) {
    switch (settings.debugTimeZoneMode) {
    case 1:
        return LocalTimeAdapter::utc();
    case 2:
        return LocalTimeAdapter::operatingSystem();
    case 3:
        return settings.debugTimeZoneName ? LocalTimeAdapter::zoneNamed(settings.debugTimeZoneName.nonNull())
                                          : LocalTimeAdapter::utc();
    case 4:
        return LocalTimeAdapter::fixedOffset(settings.debugFixedOffsetTimeZone);
    default:
        return settings.timeZoneMode == 1 ? LocalTimeAdapter::operatingSystem() : LocalTimeAdapter::utc();
    }
}
} // namespace

void UserSelectedTimeAdapter::applyConfiguration(const Settings& settings) {
    selected_.set(adapterFor(settings));
    FoundationHooks::notify("kLocalTimeAdapterChanged"_S, borrow(this));
}

LocalTimeAdapter::Offset UserSelectedTimeAdapter::offsetAt(double timestamp) const {
    return selected_.get()->offsetAt(timestamp);
}
