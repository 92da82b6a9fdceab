/*
 * Asks the date library's time-zone database what holds in a zone at an instant.
 */
#include "Platform/TimeZone.h"

#include <date/tz.h>

namespace Platform {

namespace {
ZoneOffset offsetIn(const date::time_zone& zone, int64_t timestamp) {
    // The offset includes summer time: Europe/Berlin gives 3600 in winter, 7200 in summer.
    const date::sys_info info = zone.get_info(date::sys_seconds(std::chrono::seconds(timestamp)));
    return {static_cast<double>(info.offset.count()), info.abbrev};
}
} // namespace

ZoneOffset offsetInCurrentZone(int64_t timestamp) {
    return offsetIn(*date::current_zone(), timestamp);
}

ZoneOffset offsetInZone(const std::string& name, int64_t timestamp) {
    return offsetIn(*date::locate_zone(name), timestamp);
}

} // namespace Platform
