/*
 * Converts numbers, dates and times between DICOM text and values, the same under every locale.
 * The readers trim the text and take dates and times apart from the left: TakeField shortens the
 * view it is given, so the order of its calls is the order of the fields. Unreadable text gives an
 * empty result, or 0 from DicomStrToFloat. The date and time writers split a TDateTime into parts
 * and print them with fixed widths.
 */
#include "dicom/encoding/value_text.h"

#include "platform/text/byte_text.h"
#include "platform/text/locale_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

namespace {

constexpr int kFloatDigits = 14;
constexpr std::size_t kMaxDecimalString = 16; // PS3.5 6.2, DS

std::string_view WithoutPlus(std::string_view text)
{
    // std::from_chars accepts no plus sign. In "+-5" it stays, so that the text is refused.
    if (text.size() > 1 && text[0] == '+' && text[1] != '-')
        text.remove_prefix(1);
    return text;
}

// Commas separate thousands. Some devices also write "0,143", which cannot mean 143.
bool HasDecimalComma(std::string_view number)
{
    if (number.starts_with('-'))
        number.remove_prefix(1);
    // The caller makes sure there is a comma; without one the substr below would throw.
    const std::string_view whole = number.substr(0, number.find(','));
    const std::string_view rest = number.substr(whole.size() + 1);
    const std::size_t digits = std::min(rest.find_first_of("eE"), rest.size());
    // A lone comma before exactly three digits counts as a thousands mark: "1,234" is 1234, but
    // "1,25" is 1.25 and "1234,567" is 1234.567.
    return rest.find_first_of(",.") == std::string_view::npos
           && (digits != 3 || whole.empty() || whole.size() > 3 || whole == "0");
}

// The digits of a fixed place, blanks allowed around them; the place is taken off the text.
std::optional<int> TakeField(std::string_view &text, std::size_t width)
{
    const std::string_view field = TrimControlChars(text.substr(0, width));
    text.remove_prefix(std::min(width, text.size()));
    int value = 0;
    for (const char c : field) {
        if (c < '0' || c > '9')
            return std::nullopt;
        value = value * 10 + (c - '0');
    }
    return field.empty() ? std::nullopt : std::optional(value);
}

std::optional<TDateTime> DateOf(int year, int month, int day)
{
    if (year < 1 || year > 9999 || !QDate::isValid(year, month, day))
        return std::nullopt;
    return EncodeDate(year, month, day);
}

// yyyy.mm.dd as older devices write it, or dd.mm.yyyy as people do.
std::optional<TDateTime> SeparatedDate(std::string_view text, char separator)
{
    // With no separator at all, first + 1 wraps to 0 and the second search fails too.
    const std::size_t first = text.find(separator), second = text.find(separator, first + 1);
    if (second == std::string_view::npos)
        return std::nullopt;
    std::string_view fields[] = {text.substr(0, first), text.substr(first + 1, second - first - 1),
                                 text.substr(second + 1)};
    // Four characters at the end are the year: "24.12.2023" becomes 2023, 12, 24.
    if (fields[2].size() == 4)
        std::swap(fields[0], fields[2]);
    if (fields[0].size() != 4 || fields[1].size() > 2 || fields[2].size() > 2)
        return std::nullopt;
    const auto year = TakeField(fields[0], 4), month = TakeField(fields[1], 2), day = TakeField(fields[2], 2);
    return year && month && day ? DateOf(*year, *month, *day) : std::nullopt;
}

bool HasComponent(std::string_view text)
{
    // A dot begins the fraction and a sign begins a zone or the end of a range, so no further
    // component follows.
    return !text.empty() && text[0] != '.' && text[0] != '+' && text[0] != '-';
}

// ".25" is 250 ms.
int Milliseconds(std::string_view fraction)
{
    int value = 0;
    // Index 0 is the dot. Digits past the third are cut, not rounded: ".2567" gives 256.
    for (std::size_t i = 1, unit = 100; i < fraction.size() && unit > 0; ++i, unit /= 10) {
        if (fraction[i] < '0' || fraction[i] > '9')
            break;
        value += (fraction[i] - '0') * static_cast<int>(unit);
    }
    return value;
}

// hhmmss.ffffff with or without colons; what follows (a zone, the end of a range) is passed over.
std::optional<TDateTime> ClockTime(std::string_view text)
{
    // Components left out stay 0: "14" is 14:00:00.
    int parts[3] = {};
    for (int &part : parts) {
        if (!HasComponent(text))
            break;
        const auto value = TakeField(text, 2);
        if (!value)
            return std::nullopt;
        part = *value;
        if (text.starts_with(':'))
            text.remove_prefix(1);
    }
    const int milliseconds = text.starts_with('.') ? Milliseconds(text) : 0;
    if (!QTime::isValid(parts[0], parts[1], parts[2], milliseconds))
        return std::nullopt;
    return EncodeTime(parts[0], parts[1], parts[2], milliseconds);
}

std::string DateDigits(const TDateTimeParts &p)
{
    char text[40];
    std::snprintf(text, sizeof text, "%04d%02d%02d", p.Year, p.Month, p.Day);
    return text;
}

std::string TimeDigits(const TDateTimeParts &p)
{
    char text[64];
    // Three zeros fill the milliseconds up to six digits: 250 is written as .250000.
    std::snprintf(text, sizeof text, "%02d%02d%02d.%03d000", p.Hour, p.Minute, p.Second, p.Millisecond);
    return text;
}

} // namespace

