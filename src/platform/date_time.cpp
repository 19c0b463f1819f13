/*
 * Converts between day numbers with a fraction, millisecond counts, calendar parts and QDateTime.
 * Values are taken apart by way of DateTimeToMs, which rounds, and DayOfMs, which finds the day;
 * they are put together by JoinDateAndTime, which alone knows how the fraction runs before day
 * zero.
 */
#include "platform/date_time.h"

#include "platform/rounding.h"

#include <cmath>
#include <stdexcept>

namespace {

const QDate kDayZero(1899, 12, 30);

} // namespace

std::int64_t DayOfMs(std::int64_t ms)
{
    // Division truncates toward zero, so a negative remainder takes one day more: -1 ms lies in
    // day -1, and so does -86400000.
    return ms / kMsPerDay - (ms % kMsPerDay < 0);
}

TDateTime EncodeDate(int year, int month, int day)
{
    const QDate date(year, month, day);
    // QDate also knows years before 1 and after 9999, hence the extra range. 1900-01-01 gives 2.
    if (year < 1 || year > 9999 || !date.isValid())
        throw std::invalid_argument("Invalid date");
    return static_cast<double>(kDayZero.daysTo(date));
}

TDateTime EncodeTime(int hour, int minute, int second, int millisecond)
{
    if (!QTime::isValid(hour, minute, second, millisecond))
        throw std::invalid_argument("Invalid time");
    return static_cast<double>(((hour * 60 + minute) * 60 + second) * 1000 + millisecond)
           / static_cast<double>(kMsPerDay);
}

TDateTime JoinDateAndTime(TDateTime date, TDateTime time)
{
    // Drops the day part of the time and the fraction of the date: day -1 with 0.25 gives -1.25.
    const double day = std::trunc(date);
    const double fraction = std::fabs(time - std::trunc(time));
    return day < 0 ? day - fraction : day + fraction;
}

std::int64_t DateTimeToMs(TDateTime value)
{
    const double day = std::trunc(value);
    // The fraction counts forward within its day even when negative: -1.25 is -86400000 + 21600000
    // = -64800000.
    const double ms = RoundEven(std::fabs(value - day) * static_cast<double>(kMsPerDay));
    return RoundTo<std::int64_t>(day * static_cast<double>(kMsPerDay) + ms);
}

TDateTime DateTimeFromMs(std::int64_t ms)
{
    const std::int64_t day = DayOfMs(ms);
    return JoinDateAndTime(static_cast<double>(day),
                           static_cast<double>(ms - day * kMsPerDay) / static_cast<double>(kMsPerDay));
}

TDateTimeParts SplitDateTime(TDateTime value)
{
    // Rounding comes before splitting, so a time just short of midnight carries into the next date
    // instead of showing hour 24.
    const std::int64_t total = DateTimeToMs(value);
    const std::int64_t day = DayOfMs(total);
    const std::int64_t ms = total - day * kMsPerDay;
    const QDate date = kDayZero.addDays(day);
    TDateTimeParts parts;
    parts.Year = date.year();
    parts.Month = date.month();
    parts.Day = date.day();
    parts.Millisecond = static_cast<int>(ms % 1000);
    parts.Second = static_cast<int>(ms / 1000 % 60);
    parts.Minute = static_cast<int>(ms / 60000 % 60);
    parts.Hour = static_cast<int>(ms / 3600000);
    return parts;
}

TDateTime NowDateTime()
{
    return FromQDateTime(QDateTime::currentDateTime());
}

TDateTime FromQDateTime(const QDateTime &value)
{
    if (!value.date().isValid()) // a moment that the local clock skipped is still one
        return 0;
    const double day = static_cast<double>(kDayZero.daysTo(value.date()));
    return JoinDateAndTime(day, value.time().msecsSinceStartOfDay() / static_cast<double>(kMsPerDay));
}

QDateTime ToQDateTime(TDateTime value)
{
    // A 0 becomes 1899-12-30 00:00, not an invalid QDateTime; "no date" must be tested before.
    const TDateTimeParts p = SplitDateTime(value);
    return {QDate(p.Year, p.Month, p.Day), QTime(p.Hour, p.Minute, p.Second, p.Millisecond), Qt::UTC};
}
