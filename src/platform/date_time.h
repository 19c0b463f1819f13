#pragma once

#include <QDateTime>

#include <cstdint>

// Days since 1899-12-30 in local time, the time of day as the fraction; 0 = no date.
// Before that day the fraction counts away from zero: -1.25 is 1899-12-29 06:00.
using TDateTime = double;

struct TDateTimeParts {
    int Year = 1899, Month = 12, Day = 30;
    int Hour = 0, Minute = 0, Second = 0, Millisecond = 0;
};

// These two raise std::invalid_argument for a date or time that does not exist.
TDateTime EncodeDate(int year, int month, int day);
TDateTime EncodeTime(int hour, int minute, int second, int millisecond);

TDateTime JoinDateAndTime(TDateTime date, TDateTime time);
// Rounded to the millisecond, so that a stored time never shows a millisecond less.
TDateTimeParts SplitDateTime(TDateTime value);

inline constexpr std::int64_t kMsPerDay = 86400000;

// Milliseconds since 1899-12-30 00:00, negative before it. What files and databases
// store as a count comes through these two, so that equal moments compare equal.
std::int64_t DateTimeToMs(TDateTime value);
TDateTime DateTimeFromMs(std::int64_t ms);
std::int64_t DayOfMs(std::int64_t ms); // the day that the moment lies in

TDateTime NowDateTime();
TDateTime FromQDateTime(const QDateTime &value); // invalid gives 0
// Labelled UTC, because local time lacks some midnights on which patients were born.
QDateTime ToQDateTime(TDateTime value);
