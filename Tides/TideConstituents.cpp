/*
 * Computes what predictions need from the sky for one calendar year. equilibriumArgumentsForYear
 * finds the year, takes the astronomical arguments at its start for the angles and at its middle
 * for the node, and combines both through the rows of tideConstituentTable. A row is a recipe:
 * whole multiples of six mean angles, quarter turns, and up to two node terms that refer to the
 * cases of nodeFactorTerm. Names are resolved to row numbers, and these index the arrays of the
 * result as well, so the order of the rows binds them all.
 */
#include "Tides/TideConstituents.h"

#include "Tides/Degrees.h"
#include "Tides/GeoPoint.h"

#include <algorithm>

namespace {
constexpr double secondsPerDay = 86400;

// Degrees per second of τ, s, h, p, N and p1.
constexpr std::array<double, 6> rates = {0.004025570033337941,   0.00015250458886048368,
                                         1.1407955531757801e-05, 1.2893926379382463e-06,
                                         -6.128907727140213e-07, 5.448632553394428e-10};
// The place of p in rates, which has the same order as AstronomicalArguments::means and
// TideConstituent::multiples. A change of that order must be made in all of them.
constexpr size_t perigee = 3;

struct Alias {
    std::string_view name;
    std::string_view tableName;
};
constexpr Alias aliases[] = {{"LAMBDA2", "LAM2"}, {"LDA2", "LAM2"}, {"RHO1", "RHO"}};

// For exponents from 0 up; 0 gives 1. Fractional exponents, such as the 1.5 of M3, need std::pow
// instead.
double power(double base, int exponent) {
    double result = 1;
    for (int i = 0; i < exponent; ++i)
        result *= base;
    return result;
}
// The coefficients go from the constant upwards: {a, b, c} gives a + b·T + c·T².
double polynomial(double T, std::initializer_list<double> coefficients) {
    double result = 0, powerOfT = 1;
    for (const double coefficient : coefficients) {
        result += coefficient * powerOfT;
        powerOfT *= T;
    }
    return result;
}

// Days from 1970 to 1 January of a year of the Gregorian calendar, which also counts before its invention.
double daysToYear(double year) {
    // Counts the whole years since year 1 with their leap days. For 1970, 365 · 1969 + 492 - 19 +
    // 4 = 719162, so the subtraction makes that year begin at day 0; earlier years come out
    // negative.
    const double before = year - 1;
    return 365 * before + std::floor(before / 4) - std::floor(before / 100) + std::floor(before / 400) -
           719162;
}
double yearOfDay(double day) {
    // The mean length of a year gives a first guess that can miss near New Year, and the loops put
    // it right. Day 365 is 1 January 1971, but 365 / 365.2425 is just below 1 and gives 1970; the
    // second loop then steps on, as daysToYear(1971) is 365.
    double year = std::floor(day / 365.2425) + 1970;
    while (daysToYear(year) > day)
        --year;
    while (daysToYear(year + 1) <= day)
        ++year;
    return year;
}
} // namespace

