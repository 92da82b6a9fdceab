#pragma once

#include <cstdint>
#include <string>

namespace Platform {

struct ZoneOffset {
    double seconds; // east of UTC
    std::string abbreviation;
};

// What holds at an instant, in seconds since 1970, in the system's own zone or in one of the time-zone
// database. Both throw a standard exception that says why when the zone is unknown or unreadable.
ZoneOffset offsetInCurrentZone(int64_t timestamp);
ZoneOffset offsetInZone(const std::string& name, int64_t timestamp);

} // namespace Platform
