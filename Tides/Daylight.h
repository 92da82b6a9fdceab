#pragma once

#include "Tides/GeoPoint.h"

// The sun over a place, within a few minutes. Times are seconds since 1970 UTC, angles degrees.

struct SunPosition {
    double longitude; // on the ecliptic, in [0, 360)
    double distance;  // astronomical units
};
SunPosition sunPosition(double day); // counted from 31 December 1999, 00:00 UTC

// When the sun passes an altitude on the day of a time. Hours of that day in UTC, which may lie before 0 or
// after 24.
struct SunEvent {
    enum class Course : int8_t { AlwaysBelow = -1, Crosses = 0, AlwaysAbove = 1 };
    Course course;
    double rise;
    double set;
};
SunEvent sunEventTime(double time, GeoPoint position, double altitude);

// Until the end of civil twilight, when the sun stands 6 degrees below the horizon.
bool isDaylight(GeoPoint position, double time);