// The rows must be as many as tideConstituentCount: more don't compile, and fewer leave null names
// at the end, which the comparison in tideConstituentIndex can't take. Rows of compound waves
// follow from their parts: 2MK3 is twice M2 less K1, so its multiples are 4 - 1 and 0 - 1, its
// quarter turn is that of K1 with the sign reversed, and its node terms are {8, 2} and {4, -1}.
// The column of N is 0 throughout, since the node acts through the node terms.
constexpr std::array<TideConstituent, tideConstituentCount> tideConstituentTable = {{
    {"SA", {0, 0, 1, 0, 0, 0}, 0},
    {"SSA", {0, 0, 2, 0, 0, 0}, 0},
    {"MM", {0, 1, 0, -1, 0, 0}, 0, {{{1, 1}}}},
    {"MSF", {0, 2, -2, 0, 0, 0}, 0, {{{8, -1}}}},
    {"MF", {0, 2, 0, 0, 0, 0}, 0, {{{2, 1}}}},
    {"2Q1", {1, -3, 0, 2, 0, 0}, 1, {{{3, 1}}}},
    {"Q1", {1, -2, 0, 1, 0, 0}, 1, {{{3, 1}}}},
    {"RHO", {1, -2, 2, -1, 0, 0}, 1, {{{3, 1}}}},
    {"O1", {1, -1, 0, 0, 0, 0}, 1, {{{3, 1}}}},
    {"M1", {1, 0, 0, 0, 0, 0}, -1, {{{7, 1}}}, 1},
    {"P1", {1, 1, -2, 0, 0, 0}, 1},
    {"S1", {1, 1, -1, 0, 0, 0}, 0},
    {"K1", {1, 1, 0, 0, 0, 0}, -1, {{{4, 1}}}},
    {"J1", {1, 2, 0, -1, 0, 0}, -1, {{{5, 1}}}},
    {"OO1", {1, 3, 0, 0, 0, 0}, -1, {{{6, 1}}}},
    {"2N2", {2, -2, 0, 2, 0, 0}, 0, {{{8, 1}}}},
    {"MU2", {2, -2, 2, 0, 0, 0}, 0, {{{8, 1}}}},
    {"N2", {2, -1, 0, 1, 0, 0}, 0, {{{8, 1}}}},
    {"NU2", {2, -1, 2, -1, 0, 0}, 0, {{{8, 1}}}},
    {"M2", {2, 0, 0, 0, 0, 0}, 0, {{{8, 1}}}},
    {"LAM2", {2, 1, -2, 1, 0, 0}, 2, {{{8, 1}}}},
    {"L2", {2, 1, 0, -1, 0, 0}, 2, {{{9, 1}}}},
    {"T2", {2, 2, -3, 0, 0, 1}, 0},
    {"S2", {2, 2, -2, 0, 0, 0}, 0},
    {"R2", {2, 2, -1, 0, 0, -1}, 2},
    {"K2", {2, 2, 0, 0, 0, 0}, 0, {{{10, 1}}}},
    {"2SM2", {2, 4, -4, 0, 0, 0}, 0, {{{8, -1}}}},
    {"2MK3", {3, -1, 0, 0, 0, 0}, 1, {{{8, 2}, {4, -1}}}},
    {"M3", {3, 0, 0, 0, 0, 0}, 0, {{{8, 1.5}}}},
    {"MK3", {3, 1, 0, 0, 0, 0}, -1, {{{8, 1}, {4, 1}}}},
    {"MN4", {4, -1, 0, 1, 0, 0}, 0, {{{8, 2}}}},
    {"M4", {4, 0, 0, 0, 0, 0}, 0, {{{8, 2}}}},
    {"MS4", {4, 2, -2, 0, 0, 0}, 0, {{{8, 1}}}},
    {"S4", {4, 4, -4, 0, 0, 0}, 0},
    {"M6", {6, 0, 0, 0, 0, 0}, 0, {{{8, 3}}}},
    {"S6", {6, 6, -6, 0, 0, 0}, 0},
    {"M8", {8, 0, 0, 0, 0, 0}, 0, {{{8, 4}}}},
}};

size_t tideConstituentIndex(const PN<BaseString>& name) {
    if (!name)
        return tideConstituentCount;
    // Has to live as long as searched, which points into its text until an alias replaces it.
    const NN<BaseString> upper = name->uppercaseString();
    std::string_view searched = upper->text();
    for (const Alias& alias : aliases)
        if (alias.name == searched) {
            searched = alias.tableName;
            break;
        }
    size_t index = 0;
    // Compares whole names, so a mere beginning such as "M" finds nothing. Running off the end
    // leaves tideConstituentCount, the index for none.
    while (index < tideConstituentCount && searched != tideConstituentTable[index].name)
        ++index;
    return index;
}

