/*
 * Keeps an instant as seconds since 1970 and converts it to and from calendar fields and texts.
 * The current time can run through a pretending clock, held in one global pointer that
 * getTimestamp and simulatedDate consult. Calendar work is done on local seconds, the timestamp
 * plus the offset that an adapter gives, or plus none without an adapter. format builds on
 * components, and textForFormat on format or on the bare number.
 */
#include "Core/Utility/BaseDate.h"

#include "Core/Utility/BaseNumber.h"
#include "Core/Utility/TextFormat.h"
#include "Platform/Clock.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>

const char BaseDate::className[] = "BaseDate";

// The clock

namespace {
// A clock that started at a chosen instant and runs at a chosen speed.
class PretendingTime final : public BaseObject {
public:
    PretendingTime(double simulatedStart, double factor) : simulatedStart_(simulatedStart), factor_(factor) {}
    double simulated(double realTimestamp) const {
        // With a start of 1000 and a factor of 2, ten real seconds after construction give 1020. A
        // factor of 0 makes the time stand still.
        return simulatedStart_ + (realTimestamp - realStart_) * factor_;
    }

private:
    const double realStart_ = Platform::wallClockSeconds();
    const double simulatedStart_;
    const double factor_;
};

constinit LockedPointer pretendingTime; // owns its object

double simulatedTimestamp(double realTimestamp) {
    // The pointer is read once, so the test and the use see the same clock even when another
    // thread exchanges it in between.
    const PN<PretendingTime> pretending = uncheckedCast<PretendingTime>(pretendingTime.get());
    return pretending ? pretending->simulated(realTimestamp) : realTimestamp;
}
} // namespace

double BaseDate::getSystemTimestamp() {
    return Platform::wallClockSeconds();
}
double BaseDate::getTimestamp() {
    return simulatedTimestamp(getSystemTimestamp());
}
// Finds a time that is still later after it was written as text and read back. Text may round a
// small step away, so the step doubles until the difference survives; a result that is not finite
// ends the loop too. The step has to be positive, as doubling 0 gets nowhere.
double BaseDate::laterInText(double timestamp, double step) {
    for (;; step *= 2) {
        const double later = BaseString::doubleValue(BaseString::stringWithDouble(timestamp + step));
        if (!(later <= timestamp && std::isfinite(later)))
            return later;
    }
}
bool BaseDate::isSimulatedTime() {
    return static_cast<bool>(pretendingTime.get());
}
void BaseDate::setSimulatedTime(double time, double factor) {
    pretendingTime.exchange(makeObject<PretendingTime>(time, factor));
}
void BaseDate::resetSimulatedTime() {
    pretendingTime.exchange(nullptr);
}

// Dates

BaseDate::BaseDate() : BaseDate(getTimestamp()) {}

NN<BaseDate> BaseDate::now() {
    return makeObject<BaseDate>();
}

NN<BaseDate> BaseDate::simulatedDate(double realTimestamp) {
    return makeObject<BaseDate>(simulatedTimestamp(realTimestamp));
}

NN<BaseDate> BaseDate::dateWithComponents(int year, int month, int day, int hour, int minute, int second,
                                          const PN<LocalTimeAdapter>& adapter) {
    using namespace std::chrono;
    // A day beyond the end of its month runs on into the next one; a month that is none counts as January.
    const auto firstOfMonth = std::chrono::year(std::clamp(year, 1, 9999)) /
                              std::chrono::month(month < 1 || month > 12 ? 1 : static_cast<unsigned>(month)) /
                              1;
    // The first of the month is day 1, hence the - 1: day 31 of April becomes 1 May, and day 0 the
    // last day of the month before.
    const auto daysSince1970 = sys_days(firstOfMonth).time_since_epoch().count() + day - 1;
    // The factors are doubles, so large hours or minutes can't overflow an int.
    const double local = daysSince1970 * 86400.0 + (hour * 60.0 + minute) * 60 + second;
    if (!adapter)
        return makeObject<BaseDate>(local);
    // The offset depends on the instant that is sought: the first answer is close enough to ask again.
    const double firstGuess = local - adapter->offsetAt(local - 1).seconds;
    return makeObject<BaseDate>(local - adapter->offsetAt(firstGuess).seconds);
}