std::optional<int> DicomStrToInt(std::string_view text)
{
    text = WithoutPlus(TrimControlChars(text));
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text has to be used up: "12a" and numbers too large for int give an empty result.
    return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

double DicomStrToFloat(std::string_view text)
{
    text = WithoutPlus(TrimControlChars(text));
    // Declared outside the block because text becomes a view of it.
    std::string plain;
    if (text.find(',') != std::string_view::npos) {
        plain = text;
        if (HasDecimalComma(text))
            std::ranges::replace(plain, ',', '.');
        else
            std::erase(plain, ',');
        text = plain;
    }
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    const bool whole = error == std::errc() && end == text.data() + text.size();
    // from_chars also reads "inf" and "nan", which become 0 here.
    return whole && std::isfinite(value) ? value : 0;
}

std::string DicomFloatToStr(double value)
{
    if (!std::isfinite(value))
        return {};
    // Digits are given up one at a time until the text fits 16 characters; at one digit it is
    // returned whatever its length.
    for (int digits = kFloatDigits;; --digits) {
        std::string text = FloatToPlainStr(value, digits);
        if (text.size() <= kMaxDecimalString || digits == 1)
            return text;
    }
}

std::optional<TDateTime> DicomStrToDate(std::string_view text)
{
    text = TrimControlChars(text);
    for (const char separator : {'.', '-'})
        if (text.find(separator) != std::string_view::npos)
            return SeparatedDate(text, separator);
    // Without separators, year, month and day are all required; what follows the eighth character
    // is ignored.
    const auto year = TakeField(text, 4), month = TakeField(text, 2), day = TakeField(text, 2);
    return year && month && day ? DateOf(*year, *month, *day) : std::nullopt;
}

std::optional<TDateTime> DicomStrToTime(std::string_view text)
{
    text = TrimControlChars(text);
    // ClockTime would read an empty text as midnight.
    return text.empty() ? std::nullopt : ClockTime(text);
}

std::optional<TDateTime> DicomStrToDateTime(std::string_view text)
{
    text = TrimControlChars(text);
    const auto year = TakeField(text, 4);
    // Missing month and day count as 1: "2024" is midnight on 1 January 2024. In "2024+0100" the
    // sign stops the date, and the zone shifts nothing.
    const auto month = HasComponent(text) ? TakeField(text, 2) : 1;
    const auto day = HasComponent(text) ? TakeField(text, 2) : 1;
    if (!year || !month || !day)
        return std::nullopt;
    const auto date = DateOf(*year, *month, *day);
    const auto time = ClockTime(text);
    return date && time ? std::optional(JoinDateAndTime(*date, *time)) : std::nullopt;
}

std::string DicomDateToStr(TDateTime value)
{
    // The fraction is the time of day; a value with a time alone has day 0 and gives an empty
    // text.
    const TDateTime day = std::trunc(value);
    return day == 0 ? std::string() : DateDigits(SplitDateTime(day));
}

std::string DicomTimeToStr(TDateTime value)
{
    return TimeDigits(SplitDateTime(value));
}

std::string DicomDateTimeToStr(TDateTime value)
{
    if (value == 0)
        return {};
    const TDateTimeParts parts = SplitDateTime(value);
    return DateDigits(parts) + TimeDigits(parts);
}
