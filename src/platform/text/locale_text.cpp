/*
 * Turns numbers and dates into text and back. Except in FloatToStrGrouped, finite numbers are
 * formatted by std::to_chars with "." whatever the locale, trimmed, and given the locale's
 * separator at the very end; StrToFloat goes the opposite way through LocalToPlain. Dates are
 * split into parts for writing, and the locale's short format also decides in which order
 * StrToDate reads them.
 */
#include "platform/text/locale_text.h"

#include "platform/rounding.h"

#include <QLocale>
#include <QRegularExpression>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <stdexcept>
#include <string>

namespace {

constexpr int kSmallestPlainExponent = -5;

std::string ToChars(double value, std::chars_format format, int precision)
{
    char buffer[400]; // DBL_MAX has 309 digits before the point
    // With at most 60 decimals the longest result, a sign, 309 digits, the point and the decimals,
    // takes 371 characters and fits the buffer.
    const auto end =
        std::to_chars(buffer, buffer + sizeof buffer, value, format, std::min(precision, 60)).ptr;
    return {buffer, end};
}

void DropTrailingZeros(std::string &number)
{
    // Zeros of a whole number count: 100 must not become 1.
    if (number.find('.') == std::string::npos)
        return;
    number.erase(number.find_last_not_of('0') + 1);
    if (number.back() == '.')
        number.pop_back();
}

QString Localized(std::string number)
{
    if (number.find_first_of("123456789") == std::string::npos && number.starts_with('-'))
        number.erase(0, 1); // what rounds to 0 has no sign
    return PlainToLocal(QString::fromStdString(number));
}

// The value rounded to the digits: "1.25e+03" in two pieces.
struct TScientific {
    std::string Mantissa;
    int Exponent;
};

TScientific ToScientific(double value, int digits)
{
    // The digits include the one before the point, while to_chars counts those after it: 1250 with
    // 3 digits is asked for with precision 2 and gives "1.25e+03".
    const std::string text = ToChars(value, std::chars_format::scientific, std::max(digits, 1) - 1);
    const auto e = text.find('e');
    return {text.substr(0, e), std::stoi(text.substr(e + 1))};
}

std::string WithExponent(TScientific number)
{
    DropTrailingZeros(number.Mantissa);
    return number.Mantissa + 'E' + std::to_string(number.Exponent);
}

// One or two digits get the current century, or the one before if that lies 50 years or more
// ahead: in 2024, 73 means 2073 and 74 means 1974. Longer years stay as typed.
int FullYear(const QString &text)
{
    constexpr int window = 50; // years ahead that two digits still mean
    int year = text.toInt();
    if (text.size() > 2)
        return year;
    const int now = QDate::currentDate().year();
    year += now / 100 * 100;
    return year >= now + window ? year - 100 : year;
}

} // namespace

std::string FloatToPlainStr(double value, int significantDigits)
{
    if (value == 0)
        return "0"; // not -0
    const TScientific number = ToScientific(value, significantDigits);
    // The exponent is that of the rounded value: 999.9 with 3 digits rounds to 1.00e+03, so it is
    // written as 1E3. At the small end 0.00001 is still plain and 0.000001 becomes 1E-6.
    if (number.Exponent < kSmallestPlainExponent || number.Exponent >= significantDigits)
        return WithExponent(number);
    // The decimals are what the whole digits leave over: 1234.5 has exponent 3, so 15 digits leave
    // 11. The test above keeps this from going below 0.
    std::string plain = ToChars(value, std::chars_format::fixed, significantDigits - 1 - number.Exponent);
    DropTrailingZeros(plain);
    return plain;
}

QString FloatToStr(double value, int significantDigits)
{
    // Must come first: "inf" has no exponent, and std::stoi in ToScientific would throw.
    if (!std::isfinite(value))
        return QString::number(value).toUpper();
    return PlainToLocal(QString::fromStdString(FloatToPlainStr(value, significantDigits)));
}

QString WholeDigitsToStr(double value, int fewestDigits)
{
    // The sign is taken off so that it is not counted as a digit. 1234567.8 has 7 whole digits, so
    // with fewestDigits 3 it gives 1234568 and not 1.23E6.
    const auto digits = QString::number(std::abs(RoundEven(value)), 'f', 0).size();
    return FloatToStr(value, std::max(static_cast<int>(digits), fewestDigits));
}

QString FloatToStrFixed(double value, int significantDigits, int decimals)
{
    if (!std::isfinite(value))
        return QString::number(value).toUpper();
    const TScientific number = ToScientific(value, significantDigits);
    if (number.Exponent >= significantDigits)
        return Localized(WithExponent(number));
    // The rounded text is read back so that the lost digits do not return: 12.345 with 3
    // significant digits and 2 decimals becomes 12.3 and then 12.30.
    const double rounded = std::stod(number.Mantissa + 'e' + std::to_string(number.Exponent));
    return Localized(ToChars(rounded, std::chars_format::fixed, decimals));
}

