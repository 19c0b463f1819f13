#pragma once

#include "platform/date_time.h"

#include <QString>

#include <optional>
#include <string>

// Numbers and dates as people write them: with the decimal separator and the
// order of day, month and year of the user's locale, never with thousands
// separators. Files of fixed formats, DICOM and SQL use only the plain form.

// At most that many significant digits, no trailing zeros; very large and very
// small values have an exponent (1.5E20).
QString FloatToStr(double value, int significantDigits = 15);
// With all its whole digits, and with no fewer than those.
QString WholeDigitsToStr(double value, int fewestDigits);
// The same as FloatToStr of a finite value, with "." before the decimals whatever the locale.
std::string FloatToPlainStr(double value, int significantDigits);
// Rounded to the significant digits first, then written with exactly that many
// decimals; a value with more digits before the separator gets an exponent.
QString FloatToStrFixed(double value, int significantDigits, int decimals);
// At most that many decimals, no trailing zeros.
QString FloatToStrShort(double value, int maxDecimals);

// The exception: thousands grouped, two decimals, no zero before them, as in .30
QString FloatToStrGrouped(double value);

// Digits with "." before the decimals, from and to the form that people write.
QString PlainToLocal(QString number);
QString LocalToPlain(QStringView text);

// Raises, for the user who typed it, when the text is no whole number.
int StrToInt(const QString &text);
// Both "." and "," separate the decimals, whatever the locale.
std::optional<double> StrToFloat(QStringView text);
double StrToFloatAnySep(QStringView text); // 0 when it is no number

// The locale's short order, with the year in full, as in dd.MM.yyyy
QString DateFormat();
QString DateToStr(TDateTime value);
QString TimeToStr(TDateTime value);
QString DateTimeToStr(TDateTime value);
// Day, month and year may have any separator, and the year may come first.
std::optional<TDateTime> StrToDate(const QString &text);
std::optional<TDateTime> StrToTime(const QString &text);
std::optional<TDateTime> StrToDateTime(const QString &text); // the time may be missing