AstronomicalArguments astronomicalArguments(double time) {
    const double T = (time - 946728000) / 3155760000; // Julian centuries from noon of 1 January 2000
    // Brings the polynomial's sum, which grows by many turns in a century, back to [0, 360).
    const auto longitude = [&](std::initializer_list<double> coefficients) {
        return reducedLongitude(polynomial(T, coefficients), 0);
    };
    const double s =
        longitude({218.3164591, 481267.88134236, -0.0013268, 1.855835023689734e-6, -1.5338834862103876e-8});
    const double h = longitude({280.46645, 36000.7697489, 0.00030322222, 2e-8, -6.54e-9});
    const double p =
        longitude({83.353243, 4069.0137111, -0.0103238, -1.249172423269584e-5, 5.2634349176272435e-8});
    const double N =
        longitude({125.044555, -1934.1361849, 0.0020762, 2.1394493057487003e-6, -1.649729444371123e-8});
    const double p1 = longitude({282.93734098, 1.71945766667, 0.00045688888, -1.7778e-8, -3.334e-10});
    const double days = time / secondsPerDay;
    // The hour angle of the mean sun, counted from midnight, plus h - s. Thus τ + s - h is 180 at
    // midnight UTC, and S2, which takes it twice, starts each year at 0. Rounding down keeps the
    // part of the day positive before 1970, too: -0.25 days give 0.75.
    const double tau = reducedLongitude(h + 360 * (days - std::floor(days)) + 180 - s, 0);

    AstronomicalArguments a{};
    a.means = {tau, s, h, p, N, p1};
    a.omega = polynomial(T, {23.43929111, -0.01300417, -1.6389e-7, 5.0361e-7});
    a.i = 5.145;
    // The spherical triangle of equator, ecliptic and the moon's orbit. With N at 0 the
    // inclinations add up, 23.44 + 5.145 = 28.58 degrees; with N at 180 they subtract to 18.29.
    // The clamp keeps rounding from pushing the cosine out of the domain of acos.
    a.I = std::acos(
              std::clamp(cosine(a.omega) * cosine(a.i) - sine(a.omega) * sine(a.i) * cosine(N), -1.0, 1.0)) /
          radiansPerDegree;

    const double n = N / 2, difference = (a.omega - a.i) / 2, sum = (a.omega + a.i) / 2;
    // Napier's analogies for the same triangle, from half of N. Sine and cosine go to angleOf
    // apart, so nothing is divided by cosine(n), which vanishes when N is 180. At N = 0 both A and
    // B are 0, and with them xi and nu.
    const double A = angleOf(cosine(difference) / cosine(sum) * sine(n), cosine(n)) - n;
    const double B = angleOf(sine(difference) / sine(sum) * sine(n), cosine(n)) - n;
    a.xi = reducedLongitude(-(A + B));
    a.nu = reducedLongitude(A - B);
    a.nuPrime = angleOf(sine(2 * a.I) * sine(a.nu), sine(2 * a.I) * cosine(a.nu) + 0.3347);
    const double sin2I = power(sine(a.I), 2);
    // Halved here and doubled again in case 10 of nodeFactorTerm, so a change to one needs the
    // other.
    a.nuSecond = angleOf(sin2I * sine(2 * a.nu), sin2I * cosine(2 * a.nu) + 0.0727) / 2;
    a.P = reducedLongitude(p - a.xi, 0);
    return a;
}