QString FloatToStrShort(double value, int maxDecimals)
{
    if (!std::isfinite(value))
        return QString::number(value).toUpper();
    std::string plain = ToChars(value, std::chars_format::fixed, maxDecimals);
    DropTrailingZeros(plain);
    // -0.004 with 2 decimals arrives here as "-0" and loses its sign.
    return Localized(plain);
}

QString FloatToStrGrouped(double value)
{
    if (RoundEven(value * 100) == 0)
        value = 0; // not -.00
    const QLocale locale;
    QString text = locale.toString(value, 'f', 2);
    // Only below 1, else 10.00 would lose the zero before its separator and read 1.00.
    if (std::fabs(value) < 1)
        text.replace(locale.zeroDigit() + locale.decimalPoint(), locale.decimalPoint());
    return text;
}

QString PlainToLocal(QString number)
{
    return number.replace('.', QLocale().decimalPoint());
}

QString LocalToPlain(QStringView text)
{
    // The locale's own separator is replaced first, since it may be neither "." nor ",".
    return text.trimmed().toString().replace(QLocale().decimalPoint(), ".").replace(',', '.');
}

std::optional<double> StrToFloat(QStringView text)
{
    std::string number = LocalToPlain(text).toStdString();
    // from_chars accepts a minus but no plus in front.
    if (number.starts_with('+'))
        number.erase(0, 1);
    if (number.find_first_not_of("0123456789.eE+-") != std::string::npos) // "inf", "nan"
        return {};
    double value = 0;
    const char *end = number.data() + number.size();
    const auto result = std::from_chars(number.data(), end, value);
    // The number must fill the whole text: "1,234.5" has become "1.234.5", of which from_chars
    // reads 1.234 and leaves ".5", so it is refused.
    if (result.ec != std::errc() || result.ptr != end)
        return {};
    return value;
}

int StrToInt(const QString &text)
{
    bool ok = false;
    const int number = text.trimmed().toInt(&ok);
    if (!ok)
        throw std::runtime_error(QStringLiteral("\"%1\" не является целым числом.").arg(text).toStdString());
    return number;
}

double StrToFloatAnySep(QStringView text)
{
    return StrToFloat(text).value_or(0);
}

QString DateFormat()
{
    QString format = QLocale().dateFormat(QLocale::ShortFormat);
    if (format.contains("MMM")) // the "C" locale names the months
        return "dd.MM.yyyy";
    static const QRegularExpression year("y+");
    return format.replace(year, "yyyy");
}

QString DateToStr(TDateTime value)
{
    const TDateTimeParts p = SplitDateTime(value);
    return QDate(p.Year, p.Month, p.Day).toString(DateFormat());
}

QString TimeToStr(TDateTime value)
{
    const TDateTimeParts p = SplitDateTime(value);
    return QTime(p.Hour, p.Minute, p.Second).toString("HH:mm:ss");
}

QString DateTimeToStr(TDateTime value)
{
    return DateToStr(value) + ' ' + TimeToStr(value);
}

std::optional<TDateTime> StrToDate(const QString &text)
{
    static const QRegularExpression pattern("^\\s*(\\d{1,4})\\D{1,2}(\\d{1,2})\\D{1,2}(\\d{1,4})\\.?\\s*$");
    const auto match = pattern.match(text);
    if (!match.hasMatch())
        return {};
    // More than two digits in front can only be a year, so 2024-03-05 is read as year, month, day
    // whatever the locale.
    QString format = match.capturedLength(1) > 2 ? "yMd" : DateFormat();
    format.remove(QRegularExpression("[^dMy]"));
    // Leaves one letter for each part: "dd.MM.yyyy" becomes "ddMMyyyy" and then "dMy". The place
    // of a letter plus 1 is its group in the match, so the year is group 3.
    format.replace(QRegularExpression("(.)\\1+"), "\\1");
    const auto part = [&](QChar name) { return match.captured(static_cast<int>(format.indexOf(name)) + 1); };
    const QDate date(FullYear(part('y')), part('M').toInt(), part('d').toInt());
    // Refuses days that the calendar lacks, such as 31.02.
    if (!date.isValid())
        return {};
    return EncodeDate(date.year(), date.month(), date.day());
}

std::optional<TDateTime> StrToTime(const QString &text)
{
    // fromString must match the whole text, so a time without seconds needs a format of its own.
    for (const char *format : {"H:m:s", "H:m"}) {
        const QTime time = QTime::fromString(text.trimmed(), format);
        if (time.isValid())
            return EncodeTime(time.hour(), time.minute(), time.second(), 0);
    }
    return {};
}

std::optional<TDateTime> StrToDateTime(const QString &text)
{
    const QString trimmed = text.trimmed();
    // The last blank parts date and time, so the date itself may contain blanks, as in "5. 3. 2024
    // 12:30".
    const auto blank = trimmed.lastIndexOf(' ');
    if (blank < 0)
        return StrToDate(trimmed);
    const auto date = StrToDate(trimmed.left(blank));
    const auto time = StrToTime(trimmed.mid(blank));
    // Once there is a blank, both halves must be valid; a bad time is not dropped in silence.
    if (!date || !time)
        return {};
    return JoinDateAndTime(*date, *time);
}
