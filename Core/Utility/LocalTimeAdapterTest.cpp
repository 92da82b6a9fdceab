/*
 * Checks which offset, abbreviation and log message come back for a zone name and a timestamp, and
 * which zone the shared adapter uses after each configuration. The second test changes a
 * process-wide instance, so it ends by applying default settings.
 */
#include "Core/Utility/LocalTimeAdapter.h"

#include "Core/Notifications/NotificationCenter.h"
#include "Core/Utility/TestSupport.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(LocalTimeAdapter, knowsZonesByName) {
    constexpr double july2024 = 1719792000, january1500 = -14831769600;
    struct {
        const char* name;
        double timestamp, offset;
        const char* abbreviation;
        const char* error = "";
    } const cases[] = {
        {"UTC", july2024, 0, "UTC"},
        {"UTC+5", july2024, 5 * 3600, "UTC+5"},
        {"UTC-3:30", july2024, -3.5 * 3600, "UTC-3:30"},
        {"UTC-0:30", july2024, -1800, "UTC-0:30"},
        {"UTC+5.5", july2024, 5.5 * 3600, "UTC+5.5"},
        {"UTC somewhere", july2024, 0, "UTC somewhere"},
        {"Europe/Berlin", july2024, 7200, "CEST"},
        {"Europe/Berlin", january1500, 3208, "LMT"},
        {"Europe/Berlin", NAN, 3600, "CET"},
        {"Europe/Berlin", INFINITY, 3600, "CET"},
        {"Atlantis/Harbour", july2024, 0, "UTC", "Could not compute offset for timezone 'Atlantis/Harbour'"},
        {"../../../../etc/passwd", july2024, 0, "UTC", "Could not compute offset for timezone"},
        {"", july2024, 0, "UTC", "Could not compute offset for timezone ''"},
    };
    // A timestamp that is not finite is expected to give standard time: 3600 for Berlin, not the
    // 7200 of July. "UTC-0:30" must keep its sign although the hour is zero, hence -1800.
    for (const auto& [name, timestamp, offset, abbreviation, error] : cases) {
        BaseAutoreleasePool pool;
        const LogCapture log;
        const auto answer =
            LocalTimeAdapter::zoneNamed(BaseString::stringWithBytes(name))->offsetAt(timestamp);
        EXPECT_EQ(answer.seconds, offset) << name;
        EXPECT_EQ(answer.zoneName->text(), abbreviation) << name;
        EXPECT_THAT(log.text(), HasSubstr(error));
    }
}

TEST(LocalTimeAdapter, followsTheSettings) {
    BaseAutoreleasePool pool;
    const NN<UserSelectedTimeAdapter> adapter = UserSelectedTimeAdapter::sharedInstance();
    const PN<BaseString> paris = "Europe/Paris"_S;
    // This depends on the machine, so the test asks for it, at timestamp 0 like the loop below,
    // since abbreviations can change with the season.
    const std::string systemZone(LocalTimeAdapter::operatingSystem()->offsetAt(0).zoneName->text());
    // With timeZoneMode 1 the system's zone is expected, unless the debug mode overrides it: 1
    // gives UTC, and so does 3 without a name.
    const std::pair<UserSelectedTimeAdapter::Settings, std::string> cases[] = {
        {{}, "UTC"},
        {{.timeZoneMode = 1}, systemZone},
        {{.timeZoneMode = 2}, "UTC"},
        {{.timeZoneMode = 1, .debugTimeZoneMode = 1}, "UTC"},
        {{.debugTimeZoneMode = 2}, systemZone},
        {{.debugTimeZoneMode = 3, .debugTimeZoneName = paris}, "CET"},
        {{.timeZoneMode = 1, .debugTimeZoneMode = 3}, "UTC"},
        {{.debugTimeZoneMode = 4, .debugFixedOffsetTimeZone = 1800}, "1800"},
        {{.timeZoneMode = 1, .debugTimeZoneMode = 5}, systemZone},
    };
    int changes = 0;
    const auto subscriber = makeObject<BaseArray>();
    NotificationCenter::sharedInstance()->subscribe(
        subscriber, "kLocalTimeAdapterChanged"_S,
        [&](const NN<NotificationMessage>& message) { changes += message->sender().get() == adapter.get(); });
    for (const auto& [settings, zoneName] : cases) {
        adapter->applyConfiguration(settings);
        EXPECT_EQ(adapter->offsetAt(0).zoneName->text(), zoneName);
    }
    // Rows three and four both end in UTC, yet each must notify: nine rows, nine messages.
    // Delivery must be over when the loop ends.
    EXPECT_EQ(changes, std::ssize(cases));
    // Comes after the check, since its own notification would upset the count.
    adapter->applyConfiguration({});
}
