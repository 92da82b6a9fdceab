/*
 * Reckons from a few orbital elements where the sun stands and when it passes an altitude, without
 * iteration or tables. isDaylight asks sunEventTime for the hours, which takes one sunPosition for
 * both crossings and turns it into right ascension and declination. Angles are kept in degrees, 15
 * to the hour.
 */
#include "Tides/Daylight.h"

#include "Tides/Degrees.h"

namespace {
constexpr double firstDay = 946598400; // s: 31 December 1999
constexpr double civilTwilight = -6;
} // namespace

// M mean anomaly, e eccentricity, w argument of perihelion, E eccentric anomaly.
SunPosition sunPosition(double day) {
    const double M = reducedLongitude(356.047 + 0.9856002585 * day, 0);
    const double e = 0.016709 - 1.151e-9 * day;
    const double w = 282.9404 + 4.70935e-5 * day;
    // One step towards the solution of Kepler's equation, enough for so small an eccentricity. The
    // division turns e into degrees: M = 90 gives E = 90.96.
    const double E = M + e / radiansPerDegree * sine(M) * (1 + e * cosine(M));
    const double x = cosine(E) - e, y = std::sqrt(1 - e * e) * sine(E);
    return {reducedLongitude(angleOf(y, x) + w, 0), std::hypot(x, y)};
}

SunEvent sunEventTime(double time, GeoPoint position, double altitude) {
    const double day = (time - firstDay) / 86400 + 0.5 - position.longitude / 360; // at noon there
    const double siderealTime =
        reducedLongitude(reducedLongitude(818.9874 + 0.985647352 * day, 0) + 180 + position.longitude, 0);
    const SunPosition sun = sunPosition(day);
    const double obliquity = 23.4393 - 3.563e-7 * day;
    const double x = cosine(sun.longitude), y = sine(sun.longitude) * cosine(obliquity);
    const double z = sine(sun.longitude) * sine(obliquity);
    const double rightAscension = angleOf(y, x), declination = angleOf(z, std::hypot(x, y));

    // The difference is the sun's hour angle at 12 UTC. At 90° E it is about 90, so the transit
    // comes near 6 UTC.
    const double transit = 12 - reducedLongitude(siderealTime - rightAscension) / 15;
    // Cosine of the hour angle at which the altitude is reached. Beyond ±1 there is no such angle,
    // so both cases below must return before acos.
    const double cosH = (sine(altitude) - sine(position.latitude) * sine(declination)) /
                        (cosine(position.latitude) * cosine(declination));
    if (cosH >= 1)
        return {SunEvent::Course::AlwaysBelow, transit, transit};
    if (cosH <= -1)
        return {SunEvent::Course::AlwaysAbove, transit - 12, transit + 12};
    const double hours = std::acos(cosH) / radiansPerDegree / 15;
    return {SunEvent::Course::Crosses, transit - hours, transit + hours};
}

bool isDaylight(GeoPoint position, double time) {
    const SunEvent event = sunEventTime(time, position, civilTwilight);
    if (event.course != SunEvent::Course::Crosses)
        return event.course == SunEvent::Course::AlwaysAbove;
    // The time of day as an angle, and the day as the part of the circle from the rise to the set.
    const double rise = event.rise * 15;
    // The earth turns by 1 degree in 240 s. Counting from the rise lets the day run over midnight:
    // with rise 18 and set 30, 4:00 is 60, becomes 420 and lies below 270 + 180.
    return reducedLongitude(time / 240, rise) <= rise + reducedLongitude((event.set - event.rise) * 15, 0);
}