NodeFactor nodeFactorTerm(uint8_t formula, const AstronomicalArguments& arguments) {
    // Binds by position, so the names must keep the order in which AstronomicalArguments declares
    // its fields.
    const auto& [means, omega, i, I, xi, nu, nuPrime, nuSecond, P] = arguments;
    // Here sin2I is the sine of twice I; astronomicalArguments uses the same name for the square
    // of the sine.
    const double sinI = sine(I), sin2I = sine(2 * I), cosI = cosine(I);
    const double sinHalf = sine(I / 2), cosHalf = cosine(I / 2), tanHalf = sinHalf / cosHalf;
    const double sinOmega = sine(omega), sinOmega2 = sine(2 * omega);
    const double orbit = power(cosine(i / 2), 4);
    const double E = 1 - 1.5 * power(sine(i), 2);
    const double O1 = power(cosHalf, 2) * sinI / (orbit * power(cosine(omega / 2), 2) * sinOmega);
    const double M2 = power(cosHalf, 4) / (orbit * power(cosine(omega / 2), 4));

    switch (formula) {
    case 1:
        return {(2.0 / 3 - power(sinI, 2)) / (E * (2.0 / 3 - power(sinOmega, 2))), 0};
    case 2:
        return {power(sinI, 2) / (orbit * power(sinOmega, 2)), -2 * xi};
    case 3:
        return {O1, 2 * xi - nu};
    case 4:
        return {std::sqrt(0.2523 * power(sin2I, 2) + 0.1689 * sin2I * cosine(nu) + 0.0283) /
                    (0.5023 * sinOmega2 * E + 0.1681),
                -nuPrime};
    case 5:
        return {sin2I / (sinOmega2 * E), -nu};
    case 6:
        return {power(sinHalf, 2) * sinI / (orbit * power(sine(omega / 2), 2) * sinOmega), -2 * xi - nu};
    case 7:
        return {O1 * std::sqrt(0.25 + 1.5 * cosI * cosine(2 * P) / power(cosHalf, 2) +
                               2.25 * power(cosI, 2) / power(cosHalf, 4)),
                xi - nu + angleOf(sine(P) * (5 * cosI - 1), cosine(P) * (7 * cosI + 1))};
    case 8:
        return {M2, 2 * xi - 2 * nu};
    case 9:
        return {M2 * std::sqrt(1 - 12 * power(tanHalf, 2) * cosine(2 * P) + 36 * power(tanHalf, 4)),
                2 * xi - 2 * nu - angleOf(sine(2 * P), 1 / (6 * power(tanHalf, 2)) - cosine(2 * P))};
    case 10:
        return {std::sqrt(0.2523 * power(sinI, 4) + 0.0367 * power(sinI, 2) * cosine(2 * nu) + 0.0013) /
                    (0.5023 * power(sinOmega, 2) * E + 0.0365),
                -2 * nuSecond};
    default:
        // Formula 0 ends here with f = 1 and u = 0, which changes nothing.
        return {};
    }
}

TideYearArguments equilibriumArgumentsForYear(double time) {
    const double year = yearOfDay(std::floor(time / secondsPerDay));
    const double firstDay = daysToYear(year), nextYear = daysToYear(year + 1);
    // Counted back from the next New Year because the months from July on have fixed lengths: 153
    // days from August to December and 30 more lead to 2 July, whether or not February had 29
    // days.
    const double secondOfJuly = nextYear - 183; // in leap years, too

    TideYearArguments result;
    result.start = firstDay * secondsPerDay;
    result.end = nextYear * secondsPerDay;
    const AstronomicalArguments atStart = astronomicalArguments(result.start);
    const AstronomicalArguments atMiddle = astronomicalArguments(secondOfJuly * secondsPerDay);
    // Entry 0 keeps the neutral default, so the loop over nodeTerms can apply unused terms without
    // a test: pow(1, 0) is 1 and the angle gains 0.
    std::array<NodeFactor, 11> nodes;
    for (uint8_t formula = 1; formula < nodes.size(); ++formula)
        nodes[formula] = nodeFactorTerm(formula, atMiddle);
    for (size_t index = 0; index < tideConstituentCount; ++index) {
        const TideConstituent& constituent = tideConstituentTable[index];
        double f = 1, angle = 90.0 * constituent.quarterTurns;
        // M1 alone has this extra: its row leaves p out of the angle, yet its speed is that of τ
        // plus p.
        double speed = constituent.extraPerigeeSpeed * rates[perigee];
        for (const auto& [formula, exponent] : constituent.nodeTerms) {
            // For 2MK3 in 2026, f is 0.9674² · 1.1031 = 1.0323: K1 multiplies although its
            // exponent is -1, while its u is subtracted.
            f *= std::pow(nodes[formula].f, std::abs(exponent)); // its sign counts for the angle alone
            angle += exponent * nodes[formula].u;
        }
        for (size_t argument = 0; argument < rates.size(); ++argument) {
            angle += constituent.multiples[argument] * atStart.means[argument];
            speed += constituent.multiples[argument] * rates[argument];
        }
        result.equilibrium[index] = reducedLongitude(angle, 0);
        result.nodeFactors[index] = f;
        result.speeds[index] = speed;
    }
    return result;
}