DateComponents BaseDate::components(const PN<LocalTimeAdapter>& adapter) const {
    using namespace std::chrono;
    DateComponents result;
    if (adapter) {
        const LocalTimeAdapter::Offset offset = adapter->offsetAt(timestamp_);
        constexpr double longestOffset = 1e6; // seconds; none is near it, and it fits the fields
        // NaN fails this comparison as well, so it does not reach the cast, which would be
        // undefined for it.
        if (std::abs(offset.seconds) < longestOffset)
            result.offset = static_cast<int32_t>(offset.seconds);
        result.zoneName = offset.zoneName;
    }
    constexpr double earliest = -62135596800, latest = 253402300799; // the years 1 to 9999
    // NaN is sorted out first because clamp would let it through to the integer cast below; it
    // shows as the start of 1970. Infinite times end at the limits.
    const double local =
        std::isnan(timestamp_) ? 0 : std::clamp(timestamp_ + result.offset, earliest, latest);
    // floor, not truncation, keeps the fraction from going negative before 1970: -0.25 is second
    // -1 with a fraction of 0.75.
    const double wholeSeconds = std::floor(local);

    const sys_seconds time(seconds(static_cast<int64_t>(wholeSeconds)));
    const sys_days date = floor<days>(time);
    const year_month_day calendar(date);
    const hh_mm_ss clock(time - date);
    result.year = static_cast<int>(calendar.year());
    result.month = static_cast<uint8_t>(static_cast<unsigned>(calendar.month()));
    result.day = static_cast<uint8_t>(static_cast<unsigned>(calendar.day()));
    result.hour = static_cast<uint8_t>(clock.hours().count());
    result.minute = static_cast<uint8_t>(clock.minutes().count());
    result.second = static_cast<uint8_t>(clock.seconds().count());
    // Counted in 65536ths of a second, so half a second is 32768.
    result.fraction = static_cast<uint16_t>((local - wholeSeconds) * 65536);
    // Sunday is 0 and Saturday 6.
    result.weekday = static_cast<uint16_t>(weekday(date).c_encoding());
    result.dayOfYear = static_cast<uint16_t>((date - sys_days(calendar.year() / January / 1)).count() + 1);
    return result;
}

NN<BaseString> BaseDate::format(TextView pattern, const PN<LocalTimeAdapter>& adapter) const {
    return components(adapter).format(pattern);
}

// BaseObject

bool BaseDate::isEqualToSameClass(const BaseObject& other) const {
    return timestamp_ == static_cast<const BaseDate&>(other).timestamp_;
}

int BaseDate::compare(const BaseObject& other) const {
    // A plain < has no place for NaN, which would upset a sort. strong_order gives each double
    // one, and puts -0.0 before 0.0.
    const auto order = std::strong_order(timestamp_, static_cast<const BaseDate&>(other).timestamp_);
    return (order > 0) - (order < 0);
}

LiteralString BaseDate::getClass() const {
    return className;
}

NN<BaseObject> BaseDate::textForFormat(uint16_t formatCode) const {
    // The flag is tested before the syntax and so overrides it; the text is then formatted as a
    // string in that syntax.
    if (formatCode & TextFormat::datesAsText)
        return toStringWithFormat(format("%i"), formatCode);
    switch (TextFormat::syntaxOf(formatCode)) {
    case TextFormat::Description:
    case TextFormat::XMLElements:
        return format("%N");
    case TextFormat::PropertyList:
        return BaseString::stringWithFormat("<date>%S</date>", format("%i"));
    case TextFormat::SourceLiteral:
        // Fifteen significant digits leave about five after the point for a timestamp with ten
        // before it.
        return BaseString::stringWithFormat("New<BaseDate>(%.15g_s)", timestamp_);
    default:
        // Other syntaxes get the seconds as a number, formatted as BaseNumber does it.
        return BaseNumber::numberWithValue(BaseNumber::valueWithDouble(timestamp_))
            ->textForFormat(formatCode);
    }
}
